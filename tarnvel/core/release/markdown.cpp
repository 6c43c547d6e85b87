/*
 * Holds the markdown helpers that the release code shares: they make text fit for one line or
 * table cell, strip comments, and find titles and image paths. Comments and images within code are
 * left as they are.
 */
#include "tarnvel/core/release/shared.h"

namespace tarnvel::release {
namespace {

/// A pattern that finds nothing inside fenced or inline code.
Pattern outside_code(std::string_view expression) {
  // A piece of code is matched first, then (*SKIP)(*FAIL) discards it and resumes the search
  // behind it. The fence takes group 1, so an added expression cannot count its own groups from 1.
  return Pattern(R"((?:^[ \t]*(```|~~~).*?^[ \t]*\1|`[^`\n]+`)(*SKIP)(*FAIL)|)" + std::string(expression),
                 Pattern::MULTILINE | Pattern::DOT_ALL | Pattern::CASELESS);
}

}  // namespace

std::string inline_text(std::string_view text) {
  return replace_all(replace_all(collapse(text), "<!--", "&lt;!--"), "-->", "--&gt;");
}

std::string table_row(const std::vector<std::string>& cells) {
  std::string row = "|";
  for (const std::string& cell : cells) {
    row += cell.empty() ? " |" : " " + replace_all(inline_text(cell), "|", "\\|") + " |";
  }
  return row;
}

std::string without_comments(std::string_view markdown) {
  static const Pattern COMMENT = outside_code("<!--.*?-->");
  return COMMENT.replace(markdown, [](const Pattern::Match&) { return std::string(); });
}

std::string title_of(std::string_view markdown, std::string_view fallback) {
  const std::size_t start = find_line(markdown, "# ");
  if (start == std::string_view::npos) return std::string(fallback);
  // On a last line without a newline, find gives npos; the length stays huge and substr cuts it at
  // the end.
  return std::string(trim(markdown.substr(start + 1, markdown.find('\n', start) - start - 1)));
}

std::string relink_images(std::string_view markdown,
                          const std::function<std::string(const std::string& path)>& place) {
  // ![words](path), ![words](<a path>), <img src="path">, and the line "[name]: path" of a reference.
  static const Pattern IMAGE =
      outside_code(R"((?:!\[[^\]\n]*\]\([ \t]*(?:<\K[^>\n]+|\K(?:[^() \t\n]|\([^() \t\n]*\))+))"
                   R"(|<img\b[^>]*?[ \t\n]src[ \t]*=[ \t]*(?:"\K[^"\n]+|'\K[^'\n]+|\K[^ \t\n>"']+))"
                   R"(|^ {0,3}\[[^\]\n]+\]:[ \t]*<?\K[^ \t\n<>]+\.(?:png|jpe?g|gif|webp)\b))");
  static const Pattern ON_THE_WEB(R"(\A(?:https?:|data:|//))", Pattern::CASELESS);
  return IMAGE.replace(markdown, [&](const Pattern::Match& match) {
    const std::string written(group_text(markdown, match, 0));
    if (ON_THE_WEB.contains(written)) return written;
    const std::string path = percent_decode(written), placed = place(path);
    // An unmoved path keeps its spelling, so "my%20shot.png" stays as written. A moved one is
    // encoded anew, with its slashes put back.
    return placed == path ? written : replace_all(percent_encode(placed), "%2F", "/");
  });
}

}  // namespace tarnvel::release
