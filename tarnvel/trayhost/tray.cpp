/*
 * Chooses the tray back-end and supplies what back-ends share: colours, icon files, and the search
 * for windows where the Windows API is present. `make_tray` tries its candidates in a fixed order
 * and falls back to `TrayNone`, so the app can also run without an icon. `TrayStub` and `TrayNone`
 * have no events to handle, so their loops just wait for the app's `stop_all`.
 */
#include "tarnvel/trayhost/tray.h"

#include <iostream>

#include "tarnvel/base/process.h"
#include "tarnvel/trayhost/app.h"
#include "tarnvel/trayhost/browser.h"
#include "tarnvel/trayhost/host.h"
#include "tarnvel/trayhost/notify_area.h"
#include "tarnvel/trayhost/panel.h"

namespace tarnvel::trayhost {

namespace {

constexpr Rgb GREY = {120, 130, 150};
constexpr std::pair<std::string_view, Rgb> COLORS[] = {
    {"green", {34, 197, 94}}, {"amber", {245, 158, 11}}, {"blue", {79, 123, 255}}, {"grey", GREY}};

// Built at its first use, so it exists however early `set_cocoa_maker` is called. Until then the
// maker is empty, and `make_tray` passes over it.
TrayMaker& cocoa_maker() {
  static TrayMaker maker;
  return maker;
}

bool plays_another_system() {
  const std::string named = env("TARNVEL_TASK_PLATFORM");
  // Only the start is compared, so `linux-x86_64` counts as well; without the variable the answer
  // is false.
  return named.starts_with("darwin") || named.starts_with("linux");
}

}  // namespace

Rgb rgb_of(std::string_view color) {
  for (const auto& [name, rgb] : COLORS) {
    if (name == color) return rgb;
  }
  return GREY;
}

fs::path ui_dir() { return ui_folder(); }

fs::path icon_dir() { return ui_dir() / "icons"; }

fs::path icon_file(std::string_view color, std::string_view kind) {
  // "green" and ".png" give `runner-green.png`.
  const fs::path file = icon_dir() / ("runner-" + std::string(color) + std::string(kind));
  return is_file(file) ? file : fs::path();
}

bool Tray::focus_window(const std::string& title) {
  Win32Api* api = host::win32_api();
  return api && _focus_window(*api, title);
}

int Tray::close_windows(const std::string& title) {
  Win32Api* api = host::win32_api();
  return api ? _close_windows(*api, title) : 0;
}

std::string Tray::open_window(const std::string& url) { return trayhost::open_window(url); }

// Records the default look, so `calls()` begins with the grey icon before any `set`.
TrayStub::TrayStub(App& app) : app_(app) { record({"NIM_ADD", Look().color, Look().tip}); }

void TrayStub::set(const Look& look) { record({"NIM_MODIFY", look.color, look.tip}); }

void TrayStub::loop() { app_.stop_all.wait(); }

void TrayStub::close() { record({"NIM_DELETE"}); }

bool TrayStub::focus_window(const std::string& title) {
  record({"FOCUS", title});
  return true;
}

int TrayStub::close_windows(const std::string& title) {
  record({"WM_CLOSE", title});
  return 0;
}

std::vector<MenuEntry> TrayStub::menu() {
  // Fetched before locking, so that the app may call the stub while it builds the menu; `mutex_`
  // cannot be locked twice by one thread.
  std::vector<MenuEntry> entries = app_.menu_items();
  const std::lock_guard lock(mutex_);
  return menus_.emplace_back(std::move(entries));
}

std::vector<TrayStub::Call> TrayStub::calls() const {
  const std::lock_guard lock(mutex_);
  return calls_;
}

std::vector<std::vector<MenuEntry>> TrayStub::menus() const {
  const std::lock_guard lock(mutex_);
  return menus_;
}

void TrayStub::record(Call call) {
  const std::lock_guard lock(mutex_);
  calls_.push_back(std::move(call));
}

TrayNone::TrayNone(App& app) : app_(app) {
  std::cout << "ⓘ no tray on this platform (pystray not installed) — running window-only: " << app.url()
            << "  (Ctrl-C stops the runner)" << std::endl;
}

void TrayNone::loop() { app_.stop_all.wait(); }

std::unique_ptr<Tray> make_tray(App& app, const TrayMakers& makers) {
  if (!env("TARNVEL_TRAY_STUB").empty()) return std::make_unique<TrayStub>(app);

  if (makers.win32 && !plays_another_system()) {
    try {
      return makers.win32(app);
    } catch (const std::exception& error) {
      std::cout << "⚠ tray unavailable (" << error.what() << ") — running window-only\n";
      // A failure here ends the search: the other two kinds are not tried after the Windows one.
      return std::make_unique<TrayNone>(app);
    }
  }
  for (const TrayMaker& maker : {makers.cocoa, makers.pystray}) {
    try {
      if (maker) return maker(app);
    } catch (const std::exception&) {
      // Not this system's kind of tray.
    }
  }
  return std::make_unique<TrayNone>(app);
}

std::unique_ptr<Tray> make_tray(App& app) {
  TrayMakers makers;
  // Where there is no such API the maker stays empty, which sends the choice on to the other two.
  if (Win32Api* api = host::win32_api()) {
    makers.win32 = [api](App& owner) { return std::make_unique<TrayWin32>(owner, *api); };
  }
  makers.cocoa = cocoa_maker();
  makers.pystray = [](App& owner) { return std::make_unique<TrayPystray>(owner, host::session_bus()); };
  return make_tray(app, makers);
}

// Has to come before `make_tray`, which copies the maker; a tray that exists already is not
// affected.
void set_cocoa_maker(TrayMaker maker) { cocoa_maker() = std::move(maker); }

}  // namespace tarnvel::trayhost
