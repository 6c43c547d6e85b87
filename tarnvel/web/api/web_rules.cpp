/*
 * Answers a read with the rules model, and a write with the outcome of storing one block plus a
 * model read again afterwards. A write to the account level is turned away before any block is
 * touched, in line with the model, which is built with that level not writable.
 */
#include "tarnvel/web/api/web_rules.h"

#include "tarnvel/core/identity.h"
#include "tarnvel/core/rules.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::web_rules {
namespace {

Value board_model(const fs::path& hub) {
  return rules::rules_model(hub, /*can_edit=*/true, /*account_writable=*/false);
}

}  // namespace

void RulesAPI::_rules_get(const fs::path& hub) { _json(board_model(hub)); }

void RulesAPI::_rules_post(const fs::path& hub, const Map& req) {
  const std::string level = folded(field_text(req.get("level"), "project"));
  if (level == "account") return _refuse(403, ACCOUNT_REFUSED, {{"field", "level"}});
  std::string actor = collapse(field_text(req.get("actor")));
  if (actor.empty()) actor = identity::actor(hub);
  Value out;
  try {
    out = rules::set_block(hub, level, field_text(req.get("block")), req.get("text"), actor);
  } catch (const rules::RulesError& error) {
    return _json(error.payload(), error.status());
  }
  // The rebuild follows real changes only, and the model comes after set_block() so that it holds
  // the new text.
  if (truthy(out.get("changed"))) jobs::_rebuild_async(hub);
  out["model"] = board_model(hub);
  _json(std::move(out));
}

}  // namespace tarnvel::web_rules
