/*
 * Drives the job handlers of JobsAPI over a small hub in a temporary folder, with a fake agent or
 * none at all. Tests post JSON through the fixture's helpers and compare replies as one text, the
 * status followed by the payload. Work goes on in the background after a reply, so a test waits
 * for a record to end before it reads the outcome, and for rebuilds before it breaks the
 * configuration or sets the environment.
 */
#include "tarnvel/web/api/web_jobs.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "tarnvel/base/files.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/api/web_jobs/shared.h"
#include "tests/support/agent.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_jobs {
namespace {

using server::Reply;
using testing::body;
using testing::eventually;
using testing::FakeAgent;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::shown;
using ::testing::StartsWith;
using Api = testing::Handlers<JobsAPI>;

// The expected refusal in the form that `shown` gives a reply, so one comparison covers status,
// text and field. Without a `field`, the payload is built from an empty map.
std::string refused(int status, std::string_view text, std::string_view field = "") {
  return shown({status, refusal_payload(text, field.empty() ? Map() : Map{{"field", field}})});
}
// Refused answers to questions have a shape of their own: the same text stands under both "why"
// and "error".
std::string answer_refused(int status, std::string_view text) {
  return shown({status, Map{{"ok", false}, {"why", text}, {"error", text}}});
}

// Gives each test a fresh hub with one section, a Story spelled "Sh-1" and a card SH-2 below it.
class Jobs : public ::testing::Test {
 protected:
  using Handler = void (JobsAPI::*)(const fs::path&, const Map&);

  Jobs() {
    folder.write(
        "hub/tarnvel.yml",
        "project:\n  id: shop\n  name: Shop\n  code: SH\nsections:\n  - name: web\n    title: Web\n");
    // A person spelled this key.
    folder.write("hub/cards/web/cart/sh-1.md", "---\ncard:\n  key: Sh-1\n  type: story\n  task: Cart\n---\n");
    // The parent is written "SH-1" while the Story's own key is "Sh-1", so the tests also cover
    // links that differ in case.
    folder.write("hub/cards/web/cart/sh-2.md", "---\ncard:\n  key: SH-2\n  parent: SH-1\n---\n");
  }
  // The body of a destructor runs before the members are destroyed, so a rebuild under way ends
  // while `folder` is still there.
  ~Jobs() override { jobs::rebuild_wait(hub); }

  Reply post(Handler handler, std::string_view json) { return Api::call(handler, hub, body(json)); }
  // _start_knowledge takes three more arguments than `Handler` allows, so it can't go through
  // `post`.
  Reply build(std::string_view json) {
    return Api::call(&JobsAPI::_start_knowledge, hub, body(json), std::nullopt, std::nullopt, std::nullopt);
  }

  /// The job's record once it has ended.
  Map ended(const jobs::JobTable& table, const std::string& key) {
    const auto record = table.find(key);
    // An expectation and not an assertion, because gtest's ASSERT macros can't be used in a
    // function that returns a value. A missing record yields an empty map, and the caller's own
    // checks then fail as well.
    EXPECT_TRUE(record && eventually([&] { return !record->running(); }));
    return record ? record->snapshot() : Map();
  }
  // For kinds whose reply carries a job id. Discovery and knowledge jobs are looked up by the
  // hub's path instead.
  Map ended(const jobs::JobTable& table, const Reply& reply) {
    return ended(table, reply.payload.get("job").text());
  }

  // Writes the scope-change record of the Story by hand. Without one, a scope check of that Story
  // is refused with 409.
  void change_scope() {
    replan_watch::SectionGrade grade;
    grade.heading = "📝 Request";
    grade.before = "red";
    grade.after = "blue";
    replan_watch::write_record(config::load_config(hub), "SH-1", {grade}, {"ana", "material", {"SH-2"}});
  }

