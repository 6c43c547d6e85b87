#include "tarnvel/base/command_line.h"

#include <algorithm>
#include <cerrno>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

/// In quotes, with `quote_escape` before each quote of its own. Backslashes are escapes only before a quote.
std::string quoted(std::string_view word, char quote_escape) {
  std::string out = "\"";
  std::size_t backslashes = 0;
  for (const char c : word) {
    if (c == '"') out.append(backslashes, '\\') += quote_escape;
    backslashes = c == '\\' ? backslashes + 1 : 0;
    out += c;
  }
  return out.append(backslashes, '\\') + '"';
}

/// Whether the command interpreter takes it for nothing but a part of a word.
bool is_harmless(char c) {
  return is_ascii_digit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
         std::string_view("-_./\\:").find(c) != std::string_view::npos;
}

std::string script_word(std::string_view word) {
  if (word.find_first_of("\r\n") != word.npos) throw OsError("a script cannot be given a line break", EINVAL);
  if (!word.empty() && std::all_of(word.begin(), word.end(), is_harmless)) return std::string(word);
  // A "%" alone could begin the name of a variable; this one is always there, and no part of it is taken.
  // The interpreter knows no escapes, but after a doubled quote it is still within quotes.
  return quoted(replace_all(word, "%", "%%cd:~,%"), '"');
}

}  // namespace

std::string windows_command_line(const std::vector<std::string>& words) {
  std::string line;
  for (const std::string& word : words) {
    if (!line.empty()) line += ' ';
    line += word.empty() || word.find_first_of(" \t\n\v\"") != word.npos ? quoted(word, '\\') : word;
  }
  return line;
}

bool is_windows_script(std::string_view file) {
  // The system drops dots and blanks at a name's end.
  const std::string name = lower(file.substr(0, file.find_last_not_of(". ") + 1));
  return name.ends_with(".cmd") || name.ends_with(".bat");
}

std::string script_command_line(const std::vector<std::string>& words) {
  std::vector<std::string> protected_words;
  for (const std::string& word : words) protected_words.push_back(script_word(word));
  // No commands from the registry, no variables between "!", and exactly the outer quotes taken off.
  return "cmd.exe /d /e:on /v:off /s /c \"" + join(protected_words, " ") + "\"";
}

}  // namespace tarnvel
