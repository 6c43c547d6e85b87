#include "tarnvel/base/shell_word.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

std::string windows_word(std::string text) {
  const auto is_in_text = [&](const char* sign) { return text.find(sign) != text.npos; };
  // Within double quotes bash and PowerShell run what these begin. To PowerShell a typographic quote is a
  // quote.
  if (std::ranges::none_of(std::to_array({"$", "`", "\"", "“", "”", "„"}), is_in_text))
    return "\"" + text + "\"";
  for (const std::string quote : {"'", "‘", "’", "‚", "‛"}) text = replace_all(text, quote, quote + quote);
  // Single quotes mean nothing to cmd, which begins another command at these.
  std::ranges::replace_if(
      text, [](char sign) { return contains(std::string_view("&|<>"), sign); }, '?');
  return "'" + text + "'";
}

}  // namespace

std::string shell_word(const std::string& text, Style style) {
  const bool plain = !text.empty() && std::ranges::all_of(text, [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) ||
           std::string_view("/:._-+").find(c) != std::string_view::npos;
  });
  if (plain) return text;
  return style == Style::WINDOWS ? windows_word(text) : "'" + replace_all(text, "'", R"('\'')") + "'";
}

std::string shell_path(const fs::path& path) {
  return shell_word(fs::path(path_text(path)).generic_string());
}

}  // namespace tarnvel
