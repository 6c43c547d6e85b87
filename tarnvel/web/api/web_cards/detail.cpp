#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/core/sections.h"
#include "tarnvel/web/api/web_cards.h"
#include "tarnvel/web/state.h"

namespace tarnvel::web_cards {
namespace {

List labels_of(const Value& labels) {
  if (!labels.is_list()) return truthy(labels) ? List{text_form(labels)} : List();
  List texts;
  for (const Value& label : labels.list()) texts.push_back(text_form(label));
  return texts;
}

void add_pack_fields(Map& detail, const List& manifest, const Map& fields) {
  if (manifest.empty()) return;
  Map values;
  for (const Value& field : manifest) {
    const std::string& id = field.get("id").text();
    if (const Value* value = fields.find(id)) values.set(id, *value);
  }
  detail.set("fieldsManifest", manifest);
  detail.set("packFields", std::move(values));
}

void add_evidence(Map& detail, const List& manifest, const Map& values) {
  if (manifest.empty()) return;
  detail.set("evidenceManifest", manifest);
  detail.set("evidence", values);
  detail.set("evidenceMissing", state::_missing_evidence(manifest, values));
}

void add_own_statuses(Map& detail, const Config& cfg, const CardRecord& card) {
  if (!cfg.type_tables.contains(card.type)) return;
  Map next;
  for (const auto& [status, followers] : cfg.transitions_for(card.type)) next.set(status, followers);
  List statuses;
  for (const StatusEntry& entry : cfg.status_table_for(card.type)) {
    Map choice{{"name", entry.name}, {"stage", entry.stage}, {"progress", entry.progress}};
    if (next.has(entry.name)) choice.set("next", next.get(entry.name));
    if (entry.wip) choice.set("wip", *entry.wip);
    statuses.push_back(std::move(choice));
  }
  detail.set("statuses", std::move(statuses));
  detail.set("next", next.get(cfg.status_entry(card.status, card.type).name));
}

}  // namespace

Map card_detail_payload(const Config& cfg, const CardRecord& card) {
  const std::string text = read_text(card.path);
  const std::optional<FrontMatter> front = front_matter(text);
  if (!front) throw ValueError(card.path.filename().string() + " has no frontmatter");
  const Map keys = mutate::_load_front_matter(front->yaml).value_or(Map());
  const Map& fields = keys.get("card").map();
  const std::string body = text.substr(std::min(text.find_first_not_of('\n', front->end), text.size()));

  Map detail = state::_card_json(cfg, card).map();
  detail.set("summary", field_text(fields.get("summary")));
  detail.set("statusRaw", field_text(fields.get("status")));
  detail.set("labels", labels_of(fields.get("labels")));
  detail.set("body", body);
  detail.set("unchosen", merges::unchosen(text));
  detail.set("sections", sections::section_map(body));
  detail.set("files", guide::card_files(cfg, card.key));
  if (card.node && hierarchy::scope_changed(card)) {
    if (const auto record = replan_watch::latest_record(cfg, card.key))
      detail.set("scope_record", to_json(*record));
  }
  add_pack_fields(detail, state::_pack_fields_manifest(cfg, card.type), fields);
  add_evidence(detail, state::_evidence_manifest(cfg, card.type), keys.get("evidence").map());
  add_own_statuses(detail, cfg, card);
  return detail;
}

}  // namespace tarnvel::web_cards
