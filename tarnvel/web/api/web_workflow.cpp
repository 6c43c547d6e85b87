/*
 * Checks, saves and migrates the statuses of a hub. A preview only validates; a save writes the
 * lifecycle, then updates the files that name statuses, then starts the rebuild, and answers with
 * a model from the config loaded anew. Workflow errors become replies with their own payload and
 * status.
 */
#include "tarnvel/web/api/web_workflow.h"

#include "tarnvel/base/console.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/workflow.h"
#include "tarnvel/scaffold.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::web_workflow {

using config::load_config;

namespace {

/// The workflow is saved already, whatever happens here.
void tell_agents_and_readers(const config::Config& before) {
  // A failure is only reported here: if it got out, the handler would leave after the write
  // without a rebuild or an answer.
  try {
    scaffold::retell_statuses(before, load_config(before.root));
  } catch (const std::exception& error) {
    swallowed("The files for agents still name the earlier statuses", error);
  }
}

}  // namespace

void WorkflowAPI::_workflow_get(const fs::path& hub) {
  _json(workflow::workflow_model(load_config(hub), hub));
}

void WorkflowAPI::_workflow_post(const fs::path& hub, const Map& req) {
  const std::string action = server::action_of(req), actor = server::actor_of(req);
  Value out;
  try {
    if (action == "preview") {
      workflow::validate_workflow(req.get("model"), load_config(hub));
      out = Map{{"ok", true}, {"valid", true}};
    } else if (action == "save") {
      // Loaded before the write, since retell_statuses() needs the earlier names to compare with
      // the new ones.
      const config::Config before = load_config(hub);
      out = workflow::write_lifecycle(hub, req.get("model"), actor, server::SURFACE);
      if (truthy(out.get("changed"))) {
        tell_agents_and_readers(before);
        jobs::_rebuild_async(hub);
      }
      out["model"] = workflow::workflow_model(load_config(hub), hub);
    } else if (action == "migrate") {
      out = workflow::migrate_status(hub, load_config(hub), field_text(req.get("from")),
                                     field_text(req.get("to")), actor, server::SURFACE);
      // A migration that moved 0 cards is no change, so no rebuild starts.
      if (truthy(out.get("migrated"))) jobs::_rebuild_async(hub);
    } else {
      return _refuse(400, "unknown action " + literal(action));
    }
  } catch (const workflow::WorkflowError& error) {
    return _json(error.payload(), error.status());
  }
  _json(std::move(out));
}

}  // namespace tarnvel::web_workflow
