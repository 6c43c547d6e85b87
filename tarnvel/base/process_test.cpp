#include "tarnvel/base/process_fixture.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/threads.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel {
namespace {

using testing::Folder;

TEST(Run, GivesStatusAndBothOutputsAsTheyAre) {
  const RunResult result = shell("printf 'a\\000b\\r\\n'; echo oops >&2; exit 3");
  EXPECT_TRUE(result.ran());
  EXPECT_FALSE(result.ok());
  EXPECT_EQ(result.code, 3);
  EXPECT_EQ(result.out, std::string("a\0b\r\n", 5));
  EXPECT_EQ(result.err, "oops\n");
  EXPECT_EQ(shell("kill -KILL $$").code, 128 + 9);
}

TEST(Run, FeedsAChildThatFloodsBothPipesFirst) {
  RunOptions options;
  options.input.assign(3'000'000, 'x');
  options.timeout = 60;
  const RunResult result = shell("head -c 3000000 /dev/zero; head -c 3000000 /dev/zero >&2; wc -c", options);
  ASSERT_TRUE(result.ok());
  EXPECT_EQ(result.out.substr(3'000'000), "3000000\n");
  EXPECT_EQ(result.err.size(), 3'000'000u);
}

TEST(Run, IsContentWithAChildThatDoesNotReadItsInput) {
  RunOptions options;
  options.input.assign(3'000'000, 'x');
  EXPECT_EQ(shell("exit 4", options).code, 4);
  EXPECT_EQ(shell("exec <&-; sleep 0.1; exit 5", options).code, 5);
}

TEST(Run, TellsWhyNothingStarted) {
  Folder folder;
  const std::string gone = (folder / "gone").string();
  RunOptions in_gone;
  in_gone.cwd = gone;
  const struct {
    std::vector<std::string> argv;
    RunOptions options;
    std::string error;
  } cases[] = {
      {{"no-such-program"}, {}, "No such file or directory: no-such-program"},
      {{"true"}, in_gone, "No such file or directory: " + gone},
      {{"/"}, {}, "Permission denied: /"},
      {{}, {}, "no program to start"},
      {{"true", std::string("a\0b", 3)}, {}, "an argument holds a NUL character: true"},
  };
  for (const auto& c : cases) {
    const RunResult result = run(c.argv, c.options);
    EXPECT_EQ(result.state, RunResult::State::NOT_STARTED);
    EXPECT_EQ(result.error, c.error);
  }
}

TEST(Run, GivesTheChildAFolderAndAnEnvironment) {
  Folder folder;
  RunOptions options;
  options.cwd = folder.path();
  options.env = Environment{{"PATH", env("PATH")}, {"WORD", "a=b c"}};
  EXPECT_EQ(run({"sh", "-c", "pwd; echo \"$WORD$HOME\""}, options).out,
            testing::script_path(folder.path()) + "\na=b c\n");
}

TEST(Run, ManyAtOnceDoNotHoldEachOthersPipesOpen) {
  std::atomic<int> good = 0;
  parallel_for(100, [&](std::size_t i) {
    RunOptions options;
    options.input = std::to_string(i);
    options.timeout = 30;
    const RunResult result = run({"cat"}, options);
    if (result.ok() && result.out == options.input) ++good;
  });
  EXPECT_EQ(good, 100);
}

TEST(Child, TalksLineByLine) {
  Child child(
      {"sh", "-c", "while read -r line; do echo \"<$line>\"; done; echo bye >&2; printf end; exit 7"});
  for (int i = 0; i < 100; ++i) {
    ASSERT_TRUE(child.write_line("line " + std::to_string(i)));
    ASSERT_EQ(child.read_line(), "<line " + std::to_string(i) + ">");
  }
  EXPECT_FALSE(child.wait(0));
  child.close_input();
  EXPECT_FALSE(child.write_line("late"));
  EXPECT_EQ(child.read_line(), "end");
  EXPECT_EQ(child.read_line(), std::nullopt);
  EXPECT_EQ(child.wait(), 7);
  EXPECT_EQ(child.error_output(), "bye\n");
}

TEST(Child, NeverWaitsForUsToRead) {
  Child child({"sh", "-c", "yes | head -n 1000000 >&2; yes | head -n 1000000"}, {}, true);
  EXPECT_EQ(child.wait(60), 0);
  int lines = 0;
  while (child.read_line()) ++lines;
  EXPECT_EQ(lines, 2'000'000);
}

TEST(Child, GivesUpOnOneThatDoesNotRead) {
  Child child({"sleep", "60"});
  EXPECT_FALSE(child.write_line(std::string(1'000'000, 'x'), 0.2));
  EXPECT_FALSE(child.write_line("after half a line nothing may follow", 0.2));
}

TEST(Pids, AreAliveUntilTheyEnd) {
  EXPECT_TRUE(pid_alive(own_pid()));
  for (const std::int64_t pid : {std::int64_t{0}, std::int64_t{-1}, std::int64_t{1} << 40}) {
    EXPECT_FALSE(pid_alive(pid)) << pid;
  }
  Child child({"cat"});
  EXPECT_TRUE(pid_alive(child.pid()));
  child.close_input();
  child.wait();
  EXPECT_FALSE(pid_alive(child.pid())) << "ended, though its id is still kept";
}

TEST(Pids, AReusedOneIsNotFromAnOlderFile) {
  Folder folder;
  const auto file = folder.write("lock", "1");
  EXPECT_TRUE(pid_is_from(own_pid(), file));
  EXPECT_FALSE(pid_is_from(own_pid(), folder / "missing"));
  std::filesystem::last_write_time(file,
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  EXPECT_FALSE(pid_is_from(own_pid(), file));
  EXPECT_TRUE(pid_is_from(own_pid(), folder.write("lock", "2")));
}

TEST(OwnProgram, IsTheRunningFile) { EXPECT_EQ(own_program().stem(), "process_test"); }

}  // namespace
}  // namespace tarnvel
