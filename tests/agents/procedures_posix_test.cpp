// Two people and a remote: the git commands of the procedures, as the built program prints them.

#include <gmock/gmock.h>

#include "tarnvel/base/text.h"
#include "tests/agents/program.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using ::testing::AllOf;
using testing::git;
using ::testing::HasSubstr;
using ::testing::Not;

using Lines = std::vector<std::string>;

// Relative to the hub, and also what git prints where the hub is the repository's root.
constexpr const char* CARD = "cards/web/k-1.md";
// The id is what `--project p` names. It ends with a line break because other fixtures append a
// `workspace` key.
constexpr const char* CONFIG = "project: {id: p, name: P, code: K}\nsections: [{name: web}]\n";

// Makes a bare remote with a clone for each person. The tests copy no command of the exchange:
// `commands` cuts them out of the printed playbook and `shell` runs them, so a change to the
// playbook's wording is tried here as well.
class Procedures : public ::testing::Test {
 protected:
  Procedures() {
    place.write("start/tarnvel.yml", CONFIG);
    // The leading slashes tie the patterns to the folder of this file, so they also hold where the
    // hub is a subfolder of a repository.
    place.write("start/.gitignore",
                "/cards/index.md\n/cards/*efficiency.md\n/cards/flow.md\n/cards/*/_dashboard.md\n"
                "/docs/_kb_index.json\n");
    place.write(
        std::string("start/") + CARD,
        "---\ncard:\n  key: K-1\n  status: To Do\n  assignee: \"\"\n---\n\n## 📝 Request\n\nMake it blue.\n\n"
        "## Progress log\n");
    testing::make_repository(place / "start");
    // Bare, because git by default refuses a push to the branch that a repository has checked out.
    git(place.path(), {"clone", "-q", "--bare", "start", "remote.git"});
    for (const char* person : {"ines", "tomas"}) {
      git(place.path(), {"clone", "-q", "remote.git", person});
      let_work(person, person);
    }
  }

  // Written into the clone's own configuration, which wins over the global one: the names in the
  // log are known, and no commit asks for a signing key.
  void let_work(const std::string& clone, const std::string& person) const {
    git(place / clone, {"config", "user.name", person});
    git(place / clone, {"config", "user.email", person + "@example.org"});
    git(place / clone, {"config", "commit.gpgsign", "false"});
  }
  /// What `dovrask` and git print for somebody who opens a terminal in a folder.
  std::string shell(const std::string& folder, const std::string& script) const {
    Environment env = environment();
    // In front, so that `dovrask` is the program under test and not an installed one.
    env["PATH"] = testing::tried_program().parent_path().string() + ":" + env["PATH"];
    // With empty input, a command that asks something meets the end of its input instead of
    // waiting for an answer.
    return run({"sh", "-c", script}, {.cwd = place / folder, .env = env, .input = ""}).text();
  }
  /// The commands that a procedure tells in the step of that title.
  Lines commands(const std::string& hub, const std::string& role, const std::string& title) const {
    const std::string text = shell(hub, "dovrask --project p playbook " + role);
    // Steps look like "2. **Exchange", and the search starts at the dot, so the number does not
    // matter. If the title is missing, the `substr` below throws and the test ends there.
    const std::size_t start = text.find(". **" + title);
    EXPECT_NE(start, text.npos) << text;
    Lines found;
    // Up to the next step. After the last one `find` gives npos, and `substr` cuts the resulting
    // huge length down to the end of the text.
    const std::string step = text.substr(start, text.find(". **", start + 1) - start);
    for (const std::string_view line : lines_lf(step)) {
      // Seven spaces or more mark a command; text that is indented less is explanation.
      if (line.starts_with("       ")) found.emplace_back(trim(line));
    }
    return found;
  }
  /// Shares and takes over what there is, as every procedure begins and ends: each command in a new terminal,
  /// in the repository's root unless another one is named.
  std::string exchange(const std::string& hub, const std::string& folder = "") {
    // Read from the playbook once for a hub and kept, so later exchanges repeat the same commands
    // whatever state the repository is in by then.
    Lines& told = exchanges_[hub];
    if (told.empty()) told = commands(hub, "progress", "Exchange");
    std::string output;
    for (const std::string& command : told) {
      // "tomas/hub" gives "tomas". Without a slash `find` gives npos and the whole name is taken.
      output += shell(folder.empty() ? hub.substr(0, hub.find('/')) : folder, command);
    }
    return output;
  }
  void replace(const std::string& file, std::string_view from, std::string_view to) const {
    const std::string text = place.read(file);
    // Without this check, a text that no longer occurs would leave the file as it was and the test
    // would try nothing.
    EXPECT_THAT(text, HasSubstr(std::string(from))) << file;
    place.write(file, replace_all(text, from, to));
  }

