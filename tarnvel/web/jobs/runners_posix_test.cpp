/*
 * Runs each kind of agent job against a temporary hub and a scripted agent, then checks what the
 * job leaves in its record and in the hub's files. A test plans the agent's steps, stores a
 * running record in the job's table, calls the runner and reads the record back. The record must
 * be stored first, because the runner is handed only the job's id or the hub to find it by. Two
 * tests run the job on a second thread, since something has to change while the agent is still at
 * work.
 */
#include <gmock/gmock.h>

#include <future>

#include "tarnvel/base/files.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/discovery.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/release.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/jobs.h"
#include "tests/support/agent.h"

namespace tarnvel::jobs {
namespace {

using testing::eventually;
using testing::FakeAgent;
using ::testing::HasSubstr;

// The tests lean on this start: K-1 is a story whose scope is marked as changed, and K-2 is its
// child, in progress. The next free key is therefore K-3.
class Runners : public ::testing::Test {
 protected:
  Runners() {
    folder.write("hub/tarnvel.yml", "project: {id: p, name: P, code: K}\nsections:\n  - name: a\n");
    write_text(card_file("K-1"), card("K-1", "type: story\n  scope: changed"));
    write_text(card_file("K-2"), card("K-2", "parent: K-1\n  status: In Progress"));
  }
  // A destructor's body runs before the members are destroyed, so the hub's folder still exists
  // during this wait.
  ~Runners() override { rebuild_wait(); }

  // `fields` lands behind a two-space indent, so each further field has to bring its own line
  // break and two spaces.
  static std::string card(const std::string& key, const std::string& fields) {
    return "---\ncard:\n  key: " + key + "\n  task: Task\n  " + fields + "\n---\n";
  }
  // Makes the folder too, so that a test or the agent can write to the path at once, even for a
  // card that does not exist yet.
  fs::path card_file(const std::string& key) const {
    make_folders(hub / "cards/a");
    return hub / "cards/a" / (key + ".md");
  }
  Map writes(const std::string& key, const std::string& fields) const {
    return {{"write", card_file(key).string()}, {"text", card(key, fields)}};
  }
  config::Config cfg() const { return config::load_config(hub); }
  cards::CardRecord read_card(const std::string& key) const {
    return nodes::find_card(cfg(), key).first.value();
  }
  // K-1's request goes from Blue to Red, with K-2 as the child to judge. `day` lets a test date
  // one record before another.
  void record_scope_change(Date day = today()) const {
    replan_watch::SectionGrade grade;
    grade.heading = "📝 Request";
    grade.before = "## 📝 Request\n\nBlue.\n";
    grade.after = "## 📝 Request\n\nRed.\n";
    replan_watch::write_record(cfg(), "K-1", {grade},
                               {.actor = "ana", .tier = "material", .children = {"K-2"}, .today = day});
  }

  // Discovery and knowledge runners take no id, so their records are stored under the hub's path.
  // `record` moves on to the new job, and ending() and field() read that one from then on.
  void store(JobTable& table, bool by_hub = false) {
    record = table.store(by_hub ? hub.string() : id, {{"status", "running"}});
  }
  /// "done", or "failed" and why.
  std::string ending() const {
    // Without an error the text is "done " with a trailing space, which the trim removes.
    return std::string(trim(record->text("status") + " " + record->text("error")));
  }
  std::string field(const char* key) const { return json_line(record->get(key)); }

