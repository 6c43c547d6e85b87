/*
 * Replaces the code in a whole text by placeholders that tell the number of lines. `strip_code`
 * runs four passes over one `Stripped`, each working on the text that the pass before it left and
 * adding to the same count. The first, `FencePass`, goes once from left to right over runs of
 * backticks and tildes and copies what lies between. The others deal with closed `<pre>` elements,
 * with a tag left open, and with indented rows. `unclosed_mark` needs the first pass alone and
 * drops its text.
 */
#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/redact.h"
#include "tarnvel/redact/marks.h"

namespace tarnvel::redact {

namespace {

bool is_blank(std::string_view text) { return trim_left(text).empty(); }

/// The text from `start` up to `end`; empty when there is nothing between.
std::string_view between(std::string_view text, std::size_t start, std::size_t end) {
  // The comparison comes first because callers may pass a start beyond the text, such as one past
  // the end of the last line; `substr` would throw there.
  return start < std::min(end, text.size()) ? text.substr(start, end - start) : std::string_view();
}

/// The run of CR and LF at the end.
std::string_view eol(std::string_view row) { return row.substr(row.find_last_not_of("\r\n") + 1); }

// One ending at most, where `eol` takes the whole run: for "x\n\n" this gives "\n" and `eol` gives
// both.
std::string_view last_eol(std::string_view text) {
  return text.ends_with("\r\n") ? "\r\n" : text.ends_with('\n') ? "\n" : "";
}

/// The row of `lines_unicode` that starts at `start`, with its ending; empty at the end of the text. A list
/// of all rows could take sixteen times the text's size.
std::string_view row_at(std::string_view text, std::size_t start) {
  std::size_t end = start;
  while (end < text.size()) {
    const bool is_ascii = (text[end] & 0x80) == 0;
    const char32_t c = is_ascii ? static_cast<char32_t>(text[end++]) : next_char(text, end);
    // CR and LF together are one ending, so the break waits for the LF.
    if (c == '\r' && text.substr(end).starts_with('\n')) continue;
    if ((c >= '\n' && c <= '\r') || (c >= 0x1C && c <= 0x1E) || c == 0x85 || c == 0x2028 || c == 0x2029)
      break;
  }
  return text.substr(start, end - start);
}

/// Rows, without the blank ones at the end.
std::size_t count_lines(std::string_view text) {
  text = trim_right(text);
  std::size_t rows = 0;
  for (std::size_t at = 0; at < text.size(); at += row_at(text, at).size()) ++rows;
  return rows;
}

// Only the part of `PLACEHOLDER` before its brace is used; the number and the words after it are
// made here. Zero takes the plural.
void add_placeholder(Stripped& out, std::size_t lines) {
  constexpr std::string_view HEAD = PLACEHOLDER.substr(0, PLACEHOLDER.find('{'));
  out.text += HEAD;
  out.text += std::to_string(lines);
  out.text += lines == 1 ? " line]" : " lines]";
  ++out.count;
}

/// For each run the index of the first later one that is at least as long; `NONE` when there is none.
std::vector<std::size_t> closers_of(const std::vector<Span>& runs) {
  // Worked from the back, so that a run can leap along closers already known: what lies between a
  // run and its closer is shorter than that run and cannot serve a longer one. Lengths 4, 3, 3, 5
  // give 3, 2, 3 and `NONE`. The leaps keep the work in proportion to the number of runs.
  std::vector<std::size_t> closers(runs.size(), NONE);
  for (std::size_t i = runs.size(); i-- > 0;) {
    std::size_t later = i + 1 < runs.size() ? i + 1 : NONE;
    while (later != NONE && runs[later].size() < runs[i].size()) later = closers[later];
    closers[i] = later;
  }
  return closers;
}

/// Replaces fenced blocks, and what stands between runs of backticks.
class FencePass {
 public:
  explicit FencePass(std::string_view text)
      : text_(text), runs_(backtick_runs(text)), closers_(closers_of(runs_)), tildes_(find_tildes(0)) {}

