#include "tarnvel/base/entries.h"
#include "tarnvel/runner.h"
#include "tarnvel/runner/outbox.h"
#include "tarnvel/runner/runner_fixture.h"

namespace tarnvel::runner {
namespace {

/// What becomes of a job's work when something goes wrong around it.
class Recovery : public RunnerTest {
 protected:
  /// Writes one file, commits another, and waits.
  void plan_half_a_job(const fs::path& hub) const {
    const std::string in_hub = "cd '" + testing::script_path(hub) + "' && ";
    agent.plan({{{"write", (hub / "open.md").string()}, {"text", "half"}},
                {{"run", in_hub + "echo half >committed.md && git add committed.md && git commit -qm half"}},
                {{"run", "echo $PPID >'" + testing::script_path(agent_pid) + "'; echo half done"}},
                agent.hold()});
  }
  void start_half_a_job(const std::string& id) {
    if (!process) start();
    EXPECT_TRUE(eventually([&] { return agent.log().find("half done") != std::string::npos; })) << id;
  }

  /// As it is when the power goes before the disk has what git wrote last.
  void empty_object(const std::string& name) const {
    const std::string id = testing::git(clone(), {"rev-parse", name});
    const fs::path file = clone() / ".git/objects" / id.substr(0, 2) / id.substr(2);
    EXPECT_TRUE(remove_file(file)) << name;
    write_text(file, "");
  }
  /// What a teammate has just pushed is in the runner's clone, but not yet merged.
  void fetch_from_teammate(const std::string& name) const {
    cloud.teammate.write(name, "theirs");
    cloud.teammate_pushes();
    testing::git(clone(), {"fetch", "-q", cloud.repository().string(), "main:refs/remotes/origin/main"});
  }
  std::string writes(const std::string& name) {
    agent.plan({{{"write", (clone() / name).string()}, {"text", name}}});
    return implement();
  }

