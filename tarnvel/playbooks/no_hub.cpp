#include <algorithm>

#include "tarnvel/base/about.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/playbooks.h"
#include "tarnvel/playbooks/texts.h"

namespace tarnvel::playbooks {

std::string no_hub_message(const fs::path& start) {
  std::vector<std::string> rows;
  for (const auto& [guid, entry] : registry::list_hubs("active")) {
    const std::string& folder = entry.get("path").text();
    if (folder.empty()) continue;
    const auto pid = hubs::project_id_of(folder);
    if (pid && !pid->empty()) rows.push_back(*pid + "  →  " + folder);
  }
  std::ranges::sort(rows);
  return fill(NO_HUB, {{"no_hub", std::string(NO_HUB_SENTENCE)},
                       {"start", start.string()},
                       {"projects", rows.empty() ? "none yet" : join(rows, "\n  ")},
                       {"trial", TRIAL_URL}});
}

}  // namespace tarnvel::playbooks
