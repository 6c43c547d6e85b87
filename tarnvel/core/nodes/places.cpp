/*
 * Works out where a new node card goes and which key it gets. `_placement` settles type, key,
 * parent, section and folder in that order, and the helpers throw a refusal with a status and the
 * request's field, so the first fault found is the one reported. Nothing in that chain writes to
 * disk; it returns paths for a caller to create. `Keys` hands out numbered keys from what it reads
 * once, and `keep_taken` leaves a marker on disk that a later `Keys` counts.
 */
#include <algorithm>
#include <cstdint>
#include <map>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/nodes/shared.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::nodes {

namespace {

using cards::CardRecord;

constexpr std::size_t LONGEST_KEY = 40, LONGEST_PREFIX = 12, LONGEST_FOLDER = 100;

/// 1 to 40 ASCII letters, digits, "-", "_" and ".", the first a letter or a digit.
bool is_plain_key(std::string_view key) {
  const auto is_alnum = [](char c) { return is_ascii_letter(c) || is_ascii_digit(c); };
  return !key.empty() && key.size() <= LONGEST_KEY && is_alnum(key[0]) &&
         std::ranges::all_of(key, [&](char c) { return is_alnum(c) || c == '-' || c == '_' || c == '.'; });
}

struct NumberedKey {
  std::string prefix;
  std::int64_t number;
};

/// "shop-12" → SHOP and 12.
std::optional<NumberedKey> numbered_key(std::string_view key) {
  // Fifteen digits fit into 64 bits with room to spare, so counting up from the largest number
  // read does not overflow.
  constexpr std::size_t MOST_DIGITS = 15;
  // The last dash splits, so "my-shop-12" gives MY-SHOP and 12, while "-12" and "shop-" give
  // nothing.
  const std::size_t dash = key.rfind('-');
  if (dash == std::string_view::npos || dash == 0) return std::nullopt;
  const std::string_view digits = key.substr(dash + 1);
  if (digits.empty() || digits.size() > MOST_DIGITS || !std::ranges::all_of(digits, is_ascii_digit))
    return {};
  return NumberedKey{upper(key.substr(0, dash)), parse_int(digits).value_or(0)};
}

// Ties go to the prefix that sorts first, since the map is ordered and `max_element` keeps the
// first of equals: AB-1, AB-2, XY-1 and XY-2 give AB. Without a numbered key the result is empty.
std::string commonest_prefix(const std::set<std::string>& keys) {
  std::map<std::string, int> counts;
  for (const std::string& key : keys) {
    const auto parts = numbered_key(key);
    if (parts && is_plain_key(parts->prefix)) ++counts[parts->prefix];
  }
  const auto most = std::ranges::max_element(counts, {}, [](const auto& entry) { return entry.second; });
  return most != counts.end() ? most->first : "";
}

// Tries the project code, then the commonest prefix among the taken keys, then the letters and
// digits of the project id, and CARD last. An id "my-shop_2024-archive" becomes MYSHOP2024ARCHIVE
// and is cut to MYSHOP2024AR.
std::string prefix_of(const Config& cfg, const std::set<std::string>& taken) {
  const std::string code = upper(trim(cfg.project_code));
  if (is_plain_key(code)) return code;
  if (std::string common = commonest_prefix(taken); !common.empty()) return common;
  std::string id = upper(cfg.project_id);
  std::erase_if(id, [](char c) { return !is_ascii_letter(c) && !is_ascii_digit(c); });
  return id.empty() ? "CARD" : id.substr(0, LONGEST_PREFIX);
}

/// All card files, unread; none in a hub without a cards folder.
std::vector<fs::path> card_files(const Config& cfg) {
  std::vector<fs::path> files;
  if (!is_dir(cfg.cards)) return files;
  for (cards::SectionFiles& section : cards::section_files(cfg)) {
    std::ranges::move(section.files, std::back_inserter(files));
  }
  return files;
}

// Compares folded spellings but returns the type as the hierarchy writes it, so that later plain
// comparisons with `outer_type` and `inner_type` hold. A hub without tiers refuses whatever is
// given.
std::string node_type(const Config& cfg, std::string_view given) {
  std::vector<std::string> types;
  for (const config::Tier& tier : cfg.hierarchy) {
    if (folded(tier.type) == folded(given)) return tier.type;
    types.push_back(tier.type);
  }
  throw _refuse(400,
                "unknown node type '" + std::string(trim(given)) + "' — this hub has " + join(types, ", "),
                "type");
}

/// The node card of that type which lies directly in the folder.
std::optional<CardRecord> head_of(const Config& cfg, const fs::path& folder, std::string_view type) {
  // Files that yield no card are passed over, and the first match in the order of `list_names`
  // wins.
  for (const std::string& name : list_names(folder)) {
    if (suffix(name) != ".md") continue;
    auto card = cards::parse_card(cfg, folder / name);
    if (card && card->node && card->type == type) return card;
  }
  return std::nullopt;
}

// A blank section falls back on the parent's and is refused when there is no parent. A named one
// must be the section where the parent lies, or the answer is 409.
std::string section_of(const Config& cfg, std::string_view given, const std::optional<Located>& parent) {
  if (trim(given).empty()) {
    if (!parent) throw _refuse(400, "section required", "section");
    return parent->section;
  }
  std::string section;
  try {
    section = playbooks::section_folder(cfg, given);
  } catch (const ValueError& error) {
    throw _refuse(400, error.what(), "section");
  }
  if (parent && section != parent->section) {
    throw _refuse(409, upper(parent->card.key) + " lies in section " + parent->section, "section");
  }
  return section;
}

/// The folder of cards that a new node takes over.
fs::path existing_folder(const Config& cfg, const Placement& place, const std::string& folder) {
  const fs::path section = cfg.cards / place.section, dir = normalized(section / trim(folder));
  // An empty `inside` is the section folder itself, which just a node of the inner type may take
  // over. No value means that the path lies outside the section, and that gets the same 404 as a
  // folder that does not exist.
  const auto inside = below(dir, section);
  if (inside == "" && place.type != inner_type(cfg)) throw _refuse(400, "choose a folder", "folder");
  if (!inside || !is_dir(dir) || !is_inside(dir, section)) {
    throw _refuse(404, "unknown folder '" + folder + "'", "folder");
  }
  // A head of another type does not matter here, so an inner node can settle in a folder that an
  // outer one heads.
  if (const auto head = head_of(cfg, dir, place.type)) {
    throw _refuse(409, upper(head->key) + " already heads this folder", "folder");
  }
  return dir;
}

}  // namespace

