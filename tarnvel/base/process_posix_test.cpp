#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/process_fixture.h"
#include "tests/support/agent.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using testing::Env;
using testing::Folder;

bool ends(std::int64_t pid) {
  return testing::eventually([&] { return !pid_alive(pid); });
}

/// Seconds that `work` takes.
template <typename Work>
double timed(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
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
    EXPECT_LT(timed([&] { stubborn.end_tree(0.2); }), 30);
    EXPECT_EQ(stubborn.wait(0), 128 + SIGKILL);
  }
  EXPECT_TRUE(ends(pid));
  EXPECT_TRUE(ends(grandchild));
}

TEST(Run, KillsTheWholeFamilyAtTimeOut) {
  RunOptions options;
  RunResult result;
  std::int64_t grandchild = 0, child = 0;
  // A busy machine may need longer to start the family.
  for (options.timeout = 1; child == 0 && options.timeout < 30; options.timeout *= 2) {
    const double seconds = timed([&] {
      result = shell("trap '' TERM; (trap '' TERM; sleep 60 & echo $!; wait) & echo $!; sleep 60", options);
    });
    EXPECT_EQ(result.state, RunResult::State::TIMED_OUT);
    EXPECT_LT(seconds, 50);
    std::sscanf(result.out.c_str(), "%ld %ld", &grandchild, &child);
  }
  ASSERT_NE(child, 0) << result.out;
  EXPECT_TRUE(ends(grandchild));
  EXPECT_TRUE(ends(child));
}

TEST(Run, DoesNotWaitForWhatTheChildLeftRunning) {
  RunResult result;
  EXPECT_LT(timed([&] { result = shell("sleep 60 & echo $!"); }), 30);
  EXPECT_TRUE(result.ok());
  EXPECT_TRUE(pid_alive(std::stol(result.out)));
  kill(std::stoi(result.out), SIGKILL);
}

TEST(StartDetached, GoesOnWithoutUs) {
  Folder folder;
  start_detached({"sh", "-c", "echo $$ >pid; mv pid started; sleep 0.2; echo x >ended"}, folder.path());
  EXPECT_TRUE(testing::eventually([&] { return folder.read("ended") == "x\n"; }));
  EXPECT_TRUE(ends(std::stol(folder.read("started"))));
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

TEST(Pids, OfAnotherUserAreAliveToo) { EXPECT_TRUE(pid_alive(1)); }

}  // namespace
}  // namespace tarnvel
