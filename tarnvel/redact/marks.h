#pragma once

#include <cstddef>
#include <optional>
#include <string_view>
#include <vector>

/// Finds the marks of code. Only for the sources of `redact`.
///
/// By hand, not with `Pattern`: that finds nothing when a search takes too long, and code would get out.
namespace tarnvel::redact {

inline constexpr std::size_t NONE = std::string_view::npos;
/// The fewest backticks or tildes that mark code.
inline constexpr std::size_t SHORTEST_MARK = 3;

/// Byte offsets.
struct Span {
  std::size_t start = 0, end = 0;

  std::size_t size() const { return end - start; }
};

/// The whole runs of three or more backticks, in order.
std::vector<Span> backtick_runs(std::string_view text);
/// The leading spaces and tabs.
std::string_view indentation(std::string_view line);
/// The mark of the fence that the line opens; empty when it opens none.
std::string_view opened_mark(std::string_view line);
/// The mark of the fenced block that reaches to the end of the text; empty when there is none.
std::string_view unclosed_mark(std::string_view text);
/// Whether the line holds nothing but the mark's character, at least as often as the mark, and white space.
bool closes(std::string_view line, std::string_view mark);

/// Where the opening `<pre …>` tag that starts at `at` ends; `NONE` when none starts there.
std::size_t pre_tag_end(std::string_view text, std::size_t at);
/// The first opening tag at or after `from` that does not follow a backtick.
std::optional<Span> find_pre_opening(std::string_view text, std::size_t from);
std::optional<Span> find_pre_closing(std::string_view text, std::size_t from);

}  // namespace tarnvel::redact
