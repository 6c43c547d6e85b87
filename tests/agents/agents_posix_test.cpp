// The built program serves a hub over HTTP, and agents work on it as its child processes.

#include <gmock/gmock.h>
#include <signal.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/process.h"
#include "tests/agents/program.h"
#include "tests/support/agent.h"

namespace tarnvel {
namespace {

using ::testing::AllOf;
using testing::eventually;
using testing::FakeAgent;
using testing::git;
using ::testing::HasSubstr;
using ::testing::Not;

// Ends with the heading of the log, so a card that has gained log lines below it still contains
// this text as a substring. The tests use that to tell an unchanged request from a changed one.
std::string story(const std::string& key, const std::string& words) {
  return "---\ncard:\n  key: " + key + "\n  type: story\n---\n## 📝 Request\n\n" + words +
         "\n\n## Progress log\n";
}

// The key is fixed, so this text belongs in k-3.md; just the status varies.
std::string task(const std::string& status) {
  return "---\ncard:\n  key: K-3\n  status: " + status + "\n---\n";
}

// The constructor lays out the hub and the agent's script, a test then sets the agent's plan, and
// `start_board` comes after both. From there on the tests speak to the board over HTTP and look at
// the cards on disk.
class Agents : public ::testing::Test {
 protected:
  Agents() {
    folder.write("hub/tarnvel.yml", "project: {id: p, name: P, code: K}\nsections: [{name: a}]\n");
    folder.write("hub/cards/a/k-1.md", story("K-1", "Blue."));
    folder.write("hub/cards/a/k-2.md", story("K-2", "Round."));
    folder.write("hub/cards/a/k-3.md", task("In Progress"));
    behave();
  }
  /// The board ends well when it is asked to, which it does not after a sanitizer's finding.
  void TearDown() override {
    // Empty when a test ended before it had started the board.
    if (!board) return;
    // The Ctrl-C test has already waited for its board, so both calls also have to work on a child
    // that has ended.
    board->end_tree(60);
    EXPECT_EQ(board->wait(), 0) << board->error_output();
  }

  // Call it inside ASSERT_NO_FATAL_FAILURE: a failed ASSERT here leaves just this method, and the
  // test would go on without an address. Port 0 lets the system choose a free port, so the address
  // has to be read from the first line printed.
  void start_board() {
    board.emplace(std::vector<std::string>{testing::tried_program(), "--hub", folder / "hub", "board",
                                           "--no-open", "--port", "0"});
    const std::string line = board->read_line().value_or("");
    ASSERT_THAT(line, HasSubstr("http://")) << board->error_output();
    api = replace_all(line.substr(line.find("http://")), "/hub/", "/api/hub/") + "/";
  }
  /// What the next agent is; its process id goes into the file `pids`.
  void behave(const std::string& script = "") const {
    // `exec` keeps the process id, so the id that the shell has written is the agent's own. The
    // path stays the same, so a running board starts the new script with its next job.
    testing::write_program(
        folder / "agent",
        "#!/bin/sh\necho $$ >> pids\n" + (script.empty() ? "exec '" + agent.exe() + "' \"$@\"" : script));
  }
  // A step of a plan. The path starts at the folder above the hub, where the agents run.
  Map writes(const std::string& name, const std::string& text) const {
    return {{"write", "hub/cards/a/" + name}, {"text", text}};
  }

  Value get(const std::string& route) const { return json_parse(http_request("GET", api + route).body); }
  // A wrong status is noted and the body is parsed all the same, so an expected refusal has to
  // answer in JSON too.
  Value post(const std::string& route, const Map& body, int status = 200) const {
    const HttpResponse response =
        http_request("POST", api + route, {{"Content-Type", "application/json"}}, json_line(body));
    EXPECT_EQ(response.status, status) << response.body;
    return json_parse(response.body);
  }
  /// The route of its poll.
  std::string start_job(const std::string& message = "Build it") const {
    return "jobs/" + post("jobs", {{"message", message}, {"actor", "ana"}}).get("job").text();
  }
  /// The first poll whose JSON holds the text.
  Value poll_until(const std::string& route, const std::string& text) const {
    // Declared outside the condition, so that the last poll is there for the message and the
    // caller even when time runs out.
    Value poll;
    EXPECT_TRUE(eventually([&] { return json_line(poll = get(route)).find(text) != std::string::npos; }))
        << json_line(poll);
    return poll;
  }
  // Whatever is not "running" counts as ended, a failure too; the caller checks which it was.
  Value ended(const std::string& route) const {
    Value poll;
    EXPECT_TRUE(eventually([&] { return (poll = get(route)).get("status").text() != "running"; }));
    return poll;
  }

