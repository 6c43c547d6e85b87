/*
 * Changes the front matter of a card and leaves its body to others. `edit_card` and the two stamps
 * take the same way: they hand `edit_front_matter` a function that makes the new YAML from the
 * old, or gives nothing when there is nothing to write. A field that is not acceptable is refused
 * by itself and the others go on, while missing evidence stops the whole edit. `vocabularies`
 * fills the options that these checks read.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_fields.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/mutate.h"

namespace tarnvel::mutate {
namespace {

constexpr std::string_view NO_FRONT_MATTER = " has no frontmatter";
constexpr std::string_view FINISHED = "finishedOn";

/// The entry that the value names, as the vocabulary spells it.
const std::string* listed(const std::vector<std::string>& words, const Value& value) {
  // Both sides are folded, and a number is compared by its text. The result points into `words`
  // and is valid only as long as that list lives.
  const auto entry = std::ranges::find(words, folded(text_form(value)), folded);
  return entry == words.end() ? nullptr : &*entry;
}

bool allows(const Vocabulary& vocabulary, const Value& value) {
  // No vocabulary allows everything, but an empty one allows nothing.
  return !vocabulary || listed(*vocabulary, value);
}

/// The same; an allowed value gets the vocabulary's spelling.
bool take(const Vocabulary& vocabulary, Value& value) {
  const std::string* entry = vocabulary ? listed(*vocabulary, value) : nullptr;
  if (entry) value = *entry;
  return !vocabulary || entry;
}

/// The wanted labels, then those on the card that the hub does not list: an editor that offers only listed
/// labels must not take the others away.
std::vector<std::string> merged_labels(const Value& wanted, const Value& current,
                                       const std::vector<std::string>& listed_labels) {
  std::vector<std::string> labels = _as_list(wanted);
  const List on_card = current.is_list() ? current.list() : List{current};
  // A label 1.10 without quotes reaches the editor as 1.1.
  for (const Value& item : on_card) {
    // The editor sends "1.1" for a label written as 1.10; the wanted label is put back to the
    // card's own text, otherwise saving would rename it.
    if (!item.is_null()) std::ranges::replace(labels, text_form(item), source_text(item));
  }
  std::vector<std::string> kept;
  std::vector<std::string> kept_folded;
  for (const std::string& label : _as_list(on_card)) {
    // With "bug" and "ui" listed, a card that has bug, Legacy and legacy, and "ui" wanted, the
    // result is ui, Legacy. The label bug is listed and not wanted, so it goes; legacy repeats one
    // that was kept.
    if (contains(listed_labels, label) || contains(labels, label) || contains(kept_folded, lower(label))) {
      continue;
    }
    kept.push_back(label);
    kept_folded.push_back(lower(label));
  }
  labels.insert(labels.end(), kept.begin(), kept.end());
  return labels;
}

/// What `render` gives; nothing when it finds no number or date where one must stand.
std::optional<std::string> rendered(const auto& render) {
  try {
    // Only a `ValueError` means a refused value; other errors end the whole edit.
    return render();
  } catch (const ValueError&) {
    return std::nullopt;
  }
}

/// The YAML text of an acceptable change; nothing for one that is refused.
std::optional<std::string> accepted(std::string_view fm, const std::string& key, Value value,
                                    const EditOptions& options) {
  const bool core = writable_field(key);
  const auto extra = options.writable_extra.find(key);
  // Null is refused, so a change cannot be used to empty a field.
  if ((!core && extra == options.writable_extra.end()) || value.is_null()) return std::nullopt;
  bool ok = true;
  if (key == "status") {
    // An empty list of statuses means any here, but an empty `allowed_next` lets no status follow.
    // A status is only checked, not respelled as the vocabularies below do.
    const bool any = !options.valid_statuses || options.valid_statuses->empty();
    ok = (any || allows(options.valid_statuses, value)) && allows(options.allowed_next, value);
  } else if (key == "priority") {
    // No priorities must mean that each one is refused, while `take` reads a missing vocabulary as
    // any; hence the empty list in its place. The temporary list lives until `take` has copied the
    // spelling.
    ok = take(options.valid_priorities.value_or(std::vector<std::string>()), value);
  } else if (key == "issueType") {
    ok = take(options.valid_task_types, value);
  } else if (key == "changeClass") {
    ok = take(options.valid_change_kinds.value_or(change_class::kinds_of()), value);
  } else if (key == "userFacing") {
    value = change_class::valid_user_facing(value);
    ok = truthy(value);
  }
  if (!ok) return std::nullopt;
  // Comes last, so the value is rendered in its final spelling and a bad number or date still
  // counts as refused. `extra` is used only for a key that is not a core field, and the first
  // check has made sure that it was found.
  return rendered([&] {
    if (key == "labels" && options.listed_labels) {
      value = merged_labels(value, card_value(fm, key), *options.listed_labels);
    }
    return core ? _fmt(key, value) : _fmt_typed(extra->second, value);
  });
}

/// The evidence fields by id.
Map evidence_fields(const List& manifest) {
  Map fields;
  for (const Value& field : manifest) {
    // A manifest entry without an id cannot be addressed by a change and is left out.
    if (const std::string id = field_text(field.get("id")); !id.empty()) fields.set(id, field);
  }
  return fields;
}

/// The YAML text of an acceptable evidence value; nothing for one that is refused.
std::optional<std::string> accepted_evidence(const Map& fields, const std::string& id, const Value& value) {
  const Value* field = fields.find(id);
  if (!field || value.is_null()) return std::nullopt;
  return rendered([&] { return _fmt_typed(field_text(field->get("type"), "text"), value); });
}

/// Whether the status change needs all required evidence: a move into review, or the closing of a reviewed
/// card.
bool needs_evidence(const Map& front_matter, const Map& changes, const EditOptions& options) {
  const Value* target = changes.find("status");
  if (!target) return false;
  // The wanted status alone decides here, whatever the card has now. Closing needs evidence only
  // when the card stands in review; from any other stage it passes.
  if (listed(options.review_statuses, *target)) return true;
  const Value& current = front_matter.get("card").get("status");
  return listed(options.review_statuses, current) && listed(options.closed_statuses, *target);
}

/// Fills the result; the new front matter, or nothing when there is nothing to write.
std::optional<std::string> edited(std::string_view fm, const Map& changes, const EditOptions& options,
                                  CardEditResult& result) {
  const Map fields = evidence_fields(options.evidence_manifest);
  const Map front_matter = load_front_matter(fm).value_or(Map());
  // Starts with the evidence on the card and takes in the accepted changes, so a value sent
  // together with the move into review already counts. A refused value leaves the card's old one
  // in force.
  Map values = front_matter.get("evidence").map();
  Map evidence;
  for (const auto& [id, value] : options.evidence_changes) {
    if (auto text = accepted_evidence(fields, id, value)) {
      evidence.set(id, std::move(*text));
      values.set(id, value);
    } else {
      result.rejected.push_back("evidence." + id);
    }
  }
  if (needs_evidence(front_matter, changes, options)) {
    for (const auto& [id, field] : fields) {
      if (truthy(field.get("required")) && !_has_value(values.get(id))) result.missingEvidence.push_back(id);
    }
    // Returns before any field is looked at, so `applied` and `evidence` stay empty and tell the
    // caller that nothing was written.
    if (!result.missingEvidence.empty()) return std::nullopt;
  }
  for (const auto& [key, value] : changes) {
    if (auto text = accepted(fm, key, value, options)) {
      result.applied.set(key, std::move(*text));
    } else {
      result.rejected.push_back(key);
    }
  }
  result.evidence = std::move(evidence);
  if (result.applied.empty() && result.evidence.empty()) return std::nullopt;
  std::string card = _set_mapping_values(fm, "card", result.applied, true);
  // The finish date goes only when the new status was accepted, and a date set in the same edit
  // stays.
  if (options.reopens && result.applied.has("status") && !result.applied.has(FINISHED))
    card = _drop_mapping_key(card, "card", FINISHED).first;
  return _set_mapping_values(card, "evidence", result.evidence);
}

bool stamp_list(const fs::path& card, const std::string& key, std::string_view tag, std::string_view log,
                std::optional<Date> today) {
  const std::string new_tag(trim(tag));
  const auto change = [&](std::string_view fm) -> std::optional<std::string> {
    // The field may have grown by hand: a list is taken as it is, a mapping gives its keys, a
    // single text becomes a list of one, and an empty value starts a new list. Something else,
    // such as a number, is an error, for rewriting it would lose what stands there.
    const Value current = card_value(fm, key);
    std::vector<std::string> tags;
    if (current.is_list()) {
      tags = _as_list(current);
    } else if (current.is_map()) {
      for (const auto& entry : current.map()) tags.push_back(entry.first);
    } else if (current.is_text() && truthy(current)) {
      tags = {current.text()};
    } else if (truthy(current)) {
      throw ValueError(key + " is " + literal(current) + ", not a list of tags");
    }
    // Nothing means no write and no log entry, so stamping the same tag again leaves the file
    // unchanged.
    if (new_tag.empty() || contains(tags, new_tag)) return std::nullopt;
    tags.push_back(new_tag);
    return _set_mapping_values(fm, "card", {{key, _fmt_typed("tags", tags)}}, true);
  };
  return edit_front_matter(card, NO_FRONT_MATTER, change, log, today);
}

}  // namespace

EditOptions vocabularies(const config::Config& cfg, const cards::CardRecord& card) {
  const std::vector<config::StatusEntry>& table = cfg.status_table_for(card.type);
  EditOptions options{.evidence_manifest = state::_evidence_manifest(cfg, card.type),
                      .review_statuses = config::_names_of(config::_stage_of(table, "totest")),
                      .closed_statuses = config::_names_of(config::_stage_of(table, "done")),
                      .valid_priorities = cfg.priorities,
                      .listed_labels = cfg.labels,
                      .valid_change_kinds = change_class::kinds_of(&cfg)};
  // Set only when the hub defines statuses or a table for this card type; otherwise it stays
  // nothing and any status passes.
  if (!cfg.statuses.empty() || cfg.type_tables.contains(card.type))
    options.valid_statuses = config::_names_of(table);
  if (!cfg.task_types.empty()) options.valid_task_types = cfg.task_types;
  for (const Value& field : state::_pack_fields_manifest(cfg, card.type)) {
    // Pack fields that are not marked writable stay out, and `accepted` then refuses them as
    // unknown keys.
    if (truthy(field.get("writable")))
      options.writable_extra[field.get("id").text()] = field.get("type").text();
  }
  return options;
}

CardEditResult edit_card(const fs::path& card, const Map& changes, const EditOptions& options) {
  // Held from the first read to the write, so the trial run below and the real one see the same
  // file.
  const auto lock = locks::lock_card(card);
  std::string log = options.log;
  if (options.log_of) {
    const std::string text = read_text(card);
    // The entry must be known before the write but tells what is written, so the edit is first
    // worked out without writing. It has a result of its own, because `edited` appends to its
    // lists and a shared one would name each refused key twice. When nothing would be written,
    // `log_of` is not called.
    CardEditResult planned;
    if (const auto front = front_matter(text); front && edited(front->yaml, changes, options, planned))
      log = options.log_of(planned);
  }
  CardEditResult result;
  // Fills `result` even when it gives nothing to write, which is how refused keys and missing
  // evidence reach the caller.
  const auto change = [&](std::string_view fm) { return edited(fm, changes, options, result); };
  edit_front_matter(card, NO_FRONT_MATTER, change, log, options.today);
  return result;
}

bool stamp_released(const fs::path& card, std::string_view tag, std::string_view log,
                    std::optional<Date> today) {
  return stamp_list(card, "releasedIn", tag, log, today);
}

bool stamp_documented(const fs::path& card, std::string_view tag, std::string_view log,
                      std::optional<Date> today) {
  return stamp_list(card, "documentedIn", tag, log, today);
}

}  // namespace tarnvel::mutate
