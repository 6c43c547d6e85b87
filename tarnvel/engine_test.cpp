#include "tarnvel/engine.h"

#include <gmock/gmock.h>

#include <map>

#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::engine {
namespace {

using tarnvel::testing::Folder;
using tarnvel::testing::git;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

TEST(Build, IndexesTheDocsOutsideGit) {
  const Folder hub;
  hub.write("tarnvel.yml", "");
  hub.write("docs/plan.md", "# Plan\n\n## Shipping\n");
  hub.write("cards/a/x.md", "---\ncard: [\n---\n");
  hub.write_card("a/y.md", "key: K-1, status: Accepted");
  tarnvel::testing::make_repository(hub.path());
  const config::Config cfg = config::load_config(hub.path());

  const BuildResult built = build(cfg);
  EXPECT_THAT(built.warnings, ElementsAre(HasSubstr("no status 'Accepted'")));
  ASSERT_EQ(built.skipped.size(), 1U);
  EXPECT_EQ(built.skipped[0].path, "cards/a/x.md");
  EXPECT_THAT(hub.read("docs/_kb_index.json"), HasSubstr("Shipping"));
  EXPECT_EQ(git(hub.path(), {"status", "--porcelain", "--", ":!cards"}), "");

  hub.write("tarnvel.yml", "sections: x");
  EXPECT_THAT(build(cfg).warnings, ElementsAre(HasSubstr("Accepted"), HasSubstr("sections must be")));
}

TEST(Build, PagesNameAStoryAsItIsCalledNow) {
  const Folder hub;
  hub.write("tarnvel.yml", "");
  hub.write_card("a/pay/s.md", "key: S-1, type: story, task: Paying");
  hub.write_card("a/pay/x.md", "key: K-1, task: Form, story: Wallet, parent: S-1");
  build(config::load_config(hub.path()));
  EXPECT_THAT(hub.read("cards/a/_dashboard.md"), AllOf(HasSubstr("| Paying |"), Not(HasSubstr("Wallet"))));
}

TEST(Build, TellsNothingOfCardsThatALinkBringsIn) {
  SKIP_WITHOUT_LINKS();
  const Folder other, hub;
  other.write_card("a/x.md", "key: X-1, task: Private");
  hub.write("tarnvel.yml", "sections: [{name: listed}]");
  hub.write_card("b/y.md", "key: K-1, task: Ours");
  for (const char* name : {"Notes", "listed"})
    fs::create_directory_symlink(other / "cards/a", hub / "cards" / name);
  fs::create_symlink(other / "cards/a/x.md", hub / "cards/b/x.md");
  const auto built = build(config::load_config(hub.path()));
  EXPECT_THAT(built.warnings, Contains(HasSubstr("cards/Notes/x.md and 1 more: left out of the site")));
  const std::string page = hub.read("cards/index.md");
  EXPECT_THAT(page, AllOf(HasSubstr("(listed/x.md "), HasSubstr("(b/y.md ")));
  EXPECT_THAT(page, AllOf(Not(HasSubstr("Notes")), Not(HasSubstr("(b/x.md "))));
}

std::map<fs::path, fs::file_time_type> file_times(const Folder& hub) {
  std::map<fs::path, fs::file_time_type> times;
  for (const auto& entry : fs::recursive_directory_iterator(hub.path())) {
    if (entry.is_regular_file()) times[entry.path()] = entry.last_write_time();
  }
  return times;
}

TEST(Build, WritesOnlyWhatHasChanged) {
  const Folder hub;
  hub.write("tarnvel.yml", "");
  hub.write("docs/plan.md", "# Plan\n");
  hub.write_card("a/x.md", "key: K-1, task: Form");
  hub.write_card("b/y.md", "key: K-2");
  const config::Config cfg = config::load_config(hub.path());
  EXPECT_EQ(build(cfg).written, 6);

  // The index does not trust a document that is only moments older than itself.
  bool at_rest = false;
  for (int round = 0; round < 1000 && !at_rest; ++round) {
    const auto before = file_times(hub);
    ASSERT_EQ(build(cfg).written, 0);
    at_rest = file_times(hub) == before;
  }
  EXPECT_TRUE(at_rest);

  hub.write_card("a/x.md", "key: K-1, task: Longer form");
  hub.write("docs/plan.md", "# Later plan\n");
  EXPECT_EQ(build(cfg).written, 2);
  EXPECT_THAT(hub.read("cards/a/_dashboard.md"), HasSubstr("Longer form"));
  EXPECT_THAT(hub.read("docs/_kb_index.json"), HasSubstr("Later plan"));
}

TEST(Build, LeavesAHandWrittenPageAlone) {
  const Folder hub;
  hub.write("tarnvel.yml", "");
  hub.write("cards/index.md", "# Our own\n");
  hub.write("cards/flow.md", "");
  const BuildResult built = build(config::load_config(hub.path()));
  EXPECT_THAT(built.warnings, ElementsAre("cards/index.md is hand-written — not replaced"));
  EXPECT_EQ(hub.read("cards/index.md"), "# Our own\n");
  EXPECT_THAT(hub.read("cards/flow.md"), HasSubstr("Flow intelligence"));
}

TEST(Build, WritesNothingThroughALinkOutOfTheHub) {
  SKIP_WITHOUT_LINKS();
  const Folder hub, elsewhere;
  hub.write("tarnvel.yml", "");
  hub.write("cards/about.md", "");
  elsewhere.write("_progress.md", "");
  fs::create_directory_symlink(elsewhere.path(), hub / "cards/a");
  EXPECT_THAT(build(config::load_config(hub.path())).warnings,
              ElementsAre(HasSubstr("cards/a/_dashboard.md")));
  EXPECT_THAT(list_names(elsewhere.path()), ElementsAre("_progress.md"));
}

TEST(Build, MakesOnlyThePagesThatTheHubWants) {
  const Folder hub;
  hub.write("tarnvel.yml", "");
  hub.write("cards/a/_progress.md", "");
  config::Config cfg = config::load_config(hub.path());
  cfg.scheduling = "none";
  cfg.flow_metrics = false;
  EXPECT_EQ(build(cfg).written, 2);
  EXPECT_THAT(list_names(hub / "cards"), ElementsAre("a", "index.md"));
}

}  // namespace
}  // namespace tarnvel::engine
