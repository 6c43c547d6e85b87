#pragma once

#include <functional>
#include <memory>
#include <string>

#include "tarnvel/base/paths.h"
#include "tarnvel/trayhost/tray.h"

namespace tarnvel::mac_tray {

/// The calls of AppKit and WebKit that the tray takes. It holds one status item with its menu, one timer and
/// one window. All but the first two are for the main thread alone.
class CocoaApi {
 public:
  /// Called on the main thread; none may throw.
  struct Delegate {
    std::function<void(const std::string& command)> act;
    std::function<void()> menu_needs_update, tick;
  };
  struct Size {
    int width = 0, height = 0;  // points
  };

  virtual ~CocoaApi() = default;
  virtual bool is_main_thread() = 0;
  /// Queues the step for the main thread's run loop.
  virtual void call_after(std::function<void()> step) = 0;

  /// Makes the process an application without Dock icon and menu bar.
  virtual void become_accessory() = 0;
  virtual void run() = 0;
  /// Ends `run`, also when no input comes.
  virtual void stop() = 0;
  virtual void start_timer(double seconds) = 0;
  virtual void stop_timer() = 0;

  /// With an empty menu whose entries are always enabled.
  virtual void add_status_item(const std::string& menu_title, Delegate delegate) = 0;
  virtual void remove_status_item() = 0;
  /// False when the file does not load.
  virtual bool show_picture(const fs::path& file, int side) = 0;
  virtual void show_dot(trayhost::Rgb color, int side, int margin) = 0;
  virtual void set_tooltip(const std::string& tip) = 0;

  virtual void clear_menu() = 0;
  virtual void add_separator() = 0;
  virtual void add_menu_item(const std::string& label, const std::string& command) = 0;

  /// Centred, resizable and filled by a web view; its close button only hides it.
  virtual void create_window(const std::string& title, Size size, Size least) = 0;
  virtual void load_url(const std::string& url) = 0;
  virtual void load_blank() = 0;
  virtual bool is_miniaturized() = 0;
  virtual void deminiaturize() = 0;
  /// Also makes it the key window, and the application the active one.
  virtual void order_front() = 0;
  virtual void order_out() = 0;
};

/// Null on other systems than macOS.
std::unique_ptr<CocoaApi> system_cocoa();

}  // namespace tarnvel::mac_tray
