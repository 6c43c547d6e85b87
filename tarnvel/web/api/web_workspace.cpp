/*
 * Writes the project files of an IDE for a hub and then, if wanted, launches the IDE on them. The
 * reply lists the folders included and the repositories that were missing, and tells whether the
 * launch worked.
 */
#include "tarnvel/web/api/web_workspace.h"

#include <algorithm>

#include "tarnvel/core/config.h"
#include "tarnvel/core/ides.h"
#include "tarnvel/playbooks.h"

namespace tarnvel::web_workspace {
namespace {

using playbooks::WORKSPACE_GENERATORS;
using playbooks::WorkspaceGenerator;

// Sorted so that the message does not depend on the order of the generators' table.
std::string offered_ides() {
  std::vector<std::string> ids;
  for (const WorkspaceGenerator& generator : WORKSPACE_GENERATORS) ids.emplace_back(generator.ide);
  std::ranges::sort(ids);
  return join(ids, ", ");
}

}  // namespace

void WorkspaceAPI::_workspace_post(const fs::path& hub, const Map& req) {
  const std::string ide = folded(field_text(req.get("ide"), "vscode"));
  const auto generator = std::ranges::find(WORKSPACE_GENERATORS, ide, &WorkspaceGenerator::ide);
  // The search gives end() for an unknown id, so this return must come before the generator is
  // used.
  if (generator == WORKSPACE_GENERATORS.end()) {
    return _refuse(400, "no workspace generator for '" + ide + "' — this engine offers: " + offered_ides(),
                   {{"field", "ide"}});
  }
  const config::Config cfg = config::load_config(hub);
  const playbooks::WorkspaceOutcome outcome = generator->write(cfg, std::nullopt);
  ides::Launch launch;
  // A missing `open` counts as yes; a null or false one leaves `launch` at its defaults. Without a
  // written path the IDE gets the hub's root.
  if (!req.has("open") || truthy(req.get("open")))
    launch = ides::launch(ide, outcome.path.empty() ? cfg.root : outcome.path);

  List folders, missing;
  for (const playbooks::WorkspaceFolder& folder : outcome.folders) folders.push_back(to_json(folder));
  for (const config::CodeRepo& repo : outcome.missing)
    missing.push_back(Map{{"id", repo.id}, {"path", repo.path}});
  _json(Map{{"ok", true},
            {"ide", ide},
            {"path", outcome.path.string()},
            {"written", outcome.changed},
            {"folders", folders},
            {"missing", missing},
            {"opened", launch.opened},
            {"note", launch.note}});
}

}  // namespace tarnvel::web_workspace
