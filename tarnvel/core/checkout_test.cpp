/*
 * Runs the checkout functions against real repositories in a temporary folder. The fixture makes a
 * work tree with a `hub` folder and a bare `origin.git` beside it, not yet connected; the tests
 * then push, rename, detach, merge or damage as they need. Most questions are asked from `hub`,
 * below the top of the repository. Steps within a test build on each other, so their order
 * matters.
 */
#include "tarnvel/core/checkout.h"

#include <gmock/gmock.h>

#include "tarnvel/core/identity.h"
#include "tests/support/folder.h"

namespace tarnvel::checkout {
namespace {

using ::testing::ElementsAre;
using testing::git;
using ::testing::HasSubstr;
using ::testing::UnorderedElementsAre;

class Checkout : public ::testing::Test {
 protected:
  Checkout() {
    folder.write("repo/hub/a.md", "a\n");
    testing::make_repository(repo);
    git(folder.path(), {"init", "-q", "--bare", "-b", "main", "origin.git"});
  }
  std::string commit(const fs::path& clone, const std::string& subject) const {
    // Empty commits need no file to change, and so they touch no path, which the check with "a.md"
    // relies on.
    git(clone, {"commit", "-q", "--allow-empty", "-m", subject});
    return git(clone, {"rev-parse", "HEAD"});
  }

  testing::Folder folder;
  const fs::path repo = folder / "repo", hub = repo / "hub";
};

TEST_F(Checkout, knows_its_branch_and_the_one_that_others_look_at) {
  EXPECT_EQ(branch(hub), "main");
  EXPECT_EQ(usual_branch(hub), "") << "nobody has anything yet";
  git(repo, {"remote", "add", "origin", "../origin.git"});
  git(repo, {"push", "-q", "-u", "origin", "main"});
  git(repo, {"switch", "-q", "-c", "cache"});
  // Only "main" has been pushed, so it is the single candidate and the remote need not be asked.
  EXPECT_EQ(usual_branch(hub), "main");
  EXPECT_FALSE(has_upstream(hub));
  git(repo, {"push", "-q", "-u", "origin", "cache"});
  EXPECT_TRUE(has_upstream(hub));
  EXPECT_EQ(usual_branch(hub), "main") << "the remote was asked";
  // With the remote moved away, the right answer can only come from what the clone has stored.
  fs::rename(folder / "origin.git", folder / "gone.git");
  EXPECT_EQ(usual_branch(hub), "main") << "and git remembers";

  fs::rename(folder / "gone.git", folder / "origin.git");
  git(folder / "origin.git", {"branch", "-m", "main", "trunk"});
  // Pruning removes the clone's "origin/main". If its stored link still names that branch,
  // `usual_branch` has to ask the remote again.
  git(repo, {"fetch", "-q", "--prune"});
  EXPECT_EQ(usual_branch(hub), "trunk") << "the remote has renamed it";

  git(repo, {"switch", "-q", "--detach"});
  EXPECT_EQ(branch(hub), "");
  // HEAD is detached, but its commit is still on a branch, so nothing is loose until the next
  // commit.
  EXPECT_FALSE(has_loose_commits(hub));
  commit(repo, "On no branch");
  EXPECT_TRUE(has_loose_commits(hub));
  EXPECT_FALSE(has_loose_commits(hub, {"a.md"}));
  EXPECT_EQ(newest_kept_commit(hub), git(repo, {"rev-parse", "--short", "HEAD^"}));
}

TEST_F(Checkout, tells_the_commits_made_here_from_those_that_came) {
  const std::string first = git(repo, {"rev-parse", "HEAD"});
  git(folder.path(), {"clone", "-q", "repo", "theirs"});
  commit(folder / "theirs", "commit: theirs");
  git(repo, {"pull", "-q", "--ff-only", "../theirs", "main"});
  git(repo, {"worktree", "add", "-q", "-b", "work", "../linked"});
  // The subject ends like the entry of a pull, but only the action before the colon may decide.
  const std::string linked = commit(folder / "linked", "Ends with Fast-forward");
  // The linked work tree takes its own HEAD reflog with it, so the commit must be found through
  // the branch "work".
  git(repo, {"worktree", "remove", "--force", "../linked"});
  commit(folder / "theirs", "Theirs, picked as it is");
  git(repo, {"fetch", "-q", "../theirs", "main"});
  // The picked commit sits directly on HEAD, so git moves forward to it and makes no new one.
  git(repo, {"cherry-pick", "--ff", "FETCH_HEAD"});
  const std::string ours = commit(repo, "Ours");
  commit(folder / "theirs", "Theirs, too");
  // Both sides have new commits by now, so the pull makes a merge here, while the commit it brings
  // stays theirs.
  git(repo, {"pull", "-q", "--no-rebase", "--no-edit", "../theirs", "main"});
  const std::string merge = git(repo, {"rev-parse", "HEAD"});
  EXPECT_THAT(made_here(hub).value(), UnorderedElementsAre(first, linked, ours, merge));
}

TEST_F(Checkout, names_the_line_that_has_git_ignore_a_path) {
  folder.write("repo/.gitignore", "*.log\n[Rr]eleases/\n!docs/\n");
  std::vector<std::string> found;
  // "docs/a.md" matches the line that takes it in again, which git also reports, and must be left
  // out. None of the files under "docs" and "releases" exist.
  for (const Ignored& file : ignored(hub, {"a.md", "docs/a.md", "releases/1/a.md"})) {
    found.push_back(file.path + ": " + file.why);
  }
  EXPECT_THAT(found, ElementsAre("releases/1/a.md: .gitignore, line 2, says `[Rr]eleases/`"));
}

TEST_F(Checkout, repeats_why_git_refuses_to_read_it) {
  EXPECT_EQ(refusal(hub), "");
  EXPECT_EQ(refusal(testing::Folder().path()), "") << "there is no repository";
  {
    const testing::Env no_git("PATH", "/nowhere");
    EXPECT_EQ(refusal(hub), NO_ANSWER);
    // Even without git there is no complaint where there is no repository.
    EXPECT_EQ(refusal(testing::Folder().path()), "");
  }
  const std::string index = folder.read("repo/.git/index");
  folder.write("repo/.git/index", "damaged");
  EXPECT_THAT(refusal(hub), HasSubstr("index file"));
  // The index is put back so that the owner is the only trouble left for the next check.
  folder.write("repo/.git/index", index);
  const testing::Env other_owner("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  EXPECT_THAT(refusal(hub), HasSubstr("dubious ownership"));
  EXPECT_EQ(branch(hub), "");
  // A refusal gives no value at all, which differs from an empty set of commits.
  EXPECT_FALSE(made_here(hub));
}

}  // namespace
}  // namespace tarnvel::checkout
