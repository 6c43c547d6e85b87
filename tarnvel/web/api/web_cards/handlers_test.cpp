/*
 * Tests the card handlers from request to file, using a temporary hub and a small pack written for
 * the purpose. Most requests go through the fixture's helpers, and the results are checked in the
 * reply, in the card's Markdown and in the request for a rebuild. Tables of cases cover accepted
 * changes and refusals; the other tests follow one card through several steps, where the order of
 * the calls matters. No agent is available, so a scope verdict ends without an answer.
 */
#include <gmock/gmock.h>

#include "tarnvel/web/api/web_cards.h"
#include "tests/support/agent.h"
#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_cards {
namespace {

using server::Reply;
using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::shown;
using Api = testing::Handlers<CardsAPI, testing::EchoedJobs>;

// Covers the cases that the handlers tell apart. Open has a transition rule, Filed has an empty
// one and the other common statuses have none. Ready and Filed carry aliases. The step type brings
// a field that cannot be written and evidence that is required, while the probe type has its own
// statuses and transitions.
constexpr std::string_view PACK = R"(pack: 1
id: audit
version: 1
domain: Business
task_type: Audit
name: Audit
scheduling: time
sections: []
statuses:
  - { name: Open, stage: backlog, progress: 0 }
  - { name: Ready, stage: backlog, progress: 5, aliases: [Set] }
  - { name: Busy, stage: active, progress: 40 }
  - { name: Review, stage: review, progress: 90 }
  - { name: Again, stage: rework, progress: 55 }
  - { name: Filed, stage: closed, progress: 100, aliases: [shut] }
transitions: { Open: [Ready, Busy], Filed: [] }
card_types:
  - id: step
    fields:
      - { id: priority, label: Priority, type: select, options: [High, Low] }
      - { id: room, label: Room, type: text }
      - { id: serial, label: Serial, type: text, writable: false }
    evidence:
      fields:
        - { id: count, label: Count, type: number, required: true }
  - id: probe
    statuses:
      - { name: Waiting, stage: backlog, progress: 0 }
      - { name: Redo, stage: rework, progress: 10 }
      - { name: Taken, stage: closed, progress: 100 }
    transitions: { Waiting: [Taken] }
)";

// The Request is section 0 and Notes is section 1, and the tests below pick them by these
// positions.
constexpr std::string_view STORY = "\n## 📝 Request\n\nPay by card.\n\n## Notes\n\nNone.\n";

class Cards : public ::testing::Test {
 protected:
  // The pack must be on disk before a test sends its first request, as the hub's configuration
  // names it.
  Cards() { packs.write("audit/1/pack.yml", PACK); }

  Value detail(const std::string& key) const {
    return Api::call(&CardsAPI::_card_detail, hub.path(), key).payload;
  }
  Value panel(const std::string& key) const {
    return Api::call(&CardsAPI::_card_panel, hub.path(), key).payload;
  }
  Reply change(const std::string& key, std::string_view json) const {
    return Api::call(&CardsAPI::_mutate_card, hub.path(), key, testing::body(json));
  }
  Reply edit(const std::string& key, const Value& section, std::string_view text) const {
    // Sends back the hash from the section as it was read, so passing an older section imitates an
    // editor who has not seen a later change.
    const Map entry{{"heading", section.get("heading")}, {"base_sha", section.get("sha")}, {"text", text}};
    return Api::call(&CardsAPI::_edit_sections, hub.path(), key,
                     Map{{"sections", List{entry}}, {"actor", "ada"}});
  }
  static std::string logged(const std::string& text) {
    return "- _" + date_text(today()) + " — " + text + "_\n";
  }

  // Members are built in this order: the folder has to exist before the variable can hold its
  // path, and the variable is set before the hub is made. Destruction runs the other way round.
  testing::NoAgent no_agent;
  testing::Folder packs;
  testing::Env packs_dir{"TARNVEL_PACKS_DIR", packs.path().string()};
  testing::BoardHub hub{"project: {id: shop}\npack: audit@1\n"};
};

