/*
 * Builds what a user reads when no hub is found, and tells whether a runner is paired with this
 * machine. The message lists the registered hubs whose folder still yields a project id, or says
 * that there are none yet.
 */
#include <algorithm>

#include "tarnvel/base/about.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/machine.h"
#include "tarnvel/playbooks.h"
#include "tarnvel/playbooks/texts.h"

namespace tarnvel::playbooks {

std::string no_hub_message(const fs::path& start) {
  std::vector<std::string> rows;
  for (const auto& [guid, entry] : registry::list_hubs()) {
    const std::string& folder = entry.get("path").text();
    const auto pid = hubs::project_id_of(folder);
    if (pid && !pid->empty()) rows.push_back(*pid + "  →  " + folder);
  }
  // Sorted as finished rows, so the id comes first and the folder separates equal ids.
  std::ranges::sort(rows);
  return fill(NO_HUB, {{"no_hub", std::string(NO_HUB_SENTENCE)},
                       {"start", start.string()},
                       {"projects", rows.empty() ? "none yet" : join(rows, "\n  ")},
                       {"trial", TRIAL_URL}});
}

bool runner_paired() {
  try {
    // Pairings that cannot be read count as none, so callers get an answer instead of an
    // exception.
    return !runner::read_pairings().empty();
  } catch (const std::exception&) {
    return false;
  }
}

const std::string NO_RUNNER_LINE =
    "No paired Dovrask Runner on this machine — the board's implement click runs through it: start the trial "
    "at " +
    std::string(TRIAL_URL) +
    " (the runner download is the first step), or `dovrask runner connect` if you already have an account.";

}  // namespace tarnvel::playbooks
