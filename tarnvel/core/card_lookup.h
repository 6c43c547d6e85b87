#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// Cards by key, cards below a node. Read afresh at every call.
namespace tarnvel::nodes {

/// A card and the name of its section; nothing and "" when there is none.
using FoundCard = std::pair<std::optional<cards::CardRecord>, std::string>;
/// An exact key wins over one that differs in letter case.
FoundCard find_card(const config::Config& cfg, const Value& key);
/// The same for several keys, in their order, in hardly more time than for one.
std::vector<FoundCard> find_cards(const config::Config& cfg, const std::vector<std::string>& keys);
/// The first card in the order of `cards::collect` that has exactly this key, whatever its file is called.
std::optional<cards::CardRecord> first_with_key(const config::Config& cfg, const std::string& key);
/// `ValueError` that names the files when several cards have this key, in any letter case.
void require_single(const config::Config& cfg, const std::string& key);
/// `ValueError` with the reason when a file is named after the key but cannot be read as a card.
void explain_missing(const config::Config& cfg, const std::string& key);
/// Every card below the node, itself not, in the order of `cards::collect`.
std::vector<cards::CardRecord> descendants(const config::Config& cfg, const std::string& key);
/// The card's `summary`, which its record leaves out; "" when its file no longer tells.
std::string summary_of(const cards::CardRecord& card);

}  // namespace tarnvel::nodes
