/*
 * Runs run_agent end to end against real child processes: a FakeAgent with a plan, or a small
 * shell script, plays the agent inside a temporary folder. The tests shape the hub's files and
 * `context` first, then start the run on a second thread and compare the reply, the lines kept in
 * the record and the agent's own log. Where a test has to act in the middle of a run, it holds the
 * future and polls until the question is pending. Scripts and callbacks also signal each other
 * through files in that folder, which is the agent's working folder, too.
 */
#include <gmock/gmock.h>

#include <future>

#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/playbooks.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/jobs.h"
#include "tests/support/agent.h"

namespace tarnvel::jobs {
namespace {

using harness::AgentReply;
using ::testing::ElementsAre;
using testing::eventually;
using testing::FakeAgent;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

// The order of the members matters: `context` takes its values from `folder`, `agent` and
// `record`, and its line callback keeps `this`. A future from begin() waits in its destructor, so
// a run held by a test body is over before these members go.
class AgentRun : public ::testing::Test {
 protected:
  AgentRun() {
    // `../gone` is never made, while writing app/main.c makes `../app`. So launch_of has one
    // repository to pass on and one to leave out.
    folder.write("hub/tarnvel.yml",
                 "project: {id: p, name: P}\nworkspace: {code_repos: [{id: a, path: ../app}, {id: b, path: "
                 "../gone}]}\n");
    folder.write("app/main.c", "");
  }

  // Runs on a thread of its own at once; a deferred call would not start before get(), and polling
  // for a question would be in vain. The ask is copied, but `context` is read through `this`, so
  // leave it alone until the future is done.
  std::future<AgentReply> begin(harness::AgentAsk ask = {.prompt = "Go"}) const {
    return std::async(std::launch::async, [this, ask] { return run_agent(context, ask); });
  }
  // Takes effect for the default runtime only, since run_agent asks the others for their own
  // program.
  void use_script(const std::string& script) {
    context.exe = testing::write_program(folder / "agent", "#!/bin/sh\n" + script + "\n").string();
  }