  /// An agent job that ended without an answer to its question "q".
  std::string job_with_expired_question(const std::string& session) {
    const std::string id = jobs::new_job_id();
    // "done" takes the place of the "running" that running_job sets first, so this record doesn't
    // make the hub busy.
    jobs::_agent_jobs.store(id, running_job(hub, {{"status", "done"},
                                                  {"actor", "ana"},
                                                  {"message", "Store it"},
                                                  {"key", "SH-2"},
                                                  {"words", "gently"},
                                                  {"session_id", session}}));
    let_question_expire(id);
    return id;
  }
  // Opens the question and lets it expire at once, so the tests of late answers need not wait for
  // a real timeout.
  static void let_question_expire(const std::string& job) {
    harness::AgentEvent event;
    event.request_id = "q";
    event.input = Map{{"questions", FakeAgent::ask().get("ask")}};
    questions::open("agent", job, nullptr, event, {});
    questions::expire("agent", job, "q");
  }
  Reply answer(const std::string& job,
               std::string_view json = R"({"id": "q", "answers": {"Which database?": "SQLite"}})") {
    return Api::call(&JobsAPI::_agent_answer, hub, job, body(json));
  }

  testing::Folder folder;
  // Must stay below `folder`: members are initialised in the order of their declaration, and this
  // one is made from the folder.
  const fs::path hub = resolve(folder / "hub");
};

TEST_F(Jobs, RefusalsSayWhyAndStartNothing) {
  // An agent is at hand on purpose: the empty log at the end then means that nothing was started,
  // not that nothing could be.
  const FakeAgent agent;
  const std::string effort(BAD_EFFORT), no_plan = "plan must be a valid {sections:[...]} skeleton";
  // Several cases hold two faults, to fix the order of the checks: {"model": "a b", "effort": "x"}
  // is refused for its engine. The order of the cases counts too: had the first discovery kept its
  // claim, the second would get 409 instead of 400.
  const std::tuple<Handler, const char*, int, std::string, const char*> cases[] = {
      {&JobsAPI::_start_agent, R"({"message": " "})", 400, "empty message", "message"},
      {&JobsAPI::_knowledge_sources, R"({"add": "x"})", 400, "pass {add: {path, kind}} or {remove: rel}", ""},
      {&JobsAPI::_knowledge_sources, R"({"add": {}, "remove": "x"})", 400, "path not found: ", "path"},
      {&JobsAPI::_knowledge_sources, R"({"add": {"path": " no-such "}})", 400, "path not found: no-such",
       "path"},
      {&JobsAPI::_knowledge_sources, R"({"remove": " x "})", 404, "not an ingested source: x", ""},
      {&JobsAPI::_knowledge_ack, R"({"id": " x "})", 400, "nothing waits under 'x'", ""},
      {&JobsAPI::_knowledge_review, R"({"path": "x"})", 400, "unknown page: x", ""},
      {&JobsAPI::_ingest_post, R"({"pending": 1})", 400,
       "pass {pending: true, note?} — the files themselves are added through POST files", ""},
      {&JobsAPI::_ingest_post, R"({"pending": true})", 409,
       "nothing to ingest — every added document is already analysed; add files or folders first", ""},
      {&JobsAPI::_start_discovery, R"({"model": "a b", "effort": "x"})", 400, "bad engine name", "model"},
      {&JobsAPI::_start_discovery, R"({"effort": "x"})", 400, effort, "effort"},
      {&JobsAPI::_approve_plan, R"({"plan": []})", 400, no_plan, ""},
      {&JobsAPI::_approve_plan, R"({"plan": {"sections": [{"name": "a", "cards": []}]}})", 400,
       "empty plan — nothing to approve; propose a new plan or discard this one", ""},
      {&JobsAPI::_start_addcards, R"({"section": " ", "effort": "x"})", 400, "section required", "section"},
      {&JobsAPI::_start_addcards, R"({"section": "web", "effort": "x"})", 400, effort, "effort"},
      {&JobsAPI::_create_section, R"({"rename": "web", "name": "x"})", 400, "new label required", "title"},
      {&JobsAPI::_create_section, R"({"rename": "it's", "title": "x"})", 404, "unknown workstream \"it's\"",
       "rename"},
      {&JobsAPI::_create_section, R"({"title": "x"})", 400, "section name required", "name"},
      {&JobsAPI::_start_intake, R"({"key": " "})", 400, "key required", "key"},
      {&JobsAPI::_start_intake, R"({"key": "sh-9"})", 404, "SH-9 not found", "key"},
      {&JobsAPI::_start_intake, R"({"key": "sh-2"})", 409,
       "SH-2 is not an Epic/Story node — intake proposals apply to nodes", "key"},
      {&JobsAPI::_start_intake, R"({"key": "sh-1", "engine": "--x y", "model": "fine"})", 400,
       "bad engine name", "model"},
      {&JobsAPI::_breakdown_post, R"({"action": " Split "})", 400, "unknown action 'split'", ""},
      {&JobsAPI::_breakdown_post, "{}", 400, "key required", "key"},
      {&JobsAPI::_breakdown_post, R"({"key": "SH-1", "effort": "x"})", 400, effort, "effort"},
      {&JobsAPI::_breakdown_post, R"({"action": "apply"})", 409,
       "there is no proposed breakdown — propose one first", ""},
  };
  for (const auto& [handler, json, status, text, field] : cases)
    EXPECT_EQ(shown(post(handler, json)), refused(status, text, field));
  // Checked apart from the table because of its other signature. The name given as "engine" is
  // still reported under the field "model".
  EXPECT_EQ(shown(build(R"({"engine": "a b"})")), refused(400, "bad engine name", "model"));
  // A key that finds no card is repeated as it was typed, "sh-9"; once a card is found, the text
  // uses the card's own spelling, so "SH-1" becomes "Sh-1".
  for (const auto& [key, refusal] :
       Fields{{"sh-9", refused(404, "sh-9 not found", "key")},
              {"sh-2", refused(409, "SH-2 is not a Story/Epic node", "key")},
              {"SH-1", refused(409, "Sh-1 has no scope-change record — nothing to judge")}}) {
    EXPECT_EQ(shown(Api::call(&JobsAPI::_scope_check, hub, std::string(key), Map())), refusal);
  }
  EXPECT_EQ(json_line(jobs::hub_jobs(hub)), "[]");
  EXPECT_EQ(agent.log(), "");
  // The two names are those the fixture wrote, so no refusal left a new file or folder at the top
  // of the hub.
  EXPECT_THAT(list_names(hub), ::testing::ElementsAre("cards", "tarnvel.yml"));
}

TEST_F(Jobs, AHubRunsOneJobOfEachLimitedKindAtATime) {
  const FakeAgent agent;
  // The first step holds the agent until release(), so the jobs below are surely still running
  // when the second requests arrive. The echo puts the effort into the log, where it can be
  // checked.
  agent.plan(
      {agent.hold(), {{"run", "echo effort: $CLAUDE_CODE_EFFORT_LEVEL"}}, {{"say", R"({"sections": []})"}}});
  // Atomic because eight threads add to it.
  std::atomic<int> started = 0;
  std::vector<std::thread> threads;
  // Eight requests race for one hub. If looking and storing were not one step, more than one could
  // get 200.
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back(
        [&] { started += post(&JobsAPI::_start_agent, R"({"message": "Go"})").status == 200; });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(started, 1);
  EXPECT_EQ(shown(post(&JobsAPI::_start_agent, R"({"message": "Go"})")),
            refused(409, "an agent job is already running on this hub"));
  // The limit is per kind: the agent job is still held, yet a knowledge build may start.
  EXPECT_EQ(shown(build("{}")), R"(200 {"ok": true, "mode": "live"})");
  // The effort is wrong as well, but the 409 comes first: a busy hub is noticed before the run's
  // fields are checked.
  EXPECT_EQ(shown(build(R"({"effort": "x"})")),
            refused(409, "Build Knowledge is already running on this hub"));
  const std::string discover =
      R"({"attachments": ["docs/a.md", "docs/b.md"], "model": "fake-1", "effort": "High"})";
  EXPECT_EQ(shown(post(&JobsAPI::_start_discovery, discover)), R"(200 {"ok": true, "mode": "live"})");
  EXPECT_EQ(shown(post(&JobsAPI::_start_discovery, "{}")),
            refused(409, "discovery is already running on this hub"));

  // Until here no job could end; from here on the records may be waited for.
  agent.release();
  // The warning is the first line of the record, since it is written before the job starts.
  EXPECT_EQ(
      ended(jobs::_discovery_jobs, hub.string()).get("lines").list().at(0),
      "⚠ bible doc(s) dropped from the attachments (they are always loaded anyway): docs/a.md, docs/b.md");
  // The effort was sent as "High" and reaches the agent in lower case.
  EXPECT_THAT(agent.log(), ::testing::AllOf(HasSubstr("fake-1"), HasSubstr("effort: high")));
  // The fake agent only talks and writes no file, so the build is expected to fail with this
  // error.
  EXPECT_EQ(ended(jobs::_knowledge_jobs, hub.string()).get("error"),
            "RuntimeError: the agent wrote no docs/execution-plan.md");
  // The threads didn't keep the id of the one job that started, so it is taken from the end of the
  // table. It must have ended before the next post, which would otherwise get 409.
  ended(jobs::_agent_jobs, jobs::_agent_jobs.entries().back().key);
  // A request that names no actor is put down to "manager".
  EXPECT_EQ(ended(jobs::_agent_jobs, post(&JobsAPI::_start_agent, R"({"message": "Next"})")).get("actor"),
            "manager");
}

TEST_F(Jobs, WorkOnACardIsListedByItsKeyAndAnyOtherByItsWords) {
  const FakeAgent agent({{{"say", "Done."}}});
  const auto listed = [&](std::string_view json) {
    ended(jobs::_agent_jobs, post(&JobsAPI::_start_agent, json));
    // The first row has to be that of the job just ended; the earlier calls have left rows of
    // their own.
    const Value row = jobs::hub_jobs(hub).at(0);
    return row.get("key").text() + "|" + row.get("words").text() + "|" + row.get("name").text();
  };
  // Without a card the whole message serves as the words, and its first line alone as the name.
  EXPECT_EQ(listed(R"({"message": "Tidy up\nnow"})"), "|Tidy up\nnow|Tidy up");
  // With a key but no words, the message is not shown in their place. The key comes out as the
  // card spells it, "SH-2" for "sh-2".
  EXPECT_EQ(listed(R"({"message": "Run it for SH-2", "key": "sh-2"})"), "SH-2||");
  EXPECT_EQ(listed(R"({"message": "Run it for Sh-1: blue", "key": "SH-1", "words": " blue "})"),
            "Sh-1|blue|blue");
  EXPECT_EQ(shown(post(&JobsAPI::_start_agent, R"({"message": "x", "key": "SH-9"})")),
            refused(404, "unknown card SH-9", "key"));
}

TEST_F(Jobs, AStartThatBreaksEndsItsRecord) {
  // Calls the starter directly to see that the error is both thrown on to the caller and kept in
  // the record. The space makes the engine's name a bad one.
  EXPECT_THROW(start_scope_check(hub, "sh-1", "", "agent", "no engine"), ValueError);
  const Value job = Api::call(&JobsAPI::_scope_get, hub, "sh-1").payload.get("job");
  EXPECT_EQ(job.get("status"), "failed");
  EXPECT_EQ(job.get("error"), "ValueError: bad engine name");
}

// The question is answered while its run is still waiting, so the same job goes on and no second
// one is made.
TEST_F(Jobs, AQuestionIsShownAndAnsweredInTime) {
  const FakeAgent agent({FakeAgent::ask(), {{"say", "Stored."}}});
  const std::string id =
      post(&JobsAPI::_start_agent, R"({"message": "Go", "actor": " ana "})").payload.get("job").text();
  const auto record = jobs::_agent_jobs.find(id);
  Map shown_question;
  // The predicate keeps what it last polled, so the question's generated id can be read after the
  // wait. An assertion, as nothing below makes sense without that id.
  ASSERT_TRUE(eventually(
      [&] { return !(shown_question = JobsAPI::_question_of("agent", id, record.get())).empty(); }));
  const Map req = {{"id", shown_question.get("question").get("id")},
                   {"answers", Map{{"Which database?", "SQLite"}}}};

  // The job exists, but under another hub; asked for through this path it counts as unknown.
  EXPECT_EQ(shown(Api::call(&JobsAPI::_agent_answer, hub / "other", id, req)),
            answer_refused(404, "unknown job"));
  EXPECT_EQ(shown(answer(id, "{}")), answer_refused(400, "say which question (id)"));
  // The answer names nobody, so its author is the actor who started the job, trimmed from " ana ".
  EXPECT_EQ(shown(answer(id, json_line(req))), R"(200 {"ok": true, "author": "ana"})");
  EXPECT_EQ(ended(jobs::_agent_jobs, id).get("summary"), "Stored.");
  EXPECT_THAT(agent.log(), HasSubstr("SQLite"));
}

TEST_F(Jobs, ALateAnswerContinuesTheWorkAndIsNotLostOnABusyHub) {
  const FakeAgent agent({{{"say", "Stored."}}});
  // The old job has ended with its question open, and it has kept the session "s-1" to go on from.
  const std::string old = job_with_expired_question("s-1");
  const auto is_shown = [&] {
    return !JobsAPI::_question_of("agent", old, jobs::_agent_jobs.find(old).get()).empty();
  };

  // A running record stored by hand makes the hub busy without an agent at work, and the test
  // decides when it ends.
  const auto busy = jobs::_agent_jobs.store(jobs::new_job_id(), running_job(hub, {}));
  // Malformed answers get 400 even on a busy hub, so they are checked before the hub is.
  EXPECT_EQ(answer(old, R"({"id": "q", "answers": 1})").status, 400);
  EXPECT_EQ(shown(answer(old)),
            answer_refused(409, "an agent job is already running on this hub — answer again when it ends"));
  // The refused answer must not use up the question, or it could not be given again once the hub
  // is free.
  EXPECT_TRUE(is_shown());
  busy->set("status", "done");

  // The same answer now starts a new job, whose id is in the reply.
  const Reply reply = answer(old);
  EXPECT_EQ(shown(reply), R"(200 {"ok": true, "author": "ana", "job": ")" + reply.payload.get("job").text() +
                              R"(", "resumed": true})");
  const Map next = ended(jobs::_agent_jobs, reply);
  // Key and words are carried over from the old record, so the new job is listed under the same
  // card.
  EXPECT_EQ(next.get("key").text() + next.get("words").text(), "SH-2gently");
  EXPECT_EQ(next.get("lines").list().at(0), "💬 late answer by ana: SQLite — continuing run " + old);
  // The resumed session already knows the first request, so the message does not repeat it.
  EXPECT_THAT(next.get("message").text(), Not(HasSubstr("Store it")));
  EXPECT_THAT(agent.log(), HasSubstr("--resume=s-1"));
  EXPECT_FALSE(is_shown());
  // A second answer must not start the work twice; the refusal names who gave the first.
  EXPECT_EQ(shown(answer(old)), answer_refused(409, "the question was already answered by ana"));
}

