#include <algorithm>

#include "tarnvel/web/api/web_cards.h"

namespace tarnvel::web_cards {

const StatusEntry* _entry_of(const Config& cfg, const Value& raw, const StatusTable* table) {
  const std::string wanted = trimmed_text(raw);
  return wanted.empty() ? nullptr : config::find_status(table ? *table : cfg.status_table, wanted);
}

std::string_view classify_move(const Config& cfg, const Value& current_raw, const Value& target_raw,
                               const StatusTable* table) {
  const StatusEntry* current = _entry_of(cfg, current_raw, table);
  const StatusEntry* target = _entry_of(cfg, target_raw, table);
  if (!current || !target || current->stage != "totest") return "plain";
  if (target->stage == "done") return "accept";
  return target->stage == "revise" ? "revise" : "plain";
}

}  // namespace tarnvel::web_cards
