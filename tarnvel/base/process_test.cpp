#include "tarnvel/base/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/threads.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using testing::Env;
using testing::Folder;

RunResult shell(const std::string& script, RunOptions options = {}) {
  return run({"sh", "-c", script}, options);
}

bool ends_within(double seconds, std::int64_t pid) {
  for (; pid_alive(pid) && seconds > 0; seconds -= 0.01) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return !pid_alive(pid);
}

/// Seconds that `work` takes.
template <typename Work>
double timed(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

TEST(Run, GivesStatusAndBothOutputsAsTheyAre) {
  const RunResult result = shell("printf 'a\\000b\\r\\n'; echo oops >&2; exit 3");
  EXPECT_TRUE(result.ran());
  EXPECT_FALSE(result.ok());
  EXPECT_EQ(result.code, 3);
  EXPECT_EQ(result.out, std::string("a\0b\r\n", 5));
  EXPECT_EQ(result.err, "oops\n");
  EXPECT_EQ(shell("kill -KILL $$").code, 128 + SIGKILL);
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

TEST(Run, KillsTheWholeFamilyAtTimeOut) {
  RunOptions options;
  options.timeout = 0.5;
  RunResult result;
  const double seconds = timed([&] {
    result = shell("trap '' TERM; (trap '' TERM; sleep 60 & echo $!; wait) & sleep 0.2; echo $!; sleep 60",
                   options);
  });
  EXPECT_EQ(result.state, RunResult::State::TIMED_OUT);
  EXPECT_LT(seconds, 5);
  std::int64_t grandchild = 0, child = 0;
  ASSERT_EQ(std::sscanf(result.out.c_str(), "%ld %ld", &grandchild, &child), 2) << result.out;
  EXPECT_TRUE(ends_within(5, grandchild));
  EXPECT_TRUE(ends_within(5, child));
}

TEST(Run, DoesNotWaitForWhatTheChildLeftRunning) {
  RunResult result;
  EXPECT_LT(timed([&] { result = shell("sleep 60 & echo $!"); }), 10);
  EXPECT_TRUE(result.ok());
  EXPECT_TRUE(pid_alive(std::stol(result.out)));
  kill(std::stoi(result.out), SIGKILL);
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
  EXPECT_EQ(run({"sh", "-c", "pwd; echo \"$WORD$HOME\""}, options).out, folder.path().string() + "\na=b c\n");
}

TEST(Run, ChildrenHaveNoTerminalNoInputAndNothingElseOfOurs) {
  const int inherited = open("/dev/null", O_RDONLY);
  // Session and process group are its own; the standard streams are all it has open.
  const RunResult result = shell(
      "read -r pid name state parent group session rest </proc/$$/stat;"
      "[ $group = $$ ] && [ $session = $$ ] && echo own; cat; ls /proc/$$/fd | tr '\\n' ' '; kill -PIPE $$");
  close(inherited);
  EXPECT_EQ(result.out, "own\n0 1 2 ");
  EXPECT_EQ(result.code, 128 + SIGPIPE) << "ignored signals must not be handed on";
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

TEST(Child, EndsItsFamilyPolitelyThenForGood) {
  Child polite({"sh", "-c", "trap 'echo cleaned; exit 9' TERM; echo ready; while :; do sleep 0.05; done"});
  ASSERT_EQ(polite.read_line(), "ready");
  polite.end_tree(10);
  EXPECT_EQ(polite.read_line(), "cleaned");
  EXPECT_EQ(polite.wait(), 9);

  std::int64_t pid = 0, grandchild = 0;
  {
    Child stubborn({"sh", "-c", "trap '' TERM; sleep 60 & echo $!; while :; do sleep 0.05; done"});
    pid = stubborn.pid();
    grandchild = std::stol(stubborn.read_line().value());
    EXPECT_LT(timed([&] { stubborn.end_tree(0.2); }), 5);
    EXPECT_EQ(stubborn.wait(0), 128 + SIGKILL);
  }
  EXPECT_TRUE(ends_within(5, pid));
  EXPECT_TRUE(ends_within(5, grandchild));
}

TEST(StartDetached, GoesOnWithoutUs) {
  Folder folder;
  start_detached({"sh", "-c", "echo $$ >pid; mv pid started; sleep 0.2; echo x >ended"}, folder.path());
  for (int i = 0; i < 500 && folder.read("ended").empty(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(folder.read("ended"), "x\n");
  EXPECT_TRUE(ends_within(5, std::stol(folder.read("started"))));
  EXPECT_THROW(start_detached({"no-such-program"}), FileMissing);
}

TEST(Which, FindsWhatTheSystemWouldRun) {
  Folder folder;
  folder.write("a/tool", "no permission to run it");
  const auto tool = folder.write("b/tool", "#!/bin/sh\n");
  chmod(tool.c_str(), 0755);
  std::filesystem::create_directories(folder / "a/folder");
  const Env path("PATH", (folder / "a").string() + ":" + (folder / "b").string());
  EXPECT_EQ(which("tool"), tool);
  EXPECT_EQ(which(tool.string()), tool);
  EXPECT_EQ(which("folder"), std::nullopt);
  EXPECT_EQ(which("missing"), std::nullopt);
  EXPECT_EQ(which(""), std::nullopt);
}

TEST(Pids, AreAliveUntilTheyEnd) {
  EXPECT_TRUE(pid_alive(getpid()));
  EXPECT_TRUE(pid_alive(1));
  for (const std::int64_t pid : {std::int64_t{0}, std::int64_t{-1}, std::int64_t{1} << 40}) {
    EXPECT_FALSE(pid_alive(pid)) << pid;
  }
  const pid_t child = fork();
  if (child == 0) _exit(0);
  siginfo_t info;
  waitid(P_PID, static_cast<id_t>(child), &info, WEXITED | WNOWAIT);
  EXPECT_FALSE(pid_alive(child)) << "a zombie";
  waitpid(child, nullptr, 0);
}

TEST(Pids, AReusedOneIsNotFromAnOlderFile) {
  Folder folder;
  const auto file = folder.write("lock", "1");
  EXPECT_TRUE(pid_is_from(getpid(), file));
  EXPECT_FALSE(pid_is_from(getpid(), folder / "missing"));
  std::filesystem::last_write_time(file,
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  EXPECT_FALSE(pid_is_from(getpid(), file));
  EXPECT_TRUE(pid_is_from(getpid(), "/proc/self/stat"));
}

TEST(OwnProgram, IsTheRunningFile) { EXPECT_EQ(own_program().filename(), "process_test"); }

}  // namespace
}  // namespace tarnvel
