/*
 * Finds the marks of code in a text: runs of backticks, fence lines and pre tags. Results are
 * positions or views into the caller's text, not copies, so a returned mark is valid only as long
 * as that text; LineFilter stores it as a string for this reason.
 */
#include "tarnvel/redact/marks.h"

#include "tarnvel/base/text.h"

namespace tarnvel::redact {

namespace {

/// Whether "pre" stands at `at`, in any letter case.
bool names_pre(std::string_view text, std::size_t at) {
  // Setting the bit of the space turns an ASCII capital into its small letter.
  return at + 3 <= text.size() && (text[at] | ' ') == 'p' && (text[at + 1] | ' ') == 'r' &&
         (text[at + 2] | ' ') == 'e';
}

bool starts_pre_tag(std::string_view text, std::size_t at) {
  if (at >= text.size() || text[at] != '<' || !names_pre(text, at + 1)) return false;
  std::size_t next = at + 4;
  // A tag name that goes on, as in "<prefix", is refused, and so is a text that ends here.
  return next < text.size() && !is_word(next_char(text, next));
}

}  // namespace

std::vector<Span> backtick_runs(std::string_view text) {
  std::vector<Span> runs;
  for (std::size_t start = text.find('`'); start != NONE;) {
    // A run that reaches the end of the text gives NONE, which the minimum turns into the size.
    const Span run = {start, std::min(text.find_first_not_of('`', start), text.size())};
    if (run.size() >= SHORTEST_MARK) runs.push_back(run);
    start = text.find('`', run.end);
  }
  return runs;
}

std::string_view indentation(std::string_view line) {
  std::size_t size = 0;
  while (size < line.size() && (line[size] == ' ' || line[size] == '\t')) ++size;
  return line.substr(0, size);
}

std::string_view opened_mark(std::string_view line) {
  line.remove_prefix(indentation(line).size());
  if (!line.starts_with("```") && !line.starts_with("~~~")) return {};
  const std::string_view mark = line.substr(0, line.find_first_not_of(line.front()));
  // A later backtick means a span within the line, as in "```a``` b", not a fence. Tildes have no
  // such exception.
  return mark.front() == '`' && line.find('`', mark.size()) != NONE ? std::string_view() : mark;
}

bool closes(std::string_view line, std::string_view mark) {
  if (line.size() < mark.size()) return false;
  line = trim(line);
  // A longer run closes too: "`````" ends a fence of three, "``` x" does not.
  return line.size() >= mark.size() && line.find_first_not_of(mark.front()) == NONE;
}

std::size_t pre_tag_end(std::string_view text, std::size_t at) {
  const std::size_t bracket = starts_pre_tag(text, at) ? text.find('>', at) : NONE;
  return bracket == NONE ? NONE : bracket + 1;
}

std::optional<Span> find_pre_opening(std::string_view text, std::size_t from) {
  for (std::size_t at = text.find('<', from); at != NONE; at = text.find('<', at + 1)) {
    // A backtick right before the tag marks it as quoted in prose.
    if (!starts_pre_tag(text, at) || (at > 0 && text[at - 1] == '`')) continue;
    // When this tag never ends, no later one does.
    const std::size_t end = pre_tag_end(text, at);
    return end == NONE ? std::nullopt : std::optional(Span{at, end});
  }
  return std::nullopt;
}

std::optional<Span> find_pre_closing(std::string_view text, std::size_t from) {
  for (std::size_t at = text.find("</", from); at != NONE; at = text.find("</", at + 2)) {
    if (!names_pre(text, at + 2)) continue;
    // The rest is a suffix of the text, so sizes give the end: "</pre >" has 7 characters, 1
    // remains, and the end is 7.
    const std::string_view rest = trim_left(text.substr(at + 5));
    if (rest.starts_with('>')) return Span{at, text.size() - rest.size() + 1};
  }
  return std::nullopt;
}

}  // namespace tarnvel::redact
