/*
 * Keeps two things in step: the `sections` list in `tarnvel.yml` and the folders of cards with
 * their tracker files. Entries are found and changed in the text itself, so that the rest of the
 * file stays as people wrote it. Where the text may mean something else to a YAML reader, the
 * result is compared with the parsed file and the edit refused if they disagree. Adding and
 * deleting hold the configuration lock across the file and the folders. Other functions match what
 * people type to a section and find a free name for a new one.
 */
#include "tarnvel/core/section_list.h"

#include <algorithm>
#include <array>
#include <functional>
#include <mutex>
#include <optional>
#include <system_error>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/trackers.h"

namespace tarnvel::scaffold {

namespace {

using config::Section;

constexpr std::string_view TRACKER = R"(# {title} — Progress (team tracker)

> **Single write target for the {title} team only.** Card *statuses* are NOT duplicated here —
> they live in each card's frontmatter and are rendered live by the dashboards / `tarnvel summary`.
> Record here only what a card can't capture: per-story active focus, the immediate next step,
> blockers, decisions, and a changelog.

## 🚀 START HERE

- Section created by the Tarnvel wizard — the bible + first cards are authored during discovery.

## Active focus (one line per story — edit only your story's line)

- _none yet_

## Immediate next step

{first_step}

## Story notes (context the cards depend on)

## Blockers / open questions

None.

## Decisions / conventions (section-scoped)

## Changelog (newest first — append one line at top)
)";
// Only `{first_step}` is filled here; `{title}` stays in the text until `tracker_text` fills it
// for a section.
const std::string WITH_FIRST_STEP = replace_all(TRACKER, "{first_step}", trackers::FIRST_STEP);

/// Files that the engine or an agent makes in every section.
constexpr std::array<std::string_view, 3> NO_CARDS = {config::TRACKER_FILENAME, "_progress-archive.md",
                                                      "_dashboard.md"};
const std::vector<std::string> KEY = {"sections"};
/// What a section is called when nothing of its title can stand in a name.
constexpr std::string_view NO_NAME = "section";

/// Changes the text of `tarnvel.yml`; false when `change` had nothing to do.
bool change_text(const fs::path& hub, const std::function<bool(std::string&)>& change) {
  bool changed = false;
  config::edit_config(hub, [&](const std::string& text) {
    // With LF line ends only, the searches below need to look for nothing but '\n'. When nothing
    // was changed the original text is handed back, so a file with CR LF is not rewritten for that
    // alone.
    std::string edited = fold_newlines(text);
    changed = change(edited);
    return changed ? edited : text;
  });
  return changed;
}

std::size_t line_end(std::string_view text, std::size_t pos) {
  // On a last line without a line end `find` gives npos, the largest value, and the size wins.
  return std::min(text.find('\n', pos), text.size());
}

/// X of a line `- name: X`, with or without a comment.
std::optional<std::string_view> entry_name(std::string_view line) {
  constexpr std::string_view NAME = "name:";
  // Drops the dash, so the line must be that of a list entry and not blank.
  const std::string_view item = trim(line).substr(1), words = trim_left(item);
  // Equal sizes mean that no blank follows the dash, and then YAML sees no list entry.
  if (words.size() == item.size() || !words.starts_with(NAME)) return {};
  const std::string_view name = words.substr(NAME.size());
  // A # begins a comment only after a blank or tab: `- name: api # ours` gives `api`, but `a#b`
  // stays whole. Quotes are kept, so a quoted name does not match a plain one.
  return trim(name.substr(0, std::min(name.find(" #"), name.find("\t#"))));
}

std::optional<ItemSpan> find_entry(std::string_view text, std::string_view name) {
  const auto block = key_span(text, KEY);
  if (!block) return {};
  for (const ItemSpan& item : block->items) {
    // Only the first line of an entry is looked at, so one that begins with another key is not
    // found. The span counts in `text` and no longer fits once the text is edited.
    if (entry_name(text.substr(item.line, line_end(text, item.line) - item.line)) == name) return item;
  }
  return {};
}

/// As every reader sees them; none when the file cannot be read. Doubled keys and the like can give a line
/// another meaning than it seems to have.
List read_entries(const std::string& text) {
  try {
    return yaml_load(text).get(KEY.front()).list();
  } catch (const ParseError&) {
    return {};
  }
}

[[noreturn]] void refuse_edit() {
  throw config::ConfigError("sections is written in an unusual way — edit it by hand");
}

/// A file without sections, or with the empty list of a new hub, gets room for them; a remark on such a list
/// goes with it.
void make_room(std::string& text) {
  const auto block = key_span(text, KEY);
  if (!block) {
    // For a text of nothing but blanks npos + 1 is 0, so all of it is erased. `add_entries` puts
    // the line end back.
    text.erase(text.find_last_not_of(" \t\n") + 1);
    return;
  }
  const std::size_t none = text.find("[]", block->line);
  // An entry can hold an empty list of its own, such as `aliases: []`. Only when the parsed list
  // is empty too is this the list itself; npos also ends here.
  if (none >= block->end || !read_entries(text).empty()) return;
  const std::size_t line = text.rfind('\n', none) + 1;
  // `sections: []` on one line becomes the bare key, while a `[]` on a line of its own is removed
  // with its line end.
  text.replace(line, line_end(text, none) - line + 1, line == block->line ? "sections:\n" : "");
}

void add_entries(std::string& text, const std::vector<Section>& sections) {
  make_room(text);
  if (!text.ends_with('\n')) text += '\n';
  for (const Section& section : sections) text = config::add_item(text, KEY.front(), section_entry(section));
}

/// False when there is no such entry.
bool erase_entry(std::string& text, std::string_view name) {
  const auto is_it = [&](const Value& section) {
    // An entry may be a mapping with a name or just the name.
    return trim(source_text(section.is_map() ? section.get("name") : section)) == name;
  };
  const auto listed = std::ranges::count_if(read_entries(text), is_it);
  const bool found = find_entry(text, name).has_value();
  // Compares a count with a yes or no, so two entries of the same name are refused too, as 2 is
  // not 1. An entry that only the parser or only the line search sees, for example one with a
  // quoted name, is refused likewise.
  if (listed != found) refuse_edit();
  if (found) text = config::remove_items(text, KEY.front(), is_it);
  return found;
}

/// What tells a title from others.
std::string essence(std::string_view title) {
  const std::string text = folded(title);
  std::string rest;
  for (const char c : text) {
    const bool ascii = static_cast<unsigned char>(c) < 0x80;
    // Punctuation and blanks fall away, so "front-end" and "front end" are the same, but + and #
    // stay to tell "c++" and "c#" from "c". Bytes of other scripts are kept as they are.
    if (!ascii || is_ascii_letter(c) || is_ascii_digit(c) || c == '+' || c == '#') rest += c;
  }
  // A title of punctuation alone leaves nothing; its whole text is compared then, or all such
  // titles would be equal.
  return rest.empty() ? text : rest;
}

std::string title_of(const Section& section) {
  return section.title.empty() ? display_name(section.name) : section.title;
}

/// With its title, when the name says nothing of that: no letter of it can stand in a folder's name.
std::vector<std::string> aliases_of(const Section& section) {
  static const Pattern MADE_UP("^" + std::string(NO_NAME) + "(-[0-9]+)?$");
  std::vector<std::string> aliases = section.aliases;
  const std::string title = title_of(section);
  // Names like `section-2` come from `new_section_name` when a title offers nothing better, and
  // people will ask for the title instead. A section really titled "Section 2" needs no such
  // alias.
  const bool needs_title = MADE_UP.contains(section.name) && !same_title(section.name, title);
  if (needs_title && !contains(aliases, title)) aliases.push_back(title);
  return aliases;
}

/// What killed writers have left there goes first.
std::size_t count_cards(const fs::path& folder) {
  std::size_t cards = 0;
  std::error_code failed;
  remove_leftovers(folder);
  for (fs::recursive_directory_iterator entry(folder, failed), end; !failed && entry != end;
       entry.increment(failed)) {
    // The files made by the engine are exempt only at the top of the folder; deeper down the same
    // name counts as a card. Any other file counts, whatever its extension.
    const bool own = entry.depth() == 0 && contains(NO_CARDS, entry->path().filename().string());
    // The iterator enters a folder only at the next increment, so leftovers in it are gone before
    // its files are counted.
    if (is_dir(entry->path())) remove_leftovers(entry->path());
    if (!own && is_file(entry->path())) ++cards;
  }
  // A count cut short by an error must not pass for an empty folder, because `delete_section`
  // removes the folder when it gets 0.
  if (failed) throw_os_error(failed.value(), folder.string());
  return cards;
}

}  // namespace