std::string outer_type(const Config& cfg) { return cfg.hierarchy.empty() ? "" : cfg.hierarchy.front().type; }
std::string inner_type(const Config& cfg) { return cfg.hierarchy.empty() ? "" : cfg.hierarchy.back().type; }

std::string enclosing_node(const Config& cfg, const std::string& section, fs::path folder,
                           std::string_view type) {
  // The section folder is still looked at, and the climb ends one step above it: from shop/a/b it
  // tries b, a and shop.
  for (; below(folder, cfg.cards / section); folder = folder.parent_path()) {
    if (const auto head = head_of(cfg, folder, type)) return upper(head->key);
  }
  return "";
}

// The prefix is settled first, because just the numbers behind that prefix count. With prefix
// SHOP, a taken SHOP-3, a file shop-7.md and a files folder SHOP-9, the next key is SHOP-10. Gaps
// below the highest number are not filled.
Keys::Keys(const Config& cfg, const std::set<std::string>& taken) : prefix_(prefix_of(cfg, taken)) {
  const auto note = [&](std::string_view key) {
    const auto parts = numbered_key(key);
    if (parts && parts->prefix == prefix_) last_ = std::max(last_, parts->number);
  };
  for (const std::string& key : taken) note(key);
  for (const fs::path& file : card_files(cfg)) note(file.stem().string());
  // A new card must not find the files and the old words of one that is gone.
  for (const std::string& folder : list_names(cfg.files)) note(folder);
}

// Counts in memory and does not look at the disk again, so keys for several new cards must come
// from one object; a second one built from the same state would repeat them.
std::string Keys::next() { return prefix_ + "-" + std::to_string(++last_); }

