#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/ides.h"

/// Where launchers are looked for. What the rules ask of the machine is replaceable, so that those of every
/// platform can be tested on any.
namespace tarnvel::ides {

enum class Platform { WINDOWS, MACOS, OTHER };

struct Host {
  Platform platform;
  std::function<std::string(const std::string& name)> env;
  fs::path home;
  std::function<std::optional<fs::path>(const std::string& name)> which;
};
Host this_host();

/// Where the launcher may have been installed, in the order in which it is looked for.
std::vector<fs::path> standard_paths(std::string_view ide_id, const Host& host = this_host());
/// A search of the machine.
std::vector<IdeProbe> find_launchers(const Host& host);

}  // namespace tarnvel::ides
