#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// What the shell needs of a library of web-view windows. Any thread may call; failures are exceptions. Once
/// the event loop has ended, no call waits for it.
namespace tarnvel::win_shell {

/// What a page's script reaches as `pywebview.api`. Calls may wait: never make them on the windows' own
/// thread.
class PageApi {
 public:
  virtual ~PageApi() = default;
  /// Shows the account at this position of the pairings.
  virtual void open(const Value& index) = 0;
  virtual std::string open_machine_window() = 0;
};

struct WindowSpec {
  std::string title;
  std::string url = {}, html = {};  // one of them
  std::shared_ptr<PageApi> js_api = {};
  int width = 1200, height = 800;
};

class Window {
 public:
  virtual ~Window() = default;
  virtual void load_url(const std::string& url) = 0;
  virtual void evaluate_js(const std::string& script) = 0;
  /// Undoes minimising.
  virtual void restore() = 0;
  virtual void show() = 0;
  virtual void destroy() = 0;
  /// From an .ico file; the library takes the call to the window's own thread.
  virtual void set_icon(const fs::path& file) = 0;

  /// When the window first appears, and each time a page has loaded in it.
  virtual void on_shown(std::function<void()> handler) = 0;
  virtual void on_loaded(std::function<void()> handler) = 0;
};

class WindowLibrary {
 public:
  virtual ~WindowLibrary() = default;
  /// Also before `start`, which then shows it.
  virtual std::shared_ptr<Window> create_window(const WindowSpec& spec) = 0;
  /// Those that are open.
  virtual std::vector<std::shared_ptr<Window>> windows() = 0;
  /// The event loop, on the main thread, until no window is open. Browsing data persists in `storage`.
  virtual void start(const fs::path& storage) = 0;
};

}  // namespace tarnvel::win_shell
