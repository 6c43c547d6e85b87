#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/logon_service.h"

/// The documents that define the service to each system, and their places.
namespace tarnvel::logon_service {

inline constexpr char TASK_NAME[] = "Tarnvel runner";
inline constexpr char LAUNCHD_LABEL[] = "example.dovrask.runner";
inline constexpr char SYSTEMD_UNIT[] = "tarnvel-runner.service";

/// For the Task Scheduler, which wants it stored as UTF-16.
std::string render_task_xml(const Launch& launch, std::string_view user_id, std::string_view workdir);
/// For launchd.
std::string render_plist(const Launch& launch, std::string_view workdir, const Environment& env,
                         std::string_view logs);
/// For systemd.
std::string render_unit(const Launch& launch, std::string_view workdir, const Environment& env);

std::string _win_quote(std::string_view argument);
std::string _unit_quote(std::string_view argument);

fs::path _plist_path();
fs::path _unit_path();
/// The script in the Startup folder by which earlier installations started the runner, when it is there.
std::optional<fs::path> _legacy_startup_cmd();

}  // namespace tarnvel::logon_service
