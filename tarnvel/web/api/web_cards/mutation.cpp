/*
 * Applies the changes that a request asks of one card file. `mutate_card` chooses among three
 * ways: a new body goes to `replace_body`, the action "confirm" to `confirm`, and the rest to
 * `set_fields`. The last two run on a record read after the card's lock was taken, because their
 * rules depend on its present status and grounding. `edit_card_sections` is a separate entry for
 * edits of single sections. What is refused leaves as an exception with an HTTP status, and the
 * checks made here come before the write.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/sections.h"
#include "tarnvel/web/api/web_cards/shared.h"

namespace tarnvel::web_cards {
namespace {

/// Where an action takes a card.
struct Target {
  std::string_view stage;
  std::string_view name;  // with `progress`, for a table that has no status of the stage
  int progress;
  // Sent with status 400 when the requested status is unknown or of another stage.
  std::string_view complaint;
};
constexpr Target CONFIRM{"todo", "To Do", 0, "confirm must target a backlog-stage status"};
constexpr Target ACCEPT{"done", "Done", 100, "accept must target a closed-stage status"};
constexpr Target REVISE{"revise", "Revise", 60, "revise must target a rework-stage status"};

/// How much of each value a log entry shows.
constexpr std::size_t LOGGED_CHARACTERS = 60;

/// The requested status, which must be of the target's stage; without one the first that is.
StatusEntry target_entry(const Config& cfg, const CardRecord& card, const Target& target,
                         const Value& requested) {
  const StatusTable& table = cfg.status_table_for(card.type);
  if (truthy(requested)) {
    const StatusEntry* entry = _entry_of(cfg, requested, &table);
    if (!entry || entry->stage != target.stage) throw refused(400, target.complaint, {{"field", "status"}});
    return *entry;
  }
  const StatusTable entries = _stage_of(table, target.stage);
  if (!entries.empty()) return entries.front();
  // A table without the stage still yields a usable entry: for `ACCEPT` that is "Done" with
  // progress 100.
  return {std::string(target.name), std::string(target.stage), target.progress, {}, {}};
}

Map confirm(const Config& cfg, const CardRecord& card, const Map& req, const std::string& signed_by) {
  if (card.grounding != "functional") {
    throw refused(400, "only a functional (Draft) card can be confirmed into a real card");
  }
  // A status beside the action wins over one inside `set`; an empty one counts as not given.
  const Value& requested = truthy(req.get("status")) ? req.get("status") : req.get("set").get("status");
  const StatusEntry backlog = target_entry(cfg, card, CONFIRM, requested);
  // Once the grounding is "technical", the check above refuses a second confirm.
  Map changes{{"grounding", "technical"}, {"status", backlog.name}, {"progress", backlog.progress}};
  std::string log = "confirmed → active (" + backlog.name + ")" + signed_by;
  if (const std::string assignee = trimmed_text(req.get("assignee")); !assignee.empty()) {
    changes.set("assignee", assignee);
    log += ", assigned " + assignee;
  }
  // A missing, unreadable, zero or negative estimate is skipped without an error: "abc" becomes 0
  // and fails the test.
  if (const double hours = parse_finite(text_form(req.get("estimateHours"))).value_or(0); hours > 0) {
    changes.set("estimateHours", hours);
    log += ", est " + general(hours) + "h";
  }
  mutate::EditOptions options = mutate::vocabularies(cfg, card);
  options.log = log;
  // `options` belongs to this call, so the permission to write `grounding` given here ends with
  // this edit.
  options.writable_extra = {{"grounding", "text"}};
  const mutate::CardEditResult result = mutate::edit_card(card.path, changes, options);
  // Comes after the edit, so that an edit that throws does not complete the draft.
  playbooks::complete_draft(cfg, card.path, card.type, signed_by);
  return {
      {"ok", true}, {"applied", result.applied}, {"rejected", result.rejected}, {"card", _fresh(cfg, card)}};
}

Map replace_body(const Config& cfg, const CardRecord& card, const std::string& body, const std::string& actor,
                 const std::string& signed_by, const std::function<void()>& saved) {
  // Text of nothing but white space is refused too, before the file is touched.
  if (trim(body).empty()) throw refused(400, "empty body — refusing to wipe the card", {{"field", "body"}});
  mutate::BodyEditResult result;
  try {
    result = mutate::edit_body(card.path, body,
                               {.actor = actor,
                                .log = "description edited" + signed_by,
                                .log_request = "request edited" + signed_by,
                                .saved = saved});
  } catch (const request::RequestLocked& error) {
    throw refused(409, error.message());
  }
  // `applied` and `rejected` have fixed values because a failed edit throws and does not get here;
  // they give the reply the same keys as that of a confirm.
  Map reply{{"ok", true},
            {"applied", Map{{"body", true}}},
            {"rejected", List()},
            {"requestEdited", result.requestEdited},
            {"card", _fresh(cfg, card)}};
  add_scope(reply, result.scope);
  return reply;
}

/// The requested changes with the target's status and progress where they name none.
Map aimed_at(const Config& cfg, const CardRecord& card, const Target& target, const Map& requested) {
  const StatusEntry entry = target_entry(cfg, card, target, requested.get("status"));
  // The default goes in first and the request is merged over it: an accept that names progress 90
  // keeps 90 instead of the entry's 100.
  Map changes{{"progress", entry.progress}};
  changes.merge(requested);
  // An empty status is filled in as well as a missing one. A given one stays as it was written,
  // even when it is an alias.
  if (!truthy(changes.get("status"))) changes.set("status", entry.name);
  return changes;
}

/// A move into another stage brings the progress of its status, unless the changes name one.
void add_progress(const Config& cfg, const CardRecord& card, Map& changes) {
  const StatusTable& table = cfg.status_table_for(card.type);
  const StatusEntry* current = _entry_of(cfg, card.status, &table);
  const StatusEntry* target = _entry_of(cfg, changes.get("status"), &table);
  // Both statuses must be known, so a change without a status adds nothing. `has` asks for the key
  // and not for its value, so an explicit progress of 0 is kept.
  if (current && target && current->stage != target->stage && !changes.has("progress")) {
    changes.set("progress", target->progress);
  }
}

// Tells whether the card's file holds a finish date that still counts. `set_fields` writes today's
// date on an acceptance when this is false.
bool has_finish_date(const CardRecord& card) {
  // A date that was taken away leaves empty quotes.
  static const Pattern FINISHED(R"(^\s*finishedOn\s*:\s*(?!(""|'')\s*$)\S)", Pattern::MULTILINE);
  const std::string text = read_text(card.path);
  const std::optional<FrontMatter> front = front_matter(text);
  if (!front || !FINISHED.contains(front->yaml)) return false;
  // That of an earlier end stays where the card was reopened by hand.
  const bool outdated = card.bucket != "done" && std::ranges::any_of(card.history, [&](const auto& move) {
                          // With bucket "totest", finish D1 and a history entry (D1, "done"), the
                          // date belongs to the earlier end and is outdated. Had the finish been
                          // changed to D2, with no such entry, it would count.
                          return move.second == "done" && move.first == card.finish;
                        });
  return !outdated;
}

/// "status=Done, evidence.pr=12": the changes that are written, as they were asked for.
std::string description(const Map& changes, const Map& evidence_changes,
                        const mutate::CardEditResult& written) {
  // Goes through the requested maps for order and values, and uses the applied ones just to leave
  // out keys that were not written. A progress put in by `add_progress` is listed like a requested
  // one.
  std::vector<std::string> parts;
  const auto add = [&](const std::string& prefix, const Map& values, const Map& applied) {
    for (const auto& [key, value] : values) {
      if (applied.has(key))
        parts.push_back(prefix + key + "=" + std::string(first(text_form(value), LOGGED_CHARACTERS)));
    }
  };
  add("", changes, written.applied);
  add("evidence.", evidence_changes, written.evidence);
  return join(parts, ", ");
}

/// An acceptance, a send-back, or a plain change of fields and evidence.
Map set_fields(const Config& cfg, const CardRecord& card, const Map& req, const std::string& signed_by) {
  const std::string action = server::action_of(req), note = trimmed_text(req.get("note"));
  // A copy, because status, progress and finish date may be added below while the request stays as
  // it came.
  Map changes = req.get("set").map();
  const Map& evidence_changes = req.get("evidence").map();
  // A view into `action`, which therefore has to stay alive and unchanged to the end of the
  // method.
  std::string_view kind = action;
  // A named action decides by itself, whatever the card's current stage; `classify_move` is asked
  // only when there is none.
  if (action == "accept" || action == "revise") {
    changes = aimed_at(cfg, card, action == "accept" ? ACCEPT : REVISE, changes);
  } else if (!action.empty()) {
    throw refused(400, "unknown action " + literal(action));
  } else if (changes.empty() && evidence_changes.empty()) {
    throw refused(400, "nothing to change");
  } else {
    kind = classify_move(cfg, card.status, changes.get("status"), &cfg.status_table_for(card.type));
    add_progress(cfg, card, changes);
  }

  const std::string arrow = "→ **" + cfg.status_name(changes.get("status"), card.type) + "**";
  std::string log;
  if (kind == "accept") {
    // A date in the request comes first, then one in the file that still counts, then today.
    if (!changes.has("finishedOn") && !has_finish_date(card)) changes.set("finishedOn", date_text(today()));
    log = "ACCEPTED " + arrow + signed_by + (note.empty() ? "" : ": " + note);
  } else if (kind == "revise") {
    // Holds as well for a send-back that was recognised from the status change alone.
    if (note.empty()) throw refused(400, "a revise note is required", {{"field", "note"}});
    log = arrow + signed_by + ": " + note;
  } else {
    log = signed_by + (note.empty() ? "" : " — " + note);
  }
  const bool decided = kind == "accept" || kind == "revise";
  // The entry is made in a callback because a plain change lists what was written, which is known
  // only after the write. An example is "progress=80 by ada (live board) — half way"; a decision
  // names its new status instead.
  return _apply_set(cfg, card, changes, evidence_changes, [&](const mutate::CardEditResult& written) {
    return (decided ? "" : description(changes, evidence_changes, written)) + log;
  });
}

}  // namespace

Map edit_card_sections(const Config& cfg, const CardRecord& card, const Map& req, const std::string& actor,
                       std::string_view surface, const std::function<void()>& saved) {
  const Value& edits = req.get("sections");
  if (edits.list().empty()) throw refused(400, "sections must be a non-empty list");
  // The whole list is checked before the edit starts, so one malformed entry refuses all of them.
  // `text` has to be text but may be empty, whereas a blank heading or `base_sha` is refused.
  for (const Value& edit : edits.list()) {
    if (trimmed_text(edit.get("heading")).empty() || trimmed_text(edit.get("base_sha")).empty() ||
        !edit.get("text").is_text()) {
      throw refused(400, "malformed section entry — heading, base_sha and text are required");
    }
  }
  mutate::SectionEditResult result;
  try {
    result = mutate::edit_sections(card.path, edits,
                                   {.actor = actor,
                                    .surface = std::string(surface),
                                    .log_request = "✏ request edited" + signature(actor, surface),
                                    .saved = saved});
  } catch (const sections::SectionError& error) {
    // A section error brings its own status and payload, which are passed on unchanged; the two
    // below get a fixed status and just their message.
    throw CardMutationError(error.status(), error.payload());
  } catch (const request::RequestLocked& error) {
    throw refused(409, error.message());
  } catch (const ValueError& error) {
    throw refused(400, error.message());
  }
  Map reply{{"ok", true},
            {"applied", result.applied},
            {"sha", result.sha},
            {"sections", result.sections},
            {"requestEdited", result.requestEdited},
            {"card", _fresh(cfg, card)}};
  add_scope(reply, result.scope);
  return reply;
}

Map mutate_card(const Config& cfg, const CardRecord& card, const Map& req, const std::string& actor,
                std::string_view surface, const std::function<void()>& saved) {
  const std::string signed_by = signature(actor, surface);
  const bool confirming = server::action_of(req) == "confirm";
  // The test is for null, not for emptiness: an empty body goes to `replace_body` and is refused
  // there, instead of being taken for a change of fields. When confirming, a body in the request
  // is ignored.
  if (const Value& body = req.get("body"); !confirming && !body.is_null()) {
    return replace_body(cfg, card, text_form(body), actor, signed_by, saved);
  }
  // Only a new text may be the choice.
  merges::require_chosen(card.path);
  // The rules go by the status that the card has when it is written; an agent may just have moved it.
  const auto lock = locks::lock_card(card.path);
  // The card is read after the lock is taken; the passed record could show an older status and
  // lead to the wrong kind of move. Both methods need the same parameters and result, as one call
  // serves either.
  return (confirming ? confirm : set_fields)(cfg, read_again(cfg, card), req, signed_by);
}

}  // namespace tarnvel::web_cards
