/*
 * Turns a parsed `pack.yml` into a `Pack` or throws a `PackError` at the first fault, so a caller
 * never sees a half-checked pack. `_validate` goes from the outside in: known and required keys,
 * format version, identity, plain texts, and then the blocks that refer to one another. That order
 * matters: card types may fall back on the pack's statuses, and sections and hierarchy name card
 * types, so each needs the earlier result complete. The small helpers at the end give the readers
 * in the other sources of `packs` the same messages and the same treatment of empty values.
 */
#include <algorithm>
#include <set>

#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/packs/shared.h"
#include "tarnvel/core/roles.h"

namespace tarnvel::packs {
namespace {

/// The block's text, "" when it is missing.
std::string text_of(const Map& data, std::string_view key, const fs::path& path) {
  // A missing key and an explicit null are the same here; a number or a list is refused, not
  // converted.
  const Value& raw = data.get(key);
  if (!raw.is_null() && !raw.is_text()) {
    refuse(path, std::string(key) + " must be a string, got " + literal(raw));
  }
  return raw.text();
}

std::vector<std::string> keywords_of(const Value& raw, const fs::path& path) {
  const auto is_text = [](const Value& word) { return word.is_text(); };
  // An empty list passes, but one item that is not text spoils the whole list: `[tax, 2024]` is
  // refused because YAML reads 2024 as a number.
  if (!raw.is_null() && !(raw.is_list() && std::all_of(raw.list().begin(), raw.list().end(), is_text))) {
    refuse(path, "keywords must be a list of strings, got " + literal(raw));
  }
  std::vector<std::string> words;
  for (const Value& word : raw.list()) words.push_back(word.text());
  return words;
}

// Goes through the mapping twice. The first pass gathers all unknown keys, so that one message
// names them together in sorted order; the second checks the values and copies them in the order
// of the mapping.
std::vector<std::pair<std::string, std::string>> _guidance_of(const Value& raw, const fs::path& path) {
  if (!raw.is_null() && !raw.is_map()) refuse(path, "guidance must be a mapping, got " + literal(raw));
  std::vector<std::string> unknown;
  for (const auto& [role, text] : raw.map()) {
    // The empty key is ruled out by itself, because a role with an empty `guidance` would match
    // it.
    const bool known =
        !role.empty() && std::ranges::count(playbooks::ROLES, role, &playbooks::Role::guidance);
    if (!known) unknown.push_back(role);
  }
  if (!unknown.empty()) {
    std::sort(unknown.begin(), unknown.end());
    refuse(path, "guidance has unknown key(s): " + join(unknown, ", "));
  }
  std::vector<std::pair<std::string, std::string>> guidance;
  for (const auto& [role, text] : raw.map()) {
    if (!text.is_text()) refuse(path, "guidance." + role + " must be a string, got " + literal(text));
    guidance.emplace_back(role, text.text());
  }
  return guidance;
}

std::vector<BodySection> body_sections_of(const Value& raw, const std::string& type, const fs::path& path) {
  std::vector<BodySection> sections;
  std::set<std::string> ids;
  for (const Value& item : list_of(raw, type + ": body_sections", path)) {
    const Map& entry = map_of(item, type + ": body_sections[" + std::to_string(sections.size()) + "]", path);
    // `required` takes any value that counts as true, and is false when absent. That is looser
    // than `unscheduled` on a card type, which must be a real boolean.
    BodySection section{field_text(entry.get("id")), field_text(entry.get("title")),
                        field_text(entry.get("hint")), truthy(entry.get("required"))};
    if (section.id.empty() || section.title.empty()) {
      refuse(path, type + ": body section needs id + title (" + literal(item) + ")");
    }
    if (!ids.insert(section.id).second) {
      refuse(path, type + ": duplicate body section id " + literal(section.id));
    }
    const std::string which = type + "." + section.id;
    // The title is compared in folded form, so another mix of capitals does not get past the
    // check.
    if (folded(section.title) == "progress log") {
      refuse(path, which + ": 'Progress log' is core — packs must not declare it (spec §3.2)");
    }
    // Comes after the checks of id and title because its message names the section by its id.
    allow_keys(entry, {"id", "title", "hint", "required"}, which + ": unknown body-section key ", path);
    sections.push_back(std::move(section));
  }
  return sections;
}

/// `earlier` are the ids of the types above it in the file, `pack_statuses` what holds for a type without
/// statuses of its own.
PackCardType card_type_of(const Value& raw, const std::set<std::string>& earlier,
                          const std::vector<PackStatus>& pack_statuses, const fs::path& path) {
  // `earlier` also gives the index for the message: duplicates are refused, so each type above
  // added exactly one id, and the third entry is `card_types[2]`.
  const Map& entry = map_of(raw, "card_types[" + std::to_string(earlier.size()) + "]", path);
  PackCardType type;
  type.id = field_text(entry.get("id"));
  if (type.id.empty()) refuse(path, "card type without an id");
  if (earlier.contains(type.id)) refuse(path, "duplicate card type id " + literal(type.id));

  const std::string where = "card type " + literal(type.id);
  allow_keys(entry,
             {"id", "name", "fields", "evidence", "ready", "done", "body_sections", "statuses", "transitions",
              "unscheduled"},
             where + " has unknown key ", path);
  // `find` tells an absent key from a null one. Leaving `unscheduled` out means false, but writing
  // it without a value is refused.
  const Value* unscheduled = entry.find("unscheduled");
  if (unscheduled && !unscheduled->is_bool()) {
    refuse(path, where + ": unscheduled must be true or false, got " + literal(*unscheduled));
  }
  type.unscheduled = unscheduled && unscheduled->boolean();
  type.name = field_text(entry.get("name"), display_name(type.id));
  type.fields = _fields_of(entry.get("fields"), type.id, path);
  type.evidence = _evidence_of(entry.get("evidence"), where, path);
  type.ready = _checklist_of(entry.get("ready"), where + ".ready", path);
  type.done = _checklist_of(entry.get("done"), where + ".done", path);
  type.body_sections = body_sections_of(entry.get("body_sections"), type.id, path);

  type.statuses = _statuses_of(entry.get("statuses"), where + " statuses", path);
  // The fallback is used for checking and not stored: a type without statuses of its own keeps an
  // empty list, and whoever reads it later has to turn to the pack's statuses again.
  const auto& effective = type.statuses.empty() ? pack_statuses : type.statuses;
  if (effective.empty()) refuse(path, where + " has no statuses (neither per-type nor pack-level)");
  // Pack-level statuses meet this demand here, through the types that use them.
  _require_anchor_stages(effective, where, path);
  // Checked against the set in force, so a type may bring its own transitions for statuses it
  // takes from the pack.
  type.transitions = transitions_of(entry.get("transitions"), effective, where + " transitions", path);
  return type;
}

// Checks a stub without converting it. The type has to be named even when the pack has a single
// one, and the contents of `key`, `body` and `fields` are not looked at.
void check_stub(const Value& raw, const std::string& where, const std::set<std::string>& type_ids,
                const fs::path& path) {
  const Map& stub = map_of(raw, where + ": card stub", path);
  if (!truthy(stub.get("story")) || !truthy(stub.get("task"))) {
    refuse(path, where + ": card stub needs story + task (" + literal(raw) + ")");
  }
  const Value& type = stub.get("type");
  if (!type.is_text() || !type_ids.contains(type.text())) {
    refuse(path, where + ": stub type " + literal(type) + " is not a card_types id");
  }
  allow_keys(stub, {"story", "task", "type", "key", "body", "fields"}, where + ": unknown stub key ", path);
}

/// A section lives in a folder of its name, which must not be hidden or lead elsewhere.
std::vector<SectionBlueprint> sections_of(const Value& raw, const std::set<std::string>& type_ids,
                                          const fs::path& path) {
  std::vector<SectionBlueprint> sections;
  std::set<std::string> names;
  for (const Value& item : list_of(raw, "sections", path)) {
    const Map& entry = map_of(item, "sections[" + std::to_string(sections.size()) + "]", path);
    SectionBlueprint section;
    section.name = field_text(entry.get("name"));
    section.title = field_text(entry.get("title"));
    if (section.name.empty() || section.title.empty()) {
      refuse(path, "section blueprint needs name + title (" + literal(item) + ")");
    }
    if (!names.insert(section.name).second) {
      refuse(path, "duplicate section blueprint " + literal(section.name));
    }
    const std::string where = "section " + literal(section.name);
    // Two checks, from coarse to fine, to give two messages: the first is for names that cannot be
    // a folder's, the second for those that are hidden or awkward in YAML.
    if (!is_plain_name(section.name)) refuse(path, where + " is not a folder name");
    if (!is_section_name(section.name)) {
      refuse(path, where + " needs a plainer name (letters, digits and dashes)");
    }
    allow_keys(entry, {"name", "title", "aliases", "cards"}, where + " has unknown key ", path);
    for (const Value& alias : list_of(entry.get("aliases"), where + " aliases", path)) {
      section.aliases.push_back(text_form(alias));
    }
    // The stubs are kept as the raw values of the file; the loop below only checks them.
    section.cards = list_of(entry.get("cards"), where + " cards", path);
    for (const Value& stub : section.cards) check_stub(stub, where, type_ids, path);
    sections.push_back(std::move(section));
  }
  return sections;
}

std::optional<PackHierarchy> _hierarchy_of(const Value& raw, const std::set<std::string>& type_ids,
                                           const fs::path& path) {
  // Only null means that there is no hierarchy. An empty mapping goes on and is refused for its
  // tiers.
  if (raw.is_null()) return std::nullopt;
  if (!raw.is_map()) refuse(path, "hierarchy must be a mapping {tiers, leaf}, got " + literal(raw));
  allow_keys(raw.map(), {"tiers", "leaf"}, "hierarchy: unknown key ", path);
  const Value& tiers = raw.get("tiers");
  // Absent tiers read as an empty list and fail here too, with the same message.
  if (tiers.list().size() != 2) {
    refuse(path, "hierarchy.tiers must list exactly 2 tiers (outer → inner), got " + literal(tiers));
  }

  PackHierarchy hierarchy;
  // Looks at the tiers taken so far: inside the loop that finds duplicates, after it both tiers
  // are known and the leaf can be compared with them.
  const auto is_tier = [&](const std::string& type) {
    return std::any_of(hierarchy.tiers.begin(), hierarchy.tiers.end(),
                       [&](const PackTier& tier) { return tier.type == type; });
  };
  for (const Value& entry : tiers.list()) {
    const std::string where = "hierarchy.tiers[" + std::to_string(hierarchy.tiers.size()) + "]";
    const std::string type = field_text(entry.get("type"));
    if (type.empty()) refuse(path, where + " needs a `type` (a card_types id)");
    allow_keys(entry.map(), {"type", "label"}, where + ": unknown key ", path);
    if (!type_ids.contains(type)) {
      refuse(path, where + ".type " + literal(type) + " is not a card_types id");
    }
    if (is_tier(type)) refuse(path, "hierarchy.tiers: duplicate tier type " + literal(type));
    hierarchy.tiers.push_back({type, field_text(entry.get("label"), display_name(type))});
  }

  hierarchy.leaf = field_text(raw.get("leaf"));
  if (hierarchy.leaf.empty()) {
    refuse(path, "hierarchy.leaf is required (the card type a breakdown stamps)");
  }
  const std::string leaf = "hierarchy.leaf " + literal(hierarchy.leaf);
  if (!type_ids.contains(hierarchy.leaf)) refuse(path, leaf + " is not a card_types id");
  // With two different tiers and a leaf that is neither, a pack needs at least three card types to
  // have a hierarchy.
  if (is_tier(hierarchy.leaf)) refuse(path, leaf + " must not be a tier");
  return hierarchy;
}

/// Id and version, which say where the pack lies and how it is referred to.
PackRef identity_of(const Map& data, const std::optional<PackRef>& folder, const fs::path& path) {
  // The place on the disk is compared first, so a wrong folder is reported as such before the form
  // of the id is judged. When `folder` is given, its version must be set, since the message below
  // reads it.
  const Value& id = data.get("id");
  if (folder && text_form(id) != folder->id) {
    refuse(path, "id " + literal(id) + " does not match its directory " + literal(folder->id));
  }
  if (!is_id(text_form(id))) {
    refuse(path, "id " + literal(id) + " is not kebab-case (a lowercase letter/digit, then a-z 0-9 dashes)");
  }
  const Value& version = data.get("version");
  // The type counts as well as the number: in the folder `2`, both `version: 3` and `version: "2"`
  // are refused.
  if (folder && !(version.is_int() && version.integer() == folder->version)) {
    refuse(path, "version " + literal(version) + " does not match its directory " +
                     std::to_string(*folder->version));
  }
  // Matters for a file outside a version folder, where no directory name has vouched for the
  // number.
  if (!version.is_int() || version.integer() < 0) {
    refuse(path, "version must be a whole number such as 1, got " + literal(version));
  }
  return {text_form(id), version.integer()};
}

}  // namespace

bool is_visible_name(std::string_view name) { return is_plain_name(name) && !name.starts_with('_'); }

// The name must be able to stand in YAML without quotes and must not read as nothing there: a
// folder called `null` is refused. `yaml_load` runs only on a name that `plain_ok` has let
// through.
bool is_section_name(std::string_view name) {
  return is_visible_name(name) && plain_ok(name, Place::BLOCK, ReadAs::SPELLED) && !yaml_load(name).is_null();
}

void refuse(const fs::path& path, const std::string& what) {
  throw PackError(path.empty() ? what : path_text(path) + ": " + what);
}

const List& list_of(const Value& raw, const std::string& where, const fs::path& path) {
  // Empty values of another kind, such as an empty string, pass as an empty list. The result is a
  // reference, so `raw` has to outlive its use.
  if (truthy(raw) && !raw.is_list()) refuse(path, where + " must be a list, got " + literal(raw));
  return raw.list();
}

const Map& map_of(const Value& raw, const std::string& where, const fs::path& path) {
  // An empty item in a list thus becomes an empty mapping, and it is the caller's check for a name
  // or id that refuses it.
  if (truthy(raw) && !raw.is_map()) refuse(path, where + " must be a mapping, got " + literal(raw));
  return raw.map();
}

void allow_keys(const Map& entry, std::initializer_list<std::string_view> allowed,
                const std::string& complaint, const fs::path& path) {
  // Only the key is judged, so a misspelled key is refused even when it has no value.
  for (const auto& [key, value] : entry) {
    if (!contains(allowed, key)) refuse(path, complaint + literal(key));
  }
}

Pack _validate(const Value& document, const fs::path& path, const std::optional<PackRef>& folder) {
  if (!document.is_map()) refuse(path, "pack.yml must be a YAML mapping");
  const Map& data = document.map();
  // A new top-level block has to be entered here as well as read below, or every pack that uses it
  // is refused.
  const std::initializer_list<std::string_view> TOP_KEYS = {
      "card_types", "category",    "description", "domain",          "guidance",
      "hierarchy",  "id",          "intake",      "keywords",        "materials_examples",
      "name",       "pack",        "scheduling",  "sections",        "statuses",
      "task_type",  "transitions", "version",     "workflow_presets"};
  constexpr std::string_view TOP_REQUIRED[] = {"pack", "id",         "version",    "domain",  "task_type",
                                               "name", "scheduling", "card_types", "sections"};
  allow_keys(data, TOP_KEYS, "unknown top-level key ", path);
  for (const std::string_view key : TOP_REQUIRED) {
    // Presence is enough at this point: `sections:` without a value passes and later reads as an
    // empty list.
    if (!data.has(key)) refuse(path, "missing required key " + literal(key));
  }
  const Value& format = data.get("pack");
  // Compared as a real number, so `1` and `1.0` are both accepted, while the text `"1"` is not.
  if (!format.is_number() || format.real() != 1) {
    refuse(path, "pack format version must be 1, got " + literal(format));
  }

  Pack pack;
  const PackRef identity = identity_of(data, folder, path);
  pack.id = identity.id;
  // `identity_of` always sets the version when it returns, so it can be read without a check.
  pack.version = *identity.version;
  pack.domain = text_form(data.get("domain"));
  pack.task_type = text_form(data.get("task_type"));
  pack.name = text_form(data.get("name"));
  pack.description = field_text(data.get("description"));
  pack.scheduling = data.get("scheduling").text();
  if (pack.scheduling != "time" && pack.scheduling != "none") {
    refuse(path, "scheduling must be time|none, got " + literal(data.get("scheduling")));
  }
  pack.category = text_of(data, "category", path);
  pack.keywords = keywords_of(data.get("keywords"), path);
  pack.materials_examples = text_of(data, "materials_examples", path);
  pack.intake = _intake_of(data.get("intake"), path);
  pack.guidance = _guidance_of(data.get("guidance"), path);

  // May be empty: then each card type has to bring its own statuses, which `card_type_of`
  // enforces.
  pack.statuses = _statuses_of(data.get("statuses"), "statuses", path);
  const Value& transitions = data.get("transitions");
  // Even an empty mapping needs statuses here, since only null counts as absent.
  if (!transitions.is_null() && pack.statuses.empty()) {
    refuse(path, "transitions requires a pack-level statuses set");
  }
  pack.transitions = transitions_of(transitions, pack.statuses, "transitions", path);
  pack.workflow_presets = _presets_of(data.get("workflow_presets"), path);

  const Value& card_types = data.get("card_types");
  // Catches an empty list, which the check for required keys lets through; a value that is no list
  // is left to `list_of` in the loop.
  if (!truthy(card_types)) refuse(path, "card_types must have at least one entry");
  std::set<std::string> type_ids;
  for (const Value& entry : list_of(card_types, "card_types", path)) {
    pack.card_types.push_back(card_type_of(entry, type_ids, pack.statuses, path));
    // The id joins the set only after its type was read, so a type is compared with those above it
    // and not with itself.
    type_ids.insert(pack.card_types.back().id);
  }
  // From here on `type_ids` is complete, so a stub or a tier may name any card type of the pack,
  // wherever it stands in the file.
  pack.sections = sections_of(data.get("sections"), type_ids, path);
  pack.hierarchy = _hierarchy_of(data.get("hierarchy"), type_ids, path);
  pack.path = path;
  return pack;
}

}  // namespace tarnvel::packs
