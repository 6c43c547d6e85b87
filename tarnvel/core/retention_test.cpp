/*
 * Runs sweeps against real git repositories in a temporary folder, with a registry of its own. The
 * fixture lists two trashed hubs, of which one is due at the chosen time, and the tests change the
 * repository or the registry to see whether that hub goes or stays, and why. Results are checked
 * in the report, on disk, in the registry and in the audit file.
 */
#include "tarnvel/core/retention.h"

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"

namespace tarnvel::retention {
namespace {

using testing::Env;
using testing::Folder;
using testing::git;

/// A repository with the hubs "shop" and "pay" in it, both in the trash since 2025-03-01.
class Retention : public ::testing::Test {
 protected:
  Retention() {
    folder.write("repo/shop/tarnvel.yml", "project: {id: shop}\n");
    folder.write("repo/pay/tarnvel.yml", "project: {id: pay}\n");
    // Lets the tests put files into a hub that git status does not mention, by giving them a name
    // that ends in ".log".
    folder.write("repo/.gitignore", "*.log\n");
    testing::make_repository(folder / "repo");
    list({{"shop-guid",
           {{"path", (folder / "repo/shop").string()}, {"trashed_at", "2025-03-01T12:00:00+02:00"}}},
          {"pay-guid", {{"path", (folder / "repo/pay").string()}, {"trashed_at", "2025-03-01T10:00:01"}}}});
    registry::set_retention(30);
  }

  // Writes the registry file anew, so hubs listed before are gone. The entries are copied, and
  // each gets the state "trashed".
  void list(const std::vector<std::pair<std::string, Map>>& entries) {
    Map hubs;
    for (auto [guid, entry] : entries) {
      entry.set("state", "trashed");
      hubs.set(guid, entry);
    }
    folder.write("machine/registry.json", json_pretty(Map{{"version", 1}, {"hubs", hubs}}));
  }

  /// The one reason for which the due hub "shop" stays.
  std::string reason() {
    // This is no dry run: the hub survives because the sweep refuses it, so a test can ask again
    // after its next change.
    const TrashSweepReport report = sweep_trash({.now = due});
    EXPECT_TRUE(report.swept.empty());
    EXPECT_EQ(report.skipped.size(), 1u);
    return report.skipped.empty() ? "" : report.skipped[0].reason;
  }

  std::string audit() { return folder.read("machine/retention-audit.jsonl"); }

