#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/change_class.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/replan_watch.h"

/// Every checked card edit; the inbox.
///
/// Each call reads a card file, changes only the lines it must, adds at most one log entry and replaces the
/// file at once. It holds the card's lock meanwhile: edits of any threads and processes take turns.
/// `today` dates the entry; nothing means the local date. An empty `log` makes no entry. A file without front
/// matter is a `ValueError`, one that cannot be read or written an `OsError` or `DecodeError`.
namespace tarnvel::mutate {

struct CardEditResult {
  Map applied, evidence;                     // key → the YAML text written for it
  std::vector<std::string> rejected;         // card keys, and "evidence.<id>"
  std::vector<std::string> missingEvidence;  // when not empty, nothing was written
};
/// Words in any letter case, blanks around do not matter.
using Vocabulary = std::optional<std::vector<std::string>>;
/// The log entry, and what the changes are checked against.
struct EditOptions {
  std::string log = {};
  std::optional<Date> today = {};
  Vocabulary valid_statuses = {};                          // nothing, or none: any
  std::map<std::string, std::string> writable_extra = {};  // further card keys → field type
  Vocabulary allowed_next = {};                            // statuses that may follow; nothing: any
  List evidence_manifest = {};                             // mappings {`id`, `type`, `required`}
  Map evidence_changes = {};                               // evidence id → value
  std::vector<std::string> review_statuses = {}, closed_statuses = {};
  Vocabulary valid_priorities = {};    // nothing: no priority, for only a hub has some
  Vocabulary listed_labels = {};       // a label outside it stays on the card; nothing: none does
  Vocabulary valid_task_types = {};    // nothing: any
  Vocabulary valid_change_kinds = {};  // nothing: those of a hub that lists none
  std::function<std::string(const CardEditResult&)> log_of = {};  // makes the entry from what is written
  bool reopens = false;  // a new status takes the card out of the closed stage: its finish date goes
};
/// What the hub and its pack allow on this card.
EditOptions vocabularies(const config::Config& cfg, const cards::CardRecord& card);
/// Sets front-matter fields and evidence values. What is not acceptable is listed in `rejected`, the rest is
/// written. A move into review, or from review to closed, needs all required evidence.
CardEditResult edit_card(const fs::path& card, const Map& changes, const EditOptions& options = {});

/// Adds a release tag to the card's `releasedIn`. False, and nothing is written, when it stands there already
/// or is blank.
bool stamp_released(const fs::path& card, std::string_view tag, std::string_view log = {},
                    std::optional<Date> today = {});
/// The same for `documentedIn`.
bool stamp_documented(const fs::path& card, std::string_view tag, std::string_view log = {},
                      std::optional<Date> today = {});

struct CardStartResult {
  std::string key, section;
  fs::path path;
  std::string status;  // the one that a started card has
  struct {
    std::string status, assignee;
  } previous;
  std::string holder;  // who had it before
  std::string since;   // when its latest work began, YYYY-MM-DD
  bool changed = false;
  bool already = false;  // the actor holds it
  bool refused = false;  // someone else holds it
  std::string reason;
};
/// Claims a card for implementation: first in-progress status (without one it keeps its own), `actor` as
/// assignee. A card that someone else holds is left alone without `take`. `LookupError` for an unknown key,
/// `ValueError` for a node.
CardStartResult start_card(const config::Config& cfg, std::string_view key, std::string_view actor,
                           bool take = false, std::optional<Date> today = {});

struct BodyOptions {
  std::string actor = {};
  std::string actor_kind = "human";  // any other kind may not change the Request
  std::string surface = {};          // where a section edit was made, for its log line
  std::string log = {};
  std::string log_request = {};  // instead of `log` when the Request changed
  std::optional<Date> today = {};
  /// Called once the edit is saved, before it is judged, which may take long: lets go what the caller holds.
  std::function<void()> saved = {};
};
struct BodyEditResult {
  bool requestEdited = false;
  std::optional<replan_watch::ScopeJudgement> scope;
};
/// Replaces everything below the front matter. `ValueError` for a blank body, `request::RequestLocked` when
/// an agent would change the Request. A person's edit is judged for its scope; a judge that fails is one line
/// on standard error.
BodyEditResult edit_body(const fs::path& card, std::string_view body, const BodyOptions& options = {});

struct SectionEditResult {
  std::vector<std::string> applied;  // short titles
  std::vector<replan_watch::SectionChange> changed;
  bool requestEdited = false;
  std::optional<replan_watch::ScopeJudgement> scope;
  std::string sha;  // of the whole file
  Value sections;   // `sections::section_map` of the file as it is now
};
/// Replaces `## ` sections that still have the fingerprint the editor saw. `edits` may come from anyone: a
/// list of mappings {`heading`, `base_sha`, `text`}, else `ValueError`. All or none are written:
/// `SectionError`, `StaleSection` and `RequestLocked` leave the file alone. Judged as `edit_body`.
SectionEditResult edit_sections(const fs::path& card, const Value& edits, const BodyOptions& options = {});

/// Adds a person's message to the open part of the hub's inbox, made when missing; returns its file.
fs::path append_inbox(const fs::path& hub, std::string_view message, std::string_view author,
                      std::optional<Date> today = {});

}  // namespace tarnvel::mutate
