#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// Grades and records scope changes: what a person's edit of a story or epic means for the cards that are
/// planned below it. Keeps no state; any thread.
namespace tarnvel::replan_watch {

using config::Config;

// Grading two versions of a text.

/// From least to most severe.
inline constexpr std::array<std::string_view, 3> TIERS = {"cosmetic", "minor", "material"};
/// A changed sentence counts as a typo with at most so many replaced words, each at least so similar.
inline constexpr int TYPO_MAX_PAIRS = 2;
inline constexpr double TYPO_WORD_RATIO = 0.5;

/// A sentence that took the place of another.
struct UnitChange {
  std::string before, after;
  bool typo = false;
};
struct UnitDiff {
  std::string tier = "cosmetic";
  std::vector<std::string> added, removed;
  std::vector<UnitChange> changed;
  bool numbers = false;  // a changed pair differs in its numbers
};

/// The sentences of a markdown text, normalised so that layout, emphasis, letter case and closing marks do
/// not count.
std::vector<std::string> units(std::string_view text);
UnitDiff classify(std::string_view before, std::string_view after);
/// "cosmetic" for none; `ValueError` for a name that is no tier.
std::string worst(const std::vector<std::string>& tiers);

// The sections that carry the scope.

inline constexpr std::array<std::string_view, 2> JUDGED_PREFIXES = {"📝 Request", "✅ Acceptance"};

/// A heading without its marks and the blanks around it.
std::string_view heading_text(std::string_view heading);
bool is_judged(std::string_view heading);
/// A section's name for a log line.
std::string short_name(std::string_view heading);

struct SectionChange {
  std::string heading;
  std::string before, after;  // whole blocks, heading line first; "" when the section is gone
};
/// The judged sections of the old body whose content differs in the new one.
std::vector<SectionChange> changed_sections(std::string_view old_body, std::string_view new_body);

// Judging an edit.

/// A changed section and its grade.
struct SectionGrade : UnitDiff {
  std::string heading;
  std::string before, after;  // whole blocks, heading line first
};
struct ScopeJudgement {
  std::string tier;  // the worst of all sections
  std::vector<SectionGrade> sections;
  std::optional<std::string> record;  // of a material change: its file, relative to the hub
  bool flagged = false;
  std::vector<std::string> children;  // keys of the planned cards
};

struct JudgeOptions {
  std::string actor = {};          // "": "manager"
  std::optional<Date> today = {};  // nothing: the local date
  std::optional<Time> now = {};    // local time of day
};
/// Judges an edit that a person has just saved. A minor change gets a log entry on the card; a material one
/// a record and the card's `scope: changed`. Nothing when no judged section of a node with planned cards
/// changed. What fails on the way is thrown; the person's edit stands in any case.
std::optional<ScopeJudgement> after_human_edit(const fs::path& card,
                                               const std::vector<SectionChange>& changed,
                                               const JudgeOptions& options = {});

// Records: one markdown file per material change, with a later verdict on the planned cards.

struct CardVerdict {
  std::string key;
  bool outdated = false;
  std::string why;
};
struct ScopeVerdict {
  std::string by, at;  // at: YYYY-MM-DDTHH:MM
  int outdated = 0, total = 0;
  std::vector<CardVerdict> cards;
  std::string summary;
  std::string none;  // why nobody judged; then the rest is empty
};
struct RecordSection {
  std::string heading, before, after;
  std::vector<std::string> added, removed;
  std::vector<UnitChange> changed;
};
struct ScopeRecord {
  std::string at, by, tier;  // at: YYYY-MM-DDTHH:MM
  std::vector<RecordSection> sections;
  std::vector<std::string> children;
  int added = 0, removed = 0;
  std::string file;  // its name, without folder
  std::optional<ScopeVerdict> verdict;
};
Value to_json(const ScopeVerdict& verdict);
/// Without `verdict` when there is none.
Value to_json(const ScopeRecord& record);

/// The nearest folder above `path` that holds a `tarnvel.yml`.
std::optional<fs::path> hub_of(const fs::path& path);
/// Where a card's records lie; need not exist. `ValueError` for a key that is no single folder name.
fs::path record_dir(const Config& cfg, std::string_view key);

struct RecordOptions {
  std::string actor;
  std::string tier;
  std::vector<std::string> children;
  std::optional<Date> today = {};
  std::optional<Time> now = {};  // local time of day
};
/// Writes a new record, never over another one, and returns its file.
fs::path write_record(const Config& cfg, std::string_view key, const std::vector<SectionGrade>& sections,
                      const RecordOptions& options);
/// Nothing when the file cannot be read or is no record.
std::optional<ScopeRecord> parse_record(const fs::path& file);

/// The card's newest record. These look only in the card's own folder.
std::optional<ScopeRecord> latest_record(const Config& cfg, std::string_view key);
/// The record in the file of that name; the newest one when there is none.
std::optional<ScopeRecord> record_named(const Config& cfg, std::string_view key, std::string_view name = {});
fs::path record_path(const Config& cfg, std::string_view key, const ScopeRecord& record);
/// The day of the newest record, YYYY-MM-DD; "" without one.
std::string keep_date(const Config& cfg, std::string_view key);

/// Puts a verdict into a record, in place of an earlier one: `cards` and `summary` of what is given. Returns
/// it as the file now reads.
ScopeVerdict write_verdict(const fs::path& record, const ScopeVerdict& verdict,
                           std::string_view actor = "agent", std::optional<Time> now = {});
/// Notes that nobody judged.
ScopeVerdict write_verdict_none(const fs::path& record, std::string_view reason);

}  // namespace tarnvel::replan_watch