TEST_F(Cards, changes_write_their_fields_and_one_log_entry) {
  struct Case {
    // The fields are the card's front matter before the request. The applied text is compared as
    // JSON, so the order of its keys counts too.
    std::string fields, request, applied, log;
  };
  const std::string day = date_text(today());
  // Moving to Busy adds its progress of 40, but an explicit 70 beats the 55 of Again. Reaching
  // Filed from Review is an acceptance even through a plain set, whereas from Busy it is an
  // ordinary change without a finish date. A date already present is kept, and an empty one is
  // filled with today's. An estimate of "inf" is dropped, evidence of 0 counts as given, and a
  // body in the request takes precedence over an accept. Long values are cut to 60 characters in
  // the log.
  const Case cases[] = {
      {"status: Open", R"({"set": {"status": "busy", "labels": ["a", "b"]}, "note": " go "})",
       R"({"status": "busy", "labels": "[a, b]", "progress": "40"})",
       "status=busy, labels=['a', 'b'], progress=40 by manager (live board) — go"},
      {"status: Open", R"({"set": {"status": " SET"}, "actor": " ada "})", R"({"status": "SET"})",
       "status= SET by ada (live board)"},
      {"status: Review", R"({"action": " Accept "})",
       R"({"progress": "100", "status": "Filed", "finishedOn": ")" + day + "\"}",
       "ACCEPTED → **Filed** by manager (live board)"},
      {"status: Review", R"({"action": "accept", "note": "well\ndone", "set": {"finishedOn": "2020-01-02"}})",
       R"({"progress": "100", "finishedOn": "2020-01-02", "status": "Filed"})",
       "ACCEPTED → **Filed** by manager (live board): well done"},
      {"status: Review; finishedOn: 2020-01-02", R"({"set": {"status": "shut"}})",
       R"({"status": "shut", "progress": "100"})", "ACCEPTED → **Filed** by manager (live board)"},
      {"status: Review; finishedOn: \"\"", R"({"action": "accept"})",
       R"({"progress": "100", "status": "Filed", "finishedOn": ")" + day + "\"}",
       "ACCEPTED → **Filed** by manager (live board)"},
      {"status: Busy", R"({"set": {"status": "Filed"}})", R"({"status": "Filed", "progress": "100"})",
       "status=Filed, progress=100 by manager (live board)"},
      {"status: Review", R"({"action": "revise", "note": "too\nslow", "set": {"progress": 70}})",
       R"({"progress": "70", "status": "Again"})", "→ **Again** by manager (live board): too slow"},
      {"type: probe", R"({"action": "accept", "set": {"finishedOn": "2021-02-03"}})",
       R"({"progress": "100", "finishedOn": "2021-02-03", "status": "Taken"})",
       "ACCEPTED → **Taken** by manager (live board)"},
      {"grounding: functional",
       R"({"action": "confirm", "status": "set", "assignee": "bo", "estimateHours": "1.5"})",
       R"({"grounding": "\"technical\"", "status": "Ready", "progress": "5", "assignee": "\"bo\"", "estimateHours": "1.5"})",
       "confirmed → active (Ready) by manager (live board), assigned bo, est 1.5h"},
      {"grounding: functional", R"({"action": "confirm", "estimateHours": "inf", "body": "ignored"})",
       R"({"grounding": "\"technical\"", "status": "Open", "progress": "0"})",
       "confirmed → active (Open) by manager (live board)"},
      {"type: step; status: Busy",
       R"({"set": {"status": "Review", "serial": "x"}, "evidence": {"count": 0}})",
       R"({"status": "Review", "progress": "90"})",
       "status=Review, progress=90, evidence.count=0 by manager (live board)"},
      {"status: Open", R"({"action": "accept", "body": "New words."})", R"({"body": true})",
       "description edited by manager (live board)"},
      {"status: Open", R"({"set": {"task": ")" + std::string(70, 'x') + "\"}}",
       R"({"task": "\")" + std::string(70, 'x') + R"(\""})",
       "task=" + std::string(60, 'x') + " by manager (live board)"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.request);
    // Writes K-1 afresh for each row, so no row sees the changes or log entries of the one before.
    hub.add_card("K-1", c.fields);
    const Reply reply = change("K-1", c.request);
    EXPECT_EQ(json_line(reply.payload.get("applied")), c.applied) << shown(reply);
    // Matching from the heading to the end of the file proves that the change added exactly one
    // entry.
    EXPECT_THAT(hub.card("K-1"), EndsWith("## Progress log\n" + logged(c.log)));
    EXPECT_EQ(reply.payload.get("card").get("lastActivity"), day);
    EXPECT_TRUE(hub.rebuilt());
  }
}

