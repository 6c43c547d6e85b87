/*
 * Claims a card for someone who begins work on it. start_card finds and locks the card, refuses
 * nodes, and decides from stage and assignee whether somebody holds it already. It then either
 * returns early with the file untouched or writes status, assignee and log entry in a single
 * edit_card call. The lock is held from the final read to the end of that edit, so the decision
 * rests on the current state.
 */
#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/mutate.h"

namespace tarnvel::mutate {
namespace {

/// When the card's latest work began; without a known beginning its last activity.
std::string held_since(const cards::CardRecord& card) {
  // Searches from the end, so that the last move into progress counts, not the first.
  const auto flip = std::find_if(card.history.rbegin(), card.history.rend(),
                                 [](const cards::Flip& f) { return f.second == "inprog"; });
  if (flip != card.history.rend()) return date_text(flip->first);
  return card.lastActivity ? date_text(*card.lastActivity) : "";
}

/// The status of begun work; "" when the card's type has none, and its assignee alone tells who works on it.
std::string first_active_status(const config::Config& cfg, const std::string& type) {
  const auto& table = cfg.status_table_for(type);
  const auto entry = std::ranges::find(table, "inprog", &config::StatusEntry::stage);
  return entry == table.end() ? "" : entry->name;
}

/// The card as it is now that nobody else can change it.
struct LockedCard {
  cards::CardRecord card;
  std::string section;
  std::unique_lock<locks::FolderMutex> lock;
};

LockedCard find_and_lock(const config::Config& cfg, std::string_view key) {
  // It may be moved while we wait for it.
  constexpr int MOST_TRIES = 3;
  // The path is looked up without the lock, so the card is parsed again once the lock is held. If
  // another card or none lies there, the lock is released at the end of the round and the search
  // starts anew.
  for (int tries = 0; tries < MOST_TRIES; ++tries) {
    auto [found, section] = nodes::find_card(cfg, key);
    if (!found) break;
    auto lock = locks::lock_card(found->path);
    auto card = cards::parse_card(cfg, found->path);
    if (card && card->key == found->key) return {std::move(*card), std::move(section), std::move(lock)};
  }
  nodes::explain_missing(cfg, std::string(key));
  const std::string shown = upper(trim(key));
  throw LookupError(literal(shown) + " not found", shown);
}

}  // namespace

CardStartResult start_card(const config::Config& cfg, std::string_view key, std::string_view actor, bool take,
                           std::optional<Date> today) {
  // `lock` looks idle but must live until the function returns, as it covers the edit below.
  const auto [card, section, lock] = find_and_lock(cfg, key);
  if (card.node) {
    throw ValueError(card.key + " is a " + cfg.tier_label(card.type) +
                     " node — not implementable (start one of its technical cards instead)");
  }
  std::string claimant = collapse(actor);
  if (claimant.empty()) claimant = "manager";

  CardStartResult result;
  result.key = card.key;
  result.section = section;
  result.path = card.path;
  const std::string active = first_active_status(cfg, card.type);
  const bool begun =
      active.empty() ? card.bucket == "todo" || card.bucket == "revise" : card.bucket == "inprog";
  result.status = active.empty() ? cfg.status_name(card.status, card.type) : active;
  result.holder = trim(card.assignee);
  result.previous = {card.status, result.holder};
  result.since = held_since(card);
  result.reason = "implement start";
  // A card at another stage is claimed without `take` even if it has an assignee, as is a begun
  // card without one.
  if (begun && !result.holder.empty()) {
    result.already = lower(result.holder) == lower(claimant);
    // `take` matters just for a card held by somebody else; asking again for one's own card
    // changes nothing.
    result.refused = !result.already && !take;
    if (result.already || result.refused) return result;
    result.reason = "implement takeover from " + result.holder;
  }

  const std::string log =
      (active.empty() ? "taken by " : "→ **" + active + "** by ") + claimant + " (" + result.reason + ")";
  // Only a closed card that really gets a new status is marked as reopened.
  const auto edit =
      edit_card(card.path, {{"status", result.status}, {"assignee", claimant}},
                {.log = log, .today = today, .reopens = card.bucket == "done" && !active.empty()});
  if (!edit.rejected.empty()) {
    throw ValueError(card.key + ": the edit was rejected (" + join(edit.rejected, ", ") + ")");
  }
  result.changed = true;
  return result;
}

}  // namespace tarnvel::mutate
