/*
 * Grades the change between two markdown texts as a tier. units cuts each text into normalised
 * sentences, so that markup, case, quotes and closing punctuation drop out; classify then lines up
 * both lists through differences and matching_blocks and looks at the stretches left over. A
 * stretch with unequal counts is material; otherwise its units are paired by position, and a pair
 * passes as a typo when its numbers agree and typo_pair accepts its words. The same block search
 * runs on sentences, on words and on characters. worst reduces several tiers to one.
 */
#include <algorithm>
#include <unordered_map>
#include <utility>

#include "tarnvel/base/text.h"
#include "tarnvel/core/replan_watch.h"

namespace tarnvel::replan_watch {
namespace {

/// Longer words and sentences are pasted data, which would take seconds to compare. A paragraph without
/// blanks, as some scripts are written, is one word.
constexpr std::size_t LONGEST_TYPO = 5000, MOST_WORDS = 2000;  // characters, words

/// For lines whose white space is blanks only.
struct Patterns {
  // A comma or point between digits belongs to the number, so "1,5" and "1.5" are two different
  // numbers; "1.2.3" is read as "1.2" and "3".
  const Pattern NUM_RE{R"(\d+(?:[.,]\d+)?)"};
  // Possessive: a long run of blanks must not be tried in every division.
  const Pattern ALIGN_ROW_RE{R"(^ *+\|? *+:?-{2,}+:? *+(?:\| *+:?-{2,}+:? *+)*+\|? *+$)"};
  const Pattern IMG_RE{R"re(!\[[^\]]*\]\(([^) ]+)(?: +"[^"]*")?\))re"};
  const Pattern LINK_RE{R"(\[([^\]]*)\]\([^)]*\))"};
  const Pattern CODE_RE{"`+([^`]*)`+"};
  const Pattern TAG_RE{"<[^>]+>"};
  const Pattern HEAD_RE{"^ {0,3}#{1,6} +"};
  const Pattern LIST_RE{R"(^ *(?:[-*+]|\d+[.)]) +(?:\[[ xX]\] *)?)"};
  const Pattern QUOTE_RE{"^ *> ?"};
  // Needs a blank behind the mark: "e.g. this" is cut in two, "Then?No split" is not.
  const Pattern SENT_SPLIT_RE{"(?<=[.!?]) +(?=[^ ])"};
  // A mark inside a word, as in snake_case, is no emphasis and stays.
  const Pattern EMPHASIS_START{R"((?<![\p{L}\p{N}_])[*_](?=[^ ]))"};
  const Pattern EMPHASIS_END{R"((?<=[^ ])[*_](?![\p{L}\p{N}_]))"};
};

const Patterns& patterns() {
  // Compiled once, on the first call; the initialisation of a local static is thread-safe.
  static const Patterns compiled;
  return compiled;
}

/// Line ends as LF, any other white space as a blank.
std::string plain_blanks(std::string_view text) {
  const std::string folded = fold_crlf(std::string(text));
  std::string out;
  for (std::size_t pos = 0; pos < folded.size();) {
    const char32_t c = next_char(folded, pos);
    append_char(out, c != '\n' && is_space(c) ? U' ' : c);
  }
  return out;
}

using Replacement = std::pair<std::string_view, std::string_view>;

std::string replace_each(std::string text, std::initializer_list<Replacement> replacements) {
  for (const auto& [from, to] : replacements) text = replace_all(text, from, to);
  return text;
}

/// The part behind a leading mark, or nothing when the line has none.
std::optional<std::string_view> behind(const Pattern& mark, std::string_view line) {
  const auto match = mark.match_at(line);
  if (!match) return std::nullopt;
  return line.substr(match->front().end);
}

/// The words of a line without its inline markdown.
std::string inline_text(std::string_view line) {
  const auto& p = patterns();
  const auto inner = [](std::string_view text) {
    return [text](const Pattern::Match& match) { return std::string(group_text(text, match, 1)); };
  };
  // Images go before links, since LINK_RE would also match the part behind the "!" and drop the
  // file name.
  std::string text = p.IMG_RE.replace(line, [&](const Pattern::Match& match) {
    std::string name = replace_all(group_text(line, match, 1), "\\", "/");
    // Without a "/" rfind gives npos, and npos + 1 is 0, so nothing is erased.
    // "docs\img/flow.png#top" ends as "flow.png".
    name.erase(0, name.rfind('/') + 1);
    return " img:" + name.substr(0, name.find('#')) + " ";
  });
  text = p.LINK_RE.replace(text, inner(text));
  text = p.CODE_RE.replace(text, inner(text));
  text = p.TAG_RE.replace(text, [](const Pattern::Match&) { return " "; });
  // Double marks go first; the emphasis patterns take one sign at a time and look at its
  // neighbours.
  text = replace_each(std::move(text), {{"**", ""}, {"__", ""}, {"~~", ""}});
  const auto nothing = [](const Pattern::Match&) { return ""; };
  text = p.EMPHASIS_END.replace(p.EMPHASIS_START.replace(text, nothing), nothing);
  return replace_each(std::move(text), {{"\"", ""},
                                        {"'", ""},
                                        {"“", ""},
                                        {"”", ""},
                                        {"‘", ""},
                                        {"’", ""},
                                        {"«", ""},
                                        {"»", ""},
                                        {"—", "-"},
                                        {"–", "-"}});
}

/// The sentence as it is compared.
std::string norm(std::string_view sentence) {
  std::string text = replace_each(casefold(collapse(sentence)), {{" ,", ","}, {" ;", ";"}, {" :", ":"}});
  // A unit of nothing but these signs, such as "...", is erased whole, because npos + 1 is 0;
  // add_sentences then drops it.
  text.erase(text.find_last_not_of(" .!?:;") + 1);
  return std::string(trim(text));
}

void add_sentences(std::vector<std::string>& out, std::string_view text) {
  const auto add = [&](std::size_t from, std::size_t to) {
    if (std::string unit = norm(text.substr(from, to - from)); !unit.empty()) out.push_back(unit);
  };
  std::size_t start = 0;
  for (const auto& gap : patterns().SENT_SPLIT_RE.all(text)) {
    add(start, gap.front().start);
    start = gap.front().end;
  }
  add(start, text.size());
}

std::string table_row_text(std::string_view row) {
  std::vector<std::string> cells;
  // Empty cells vanish, so "| a | | b |" reads "a b" and an added empty column changes nothing.
  for (const std::string_view piece : split(row, "|")) {
    if (const std::string_view cell = trim(piece); !cell.empty()) cells.emplace_back(cell);
  }
  return join(cells, " ");
}

/// Equal stretches of two sequences.
struct Block {
  std::size_t a, b, size;
};

/// The longest matching block, then the same before it and behind it (Ratcliff and Obershelp); in the order
/// of the sequences. Of equally long blocks the one that starts first in `a`, then in `b`, counts.
template <class Sequence>
std::vector<Block> matching_blocks(const Sequence& a, const Sequence& b) {
  std::unordered_map<typename Sequence::value_type, std::vector<std::size_t>> places;
  // The places of an element are in ascending order, which the binary search and the single pass
  // over the previous runs rely on.
  for (std::size_t j = 0; j < b.size(); ++j) places[b[j]].push_back(j);

  struct Window {
    std::size_t a_start, a_end, b_start, b_end;
    std::size_t longest;  // no block in it is longer, so the first of that size ends the search
  };
  std::vector<Block> blocks;
  // A stack of half-open windows in place of recursion, so many small blocks cannot exhaust the
  // call stack.
  std::vector<Window> open = {{0, a.size(), 0, b.size(), a.size()}};
  while (!open.empty()) {
    const Window w = open.back();
    open.pop_back();
    Block best{w.a_start, w.b_start, 0};
    // For the previous and this element of `a`: where a run of matches ends in `b`, and how long it is.
    std::vector<std::pair<std::size_t, std::size_t>> previous, runs;
    // The swap also happens on continue: an element missing in `b` leaves an empty list behind,
    // which breaks the runs.
    for (std::size_t i = w.a_start; i < w.a_end && best.size < w.longest; ++i, previous.swap(runs)) {
      runs.clear();
      const auto found = places.find(a[i]);
      if (found == places.end()) continue;
      auto run = previous.begin();
      for (auto j = std::ranges::lower_bound(found->second, w.b_start);
           j != found->second.end() && *j < w.b_end && best.size < w.longest; ++j) {
        while (run != previous.end() && run->first + 1 < *j) ++run;
        // Matches ending at j - 1 for the previous element grow by one; any other match starts at
        // 1.
        const bool goes_on = run != previous.end() && run->first + 1 == *j;
        const std::size_t size = goes_on ? run->second + 1 : 1;
        runs.emplace_back(*j, size);
        // Only a longer run replaces the best, which keeps the earliest. A run of 3 that ends at i
        // = 4 and j = 7 starts at 2 and 5.
        if (size > best.size) best = {i + 1 - size, *j + 1 - size, size};
      }
    }
    if (best.size == 0) continue;
    blocks.push_back(best);
    // A block of equal size before this one would have been found first, so those in front are at
    // least one shorter; behind it the same size can occur again.
    open.push_back({w.a_start, best.a, w.b_start, best.b, best.size - 1});
    open.push_back({best.a + best.size, w.a_end, best.b + best.size, w.b_end, best.size});
  }
  // The stack yields blocks out of order. They do not cross, so sorting by `a` puts `b` in order
  // too.
  std::ranges::sort(blocks, {}, &Block::a);
  return blocks;
}

/// Elements of one sequence in place of elements of the other; either side may be empty.
template <class Element>
struct Difference {
  std::vector<Element> before, after;
};

template <class Element>
std::vector<Difference<Element>> differences(const std::vector<Element>& a, const std::vector<Element>& b) {
  std::vector<Difference<Element>> found;
  std::size_t i = 0, j = 0;
  const auto up_to = [&](const Block& block) {
    if (i < block.a || j < block.b) {
      found.push_back({{a.begin() + i, a.begin() + block.a}, {b.begin() + j, b.begin() + block.b}});
    }
    i = block.a + block.size;
    j = block.b + block.size;
  };
  std::ranges::for_each(matching_blocks(a, b), up_to);
  // An empty block at both ends brings out what is left behind the last match.
  up_to({a.size(), b.size(), 0});
  return found;
}

std::u32string characters(std::string_view word) {
  std::u32string out;
  for (std::size_t pos = 0; pos < word.size();) out += next_char(word, pos);
  return out;
}

// Twice the shared characters against the sum of both lengths. "colour" and "color" share 5, so 10
// of 11; "ab" and "ba" share 1, so 2 of 4; "api" and "ui" reach 2 of 5, which the tests expect to
// fail.
bool similar(std::string_view a, std::string_view b) {
  const std::u32string x = characters(a), y = characters(b);
  // Checked before the search, whose cost can grow with the product of both lengths.
  if (std::max(x.size(), y.size()) > LONGEST_TYPO) return false;
  std::size_t matching = 0;
  for (const Block& block : matching_blocks(x, y)) matching += block.size;
  return 2.0 * matching >= TYPO_WORD_RATIO * (x.size() + y.size());
}

/// The numbers in a unit, sorted.
std::vector<std::string_view> nums(std::string_view unit) {
  std::vector<std::string_view> numbers;
  for (const auto& match : patterns().NUM_RE.all(unit)) numbers.push_back(group_text(unit, match, 0));
  // With the order gone, numbers that merely change places still count as equal.
  std::ranges::sort(numbers);
  return numbers;
}

/// Whether two units with equal numbers differ only by a few misspelled words.
bool typo_pair(std::string_view before, std::string_view after) {
  const std::vector<std::string_view> old_words = split_space(before), new_words = split_space(after);
  if (old_words.size() != new_words.size() || old_words.size() > MOST_WORDS) return false;
  std::vector<std::pair<std::string_view, std::string_view>> replaced;
  for (const auto& difference : differences(old_words, new_words)) {
    // Equal totals are not enough: a word that moved leaves one stretch too short and another too
    // long.
    if (difference.before.size() != difference.after.size()) return false;
    for (std::size_t i = 0; i < difference.before.size(); ++i) {
      replaced.emplace_back(difference.before[i], difference.after[i]);
    }
  }
  return !replaced.empty() && replaced.size() <= TYPO_MAX_PAIRS &&
         std::ranges::all_of(replaced, [](const auto& pair) { return similar(pair.first, pair.second); });
}

}  // namespace

