/*
 * Checks the logon task commands for Linux against small scripts that play `systemctl` and
 * `loginctl`, so that the machine's own services stay out of it, and checks which lock files count
 * as a running runner.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/process.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::cli {
namespace {

using ::testing::EndsWith;
using testing::Env;
using testing::run_command;
using ::testing::StartsWith;

TEST(ServiceCommands, report_what_the_system_says_and_no_dead_runner) {
  const testing::Folder folder;
  const Env own_folder("TARNVEL_REGISTRY_DIR", folder.path().string()),
      settings("XDG_CONFIG_HOME", folder.path().string());
  const Env system("TARNVEL_TASK_PLATFORM", "linux"), path("PATH", testing::path_with(folder / "bin"));
  testing::write_program(folder / "bin" / "loginctl", "#!/bin/sh\n");
  // The script's output and exit code must both reach the report; the last 1 is the exit code of
  // the command itself.
  testing::write_program(folder / "bin" / "systemctl", "#!/bin/sh\necho No bus; exit 1\n");
  EXPECT_EQ(run_command({"runner", "install-task"}),
            "✘ systemctl --user daemon-reload failed (rc 1): No bus\n1");

  testing::write_program(folder / "bin" / "systemctl", "#!/bin/sh\n");
  EXPECT_THAT(run_command({"runner", "install-task"}),
              StartsWith("✔ systemd user unit tarnvel-runner.service enabled"));
  EXPECT_EQ(run_command({"runner", "uninstall-task"}),
            "✔ systemd user unit tarnvel-runner.service removed\n");

  // Linux hands out no pid this high, so the lock is a dead one. The second lock holds the test's
  // own pid and so belongs to a living process, which must be found beside the dead one.
  folder.write("runner-a.lock", "2147483640");
  EXPECT_THAT(run_command({"runner", "task-status"}), EndsWith("is not running either\n"));
  folder.write("runner-b.lock", std::to_string(own_pid()));
  EXPECT_THAT(run_command({"runner", "task-status"}),
              EndsWith("is running (pid " + std::to_string(own_pid()) + ")\n"));
}

}  // namespace
}  // namespace tarnvel::cli
