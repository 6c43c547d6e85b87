/*
 * Decides whether a tool call of an agent is refused, and returns the reason or nothing. A Bash
 * command is cut into words and searched, through wrapper programs and nested shells, for a git
 * push that overwrites or deletes what is already pushed. An edit of a card is carried out on a
 * copy of its text, and the old and new versions are compared for a changed request and for a card
 * being closed. Where no new text can be worked out, the call is not refused here.
 */
#include "tarnvel/cli/tool_guard.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/request.h"
#include "tarnvel/playbooks.h"

namespace tarnvel::cli {

namespace {

using Words = std::vector<std::string>;

/// Cuts a shell script into its commands and those into their words. Comments and here-documents hold none.
class ShellReader {
 public:
  // All reading happens here. The words are copied out of the script, so commands() stays valid
  // after the script's own text is gone.
  explicit ShellReader(std::string_view script) : rest_(script) { read_commands(0); }
  const std::vector<Words>& commands() const { return commands_; }

 private:
  static constexpr std::string_view BLANKS = " \t", SEPARATORS = ";&|()`\n";
  // Bounds the recursion between read_word and read_commands. Deeper down a "$(" is read as a "$"
  // and a separator, so what it holds is still cut into commands.
  static constexpr int DEEPEST = 64;

  bool at(std::string_view characters) const { return !rest_.empty() && contains(characters, rest_.front()); }
  bool take(std::string_view start) {
    if (!rest_.starts_with(start)) return false;
    rest_.remove_prefix(start.size());
    return true;
  }
  /// Without the `end`, which stays.
  std::string_view take_until(char end) {
    // If `end` does not occur, find gives npos and all the rest is taken.
    const std::string_view text = rest_.substr(0, rest_.find(end));
    rest_.remove_prefix(text.size());
    return text;
  }

  /// At a `depth` above 0 up to the bracket that ends a `$(`.
  void read_commands(int depth) {
    Words words;
    // `open` counts the brackets opened since this call began. In $(a (b) c) it goes 0, 1, 0 and
    // at the last bracket -1, which ends the nested call. At depth 0 a stray closing bracket must
    // not end the reading, or what follows it would go unseen.
    for (int open = 0; !rest_.empty() && (open >= 0 || depth == 0);) {
      if (at(SEPARATORS)) {
        if (at("()")) open += at("(") ? 1 : -1;
        const bool line_ends = at("\n");
        rest_.remove_prefix(1);
        // A double separator such as && leaves an empty command behind, so users of the list must
        // expect commands without words.
        commands_.push_back(std::exchange(words, {}));
        if (line_ends) skip_here_documents();
      } else if (at(BLANKS)) {
        rest_.remove_prefix(1);
      } else if (at("#")) {
        // Reached only where a word could begin; in a#b the mark is already part of the word. The
        // line end stays, as here-documents may start after it.
        take_until('\n');
      } else if (take("<<<") || take("\\\n")) {
        // <<< must be tried before <<, or a here-string would count as a here-document and the
        // lines after it could be skipped.
        continue;
      } else if (take("<<-") || take("<<")) {
        while (at(BLANKS)) rest_.remove_prefix(1);
        // Read as a word, so that the quotation marks go: <<'EOF' ends at a line EOF.
        here_ends_.push_back(read_word(depth));
      } else {
        // Takes at least one character, since everything read_word stops at has been handled
        // above; otherwise this loop would not end.
        words.push_back(read_word(depth));
      }
    }
    commands_.push_back(std::move(words));
  }

  std::string read_word(int depth) {
    std::string word;
    for (bool quoted = false; !rest_.empty();) {
      if (!quoted && (at(BLANKS) || at(SEPARATORS) || rest_.starts_with("<<"))) break;
      if (take("\"")) {
        quoted = !quoted;
      } else if (!quoted && take("'")) {
        word += take_until('\'');
        take("'");
      } else if (depth < DEEPEST && take("$(")) {
        // The inner commands go to the shared list, ahead of the outer one, and add nothing to
        // this word: a$(b)c gives the word ac and the command b.
        read_commands(depth + 1);
      } else if (!take("\\\n")) {
        // A backslash goes and the next character counts as itself, so pu\sh reads as push. One at
        // the very end of the script is kept, as front() needs a character.
        if (rest_.size() > 1) take("\\");
        word += rest_.front();
        rest_.remove_prefix(1);
      }
    }
    return word;
  }

  /// A `<<` whose end never comes was none: arithmetic has it too.
  void skip_here_documents() {
    for (const std::string& end : std::exchange(here_ends_, {})) {
      const std::string_view before = rest_;
      bool ended = false;
      while (!ended && !rest_.empty()) {
        // Trimmed, because the end of a <<- document may be indented.
        ended = trim(take_until('\n')) == end;
        take("\n");
      }
      if (!ended) rest_ = before;
    }
  }

