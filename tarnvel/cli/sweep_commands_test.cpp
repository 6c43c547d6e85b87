/*
 * Follows one hub from registration through the trash to its destruction, and checks at each stage
 * what a person and an agent are allowed to do. The steps share one folder and must stay in order:
 * the forced sweep near the end removes the hub that the earlier expectations are about.
 */
#include <gmock/gmock.h>

#include "tarnvel/core/registry.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using testing::Folder;
using ::testing::HasSubstr;
using testing::run_command;

TEST(SweepCommand, only_people_may_destroy) {
  const Folder folder;
  // Keeps the registry inside the test's own folder, so the sweeps work on this hub and not on
  // those of the user.
  const testing::Env registry_place("TARNVEL_REGISTRY_DIR", folder.path().string());
  // Unset, so that the test acts as a person even when an agent started it.
  const testing::Env person("CLAUDECODE", std::nullopt);
  EXPECT_THAT(run_command({"hub", "sweep"}), HasSubstr("no retention policy"));

  folder.write("shop/tarnvel.yml", "");
  const std::string path = (folder / "shop").string();
  registry::trash_hub(registry::register_hub(path));
  // With 0 days the hub is due at once, and the test need not wait.
  registry::set_retention(0);
  const std::string kept = "· kept " + path + " — not in a git work tree (untracked project — real loss)\n";
  EXPECT_EQ(run_command({"hub", "sweep"}), kept);
  EXPECT_EQ(run_command({"hub", "sweep", "--force", "--dry-run"}),
            "would destroy " + path + " — forced: git cannot give it back\n");
  {
    const testing::Env agent("CLAUDECODE", "1");
    EXPECT_THAT(run_command({"hub", "sweep", "--force"}), HasSubstr("only a person may run it"));
    EXPECT_THAT(run_command({"hub", "sweep"}), HasSubstr("only a person may run it"));
    EXPECT_EQ(run_command({"hub", "sweep", "--dry-run"}), kept);
  }
  EXPECT_EQ(run_command({"hub", "sweep", "--force"}),
            "✔ destroyed " + path + " — forced: git cannot give it back\n");
  EXPECT_FALSE(is_dir(path));
  EXPECT_EQ(run_command({"hub", "sweep"}), "no hub in the trash is due\n");
}

}  // namespace
}  // namespace tarnvel::cli
