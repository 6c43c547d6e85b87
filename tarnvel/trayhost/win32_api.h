#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"

namespace tarnvel::trayhost {

/// The calls of Windows that the tray and the search for windows take, one for one. Texts are UTF-8; a handle
/// of 0 is none.
class Win32Api {
 public:
  using Handle = std::intptr_t;
  struct Message {
    Handle window = 0;
    unsigned id = 0;
    std::uintptr_t wparam = 0;
    std::intptr_t lparam = 0;
  };
  /// Must not throw.
  using Procedure = std::function<std::intptr_t(const Message&)>;
  struct Point {
    int x = 0, y = 0;
  };
  /// The fields of a NOTIFYICONDATAW that are not zero.
  struct Notification {
    Handle window = 0;
    unsigned id = 0, flags = 0, callback_message = 0;
    Handle icon = 0;
    std::u16string tip;  // 127 units at most
  };

  virtual ~Win32Api() = default;
  virtual int last_error() = 0;

  virtual std::vector<Handle> enum_windows() = 0;
  virtual bool is_window_visible(Handle window) = 0;
  virtual std::string window_text(Handle window) = 0;
  virtual bool is_iconic(Handle window) = 0;
  virtual void show_window(Handle window, int command) = 0;
  virtual void set_foreground_window(Handle window) = 0;
  virtual void post_message(Handle window, unsigned id) = 0;

  /// For one class per process.
  virtual void register_class(const std::string& name, Procedure procedure) = 0;
  /// Top-level, without style or size.
  virtual Handle create_window(const std::string& class_name, const std::string& title) = 0;
  virtual void destroy_window(Handle window) = 0;
  virtual std::intptr_t def_window_proc(const Message& message) = 0;
  /// Waits for the thread's next message, translates and dispatches it. False for the quit message and an
  /// error.
  virtual bool dispatch_next_message() = 0;
  virtual void post_quit_message() = 0;

  virtual Handle create_popup_menu() = 0;
  virtual void append_menu(Handle menu, unsigned flags, unsigned id, const std::string& label) = 0;
  virtual Point cursor_pos() = 0;
  /// The id of the chosen entry; 0 for none.
  virtual unsigned track_popup_menu(Handle menu, unsigned flags, Point at, Handle window) = 0;
  virtual void destroy_menu(Handle menu) = 0;

  virtual int system_metric(int index) = 0;
  virtual Handle load_icon(const fs::path& file, int size) = 0;
  /// Square, with one plane.
  virtual Handle create_bitmap(int size, unsigned bits_per_pixel, std::string_view bits) = 0;
  virtual void delete_object(Handle bitmap) = 0;
  virtual Handle create_icon(Handle mask, Handle color) = 0;
  virtual void destroy_icon(Handle icon) = 0;
  virtual void notify_icon(unsigned operation, const Notification& data) = 0;
};

}  // namespace tarnvel::trayhost
