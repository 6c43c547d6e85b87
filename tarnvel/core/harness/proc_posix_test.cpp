/*
 * Checks that an agent does not outlive a starter that is killed without a chance to clean up. The
 * second test runs this same program again with just the disabled test, which starts a shell
 * script as the agent, waits for its "ready" file and kills itself. The ids that the script wrote
 * down must then vanish, both the shell's and that of its background `sleep`.
 */
#include <gtest/gtest.h>
#include <signal.h>

#include "tarnvel/base/process.h"
#include "tarnvel/core/harness.h"
#include "tests/support/agent.h"

namespace tarnvel::harness {
namespace {

constexpr const char* FOLDER = "KILLED_STARTER";

/// Run by the test below, in a process of its own.
TEST(KilledStarter, DISABLED_starts_an_agent) {
  const fs::path folder = env(FOLDER);
  const auto agent = start(DEFAULT_ID, {.exe = folder / "agent", .cwd = folder});
  testing::eventually([&] { return fs::exists(folder / "ready"); });
  kill(static_cast<pid_t>(own_pid()), SIGKILL);
}

TEST(KilledStarter, takes_its_agent_along) {
  const testing::Folder folder;
  testing::write_program(folder / "agent",
                         "#!/bin/sh\nsleep 600 &\necho $! > tool; echo $$ > agent_pid; touch ready; wait\n");
  RunOptions options;
  options.env = environment();
  (*options.env)[FOLDER] = folder.path().string();
  const RunResult starter = run({own_program().string(), "--gtest_also_run_disabled_tests",
                                 "--gtest_filter=KilledStarter.DISABLED_starts_an_agent"},
                                options);
  // 128 + 9 = 137: the starter died of its own signal.
  EXPECT_EQ(starter.code, 128 + SIGKILL) << starter.text();
  for (const char* file : {"agent_pid", "tool"}) {
    const std::int64_t pid = std::stol(folder.read(file));
    EXPECT_TRUE(testing::eventually([&] { return !pid_alive(pid); })) << file;
  }
}

}  // namespace
}  // namespace tarnvel::harness
