/*
 * Offers the runner's desktop app and its logon task as commands. The handlers pass the work to
 * `trayhost`, `logon_service` and `mac_tray` and return an exit code, which the task commands get
 * from `tell` by the first sign of the report. Those three commands also drop stale locks before
 * they do anything else, so that a leftover lock does not pass for a running runner.
 */
#include <iostream>

#include "tarnvel/cli/families.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/mac_tray.h"
#include "tarnvel/machine.h"
#include "tarnvel/trayhost.h"

namespace tarnvel::cli {

namespace {

int tell(const std::string& report) {
  std::cout << report << "\n";
  return report.starts_with("✘") ? 1 : 0;
}

int app(const Call& call) {
  const std::int64_t port = call.whole_number("--port").value_or(0);
  // Checked on the 64-bit number, before the cast to int below could change it. Without the option
  // the port is 0.
  if (port < 0 || port > 65535) throw UsageError("--port takes a number up to 65535");
  // Comes before `run` so that the app starts with the restored variables in place.
  for (const std::string& restored : logon_service::load_task_env())
    runner::log_line("app", "· from the logon service's environment: " + restored);
  return trayhost::run(!call.has("--no-window"), static_cast<int>(port));
}

int window(const Call&) { return trayhost::status_open(); }

/// A task of Windows starts with the variables of the account, and finds those that we keep for it by this
/// one.
void warn_of_lost_folder() {
  const bool is_lost = logon_service::platform() == "win32" && !env("TARNVEL_REGISTRY_DIR").empty() &&
                       logon_service::runner_dir() == logon_service::config_dir();
  if (is_lost) {
    std::cerr
        << "⚠ the logon task sees TARNVEL_REGISTRY_DIR only when it is set for your Windows account, not "
           "in this terminal alone\n";
  }
}

int install_task(const Call&) {
  logon_service::drop_stale_locks();
  warn_of_lost_folder();
  // A refusal is caught here so that it is printed like other reports and exits with 1, instead of
  // passing to `main` as an error text.
  try {
    return tell(logon_service::install_task());
  } catch (const RuntimeError& refusal) {
    return tell("✘ " + refusal.message());
  }
}

int uninstall_task(const Call&) {
  logon_service::drop_stale_locks();
  return tell(logon_service::uninstall_task());
}

int task_status(const Call&) {
  logon_service::drop_stale_locks();
  return tell(logon_service::format_status(logon_service::task_status()));
}

int check_shell(const Call&) { return mac_tray::selfcheck(); }

// An empty help text keeps `runner check-shell` out of `help`, yet it can still be called by name.
constexpr Command COMMANDS[] = {
    {"runner app", "[--no-window] [--port N]", "keep the runners alive, with a tray icon and a status window",
     app},
    {"runner window", "", "open the status window of the running app", window},
    {"runner install-task", "", "start the runner app at every logon", install_task},
    {"runner uninstall-task", "", "no longer start it at logon", uninstall_task},
    {"runner task-status", "", "show whether it starts at logon, and runs", task_status},
    {"runner check-shell", "", "", check_shell},
};

}  // namespace

Commands desktop_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
