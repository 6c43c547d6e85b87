#include <unicode/uchar.h>

#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/redact.h"
#include "tarnvel/redact/marks.h"

namespace tarnvel::redact {

namespace {

/// Whether the line begins as the runner's own steps do: with a symbol beyond ASCII.
bool _is_step(std::string_view line) {
  std::size_t at = 0;
  const auto c = static_cast<UChar32>(line.empty() ? 0 : next_char(line, at));
  // Bytes that are no UTF-8 read as U+FFFD, which is a symbol.
  return c > 127 && valid_utf8(line.substr(0, at)) && (U_GET_GC_MASK(c) & (U_GC_SO_MASK | U_GC_SM_MASK));
}

/// A span opens with as many backticks of a run as come again, in that run or a later one, and reaches to
/// where they first do.
Stripped replace_closed_spans(std::string_view line) {
  const std::vector<Span> runs = backtick_runs(line);
  std::vector<std::size_t> longest_from(runs.size() + 1);
  for (std::size_t i = runs.size(); i-- > 0;) longest_from[i] = std::max(runs[i].size(), longest_from[i + 1]);

  Stripped out;
  std::size_t pos = 0;
  for (std::size_t i = 0; i < runs.size();) {
    const Span run = {std::max(pos, runs[i].start), runs[i].end};
    const std::size_t mark = std::max(run.size() / 2, std::min(run.size(), longest_from[i + 1]));
    if (mark < SHORTEST_MARK) {
      ++i;
      continue;
    }
    out.text += line.substr(pos, run.start - pos);
    out.text += LINE_PLACEHOLDER;
    ++out.count;
    if (2 * mark <= run.size()) {
      pos = run.start + 2 * mark;
    } else {
      while (runs[++i].size() < mark) continue;
      pos = runs[i].start + mark;
    }
  }
  out.text += line.substr(pos);
  return out;
}

/// The first run that no white space follows.
std::optional<Span> find_open_run(std::string_view line) {
  for (const Span run : backtick_runs(line)) {
    std::size_t next = run.end;
    if (next == line.size() || !is_space(next_char(line, next))) return run;
  }
  return std::nullopt;
}

Stripped replace_pre_elements(std::string_view line) {
  Stripped out;
  std::size_t pos = 0;
  while (const auto opening = find_pre_opening(line, pos)) {
    out.text += line.substr(pos, opening->start - pos);
    out.text += LINE_PLACEHOLDER;
    ++out.count;
    const auto closing = find_pre_closing(line, opening->end);
    pos = closing ? closing->end : line.size();
  }
  out.text += line.substr(pos);
  return out;
}

}  // namespace

std::optional<std::string> LineFilter::feed(std::string_view line) {
  const auto counted = [this](Stripped stripped) {
    blocks_ += stripped.count;
    return std::move(stripped.text);
  };
  if (line.find('\n') != NONE || line.find('\r') != NONE) return counted(strip_code(line));

  if (!fence_.empty()) {
    const bool step = _is_step(line);
    if (step || closes(line, fence_)) fence_.clear();
    if (!step) return std::nullopt;
  }
  if (const std::string_view mark = opened_mark(line); !mark.empty()) {
    fence_ = mark;
    ++blocks_;
    return std::string(indentation(line)).append(LINE_PLACEHOLDER);
  }

  std::string text = counted(replace_closed_spans(line));
  if (const auto run = find_open_run(text)) {
    fence_ = text.substr(run->start, run->size());
    ++blocks_;
    text.replace(run->start, NONE, LINE_PLACEHOLDER);
  }
  return counted(replace_pre_elements(text));
}

std::string strip_code_line(std::string_view line) { return LineFilter().feed(line).value_or(""); }

}  // namespace tarnvel::redact
