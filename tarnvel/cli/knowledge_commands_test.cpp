#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/cli/cli.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/sources.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using testing::Folder;
using ::testing::HasSubstr;

/// What the command prints, then its exit code or the error that ends it.
std::string run_command(const std::vector<std::string>& words) {
  const Capture capture;
  try {
    main(words);
    return capture.text() + "0";
  } catch (const ExitRequest& request) {
    return capture.text() + (request.text.empty() ? std::to_string(request.code) : request.text);
  }
}

TEST(KnowledgeCommands, list_find_and_measure) {
  const Folder hub;
  hub.write("tarnvel.yml", "project: {id: shop}\n");
  const auto knowledge = [&](std::vector<std::string> options) {
    options.insert(options.begin(), {"--hub", hub.path().string(), "knowledge"});
    return run_command(options);
  };
  EXPECT_EQ(knowledge({}), "the hub has no knowledge sources yet\n0");
  sources::register_source(hub.path(), hub.write("cards/_files/plan.pdf", "x"), "the\nplan");
  sources::register_source(hub.path(), hub.write("cards/_files/gone.png", "x"));
  fs::remove(hub / "cards/_files/gone.png");
  EXPECT_EQ(knowledge({}),
            "pdf       cards/_files/plan.pdf  the plan  waiting\n"
            "image     cards/_files/gone.png  missing\n0");

  hub.write("docs/small.md", "## Deploy\nPush the image.\n");
  EXPECT_THAT(knowledge({"--find", "deploy"}), HasSubstr("  docs/small.md:L1-L3 · Deploy\n"));
  EXPECT_EQ(knowledge({"--budget"}), "      26      2  ok  docs/small.md\n0");
  hub.write("docs/large.md", std::string(50'000, 'x'));
  EXPECT_EQ(knowledge({"--budget"}),
            "   50000      1  ❌   docs/large.md\n      26      2  ok  docs/small.md\n1");
}

TEST(SweepCommand, only_people_may_force_it) {
  const Folder folder;
  const testing::Env registry_place("TARNVEL_REGISTRY_DIR", folder.path().string());
  const testing::Env person("CLAUDECODE", std::nullopt);
  EXPECT_THAT(run_command({"hub", "sweep"}), HasSubstr("no retention policy"));

  folder.write("shop/tarnvel.yml", "");
  const std::string path = (folder / "shop").string();
  registry::trash_hub(registry::register_hub(path));
  registry::set_retention(0);
  const std::string kept = "· kept " + path + " — not in a git work tree (untracked project — real loss)\n0";
  EXPECT_EQ(run_command({"hub", "sweep"}), kept);
  EXPECT_EQ(run_command({"hub", "sweep", "--force", "--dry-run"}),
            "would destroy " + path + " — forced: git cannot give it back\n0");
  {
    const testing::Env agent("CLAUDECODE", "1");
    EXPECT_THAT(run_command({"hub", "sweep", "--force"}), HasSubstr("only a person may run it"));
    EXPECT_EQ(run_command({"hub", "sweep"}), kept);
  }
  EXPECT_EQ(run_command({"hub", "sweep", "--force"}),
            "✔ destroyed " + path + " — forced: git cannot give it back\n0");
  EXPECT_FALSE(is_dir(path));
  EXPECT_EQ(run_command({"hub", "sweep"}), "no hub in the trash is due\n0");
}

}  // namespace
}  // namespace tarnvel::cli
