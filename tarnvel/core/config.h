#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/status_rules.h"

namespace tarnvel::packs {
struct Pack;
}

/// Reads `tarnvel.yml` and changes it safely.
namespace tarnvel::config {

inline constexpr std::string_view CONFIG_FILENAME = "tarnvel.yml";
/// The notes that a section's team keeps in its folder.
inline constexpr std::string_view TRACKER_FILENAME = "_progress.md";
/// What belongs to cards, and sources: uploaded files, records.
inline constexpr std::string_view FILES_REL = "cards/_files";
/// Statuses that a person may set on a node card in place of the derived phase.
inline constexpr std::array<std::string_view, 3> NODE_OVERRIDES = {"Parked", "Cancelled", "Closed"};

/// `tarnvel.yml` cannot be used: `<path of the file>: <what is wrong>`.
class ConfigError : public ValueError {
 public:
  using ValueError::ValueError;
  std::string_view type() const noexcept override { return "ConfigError"; }
};

/// A number that prints as the file spells it: 24 as "24", 24.0 as "24.0".
struct Number {
  double value = 0;
  std::string text = "0";

  Number() = default;
  Number(int number);
  Number(double number);
  Number(double number, std::string spelling) : value(number), text(std::move(spelling)) {}
  operator double() const { return value; }
};

struct Section {
  std::string name;  // the folder below `cards`
  std::string title;
  std::vector<std::string> aliases;
};

struct CodeRepo {
  std::string id;
  std::string path;  // usable as it stands; may be empty
};

/// A line of the `knowledge` block, as written.
struct KnowledgeEntry {
  std::string path, kind, pattern, note;
};

struct Tier {
  std::string type;  // card type id
  std::string label;
};

/// A hub's configuration: a plain value, safe to read from several threads. Its functions give an answer
/// for every input; `raw` is any YAML value, an empty `type` means a plain card.
struct Config {
  /// Everything else as an empty file gives it.
  Config(fs::path root, std::string project_id, std::string project_name);

  fs::path root;   // the hub folder: absolute, links followed
  fs::path cards;  // root / "cards"
  fs::path files;  // root / FILES_REL

  std::string project_id, project_name, project_code, language;
  std::string profile = "software";

  std::shared_ptr<const packs::Pack> pack;  // null without a pinned pack
  std::string pack_id = "none", pack_version = "0";
  std::string pack_ref;  // "" without one

  std::vector<CodeRepo> code_repos;
  std::vector<std::string> remote_repos;
  std::vector<KnowledgeEntry> knowledge;  // `resolve_knowledge` finds their files

  std::vector<Section> sections;
  std::vector<std::string> section_order;
  std::map<std::string, std::string> section_titles;   // given titles only
  std::map<std::string, std::string> section_aliases;  // folded alias or name → section

  std::optional<Date> deadline;
  Number team_devs = 1, hours_per_dev_day = 8, capacity_per_day = 8;
  std::map<std::string, Number> tshirt_hours;  // by upper-cased size
  Number default_hours = 4.0, est_min = 0.5, est_max = 24.0;
  int pace_window_wd = 10;
  std::vector<Date> holidays;
  std::string scheduling = "time";  // or "none"

  std::vector<StatusEntry> statuses;                            // the declared default table, else empty
  std::vector<StatusEntry> status_table;                        // the default table, never empty
  std::map<std::string, std::string> status_lookup;             // folded name or alias → stage
  Transitions transitions;                                      // of the default table
  std::map<std::string, std::vector<StatusEntry>> type_tables;  // card types with statuses of their own
  std::map<std::string, Transitions> type_transitions;

  std::vector<Tier> hierarchy;  // outer tier first
  std::string hierarchy_leaf;   // card type of technical cards; "" for plain ones
  bool hierarchy_declared = false;
  std::set<std::string> hierarchy_types, unscheduled_types;
  std::map<std::string, std::string> type_names;  // card types of the pack: id → name

  std::string global_title, dom_prefix, gen_note, generator_label = "tarnvel";
  bool flow_metrics = true;
  int port = 8010;
  Number files_max_mb = 25, files_warn_mb = 10;

