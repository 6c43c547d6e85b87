/*
 * Packs are tested from both sides: a newly made one is checked through the commands, and the
 * built-in ones are loaded through the configuration of a hub that pins them.
 */
#include <gmock/gmock.h>

#include "tarnvel/core/config.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using testing::Folder;
using testing::run_command;

TEST(PackCommands, NewPackIsReadyToBeChecked) {
  const Folder folder;
  const std::string file = (folder / "ops/1/pack.yml").string();
  const std::vector<std::string> make = {
      "pack", "new", "ops", "--dir", folder.path().string(), "--name=Month end"};
  // The printed path is the very file that the next command checks, so the output of one can be
  // fed to the other.
  EXPECT_EQ(run_command(make), file + "\n");
  EXPECT_EQ(run_command({"pack", "validate", file}), "✔ ops@1 — Month end\n");
  // Making the same pack again must be refused and not overwrite the file. The leading 1 is the
  // exit status.
  EXPECT_THAT(run_command(make), ::testing::StartsWith("1" + file + " already exists"));
  EXPECT_EQ(run_command({"pack", "validate", "software@1"}), "✔ software@1 — Software product\n");
  // The mistyped suffix brings the plain notice first, and then the error about a bad reference.
  EXPECT_EQ(run_command({"pack", "validate", "ops/1/pack.yaml"}),
            "there is no file or folder ops/1/pack.yaml\n"
            "1invalid pack reference 'ops/1/pack.yaml' (expected <id> or <id>@<version>)");
}

TEST(PackCommands, HubsPinnedToTheBuiltInPacksLoad) {
  const Folder hub;
  // Each call overwrites the same configuration file, so the second pack replaces the first.
  const auto load = [&](const std::string& pack) {
    hub.write("tarnvel.yml", "project: { id: shop, name: Shop }\npack: " + pack + "\n");
    return config::load_config(hub.path());
  };
  const config::Config software = load("software@1");
  EXPECT_THAT(software.warnings, ::testing::IsEmpty());
  // Status names are looked up in lower case. "in review" here and "to test" in the other pack
  // both lead to the lane `totest`, though the packs use different words.
  EXPECT_EQ(software.status_lookup.at("in review"), "totest");
  EXPECT_TRUE(software.unscheduled_types.contains("spike"));
  EXPECT_EQ(software.priorities.front(), "Urgent");
  EXPECT_EQ(software.tier_label("story"), "Story");

  const config::Config checklist = load("checklist@1");
  EXPECT_THAT(checklist.warnings, ::testing::IsEmpty());
  EXPECT_EQ(checklist.scheduling, "none");
  EXPECT_EQ(checklist.status_lookup.at("to test"), "totest");
  EXPECT_EQ(checklist.hierarchy_leaf, "step");
  EXPECT_EQ(checklist.tier_label("epic"), "Area");
}

}  // namespace
}  // namespace tarnvel::cli