TEST_F(Cards, a_text_may_begin_with_a_rule) {
  hub.add_card("K-1", "status: Open");
  // The opening rule looks like the fence of front matter. It must stay part of the body, so that
  // First is still found as a section.
  change("K-1", R"({"body": "---\n\n## First\n\na\n\n---\n\n## Second\n\nb"})");
  const Value detail = Api::call(&CardsAPI::_card_detail, hub.path(), std::string("K-1")).payload;
  EXPECT_EQ(detail.get("sections").list().at(0).get("heading"), "First");
}

TEST_F(Cards, a_card_that_is_accepted_again_was_finished_again) {
  // Taken has no transition rule in the probe type, so the card may be sent back from there.
  hub.add_card("K-1", "type: probe; status: Taken; finishedOn: 2020-01-02");
  change("K-1", R"({"action": "revise", "note": "too slow"})");
  // The old date belongs to the acceptance that was just undone, so sending the card back removes
  // it.
  EXPECT_THAT(hub.card("K-1"), Not(HasSubstr("finishedOn")));
  // Here the date is set by hand on a card that is not finished, and it has to survive the move to
  // Waiting.
  change("K-1", R"({"set": {"finishedOn": "2021-02-03"}})");
  change("K-1", R"({"set": {"status": "Waiting"}})");
  EXPECT_THAT(hub.card("K-1"), HasSubstr("finishedOn: 2021-02-03")) << "a person said so";
  change("K-1", R"({"action": "accept"})");
  // The second round starts here: the hand-set date counted for the first acceptance, so after
  // this rework the next one gets today's date.
  change("K-1", R"({"set": {"status": "Redo"}, "note": "again"})");
  const Reply reply = change("K-1", R"({"action": "accept"})");
  EXPECT_EQ(reply.payload.get("card").get("finish").text(), date_text(today()));

  // Reopened in its file, where nobody thought of the date.
  hub.add_card("K-2", "status: Again; finishedOn: 2020-01-02",
               "## Progress log\n- _2020-01-02 — ACCEPTED → **Filed** by ana_\n");
  // No request removed the date in this case. The log shows an acceptance of the same day, so the
  // date is recognised as used up and replaced.
  EXPECT_EQ(change("K-2", R"({"action": "accept"})").payload.get("card").get("finish").text(),
            date_text(today()));
}

TEST_F(Cards, refusals_leave_every_file_as_it_was) {
  hub.add_card("OPEN", "status: Open");
  hub.add_card("REVIEW", "status: Review");
  hub.add_card("FILED", "status: shut");
  hub.add_card("DRAFT", "grounding: functional");
  hub.add_card("STEP", "type: step; status: Busy");
  struct Case {
    std::string key, request;
    int status;
    // An empty field expects a reply without one, and empty extras match whatever the reply holds.
    std::string error, field = {}, extras = {};
  };
  // Rows with several faults pin down which is reported: a bad priority comes before a bad
  // changeClass, and the first key sent is named when nothing can be written. Keys are
  // case-sensitive, so "open" is unknown. A "set" that is a list and evidence that is a number
  // count as no change. Moving to a rework status by a plain set needs a note, just as the revise
  // action does. Unknown options give 409 for changeClass and userFacing, but 400 for priority.
  const Case cases[] = {
      {"open", R"({"action": "accept"})", 404, "unknown card open"},
      {"OPEN", R"({"set": ["status"], "evidence": 3})", 400, "nothing to change"},
      {"OPEN", R"({"action": " Move "})", 400, "unknown action 'move'"},
      {"OPEN", R"({"body": " \n"})", 400, "empty body — refusing to wipe the card", "body"},
      {"OPEN", R"({"action": "confirm"})", 400,
       "only a functional (Draft) card can be confirmed into a real card"},
      {"DRAFT", R"({"action": "confirm", "set": {"status": "Busy"}})", 400,
       "confirm must target a backlog-stage status", "status"},
      {"REVIEW", R"({"action": "accept", "set": {"status": "Again"}})", 400,
       "accept must target a closed-stage status", "status"},
      {"REVIEW", R"({"action": "revise", "set": {"status": "Odd"}})", 400,
       "revise must target a rework-stage status", "status"},
      {"REVIEW", R"({"action": "revise", "note": " "})", 400, "a revise note is required", "note"},
      {"REVIEW", R"({"set": {"status": "again"}})", 400, "a revise note is required", "note"},
      {"OPEN", R"({"action": "accept"})", 400, "transition not allowed: Open → Filed (allowed: Ready, Busy)",
       "status"},
      {"FILED", R"({"set": {"status": "open "}})", 400, "transition not allowed: Filed → open  (allowed: —)",
       "status"},
      {"OPEN", R"({"set": {"changeClass": "x", "priority": "Now"}})", 400,
       "priority 'Now' is not one of the pack's: High, Low", "priority", R"("priorities": ["High", "Low"])"},
      {"OPEN", R"({"set": {"changeClass": 3}})", 409,
       "changeClass 3 is not one of: feature, fix, chore, analysis, docs", "changeClass"},
      {"OPEN", R"({"set": {"userFacing": "maybe"}})", 409, "userFacing 'maybe' is not one of: yes, no",
       "userFacing", R"("options": ["yes", "no"])"},
      {"STEP", R"({"set": {"status": "Review"}})", 400, "required evidence missing: count", "evidence.count",
       R"("missingEvidence": ["count"])"},
      {"STEP", R"({"set": {"serial": "1", "status": "Odd"}, "evidence": {"x": 1}})", 400,
       "no writable field in ['serial', 'status', 'evidence.x']", "serial",
       R"("rejected": ["evidence.x", "serial", "status"])"},
  };
  // Taken after the cards are made and compared once after the loop, so a file touched by any of
  // the rows fails the test.
  const auto before = hub.files();
  for (const Case& c : cases) {
    const Reply reply = change(c.key, c.request);
    EXPECT_EQ(reply.status, c.status) << c.request;
    EXPECT_EQ(reply.payload.get("error").text(), c.error);
    EXPECT_EQ(reply.payload.get("field").text(), c.field);
    // The reply must open with "ok" false whatever the status, including the 404.
    EXPECT_THAT(shown(reply), AllOf(HasSubstr(R"({"ok": false, )"), HasSubstr(c.extras)));
  }
  EXPECT_EQ(hub.files(), before);
}

TEST_F(Cards, the_detail_has_what_only_the_file_holds) {
  // The quoted status keeps its leading space in the raw form yet still resolves to Busy. A single
  // number stands in for the list of labels, and room is present without a value.
  hub.add_card(
      "K-1", "type: step; status: ' busy'; summary: 12; labels: 2.5; room: ", "\n\n  Text\n\n## Plan\n\nA\n");
  // The attachment folder is in lower case although the key is "K-1".
  hub.write("cards/_files/k-1/shot.png", "x");
  const Value card = detail("K-1");
  // The expected pack fields hold just room, since priority and serial are not in the file. The
  // count is missing evidence, and statuses is null because the step type has no table of its own.
  const Map expected = testing::body(R"({"summary": "12", "statusRaw": " busy", "statusName": "Busy",
      "labels": ["2.5"], "body": "  Text\n\n## Plan\n\nA\n", "packFields": {"room": null}, "evidence": {},
      "evidenceMissing": ["count"], "statuses": null})");
  for (const auto& [key, value] : expected) EXPECT_EQ(json_line(card.get(key)), json_line(value)) << key;
  // The text ahead of the first heading belongs to the body but forms no section.
  EXPECT_EQ(card.get("sections").list().at(0).get("heading"), "Plan");
  EXPECT_EQ(card.get("files").list().at(0).get("name"), "shot.png");

  hub.add_card("K-2", "type: probe");
  EXPECT_THAT(
      json_line(detail("K-2")),
      AllOf(
          HasSubstr(R"("statuses": [{"name": "Waiting", "stage": "todo", "progress": 0, "next": ["Taken"]}, )"
                    R"({"name": "Redo", "stage": "revise", "progress": 10}, )"),
          EndsWith(R"("next": ["Taken"]})"), Not(HasSubstr("evidenceManifest"))));
  // The lookup is case-sensitive, even though the attachment folder above is not named in the
  // key's case.
  EXPECT_EQ(shown(Api::call(&CardsAPI::_card_detail, hub.path(), "k-1")),
            R"(404 {"error": "unknown card k-1"})");
}

