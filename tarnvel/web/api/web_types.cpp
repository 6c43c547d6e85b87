/*
 * Adds, removes and renames task types, and answers with the change joined to the vocabulary as it
 * stands afterwards. An unknown action returns before the rebuild.
 */
#include "tarnvel/web/api/web_types.h"

#include "tarnvel/core/type_vocab.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::web_types {

void TypeVocabAPI::_task_types_get(const fs::path& hub) { _json(to_json(type_vocab::task_types_model(hub))); }

void TypeVocabAPI::_task_types_post(const fs::path& hub, const Map& req) {
  const std::string action = server::action_of(req), actor = server::actor_of(req);
  const std::string name = field_text(req.get("name"));
  type_vocab::TaskTypeChange change;
  try {
    if (action == "add") {
      change = type_vocab::add_type(hub, name);
    } else if (action == "remove") {
      change = type_vocab::remove_type(hub, name, field_text(req.get("migrate_to")), actor, server::SURFACE);
    } else if (action == "rename") {
      change = type_vocab::rename_type(hub, name, field_text(req.get("to")), actor, server::SURFACE);
    } else {
      return _refuse(400, "unknown action " + literal(action));
    }
  } catch (const type_vocab::TypeVocabError& error) {
    // Picks the input to mark. An error with `types` belongs to `migrate_to` whatever the action;
    // without it, a rename that fails with 409 marks `to`, one with 404 marks `name`, because the
    // type to rename was not found, and an add marks `name`.
    const bool for_target = error.payload().has("types");
    const bool for_new_name = action == "rename" && error.status() != 404;
    return _refuse(error, for_target ? "migrate_to" : for_new_name ? "to" : "name");
  }
  if (change.changed) jobs::_rebuild_async(hub);
  Value out = to_json(change);
  out.make_map().merge(to_json(type_vocab::task_types_model(hub)).map());
  _json(std::move(out));
}

}  // namespace tarnvel::web_types
