#include <gtest/gtest.h>

#include <iostream>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/threads.h"
#include "tests/support/agent.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using testing::Env;
using testing::eventually;
using testing::Folder;

/// This program again, in which `Part.Plays` starts a child and tells its id.
Child start_parent(const std::string& how) {
  RunOptions options;
  options.env = environment();
  (*options.env)["PART"] = how;
  return Child({own_program().string(), "--gtest_filter=Part.Plays"}, options);
}

TEST(Part, Plays) {
  if (env("PART").empty()) return;
  const std::vector<std::string> sleeper = {"sleep", "60"};
  RunOptions options;
  options.ends_with_us = env("PART") == "tied";
  std::optional<Child> child;
  const std::int64_t pid =
      env("PART") == "detached" ? start_detached(sleeper) : child.emplace(sleeper, options).pid();
  std::cout << "child " << pid << " of " << parent_pid() << std::endl;
  Event().wait(60);
}

std::int64_t child_of(Child& parent) {
  while (const auto line = parent.read_line()) {
    if (!line->starts_with("child ")) continue;
    EXPECT_TRUE(trim(*line).ends_with(" of " + std::to_string(own_pid()))) << *line;
    return std::stoll(line->substr(6));
  }
  return 0;
}

TEST(Child, EndsWithItsFamilyButForWhatGoesOnAlone) {
  Child parent = start_parent("child"), starter = start_parent("detached");
  const std::int64_t member = child_of(parent), loner = child_of(starter);
  ASSERT_TRUE(pid_alive(member));
  parent.end_tree();
  starter.end_tree();
  EXPECT_EQ(parent.wait(), 137);
  EXPECT_TRUE(eventually([&] { return !pid_alive(member); }));
  EXPECT_TRUE(pid_alive(loner));
  EXPECT_TRUE(run({"taskkill", "/F", "/PID", std::to_string(loner)}).ok());
}

TEST(Child, EndsWithAKilledStarterWhenItIsTiedToIt) {
  Child tying = start_parent("tied"), starter = start_parent("child");
  const std::int64_t tied = child_of(tying), other = child_of(starter);
  for (const Child* killed : {&tying, &starter}) {
    EXPECT_TRUE(run({"taskkill", "/F", "/PID", std::to_string(killed->pid())}).ok());
  }
  EXPECT_TRUE(eventually([&] { return !pid_alive(tied); }));
  EXPECT_TRUE(pid_alive(other));
}

TEST(Run, EndsAtTimeOut) {
  RunOptions options;
  options.timeout = 0.2;
  EXPECT_EQ(run({"sleep", "60"}, options).state, RunResult::State::TIMED_OUT);
}

TEST(Run, HandsOnEveryWordAsItIs) {
  const std::vector<std::string> words = {"",     "a b",    "\"", "a\\\"b\\",    "C:\\my hub\\",
                                          "a\nb", "%PATH%", "*",  "Grüße 日本 😀"};
  std::vector<std::string> argv = {"sh", "-c", "printf '%s|' \"$@\"", "sh"};
  argv.insert(argv.end(), words.begin(), words.end());
  EXPECT_EQ(run(argv).out, join(words, "|") + "|");
}

TEST(Run, StartsAScriptWhoseWordsBeginNoCommand) {
  Folder folder;
  folder.write("my tools/launch.cmd", "@sh -c \"printf '[%%s]' \\\"$@\\\"\" sh %*\r\n@exit /b 3\r\n");
  const Env path("PATH", testing::path_with(folder / "my tools"));
  const RunResult result = run({"launch", "plain", "a&b c.sln", "x | echo y", "(z)"});
  EXPECT_EQ(result.out, "[plain][a&b c.sln][x | echo y][(z)]") << result.error << result.err;
  EXPECT_EQ(result.code, 3);
  EXPECT_EQ(run({"launch", "a\nb"}).state, RunResult::State::NOT_STARTED);
}

TEST(Which, TriesTheEndingsAndNeverTheCurrentFolder) {
  Folder folder;
  folder.write("a/tool", "for another system");
  const fs::path script = folder.write("a/tool.cmd", "");
  folder.write("b/tool.exe", "");
  folder.write("here.exe", "");
  const Env path("PATH", ";\"" + (folder / "a").string() + "\";" + (folder / "b").string());
  EXPECT_EQ(which("tool"), script);
  EXPECT_EQ(which("tool.exe"), folder / "b/tool.exe");
  EXPECT_EQ(which((folder / "b/tool").string()), folder / "b/tool.exe");

  const fs::path before = fs::current_path();
  fs::current_path(folder.path());
  EXPECT_EQ(which("here"), std::nullopt);
  EXPECT_THROW(start_detached({"here"}), FileMissing);
  fs::current_path(before);
}

TEST(Environment, KnowsNoLetterCaseAndHoldsAnyText) {
  const Env word("Word", "Grüße 日本"), empty("Empty", "");
  EXPECT_EQ(env("WORD"), "Grüße 日本");
  EXPECT_EQ(environment().at("WORD"), "Grüße 日本");
  EXPECT_EQ(environment().at("EMPTY"), "");
  EXPECT_NE(system_user(), "");
}

}  // namespace
}  // namespace tarnvel