TEST_F(Cards, the_panel_tells_sections_apart_and_who_asked_for_what) {
  hub.add_card("S-1", "type: story; task: Pay",
               "\n## 📝 Request\n\n**By:** Ines · **On:** 2025-03-04\n\nPay by card.\n");
  // K-1 has no Request of its own, so its parent's has to be found. The headings cover a role by
  // word, roles by sign, a placeholder left from the template and an empty section.
  hub.add_card("K-1", "parent: S-1; status: Review",
               "\n## Summary\n\nIt pays.\n\n## 🗄 Database — STOP gate\n\nOne table.\n\n"
               "## ✅ Test cases\n\n1. **TC1** — <numbered; the regression suite mirrors these labels 1:1>\n\n"
               "## Notes\n\n## Progress log\n- _2025-03-04 — → **Review** by mira: try it_\n");
  const Value card = panel("K-1");
  std::string sections;
  for (const Value& section : card.get("sections").list())
    sections += section.get("role").text() + (section.get("template").boolean() ? " unwritten|" : "|");
  // Notes has no role, which leaves nothing before " unwritten". The log is exempt from the
  // template check.
  EXPECT_EQ(sections, "summary|technical|acceptance unwritten| unwritten|log|");
  // The key and path are those of S-1, so a reader can tell whose words these are.
  EXPECT_EQ(
      json_line(card.get("request")),
      R"({"key": "S-1", "title": "Pay", "by": "Ines", "on": "2025-03-04", "text": "Pay by card.", "path": ")" +
          detail("S-1").get("path").text() + "\"}");
  EXPECT_EQ(card.get("log").list().at(0).get("kind"), "handedOver");
  // Both the date and the person come from the log line that moved the card to Review, as the
  // front matter has neither.
  EXPECT_EQ(card.get("since"), "2025-03-04");
  EXPECT_EQ(card.get("by"), "mira");
  // Without a parent or a node above it, and with no request written, the card gets no "request"
  // key at all.
  hub.add_card("K-2", "");
  EXPECT_FALSE(panel("K-2").map().has("request"));
}

