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

const std::string_view TRACKER_TEMPLATE = R"(# {title} — Progress (team tracker)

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

namespace {

using config::Section;

constexpr std::string_view TRACKER = "_progress.md";
/// Files that the engine or an agent makes in every section.
constexpr std::array<std::string_view, 3> NO_CARDS = {TRACKER, "_progress-archive.md", "_dashboard.md"};
constexpr std::string_view KEY = "sections:", NO_ENTRIES = "[]", TITLE = "title:";

using Lines = std::vector<std::string>;

/// Changes the lines of `tarnvel.yml`; false when `change` had nothing to do.
bool change_lines(const fs::path& hub, const std::function<bool(Lines&)>& change) {
  bool changed = false;
  config::edit_config(hub, [&](const std::string& text) {
    const std::string folded_text = fold_newlines(text);
    const auto views = lines_lf(folded_text);
    Lines lines(views.begin(), views.end());
    changed = change(lines);
    return changed ? join(lines, "\n") : text;
  });
  return changed;
}

std::size_t indentation(std::string_view line) { return line.size() - trim_left(line).size(); }

/// `sections:`, alone or with an empty list or a comment behind it.
bool is_header(std::string_view line) {
  if (!line.starts_with(KEY)) return false;
  line = trim_left(line.substr(KEY.size()));
  if (line.starts_with(NO_ENTRIES)) line = trim_left(line.substr(NO_ENTRIES.size()));
  return line.empty() || line.starts_with('#');
}

/// What the file's next key begins with: entries and comments may stand at the margin too.
bool ends_block(std::string_view line) {
  return !trim(line).empty() && indentation(line) == 0 && !line.starts_with('#') && !line.starts_with("- ");
}

/// The lines below the header; of several the last one counts, as for every reader.
struct Block {
  std::optional<std::size_t> header;
  std::size_t begin = 0, end = 0;

  explicit Block(const Lines& lines) {
    const auto found = std::find_if(lines.rbegin(), lines.rend(), is_header);
    if (found == lines.rend()) return;
    begin = end = lines.rend() - found;
    header = begin - 1;
    for (std::size_t i = begin; i < lines.size() && !ends_block(lines[i]); ++i) {
      // Comments at the margin belong to what follows them.
      if (!trim(lines[i]).empty() && !lines[i].starts_with('#')) end = i + 1;
    }
  }
};

/// X of a line `- name: X`, with or without a comment.
std::optional<std::string_view> entry_name(std::string_view line) {
  constexpr std::string_view NAME = "name:";
  line = trim(line);
  if (!line.starts_with('-')) return {};
  const std::string_view item = trim_left(line.substr(1));
  if (item.size() + 1 == line.size() || !item.starts_with(NAME)) return {};
  const std::string_view name = item.substr(NAME.size());
  return trim(name.substr(0, std::min(name.find(" #"), name.find("\t#"))));
}

std::optional<std::size_t> find_entry(const Lines& lines, std::string_view name) {
  const Block block(lines);
  for (std::size_t i = block.begin; i < block.end; ++i) {
    if (entry_name(lines[i]) == name) return i;
  }
  return {};
}

/// As every reader sees them; none when the file cannot be read. Texts of several lines, doubled keys and the
/// like can give a line another meaning than it seems to have.
List read_entries(const Lines& lines) {
  try {
    return yaml_load(join(lines, "\n")).get("sections").list();
  } catch (const ParseError&) {
    return {};
  }
}

[[noreturn]] void refuse_edit() {
  throw config::ConfigError("sections is written in an unusual way — edit it by hand");
}

void add_entries(Lines& lines, const std::vector<Section>& sections) {
  const std::size_t before = read_entries(lines).size();
  Block block(lines);
  if (!block.header) {
    if (key_span(join(lines, "\n"), {"sections"})) {
      throw config::ConfigError("sections is written on one line — edit it by hand");
    }
    while (!lines.empty() && trim(lines.back()).empty()) lines.pop_back();
    lines.insert(lines.end(), {"", std::string(KEY)});
    block = Block(lines);
  }
  std::string& header = lines[*block.header];
  if (header.find(NO_ENTRIES) != std::string::npos) header = KEY;

  const auto begin = lines.begin() + static_cast<std::ptrdiff_t>(block.begin);
  auto place = lines.begin() + static_cast<std::ptrdiff_t>(block.end);
  const auto first_entry =
      std::find_if(begin, place, [](const std::string& line) { return trim(line).starts_with('-'); });
  const std::size_t indent = first_entry == place ? 2 : indentation(*first_entry);
  const auto placeholder =
      std::find_if(begin, place, [](const std::string& line) { return trim(line).starts_with(NO_ENTRIES); });
  if (placeholder != place) place = lines.erase(placeholder);

  std::string entries;
  for (const Section& section : sections) entries += _section_entry(section, indent);
  entries.pop_back();
  lines.insert(place, entries);
  if (!trim(lines.back()).empty()) lines.emplace_back();
  if (read_entries(lines).size() != before + sections.size()) refuse_edit();
}

/// With all lines that are deeper than its first one; false when there is no such entry.
bool erase_entry(Lines& lines, std::string_view name) {
  List others = read_entries(lines);
  const auto is_it = [&](const Value& section) {
    return trim(source_text(section.is_map() ? section.get("name") : section)) == name;
  };
  const bool listed = std::erase_if(others, is_it) > 0;
  const auto entry = find_entry(lines, name);
  if (!entry && listed) refuse_edit();
  if (!entry) return false;
  const std::size_t indent = indentation(lines[*entry]);
  std::size_t end = *entry + 1;
  for (std::size_t i = end; i < lines.size(); ++i) {
    if (trim(lines[i]).empty()) continue;
    if (indentation(lines[i]) <= indent) break;
    end = i + 1;
  }
  lines.erase(lines.begin() + static_cast<std::ptrdiff_t>(*entry),
              lines.begin() + static_cast<std::ptrdiff_t>(end));
  if (read_entries(lines) != others) refuse_edit();
  return true;
}

/// What tells a title from others.
std::string essence(std::string_view title) {
  const std::string text = folded(title);
  std::string rest;
  for (const char c : text) {
    const bool ascii = static_cast<unsigned char>(c) < 0x80;
    if (!ascii || is_ascii_letter(c) || is_ascii_digit(c) || c == '+' || c == '#') rest += c;
  }
  return rest.empty() ? text : rest;
}

std::string title_of(const Section& section) {
  return section.title.empty() ? display_name(section.name) : section.title;
}

/// What killed writers have left there goes first.
std::size_t count_cards(const fs::path& folder) {
  std::size_t cards = 0;
  std::error_code failed;
  remove_leftovers(folder);
  for (fs::recursive_directory_iterator entry(folder, failed), end; !failed && entry != end;
       entry.increment(failed)) {
    const bool own = entry.depth() == 0 && contains(NO_CARDS, entry->path().filename().string());
    if (is_dir(entry->path())) remove_leftovers(entry->path());
    if (!own && is_file(entry->path())) ++cards;
  }
  if (failed) throw_os_error(failed.value(), folder.string());
  return cards;
}

}  // namespace

