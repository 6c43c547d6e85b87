/*
 * Finds the table entry that a status text means, and tells from the stages of two entries whether
 * a move is an acceptance, a send-back or plain.
 */
#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/web/api/web_cards.h"

namespace tarnvel::web_cards {

const StatusEntry* _entry_of(const Config& cfg, const Value& raw, const StatusTable* table) {
  const std::string wanted = lower(trimmed_text(raw));
  if (wanted.empty()) return nullptr;
  const auto matches = [&](const std::string& name) { return lower(name) == wanted; };
  const StatusTable& entries = table ? *table : cfg.status_table;
  // The first match in table order wins, so an earlier entry's alias beats a later entry's name.
  const auto entry = std::ranges::find_if(entries, [&](const StatusEntry& status) {
    return matches(status.name) || std::ranges::any_of(status.aliases, matches);
  });
  // Points into the table, so it must not outlive it.
  return entry == entries.end() ? nullptr : &*entry;
}

std::string_view classify_move(const Config& cfg, const Value& current_raw, const Value& target_raw,
                               const StatusTable* table) {
  const StatusEntry* current = _entry_of(cfg, current_raw, table);
  const StatusEntry* target = _entry_of(cfg, target_raw, table);
  // Only moves out of "totest" are decisions; an unknown status makes the move plain.
  if (!current || !target || current->stage != "totest") return "plain";
  if (target->stage == "done") return "accept";
  return target->stage == "revise" ? "revise" : "plain";
}

}  // namespace tarnvel::web_cards
