#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/process.h"

/// Starts the runner app at logon, as a service of the user's own; knows the runner's folders.
///
/// Nothing is kept between calls: each reads the environment anew. With `TARNVEL_TASK_STUB` naming a folder
/// no service tool is run: the calls are recorded in its `calls.jsonl`, and its `query.txt` answers the
/// queries.
namespace tarnvel::logon_service {

/// The engine's log in `log_dir()`, the size at which it is rotated, and how many old ones are kept.
inline constexpr std::string_view LOG_NAME = "runner.log";
inline constexpr std::int64_t LOG_MAX_BYTES = 1024 * 1024;
inline constexpr int LOG_BACKUPS = 5;

fs::path config_dir();
/// Where the runner keeps its files: `config_dir()`, unless the program is installed in a folder of its own
/// below `LOCALAPPDATA`. It need not exist.
fs::path runner_dir();
/// Both make the log folder, and throw `OsError` when they cannot.
fs::path log_dir();
fs::path log_file();
fs::path task_env_file();
/// Says where the running app listens.
fs::path app_file();

/// "win32", "darwin" or "linux": this system, or the one that `TARNVEL_TASK_PLATFORM` names.
std::string platform();

/// A command line that starts the runner app.
struct Launch {
  std::string exe;
  std::vector<std::string> args;

  bool operator==(const Launch&) const = default;
};
Launch launcher();

/// The variables that a service, which starts with next to none, must be given.
Environment capture_env();
/// Sets those variables captured at the installation that are unset now. Gives their names, and a sentence
/// for each agent program that is gone; nothing for a missing or broken file. Call it before any thread
/// starts.
std::vector<std::string> load_task_env();

/// Registers and starts the service, in place of an earlier one and of an app that was started by hand, and
/// gives the report. What `launch` leaves empty comes from `launcher()`. `RuntimeError` when the system's
/// tool refuses or the running app does not end, `OsError` for a file.
std::string install_task(Launch launch = {});
/// Stops and removes the service. The report begins with "✘" when the system's tool refused.
std::string uninstall_task();

/// Texts stand as the system's tool printed them.
struct TaskStatus {
  std::string platform;
  bool installed = false;
  bool running = false;
  std::int64_t pid = 0;  // the service's, else that of a runner started by hand, else 0
  std::string last_result, last_run, command, detail, log;

  bool operator==(const TaskStatus&) const = default;
};
/// A tool that fails reads as a service that is not installed.
TaskStatus task_status();
std::string format_status(const TaskStatus& status);

/// Deletes the lock files of runners that have ended, so that no report takes them for running ones. Does
/// nothing in stub mode.
void drop_stale_locks();

}  // namespace tarnvel::logon_service
