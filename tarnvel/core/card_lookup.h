#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarnvel/core/cards.h"

/// Cards by key, cards below a node. Read afresh at every call.
namespace tarnvel::nodes {

/// The card and the name of its section; nothing and "" when there is none. An exact key wins over one
/// that differs in letter case.
std::pair<std::optional<cards::CardRecord>, std::string> find_card(const config::Config& cfg,
                                                                   const Value& key);
/// Every card below the node, itself not, in the order of `cards::collect`.
std::vector<cards::CardRecord> descendants(const config::Config& cfg, const std::string& key);

}  // namespace tarnvel::nodes
