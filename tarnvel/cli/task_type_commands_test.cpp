/*
 * Takes one hub through listing, adding, renaming and removing a type, each step starting from
 * what the last one left. The single card has a type that the hub does not list, which shows how
 * such types are counted and taken up.
 */
#include <gmock/gmock.h>

#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using ::testing::HasSubstr;

TEST(TaskTypeCommands, list_and_change_the_types) {
  const testing::Folder hub;
  const testing::Env actor("TARNVEL_ACTOR", "ana");
  hub.write("tarnvel.yml", "");
  hub.write("cards/a/K-1.md", "---\ncard:\n  key: K-1\n  issueType: bug\n---\n");
  const auto task_types = [&](std::vector<std::string> words) {
    words.insert(words.begin(), "task-types");
    return testing::run_command(words, hub.path());
  };
  EXPECT_EQ(task_types({}), "Task      0  default\nbug       1  not listed\n");
  // Names are matched without regard to case: task is the Task already there.
  EXPECT_EQ(task_types({"add", "task"}), "· nothing to change: Task\n");
  // Puts the card's type on the list, so that the rename below finds it and moves K-1 along.
  task_types({"add", "Bug"});
  EXPECT_EQ(task_types({"rename", "bug", "Fault"}), "✔ Task, Fault\nchanged cards: K-1\n");
  EXPECT_THAT(hub.read("cards/a/K-1.md"), HasSubstr("bug → Fault by ana (command line)_\n"));
  EXPECT_EQ(task_types({}), "Task       0  default\nFault      1\n");
  // Without --to the removal is refused, as K-1 would be left without a listed type.
  EXPECT_THAT(task_types({"remove", "fault"}), HasSubstr("1task type 'Fault' is on 1 card — pick"));
  EXPECT_EQ(task_types({"remove", "fault", "--to", "task"}), "✔ Task\nchanged cards: K-1\n");
}

}  // namespace
}  // namespace tarnvel::cli
