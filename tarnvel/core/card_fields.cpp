/*
 * Turns the card types of a hub's pack into lists of field descriptions and checks a card's values
 * against them. Both manifests find the card type, gather its fields or those of all types, and
 * describe each as a map. The evidence manifest is what the check for missing values reads, by its
 * `id` and `required` entries. A hub without a pack gets empty lists.
 */
#include "tarnvel/core/card_fields.h"

#include <algorithm>

#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/packs.h"

namespace tarnvel::state {
namespace {

using config::Config;
using packs::PackCardType;
using packs::PackField;

// Null when the pack has no such type. `cfg.pack` must be set, and the pointer lasts only as long
// as the pack.
const PackCardType* card_type(const Config& cfg, std::string_view type) {
  const auto found = std::ranges::find(cfg.pack->card_types, type, &PackCardType::id);
  return found == cfg.pack->card_types.end() ? nullptr : &*found;
}

/// The fields of one card type, or without one those of all: each id once, the first counts.
std::vector<const PackField*> fields_of(const packs::Pack& pack, const PackCardType* only,
                                        std::vector<PackField> PackCardType::*list) {
  std::vector<const PackField*> fields;
  for (const PackCardType& type : pack.card_types) {
    // Compares addresses, so `only` must point into this same pack.
    if (only && only != &type) continue;
    for (const PackField& field : type.*list) {
      if (std::ranges::find(fields, field.id, &PackField::id) == fields.end()) fields.push_back(&field);
    }
  }
  return fields;
}

Map described(const PackField& field, bool required) {
  Map entry{{"id", field.id}, {"label", field.label}, {"type", field.type}};
  if (field.type == "select") entry.set("options", field.options);
  entry.set("required", required);
  return entry;
}

// A type that lacks the field counts as not requiring it.
bool all_require(const packs::Pack& pack, const std::string& evidence_id) {
  return std::ranges::all_of(pack.card_types, [&](const PackCardType& type) {
    const auto field = std::ranges::find(type.evidence, evidence_id, &PackField::id);
    return field != type.evidence.end() && truthy(field->required);
  });
}

}  // namespace

List _pack_fields_manifest(const Config& cfg, std::string_view type) {
  List manifest;
  if (!cfg.pack) return manifest;
  for (const PackField* field : fields_of(*cfg.pack, card_type(cfg, type), &PackCardType::fields)) {
    Map entry = described(*field, truthy(field->required));
    // A field that does not say is writable.
    entry.set("writable", field->writable.is_null() || truthy(field->writable));
    manifest.push_back(std::move(entry));
  }
  return manifest;
}

List _evidence_manifest(const Config& cfg, std::string_view type) {
  List manifest;
  if (!cfg.pack) return manifest;
  const PackCardType* own = card_type(cfg, type);
  // A type that is named but unknown gets nothing here, whereas `_pack_fields_manifest` falls back
  // to the fields of all.
  if (!own && !type.empty()) return manifest;
  for (const PackField* field : fields_of(*cfg.pack, own, &PackCardType::evidence)) {
    manifest.push_back(described(*field, own ? truthy(field->required) : all_require(*cfg.pack, field->id)));
  }
  return manifest;
}

std::vector<std::string> _missing_evidence(const List& manifest, const Map& values) {
  std::vector<std::string> missing;
  for (const Value& field : manifest) {
    const std::string& id = field.get("id").text();
    // `_has_value` decides, not `truthy`, because a 0 is an answer too.
    if (truthy(field.get("required")) && !mutate::_has_value(values.get(id))) missing.push_back(id);
  }
  return missing;
}

}  // namespace tarnvel::state
