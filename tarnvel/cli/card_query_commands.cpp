/*
 * Answers two questions about cards: what to read before implementing one, and which were finished
 * in a span of days. Options are checked and gathered into a query before the core searches, and
 * the result is printed as text or JSON.
 */
#include <iostream>

#include "tarnvel/base/json.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/card_reading.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/shipped.h"

namespace tarnvel::cli {

namespace {

int print_context(const Call& call) {
  const auto cfg = config::load_config(call.hub());
  // Without this, a key that two cards share could give the context of the wrong one.
  nodes::require_single(cfg, call.word(0));
  std::cout << format_card_context(card_reading::card_context(cfg, call.word(0))) << "\n";
  return 0;
}

int list_shipped(const Call& call) {
  const auto cfg = config::load_config(call.hub());
  shipped::Query query;
  query.since = call.date("--since");
  query.until = call.date("--until");
  // Equal dates pass and ask for a single day; with one date missing there is nothing to compare.
  if (query.since && query.until && *query.until < *query.since) {
    throw UsageError("--until lies before --since");
  }
  const std::string lane = call.value("--lane").value_or("all");
  if (lane != "all" && lane != "done" && lane != "totest") {
    throw UsageError("--lane is all, done or totest, got " + lane);
  }
  query.lanes = shipped::lanes_of(lane);
  for (const std::string& name : call.values("--section")) {
    // Empty names are dropped, so a blank --section leaves the query as if it had not been given.
    if (!name.empty()) query.sections.push_back(playbooks::section_folder(cfg, name));
  }

  const shipped::ShippedResult result = shipped::shipped(cfg, query);
  if (call.has("--json")) {
    std::cout << json_pretty(to_json(result)) << "\n";
  } else {
    print_shipped(cfg, result);
  }
  return 0;
}

constexpr Command COMMANDS[] = {
    {"card context", "KEY", "print what to read before implementing a card, with its cost in tokens",
     print_context},
    {"shipped", "[--since YYYY-MM-DD] [--until YYYY-MM-DD] [--lane all|done|totest] [--section S]… [--json]",
     "list the cards finished in a time window", list_shipped},
};

}  // namespace

Commands card_query_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
