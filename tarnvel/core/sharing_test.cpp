#include "tarnvel/core/sharing.h"

#include <gmock/gmock.h>

#include "tests/support/folder.h"

namespace tarnvel::sharing {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using testing::git;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

/// A hub below the top of a repository, and a remote that nobody knows of yet.
class Sharing : public ::testing::Test {
 protected:
  Sharing() {
    folder.write("repo/the hub/a.md", "a\n");
    folder.write("repo/code.c", "a\n");
    testing::make_repository(root);
    git(folder.path(), {"init", "-q", "--bare", "origin.git"});
  }
  void commit(const std::string& file) const {
    folder.write("repo/" + file, "new\n");
    git(root, {"add", file});
    git(root, {"commit", "-qm", "Change " + file});
  }

  testing::Folder folder;
  const fs::path root = folder / "repo", hub = root / "the hub";
};

TEST_F(Sharing, counts_what_only_this_clone_has_of_the_hub) {
  folder.write("repo/the hub/b.md", "new\n");
  EXPECT_FALSE(unshared(hub)) << "there is nobody to share with";
  EXPECT_THAT(unpushed_outside(hub), IsEmpty());

  git(root, {"remote", "add", "origin", "../origin.git"});
  EXPECT_EQ(told(*unshared(hub)), "2 changes are only on this computer");
  const std::string quote = HOST_STYLE == Style::WINDOWS ? "\"" : "'";
  EXPECT_THAT(unshared(hub)->commands,
              ElementsAre("cd " + quote + hub.string() + quote, "git add --all .",
                          "git commit -m \"Work on the board\" -- .", "git push -u origin HEAD"));
  git(root, {"add", "."});
  git(root, {"commit", "-qm", "all"});
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  EXPECT_FALSE(unshared(hub));

  commit("code.c");
  folder.write("repo/other.c", "new\n");
  EXPECT_FALSE(unshared(hub)) << "code is not the hub's";
  EXPECT_THAT(unpushed_outside(hub), ElementsAre(EndsWith(" Change code.c")));
  commit("the hub/ü.md");
  EXPECT_EQ(told(*unshared(hub)), "1 change is only on this computer");
  EXPECT_THAT(unshared(hub)->commands,
              ElementsAre(HasSubstr("cd"), "git pull --no-rebase --no-edit", "git push"));
  EXPECT_EQ(unpushed_outside(hub).size(), 1u);
}

TEST_F(Sharing, gives_no_commands_while_somebody_must_choose) {
  git(root, {"remote", "add", "origin", "../origin.git"});
  git(root, {"switch", "-q", "--detach"});
  EXPECT_THAT(unshared(hub)->commands, IsEmpty());
}

}  // namespace
}  // namespace tarnvel::sharing