  std::string_view rest_;
  std::vector<Words> commands_;
  Words here_ends_;  // of the here-documents that begin on the next line
};

/// Whether an argument of `git push` overwrites or deletes what others have pushed.
bool destroys(std::string_view argument) {
  if (argument.starts_with("--")) {
    // Git takes the start of a long option for the whole.
    const auto means = [&](std::string_view option) {
      // The length test rules out a bare "--", with which each of these options begins. --del
      // counts as --delete.
      return argument.size() > 2 && option.starts_with(argument);
    };
    // Compared by its start, which takes in --force-with-lease too.
    return argument.starts_with("--force") || means("--delete") || means("--mirror") || means("--prune");
  }
  // Short options may stand together; what follows an "o" is its value.
  if (argument.starts_with('-')) {
    // -uf counts because of its f. In -ofd the part from the o on is cut off, so the letters of
    // the value do not count.
    return argument.substr(0, argument.find('o')).find_first_of("fd") != std::string_view::npos;
  }
  // +main overwrites a branch and :main deletes one, while ":" alone pushes the branches that both
  // sides have.
  return argument.starts_with('+') || (argument.starts_with(':') && argument != ":");
}

/// What may stand before a command's name: a variable set for it, or a word of the shell.
bool is_prefix(const std::string& word) {
  constexpr std::string_view WORDS[] = {"!", "{", "do", "elif", "else", "if", "then", "until", "while"};
  return word.find('=') != std::string::npos || contains(WORDS, word);
}

// Without a slash rfind gives npos, and adding 1 makes it 0: the whole word stays. /usr/bin/git
// gives git.
std::string program_of(const std::string& word) { return word.substr(word.rfind('/') + 1); }

/// A program that takes options of its own and then runs another one.
bool is_wrapper(const std::string& word) {
  constexpr std::string_view NAMES[] = {"command", "doas",   "env",    "exec", "flock", "ionice",  "nice",
                                        "nohup",   "setsid", "stdbuf", "sudo", "time",  "timeout", "xargs"};
  return contains(NAMES, program_of(word));
}

bool git_destroys(Words::const_iterator word, Words::const_iterator end) {
  constexpr std::string_view WITH_VALUE[] = {"-C", "-c", "--git-dir", "--namespace", "--work-tree"};
  if (program_of(*word) != "git") return false;
  // Steps over git's own options to reach the subcommand. In git -C shop push the value shop goes
  // along with -C, or it would be taken for the subcommand.
  for (++word; word != end && word->starts_with('-'); ++word) {
    if (contains(WITH_VALUE, *word) && word + 1 != end) ++word;
  }
  return word != end && *word == "push" && std::any_of(word + 1, end, destroys);
}

/// What a shell is told to run, as in `sh -c "…"`; "" for anything else.
std::string inner_script(Words::const_iterator word, Words::const_iterator end) {
  constexpr std::string_view SHELLS[] = {"ash", "bash", "dash", "ksh", "sh", "zsh"};
  if (!contains(SHELLS, program_of(*word))) return "";
  const auto is_option = [](const std::string& each) { return each.starts_with('-'); };
  // Finds the c in a group of short options as well, as in bash -lc. The script is then the first
  // word after it that is no option; if there is none, both searches stop at the end and the
  // result is "".
  const auto command = std::find_if(word + 1, end, [&](const std::string& each) {
    return is_option(each) && !each.starts_with("--") && each.find('c') != std::string::npos;
  });
  const auto script = std::find_if_not(command, end, is_option);
  return script == end ? "" : *script;
}

// Declared ahead because it and command_destroys call each other for nested shells.
bool destroys_pushed_work(std::string_view script);

bool command_destroys(const Words& words) {
  const auto program = std::ranges::find_if_not(words, is_prefix);
  // Normally only the first word after the prefixes is tried. After a wrapper every later word is
  // tried as a program, since the wrapper's own options and values cannot be told apart here: in
  // sudo -u ana git push -f the match comes at git.
  for (auto word = program; word != words.end(); ++word) {
    if (git_destroys(word, words.end()) || destroys_pushed_work(inner_script(word, words.end()))) return true;
    if (word == program && !is_wrapper(*program)) break;
  }
  return false;
}

bool destroys_pushed_work(std::string_view script) {
  // The recursion ends because an inner script is one word of its outer script and thus shorter.
  // The reader is a temporary that lives until the whole search is done, so the reference to its
  // commands holds.
  return !script.empty() && std::ranges::any_of(ShellReader(script).commands(), command_destroys);
}

/// `words` as the text spells them: where they are not found, the tool takes all quotation marks of a kind
/// for the same.
std::string as_spelled(std::string_view text, const std::string& words) {
  if (text.find(words) != text.npos) return words;
  constexpr std::pair<std::string_view, char> MARKS[] = {{"‘", '\''}, {"’", '\''}, {"“", '"'}, {"”", '"'}};
  std::vector<std::size_t> origins;  // of each byte of the plain text
  const auto plain = [&](std::string_view spelled) {
    std::string result;
    origins.clear();
    for (std::size_t i = 0; i < spelled.size();) {
      const auto mark = std::ranges::find_if(
          MARKS, [&](const auto& each) { return spelled.substr(i).starts_with(each.first); });
      const bool is_mark = mark != std::end(MARKS);
      result += is_mark ? mark->second : spelled[i];
      origins.push_back(i);
      i += is_mark ? mark->first.size() : 1;
    }
    // One entry more than there are bytes, so that a match reaching the end of the text also has
    // an end position.
    origins.push_back(spelled.size());
    return result;
  };
  // plain() refills origins on each call, so the text must come last: the positions below have to
  // be those of the text. For it’s and the words it's, origins is 0, 1, 2, 5, 6; the match of 4
  // plain bytes then covers bytes 0 to 6 of the text.
  const std::string sought = plain(words);
  const std::size_t place = plain(text).find(sought);
  if (place == std::string::npos) return words;
  const std::size_t start = origins[place];
  return std::string(text.substr(start, origins[place + sought.size()] - start));
}

/// The file's text after the edit; nothing when the tool would refuse it.
std::optional<std::string> edited(std::string text, const std::string& tool, const Value& input) {
  if (tool == "Write") {
    const Value& content = input.get("content");
    return content.is_text() ? std::optional(fold_newlines(content.text())) : std::nullopt;
  }
  // A single Edit is treated as a list of one. Each edit works on the result of those before it,
  // and one that finds nothing makes the whole result empty.
  for (const Value& edit : tool == "MultiEdit" ? input.get("edits").list() : List{input}) {
    const std::string from = as_spelled(text, fold_newlines(edit.get("old_string").text()));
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

/// Whether two versions of the words were merged and nobody has chosen between all of them yet.
bool to_be_merged(std::string_view words) {
  // Matches the marks Git leaves in a conflict, 7 or 8 characters long, at the start of a line.
  // The row of = must fill its line, so a heading underlined with 5 of them does not count.
  static const Pattern MARK_RE("^(?:<{7,8} |={7,8}$|>{7,8} )", Pattern::MULTILINE);
  return MARK_RE.contains(words);
}

// Goes by the stage of the status and not by its name, as the hub's configuration decides which
// statuses of a card type are done.
bool is_closed(const config::Config& cfg, const Value& card) {
  return cfg.status_entry(card.get("status"), trimmed_text(card.get("type"))).stage == "done";
}

std::optional<std::string> edit_refusal(const fs::path& file, const std::string& tool, const Value& input) {
  const auto hub = hubs::nearest_hub(file.parent_path());
  // Only files that already exist under the hub's cards folder are judged; writing a new card
  // passes.
  if (!hub || !is_inside(file, *hub / "cards") || !is_file(file)) return std::nullopt;
  const std::string old_text = read_text(file);
  const auto new_text = edited(old_text, tool, input);
  const auto old_front = front_matter(old_text);
  if (!old_front || !new_text) return std::nullopt;

  const auto words = request::request_section(old_text);
  // The request may be changed as long as it is still to be written or holds conflict marks.
  // Without a request section `open` is false, so an edit that adds one is compared as well.
  const bool open = words && (request::still_to_be_written(words->block) || to_be_merged(words->block));
  if (!open && request::request_changed(old_text, *new_text)) {
    return "The 📝 Request holds the manager's own words: leave it as it is, and put your restatement under "
           "🤖 Reading back.";
  }
  const auto new_front = front_matter(*new_text);
  if (!new_front) return std::nullopt;
  const auto cfg = config::load_config(*hub);
  const Value old_card = yaml_load(old_front->yaml).get("card"),
              card = yaml_load(new_front->yaml).get("card");
  // Only the step from not closed to closed is refused; a card that people have closed can still
  // be edited.
  if (!is_closed(cfg, old_card) && is_closed(cfg, card)) {
    const std::string status = playbooks::handover_status(cfg, trimmed_text(card.get("type")));
    return "Only people close cards: " + (status.empty() ? "leave the status as it is."
                                                         : "set this one to " + playbooks::_yq(status) + ".");
  }
  return std::nullopt;
}

}  // namespace

// An empty result means that there is no objection. Tools other than Bash and the three that edit
// files get it at once.
std::optional<std::string> tool_refusal(const Value& tool_call) {
  const std::string& tool = tool_call.get("tool_name").text();
  const Value& input = tool_call.get("tool_input");
  if (tool == "Bash") {
    if (!destroys_pushed_work(input.get("command").text())) return std::nullopt;
    return "Never push by force, and delete no pushed branch: that destroys what others have pushed. Pull, "
           "merge and push again.";
  }
  const std::string& file = input.get("file_path").text();
  if ((tool != "Edit" && tool != "MultiEdit" && tool != "Write") || file.empty()) return std::nullopt;
  // A relative path counts from the call's working folder; an absolute one replaces that folder,
  // as the path operator / does.
  return edit_refusal(fs::path(tool_call.get("cwd").text()) / file, tool, input);
}

}  // namespace tarnvel::cli