TEST_F(Cards, a_section_is_saved_only_over_what_its_editor_saw) {
  hub.add_card("K-1", "", STORY);
  const Value notes = detail("K-1").get("sections").list().at(1);
  // The same text as before counts as no change: the reply succeeds, nothing is applied and no
  // rebuild is asked for.
  EXPECT_EQ(edit("K-1", notes, "None.").payload.get("applied"), List());
  EXPECT_FALSE(hub.rebuilt());
  // The hash from the first read still holds, because the save before it wrote nothing.
  EXPECT_EQ(edit("K-1", notes, "Mine.").payload.get("applied"), List{"Notes"});
  EXPECT_TRUE(hub.rebuilt());

  const std::string saved = hub.card("K-1");
  // The same hash is now out of date. The refusal includes the current text, "Mine.", so the
  // editor can compare it with their own.
  EXPECT_THAT(shown(edit("K-1", notes, "Theirs.")),
              AllOf(HasSubstr("409"), HasSubstr(R"("stale": true)"), HasSubstr("Mine.")));
  // The shape of the request is checked separately from its hashes: a map in place of the list, an
  // entry that is no map and a text that is a number are each refused.
  const std::pair<std::string_view, std::string_view> malformed[] = {
      {R"({"sections": {"heading": "Notes"}})", "sections must be a non-empty list"},
      {R"({"sections": [3]})", "malformed section entry — heading, base_sha and text are required"},
      {R"({"sections": [{"heading": "Notes", "base_sha": "a", "text": 1}]})",
       "malformed section entry — heading, base_sha and text are required"},
  };
  for (const auto& [request, error] : malformed) {
    EXPECT_EQ(shown(Api::call(&CardsAPI::_edit_sections, hub.path(), "K-1", testing::body(request))),
              shown({400, refusal_payload(error)}));
  }
  // Neither the stale save nor the malformed requests may have changed the card.
  EXPECT_EQ(hub.card("K-1"), saved);
}

