#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// Reads card files into records, by section. Never writes.
namespace tarnvel::cards {

using config::Config;

struct DodCount {
  int done = 0, total = 0;
};

/// A dated move of a card into a stage.
using Flip = std::pair<Date, std::string>;

/// One card as its file tells it; the fields stand in the order of its JSON form.
struct CardRecord {
  std::string key, story, task;
  std::vector<std::string> labels;
  std::string priority;
  int priorityRank = 0;
  std::string issueType, changeClass, userFacing, layer;
  std::vector<std::string> releasedIn, documentedIn;
  std::string status;
  std::string type;  // "" for a plain card
  bool node = false, unscheduled = false;
  std::string parent;  // upper-cased key
  std::string scope;
  std::string grounding;  // "functional" or "technical"
  std::string bucket;     // one of config::BUCKETS
  int progress = 0;
  std::string assignee;
  double est = 0;
  bool estimated = false;
  double spent = 0, remaining = 0;
  std::vector<std::string> deps;
  Map evidence;
  DodCount dod;
  std::vector<Flip> history;
  std::optional<Date> finish, deadline;
  std::optional<std::string> requestBy;
  std::optional<Date> lastActivity;
  std::vector<std::string> unread;  // "deadline '1.5.' is no date like 2025-03-05"
  fs::path path;
};
/// Dates as YYYY-MM-DD, the path as text.
Value to_json(const CardRecord& card);

/// The file's record; nothing when it is no card. Never throws for what a file holds.
std::optional<CardRecord> parse_card(const Config& cfg, const fs::path& path);
/// A record with nothing but the type, bucket, progress and hours that a `card` mapping gives; a node's is
/// read like any other.
CardRecord work_of(const Config& cfg, const Value& block);
/// The bucket of a raw status value; "todo" for an unlisted one.
std::string norm_status(const Config& cfg, const Value& raw);

/// A hub's sections in configured order, the cards of each in the natural order of their file names.
struct SectionCards {
  std::string section;
  std::vector<CardRecord> cards;
};
using Sections = std::vector<SectionCards>;

/// A file with front matter that gave no record.
struct SkippedCard {
  std::string path;  // relative to the hub, with "/"
  std::string section, reason;
};
Value to_json(const SkippedCard& skipped);

extern const char* const SKIP_NOT_YAML;
extern const char* const SKIP_NO_CARD_BLOCK;
extern const char* const SKIP_NO_KEY;

/// A section folder and its card files in natural order, unread.
struct SectionFiles {
  std::string section;
  std::vector<fs::path> files;
  bool tracked = false;  // it has a `_progress.md`
};
/// All section folders in the order of their names; with `only`, just the files of those names: lower-cased
/// here, in any letter case there. `OsError` when the cards folder cannot be listed.
std::vector<SectionFiles> section_files(const Config& cfg, const std::set<std::string>& only = {});
/// The same files in one list, in the order of `collect`.
std::vector<fs::path> card_files(const Config& cfg);

/// The place of a card's file in its section: T2.md before T10.md; names that differ only in letter case or
/// leading zeros stand in the order of their bytes.
struct FileOrder {
  NaturalKey pieces;
  std::string name;

  bool operator<(const FileOrder& other) const;
  bool operator==(const FileOrder& other) const { return name == other.name; }
};
FileOrder natural_key(std::string_view name);

/// Reads every card of the hub afresh, on all cores. `OsError` when the cards folder cannot be listed.
Sections collect(const Config& cfg);
std::pair<Sections, std::vector<SkippedCard>> collect_with_skipped(const Config& cfg);

/// What people should look into although the cards can be read, a line each: keys that several cards have,
/// statuses and dependencies that the hub does not know, and values that cannot be read.
std::vector<std::string> find_doubts(const Config& cfg, const Sections& sections);

/// Readings of a card's body, the text after the front matter.
DodCount dod_count(std::string_view body);
std::vector<Flip> flip_history(const Config& cfg, std::string_view body);
std::optional<Date> finish_date(const Config& cfg, std::string_view body, std::string_view bucket);
std::optional<Date> last_log_date(std::string_view body);

}  // namespace tarnvel::cards
