/*
 * Runs the functions of sharing.h against git repositories in a temporary folder, next to a bare
 * repository that plays the remote. The fixture names no remote, so a test adds it at the moment
 * from which the hub has somebody to share with. Most steps change files or commits and compare
 * what is then told; where commands are told, run_told() executes them and shared() shows what has
 * arrived in the bare repository. Steps build on each other within a test, so their order matters.
 */
#include "tarnvel/core/sharing.h"

#include <gmock/gmock.h>

#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::sharing {
namespace {

using ::testing::AllOf;
using ::testing::AnyOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using testing::git;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

/// A hub below the top of a repository, and a remote that nobody knows of yet.
class Sharing : public ::testing::Test {
 protected:
  // The repository gets its own user name and address, so that commits in it work. origin.git
  // exists from the start, but no remote points to it.
  Sharing() {
    // The space in the folder's name matters: a command that does not quote its paths falls apart
    // when run_told() gives it to `sh`.
    folder.write("repo/the hub/tarnvel.yml", "project: {id: shop}\n");
    folder.write("repo/the hub/a.md", "a\n");
    folder.write("repo/code.c", "a\n");
    testing::make_repository(root);
    for (const char* setting : {"user.name", "user.email"}) git(root, {"config", setting, "ana"});
    git(folder.path(), {"init", "-q", "--bare", "origin.git"});
  }
  // Takes a path from the top of the repository, not from the hub. `git commit` without paths
  // takes the whole index, so whatever a test has staged before goes into the same commit.
  void commit(const std::string& file) const {
    folder.write("repo/" + file, "new\n");
    git(root, {"add", file});
    git(root, {"commit", "-qm", "Change " + file});
  }

  /// As people and agents run them: each in a new shell that begins at the top of the repository.
  void run_told(const std::vector<std::string>& commands) const {
    for (const std::string& command : commands) {
      const std::string words = replace_all(command, hub.generic_string(), testing::script_path(hub));
      // The shell starts at the top of the repository and not in the hub, so a command has to name
      // the hub's folder itself to work.
      const RunResult result = run({"sh", "-c", words}, {.cwd = root});
      // A failed command does not end the loop; the later ones still run, and the message shows
      // which one failed and what git said.
      EXPECT_TRUE(result.ok()) << command << "\n" << result.text();
    }
  }
  /// The files of all commits that the others have.
  std::string shared(const std::string& branch = "main") const {
    // The empty format leaves nothing but file names, newest commit first, so `StartsWith` on the
    // result looks at the last commit that lists files. Without renames, a moved file is listed
    // under both its old and its new path.
    return git(folder / "origin.git", {"log", "--format=", "--name-only", "--no-renames", branch});
  }

