/*
 * Feeds hand-made status histories to the flow page and checks its Markdown, against a fixed today
 * of 5 March 2025. Each test builds cards with `moved`, renders the page once and compares table
 * rows, so every expected number of days can be worked out from the dates in the test. Together
 * they cover how stays are measured, how stages are named, reviews that follow one another, and a
 * page without moves.
 */
#include "tarnvel/render/flow.h"

#include <gmock/gmock.h>

#include "tarnvel/render/records_fixture.h"

namespace tarnvel::flow {
namespace {

using namespace tarnvel::testing;
using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

// The moves are appended in the order given, not by date, so a test can set up a log whose dates
// run backwards.
cards::CardRecord moved(std::string_view fields,
                        const std::vector<std::pair<const char*, const char*>>& moves) {
  cards::CardRecord card = record(fields);
  for (const auto& [date, stage] : moves) card.history.emplace_back(day(date), stage);
  return card;
}

TEST(Flow, CountsEveryStayUntilTheNextMoveOrToday) {
  // In progress: A stays 4 days, B 1 and C 10 up to today, which makes 15 / 3 = 5 on average. To
  // test: 1 and 4 days for A and 1 for B, average 2. A's revise stay runs from 6 back to 3
  // February and counts as 0 days. D's status is no longer that of its last move, and S is a
  // story; neither adds a stay.
  const cards::Sections sections = {
      {"back-end",
       {moved("key: A, status: Done", {{"2025-02-01", "inprog"},
                                       {"2025-02-05", "totest"},
                                       {"2025-02-06", "revise"},
                                       {"2025-02-03", "totest"},
                                       {"2025-02-07", "done"}}),
        moved("key: B, status: To Test, assignee: ana", {{"2025-03-03", "inprog"}, {"2025-03-04", "totest"}}),
        moved("key: C, status: In Progress", {{"2025-02-23", "inprog"}}),
        moved("key: D, status: To Do", {{"2025-01-01", "inprog"}}),
        moved("key: S, type: story", {{"2024-01-01", "inprog"}, {"2025-01-01", "done"}})}}};
  const std::string page = render_flow(page_config(), sections);
  EXPECT_THAT(page, HasSubstr("| 🔨 In progress | 3 | 5 days | 10 days | 1 |\n"
                              "| 🧪 To test | 3 | 2 days | 4 days | 1 |\n"
                              "| 🔁 Revise | 1 | 0 days | 0 days | 0 |\n"));
  EXPECT_THAT(page, HasSubstr("| 2 | 2.5 days | 2.5 days |\n"));
  // The longest wait comes first, and a dash stands for a missing assignee.
  EXPECT_THAT(page, EndsWith("---:|\n| [C](a/c.md) | Back End | — | 🔨 | 10 days |\n"
                             "| [B](a/b.md) | Back End | ana | 🧪 | 1 day |\n"));
}

TEST(Flow, NamesTheStagesAsTheHubDoes) {
  config::Config cfg = page_config();
  cfg.status_table = {{"Idea", "todo", 0, {}, {}},
                      {"Proof | read", "totest", 80, {}, {}},
                      {"Legal check", "totest", 90, {}, {}},
                      {"Rewrite", "revise", 60, {}, {}}};
  // No status here belongs to the in-progress stage, so its row is absent, while Rewrite keeps a
  // row with 0 stays.
  const cards::Sections sections = {
      {"a", {moved("key: B", {{"2025-03-03", "totest"}, {"2025-03-04", "done"}})}}};
  EXPECT_THAT(render_flow(cfg, sections),
              AllOf(HasSubstr("---:|\n| 🧪 Proof \\| read, Legal check | 1 | 1 day | 1 day | 0 |\n"
                              "| 🔁 Rewrite | 0 |"),
                    EndsWith("## Waiting longest\n\n_No card waits._\n")));
}

TEST(Flow, AMoveFromOneReviewToTheNextEndsNoStay) {
  // A's two reviews make one stay of 8 days, B's one of 4 days up to today: average 6, longest 8,
  // one still open.
  const cards::Sections sections = {
      {"a",
       {moved("key: A, status: Done",
              {{"2025-02-01", "totest"}, {"2025-02-05", "totest"}, {"2025-02-09", "done"}}),
        moved("key: B, status: To Test", {{"2025-03-01", "totest"}, {"2025-03-04", "totest"}})}}};
  EXPECT_THAT(
      render_flow(page_config(), sections),
      AllOf(HasSubstr("| 🧪 To test | 2 | 6 days | 8 days | 1 |"), EndsWith("| 🧪 | 4 days |\n")));
}

TEST(Flow, SaysSoWhenNothingHasMoved) {
  config::Config cfg = page_config();
  cfg.scheduling = "none";
  const std::string page = render_flow(cfg, {{"a", {record("status: In Progress")}}});
  // Four pieces mean that the sentence stands on the page three times.
  EXPECT_EQ(split(page, "_No status moves yet._").size(), 4U);
  EXPECT_THAT(page, Not(HasSubstr("efficiency.md")));
}

}  // namespace
}  // namespace tarnvel::flow
