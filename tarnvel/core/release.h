#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/schedule.h"

/// Releases of a hub: which cards a release holds, the draft card of its note, its publication. A release is
/// one folder `releases/<tag>/`.
///
/// What is refused is a `ReleaseError`. Every tag is checked before it becomes a path; keys are taken
/// trimmed, in any letter case. Any thread: `draft` and `publish_rows` hold the hub's `config::config_lock`;
/// who loads a release, changes and saves it needs it around all three.
namespace tarnvel::release {

using config::Config;

inline constexpr std::string_view RELEASES_DIR = "releases";
/// The texts that are written for a release; each is also the type of its draft card.
inline constexpr auto OUTPUTS = schedule::RELEASE_TEXTS;

/// Its text holds "exists" or "published" only when the state of the release forbids the action.
class ReleaseError : public Error {
 public:
  using Error::Error;
  std::string_view type() const noexcept override { return "ReleaseError"; }
};

/// The tag, trimmed: up to 32 letters, digits, dots, hyphens and underscores that can name a folder anywhere.
std::string valid_tag(std::string_view tag);
/// The release's `release.json`; need not exist.
fs::path release_path(const Config& cfg, std::string_view tag);

struct Exclusion {
  std::string key, reason, by, on;
};
/// What a person decided about a card, in place of the suggestion; "" where nothing is decided.
struct Decision {
  std::string key, kind, user_facing, by, on;
};
struct Stamp {
  std::string by, on;
};

/// Changes stay in the object until it is saved.
class Release {
 public:
  std::string tag, title;
  std::string status = "draft";  // or "published"
  /// Neither where the cards were named.
  std::optional<Date> since, until;
  std::vector<std::string> lanes;
  std::optional<Date> deploy_date;
  std::vector<std::string> include;  // upper-cased; an excluded key stays
  std::vector<std::string> wanted;   // those that a person took in as they were: publishing keeps them
  std::vector<Exclusion> exclude;
  std::vector<Decision> decisions;
  Stamp created;
  std::optional<Stamp> published;

  static Release load(const Config& cfg, std::string_view tag);
  /// Writes the release, and each new decision to its card. True when the release's file has changed.
  bool save(const Config& cfg);
  /// {`release`: {…}}, as the file holds it.
  Value to_dict() const;

  std::set<std::string> excluded_keys() const;
  /// The keys of `include` that are not excluded, in order.
  std::vector<std::string> included_keys() const;

  /// Puts a card into the scope, or back. These three are true when they changed something.
  bool include_key(std::string_view key);
  /// The same for a card that a person names, which need not be finished. Once that is saved, publishing
  /// keeps the card, also one that was in the scope already.
  bool add_key(std::string_view key);
  bool exclude_key(std::string_view key, std::string_view reason, std::string_view actor);

  struct Choice {
    std::optional<std::string> kind = {}, user_facing = {};
  };
  /// Refuses a change kind that the hub does not have, and a flag that is neither yes nor no.
  void decide(std::string_view key, std::string_view actor, const Choice& choice, const Config& cfg);

 private:
  std::set<std::string> unsaved_decisions_, unsaved_additions_;  // by key
};

/// Which cards a new release takes: those that are in no release yet and were finished in the period.
struct Scope {
  std::optional<Date> since = {}, until = {};  // neither: `default_period`
  std::vector<std::string> lanes = {};         // as `shipped::Query`
  std::vector<std::string> keys = {};          // when not empty, these cards, whenever they were finished
  std::string title = {};                      // "": the tag
  std::optional<Date> deploy_date = {};
  std::string actor = {};
};
/// Not saved yet. Refuses a tag that differs from another one only in letter case.
Release new_release(const Config& cfg, std::string_view tag, const Scope& scope);
/// The same without a tag. `exclude` may come from anyone, as for `exclude_entries`.
Release preview_release(const Config& cfg, const Scope& scope, const Value& exclude = {});
/// Excludes the cards of a list of mappings {`key`, `reason`}; other entries are skipped. True when that
/// changed something.
bool exclude_entries(Release& release, const Value& entries, std::string_view actor);

struct Period {
  std::optional<Date> since, until;

  Value to_json() const;
};
/// From the last day of the latest published release, else from the beginning, until today. Releases of named
/// cards, or only of those in review, do not count: they leave others behind.
Period default_period(const Config& cfg);

/// What the release page shows: {`tag`, `title`, `status`, `deploy_date`, `period`, `rows`, `undated`,
/// `count`, `note`, `guide`}. A row's `left_out` tells why the publication will leave the card out, else "".
Map scope_json(const Config& cfg, const Release& release);
/// Newest first; one that cannot be read is a line on standard error.
std::vector<Release> list_releases(const Config& cfg);
/// A row per release and one per guide draft: {`kind`, `tag`, `title`, `status`, `deploy_date`, `count`,
/// `card`, `path`}.
List list_with_state(const Config& cfg);
/// The first 100 lines of published notes and of the guide that hold every word of `q`: {`tag`, `title`,
/// `heading`, `line`, `text`, `path`}. A chapter of the guide has no tag.
List search_releases(const Config& cfg, std::string_view q);

// ---- The release note

std::string note_key(std::string_view tag);
std::optional<cards::CardRecord> note_card(const Config& cfg, std::string_view tag);
/// What the reviewer wants changed, {`on`, `text`}, while the note is in rework; else null.
Value revise_note(const Config& cfg, std::string_view tag);
/// Writes the note's card with the material for its writer and returns its file. Refuses a published release
/// and, without `reset`, a card that is there.
fs::path draft(const Config& cfg, const Release& release, const std::string& actor, bool reset = false);

/// Brings the note's card up to the cards of the release. Once somebody has written in it, only its table and
/// the material for its writer are made anew.
fs::path renew(const Config& cfg, const Release& release, const std::string& actor);
/// Commits and pushes what was written for a release: the draft's card with its files, the release, and the
/// section that drafts lie in. Why it has not reached the team, in sentences for people; "" when it has, or
/// when there is no remote. The caller must not hold the hub's lock.
std::string share_draft(const Config& cfg, const cards::CardRecord& draft, std::string_view tag);

struct PublishOptions {
  std::string actor;
  bool push = true;  // commit the changed files and push them; trouble is told in the result's `push`
  /// Of a note; nothing: the release's own, else today.
  std::optional<Date> deploy_date = {};
};
/// Publishes a note that a person has accepted, marks its cards as released and freezes the release: {`ok`,
/// `published`, `tag`, `path`, `stamped`, `left_out`, `deploy_date`, `push`}. Cards that were sent back, or
/// that another release has published meanwhile, are left out. A refusal writes nothing. The caller must not
/// hold the hub's lock, for git may take long.
Map publish_rows(const Config& cfg, std::string_view tag, const PublishOptions& options);

}  // namespace tarnvel::release
