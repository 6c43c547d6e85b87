#include "tarnvel/trayhost/notify_area.h"

#include <fmt/format.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/utf16.h"
#include "tarnvel/trayhost/app.h"

namespace tarnvel::trayhost {

namespace {

// As Windows defines them.
constexpr unsigned WM_DESTROY = 0x2, WM_CLOSE = 0x10, WM_CONTEXTMENU = 0x7B, WM_LBUTTONDBLCLK = 0x203,
                   WM_RBUTTONUP = 0x205;
constexpr unsigned NIM_ADD = 0, NIM_MODIFY = 1, NIM_DELETE = 2;
constexpr unsigned NIF_MESSAGE = 0x1, NIF_ICON = 0x2, NIF_TIP = 0x4;
constexpr unsigned MF_STRING = 0, MF_SEPARATOR = 0x800;
constexpr unsigned TPM_RIGHTBUTTON = 0x2, TPM_BOTTOMALIGN = 0x20, TPM_RETURNCMD = 0x100;
constexpr int SW_RESTORE = 9, SM_CXSMICON = 49;
constexpr std::size_t TIP_UNITS = 127;

constexpr unsigned WM_APP_TRAY = 0x8001;
constexpr char WINDOW_CLASS[] = "TarnvelRunnerTray";
constexpr int ICON_SIZE = 16;

/// Blue, green, red and alpha of each pixel, row by row: a disc with a darker rim.
std::string disc_pixels(Rgb color) {
  constexpr double CENTRE = 7.5, DISC = 6.5, RIM = 7.5;
  std::string pixels;
  const auto add = [&](auto... bytes) { (pixels.push_back(static_cast<char>(bytes)), ...); };
  for (int y = 0; y < ICON_SIZE; ++y) {
    for (int x = 0; x < ICON_SIZE; ++x) {
      const double squared = (x - CENTRE) * (x - CENTRE) + (y - CENTRE) * (y - CENTRE);
      if (squared <= DISC * DISC) {
        add(color.blue, color.green, color.red, 255);
      } else if (squared <= RIM * RIM) {
        add(color.blue / 2, color.green / 2, color.red / 2, 200);
      } else {
        add(0, 0, 0, 0);
      }
    }
  }
  return pixels;
}

/// As many whole characters as fit.
std::u16string tip_units(std::string_view tip) {
  std::u16string units = to_utf16(tip).substr(0, TIP_UNITS);
  const bool ends_in_half_a_pair = !units.empty() && (units.back() & 0xFC00) == 0xD800;
  if (ends_in_half_a_pair) units.pop_back();
  return units;
}

}  // namespace

std::vector<Win32Api::Handle> _win_windows(Win32Api& api, const std::string& title) {
  std::vector<Win32Api::Handle> windows = api.enum_windows();
  std::erase_if(windows, [&](Win32Api::Handle window) {
    if (!api.is_window_visible(window)) return true;
    const std::string text = api.window_text(window);
    return text.empty() || (text != title && !text.starts_with(title + " "));
  });
  return windows;
}

bool _focus_window(Win32Api& api, const std::string& title) {
  const std::vector<Win32Api::Handle> windows = _win_windows(api, title);
  if (windows.empty()) return false;
  if (api.is_iconic(windows[0])) api.show_window(windows[0], SW_RESTORE);
  api.set_foreground_window(windows[0]);
  return true;
}

int _close_windows(Win32Api& api, const std::string& title) {
  const std::vector<Win32Api::Handle> windows = _win_windows(api, title);
  for (const Win32Api::Handle window : windows) api.post_message(window, WM_CLOSE);
  return static_cast<int>(windows.size());
}

void TrayWin32::set(const Look& look) {
  const std::lock_guard lock(mutex_);
  look_ = look;
  if (!hwnd_) return;
  const Handle old_icon = std::exchange(hicon_, _make_icon(look.color));
  notify(NIM_MODIFY, NIF_ICON | NIF_TIP);
  if (old_icon) api_.destroy_icon(old_icon);
}

void TrayWin32::loop() {
  api_.register_class(WINDOW_CLASS, [this](const Win32Api::Message& message) -> std::intptr_t {
    try {
      return _wndproc(message);
    } catch (const std::exception& error) {
      swallowed("tray", error);
      return 0;
    }
  });
  const Handle window = api_.create_window(WINDOW_CLASS, WINDOW_TITLE);
  if (!window) {
    const int code = api_.last_error();
    throw OsError(fmt::format("CreateWindowExW failed (error {})", code), code);
  }
  {
    const std::lock_guard lock(mutex_);
    hwnd_ = window;
    hicon_ = _make_icon(look_.color);
    notify(NIM_ADD, NIF_MESSAGE | NIF_ICON | NIF_TIP);
  }
  app_.refresh_tray();
  while (!app_.stop_all.is_set() && api_.dispatch_next_message()) {
  }
}

void TrayWin32::quit() {
  if (hwnd_) api_.post_message(hwnd_, WM_CLOSE);
}

void TrayWin32::close() {
  const std::lock_guard lock(mutex_);
  if (hwnd_) notify(NIM_DELETE, 0);
}

TrayWin32::Handle TrayWin32::_make_icon(std::string_view color) {
  if (const fs::path file = icon_file(color, ".ico"); !file.empty()) {
    const int size = api_.system_metric(SM_CXSMICON);
    if (const Handle icon = api_.load_icon(file, size != 0 ? size : ICON_SIZE)) return icon;
  }
  return _draw_icon(color);
}

TrayWin32::Handle TrayWin32::_draw_icon(std::string_view color) {
  const Handle picture = api_.create_bitmap(ICON_SIZE, 32, disc_pixels(rgb_of(color)));
  const Handle mask = api_.create_bitmap(ICON_SIZE, 1, std::string(ICON_SIZE * ICON_SIZE / 8, '\0'));
  const Handle icon = api_.create_icon(mask, picture);
  api_.delete_object(picture);
  api_.delete_object(mask);
  return icon;
}

void TrayWin32::notify(unsigned operation, unsigned flags) {
  api_.notify_icon(operation, {.window = hwnd_,
                               .id = 1,
                               .flags = flags,
                               .callback_message = WM_APP_TRAY,
                               .icon = hicon_,
                               .tip = tip_units(look_.tip)});
}

std::intptr_t TrayWin32::_wndproc(const Win32Api::Message& message) {
  switch (message.id) {
    case WM_APP_TRAY: {
      const unsigned event = message.lparam & 0xFFFF;
      if (event == WM_RBUTTONUP || event == WM_CONTEXTMENU) _show_menu();
      if (event == WM_LBUTTONDBLCLK) app_.command_in_background("app");
      return 0;
    }
    case WM_CLOSE:
      api_.destroy_window(message.window);
      return 0;
    case WM_DESTROY:
      api_.post_quit_message();
      return 0;
    default:
      return api_.def_window_proc(message);
  }
}

void TrayWin32::_show_menu() {
  const std::vector<MenuEntry> entries = app_.menu_items();
  const Handle menu = api_.create_popup_menu();
  unsigned position = 0;
  for (const MenuEntry& entry : entries) {
    ++position;
    if (entry.is_separator()) {
      api_.append_menu(menu, MF_SEPARATOR, 0, "");
    } else {
      api_.append_menu(menu, MF_STRING, position, entry.label);
    }
  }
  const Win32Api::Point cursor = api_.cursor_pos();
  // Else the menu would stay open when the user clicks elsewhere.
  api_.set_foreground_window(hwnd_);
  const unsigned chosen =
      api_.track_popup_menu(menu, TPM_RETURNCMD | TPM_RIGHTBUTTON | TPM_BOTTOMALIGN, cursor, hwnd_);
  api_.destroy_menu(menu);
  if (chosen >= 1 && chosen <= entries.size()) app_.command_in_background(entries[chosen - 1].command);
}

}  // namespace tarnvel::trayhost
