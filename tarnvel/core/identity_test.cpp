/*
 * Checks the ranking of names and the git runner against a real git, in folders that each test
 * makes for itself. `Env` objects set the variables that the code under test reads, and
 * repositories are configured step by step so that each expectation shows what the last step
 * changed. The tests about foreign commands plant one that would write a file `ran`, and then look
 * for that file.
 */
#include "tarnvel/core/identity.h"

#include <gmock/gmock.h>

#include "tests/support/folder.h"

namespace tarnvel::identity {
namespace {

using testing::Env;
using testing::Folder;
using testing::git;
using Author = std::pair<std::string, std::string>;

TEST(Identity, actor_takes_the_first_name_that_is_not_blank) {
  Folder hub;
  Env logname("LOGNAME", " login\x01 "), actor_variable("TARNVEL_ACTOR", " ");
  // The blank actor counts as none and the control character is dropped. This holds only while git
  // finds no user in settings outside the folder.
  EXPECT_EQ(actor(hub.path()), "login");
  // Git cannot start in a missing folder; the name then comes from the login all the same.
  EXPECT_EQ(actor(hub / "missing"), "login");
  testing::make_repository(hub.path());
  git(hub.path(), {"config", "user.email", "ana@example.org"});
  EXPECT_EQ(actor(hub.path()), "ana");
  git(hub.path(), {"config", "user.name", "Ana\t  María"});
  EXPECT_EQ(actor(hub.path()), "Ana María");
  Env teammate("TARNVEL_ACTOR", "bo");
  EXPECT_EQ(actor(hub.path()), "bo");
}

TEST(Identity, author_only_where_gits_own_is_not_right) {
  Folder hub;
  Env logname("LOGNAME", "login");
  testing::make_repository(hub.path());
  // Neither name nor e-mail is configured, so a name must be supplied.
  EXPECT_EQ(author(hub.path()), Author("login", ""));
  git(hub.path(), {"config", "user.email", "ana@example.org"});
  // An e-mail alone does not do for git: its first part becomes the name, and the address is
  // passed on.
  EXPECT_EQ(author(hub.path()), Author("ana", "ana@example.org"));
  git(hub.path(), {"config", "user.name", "Ana"});
  EXPECT_EQ(author(hub.path()), std::nullopt);
  Env same("TARNVEL_ACTOR", "Ana");
  EXPECT_EQ(author(hub.path()), std::nullopt);
  Env teammate("TARNVEL_ACTOR", "bo");
  // Ana's address must not stand beside another name.
  EXPECT_EQ(author(hub.path()), Author("bo", ""));
}

TEST(Git, arguments_are_literal_and_the_folder_names_the_repository) {
  Folder hub, other;
  hub.write("a.md", "a");
  hub.write(".gitignore", "*.tmp\n");
  testing::make_repository(hub.path());
  testing::make_repository(other.path());
  // Were `GIT_DIR` not erased, git would list the files of the other repository.
  Env hook("GIT_DIR", (other / ".git").string()), literal("GIT_LITERAL_PATHSPECS", "1");
  // The length is given because the text holds NULs: 10 + 1 + 4 + 1 = 16 bytes.
  EXPECT_EQ(_git({"ls-files", "-z"}, hub.path(), 30)->out, std::string(".gitignore\0a.md\0", 16));
  // As a pattern this would find a.md; literally, no file has that name.
  EXPECT_EQ(_git({"ls-files", "--", "*.md"}, hub.path(), 30)->out, "");
  // Works only if the inherited `GIT_LITERAL_PATHSPECS` is taken away for this command.
  EXPECT_EQ(_git({"check-ignore", "-z", "--stdin"}, hub.path(), 30, std::string("x.tmp\0a.md\0", 11))->out,
            std::string("x.tmp\0", 6));
  // 1 means that no path is ignored; a refusal would be 128.
  EXPECT_EQ(_git({"check-ignore", "a.md"}, hub.path(), 30)->returncode, 1);
}

TEST(Git, never_waits_for_a_person) {
  Folder hub;
  EXPECT_FALSE(_git({"status"}, hub / "missing", 30));
  // A helper that would ask on the terminal finds neither one nor any input.
  git(hub.path(), {"init", "-q"});
  // `cat` would print any input it got, and the redirection fails without a terminal, so "none"
  // alone shows that both are absent.
  git(hub.path(), {"config", "alias.ask", "!cat; (: < /dev/tty) 2> /dev/null || echo none"});
  auto result = _git({"ask"}, hub.path(), 30);
  ASSERT_TRUE(result);
  EXPECT_EQ(result->out, "none\n");
  git(hub.path(), {"config", "alias.hang", "!sleep 60"});
  EXPECT_FALSE(_git({"hang"}, hub.path(), 0.3));
}

TEST(Git, runs_no_command_that_a_clone_brings) {
  const Folder clone;
  const fs::path hub = clone / "hub";
  clone.write("hub/tarnvel.yml", "project: {id: shop}\n");
  clone.write("hub/cards/web/k-1.md", "");
  // Puts `HEAD`, objects and refs right beside the hub's own files.
  git(clone.path(), {"init", "-q", "--bare", "hub"});
  const std::string command = "echo ran > '" + (clone / "ran").generic_string() + "'";
  // `git status` runs what `core.fsmonitor` names, so a git that accepted this folder would leave
  // the file `ran`.
  clone.write("hub/config",
              "[core]\n  repositoryformatversion = 0\n  bare = false\n  worktree = .\n  fsmonitor = \"" +
                  command + ";\"\n");
  // Gives the climb a real top above the hub, and git a repository to fall back on once `HEAD` is
  // gone.
  testing::make_repository(clone.path());

  for (const fs::path& folder : {hub, hub / "cards/web"}) {
    EXPECT_NE(_git({"status"}, folder, 30)->returncode, 0);
    EXPECT_THAT(git_danger(folder),
                ::testing::StartsWith(path_text(hub) + " looks to git like a repository"));
  }
  Environment variables = environment();
  distrust_bare_repositories(variables);
  // As an agent would.
  run({"git", "status"}, {.cwd = hub, .env = variables});
  EXPECT_FALSE(tarnvel::exists(clone / "ran"));

  fs::remove(hub / "HEAD");
  EXPECT_EQ(git_danger(hub), "");
  EXPECT_EQ(_git({"status"}, hub, 30)->returncode, 0);
}

TEST(Git, runs_no_command_of_a_repository_among_cards) {
  const Folder folder;
  const fs::path section = folder / "hub/cards/web", code = folder / "hub/code";
  for (const char* name : {"tarnvel.yml", "cards/web/k-1.md", "code/cards/a.md"})
    folder.write("hub/" + std::string(name), "");
  for (const fs::path& place : {section, code}) testing::make_repository(place);
  // A proper `.git` this time, which the setting for bare repositories does not cover; only the
  // place below `cards` gives it away.
  git(section, {"config", "core.fsmonitor", "echo ran > '" + (folder / "ran").generic_string() + "';"});

  EXPECT_NE(_git({"status"}, section, 30)->returncode, 0);
  EXPECT_FALSE(tarnvel::exists(folder / "ran"));
  // A folder named cards inside a code repository is no hub's, and stays usable.
  EXPECT_EQ(git_danger(code / "cards"), "");
}

TEST(Git, settings_of_the_environment_stay) {
  const Folder folder;
  // Pair 0 is taken, so the runner's settings must be numbered from 1.
  const Env count("GIT_CONFIG_COUNT", "1"), key("GIT_CONFIG_KEY_0", "user.name"),
      value("GIT_CONFIG_VALUE_0", "Ana");
  EXPECT_EQ(_git({"config", "user.name"}, folder.path(), 30)->out, "Ana\n");
  EXPECT_EQ(_git({"config", "safe.bareRepository"}, folder.path(), 30)->out, "explicit\n");
}

}  // namespace
}  // namespace tarnvel::identity