  testing::Folder place;

 private:
  std::map<std::string, Lines> exchanges_;  // by hub
};

TEST_F(Procedures, words_written_before_and_during_a_conflict_survive_its_mending) {
  // Ines leaves her edits uncommitted while Tomas starts the same card and shares first, so it is
  // her exchange that meets the conflict.
  replace(std::string("ines/") + CARD, "it blue.", "it green.");
  replace(std::string("ines/") + CARD, "log\n", "log\n- _2030-01-02 — green_\n");
  place.write("ines/cards/_inbox.md", "Which green?\n");
  EXPECT_THAT(shell("tomas", "dovrask --project p card start K-1"), HasSubstr("K-1 → In Progress"));
  exchange("tomas");

  EXPECT_THAT(exchange("ines"), HasSubstr("CONFLICT"));
  EXPECT_THAT(place.read(std::string("ines/") + CARD), AllOf(HasSubstr("it green."), HasSubstr("— green_")));
  place.write("ines/cards/web/_progress.md", "Written meanwhile.\n");
  // Whoever comes next and knows nothing of it takes no mark for settled.
  exchange("ines");
  // UU is git's mark for a file that both sides changed and nobody has settled. Adding the card
  // would clear it and commit the conflict's marks as text.
  EXPECT_THAT(git(place / "ines", {"status", "--porcelain"}), HasSubstr("UU " + std::string(CARD)));

  // Removes just the marks and keeps the lines of both sides, which is why the card below holds
  // her words and his. `--no-edit` takes the prepared message, so no editor opens.
  shell("ines", "sed -i -e '/^<<<<<<< /d' -e '/^=======$/d' -e '/^>>>>>>> /d' " + std::string(CARD) +
                    " && git add " + CARD + " && git commit --no-edit");
  // Her mended merge has to reach the remote before Tomas can fetch it.
  exchange("ines");
  exchange("tomas");
  for (const std::string person : {"ines", "tomas"}) {
    EXPECT_THAT(place.read(person + "/" + CARD),
                AllOf(HasSubstr("Make it green."), HasSubstr("— green_"), HasSubstr("assignee: \"tomas\""),
                      HasSubstr("by tomas"), Not(HasSubstr("<<<<"))));
    EXPECT_EQ(place.read(person + "/cards/_inbox.md"), "Which green?\n");
    EXPECT_EQ(place.read(person + "/cards/web/_progress.md"), "Written meanwhile.\n");
  }
  EXPECT_THAT(git(place / "tomas", {"log", "--format=%an %s"}), HasSubstr("ines Work in the hub"));
}

