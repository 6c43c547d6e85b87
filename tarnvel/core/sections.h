#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/value.h"

/// Cuts a card's body into its `## ` sections and gives each a fingerprint. Pure functions; any thread.
namespace tarnvel::sections {

/// From a line that begins `## ` to the next such line or the end.
struct CardSection {
  std::string heading;  // trimmed, without "## "
  std::size_t start, end;
  std::string block;  // body[start, end), heading line first
  std::string sha;    // of the block without trailing white space
  bool writable;      // false for the progress log
};

/// An edit of sections that is refused; answered unchanged by the web app.
class SectionError : public StatusError {
 public:
  using StatusError::StatusError;
  std::string_view type() const noexcept override { return "SectionError"; }
};
/// The section changed since the editor read it.
class StaleSection : public SectionError {
 public:
  using SectionError::SectionError;
  std::string_view type() const noexcept override { return "StaleSection"; }
};

/// In document order.
std::vector<CardSection> split_sections(std::string_view body);
/// Without leading "#", white space and emoji selectors; letter case is kept. Nothing gives "".
std::string normalize_heading(std::optional<std::string_view> heading);
/// The first section with that normalised heading; null without one.
const CardSection* find_section(const std::vector<CardSection>& sections, std::string_view canonical);
/// The block's text below its heading, canonical.
std::string inner_text(std::string_view block);
/// LF line ends, no leading blank lines, no trailing white space.
std::string canonical_text(std::string_view text);
/// With two blanks before every line that begins `## `, so that it cannot end a section.
std::string indent_headings(std::string_view text);
/// A whole section, ready to stand in a body; an empty line follows unless it is the `last` one.
std::string render_block(std::string_view heading, std::string_view text, bool last);
/// "✅ Acceptance (business) — v2" → "✅ Acceptance".
std::string short_title(std::string_view heading);
/// A mapping {`heading`, `text`, `sha`, `writable`} per section of a text without front matter.
Value section_map(std::string_view body);

}  // namespace tarnvel::sections
