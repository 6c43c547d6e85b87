#include <iostream>

#include "tarnvel/base/json.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/shipped.h"

namespace tarnvel::cli {

namespace {

/// A section that the hub does not declare goes by the name of its folder.
std::string section_folder(const config::Config& cfg, const std::string& name) {
  return is_dir(cfg.cards / name) ? name : playbooks::resolve_section(cfg, name);
}

int list_shipped(const Call& call) {
  const auto cfg = config::load_config(call.hub());
  shipped::Query query;
  query.since = call.date("--since");
  query.until = call.date("--until");
  query.lanes = shipped::lanes_of(call.value("--lane").value_or(""));
  for (const std::string& name : call.values("--section"))
    query.sections.push_back(section_folder(cfg, name));

  const shipped::ShippedResult result = shipped::shipped(cfg, query);
  if (call.has("--json")) {
    std::cout << json_pretty(to_json(result)) << "\n";
  } else {
    print_shipped(cfg, result);
  }
  return 0;
}

constexpr Command COMMANDS[] = {
    {"shipped", "[--since D] [--until D] [--lane all|done|totest] [--section S]… [--json]",
     "list the cards finished in a time window", list_shipped},
};

}  // namespace

Commands card_query_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
