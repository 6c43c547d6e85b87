/*
 * Fills the status side of a hub's `Config` and answers lookups against it. `use_lifecycle` picks
 * one table, the file's before the pack's before the built-in one, and `set_table` stores it
 * together with its word lookup. `use_pack` has to run earlier, because `use_lifecycle` prunes the
 * `type_transitions` that it fills. The queries at the end take a card type's own table or rules
 * first and fall back to the hub's.
 */
#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/config/reading.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/core/roles.h"

namespace tarnvel::config {

namespace {

using Synonyms = std::map<std::string, std::vector<std::string>>;  // by stage

/// One status for each stage, in stage order.
std::vector<StatusEntry> builtin_table() {
  // The progress figures also serve as defaults: `own_statuses` copies them into the file's
  // statuses that give none.
  return {{"To Do", "todo", 0, {"todo"}, {}},
          {"In Progress", "inprog", 50, {"in-progress", "doing", "wip"}, {}},
          {"To Test", "totest", 90, {"totest", "testing", "ready for test", "in review"}, {}},
          {"Revise", "revise", 60, {"revision", "rejected", "rework"}, {}},
          {"Done", "done", 100, {"closed", "complete", "completed"}, {}}};
}

/// The first status of a stage; null when the table has none.
StatusEntry* first_of(std::vector<StatusEntry>& table, std::string_view stage) {
  // The pointer leads into `table` itself, so callers change the entry in place; it is void once
  // the vector grows.
  const auto entry = std::ranges::find(table, stage, &StatusEntry::stage);
  return entry == table.end() ? nullptr : &*entry;
}

// Gives each word to the first status of its stage, unless some status already answers to it. Who
// is added first therefore wins a disputed word: `done` listed for `active` is dropped, being the
// name of Done.
void add_synonyms(std::vector<StatusEntry>& table, const Synonyms& synonyms) {
  for (const auto& [stage, words] : synonyms) {
    StatusEntry* entry = first_of(table, stage);
    // A pack's table may lack a stage, such as review; the words for it are dropped without a
    // warning.
    if (!entry) continue;
    for (const std::string& word : words) {
      if (!find_status(table, word)) entry->aliases.push_back(word);
    }
  }
}

// `declared` is true for a table from the file or a pack. Otherwise `statuses` stays empty, which
// `stage_statuses` takes as the sign to put the built-in table last.
void set_table(Config& cfg, std::vector<StatusEntry> table, bool declared) {
  cfg.status_lookup.clear();
  for (const StatusEntry& entry : table) {
    // `emplace` keeps the first entry, so a word that occurs twice leads to the stage of the
    // earlier status.
    cfg.status_lookup.emplace(folded(entry.name), entry.stage);
    for (const std::string& alias : entry.aliases) cfg.status_lookup.emplace(folded(alias), entry.stage);
  }
  // Has to copy before the next line moves `table` away.
  cfg.statuses = declared ? table : std::vector<StatusEntry>{};
  cfg.status_table = std::move(table);
}

// Turns the file's word for a stage into the id used in the tables, such as `closed` into `done`.
// `refuse` does not return, so the value is there when it is read.
std::string stage_of_key(const std::string& key, const std::string& block, const Findings& findings) {
  const auto stage = stage_id(key);
  if (!stage) {
    findings.refuse(block + " has the unknown stage " + literal(key) +
                    " (use backlog/active/review/rework/closed)");
  }
  return *stage;
}

Synonyms read_synonyms(const Block& lifecycle, const Findings& findings) {
  const Block block = lifecycle.block("synonyms");
  Synonyms synonyms;
  for (const auto& [key, ignored] : block.map()) {
    // An empty list still makes an entry. `use_lifecycle` then takes the stage as spoken for and
    // drops its built-in aliases.
    synonyms[stage_of_key(key, "lifecycle.synonyms", findings)] = block.texts(key);
  }
  return synonyms;
}

// Changes the built-in table in place, so it has to run before `own_statuses` takes its defaults
// from there. The pointer needs no null check, as that table has a status for each stage.
void read_progress(std::vector<StatusEntry>& builtin, const Block& lifecycle, const Findings& findings) {
  const Block block = lifecycle.block("default_progress");
  for (const auto& [key, ignored] : block.map()) {
    StatusEntry* entry = first_of(builtin, stage_of_key(key, "lifecycle.default_progress", findings));
    entry->progress = block.whole(key, entry->progress, 0, 100);
  }
}

/// The file's own table; a status without `progress` takes that of the built-in one of its stage.
std::vector<StatusEntry> own_statuses(const Block& lifecycle, std::vector<StatusEntry>& builtin,
                                      const Findings& findings) {
  // A copy, because the loop below writes the missing `progress` into the entries.
  List entries = lifecycle.list("statuses");
  if (entries.empty()) return {};
  for (Value& entry : entries) {
    const auto stage = stage_id(entry.get("stage"));
    // With `default_progress: { active: 45 }` an active status without a figure gets 45. An entry
    // whose stage is unknown is passed on as it is.
    if (stage && entry.get("progress").is_null()) entry["progress"] = first_of(builtin, *stage)->progress;
  }
  try {
    // The file's statuses go through the same functions as a pack's; their `PackError` becomes the
    // `ConfigError` that callers of the loader expect.
    auto statuses = packs::_statuses_of(entries, "lifecycle statuses", findings.file, true);
    packs::_require_anchor_stages(statuses, "lifecycle statuses", findings.file);
    return statuses;
  } catch (const packs::PackError& error) {
    throw ConfigError(error.message());
  }
}

// Merges the options of all card types in the order they are first met: High, Low and then Low, 3
// give High, Low, 3. `text_form` lets a number stand beside words.
void add_priorities(Config& cfg, const packs::PackCardType& type) {
  for (const packs::PackField& field : type.fields) {
    if (field.id != "priority" || field.type != "select") continue;
    for (const Value& option : field.options) {
      std::string text = text_form(option);
      if (!contains(cfg.priorities, text)) {
        cfg.priorities.push_back(std::move(text));
      }
    }
  }
}

}  // namespace

void use_builtin_statuses(Config& cfg) { set_table(cfg, builtin_table(), false); }

// Needs `cfg.pack` to be set. The pack's own statuses and transitions are left to `use_lifecycle`,
// since the file may replace them.
void use_pack(Config& cfg) {
  const packs::Pack& pack = *cfg.pack;
  cfg.pack_id = pack.id;
  cfg.pack_version = std::to_string(pack.version);
  cfg.scheduling = pack.scheduling;

  for (const packs::PackCardType& type : pack.card_types) {
    cfg.type_names[type.id] = type.name;
    // Types without a table get no entry, since a missing key is what sends `status_table_for` to
    // the hub's table.
    if (!type.statuses.empty()) cfg.type_tables[type.id] = type.statuses;
    if (!type.transitions.empty()) cfg.type_transitions[type.id] = type.transitions;
    if (type.unscheduled) cfg.unscheduled_types.insert(type.id);
    add_priorities(cfg, type);
  }

  if (pack.hierarchy) {
    cfg.hierarchy.clear();
    for (const packs::PackTier& tier : pack.hierarchy->tiers)
      cfg.hierarchy.push_back({tier.type, tier.label});
    cfg.hierarchy_leaf = pack.hierarchy->leaf;
    cfg.hierarchy_declared = true;
  } else {
    // Without tiers the first type that is not `unscheduled` becomes the leaf; if there is none,
    // the earlier leaf stays.
    const auto leaf = std::ranges::find(pack.card_types, false, &packs::PackCardType::unscheduled);
    if (leaf != pack.card_types.end()) cfg.hierarchy_leaf = leaf->id;
    // Ordinary cards of these types must not become nodes.
    if (cfg.type_names.contains("epic") || cfg.type_names.contains("story")) cfg.hierarchy.clear();
  }
  // Rebuilt after both branches, so that it matches the tiers even when they were just cleared.
  cfg.hierarchy_types.clear();
  for (const Tier& tier : cfg.hierarchy) cfg.hierarchy_types.insert(tier.type);

  // The pack's short keys become role ids, such as `ground` into `ground-card`. Keys of no role
  // and blank texts are passed over.
  for (const auto& [key, text] : pack.guidance) {
    const auto role = std::ranges::find(playbooks::ROLES, key, &playbooks::Role::guidance);
    if (role != playbooks::ROLES.end() && !trim(text).empty()) cfg.hub_guidance[std::string(role->id)] = text;
  }
}

// Synonyms and progress are read before the table is chosen, so an unknown stage in them is
// refused even where a table of the file's own leaves the synonyms unused.
void use_lifecycle(Config& cfg, const Block& lifecycle, const Findings& findings) {
  const Synonyms synonyms = read_synonyms(lifecycle, findings);
  std::vector<StatusEntry> builtin = builtin_table();
  read_progress(builtin, lifecycle, findings);

  std::vector<StatusEntry> own = own_statuses(lifecycle, builtin, findings);
  // Noted before `own` is moved from, as the choice of transitions below still asks for it.
  const bool owns_statuses = !own.empty();
  if (owns_statuses) {
    set_table(cfg, std::move(own), true);
    // They may name statuses of the pack's table, which is gone.
    std::erase_if(cfg.type_transitions,
                  [&](const auto& entry) { return !cfg.type_tables.contains(entry.first); });
  } else if (cfg.pack && !cfg.pack->statuses.empty()) {
    std::vector<StatusEntry> table = cfg.pack->statuses;
    add_synonyms(table, synonyms);
    set_table(cfg, std::move(table), true);
  } else {
    Synonyms others;  // of the stages that the file says nothing about
    for (StatusEntry& entry : builtin) {
      // The built-in aliases are set aside so that the file's words come first. With `active: [in
      // review]` In Progress gets that word, and To Test later gets back only its other aliases.
      if (!synonyms.contains(entry.stage)) others[entry.stage] = entry.aliases;
      entry.aliases.clear();
    }
    add_synonyms(builtin, synonyms);
    add_synonyms(builtin, others);
    set_table(cfg, std::move(builtin), false);
  }

  if (lifecycle.has("transitions")) {
    // Resolved against `status_table`, so this has to follow the choice of the table.
    cfg.transitions = parse_transitions(lifecycle.get("transitions"), cfg.status_table,
                                        findings.file + ": lifecycle transitions",
                                        [](std::string text) { throw ConfigError(std::move(text)); });
  } else if (cfg.pack && !owns_statuses) {
    cfg.transitions = cfg.pack->transitions;
  }
}

const std::vector<StatusEntry>& Config::status_table_for(std::string_view type) const {
  const auto own = type_tables.find(std::string(type));
  return own == type_tables.end() ? status_table : own->second;
}

const StatusEntry& Config::status_entry(const Value& raw, std::string_view type) const {
  static const StatusEntry TO_DO{"To Do", "todo", 0, {}, {}};
  const std::vector<StatusEntry>& table = status_table_for(type);
  if (const StatusEntry* entry = find_status(table, field_text(raw))) return *entry;
  const auto first = std::ranges::find(table, "todo", &StatusEntry::stage);
  return first == table.end() ? TO_DO : *first;
}

int Config::status_progress(const Value& raw, std::string_view type) const {
  return status_entry(raw, type).progress;
}

std::string Config::status_name(const Value& raw, std::string_view type) const {
  const std::string text = trimmed_text(raw);
  if (!text.empty() && !find_status(status_table_for(type), text)) return text;
  return status_entry(raw, type).name;
}

// Gathers a stage's statuses from the hub's and the types' tables. `add` notes the words of every
// entry, also those of other stages, so a type's status that shares a name or alias with an
// earlier one is left out.
std::vector<StatusEntry> Config::stage_statuses(std::string_view stage) const {
  std::vector<StatusEntry> found;
  std::set<std::string> known;
  const auto add = [&](const StatusEntry& entry) {
    known.insert(folded(entry.name));
    for (const std::string& alias : entry.aliases) known.insert(folded(alias));
    if (entry.stage == stage) found.push_back(entry);
  };
  const auto is_known = [&](const std::string& word) { return known.contains(folded(word)); };

  for (const StatusEntry& entry : statuses) add(entry);
  for (const auto& [type, table] : type_tables) {
    if (hierarchy_types.contains(type)) continue;
    for (const StatusEntry& entry : table) {
      if (!is_known(entry.name) && std::ranges::none_of(entry.aliases, is_known)) add(entry);
    }
  }
  if (statuses.empty()) {
    for (const StatusEntry& entry : status_table) add(entry);
  }
  return found;
}

// A type with its own table but no rules gets none, since the hub's rules name statuses of another
// table.
const Transitions& Config::transitions_for(std::string_view type) const {
  static const Transitions NONE;
  const std::string id(type);
  if (const auto own = type_transitions.find(id); own != type_transitions.end()) return own->second;
  return type_tables.contains(id) ? NONE : transitions;
}

// The place in the list, compared folded. An unknown priority gets the list's size and so sorts
// after the known ones: 3 for High, Low, 3.
int Config::priority_rank(std::string_view priority) const {
  const std::string wanted = folded(priority);
  const auto found = std::ranges::find(priorities, wanted, [](const auto& name) { return folded(name); });
  return static_cast<int>(found - priorities.begin());
}

std::string Config::tier_label(std::string_view type) const {
  const auto tier = std::ranges::find(hierarchy, type, &Tier::type);
  if (tier != hierarchy.end()) return tier->label;
  const auto named = type_names.find(std::string(type));
  return named == type_names.end() ? std::string(type) : named->second;
}

std::string Config::section_title_or_name(const std::string& section) const {
  const auto title = section_titles.find(section);
  return title != section_titles.end() ? title->second : section;
}

// Differs from `section_title_or_name` only in the fallback, which passes through `display_name`.
std::string Config::section_title_or_display_name(const std::string& section) const {
  return section_titles.contains(section) ? section_titles.at(section) : display_name(section);
}

// The folded key has to be a single folder name. Separators, a colon, `.` and `..` give nothing,
// because joined to `files` they could lead elsewhere than to a direct child.
std::optional<fs::path> Config::files_of(std::string_view key) const {
  const std::string name = folded(key);
  if (name.empty() || name == "." || name == ".." || name.find_first_of("/\\:") != std::string::npos)
    return {};
  return files / name;
}

Date Config::today() const { return fixed_today.value_or(tarnvel::today()); }

}  // namespace tarnvel::config