  /// Once.
  Stripped run() {
    out_.text.reserve(text_.size());
    // Each round takes whichever comes first, tildes or backticks, and moves `pos_` past its
    // start. Marks that a replacement has swallowed lie before `pos_` and are skipped.
    for (std::size_t i = 0;;) {
      while (i < runs_.size() && runs_[i].start < pos_) ++i;
      if (tildes_ && tildes_->start < pos_) tildes_ = find_tildes(pos_);
      if (tildes_ && (i == runs_.size() || tildes_->start < runs_[i].start)) {
        enter_line(*tildes_);
        fenced_block(*tildes_);
      } else if (i < runs_.size()) {
        enter_line(runs_[i]);
        // A backtick later on the line means inline code, not a fence, so "```a`b" goes to
        // `inline_run`.
        const bool opens = runs_[i].start == line_.first && rest_of_line(runs_[i]).find('`') == NONE;
        opens ? fenced_block(runs_[i]) : inline_run(i);
      } else {
        break;
      }
    }
    keep_until(text_.size());
    return std::move(out_);
  }
  /// After `run`.
  std::string_view unclosed_mark() const { return unclosed_; }

 private:
  struct Line {
    std::size_t first = 0;        // where its white space ends
    std::size_t content_end = 0;  // before the carriage returns at its end
    std::size_t end = 0;          // at its LF, or the end of the text
  };

  /// The next run of tildes that begins a line.
  std::optional<Span> find_tildes(std::size_t from) const {
    // Only spaces and tabs may stand before the run on its line; otherwise the search goes on
    // behind the whole run.
    for (std::size_t start = text_.find("~~~", from); start != NONE;) {
      const std::size_t end = std::min(text_.find_first_not_of('~', start), text_.size());
      const std::size_t before = text_.substr(0, start).find_last_not_of(" \t");
      if (before == NONE || text_[before] == '\n') return Span{start, end};
      start = text_.find("~~~", end);
    }
    return std::nullopt;
  }

  // On the first line `rfind` finds nothing, and `NONE` + 1 wraps round to 0.
  std::size_t line_start(std::size_t at) const { return text_.substr(0, at).rfind('\n') + 1; }
  std::size_t line_end(std::size_t at) const { return std::min(text_.find('\n', at), text_.size()); }
  /// `end`, or the carriage return right before it.
  std::size_t before_cr(std::size_t end) const { return text_[end - 1] == '\r' ? end - 1 : end; }

  /// Measures a line once, however many runs it holds.
  void enter_line(Span run) {
    // Without this, a long line with many runs would be scanned anew for each of them.
    if (run.start < line_.end) return;
    line_.first = text_.size() - trim_left(text_.substr(line_start(run.start))).size();
    line_.end = line_end(run.end);
    line_.content_end = text_.substr(0, line_.end).find_last_not_of('\r') + 1;
  }
  std::string_view rest_of_line(Span run) const { return between(text_, run.end, line_.content_end); }

  void keep_until(std::size_t end) {
    out_.text += between(text_, pos_, end);
    pos_ = end;
  }
  // Call it with rising offsets only: what lies before `start` is copied first, and nothing before
  // `end` is looked at again.
  void replace(std::size_t start, std::size_t end, std::size_t lines, std::string_view ending = "") {
    keep_until(start);
    add_placeholder(out_, lines);
    out_.text += ending;
    pos_ = end;
  }

  void fenced_block(Span run) {
    const std::string_view mark = between(text_, run.start, run.end);
    std::size_t lines = 0;
    for (std::size_t start = line_.end + 1; start < text_.size(); ++lines) {
      const std::size_t end = line_end(start);
      // The end of the closing line stays in the text, so "```\r\nx\r\n```\r\nb" becomes the
      // placeholder, "\r\n" and "b".
      if (closes(between(text_, start, end), mark)) return replace(run.start, before_cr(end), lines);
      start = end + 1;
    }
    // A view into the caller's text, valid only as long as that text.
    unclosed_ = mark;
    replace(run.start, text_.size(), lines, line_.end < text_.size() ? last_eol(text_) : "");
  }

