#pragma once

#include <atomic>
#include <mutex>

#include "tarnvel/trayhost/tray.h"
#include "tarnvel/trayhost/win32_api.h"

/// The desktop of Windows: the icon in its notification area, and its windows by title.
namespace tarnvel::trayhost {

/// The visible top-level windows that have this title, or one that goes on after it with a blank.
std::vector<Win32Api::Handle> _win_windows(Win32Api& api, const std::string& title);
/// Brings the first of them to the front; false when there is none.
bool _focus_window(Win32Api& api, const std::string& title);
/// Asks them all to close, and counts them.
int _close_windows(Win32Api& api, const std::string& title);

/// A right click opens the menu, a double click the app's window.
class TrayWin32 : public Tray {
 public:
  TrayWin32(App& app, Win32Api& api) : app_(app), api_(api) {}
  std::string_view kind() const override { return "win32"; }
  void set(const Look& look) override;
  /// `OsError` when the hidden window that takes the icon's events cannot be made.
  void loop() override;
  void quit() override;
  void close() override;

 private:
  using Handle = Win32Api::Handle;

  Handle _make_icon(std::string_view color);
  Handle _draw_icon(std::string_view color);
  /// With `mutex_` held.
  void notify(unsigned operation, unsigned flags);
  std::intptr_t _wndproc(const Win32Api::Message& message);
  void _show_menu();

  App& app_;
  Win32Api& api_;
  std::atomic<Handle> hwnd_ = 0;

  std::mutex mutex_;  // of the two below
  Look look_;
  Handle hicon_ = 0;
};

}  // namespace tarnvel::trayhost
