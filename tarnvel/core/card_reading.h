#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/kb_search.h"
#include "tarnvel/core/knowledge.h"

/// What an agent reads before it implements a card: the card, its story's request, its dependencies and the
/// documents it mentions, with their cost in tokens. Only reads.
namespace tarnvel::card_reading {

/// Where the tokens go. `kind`: card, story, deps, doc or doc-sections.
struct LedgerItem {
  std::string kind, ref;
  int tokens = 0;
};

struct StoryRequest {
  std::string key, task;
  std::string request;  // the manager's words, verbatim
};

struct Dependency {
  std::string key;     // upper-cased
  std::string status;  // "?" for an unknown card
  std::string task;
};

struct DocSection {
  kb_search::KbHit hit;
  std::string text;
};

/// A small document stands here whole, a large one as the sections that fit the card best.
struct Document {
  std::string ref;  // its path from the hub folder
  bool whole = false;
  std::int64_t bytes = 0;
  int tokens = 0;
  std::string text;
  std::vector<DocSection> sections;  // best first
};

struct CardContext {
  std::string key, section, task, status;
  std::vector<LedgerItem> items;
  std::string card_text;
  std::optional<StoryRequest> story;
  std::vector<Dependency> deps;
  std::vector<Document> docs;
  int total_tokens = 0, budget = 0;
  bool over = false;
};

/// The documents below `docs/` and `specs/` that a card's text mentions, as written there and with the file
/// found: in the hub, beside it, or in a code repository. In order of first mention.
std::vector<std::pair<std::string, fs::path>> linked_docs(std::string_view card_text,
                                                          const config::Config& cfg);

/// `LookupError` for an unknown key; `ValueError` when the card's file or its story's cannot be read as one.
CardContext card_context(const config::Config& cfg, const std::string& key,
                         int budget = knowledge::KB_TASK_BUDGET);
/// The ledger, then all texts; no LF at the end but the card's own.
std::string format_card_context(const CardContext& context);

}  // namespace tarnvel::card_reading
