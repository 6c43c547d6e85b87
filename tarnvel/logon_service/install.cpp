#include <fmt/format.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/utf16.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/logon_service/documents.h"
#include "tarnvel/logon_service/strays.h"
#include "tarnvel/logon_service/tools.h"

namespace tarnvel::logon_service {

namespace {

using Lines = std::vector<std::string>;

std::string failure_text(std::string_view step, const ToolResult& result, std::size_t tail) {
  return fmt::format("{} failed (rc {}): {}", step, result.code, last(trim(result.output), tail));
}

/// Runs a step without which there is no service.
void require(std::string_view step, const std::vector<std::string>& argv) {
  const ToolResult result = _run(argv);
  if (result.code != 0) throw RuntimeError(failure_text(step, result, 400));
}

void write_document(const fs::path& path, std::string_view text) {
  make_folders(path.parent_path());
  write_text(path, text);
}

std::string remove_startup_script(const fs::path& script) {
  std::error_code error;
  fs::remove(script, error);
  if (!error) return fmt::format("  removed the old Startup shortcut {} (no double runner)", script.string());
  return fmt::format("  ⚠ could not remove the old Startup shortcut {}: {}", script.string(),
                     error.message());
}

Lines install_on_windows(const Launch& launch) {
  const fs::path document = runner_dir() / "tarnvel-logon-service.xml";
  write_text(document,
             "\xFF\xFE" + to_utf16_bytes(render_task_xml(launch, _win_user_id(), runner_dir().string())));
  _run({"schtasks", "/End", "/TN", TASK_NAME});
  const Lines ended = {end_app(), _end_runner_child()};
  require("schtasks /Create", {"schtasks", "/Create", "/TN", TASK_NAME, "/XML", document.string(), "/F"});

  Lines lines = ended;
  if (const auto script = _legacy_startup_cmd()) lines.push_back(remove_startup_script(*script));
  const bool started = _run({"schtasks", "/Run", "/TN", TASK_NAME}).code == 0;
  lines.insert(
      lines.begin(),
      fmt::format("✔ logon task \"{}\" registered for {} — starts with your Windows session, restarts "
                  "within a minute after a crash, runs hidden — {}",
                  TASK_NAME, _win_user_id(),
                  started ? "running now" : fmt::format("start it: schtasks /Run /TN \"{}\"", TASK_NAME)));
  return lines;
}

Lines install_on_macos(const Launch& launch, const Environment& captured) {
  const std::string plist = _plist_path().string();
  write_document(plist, render_plist(launch, runner_dir().string(), captured, log_dir().string()));
  _run({"launchctl", "bootout", gui_domain(), plist});
  const std::string ended = end_app();
  require("launchctl bootstrap", {"launchctl", "bootstrap", gui_domain(), plist});
  _run({"launchctl", "kickstart", gui_domain() + "/" + LAUNCHD_LABEL});
  return {
      fmt::format("✔ launch agent {} installed ({}) — starts at login, restarts after a crash — running now",
                  LAUNCHD_LABEL, plist),
      ended};
}

Lines install_on_linux(const Launch& launch, const Environment& captured) {
  const fs::path unit = _unit_path();
  write_document(unit, render_unit(launch, runner_dir().string(), captured));
  require("systemctl --user daemon-reload", {"systemctl", "--user", "daemon-reload"});
  _run({"systemctl", "--user", "stop", SYSTEMD_UNIT});
  const std::string ended = end_app();
  require("systemctl --user enable --now", {"systemctl", "--user", "enable", "--now", SYSTEMD_UNIT});

  const bool lingers = _run({"loginctl", "enable-linger", _user()}).code == 0;
  return {
      fmt::format(
          "✔ systemd user unit {} enabled ({}) — starts at login, restarts after a crash — running now",
          SYSTEMD_UNIT, unit.string()),
      ended,
      lingers
          ? "  lingering enabled — the runner also runs while you are logged out"
          : "  ⚠ could not enable lingering (the runner stops when you log out) — run once: sudo loginctl "
            "enable-linger " +
                _user()};
}

std::string end_app_if_it_can() {
  try {
    return end_app();
  } catch (const RuntimeError& error) {
    return "  ⚠ " + error.message();
  }
}

std::string uninstall_on_windows() {
  _run({"schtasks", "/End", "/TN", TASK_NAME});
  // An app that was started by hand would start its runners again.
  Lines lines = {end_app_if_it_can()};
  lines.push_back(_end_runner_child());
  const ToolResult deleted = _run({"schtasks", "/Delete", "/TN", TASK_NAME, "/F"});
  if (deleted.code == 0) {
    std::erase(lines, "");
    lines.insert(lines.begin(),
                 fmt::format("✔ logon task \"{}\" removed — the runner no longer starts with your session",
                             TASK_NAME));
    return join(lines, "\n");
  }
  if (lower(deleted.output).find("cannot find") != std::string::npos) {
    return fmt::format("· no logon task \"{}\" to remove", TASK_NAME);
  }
  return "✘ " + failure_text("schtasks /Delete", deleted, 300);
}

std::string uninstall_on_macos() {
  const bool unloaded = _run({"launchctl", "bootout", gui_domain(), _plist_path().string()}).code == 0;
  const bool existed = remove_file(_plist_path());
  return existed || unloaded ? fmt::format("✔ launch agent {} removed", LAUNCHD_LABEL)
                             : fmt::format("· no launch agent {} to remove", LAUNCHD_LABEL);
}

std::string uninstall_on_linux() {
  _run({"systemctl", "--user", "disable", "--now", SYSTEMD_UNIT});
  const bool existed = remove_file(_unit_path());
  _run({"systemctl", "--user", "daemon-reload"});
  return existed ? fmt::format("✔ systemd user unit {} removed", SYSTEMD_UNIT)
                 : fmt::format("· no systemd user unit {} to remove", SYSTEMD_UNIT);
}

}  // namespace

std::string install_task(Launch launch) {
  const Launch usual = launcher();
  if (launch.exe.empty()) launch.exe = usual.exe;
  if (launch.args.empty()) launch.args = usual.args;

  const fs::path log = log_file();
  const Environment captured = capture_env();
  Map members;
  for (const auto& [name, value] : captured) members.set(name, value);
  write_text(task_env_file(), json_sorted(members));

  const std::string system = platform();
  Lines lines = system == "win32"    ? install_on_windows(launch)
                : system == "darwin" ? install_on_macos(launch, captured)
                                     : install_on_linux(launch, captured);
  std::erase(lines, "");
  lines.push_back("  log: " + log.string() + "   status: tarnvel runner task-status");
  return join(lines, "\n");
}

std::string uninstall_task() {
  const std::string system = platform();
  if (system == "win32") return uninstall_on_windows();
  return system == "darwin" ? uninstall_on_macos() : uninstall_on_linux();
}

}  // namespace tarnvel::logon_service
