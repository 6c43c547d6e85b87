/*
 * Measures a streamed block and, for a Markdown file being written, finds the latest heading its
 * text has reached, without parsing the JSON around it. `Block::feed` counts the bytes, looks for
 * the file name near the beginning and passes single characters to `follow`, which gathers one
 * line of text at a time. `end_line` unescapes that line and hands it to the `Outline`. The
 * outline carries fences, front matter and doubt from line to line, so it has to see the lines in
 * order and without gaps.
 */
#include <algorithm>
#include <array>

#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/live_status.h"

namespace tarnvel::live_status {
namespace {

constexpr std::string_view WRITING = LIVE_PREFIXES[0];
constexpr std::array<std::string_view, 4> WRITE_TOOLS = {"Write", "Edit", "MultiEdit", "NotebookEdit"};
constexpr std::array<std::string_view, 1> HEADING_TOOLS = {"Write"};
constexpr std::size_t HEAD_KEEP = 2000, LINE_KEEP = 300, HEADING_KEEP = 80;

/// With `\s` and `\S` in the sense of `is_space`.
Pattern spaced(std::string_view expression) {
  // The opening bracket is left out, so that the same set serves for `[` and for `[^`. An
  // expression must therefore not use `\s` or `\S` inside brackets of its own.
  const std::string space =
      R"(\x09-\x0D\x1C-\x20\x85\xA0\x{1680}\x{2000}-\x{200A}\x{2028}\x{2029}\x{202F}\x{205F}\x{3000}])";
  return Pattern(replace_all(replace_all(expression, R"(\s)", "[" + space), R"(\S)", "[^" + space));
}

/// Half of a surrogate pair, as a piece may end with, takes three bytes here and counts as one.
std::size_t streamed_size(std::string_view piece) {
  // In UTF-8, ED followed by A0 or more is a surrogate. Its three bytes less two count as one, so
  // a pair split between two pieces adds 2. ED 9F, an ordinary character, keeps its three.
  std::size_t size = piece.size();
  for (std::size_t at = 0; (at = piece.find('\xED', at)) != std::string_view::npos; ++at) {
    if (at + 2 < piece.size() && static_cast<unsigned char>(piece[at + 1]) >= 0xA0) size -= 2;
  }
  return size;
}

std::string_view indent_of(std::string_view line) {
  return line.substr(0, line.size() - trim_left(line).size());
}

/// Four columns or more.
bool is_deep(std::string_view indent) { return contains(indent, '\t') || length(indent) >= 4; }

std::optional<std::string> heading_of(std::string_view line) {
  static const Pattern heading = spaced(R"( {0,3}#{1,2}[ \t]+(\S.*)\z)");
  const auto match = heading.match_at(line);
  if (!match) return {};
  std::string_view title = trim(group_text(line, *match, 1));
  // Drops closing marks: `Plan ##` becomes `Plan`. For a title of nothing but `#`, npos + 1 wraps
  // to 0 and leaves it empty; that still counts as a heading and replaces the one before.
  title = trim(title.substr(0, title.find_last_not_of('#') + 1));
  std::string printable;
  for (std::size_t pos = 0; pos < title.size();) {
    if (const char32_t c = next_char(title, pos); is_printable(c)) append_char(printable, c);
  }
  return std::string(first(printable, HEADING_KEEP));
}

}  // namespace

bool is_live(std::string_view line) {
  return std::ranges::any_of(LIVE_PREFIXES,
                             [&](std::string_view prefix) { return line.starts_with(prefix); });
}

std::string fmt_size(std::size_t bytes) {
  return bytes < 1024 ? std::to_string(bytes) + " B" : fixed(static_cast<double>(bytes) / 1024, 1) + " KB";
}

std::optional<std::string> Outline::take(std::string_view line, bool cut) {
  const bool has_marker = line.find("```") != line.npos || line.find("~~~") != line.npos;
  // What was cut off could decide whether a fence or HTML begins here. Doubt is final for this
  // outline, because the next line returns before anything could clear it.
  if (cut && (has_marker || trim_left(line).starts_with('<'))) doubt_ = true;
  if (doubt_ || in_front_matter(line) || !is_prose(line)) return {};
  return heading_of(line);
}

bool Outline::in_front_matter(std::string_view line) {
  const std::string_view text = trim_right(line);
  // Front matter can begin on the very first line alone. The exchange below returns the old state,
  // so the closing line still belongs to it and the line after does not.
  if (!std::exchange(begun_, true)) return front_ = text == "---";
  return front_ && std::exchange(front_, text != "---" && text != "...");
}

bool Outline::is_prose(std::string_view line) {
  static const Pattern list_marks = spaced(R"(\s*(?:(?:[-*+]|\d{1,9}[.)])(?:\s+|\z))+)");
  static const Pattern fence_line = spaced(R"(\s*(`{3,}|~{3,})(.*)\z)");
  const auto mark = list_marks.match_at(line);
  const std::string_view rest = trim_left(line.substr(mark ? (*mark)[0].end : 0)), indent = indent_of(line);
  // A quoted line leaves an open fence as it is: "> ```" neither opens nor closes one.
  if (rest.starts_with('>')) return false;
  const auto fence = fence_line.match_at(rest);
  const std::string_view marker = fence ? group_text(rest, *fence, 1) : "";
  const std::string_view info = fence ? group_text(rest, *fence, 2) : "";

  if (fence_) {
    // A fence closes with the same character, at least as many of them and nothing behind: after
    // four backticks, three do not close it. A list mark or another indent leaves open whether
    // this one really closes it.
    if (marker.starts_with(fence_->marker) && trim(info).empty()) {
      doubt_ = mark || indent != fence_->indent;
      fence_.reset();
    } else if (!trim(line).empty() && length(indent) < length(fence_->indent)) {
      doubt_ = true;
    }
    return false;
  }
  if (fence) {
    // Backticks after a backtick marker make it inline code, not a fence.
    if (marker[0] == '`' && contains(info, '`')) return false;
    doubt_ = mark || is_deep(indent);
    fence_ = Fence{std::string(marker), std::string(indent)};
    return false;
  }
  doubt_ = rest.starts_with('<');
  return !doubt_;
}

void Block::feed(std::string_view piece) {
  size_ += streamed_size(piece);
  if (block_ != "tool_use" || !contains(WRITE_TOOLS, tool_)) return;
  if (name_.empty()) find_name(piece);
  if (!contains(HEADING_TOOLS, tool_)) return;
  for (std::size_t pos = 0; pos < piece.size();) {
    const std::size_t start = pos;
    next_char(piece, pos);
    follow(piece.substr(start, pos - start));
  }
}

void Block::find_name(std::string_view piece) {
  static const Pattern path_member = spaced(R"re("(?:file_path|notebook_path)"\s*:\s*"((?:[^"\\]|\\.)*)")re");
  const std::size_t kept = length(head_);
  // Counted in characters. Once the head is full without a name, the search is over and the line
  // stays at "preparing".
  if (kept >= HEAD_KEEP) return;
  head_ += first(piece, HEAD_KEEP - kept);
  // The pattern wants the closing quotation mark, so half a path is not mistaken for the whole.
  if (const auto match = path_member.search(head_)) {
    const std::string path = json_unescape(group_text(head_, *match, 1));
    name_ = path.substr(path.find_last_of("\\/") + 1);
  }
}

/// Needs no parser: only strings hold line breaks, and every quotation mark begins anew.
void Block::follow(std::string_view character) {
  // Returns before `after_cr_` is touched, so the flag outlasts the backslash between `\r` and
  // `\n`, and the two end one line, not two.
  if (!escaped_ && character == "\\") {
    escaped_ = true;
    return;
  }
  const bool escaped = std::exchange(escaped_, false);
  const bool after_cr = std::exchange(after_cr_, escaped && character == "r");
  if (escaped && (character == "n" || character == "r")) {
    if (!after_cr || character == "r") end_line();
  } else if (escaped) {
    keep("\\" + std::string(character));
  } else if (character == "\"") {
    line_.clear();
    line_length_ = 0;
    outline_ = {};
  } else {
    keep(character);
  }
}

void Block::keep(std::string_view characters) {
  if (line_length_ >= LINE_KEEP) return;
  line_ += characters;
  line_length_ += length(characters);
}

void Block::end_line() {
  // A line of exactly 300 characters counts as cut, since nothing was kept that would tell it from
  // a longer one.
  const bool cut = std::exchange(line_length_, 0) >= LINE_KEEP;
  const std::string text = fold_newlines(json_unescape(std::exchange(line_, {})));
  for (const std::string_view part : lines_lf(text)) {
    // Asked for other files and for a name not yet known too: the outline must not miss a line.
    const auto heading = outline_.take(part, cut);
    if (heading && lower(name_).ends_with(".md")) heading_ = *heading;
  }
}

std::string Block::line() const {
  const std::string writing(WRITING), size = " — " + fmt_size(size_);
  if (block_ == "thinking") return THINK_LINE;
  if (block_ != "tool_use") return writing + "writing the answer" + size;
  if (name_.empty()) return writing + "preparing " + tool_ + size;
  return writing + tool_ + " " + name_ + size + " written" + (heading_.empty() ? "" : " · " + heading_);
}

}  // namespace tarnvel::live_status
