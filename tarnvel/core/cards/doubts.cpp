#include <map>

#include "tarnvel/base/text.h"
#include "tarnvel/core/cards.h"

namespace tarnvel::cards {
namespace {

bool has_known_status(const Config& cfg, const CardRecord& card) {
  // New functional cards are drafts, whatever the hub's statuses are.
  if (card.node || card.status.empty() || folded(card.status) == "draft") return true;
  if (!card.type.empty() && cfg.type_tables.contains(card.type)) {
    return config::find_status(cfg.status_table_for(card.type), card.status) != nullptr;
  }
  return cfg.status_lookup.contains(folded(card.status));
}

std::string listed(const std::vector<std::string>& keys) {
  constexpr std::size_t MOST = 5;
  if (keys.size() <= MOST) return join(keys, ", ");
  return join({keys.begin(), keys.begin() + MOST}, ", ") + " and " + std::to_string(keys.size() - MOST) +
         " more";
}

}  // namespace

std::vector<std::string> find_doubts(const Config& cfg, const Sections& sections) {
  std::map<std::string, std::vector<std::string>> files_by_key, keys_by_status, keys_by_dependency;
  for (const SectionCards& section : sections) {
    for (const CardRecord& card : section.cards) {
      files_by_key[upper(card.key)].push_back(shown_path(card.path, cfg.root));
      if (!has_known_status(cfg, card)) keys_by_status[card.status].push_back(card.key);
      if (card.bucket == "done") continue;
      for (const std::string& key : card.deps) keys_by_dependency[upper(key)].push_back(card.key);
    }
  }
  std::vector<std::string> doubts;
  for (const auto& [key, files] : files_by_key) {
    if (files.size() == 1) continue;
    doubts.push_back(key + " is the key of " + std::to_string(files.size()) +
                     " cards — give the newer ones a new key and file name: " + listed(files));
  }
  for (const auto& [status, keys] : keys_by_status) {
    doubts.push_back("the hub has no status " + literal(status) +
                     ", it counts as one to do: " + listed(keys));
  }
  for (const auto& [key, waiting] : keys_by_dependency) {
    if (!files_by_key.contains(key))
      doubts.push_back("no card is called " + key + ", for which " + listed(waiting) + " waits");
  }
  return doubts;
}

}  // namespace tarnvel::cards