TEST_F(Cards, a_material_change_of_a_planned_request_gets_its_verdict) {
  hub.add_card("S-1", "type: story", STORY);
  // The child makes the story a planned one, and it is the child that the scope judgement lists as
  // affected.
  hub.add_card("K-1", "parent: S-1");
  const Value request = detail("S-1").get("sections").list().at(0);
  // The added invoice and its deadline make the change material, which is the condition for
  // starting a verdict.
  const Value reply =
      edit("S-1", request, "Pay by card. Also send an invoice by post within 3 days.").payload;
  EXPECT_EQ(reply.get("requestEdited"), true);
  EXPECT_EQ(reply.get("scope").get("children"), List{"K-1"});
  EXPECT_EQ(reply.get("card").get("scope"), "changed");
  // The mode is "none" for want of an agent, yet a job is still created, and it is already done
  // when looked up.
  EXPECT_EQ(reply.get("verdict_mode"), "none");
  EXPECT_EQ(jobs::_scope_jobs.find(reply.get("verdict_job").text())->text("status"), "done");
  EXPECT_THAT(hub.card("S-1"), HasSubstr(logged("✏ request edited by ada (live board)")));
  // The outcome is stored with the scope record, so a later read of the card shows why there is no
  // verdict.
  EXPECT_EQ(detail("S-1").get("scope_record").get("verdict").get("none"), "no agent available");

  // Takes Notes from the reply, whose sections carry the hashes after the first save. Notes is not
  // part of the request, so saving it must start no scope check.
  const Value again = edit("S-1", reply.get("sections").list().at(1), "Some.").payload;
  EXPECT_FALSE(again.map().has("scope") || again.map().has("verdict_job"));
}

TEST_F(Cards, the_integration_panel_tells_where_and_how_to_start) {
  const Value panel = Api::call(&CardsAPI::_integration, hub.path()).payload;
  // Work starts in the folder around the hub, not in the hub itself.
  EXPECT_EQ(panel.get("workdir"), hub.around.path().string());
  EXPECT_EQ(panel.get("claudeFound"), false);
  // The prompt comes from the diagnosis of this new hub, so the fallback with the project's id is
  // not used.
  EXPECT_THAT(panel.get("prompt").text(), HasSubstr("write the documents"));
}

}  // namespace
}  // namespace tarnvel::web_cards
