/*
 * Turns the workflow parts of a pack into checked values: status tables, the moves between
 * statuses, and named presets that bundle both. Statuses are read first and their stages checked
 * next, because transitions are checked against the finished table. The same status reader serves
 * the pack level, single card types and presets; a table may come back empty, and the caller
 * decides whether that is allowed. Every fault ends in `refuse`, which throws, so reading stops at
 * the first one.
 */
#include <algorithm>
#include <limits>
#include <set>

#include "tarnvel/base/text.h"
#include "tarnvel/core/packs/shared.h"

namespace tarnvel::packs {
namespace {

/// The number that a value means, when it lies in the range.
std::optional<int> number_within(const Value& raw, int lowest, int highest) {
  // A boolean is turned away before `to_int` sees it, so `progress: true` cannot pass as a number.
  if (raw.is_bool()) return std::nullopt;
  try {
    const std::int64_t number = to_int(raw);
    if (number < lowest || number > highest) return std::nullopt;
    // The cast loses nothing, since both bounds are ints.
    return static_cast<int>(number);
  } catch (const ValueError&) {
    return std::nullopt;
  }
}

// `earlier` holds the ids of the presets above this one. The id is settled first because the later
// messages name the preset by it.
WorkflowPreset preset_of(const Value& raw, const std::set<std::string>& earlier, const fs::path& path) {
  const std::string block = "workflow_presets: ";
  if (!raw.is_map()) refuse(path, block + "entry is not a mapping (" + literal(raw) + ")");
  const Map& entry = raw.map();

  WorkflowPreset preset;
  preset.id = trimmed_text(entry.get("id"));
  if (!is_id(preset.id)) {
    refuse(path, block + "preset needs a kebab-case id (" + literal(entry.get("id")) + ")");
  }
  if (earlier.contains(preset.id)) refuse(path, block + "duplicate preset id " + literal(preset.id));

  const std::string where = "workflow preset " + literal(preset.id);
  allow_keys(entry, {"id", "name", "statuses", "transitions"}, where + ": unknown key ", path);
  const Value& name = entry.get("name");
  if (!name.is_null() && !name.is_text()) {
    refuse(path, where + ": name must be a string (" + literal(name) + ")");
  }
  // A missing name and an empty one both give way to a name made from the id.
  preset.name = name.text().empty() ? display_name(preset.id) : name.text();
  preset.statuses = _statuses_of(entry.get("statuses"), where + " statuses", path, true);
  // A missing list reads as an empty table, which a preset may not have, as it has no other
  // statuses to fall back on.
  if (preset.statuses.empty()) refuse(path, where + ": needs a statuses list");
  _require_anchor_stages(preset.statuses, where, path);
  preset.transitions =
      transitions_of(entry.get("transitions"), preset.statuses, where + " transitions", path);
  return preset;
}

}  // namespace

std::vector<PackStatus> _statuses_of(const Value& raw, const std::string& where, const fs::path& path,
                                     bool allow_wip) {
  std::vector<PackStatus> table;
  std::set<std::string> taken;
  for (const Value& item : list_of(raw, where, path)) {
    // The table's size is the item's index, because each earlier item added one status: a fault in
    // the second item is reported as `[1]`.
    const Map& entry = map_of(item, where + "[" + std::to_string(table.size()) + "]", path);
    PackStatus status;
    status.name = trimmed_text(entry.get("name"));
    if (status.name.empty()) refuse(path, where + ": status entry without a name");
    const std::string which = where + ": status " + literal(status.name);

    const auto stage = config::stage_id(entry.get("stage"));
    if (!stage) {
      refuse(path, which + " has unknown stage " + literal(entry.get("stage")) +
                       " (use backlog/active/review/rework/closed)");
    }
    status.stage = *stage;

    const auto progress = number_within(entry.get("progress"), 0, 100);
    if (!progress) refuse(path, which + " needs progress 0-100, got " + literal(entry.get("progress")));
    status.progress = *progress;

    // Names and aliases of the whole table share one set and are compared in lower case. With a
    // status `Done`, an alias `done` is refused, even on that same status.
    const auto take = [&](const std::string& word) {
      if (!taken.insert(lower(word)).second) {
        refuse(path, where + ": duplicate status name/alias " + literal(lower(word)));
      }
    };
    take(status.name);
    for (const Value& alias : list_of(entry.get("aliases"), which + " aliases", path)) {
      // The alias is stored as written; lower case serves the comparison alone.
      take(status.aliases.emplace_back(text_form(alias)));
    }

    const Value& wip = entry.get("wip");
    // A `wip` is accepted in presets, where `preset_of` asks for it. Elsewhere it is refused like
    // any unknown key.
    if (allow_wip) {
      allow_keys(entry, {"name", "stage", "progress", "aliases", "wip"}, which + " has unknown key ", path);
      status.wip = number_within(wip, 1, std::numeric_limits<int>::max());
      // `number_within` gives nothing for an absent value and for a bad one alike, so null is told
      // apart here: no `wip` leaves it unset, while `wip: 0` is refused.
      if (!status.wip && !wip.is_null()) {
        refuse(path, which + " wip must be an integer >= 1, got " + literal(wip));
      }
    } else {
      allow_keys(entry, {"name", "stage", "progress", "aliases"}, which + " has unknown key ", path);
    }
    table.push_back(std::move(status));
  }
  return table;
}

// An empty table fails at the first demand, so callers that allow one must check for it before.
void _require_anchor_stages(const std::vector<PackStatus>& statuses, const std::string& where,
                            const fs::path& path) {
  const auto require = [&](std::string_view stage, const std::string& complaint) {
    const auto has_stage = [&](const PackStatus& status) { return status.stage == stage; };
    if (std::none_of(statuses.begin(), statuses.end(), has_stage)) refuse(path, where + complaint);
  };
  require("todo", ": needs at least one backlog-stage status (it hosts the unknown-status fallback)");
  require("done", ": needs at least one closed-stage status (the Accept target)");
  require("revise", ": needs at least one rework-stage status (the Revise target)");
}

Transitions transitions_of(const Value& raw, const std::vector<PackStatus>& statuses,
                           const std::string& where, const fs::path& path) {
  return config::parse_transitions(raw, statuses, where,
                                   [&](const std::string& text) { refuse(path, text); });
}

std::vector<WorkflowPreset> _presets_of(const Value& raw, const fs::path& path) {
  // Stricter than `list_of`: null alone counts as absent, and an empty string is refused.
  if (!raw.is_null() && !raw.is_list()) {
    refuse(path, "workflow_presets must be a list of presets, got " + literal(raw));
  }
  std::vector<WorkflowPreset> presets;
  std::set<std::string> ids;
  for (const Value& entry : raw.list()) {
    presets.push_back(preset_of(entry, ids, path));
    // Added only after the preset was read, or it would be taken for a duplicate of itself.
    ids.insert(presets.back().id);
  }
  return presets;
}

Value to_json(const WorkflowPreset& preset) {
  List statuses;
  for (const PackStatus& status : preset.statuses) statuses.push_back(config::to_json(status));
  Map transitions;
  for (const auto& [status, followers] : preset.transitions) transitions.set(status, followers);
  return Map{{"id", preset.id},
             {"name", preset.name},
             {"statuses", std::move(statuses)},
             {"transitions", std::move(transitions)}};
}

}  // namespace tarnvel::packs
