/*
 * Rewrites the sections of a card's Markdown by plain text search, without a Markdown parser.
 * Execution rules and technical sections become closed notes through `fold`, and the progress log
 * becomes a table built row by row. Each step hands back the text unchanged when it does not find
 * what it looks for. The functions share no changing state; their patterns are compiled once, on
 * first use.
 */
#include <algorithm>
#include <optional>
#include <vector>

#include "tarnvel/base/text.h"
#include "tarnvel/core/request.h"
#include "tarnvel/render/injections.h"

namespace tarnvel::injections {
namespace {

constexpr char RULES_FOLD_TITLE[] = "📋 Execution rules (for the implementer — click to expand)";
constexpr char TABLE_HEAD[] = "**Progress log** *(newest first)*\n\n| Date | Update |\n|---|---|\n";
constexpr char REVIEW_ICON[] = "\U0001F9D1\u200D\U0001F4BC ";

/// With `\s` for white space as `is_space` knows it.
Pattern pattern(std::string_view expression, unsigned flags = Pattern::NONE) {
  return Pattern(replace_all(expression, R"(\s)", R"([\t-\r\x1C-\x1F\x85\p{Z}])"), flags);
}

// Gives a view into `s`, so the text behind it must outlive the result.
std::string_view strip(std::string_view s, std::string_view characters) {
  const std::size_t start = s.find_first_not_of(characters);
  if (start == s.npos) return "";
  return s.substr(start, s.find_last_not_of(characters) + 1 - start);
}

/// A closed note with the body inside, and an empty line behind it.
std::string fold(std::string_view kind, std::string_view title, std::string_view body) {
  // The title stands between double quotes and is not escaped, so it must contain none.
  std::string block = "??? " + std::string(kind) + " \"" + std::string(title) + "\"\n\n";
  for (const std::string_view line : lines_lf(strip(body, "\n"))) {
    // Four spaces make a line part of the note. They are added to the line's own indentation,
    // which keeps nested blocks nested; blank lines stay empty.
    if (!trim(line).empty()) block.append("    ").append(line);
    block += '\n';
  }
  return block + "\n";
}

/// Nothing for a trimmed line that is no entry.
std::optional<std::string> log_row(std::string_view line) {
  // The possessive quantifiers never give back what they took, so a long run of blanks costs no
  // repeated attempts. The time is optional, and so is the dash behind the date.
  static const Pattern ENTRY_START =
      pattern(R"(-\s*+_?\s*+(\d{4}-\d{2}-\d{2}(?:\s++\d{1,2}:\d{2})?)\s*+[—–-]*+\s*+)");
  std::string_view date = "—", text;
  if (const auto start = ENTRY_START.match_at(line)) {
    date = group_text(line, *start, 1);
    text = line.substr(start->front().end);
    // This is the closing mark of an entry in italics, whose opening one the pattern has already
    // taken.
    if (text.ends_with('_')) text.remove_suffix(1);
  } else if (line.starts_with("- ")) {
    text = strip(line.substr(2), "_ ");
  } else {
    return std::nullopt;
  }
  const char* icon = text.find("Manager review") != text.npos ? REVIEW_ICON : "";
  // A bare "|" would start a new cell.
  return "| " + std::string(date) + " | " + icon + replace_all(text, "|", "\\|") + " |\n";
}

std::vector<std::size_t> section_starts(std::string_view md) {
  const auto req = request::request_section(md);
  std::vector<std::size_t> starts;
  for (std::size_t at = find_line(md, "## "); at != md.npos; at = find_line(md, "## ", at + 1)) {
    // A heading exactly at the start of the request still counts, so that the section before it
    // ends there.
    if (!req || at <= req->start || at >= req->end) starts.push_back(at);
  }
  return starts;
}

std::string folded_section(std::string_view section) {
  const std::string_view heading = section.substr(0, section.find('\n'));
  const std::string_view body = strip(section.substr(heading.size()), "\n");
  // A heading with nothing below it gets no empty fold.
  if (body.empty() || !_is_tech_heading(heading)) return std::string(section);
  return std::string(heading) + "\n\n" + fold("note tarnvel-tech", TECH_FOLD_TITLE, body);
}

}  // namespace

std::string _collapse_execution_rules(std::string_view md) {
  // The white space also takes in the empty lines after the heading, so the body starts at its
  // first line with text. A heading with further words does not match.
  static const Pattern HEADING = pattern(R"(^## Execution & Progress\s*\n)", Pattern::MULTILINE);
  const auto heading = HEADING.search(md);
  if (!heading) return std::string(md);
  const std::size_t start = heading->front().end, end = find_line(md, "**Progress log:**", start);
  if (end == md.npos) return std::string(md);
  return std::string(md.substr(0, start)) + "\n" +
         fold("note", RULES_FOLD_TITLE, md.substr(start, end - start)) + std::string(md.substr(end));
}

std::string _progress_log_table(std::string_view md) {
  static const Pattern MARKER = pattern(R"(^\*\*Progress log:\*\*\s*$)", Pattern::MULTILINE);
  const auto marker = MARKER.search(md);
  if (!marker) return std::string(md);

  std::vector<std::string> rows;
  std::string extra;
  // This reads to the end of the document, so later sections also pass through here and land in
  // `extra`, without their blank lines.
  for (const std::string_view line : lines_lf(md.substr(marker->front().end))) {
    if (trim(line).empty()) continue;
    if (auto row = log_row(trim(line))) {
      rows.push_back(*std::move(row));
    } else {
      extra.append(line) += '\n';
    }
  }
  if (rows.empty()) return std::string(md);
  // The order is turned round by position; the dates are not compared.
  std::ranges::reverse(rows);
  // The empty line before `extra` ends the table, which would otherwise take the text in as a row.
  return std::string(md.substr(0, marker->front().start)) + TABLE_HEAD + join(rows, "") +
         (extra.empty() ? "" : "\n" + extra);
}

bool _is_tech_heading(std::string_view heading) {
  const std::string_view line = trim(heading);
  return std::ranges::any_of(TECH_SECTION_PREFIXES, [&](std::string_view prefix) {
    // "## Summary" must be the whole line, so "## Summary of it" stays open; the other headings
    // may go on after the prefix.
    return prefix == "## Summary" ? line == prefix : line.starts_with(prefix);
  });
}

std::string _fold_technical_sections(std::string_view md) {
  std::vector<std::size_t> starts = section_starts(md);
  // The end of the text closes the last section. It also keeps `starts` from being empty, so a
  // text without sections is copied whole by the next line.
  starts.push_back(md.size());
  std::string out(md.substr(0, starts.front()));
  for (std::size_t i = 1; i < starts.size(); ++i) {
    out += folded_section(md.substr(starts[i - 1], starts[i] - starts[i - 1]));
  }
  return out;
}

}  // namespace tarnvel::injections
