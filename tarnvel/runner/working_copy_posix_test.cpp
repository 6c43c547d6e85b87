/*
 * Runs real jobs against the fixture's cloud while a person keeps a clone of the same hub, and
 * checks what reaches the hub, what reaches her clone and what stays on the machine. A test plans
 * the agent's steps, starts the runner, hands it jobs and then reads the cloud's files, the job's
 * trail or her folder. The plan has to be set before the job that follows it. Much of the
 * behaviour comes from WorkingCopy: mend and collect tidy the runner's clone, merge_others and
 * share bring work to the hub, and update_persons_clone lets hers follow.
 */
#include "tarnvel/base/entries.h"
#include "tarnvel/runner/runner_fixture.h"

namespace tarnvel::runner {
namespace {

/// A person works on the same hub, in a clone of her own.
class WorkingCopies : public RunnerTest {
 protected:
  WorkingCopies() {
    pair();
    // Clones into `work`, under the folder name that `hers` expects.
    command({"clone", cloud.hub_url()}, "", work.path());
    for (const char* setting : {"user.name", "user.email"}) testing::git(hers, {"config", setting, "ada"});
  }

  /// A step in which the agent makes a card, from a folder that is none of the runner's, and says its title.
  Map make_card() const {
    // The shell's process number makes each title differ. It is echoed only after the card was
    // made, so a title in the log means that a card exists.
    const std::string program = testing::script_path(argv({}).front());
    return {{"run", "cd '" + testing::script_path(work.path()) + "' && title=made-$$ && '" + program +
                        "' --project shop card new --section web --task $title && echo $title"}};
  }
  std::vector<std::string> made_titles() const {
    const std::string log = agent.log();
    std::vector<std::string> titles;
    // The log holds output in escaped form, so a printed title is followed by a backslash and an
    // "n". The command itself says "made-$$" and does not match.
    static const Pattern made(R"(made-\d+(?=\\n))");
    for (const Pattern::Match& match : made.all(log)) titles.emplace_back(group_text(log, match, 0));
    return titles;
  }
  // Her branch, all refs, stashes and changes to tracked files in one text, so that a single
  // comparison shows whether anything moved. Of untracked files it has the names but not the
  // contents.
  std::string all_of_hers() const {
    std::string all;
    for (const std::vector<std::string>& args : {std::vector<std::string>{"status", "--branch"},
                                                 {"log", "--all", "--format=%H %D"},
                                                 {"stash", "list"},
                                                 {"diff", "HEAD"}}) {
      all += testing::git(hers, args) + "\n";
    }
    return all;
  }

