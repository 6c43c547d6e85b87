/*
 * Turns the words of a command line into one call of a handler, and its outcome into an exit code.
 * `main` wraps `run`, which reads the global options up to the first word. `run_command` then
 * finds the command in the tables of `FAMILIES`, checks the remaining words against its usage,
 * settles the hub and calls the handler. Usage errors are printed here and become 2, while other
 * errors leave as an `ExitRequest` with their text.
 */
#include "tarnvel/cli/cli.h"

#include <algorithm>
#include <iostream>

#include "tarnvel/base/about.h"
#include "tarnvel/base/text.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/packs.h"

namespace tarnvel::cli {

namespace {

constexpr std::string_view GLOBAL_OPTIONS = "[--hub DIR] [--project ID] [--version] [--help] [COMMAND]…";

// The result points into the family's table, not into the local span, so the tables must outlive
// the call. It is null when no name matches in full.
const Command* find_command(std::string_view name) {
  for (const auto family : FAMILIES) {
    const Commands commands = family();
    const auto found = std::ranges::find(commands, name, &Command::name);
    if (found != commands.end()) return &*found;
  }
  return nullptr;
}

/// The command and the number of its words.
std::pair<const Command*, std::size_t> named_command(const std::vector<std::string>& words) {
  // Two words are tried before one: `hub trash` is found whole, while `help hub` falls back to
  // `help` with length 1. `words` must not be empty.
  if (words.size() > 1) {
    if (const Command* command = find_command(words[0] + " " + words[1])) return {command, 2};
  }
  return {find_command(words[0]), 1};
}

/// Options after the command that aim it at a hub, where its usage has them, count like the global ones.
HubChoice choose_hub(const Arguments& global, const Arguments& own) {
  // Folder and project are settled separately, the command's own value first, so a `--hub` before
  // the command still clashes with a `--project` after it.
  HubChoice choice{own.value("--hub"), own.value("--project")};
  if (!choice.folder) choice.folder = global.value("--hub");
  if (!choice.project) choice.project = global.value("--project");
  if (choice.folder && choice.project) throw UsageError("--hub and --project cannot be used together");
  return choice;
}

/// Whether the word begins the names of several commands.
bool is_family(const std::string& word) {
  return std::ranges::any_of(FAMILIES, [&](const auto commands) {
    return std::ranges::any_of(commands(), [&](const Command& c) { return c.name.starts_with(word + " "); });
  });
}

/// The words that name no command: two when the first is that of a family.
std::string unknown_name(const std::vector<std::string>& words) {
  return is_family(words[0]) && words.size() > 1 ? words[0] + " " + words[1] : words[0];
}

bool asks_for_help(const std::string& word) { return word == "--help" || word == "-h"; }

int usage_error(const UsageError& error, std::string_view usage) {
  std::cerr << error.what() << "\nusage: dovrask " << usage << "\n";
  return 2;
}

int run_command(std::vector<std::string> words, const Arguments& global) {
  // Help is meant when the last word directly follows the name: `hub trash --help` has a name of 2
  // words out of 3, and `hub -h` passes too, as an unknown name counts as 1. After further words,
  // `--help` is left to the command's own usage check.
  const bool asks = asks_for_help(words.back()) && named_command(words).second == words.size() - 1;
  if (asks) words.pop_back();
  if (asks || (words.size() == 1 && !find_command(words[0]) && is_family(words[0]))) {
    words.insert(words.begin(), "help");
  }
  const auto [command, length] = named_command(words);
  if (!command) {
    std::cerr << "unknown command '" << unknown_name(words) << "' — see `dovrask help`\n";
    return 2;
  }
  try {
    Arguments own(command->usage, std::span(words).subspan(length));
    // `own` has to be read here, before the next line moves it into the call.
    HubChoice choice = choose_hub(global, own);
    return command->run(Call(std::move(own), std::move(choice)));
  } catch (const UsageError& error) {
    return usage_error(error, trim_right(std::string(command->name) + " " + std::string(command->usage)));
  }
}

int run(std::vector<std::string> words) {
  // The global usage lists `--help` but not `-h`, which would be refused as unknown.
  if (words.size() == 1 && asks_for_help(words[0])) words[0] = "--help";
  try {
    const Arguments global(GLOBAL_OPTIONS, words, Arguments::Order::OPTIONS_FIRST);
    if (global.has("--version")) {
      std::cout << "dovrask " << ENGINE_VERSION << "\n";
      return 0;
    }
    const bool help = global.has("--help") || global.words().empty();
    return run_command(help ? std::vector<std::string>{"help"} : global.words(), global);
  } catch (const UsageError& error) {
    return usage_error(error, GLOBAL_OPTIONS);
  }
}

}  // namespace

int main(const std::vector<std::string>& words) {
  int code = 0;
  try {
    code = run(words);
  } catch (const packs::UnknownPack& error) {
    throw ExitRequest(error.advice());
  } catch (const Error& error) {
    throw ExitRequest(error.message());
  }
  if (code != 0) throw ExitRequest(code);
  return 0;
}

}  // namespace tarnvel::cli
