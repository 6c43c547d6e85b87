#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "tarnvel/base/threads.h"
#include "tarnvel/base/value.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/machine.h"
#include "tarnvel/trayhost/status_server.h"
#include "tarnvel/trayhost/status_windows.h"
#include "tarnvel/trayhost/tray.h"

namespace tarnvel::trayhost {

/// Where the search for a free port begins.
inline constexpr int APP_PORT = 8790;
/// From this many crashes in a row on, the tray warns.
inline constexpr int CRASH_AMBER = 5;

using logon_service::app_file;
fs::path supervisor_log();
/// The first of 30 ports on which nothing listens; `start` when all are taken.
int _free_port(int start = APP_PORT);

struct AppOptions {
  int port = 0;  // 0: that of `TARNVEL_APP_PORT`, else a free one
  bool open_win = true;
  TrayMaker tray = {};                                    // empty: `make_tray`
  std::string program = runner::this_program().string();  // the engine, for the children
  std::shared_ptr<ShellCalls> shell = std::make_shared<ShellCalls>();
  /// How many seconds the supervisor gets to end.
  double stop_wait = 15;
};

/// The running app: supervises the runners, knows how they are, and does what the user asks. Any thread may
/// call, unless a line says otherwise. It must live in a `std::shared_ptr`, which its threads share.
class App : public std::enable_shared_from_this<App> {
 public:
  /// Binds the port and starts nothing. `OsError` when the port is taken, `ValueError` when it is none.
  explicit App(AppOptions options);

  /// Set once, when the app is to end.
  Event stop_all;

  const std::string& token() const { return token_; }
  int port() const { return port_; }
  std::string url() const;
  const std::string& program() const { return options_.program; }
  Tray& tray() { return *tray_; }
  StatusServer& server() { return server_; }
  StatusWindows& windows() { return windows_; }

  // Its life

  /// Starts everything, runs the tray until the app is to end, and stops everything. Once, on the main
  /// thread. `announced` is called as soon as other processes can find the app.
  void run(const std::function<void()>& announced = {});
  /// From now on Ctrl-C ends the tray's loop, and leaves the windows open. For one app per process.
  void end_on_interrupt();
  /// Closes the windows and ends the tray's loop. Not on the main thread.
  void quit();
  /// The same on a thread of its own.
  void quit_in_background();

  // Notes

  /// Keeps the line, with the time before it, in memory and in `supervisor_log`. Never fails.
  void note(std::string_view line);
  /// The newest last; 300 are kept.
  std::vector<std::string> notes(std::size_t count = 300) const;
  /// Runs a step whose failure is only worth a note.
  void attempt(std::string_view what, const std::function<void()>& step);

  // The runners

  bool running() const;
  /// By the flag in the runner's folder, which outlasts the app.
  bool paused() const;
  /// Does nothing while they run, and once the app is to end.
  void start_runner();
  /// Ends the runners with their jobs, and waits for that.
  void stop_runner();
  void restart_runner();
  /// Gives the reason when it fails, else "".
  std::string pause();
  /// `OsError` when it fails.
  void resume();
  /// Makes the supervisor read the pairings again.
  void rescan() { rescan_.set(); }
  void _on_event(const std::string& kind, const std::string& key, const std::string& detail);

  // The agents

  /// Starts to look for agent programs in the background; false when that is under way already.
  bool probe(bool force = false);
  /// Asks each known agent program for its version again.
  static void recheck_agents();
  void forget_inventory();

  // How it is. These start no program and use no network; a damaged list of pairings is an error.

  /// All that the status page shows. A page that gives its id takes the query that waits for one.
  Value state(std::string_view page = "");
  Look look() const;
  /// Shows the look in the tray when it has changed. Never fails.
  void refresh_tray();
  void forget_audit_summary();
  void remember_report(const std::string& id);

  // What the user asks

  std::vector<MenuEntry> menu_items() const;
  /// Runs a command of the menu or the status page to its end, which may take 15 minutes. The reply has `ok`,
  /// and as the command goes `how`, `started`, `detail`, `out` and `state`. Unforeseen errors are noted, and
  /// pass.
  Map command(const std::string& name, const Map& body = {});
  /// The same for a chosen menu entry, on a thread of its own.
  void command_in_background(const std::string& name);

 private:
  struct Supervisor {
    Event stop, ended;
  };
  /// What has happened so far.
  struct History {
    int restarts = 0;  // ever
    int crashes = 0;   // since the last start or update
    std::string since, last_error, last_update;
    Value last_report;
  };

  void start_supervisor();
  void stop_supervisor();
  void run_probe(bool force);
  void _ticker();
  History history() const;
  std::string color(const List& orgs) const;
  std::string tooltip(const List& orgs) const;
  Map _audit_summary();
  Map app_block(const List& orgs, std::string_view page);

  const AppOptions options_;
  const std::string token_;
  const int port_;
  Event rescan_;
  std::atomic<bool> probing_ = false, closing_ = false;

  mutable std::mutex mutex_;  // of the block below; never held across a call
  std::shared_ptr<Supervisor> supervisor_;
  History history_;
  std::deque<std::string> notes_;
  std::optional<List> inventory_;                      // of the last probe
  std::optional<std::pair<double, Map>> audit_cache_;  // and when it was taken

  std::mutex control_mutex_;  // of starting and stopping; never taken by what the supervisor calls

  std::mutex refresh_mutex_;  // of the two below, and of the tray's `set`
  std::optional<Look> shown_;
  std::string look_failure_;

  // In this order: the tray may ask for all above, and requests need the tray until the server is gone.
  StatusWindows windows_;
  std::unique_ptr<Tray> tray_;
  StatusServer server_;
};

/// One row per account of `runner::status_report`, with the state of its runner.
List org_rows(const Value& report, bool running, bool paused);

}  // namespace tarnvel::trayhost
