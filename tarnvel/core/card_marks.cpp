/*
 * Tells where cards known from before lie now. A text is reduced to its key, title and first log
 * entry, and cards whose file has gone are paired with new files by these marks. The surest
 * combination is tried for all of them before a weaker one gets its turn. On disk, other files are
 * read only when at least one card has left its place.
 */
#include "tarnvel/core/card_marks.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_set>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/merges.h"

namespace tarnvel::card_marks {
namespace {

/// "" unless both are there.
std::string both(const std::string& a, const std::string& b) {
  // The line break keeps "ab" and "c" apart from "a" and "bc".
  return a.empty() || b.empty() ? "" : a + "\n" + b;
}

/// By what a card may be found again, the surest first.
using Way = std::string (*)(const Marks&);
// A way gives "" when the card lacks a mark it needs, and `follow` drops such entries. Apart from
// a title without a log, a match is only a candidate that `are_same` has to confirm.
constexpr Way WAYS[] = {
    [](const Marks& marks) { return both(marks.origin, both(marks.key, marks.title)); },
    [](const Marks& marks) { return both(marks.origin, marks.title); },
    [](const Marks& marks) { return both(marks.origin, marks.key); },
    [](const Marks& marks) { return both(marks.key, marks.title); },
    [](const Marks& marks) { return marks.title; },
    [](const Marks& marks) { return marks.key; },
};

/// Comparing whole paths takes many times as long.
using Files = std::unordered_set<fs::path::string_type>;

/// None for a file that is no card, and while nobody has chosen which one it is after a merge: git mixes two
/// when it takes a new card for one that has moved.
Marks marks_in(const fs::path& file) {
  try {
    const auto [ours, theirs] = merges::versions(read_text(file));
    const Marks marks = marks_of(ours), other = marks_of(theirs);
    // The logs of the two sides may differ; the first entry of `ours` is then used.
    return marks.key.empty() || marks.key != other.key || marks.title != other.title ? Marks() : marks;
  } catch (const Error&) {
    return {};
  }
}

}  // namespace

// Front matter that cannot be read costs only the key; title and log entry are still taken from
// the text behind it.
Marks marks_of(std::string_view text) {
  const auto front = front_matter(text);
  std::string key;
  try {
    if (front) key = trimmed_text(yaml_load(front->yaml).get("card").get("key"));
  } catch (const Error&) {
    // It is no card.
  }
  return marks_of(text.substr(front ? front->end : 0), std::move(key));
}

Marks marks_of(std::string_view body, std::string key) {
  // On the last line there is no line break, and `npos - start` is still more than what is left,
  // so `substr` runs to the end.
  const auto line_at = [&](std::size_t start) {
    return start == body.npos ? "" : trim(body.substr(start, body.find('\n', start) - start));
  };
  // "# [S-1] Loans"
  const std::string_view heading = line_at(find_line(body, "# "));
  const std::size_t key_end = heading.starts_with("# [") ? heading.find(']') : heading.find(' ');
  // In "# [S-1] Loans" the bracket is at 6, and the title is what follows from 7 on. When nothing
  // is found, `min` gives the last position and the title is empty. For an empty heading `size() -
  // 1` wraps round to the largest value, and adding 1 leads back to 0.
  const std::string_view title = trim(heading.substr(std::min(key_end, heading.size() - 1) + 1));
  // The search for an entry starts at the log's heading, so that lists further up are not taken
  // for it.
  return {std::move(key), std::string(title),
          std::string(line_at(find_line(body, "- ", find_line(body, "## Progress log"))))};
}

// With different keys both title and origin must agree. With the same key one of them is enough,
// or a title missing on either side.
bool are_same(const Marks& a, const Marks& b) {
  const bool has_title = a.title == b.title, has_origin = !a.origin.empty() && a.origin == b.origin;
  if (a.key != b.key) return has_title && has_origin;
  return has_title || has_origin || a.title.empty() || b.title.empty();
}

std::vector<fs::path> follow(const std::vector<Card>& before, const std::vector<Card>& now) {
  Files old_files, files;
  for (const Card& card : before) old_files.insert(card.path.native());
  // Points into `now`, which must stay unchanged until the end.
  std::set<const Card*> come;
  for (const Card& card : now) {
    files.insert(card.path.native());
    if (!old_files.contains(card.path.native())) come.insert(&card);
  }
  std::vector<fs::path> places(before.size());
  std::vector<std::size_t> gone;
  for (std::size_t i = 0; i < before.size(); ++i) {
    // A file that is still there keeps its card, whatever its marks say now.
    if (files.contains(before[i].path.native())) {
      places[i] = before[i].path;
    } else {
      gone.push_back(i);
    }
  }
  for (const Way way : WAYS) {
    std::multimap<std::string, const Card*> known_by;
    for (const Card* card : come) known_by.emplace(way(card->marks), card);
    // Otherwise cards that lack the same marks would be taken for each other.
    known_by.erase("");
    std::erase_if(gone, [&](std::size_t i) {
      const Marks& marks = before[i].marks;
      const auto found = known_by.find(way(marks));
      if (found == known_by.end()) return false;
      const Card* card = found->second;
      const bool has_only_title = marks.origin.empty() && marks.title == card->marks.title;
      if (!has_only_title && !are_same(marks, card->marks)) return false;
      places[i] = card->path;
      // Taken out of `come` for the weaker ways and out of `known_by` for the rest of this one, so
      // no two cards get the same file.
      come.erase(card);
      known_by.erase(found);
      return true;
    });
  }
  return places;
}

std::vector<fs::path> places_now(const fs::path& hub, const std::vector<Card>& before,
                                 const std::set<fs::path>& others) {
  std::vector<Card> now;
  for (const Card& card : before) {
    // The marks can stay empty, as `follow` knows these cards by their path.
    if (is_file(card.path)) now.push_back({card.path, {}});
  }
  // A configuration that does not load any more matters only to cards that have gone.
  if (now.size() < before.size()) {
    Files known;
    for (const Card& card : before) known.insert(card.path.native());
    for (const fs::path& file : others) known.insert(file.native());
    std::vector<fs::path> files = cards::card_files(config::load_config(hub));
    std::erase_if(files, [&](const fs::path& file) { return known.contains(file.native()); });
    std::vector<Card> come(files.size());
    // Each call fills its own element. Files that are no cards get empty marks, which no way
    // matches.
    parallel_for(files.size(), [&](std::size_t i) { come[i] = {files[i], marks_in(files[i])}; });
    std::ranges::move(come, std::back_inserter(now));
  }
  return follow(before, now);
}

}  // namespace tarnvel::card_marks
