/*
 * Works out a card's change kind and whether users see the change. `classify` keeps what the card
 * validly stores and calls a suggestion helper only for a part that came back "", then joins the
 * helpers' reasons into one text. Words are compared folded, but a kind is returned in the hub's
 * own spelling. Nothing is kept between calls.
 */
#include "tarnvel/core/change_class.h"

#include "tarnvel/base/text.h"

namespace tarnvel::change_class {
namespace {

/// Work in these layers never shows to a user.
constexpr std::array<std::string_view, 2> HIDDEN_LAYERS = {"database", "integration"};

struct Suggestion {
  std::string value, reason;
};

// The bug rule needs the exact spelling "fix": in a hub with {"New", "Fix"} a Bug becomes "New".
// `front()` relies on `kinds_of` never giving an empty list.
Suggestion suggest_kind(std::string_view issue_type, const config::Config* cfg) {
  const std::string task_type = folded(issue_type);
  const std::vector<std::string> kinds = kinds_of(cfg);
  if (task_type == "bug" && contains(kinds, "fix")) return {"fix", "task type Bug reads as a fix"};

  const std::string kind = contains(kinds, DEFAULT_KIND) ? std::string(DEFAULT_KIND) : kinds.front();
  std::string reason = "no change kind stored — " + kind + " assumed";
  if (!task_type.empty()) reason += " (task type " + task_type + ")";
  return {kind, reason};
}

Suggestion suggest_user_facing(std::string_view card_layer) {
  const std::string layer = folded(card_layer);
  if (contains(HIDDEN_LAYERS, layer)) return {"no", "layer " + layer + " is not something a user sees"};
  return {"yes", "user-facing assumed" + (layer.empty() ? "" : " (layer " + layer + ")")};
}

}  // namespace

std::vector<std::string> kinds_of(const config::Config* cfg) {
  if (cfg && !cfg->change_kinds.empty()) return cfg->change_kinds;
  return {KINDS.begin(), KINDS.end()};
}

std::string valid_kind(const Value& value, const config::Config* cfg) {
  const std::string wanted = folded(field_text(value));
  // The list is a copy that lives as long as the loop, so moving a kind out of it leaves the
  // configuration untouched.
  for (std::string& kind : kinds_of(cfg)) {
    if (lower(kind) == wanted) return std::move(kind);
  }
  return "";
}

std::string valid_user_facing(const Value& value) {
  constexpr std::array<std::string_view, 4> YES = {"yes", "true", "1", "y"}, NO = {"no", "false", "0", "n"};
  const std::string word = folded(field_text(value));
  return contains(YES, word) ? "yes" : contains(NO, word) ? "no" : "";
}

ChangeClassification classify(const cards::CardRecord& card, const config::Config* cfg) {
  const bool empty = card.key.empty() && card.grounding.empty();
  if (empty || card.node || card.grounding == "functional") return {};
  // A stored word that is not valid comes back as "" and is then treated like a missing one.
  ChangeClassification result{valid_kind(card.changeClass, cfg), valid_user_facing(card.userFacing), false,
                              ""};

  std::vector<std::string> reasons;
  const auto fill_in = [&](std::string& value, Suggestion suggestion) {
    value = std::move(suggestion.value);
    reasons.push_back(std::move(suggestion.reason));
  };
  // The kind goes first, so its reason also stands first in the joined text.
  if (result.kind.empty()) fill_in(result.kind, suggest_kind(card.issueType, cfg));
  if (result.user_facing.empty()) fill_in(result.user_facing, suggest_user_facing(card.layer));
  if (!reasons.empty()) {
    result.derived = true;
    result.reason = join(reasons, "; ") + " — a suggestion until someone stores it.";
  }
  return result;
}

std::string log_line(std::string_view kind, std::string_view user_facing) {
  return "🏷 classified " + std::string(kind) + " · " +
         (user_facing == "yes" ? "user-facing" : "not user-facing");
}

}  // namespace tarnvel::change_class