  std::vector<std::string> task_types, labels, change_kinds, priorities;
  std::string task_type_default = "Task";           // the first task type, when there are any
  std::map<std::string, std::string> hub_guidance;  // role → text
  std::map<std::string, std::string> rules;         // block → text
  std::vector<std::string> business;                // answers to the pack's questions: "Country: Japan"
  std::vector<std::string> warnings;                // unreadable values that were replaced by defaults

  /// For tests: the date that `today` gives.
  std::optional<Date> fixed_today;

  /// The type's own table, else the default one.
  const std::vector<StatusEntry>& status_table_for(std::string_view type) const;
  /// The entry whose name or alias is `raw`; else the table's first todo entry, else To Do.
  const StatusEntry& status_entry(const Value& raw, std::string_view type = "") const;
  int status_progress(const Value& raw, std::string_view type = "") const;
  /// The matching entry's name; an unlisted text as it is; the fallback entry's name for an empty one.
  std::string status_name(const Value& raw, std::string_view type = "") const;
  /// All entries of a stage: the default table's, then those of card types with tables of their own.
  std::vector<StatusEntry> stage_statuses(std::string_view stage) const;
  const Transitions& transitions_for(std::string_view type) const;
  /// The position in `priorities`; their count for an unlisted one.
  int priority_rank(std::string_view priority) const;
  /// The tier's label, else the card type's name, else the id.
  std::string tier_label(std::string_view type) const;
  /// The section's title, else its name as it is, or as `display_name` writes it.
  std::string section_title_or_name(const std::string& section) const;
  std::string section_title_or_display_name(const std::string& section) const;
  /// Where the files of a card lie, if it has any. Nothing when no folder can be called like the key.
  std::optional<fs::path> files_of(std::string_view key) const;
  /// The local date.
  Date today() const;
};

/// Reads the file afresh. `ConfigError` when it cannot be used; unreadable single values become defaults
/// with a line in `warnings`. Prints nothing, changes nothing.
Config load_config(const fs::path& hub);

struct KnowledgeSource {
  std::string path;  // as written
  std::string kind, note;
  bool exists = false, is_dir = false;
  std::vector<fs::path> files;
};
/// The configured knowledge sources in file order, with the files they name now.
std::vector<KnowledgeSource> resolve_knowledge(const Config& cfg);

/// Changes `tarnvel.yml`: `change` gets its text, "" for a missing one, and gives the new one. The file is
/// replaced at once, and only by a text that loads; else it stays and `ConfigError` is thrown. What `change`
/// throws passes. True when it wrote.
bool edit_config(const fs::path& hub, const std::function<std::string(const std::string&)>& change);
/// The same checks and errors, but nothing is written: for who changes other files first.
void try_config_edit(const fs::path& hub, const std::function<std::string(const std::string&)>& change);
/// Held by whoever changes more than a single card of the hub: its `tarnvel.yml`, its lists, its hierarchy.
/// Take it before any other lock, and never while an agent works.
locks::FolderMutex& config_lock(const fs::path& hub);

/// The text as a double-quoted YAML scalar on one line.
std::string yaml_item(std::string_view text);
/// Replaces the top-level `key` and its value by `block`, or appends the block; "" gives the block.
std::string splice_block(const std::string& text, const std::string& block, const std::string& key);
/// Sets, adds or (without `item`) removes `key: item` in a top-level mapping, made when it is missing.
/// `ConfigError` when the mapping is written on one line.
std::string set_entry(const std::string& text, std::string_view block, std::string_view key,
                      const std::optional<std::string>& item);
/// Appends `- item` to a top-level list, made when it is missing; `ConfigError` as above, and when the text
/// would then say anything else than before and the item.
std::string add_item(const std::string& text, std::string_view key, std::string_view item);
/// Removes the items of a top-level list for which `goes` is true, with the comments inside them. An item
/// without lines of its own stays; `ConfigError` when more than the items would go.
std::string remove_items(const std::string& text, std::string_view key,
                         const std::function<bool(const Value&)>& goes);

}  // namespace tarnvel::config