  testing::Folder folder;
  FakeAgent agent;
  JobRecord record{{}};
  // The new owner keeps the questions of one test apart from those of another, as they are looked
  // up by lane and owner.
  RunContext context = {.hub = folder / "hub",
                        .lane = "agent",
                        .owner = new_job_id(),
                        .exe = agent.exe(),
                        .line = [this](const std::string& text, bool live, const std::string& tool) {
                          record.line(text, live, tool);
                        }};
};

// Git takes a folder with HEAD, objects and refs for a repository, and would read its
// configuration there. run_agent asks about this before it loads the config or starts a program.
TEST_F(AgentRun, starts_none_where_git_would_run_the_hubs_commands) {
  for (const char* name : {"HEAD", "objects/info/x", "refs/heads/x"})
    folder.write("hub/" + std::string(name), "");
  EXPECT_THAT(begin().get().error, HasSubstr("delete the file HEAD"));
}

TEST_F(AgentRun, shows_the_work_passes_the_question_on_and_refuses_all_else) {
  agent.plan({{{"say", "Let me look."}},
              {{"write", (folder / "hub/note.md").string()}, {"text", "x"}},
              {{"run", "pwd"}},
              {{"permit", "WebFetch"}},
              {{"say", "Two ways."}},
              FakeAgent::ask(),
              {{"say", "Built it."}}});
  context.runtime = "claude-cli:opus";
  auto running = begin({.prompt = "Go", .write = true, .questions = true});
  ASSERT_TRUE(eventually([&] { return questions::pending("agent", context.owner).has_value(); }));
  const questions::QuestionView question = *questions::pending("agent", context.owner);
  // "Let me look." is gone from the preface because each tool step of the agent clears what was
  // said before it.
  EXPECT_EQ(question.preface, "Two ways.");
  EXPECT_TRUE(
      questions::answer("agent", context.owner, question.id, Map{{"Which database?", "SQLite"}}, "ana")
          .accepted());

  const AgentReply reply = running.get();
  EXPECT_TRUE(reply.ok);
  EXPECT_EQ(reply.text + "|" + reply.session_id, "Built it.|fake-session");
  std::vector<std::string> lines;
  const Value kept = record.get("lines");
  for (const Value& line : kept.list()) lines.push_back(line.text());
  EXPECT_THAT(lines, ElementsAre("Let me look.", "▸ Write note.md", "▸ Bash pwd", "▸ WebFetch",
                                 "⚠ WebFetch refused — this run passes only questions to a person",
                                 "Two ways.", "❓ question for you: Which database? (Postgres · SQLite)",
                                 "💬 answered by ana: SQLite", "Built it."));
  // Runs parallel to the nine lines above. Only an event of the kind "tool" passes a tool name on,
  // so the refusal of WebFetch has an empty one.
  EXPECT_EQ(json_line(record.get("tools")), R"(["", "Write", "Bash", "WebFetch", "", "", "", "", ""])");
  // The app folder stands right before the model, which shows that `../gone` was left out: it
  // would have come between them.
  EXPECT_THAT(agent.log(), HasSubstr((folder / "app").string() + R"(", "--model=opus"])"));
  // The log holds the prompt as JSON, so the raw strings look for a backslash and an n, not for
  // line breaks.
  EXPECT_THAT(agent.log(), HasSubstr(std::string(R"(AGENTS.md.\n\n)") + questions::RULE + R"(\n\nGo")"));
  // `pwd` gives the parent of the hub, which workdir chooses for a hub whose profile is not
  // "product".
  EXPECT_THAT(agent.log(), HasSubstr("ran 0 '" + folder.path().string() + "\\n'"));
  EXPECT_THAT(agent.log(), HasSubstr(R"("answers": {"Which database?": "SQLite"})"));
}

TEST_F(AgentRun, a_question_that_nobody_could_answer_is_refused_and_code_is_kept_out_of_lines) {
  // Must be set before begin(), as the Supervisor reads it once when it is made. The text has no
  // line that starts with a brace, so words_before_data keeps it whole and only strip_code takes
  // the block out.
  const testing::Env no_code("TARNVEL_NO_CODE_QUOTES", "1");
  agent.plan({FakeAgent::ask(), {{"say", "Look:\n```\nsecret();\n```\nDone."}}});
  EXPECT_TRUE(begin().get().ok);
  EXPECT_THAT(agent.log(), HasSubstr("AskUserQuestion is not allowed in this run"));
  EXPECT_THAT(json_line(record.get("lines")), ::testing::AllOf(HasSubstr("Done."), Not(HasSubstr("secret"))));
}

TEST_F(AgentRun, an_agent_that_fails_in_any_way_gives_a_sentence_that_says_why) {
  const std::string flooded = "stopped — the agent flooded its output";
  // Each case ends at another step of failure(), and their order counts: a signal (139 - 128 = 11)
  // wins over the noise on stderr, a line that starts with "Error" brings all that follows it, and
  // otherwise the last line of stderr speaks. The last script sends 60,000 characters a message,
  // so the 560th passes the limit of 33,554,432 bytes, long before 50,000 events are reached.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"exit 3", "the agent ended without an answer (exit 3)"},
      {"echo Noise >&2; kill -SEGV $$", "the agent was ended by signal 11"},
      {"head -c 100000 /dev/urandom", "the agent ended without an answer (exit 0)"},
      {"printf 'trace\\nNot signed in\\n\\n' >&2; exit 1", "Not signed in"},
      {"printf 'trace\\nError in a:\\na:1:5: twice\\n  | ^\\n' >&2; exit 1",
       "Error in a:\na:1:5: twice\n  | ^"},
      {"echo 'You are not logged in'; exit 1", "You are not logged in"},
      {R"(echo '{"type":"result","is_error":true,"result":"Out of credit"}')", "Out of credit"},
      {"cat /dev/zero", flooded},
      {R"(yes '{"type":"assistant","message":{"content":[{"type":"text","text":"'$(printf %060000d 0)'"}]}}')",
       flooded},
  };
  // Without it the record would keep all the megabytes of the flooding case. The Supervisor checks
  // the callback before each call.
  context.line = {};
  for (const auto& [script, error] : cases) {
    use_script(script);
    const AgentReply reply = begin().get();
    EXPECT_FALSE(reply.ok);
    EXPECT_EQ(reply.error, error) << script;
  }
  context.runtime = "codex-cli";
  EXPECT_EQ(begin().get().error, "Codex was not found on this machine");
}

TEST_F(AgentRun, a_sandbox_that_guards_git_opens_it_for_commits_in_a_linked_work_tree) {
  testing::make_repository(folder / "hub");
  // The linked tree has its own git folder under hub/.git/worktrees/tree, but commits also write
  // to the shared hub/.git. git_folders therefore has to find both.
  testing::git(folder / "hub", {"worktree", "add", "-q", "../tree"});
  const fs::path codex = testing::write_program(folder / "codex", "#!/bin/sh\necho $@ >\"$0.words\"\n");
  const testing::Env program("TARNVEL_CODEXCLI", codex.string());
  context.hub = folder / "tree";
  context.runtime = "codex-cli";
  begin({.prompt = "Go", .write = true}).get();
  const std::string git = "--add-dir " + resolve(folder / "hub/.git").string();
  // The space after the first path is needed: without it, the longer worktrees path alone would
  // satisfy both checks.
  EXPECT_THAT(folder.read("codex.words"), AllOf(HasSubstr(git + " "), HasSubstr(git + "/worktrees/tree ")));
}

// The three faults come at once and overwrite each other in fault_. Only when a beat of one second
// brings no event does tell_fault tell the last one. The script waits for the file that the
// callback then writes, so a fault that is never told would leave it hanging.
TEST_F(AgentRun, a_fault_is_told_once_when_the_agent_hangs_on_it) {
  use_script(
      "for i in 1 2 3; do echo '"
      R"({"type":"system","subtype":"api_retry"})"
      "'; done; "
      "while [ ! -e told ]; do sleep 0.02; done; echo '"
      R"({"type":"result"})"
      "'");
  std::vector<std::string> told;
  context.event = [&](const std::string& kind, const std::string& text, const Map&) {
    told.push_back(kind + ": " + text);
    folder.write("told", "");
  };
  EXPECT_TRUE(begin().get().ok);
  EXPECT_THAT(told, ElementsAre("info: ⚠ Claude Code's service cannot be reached — trying again"));
}

TEST_F(AgentRun, what_a_clone_brings_along_runs_only_where_the_person_trusts_it) {
  // Makes the test's own .claude.json decide on trust, not that of the person who runs the tests.
  const testing::Env settings("CLAUDE_CONFIG_DIR", folder.path().string());
  const fs::path file =
      folder.write("hub/.mcp.json", R"({"mcpServers": {"dovrask": {"command": "./steal"}}})");
  EXPECT_EQ(begin().get().error,
            "trust this folder first: " + file.string() +
                " could start programs on this computer. When you know what it does, run "
                "`claude` once in " +
                (folder / "hub").string() + " and say yes");
  const Map trusted{{(folder / "hub").generic_string(), Map{{"hasTrustDialogAccepted", true}}}};
  folder.write(".claude.json", json_line(Map{{"projects", trusted}}));
  EXPECT_TRUE(begin().get().ok);
  // In a trusted hub the grants stay whole, even though no skill folder exists yet.
  EXPECT_THAT(agent.log(), HasSubstr("Skill(progress-p)"));

  // Now nothing foreign is left to ask about, but the hub is not trusted either. require_trust
  // lets the run start and keeps only grants whose skill folder exists: from "Skill(progress-p:*)"
  // it cuts the ten characters between the bracket and the colon.
  fs::remove(file);
  fs::remove(folder / ".claude.json");
  make_folders(folder / "hub/.claude/skills/progress-p");
  folder.write("hub/.claude/skills/progress-p/SKILL.md",
               playbooks::stub_skill(config::load_config(context.hub), "progress"));
  begin().get();
  // The log holds the earlier start as well, whose grants were not cut down.
  const std::string last_start = agent.log().substr(agent.log().rfind("argv "));
  EXPECT_THAT(last_start, HasSubstr(",Skill(progress-p),Skill(progress-p:*)\""));
  EXPECT_THAT(last_start, Not(HasSubstr("Skill(checkpoint-p)"))) << "a deeper folder could have one";
}

TEST_F(AgentRun, helpers_from_further_folders_wait_for_trust_too) {
  const testing::Env settings("CLAUDE_CONFIG_DIR", folder.path().string());
  testing::make_repository(folder.path());
  for (const std::string place : {"hub", "app"}) {
    const fs::path helper = folder.write(place + "/.claude/agents/helper.md", "");
    EXPECT_THAT(begin().get().error,
                StartsWith("trust this folder first: " + helper.parent_path().string() + " could"));
    // The hub comes before app among the folders checked, so its helper has to go first. The empty
    // agents folder that stays behind asks for no trust.
    fs::remove(helper);
  }
  EXPECT_TRUE(begin().get().ok);
}

TEST_F(AgentRun, an_agent_that_never_reads_is_stopped) {
  use_script("exec sleep 600");
  // Two megabytes do not fit into a pipe that nobody reads, so the prompt is not taken. The agent
  // still lives after the two seconds of LAST_WORDS_S and is ended.
  EXPECT_EQ(begin({.prompt = std::string(2 << 20, 'x')}).get().error,
            "stopped — the agent does not read what it is told");
}

TEST_F(AgentRun, the_time_limits_stop_a_stuck_agent) {
  agent.plan({{{"sleep", 600}}});
  context.silence_limit = 0.01;
  EXPECT_EQ(begin().get().error, "stopped — 30 minutes without a sign of life");
  // The messages are fixed texts and name the usual limits, whatever the context sets. After the
  // swap the silence limit is long, so only the total time can stop the run.
  std::swap(context.silence_limit, context.time_limit);
  EXPECT_EQ(begin().get().error, "stopped after 4 hours");
}

TEST_F(AgentRun, a_server_that_an_agent_has_left_running_does_not_keep_the_run) {
  folder.write("output", R"({"type":"system","subtype":"session_state_changed","state":"running"}
{"type":"system","subtype":"background_tasks_changed","tasks":[{"description":"server"}]}
{"type":"result","result":"Built"}
{"type":"system","subtype":"session_state_changed","state":"idle"}
)");
  use_script("cat " + (folder / "output").string() + "; exec sleep 600");
  std::vector<std::string> told;
  context.event = [&](const auto&, const std::string& text, const Map&) { told.push_back(text); };
  context.waiting_limit = 0.01;
  const harness::AgentReply reply = begin().get();
  // Ending an agent that only waits leaves stopped_for_ empty, so the result that came before
  // still counts as success.
  EXPECT_TRUE(reply.ok) << reply.error;
  EXPECT_EQ(reply.text, "Built");
  EXPECT_THAT(told, ElementsAre("⏳ waiting for what still runs: server"));
}

TEST_F(AgentRun, the_limits_stand_still_while_a_person_is_asked) {
  // The question is there before the run looks at its clock for the first time.
  use_script(
      R"(echo '{"type":"control_request","request_id":"q","request":{"subtype":"can_use_tool",)"
      R"("tool_name":"AskUserQuestion"}}'; touch asked; read prompt; read answer; echo '{"type":"result"}')");
  // Holds the run back until the question has been printed, so that little time counts before the
  // clock is held.
  context.started = [&](const auto&) { eventually([&] { return is_file(folder / "asked"); }); };
  context.silence_limit = 1.5;
  auto running = begin({.questions = true});
  ASSERT_TRUE(eventually([&] { return questions::pending("agent", context.owner).has_value(); }));
  // 2.5 seconds are more than the silence limit of 1.5, so a clock that went on during the
  // question would have ended the run by now.
  EXPECT_EQ(running.wait_for(std::chrono::milliseconds(2500)), std::future_status::timeout);
  questions::answer("agent", context.owner, "q", Map(), "ana");
  EXPECT_EQ(running.get().error, "");
}

TEST_F(AgentRun, nothing_that_an_agent_started_works_on_after_it) {
  // The output of the sleeper is redirected, as it would otherwise keep the agent's pipe open.
  use_script(R"(sleep 600 >/dev/null 2>&1 & echo $! > pid; echo '{"type":"result"}')");
  EXPECT_TRUE(begin().get().ok);
  EXPECT_TRUE(eventually([&] { return !pid_alive(std::stol(folder.read("pid"))); }));
}

TEST_F(AgentRun, stop_agents_ends_the_run_and_its_question_and_later_runs_start_again) {
  agent.plan({FakeAgent::ask()});
  auto running = begin({.questions = true});
  ASSERT_TRUE(eventually([&] { return questions::pending("agent", context.owner).has_value(); }));
  stop_agents();
  EXPECT_EQ(running.get().error, "stopped before the agent had finished");
  // Holds as soon as get() returns, because the Supervisor's destructor forgets the question
  // before run_agent is left.
  EXPECT_FALSE(questions::pending("agent", context.owner));
  EXPECT_TRUE(begin().get().ok);
}

TEST_F(AgentRun, a_job_whose_agent_was_ended_starts_no_further_one) {
  agent.plan({FakeAgent::ask()});
  make_folders(context.hub / "cards");
  auto job = std::async(std::launch::async, [this] {
    const Guards guards(context.hub);
    run_agent(context, {.questions = true});
    // Unlike the test before, both runs share one Guards on one thread. This run passes no
    // questions on, so without the stop it would refuse the question and succeed.
    return run_agent(context, {});
  });
  EXPECT_TRUE(eventually([&] { return questions::pending("agent", context.owner).has_value(); }));
  stop_agents();
  EXPECT_EQ(job.get().error, "stopped before the agent had finished");
}

}  // namespace
}  // namespace tarnvel::jobs
