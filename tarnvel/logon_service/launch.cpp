#include <array>

#include "tarnvel/base/about.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/logon_service.h"

namespace tarnvel::logon_service {

namespace {

constexpr std::array TASK_ENV_KEYS = {"TARNVEL_CLAUDE", "TARNVEL_CODEXCLI", "TARNVEL_PACKS_DIR",
                                      "TARNVEL_REGISTRY_DIR"};
constexpr std::array AGENT_PROGRAM_KEYS = {"TARNVEL_CLAUDE", "TARNVEL_CODEXCLI"};
constexpr std::array RUNNER_ARGS = {"-m", "tarnvel", "runner", "app", "--no-window"};

Value read_task_env() {
  try {
    return json_parse(read_bytes(task_env_file()));
  } catch (const Error&) {
    return {};
  }
}

}  // namespace

Launch launcher() {
  const std::string& installed = package_info().launcher;
  if (!installed.empty() && is_file(installed))
    return {installed, {RUNNER_ARGS.end() - 3, RUNNER_ARGS.end()}};

  fs::path program = own_program();
  if (platform() == "win32") {
    const fs::path folder = program.parent_path();
    for (const char* windowless : {"pythonw.exe", "tarnvelw.exe"}) {
      if (is_file(folder / windowless)) program = folder / windowless;
    }
  }
  return {program.string(), {RUNNER_ARGS.begin(), RUNNER_ARGS.end()}};
}

Environment capture_env() {
  Environment captured;
  const auto capture = [&](const std::string& name) {
    if (std::string value = env(name); !value.empty()) captured[name] = std::move(value);
  };
  for (const char* name : TASK_ENV_KEYS) capture(name);
  if (platform() != "win32") capture("PATH");
  return captured;
}

std::vector<std::string> load_task_env() {
  const Value captured = read_task_env();
  std::vector<std::string> report;
  for (const auto& [name, member] : captured.map()) {
    const std::string& value = member.text();
    if (value.empty() || !env(name).empty()) continue;
    if (contains(AGENT_PROGRAM_KEYS, name) && !is_file(value)) {
      report.push_back(name + " (stale — " + value + " no longer exists, ignored)");
    } else {
      set_env(name, value);
      report.push_back(name);
    }
  }
  return report;
}

}  // namespace tarnvel::logon_service