TEST_F(Procedures, commit_no_secrets_and_only_on_a_branch) {
  // With nothing ignored, it is up to the commands themselves to leave out the secrets and the
  // built index.
  place.write("ines/.gitignore", "");
  place.write("ines/tarnvel.secrets.env", "TOKEN=1\n");
  place.write("ines/docs/_kb_index.json", "{}");
  place.write("ines/docs/a.md", "# A\n");
  exchange("ines");
  EXPECT_THAT(git(place / "remote.git", {"ls-tree", "-r", "--name-only", "main"}),
              AllOf(HasSubstr("docs/a.md"), Not(HasSubstr("secrets")), Not(HasSubstr("_kb_index"))));

  // On a detached HEAD a commit would belong to no branch. Had the exchange committed b.md there,
  // switching to main would take the file away; that it is still there shows that it was left
  // alone, and the next exchange shares it.
  git(place / "ines", {"checkout", "-q", "--detach"});
  place.write("ines/docs/b.md", "# B\n");
  exchange("ines");
  git(place / "ines", {"switch", "-q", "main"});
  EXPECT_EQ(place.read("ines/docs/b.md"), "# B\n");
  exchange("ines");
  exchange("tomas");
  EXPECT_EQ(place.read("tomas/docs/b.md"), "# B\n");
}

/// The hub is a folder in a repository of code, has a repository of its own there, or lies where the code
/// does.
class ProceduresBesideCode : public Procedures, public ::testing::WithParamInterface<std::string> {
 protected:
  ProceduresBesideCode() {
    place.write(root + "/src/app.py", "finished");
    // The path starts at the hub: ".." leads from root/hub to the code, "." stays where both are
    // one folder.
    place.write(hub + "/tarnvel.yml", std::string(CONFIG) + "workspace: {code_repos: [{id: app, path: " +
                                          (hub == root ? "." : "..") + "}]}\n");
    place.write(hub + "/" + CARD, place.read(std::string("start/") + CARD));
    place.write(hub + "/.gitignore", place.read("start/.gitignore"));
    if (is_apart) {
      share(hub, "hub.git");
      // Written before the code's repository is made, so that the hub's repository does not get
      // into it.
      place.write(root + "/.gitignore", "/hub/\n");
    }
    share(root, "code.git");
  }

  // `-u` makes the remote's branch the upstream, and HEAD pushes the current branch under its own
  // name.
  void share(const std::string& folder, const std::string& remote) const {
    testing::make_repository(place / folder);
    let_work(folder, "tomas");
    git(place.path(), {"init", "-q", "--bare", remote});
    git(place / folder, {"remote", "add", "origin", place / remote});
    git(place / folder, {"push", "-q", "-u", "origin", "HEAD"});
  }
  /// All that the others can see of the code's and the hub's main branch.
  std::string seen_by_others() const {
    // Without `-m`, git shows no plain diff for a merge, and code that came in with the merge
    // commit itself would go unnoticed. The messages are part of the output, so a search covers
    // them too.
    std::string seen = git(place / "code.git", {"log", "-p", "-m", "main"});
    if (is_apart) seen += git(place / "hub.git", {"log", "-p", "-m", "main"});
    return seen;
  }

  // "inside" and "apart" have the same folders and differ in the repositories; "together" has one
  // folder for both.
  const bool is_apart = GetParam() == "apart";
  // Blank, quotes, dollar, ampersand and umlaut break a printed command that quotes the path
  // badly. `hub` is built from `root` and has to follow it.
  const std::string root = "Ines's $HOME & \"grüne\" Kiste",
                    hub = GetParam() == "together" ? root : root + "/hub";
};

