/*
 * Passes label requests on to the core label functions and answers with the label model as it
 * stands after the change. A refusal thrown there becomes the reply, tied to the field it
 * concerns.
 */
#include "tarnvel/web/api/web_labels.h"

#include "tarnvel/core/labels.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::web_labels {

void LabelsAPI::_labels_get(const fs::path& hub) { _json(labels::labels_model(hub)); }

void LabelsAPI::_labels_post(const fs::path& hub, const Map& req) {
  const std::string action = server::action_of(req), name = field_text(req.get("name"));
  Value out;
  try {
    if (action == "add" || action == "adopt") {
      out = labels::add_label(hub, name);
    } else if (action == "remove") {
      out = labels::remove_label(hub, name);
    } else if (action == "rename") {
      out =
          labels::rename_label(hub, name, field_text(req.get("to")), server::actor_of(req), server::SURFACE);
    } else {
      return _refuse(400, "unknown action " + literal(action));
    }
  } catch (const labels::LabelsError& error) {
    // A refused rename points at `to`, except that a 404 points at `name`, as every other refusal
    // does.
    return _refuse(error, action == "rename" && error.status() != 404 ? "to" : "name");
  }
  // An `add` of a label that is already listed comes back unchanged and starts no rebuild.
  if (truthy(out.get("changed"))) jobs::_rebuild_async(hub);
  out.make_map().merge(labels::labels_model(hub).map());
  _json(std::move(out));
}

}  // namespace tarnvel::web_labels