TEST_F(Jobs, ASessionThatIsLostAfterSeveralLateAnswersBeginsAgainWithTheFirstRequest) {
  const FakeAgent agent({{{"say", "Stored."}}});
  // The first of two late answers. It makes a new job, and that one is then given an expired
  // question as well, so the second answer continues a continuation.
  const Reply once = answer(job_with_expired_question("s-1"));
  ended(jobs::_agent_jobs, once);
  const std::string next = once.payload.get("job").text();
  let_question_expire(next);
  jobs::rebuild_wait(hub);  // it reads the environment
  // Set only after the first continuation has ended, so that just the second run finds "s-1" lost.
  const testing::Env lost("FAKE_LOST", "s-1");
  const Reply twice = answer(next, R"({"id": "q", "answers": {"Which database?": "Postgres"}})");
  EXPECT_EQ(ended(jobs::_agent_jobs, twice).get("status"), "done");
  // With no session to remember anything, the fresh run must be told all of it in order: the first
  // request, the first answer, then the second.
  EXPECT_THAT(agent.log(), ::testing::ContainsRegex("Store it.*SQLite.*Postgres"));
}

TEST_F(Jobs, ALateAnswerWithoutASessionStartsAfresh) {
  const FakeAgent agent({{{"say", "Stored."}}});
  // An empty session id stands for a job that kept no session.
  const Reply reply = answer(job_with_expired_question(""),
                             R"({"id": "q", "actor": " ", "answers": {"Which database?": "Postgres"}})");
  // A blank actor is not the same as none: "ana" of the old record does not step in here, and the
  // default does.
  EXPECT_EQ(reply.payload.get("author"), "manager");
  EXPECT_EQ(reply.payload.get("resumed"), false);
  const Map next = ended(jobs::_agent_jobs, reply);
  // A fresh run knows nothing of the work, so its message opens with the whole first request, set
  // off by a blank line.
  EXPECT_THAT(next.get("message").text(), StartsWith("Store it\n\n"));
  EXPECT_THAT(next.get("lines").list().at(0).text(), HasSubstr(" (no session kept — a fresh run with"));
}