  testing::Folder folder;
  FakeAgent agent;
  // Both variables have to be set before the board starts, since a child takes its environment
  // over at that moment. They use `folder`, which is therefore declared above them.
  const testing::Env program{"TARNVEL_CLAUDE", (folder / "agent").string()};
  const testing::Env registry{"TARNVEL_REGISTRY_DIR", (folder / "registry").string()};
  std::optional<Child> board;
  std::string api;
};

TEST_F(Agents, a_job_shows_its_work_asks_and_ends_without_closing_a_card_or_changing_a_request) {
  testing::make_repository(folder / "hub");
  git(folder.path(), {"clone", "-q", "hub", "colleague"});
  folder.write("colleague/cards/a/k-2.md", story("K-2", "Square."));
  git(folder / "colleague", {"commit", "-qam", "Square after all"});
  // The request of K-2 changes through a colleague's commit that is pulled, that of K-1 through
  // the agent's own writing. The guard has to tell the two apart while both happen in one job.
  agent.plan(
      {{{"run",
         "git -C hub pull -q --ff-only ../colleague && dovrask --hub hub card new K-4 --section a --task T"}},
       agent.hold(),
       FakeAgent::ask(),
       writes("k-1.md", story("K-1", "Red.")),
       writes("k-3.md", task("Done")),
       {{"say", "Built with SQLite."}}});
  ASSERT_NO_FATAL_FAILURE(start_board());

  const std::string job = start_job();
  poll_until(job, "🤔 thinking — the last step has finished");
  // The held agent keeps the first job running, so the second is refused.
  post("jobs", {{"message", "Another"}}, 409);
  agent.release();
  const Value asking = poll_until(job, R"("deadline")");
  // Polled anew: the first poll may have read the lines just before the question came.
  EXPECT_THAT(json_line(get(job)), Not(HasSubstr("🤔")));
  post(job + "/answer",
       {{"id", asking.get("question").get("id")}, {"answers", Map{{"Which database?", "SQLite"}}}});

  const Value done = ended(job);
  EXPECT_EQ(done.get("status").text() + ": " + done.get("summary").text(), "done: Built with SQLite.");
  EXPECT_THAT(json_line(done.get("lines")),
              AllOf(HasSubstr("💬 answered by ana: SQLite"), HasSubstr("⚠ request guard: k-1.md"),
                    HasSubstr("⚠ done guard: k-3.md"), Not(HasSubstr("k-2.md"))));
  // The agent's "Red." is gone again, and below, its "Done" has become "To Test". K-2 is compared
  // as a whole, since nothing may have touched it after the pull.
  EXPECT_THAT(folder.read("hub/cards/a/k-1.md"), HasSubstr(story("K-1", "Blue.")));
  EXPECT_EQ(folder.read("hub/cards/a/k-2.md"), story("K-2", "Square."));
  EXPECT_THAT(folder.read("hub/cards/a/k-3.md"), HasSubstr("status: To Test"));
  EXPECT_TRUE(is_file(folder / "hub/cards/a/misc/k-4.md")) << agent.log();
}

TEST_F(Agents, what_a_person_accepts_while_an_agent_works_stays_closed) {
  folder.write("hub/cards/a/k-3.md", task("To Test"));
  // The hold keeps the job running until the card has been accepted, so the acceptance falls
  // between the job's start and the guards at its end.
  agent.plan({{{"say", "Working."}}, agent.hold()});
  ASSERT_NO_FATAL_FAILURE(start_board());
  const std::string job = start_job();
  poll_until(job, "Working.");
  post("card/K-3", {{"action", "accept"}, {"actor", "ana"}});
  agent.release();
  EXPECT_EQ(json_line(ended(job)).find("guard"), std::string::npos);
  EXPECT_THAT(folder.read("hub/cards/a/k-3.md"), HasSubstr("status: Done"));
}

TEST_F(Agents, a_bad_agent_ends_its_own_job_only) {
  agent.plan({FakeAgent::ask(), {{"say", "Still here."}}});
  ASSERT_NO_FATAL_FAILURE(start_board());
  // This chat waits at its question while the other agents fail, and is answered at the very end.
  // Its agent has to have asked before `behave` replaces the script.
  const std::string chat = "chat/" + post("chat", {{"message", "Hello"}}).get("chat").text();
  const Value asking = poll_until(chat, R"("deadline")");

  // In turn: death by a signal, a byte that is not UTF-8 (octal 377 becomes U+FFFD), output
  // without end, and input that nobody reads.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"echo Noise >&2; kill -SEGV $$", "the agent was ended by signal 11"},
      {"head -c 100000 /dev/urandom; printf 'Bad \\377 day' >&2", "Bad \uFFFD day"},
      {"cat /dev/zero & cat >/dev/null", "stopped — the agent flooded its output"},
      {"exec sleep 600", "stopped — the agent does not read what it is told"},
  };
  for (const auto& [script, why] : cases) {
    behave(script);
    // 1 << 20 is 1,048,576 bytes, far more than the 64 KiB that a pipe holds by default on Linux.
    // Writing it to the sleeping agent therefore gets stuck, which a short message would not.
    const Value failed = ended(start_job(std::string(1 << 20, 'x')));
    EXPECT_EQ(failed.get("status").text() + ": " + failed.get("error").text(),
              "failed: RuntimeError: " + why);
  }
  behave();
  agent.plan({{{"say", "Fine."}}});
  EXPECT_EQ(ended(start_job()).get("summary").text(), "Fine.");

