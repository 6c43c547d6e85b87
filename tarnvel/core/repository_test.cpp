/*
 * Tries the path rules and the git patterns on real folders, links and a real repository. The link
 * test asks about the same paths before and after a repository appears around the hub, as that
 * moves the boundary. The last test stages a whole hub and reads from git what got through.
 */
#include "tarnvel/core/repository.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>

#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::repository {
namespace {

TEST(Repository, a_link_may_lead_anywhere_in_it_but_into_gits_own_folder) {
  SKIP_WITHOUT_LINKS();
  const testing::Folder around;
  const fs::path hub = around.write("repo/hub/tarnvel.yml", "").parent_path();
  // Link targets count from the hub: `beside` leads to `repo/docs`, and `out` to the folder around
  // the repository.
  fs::create_directory_symlink("../docs", hub / "beside");
  fs::create_directory_symlink("../.git/hooks", hub / "hooks");
  fs::create_directory_symlink("../..", hub / "out");
  EXPECT_TRUE(stays_inside(hub, hub / "cards/new.md"));
  EXPECT_FALSE(stays_inside(hub, hub / "beside/new.md"));

  // The file makes `.git` non-empty, so the boundary moves from the hub up to `repo` and `beside`
  // now lies within it.
  around.write("repo/.git/HEAD", "");
  EXPECT_TRUE(stays_inside(hub, hub / "beside/new.md"));
  EXPECT_FALSE(stays_inside(hub, hub / "hooks/pre-commit"));
  EXPECT_FALSE(stays_inside(hub, hub / "out/new.md"));
}

TEST(Repository, an_agents_sandbox_makes_none) {
  const testing::Folder around;
  const fs::path repo = around.write("repo/.git/HEAD", "").parent_path().parent_path(), hub = repo / "hub";
  // The nearer, empty `.git` must be passed over for the one in `repo`.
  fs::create_directories(hub / ".git");
  EXPECT_EQ(top_folder(hub), resolve(repo));
}

TEST(Repository, git_takes_whole_folders_without_what_is_private) {
  const testing::Folder repo;
  repo.write("a.txt", "");
  testing::make_repository(repo.path());
  for (const char* name : {"a.md", "docs/site/b.md", "docs/_kb_index.json", "site/index.html",
                           "x.secrets.env", "_x[1].md", "old.md", "Übersicht.md"})
    repo.write("hub/" + std::string(name), "");
  // With these names ignored, a plain exclusion would make git fail, so this checks that patterns
  // are used.
  repo.write(".git/info/exclude", "/hub/site\nold.md\n");
  std::vector<std::string> args = {"add", "--all", "."};
  std::ranges::copy(but_private(), std::back_inserter(args));
  for (const char* name : {"_x[1].md", "old.md", "Übersicht.md"}) args.push_back(but(name));
  EXPECT_EQ(args.back(), ":^??bersicht.md") << "half a letter cannot be told to anybody";
  testing::git(repo / "hub", args);
  // `docs/site/b.md` stays in, as only the site folder directly in the hub is left out.
  EXPECT_EQ(testing::git(repo.path(), {"diff", "--cached", "--name-only"}), "hub/a.md\nhub/docs/site/b.md");
}

}  // namespace
}  // namespace tarnvel::repository
