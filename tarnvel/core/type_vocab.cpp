/*
 * Keeps the list of task types in the configuration and the types on the cards in step. A change
 * cleans its names, takes the hub's lock, loads the configuration and checks the request. Where
 * cards must move, it first tries the new list without storing it, then rewrites the cards and
 * stores the list last. Each new text, of the configuration or of a card, is parsed again and must
 * give the intended value before it is accepted.
 */
#include "tarnvel/core/type_vocab.h"

#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/labels.h"

namespace tarnvel::type_vocab {
namespace {

using cards::CardRecord;
using labels::find_name;
using labels::same_name;
using Names = std::vector<std::string>;

constexpr const char* KEY = "task_types";
// Opens with the key in `KEY`, which `with_types` reads back; the two must change together.
constexpr std::string_view BLOCK_HEADER =
    "task_types:   # the card TYPE vocabulary (issueType) — the FIRST entry is the protected default; "
    "managed from the board's ⚙ Task types tab / `tarnvel task-types`";
constexpr std::size_t LONGEST_NAME = 60;

std::string clean(std::string_view name) {
  // Spacing is cleaned before the checks, so it does not count towards the limit, and a name of
  // spaces alone is refused as empty.
  std::string cleaned = collapse(name);
  if (cleaned.empty() || length(cleaned) > LONGEST_NAME || cleaned.starts_with(':') ||
      cleaned.find_first_of("[]{},#") != std::string::npos) {
    throw TypeVocabError(400,
                         "task type " + literal(name) +
                             " is not a valid name (1-60 chars, no brackets, braces, commas, colons or #)");
  }
  return cleaned;
}

/// Each name once, in its first spelling.
Names clean_list(const Names& names) {
  Names cleaned;
  for (const std::string& name : names) {
    std::string type = clean(name);
    // The comparison ignores letter case: "Bug" and then "bug" leave only "Bug".
    if (find_name(cleaned, type) == cleaned.end()) cleaned.push_back(std::move(type));
  }
  return cleaned;
}

/// The configuration with these types. People may have written it in a way that gives the new lines another
/// meaning: then it is refused.
std::string with_types(const std::string& text, const Names& types) {
  std::string fault;
  try {
    std::string changed = config::splice_block(text, labels::list_block(BLOCK_HEADER, types), KEY);
    const Value read = yaml_load(changed).get(KEY);
    // A text that the splice leaves unchanged passes without the comparison.
    if (changed == text || read == Value(types)) return changed;
    fault = "rendered " + literal(read) + " ≠ " + literal(types);
  } catch (const ValueError& error) {
    fault = error.message();
  }
  throw TypeVocabError(400, "rendered task_types block failed to re-parse: " + fault);
}

/// What `edit` gives for the change of the configuration to these types.
auto with_config(const auto& edit, const fs::path& hub, const Names& types) {
  try {
    return edit(hub, [&](const std::string& text) { return with_types(text, types); });
  } catch (const config::ConfigError& error) {
    throw TypeVocabError(400, "task types " + error.message());
  }
}

/// A list that cannot be written must not move cards.
void require_writable(const fs::path& hub, const Names& types) {
  // Cleans the list as `write_task_types` does, so a bad name that people wrote into the file is
  // refused here too, before any card changes.
  with_config(config::try_config_edit, hub, clean_list(types));
}

/// The first one is the default, also in a hub that lists none.
Names listed_types(const config::Config& cfg) {
  // The result is never empty, which `remove_type` relies on when it takes the first entry.
  return cfg.task_types.empty() ? Names{cfg.task_type_default} : cfg.task_types;
}

Map usage_of(const cards::Sections& sections) {
  Map usage;
  for (const cards::SectionCards& section : sections) {
    for (const CardRecord& card : section.cards) {
      if (card.node || card.issueType.empty()) continue;
      // Spellings are counted apart here; `cards_of_type` adds them up.
      Value& count = usage[card.issueType];
      count = count.integer() + 1;
    }
  }
  return usage;
}

bool issue_line(std::string_view line) {
  const std::string_view text = trim_left(line);
  // Only an indented line counts; a key at the start of a line is at the top level, not inside a
  // block.
  return text.size() < line.size() && text.starts_with("issueType:");
}

std::string card_type_value(std::string_view fm) { return trimmed_text(mutate::card_value(fm, "issueType")); }

/// The front matter with another type on the card's own `issueType` line; nothing when it is not `old_type`,
/// or not safe to change.
std::optional<std::string> rewrite_card_type(std::string_view fm, const std::string& old_type,
                                             const std::string& new_type) {
  // The span covers the whole entry, which may run over several lines when the value does.
  const auto at = key_span(fm, {"card", "issueType"});
  if (!at || !same_name(card_type_value(fm), old_type)) return std::nullopt;
  // An earlier line of that name belongs to something else: such a card is left to people.
  if (std::ranges::any_of(lines_lf(fm.substr(0, at->line)), issue_line)) return std::nullopt;

  const std::size_t line_end = std::min(fm.find('\n', at->line), fm.size());
  // A comment between the lines of a longer value would be lost.
  if (fm.substr(line_end, at->end - line_end).find('#') != std::string_view::npos) return std::nullopt;
  const std::string_view line = fm.substr(at->line, line_end - at->line);
  // The comment is taken from the first line of the entry and put back three spaces after the new
  // value.
  const std::string_view comment = trim_left(mutate::_trailing_comment(line.substr(line.find(':') + 1)));
  std::string changed(fm.substr(0, at->line + at->indent));
  changed += "issueType: " + mutate::_fmt_typed("select", new_type);
  if (!comment.empty()) changed.append("   ").append(comment);
  // The last line of the front matter may have no line end; then none is added.
  if (fm[at->end - 1] == '\n') changed += '\n';
  changed += fm.substr(at->end);

  // An alias elsewhere may have meant the old value.
  const auto keys = mutate::load_front_matter(changed);
  // If the replaced value carried an anchor, an alias to it no longer resolves and the text fails
  // to load. The card then stays as it was.
  if (!keys || text_form(keys->get("card").get("issueType")) != new_type) return std::nullopt;
  return changed;
}

Names rewrite_all(const cards::Sections& sections, const std::string& old_type, const std::string& new_type,
                  std::string_view log) {
  // The loaded record selects the cards; `rewrite_card_type` then looks at the text itself and can
  // still decline.
  const auto has_type = [&](const CardRecord& card) {
    return !card.node && same_name(card.issueType, old_type);
  };
  const auto change = [&](std::string_view fm) { return rewrite_card_type(fm, old_type, new_type); };
  return labels::edit_cards(sections, has_type, change, log);
}

std::string log_text(std::string_view what, const std::string& from, const std::string& to,
                     std::string_view actor, std::string_view surface) {
  return "task type " + std::string(what) + " " + from + " → " + to + " by " + std::string(actor) + " (" +
         std::string(surface) + ")";
}

/// The listed type that a person chose for the cards of a removed one.
std::string target_type(const Names& others, std::string_view removed, std::string_view migrate_to) {
  const std::string type = clean(migrate_to);
  const auto target = find_name(others, type);
  // The list may hold the removed name again in another letter case; that entry is no valid
  // target. The result has the spelling of the list, not that of the request.
  if (target != others.end() && !same_name(type, removed)) return *target;
  throw TypeVocabError(400, "migrate_to must name ANOTHER listed task type (got " + literal(migrate_to) + ")",
                       {{"types", others}});
}

}  // namespace

Names read_task_types(const fs::path& hub) { return listed_types(config::load_config(hub)); }

Map type_usage(const fs::path& hub, const config::Config* cfg) {
  return usage_of(cards::collect(cfg ? *cfg : config::load_config(hub)));
}

std::int64_t cards_of_type(const Map& usage, std::string_view type) {
  std::int64_t cards = 0;
  for (const auto& [used, count] : usage) {
    // With "Bug" on 2 cards and "bug" on 1, the answer for either is 3.
    if (same_name(used, type)) cards += count.integer();
  }
  return cards;
}

Value to_json(const TaskTypeModel& model) {
  return Map{{"types", model.types},
             {"default", model.default_type},
             {"usage", model.usage},
             {"unlisted", model.unlisted}};
}

TaskTypeModel task_types_model(const fs::path& hub) {
  const config::Config cfg = config::load_config(hub);
  // List and usage come from the same loaded configuration, so an edit in between cannot make them
  // disagree.
  TaskTypeModel model{listed_types(cfg), cfg.task_type_default, type_usage(hub, &cfg), {}};
  for (const auto& [type, count] : model.usage) {
    // A type that differs from a listed one only in letter case counts as listed.
    if (find_name(model.types, type) == model.types.end()) model.unlisted.push_back(type);
  }
  std::ranges::stable_sort(model.unlisted, {}, lower);
  return model;
}

Value to_json(const TaskTypeChange& change) {
  Map json{{"ok", true}, {"changed", change.changed}, {"types", change.types}};
  // An empty list of cards is still written, and tells that none moved; the key is absent only
  // where cards play no part, as in `add_type`.
  if (change.cards) json.set("cards", *change.cards);
  return json;
}

TaskTypeChange write_task_types(const fs::path& hub, const Names& names) {
  const Names types = clean_list(names);
  if (types.empty()) {
    throw TypeVocabError(409, "at least one task type must remain — the default cannot be deleted");
  }
  // A file that cannot be read is no fault of the list.
  if (const fs::path file = hub / config::CONFIG_FILENAME; tarnvel::exists(file)) read_text(file);
  return {with_config(config::edit_config, hub, types), types, {}};
}

TaskTypeChange add_type(const fs::path& hub, std::string_view name) {
  std::string type = clean(name);
  // Held from reading the list to storing it, so that no other change falls between and gets lost.
  const std::lock_guard lock(config::config_lock(hub));
  // In a hub without a list this is the default alone, so the default is stored in front of the
  // new type.
  Names types = listed_types(labels::load_to_change(hub, KEY));
  if (find_name(types, type) != types.end()) return {false, types, {}};
  types.push_back(std::move(type));
  return write_task_types(hub, types);
}

TaskTypeChange rename_type(const fs::path& hub, std::string_view old_name, std::string_view new_name,
                           std::string_view actor, std::string_view surface) {
  const std::string old_type = clean(old_name), new_type = clean(new_name);
  const std::lock_guard lock(config::config_lock(hub));
  const config::Config cfg = labels::load_to_change(hub, KEY);
  const Names listed = listed_types(cfg);
  Names types = listed;
  // Comes before the search in the list: renaming a name to itself is no error even when it is not
  // listed.
  if (old_type == new_type) return {false, types, Names()};
  if (find_name(types, old_type) == types.end()) {
    throw TypeVocabError(404, "task type '" + old_type + "' is not in the project list");
  }
  // A change of letter case only, "bug" to "Bug", finds itself in the list and must not count as a
  // clash.
  if (!same_name(old_type, new_type) && find_name(types, new_type) != types.end()) {
    throw TypeVocabError(
        409, "task type '" + new_type + "' already exists — pick another name or remove one first");
  }
  for (std::string& type : types) {
    if (same_name(type, old_type)) type = new_type;
  }
  // The list can already have the new spelling while cards do not: with "Bug" listed, renaming
  // "bug" to "Bug" changes cards only.
  const bool list_changes = types != listed;
  if (list_changes) require_writable(hub, types);

  const Names moved = rewrite_all(cards::collect(cfg), old_type, new_type,
                                  log_text("renamed", old_type, new_type, actor, surface));
  TaskTypeChange result{false, types, {}};
  if (list_changes) result = write_task_types(hub, types);
  // Changed cards count as a change even when the list stayed the same.
  result.changed |= !moved.empty();
  result.cards = moved;
  return result;
}

TaskTypeChange remove_type(const fs::path& hub, std::string_view name, std::string_view migrate_to,
                           std::string_view actor, std::string_view surface) {
  const std::string type = clean(name);
  const std::lock_guard lock(config::config_lock(hub));
  const config::Config cfg = labels::load_to_change(hub, KEY);
  Names others = listed_types(cfg);
  const auto listed = find_name(others, type);
  // An unlisted type is already gone, so removing it again succeeds without a change.
  if (listed == others.end()) return {false, others, Names()};
  // From here on the spelling of the list is used, as the comparison with the first entry and the
  // erasing below are exact.
  const std::string removed = *listed;
  if (removed == others.front()) {
    throw TypeVocabError(
        409, "'" + removed + "' is the default task type — it cannot be deleted (rename it instead)",
        {{"protected", removed}});
  }
  std::erase(others, removed);

  const cards::Sections sections = cards::collect(cfg);
  // Counts cards in any letter case, the same ones that `rewrite_all` selects.
  const std::int64_t used = cards_of_type(usage_of(sections), removed);
  Names moved;
  if (used > 0) {
    // Nothing has been written yet; the count and the remaining types go back with the refusal,
    // for a choice.
    if (migrate_to.empty()) {
      throw TypeVocabError(409,
                           "task type '" + removed + "' is on " + std::to_string(used) +
                               (used == 1 ? " card" : " cards") + " — pick the type they move to",
                           {{"inUse", used}, {"types", others}});
    }
    const std::string target = target_type(others, removed, migrate_to);
    // Needed only when cards move; otherwise storing the list below is the first write and refuses
    // by itself.
    require_writable(hub, others);
    moved = rewrite_all(sections, removed, target, log_text("migrated", removed, target, actor, surface));
  }
  return {true, write_task_types(hub, others).types, moved};
}

}  // namespace tarnvel::type_vocab
