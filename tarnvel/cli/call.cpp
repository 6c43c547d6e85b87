#include <iostream>

#include "tarnvel/cli/command.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/playbooks.h"

namespace tarnvel::cli {

namespace {

[[noreturn]] void end_without_hub(const std::string& message) {
  std::cerr << message << "\n";
  throw ExitRequest(2);
}

fs::path named_hub(const std::string& folder) {
  const fs::path hub = resolve(folder);
  if (folder.empty() || !is_file(hub / config::CONFIG_FILENAME)) {
    end_without_hub("no Dovrask hub at " + folder + ": it holds no tarnvel.yml");
  }
  try {
    if (registry::guid_of(hub).empty()) registry::register_hub(hub);
  } catch (const OsError&) {
    // The listing is a convenience; the command works without it.
  }
  return hub;
}

/// While the `tarnvel.yml` around the working folder cannot be read, another clone of its project is found.
fs::path project_hub(const std::string& pid) {
  const fs::path hub = hubs::resolve_project(pid);
  const std::optional<fs::path> nearest = hubs::nearest_hub();
  if (nearest && *nearest != hub && !hubs::project_id_of(*nearest)) {
    std::cerr << "⚠ " << path_text(*nearest / config::CONFIG_FILENAME) << " names no project: this is about "
              << path_text(hub) << "\n";
  }
  return hub;
}

}  // namespace

std::optional<fs::path> Call::hub_if_any() const {
  if (choice_.folder) return named_hub(*choice_.folder);
  if (choice_.project) return project_hub(*choice_.project);
  return hubs::nearest_hub();
}

fs::path Call::hub() const {
  if (const auto hub = hub_if_any()) return *hub;
  end_without_hub(playbooks::no_hub_message(resolve(".")));
}

}  // namespace tarnvel::cli
