/*
 * Runs whole jobs through a runner: a played cloud offers them, a fake agent works through planned
 * steps, and the checks read the outcome, the trail and the ledger's record. The agent's steps are
 * planned before the job that is to use them is offered. Jobs get the ids job-1, job-2 and so on
 * in the order of their offers, which some checks rely on. The cases cover code that must stay
 * here, refusals, stops, a cloud that fails and pushes that collide.
 */
#include <atomic>

#include "tarnvel/core/replan_watch.h"
#include "tarnvel/door_rules.h"
#include "tarnvel/release_verify.h"
#include "tarnvel/runner/runner_fixture.h"

namespace tarnvel::runner {
namespace {

using Jobs = RunnerTest;

// Each piece of code in the agent's words holds LEAK, so one search at the end, over what the
// cloud received, finds whatever slipped through.
TEST_F(Jobs, let_no_marked_code_out_when_quotes_are_forbidden) {
  const std::string label = "Use ```LEAK_label```";
  const List options = {Map{{"label", label}, {"description", "```\nLEAK_description\n```"}},
                        Map{{"label", "Use ```LEAK_other```"}}};
  std::vector<Map> steps;
  for (const char* text :
       {"Fenced:\n```py\nLEAK_between\n```", "Windows:\r\n~~~\r\nLEAK_crlf\r\n~~~\r\n",
        "Tree:\n```\n├ LEAK_symbol\n→ LEAK_arrow\nLEAK_after\n```", "Interrupted:\n```py\nLEAK_before",
        "LEAK_amid", "LEAK_behind\n```\nWords again.", "Indented:\n    LEAK_1\n    LEAK_2\n    LEAK_3",
        "Element: <pre>\nLEAK_pre\n</pre>"}) {
    // A command parts each text from the next, yet a fence stays open across it: after
    // "Interrupted", LEAK_amid is code without a mark of its own, until the message with
    // LEAK_behind closes the fence.
    steps.push_back({{"say", text}});
    // The agent's log shows the variable's value, which tells that the job's environment reached
    // the commands.
    steps.push_back({{"run", "echo LEAK_command quotes=$TARNVEL_NO_CODE_QUOTES"}});
  }
  // The fence opens in one message and closes in the next, which is why the preface counts two
  // lines. In the last text the code begins after more than 260 characters, so cutting before
  // cleaning could lose the closing tag.
  steps.insert(
      steps.end(),
      {{{"say", "Two messages:\n```\nLEAK_first"}},
       {{"sleep", 0.2}},
       {{"say", "LEAK_second\n```\nWhich?"}},
       {{"ask", List{Map{{"question", "This?\n~~~\nLEAK_question\n~~~"}, {"options", options}}}}},
       {{"say", "Cut: " + std::string(260, 'x') + " <pre>LEAK_cut\n" + std::string(99, 'y') + "</pre>"}}});
  agent.plan(steps);
  const std::string id = implement({{"no_code_quotes", true}});
  start();

  const Value asked = question(id), first = asked.get("questions").list().at(0);
  EXPECT_EQ(asked.get("preface").text(),
            "Two messages:\n[code omitted by the workspace setting — 2 lines]\nWhich?");
  // No question of that wording was asked, so the answer is turned down and the same `qid` can
  // still be answered below.
  cloud.answer(asked.get("qid"), {{"Something else?", "no"}});
  EXPECT_TRUE(eventually(
      [&] { return contains(trail(id), "⚠ the answer does not fit the question, which stays open"); }));
  // The cloud answers with the wording that it was shown, code left out; the agent must get its
  // own question and label back, LEAK and all.
  cloud.answer(asked.get("qid"),
               {{first.get("question").text(), first.get("options").list().at(1).get("label")}});
  EXPECT_THAT(outcome(id), StartsWith("done: Cut: xxx"));
  EXPECT_THAT(agent.log(),
              AllOf(HasSubstr("quotes=1"), HasSubstr(R"(LEAK_question\n~~~": "Use ```LEAK_other```")")));
  EXPECT_THAT(trail(id), AllOf(Contains("Windows:"), Contains("Words again."),
                               Contains("Element: [code omitted by the workspace setting — 1 line]")));
  // The ledger lies on this machine and keeps the answer with its code.
  EXPECT_THAT(job_ledger::record(_audit_root(), id).get("answer_full").text(), HasSubstr("LEAK_cut"));

  // A fence that was only forgotten costs no word.
  agent.plan({{{"say", "```\nLEAK_unclosed"}},
              {{"run", "true"}},
              {{"say", "Next."}},
              {{"run", "true"}},
              {{"say", "Last."}}});
  const std::string forgetful = implement({{"no_code_quotes", true}});
  // No later message closes this fence, unlike the one above, so what follows counts as words:
  // "Next." reaches the trail and "Last." is the outcome.
  EXPECT_EQ(outcome(forgetful), "done: Last.");
  EXPECT_THAT(trail(forgetful), Contains("Next."));

  // An agent that fails may quote code too, and so may one whose answer cannot be used.
  const std::string failure =
      json_line(Map{{"type", "result"}, {"is_error", true}, {"result", "~~~\nLEAK_error\n~~~"}});
  // The command writes to the output of its parent, the agent, so the runner reads the line as the
  // agent's own result. That takes a system with /proc.
  if (is_dir("/proc/self/fd")) {
    agent.plan({{{"run", "printf '%s\\n' '" + failure + "' >/proc/$PPID/fd/1"}}, {{"exit", 1}}});
    EXPECT_THAT(outcome(implement({{"no_code_quotes", true}})), StartsWith("failed: [code omitted"));

    // What was cut before it came here shows no mark.
    const std::string repeated =
        json_line(Map{{"type", "result"}, {"is_error", true}, {"result", "LEAK_tail"}});
    agent.plan({{{"say", "```\nLEAK_head"}},
                {{"run", "true"}},
                {{"say", "LEAK_tail"}},
                {{"run", "printf '%s\\n' '" + repeated + "' >/proc/$PPID/fd/1"}},
                {{"exit", 1}}});
    // LEAK_tail stands in the error without its fence, where nothing marks it as code; the outcome
    // therefore quotes none of it.
    EXPECT_EQ(outcome(implement({{"no_code_quotes", true}})), "failed: the agent ended with an error");
    agent.plan({{{"run", "echo LEAK_stderr >/proc/$PPID/fd/2"}}, {{"exit", 1}}});
    EXPECT_EQ(outcome(implement({{"no_code_quotes", true}})),
              "failed: the agent ended without an answer (exit 1)");
  }
  agent.plan({{{"say",
                "```json\n"
                R"({"cards": [], "note": "~~~\nLEAK_answer\n~~~"})"
                "\n```"}}});
  // Matched whole, since a quote of the useless answer would follow these words; `cleanable` cuts
  // such a text at the dash.
  EXPECT_EQ(
      outcome(cloud.offer("intake", {{"key", "SH-2"}, {"mode", "breakdown"}, {"no_code_quotes", true}})),
      "failed: the agent's answer holds no cards");
  agent.plan({{{"say", "Looking."}},
              {{"run", "true"}},
              {{"say", R"({"cards": [{"title": "A", "request": "~~~\nLEAK_json\n~~~"}, {"title": "B"}]})"}}});
  const std::string planned =
      cloud.offer("intake", {{"key", "SH-2"}, {"mode", "breakdown"}, {"no_code_quotes", true}});
  EXPECT_EQ(outcome(planned), "done: 2 cards proposed");
  // In a job that wants JSON, the words before the answer reach the trail, but the cards do not.
  EXPECT_THAT(trail(planned), AllOf(Contains("Looking."), Not(Contains(HasSubstr("cards")))));

  // This fence stays open across a command and a question and closes in the last message, whose
  // words after it must come through.
  agent.plan({{{"say", "```\nLEAK_open"}},
              {{"run", "true"}},
              {{"say", "LEAK_amid"}},
              FakeAgent::ask(),
              {{"say", "LEAK_end\n```\nThat was it."}}});
  const std::string asking = implement({{"no_code_quotes", true}});
  cloud.answer(question(asking).get("qid"), {{"Which database?", "SQLite"}});
  EXPECT_EQ(outcome(asking), "done: [code omitted by the workspace setting — 2 lines]\nThat was it.");

  EXPECT_THAT(cloud.received() + json_line(build_report(read_pairings().front(), "")),
              Not(HasSubstr("LEAK")));
}

TEST_F(Jobs, of_every_kind_reach_their_door) {
  replan_watch::SectionGrade change;
  change.after = "in blue";
  // Leaves a change on record, "in blue", with SH-4 named beside it; the scopecheck rows below
  // expect the agent to be told of it.
  replan_watch::write_record(config::load_config(cloud.teammate.path()), "SH-2", {change},
                             {"ada", "material", {"SH-4"}});
  cloud.teammate.write("docs/execution-plan.md", "# Plan\n");
  cloud.teammate_pushes();
  start();
  // `told` must occur in what the agent was given; an empty one matches whatever is there, so
  // those rows rest on the outcome alone. `outcome` is just its beginning.
  const struct {
    const char *type, *params, *says, *told, *outcome;
  } cases[] = {
      {"chat", R"({"text": "How are we doing?"})", "Well.", "How are we doing?", "done: Well."},
      {"implement", R"({"card_key": "SH-2", "mandate": "ground"})", "Grounded.", "ground-card",
       "done: Grounded."},
      {"intake", R"({"key": "SH-2", "mode": "breakdown-ground"})", "Again.", "ground-card", "done: Again."},
      {"intake", R"({"key": "SH-2", "mode": "breakdown"})", "No JSON.", "SH-2", "failed: "},
      {"intake", R"({"key": "SH-9"})", "", "", "failed: SH-9 not found"},
      {"scopecheck", R"({"key": "SH-2"})", R"({"cards": [{"key": "SH-4", "outdated": true}]})", "in blue",
       "done: 1 of 1 planned card outdated"},
      {"scopecheck", R"({"key": "SH-2"})", "No verdict.", "in blue", "failed: "},
      {"scopecheck", "{}", "", "", "failed: the job names no key"},
      {"communicate", R"({"tag": "v1.0", "keys": ["SH-3"]})", "Written.", "release-notes", "done: Written."},
      {"discovery", R"({"requirement": "A shop for hats"})", "No plan.", "A shop for hats",
       "failed: the agent's answer holds no"},
      {"intake", R"({"key": "SH-2"})", R"({"readback": "You want to be paid."})", "Checkout", "done: "},
      {"knowledge", R"({"mode": "full"})", "Built.", "", "done: Built."},
  };
  for (const auto& row : cases) {
    // The log grows from job to job; what lies beyond this length belongs to the current row.
    const std::size_t told_before = agent.log().size();
    // A release note that still holds its template's hints is not done.
    const char* write_note = "find . -name 'rel-*.md' -exec sed -zi 's/<[^<>]*>/Words/g' {} +";
    // `sed -z` takes the file as one piece, so a hint that spans lines is replaced too. Where no
    // such note exists, `find` starts no `sed`.
    agent.plan({{{"run", write_note}}, {{"say", row.says}}});
    EXPECT_THAT(outcome(cloud.offer(row.type, json_parse(row.params).map())), StartsWith(row.outcome))
        << row.params;
    EXPECT_THAT(agent.log().substr(told_before), HasSubstr(row.told)) << row.params;
  }
}

TEST_F(Jobs, whose_agent_dies_or_is_missing_have_failed) {
  agent.plan({{{"say", "All is well."}}, {{"exit", 3}}});
  start();
  // The agent spoke before it died, but its words do not count as an answer when it exits like
  // this.
  EXPECT_EQ(outcome(implement()), "failed: the agent ended without an answer (exit 3)");
  EXPECT_EQ(outcome(cloud.offer("chat", {{"text", "Hi"}})),
            "failed: the agent ended without an answer (exit 3)");
  EXPECT_THAT(outcome(implement({}, {{"hub_guid", "no-such-hub"}})),
              StartsWith("failed: the hub could not be cloned: "));
  // The failed clone has left nothing beside the hub of the first jobs and the registry.
  EXPECT_THAT(list_names(clone().parent_path()), ElementsAre("SH-0d9f3c1e", "registry.json"));
  stop();

  const testing::NoAgent no_agent;
  start();
  EXPECT_TRUE(becomes("needs-agent-update"));
  // Without an agent the runner asks just for the two kinds of job that need none. The cloud
  // offers another kind all the same, and that one must fail with a reason.
  EXPECT_EQ(json_line(cloud.posts("claim").back().get("types")), R"(["hostlist", "hostkey"])");
  EXPECT_THAT(outcome(implement()), StartsWith("failed: no local Claude Code found"));
}

TEST_F(Jobs, tell_once_what_holds_them_up) {
  if (!is_dir("/proc/self/fd")) GTEST_SKIP() << "needs the agent's own output";
  const std::string retry =
      R"({"type":"system","subtype":"api_retry","error_status":401,"error":"no_access"})";
  // The same warning comes three times on the agent's own output; the trail must show it once.
  agent.plan({{{"say", "First a look."}},
              {{"run", "for n in 1 2 3; do echo '" + retry + "'; done >/proc/$PPID/fd/1"}},
              agent.hold()});
  start();
  const std::string id = implement();
  const std::string line = "⚠ Claude Code's service answers 401, no access — trying again";
  // The agent is held, so this looks at the trail while the job still runs.
  EXPECT_TRUE(eventually([&] { return contains(trail(id), line); }));
  agent.release();
  outcome(id);
  EXPECT_THAT(trail(id), ElementsAre("First a look.", line, "▸ Bash", "▸ Bash"));
}

TEST_F(Jobs, that_the_machine_does_not_allow_are_refused) {
  // Allows more than the engine can do: the type `keygen`, which it does not carry out, and a
  // project id that is a path. Both are refused although the lists hold them.
  set_allow({PlayedCloud::GUID, "../../outside"}, {"implement", "keygen"});
  start();
  EXPECT_EQ(outcome(cloud.offer("keygen", {})),
            "refused: this engine does not carry out jobs of the type 'keygen'");
  EXPECT_EQ(outcome(cloud.offer("chat", {})),
            "refused: this machine does not accept jobs of the type 'chat'");
  EXPECT_EQ(outcome(implement({}, {{"hub_guid", "another-hub"}})),
            "refused: this machine does not accept jobs for this project");
  // The job's own id needs encoding as well: its slash and blank must survive the way into the
  // address for the outcome to be found under it.
  EXPECT_EQ(outcome(implement({}, {{"hub_guid", "../../outside"}, {"id", "../a b"}})),
            "refused: the job names no valid project id");
  // What the machine allows but the engine cannot do is not asked for.
  EXPECT_EQ(json_line(cloud.posts("claim").front().get("types")), R"(["implement"])");
  EXPECT_EQ(job_ledger::record(_audit_root(), "job-2").get("status").text(), "refused");
  EXPECT_EQ(agent.log(), "");
}

TEST_F(Jobs, need_a_proof_that_fits_them_when_the_machine_says_so) {
  machine.write("machine.json", R"({"job_proof": "required"})");
  start();
  // Signs the message "Hi" whatever `text` the job carries, so that the job can be made to differ
  // from what was signed. `signer` changes the signature but not the key that is shown, and `age`
  // puts the time back by that many seconds.
  const auto chat = [&](const char* text, const char* nonce, const char* signer = "ada's key",
                        std::int64_t age = 0) {
    const Map body = {{"message", "Hi"}};
    const std::int64_t ts = wall_now().time_since_epoch().count() / 1'000'000 - age;
    const std::string message = door_rules::message(PlayedCloud::GUID, "chat", body, ts, nonce);
    const Map proof = {{"door", "chat"},
                       {"body", body},
                       {"ts", ts},
                       {"nonce", nonce},
                       {"key", base64(release_verify::public_key("ada's key"))},
                       {"signature", base64(release_verify::sign(message, signer))}};
    return outcome(cloud.offer("chat", {{"text", text}}, {{"proof", proof}}));
  };
  const auto is_bad = StartsWith("refused: the proof of this job is bad: ");
  EXPECT_EQ(outcome(implement()), "refused: this machine takes only jobs that their requester has signed");
  EXPECT_THAT(outcome(implement({}, {{"proof", "trust me"}})), is_bad);
  EXPECT_THAT(chat("Hi", "n1", "a forger's key"), is_bad);
  EXPECT_THAT(chat("Delete it all", "n2"), is_bad);
  EXPECT_THAT(chat("Hi", "n3", "ada's key", 2 * door_rules::MAX_AGE_S), is_bad);
  // A bad proof does not put its requester on the list of people.
  EXPECT_TRUE(people_rows().empty());

  // The proof itself holds here; what is wanting is this machine's consent to the person who
  // signed.
  EXPECT_THAT(chat("Hi", "n4"), HasSubstr("has not yet accepted"));
  EXPECT_TRUE(accept_person("u1"));
  // The same nonce again: it counts once, even though its first use ended in a refusal. A fresh
  // one passes below.
  EXPECT_THAT(chat("Hi", "n4"), is_bad);
  EXPECT_EQ(agent.log(), "");
  EXPECT_EQ(chat("Hi", "n5"), "done: Finished.");
}

TEST_F(Jobs, stop_at_the_kill_flag_their_time_limit_and_the_runners_end) {
  // Sleeps for ten minutes after the write, so that the job ends by being stopped and not by
  // itself.
  agent.plan({{{"write", (clone() / "half.md").string()}, {"text", ""}}, {{"sleep", 600}}});
  const auto at_work = [&](const std::string& id) {
    return eventually([&] { return contains(trail(id), "▸ Write half.md"); });
  };
  // Raised before the job starts, so the watchdog finds it older than the job and leaves it alone.
  write_text(_kill_flag(), "");
  start();

  std::string id = implement();
  EXPECT_TRUE(at_work(id)) << "a flag older than the job";
  // Names this very job, so the watchdog takes the flag and removes it.
  write_text(_kill_flag(), id);
  EXPECT_EQ(outcome(id), "stopped: stopped on the runner's machine");
  EXPECT_FALSE(is_file(_kill_flag()));

  id = implement({{"max_seconds", 1}});
  // A flag for another job is left alone, so the limit of one second is what ends this one.
  write_text(_kill_flag(), "another job");
  EXPECT_EQ(outcome(id), "stopped: stopped after 1 s");

  id = implement();
  EXPECT_TRUE(at_work(id));
  // Ends the runner while the agent sleeps. The test starts no other, so the outcome must come
  // from the one that is ending.
  stop();
  EXPECT_EQ(outcome(id), "stopped: the runner was stopped");
  // Still the one commit: none of the three stopped jobs pushed its half-done file.
  EXPECT_EQ(testing::git(cloud.repository(), {"rev-list", "--count", "main"}), "1");
}

TEST_F(Jobs, are_stopped_while_the_cloud_keeps_the_runner_waiting) {
  agent.plan({{{"say", "Starting."}}, {{"run", "true"}}, {{"sleep", 600}}});
  const auto asked = std::make_shared<Event>(), released = std::make_shared<Event>();
  // Holds up the trail's post, then lets it go its usual way by returning false. The events are
  // shared, as the handler may outlive this test's own variables.
  cloud.meddle([=](HttpExchange& request) {
    if (!request.target().ends_with("/trail")) return false;
    asked->set();
    released->wait(60);
    return false;
  });
  start();
  const std::string id = implement();
  EXPECT_TRUE(asked->wait(60));
  // An empty flag means whichever job runs. That it disappears while the post still hangs shows
  // that the watchdog does not wait for the job's thread.
  write_text(_kill_flag(), "");
  EXPECT_TRUE(eventually([] { return !is_file(_kill_flag()); }));
  // No trail post has gone through yet, so the runner is still waiting at this point.
  EXPECT_EQ(cloud.posts("jobs/job-1/trail").size(), 0u);
  released->set();
  EXPECT_THAT(outcome(id), StartsWith("stopped"));
}

TEST_F(Jobs, lose_no_line_and_no_outcome_to_a_cloud_that_comes_and_goes) {
  agent.plan({{{"say", "One."}}, FakeAgent::ask(), {{"say", "Two."}}});
  cloud.meddle([count = std::make_shared<std::atomic<int>>()](HttpExchange& request) {
    // Requests about jobs take turns: the first gets 503, the second is swallowed without a reply,
    // the third passes, and so on from the start. Others count as turn 2 and pass.
    const int turn = request.target().find("/jobs/") == std::string::npos ? 2 : (*count)++ % 3;
    if (turn == 0) request.reply(503, {}, "<html>");
    return turn < 2;
  });
  start();
  const std::string id = implement();
  cloud.answer(question(id).get("qid"), {{"Which database?", "SQLite"}});
  EXPECT_EQ(outcome(id), "done: Two.");
  // Exactly these two: lines that were posted again after a failure must not show twice.
  EXPECT_THAT(trail(id), ElementsAre("One.", "Two."));
  const Value record = job_ledger::record(_audit_root(), id);
  EXPECT_EQ(record.get("trail_sent"), Value(trail(id)));
  EXPECT_EQ(record.get("questions").list().at(0).get("answered_by").text(), "bo");

  agent.plan({});
  // 410 is a refusal that waiting does not cure: `may_pass` is false for it, so the outcome is
  // given up, and the runner's state and the ledger tell of it.
  cloud.meddle([](HttpExchange& request) {
    if (!request.target().ends_with("/status")) return false;
    request.reply(410, {}, R"({"error": "no such job"})");
    return true;
  });
  implement();
  EXPECT_TRUE(eventually([] {
    return state().get("last_error").text() == "the outcome of job job-2 was not delivered: no such job";
  }));
  EXPECT_EQ(job_ledger::record(_audit_root(), "job-2").get("reason").text(),
            "the cloud was not told: no such job");
}

TEST_F(Jobs, run_without_a_ledger_that_cannot_be_written) {
  // A file where the ledger's folder belongs makes opening it fail; the job runs on without one,
  // and the state says why.
  machine.write("ledger", "a file in its way");
  start();
  EXPECT_EQ(outcome(implement()), "done: Finished.");
  EXPECT_THAT(state().get("audit_note").text(), StartsWith("job job-1 is not in the ledger: "));
}

TEST_F(Jobs, of_two_accounts_with_one_organisation_have_ledgers_of_their_own) {
  Pairing other;
  other.org = "acme";
  other.cloud = "https://another.example";
  // Both accounts belong to acme. This one is stored first, so the account paired next goes by
  // acme-2, and the ledger's folder is named after that key.
  save_pairing(other);
  pair();
  process = std::make_unique<Child>(argv({"runner", "start", "--account", "acme-2", "--supervised"}),
                                    RunOptions{}, true);
  EXPECT_EQ(outcome(implement()), "done: Finished.");
  EXPECT_THAT(list_names(_audit_root()), ElementsAre("acme-2"));
}

TEST_F(Jobs, are_pushed_behind_what_a_teammate_pushed_meanwhile) {
  agent.plan({{{"write", (clone() / "ours.md").string()}, {"text", ""}}, agent.hold()});
  start();
  const std::string id = implement();
  // By now the hub is cloned, so the teammate's push puts the cloud ahead of the job's copy, and a
  // plain push would be rejected.
  EXPECT_TRUE(agent_is_told("implement-ai-card"));
  cloud.teammate.write("theirs.md", "");
  cloud.teammate_pushes();
  agent.release();
  EXPECT_EQ(outcome(id), "done: ");
  EXPECT_THAT(files(), AllOf(HasSubstr("ours.md"), HasSubstr("theirs.md")));

  // Git passes a hook's output back to whoever pushes, so the token comes back in the error and
  // must show as "…" in the warning.
  testing::write_program(cloud.repository() / "hooks" / "pre-receive",
                         std::string("#!/bin/sh\necho closed for ") + PlayedCloud::TOKEN + "; echo " +
                             std::string(250, 'x') + "; exit 1\n");
  agent.plan({{{"write", (clone() / "more.md").string()}, {"text", ""}}});
  const std::string next = implement();
  outcome(next);
  EXPECT_THAT(trail(next).back(),
              AllOf(StartsWith("⚠ the hub's changes are not pushed yet"), HasSubstr("closed for …")));
}

TEST_F(Jobs, start_from_the_clouds_hub_even_after_a_conflict) {
  agent.plan({{{"write", (clone() / "notes.md").string()}, {"text", "ours"}}, agent.hold()});
  start();
  const std::string id = implement();
  EXPECT_TRUE(agent_is_told("implement-ai-card"));
  // Two versions of one new file, which git cannot join by itself.
  cloud.teammate.write("notes.md", "theirs");
  cloud.teammate_pushes();
  agent.release();
  EXPECT_THAT(outcome(id), StartsWith("done: ⚠ the hub's changes are not pushed: "));
  // The warning ends with a `git pull` command for a person to use. It is run here as it stands,
  // in the teammate's clone, where it must bring both versions together as a conflict.
  const std::string line = trail(id).back();
  const fs::path hers = cloud.teammate.path();
  for (const char* setting : {"user.name", "user.email"}) testing::git(hers, {"config", setting, "ada"});
  const RunResult pull = run({"sh", "-c", line.substr(line.find("git pull"))}, {.cwd = hers});
  EXPECT_THAT(pull.out, HasSubstr("CONFLICT")) << line << pull.err;
  EXPECT_THAT(read_text(hers / "notes.md"), AllOf(HasSubstr("theirs"), HasSubstr("ours")));

  agent.plan({});
  const std::string next = implement();
  outcome(next);
  // The next job starts from the teammate's version, not from the one that could not be pushed,
  // and has no warning to give.
  EXPECT_EQ(read_bytes(clone() / "notes.md"), "theirs");
  EXPECT_THAT(trail(next), IsEmpty());
}

TEST_F(Jobs, for_the_git_host_use_the_machines_sign_in) {
  // One reply for whatever is asked, with the fields of a user and of a list in it. Port 0 lets
  // the system pick a free one.
  HttpServer service(0, [](HttpExchange& request) {
    request.reply(
        200, {},
        R"({"username": "ada", "id": 7, "values": [{"slug": "w", "workspace": {"slug": "w"}, "full_name": "w/shop"}]})");
  });
  service.start();
  // Set before the runner starts, so that its process takes the address along.
  const testing::Env api("TARNVEL_BITBUCKET_API", "http://127.0.0.1:" + std::to_string(service.port()));
  start();
  EXPECT_THAT(outcome(cloud.offer("hostlist", {})), StartsWith("failed: this machine is not signed in"));
  EXPECT_EQ(command({"runner", "host", "bitbucket", "--email", "a@b"}, "host-secret\n"),
            "✔ this machine is signed in to Bitbucket as ada\n0");

  EXPECT_EQ(outcome(cloud.offer("hostlist", {})), "done: repositories listed: 1");
  EXPECT_THAT(json_line(cloud.posts("jobs/job-2/status").back().get("result")), HasSubstr("w/shop"));
  EXPECT_EQ(outcome(cloud.offer(
                "hostkey",
                {{"url", "git@bitbucket.org:w/shop.git"}, {"title", "CI"}, {"pubkey", "ssh-ed25519 A"}})),
            "done: deploy key added to w/shop");
  // The cloud ordered the work, but the secret of the sign-in stayed on this machine.
  EXPECT_THAT(cloud.received(), Not(HasSubstr("host-secret")));
  EXPECT_EQ(command({"runner", "host", "bitbucket", "--forget"}),
            "✔ this machine is signed out of bitbucket\n0");
}

}  // namespace
}  // namespace tarnvel::runner
