/*
 * Runs jobs end to end with a played cloud, a planned agent and real git. The first test takes one
 * job from pairing through a question to the push, then compares what was printed, sent, recorded
 * and left on disk. The second kills a job halfway and looks for its work after the next one. A
 * plan is set before the agent gets to its job, and trail and record are read after the outcome.
 */
#include "tarnvel/runner/runner_fixture.h"

namespace tarnvel::runner {
namespace {

// Each of these starts a hundred processes of git. More tests of jobs are in the files for systems where that
// is quick.
using Jobs = RunnerTest;

TEST_F(Jobs, go_from_pairing_to_done_and_the_ledger_tells_it_all) {
  agent.plan({{{"say", "Reading the card."}},
              {{"run", "echo \"actor=$TARNVEL_ACTOR\"; env"}},
              {{"say", "One thing is open."}},
              FakeAgent::ask(),
              {{"write", (clone() / "notes.md").string()}, {"text", "SQLite it is\n"}},
              {{"say", "Done:\n" + std::string(400, 'x')}}});
  std::string printed =
      command({"runner", "connect", "--cloud", cloud.url() + "/", "--code", PlayedCloud::CODE});
  EXPECT_EQ(printed, "✔ paired with Acme Ltd (" + cloud.url() + ")\n0");
  const std::string id = implement({{"teammate_handle", "Robin"}});
  start();

  const Value asked = question(id);
  EXPECT_EQ(asked.get("preface").text(), "One thing is open.");
  EXPECT_EQ(json_line(state().get("job")),
            R"({"id": "job-1", "type": "implement", "label": "card SH-1", "hub": "Shop"})");
  cloud.answer(asked.get("qid"), {{"Which database?", "SQLite"}});
  // The outcome is cut at 300 characters: 6 for "Done:" and its line break, then 294 of the 400.
  // The ledger keeps the whole answer, 6 + 400 = 406.
  EXPECT_EQ(outcome(id), "done: Done:\n" + std::string(294, 'x'));
  EXPECT_THAT(trail(id), ElementsAre("Reading the card.", "▸ Bash", "One thing is open.", "▸ Write notes.md",
                                     "Done:", std::string(400, 'x'), "✔ the hub's changes are pushed"));
  EXPECT_THAT(agent.log(), AllOf(HasSubstr("Run the implement-ai-card playbook for SH-1"),
                                 HasSubstr("actor=Robin"), HasSubstr(R"("Which database?": "SQLite")")));
  EXPECT_EQ(testing::git(cloud.repository(), {"show", "main:notes.md"}), "SQLite it is");
  EXPECT_EQ(testing::git(cloud.repository(), {"log", "-1", "--format=%an: %s"}),
            "Robin: card SH-1 (cloud job job-1)");

  const Value record = job_ledger::record(_audit_root(), id);
  EXPECT_EQ(record.get("status").text(), "done");
  EXPECT_EQ(record.get("argv").list().size(), 1u);
  EXPECT_THAT(record.get("prompt").text(), HasSubstr("Request of ada"));
  EXPECT_THAT(json_line(record.get("stdin_after")), HasSubstr("SQLite"));
  EXPECT_EQ(record.get("trail_sent"), Value(trail(id)));
  EXPECT_THAT(json_line(record.get("questions")), HasSubstr(R"("answered_by": "bo", "closed": true)"));
  EXPECT_EQ(record.get("answer_full").text().size(), 406u);
  std::size_t bytes = 0;
  const std::string received = cloud.received();
  for (const std::string_view line : lines_lf(received)) {
    // Counts what follows the first space, so "/api/runner/jobs/job-1/trail {}" adds 2.
    if (line.starts_with("/api/runner/jobs/")) bytes += line.size() - line.find(' ') - 1;
  }
  EXPECT_EQ(record.get("bytes_sent"), Value(bytes));
  EXPECT_THAT(command({"runner", "ledger"}), HasSubstr("acme     job-1  implement  done    ada  7"));
  EXPECT_EQ(command({"runner", "ledger", "job-"}), json_pretty(record) + "\n0");

  // The next job is another person's.
  agent.plan({{{"run", "echo \"then=$TARNVEL_ACTOR.\""}}});
  // This job names no handle, so the actor has to be empty. "Robin" here would be left over from
  // the job before.
  EXPECT_EQ(outcome(implement()), "done: ");
  EXPECT_THAT(agent.log(), HasSubstr("then=."));

  printed += stop();
  EXPECT_THAT(printed + agent.log() + cloud.received(), Not(HasSubstr(PlayedCloud::TOKEN)));
  EXPECT_THAT(printed, AllOf(Not(HasSubstr("Reading")), Not(HasSubstr(PlayedCloud::CODE))));
  for (const auto& entry : fs::recursive_directory_iterator(machine.path())) {
    // Stands before the skip of what is no regular file, so that the ledger's directories are
    // checked too.
    if (HOST_STYLE == Style::POSIX && is_inside(entry, _audit_root())) {
      EXPECT_EQ(entry.status().permissions() & ~fs::perms::owner_all, fs::perms::none) << entry;
    }
    if (!entry.is_regular_file() || entry.path().filename() == "pairings.json") continue;
    EXPECT_THAT(read_bytes(entry), Not(HasSubstr(PlayedCloud::TOKEN))) << entry;
  }
}

TEST_F(Jobs, that_are_killed_leave_their_work_aside) {
  const std::string in_hub = "cd '" + testing::script_path(clone()) + "' && ";
  // Leaves two kinds of work behind, an uncommitted file and an unpushed commit, then sleeps so
  // that the kill meets a running agent.
  agent.plan({{{"write", (clone() / "open.md").string()}, {"text", "half"}},
              {{"run", in_hub + "echo half >committed.md && git add committed.md && git commit -qm half"}},
              {{"sleep", 600}}});
  const std::string id = implement();
  start();
  // The second step has to end before the kill, or committed.md might not be there to be kept.
  EXPECT_TRUE(agent_is_told("\nran 0"));
  write_text(_kill_flag(), id);
  EXPECT_EQ(outcome(id), "stopped: stopped on the runner's machine");
  stop();

  // git refuses to change the index while this lock exists, so the next job can commit only if the
  // runner gets past it.
  write_text(clone() / ".git" / "index.lock", "");  // of a git that was killed, too
  agent.plan({{{"write", (clone() / "whole.md").string()}, {"text", "whole"}}});
  start();
  const std::string next = implement();
  EXPECT_EQ(outcome(next), "done: ");
  EXPECT_THAT(files(),
              AllOf(HasSubstr("whole.md"), Not(HasSubstr("open.md")), Not(HasSubstr("committed.md"))));
  const std::string line = trail(next).front();
  // Ends the test on a mismatch, because the name of what was set aside is read from this line.
  ASSERT_THAT(line, StartsWith("⚠ what the job " + id + " left unfinished is kept on the runner's machine"));
  EXPECT_THAT(testing::git(clone(), {"ls-tree", "--name-only", set_aside(line)}),
              AllOf(HasSubstr("open.md"), HasSubstr("committed.md")));
}

}  // namespace
}  // namespace tarnvel::runner
