/*
 * Turns the records of a hub into lines that tell people what to put right. One pass over the
 * cards groups their keys by problem, and the groups are then written out kind by kind, so a
 * mistake that many cards share takes one line. Traces of merges come first and need the files to
 * be read again, since records do not keep their text. Nothing here changes a card or a record.
 */
#include <iterator>
#include <map>
#include <set>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/base/yaml_doubles.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/merges.h"

namespace tarnvel::cards {
namespace {

bool has_known_status(const Config& cfg, const CardRecord& card) {
  // New functional cards are drafts, whatever the hub's statuses are.
  if (card.node || card.status.empty() || folded(card.status) == "draft") return true;
  // A typed card is judged by its type's own table, if the hub has one, even when the hub's
  // general list knows the status. Plain cards and types without a table fall through to the
  // general list.
  if (!card.type.empty() && cfg.type_tables.contains(card.type)) {
    return config::find_status(cfg.status_table_for(card.type), card.status) != nullptr;
  }
  return cfg.status_lookup.contains(folded(card.status));
}

std::string listed(const std::vector<std::string>& keys) {
  // Seven keys become five and "and 2 more".
  constexpr std::size_t MOST = 5;
  if (keys.size() <= MOST) return join(keys, ", ");
  return join({keys.begin(), keys.begin() + MOST}, ", ") + " and " + std::to_string(keys.size() - MOST) +
         " more";
}

std::string doubled_card(const std::string& key, const std::vector<std::string>& files) {
  // `key` comes in upper case from the caller, while the folder is named in lower case: K-1 has
  // cards/_files/k-1.
  return key + " is the key of " + std::to_string(files.size()) + " cards: " + listed(files) +
         " — if it is one card that was moved twice, delete the copy that is out of date; else give the "
         "newer "
         "card a new key: its `key:`, its heading, its file name and its folder cards/_files/" +
         lower(key) + ", and `parent:` and `dependsOn:` of the cards that mean it";
}

/// A folder shows the first node of its tier only.
std::string hidden_nodes(const std::string& folder, const std::vector<std::string>& keys) {
  // Needs at least two keys, which the caller checks. The first is the node whose file comes first
  // in natural order, because keys arrive in the order of collection.
  return listed({keys.begin() + 1, keys.end()}) + " cannot be seen, for " + keys[0] +
         " lies in the same folder, " + folder +
         " — move each into a folder of its own, with the cards that have it as `parent:`";
}

/// What a merge has left in the card's file: marks of git, or the keys of both sides.
std::vector<std::string> traces_of_merges(const Config& cfg, const fs::path& card) {
  std::string text;
  try {
    text = read_text(card, {.lossy = true});
  } catch (const OsError&) {
    return {};  // it is gone
  }
  const std::string name = shown_path(card, cfg.root) + ": ";
  std::vector<std::string> doubts;
  if (const std::string why = merges::unchosen(card, text); !why.empty()) doubts.push_back(name + why);
  const auto front = front_matter(text);
  if (!front) return doubts;
  for (const DoubledKey& key : doubled_keys(text.substr(0, front->yaml_start + front->yaml.size()))) {
    doubts.push_back(name + key.path + " stands twice, in lines " + std::to_string(key.first) + " and " +
                     std::to_string(key.last) + "; the last entry counts");
  }
  return doubts;
}

/// The same for all files of the hub.
std::vector<std::string> traces_of_merges(const Config& cfg, const std::vector<fs::path>& cards) {
  // Two searches that must not overlap: first the hub's files other than cards, such as
  // `_progress.md`, then the cards that have a record. A card told of by both would appear twice.
  std::vector<std::string> doubts;
  // A card file without a record is told of as skipped.
  for (const merges::UnchosenFile& file : merges::unchosen_files(cfg.root, card_files(cfg))) {
    doubts.push_back(file.path + ": " + file.why);
  }
  // One slot for each card, so the lines come out in the order of the cards, whichever thread ends
  // first.
  std::vector<std::vector<std::string>> of_cards(cards.size());
  parallel_for(cards.size(), [&](std::size_t i) { of_cards[i] = traces_of_merges(cfg, cards[i]); });
  for (std::vector<std::string>& found : of_cards) std::ranges::move(found, std::back_inserter(doubts));
  return doubts;
}

}  // namespace

std::vector<std::string> find_doubts(const Config& cfg, const Sections& sections) {
  std::vector<fs::path> records;
  // Sorted maps make the lines of each kind come in the order of their keys, the same on every
  // run.
  std::map<std::string, std::vector<std::string>> files_by_key, keys_by_status, keys_by_unread,
      keys_by_dependency, keys_by_parent;
  std::map<std::pair<std::string, std::string>, std::vector<std::string>> nodes_by_place;  // folder and type
  for (const SectionCards& section : sections) {
    for (const CardRecord& card : section.cards) {
      records.push_back(card.path);
      if (!card.parent.empty()) keys_by_parent[card.parent].push_back(card.key);
      // The type is part of the place, so an epic and a story may share a folder, but two stories
      // may not.
      if (card.node)
        nodes_by_place[{shown_path(card.path.parent_path(), cfg.root), card.type}].push_back(card.key);
      // Keys are compared in upper case: k-1 and K-1 are one key here. Dependencies are raised
      // likewise below, and `parent` is so already.
      files_by_key[upper(card.key)].push_back(shown_path(card.path, cfg.root));
      // Grouped by the spelling in the record, so one unknown status written in two ways gives two
      // lines.
      if (!has_known_status(cfg, card)) keys_by_status[card.status].push_back(card.key);
      for (const std::string& fault : card.unread) keys_by_unread[fault].push_back(card.key);
      // A finished card waits for nothing, so its dependencies are not checked. The checks above
      // hold for finished cards too and must stay before this line.
      if (card.bucket == "done") continue;
      for (const std::string& key : card.deps) keys_by_dependency[upper(key)].push_back(card.key);
    }
  }
  std::vector<std::string> doubts = traces_of_merges(cfg, records);
  for (const auto& [key, files] : files_by_key) {
    if (files.size() > 1) doubts.push_back(doubled_card(key, files));
  }
  for (const auto& [place, keys] : nodes_by_place) {
    if (keys.size() > 1) doubts.push_back(hidden_nodes(place.first, keys));
  }
  for (const auto& [status, keys] : keys_by_status) {
    doubts.push_back("the hub has no status " + literal(status) +
                     ", it counts as one to do: " + listed(keys));
  }
  // The fault names field and value, so cards with the same wrong value in the same field share a
  // line.
  for (const auto& [fault, keys] : keys_by_unread) {
    doubts.push_back(fault + " and does not count: " + listed(keys));
  }
  // Can be judged only now that the keys of all sections are known, as a card may wait for one in
  // a later section.
  for (const auto& [key, waiting] : keys_by_dependency) {
    if (!files_by_key.contains(key))
      doubts.push_back("no card is called " + key + ", for which " + listed(waiting) + " waits");
  }
  // Parents are looked up for finished cards as well, unlike dependencies.
  for (const auto& [key, children] : keys_by_parent) {
    if (!files_by_key.contains(key))
      doubts.push_back("no card is called " + key + ", the parent of " + listed(children));
  }
  return doubts;
}

}  // namespace tarnvel::cards
