/*
 * Holds the checks and the common write path for changing a card's fields, along with the helpers
 * that build refusals and replies. A change first passes the transition, priority and
 * classification checks, then goes to the file editor, whose result becomes either a refusal or a
 * reply with the card as it now stands. Refusals travel as exceptions that carry an HTTP status
 * and a JSON payload. Because the checks come before the edit, what they refuse leaves the file
 * alone.
 */
#include "tarnvel/web/api/web_cards/shared.h"

#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/change_class.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/web/state.h"

namespace tarnvel::web_cards {
namespace {

using Names = std::vector<std::string>;

// Compares regardless of case, with the value folded first, so " SET" is accepted for a status
// whose alias is "Set".
bool is_listed(const Names& names, const Value& value) {
  const std::string wanted = folded(text_form(value));
  return std::ranges::any_of(names, [&](const std::string& name) { return lower(name) == wanted; });
}

/// The words for the card's status and those that may follow it; nothing when no rule applies.
std::optional<Names> check_transition(const Config& cfg, const CardRecord& card, const Map& changes) {
  const Value* target = changes.find("status");
  const StatusEntry& current = cfg.status_entry(card.status, card.type);
  const config::Transitions& transitions = cfg.transitions_for(card.type);
  const auto rule = std::ranges::find(transitions, current.name, &config::Transitions::value_type::first);
  // No rule for the current status means that it may go anywhere. A rule with an empty list is
  // still a rule and holds the card where it is.
  if (!target || rule == transitions.end()) return std::nullopt;

  // The current status is included so that saving it again is no forbidden move. With "Open:
  // [Ready, Busy]" the words are those of Open, Ready and Busy.
  StatusTable reachable = {current};
  for (const std::string& name : rule->second) reachable.push_back(cfg.status_entry(name, card.type));
  Names allowed = _names_of(reachable);
  if (!is_listed(allowed, *target)) {
    throw refused(400,
                  "transition not allowed: " + current.name + " → " + text_form(*target) +
                      " (allowed: " + (rule->second.empty() ? "—" : join(rule->second, ", ")) + ")",
                  {{"field", "status"}});
  }
  return allowed;
}

void check_priority(const Config& cfg, const Value& priority) {
  // Null passes as no priority. In a pack without priorities a given value is refused with a
  // message of its own.
  if (priority.is_null() || is_listed(cfg.priorities, priority)) return;
  const std::string text =
      cfg.priorities.empty()
          ? "this pack declares no priority field"
          : "priority " + literal(priority) + " is not one of the pack's: " + join(cfg.priorities, ", ");
  throw refused(400, text, {{"priorities", cfg.priorities}, {"field", "priority"}});
}

// Uses 409 and lists the options, whereas an unknown priority gets 400.
CardMutationError not_an_option(const std::string& key, const Value& value, const Names& options) {
  const std::string text = key + " " + literal(value) + " is not one of: " + join(options, ", ");
  return {409, {{"ok", false}, {"options", options}, {"error", text}, {"field", key}}};
}

void check_classification(const Config& cfg, const Map& changes) {
  using namespace change_class;
  // An empty result from the validator means that the value is not recognised. Null is let
  // through, as it names no class.
  if (const Value& kind = changes.get("changeClass"); !kind.is_null() && valid_kind(kind, &cfg).empty()) {
    throw not_an_option("changeClass", kind, kinds_of(&cfg));
  }
  if (const Value& seen = changes.get("userFacing"); !seen.is_null() && valid_user_facing(seen).empty()) {
    throw not_an_option("userFacing", seen, {USER_FACING.begin(), USER_FACING.end()});
  }
}

List attempted_keys(const Map& changes, const Map& evidence_changes) {
  // Field changes come before evidence, so the first key, which the refusal reports as its field,
  // is a plain field if one was sent.
  List keys;
  for (const auto& [key, value] : changes) keys.push_back(key);
  for (const auto& [id, value] : evidence_changes) keys.push_back("evidence." + id);
  return keys;
}

}  // namespace

// Builds the error without throwing it, so callers write "throw refused(...)".
CardMutationError refused(int status, std::string_view text, const Map& extras) {
  return {status, refusal_payload(text, extras)};
}

std::string signature(const std::string& actor, std::string_view surface) {
  return " by " + actor + " (" + std::string(surface) + ")";
}

// The record passed in predates the edit, so the file is parsed again to show what was really
// written.
CardRecord read_again(const Config& cfg, const CardRecord& card) {
  std::optional<CardRecord> now = cards::parse_card(cfg, card.path);
  if (!now) throw RuntimeError(shown_path(card.path, cfg.root) + " can no longer be read as a card");
  return std::move(*now);
}

Value _fresh(const Config& cfg, const CardRecord& card) {
  return state::_card_json(cfg, read_again(cfg, card));
}

void add_scope(Map& reply, const std::optional<replan_watch::ScopeJudgement>& scope) {
  // Without a judgement the reply gets no "scope" key, which the later verdict step takes as
  // nothing to do.
  if (!scope) return;
  reply.set("scope", Map{{"tier", scope->tier},
                         {"flagged", scope->flagged},
                         {"children", scope->children},
                         {"record", or_null(scope->record)}});
}

Map _apply_set(const Config& cfg, const CardRecord& card, const Map& changes, const Map& evidence_changes,
               const std::function<std::string(const mutate::CardEditResult&)>& log_of) {
  mutate::EditOptions options = mutate::vocabularies(cfg, card);
  options.log_of = log_of;
  options.evidence_changes = evidence_changes;
  options.allowed_next = check_transition(cfg, card, changes);
  // Tells the editor that a card from the done bucket is moving to a status whose stage is not
  // done.
  options.reopens =
      card.bucket == "done" && cfg.status_entry(changes.get("status"), card.type).stage != "done";
  // Priority is checked before classification, so a request that is wrong in both hears about the
  // priority.
  check_priority(cfg, changes.get("priority"));
  check_classification(cfg, changes);

  const mutate::CardEditResult result = mutate::edit_card(card.path, changes, options);
  if (!result.missingEvidence.empty()) {
    throw refused(400, "required evidence missing: " + join(result.missingEvidence, ", "),
                  {{"missingEvidence", result.missingEvidence},
                   {"field", "evidence." + result.missingEvidence.front()}});
  }
  // Evidence counts as a change by itself. Callers must pass at least one change, because front()
  // needs a key to name. For "serial", "status" and "evidence.x" it names "serial".
  if (result.applied.empty() && result.evidence.empty()) {
    const List attempted = attempted_keys(changes, evidence_changes);
    throw refused(400, "no writable field in " + literal(attempted),
                  {{"rejected", result.rejected}, {"field", attempted.front()}});
  }
  return {{"ok", true},
          {"applied", result.applied},
          {"evidence", result.evidence},
          {"rejected", result.rejected},
          {"card", _fresh(cfg, card)}};
}

}  // namespace tarnvel::web_cards