// The 503 is about continuing the work and not about the answer: the question no longer shows
// afterwards, so the answer was taken.
TEST_F(Jobs, ALateAnswerWithoutAnAgentIsRecordedAllTheSame) {
  const testing::NoAgent none;
  const std::string old = job_with_expired_question("s-1");
  EXPECT_EQ(shown(answer(old)), answer_refused(503,
                                               "no local Claude Code found — the answer is recorded, but the "
                                               "work cannot continue on this machine"));
  EXPECT_TRUE(JobsAPI::_question_of("agent", old, nullptr).empty());
}

TEST_F(Jobs, SourcesComeAreWorkedInAndGo) {
  // The agent writes the plan file itself, as a build that leaves none fails.
  const FakeAgent agent(
      {{{"write", (hub / "docs/execution-plan.md").string()}, {"text", "plan"}}, {{"say", "Done."}}});
  const fs::path brief = folder.write("brief.md", "words");
  folder.write("material/prices.md", "prices");
  const auto add = [&](const fs::path& path) {
    return post(&JobsAPI::_knowledge_sources, json_line(Map{{"add", Map{{"path", path.string()}}}})).payload;
  };
  const Value file = add(brief), root = add(folder / "material");
  EXPECT_EQ(file.get("ingested"), 1);
  // A single file reports no root; a folder does, by its bare name.
  EXPECT_FALSE(file.map().has("root"));
  EXPECT_EQ(root.get("root"), "material");
  // One file from each `add` now waits. An assertion, since the first entry is read right below.
  ASSERT_EQ(root.get("pending").list().size(), 2u) << json_line(root);

  // Marks one of the two as seen, so one is left for the ingest.
  const Map seen = {{"id", root.get("pending").list()[0].get("id")}, {"actor", " bo"}};
  const Value acknowledged = post(&JobsAPI::_knowledge_ack, json_line(seen)).payload;
  EXPECT_EQ(acknowledged.get("entry").get("by"), " bo");
  EXPECT_EQ(acknowledged.get("init").get("pending"), 1);

  // The blank entry in "exclude" is dropped, so only the path reaches the stored state.
  post(&JobsAPI::_ingest_post,
       R"({"pending": true, "note": " mind the tax ", "exclude": [" ", "app/AGENTS.md"]})");
  // One document is analysed and not two, because the other was acknowledged before.
  EXPECT_EQ(json_line(ended(jobs::_knowledge_jobs, hub.string()).get("result")),
            R"({"mode": "ingest", "degraded": false, "analyzed": 1})");
  EXPECT_THAT(agent.log(), HasSubstr("mind the tax"));
  EXPECT_EQ(json_line(json_parse(folder.read("hub/docs/_kb_state.json")).get("conventions_exclude")),
            R"(["app/AGENTS.md"])");
  const Value reviewed =
      post(&JobsAPI::_knowledge_review, R"({"path": "docs/execution-plan.md", "action": "accept"})").payload;
  EXPECT_EQ(reviewed.get("page").get("by"), "user");

  // A folder is removed as a whole, under "dir:" and its root's name.
  EXPECT_EQ(shown(post(&JobsAPI::_knowledge_sources, R"({"remove": "dir:material"})")),
            R"(200 {"ok": true, "removed": "dir:material", "pending": []})");
  EXPECT_EQ(Api::call(&JobsAPI::_knowledge_ignore, hub).payload.get("init").get("full_reindex"), true);
}