  const testing::Folder work;
  // Must stay below `work`, from which it is initialised.
  const fs::path hers = resolve(work / "SH-0d9f3c1e");
};

TEST_F(WorkingCopies, ten_jobs_on_two_machines_arrive_and_leave_a_persons_clone_alone) {
  write_text(hers / "stashed.md", "later");
  testing::git(hers, {"stash", "--include-untracked"});
  write_text(hers / "notes.md", "hers");
  testing::git(hers, {"add", "."});
  testing::git(hers, {"commit", "-qm", "not pushed"});
  // Starts before the unpushed commit, so both branches add notes.md and the merge below stops at
  // a conflict. She is left in the middle of it, with a stash, an unpushed commit and an untracked
  // file.
  testing::git(hers, {"checkout", "-qb", "private", "HEAD~1"});
  write_text(hers / "notes.md", "private");
  testing::git(hers, {"add", "."});
  testing::git(hers, {"commit", "-qm", "private"});
  run({"git", "merge", "main"}, {.cwd = hers});
  write_text(hers / "half.md", "a half-written file");
  const std::string before = all_of_hers();
  EXPECT_THAT(before, HasSubstr("both added"));

  // A registry folder of its own, with its own pairing, makes the second runner another machine
  // with another clone.
  const testing::Folder second;
  Environment elsewhere = environment();
  elsewhere["TARNVEL_REGISTRY_DIR"] = second.path().string();
  std::unique_ptr<Child> other;
  {
    const testing::Env there("TARNVEL_REGISTRY_DIR", second.path().string());
    pair();
  }
  const auto start_both = [&] {
    start();
    other = std::make_unique<Child>(argv({"runner", "start", "--supervised"}), RunOptions{.env = elsewhere},
                                    true);
  };
  // Waits for the last status that was posted, whatever it is, so callers compare it themselves.
  const auto end_of = [&](const std::string& id) {
    const std::string path = "jobs/" + id + "/status";
    EXPECT_TRUE(eventually([&] {
      const List posts = cloud.posts(path);
      return !posts.empty() && posts.back().get("status").text() != "running";
    })) << id;
    return cloud.posts(path).back().get("status").text();
  };

  // Both make their first card at the same moment, and give it the same key.
  agent.plan({make_card(), agent.hold(), {{"say", "Made."}}});
  start_both();
  std::vector<std::string> ids = {implement(), implement()};
  // Neither job may go on before both cards exist. If one were pushed earlier, the other could see
  // its key and no clash would come about.
  EXPECT_TRUE(eventually([&] { return made_titles().size() == 2; }));
  agent.release();
  for (int i = 0; i < 6; ++i) ids.push_back(implement());
  for (const std::string& id : ids) EXPECT_EQ(end_of(id), "done");

  // The long sleep keeps both jobs at work until their runners are killed.
  agent.plan({{{"run", "echo killed"}}, {{"sleep", 600}}});
  ids = {implement(), implement()};
  EXPECT_TRUE(eventually([&] {
    const std::string log = agent.log();
    // The second search begins behind the first find, so it takes the output of both jobs to end
    // the wait.
    const std::size_t first = log.find("killed\\n");
    return first != std::string::npos && log.find("killed\\n", first + 1) != std::string::npos;
  }));
  run({"kill", "-s", "KILL", std::to_string(other->pid())});
  other->wait(60);
  kill_runner();
  start_both();
  // The runners that come after the killed ones have to report the jobs that were cut off.
  for (const std::string& id : ids) EXPECT_EQ(end_of(id), "stopped");
  agent.plan({make_card(), {{"say", "Made."}}});
  for (const std::string& id : ids) {
    const std::string path = "jobs/" + id + "/status";
    // The path already has a "stopped" from before, with which end_of would return at once; a new
    // post has to come first.
    const std::size_t told = cloud.posts(path).size();
    implement({}, {{"id", id}});
    EXPECT_TRUE(eventually([&] { return cloud.posts(path).size() > told; }));
    EXPECT_EQ(end_of(id), "done");
  }

  const std::vector<std::string> titles = made_titles();
  // Two jobs at the same moment, six after them and two that were taken up again.
  EXPECT_EQ(titles.size(), 10u);
  std::set<std::string> keys;
  for (const std::string& title : titles) {
    // Git prints the file as "main:" and its path, which `git show` below takes as it is. Whole
    // words only, for made-12 would else be found in made-123.
    const std::string card = testing::git(cloud.repository(), {"grep", "-lw", title, "main"}),
                      key = upper(fs::path(card).stem().string());
    EXPECT_THAT(testing::git(cloud.repository(), {"show", card}), HasSubstr("key: " + key));
    keys.insert(key);
  }
  EXPECT_EQ(keys.size(), titles.size()) << files();
  // Shows that the keys did clash and that give_free_keys settled it, rather than that the jobs
  // happened to miss each other.
  EXPECT_THAT(cloud.received(), HasSubstr("others took the keys of new cards meanwhile: SH-"));
  EXPECT_EQ(all_of_hers(), before);
  // The comparison above covers only the name of this untracked file.
  EXPECT_EQ(read_text(hers / "half.md"), "a half-written file");
  other->close_input();
  other->wait(60);
}

TEST_F(WorkingCopies, are_offered_to_nobody_and_find_the_code_beside_the_persons) {
  work.write("app/main.cpp", "");
  work.write("SH-0d9f3c1e/own/main.cpp", "");
  // Both paths are relative to a hub folder. The code lies beside and in her clone and not the
  // runner's, so they must be resolved from hers.
  cloud.teammate.write("tarnvel.yml",
                       cloud.teammate.read("tarnvel.yml") +
                           "workspace: {code_repos: [{id: app, path: ../app}, {id: own, path: own}]}\n");
  cloud.teammate_pushes();
  const std::string program = testing::script_path(argv({}).front());
  agent.plan({{{"run", "cd '" + testing::script_path(hers) + "' && '" + program +
                           "' --project shop playbook implement-ai-card; echo list=$TARNVEL_HUB_LIST"}}});
  // Taken before the runner makes its clone, to compare with later.
  const std::string hubs = command({"hub", "list"});
  start();
  EXPECT_EQ(outcome(implement()), "done: ");
  EXPECT_THAT(agent.log(), AllOf(HasSubstr("the hub: `" + clone().string()),
                                 HasSubstr("`app`: `" + (resolve(work.path()) / "app").string() + "`"),
                                 HasSubstr("`own`: `" + (hers / "own").string() + "`"),
                                 HasSubstr("runner-hubs/acme/registry.json")));
  // The runner's clone stands in a list of its own, which its agents get; in hers it would be a
  // second hub with the same name.
  EXPECT_EQ(command({"hub", "list"}), hubs);
  EXPECT_THAT(command({"--project", "shop", "whoami"}), Not(HasSubstr("ambiguous")));
}

TEST_F(WorkingCopies, take_a_persons_along_where_nothing_is_in_the_way) {
  write_text(hers / "private.md", "mine");
  // Lets a job write a file and tells whether her clone has one of that name, be it the job's or
  // her own. Either way the hub must have the file, and nothing private of hers.
  const auto has_after_job = [&](const std::string& name) {
    agent.plan({{{"write", (clone() / name).string()}, {"text", name}}});
    EXPECT_EQ(outcome(implement()), "done: ");
    EXPECT_THAT(files(), AllOf(HasSubstr(name), Not(HasSubstr("private.md"))));
    return is_file(hers / name);
  };
  start();
  EXPECT_TRUE(has_after_job("first.md"));
  // No "behind" or "ahead": after the merge her origin/main is moved as well.
  EXPECT_EQ(testing::git(hers, {"status", "--porcelain", "--branch"}),
            "## main...origin/main\n?? private.md");

  const std::string before = all_of_hers();
  write_text(hers / "second.md", "in the way");
  // True because of her own file; the next line shows that it was not overwritten.
  EXPECT_TRUE(has_after_job("second.md"));
  EXPECT_EQ(read_text(hers / "second.md"), "in the way");
  fs::remove(hers / "second.md");
  // A refused merge must leave her refs alone too, which is why origin/main is moved only after it
  // succeeded.
  EXPECT_EQ(all_of_hers(), before);

  testing::git(hers, {"checkout", "-qb", "own"});
  // Only a clone that has the usual branch checked out follows.
  EXPECT_FALSE(has_after_job("third.md"));
  testing::git(hers, {"checkout", "-q", "main"});

  const fs::path new_card = hers / "cards/web/SH-9.md";
  write_text(new_card, "hers");
  // The paths differ, so git alone would merge this without a word; is_key_in_use stops it.
  EXPECT_FALSE(has_after_job("cards/web/SH-2/SH-9.md")) << "one key for two cards";
  fs::remove(new_card);
  // With nothing in the way she gets what was held back before, too.
  EXPECT_TRUE(has_after_job("fourth.md"));
  EXPECT_TRUE(is_file(hers / "third.md"));

  // Git counts ignored files as expendable and would overwrite this one in a merge without
  // --no-overwrite-ignore. The result of the call is not looked at, as her file exists in any
  // case.
  write_text(hers / ".git/info/exclude", "settings.json\n");
  write_text(hers / "settings.json", "hers alone");
  has_after_job("settings.json");
  EXPECT_EQ(read_text(hers / "settings.json"), "hers alone");
}

TEST_F(WorkingCopies, take_no_branch_for_an_option) {
  // Given bare to `git fetch` this would be an option whose value is run as a command. ${IFS}
  // stands for the space that a branch name cannot have.
  const std::string branch = "refs/heads/--upload-pack=touch${IFS}ran;git-upload-pack";
  for (const fs::path& repository : {cloud.repository(), hers}) {
    // `git branch` refuses a name that begins with a dash, update-ref takes the full one.
    testing::git(repository, {"update-ref", branch, "main"});
    testing::git(repository, {"symbolic-ref", "HEAD", branch});
  }
  agent.plan({{{"write", (clone() / "notes.md").string()}, {"text", ""}}});
  start();
  EXPECT_EQ(outcome(implement()), "done: ");
  EXPECT_TRUE(is_file(hers / "notes.md"));
  // What the command in the name would have made.
  EXPECT_FALSE(is_file(hers / "ran"));
}

TEST_F(WorkingCopies, keep_what_nobody_shares_without_a_word) {
  // Git refuses submodules from a local path unless told otherwise. The line added inside it is a
  // change that the hub's commit cannot hold, and that must not count as work left behind.
  const std::string add_changed_submodule =
      "cd '" + testing::script_path(clone()) + "' && git -c protocol.file.allow=always submodule add '" +
      testing::script_path(cloud.teammate.path()) + "' code && echo >>code/tarnvel.yml";
  agent.plan({{{"run", add_changed_submodule}},
              {{"write", (clone() / "shop.secrets.env").string()}, {"text", "KEY=1"}}});
  start();
  EXPECT_EQ(outcome(implement()), "done: ");
  agent.plan({});
  const std::string next = implement();
  EXPECT_EQ(outcome(next), "done: ");
  // Had the submodule's change counted as unfinished work, this job would have been told of
  // something set aside.
  EXPECT_THAT(trail(next), IsEmpty());
  EXPECT_THAT(files(), AllOf(HasSubstr("code"), Not(HasSubstr("secrets"))));
  EXPECT_EQ(read_text(clone() / "shop.secrets.env"), "KEY=1");
}

TEST_F(WorkingCopies, arrive_whatever_a_person_has_set_for_git) {
  // Each setting would break a step: signing fails, untracked files go unseen, the remote is not
  // called origin, and the hooks below refuse commits and checkouts.
  work.write("settings",
             "[commit]\ngpgSign = true\n[gpg]\nprogram = false\n[status]\nshowUntrackedFiles = no\n"
             "[clone]\ndefaultRemoteName = upstream\n[core]\nhooksPath = " +
                 testing::script_path(work / "hooks") + "\n");
  for (const char* hook : {"commit-msg", "prepare-commit-msg", "post-checkout"}) {
    testing::write_program(work / "hooks" / hook, "#!/bin/sh\necho names no ticket >&2; exit 1\n");
  }
  // Set before the start, so that the runner and its git see it.
  const testing::Env settings("GIT_CONFIG_GLOBAL", (work / "settings").string());
  agent.plan({{{"write", (clone() / "notes.md").string()}, {"text", ""}}});
  start();
  EXPECT_EQ(outcome(implement()), "done: ");
  EXPECT_THAT(files(), HasSubstr("notes.md"));
}

TEST_F(WorkingCopies, are_trusted_as_the_persons_own_is) {
  const testing::Env settings("CLAUDE_CONFIG_DIR", work.path().string());
  cloud.teammate.write(".claude/skills/deploy/SKILL.md", "---\nname: deploy\n---\n");
  cloud.teammate_pushes();
  start();
  EXPECT_THAT(outcome(implement()), AllOf(StartsWith("failed: "), HasSubstr(clone().string())));
  // The entry names her clone and not the runner's, so the second job passes only if her trust is
  // carried over.
  const Map trusted = {{hers.generic_string(), Map{{"hasTrustDialogAccepted", true}}}};
  work.write(".claude.json", json_line(Map{{"projects", trusted}}));
  EXPECT_EQ(outcome(implement()), "done: Finished.");
}

TEST_F(WorkingCopies, leave_out_repositories_that_agents_make) {
  const std::string in_hub = "cd '" + testing::script_path(clone()) + "' && ";
  // The new repository has no commit yet, and `git add --all` would fail on it and take notes.md
  // along. So mend hides the folder before anything is committed.
  agent.plan({{{"run", in_hub + "git init -q app && echo >app/main.c && echo >notes.md"}}});
  start();
  EXPECT_EQ(outcome(implement()),
            "done: a git repository in the hub is not shared, and stays on the runner's machine: " +
                (clone() / "app/").string());
  // The same plan again: the folder is now in git's exclude file, so people are not told twice.
  const std::string next = implement();
  EXPECT_EQ(outcome(next), "done: ");
  EXPECT_THAT(trail(next), ElementsAre("▸ Bash"));
  EXPECT_THAT(files(), AllOf(HasSubstr("notes.md"), Not(HasSubstr("app"))));
}

TEST_F(WorkingCopies, follow_the_history_that_others_rewrite_and_the_branch_that_they_rename) {
  // Lets the agent's shell change the cloud's repository while its job runs, between prepare and
  // deliver.
  const std::string in_cloud = "export GIT_DIR='" + testing::script_path(cloud.repository()) + "' && ";
  const auto job_writes = [&](const std::string& name, const std::string& meanwhile) {
    agent.plan({{{"run", in_cloud + meanwhile}}, {{"write", (clone() / name).string()}, {"text", name}}});
    EXPECT_EQ(outcome(implement()), "done: ") << name;
  };
  start();
  job_writes("leaked.md", "true");
  // Takes back the commit with leaked.md, which the runner's clone still has. A plain merge would
  // bring it to the hub again.
  testing::git(cloud.repository(), {"update-ref", "refs/heads/main", "main~1"});
  // A commit with the same files but no parent, so the job's work has no history in common with it
  // and has to be moved over by a rebase.
  job_writes("one.md",
             "git update-ref refs/heads/main "
             "$(git -c user.name=bo -c user.email=bo commit-tree -m anew 'main^{tree}')");
  testing::git(cloud.repository(), {"branch", "-m", "trunk"});
  // The job starts on trunk and is delivered to main, so both mend calls find another usual branch
  // than the one before.
  job_writes("two.md", "git branch -m main");
  EXPECT_THAT(files(), AllOf(HasSubstr("one.md"), HasSubstr("two.md"), Not(HasSubstr("leaked.md"))));
  // The commit without a parent and one for each of the last two jobs.
  EXPECT_EQ(testing::git(cloud.repository(), {"rev-list", "--count", "--branches"}), "3");
}

TEST_F(WorkingCopies, of_another_cloud_are_other_hubs) {
  // The same hub at the same server, but under another host name, which makes it another cloud's.
  testing::git(hers, {"remote", "set-url", "origin", replace_all(cloud.hub_url(), "127.0.0.1", "localhost")});
  agent.plan({{{"write", (clone() / "notes.md").string()}, {"text", ""}}});
  start();
  EXPECT_EQ(outcome(implement()), "done: ");
  EXPECT_FALSE(is_file(hers / "notes.md"));
}

TEST_F(WorkingCopies, keep_late_work_and_try_again_with_each_poll) {
  const fs::path hook = close_for_the_runner();
  agent.plan({{{"write", (clone() / "late.md").string()}, {"text", "ours"}}, {{"say", "Written."}}});
  start();
  // The job itself counts as done. share sees the push refused, finds nothing new from others and
  // gives up for now, with is_final false.
  EXPECT_THAT(outcome(implement()),
              AllOf(StartsWith("done: ⚠ the hub's changes are not pushed yet, the runner tries again: "),
                    HasSubstr("closed for now"), EndsWith("\nWritten.")));
  EXPECT_THAT(files(), Not(HasSubstr("late.md")));
  fs::remove(hook);
  // No further job is needed: a later poll delivers what waits.
  EXPECT_TRUE(eventually([&] { return files().find("late.md") != std::string::npos; }));

  close_for_the_runner();
  agent.plan({{{"write", (clone() / "later.md").string()}, {"text", "ours"}}});
  outcome(implement());
  // The same path with another text, while the runner's version still waits. The next try cannot
  // merge the two, and sets the runner's aside.
  cloud.teammate.write("later.md", "theirs");
  cloud.teammate_pushes();
  EXPECT_TRUE(eventually([] {
    return state().get("last_error").text().starts_with("late work has not reached the hub: work that conf");
  }));
  agent.plan({});
  const std::string next = implement();
  EXPECT_EQ(outcome(next), "done: ");
  // Told in the next job's trail, since the job that did the work was reported long before.
  EXPECT_THAT(trail(next), ElementsAre(StartsWith("⚠ work that conflicts with what others did is kept")));
}

}  // namespace
}  // namespace tarnvel::runner
