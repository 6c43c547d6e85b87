/*
 * Decides in which folder a card lies. A section name is resolved to its id through aliases and
 * the configured order, and the story title becomes a folder name below it. Because different
 * titles can shorten to the same name, card_dir reads the cards already there and moves on to a
 * numbered folder if they belong to other stories. Nothing is created here.
 */
#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/section_list.h"

namespace tarnvel::playbooks {

namespace {

/// Whether the cards of that story may lie there.
bool fits(const Config& cfg, const fs::path& folder, std::string_view story) {
  // One card of the story is enough, even among others. Files that are no cards and cards without
  // a story have no say, so a folder holding only such files fits any story.
  bool others = false;
  for (const std::string& name : list_names(folder)) {
    if (!packs::is_visible_name(name) || suffix(name) != ".md") continue;
    const auto card = cards::parse_card(cfg, folder / name);
    if (!card || trim(card->story).empty()) continue;
    if (scaffold::same_title(card->story, story)) return true;
    others = true;
  }
  return !others;
}

}  // namespace

std::string _slug(std::string_view title) { return slug(title, NO_STORY_FOLDER); }

std::string folder_name(std::string_view title) {
  constexpr std::size_t HASH_LENGTH = 6;
  // The hash is taken from the folded, collapsed title, so spelling a title with other capitals or
  // spacing still leads to the same folder.
  const std::string name = _slug(title);
  // Numbers would give different stories the same folder in two clones, and it shows only one of them.
  return name == NO_STORY_FOLDER ? name + "-" + sha256_hex(folded(collapse(title))).substr(0, HASH_LENGTH)
                                 : name;
}

std::string resolve_section(const Config& cfg, std::string_view section) {
  const std::string name = folded(section);
  const auto alias = cfg.section_aliases.find(name);
  // The alias is replaced before both checks, so its target must pass them too. A hub that
  // declares no sections accepts any visible name.
  const std::string& id = alias != cfg.section_aliases.end() ? alias->second : name;
  if (!cfg.sections.empty() && !contains(cfg.section_order, id)) {
    throw ValueError("unknown section '" + std::string(section) +
                     "' — defined: " + join(cfg.section_order, ", "));
  }
  if (!packs::is_visible_name(id))
    throw ValueError(literal(std::string(section)) + " is not a usable section name");
  return id;
}

std::string section_folder(const Config& cfg, std::string_view section) {
  // Spelled exactly so: on Windows and macOS the folder "web" answers to "WEB" too.
  const bool there = packs::is_visible_name(section) && is_dir(cfg.cards / section) &&
                     contains(list_names(cfg.cards), section);
  if (there) return std::string(section);
  const std::string known = scaffold::known_section(cfg, section);
  return resolve_section(cfg, known.empty() ? section : std::string_view(known));
}

fs::path card_dir(const Config& cfg, std::string_view section, std::string_view story) {
  const fs::path parent = cfg.cards / resolve_section(cfg, section);
  if (trim(story).empty()) return parent / NO_STORY_FOLDER;
  const std::string name = folder_name(story);
  fs::path folder = parent / name;
  // If "pay" holds only cards of another story, "pay-2" is tried, then "pay-3". The first folder
  // without foreign cards ends the search.
  for (int n = 2; !fits(cfg, folder, story); ++n) folder = parent / (name + "-" + std::to_string(n));
  return folder;
}

std::string story_word(const Config& cfg) {
  return cfg.hierarchy.empty() ? "Story" : cfg.hierarchy.back().label;
}

}  // namespace tarnvel::playbooks