TEST_F(Jobs, WorkThatFailsWithoutAnAgentLeavesTheHubFree) {
  const testing::NoAgent none;
  const std::string unknown = "unknown attachment: ../x",
                    json = R"({"section": "web", "attachments": ["../x"]})";
  // The bad attachment comes to light only when the brief is made, past the checks of the request,
  // so the reply is 500 and not 400.
  EXPECT_EQ(shown(post(&JobsAPI::_start_discovery, json)), refused(500, unknown));
  // The whole record is compared: it is the short one stored in place of the claimed record, with
  // no "lines".
  EXPECT_EQ(json_line(ended(jobs::_discovery_jobs, hub.string())),
            R"({"status": "failed", "error": "ValueError: )" + unknown + "\"}");
  // Would be refused with 409 if the failed discovery still held the hub.
  EXPECT_EQ(post(&JobsAPI::_start_discovery, "{}").status, 200);
  EXPECT_EQ(shown(post(&JobsAPI::_start_addcards, json)), refused(500, unknown));
  EXPECT_EQ(jobs::_addcard_jobs.entries().back().record->text("status"), "failed");

  // The discovery that worked set off a rebuild. It has to end first, or it could read the broken
  // configuration written next.
  jobs::rebuild_wait(hub);
  folder.write("hub/tarnvel.yml", "[");
  // The build fails while it is being started. Its record must end all the same, or the hub could
  // not be built again.
  EXPECT_EQ(build("{}").status, 500);
  EXPECT_THAT(ended(jobs::_knowledge_jobs, hub.string()).get("error").text(), StartsWith("ConfigError: "));
}