TEST_P(ProceduresBesideCode, share_the_hub_and_nothing_unfinished) {
  place.write(root + "/src/app.py", "half a thought");
  place.write(root + "/src/new.py", "a staged thought");
  git(place / root, {"add", "src/new.py"});
  place.write(root + "/.env", "PASSWORD=secret");
  // Taken before the document is written: once that is committed, the status has to be the same
  // again, with the staged file still staged.
  const std::string before = git(place / root, {"status", "--porcelain"});
  place.write(hub + "/docs/a.md", "# Written first");
  exchange(hub);
  EXPECT_THAT(seen_by_others(),
              AllOf(HasSubstr("# Written first"), Not(HasSubstr("thought")), Not(HasSubstr("PASSWORD"))));
  EXPECT_EQ(git(place / root, {"status", "--porcelain"}), before);

  // Git merges nothing beside staged code.
  git(place / root, {"reset", "-q"});
  git(place.path(), {"clone", "-q", "code.git", "colleague"});
  place.write("colleague/src/theirs.py", "finished, too");
  git(place / "colleague", {"add", "."});
  git(place / "colleague", {"commit", "-qm", "Their code"});
  git(place / "colleague", {"push", "-q"});
  place.write(hub + "/docs/a.md", "# Written then");
  // Started in a subfolder of the code, where paths relative to the current folder would miss the
  // hub. The colleague's push makes a merge necessary, which touches none of the files changed
  // here.
  exchange(hub, root + "/src");
  EXPECT_THAT(seen_by_others(),
              AllOf(HasSubstr("# Written then"), Not(HasSubstr("thought")), Not(HasSubstr("PASSWORD"))));
}

TEST_P(ProceduresBesideCode, leave_out_what_a_loss_of_power_has_emptied) {
  place.write(hub + "/" + CARD, "");
  place.write(hub + "/docs/a.md", "# Written then");
  exchange(hub);
  // A committed empty card would show its old lines as removed, with a minus in front.
  EXPECT_THAT(seen_by_others(), AllOf(HasSubstr("# Written then"), Not(HasSubstr("-Make it blue"))));
}

TEST_P(ProceduresBesideCode, share_no_code_that_is_committed_only_to_try_it) {
  // The commit to which `main` returns before each attempt. "Their code" is pushed on top of it,
  // so `main` starts out one commit behind its upstream.
  const std::string start = git(place / root, {"rev-parse", "HEAD"});
  git(place / root, {"switch", "-qc", "idea"});
  place.write(root + "/src/app.py", "half a thought");
  git(place / root, {"commit", "-qam", "An idea"});
  git(place / root, {"push", "-q", "origin", "idea"});
  // Others' finished code comes with a merge of its own.
  git(place / root, {"switch", "-q", "main"});
  place.write(root + "/src/theirs.py", "finished, too");
  git(place / root, {"add", "src"});
  git(place / root, {"commit", "-qm", "Their code"});
  git(place / root, {"push", "-q"});
  int count = 0;
  // The unfinished code comes as a plain commit, as one after a merge of finished code, through a
  // merged branch, through a merge that keeps none of its content, and inside a merge commit. For
  // the last, `commit-tree` makes a commit with an unchanged tree, so the code stands in neither
  // parent.
  for (const char* trying : {
           "echo 'half a thought' > src/app.py && git commit -am 'Not ready'",
           "git commit --allow-empty -m Words && git merge --no-edit origin/main &&"
           "echo 'half a thought' > src/app.py && git commit -am 'Not ready'",
           "git merge --no-edit idea",
           "git merge --no-edit -s ours idea",  // takes nothing over but the commit itself
           "git branch words $(git commit-tree -p HEAD -m Words HEAD^{tree}) &&"
           "git merge --no-ff --no-commit words && echo 'half a thought' > src/new.py && git add src &&"
           "git commit --no-edit",
       }) {
    git(place / root, {"switch", "-q", "-C", "main", start});
    git(place / root, {"branch", "-q", "-u", "origin/main"});
    shell(root, trying);
    const std::string words = "# Written after " + std::to_string(++count);
    place.write(hub + "/docs/a.md", words);
    exchange(hub);
    EXPECT_THAT(seen_by_others(), Not(HasSubstr("thought"))) << trying;
    // In a shared repository a push of the hub's words would take the code's commits along, so the
    // words have to wait; a hub with its own repository can share them. The number keeps an
    // earlier round's words from counting.
    EXPECT_EQ(seen_by_others().find(words) != std::string::npos, is_apart) << trying;
  }
}

