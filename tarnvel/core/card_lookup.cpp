/*
 * Looks cards up by key in two passes: files named after a key are parsed first, and all cards are
 * read only when a key is still without one. Both passes fill the same vector, whose entries stand
 * in the order of the keys. The exact lookup and the check for duplicates go another way: they
 * look for the key in the raw text of the files and parse only those that hold it. Descendants
 * come from a map of child keys that is built afresh and walked until no new key turns up.
 */
#include "tarnvel/core/card_lookup.h"

#include <algorithm>
#include <functional>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/hierarchy.h"

namespace tarnvel::nodes {
namespace {

using cards::CardRecord;

/// Most files are named after their card, and looking at names is much quicker than reading all cards.
void find_by_file_name(const config::Config& cfg, const std::vector<std::string>& keys,
                       std::vector<FoundCard>& found) {
  // A set, so that "K-1" and "k-1" asked for together add the one name "k-1.md".
  std::set<std::string> names;
  std::vector<std::string> capitals;
  for (const std::string& key : keys) {
    capitals.push_back(upper(key));
    if (!key.empty()) names.insert(lower(key) + ".md");
  }
  if (names.empty()) return;
  for (const cards::SectionFiles& section : cards::section_files(cfg, names)) {
    for (const fs::path& file : section.files) {
      const std::optional<CardRecord> card = cards::parse_card(cfg, file);
      for (std::size_t i = 0; card && i < keys.size(); ++i) {
        // Keys are stored in capitals, and people type them as they like.
        const bool first_exact = card->key == keys[i] && (!found[i].first || found[i].first->key != keys[i]);
        // For the key "k-1" a card "K-1" is taken until a card "k-1" turns up among these files.
        // For the key "K-1" a card "k-1" is not taken here, but left to the pass over all cards.
        if (first_exact || (!found[i].first && card->key == capitals[i])) found[i] = {card, section.section};
      }
    }
  }
}

/// Reads all cards for the keys that are still without one.
void find_in_all(const config::Config& cfg, const std::vector<std::string>& keys,
                 std::vector<FoundCard>& found) {
  // One folded key can have several places: asking for "K-3" and "k-3" gives one entry with the
  // places 0 and 1, and both are filled from the same read.
  std::unordered_map<std::string, std::vector<std::size_t>> missing;  // places by folded key
  for (std::size_t i = 0; i < keys.size(); ++i) {
    if (!found[i].first && !keys[i].empty()) missing[folded(keys[i])].push_back(i);
  }
  if (missing.empty()) return;
  for (const cards::SectionCards& section : cards::collect(cfg)) {
    for (const CardRecord& card : section.cards) {
      const auto places = missing.find(folded(card.key));
      if (places == missing.end()) continue;
      for (const std::size_t i : places->second) {
        // All keys compared here differ in letter case at most. The first card fills the place,
        // the first exact one replaces it, and later ones change nothing.
        const bool first_exact = card.key == keys[i] && (!found[i].first || found[i].first->key != keys[i]);
        if (first_exact || !found[i].first) found[i] = {card, section.section};
      }
    }
  }
}

/// The files of the wanted cards among those that hold one of the spellings, in the order of
/// `cards::collect`. Looking through a file takes a fraction of the time that reading it as a card does.
std::vector<fs::path> files_spelling(const config::Config& cfg, const std::vector<std::string>& spellings,
                                     const std::function<bool(const CardRecord&)>& is_wanted) {
  std::vector<fs::path> files = cards::card_files(cfg);
  // Each call writes only to its own element and the vector keeps its size, so no lock is needed.
  // Clearing a path instead of erasing it also keeps the order. `is_wanted` is called from here
  // too, so it must not change shared state.
  parallel_for(files.size(), [&](std::size_t i) {
    const auto drop = [&] { files[i].clear(); };
    std::string text;
    try {
      text = read_bytes(files[i]);
    } catch (const OsError&) {
      return drop();  // no card
    }
    const auto is_spelled = [&](const std::string& key) { return text.find(key) != std::string::npos; };
    // A hit may be a mere mention, such as another card's `dependsOn`, so the parsed key decides
    // below.
    if (std::ranges::none_of(spellings, is_spelled)) return drop();
    const std::optional<CardRecord> card = cards::parse_card(cfg, files[i]);
    if (!card || !is_wanted(*card)) drop();
  });
  std::erase(files, fs::path());
  return files;
}

/// Upper-cased keys of the cards directly below each key: by their `parent`, or by the story and epic that
/// their folder belongs to.
using Children = std::unordered_map<std::string, std::vector<std::string>>;

// A card may be listed several times, by its parent, its story and its epic. That does no harm, as
// `descendants` follows each key once.
Children children_by_key(const config::Config& cfg, const cards::Sections& sections) {
  Children children;
  for (const cards::SectionCards& section : sections) {
    for (const CardRecord& card : section.cards) {
      // The parent is used as it stands, while `descendants` looks keys up in capitals, so records
      // must hold it in capitals.
      if (!card.parent.empty()) children[card.parent].push_back(upper(card.key));
    }
    const hierarchy::SectionHierarchy tree = hierarchy::build_section(cfg, section.section, section.cards);
    std::unordered_map<std::string, std::string> epic_keys;
    // Stories name their epic by id, but children are filed under its key.
    for (const hierarchy::EpicEntry& epic : tree.epics) epic_keys[epic.id] = upper(epic.key);
    for (const hierarchy::StoryEntry& story : tree.stories) {
      const auto epic = epic_keys.find(story.epic);
      for (const std::string& key : story.keys) {
        // A story without a key of its own still passes its cards on to the epic.
        if (story.key) children[upper(*story.key)].push_back(upper(key));
        if (epic != epic_keys.end()) children[epic->second].push_back(upper(key));
      }
    }
  }
  return children;
}

}  // namespace

FoundCard find_card(const config::Config& cfg, const Value& key) {
  // There is one result for each key, even for an empty one, so `front` has something to return.
  return find_cards(cfg, {trimmed_text(key)}).front();
}

std::vector<FoundCard> find_cards(const config::Config& cfg, const std::vector<std::string>& keys) {
  std::vector<std::string> wanted;
  for (const std::string& key : keys) wanted.emplace_back(trim(key));
  std::vector<FoundCard> found(wanted.size());
  try {
    // This order matters: the second pass looks only at places that the first has left empty.
    find_by_file_name(cfg, wanted, found);
    find_in_all(cfg, wanted, found);
  } catch (const FileMissing&) {
    // a hub without a cards folder has no card
  }
  return found;
}

// The key is compared as given, neither trimmed nor folded.
std::optional<CardRecord> first_with_key(const config::Config& cfg, const std::string& key) {
  const std::vector<fs::path> files =
      files_spelling(cfg, {key}, [&](const CardRecord& card) { return card.key == key; });
  // `files_spelling` returns only paths, so the file is read once more. Should it no longer parse,
  // the search goes on below.
  std::optional<CardRecord> first = files.empty() ? std::nullopt : cards::parse_card(cfg, files.front());
  if (first) return first;
  // YAML has other ways to spell a key: escapes, for one.
  for (cards::SectionCards& section : cards::collect(cfg)) {
    const auto card = std::ranges::find(section.cards, key, &CardRecord::key);
    if (card != section.cards.end()) return std::move(*card);
  }
  return std::nullopt;
}

void require_single(const config::Config& cfg, const std::string& given) {
  const std::string key = upper(trim(given));
  // An empty key would be found in every text, so it must not reach the search.
  if (key.empty() || !is_dir(cfg.cards)) return;
  const std::vector<fs::path> files =
      files_spelling(cfg, {key, lower(key)}, [&](const CardRecord& card) { return upper(card.key) == key; });
  if (files.size() < 2) return;
  std::vector<std::string> names;
  for (const fs::path& file : files) names.push_back(shown_path(file, cfg.root));
  throw ValueError(key + " is the key of " + std::to_string(names.size()) + " cards: " + join(names, ", ") +
                   " — `dovrask doctor` tells how to give one of them a new key");
}

void explain_missing(const config::Config& cfg, const std::string& key) {
  // The slash makes the whole file name count: without it "k-1.md" would also fit "desk-1.md".
  const std::string name = "/" + lower(trim(key)) + ".md";
  std::vector<cards::SkippedCard> skipped;
  try {
    skipped = cards::collect_with_skipped(cfg).second;
  } catch (const FileMissing&) {
    // a hub without a cards folder has no card
  }
  // Returns quietly when no skipped file has the name; the caller then reports the missing card
  // itself.
  for (const cards::SkippedCard& file : skipped) {
    if (lower(file.path).ends_with(name)) throw ValueError(file.path + ": " + file.reason);
  }
}

// The key need not belong to a card: cards that name it as their parent are found all the same.
std::vector<CardRecord> descendants(const config::Config& cfg, const std::string& key) {
  cards::Sections sections = cards::collect(cfg);
  const Children children = children_by_key(cfg, sections);
  const std::string top = upper(trim(key));
  // Holding the top from the start ends the walk on a circle: with K-1 below K-2 and K-2 below
  // K-1, K-1 is not opened again. It is taken out after the walk, as a node is not below itself.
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

  // Going through the sections again gives the cards their board order, whatever order the walk
  // took.
  std::vector<CardRecord> cards;
  for (cards::SectionCards& section : sections) {
    for (CardRecord& card : section.cards) {
      if (below.contains(upper(card.key))) cards.push_back(std::move(card));
    }
  }
  return cards;
}

std::string summary_of(const CardRecord& card) {
  try {
    const std::string text = read_text(card.path);
    const auto front = front_matter(text);
    return front ? trimmed_text(yaml_load(front->yaml).get("card").get("summary")) : "";
  } catch (const Error&) {
    return "";
  }
}

}  // namespace tarnvel::nodes