TEST_F(Jobs, TheHubIsSetUp) {
  // The steps build on each other. Names with no letters fit for a folder fall back to "section",
  // then "section-2" and "section-3" as the earlier ones are taken, so the order matters.
  const std::tuple<Handler, const char*, const char*> steps[] = {
      {&JobsAPI::_create_section, R"({"name": " QA / Release "})",
       R"("section": "qa-release", "added": ["qa-release"])"},
      {&JobsAPI::_create_section, R"({"name": "Оплата"})", R"("section": "section", "added": ["section"])"},
      {&JobsAPI::_create_section, R"({"name": "Доставка"})",
       R"("section": "section-2", "added": ["section-2"])"},
      {&JobsAPI::_create_section, R"({"name": "?!", "title": " "})",
       R"("section": "section-3", "added": ["section-3"])"},
      {&JobsAPI::_create_section, R"({"rename": "web", "title": " Front "})",
       R"("section": "web", "title": "Front")"},
      {&JobsAPI::_set_projectcode, R"({"code": "ab"})", R"("code": "AB")"},
      {&JobsAPI::_set_projectcode, R"({"language": " ja "})", R"("language": "ja")"},
      {&JobsAPI::_set_deadline, R"({"deadline": "2030-01-31"})", R"("deadline": "2030-01-31")"},
  };
  for (const auto& [handler, json, fields] : steps) {
    EXPECT_EQ(shown(post(handler, json)), R"(200 {"ok": true, )" + std::string(fields) + "}");
  }
  // The name that gives no folder is kept as the title, "Оплата" for "section". For "?!" the title
  // sent is blank, and the section gets "Section 3".
  EXPECT_THAT(config::load_config(hub).section_titles,
              ::testing::UnorderedElementsAre(
                  ::testing::Pair("web", "Front"), ::testing::Pair("section", "Оплата"),
                  ::testing::Pair("section-2", "Доставка"), ::testing::Pair("section-3", "Section 3"),
                  ::testing::Pair("qa-release", "QA / Release")));
  EXPECT_EQ(config::load_config(hub).language, "ja");
  // Null still counts as a language sent, so the request clears the language and is not taken for
  // one that sets the code.
  EXPECT_EQ(post(&JobsAPI::_set_projectcode, R"({"language": null})").payload.get("language"), "");
  EXPECT_EQ(config::load_config(hub).language, "");
  EXPECT_EQ(post(&JobsAPI::_set_deadline, R"({"deadline": "soon"})").payload.get("field"), "deadline");
}

