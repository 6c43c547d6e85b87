// Gives arbitrary bytes to the helpers that read people's texts, and checks what must always hold.

#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/number.h"
#include "tests/fuzz/expect.h"

namespace {

using namespace tarnvel;

// `join` wants strings, so the views are copied first.
std::string joined(const std::vector<std::string_view>& parts, std::string_view separator = "") {
  return join({parts.begin(), parts.end()}, separator);
}

void check_characters(std::string_view s) {
  std::vector<std::size_t> starts;
  // `next_char` moves `pos` on, so `starts` gets the byte at which each character begins, bad
  // bytes included.
  for (std::size_t pos = 0; pos < s.size(); next_char(s, pos)) starts.push_back(pos);
  expect(length(s) == starts.size(), "length counts characters");
  std::size_t half = starts.size() / 2;
  // An odd count checks uneven parts: of 5 characters, `first` takes 2 and `last` 3.
  expect(std::string(first(s, half)).append(last(s, starts.size() - half)) == s, "first and last meet");
  // Walks back from the end and drops one start per step, so each step must land on the start that
  // is now last. An empty text skips both loops.
  for (std::size_t pos = s.size(); pos > 0; starts.pop_back()) {
    previous_char(s, pos);
    expect(!starts.empty() && starts.back() == pos, "the same characters backwards");
  }

  std::string clean = decode_lossy(std::string(s));
  expect(valid_utf8(clean), "decode_lossy gives UTF-8");
  expect(valid_utf8(s) == (clean == s), "valid text stays");
  expect(length(clean) == length(s), "one character for every bad part");
  // Compared with `clean`, not `s`: bad bytes come back from percent encoding as replacement
  // characters.
  expect(percent_decode(percent_encode(s)) == clean, "percent encoding");
}

void check_case(std::string_view s) {
  std::string small = lower(s);
  expect(lower(small) == small, "lower twice");
  expect(casefold(casefold(s)) == casefold(s), "casefold twice");
  // Changing case must neither repair bad bytes nor break good ones.
  expect(valid_utf8(s) == valid_utf8(upper(s)), "bad bytes stay");
  // No rule is checked for its result; the call is there to find crashes.
  title_case(s);
}

void check_pieces(std::string_view s) {
  std::string_view middle = trim(s);
  expect(trim(middle) == middle && trim_left(trim_right(s)) == middle, "trim");
  // Compares the words and not the texts, since `collapse` may change the blanks between them.
  expect(split_space(collapse(s)) == split_space(s), "collapse keeps the words");
  expect(lines_unicode(one_line(s)).size() <= 1, "one_line leaves one line");
  expect(joined(lines_lf(s), "\n") == s, "lines_lf");
  // With `true` the lines keep their ends, so they join to the whole text without a separator.
  expect(joined(lines_unicode(s, true)) == s, "lines_unicode");
  // The lines are views into the folded text, a temporary, so they have to be joined within this
  // one expression.
  expect(joined(lines_any(fold_newlines(std::string(s))), "\n") == joined(lines_any(s), "\n"), "line ends");
  trim_blank_lines(s);
  slug(s);
  escape_html(s);
  try {
    // The value put in looks like a placeholder itself. Arbitrary text may also name unknown ones,
    // for which a `LookupError` is a fair answer.
    fill(s, {{"a", "{b}"}}, true);
  } catch (const LookupError&) {
  }
}

void check_order(std::string_view a, std::string_view b) {
  NaturalKey left(a), right(b);
  // Sorting needs both directions to agree: if `a` comes before `b`, then `b` must come after `a`,
  // and equal must be equal both ways.
  int order = left.compare(right), reverse = right.compare(left);
  expect((order < 0) == (reverse > 0) && (order == 0) == (reverse == 0), "natural order");
  expect(left.compare(left) == 0, "a name equals itself");
}

void check_numbers(const std::string& s) {
  // NaN is left out because it does not equal itself, so the comparisons below would fail for it.
  if (auto real = parse_real(s); real && !std::isnan(*real)) {
    expect(parse_real(float_text(*real)) == real, "float_text reads back");
    expect(std::strtod(std::string(trim(s)).c_str(), nullptr) == *real, "parse_real as the C library");
  }
  // The grouped form need not be a number that `parse_real` accepts, so its result is not checked.
  if (auto number = parse_int(s)) parse_real(grouped(*number));
  if (auto date = parse_date(s)) expect(parse_date(date_text(*date)) == date, "date_text reads back");
  if (auto time = parse_time(s)) format_time(*time, s);
  if (auto bytes = base64_strict(s)) expect(base64_strict(base64(*bytes)) == bytes, "Base64");
}

void check_patterns(std::string_view s) {
  // Static, so that the patterns are compiled once and not for each input.
  static const Pattern WORDS(R"(\w+)"), LINES(R"(^(?<mark>[-*] )?.*$)", Pattern::MULTILINE);
  for (const Pattern* pattern : {&WORDS, &LINES}) {
    // Puts each match back in its own place. The text stays the same only if no match overlaps
    // another and nothing between them is lost.
    std::string same = pattern->replace(s, [s](const auto& m) { return std::string(group_text(s, m, 0)); });
    expect(same == s, "matches stand in order");
  }
  // Trying again right where the search found a word must give the same match with all its groups.
  if (auto match = WORDS.search(s)) expect(WORDS.match_at(s, match->front().start) == match, "anchored");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::string s(reinterpret_cast<const char*>(data), size);
  check_characters(s);
  check_case(s);
  check_pieces(s);
  // Cuts by bytes, so 5 bytes give 2 and 3, and a character may be split: names with bad bytes
  // must be ordered too.
  check_order(std::string_view(s).substr(0, size / 2), std::string_view(s).substr(size / 2));
  check_numbers(s);
  check_patterns(s);
  return 0;
}
