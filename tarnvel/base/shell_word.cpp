#include "tarnvel/base/shell_word.h"

#include <algorithm>
#include <string_view>

#include "tarnvel/base/text.h"

namespace tarnvel {

std::string shell_word(const std::string& text, Style style) {
  const bool plain = !text.empty() && std::ranges::all_of(text, [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) ||
           std::string_view("/:._-+").find(c) != std::string_view::npos;
  });
  if (plain) return text;
  return style == Style::WINDOWS ? "\"" + text + "\"" : "'" + replace_all(text, "'", R"('\'')") + "'";
}

std::string shell_path(const fs::path& path) {
  return shell_word(fs::path(path_text(path)).generic_string());
}

}  // namespace tarnvel
