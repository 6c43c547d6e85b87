#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/core/mutate.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/web/api/web_cards.h"

/// What the writers of the board share.
namespace tarnvel::web_cards {

CardMutationError refused(int status, std::string_view text, const Map& extras = {});
/// " by ada (live board)", for a log entry.
std::string signature(const std::string& actor, std::string_view surface);
/// The card as its file is now; `RuntimeError` when that is no card any more.
CardRecord read_again(const Config& cfg, const CardRecord& card);
/// The same as the board sees it.
Value _fresh(const Config& cfg, const CardRecord& card);
/// Tells in the reply how the edit was judged, when it was.
void add_scope(Map& reply, const std::optional<replan_watch::ScopeJudgement>& scope);

/// Checks fields and evidence against the hub's workflow and vocabularies and writes them, with the log entry
/// that `log_of` makes from what is written.
Map _apply_set(const Config& cfg, const CardRecord& card, const Map& changes, const Map& evidence_changes,
               const std::function<std::string(const mutate::CardEditResult&)>& log_of);

}  // namespace tarnvel::web_cards