TEST_F(Jobs, ASectionIsMadeOnceWhateverItIsCalledNow) {
  const auto create = [&](const std::string& name) {
    const Value reply = post(&JobsAPI::_create_section, R"({"name": ")" + name + "\"}").payload;
    return reply.get("section").text() + (reply.get("added").list().empty() ? "" : " added");
  };
  EXPECT_EQ(create("QA / Release"), "qa-release added");
  post(&JobsAPI::_create_section, R"({"rename": "qa-release", "title": "Quality"})");
  // Both names come down to the folder "qa-release", so the section is found again although its
  // title is now "Quality".
  EXPECT_EQ(create("qa release"), "qa-release");
  // The folder's name decides here, not the title: "quality" is free, so a new section is made
  // even though another bears that title.
  EXPECT_EQ(create("Quality"), "quality added");
  // "C#" comes right after "C" because both shorten to "c"; it must still get a section of its
  // own. The second call with each name has to find what the first one made.
  for (const char* name : {"C", "C#", "支付"}) {
    EXPECT_THAT(create(name), ::testing::EndsWith(" added"));
    EXPECT_THAT(create(name), Not(::testing::EndsWith(" added")));
  }
}

TEST_F(Jobs, AVerdictIsShownWhateverTheCaseOfTheKeyAndGoesOnlyIntoTheCardsRecord) {
  const FakeAgent agent({{{"say", R"({"cards": [{"key": "SH-2", "outdated": true, "why": "red"}]})"}}});
  change_scope();
  const std::string config = folder.read("hub/tarnvel.yml");
  // The request tries to name the file the verdict goes into. The configuration is compared at the
  // end to show that this has no effect.
  const Reply started = Api::call(&JobsAPI::_scope_check, hub, "sh-1", body(R"({"record": "tarnvel.yml"})"));
  EXPECT_EQ(ended(jobs::_scope_jobs, started).get("error"), Value());

  const Value poll = Api::call(&JobsAPI::_scope_get, hub, "sh-1").payload;
  // Asked for as "sh-1", answered in the card's own spelling.
  EXPECT_EQ(poll.get("key"), "Sh-1");
  EXPECT_EQ(poll.get("job").get("id"), started.payload.get("job"));
  // The job lists the outdated keys, while the stored verdict gives their number.
  EXPECT_EQ(json_line(poll.get("job").get("outdated")), R"(["SH-2"])");
  EXPECT_EQ(poll.get("verdict").get("outdated"), 1);
  EXPECT_EQ(folder.read("hub/tarnvel.yml"), config);
}

