/*
 * Checks which signed jobs a runner takes from a played cloud, and what reaches its agent. A test
 * signs a board request with `signed_request`, hands it to `offer` as a job's proof, and looks at
 * the outcome. The agent's log tells whether unsigned words got through. A nonce serves one job,
 * so proofs are made anew unless a test is about repeating one.
 */
#include "tarnvel/door_rules.h"
#include "tarnvel/release_verify.h"
#include "tarnvel/runner/runner_fixture.h"

namespace tarnvel::runner {
namespace {

/// A machine that takes only signed jobs and has accepted ada, and a cloud that has ada's signed requests but
/// not her key.
class Admission : public RunnerTest {
 protected:
  Admission() {
    machine.write("machine.json", R"({"job_proof": "required"})");
    const List keys = {base64(release_verify::public_key("ada's key"))};
    machine.write("people.json",
                  json_line(Map{{"u1", Map{{"handle", "ada"}, {"keys", keys}, {"accepted", true}}}}));
    start();
  }

  // `flaw_of` rebuilds the signed message from the job's hub and these fields, so `body`, `ts` and
  // `nonce` must be the very values that were signed.
  static Map signed_request(std::string_view door, std::string_view json) {
    const Value body = json_parse(json);
    const std::string nonce = random_token(), key = "ada's key";
    const std::int64_t ts = wall_now().time_since_epoch() / std::chrono::seconds(1);
    return {{"door", door},
            {"body", body},
            {"ts", ts},
            {"nonce", nonce},
            {"key", base64(release_verify::public_key(key))},
            {"signature", base64(release_verify::sign(
                              door_rules::message(PlayedCloud::GUID, door, body, ts, nonce), key))}};
  }
  std::string offer(std::string_view type, std::string_view params, const Map& proof, Map more = {}) {
    more.set("proof", proof);
    return cloud.offer(type, json_parse(params).map(), more);
  }
};

TEST_F(Admission, a_signed_request_has_nothing_else_done) {
  // Each proof is genuine, but the job goes beyond it. In the first row the door is not that of a
  // chat, so `unsigned_part` gives "type". For the door `jobs` it gives "" at once, and
  // `door_refusal` has to notice the difference.
  const struct {
    const char *door, *body, *type, *params;
  } cases[] = {
      {"verify-runner", "{}", "chat", R"({"text": "EVIL"})"},
      {"card/SH-1", R"({"action": "comment", "text": "Nice"})", "implement",
       R"({"card_key": "SH-1", "text": "EVIL"})"},
      {"card/SH-1", "{}", "implement", R"({"card_key": "SH-1"})"},
      {"chat", R"({"message": "Hi"})", "chat", R"({"text": "Hi", "extra": "EVIL"})"},
      {"discover", R"({"requirement": "Hats"})", "discovery", R"({"requirement": "EVIL"})"},
      {"discover", R"({"requirement": "Hats"})", "discovery",
       R"({"requirement": "Hats", "attachments": ["EVIL"]})"},
      {"discover", R"({"requirement": "Hats", "text_only": true})", "discovery",
       R"({"requirement": "Hats"})"},
      {"jobs", R"({"type": "discovery", "params": {"requirement": "Hats"}})", "discovery",
       R"({"requirement": "EVIL"})"},
      {"jobs", R"({"type": "implement", "params": {"card_key": "SH-1"}})", "implement",
       R"({"card_key": "SH-1", "mandate": "ground"})"},
      {"intake", R"({"key": "SH-2"})", "intake", R"({"key": "SH-2", "mode": "breakdown", "extra": "EVIL"})"},
      {"breakdown", R"({"action": "propose", "key": "SH-2"})", "intake",
       R"({"key": "SH-2", "mode": "breakdown-ground"})"},
      {"breakdown", R"({"action": "discard", "key": "SH-2"})", "intake",
       R"({"key": "SH-2", "mode": "breakdown"})"},
      {"scope/SH-2/check", "{}", "scopecheck", R"({"key": "SH-2", "record": "EVIL"})"},
      {"ingest/confirm", "{}", "knowledge", R"({"mode": "full"})"},
      {"chat/7/answer", R"({"answers": {}})", "chat", R"({"text": "EVIL"})"},
  };
  for (const auto& row : cases) {
    EXPECT_THAT(outcome(offer(row.type, row.params, signed_request(row.door, row.body))),
                StartsWith("refused: "))
        << row.door << " " << row.params;
  }
  EXPECT_EQ(agent.log(), "");
}

TEST_F(Admission, what_people_ask_for_is_done) {
  // The hints of a release note's draft, where there is one.
  agent.plan(
      {{{"run", "find . -name 'rel-*.md' -exec sed -zi 's/<[^<>]*>/Words/g' {} +"}}, {{"say", "Finished."}}});
  // In the first row `unsigned_part` trims ` Hi\n` to `Hi`, skips `chat` by name, and drops the
  // empty `model` unless the job's own request has one. The second adds `open` and a one-word
  // handle, which may differ where `mandate` above may not.
  const struct {
    const char *door, *body, *type, *params;
  } cases[] = {
      {"chat", R"({"message": " Hi\n", "chat": "7", "model": "", "actor": "ada"})", "chat",
       R"({"text": "Hi", "max_seconds": 600, "runner_id": "r1"})"},
      {"jobs", R"({"type": "implement", "params": {"card_key": "SH-1"}})", "implement",
       R"({"card_key": "SH-1", "open": true, "teammate_handle": "Robin"})"},
      {"breakdown", R"({"action": "ground", "key": "SH-2"})", "intake",
       R"({"key": "SH-2", "mode": "breakdown-ground"})"},
      {"release/v1.0/write", R"({"keys": ["SH-3"]})", "communicate", R"({"tag": "v1.0", "keys": ["SH-3"]})"},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(outcome(offer(row.type, row.params, signed_request(row.door, row.body))), "done: Finished.")
        << row.door;
  }
}

TEST_F(Admission, an_accepted_key_is_known_however_it_is_spelled) {
  Map proof = signed_request("chat", R"({"message": "Hi"})");
  // Of 32 bytes, 42 letters carry 252 bits and the 43rd the other 4. Its two spare bits are
  // usually 0, so the next character, such as `B` for `A`, changes only them.
  std::string key = proof.get("key").text();
  // The last two bits of a 43rd letter say nothing.
  ++key[42];
  ASSERT_EQ(base64_strict(key), base64_strict(proof.get("key").text()));
  proof.set("key", key);
  EXPECT_EQ(outcome(offer("chat", R"({"text": "Hi"})", proof)), "done: Finished.");
  // `proof_refusal` encodes the decoded bytes again before it looks ada up, so the other spelling
  // adds no second key.
  EXPECT_EQ(people_rows().front().get("keys"), Value(1));
}

TEST_F(Admission, no_name_carries_words_to_the_agent) {
  agent.plan({{{"run", "echo \"actor=$TARNVEL_ACTOR\""}}});
  const Map requester = {{"id", "u1"}, {"handle", "ada, who wants EVIL"}};
  EXPECT_EQ(outcome(offer("chat", R"({"text": "Hi", "teammate_handle": "Robin does EVIL"})",
                          signed_request("chat", R"({"message": "Hi"})"), {{"requested_by", requester}})),
            "done: ");
  EXPECT_EQ(outcome(offer("chat", R"({"text": "Hi", "teammate_handle": "Robin\u2003does\u2003EVIL"})",
                          signed_request("chat", R"({"message": "Hi"})"))),
            "done: ");
  EXPECT_THAT(agent.log(), AllOf(HasSubstr("actor="), Not(HasSubstr("EVIL"))));
}

TEST_F(Admission, a_request_stays_with_its_job_over_restarts_and_is_carried_out_once) {
  SKIP_ON_WINDOWS("there is no kill");
  agent.plan({agent.hold()});
  const Map proof = signed_request("chat", R"({"message": "Add it"})");
  const auto offered = [&](const char* id) {
    return [=, this] { offer("chat", R"({"text": "Add it"})", proof, {{"id", id}}); };
  };
  offered("first")();
  // By now the request is taken in the name of `first`. After an earlier kill, `second` might be
  // the first to bring the nonce.
  EXPECT_TRUE(agent_is_told("Add it"));
  kill_runner();
  agent.release();
  start();
  EXPECT_THAT(repeated(offered("second"), "second"), HasSubstr("was used before"));
  // The killed job had taken its proof but not spent it, so the same id may use it again. Once
  // done, it is spent for `first` too.
  EXPECT_EQ(repeated(offered("first"), "first"), "done: ");
  EXPECT_THAT(repeated(offered("first"), "first"), HasSubstr("was used before"));
}

TEST_F(Admission, an_answer_that_nobody_signed_only_picks_what_was_offered) {
  // Agents send options in both forms.
  const Map plain = {{"question", "Which colour?"}, {"options", List{"Red", "Blue"}}};
  agent.plan({FakeAgent::ask(), {{"ask", List{plain}}}, {{"say", "Thanks."}}});
  const std::string id = offer("chat", R"({"text": "Hi"})", signed_request("chat", R"({"message": "Hi"})"));
  const Value qid = question(id).get("qid");
  // Not an option of this question, which therefore stays open: the next answers go to the same
  // `qid`.
  cloud.answer(qid, {{"Which database?", "EVIL"}});
  EXPECT_TRUE(eventually([&] { return !trail(id).empty(); }));
  EXPECT_THAT(trail(id), Contains(StartsWith("⚠ nobody has signed the answer")));
  cloud.answer(qid, {{"Which database?", List{"SQLite"}}});
  cloud.answer(qid, {{"Which database?", "SQLite"}});
  const std::string path = "jobs/" + id + "/question";
  // A second post means that the first question is answered; before it, `back()` would give the
  // old `qid`.
  EXPECT_TRUE(eventually([&] { return cloud.posts(path).size() == 2; }));
  cloud.answer(cloud.posts(path).back().get("qid"), {{"Which colour?", "Blue"}});
  EXPECT_EQ(outcome(id), "done: Thanks.");
  EXPECT_THAT(agent.log(), AllOf(HasSubstr("SQLite"), Not(HasSubstr("EVIL"))));
}

}  // namespace
}  // namespace tarnvel::runner
