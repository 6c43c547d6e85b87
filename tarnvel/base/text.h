#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

/// Unicode text: trimming, case, lines, escapes, patterns.
///
/// Text is UTF-8. "Characters" are code points. Bytes that are no UTF-8 never make these functions
/// fail: each maximal bad part counts as one character without case. All functions are free of state
/// and safe from any thread.
namespace tarnvel {

/// White space: U+0009–000D, 001C–0020, 0085, 00A0, 1680, 2000–200A, 2028, 2029, 202F, 205F, 3000.
bool is_space(char32_t c);
/// Everything but controls, unassigned characters, separators; the blank is printable.
bool is_printable(char32_t c);
/// U+0000–001F, 007F–009F.
constexpr bool is_control(char32_t c) { return c < 0x20 || (c >= 0x7F && c <= 0x9F); }
/// A letter, a number or "_".
bool is_word(char32_t c);
/// A decimal digit of any script.
bool is_digit(char32_t c);
/// The numeric value 0–9 of a decimal digit of any script; -1 for other characters.
int digit_value(char32_t c);

constexpr bool is_ascii_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_ascii_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
/// The value of a hexadecimal digit; -1 for other characters.
constexpr int hex_value(char c) {
  if (is_ascii_digit(c)) return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

/// The character that starts at `pos`, which moves behind it; U+FFFD for a bad part.
/// `pos` must be below `s.size()`.
char32_t next_char(std::string_view s, std::size_t& pos);
/// The character that ends at `pos`, which moves to its start. `pos` must be above 0.
char32_t previous_char(std::string_view s, std::size_t& pos);
/// As UTF-8; U+FFFD for a number above U+10FFFF. A lone surrogate takes three bytes, as texts read from
/// JSON may hold it.
void append_char(std::string& out, char32_t c);

std::string_view trim(std::string_view s);
std::string_view trim_left(std::string_view s);
std::string_view trim_right(std::string_view s);
/// The parts between runs of white space; no empty ones.
std::vector<std::string_view> split_space(std::string_view s);
/// Runs of white space become one blank, the ends are trimmed.
std::string collapse(std::string_view s);
/// Only runs of white space that hold a line break become one blank.
std::string one_line(std::string_view s);

std::string lower(std::string_view s);
std::string upper(std::string_view s);
/// Trimmed and lower-cased: the form in which names are compared.
std::string folded(std::string_view s);
/// For caseless comparison: ß equals ss.
std::string casefold(std::string_view s);
/// A cased letter goes up at the start or after a character that has no case, else down.
std::string title_case(std::string_view s);
/// "ground-card" → "Ground Card".
std::string display_name(std::string_view id);

/// Lengths and cuts count characters.
std::size_t length(std::string_view s);
std::string_view first(std::string_view s, std::size_t count);
std::string_view last(std::string_view s, std::size_t count);
/// Filled up with blanks on the left (right) to `width` characters; never cut.
std::string pad_left(std::string_view s, std::size_t width);
std::string pad_right(std::string_view s, std::size_t width);

bool valid_utf8(std::string_view bytes);
/// The same bytes; `DecodeError` when they are no UTF-8. A byte-order mark stays.
std::string decode_strict(std::string bytes);
/// One U+FFFD for every maximal bad part.
std::string decode_lossy(std::string bytes);
/// The same, with a single U+FFFD for half a surrogate pair, as a browser sends it for a text that is cut
/// inside an emoji: what may be written into people's files.
std::string well_formed(std::string text);
/// CR LF becomes LF.
std::string fold_crlf(std::string s);
/// CR LF and lone CR become LF.
std::string fold_newlines(std::string s);

/// Cut at LF; a final LF gives a last empty line, an empty text one empty line.
std::vector<std::string_view> lines_lf(std::string_view s);
/// Cut at LF, CR LF and CR; no empty last line.
std::vector<std::string_view> lines_any(std::string_view s);
/// Also cut at VT, FF, U+001C–001E, 0085, 2028 and 2029; no empty last line.
std::vector<std::string_view> lines_unicode(std::string_view s, bool keep_ends = false);

/// Without the lines of nothing but white space at both ends; the last line left has no line end.
std::string_view trim_blank_lines(std::string_view s);
/// The offset of the first line at or after `from` that begins with `start`; `npos` when there is none.
std::size_t find_line(std::string_view s, std::string_view start, std::size_t from = 0);
/// How people find the byte at `offset`: "line 2, column 6", counted from 1.
std::string place_text(std::string_view s, std::size_t offset);

std::vector<std::string_view> split(std::string_view s, std::string_view separator);
std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replace_all(std::string_view s, std::string_view from, std::string_view to);
/// Whether the item is in the list.
bool contains(const auto& list, const auto& item) {
  return std::ranges::find(list, item) != std::ranges::end(list);
}

/// A file name cut into digit runs and the lower-cased texts between them, for natural order:
/// digit runs come before texts, runs compare by value at any length, a name's end comes last. Names that
/// differ only in case or in leading zeros are equal here; breaking ties is the caller's task.
class NaturalKey {
 public:
  explicit NaturalKey(std::string_view name);
  /// Below, equal to or above 0.
  int compare(const NaturalKey& other) const;

 private:
  struct Piece {
    bool number;
    std::string text;  // of a number: its ASCII digits without leading zeros
  };
  std::vector<Piece> pieces_;
};

/// Lower-cased, runs of anything but a–z and 0–9 become "-", ends trimmed; `fallback` when nothing is
/// left.
std::string slug(std::string_view s, std::string_view fallback = "");

using Fields = std::vector<std::pair<std::string_view, std::string>>;
/// Replaces every `{name}` in one pass; values are not scanned again, unused ones are ignored. An
/// unknown name throws `LookupError`. With `braces`, `{{` and `}}` stand for single braces; without it
/// a brace that opens no `{name}` stays as it is.
std::string fill(std::string_view text, const Fields& values, bool braces = false);

/// `&`, `<`, `>`.
std::string escape_markup(std::string_view s);
/// Also `"`.
std::string escape_attribute(std::string_view s);
/// Also `"` and, as `&#x27;`, `'`.
std::string escape_html(std::string_view s);
/// Keeps ASCII letters, digits and `-._~`.
std::string percent_encode(std::string_view s);
/// Bytes that are no UTF-8 become U+FFFD; "+" and stray "%" stay.
std::string percent_decode(std::string_view s);

/// A compiled regular expression, for patterns too hard to match by hand. LF is the only line end,
/// `\w`, `\d` and `\b` know Unicode, a text that is no UTF-8 is searched around its bad parts. Write
/// white-space classes out and use `\z` for the very end. Build once, use from any thread. A search that
/// would take far too long is a `ValueError`.
class Pattern {
 public:
  /// Byte offsets of group 0, 1, …; a group that took no part has `matched` false.
  struct Group {
    std::size_t start = 0, end = 0;
    bool matched = false;

    bool operator==(const Group&) const = default;
  };
  using Match = std::vector<Group>;

  enum Flag : unsigned { NONE = 0, CASELESS = 1, MULTILINE = 2, DOT_ALL = 4 };

  /// `ValueError` when the expression is wrong.
  explicit Pattern(std::string_view expression, unsigned flags = NONE);
  ~Pattern();
  Pattern(Pattern&&) noexcept;
  Pattern& operator=(Pattern&&) noexcept;

  /// The first match at or after byte `from`.
  std::optional<Match> search(std::string_view s, std::size_t from = 0) const;
  /// A match that starts exactly at byte `from`.
  std::optional<Match> match_at(std::string_view s, std::size_t from = 0) const;
  bool contains(std::string_view s) const { return search(s).has_value(); }
  /// All matches, left to right, not overlapping.
  std::vector<Match> all(std::string_view s) const;
  /// Every match replaced by what `replacement` gives for it.
  std::string replace(std::string_view s, const std::function<std::string(const Match&)>& replacement) const;
  /// The number of a named group; 0 when there is none.
  std::size_t group(std::string_view name) const;

 private:
  struct Code;
  std::unique_ptr<Code> code_;
};

/// What a group matched; empty when it took no part.
std::string_view group_text(std::string_view s, const Pattern::Match& match, std::size_t group);

}  // namespace tarnvel
