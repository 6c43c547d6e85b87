#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/trayhost/host.h"
#include "tarnvel/win_shell.h"

namespace tarnvel::trayhost {

class App;

/// A status page counts as open for this long after it has polled, and a new window from the start.
inline constexpr double PRESENCE_SECONDS = 5;

/// How the app reaches the shell process of Windows.
class ShellCalls {
 public:
  virtual ~ShellCalls() = default;
  virtual win_shell::Availability available() { return win_shell::shell_available(); }
  virtual std::string runtime() { return win_shell::webview2_runtime(); }
  virtual std::optional<loopback::Record> record() { return win_shell::shell_record(); }
  virtual std::string request(const Map& command, double timeout) {
    return win_shell::shell_request(command, timeout);
  }
  /// `OsError` when it cannot be started.
  virtual std::unique_ptr<Process> start(const std::vector<std::string>& argv);
};

/// Knows which status pages are open, and opens one or brings it forward. Any thread. Whatever shows a window
/// gives the word that tells how.
class StatusWindows {
 public:
  StatusWindows(App& app, std::shared_ptr<ShellCalls> shell) : app_(app), shell_(std::move(shell)) {}

  /// Pages name themselves by an id, of which 64 characters count.
  void window_seen(std::string_view id, double now = mono_now());
  void window_gone(std::string_view id);
  std::vector<std::string> live_windows(double now = mono_now());

  /// Whether a newer window has taken the page's place: it is to close.
  bool is_replaced(std::string_view id) const;

  /// What a page that is open already should do, such as "connect=1". Taking it leaves nothing.
  std::string pending_query() const;
  std::string take_pending_query();

  /// The status page: in the shell, else the open one, else in a new window, which replaces pages that cannot
  /// be brought forward. "opened" when somebody else had it opened a moment ago.
  std::string show_window(std::string_view query = "");
  /// What the shell shows first; without a shell, the status page.
  std::string open_app();
  /// An account's web app: in the shell, else in the default browser.
  void open_board(const std::string& url);

  /// Asks the shell to close, and ends it when it does not.
  void close_shell(bool note = true);

 private:
  struct Page {
    double seen = 0;
    bool outdated = false;  // the next new page replaces it
    bool replaced = false;
  };
  struct ShellWish {
    std::string query = {}, board = {};
    bool start = false;
  };

  win_shell::Availability shell_how() const;
  /// "" when the shell does not take it.
  std::string open_shell(const ShellWish& wish);
  std::string start_shell(const ShellWish& wish);
  std::string open_page(const std::string& query);
  /// False when a window was opened a moment ago, which will do for who wants nothing special.
  bool begin_opening(bool special);
  void forget_opening();
  void mark_pages(bool outdated);
  void hand_over(const std::string& query);

  App& app_;
  const std::shared_ptr<ShellCalls> shell_;
  std::atomic<bool> shell_hint_shown_ = false;

  mutable std::mutex mutex_;  // of all below; never held across a call
  std::map<std::string, Page> pages_;
  std::optional<double> opened_at_;  // the newest window, unless it has closed
  std::string pending_query_;
  std::unique_ptr<Process> shell_proc_;  // the shell that this app started
};

}  // namespace tarnvel::trayhost