TEST_F(Jobs, ABreakdownIsProposedOrGrounded) {
  const FakeAgent agent({{{"say", R"({"cards": [{"title": "Form"}]})"}}});
  ended(jobs::_breakdown_jobs, post(&JobsAPI::_breakdown_post, R"({"key": "sh-1", "extra": "no cookies"})"));
  // Refines the proposal of the job above, which therefore has to end first.
  ended(jobs::_breakdown_jobs,
        post(&JobsAPI::_breakdown_post, R"({"key": "sh-1", "action": "refine", "text": "less"})"));
  // The log holds the line break as a backslash and an "n", hence the doubled backslash.
  EXPECT_THAT(agent.log(),
              ::testing::AllOf(HasSubstr("no cookies"), HasSubstr("wants changed -----\\nless")));
  // Names no key: the proposal knows its Story. The action is trimmed and lowered before it is
  // compared, and SH-3 is the next number after the fixture's two cards.
  EXPECT_EQ(shown(post(&JobsAPI::_breakdown_post, R"({"action": " APPLY"})")),
            R"(200 {"ok": true, "status": "applied", "story": "SH-1", "created": ["SH-3"]})");

  change_scope();
  // Both requests are grounded in the same way; only the one with "delta" has "replan" in its
  // reply.
  for (const bool delta : {false, true}) {
    const Map req = {{"key", "SH-1"}, {"action", "ground"}, {"delta", delta}};
    const Reply reply = post(&JobsAPI::_breakdown_post, json_line(req));
    EXPECT_EQ(reply.payload.get("lane"), "grounded");
    EXPECT_EQ(reply.payload.map().has("replan"), delta);
    EXPECT_EQ(ended(jobs::_breakdown_jobs, reply).get("kind"), "ground");
  }
}

}  // namespace
}  // namespace tarnvel::web_jobs
