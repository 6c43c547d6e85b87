/*
 * Decides whether an agent's tool call is refused, and returns the reason, or nothing if it may go
 * on. A Bash script is cut into commands and words, which are searched for a forced git push. For
 * the editing tools the edit is carried out on the card's text in memory, and the texts before and
 * after are compared: the request must stay, and the card must not become closed. Nothing is
 * written to disk here.
 */
#include "tarnvel/cli/belt.h"

#include <algorithm>
#include <vector>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/request.h"
#include "tarnvel/playbooks.h"

namespace tarnvel::cli {

namespace {

using Words = std::vector<std::string>;

/// The script without its here-documents, whose lines are no commands.
std::string without_here_documents(std::string_view script) {
  // Group 1 is the closing word without its quote or backslash. "<<<" does not match: it starts no
  // here-document.
  static const Pattern START(R"((?<!<)<<-?[ \t]*['"\\]?(\w+))");
  std::string rest, end;
  for (const std::string_view line : lines_lf(script)) {
    if (end.empty()) {
      // The opening line stays, as it holds a command itself; the text below it and the closing
      // word are dropped.
      rest.append(line).append("\n");
      if (const auto start = START.search(line)) end = group_text(line, *start, 1);
    } else if (trim(line) == end) {
      end.clear();
    }
  }
  return rest;
}

/// The commands of a shell script, each cut into its words.
std::vector<Words> shell_commands(std::string_view script) {
  // Starts with one empty command, so that back() is valid from the first word on.
  std::vector<Words> commands(1);
  std::string word;
  bool in_word = false;
  char quote = 0;
  const auto end_word = [&] {
    if (in_word) commands.back().push_back(std::move(word));
    word.clear();
    in_word = false;
  };
  for (std::size_t i = 0; i < script.size(); ++i) {
    const char c = script[i];
    if (c == quote) {
      quote = 0;
    } else if (c == '\\' && quote != '\'' && i + 1 < script.size()) {
      // A backslash at a line's end vanishes together with the newline, so the command goes on in
      // the next line. Before another character only the backslash goes.
      if (script[++i] != '\n') word += script[i];
    } else if (quote) {
      word += c;
    } else if (c == '\'' || c == '"') {
      quote = c;
      // Set by the quote itself, so that "" counts as an empty word. A closing quote does not end
      // the word: a"b c"d is one.
      in_word = true;
    } else if (c == ' ' || c == '\t') {
      end_word();
    } else if (std::string_view(";&|()`\n").find(c) != std::string_view::npos) {
      end_word();
      // "cd x && git push -f" gives "cd x", an empty command between the two "&", and "git push
      // -f". Empty commands must therefore be expected by the caller.
      commands.emplace_back();
    } else {
      word += c;
      in_word = true;
    }
  }
  end_word();
  return commands;
}

bool forces(std::string_view argument) {
  // The prefix covers "--force-with-lease" as well.
  if (argument.starts_with("--")) return argument.starts_with("--force");
  // Short options may stand together; what follows an "o" is its value.
  const bool option = argument.starts_with('-');
  // A "+" before a refspec forces that one. "-uf" forces too, but "-of" does not: only the part
  // before the "o" is searched.
  return argument.starts_with('+') ||
         (option && argument.substr(0, argument.find('o')).find('f') != std::string_view::npos);
}

/// What may stand before a command's name: a variable set for it, another command's or the shell's word.
bool is_prefix(const std::string& word) {
  constexpr std::string_view WORDS[] = {"!",  "{",    "command", "do",   "else",  "env",  "exec",
                                        "if", "sudo", "then",    "time", "until", "while"};
  return word.find('=') != std::string::npos || contains(WORDS, word);
}

bool is_force_push(const Words& words) {
  auto word = std::ranges::find_if_not(words, is_prefix);
  // The file name is compared, so "/usr/bin/git" counts too.
  if (word == words.end() || fs::path(*word).filename() != "git") return false;
  for (++word; word != words.end() && word->starts_with('-'); ++word) {
    // These two take the next word as their value. Without the skip, "git -C dir push -f" would
    // have "dir" as its subcommand.
    if ((*word == "-C" || *word == "-c") && word + 1 != words.end()) ++word;
  }
  return word != words.end() && *word == "push" && std::any_of(word + 1, words.end(), forces);
}

/// The file's text after the edit; nothing when the tool would refuse it.
std::optional<std::string> edited(std::string text, const std::string& tool, const Value& input) {
  if (tool == "Write") {
    const Value& content = input.get("content");
    return content.is_text() ? std::optional(fold_newlines(content.text())) : std::nullopt;
  }
  // Several edits are applied in order, each to the result of the one before; a single edit is
  // treated as a list of one.
  for (const Value& edit : tool == "MultiEdit" ? input.get("edits").list() : List{input}) {
    const std::string from = fold_newlines(edit.get("old_string").text());
    const std::string to = fold_newlines(edit.get("new_string").text());
    const std::size_t place = text.find(from);
    if (from.empty() || place == std::string::npos) return std::nullopt;
    if (truthy(edit.get("replace_all"))) {
      text = replace_all(text, from, to);
    } else {
      text.replace(place, from.size(), to);
    }
  }
  return text;
}

bool is_closed(const config::Config& cfg, const Value& card) {
  // Judged by the stage, since hubs choose the names of their statuses themselves.
  return cfg.status_entry(card.get("status"), trimmed_text(card.get("type"))).stage == "done";
}

std::optional<std::string> edit_refusal(const fs::path& file, const std::string& tool, const Value& input) {
  const auto hub = hubs::nearest_hub(file.parent_path());
  // Only files that already exist under the hub's cards folder are judged.
  if (!hub || !is_inside(file, *hub / "cards") || !is_file(file)) return std::nullopt;
  const std::string old_text = read_text(file);
  const auto new_text = edited(old_text, tool, input);
  const auto old_front = front_matter(old_text);
  if (!old_front || !new_text) return std::nullopt;

  const auto words = request::request_section(old_text);
  // A request still to be written may be filled in; after that its words are fixed.
  const bool unwritten = words && request::still_to_be_written(words->block);
  if (!unwritten && request::request_changed(old_text, *new_text)) {
    return "The 📝 Request holds the manager's own words: leave it as it is, and put your restatement under "
           "🤖 Reading back.";
  }
  const auto new_front = front_matter(*new_text);
  if (!new_front) return std::nullopt;
  const auto cfg = config::load_config(*hub);
  const Value old_card = yaml_load(old_front->yaml).get("card"),
              card = yaml_load(new_front->yaml).get("card");
  // Only the step from open to closed is refused, so a card that is closed already can be edited.
  if (!is_closed(cfg, old_card) && is_closed(cfg, card)) {
    return "Only people close cards: set this one to " +
           playbooks::handover_status(cfg, trimmed_text(card.get("type"))) + ".";
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> belt_refusal(const Value& tool_call) {
  const std::string& tool = tool_call.get("tool_name").text();
  const Value& input = tool_call.get("tool_input");
  if (tool == "Bash") {
    // Goes before the cutting, because an apostrophe in such a text would open a quote and swallow
    // the commands after it.
    const std::string script = without_here_documents(input.get("command").text());
    if (!std::ranges::any_of(shell_commands(script), is_force_push)) return std::nullopt;
    return "Never push by force: it destroys what others have pushed. Pull, merge and push again.";
  }
  const std::string& file = input.get("file_path").text();
  if ((tool != "Edit" && tool != "MultiEdit" && tool != "Write") || file.empty()) return std::nullopt;
  // An absolute file_path replaces the cwd in this join; a relative one starts from it.
  return edit_refusal(fs::path(tool_call.get("cwd").text()) / file, tool, input);
}

}  // namespace tarnvel::cli