  const fs::path agent_pid = machine / "agent_pid";
};

TEST_F(Recovery, a_killed_runner_tells_the_cloud_and_the_repeated_job_brings_all_its_work) {
  plan_half_a_job(clone());
  const std::string id = implement();
  start_half_a_job(id);
  kill_runner();
  const std::int64_t pid = std::stoll(read_text(agent_pid));
  EXPECT_TRUE(eventually([&] { return !pid_alive(pid); })) << "its agent works on";

  start();
  EXPECT_EQ(outcome(id), "stopped: the runner ended before the job did");
  const Value record = job_ledger::record(_audit_root(), id);
  EXPECT_EQ(record.get("status").text(), "stopped");
  EXPECT_NE(record.get("ended_at").text(), "");

  agent.plan({{{"say", "All there already."}}});
  EXPECT_EQ(repeated([&] { implement({}, {{"id", id}}); }, id), "done: All there already.");
  EXPECT_THAT(files(), AllOf(HasSubstr("open.md"), HasSubstr("committed.md")));
  EXPECT_THAT(trail(id), Contains("✔ the hub's changes are pushed"));
}

TEST_F(Recovery, a_service_that_ends_all_its_programs_at_once_publishes_nothing) {
  plan_half_a_job(clone());
  const std::string id = implement();
  start_half_a_job(id);
  run({"kill", std::string(trim(read_text(agent_pid))), std::to_string(process->pid())});
  EXPECT_EQ(process->wait(60), 0);
  EXPECT_EQ(outcome(id), "stopped: the runner was stopped");
  EXPECT_THAT(files(), AllOf(Not(HasSubstr("open.md")), Not(HasSubstr("committed.md"))));
}

TEST_F(Recovery, what_a_repeated_job_leaves_is_set_aside_too) {
  plan_half_a_job(clone());
  const std::string id = implement();
  start_half_a_job(id);
  stop();
  agent.plan({{{"write", (clone() / "later.md").string()}, {"text", "half"}},
              {{"run", "echo again"}},
              agent.hold()});
  start();
  implement({}, {{"id", id}});
  EXPECT_TRUE(agent_is_told("again"));
  kill_runner();

  agent.plan({{{"say", "Finished."}}});
  start();
  const std::string next = implement();
  EXPECT_EQ(outcome(next), "done: Finished.");
  EXPECT_EQ(testing::git(clone(), {"status", "--porcelain"}), "");
  const std::string line = trail(next).front();
  EXPECT_THAT(testing::git(clone(), {"ls-tree", "--name-only", set_aside(line)}),
              AllOf(HasSubstr("open.md"), HasSubstr("committed.md"), HasSubstr("later.md")));
}

TEST_F(Recovery, no_outage_and_no_kill_loses_an_outcome) {
  agent.plan(
      {{{"write", (clone() / "notes.md").string()}, {"text", "kept"}}, agent.hold(), {{"say", "Written."}}});
  const std::string id = implement();
  start();
  EXPECT_TRUE(agent_is_told("implement-ai-card"));
  cloud.set_away(true);
  agent.release();
  EXPECT_TRUE(eventually([] { return state().get("last_error").text().starts_with("no answer from"); }));
  EXPECT_TRUE(state().get("job").is_null());
  kill_runner();
  const std::size_t claims = cloud.posts("claim").size();

  start();
  EXPECT_TRUE(eventually([] { return state().get("last_error").text().starts_with("no answer from"); }));
  EXPECT_EQ(cloud.posts("claim").size(), claims);
  cloud.set_away(false);
  EXPECT_EQ(outcome(id), "done: Written.");
  EXPECT_THAT(files(), HasSubstr("notes.md"));
  EXPECT_THAT(trail(id),
              ElementsAre("▸ Write notes.md", "▸ Bash", "Written.", "✔ the hub's changes are pushed"));
  EXPECT_EQ(job_ledger::record(_audit_root(), id).get("status").text(), "done");
}

TEST_F(Recovery, an_outcome_arrives_with_the_token_of_a_new_pairing) {
  agent.plan(
      {{{"write", (clone() / "notes.md").string()}, {"text", "kept"}}, agent.hold(), {{"say", "Written."}}});
  const std::string id = implement();
  start();
  EXPECT_TRUE(agent_is_told("implement-ai-card"));
  cloud.change_token("a-new-token");
  agent.release();
  EXPECT_TRUE(becomes("needs-repair"));
  connect({cloud.url(), PlayedCloud::CODE});
  EXPECT_EQ(outcome(id), "done: Written.");
  EXPECT_THAT(files(), HasSubstr("notes.md"));
}

TEST_F(Recovery, a_cloud_that_refuses_one_outcome_and_has_no_releases_accepts_the_machine) {
  cloud.meddle([](HttpExchange& request) {
    const bool is_outcome = request.target().ends_with("/status");
    if (!is_outcome && request.target().find("/release") == std::string::npos) return false;
    request.reply(is_outcome ? 403 : 404, {}, R"({"error": "not for you"})");
    return true;
  });
  start();
  implement();
  EXPECT_TRUE(eventually([] {
    return state().get("last_error").text() == "the outcome of job job-1 was not delivered: not for you";
  }));
  EXPECT_TRUE(becomes("idle"));
}

TEST_F(Recovery, an_outcome_goes_to_its_own_cloud_only) {
  Outbox("acme").put({.cloud = "https://another.example", .job = "job-9", .posts = {{"/status", Map()}}});
  start();
  EXPECT_EQ(outcome(implement()), "done: Finished.");
  EXPECT_THAT(cloud.received(), Not(HasSubstr("job-9")));
  EXPECT_TRUE(Outbox("acme").empty());
}

TEST_F(Recovery, the_runners_clone_heals_itself) {
  start();
  EXPECT_EQ(outcome(implement()), "done: Finished.");
  const std::string in_hub = "cd '" + testing::script_path(clone()) + "' && ";
  const auto pushes = [&](const std::string& name) {
    agent.plan({{{"write", (clone() / name).string()}, {"text", name}}});
    EXPECT_EQ(outcome(implement()), "done: ");
    return files().find(name) != std::string::npos;
  };
  for (const char* name :
       {"index.lock", "HEAD.lock", "refs/heads/main.lock", "refs/remotes/origin/main.lock"}) {
    const fs::path lock = clone() / ".git" / name;
    write_text(lock, "");
    set_write_time(lock, fs::file_time_type::clock::now() - std::chrono::hours(1));
  }
  EXPECT_TRUE(pushes("after-the-locks.md"));

  // An agent that works on a branch of its own, with and without commits there.
  agent.plan(
      {{{"run",
         in_hub + "git checkout -qb mine && echo >a.md && git add a.md && git commit -qm a && echo >b.md"}}});
  EXPECT_EQ(outcome(implement()), "done: ");
  EXPECT_THAT(files(), AllOf(HasSubstr("a.md"), HasSubstr("b.md")));
  EXPECT_EQ(testing::git(clone(), {"branch", "--show-current"}), "main");
  agent.plan(
      {{{"run", in_hub + "git checkout -qb pushed && echo >c.md && git add c.md && git commit -qm c && "
                         "git push -q origin pushed"}}});
  EXPECT_EQ(outcome(implement()), "done: ");
  EXPECT_THAT(files(), HasSubstr("c.md"));

  // One that leaves a merge undone.
  agent.plan(
      {{{"run", in_hub +
                    "git checkout -qb other HEAD~1 && echo x >b.md && git add b.md && git commit -qm x && "
                    "git merge main"}}});
  outcome(implement());
  EXPECT_TRUE(pushes("after-the-merge.md"));
  EXPECT_EQ(testing::git(clone(), {"status", "--porcelain"}), "");
}

TEST_F(Recovery, a_loss_of_power_costs_the_runner_no_more_than_its_clone) {
  start();
  EXPECT_EQ(outcome(implement()), "done: Finished.");
  const std::string in_newest_clone = "cd \"$(dirname \"$(ls -t */tarnvel.yml | head -1)\")\" && ";
  for (const std::string name : {"index", "refs/heads/main", "HEAD"}) {
    const std::string file = slug(name) + ".md";
    write_text(clone() / ".git" / name, "");
    agent.plan({{{"run", in_newest_clone + "echo kept >" + file}}});
    const std::string id = implement();
    EXPECT_EQ(outcome(id), "done: ") << name;
    EXPECT_THAT(files(), HasSubstr(file)) << name << "\n" << join(trail(id), "\n");
  }
}

TEST_F(Recovery, a_loss_of_power_empties_gits_newest_objects_and_no_work_is_lost) {
  start();
  EXPECT_EQ(outcome(writes("first.md")), "done: ");
  for (const std::string object : {"HEAD^{tree}", "HEAD", "refs/remotes/origin/main"}) {
    const std::string file = slug(object) + ".md";
    fetch_from_teammate("beside-" + file);
    empty_object(object);
    EXPECT_EQ(outcome(writes(file)), "done: ") << object;
    EXPECT_THAT(files(), AllOf(HasSubstr("\n" + file), HasSubstr("beside-" + file)));
  }
}

TEST_F(Recovery, a_loss_of_power_loses_no_work_that_waits) {
  start();
  EXPECT_EQ(outcome(writes("first.md")), "done: ");

  // It stays in the clone while the hub's git is away.
  fs::path closed = close_for_the_runner();
  EXPECT_THAT(outcome(writes("late.md")), HasSubstr("the runner tries again"));
  stop();
  fetch_from_teammate("meanwhile.md");
  empty_object("refs/remotes/origin/main");
  fs::remove(closed);
  const fs::path away = machine / "away";
  fs::rename(cloud.repository(), away);
  start();
  EXPECT_THAT(outcome(writes("none.md")), StartsWith("failed: the hub could not be cloned: "));
  fs::rename(away, cloud.repository());
  EXPECT_TRUE(eventually([&] { return files().find("late.md") != std::string::npos; }));

  // Nobody else has what was lost.
  closed = close_for_the_runner();
  EXPECT_THAT(outcome(writes("later.md")), HasSubstr("the runner tries again"));
  stop();
  empty_object("HEAD");
  start();
  const std::string next = writes("next.md");
  EXPECT_THAT(outcome(next), StartsWith("done: "));
  fs::remove(closed);
  EXPECT_TRUE(eventually([&] { return files().find("next.md") != std::string::npos; }));
  const std::string line = trail(next).front();
  EXPECT_THAT(line, HasSubstr("the runner's clone of the hub was damaged and is made anew"));
  EXPECT_EQ(read_text(line.substr(line.find(" in /") + 4) + "/later.md"), "later.md");
}

TEST_F(Recovery, files_that_a_loss_of_power_has_emptied_reach_nobody) {
  start();
  EXPECT_EQ(outcome(writes("first.md")), "done: ");
  const auto settings_written = [&] { return change_time(clone() / ".git/config"); };
  const auto before = settings_written();
  write_text(clone() / "first.md", "");
  const std::string next = writes("next.md");
  EXPECT_EQ(outcome(next), "done: ");
  EXPECT_EQ(testing::git(cloud.repository(), {"show", "main:first.md"}), "first.md");
  EXPECT_EQ(testing::git(clone(), {"show", set_aside(trail(next).front()) + ":first.md"}), "");
  EXPECT_EQ(settings_written(), before) << "git does not flush them";
}

TEST_F(Recovery, a_lock_among_gits_objects_is_no_lost_one) {
  start();
  EXPECT_EQ(outcome(writes("first.md")), "done: ");
  write_text(clone() / ".git/objects/maintenance.lock", "");
  fs::rename(cloud.repository(), machine / "away");
  EXPECT_THAT(outcome(writes("late.md")), HasSubstr("the runner tries again"));
}

TEST_F(Recovery, finished_work_goes_out_without_what_a_stopped_job_left) {
  start();
  for (const std::string branch : {"main", "own"}) {
    const fs::path closed = close_for_the_runner();
    const std::string finished = "finished-" + branch + ".md", half = "half-" + branch + ".md";
    EXPECT_THAT(outcome(writes(finished)), HasSubstr("the runner tries again"));
    agent.plan(
        {{{"run", "cd '" + testing::script_path(clone()) + "' && git checkout -q -B " + branch +
                      " && echo >" + half + " && git add . && git commit -qm half && echo now " + half}},
         agent.hold()});
    implement();
    EXPECT_TRUE(agent_is_told("now " + half));
    kill_runner();
    fs::remove(closed);
    start();
    EXPECT_TRUE(eventually([&] { return files().find(finished) != std::string::npos; }));
    EXPECT_THAT(files(), Not(HasSubstr(half)));

    agent.plan({});
    const std::string next = implement();
    EXPECT_EQ(outcome(next), "done: ");
    EXPECT_THAT(files(), Not(HasSubstr(half)));
    EXPECT_THAT(testing::git(clone(), {"ls-tree", "--name-only", set_aside(trail(next).front())}),
                HasSubstr(half));
  }
}

TEST_F(Recovery, a_chat_goes_on_only_with_the_same_person) {
  const std::string board = "chats/" + std::string(PlayedCloud::GUID) + ".json";
  machine.write(board, R"({"session_id": "on-the-board", "harness": "claude-cli"})");
  start();
  const auto resumed = [&](const Value& requester) {
    const std::size_t before = agent.log().size();
    outcome(cloud.offer("chat", {{"text", "Hi"}}, {{"requested_by", requester}}));
    return agent.log().find("--resume=", before) != std::string::npos;
  };
  const Map ada = {{"id", "u1"}, {"handle", "ada"}}, bo = {{"id", "u2"}, {"handle", "ada"}};
  EXPECT_FALSE(resumed(ada));
  EXPECT_TRUE(resumed(ada));
  EXPECT_FALSE(resumed(bo));
  EXPECT_FALSE(resumed(Map()));
  EXPECT_FALSE(resumed(Map()));
  EXPECT_THAT(machine.read(board), HasSubstr("on-the-board"));
}

}  // namespace
}  // namespace tarnvel::runner