// Keys without a number need no marker, since `Keys` does not count them. The caller has to call
// `keep` on `made`, or the marker goes again with it.
void keep_taken(const Config& cfg, std::string_view key, std::string_view why, NewFiles& made) {
  const auto folder = cfg.files_of(key);
  if (!folder || !numbered_key(key) || !is_plain_key(key) || !repository::stays_inside(cfg.root, *folder))
    return;
  // A folder with something in it already holds the number, as `Keys` goes by the folder's name.
  if (!list_names(*folder).empty()) return;
  made.make_folders(*folder);
  made.create(*folder / ".deleted", upper(trim(key)) + " " + std::string(why) + "\n");
}

std::set<std::string> _taken(const Config& cfg) {
  std::set<std::string> keys;
  if (!is_dir(cfg.cards)) return keys;
  for (cards::SectionCards& section : cards::collect(cfg)) {
    for (CardRecord& card : section.cards) keys.insert(std::move(card.key));
  }
  return keys;
}

std::string next_key(const Config& cfg, std::string_view, const std::set<std::string>& taken) {
  return Keys(cfg, taken).next();
}

// Returns the key trimmed and in upper case. With `taken` the keys are compared with that set; a
// null one means a search through `find_card`.
std::string free_key(const Config& cfg, std::string_view given, const std::set<std::string>* taken) {
  const std::string key = upper(trim(given));
  if (key.empty()) throw _refuse(400, "key required", "key");
  if (!is_plain_key(key)) throw _refuse(400, literal(trim(given)) + " is not a usable card key", "key");
  const auto has_its_name = [&](const fs::path& file) { return upper(file.stem().string()) == key; };
  const auto is_it = [&](const std::string& other) { return folded(other) == folded(key); };
  // File names count besides keys, because a file can be named otherwise than the card in it, and
  // the new card's file takes its name from the key.
  if (std::ranges::any_of(card_files(cfg), has_its_name) ||
      (taken ? std::ranges::any_of(*taken, is_it) : find_card(cfg, key).first.has_value())) {
    throw _refuse(409, key + " is already used", "key");
  }
  return key;
}

std::string node_rel_dir(const Config& cfg, const fs::path& card) {
  return shown_path(card.parent_path(), cfg.root);
}

fs::path free_folder(const fs::path& parent, std::string_view title) {
  const std::string name(first(playbooks::folder_name(title), LONGEST_FOLDER));
  fs::path folder = parent / name;
  // Numbers start at 2: when "checkout" exists, "checkout-2" is tried next. The number comes after
  // the cut to `LONGEST_FOLDER`, so it is not lost on a long title.
  for (int number = 2; tarnvel::exists(folder); ++number)
    folder = parent / (name + "-" + std::to_string(number));
  return folder;
}

Placement _placement(const Config& cfg, std::string_view type, std::string_view key, std::string_view section,
                     std::string_view title, std::string_view parent,
                     const std::optional<std::string>& folder, const std::set<std::string>* taken) {
  Placement place;
  place.type = node_type(cfg, type);
  if (trim(title).empty()) throw _refuse(400, "title required", "title");
  place.key = free_key(cfg, key, taken);

  std::optional<Located> above;
  place.parent = upper(trim(parent));
  if (!place.parent.empty()) {
    const std::string outer = outer_type(cfg);
    if (place.type == outer) throw _refuse(400, "a node of type " + outer + " has no parent", "parent");
    auto [card, its_section] = find_card(cfg, place.parent);
    if (!card) throw _refuse(404, "unknown parent " + place.parent, "parent");
    if (card->type != outer) throw _refuse(409, place.parent + " is not of type " + outer, "parent");
    above = Located{std::move(*card), std::move(its_section)};
  }
  place.section = section_of(cfg, section, above);
  // A folder that is given outranks the parent of the request: for an inner node the parent
  // becomes whichever outer node encloses that folder, or none.
  if (folder) {
    place.dir = existing_folder(cfg, place, *folder);
    if (place.type == inner_type(cfg))
      place.parent = enclosing_node(cfg, place.section, place.dir, outer_type(cfg));
  } else {
    // The new folder lies beside the parent's card file, or directly in the section when there is
    // no parent.
    place.dir = free_folder(above ? above->card.path.parent_path() : cfg.cards / place.section, title);
  }
  place.file = place.dir / (lower(place.key) + ".md");
  return place;
}

}  // namespace tarnvel::nodes