  Folder folder;
  // Initialized before the constructor's body runs, so the registry calls there already use this
  // folder. It needs "folder" and must stay below it.
  Env place{"TARNVEL_REGISTRY_DIR", (folder / "machine").string()};
  // "shop" was trashed at 12:00 +02:00, which is 10:00:00 UTC, so its 30 days ended 0.7 seconds
  // ago. "pay" came a second later and still lacks 0.3 seconds.
  const std::optional<Time> due = parse_time("2025-03-31T10:00:00.7Z");
};

TEST_F(Retention, destroys_what_is_due_and_what_git_can_give_back) {
  // The status is asked for the hub's folder alone.
  folder.write("repo/pay/new.md", "a change elsewhere does not count");
  folder.write("repo/shop/x.log", "ignored");
  // An empty ".git" folder does not make its parent a repository, so it must not keep the hub.
  make_folders(folder / "repo/shop/cards/.git");  // left by an agent's sandbox
  const TrashSweepReport plan = sweep_trash({.now = due, .dry_run = true});
  ASSERT_EQ(plan.swept.size(), 1u);
  EXPECT_TRUE(is_dir(folder / "repo/shop"));
  EXPECT_EQ(audit(), "");

  const TrashSweepReport report = sweep_trash({.now = due});
  ASSERT_EQ(report.swept.size(), 1u) << "the other one is due a second later";
  EXPECT_TRUE(report.skipped.empty());
  EXPECT_EQ(report.policy, 30);
  EXPECT_TRUE(report.swept[0].recoverable && !report.swept[0].forced);
  EXPECT_FALSE(is_dir(folder / "repo/shop"));
  EXPECT_EQ(registry::list_hubs("trashed").size(), 1u);
  const std::string path = json_line((folder / "repo/shop").string());
  // The time is written in whole seconds; the .7 is dropped.
  EXPECT_EQ(audit(), "{\"ts\": \"2025-03-31T10:00:00+00:00\", \"guid\": \"shop-guid\", \"path\": " + path +
                         ", \"policy_days\": 30, \"recoverable\": true, \"forced\": false, "
                         "\"reason\": \"git-tracked and clean (recoverable from history)\"}\n");
}

TEST_F(Retention, keeps_everything_without_a_policy_or_a_readable_date) {
  list({{"a-guid", {{"path", (folder / "repo/shop").string()}}},
        {"b-guid", {{"path", (folder / "repo/pay").string()}, {"trashed_at", "yesterday"}}}});
  // With zero days any hub with a readable past date would be due, so only the missing and the
  // unreadable date keep these two. They are not reported as skipped either.
  registry::set_retention(0);
  const TrashSweepReport undated = sweep_trash({.force = true});
  EXPECT_TRUE(undated.swept.empty() && undated.skipped.empty());
  // Without a policy the sweep returns before it looks at the hubs, but the report still tells
  // that force was asked for.
  registry::set_retention({});
  const TrashSweepReport report = sweep_trash({.now = due, .force = true});
  EXPECT_EQ(report.policy, std::nullopt);
  EXPECT_TRUE(report.swept.empty() && report.forced);
  EXPECT_TRUE(is_dir(folder / "repo/shop"));
}

// The steps build on one another. Most undo their change, so that the next reason is not hidden by
// a check that comes earlier in the sweep.
TEST_F(Retention, keeps_what_git_cannot_give_back) {
  const fs::path repo = folder / "repo";
  folder.write("repo/shop/new.md", "never committed");
  EXPECT_EQ(reason(), "uncommitted or untracked changes present (would be lost)");
  // The sweep names the mode for untracked files itself, so this setting cannot hide the new file.
  git(repo, {"config", "status.showUntrackedFiles", "no"});
  EXPECT_EQ(reason(), "uncommitted or untracked changes present (would be lost)");
  fs::remove(repo / "shop/new.md");
  for (const std::string flag : {"skip-worktree", "assume-unchanged"}) {
    git(repo, {"update-index", "--" + flag, "shop/tarnvel.yml"});
    EXPECT_THAT(reason(), ::testing::HasSubstr(flag));
    git(repo, {"update-index", "--no-" + flag, "shop/tarnvel.yml"});
  }

  // The inner hub is active and lies in an ignored folder, so git sees no change and only the
  // registry tells of it.
  const std::string inner =
      registry::register_hub(folder.write("repo/shop/in.log/tarnvel.yml", "").parent_path());
  EXPECT_EQ(reason(), "another hub lies inside it (not due — would be destroyed too)");
  // Force gives up what git lacks in this hub, never another hub inside it that is not due.
  EXPECT_THAT(sweep_trash({.now = due, .force = true}).swept, ::testing::IsEmpty());
  EXPECT_TRUE(is_file(repo / "shop/in.log/tarnvel.yml"));
  registry::unregister(inner);

  // A worktree has a ".git" file instead of a folder, and a bare repository has none and is known
  // by HEAD, objects and refs.
  for (const std::vector<std::string>& make :
       {std::vector<std::string>{"worktree", "add", "-q", "--detach", "shop/x.log"},
        {"init", "-q", "--bare", "shop/x.log"}}) {
    git(repo, make);
    EXPECT_THAT(reason(), ::testing::StartsWith("a repository of its own")) << make[0];
    remove_tree(repo / "shop/x.log");
  }

  testing::make_repository(folder.write("repo/shop/clones.log/main.c", "ignored").parent_path());
  EXPECT_EQ(reason(), "a repository of its own lies in the hub (.git inside — removal destroys history)");
  remove_tree(repo / "shop/clones.log");

  folder.write("repo/shop/code/main.c", "in no commit of the outer repository");
  testing::make_repository(repo / "shop/code");
  // Git records just a commit id for the inner repository, so the status is clean after the commit
  // although its files are not in the outer history.
  git(repo, {"-c", "advice.addEmbeddedRepo=false", "add", "shop/code"});
  git(repo, {"commit", "-q", "-m", "by mistake"});
  EXPECT_EQ(reason(), "a repository of its own lies in the hub (.git inside — removal destroys history)");
  remove_tree(repo / "shop/code");

  // The files stay on disk but leave the index. The empty listing is noticed before the status is
  // asked.
  git(repo, {"rm", "-q", "-r", "--cached", "shop"});
  EXPECT_EQ(reason(), "no tracked files under the hub (untracked — real loss)");
  // Now the hub is itself the top of a work tree and no longer lies below one.
  git(repo / "shop", {"init", "-q"});
  EXPECT_EQ(reason(), "hub is the git repo root (.git inside — removal destroys history)");
  remove_tree(repo / "shop/.git");
  remove_tree(repo / ".git");
  EXPECT_EQ(reason(), "not in a git work tree (untracked project — real loss)");
  remove_tree(repo / "shop");
  EXPECT_EQ(reason(), "path unreachable (cannot inspect — never destroyed)");
}

TEST_F(Retention, force_destroys_and_says_so) {
  folder.write("repo/shop/new.md", "never committed");
  const TrashSweepReport report = sweep_trash({.now = due, .force = true});
  ASSERT_EQ(report.swept.size(), 1u);
  EXPECT_TRUE(report.swept[0].forced && !report.swept[0].recoverable);
  EXPECT_FALSE(is_dir(folder / "repo/shop"));
  EXPECT_THAT(audit(), ::testing::HasSubstr(R"("recoverable": false, "forced": true)"));
}

TEST_F(Retention, a_folder_that_resists_stays_listed) {
  // The hub is recoverable, so the sweep gets as far as removing it. The failure comes before the
  // listing is dropped and the audit line written, so both hubs stay listed and a later sweep can
  // try again.
  const TrashSweepReport report = sweep_trash({.now = due, .remove = [](const fs::path&) { return false; }});
  EXPECT_TRUE(report.swept.empty());
  ASSERT_EQ(report.skipped.size(), 1u);
  EXPECT_TRUE(report.skipped[0].failed);
  EXPECT_THAT(report.skipped[0].reason, ::testing::StartsWith("could not be removed"));
  EXPECT_EQ(registry::list_hubs("trashed").size(), 2u);
  EXPECT_EQ(audit(), "");
}

}  // namespace
}  // namespace tarnvel::retention
