/*
 * Cuts a card's body at every line that begins `## ` and renders such blocks. `split_sections`
 * finds the borders, `make_section` derives the rest from each range, and `section_map` passes the
 * result on as a `Value`. Headings are compared in normalised form, and texts leave in canonical
 * form.
 */
#include "tarnvel/core/sections.h"

#include <algorithm>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/text.h"

namespace tarnvel::sections {

namespace {

constexpr std::string_view HEADING = "## ";
constexpr std::string_view REQUEST_TITLE = "📝 Request";
constexpr std::string_view PROGRESS_LOG = "progress log";

/// They only choose between the text and the colour form of an emoji.
constexpr char32_t TEXT_FORM = 0xFE0E, EMOJI_FORM = 0xFE0F;

// `start` must lie on a heading line, or `substr` may throw. The block keeps its trailing blank
// lines, so that the blocks join up to the body; the fingerprint leaves them out.
CardSection make_section(std::string_view body, std::size_t start, std::size_t end) {
  std::string_view block = body.substr(start, end - start);
  std::string_view line = block.substr(0, block.find('\n'));
  std::string heading(trim(line.substr(HEADING.size())));
  bool writable = lower(normalize_heading(heading)) != PROGRESS_LOG;
  return {std::move(heading), start, end, std::string(block), sha256_hex(trim_right(block)), writable};
}

}  // namespace

std::vector<CardSection> split_sections(std::string_view body) {
  std::vector<CardSection> sections;
  for (std::size_t start = find_line(body, HEADING); start < body.size();) {
    // The search begins one further on, or it would find the same heading again. Code fences are
    // not known here: a `## ` line inside one starts a section.
    std::size_t end = std::min(find_line(body, HEADING, start + 1), body.size());
    sections.push_back(make_section(body, start, end));
    start = end;
  }
  return sections;
}

std::string normalize_heading(std::optional<std::string_view> heading) {
  std::string text;
  std::string_view given = heading.value_or("");
  for (std::size_t pos = 0; pos < given.size();) {
    std::size_t start = pos;
    char32_t c = next_char(given, pos);
    // Only marks before the first kept character go: `## C# x` gives `C# x`.
    bool leading_mark = text.empty() && (c == '#' || is_space(c));
    if (c != TEXT_FORM && c != EMOJI_FORM && !leading_mark) text += given.substr(start, pos - start);
  }
  return collapse(text);
}

// `canonical` is compared as given, so it must be normalised already. The pointer is good only
// while the vector stays unchanged.
const CardSection* find_section(const std::vector<CardSection>& sections, std::string_view canonical) {
  for (const CardSection& section : sections) {
    if (normalize_heading(section.heading) == canonical) return &section;
  }
  return nullptr;
}

std::string inner_text(std::string_view block) {
  std::size_t line_end = block.find('\n');
  return line_end == std::string_view::npos ? "" : canonical_text(block.substr(line_end + 1));
}

std::string canonical_text(std::string_view text) {
  return std::string(trim_right(trim_blank_lines(fold_newlines(std::string(text)))));
}

// The line break put in front lets the first line match as well; `substr(1)` takes it off again.
std::string indent_headings(std::string_view text) {
  std::string lines = replace_all("\n" + std::string(text), "\n## ", "\n  ## ");
  return lines.substr(1);
}

std::string render_block(std::string_view heading, std::string_view text, bool last) {
  std::string words = canonical_text(text);
  if (heading.starts_with(REQUEST_TITLE)) words = indent_headings(words);
  std::string block = std::string(HEADING).append(heading) + "\n";
  if (!words.empty()) block += "\n" + words + "\n";
  if (!last) block += "\n";
  return block;
}

std::string short_title(std::string_view heading) {
  std::string title = normalize_heading(heading);
  // Without a match `find` gives `npos`, and `min` keeps the full length.
  title.resize(std::min(title.find(" — "), title.size()));
  title.resize(std::min(title.find(" ("), title.size()));
  return title;
}

Value section_map(std::string_view body) {
  List sections;
  for (const CardSection& section : split_sections(body)) {
    sections.push_back(Map{{"heading", section.heading},
                           {"text", inner_text(section.block)},
                           {"sha", section.sha},
                           {"writable", section.writable}});
  }
  return sections;
}

}  // namespace tarnvel::sections