  // Has to stay above `root` and `hub`: members are initialised in the order of their declaration,
  // and both paths are made from it.
  testing::Folder folder;
  const fs::path root = folder / "repo", hub = root / "the hub";
};

// Follows one hub from no remote through a first push to new commits, with files in between that
// must not be counted.
TEST_F(Sharing, counts_what_only_this_clone_has_of_the_hub) {
  folder.write("repo/the hub/b.md", "new\n");
  EXPECT_FALSE(unshared(hub)) << "there is nobody to share with";
  EXPECT_EQ(push_obstacle(hub), "");

  git(root, {"remote", "add", "origin", "../origin.git"});
  // Uncommitted files and unpushed commits are added up: b.md is one, and the commit that the
  // repository began with, which no remote has yet, is the other.
  EXPECT_EQ(told(*unshared(hub)), "2 changes are only on this computer");
  git(root, {"add", "."});
  git(root, {"commit", "-qm", "all"});
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  EXPECT_FALSE(unshared(hub));

  commit("code.c");
  folder.write("repo/other.c", "new\n");
  EXPECT_FALSE(unshared(hub)) << "code is not the hub's";
  folder.write("repo/the hub/tarnvel.secrets.env", "KEY=1\n");
  EXPECT_FALSE(unshared(hub)) << "secrets are never shared";
  folder.write("repo/the hub/site/index.html", "");
  EXPECT_FALSE(unshared(hub)) << "nor is the site, which shows everything";
  // git puts names with such letters in quotes and escapes them by default, and the file still has
  // to be recognised as one below the hub.
  commit("the hub/ü.md");
  EXPECT_EQ(told(*unshared(hub)), "1 change is only on this computer");
}

TEST_F(Sharing, tells_commands_that_share_the_hub_and_nothing_else) {
  git(root, {"remote", "add", "origin", "../origin.git"});
  // With this setting `git diff` shows paths relative to the current folder and leaves out those
  // outside it, which could hide the other files from a check made in the hub.
  git(root, {"config", "diff.relative", "true"});
  git(root, {"push", "-q", "-u", "origin", "main"});
  // Work that is not the hub's, in each state that a commit could pick up: changed here, then
  // staged, then unknown to git.
  folder.write("repo/code.c", "half a thought\n");
  folder.write("repo/staged.c", "another one\n");
  git(root, {"add", "staged.c"});
  folder.write("repo/password.txt", "secret\n");
  folder.write("repo/the hub/tarnvel.secrets.env", "KEY=1\n");
  folder.write("repo/the hub/b.md", "hers\n");
  run_told(unshared(hub)->commands);
  EXPECT_FALSE(unshared(hub));
  EXPECT_THAT(shared(), StartsWith("the hub/b.md\n"));
  EXPECT_THAT(shared(), Not(AnyOf(HasSubstr("staged.c"), HasSubstr("password"), HasSubstr("secrets"))));
  // The commit must not take what was staged for something else, nor unstage it.
  EXPECT_EQ(git(root, {"diff", "--cached", "--name-only"}), "staged.c");
  // Clears staged.c and the half-done code.c away, as commit() would otherwise put the staged file
  // into the commit of cache.c.
  git(root, {"reset", "-q", "--hard"});

  // A branch of a colleague, merged only to try it.
  git(root, {"switch", "-q", "-c", "cache"});
  commit("cache.c");
  git(root, {"push", "-q", "origin", "cache"});
  git(root, {"switch", "-q", "main"});
  // That commit is already on the remote's cache, but not on its main. Pushing main would bring it
  // there, so it counts as something that goes along.
  git(root, {"merge", "-q", "--no-ff", "--no-edit", "cache"});
  for (const bool has_upstream : {true, false}) {
    if (!has_upstream) git(root, {"branch", "--unset-upstream"});
    // The text differs between the rounds, because the first round's commands commit c.md and the
    // same text would be no change in the second.
    folder.write("repo/the hub/c.md", has_upstream ? "1" : "2");
    const Unshared found = *unshared(hub);
    run_told(found.commands);
    // The told commands have committed c.md but not pushed it: the newest files on the remote are
    // still those of the earlier push.
    EXPECT_THAT(shared(), StartsWith("the hub/b.md\n"));
    EXPECT_THAT(found.notes,
                ElementsAre(AllOf(HasSubstr("files outside the hub"), HasSubstr("Change cache.c"))));
    EXPECT_THAT(push_obstacle(hub), HasSubstr(has_upstream ? " push` when" : " push -u origin HEAD` when"));
  }
  const std::string note = unshared(hub)->notes.at(0);
  // Cuts out what stands between the first and the last backtick, which is the push command as
  // long as the note holds only one.
  const std::size_t start = note.find('`') + 1;
  run_told({note.substr(start, note.rfind('`') - start)});
  EXPECT_THAT(shared(), AllOf(HasSubstr("cache.c"), HasSubstr("the hub/c.md")));
}

// Covers a branch without an upstream whose remote has moved on, and a branch whose upstream has
// another name.
TEST_F(Sharing, tells_commands_that_work_wherever_the_branch_came_from) {
  git(root, {"remote", "add", "origin", "../origin.git"});
  git(root, {"push", "-q", "origin", "main"});
  git(folder.path(), {"clone", "-q", "-b", "main", "origin.git", "theirs"});
  // An empty commit is enough to put the remote ahead, so that a push alone would be rejected and
  // the told commands have to take it in first.
  git(folder / "theirs", {"commit", "-q", "--allow-empty", "-m", "Theirs"});
  git(folder / "theirs", {"push", "-q"});
  commit("the hub/a.md");
  run_told(unshared(hub)->commands);
  EXPECT_FALSE(unshared(hub));

  // cache now follows origin/main. The commit has to arrive as origin/cache, which the comparison
  // below shows, and main stays as it was.
  git(root, {"switch", "-q", "-c", "cache", "--track", "origin/main"});
  commit("the hub/b.md");
  run_told(unshared(hub)->commands);
  EXPECT_FALSE(unshared(hub));
  EXPECT_EQ(git(root, {"diff", "--name-only", "origin/main", "origin/cache"}), "the hub/b.md");
}

TEST_F(Sharing, is_not_confused_by_signatures_that_git_shows) {
  // Stands in for gpg: git accepts a signature only if the program reports `SIG_CREATED` in its
  // status output, read from stderr here, and takes the signature itself from stdout.
  testing::write_program(folder / "signer",
                         "#!/bin/sh\ncat >/dev/null\necho 'Good signature' >&2\n"
                         "echo '[GNUPG:] SIG_CREATED ' >&2\necho '-----BEGIN PGP SIGNATURE-----'\n");
  git(root, {"config", "gpg.program", testing::script_path(folder / "signer")});
  // Makes `git log` print the result of the signature check between its own lines, which must not
  // be taken for commits or files.
  git(root, {"config", "log.showSignature", "true"});
  git(root, {"remote", "add", "origin", "../origin.git"});
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  folder.write("repo/the hub/a.md", "new\n");
  git(root, {"commit", "-qam", "Signed", "-S"});
  EXPECT_EQ(told(*unshared(hub)), "1 change is only on this computer");
  EXPECT_EQ(push_obstacle(hub), "");
}

// Here the top of the repository is itself a hub that lists the code around it, so only some of
// its paths are the hub's.
TEST_F(Sharing, knows_the_hub_from_the_code_in_one_folder) {
  folder.write("repo/tarnvel.yml", "project: {id: shop}\nworkspace:\n  code_repos: [{id: shop, path: .}]\n");
  folder.write("repo/cards/a.md", "a\n");
  // Stays empty, and git knows no folders without files, so the told `add` has to leave it out.
  fs::create_directories(root / "guide");
  folder.write("repo/releases/1/a.md", "a\n");
  folder.write("repo/docs/_kb_index.json", "{}\n");
  folder.write("repo/.git/info/exclude", "[Rr]eleases/\n");
  git(root, {"remote", "add", "origin", "../origin.git"});
  // These are tarnvel.yml and cards/a.md. The release is ignored through `info/exclude`, and
  // docs/_kb_index.json does not count either.
  EXPECT_EQ(unshared(root)->changes, 2);
  const std::vector<std::string> commands = unshared(root)->commands;
  EXPECT_THAT(commands, Contains(HasSubstr(" add --all tarnvel.yml cards ")))
      << "git refuses a folder in which it knows no file";
  git(root, {"add", "--all", "tarnvel.yml", "cards"});
  git(root, {"commit", "-qm", "Hub", "--", "tarnvel.yml", "cards"});
  git(root, {"push", "-q", "-u", "origin", "HEAD"});

  folder.write("repo/other.c", "new\n");
  EXPECT_FALSE(unshared(root)) << "code is not the hub's";
  commit("code.c");
  EXPECT_THAT(push_obstacle(root), HasSubstr(" Change code.c"));
}

TEST_F(Sharing, knows_its_own_folders_that_are_new_or_gone) {
  folder.write("repo/tarnvel.yml", "project: {id: shop}\nworkspace:\n  code_repos: [{id: shop, path: .}]\n");
  folder.write("repo/cards/a.md", "a\n");
  git(root, {"add", "."});
  git(root, {"commit", "-qm", "Hub"});
  git(root, {"remote", "add", "origin", "../origin.git"});
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  commit("releases/1/notes.md");
  EXPECT_EQ(push_obstacle(root), "");
  // From here on releases/ is neither on disk nor in the index, yet the two unpushed commits that
  // touch it still have to count as the hub's.
  git(root, {"rm", "-qr", "releases"});
  git(root, {"commit", "-qm", "No release yet"});
  EXPECT_EQ(push_obstacle(root), "");
  EXPECT_EQ(unshared(root)->commits, 2);
}

// Rewrites the list of code step by step and reads the configuration anew each time, to see when
// the whole folder is the hub's and when only single paths are.
TEST_F(Sharing, takes_for_code_what_the_hub_lists) {
  const auto own = [](const fs::path& at) { return own_paths(config::load_config(at)); };
  folder.write("repo/tarnvel.yml", "project: {id: shop}\n");
  folder.write("repo/cards/a.md", "a\n");
  EXPECT_THAT(own(root), ElementsAre("."));
  folder.write("repo/tarnvel.yml", "project: {id: shop}\nworkspace: {code_repos: [{id: shop, path: .}]}\n");
  // cards is named although its file was never added: a new file that is not ignored is enough.
  EXPECT_THAT(own(root), ElementsAre("tarnvel.yml", "cards"));
  // There is no folder app here. Since git does not ignore that path, it may be code of this
  // repository, and the hub still gets only its own paths.
  folder.write("repo/tarnvel.yml", "project: {id: shop}\nworkspace: {code_repos: [{id: app, path: app}]}\n");
  EXPECT_THAT(own(root), ElementsAre("tarnvel.yml", "cards")) << "it may be called backend now";
  folder.write("repo/.gitignore", "/app/\n");
  EXPECT_THAT(own(root), ElementsAre(".")) << "not everybody has that clone";
  folder.write("repo/the hub/tarnvel.yml",
               "project: {id: shop}\nworkspace: {code_repos: [{id: a, path: ..}]}\n");
  EXPECT_THAT(own(hub), ElementsAre(".")) << "the code lies around it";
}

TEST_F(Sharing, says_when_git_cannot_tell) {
  git(root, {"remote", "add", "origin", "../origin.git"});
  const auto expect = [&](const std::string& words) {
    // `ASSERT_TRUE` leaves only this lambda when there is no result, which keeps the next line
    // from reading an empty optional; the test itself goes on.
    ASSERT_TRUE(unshared(hub));
    EXPECT_THAT(unshared(hub)->notes,
                ElementsAre(AllOf(StartsWith("Nothing can be shared yet: "), HasSubstr(words))));
  };
  {
    const testing::Env no_git("PATH", "/nowhere");
    expect("is git installed and on PATH?");
    EXPECT_THAT(push_obstacle(hub), StartsWith("git cannot tell what would go along: "));
  }
  {
    // git then acts as if the repository belonged to another user and refuses it. That has to be
    // told apart from a folder without a repository, for which nothing is reported.
    const testing::Env other_owner("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
    expect("dubious ownership");
    EXPECT_FALSE(unshared(testing::Folder().path())) << "there is no repository";
  }
  // Comes last, for git can no longer read this repository's index afterwards.
  folder.write("repo/.git/index", "damaged");
  expect("index file");
}

TEST_F(Sharing, runs_no_command_of_a_repository_in_the_hub) {
  folder.write("repo/the hub/cards/web/a.md", "a\n");
  testing::make_repository(hub / "cards/web");
  // Records the inner repository as a link to its commit. A plain `git status` of the outer one
  // would look into it and so use its configuration.
  git(root, {"add", "."});
  git(root, {"remote", "add", "origin", "../origin.git"});
  // git runs this setting as a command when it looks for changed files, so the file `ran` would
  // appear if it were used.
  git(hub / "cards/web",
      {"config", "core.fsmonitor", "echo ran > '" + (folder / "ran").generic_string() + "';"});
  EXPECT_TRUE(unshared(hub));
  EXPECT_FALSE(tarnvel::exists(folder / "ran"));
}

TEST_F(Sharing, tells_what_to_finish_first) {
  git(root, {"remote", "add", "origin", "../origin.git"});
  // The branch starts before a.md changes on main, so both sides change that file and the merge
  // stops with a conflict, while b.md comes from one side only.
  git(root, {"branch", "others"});
  commit("the hub/a.md");
  git(root, {"switch", "-q", "others"});
  folder.write("repo/the hub/a.md", "theirs\n");
  folder.write("repo/the hub/b.md", "theirs\n");
  git(root, {"add", "."});
  git(root, {"commit", "-qm", "Theirs"});
  git(root, {"switch", "-q", "main"});
  const RunResult merge =
      run({"git", "-c", "user.name=T", "-c", "user.email=t@x", "merge", "others"}, {.cwd = root});
  EXPECT_THAT(merge.text(), HasSubstr("CONFLICT"));
  EXPECT_EQ(unshared(hub)->changes, 1) << "b.md is no change of ours";
  EXPECT_THAT(unshared(hub)->commands, IsEmpty());
  EXPECT_THAT(unshared(hub)->notes, ElementsAre(HasSubstr("shared yet: a merge is not finished in ")));

  // Adding the file tells git that the conflict is solved, though its markers are still in the
  // text. The merge is then finished, and the file itself is what stands in the way.
  git(root, {"add", "."});
  git(root, {"commit", "-q", "--no-edit"});
  EXPECT_THAT(unshared(hub)->commands, IsEmpty());
  EXPECT_THAT(unshared(hub)->notes, ElementsAre(HasSubstr("shared yet: a.md: two versions of this file")));

  folder.write("repo/the hub/a.md", "both\n");
  EXPECT_THAT(unshared(hub)->commands, Not(IsEmpty()));
  // Without a branch there is nothing to push to; the edit of a.md stays, but no commands are
  // told.
  git(root, {"switch", "-q", "--detach"});
  EXPECT_THAT(unshared(hub)->commands, IsEmpty());
}

TEST_F(Sharing, tells_how_to_bring_back_what_a_loss_of_power_has_emptied) {
  // Is committed empty, so an empty file alone is no sign of a loss; it must not show up below.
  folder.write("repo/the hub/always.md", "");
  git(root, {"add", "."});
  git(root, {"commit", "-qm", "all"});
  git(root, {"remote", "add", "origin", "../origin.git"});
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  const auto run_one_of_note = [&](std::size_t number) {
    folder.write("repo/the hub/a.md", "");
    EXPECT_THAT(unshared(hub)->commands, IsEmpty());
    const std::string note = unshared(hub)->notes.at(0);
    // Split at backticks, the commands are the pieces with odd numbers: 1 gives piece 1, 2 gives
    // piece 3.
    run_told({std::string(split(note, "`").at(2 * number - 1))});
  };
  run_one_of_note(1);
  EXPECT_FALSE(unshared(hub));
  // The second command accepts the empty file, after which the usual commands share it as it is.
  run_one_of_note(2);
  run_told(unshared(hub)->commands);
  EXPECT_EQ(git(folder / "origin.git", {"show", "main:the hub/a.md"}), "") << "a person has emptied it";
}

// A clone has origin/HEAD, which names the main branch. A repository whose remote was added by
// hand and pushed to has none, and main has to be found all the same.
TEST_F(Sharing, notices_it_where_the_hub_was_made_too) {
  git(root, {"remote", "add", "origin", "../origin.git"});
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  EXPECT_EQ(branch_note(hub), "");
  git(root, {"switch", "-q", "-c", "cache"});
  EXPECT_THAT(branch_note(hub), EndsWith("once it is merged into main"));
}

TEST_F(Sharing, names_folders_that_git_ignores) {
  EXPECT_THAT(never_shared(hub), IsEmpty());
  // Neither folder exists in the hub yet, so the rules are tried on their names. The second rule
  // catches single files in cards but not the folder, and gives no note.
  folder.write("repo/.gitignore", "[Rr]eleases/\n/the hub/cards/*.md\n");
  EXPECT_THAT(never_shared(hub), ElementsAre("nobody else gets what lies in releases/, for git ignores it: "
                                             ".gitignore, line 1, says `[Rr]eleases/`"));
  git(root, {"rm", "-q", "-r", "--cached", "the hub"});
  folder.write("repo/.gitignore", "the hub/\n");
  EXPECT_THAT(never_shared(hub), IsEmpty()) << "somebody keeps it to themselves";
}

TEST_F(Sharing, notices_a_branch_on_which_nobody_looks) {
  git(root, {"push", "-q", "../origin.git", "HEAD:main"});
  // Makes main the default branch of the remote, so that clones check it out and know it as such.
  git(folder / "origin.git", {"symbolic-ref", "HEAD", "refs/heads/main"});
  const auto clone = [&](const std::string& name) {
    git(folder.path(), {"clone", "-q", "origin.git", name});
    return folder / name;
  };
  const fs::path ana = clone("ana"), ben = clone("ben");
  EXPECT_EQ(branch_note(ana / "the hub"), "");
  git(ana, {"switch", "-q", "-c", "cache"});
  const std::string note =
      "The hub's checkout is on the branch cache: the others see what is done here once it is merged into "
      "main";
  EXPECT_EQ(branch_note(ana / "the hub"), note);

  folder.write("ana/the hub/a.md", "hers\n");
  git(ana, {"commit", "-qam", "Hers"});
  git(ana, {"push", "-q", "-u", "origin", "cache"});
  EXPECT_EQ(branch_note(ana / "the hub"), note) << "only she pushes to it";
  git(ben, {"fetch", "-q"});
  git(ben, {"switch", "-q", "cache"});
  // The other address makes this the commit of a second person, which is what turns cache into a
  // shared branch.
  git(ben, {"-c", "user.email=ben@x", "commit", "-q", "--allow-empty", "-m", "His"});
  git(ben, {"push", "-q"});
  git(ana, {"pull", "-q", "--ff-only"});
  EXPECT_EQ(branch_note(ana / "the hub"), "") << "a team may keep its hub on any branch";
  git(ben, {"switch", "-q", "main"});
  folder.write("ben/the hub/a.md", "new\n");
  git(ben, {"commit", "-qam", "Work in the hub"});
  git(ben, {"push", "-q"});
  // Fetching is enough: once somebody else's work in the hub is on the remote's main, the note is
  // back, although ana's own branch has not changed.
  git(ana, {"fetch", "-q"});
  EXPECT_EQ(branch_note(ana / "the hub"), note);
}

}  // namespace
}  // namespace tarnvel::sharing