  void inline_run(std::size_t index) {
    const Span run = runs_[index];
    const Span* closer = closers_[index] == NONE ? nullptr : &runs_[closers_[index]];
    // A closer on the same line settles it before the other rules, even with a space behind the
    // opening run.
    if (closer && closer->start < line_.end) return replace(run.start, closer->end, 1);

    const std::string_view rest = rest_of_line(run);
    // With white space behind it the run is only spoken of, as in "type ``` to quote".
    if (rest.starts_with(' ') || rest.starts_with('\t')) return keep_until(run.end);

    const auto lines_until = [&](std::size_t end) { return count_lines(between(text_, line_.end + 1, end)); };
    if (closer) {
      std::size_t next = closer->end;
      // A word right behind the closer, as in "```sh", shows that it opens a block of its own. The
      // replacement then stops before its line, and `run` meets that mark next.
      const bool opens_block = next < text_.size() && is_word(next_char(text_, next));
      if (!opens_block) return replace(run.start, closer->end, lines_until(closer->start));
      const std::size_t stop = line_start(closer->start);
      return replace(run.start, stop, lines_until(stop), last_eol(text_.substr(0, stop)));
    }
    // Nothing closes the run, but there is text on later lines: all of it is taken for code.
    if (const std::size_t lines = lines_until(text_.size())) {
      return replace(run.start, text_.size(), lines, last_eol(text_));
    }
    if (rest.empty()) return keep_until(run.end);
    // Only blank lines follow, so the rest of this line is the code and the blank lines stay.
    replace(run.start, before_cr(line_.end), 1);
  }

