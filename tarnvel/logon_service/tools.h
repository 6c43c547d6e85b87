#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"

/// Runs the system's service tools, or records the calls in stub mode; who the user is to them.
namespace tarnvel::logon_service {

struct ToolResult {
  int code = 0;
  std::string output;  // standard output, then standard error

  bool operator==(const ToolResult&) const = default;
};

/// Nothing outside stub mode.
std::optional<fs::path> _stub_dir();
/// Whether the call only asks something.
bool _is_query(const std::vector<std::string>& argv);
/// A tool that is missing or runs out of time gives code 1 and the reason. `OsError` only when a call cannot
/// be recorded.
ToolResult _run(const std::vector<std::string>& argv, double timeout = 60);

std::string _user();
/// `DOMAIN\user`, or the bare name.
std::string _win_user_id();
std::string _uid();
/// The user's domain of launchd: `gui/501`.
std::string gui_domain();

}  // namespace tarnvel::logon_service
