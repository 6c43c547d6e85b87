#include "tarnvel/engine.h"

#include <gmock/gmock.h>

#include "tests/support/folder.h"

namespace tarnvel::engine {
namespace {

using tarnvel::testing::Folder;
using tarnvel::testing::git;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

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
  EXPECT_EQ(git(hub.path(), {"status", "--porcelain"}), "");

  hub.write("tarnvel.yml", "sections: x");
  EXPECT_THAT(build(cfg).warnings, ElementsAre(HasSubstr("Accepted"), HasSubstr("sections must be")));
}

}  // namespace
}  // namespace tarnvel::engine
