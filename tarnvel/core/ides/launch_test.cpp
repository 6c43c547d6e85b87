/*
 * Checks `launch` with launchers declared through `TARNVEL_IDES`, from the three kinds of failure
 * to a script that records what it was given.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/ides/discovery.h"
#include "tests/support/agent.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::ides {
namespace {

using tarnvel::testing::Env;
using tarnvel::testing::Folder;
using ::testing::StartsWith;

TEST(Launch, TellsWhyNothingWasOpened) {
  const Env declared("TARNVEL_IDES", R"({"vscode": "/no/such/launcher"})");
  EXPECT_EQ(launch("VSCode", "x").note,
            "unknown IDE 'VSCode' — this engine offers: vscode, cursor, windsurf, rider, intellij, pycharm");
  EXPECT_EQ(launch("rider", "x").note,
            "Rider is not on this machine (not on PATH, not in its standard folder)");
  // A declared path is not checked beforehand, so a missing launcher only shows when it is
  // started.
  const Launch failed = launch("vscode", "x");
  EXPECT_FALSE(failed.opened);
  EXPECT_THAT(failed.note, StartsWith("could not launch VS Code — "));
}

TEST(Launch, OpensTheTargetAndGoesOn) {
  const Folder folder;
  // The arguments are written to one file, which is then renamed, so the `.done` file is complete
  // as soon as it appears. The sleep keeps the launcher running for a while after that.
  const fs::path launcher = testing::write_program(folder / "my launcher",
                                                   "#!/bin/sh\n"
                                                   "printf '%s|' \"$@\" > \"$0.args\"\n"
                                                   "mv \"$0.args\" \"$0.done\"\n"
                                                   "exec sleep 5\n");
  const Env declared("TARNVEL_IDES", json_line(Map{{"rider", launcher.string()}}));
  const Launch opened = launch("rider", "/hubs/my shop/a&b $HOME.sln");
  EXPECT_TRUE(opened.opened);
  EXPECT_EQ(opened.note, "opened in Rider");
  EXPECT_TRUE(testing::eventually([&] { return fs::exists(folder / "my launcher.done"); }));
  // One bar at the end shows a single argument, with its blanks, & and $HOME untouched.
  EXPECT_EQ(folder.read("my launcher.done"), "/hubs/my shop/a&b $HOME.sln|");
}

}  // namespace
}  // namespace tarnvel::ides