  testing::Folder folder;
  // Built from `folder`, so it has to be declared after it.
  const fs::path hub = folder / "hub";
  FakeAgent agent;
  const std::string id = new_job_id();
  std::shared_ptr<JobRecord> record;
};

TEST_F(Runners, the_guards_run_also_after_a_failure_and_the_session_is_kept) {
  // The agent marks K-2 as Done on its own and then breaks off. The job fails, yet the guard must
  // still take the card back to To Test.
  agent.plan({writes("K-2", "status: Done"), {{"exit", 3}}});
  store(_agent_jobs);
  _run_agent_job(id, hub, agent.exe(), "ana", "Finish it");
  EXPECT_EQ(ending(), "failed RuntimeError: the agent ended without an answer (exit 3)");
  EXPECT_EQ(record->text("session_id"), "fake-session");
  EXPECT_THAT(field("lines"), HasSubstr("⚠ done guard: K-2.md"));
  EXPECT_THAT(read_text(card_file("K-2")), HasSubstr("reverted to To Test (job " + id + ")"));
  // The log holds the message as JSON, so \n is a backslash and an n here. The closing quote shows
  // that nothing follows the request.
  EXPECT_THAT(agent.log(), HasSubstr(R"(Request of ana:\n\nFinish it")"));
}

TEST_F(Runners, a_session_is_resumed_or_else_begun_afresh) {
  const testing::Env lost("FAKE_LOST", "lost");
  agent.plan({{{"say", "Built."}}});
  // "lost" has to come last: the check after the loop reads the record of the final round.
  for (const std::string session : {"kept", "lost"}) {
    store(_agent_jobs);
    _run_agent_job(id, hub, agent.exe(), "ana", "Answer",
                   {.resume = session, .fresh_message = "Request, answer"});
    EXPECT_EQ(ending() + " " + record->text("summary"), "done Built.");
    // A resumed session gets just the answer; a fresh one knows nothing of the earlier talk and
    // needs the request as well.
    EXPECT_THAT(agent.log(), HasSubstr(session == "kept" ? R"("text": "Answer")" : "Request, answer"));
  }
  EXPECT_EQ(field("lines"), R"(["↻ the earlier session is gone — starting afresh", "Built."])");
}

TEST_F(Runners, planning_jobs_ask_the_chosen_model_and_keep_their_results) {
  // The add-card job below runs on this same plan, and its one card becomes K-3.
  agent.plan(
      {{{"say", R"({"sections": [{"name": "b"}], "cards": [{"title": "Form"}], "readback": "So."})"}}});
  store(_discovery_jobs, true);
  _run_discovery_job(hub, agent.exe(), "claude:opus", {.requirement = "A shop"});
  EXPECT_EQ(ending() + " " + discovery::proposal(hub).get("mode").text(), "done live");
  EXPECT_THAT(agent.log(), HasSubstr("--model=opus"));
  EXPECT_EQ(field("lines"), "null") << "people see no JSON";

  store(_addcard_jobs);
  _run_addcard_job(id, hub, agent.exe(), {.section = "a", .requirement = "A form", .actor = "ana"});
  EXPECT_EQ(ending() + " " + field("created"), R"(done ["K-3"])");

  store(_breakdown_jobs);
  // The executable handed in is not Codex. The job must fail rather than quietly use it for the
  // model that was asked for.
  _run_breakdown_job(id, hub, agent.exe(), "K-1", {.model = "codex", .actor = "ana"});
  EXPECT_EQ(ending(), "failed RuntimeError: Codex was not found on this machine");

  // The braces in the prose must not be taken for the start of the JSON, and the fenced block must
  // stay out of the lines that people see.
  agent.plan({{{"say", "Two {small} cards:\n\n```json\n{\"cards\": [{\"title\": \"Form\"}]}\n```"}}});
  store(_breakdown_jobs);
  _run_breakdown_job(id, hub, agent.exe(), "K-1", {.actor = "ana"});
  EXPECT_EQ(ending() + field("lines"), R"(done["Two {small} cards:"])");

  store(_knowledge_jobs, true);
  agent.plan({{{"run", "mkdir -p hub/docs && echo '# P' > hub/docs/execution-plan.md"}}});
  _run_knowledge_job(hub, agent.exe(), "full", "");
  EXPECT_EQ(ending(), "done");
  EXPECT_THAT(field("result"), HasSubstr(R"("degraded": false, "analyzed": )"));

  store(_intake_jobs);
  // An intake without an agent still counts as done: it says so in its lines and leaves its entry
  // in the inbox.
  _run_intake_job(id, hub, "", "K-1", {.actor = "ana"});
  EXPECT_THAT(ending() + field("lines"), HasSubstr("done[\"no agent on this machine"));
  EXPECT_THAT(folder.read("hub/cards/_inbox.md"), HasSubstr("Intake of K-1"));
}

TEST_F(Runners, a_scope_check_leaves_a_verdict_or_why_there_is_none) {
  const auto check = [&](const std::string& exe) {
    store(_scope_jobs);
    // This name climbs out towards K-2's card. The job must judge K-1's own latest record instead
    // and leave that card as it was, which the last check compares.
    _run_scopecheck_job(id, hub, exe, "K-1", {.record = "../../../a/K-2.md"});
    return ending();
  };
  const auto verdict = [&] { return replan_watch::latest_record(cfg(), "K-1").value().verdict.value(); };
  const std::string bystander = read_text(card_file("K-2"));
  EXPECT_EQ(check(agent.exe()), "failed ValueError: no scope-change record to judge");
  record_scope_change();
  EXPECT_EQ(check(""), "done");
  EXPECT_EQ(verdict().none, "no agent available");
  // An answer without a verdict fails the job, but the reason is still written to the record, so
  // that a reader sees why there is none.
  agent.plan({{{"say", "No idea."}}});
  EXPECT_THAT(check(agent.exe()), HasSubstr("failed"));
  EXPECT_THAT(verdict().none, HasSubstr("holds no verdict"));
  agent.plan({{{"say", R"({"cards": [{"key": "K-2", "outdated": true, "why": "Red"}], "summary": "S"})"}}});
  EXPECT_EQ(check(agent.exe()), "done");
  EXPECT_EQ(field("outdated") + field("total"), R"(["K-2"]1)");
  EXPECT_EQ(read_text(card_file("K-2")), bystander);
}

TEST_F(Runners, a_new_plan_clears_only_the_scope_change_that_it_was_made_for) {
  store(_breakdown_jobs);
  _run_ground_job(id, hub, agent.exe(), "K-9", {});
  // The log is appended to show that it is empty: for an unknown card the agent is not even
  // started.
  EXPECT_EQ(ending() + agent.log(), "failed ValueError: no card 'K-9' in this hub");

  record_scope_change(add_days(today(), -1));
  // The agent writes K-3 and then waits for release(), which keeps the job open for the second
  // scope change.
  agent.plan({writes("K-3", "parent: K-1"), agent.hold()});
  const auto replan = [&] { _run_ground_job(id, hub, agent.exe(), "k-1", {.actor = "ana", .delta = true}); };
  store(_breakdown_jobs);
  auto running = std::async(std::launch::async, replan);
  // Once K-3 is there, the agent is at work on the older change. Recording the next one sooner
  // could let the job plan for both.
  EXPECT_TRUE(eventually([&] { return is_file(card_file("K-3")); }));
  record_scope_change();
  agent.release();
  running.get();
  EXPECT_EQ(ending() + " " + field("created"), R"(done ["K-3"])");
  EXPECT_THAT(agent.log(),
              ::testing::ContainsRegex("playbook ground-card` and follow it for K-1.*Blue.*Red"));
  // The plan was made for yesterday's record, so the change that came during the run keeps the
  // mark on the card.
  EXPECT_EQ(read_card("K-1").scope, "changed");

  // Nothing changes during this second run, so its plan covers the latest record and the mark
  // goes.
  replan();
  EXPECT_EQ(read_card("K-1").scope, "");
  EXPECT_THAT(read_text(card_file("K-1")), HasSubstr("re-planned after the scope change by ana"));
}

TEST_F(Runners, a_plan_for_which_nobody_answered_the_agent_is_no_plan) {
  record_scope_change();
  // After the unanswered question the agent goes on with a recommendation of its own. That must
  // not pass for a plan.
  agent.plan({FakeAgent::ask(), {{"say", "Which database? I recommend SQLite."}}});
  store(_breakdown_jobs);
  auto running = std::async(std::launch::async, [&] {
    _run_ground_job(id, hub, agent.exe(), "K-1", {.actor = "ana", .delta = true, .questions = true});
  });
  ASSERT_TRUE(eventually([&] { return questions::pending("agent", id).has_value(); }));
  // Ends the question as unanswered at once, so the test need not sit out a time limit.
  questions::expire("agent", id, questions::pending("agent", id)->id);
  running.get();
  EXPECT_EQ(ending(), "failed RuntimeError: nobody answered: Which database?");
  EXPECT_EQ(read_card("K-1").scope, "changed");
}

TEST_F(Runners, a_written_release_note_goes_to_review_unless_a_person_has_accepted_it) {
  release::Release planned = release::new_release(cfg(), "v1", {.keys = {"K-2"}, .actor = "ana"});
  planned.save(cfg());
  const fs::path draft = release::draft(cfg(), planned, "ana");
  const auto write = [&] {
    store(_breakdown_jobs);
    _run_communicate_job(id, hub, agent.exe(), "v1", {.actor = "ana", .output = "release-note"});
    // The job names the card of the note in its record; the bucket shows where that card stands
    // afterwards.
    return ending() + " " + read_card(record->text("note")).bucket;
  };
  const std::string hints =
      "failed RuntimeError: the agent has not written all of REL-V1: the template's hints "
      "still stand in it todo";
  // No steps are planned yet, so the draft keeps its hints and its card stays in To Do.
  EXPECT_EQ(write(), hints);
  // Here the agent moves the card to To Test by itself while the hints still stand. The job must
  // fail and put it back.
  agent.plan({{{"write", draft.string()},
               {"text", replace_all(read_text(draft), "status: To Do", "status: To Test")}}});
  EXPECT_EQ(write(), hints);

  // Read again after the runs above. The text before the first "## ✨" is kept and the rest
  // replaced, which removes the hints.
  const std::string template_text = read_text(draft);
  agent.plan(
      {{{"write", draft.string()},
        {"text", template_text.substr(0, template_text.find("## ✨")) + "## ✨ What's new\n\n- Pay\n"}}});
  EXPECT_EQ(write(), "done totest");
  EXPECT_THAT(read_text(draft), HasSubstr("→ **To Test** by the agent for ana: written, ready for review"));
  EXPECT_THAT(agent.log(), HasSubstr("playbook release-notes` and follow it for the release v1."));

  // Plays a person who accepts the note while the job runs: the card must stay Done and not fall
  // back to To Test.
  const std::string accepted =
      replace_all(read_text(draft), "status: To Test", "status: Done") + "ACCEPTED → Done\n";
  agent.plan({{{"write", draft.string()}, {"text", accepted}}});
  EXPECT_EQ(write(), "done done");
}

TEST_F(Runners, a_guide_with_an_unwritten_chapter_does_not_go_to_review) {
  release::Release planned = release::new_release(cfg(), "v1", {.keys = {"K-2"}, .actor = "ana"});
  planned.save(cfg());
  const fs::path draft = guide::draft(cfg(), planned, "ana");
  const fs::path chapter = guide::stage(cfg(), "v1", "pay", guide::NewChapter{});
  const std::string hints = read_text(draft);
  // The main page is now free of hints, so just the staged chapter can hold the guide back.
  write_text(draft, hints.substr(0, hints.find("<one bullet")) + "- **Pay** — how to pay.\n");
  const auto write = [&](const Map& step) {
    agent.plan({step});
    store(_breakdown_jobs);
    _run_communicate_job(id, hub, agent.exe(), "v1", {.actor = "ana", .output = "user-guide"});
    return record->text("status") + " " + read_card("GUIDE-V1").bucket;
  };
  EXPECT_EQ(write({{"say", "Written."}}), "failed todo");
  EXPECT_EQ(write({{"write", chapter.string()}, {"text", "# Pay\n\n## Pay a bill\n"}}), "done totest");
}

}  // namespace
}  // namespace tarnvel::jobs