// A view of `WITH_FIRST_STEP`, which must stay above it in this file so that it is initialised
// first.
const std::string_view TRACKER_TEMPLATE = WITH_FIRST_STEP;

std::vector<std::string> ensure_sections(const fs::path& hub, const std::vector<Section>& wanted) {
  // Held from reading the list to writing the trackers, so that nobody who takes the same lock can
  // add a section in between.
  const std::lock_guard lock(config::config_lock(hub));
  const config::Config cfg = config::load_config(hub);
  std::vector<std::string> known = cfg.section_order, added;
  std::vector<Section> sections, missing;
  for (Section section : wanted) {
    section.name = trim(section.name);
    if (section.name.empty()) continue;
    if (!contains(known, section.name)) {
      // All new names are checked before anything is written, so a bad one leaves the file and the
      // folders untouched. Names already listed are taken as they are.
      check_section_name(section.name);
      // A name given twice in `wanted` is thereby added only once.
      known.push_back(section.name);
      added.push_back(section.name);
      missing.push_back(section);
    }
    sections.push_back(std::move(section));
  }

  if (!missing.empty()) {
    change_text(hub, [&](std::string& text) {
      add_entries(text, missing);
      return true;
    });
  }
  // Sections that were already listed get a missing tracker too, with the title given in `wanted`.
  // A tracker that exists is left alone.
  for (const Section& section : sections) {
    const fs::path tracker = cfg.cards / section.name / config::TRACKER_FILENAME;
    if (!is_file(tracker) && repository::may_change(hub, tracker))
      write_if_changed(tracker, tracker_text(section));
  }
  return added;
}

