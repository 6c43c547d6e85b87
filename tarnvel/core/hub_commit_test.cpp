#include "tarnvel/core/hub_commit.h"

#include <gmock/gmock.h>

#include <thread>

#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tests/support/agent.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::hub_commit {
namespace {

using ::testing::AllOf;
using ::testing::EndsWith;
using testing::Env;
using testing::Folder;
using testing::git;
using ::testing::HasSubstr;
using ::testing::StartsWith;

/// A hub below the top of a repository whose "origin" is a bare repository beside it.
class HubCommit : public ::testing::Test {
 protected:
  HubCommit() {
    folder.write("repo/hub/tarnvel.yml", "project: {id: shop}\n");
    folder.write("repo/hub/a.md", "a\n");
    folder.write("repo/hub/b.md", "b\n");
    folder.write("repo/.gitignore", "*.log\n");
    testing::make_repository(root);
    git(root, {"config", "user.name", "Ana"});
    git(root, {"config", "user.email", "ana@example.org"});
  }

  void add_origin() {
    git(folder.path(), {"init", "-q", "--bare", "origin.git"});
    git(root, {"remote", "add", "origin", (folder / "origin.git").string()});
  }

  std::string committed_files() { return git(root, {"show", "--format=", "--name-status", "HEAD"}); }
  std::string note(const std::vector<fs::path>& paths, const CommitOptions& options = {}) {
    return commit_and_push(hub, paths, "note", options).note;
  }