  // The order of these members matters: they are initialised in it, `closers_` from `runs_`, and
  // `runs_` and `tildes_` from `text_`.
  const std::string_view text_;
  const std::vector<Span> runs_;
  const std::vector<std::size_t> closers_;
  std::optional<Span> tildes_;
  Line line_;
  std::size_t pos_ = 0;  // all before it is dealt with
  std::string_view unclosed_;
  Stripped out_;
};

// Only line ends are cut off at both sides, so a last row of spaces counts: "code\n   \n" gives 2,
// where `count_lines` would give 1.
std::size_t lines_of(std::string_view inner) {
  if (is_blank(inner)) return 0;
  inner = between(inner, inner.find_first_not_of("\r\n"), inner.size() - eol(inner).size());
  return static_cast<std::size_t>(std::ranges::count(inner, '\n')) + 1;
}

void replace_pre_elements(Stripped& state) {
  const std::string_view text = state.text;
  Stripped out = {.text = {}, .count = state.count};
  std::size_t pos = 0;
  while (const auto opening = find_pre_opening(text, pos)) {
    const auto closing = find_pre_closing(text, opening->end);
    // With no closing tag after this opening, there is none for a later one either.
    if (!closing) break;
    out.text += between(text, pos, opening->start);
    add_placeholder(out, lines_of(between(text, opening->end, closing->start)));
    pos = closing->end;
  }
  if (pos == 0) return;
  out.text += text.substr(pos);
  // `text` looks into `state.text`, so it must not be used after this.
  state = std::move(out);
}

/// An opening tag that begins a row and is never closed takes the rest of the text.
void replace_open_pre(Stripped& state) {
  const std::string_view text = state.text;
  if (!find_pre_opening(text, 0)) return;
  for (std::size_t start = 0; start < text.size();) {
    std::string_view row = row_at(text, start);
    // Only the row is searched, so a tag whose ">" stands on a later row does not count.
    const std::size_t tag_end = pre_tag_end(row, indentation(row).size());
    if (tag_end == NONE) {
      start += row.size();
      continue;
    }
    const std::size_t lines = lines_of(text.substr(start + tag_end));
    for (std::size_t at = start; at < text.size(); at += row.size()) row = row_at(text, at);
    // A copy, because `row` looks into the text that is cut and extended next; the lines are
    // counted before that for the same reason.
    const std::string ending(eol(row));
    state.text.resize(start);
    add_placeholder(state, lines);
    state.text += ending;
    return;
  }
}

bool is_indented(std::string_view row) {
  return (row.starts_with("    ") || row.starts_with('\t')) && !is_blank(row);
}

// One of "-", "*" and "+", or up to nine digits with "." or ")", and then a space, a tab or the
// end of the row. `next_char` has already moved past the marker when `rest` is taken.
bool is_list_item(std::string_view row) {
  constexpr std::size_t MOST_DIGITS = 9;
  std::size_t at = indentation(row).size(), digits = 0;
  char32_t c = 0;
  while (at < row.size() && is_digit(c = next_char(row, at))) ++digits;
  const bool marker =
      digits == 0 ? c == '-' || c == '*' || c == '+' : digits <= MOST_DIGITS && (c == '.' || c == ')');
  const std::string_view rest = row.substr(at);
  return marker && (rest.empty() || rest == "\n" || rest.front() == ' ' || rest.front() == '\t');
}

/// From an indented row to the last one that nothing but blank rows parts from it.
struct IndentedRun {
  std::size_t end = 0, rows = 0, indented_rows = 0;
  std::string_view last_row;
};

IndentedRun indented_run(std::string_view text, std::size_t at) {
  IndentedRun run;
  for (std::size_t rows = 1; at < text.size(); ++rows) {
    const std::string_view row = row_at(text, at);
    at += row.size();
    if (is_indented(row)) {
      // Set only at indented rows, so blank rows at the end are left out while those between are
      // counted: "\ta\n\n\tb\n\n\tc\n\n" gives 5 rows, 3 of them indented.
      run = {at, rows, run.indented_rows + 1, row};
    } else if (!is_blank(row)) {
      break;
    }
  }
  return run;
}

void replace_indented_blocks(Stripped& state) {
  constexpr std::size_t FEWEST_ROWS = 3;
  const std::string_view text = state.text;
  if (text.find('\t') == NONE && text.find("    ") == NONE) return;

  Stripped out = {.text = {}, .count = state.count};
  std::size_t pos = 0;
  bool in_list = false;
  for (std::size_t at = 0; at < text.size();) {
    const std::string_view row = row_at(text, at);
    if (!is_indented(row)) {
      // Blank rows do not end a list; the next unindented row with text decides anew.
      if (!is_blank(row)) in_list = is_list_item(row);
      at += row.size();
      continue;
    }
    const IndentedRun run = indented_run(text, at);
    // A run that begins with a list item, or stands under one, is taken for nested text and kept.
    if (run.indented_rows >= FEWEST_ROWS && !in_list && !is_list_item(row)) {
      out.text += between(text, pos, at);
      add_placeholder(out, run.rows);
      out.text += eol(run.last_row);
      pos = run.end;
    }
    // Also when the run is kept, so that its later rows are not tried as a shorter run of their
    // own.
    at = run.end;
  }
  if (pos == 0) return;
  out.text += text.substr(pos);
  state = std::move(out);
}

}  // namespace

std::string_view unclosed_mark(std::string_view text) {
  FencePass pass(text);
  pass.run();
  return pass.unclosed_mark();
}

// Fences go first, so that a tag or an indentation inside a block vanishes with it and is not
// counted again. Closed elements go before open ones, as an open tag takes all the rest of the
// text.
Stripped strip_code(std::string_view text) {
  Stripped state = FencePass(text).run();
  replace_pre_elements(state);
  replace_open_pre(state);
  replace_indented_blocks(state);
  return state;
}

}  // namespace tarnvel::redact