bool rename_section(const fs::path& hub, std::string_view name, std::string_view title) {
  name = trim(name);
  title = trim(title);
  if (name.empty() || title.empty() || !is_file(hub / config::CONFIG_FILENAME)) return false;
  return change_text(hub, [&](std::string& text) {
    const auto entry = find_entry(text, name);
    if (!entry) return false;
    // Without its dash the entry is a mapping.
    std::string keys = text.substr(entry->line, entry->end - entry->line);
    // One blank for one dash keeps the length, so positions found in `keys` also hold in `text`,
    // counted from the start of the entry.
    keys[entry->indent] = ' ';
    const auto old_title = key_span(keys, {"title"});
    // An entry without a title is not given one; the call reports false.
    if (!old_title) return false;
    const std::size_t at = entry->line + old_title->line + old_title->indent;
    const std::string written = _yaml_str(title);
    // Replaces up to the end of the line, so a remark behind the old title goes with it.
    text.replace(at, line_end(text, at) - at, "title: " + written);
    const auto is_renamed = [&](const Value& section) {
      return source_text(section.get("name")) == name &&
             source_text(section.get("title")) == source_text(yaml_load(written));
    };
    // The edited text is parsed again, and a title that spans several lines or a doubled key shows
    // here. Throwing inside the callback means that `edit_config` never receives the text.
    if (std::ranges::none_of(read_entries(text), is_renamed)) refuse_edit();
    return true;
  });
}

bool delete_section(const fs::path& hub, std::string_view name) {
  name = trim(name);
  // The name becomes part of a path that is deleted, so anything but a plain name is turned down
  // before the disk is touched.
  if (!is_plain_name(name)) return false;
  const std::lock_guard lock(config::config_lock(hub));  // no card is made there meanwhile
  repository::require_inside(hub, hub / "cards");
  const fs::path folder = hub / "cards" / name;
  const bool has_folder = is_dir(folder);
  if (const std::size_t cards = has_folder ? count_cards(folder) : 0; cards > 0) {
    throw ValueError("workstream " + std::string(name) + " still holds " + std::to_string(cards) +
                     " card file(s) — move or delete them first");
  }

  // The entry goes before the folder. If the folder then cannot be removed, a second call still
  // finds it and tries again, although the entry is no longer listed.
  const bool listed = is_file(hub / config::CONFIG_FILENAME) &&
                      change_text(hub, [&](std::string& text) { return erase_entry(text, name); });
  if (has_folder && !remove_tree(folder)) {
    throw OsError("the folder could not be removed: " + folder.string());
  }
  return listed || has_folder;
}

bool same_title(std::string_view a, std::string_view b) { return essence(a) == essence(b); }

std::string known_section(const config::Config& cfg, std::string_view word) {
  if (trim(word).empty()) return "";
  // An alias wins over a title; among equal titles the first section in the configuration's order
  // is taken.
  if (const auto alias = cfg.section_aliases.find(folded(word)); alias != cfg.section_aliases.end()) {
    return alias->second;
  }
  for (const Section& section : cfg.sections) {
    if (same_title(title_of(section), word)) return section.name;
  }
  return "";
}

std::string new_section_name(const config::Config& cfg, std::string_view title,
                             const std::vector<std::string>& planned) {
  const std::string base = slug(title, NO_NAME);
  // Cards made by hand may wait there for a section of just that name.
  const auto is_free = [&](const std::string& name) {
    // An unlisted folder blocks the name unless the name says the same as the title. A folder
    // `payments` is thus taken over by the title "Payments", but a title that yields only
    // `section` moves on to `section-2` if that folder exists. `planned` holds names that are not
    // yet in the configuration.
    return !contains(cfg.section_order, name) && !contains(planned, name) &&
           (!is_dir(cfg.cards / name) || same_title(name, title));
  };
  std::string name = base;
  for (int n = 2; !is_free(name); ++n) name = base + "-" + std::to_string(n);
  return name;
}

void check_section_name(std::string_view name) {
  if (!packs::is_section_name(name)) throw ValueError(literal(name) + " cannot be the name of a section");
}

std::string tracker_text(const Section& section) {
  return fill(TRACKER_TEMPLATE, {{"title", title_of(section)}});
}

std::string section_entry(const Section& section) {
  std::vector<std::string> aliases;
  for (const std::string& alias : aliases_of(section)) {
    // The aliases stand in a list on one line, where a comma or bracket in one of them would
    // otherwise split or end it.
    aliases.push_back(yaml_scalar(alias, Place::FLOW, ReadAs::SPELLED));
  }
  // The name comes first and bare, as `entry_name` needs it to find the entry again. It must
  // therefore have passed `check_section_name`.
  return "name: " + section.name + "\ntitle: " + _yaml_str(title_of(section)) + "\naliases: [" +
         join(aliases, ", ") + "]";
}

}  // namespace tarnvel::scaffold