  Folder folder;
  const fs::path root = folder / "repo", hub = root / "hub";
};

TEST_F(HubCommit, pushes_exactly_the_named_files) {
  add_origin();
  folder.write("repo/hub/a.md", "new\n");
  folder.write("repo/hub/[o]ther.md", "a name that looks like a pattern\n");
  folder.write("repo/hub/other.md", "not named\n");
  git(root, {"add", "hub/other.md"});
  fs::remove(hub / "b.md");
  const CommitResult result = commit_and_push(
      hub, {"a.md", hub / "a.md", "b.md", "[o]ther.md", "never.md", "/etc/hostname"}, "change a", {});

  EXPECT_EQ(result.note, "");
  EXPECT_TRUE(result.committed && result.pushed);
  EXPECT_EQ(fs::path(result.root), root);
  EXPECT_EQ(committed_files(), "A\thub/[o]ther.md\nM\thub/a.md\nD\thub/b.md");
  EXPECT_EQ(git(root, {"log", "-1", "--format=%h %s %an %ce"}), result.sha + " change a Ana ana@example.org");
  EXPECT_EQ(git(folder / "origin.git", {"rev-parse", "--short", "main"}), result.sha);
  EXPECT_EQ(git(root, {"diff", "--cached", "--name-only"}), "hub/other.md");

  folder.write("repo/hub/a.md", "newer\n");
  EXPECT_TRUE(commit_and_push(hub, {"a.md"}, "again").pushed) << "with the upstream that was set";
}

TEST_F(HubCommit, takes_more_files_than_a_command_line) {
  const int count = HOST_STYLE == Style::WINDOWS ? 500 : 10'000;  // of 32,000 characters or two million
  std::vector<fs::path> files;
  // In a hundred folders, for some systems read a whole folder to find one name.
  for (int i = 0; i < count; ++i) {
    files.push_back(fs::path(std::to_string(i % 100)) / (std::to_string(i) + std::string(230, 'x')));
  }
  for (int i = 0; i < 100; ++i) fs::create_directory(hub / std::to_string(i));
  for (const fs::path& file : files) write_text(hub / file, "", Flush::NO);
  EXPECT_TRUE(commit_and_push(hub, files, "many").committed);
  EXPECT_EQ(git(root, {"status", "--porcelain"}), "");
  for (const fs::path& file : files) fs::remove(hub / file);
  EXPECT_TRUE(commit_and_push(hub, files, "none").committed);
  EXPECT_EQ(git(root, {"status", "--porcelain"}), "");
}

TEST_F(HubCommit, a_deletion_is_not_left_out_when_git_gives_no_list) {
  testing::write_program(folder / "bin/git",
                         "#!/bin/sh\ncase \" $* \" in *' ls-files '*) exit 1 ;; esac\n"
                         "PATH=${PATH#*:}\nexport PATH\nexec git \"$@\"\n");
  folder.write("repo/hub/a.md", "new\n");
  fs::remove(hub / "b.md");
  {
    const Env path("PATH", testing::path_with(folder / "bin"));
    EXPECT_TRUE(commit_and_push(hub, {"a.md", "b.md"}, "both").committed);
  }
  EXPECT_EQ(committed_files(), "M\thub/a.md\nD\thub/b.md");
}

TEST_F(HubCommit, says_why_there_is_nothing_to_commit) {
  Folder outside;
  outside.write("a.md", "a");
  const CommitResult result = commit_and_push(outside.path(), {"a.md"}, "x");
  EXPECT_EQ(result.note, "not a git repo — the change is in the file only");
  EXPECT_EQ(result.root, "");

  folder.write("repo/hub/x.log", "ignored");
  EXPECT_EQ(note({"never.md", outside / "a.md"}), "nothing to commit — none of the files exist");
  EXPECT_EQ(note({"x.log"}), "nothing to commit — every file is git-ignored");
  EXPECT_EQ(note({"x.log", "a.md"}), "nothing to commit — the files are unchanged");
}

TEST_F(HubCommit, never_takes_secrets_that_a_colleague_no_longer_ignores) {
  folder.write("repo/hub/a.md", "new\n");
  folder.write("repo/hub/tarnvel.secrets.env", "KEY=1\n");
  folder.write("repo/hub/docs/_kb_index.json", "{}\n");
  EXPECT_TRUE(commit_and_push(hub, {"a.md", "tarnvel.secrets.env", "docs/_kb_index.json"}, "x").committed);
  EXPECT_EQ(committed_files(), "M\thub/a.md");
}

TEST_F(HubCommit, a_commit_that_cannot_be_shared_stays) {
  folder.write("repo/hub/a.md", "1\n");
  const CommitResult local = commit_and_push(hub, {"a.md"}, "x", {.author = std::pair("Bo", "")});
  EXPECT_EQ(local.note, "no remote configured — the commit stays local");
  EXPECT_TRUE(local.committed && !local.pushed);
  EXPECT_EQ(git(root, {"log", "-1", "--format=%h %an %ae %cn"}), local.sha + " Bo Bo Bo");

  add_origin();
  testing::write_program(folder / "origin.git/hooks/pre-receive", "#!/bin/sh\necho closed >&2\nexit 1\n");
  folder.write("repo/hub/a.md", "2\n");
  const CommitResult refused = commit_and_push(hub, {"a.md"}, "x");
  EXPECT_THAT(refused.note, StartsWith("push failed: remote: closed"));
  EXPECT_THAT(refused.note, HasSubstr(" · ! [remote rejected]"));
  EXPECT_TRUE(refused.committed && !refused.pushed);

  const std::string token(300, '%');  // longer than a note
  folder.write("origin.git/hooks/pre-receive", "#!/bin/sh\necho " + token + " is revoked >&2\nexit 1\n");
  folder.write("repo/hub/a.md", "secret\n");
  EXPECT_THAT(note({"a.md"}, {.secrets = {"", token}}), ::testing::Not(HasSubstr("%")));

  folder.write("origin.git/hooks/pre-receive", "#!/bin/sh\nsleep 20\n");
  folder.write("repo/hub/a.md", "3\n");
  EXPECT_EQ(note({"a.md"}, {.timeout = 1.5}), "push did not finish within 1 s — the commit stays local");
}

TEST_F(HubCommit, many_at_once_take_turns) {
  add_origin();
  std::vector<std::string> notes(6);
  std::vector<std::thread> agents;
  for (std::size_t i = 0; i < notes.size(); ++i) {
    agents.emplace_back([&, i] {
      const std::string name = std::to_string(i) + ".md";
      folder.write("repo/hub/" + name, "x\n");
      notes[i] = note({name});
    });
  }
  for (std::thread& agent : agents) agent.join();
  EXPECT_THAT(notes, ::testing::Each(""));
}

TEST_F(HubCommit, others_commit_while_a_remote_lets_us_wait) {
  add_origin();
  testing::write_program(folder / "origin.git/hooks/pre-receive",
                         "#!/bin/sh\ntouch ../begun\nwhile [ ! -e ../released ]; do sleep 0.02; done\n");
  folder.write("repo/hub/a.md", "1\n");
  folder.write("repo/hub/b.md", "1\n");
  std::string first, second;
  std::thread waiting([&] { first = note({"a.md"}); });
  EXPECT_TRUE(testing::eventually([&] { return tarnvel::exists(folder / "begun"); }));
  std::thread other([&] { second = note({"b.md"}); });
  EXPECT_TRUE(testing::eventually([&] { return committed_files() == "M\thub/b.md"; }));
  folder.write("released", "");
  waiting.join();
  other.join();
  EXPECT_EQ(first + second, "");
  EXPECT_EQ(git(folder / "origin.git", {"rev-parse", "main"}), git(root, {"rev-parse", "HEAD"}));
}

TEST_F(HubCommit, keeps_unpushed_work_outside_the_hub_here) {
  folder.write("repo/hub/a.md", "1\n");
  EXPECT_EQ(note({"a.md"}, {.hub_only = true}), "no remote configured — the commit stays local");
  add_origin();
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  folder.write("repo/hub/a.md", "2\n");
  EXPECT_EQ(note({"a.md"}, {.hub_only = true}), "");

  folder.write("repo/code.c", "half\n");
  git(root, {"add", "code.c"});
  git(root, {"commit", "-qm", "Half of it"});
  folder.write("repo/hub/a.md", "3\n");
  const CommitResult result = commit_and_push(hub, {"a.md"}, "x", {.hub_only = true});
  EXPECT_TRUE(result.committed && !result.pushed);
  EXPECT_THAT(result.note, StartsWith("not pushed, for unpushed commits with files outside the hub"));
  EXPECT_THAT(result.note, HasSubstr(" Half of it — run `git -C " + hub.generic_string() + " push` when"));
  EXPECT_TRUE(result.is_held);
  folder.write("repo/hub/a.md", "4\n");
  EXPECT_THAT(share(hub, {"a.md"}, "x"), AllOf(StartsWith("It is saved on this computer only: not pushed"),
                                               EndsWith(" when they may be shared")));
}

TEST_F(HubCommit, pushes_nothing_when_git_cannot_tell_what_would_go_along) {
  add_origin();
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  testing::write_program(folder / "bin/git",
                         "#!/bin/sh\ncase \" $* \" in *' log '*) exit 1 ;; esac\n"
                         "PATH=${PATH#*:}\nexport PATH\nexec git \"$@\"\n");
  folder.write("repo/hub/a.md", "1\n");
  const Env path("PATH", testing::path_with(folder / "bin"));
  const CommitResult result = commit_and_push(hub, {"a.md"}, "x", {.hub_only = true});
  EXPECT_TRUE(result.committed && !result.pushed);
  EXPECT_EQ(result.note, "not pushed, for git cannot tell what would go along: git did not answer `git log`");
}

TEST_F(HubCommit, commits_on_a_branch_only) {
  folder.write("repo/hub/a.md", "1\n");
  git(root, {"switch", "-q", "--detach"});
  const CommitResult result = commit_and_push(hub, {"a.md"}, "x");
  EXPECT_FALSE(result.committed);
  EXPECT_THAT(result.note, StartsWith("nothing was committed: no branch is checked out"));
  git(root, {"switch", "-q", "main"});
  EXPECT_TRUE(commit_and_push(hub, {"a.md"}, "x").committed);
}

TEST_F(HubCommit, repeats_why_git_refuses_the_repository) {
  const Env other_owner("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  EXPECT_THAT(note({"a.md"}),
              StartsWith("the change is in the file only: fatal: detected dubious ownership"));
  EXPECT_EQ(note({"a.md"}).find('\n'), std::string::npos);
}

TEST_F(HubCommit, never_takes_a_failure_of_git_for_shared) {
  const std::string saved = "It is saved on this computer only: ";
  add_origin();
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  folder.write("repo/hub/a.md", "1\n");
  {
    const Env no_git("PATH", "/nowhere");
    EXPECT_EQ(share(hub, {"a.md"}, "x"), saved + "git did not answer (is git installed and on PATH?)");
    EXPECT_EQ(share(Folder().path(), {"a.md"}, "x"), "") << "there is no repository";
  }
  {
    const Env other_owner("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
    EXPECT_THAT(share(hub, {"a.md"}, "x"), StartsWith(saved + "fatal: detected dubious ownership"));
  }
  folder.write("repo/.git/index", "damaged");
  EXPECT_THAT(share(hub, {"a.md"}, "x"), AllOf(StartsWith(saved), HasSubstr("index file")));
}

TEST_F(HubCommit, tells_with_which_commands_the_team_gets_it) {
  add_origin();
  git(root, {"config", "merge.ff", "only"});
  folder.write("repo/hub/tarnvel.secrets.env", "KEY=a colleague's template\n");
  git(root, {"add", "--force", "hub"});
  git(root, {"commit", "-qm", "Template"});
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  git(folder.path(), {"clone", "-q", "-b", "main", "origin.git", "theirs"});
  git(folder / "theirs", {"commit", "-q", "--allow-empty", "-m", "Meanwhile"});
  git(folder / "theirs", {"push", "-q"});
  folder.write("repo/hub/a.md", "1\n");
  folder.write("repo/hub/b.md", "somebody is still writing\n");
  folder.write("repo/hub/tarnvel.secrets.env", "KEY=hers\n");
  const std::string told = share(hub, {"a.md"}, "x");
  EXPECT_THAT(told,
              StartsWith("It is saved on this computer only: others have pushed meanwhile. To share it, "));

  std::size_t count = 0;
  for (std::string_view rest = told; rest.find('`') != rest.npos; ++count) {
    rest.remove_prefix(rest.find('`') + 1);
    const std::string command =
        replace_all(rest.substr(0, rest.find('`')), hub.generic_string(), testing::script_path(hub));
    const RunResult result = run({"sh", "-c", command}, {.cwd = root});
    EXPECT_TRUE(result.ok()) << command << "\n" << result.text();
    rest.remove_prefix(rest.find('`') + 1);
  }
  EXPECT_EQ(count, 4u) << told;
  EXPECT_EQ(git(folder / "origin.git", {"show", "main:hub/b.md"}), "somebody is still writing");
  EXPECT_EQ(git(folder / "origin.git", {"show", "main:hub/tarnvel.secrets.env"}),
            "KEY=a colleague's template");
  folder.write("repo/hub/a.md", "2\n");
  EXPECT_EQ(share(hub, {"a.md"}, "x"), "");
}

TEST_F(HubCommit, a_moved_card_does_not_stay_at_its_old_place_for_the_team) {
  add_origin();
  folder.write("repo/hub/releases/1/index.md", "1\n");
  git(root, {"add", "."});
  git(root, {"commit", "-qm", "Release"});
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  fs::create_directory(hub / "story");
  fs::rename(hub / "a.md", hub / "story/a.md");
  fs::rename(hub / "releases/1", hub / "releases/2");
  fs::remove(hub / "b.md");
  EXPECT_EQ(share(hub, {"story/a.md", "releases/2/index.md"}, "x"), "");
  EXPECT_EQ(git(root, {"show", "--format=", "--name-status", "--no-renames", "HEAD"}),
            "D\thub/a.md\nA\thub/releases/2/index.md\nA\thub/story/a.md");
}

TEST_F(HubCommit, names_what_git_is_told_to_ignore) {
  add_origin();
  git(root, {"push", "-q", "-u", "origin", "HEAD"});
  folder.write("repo/hub/a.md", "1\n");
  folder.write("repo/hub/x.log", "ignored");
  EXPECT_EQ(share(hub, {"a.md", "x.log"}, "x"),
            "Nobody else gets hub/x.log, for git ignores it: .gitignore, line 1, says `*.log`");
}

TEST_F(HubCommit, in_a_linked_work_tree_too) {
  git(root, {"worktree", "add", "-q", "../linked"});
  std::vector<std::thread> agents;
  for (int i = 0; i < 8; ++i) {
    agents.emplace_back([&, i] {
      const fs::path file = folder.write("linked/hub/" + std::to_string(i) + ".md", "x\n");
      EXPECT_TRUE(commit_and_push(folder / "linked/hub", {file}, "note", {}).committed);
    });
  }
  for (std::thread& agent : agents) agent.join();
}

TEST_F(HubCommit, failures_of_git_are_told_on_one_line) {
  folder.write("repo/hub/a.md", "1\n");
  folder.write("repo/.git/index.lock", "");
  EXPECT_THAT(note({"a.md"}), StartsWith("git add failed: fatal: Unable to create"));
  fs::remove(root / ".git/index.lock");

  testing::write_program(folder / "repo/.git/hooks/pre-commit", "#!/bin/sh\necho 'not\n\n today'\nexit 1\n");
  EXPECT_EQ(note({"a.md"}), "commit failed: not · today");
  folder.write("repo/.git/hooks/pre-commit", "#!/bin/sh\nprintf 'é%.0s' $(seq 300)\nexit 1\n");
  std::string end;
  for (int i = 0; i < 200; ++i) end += "é";
  EXPECT_EQ(note({"a.md"}), "commit failed: " + end);
}

TEST_F(HubCommit, asks_no_one_for_a_password) {
  HttpServer closed(0, [](HttpExchange& request) {
    request.reply(401, {{"WWW-Authenticate", "Basic realm=\"git\""}, {"Content-Length", "0"}}, "");
  });
  closed.start();
  git(root, {"remote", "add", "origin", "http://127.0.0.1:" + std::to_string(closed.port()) + "/x.git"});
  folder.write("repo/hub/a.md", "1\n");
  EXPECT_THAT(note({"a.md"}), StartsWith("push failed: fatal: could not read Username"));
  const Env no_git("PATH", "/nowhere");
  EXPECT_THAT(note({"a.md"}), StartsWith("the change is in the file only: git did not answer"));
}

}  // namespace
}  // namespace tarnvel::hub_commit
