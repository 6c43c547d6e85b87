// Trimming, cutting, joining: lines, words, lengths.

#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/base/text/scan.h"

namespace tarnvel {

namespace {

bool is_line_break(char32_t c) {
  // 0x1F is left out: it is white space but ends no line.
  return (c >= '\n' && c <= '\r') || (c >= 0x1C && c <= 0x1E) || c == 0x85 || c == 0x2028 || c == 0x2029;
}

/// Moves `pos` over one character; whether that is white space.
bool pass_space(std::string_view s, std::size_t& pos) {
  auto byte = static_cast<unsigned char>(s[pos]);
  if (byte >= 0x80) return is_space(next_char(s, pos));
  ++pos;
  return scan::is_ascii_space(byte);
}

/// The end of the run, of white space or of anything else, that starts at `pos`.
std::size_t run_end(std::string_view s, std::size_t pos, bool space) {
  // `next` runs ahead, and `pos` follows only when the character was of the wanted kind. So the
  // result is the start of the first other character, never its middle.
  for (std::size_t next = pos; next < s.size() && pass_space(s, next) == space;) pos = next;
  return pos;
}

template <typename IsBreak>
std::vector<std::string_view> cut_lines(std::string_view s, bool keep_ends, IsBreak is_break) {
  // The lines are views into `s` and live only as long as its bytes.
  std::vector<std::string_view> lines;
  std::size_t start = 0;
  // Jumps over printable ASCII, so `is_break` never sees such characters. A break among them would
  // be missed.
  for (std::size_t pos = 0; (pos = scan::plain_end(s, pos)) < s.size();) {
    std::size_t end = pos;
    char32_t c = next_char(s, pos);
    if (!is_break(c)) continue;
    // A CRLF is one break. `end` still points before the carriage return, so neither byte is in
    // the line unless the ends are kept.
    if (c == '\r' && pos < s.size() && s[pos] == '\n') ++pos;
    lines.push_back(s.substr(start, (keep_ends ? pos : end) - start));
    start = pos;
  }
  // A break at the very end opens no further line: "c\n" gives one line, and empty text gives
  // none.
  if (start < s.size()) lines.push_back(s.substr(start));
  return lines;
}

/// The offset of the character that lies `count` characters behind the start; the size when there are fewer.
std::size_t offset_of(std::string_view s, std::size_t count) {
  std::size_t pos = 0;
  for (; count > 0 && pos < s.size(); --count) next_char(s, pos);
  return pos;
}

}  // namespace

std::string_view trim(std::string_view s) { return trim_left(trim_right(s)); }

std::string_view trim_left(std::string_view s) {
  // A shortcut for the usual case of a printable ASCII character in front. Bytes from 0x80 up fail
  // this test whether char is signed or not, and take the long way.
  if (s.empty() || (s.front() > ' ' && s.front() < 0x7F)) return s;
  return s.substr(run_end(s, 0, true));
}

std::string_view trim_right(std::string_view s) {
  while (!s.empty()) {
    auto byte = static_cast<unsigned char>(s.back());
    std::size_t start = s.size();
    // previous_char moves `start` back to the beginning of the last character, so one of several
    // bytes is cut off whole. For ASCII `start` is not used.
    bool space = byte < 0x80 ? scan::is_ascii_space(byte) : is_space(previous_char(s, start));
    if (!space) break;
    s = s.substr(0, byte < 0x80 ? s.size() - 1 : start);
  }
  return s;
}

std::vector<std::string_view> split_space(std::string_view s) {
  std::vector<std::string_view> words;
  // White space is passed before each word, so no word is empty, however the text begins or ends.
  for (std::size_t pos = run_end(s, 0, true); pos < s.size(); pos = run_end(s, pos, true)) {
    std::size_t end = run_end(s, pos, false);
    words.push_back(s.substr(pos, end - pos));
    pos = end;
  }
  return words;
}

std::string collapse(std::string_view s) {
  std::string out;
  out.reserve(s.size());
  for (std::string_view word : split_space(s)) {
    if (!out.empty()) out += ' ';
    out += word;
  }
  return out;
}

std::string one_line(std::string_view s) {
  std::string out;
  out.reserve(s.size());
  for (std::size_t pos = 0; pos < s.size();) {
    std::size_t space = run_end(s, pos, false);
    out.append(s, pos, space - pos);
    pos = run_end(s, space, true);
    std::string_view run = s.substr(space, pos - space);
    bool breaks = false;
    // A run is replaced by one blank only if it holds a line break. In "a  b \r\n  c" the two
    // blanks after "a" stay, and the run after "b" becomes a single blank.
    for (std::size_t i = 0; i < run.size() && !breaks;) breaks = is_line_break(next_char(run, i));
    out += breaks ? std::string_view(" ") : run;
  }
  return out;
}

std::size_t length(std::string_view s) {
  std::size_t count = 0;
  for (std::size_t pos = 0; pos < s.size(); ++count) {
    std::size_t end = scan::ascii_end(s, pos);
    // Counts an ASCII run by its bytes; the step of the loop then adds the one character read
    // below. At the end of the text the break skips that step, or one too many would be counted.
    count += end - pos;
    pos = end;
    if (pos == s.size()) break;
    next_char(s, pos);
  }
  return count;
}

std::string_view first(std::string_view s, std::size_t count) {
  // A text has no more characters than bytes, so a count that reaches the size in bytes needs no
  // walk.
  return count >= s.size() ? s : s.substr(0, offset_of(s, count));
}

std::string_view last(std::string_view s, std::size_t count) {
  if (count >= s.size()) return s;
  std::size_t pos = s.size();
  // Walks from the end, so the cost depends on `count` and not on the length of the text.
  for (; count > 0 && pos > 0; --count) previous_char(s, pos);
  return s.substr(pos);
}

std::string pad_left(std::string_view s, std::size_t width) {
  // The width is in characters, not bytes: "ñ" padded to 3 gets two blanks. A longer text is not
  // cut, and the comparison below keeps the subtraction from wrapping around.
  std::size_t size = length(s);
  return std::string(width > size ? width - size : 0, ' ').append(s);
}

std::string pad_right(std::string_view s, std::size_t width) {
  std::size_t size = length(s);
  return std::string(s).append(width > size ? width - size : 0, ' ');
}

std::string fold_crlf(std::string s) {
  std::size_t to = s.find("\r\n");
  if (to == std::string::npos) return s;
  // Moves the kept bytes down in place; `to` never passes `from`. Only the carriage return right
  // before a line feed goes, so "\r\r\n" becomes "\r\n" and not "\n".
  for (std::size_t from = to; from < s.size(); ++from) {
    if (s[from] != '\r' || from + 1 == s.size() || s[from + 1] != '\n') s[to++] = s[from];
  }
  s.resize(to);
  return s;
}

std::string fold_newlines(std::string s) {
  if (s.find('\r') == std::string::npos) return s;
  // Must come first, or each CRLF would turn into two line feeds.
  s = fold_crlf(std::move(s));
  std::replace(s.begin(), s.end(), '\r', '\n');
  return s;
}

// Unlike lines_any, this leaves carriage returns in the lines and gives an empty last line after a
// final line feed.
std::vector<std::string_view> lines_lf(std::string_view s) { return split(s, "\n"); }

std::vector<std::string_view> lines_any(std::string_view s) {
  return cut_lines(s, false, [](char32_t c) { return c == '\n' || c == '\r'; });
}

std::vector<std::string_view> lines_unicode(std::string_view s, bool keep_ends) {
  return cut_lines(s, keep_ends, is_line_break);
}

std::string_view trim_blank_lines(std::string_view s) {
  // Cuts at the first line feed behind the last visible character, so blanks at the end of that
  // line stay. With no such line feed the text is kept to its end.
  s = s.substr(0, s.find('\n', trim_right(s).size()));
  std::size_t first = s.size() - trim_left(s).size();
  if (first == s.size()) return {};
  // Goes back from the first visible character to the start of its line, which keeps the indent.
  // If there is no line feed before it, npos + 1 wraps to 0, the start of the text.
  return s.substr(s.substr(0, first).rfind('\n') + 1);
}

std::size_t find_line(std::string_view s, std::string_view start, std::size_t from) {
  for (std::size_t pos = s.find(start, from); pos != std::string_view::npos; pos = s.find(start, pos + 1)) {
    // Looks at the byte before the place found, even when that lies before `from`. So `from` alone
    // does not make a line start.
    if (pos == 0 || s[pos - 1] == '\n') return pos;
  }
  return std::string_view::npos;
}

std::string place_text(std::string_view s, std::size_t offset) {
  const std::string_view before = s.substr(0, offset);
  const auto line = std::count(before.begin(), before.end(), '\n') + 1;
  const std::size_t column = length(before.substr(before.rfind('\n') + 1)) + 1;
  return "line " + std::to_string(line) + ", column " + std::to_string(column);
}

std::vector<std::string_view> split(std::string_view s, std::string_view separator) {
  std::vector<std::string_view> parts;
  std::size_t start = 0;
  // An empty separator would be found at once without moving on, so the whole text is then one
  // part. Otherwise there is one part more than separators, and empty ones are kept.
  for (std::size_t end; !separator.empty() && (end = s.find(separator, start)) != std::string_view::npos;) {
    parts.push_back(s.substr(start, end - start));
    start = end + separator.size();
  }
  parts.push_back(s.substr(start));
  return parts;
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
  std::string out;
  for (const auto& part : parts) {
    // Compares addresses instead of asking whether `out` is empty, so an empty first part still
    // gets its separator.
    if (&part != &parts.front()) out += separator;
    out += part;
  }
  return out;
}

std::string replace_all(std::string_view s, std::string_view from, std::string_view to) {
  std::string out;
  out.reserve(s.size());
  std::size_t start = 0;
  for (std::size_t end; !from.empty() && (end = s.find(from, start)) != std::string_view::npos;) {
    out.append(s, start, end - start).append(to);
    // Goes on behind the match in the source, so the inserted text is not searched: "aaa" with
    // "aa" to "b" gives "ba".
    start = end + from.size();
  }
  return out.append(s, start);
}

// Cuts the name into pieces that are in turn number and text. Digits of any script are stored as
// ASCII, and leading zeros are dropped, so "A01" and "a1" get equal keys. A number made only of
// zeros is an empty piece.
NaturalKey::NaturalKey(std::string_view name) {
  for (std::size_t pos = 0; pos < name.size();) {
    const std::size_t start = pos;
    const int digit = digit_value(next_char(name, pos));
    const bool number = digit >= 0;
    if (pieces_.empty() || pieces_.back().number != number) pieces_.push_back({number, ""});
    std::string& text = pieces_.back().text;
    if (!number) {
      text += name.substr(start, pos - start);
    } else if (digit > 0 || !text.empty()) {
      text += static_cast<char>('0' + digit);
    }
  }
  // Done on whole pieces, because the small form of a letter can depend on its neighbours, as with
  // the Greek final sigma.
  for (Piece& piece : pieces_) piece.text = lower(piece.text);
}

int NaturalKey::compare(const NaturalKey& other) const {
  for (std::size_t i = 0; i < pieces_.size() && i < other.pieces_.size(); ++i) {
    const Piece &a = pieces_[i], &b = other.pieces_[i];
    // Numbers come before text, so "10.md" is before "a1.md".
    if (a.number != b.number) return a.number ? -1 : 1;
    // Without leading zeros the number with more digits is the greater one. Nothing is converted
    // to an integer, so long numbers can't overflow; with equal lengths the text comparison below
    // decides.
    if (a.number && a.text.size() != b.text.size()) return a.text.size() < b.text.size() ? -1 : 1;
    if (int order = a.text.compare(b.text)) return order;
  }
  // A name that ends comes after one that goes on.
  if (pieces_.size() == other.pieces_.size()) return 0;
  return pieces_.size() > other.pieces_.size() ? -1 : 1;
}

}  // namespace tarnvel