std::vector<std::string> ensure_sections(const fs::path& hub, const std::vector<Section>& wanted) {
  const std::lock_guard lock(config::config_lock(hub));
  const config::Config cfg = config::load_config(hub);
  std::vector<std::string> known = cfg.section_order, added;
  std::vector<Section> sections, missing;
  for (Section section : wanted) {
    section.name = trim(section.name);
    if (section.name.empty()) continue;
    if (!contains(known, section.name)) {
      check_section_name(section.name);
      known.push_back(section.name);
      added.push_back(section.name);
      missing.push_back(section);
    }
    sections.push_back(std::move(section));
  }

  if (!missing.empty()) {
    change_lines(hub, [&](Lines& lines) {
      add_entries(lines, missing);
      return true;
    });
  }
  for (const Section& section : sections) {
    const fs::path tracker = cfg.cards / section.name / TRACKER;
    if (!is_file(tracker) && repository::may_change(hub, tracker))
      write_if_changed(tracker, _tracker_text(section));
  }
  return added;
}

bool rename_section(const fs::path& hub, std::string_view name, std::string_view title) {
  name = trim(name);
  title = trim(title);
  if (name.empty() || title.empty() || !is_file(hub / config::CONFIG_FILENAME)) return false;
  return change_lines(hub, [&](Lines& lines) {
    const auto entry = find_entry(lines, name);
    if (!entry) return false;
    // Lines of longer texts may begin like a title, too.
    const std::size_t keys = lines[*entry].find("name:");
    for (std::size_t i = *entry + 1; i < lines.size(); ++i) {
      std::string& line = lines[i];
      if (entry_name(line) || ends_block(line)) return false;
      if (indentation(line) != keys || !trim_left(line).starts_with(TITLE)) continue;
      const std::string written = config_scalar(title);
      line = line.substr(0, indentation(line)) + std::string(TITLE) + " " + written;
      const auto is_renamed = [&](const Value& section) {
        return source_text(section.get("name")) == name &&
               source_text(section.get("title")) == source_text(yaml_load(written));
      };
      if (std::ranges::none_of(read_entries(lines), is_renamed)) refuse_edit();
      return true;
    }
    return false;
  });
}

bool delete_section(const fs::path& hub, std::string_view name) {
  name = trim(name);
  if (!is_plain_name(name)) return false;
  const std::lock_guard lock(config::config_lock(hub));  // no card is made there meanwhile
  repository::require_inside(hub, hub / "cards");
  const fs::path folder = hub / "cards" / name;
  const bool has_folder = is_dir(folder);
  if (const std::size_t cards = has_folder ? count_cards(folder) : 0; cards > 0) {
    throw ValueError("workstream " + std::string(name) + " still holds " + std::to_string(cards) +
                     " card file(s) — move or delete them first");
  }

  const bool listed = is_file(hub / config::CONFIG_FILENAME) &&
                      change_lines(hub, [&](Lines& lines) { return erase_entry(lines, name); });
  if (has_folder && !remove_tree(folder)) {
    throw OsError("the folder could not be removed: " + folder.string());
  }
  return listed || has_folder;
}

bool same_title(std::string_view a, std::string_view b) { return essence(a) == essence(b); }

std::string known_section(const config::Config& cfg, std::string_view word) {
  if (trim(word).empty()) return "";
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
  const std::string base = slug(title, "section");
  // Cards made by hand may wait there for a section of just that name.
  const auto is_free = [&](const std::string& name) {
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

std::string _tracker_text(const Section& section) {
  return fill(TRACKER_TEMPLATE,
              {{"title", title_of(section)}, {"first_step", std::string(trackers::FIRST_STEP)}});
}

std::string _section_entry(const Section& section, std::size_t indent) {
  std::vector<std::string> aliases;
  for (const std::string& alias : section.aliases) {
    aliases.push_back(yaml_scalar(alias, Place::FLOW, ReadAs::SPELLED));
  }
  std::string entry;
  for (const std::string& line : {"- name: " + section.name, "  title: " + config_scalar(title_of(section)),
                                  "  aliases: [" + join(aliases, ", ") + "]"}) {
    entry += std::string(indent, ' ') + line + "\n";
  }
  return entry;
}

}  // namespace tarnvel::scaffold
