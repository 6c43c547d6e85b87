/*
 * Tests the choice of sections on plain strings and the reaction to an edit on a small hub in a
 * test folder. The Judge fixture writes a config file and one story; plan() adds the card that
 * makes the story a planned node, so a test that expects a judgement must call it first.
 * Afterwards the tests read the story file itself, to see what was logged or flagged.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/core/replan_watch.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::replan_watch {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;

constexpr Date JUNE_1{std::chrono::year(2025), std::chrono::month(6), std::chrono::day(1)};
// Has no progress log and no scope field, so either one in the file later comes from the code
// under test.
constexpr const char* STORY = "---\ncard:\n  key: S-1\n  type: story\n---\n\n## 📝 Request\n\nx\n";

// Case, the blank behind the sign and a doubled "## " each decide whether a heading is judged; a
// heading that is not still gets a short name.
TEST(JudgedSections, headings_are_recognised_and_shortened) {
  for (const auto& [heading, judged, name] : std::vector<std::tuple<std::string, bool, std::string>>{
           {"## 📝 Request", true, "📝 Request"},
           {"📝 Request (locked)", true, "📝 Request"},
           {"### ✅ Acceptance criteria", true, "✅ Acceptance"},
           {"##✅ Acceptance", true, "✅ Acceptance"},
           {"## ✅ acceptance", false, "✅ acceptance"},
           {"## 📝Request", false, "📝Request"},
           {"## ## 📝 Request", false, "## 📝 Request"},
           {"## Notes — open points (see below)", false, "Notes"},
           {"## Design (first cut) — notes", false, "Design"},
           {"", false, ""},
       }) {
    EXPECT_EQ(is_judged(heading), judged) << heading;
    EXPECT_EQ(short_name(heading), name) << heading;
  }
}

TEST(JudgedSections, only_judged_sections_of_the_old_body_are_compared) {
  const std::string request = "## 📝 Request\n\nwords\n\n", acceptance = "## ✅ Acceptance\n\n- a\n";
  EXPECT_TRUE(changed_sections(request + acceptance, request + acceptance).empty());
  EXPECT_TRUE(changed_sections("## Plan\n\na\n", "## Plan\n\nb\n").empty());
  // A judged section that is only in the new body does not count as a change.
  EXPECT_TRUE(changed_sections("## Plan\n\na\n", request).empty());
  // A removed section is reported with its old block and an empty new one.
  const auto removed = changed_sections(request + acceptance, request);
  ASSERT_EQ(removed.size(), 1U);
  EXPECT_EQ(removed[0].heading, "✅ Acceptance");
  EXPECT_EQ(removed[0].before, acceptance);
  EXPECT_EQ(removed[0].after, "");
  // Of two sections with one heading the last counts.
  EXPECT_EQ(changed_sections(request + "## 📝 Request\n\nlast\n", request)[0].before,
            "## 📝 Request\n\nlast\n");
}

// The changes are handed in as ready-made blocks, which need not agree with the text in the story
// file.
class Judge : public ::testing::Test {
 protected:
  Judge() {
    // The file may be empty: hub_of asks only whether it exists.
    hub.write("tarnvel.yml", "");
    story = hub.write("cards/shop/pay/story.md", STORY);
  }
  // Lies in the story's folder and has no type, which makes it a card below the story and not a
  // node.
  void plan() const { hub.write("cards/shop/pay/1.md", "---\ncard:\n  key: K-1\n---\n"); }
  std::string text() const { return hub.read("cards/shop/pay/story.md"); }
  static SectionChange request(const std::string& before, const std::string& after) {
    return {"📝 Request", "## 📝 Request\n\n" + before, "## 📝 Request\n\n" + after};
  }
  static SectionChange acceptance(const std::string& before, const std::string& after) {
    return {"✅ Acceptance", "## ✅ Acceptance\n\n" + before, "## ✅ Acceptance\n\n" + after};
  }

  testing::Folder hub;
  fs::path story;
};

TEST_F(Judge, only_planned_nodes_are_judged) {
  const auto change = request("a b", "something else");
  // The same change is refused here and accepted after plan(), so the card below makes the
  // difference.
  EXPECT_FALSE(after_human_edit(story, {change}));  // nothing planned
  plan();
  EXPECT_TRUE(after_human_edit(story, {change}));
  SKIP_WITHOUT_LINKS();
  fs::create_directory_symlink(hub / "cards/shop", hub / "link");
  // The path leads through a link, yet the card is found, since paths are resolved before they are
  // compared.
  EXPECT_TRUE(after_human_edit(hub / "link/pay/story.md", {change}));
  EXPECT_FALSE(after_human_edit(hub / "cards/shop/pay/1.md", {change}));  // no node
  // Inside the hub but not a card file; the next path has no hub above it.
  EXPECT_FALSE(after_human_edit(hub / "missing.md", {change}));
  EXPECT_FALSE(after_human_edit("/nowhere/x.md", {change}));
  EXPECT_FALSE(after_human_edit(story, {{"Plan", "## Plan\na", "## Plan\nb"}}));
}

TEST_F(Judge, a_cosmetic_change_writes_nothing) {
  plan();
  // Case, bold marks and the full stop drop out, so both sides read "do it".
  const auto judgement = after_human_edit(story, {request("Do it.", "do **it**")});
  ASSERT_TRUE(judgement);
  EXPECT_EQ(judgement->tier, "cosmetic");
  EXPECT_FALSE(judgement->flagged || judgement->record);
  // The file must be the same to the last byte, without even a log line.
  EXPECT_EQ(text(), STORY);
}

TEST_F(Judge, a_minor_change_is_logged) {
  plan();
  const auto judgement =
      after_human_edit(story, {request("The colour is red", "The color is red")}, {.today = JUNE_1});
  ASSERT_TRUE(judgement);
  EXPECT_EQ(judgement->tier, "minor");
  EXPECT_FALSE(judgement->flagged || judgement->record);
  // The log section is created at the end of the file, the fields above stay unchanged, and an
  // empty actor appears as "manager".
  EXPECT_EQ(text(), std::string(STORY) +
                        "\n## Progress log\n- _2025-06-01 — ✎ minor wording change in 📝 Request by "
                        "manager — no scope impact_\n");
}

TEST_F(Judge, a_material_change_is_recorded_and_flags_the_card) {
  plan();
  // The first section mixes a typo, a rewritten sentence and a removed one with two new ones; the
  // second changes in markup alone.
  const auto judgement = after_human_edit(
      story,
      {request("Keep. The colour is red. Call the API. Same. Gone.",
               "Keep. The color is red. Call the UI. Same. One.\n\nTwo."),
       acceptance("- same", "- **same**")},
      {.actor = "Ana", .today = JUNE_1, .now = std::chrono::sys_days(JUNE_1) + std::chrono::hours(9)});
  ASSERT_TRUE(judgement);
  EXPECT_EQ(judgement->tier, "material");
  EXPECT_TRUE(judgement->flagged);
  // The folder is named after the key in lower case, the file after the day and the time 09:00
  // given above.
  EXPECT_EQ(judgement->record, "cards/_files/s-1/scope/2025-06-01-0900.md");
  EXPECT_THAT(judgement->children, ElementsAre("K-1"));
  ASSERT_EQ(judgement->sections.size(), 2U);
  EXPECT_EQ(judgement->sections[1].tier, "cosmetic");

  const auto record = parse_record(hub.path() / *judgement->record);
  ASSERT_TRUE(record);
  // The cosmetic section was judged but does not go into the record.
  EXPECT_EQ(record->sections.size(), 1U);
  EXPECT_EQ(record->by, "Ana");
  // The new field stands first under "card:"; 28 characters reach just past its line.
  EXPECT_EQ(text().substr(0, 28), "---\ncard:\n  scope: changed\n ");
  EXPECT_THAT(text(),
              EndsWith("- _2025-06-01 — ⚠ scope changed (material) by Ana: +3 −1 unit(s) in 📝 Request + ✅ "
                       "Acceptance — the plan may be outdated; Keep the plan or Re-plan_\n"));
}

}  // namespace
}  // namespace tarnvel::replan_watch
