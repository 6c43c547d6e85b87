/*
 * Finds the hub that a command works on. A folder named in the call wins over a project id, and
 * without either the nearest hub is taken; hub() turns a missing one into a message and exit code
 * 2. Commands that write go through hub_to_change(), which may add a notice about where they
 * write.
 */
#include <iostream>

#include "tarnvel/base/process.h"
#include "tarnvel/cli/command.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/playbooks.h"

namespace tarnvel::cli {

namespace {

[[noreturn]] void end_without_hub(const std::string& message) {
  std::cerr << message << "\n";
  throw ExitRequest(2);
}

fs::path named_hub(const std::string& folder) {
  const fs::path hub = resolve(folder);
  // The empty name is tested by itself, so it is refused even if it resolves to a folder that
  // holds a configuration.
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

fs::path project_hub(const std::string& pid) {
  // Else another clone of the project would be found, worked on and pushed.
  if (const auto broken = hubs::unreadable_hub(pid)) config::load_config(*broken);
  return hubs::resolve_project(pid);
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

fs::path Call::hub_to_change() const {
  const fs::path chosen = hub();
  const std::optional<fs::path> here = choice_.project ? repository::nearest_top(".") : std::nullopt;
  if (here && !is_inside(chosen, *here)) std::cerr << "· in the hub " << path_text(chosen) << "\n";
  return chosen;
}

void require_visible_for_agents(const fs::path& folder) {
  const std::string place = shown_path(resolve(folder), resolve("."));
  // The added slash lets a leading hidden folder match too: ".x/y" becomes "/.x/y".
  if (!env("CLAUDECODE").empty() && ("/" + place).find("/.") != std::string::npos) {
    throw RuntimeError("an agent may put nothing into hidden folders — a person may run this");
  }
}

}  // namespace tarnvel::cli
