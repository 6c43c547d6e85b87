/*
 * Reads the parts of a pack that describe input: field lists, the intake form, evidence and
 * checklists. _intake_of and _evidence_of check their own mapping and leave the entries to
 * _fields_of. The first fault ends the reading through refuse, which names the file and the spot,
 * so callers get complete values or an exception. Nothing is kept between calls.
 */
#include <array>
#include <set>

#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/packs/shared.h"

namespace tarnvel::packs {
namespace {

// The error for an unknown type prints the names in this order.
constexpr std::array<std::string_view, 8> FIELD_TYPES = {"date",   "file", "number", "person",
                                                         "select", "tags", "text",   "url"};

// These ids are refused only when the caller of _fields_of asks for it.
constexpr std::array<std::string_view, 17> CORE_FIELD_IDS = {
    "assignee",  "deadline", "dependsOn", "estimate", "estimateHours", "finishedOn",
    "grounding", "key",      "labels",    "parent",   "progress",      "spentHours",
    "status",    "story",    "summary",   "task",     "type"};

}  // namespace

// Returns the fields in the order of the list. where is the path put in front of messages, and
// forbid_core_ids decides whether an id such as "status" may be used.
std::vector<PackField> _fields_of(const Value& raw, const std::string& where, const fs::path& path,
                                  bool forbid_core_ids) {
  std::vector<PackField> fields;
  std::set<std::string> ids;
  for (const Value& item : list_of(raw, where + ": fields", path)) {
    // The size serves as the index of the current entry, because each earlier one was either added
    // or ended the call: with two fields read, a bad third is reported as fields[2].
    const Map& entry = map_of(item, where + ": fields[" + std::to_string(fields.size()) + "]", path);
    PackField field;
    field.id = field_text(entry.get("id"));
    field.label = field_text(entry.get("label"));
    if (field.id.empty() || field.label.empty()) {
      refuse(path, where + ": field needs id + label (" + literal(item) + ")");
    }
    // insert both records the id and tells whether it was new, so the second of two equal ids is
    // the one refused.
    if (!ids.insert(field.id).second) refuse(path, where + ": duplicate field id " + literal(field.id));
    if (forbid_core_ids && contains(CORE_FIELD_IDS, field.id)) {
      refuse(path, where + ": field id " + literal(field.id) + " collides with a core field (spec §3.1)");
    }
    if (!key_ok(field.id)) {
      refuse(path, where + ": field id " + literal(field.id) +
                       " cannot be written as a key (use letters, digits, - and _)");
    }

    // From here on the id is known to be good, so messages can name the field, as in "intake.due",
    // instead of its index.
    const std::string which = where + "." + field.id;
    const Value& type = entry.get("type");
    if (!type.is_text() || !contains(FIELD_TYPES, type.text())) {
      const std::vector<std::string> allowed(FIELD_TYPES.begin(), FIELD_TYPES.end());
      refuse(path, which + ": unknown field type " + literal(type) + " (allowed: " + literal(allowed) + ")");
    }
    field.type = type.text();

    const Value& options = entry.get("options");
    if (field.type == "select") {
      // Options that truthy turns down count as absent: an error for a select field, while other
      // types pass with them.
      if (!truthy(options)) refuse(path, which + ": select requires options[]");
      field.options = list_of(options, which + ": options", path);
    } else if (truthy(options)) {
      refuse(path, which + ": options are only for select fields");
    }
    // Checked after the known keys, so a misspelt "label" is reported as a missing label first.
    allow_keys(entry, {"id", "label", "type", "options", "default", "required", "writable"},
               which + ": unknown field key ", path);
    // These three values are taken over as written; their kind is not checked here.
    field.default_value = entry.get("default");
    field.required = entry.get("required");
    field.writable = entry.get("writable");
    fields.push_back(std::move(field));
  }
  return fields;
}

std::optional<PackIntake> _intake_of(const Value& raw, const fs::path& path) {
  // No intake at all is fine, but one that is present must be complete: a title and at least one
  // field.
  if (raw.is_null()) return std::nullopt;
  if (!raw.is_map()) refuse(path, "intake must be a mapping (" + literal(raw) + ")");
  allow_keys(raw.map(), {"title", "hint", "fields"}, "intake: unknown key ", path);
  const Value& title = raw.get("title");
  // Trimmed only for the test; the title is stored with its blanks.
  if (trim(title.text()).empty()) {
    refuse(path, "intake: title is required and must be a non-empty string (" + literal(title) + ")");
  }
  const Value& hint = raw.get("hint");
  if (!hint.is_null() && !hint.is_text())
    refuse(path, "intake: hint must be a string (" + literal(hint) + ")");

  // Core ids are allowed here, so an intake may ask for "summary" or "deadline".
  PackIntake intake{title.text(), hint.text(), _fields_of(raw.get("fields"), "intake", path, false)};
  if (intake.fields.empty()) refuse(path, "intake: needs at least one field");
  return intake;
}

std::vector<PackField> _evidence_of(const Value& raw, const std::string& where, const fs::path& path) {
  // An empty result therefore means that no evidence was declared, since a mapping without fields
  // is refused below.
  if (raw.is_null()) return {};
  if (!raw.is_map()) refuse(path, where + ": evidence must be a mapping (" + literal(raw) + ")");
  allow_keys(raw.map(), {"fields"}, where + ": evidence has unknown key ", path);
  // The longer prefix separates evidence fields from other fields of the same owner in messages.
  auto fields = _fields_of(raw.get("fields"), where + ".evidence", path, false);
  if (fields.empty()) refuse(path, where + ": evidence needs at least one field");
  return fields;
}

std::vector<std::string> _checklist_of(const Value& raw, const std::string& where, const fs::path& path) {
  // A missing list is allowed and gives no items.
  if (!raw.is_null() && !raw.is_list()) refuse(path, where + " must be a list of non-empty strings");
  std::vector<std::string> items;
  for (const Value& item : raw.list()) {
    // The trimmed text is stored before it is tested, hence the "- 1" in the message: a blank
    // third item is reported as [2].
    items.emplace_back(trim(item.text()));
    if (items.back().empty()) {
      refuse(path, where + "[" + std::to_string(items.size() - 1) + "] must be a non-empty string (" +
                       literal(item) + ")");
    }
  }
  return items;
}

}  // namespace tarnvel::packs
