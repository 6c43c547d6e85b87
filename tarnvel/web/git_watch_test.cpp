/*
 * Takes one hub from an unfinished merge to a pushed commit and waits for the report to follow.
 * The looks run in the background, and polling `latest` is itself what starts them.
 */
#include "tarnvel/web/git_watch.h"

#include <gtest/gtest.h>

#include "tests/support/agent.h"
#include "tests/support/folder.h"

namespace tarnvel::git_watch {
namespace {

using testing::eventually;
using testing::git;

TEST(GitWatch, tells_what_is_not_shared_until_it_is) {
  const testing::Folder folder;
  const fs::path hub = folder / "hub";
  folder.write("hub/tarnvel.yml", "");
  testing::make_repository(hub);
  git(folder.path(), {"init", "-q", "--bare", "origin.git"});
  git(hub, {"remote", "add", "origin", "../origin.git"});
  folder.write("hub/cards/a.md", "<<<<<<< a\n=======\n>>>>>>> b\n");
  // Together with the conflict markers above, this makes the card count as a file whose merge is
  // not settled.
  const fs::path merging = folder.write("hub/.git/MERGE_HEAD", "");
  EXPECT_FALSE(latest(hub)->unshared) << "nobody has looked yet";
  ASSERT_TRUE(eventually([&] { return latest(hub)->unshared.has_value(); }));
  EXPECT_EQ(latest(hub)->unshared->changes, 1);
  EXPECT_EQ(latest(hub)->unchosen.size(), 1u);
  // Ends the pretended merge, so that the commit below is an ordinary one.
  fs::remove(merging);

  git(hub, {"add", "."});
  git(hub, {"commit", "-qm", "all"});
  git(hub, {"push", "-q", "-u", "origin", "HEAD"});
  EXPECT_TRUE(eventually([&] { return !latest(hub)->unshared; }));
}

}  // namespace
}  // namespace tarnvel::git_watch
