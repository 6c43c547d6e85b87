/*
 * Finds runners by two separate traces, their lock files and their command lines, merges the pids
 * and ends them through the system's tools. Outside stub mode a pid from a file is ended only if
 * `pid_is_from` ties it to that file, and a listed process only if its command line matches the
 * runner pattern; this process and its parent are left out of the runners. In stub mode no
 * processes are listed for strays, the pids in locks go straight to the recorded calls, and the
 * app and stale locks are left alone.
 */
#include "tarnvel/logon_service/strays.h"

#include <thread>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/logon_service/host.h"
#include "tarnvel/logon_service/tools.h"
#include "tarnvel/loopback.h"

namespace tarnvel::logon_service {

namespace {

// Matches `-m tarnvel runner start` but not `-m tarnvel runner install-task`; the `\b` also
// rejects `started`.
constexpr std::string_view RUNNER_CMD_RE = R"(-m\s+tarnvel\s+runner\s+(start|app|supervise)\b)";
// Writes a tab between id and command line, the separator that `_process_cmdlines` passes on.
// PowerShell may list itself, as its own command line holds the search text; RUNNER_CMD_RE drops
// that row, because `*` and not a space follows `runner` there.
constexpr char POWERSHELL_LISTING[] =
    R"ps(Get-CimInstance Win32_Process | Where-Object { $_.CommandLine -like '*-m tarnvel runner*' } | )ps"
    R"ps(ForEach-Object { "$($_.ProcessId)`t$($_.CommandLine)" })ps";
constexpr double LISTING_SECONDS = 40, ANSWER_SECONDS = 5;
/// The app gives its runners 15.
constexpr double END_SECONDS = 30;

struct Lock {
  fs::path file;
  std::int64_t pid;
};

// File names on Windows ignore case, so `Runner-1.LOCK` counts there and only there.
bool is_lock_name(const std::string& name) {
  const std::string compared = HOST_STYLE == Style::WINDOWS ? lower(name) : name;
  return compared.starts_with("runner") && compared.ends_with(".lock");
}

/// 0 for a file that names no process.
std::int64_t read_pid(const fs::path& file) {
  try {
    return parse_int(read_text(file)).value_or(0);
  } catch (const Error&) {
    // A lock can vanish between the listing and this read, so an unreadable one must not stop the
    // search.
    return 0;
  }
}

std::vector<Lock> read_locks() {
  std::vector<Lock> locks;
  for (const fs::path& folder : _lock_dirs()) {
    std::vector<std::string> names = list_names(folder);
    // Sorted so that the order does not depend on the file system; `_lock_pid` takes the first.
    std::ranges::stable_sort(names, [](const auto& a, const auto& b) { return path_less(a, b); });
    for (const std::string& name : names) {
      const std::int64_t pid = is_lock_name(name) ? read_pid(folder / name) : 0;
      // Ids of 0 and below must not get through: to `kill`, 0 and negative numbers mean whole
      // process groups.
      if (pid > 0) locks.push_back({folder / name, pid});
    }
  }
  return locks;
}

void add_once(std::vector<std::int64_t>& pids, std::int64_t pid) {
  if (!contains(pids, pid)) pids.push_back(pid);
}

// Ending either could cut off the very command that is doing the work; `taskkill /T` on the parent
// would take this process along.
bool is_ours(std::int64_t pid) { return pid == own_pid() || pid == parent_pid(); }

/// Lines of an id, one of `separators` and a command line.
std::vector<ProcessRow> list_with(const std::vector<std::string>& tool, std::string_view separators) {
  const ToolResult result = _run(tool, LISTING_SECONDS);
  if (result.code != 0) return {};
  std::vector<ProcessRow> rows;
  for (std::string_view line : lines_unicode(result.output)) {
    line = trim(line);
    const std::size_t cut = line.find_first_of(separators);
    if (cut == std::string_view::npos) continue;
    // The output also holds standard error, so lines that do not begin with a number are passed
    // over.
    if (const auto pid = parse_int(line.substr(0, cut)))
      rows.push_back({*pid, std::string(trim(line.substr(cut)))});
  }
  return rows;
}

// True means that the tool reported success, not that the process is gone. `taskkill` forces the
// end of the whole tree, while a plain `kill` sends SIGTERM, which a process may take time over.
// Use `has_ended` where the end matters.
bool end_process(const std::string& pid) {
  if (platform() == "win32") return _run({"taskkill", "/PID", pid, "/T", "/F"}).code == 0;
  return _run({"kill", pid}).code == 0;
}

bool has_ended(std::int64_t pid) {
  const double latest = mono_now() + END_SECONDS;
  while (pid_alive(pid) && mono_now() < latest) std::this_thread::sleep_for(std::chrono::milliseconds(50));
  return !pid_alive(pid);
}

std::string ended_line(const std::vector<std::string>& pids) {
  return pids.empty() ? "" : "  runner process " + join(pids, ", ") + " ended";
}

}  // namespace

std::vector<fs::path> _lock_dirs() {
  std::vector<fs::path> candidates = {runner_dir(), config_dir()};
  if (const auto installed = installed_dir()) candidates.push_back(*installed);

  std::vector<fs::path> folders;
  std::vector<std::string> keys;
  for (const fs::path& candidate : candidates) {
    std::string key = lower(candidate.string());
    // Folders are compared in lower case, so one that is reached under two spellings is read once.
    // The order of the candidates stays, which puts the locks in `runner_dir()` first.
    if (contains(keys, key) || !is_dir(candidate)) continue;
    keys.push_back(std::move(key));
    folders.push_back(candidate);
  }
  return folders;
}

std::vector<std::int64_t> _lock_pids() {
  std::vector<std::int64_t> pids;
  for (const Lock& lock : read_locks()) add_once(pids, lock.pid);
  return pids;
}

std::int64_t _lock_pid() {
  const std::vector<std::int64_t> pids = _lock_pids();
  return pids.empty() ? 0 : pids.front();
}

std::vector<ProcessRow> _process_cmdlines() {
  // `pgrep` is given a broader text than RUNNER_CMD_RE; the caller narrows the rows down.
  if (platform() != "win32") return list_with({"pgrep", "-af", "tarnvel runner"}, " \t");
  try {
    return _win_process_cmdlines(*host::process_api());
  } catch (const std::exception&) {
    // The slower way, for when the direct reading throws. It splits at tabs only, as the script
    // writes one.
    return list_with({"powershell", "-NoProfile", "-Command", POWERSHELL_LISTING}, "\t");
  }
}

std::vector<std::int64_t> _stray_runner_pids() {
  if (_stub_dir()) return {};
  static const Pattern runner_command(RUNNER_CMD_RE);
  std::vector<std::int64_t> pids;
  for (const ProcessRow& row : _process_cmdlines()) {
    if (!is_ours(row.pid) && runner_command.contains(row.command_line)) pids.push_back(row.pid);
  }
  return pids;
}

std::string _end_runner_child() {
  std::vector<std::int64_t> pids;
  for (const Lock& lock : read_locks()) {
    // The id in a lock that was left behind may be anybody's by now.
    if (_stub_dir() || (!is_ours(lock.pid) && pid_is_from(lock.pid, lock.file))) add_once(pids, lock.pid);
  }
  for (const std::int64_t pid : _stray_runner_pids()) add_once(pids, pid);

  std::vector<std::string> ended;
  for (const std::int64_t pid : pids) {
    // A pid whose call fails is left out of the report, for instance a child that already went
    // with its parent's tree on Windows.
    if (end_process(std::to_string(pid))) ended.push_back(std::to_string(pid));
  }
  return ended_line(ended);
}

std::string end_app() {
  const std::optional<loopback::Record> app = loopback::read_record(app_file());
  if (!app || _stub_dir()) return "";
  const std::string pid = std::to_string(app->pid);
  // The id in a record that was left behind may be anybody's by now.
  const bool is_app = pid_is_from(app->pid, app_file());
  // The app is asked to quit first, and ended by force only when that fails and the pid is proven
  // to be its own. If neither works, nothing is reported as ended.
  if (!loopback::post(*app, "api/quit", {}, ANSWER_SECONDS) && !(is_app && end_process(pid))) return "";
  if (!has_ended(app->pid)) throw RuntimeError("the running app (pid " + pid + ") does not end");
  return ended_line({pid});
}

void drop_stale_locks() {
  if (_stub_dir()) return;
  // Locks that name no pid above 0 stay where they are, since `read_locks` passes them over.
  for (const Lock& lock : read_locks()) {
    if (!pid_is_from(lock.pid, lock.file)) remove_tree(lock.file);
  }
}

}  // namespace tarnvel::logon_service
