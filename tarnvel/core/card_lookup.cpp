#include "tarnvel/core/card_lookup.h"

#include <unordered_map>
#include <unordered_set>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/hierarchy.h"

namespace tarnvel::nodes {
namespace {

using cards::CardRecord;
using Found = std::pair<std::optional<CardRecord>, std::string>;

/// Most files are named after their card, and looking at names is much quicker than reading all cards.
Found find_by_file_name(const config::Config& cfg, const std::string& key) {
  for (const cards::SectionFiles& section : cards::_section_files(cfg, key + ".md")) {
    for (const fs::path& file : section.files) {
      std::optional<CardRecord> card = cards::parse_card(cfg, file);
      if (card && card->key == key) return {std::move(card), section.section};
    }
  }
  return {};
}

Found find_in_all(const config::Config& cfg, const std::string& key) {
  const std::string folded_key = folded(key);
  Found similar;
  for (cards::SectionCards& section : cards::collect(cfg)) {
    for (CardRecord& card : section.cards) {
      if (card.key == key) return {std::move(card), section.section};
      if (!similar.first && folded(card.key) == folded_key) similar = {std::move(card), section.section};
    }
  }
  return similar;
}

/// Upper-cased keys of the cards directly below each key: by their `parent`, or by the story and epic that
/// their folder belongs to.
using Children = std::unordered_map<std::string, std::vector<std::string>>;

Children children_by_key(const config::Config& cfg, const cards::Sections& sections) {
  Children children;
  for (const cards::SectionCards& section : sections) {
    for (const CardRecord& card : section.cards) {
      if (!card.parent.empty()) children[card.parent].push_back(upper(card.key));
    }
    const hierarchy::SectionHierarchy tree = hierarchy::build_section(cfg, section.section, section.cards);
    std::unordered_map<std::string, std::string> epic_keys;
    for (const hierarchy::EpicEntry& epic : tree.epics) epic_keys[epic.id] = upper(epic.key);
    for (const hierarchy::StoryEntry& story : tree.stories) {
      const auto epic = epic_keys.find(story.epic);
      for (const std::string& key : story.keys) {
        if (story.key) children[upper(*story.key)].push_back(upper(key));
        if (epic != epic_keys.end()) children[epic->second].push_back(upper(key));
      }
    }
  }
  return children;
}

}  // namespace

Found find_card(const config::Config& cfg, const Value& key) {
  const std::string wanted = trimmed_text(key);
  if (wanted.empty()) return {};
  try {
    Found found = find_by_file_name(cfg, wanted);
    return found.first ? found : find_in_all(cfg, wanted);
  } catch (const FileMissing&) {
    return {};  // a hub without a cards folder has no card
  }
}

std::vector<CardRecord> descendants(const config::Config& cfg, const std::string& key) {
  cards::Sections sections = cards::collect(cfg);
  const Children children = children_by_key(cfg, sections);
  const std::string top = upper(trim(key));
  std::unordered_set<std::string> below = {top};
  std::vector<std::string> open = {top};
  while (!open.empty()) {
    const auto found = children.find(open.back());
    open.pop_back();
    if (found == children.end()) continue;
    for (const std::string& child : found->second) {
      if (below.insert(child).second) open.push_back(child);
    }
  }
  below.erase(top);

  std::vector<CardRecord> cards;
  for (cards::SectionCards& section : sections) {
    for (CardRecord& card : section.cards) {
      if (below.contains(upper(card.key))) cards.push_back(std::move(card));
    }
  }
  return cards;
}

}  // namespace tarnvel::nodes
