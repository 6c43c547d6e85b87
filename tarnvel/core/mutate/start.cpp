#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/mutate.h"

namespace tarnvel::mutate {
namespace {

/// When the card's latest work began; without a known beginning its last activity.
std::string held_since(const cards::CardRecord& card) {
  const auto flip = std::find_if(card.history.rbegin(), card.history.rend(),
                                 [](const cards::Flip& f) { return f.second == "inprog"; });
  if (flip != card.history.rend()) return date_text(flip->first);
  return card.lastActivity ? date_text(*card.lastActivity) : "";
}

std::string first_active_status(const config::Config& cfg, const std::string& type) {
  const auto& table = cfg.status_table_for(type);
  const auto entry = std::ranges::find(table, "inprog", &config::StatusEntry::stage);
  return entry == table.end() ? "In Progress" : entry->name;
}

}  // namespace

CardStartResult start_card(const config::Config& cfg, std::string_view key, std::string_view actor, bool take,
                           std::optional<Date> today) {
  const auto [card, section] = nodes::find_card(cfg, key);
  if (!card) {
    nodes::explain_missing(cfg, std::string(key));
    const std::string shown = upper(trim(key));
    throw LookupError(literal(shown) + " not found", shown);
  }
  if (card->node) {
    throw ValueError(card->key + " is a " + cfg.tier_label(card->type) +
                     " node — not implementable (start one of its technical cards instead)");
  }
  std::string claimant = collapse(actor);
  if (claimant.empty()) claimant = "manager";

  CardStartResult result;
  result.key = card->key;
  result.section = section;
  result.path = card->path;
  result.status = first_active_status(cfg, card->type);
  result.holder = trim(card->assignee);
  result.previous = {card->status, result.holder};
  result.since = held_since(*card);
  result.reason = "implement start";
  if (card->bucket == "inprog" && !result.holder.empty()) {
    result.already = lower(result.holder) == lower(claimant);
    result.refused = !result.already && !take;
    if (result.already || result.refused) return result;
    result.reason = "implement takeover from " + result.holder;
  }

  const std::string log = "→ **" + result.status + "** by " + claimant + " (" + result.reason + ")";
  const auto edit = edit_card(card->path, {{"status", result.status}, {"assignee", claimant}},
                              {.log = log, .today = today});
  if (!edit.rejected.empty()) {
    throw ValueError(card->key + ": the edit was rejected (" + join(edit.rejected, ", ") + ")");
  }
  result.changed = true;
  return result;
}

}  // namespace tarnvel::mutate
