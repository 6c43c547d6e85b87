#include <algorithm>
#include <array>
#include <sstream>

#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/resume/parts.h"
#include "tarnvel/core/summary.h"

namespace tarnvel::resume {
namespace {

constexpr std::string_view INDENT = "   ";
constexpr std::size_t NEXT_HEAD = PARA_HEAD;
/// Phases of stories and epics that wait for a person.
constexpr std::array<std::string_view, 3> ATTENTION_STATES = {"Submitted", "Needs attention",
                                                              "Ready for your review"};

/// A row of a line "== TITLE (NAME) — …"; nothing for other lines. Titles may hold parentheses.
std::optional<SectionRow> read_header(std::string_view line) {
  constexpr std::string_view START = "== ", OPEN = " (", CLOSE = ") — ";
  if (!line.starts_with(START)) return std::nullopt;
  for (std::size_t open = line.find(OPEN, START.size() + 1); open != line.npos;
       open = line.find(OPEN, open + 1)) {
    const std::size_t name = open + OPEN.size(), end = line.find_first_of("()", name);
    if (end == line.npos || end == name || !line.substr(end).starts_with(CLOSE)) continue;
    SectionRow row;
    row.name = line.substr(name, end - name);
    row.title = line.substr(START.size(), open - START.size());
    row.header = trim_right(line);
    return row;
  }
  return std::nullopt;
}

bool needs_attention(std::string_view line) {
  return (line.starts_with("📖") || line.starts_with("🧩")) &&
         std::ranges::any_of(ATTENTION_STATES, [&](std::string_view state) {
           return line.find("— " + std::string(state)) != line.npos;
         });
}

void read_row_line(std::string_view line, SectionRow& row) {
  constexpr std::string_view NEXT = "next:";
  if (line.starts_with(NEXT)) {
    const std::string_view next = trim(line.substr(NEXT.size())), head = first(next, NEXT_HEAD);
    row.next = std::string(head) + (head.size() < next.size() ? "…" : "");
  } else if (line.starts_with("in progress:")) {
    row.in_progress = line;
  } else if (needs_attention(line)) {
    row.attention.emplace_back(line);
  }
}

}  // namespace

std::vector<std::string> _summary_lines(const Config& cfg, const cards::Sections& sections,
                                        const schedule::KeyBuckets& key_bucket,
                                        const std::optional<std::string>& only) {
  std::ostringstream out;
  summary::print_summary(cfg, sections, key_bucket, only, &out);
  const std::string text = out.str();
  const Lines lines = lines_lf(text);
  return {lines.begin(), lines.end()};
}

std::vector<StartableCard> _startable(const std::vector<std::string>& lines) {
  constexpr std::string_view MARK = "🟢";
  std::vector<StartableCard> found;
  for (const std::string& line : lines) {
    const std::size_t mark = line.find(MARK);
    if (mark == line.npos || !line.starts_with(INDENT)) continue;
    const std::string_view text = trim(std::string_view(line).substr(mark + MARK.size()));
    const std::string_view key = text.substr(0, text.find(' '));
    if (key.empty() || key == "=") continue;  // "🟢 = …" explains the mark

    StartableCard card{std::string(key), ""};
    for (std::size_t open = text.find('['); open != text.npos; open = text.find('[', open + 1)) {
      const std::size_t close = text.find(']', open);
      if (close == text.npos || close == open + 1) continue;
      card.estimate = text.substr(open + 1, close - open - 1);
      break;
    }
    found.push_back(std::move(card));
  }
  return found;
}

std::pair<std::vector<std::string>, std::vector<SectionRow>> read_summary(
    const std::vector<std::string>& lines) {
  enum class Block { OTHER, SCHEDULE, EFFICIENCY } block = Block::OTHER;
  std::vector<std::string> schedule;
  std::vector<SectionRow> rows;
  for (const std::string& line : lines) {
    const bool indented = line.starts_with(INDENT);
    if (!indented) block = Block::OTHER;
    if (line.starts_with("== SCHEDULE")) block = Block::SCHEDULE;
    if (line.starts_with("== EFFICIENCY")) block = Block::EFFICIENCY;

    if (block == Block::SCHEDULE) {
      schedule.emplace_back(trim_right(line));
    } else if (block == Block::EFFICIENCY) {
      continue;
    } else if (auto row = read_header(line)) {
      rows.push_back(*std::move(row));
    } else if (indented && !rows.empty()) {
      read_row_line(trim(line), rows.back());
    }
  }
  return {std::move(schedule), std::move(rows)};
}

std::pair<std::vector<std::string>, std::vector<SectionRow>> _sections_block(
    const Config& cfg, const cards::Sections& sections, const schedule::KeyBuckets& key_bucket) {
  auto block = read_summary(_summary_lines(cfg, sections, key_bucket));
  parallel_for(block.second.size(), [&](std::size_t i) {
    SectionRow& row = block.second[i];
    row.startable = _startable(_summary_lines(cfg, sections, key_bucket, row.name));
  });
  return block;
}

}  // namespace tarnvel::resume
