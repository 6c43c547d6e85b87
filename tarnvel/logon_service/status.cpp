/*
 * Asks the platform's own service manager whether the logon task exists and how it last ran, and
 * turns the answer into a line or two for the user. `task_status` picks one of three askers by
 * platform; each fills the same `TaskStatus` and sets `installed` only after its tool has answered
 * with success, so a failed query leaves the defaults. Gaps are filled afterwards, with a hint as
 * the detail and a pid from the runners' lock files. `format_status` works on the finished struct
 * and asks nothing itself.
 */
#include <fmt/format.h>

#include <map>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/logon_service/documents.h"
#include "tarnvel/logon_service/strays.h"
#include "tarnvel/logon_service/tools.h"

namespace tarnvel::logon_service {

namespace {

void ask_task_scheduler(TaskStatus& status) {
  const ToolResult result = _run({"schtasks", "/Query", "/TN", TASK_NAME, "/V", "/FO", "LIST"});
  if (result.code != 0) return;

  std::map<std::string, std::string> fields;
  for (const std::string_view line : lines_unicode(result.output)) {
    const std::size_t colon = line.find(':');
    // The first colon ends the name, so a value such as `08:15:00` keeps its own. `emplace` keeps
    // the first value when a name comes twice.
    if (colon != std::string_view::npos)
      fields.emplace(folded(line.substr(0, colon)), trim(line.substr(colon + 1)));
  }
  status.installed = true;
  status.detail = fields["status"];
  status.running = lower(status.detail) == "running";
  status.last_result = fields["last result"];
  status.last_run = fields["last run time"];
  status.command = fields["task to run"];
}

void ask_launchd(TaskStatus& status) {
  const ToolResult result = _run({"launchctl", "print", gui_domain() + "/" + LAUNCHD_LABEL});
  if (result.code != 0) return;

  // The first group of the first match, or "". MULTILINE lets `^` match at the start of each line,
  // not only of the whole output.
  const auto found = [&](std::string_view expression) {
    const auto match = Pattern(expression, Pattern::MULTILINE).search(result.output);
    return match ? std::string(group_text(result.output, *match, 1)) : "";
  };
  status.installed = true;
  status.detail = found(R"(^\s*state = (\w+))");
  status.running = status.detail == "running";
  status.pid = parse_int(found(R"(^\s*pid = (\d+))")).value_or(0);
  status.last_result = found(R"(last exit code = (\S+))");
}

void ask_systemd(TaskStatus& status) {
  const ToolResult result =
      _run({"systemctl", "--user", "show", SYSTEMD_UNIT, "-p",
            "ActiveState,SubState,MainPID,NRestarts,ExecMainStatus,ExecMainStartTimestamp,LoadState"});
  // Keys and values are views, so the text they point into must outlive the map. The "?" stays
  // when the answer has no `NRestarts` line.
  std::map<std::string_view, std::string_view> properties = {{"NRestarts", "?"}};
  for (const std::string_view line : lines_unicode(result.output)) {
    const std::size_t equals = line.find('=');
    if (equals != std::string_view::npos) properties[line.substr(0, equals)] = line.substr(equals + 1);
  }
  // `systemctl show` can succeed for a unit that does not exist, so the exit code alone does not
  // prove an installation; `LoadState` has to be looked at too.
  if (result.code != 0 || properties["LoadState"].empty() || properties["LoadState"] == "not-found") return;

  status.installed = true;
  // Only `active` counts. A unit between two restarts shows as not running, with a detail such as
  // `activating/auto-restart restarts=3`.
  status.running = properties["ActiveState"] == "active";
  status.pid = parse_int(properties["MainPID"]).value_or(0);
  status.last_result = properties["ExecMainStatus"];
  status.last_run = properties["ExecMainStartTimestamp"];
  status.detail = fmt::format("{}/{} restarts={}", properties["ActiveState"], properties["SubState"],
                              properties["NRestarts"]);
}

}  // namespace

TaskStatus task_status() {
  TaskStatus status;
  status.platform = platform();
  status.log = log_file().string();
  if (status.platform == "win32") {
    ask_task_scheduler(status);
  } else if (status.platform == "darwin") {
    ask_launchd(status);
  } else {
    ask_systemd(status);
  }
  if (!status.installed) status.detail = "not installed — tarnvel runner install-task";
  // Comes after the askers, since a pid from the service manager takes precedence. The Windows
  // asker sets none, so there it is always the lock's. It also runs without a task, which lets
  // `format_status` mention a runner started by hand.
  if (status.pid == 0) status.pid = _lock_pid();
  return status;
}

std::string format_status(const TaskStatus& status) {
  if (!status.installed) {
    return fmt::format(
        "· no logon task on this machine ({}) — a runner started by hand {}", status.detail,
        status.pid != 0 ? fmt::format("is running (pid {})", status.pid) : "is not running either");
  }
  std::vector<std::string> parts = {status.running ? "✔ logon task: running"
                                                   : "✔ logon task: installed, not running"};
  if (status.pid != 0) parts.push_back(fmt::format("pid {}", status.pid));
  if (!status.last_result.empty()) parts.push_back("last result " + status.last_result);
  if (!status.last_run.empty()) parts.push_back("last start " + status.last_run);
  // On Windows the detail is the very field that `running` was taken from, so it would only repeat
  // the first part.
  if (!status.detail.empty() && status.platform != "win32") parts.push_back(status.detail);
  return join(parts, " · ") + "\n  log: " + status.log;
}

}  // namespace tarnvel::logon_service