// Goes line by line: table rows, headings and list items are cut into sentences on their own,
// other lines gather in a paragraph until something ends it. The checks depend on their order, and
// the line views point into `text`, which must outlive the loop.
std::vector<std::string> units(std::string_view markdown) {
  const auto& p = patterns();
  std::vector<std::string> out;
  std::vector<std::string> paragraph;
  const auto end_paragraph = [&] {
    add_sentences(out, join(paragraph, " "));
    paragraph.clear();
  };
  const std::string text = plain_blanks(markdown);
  for (const std::string_view raw : lines_lf(text)) {
    const std::string_view line = trim_right(raw);
    const std::string_view content = trim_left(line);
    if (content.empty()) {
      end_paragraph();
    } else if (p.ALIGN_ROW_RE.match_at(line)) {
      // Skipped without ending the paragraph. A bare "---" matches here too, so "Intro line",
      // "---", "after" become one unit.
      continue;
    } else if (content.front() == '|') {
      end_paragraph();
      add_sentences(out, inline_text(table_row_text(content)));
    } else if (const auto heading = behind(p.HEAD_RE, line)) {
      end_paragraph();
      add_sentences(out, inline_text(*heading));
    } else if (const auto item = behind(p.LIST_RE, line)) {
      end_paragraph();
      add_sentences(out, inline_text(*item));
    } else {
      // One quote mark is taken off and the rest is not tested again for lists, so "> - item"
      // keeps its dash. A "---" gets as far as the next check only from behind a quote mark.
      const std::string_view rest = trim(behind(p.QUOTE_RE, line).value_or(line));
      if (rest == "---" || rest == "***" || rest == "___") {
        end_paragraph();
      } else {
        paragraph.emplace_back(trim(inline_text(rest)));
      }
    }
  }
  end_paragraph();
  return out;
}

