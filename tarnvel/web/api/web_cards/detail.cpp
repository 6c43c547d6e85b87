/*
 * Builds the two JSON views of one card: the detail, and the panel that extends it. The detail
 * starts from the board's card JSON and adds what has to be read from the card's own file, such as
 * body, sections, labels, pack fields and evidence. The panel then marks its sections with roles,
 * looks up the request that the card serves and turns the progress log into entries. Both work
 * from the configuration and record they are given and write nothing.
 */
#include <algorithm>
#include <set>

#include "tarnvel/base/files.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_fields.h"
#include "tarnvel/core/card_history.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/sections.h"
#include "tarnvel/web/api/web_cards.h"
#include "tarnvel/web/state.h"

namespace tarnvel::web_cards {
namespace {

/// What a section is for, by the sign that opens its heading in every template.
std::string_view role_of(const Value& section) {
  // The first match wins and the heading is lowercased beforehand, so the plain word "summary"
  // also catches "Summary" without a sign. A heading such as "🗄 Database" becomes technical.
  static constexpr std::pair<std::string_view, std::string_view> ROLES[] = {
      {"📝", "request"},    {"🤖", "reading"}, {"🎯", "summary"},     {"summary", "summary"},
      {"✅", "acceptance"}, {"🔧", "technical"},  {"🗄", "technical"}};
  // Checked before the signs, so a section that cannot be written is a log whatever its heading
  // says.
  if (!section.get("writable").boolean()) return "log";
  const std::string heading = lower(section.get("heading").text());
  for (const auto& [sign, role] : ROLES) {
    if (heading.starts_with(sign)) return role;
  }
  return "";
}

void describe_sections(const Config& cfg, const CardRecord& card, Value& sections) {
  for (Value& section : sections.make_list()) {
    const std::string_view role = role_of(section);
    const std::string& text = section.get("text").text();
    // The section's text comes without its heading, so the heading is put back for the request
    // check. A section without a role is also checked against the template, which is how an empty
    // Notes section gets marked.
    const bool unwritten = role == "request" ? request::still_to_be_written("## 📝 Request\n" + text)
                                             : role != "log" && playbooks::is_unwritten(cfg, card.type, text);
    if (unwritten) section["template"] = true;
    section["role"] = role;
  }
}

/// The node above a card: its parent, else the one that heads its folder or one further out. Null without
/// one.
std::optional<CardRecord> node_above(const Config& cfg, const CardRecord& card) {
  // A named parent decides the matter: if it cannot be found the result is null, and the folders
  // are not searched.
  if (!card.parent.empty()) return nodes::find_card(cfg, card.parent).first;
  // A section's own folder belongs to no node.
  for (fs::path folder = card.path.parent_path();
       below(folder, cfg.cards).value_or("").find('/') != std::string::npos; folder = folder.parent_path()) {
    // With folders taken relative to the cards folder, "a/b" is searched but "a" ends the walk, as
    // it has no slash. The first node in listing order is taken as the head.
    for (const std::string& name : list_names(folder)) {
      const fs::path file = folder / name;
      // Without skipping the card itself, a node would be found as its own head and the climb
      // would stop there.
      if (!name.ends_with(".md") || file == card.path) continue;
      std::optional<CardRecord> head = cards::parse_card(cfg, file);
      if (head && head->node) return head;
    }
  }
  return std::nullopt;
}

/// The words that a card is to fulfil: its own Request, else that of the nearest node above it. Null when
/// nobody has written any.
Value request_of(const Config& cfg, const CardRecord& card) {
  // Parents come from hand-editable files and may form a loop. A path met twice ends the search
  // with null.
  std::set<fs::path> seen;
  for (std::optional<CardRecord> owner = card; owner && seen.insert(owner->path).second;
       owner = node_above(cfg, *owner)) {
    const auto words = request::request_words(read_text(owner->path));
    if (!words) continue;
    return Map{{"key", owner->key}, {"title", owner->task}, {"by", words->by},
               {"on", words->on},   {"text", words->text},  {"path", shown_path(owner->path, cfg.root)}};
  }
  return {};
}

List labels_of(const Value& labels) {
  // A single value becomes a list of one, so "labels: 2.5" gives ["2.5"], and an empty value gives
  // an empty list.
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
    // A field that the card has without a value is passed on as null, while one that it lacks is
    // left out.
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
  // Types that use the pack's common status table add nothing here, so the reader finds no
  // "statuses" key.
  if (!cfg.type_tables.contains(card.type)) return;
  Map next;
  for (const auto& [status, followers] : cfg.transitions_for(card.type)) next.set(status, followers);
  List statuses;
  for (const StatusEntry& entry : cfg.status_table_for(card.type)) {
    Map choice{{"name", entry.name}, {"stage", entry.stage}, {"progress", entry.progress}};
    // A status without a transition rule gets no "next", which differs from an empty list, where a
    // rule permits no follower.
    if (next.has(entry.name)) choice.set("next", next.get(entry.name));
    if (entry.wip) choice.set("wip", *entry.wip);
    statuses.push_back(std::move(choice));
  }
  detail.set("statuses", std::move(statuses));
  // Looks up by the entry's name rather than the card's own wording, because the card may hold an
  // alias or another case.
  detail.set("next", next.get(cfg.status_entry(card.status, card.type).name));
}

}  // namespace

Map card_detail_payload(const Config& cfg, const CardRecord& card) {
  const std::string text = read_text(card.path);
  const std::optional<FrontMatter> front = front_matter(text);
  if (!front) throw ValueError(card.path.filename().string() + " has no frontmatter");
  const Map keys = mutate::load_front_matter(front->yaml).value_or(Map());
  const Map& fields = keys.get("card").map();
  // Skips the newlines after the front matter but keeps leading spaces, so "\n\n  Text" becomes "
  // Text". The min covers a file with nothing more in it, where the search returns npos.
  const std::string body = text.substr(std::min(text.find_first_not_of('\n', front->end), text.size()));

  Map detail = state::_card_json(cfg, card).map();
  detail.set("summary", field_text(fields.get("summary")));
  detail.set("statusRaw", field_text(fields.get("status")));
  detail.set("labels", labels_of(fields.get("labels")));
  detail.set("body", body);
  detail.set("sections", sections::section_map(body));
  detail.set("files", guide::card_files(cfg, card.key));
  // The record is looked up just for a node whose scope has changed, and the key is absent if
  // there is none.
  if (card.node && hierarchy::scope_changed(card)) {
    if (const auto record = replan_watch::latest_record(cfg, card.key))
      detail.set("scope_record", to_json(*record));
  }
  add_pack_fields(detail, state::_pack_fields_manifest(cfg, card.type), fields);
  add_evidence(detail, state::_evidence_manifest(cfg, card.type), keys.get("evidence").map());
  add_own_statuses(detail, cfg, card);
  return detail;
}

Map card_panel_payload(const Config& cfg, const CardRecord& card) {
  Map panel = card_detail_payload(cfg, card);
  // Changes the list inside the panel in place, so it needs the sections that the detail has
  // already set.
  describe_sections(cfg, card, panel["sections"]);
  panel.set("unchosen", merges::unchosen(card.path, read_text(card.path)));
  // The key is left out when nobody in the chain has written a request, so readers can test for
  // its presence.
  if (Value request = request_of(cfg, card); !request.is_null()) panel.set("request", std::move(request));
  List log;
  for (const card_history::Entry& entry : card_history::entries(cfg, card.type, panel.get("body").text()))
    log.push_back(entry.to_json());
  panel.set("log", std::move(log));
  return panel;
}

}  // namespace tarnvel::web_cards
