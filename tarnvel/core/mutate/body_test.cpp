/*
 * Checks body and section edits against real files in a temporary hub. The fixture writes an empty
 * configuration, a story with four sections and the card K-1 beside it. `edit` builds an entry
 * with the fingerprint of the file as it is at that moment, and `refused` makes sure that a failed
 * call left the file alone. The tests then follow an edit from its checks through the write and
 * the log to the judgement.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/core/mutate/mutate_fixture.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/sections.h"
#include "tests/support/folder.h"

namespace tarnvel::mutate {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

constexpr const char* HEAD = "---\ncard:\n  key: S-1\n  type: story\n---\n\n";
constexpr const char* REQUEST = "## 📝 Request\n\n**By:** Ana · **On:** 2024-01-01\n\nExport the report.\n\n";
// Ends with the Progress log, so entries that an edit appends come at the very end of the file.
constexpr const char* REST =
    "## ✅ Acceptance (business)\n\n- works\n\n## Plan\n\n- step\n\n## Progress log\n- _2024-01-01 — "
    "created_\n";

class Body : public ::testing::Test {
 protected:
  Body() {
    hub.write("tarnvel.yml", "");
    hub.write("cards/shop/pay/k-1.md", "---\ncard:\n  key: K-1\n---\n");
    // `original` has its default initializer, so it is ready before this constructor body runs,
    // though it is declared further down.
    card = hub.write("cards/shop/pay/story.md", original);
  }
  std::string text() const { return hub.read("cards/shop/pay/story.md"); }

  /// An edit of the section as an editor sends it that has just read the card.
  Value edit(const std::string& heading, const std::string& new_text) const {
    const auto sections = sections::split_sections(text());
    // The heading must exist on the card, as the found section is used without a check. The local
    // list has to live until the fingerprint is copied, because the result points into it.
    return Map{{"heading", heading},
               {"base_sha", sections::find_section(sections, heading)->sha},
               {"text", new_text}};
  }
  /// The error's text, after checking that the file is as it was.
  std::string refused(const Value& edits, const BodyOptions& options = {}) const {
    // An edit that is accepted without an error gives an empty message, so comparing with the
    // expected words fails in that case too.
    const std::string before = text();
    std::string message;
    try {
      edit_sections(card, edits, options);
    } catch (const Error& error) {
      message = error.message();
    }
    EXPECT_EQ(text(), before);
    return message;
  }

  testing::Folder hub;
  const std::string original = std::string(HEAD) + REQUEST + REST;
  fs::path card;
};

TEST_F(Body, a_persons_change_of_a_planned_request_is_judged) {
  // The changed Request has to leave traces in four places: the result, a record file, the `scope`
  // key in the front matter and the log.
  const auto result = edit_sections(card, List{edit("📝 Request", "Export the report as PDF. Mail it.")},
                                    {.actor = "Ana", .surface = "live board", .today = MAY_1});
  EXPECT_TRUE(result.requestEdited);
  EXPECT_THAT(result.applied, ElementsAre("📝 Request"));
  ASSERT_TRUE(result.scope);
  EXPECT_EQ(result.scope->tier, "material");
  EXPECT_TRUE(result.scope->flagged);
  EXPECT_THAT(result.scope->children, ElementsAre("K-1"));
  EXPECT_TRUE(replan_watch::parse_record(hub.path() / result.scope->record.value()));
  EXPECT_THAT(text(), HasSubstr("card:\n  scope: changed\n  key: S-1\n"));
  // The edit's own entry stands before the judge's, since the judge starts after the save.
  EXPECT_THAT(
      text(),
      HasSubstr("\n- _2024-05-01 — ✏ 1 section edited by Ana (live board): 📝 Request_\n- _2024-05-01 — "
                "⚠ scope changed (material) by Ana: "));
  // The judge has changed the file after the edit, so this holds only if the fingerprint is taken
  // from the text read again.
  EXPECT_EQ(result.sha, sha256_hex(text()));
  EXPECT_THAT(result.sections.list().back().get("text").text(), HasSubstr("scope changed"));
}

TEST_F(Body, the_caller_may_let_go_before_the_judge_begins) {
  std::string saved;
  // Reads the file inside the callback: the edit must be on disk by then, and the judge's mark
  // must not.
  const auto let_go = [&] { saved = text(); };
  edit_sections(card, List{edit("📝 Request", "Sell ten reports.")}, {.saved = let_go});
  EXPECT_THAT(saved, AllOf(HasSubstr("Sell ten reports."), Not(HasSubstr("scope changed"))));
  EXPECT_THAT(text(), HasSubstr("scope changed"));
}

TEST_F(Body, an_agent_cannot_change_the_request) {
  const BodyOptions agent{.actor_kind = "agent", .log = "x"};
  const std::string message =
      "the 📝 Request section is the manager's verbatim words — agents may not edit it (agent)";
  // The edit of the Plan is fine by itself and comes first, yet it is not written either, because
  // the Request change fails the whole call. Without an actor's name the message ends with the
  // kind.
  EXPECT_EQ(refused(List{edit("Plan", "- other"), edit("📝 Request", "Mine.")}, agent), message);
  // A body that leaves the Request out counts as a change of it.
  EXPECT_THROW(edit_body(card, std::string("## Plan\n"), agent), request::RequestLocked);
  EXPECT_EQ(text(), original);

  // Other sections are open to an agent, but its edits are not judged, so `scope` stays empty.
  const auto result = edit_sections(card, List{edit("✅ Acceptance (business)", "- else")}, agent);
  EXPECT_FALSE(result.requestEdited || result.scope);
  EXPECT_THAT(text(), HasSubstr("- else"));
}

TEST_F(Body, words_that_the_guard_would_take_for_an_agents_are_not_saved) {
  const Value edits = List{edit("📝 Request", "Mail the report.")};
  const testing::Env registry("TARNVEL_REGISTRY_DIR", (hub / "registry").string());
  // This entry in the registry makes the note about a Request edit fail, and the card must then
  // stay unwritten.
  hub.write("registry/request-edits", "");
  EXPECT_THAT(refused(edits, {.actor = "Ana"}), HasSubstr("nothing was saved"));
  // An edit that leaves the Request alone needs no such note and goes through in the same hub.
  EXPECT_THAT(edit_sections(card, List{edit("Plan", "- another step")}).applied, ElementsAre("Plan"));
}

TEST_F(Body, sections_are_replaced_together_in_document_order) {
  // The entries come out of document order. "- works" repeats the present text and drops out,
  // which is why the second entry for the same section is no duplicate and the log counts 2
  // sections, not 3.
  const auto result = edit_sections(card,
                                    List{edit("Plan", "- b\r\n"), edit("✅ Acceptance (business)", "- works"),
                                         edit("✅ Acceptance (business)", "- better")},
                                    {.today = MAY_1});
  EXPECT_THAT(result.applied, ElementsAre("✅ Acceptance", "Plan"));
  EXPECT_EQ(result.changed[1].after, "## Plan\n\n- b\n\n");
  EXPECT_THAT(
      text(),
      HasSubstr("- better\n\n## Plan\n\n- b\n\n## Progress log\n- _2024-01-01 — created_\n- _2024-05-01 "
                "— ✏ 2 sections edited by human: ✅ Acceptance · Plan_\n"));
}

TEST_F(Body, an_edit_without_effect_writes_nothing) {
  // Differs from the card only in blanks and line breaks around the text, so even the given log
  // entry must not appear.
  const auto result = edit_sections(card, List{edit("Plan", "\n- step  \n")}, {.log = "x"});
  EXPECT_THAT(result.applied, IsEmpty());
  EXPECT_EQ(result.sha, sha256_hex(original));
  EXPECT_EQ(result.sections.list().size(), 4U);
  EXPECT_EQ(text(), original);
}

TEST_F(Body, bad_section_edits_are_refused_as_a_whole) {
  const Value good = edit("Plan", "- new");
  // A valid entry with one key replaced, so each refusal below has a single cause.
  const auto changed = [&](std::string_view key, Value value) {
    Value entry = edit("Plan", "- other");
    entry[key] = std::move(value);
    return entry;
  };
  const std::string incomplete = "malformed section entry — heading, base_sha and text are required";
  EXPECT_EQ(refused(Map{}), "sections must be a non-empty list");
  EXPECT_EQ(refused(List{}), "sections must be a non-empty list");
  // In these lists a valid edit stands first; the unchanged file shows that it was not written on
  // its own.
  EXPECT_EQ(refused(List{good, "x"}), "malformed section entry");
  EXPECT_EQ(refused(List{good, changed("heading", " ")}), incomplete);
  EXPECT_EQ(refused(List{good, changed("base_sha", nullptr)}), incomplete);
  EXPECT_EQ(refused(List{good, changed("text", 1)}), incomplete);
  EXPECT_EQ(refused(List{good, changed("heading", "## Other")}), "no section Other on this card");
  EXPECT_EQ(refused(List{good, edit("Progress log", "x")}),
            "Progress log is engine-owned — only the engine appends there");
  // Both entries would change the Plan, so the second one finds the first in the plan.
  EXPECT_EQ(refused(List{good, good}), "section Plan listed twice");
  try {
    edit_sections(card, List{changed("base_sha", "0")});
    FAIL();
  } catch (const sections::StaleSection& stale) {
    EXPECT_EQ(stale.status(), 409);
    EXPECT_EQ(stale.payload().get("current").text(), "## Plan\n\n- step\n\n");
    // The error's fingerprint is that of the section as it stands, the one a fresh edit would
    // send.
    EXPECT_EQ(stale.payload().get("sha"), good.get("base_sha"));
  }
  hub.write("cards/shop/pay/story.md", std::string(HEAD) + "text");
  EXPECT_EQ(refused(List{good}), "this card has no ## sections — use the body editor");
}

TEST_F(Body, a_body_is_replaced_below_the_front_matter) {
  const std::string body = std::string(REQUEST) + "## Plan\n\n- other\n";
  // Line breaks around the body go, and exactly one stays at its end. The Request is the same, so
  // this edit is judged without `requestEdited`.
  auto result = edit_body(card, "\r\n\r\n" + body + "\n\n", {.today = MAY_1});
  EXPECT_FALSE(result.requestEdited);
  EXPECT_EQ(result.scope->tier, "material");  // the acceptance is gone
  // No `log` was given, so the judge's entry is the first in a Progress log that the new body did
  // not have.
  EXPECT_THAT(text(), HasSubstr("\n---\n\n" + body +
                                "\n## Progress log\n- _2024-05-01 — ⚠ scope changed (material) by manager"));

  hub.write("cards/shop/pay/story.md", original);
  // The new body drops the Request, which makes `log_request` win over `log`.
  result =
      edit_body(card, std::string("## Plan\n"), {.actor = "Ana", .log = "body", .log_request = "request"});
  EXPECT_TRUE(result.requestEdited);
  EXPECT_THAT(text(), HasSubstr("— request_"));
  EXPECT_THAT(text(), Not(HasSubstr("— body_")));

  EXPECT_THROW(edit_body(card, " \r\n "), ValueError);
  // The blank body is refused before the file is read, so a missing card gives the same error and
  // not one about reading.
  EXPECT_THROW(edit_body(hub / "missing.md", ""), ValueError);
}

TEST_F(Body, a_judge_that_fails_is_only_reported) {
  // A list is no valid configuration. The edit itself does not need it; the judge does, and fails
  // after the save.
  hub.write("tarnvel.yml", "- broken");
  const Capture output;
  const auto result = edit_sections(card, List{edit("📝 Request", "New.")}, {.today = MAY_1});
  EXPECT_FALSE(result.scope);
  EXPECT_THAT(output.text(), ::testing::StartsWith("replan-watch judge failed on story.md: ConfigError: "));
  EXPECT_THAT(text(), EndsWith("edited by human: 📝 Request_\n"));
}

}  // namespace
}  // namespace tarnvel::mutate