  post(chat + "/answer",
       {{"id", asking.get("question").get("id")}, {"answers", Map{{"Which database?", "Any"}}}});
  EXPECT_THAT(json_line(ended(chat)), HasSubstr("Still here."));
}

TEST_F(Agents, ctrl_c_leaves_no_agent_running_and_the_guards_have_run) {
  // The third step leaves a process behind that ignores SIGTERM, for an ignored signal stays
  // ignored across `exec`. Its id joins those of the agents in `pids`.
  agent.plan({writes("k-1.md", story("K-1", "Red.")),
              writes("k-3.md", task("Done")),
              {{"run", "(trap '' TERM; exec sleep 600) >/dev/null 2>&1 & echo $! >> pids"}},
              FakeAgent::ask()});
  ASSERT_NO_FATAL_FAILURE(start_board());
  poll_until(start_job(), R"("deadline")");
  agent.plan({{{"say", "Thinking."}}, {{"sleep", 600}}});
  poll_until("chat/" + post("chat", {{"message", "Hello"}}).get("chat").text(), "Thinking.");

  // The signal goes to the board alone, not to a whole process group as from a terminal, so the
  // board itself has to end its agents.
  kill(static_cast<pid_t>(board->pid()), SIGINT);
  ASSERT_EQ(board->wait(60), 0);
  const std::string pids = folder.read("pids");
  // The job's agent, its stubborn child and the chat's agent.
  EXPECT_EQ(split_space(pids).size(), 3u);
  for (const std::string_view pid : split_space(pids)) {
    EXPECT_TRUE(eventually([&] { return !pid_alive(std::stol(std::string(pid))); }));
  }
  EXPECT_THAT(folder.read("hub/cards/a/k-1.md"), HasSubstr(story("K-1", "Blue.")));
  EXPECT_THAT(folder.read("hub/cards/a/k-3.md"), HasSubstr("status: To Test"));
}

}  // namespace
}  // namespace tarnvel
