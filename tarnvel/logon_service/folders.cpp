#include "tarnvel/base/about.h"
#include "tarnvel/base/files.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/logon_service/strays.h"

namespace tarnvel::logon_service {

namespace {

std::string host_platform() {
  const std::string& built_for = interpreter_info().platform;
  return built_for.starts_with("macosx") ? "darwin" : built_for;
}

}  // namespace

std::optional<fs::path> installed_dir() {
  const std::string local_data = env("LOCALAPPDATA");
  if (local_data.empty()) return std::nullopt;
  return fs::path(local_data) / "tarnvel-runner";
}

fs::path config_dir() { return registry::registry_folder(); }

fs::path runner_dir() {
  const std::optional<fs::path> installed = installed_dir();
  return installed && is_inside(own_program(), *installed) ? *installed : config_dir();
}

fs::path log_dir() {
  fs::path folder = runner_dir() / "logs";
  make_folders(folder);
  return folder;
}

fs::path log_file() { return log_dir() / LOG_NAME; }

fs::path task_env_file() { return runner_dir() / "task-env.json"; }

fs::path app_file() { return runner_dir() / "app.json"; }

std::string platform() {
  std::string name = env("TARNVEL_TASK_PLATFORM");
  if (name.empty()) name = host_platform();
  if (name.starts_with("win")) return "win32";
  return name == "darwin" ? "darwin" : "linux";
}

}  // namespace tarnvel::logon_service
