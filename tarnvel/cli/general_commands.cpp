/*
 * Prints the help texts and the user's handle. `help` draws on the tables of `FAMILIES` through
 * `listed_commands`, so a new command shows up by its table row alone. Without words it prints the
 * overview, with words the usage of the commands that they match.
 */
#include <algorithm>
#include <iostream>

#include "tarnvel/base/text.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/identity.h"

namespace tarnvel::cli {

namespace {

std::vector<Command> listed_commands() {
  std::vector<Command> listed;
  for (const auto family : FAMILIES) {
    std::ranges::copy_if(family(), std::back_inserter(listed),
                         [](const Command& c) { return !c.help.empty(); });
  }
  return listed;
}

void print_overview() {
  std::cout << "usage: dovrask [--hub DIR | --project ID] COMMAND …\n\n";
  std::size_t width = 0;
  // The longest name sets the width of the column, so the list is run through once before anything
  // is printed.
  for (const Command& command : listed_commands()) width = std::max(width, command.name.size());
  for (const Command& command : listed_commands()) {
    std::cout << "  " << pad_right(command.name, width) << "  " << command.help << "\n";
  }
  std::cout << "\nThe hub is the one around the working folder, unless --hub or --project names another.\n"
               "`dovrask help COMMAND` shows what a command takes.\n";
}

int help(const Call& call) {
  if (call.words().empty()) {
    print_overview();
    return 0;
  }
  const std::string topic = join(call.words(), " ");
  bool found = false;
  for (const Command& command : listed_commands()) {
    // The added space limits the match to whole words: `hub` takes in `hub trash`, but would not
    // take in a name such as `hubs`.
    if (command.name != topic && !command.name.starts_with(topic + " ")) continue;
    std::cout << trim_right("dovrask " + std::string(command.name) + " " + std::string(command.usage))
              << "\n    " << command.help << "\n";
    found = true;
  }
  // `run_command` in cli.cpp catches this, prints the usage of `help` below the message and
  // returns 2.
  if (!found) throw UsageError("unknown command '" + topic + "'");
  return 0;
}

int whoami(const Call& call) {
  std::cout << identity::actor(call.hub()) << "\n";
  return 0;
}

constexpr Command COMMANDS[] = {
    {"help", "[COMMAND]…", "show the commands, or what one of them takes", help},
    {"whoami", "", "show your handle, as cards and logs name you", whoami},
};

}  // namespace

Commands general_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
