#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/logon_service/win_processes.h"

/// Finds this machine's runners, by their lock files and their command lines, and the app, and ends them.
namespace tarnvel::logon_service {

/// The folder of a runner that is installed for one user of Windows; it need not exist.
std::optional<fs::path> installed_dir();

/// The existing folders in which a runner may keep its lock file.
std::vector<fs::path> _lock_dirs();
/// What their `runner*.lock` files say, each id once; nobody has checked that it still runs.
std::vector<std::int64_t> _lock_pids();
/// The first of them, or 0.
std::int64_t _lock_pid();

/// At least the processes that could be runners; none when they cannot be listed.
std::vector<ProcessRow> _process_cmdlines();
/// Those that were started as runners, without this process and its parent; none in stub mode.
std::vector<std::int64_t> _stray_runner_pids();
/// Ends all runners found either way. The line for the report; "" when none was ended.
std::string _end_runner_child();
/// The same of the running app and its runners, which it ends in order. `RuntimeError` when it does not end;
/// does nothing in stub mode.
std::string end_app();

}  // namespace tarnvel::logon_service