UnitDiff classify(std::string_view before, std::string_view after) {
  UnitDiff diff;
  bool material = false;
  // The stretches hold copies of the strings, so they outlast the two temporary unit lists.
  for (const auto& [old_units, new_units] : differences(units(before), units(after))) {
    // Nothing says which unit became which, so the whole stretch is listed and `numbers` stays
    // untouched, even if an added unit contains digits.
    if (old_units.size() != new_units.size()) {
      material = true;
      diff.removed.insert(diff.removed.end(), old_units.begin(), old_units.end());
      diff.added.insert(diff.added.end(), new_units.begin(), new_units.end());
      continue;
    }
    for (std::size_t i = 0; i < old_units.size(); ++i) {
      const bool same_numbers = nums(old_units[i]) == nums(new_units[i]);
      // Differing numbers rule out a typo before any words are compared: "Retry 3 times" to "Retry
      // 5 times" is material.
      const bool typo = same_numbers && typo_pair(old_units[i], new_units[i]);
      diff.changed.push_back({old_units[i], new_units[i], typo});
      diff.numbers |= !same_numbers;
      material |= !typo;
    }
  }
  // With no stretch at all the tier keeps its default, which the tests expect to be "cosmetic".
  if (material) {
    diff.tier = "material";
  } else if (!diff.changed.empty()) {
    diff.tier = "minor";
  }
  return diff;
}

std::string worst(const std::vector<std::string>& tiers) {
  // The order of TIERS is the order of severity, since positions are compared; an empty list gives
  // its first entry.
  auto severity = TIERS.begin();
  for (const std::string& tier : tiers) {
    const auto place = std::ranges::find(TIERS, tier);
    if (place == TIERS.end()) throw ValueError(literal(tier) + " is not a tier of scope changes");
    severity = std::max(severity, place);
  }
  return std::string(*severity);
}

}  // namespace tarnvel::replan_watch
