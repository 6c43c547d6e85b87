/*
 * Cuts a page into sections at its headings and counts the search terms of each. `split_sections`
 * finds the boundaries, and `make_section` fills in the heading, line range, token estimate, first
 * line and term counts. Pages and queries both go through `lower` and then `each_term`, so a
 * change to what makes a term applies to both; counts stored earlier would still follow the old
 * rule.
 */
#include <algorithm>
#include <array>
#include <unordered_map>
#include <utility>

#include "tarnvel/base/text.h"
#include "tarnvel/core/kb_search.h"
#include "tarnvel/core/knowledge.h"

namespace tarnvel::kb_search {
namespace {

// Has to stay sorted for the binary search in `each_term`. The size has to match as well: with a
// word too few, the array ends in an empty entry and the check below fails.
constexpr std::array<std::string_view, 82> STOP = {
    "a",    "again",   "all",   "also", "an",      "and",   "any",   "are",   "as",     "at",    "be",
    "both", "but",     "by",    "can",  "did",     "do",    "does",  "each",  "either", "every", "for",
    "from", "further", "has",   "have", "here",    "how",   "if",    "in",    "into",   "is",    "it",
    "its",  "just",    "more",  "most", "neither", "no",    "not",   "of",    "on",     "once",  "only",
    "or",   "other",   "over",  "own",  "s",       "same",  "so",    "some",  "such",   "t",     "than",
    "that", "the",     "their", "then", "there",   "these", "this",  "those", "to",     "too",   "under",
    "very", "was",     "we",    "were", "what",    "when",  "where", "which", "who",    "whom",  "why",
    "will", "with",    "yes",   "you",  "your"};
static_assert(std::ranges::is_sorted(STOP));

constexpr std::size_t FIRST_LINE_LENGTH = 160;
constexpr int HEADING_BONUS = 2;

bool is_term_letter(char c) { return (c >= 'a' && c <= 'z') || is_ascii_digit(c); }
// Where `char` is signed, bytes from 0x80 up are negative and would pass as ASCII without the
// cast.
bool is_ascii(char c) { return static_cast<unsigned char>(c) < 0x80; }
bool is_inside_term(char c) { return is_term_letter(c) || c == '_' || c == '-' || c == '.'; }

/// Calls `take` for each search term of a text without ASCII characters. Of Latin letters that is what an
/// accent has cut out of a word, and no term.
template <typename Take>
void each_other_term(std::string_view text, const Take& take) {
  // Of the scripts without blanks, and of Korean, where particles end the words; punctuation is none of them.
  static const std::string JOINED =
      R"((?=[\p{L}\p{M}\p{N}])[\p{Han}\p{Hiragana}\p{Katakana}ー\p{Hangul}\p{Thai}\p{Lao}\p{Khmer}\p{Myanmar}])";
  // The first branch, group 1, takes a run of the joined scripts. The second takes two or more
  // other letters or digits with their marks, but no Latin ones, so a single Cyrillic letter is no
  // term.
  static const Pattern RUN("((?:" + JOINED + ")+)|(?:(?!" + JOINED + R"(|\p{Latin})[\p{L}\p{N}]\p{M}*){2,})");
  for (const Pattern::Match& run : RUN.all(text)) {
    if (!run[1].matched) {
      take(group_text(text, run, 0));
      continue;
    }
    // A window of two characters moves on by one: "支払い" gives 支払 and 払い. In a run of one character
    // `middle` is already at its end, and nothing is taken.
    std::size_t start = run[0].start, middle = start;
    next_char(text, middle);
    for (std::size_t end = middle; end < run[0].end; start = std::exchange(middle, end)) {
      next_char(text, end);
      take(text.substr(start, end - start));
    }
  }
}

/// Calls `take` for each search term of a lower-cased text.
template <typename Take>
void each_term(std::string_view text, const Take& take) {
  std::size_t start = 0;
  while (start < text.size()) {
    if (!is_ascii(text[start])) {
      const std::size_t end =
          static_cast<std::size_t>(std::find_if(text.begin() + start, text.end(), is_ascii) - text.begin());
      each_other_term(text.substr(start, end - start), take);
      start = end;
      continue;
    }
    if (!is_term_letter(text[start])) {
      ++start;
      continue;
    }
    std::size_t end = start + 1;
    // `end` moves only on a letter or digit, so marks in the middle stay and those behind are left
    // out: "a..b" is kept whole, "e.g." becomes "e.g".
    for (std::size_t i = end; i < text.size() && is_inside_term(text[i]); ++i) {
      if (is_term_letter(text[i])) end = i + 1;
    }
    const std::string_view term = text.substr(start, end - start);
    if (term.size() > 1 && !std::ranges::binary_search(STOP, term)) take(term);
    start = end;
  }
}

/// Terms of the text, with a bonus for those of its heading.
TermCounts count_terms(std::string_view text, std::string_view heading) {
  const std::string lowered = lower(text), lowered_heading = lower(heading);
  TermCounts counts;
  // The keys are views into the two lowered strings, which have to outlive the map. The values are
  // positions in `counts`, which keeps the terms in order of first appearance.
  std::unordered_map<std::string_view, std::size_t> places;
  const auto count = [&](std::string_view term, int times) {
    const auto [place, added] = places.try_emplace(term, counts.size());
    if (added) counts.emplace_back(term, 0);
    counts[place->second].second += times;
  };
  each_term(lowered, [&](std::string_view term) { count(term, 1); });
  // A heading of the page is in the text too, so its terms get 1 + 2 = 3. "(preamble)" is not, and
  // gets 2.
  each_term(lowered_heading, [&](std::string_view term) { count(term, HEADING_BONUS); });
  return counts;
}

/// 2 or 3 for "## " and "### " with anything behind them, else 0.
int heading_level(std::string_view line) {
  for (const std::string_view mark : {"## ", "### "}) {
    if (line.starts_with(mark) && line.size() > mark.size()) return static_cast<int>(mark.size()) - 1;
  }
  return 0;
}

using Lines = std::vector<std::string_view>;

std::string first_line(Lines::const_iterator from, Lines::const_iterator to) {
  for (; from != to; ++from) {
    const std::string_view line = trim(*from);
    if (line.empty() || line.starts_with('#') || line.starts_with('|') || line == "---") continue;
    return std::string(first(line, FIRST_LINE_LENGTH));
  }
  return "";
}

std::string title_of(Lines::const_iterator from, Lines::const_iterator to) {
  // Only the first "# " line is considered, wherever it stands in the section; if it is empty,
  // later ones are not tried.
  const auto line = std::find_if(from, to, [](std::string_view text) { return text.starts_with("# "); });
  const std::string_view title = line == to ? "" : trim(line->substr(2));
  return title.empty() ? "(preamble)" : std::string(title);
}

/// The section of the lines from `start` up to `end`.
KbSection make_section(const Lines& lines, std::size_t start, std::size_t end) {
  const auto from = lines.begin() + static_cast<std::ptrdiff_t>(start);
  const auto to = lines.begin() + static_cast<std::ptrdiff_t>(end);
  // Needs `start` < `end`. The lines are views into one buffer, so a single view from the first to
  // the last covers them with the line ends between.
  const std::string_view last = lines[end - 1];
  const std::string_view text(from->data(),
                              static_cast<std::size_t>(last.data() + last.size() - from->data()));

  KbSection section;
  const int level = heading_level(*from);
  section.level = std::max(level, 1);
  section.heading =
      level > 0 ? std::string(trim(from->substr(static_cast<std::size_t>(level)))) : title_of(from, to);
  section.line_start = static_cast<int>(start) + 1;
  section.line_end = static_cast<int>(end);
  section.tokens = knowledge::est_tokens(text);
  section.first_line = first_line(level > 0 ? from + 1 : from, to);
  section.tf = count_terms(text, section.heading);
  int length = 0;
  for (const auto& [term, count] : section.tf) length += count;
  // At least 1 even without terms, because `rank` divides by the average length.
  section.dl = section.all_terms = std::max(length, 1);
  return section;
}

}  // namespace

std::vector<std::string> terms(std::string_view text) {
  std::vector<std::string> found;
  // Repeated words are kept, so they count again in a query. They are copied, as the lowered text
  // is gone after this statement.
  each_term(lower(text), [&](std::string_view term) { found.emplace_back(term); });
  return found;
}

std::vector<KbSection> split_sections(std::string_view text) {
  const Lines lines = lines_lf(text);
  std::vector<KbSection> sections;
  std::size_t start = 0;
  // Starts at 1 because the first line opens a section whether it is a heading or not; a page that
  // begins with "## " gets no empty preamble. The extra step at `lines.size()` closes the last
  // section.
  for (std::size_t i = 1; i <= lines.size(); ++i) {
    if (i < lines.size() && heading_level(lines[i]) == 0) continue;
    sections.push_back(make_section(lines, start, i));
    start = i;
  }
  return sections;
}

}  // namespace tarnvel::kb_search
