#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// What kind of change a technical card makes, and whether users see it. Pure functions; any thread.
namespace tarnvel::change_class {

/// The change kinds of a hub whose configuration lists none.
inline constexpr std::array<std::string_view, 5> KINDS = {"feature", "fix", "chore", "analysis", "docs"};
inline constexpr std::array<std::string_view, 2> USER_FACING = {"yes", "no"};
inline constexpr std::string_view DEFAULT_KIND = "feature";

struct ChangeClassification {
  std::string kind, user_facing;  // both "" for a card that is not classified
  bool derived = false;           // at least one of them is a suggestion
  std::string reason;             // of the suggestion
};

/// The hub's change kinds as it writes them, never empty; without a configuration those of `KINDS`.
std::vector<std::string> kinds_of(const config::Config* cfg = nullptr);
/// The kind that the value names in any letter case, as the hub writes it; "" when there is none.
std::string valid_kind(const Value& value, const config::Config* cfg = nullptr);
/// "yes" or "no", also for true, 1, y and their opposites; "" for anything else.
std::string valid_user_facing(const Value& value);
/// What the card stores, with a suggestion for what it does not. Nodes, functional cards and empty records
/// are not classified.
ChangeClassification classify(const cards::CardRecord& card, const config::Config* cfg = nullptr);
/// The progress-log text that records a stored classification.
std::string log_line(std::string_view kind, std::string_view user_facing);

}  // namespace tarnvel::change_class