TEST_P(ProceduresBesideCode, share_no_code_whatever_a_person_has_set) {
  // With this setting a diff leaves out what lies outside the current folder, so changed code
  // could be overlooked.
  git(place / root, {"config", "diff.relative", "true"});
  // "matching" pushes the branches that exist under the same name on both sides. `idea` is such a
  // branch and gets a commit below that was not pushed.
  git(place / root, {"config", "push.default", "matching"});
  git(place / root, {"switch", "-qc", "idea"});
  git(place / root, {"push", "-q", "-u", "origin", "idea"});
  git(place / root, {"commit", "-q", "--allow-empty", "-m", "Half a thought"});
  git(place / root, {"switch", "-q", "main"});
  place.write(hub + "/docs/a.md", "# Written first");
  exchange(hub);
  EXPECT_THAT(seen_by_others(), HasSubstr("# Written first"));

  place.write(root + "/src/app.py", "half a thought");
  git(place / root, {"commit", "-qam", "Not ready"});
  place.write(hub + "/docs/a.md", "# Written then");
  exchange(hub);
  // Looks at all branches, since `idea` could have been pushed beside `main`.
  EXPECT_THAT(git(place / "code.git", {"log", "-p", "--all"}), Not(HasSubstr("thought")));
}

INSTANTIATE_TEST_SUITE_P(Hub, ProceduresBesideCode, ::testing::Values("inside", "apart", "together"));

/// A hub that was just made, beside what people keep: in a repository of its own, in a folder of the code's,
/// or where the code lies. The dashboards are built, and nobody has committed the code yet.
class ProceduresOfNewHubs : public Procedures, public ::testing::WithParamInterface<std::string> {
 protected:
  ProceduresOfNewHubs() {
    if (GetParam() != "own") place.write("work/src/app.py", "half a thought");
    for (const std::string folder : {"work", "work/hub"}) {
      place.write(folder + "/desktop.ini", "");
      place.write(folder + "/Offer 3.11.2026", "An offer");
    }
    // The hub is made in `folder` under `name`: "work" in "." is the repository's root itself,
    // "hub" in "work" a folder within it.
    const std::string name = hub == "work" ? "work" : "hub", folder = hub == "work" ? "." : "work";
    place.write("answers.yml", "{id: p, name: P, code: K, sections: [{name: web}], hub_name: " + name + "}");
    git(place.path(), {"init", "-q", "-b", "main", "work"});
    let_work("work", "ines");
    // Empty, so the first round has to create `main` on the remote.
    git(place.path(), {"init", "-q", "--bare", "-b", "main", "work.git"});
    git(place / "work", {"remote", "add", "origin", place / "work.git"});
    made = shell("", "dovrask hub create answers.yml --in " + folder);
    // Written after the hub was made, as a built page would be; it must not be shared.
    place.write(hub + "/site/index.html", "A page");
  }

  /// What the doctor tells, in one go.
  std::string follow_doctor() const {
    const std::string told = shell(hub, "dovrask --project p doctor");
    // The commands become one script that stops at the first failure, so a later one cannot hide
    // it. It runs in the folder above the repository, so the commands have to find their way
    // themselves.
    std::string commands = "set -e\n";
    for (const std::string_view line : lines_lf(told)) {
      if (line.starts_with("      ")) commands.append(line).append("\n");
    }
    return commands + shell("", commands);
  }

  const std::string hub = GetParam() == "inside" ? "work/hub" : "work";
  std::string made;
};

