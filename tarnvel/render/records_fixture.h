#pragma once

#include <string>
#include <string_view>

#include "tarnvel/base/yaml.h"
#include "tarnvel/core/cards.h"

/// Records for the tests of the pages, without files.
namespace tarnvel::testing {

inline Date day(std::string_view text) { return parse_date(text).value(); }

/// A hub without a deadline, of one developer, on Wednesday 5 March 2025.
inline config::Config page_config() {
  config::Config cfg("/hub", "shop", "Shop");
  cfg.fixed_today = day("2025-03-05");
  return cfg;
}

/// A card of the section `a` with fields such as `key: K-1, status: Done, finishedOn: 2025-03-03`.
inline cards::CardRecord record(std::string_view fields) {
  const config::Config cfg = page_config();
  const Value block = yaml_load("{" + std::string(fields) + "}");
  cards::CardRecord card = cards::work_of(cfg, block);
  card.key = field_text(block.get("key"), "K-1");
  card.story = field_text(block.get("story"));
  card.task = field_text(block.get("task"));
  card.assignee = field_text(block.get("assignee"));
  card.grounding = field_text(block.get("grounding"), "technical");
  card.node = card.type == "story";
  card.unscheduled = cfg.unscheduled_types.contains(card.type);
  for (const Value& key : block.get("dependsOn").list()) card.deps.push_back(key.text());
  card.finish = parse_date(field_text(block.get("finishedOn")));
  card.path = cfg.cards / "a" / (lower(card.key) + ".md");
  return card;
}

}  // namespace tarnvel::testing