TEST_P(ProceduresOfNewHubs, share_the_hub_again_and_again_and_nothing_else) {
  const std::string page = hub == "work" ? "docs/a.md" : "hub/docs/a.md";
  for (int round = 1; round <= 4; ++round) {
    const std::string words = "Written in round " + std::to_string(round);
    place.write("work/" + page, words);
    // Rounds 1 and 2 follow the doctor, 3 and 4 the exchange, so both are also tried on a hub that
    // has been shared before.
    const std::string said = round <= 2 ? follow_doctor() : exchange(hub);
    EXPECT_EQ(git(place / "work.git", {"show", "main:" + page}), words) << made << said;
  }
  // The empty format drops the messages and leaves the names of the files that any commit on the
  // remote has touched, even if a later one removed them.
  const std::string shared = git(place / "work.git", {"log", "--all", "--format=", "--name-only"});
  EXPECT_THAT(shared, AllOf(Not(HasSubstr("src/")), Not(HasSubstr("site/"))));
  EXPECT_EQ(shared.find("Offer") != shared.npos, GetParam() != "together")
      << "it lies in the hub's own folder";
}

INSTANTIATE_TEST_SUITE_P(Hub, ProceduresOfNewHubs, ::testing::Values("own", "inside", "together"));

class ProceduresAmongCode : public Procedures {
 protected:
  ProceduresAmongCode() {
    // Turns the hub's repository into one of code with the hub in a folder. `-a` takes the line
    // added to tarnvel.yml into the same commit as the move.
    shell("ines",
          "mkdir hub && git mv .gitignore tarnvel.yml cards hub && "
          "echo 'workspace: {code_repos: [{id: app, path: ..}]}' >> hub/tarnvel.yml && "
          "git commit -qam 'The hub moves' && git push");
    shell("tomas", "git pull");
  }
};

TEST_F(ProceduresAmongCode, bring_the_work_to_a_colleague_and_leave_the_hub_on_its_branch) {
  // The commands with what stands in angle brackets, run from the hub.
  const auto run_filled = [&](const std::string& person, const Lines& commands) {
    for (std::string command : commands) {
      for (const auto& [name, value] : {std::pair<std::string, std::string>("<KEY>", "K-1"),
                                        {"<branch>", "K-1-blue"},
                                        {"<start>", "origin/main"},
                                        {"<code>", (place / person).string()}}) {
        // <code> becomes an absolute path, because the commands run in the hub's folder and not in
        // the repository's root.
        command = replace_all(command, name, value);
      }
      shell(person + "/hub", command);
    }
  };
  const std::string procedure = shell("tomas/hub", "dovrask --project p playbook implement-ai-card");
  const auto told = [&](const std::string& start) {
    // Finds a command between backticks by its beginning. A backtick at 40 gives 41, the first
    // character after it; npos + 1 wraps round to 0, which thus means that nothing was found.
    const std::size_t begin = procedure.find("`" + start) + 1;
    EXPECT_NE(begin, 0u) << start;
    return procedure.substr(begin, procedure.find('`', begin) - begin);
  };
  run_filled("tomas", commands("tomas/hub", "implement-ai-card", "Implement"));
  place.write("tomas/.worktrees/K-1/app.py", "blue");
  shell("tomas/.worktrees/K-1", "git add -A && git commit -qm 'K-1: blue'");
  run_filled("tomas", {told("git -C <code> push -u")});

  // This one line says that the checkout is still on `main`, neither ahead nor behind, and that
  // the worktree does not show up as an untracked folder.
  EXPECT_EQ(git(place / "tomas", {"status", "--short", "--branch"}), "## main...origin/main");
  exchange("ines/hub");
  // The exchange has fetched the branch, but the file is not among those of her own checkout: it
  // was not merged.
  EXPECT_EQ(git(place / "ines", {"show", "origin/K-1-blue:app.py"}), "blue");
  EXPECT_EQ(git(place / "ines", {"ls-files", "app.py"}), "");
  run_filled("ines", commands("ines/hub", "review-card", "Read what was done"));
  EXPECT_EQ(place.read("ines/.worktrees/K-1-review/app.py"), "blue");
  // She goes on with it.
  run_filled("ines", {told("git -C <code> worktree add .worktrees/<KEY> <branch>")});
  EXPECT_EQ(place.read("ines/.worktrees/K-1/app.py"), "blue");
}

}  // namespace
}  // namespace tarnvel
