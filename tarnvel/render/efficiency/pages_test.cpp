/*
 * Checks the efficiency calculations mostly through the text they end up in: table rows, page
 * fragments and the embedded JSON. hub() supplies a mixed set of cards for the broad tests, and
 * accepted() builds closed cards with a chosen history for those about finishing days. The
 * expected figures rest on page_config() giving 5 March 2025 as today and 8 hours a day, so a
 * change to that fixture shifts many of them at once.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "tarnvel/render/efficiency.h"
#include "tarnvel/render/efficiency/shared.h"
#include "tarnvel/render/records_fixture.h"

namespace tarnvel::efficiency {
namespace {

using namespace tarnvel::testing;
using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

// Each card covers a case. `zoë<` needs escaping in HTML, Markdown and JSON, and the name with a
// pipe and a line break would split a table row. The closed card without a finishing date counts
// in the Done tables but not in the matrix. The one in Revise has a date that must be ignored, and
// the To Do card has hours that must not show as running.
cards::Sections hub() {
  return {
      {"back-end",
       {record("status: Done, assignee: zoë<, estimateHours: 6, spentHours: 1, finishedOn: 2025-03-01"),
        record("status: Done, assignee: zoë<, estimateHours: 8, finishedOn: 2025-03-01"),
        record("key: T, status: To Test, assignee: zoë<, estimateHours: 1.26, spentHours: 2.52, "
               "finishedOn: 2025-03-04")}},
      {"b",
       {record("status: Done, estimateHours: 3, finishedOn: 2025-03-04"),
        record(R"(status: Done, assignee: "A|\n B", estimateHours: 5, spentHours: 8)"),
        record(
            "key: R, status: Revise, estimateHours: 1, spentHours: 3, progress: 40, finishedOn: 2025-03-03"),
        record("status: In Progress"), record("status: To Do, spentHours: 2")}}};
}

/// The texts of a row's cells, between "|".
std::string cells(const std::string& row) {
  // Cell ends become "|" before the tags are stripped, as otherwise nothing would mark where one
  // cell stops.
  return Pattern("<[^>]*>").replace(replace_all(row, "</td>", "|"), [](const auto&) { return ""; });
}

TEST(Matrix, ARowCoversTheDaysFromTheFirstFinishToToday) {
  const cards::Sections sections = hub();
  const Lines rows = _matrix_rows_html(page_config(), _user_daily(common::all_cards(sections)));
  ASSERT_EQ(rows.size(), 2U);
  EXPECT_EQ(cells(rows[0]), "(unassigned)|1|0h / 0h|—|—|0.5|0.0h|0%|0%|1 of 2|");
  // The first finish is Saturday 1 March, so the workdays are the 3rd, 4th and 5th. Three cards
  // over 3 days give 1.0, and 3.52h booked of 24h gives 15%. The card without booked time counts
  // as finished, but its 8h estimate is left out, so 7.26h of 24h gives 30%.
  EXPECT_EQ(cells(rows[1]), "zoë&lt;|3|7.3h / 3.5h|206%|325%|1.0|1.2h|15%|30%|2 of 3|");
}

/// An accepted card of ana's; `moves` are days in March and stages: "3 totest 9 done".
cards::CardRecord accepted(const std::string& fields, const std::string& moves) {
  // The finishing date is the 5th whatever the moves say, so only a closing move on that day
  // agrees with it.
  cards::CardRecord card = record("status: Done, assignee: ana, finishedOn: 2025-03-05, " + fields);
  std::istringstream words(moves);
  // Reads pairs until extraction fails, so an empty text leaves the history empty.
  for (auto [number, stage] = std::pair(0, std::string()); words >> number >> stage;) {
    card.history.emplace_back(add_days(day("2025-03-01"), number - 1), stage);
  }
  return card;
}

TEST(FinishDay, IsNotThatOfTheAcceptance) {
  // Beyond the two explained cases, these check that the review must come directly before the
  // closing moves. A revision in between keeps the card's own date, and so does an earlier closing
  // that was followed by more work.
  for (const auto& [moves, expected] : std::vector<std::pair<std::string, std::string>>{
           {"3 totest 4 totest 5 done 9 done", "2025-03-04"},  // as while it was in its second review
           {"3 totest 6 done", "2025-03-05"},                  // somebody has corrected it
           {"1 inprog 3 totest 5 done", "2025-03-03"},
           {"1 totest 2 revise 3 inprog 4 totest 5 done", "2025-03-04"},
           {"1 totest 2 revise 5 done", "2025-03-05"},
           {"1 totest 2 done 3 inprog 5 done", "2025-03-05"},
           {"1 inprog 5 done", "2025-03-05"},
           {"", "2025-03-05"}}) {
    EXPECT_EQ(finish_day(accepted("", moves)), day(expected)) << moves;
  }
  cards::CardRecord sent_back = accepted("", "3 totest 4 revise");
  // The record was built as Done, so the bucket has to be changed by hand. The card still has its
  // finishing date, which shows that the bucket alone rules it out.
  sent_back.bucket = "revise";
  EXPECT_EQ(finish_day(sent_back), std::nullopt);
}

TEST(Pages, AcceptingAWeekOfWorkInOneGoMovesNoneOfIt) {
  cards::Sections sections = {{"a", {}}};
  for (const char* moves : {"3 totest 5 done", "4 totest 5 done", "5 totest 5 done"}) {
    sections[0].cards.push_back(accepted("estimateHours: 6, spentHours: 6", moves));
  }
  // Figures are cards finished, hours spent and hours estimated. All three cards were closed on
  // the 5th, yet each stays on the day it came into review, and the burndown falls from 18h to 12,
  // 6 and 0.
  const std::string series =
      R"("series":{"ana":{"2025-03-03":[1,6.0,6.0],"2025-03-04":[1,6.0,6.0],"2025-03-05":[1,6.0,6.0]}})";
  EXPECT_THAT(render_efficiency(page_config(), sections), HasSubstr(series));
  EXPECT_THAT(render_daily_efficiency(page_config(), sections),
              AllOf(HasSubstr(series), HasSubstr(R"("actual":[12.0,6.0,0.0])")));
}

TEST(Pages, OnlyWorkOnTheProjectCounts) {
  // The total of 16h is 6 + 10; the story's 100h must not enter it.
  cards::Sections sections = {{"a",
                               {accepted("estimateHours: 6, spentHours: 3", "4 totest 5 done"),
                                record("estimateHours: 10"), record("type: story, estimateHours: 100")}}};
  const std::string totals = render_efficiency(page_config(), sections);
  const std::string daily = render_daily_efficiency(page_config(), sections);
  EXPECT_THAT(daily, HasSubstr("over all cards (<b>16h</b>)"));
  // For both types a card in review and a running one are added, and the two pages must stay
  // identical to the character.
  for (const char* type : {"release-note", "user-guide"}) {
    sections[0].cards.push_back(accepted("spentHours: 1, type: " + std::string(type), "4 totest"));
    sections[0].cards.push_back(record("status: In Progress, spentHours: 1, type: " + std::string(type)));
  }
  EXPECT_EQ(render_efficiency(page_config(), sections), totals);
  EXPECT_EQ(render_daily_efficiency(page_config(), sections), daily);

  // A card with hours but no estimate adds to the finished cards and the time spent, 3 + 2 = 5h,
  // and its 2h appear as the fourth figure. Efficiency leaves them out: 6 / (5 - 2) = 200%.
  cards::CardRecord spike = accepted("spentHours: 2", "4 totest 5 done");
  spike.unscheduled = true;
  sections[0].cards.push_back(spike);
  EXPECT_THAT(render_efficiency(page_config(), sections), HasSubstr(R"("2025-03-04":[2,5.0,6.0,2.0])"));
  EXPECT_THAT(render_daily_efficiency(page_config(), sections),
              AllOf(HasSubstr("over all cards (<b>16h</b>)"), HasSubstr("| 5h | 6h | 200% |")));
  // With no rated hours left, both tables must show a dash instead of dividing by zero.
  sections[0].cards = {spike};
  EXPECT_THAT(render_efficiency(page_config(), sections),
              AllOf(HasSubstr("<td>0h / 0h</td><td>—</td>"), HasSubstr("| **ana** | 1 | — / 2h | — |")));
}

TEST(Matrix, ColoursGoByTheUnroundedValue) {
  EXPECT_EQ(_pct_cell(69.6, 70, 100), R"(<span style="color:#ff1744;font-weight:700">70%</span>)");
  EXPECT_THAT(_pct_cell(70, 70, 100), HasSubstr("#ff9800"));
  EXPECT_THAT(_pct_cell(100, 70, 100), HasSubstr("#00c853"));
}

// Saturday the 1st is listed because work was finished then, Sunday the 2nd is not, and the idle
// workdays 3 and 5 are. `users` is sorted while `series` keeps the order of first cards, hence the
// different order of the names.
TEST(Matrix, TheIslandHasAWeekendOnlyWhereSomethingWasFinished) {
  EXPECT_THAT(
      render_efficiency(page_config(), hub()),
      HasSubstr("</table>\n\n"
                R"js(<script type="application/json" id="shop-matrix-data">{"users":["(unassigned)",)js"
                R"js("zo\u00eb\u003c"],"dates":["2025-03-01","2025-03-03","2025-03-04","2025-03-05"],)js"
                R"js("series":{"zo\u00eb\u003c":{"2025-03-01":[2,1.0,6.0],"2025-03-04":[1,2.52,1.26]},)js"
                R"js("(unassigned)":{"2025-03-04":[1,0.0,0.0]}},"hoursPerDay":8}</script>)js"
                "\n\n<small>⚡"));
}

// Compares the whole end of the page. Groups go by efficiency, 600% before 62.5%, which prints as
// 62%. Running cards go by the share of the estimate used, so R with 3h of 1h precedes T with
// 2.52h of 1.26h.
TEST(EfficiencyPage, RanksTheClosedAndTheRunningCards) {
  config::Config cfg = page_config();
  cfg.section_titles["b"] = "R&D";
  EXPECT_THAT(render_efficiency(cfg, hub()), EndsWith(R"(</small>

## Per developer (Done cards)

| Who | Done cards | Est / Spent | Efficiency |
|---|---|---|---|
| **zoë&lt;** | 2 ⚠ 1 without time | 6h / 1h | `██████████` **600%** |
| **A&#124; B** | 1 | 5h / 8h | `██████░░░░` **62%** |
| **(unassigned)** | 1 ⚠ 1 without time | — | _no time data yet_ |

## Per section (Done cards)

| Section | Done cards | Est / Spent | Efficiency |
|---|---|---|---|
| **back-end** | 2 ⚠ 1 without time | 6h / 1h | `██████████` **600%** |
| **R&amp;D** | 2 ⚠ 1 without time | 5h / 8h | `██████░░░░` **62%** |

## Running now (cards with time booked, not yet Done)

| Card | Assignee | Spent / Est | Status |
|---|---|---|---|
| [R](a/r.md) | — | 3h / 1h | 🔁 40% |
| [T](a/t.md) | zoë&lt; | 2.52h / 1.26h | 🧪 90% |

<small>Generated from card frontmatter · deadline model: 1 devs × 8h/day · rebuilt at every push/serve.</small>
)"));

  // Sections that share a title are merged into one row: 2 + 2 cards, 6 + 5 hours estimated and 1
  // + 8 spent.
  cfg.section_titles["back-end"] = "R&D";
  EXPECT_THAT(render_efficiency(cfg, hub()), HasSubstr("| **R&amp;D** | 4 ⚠ 2 without time | 11h / 9h |"));
}

TEST(DailyPage, ListsTheNewestDayFirstAndCarriesTheBurndown) {
  const std::string page = render_daily_efficiency(page_config(), hub());
  EXPECT_THAT(page, HasSubstr(R"(---:|
    | Tue 04 Mar 2025 | (unassigned) | 1 | 0h | 0h | — |
    | Tue 04 Mar 2025 | zoë&lt; | 1 | 2.52h | 1.3h | 50% |
    | Sat 01 Mar 2025 | zoë&lt; | 2 | 1h | 6h | 600% |

<script )"));
  EXPECT_THAT(page, HasSubstr(R"("hoursPerDay":8,"burndown":{"labels":["2025-03-01",)"));
  EXPECT_THAT(page, HasSubstr("over all cards (<b>32.3h</b>)"));
}

TEST(Pages, SaySoWhileNothingIsFinished) {
  const cards::Sections open = {{"a", {record("")}}};
  const std::string totals = render_efficiency(page_config(), open);
  EXPECT_THAT(totals,
              HasSubstr("picture\n\n_No finished cards yet._\n\n## Per developer (Done cards)\n\n_No "));
  EXPECT_THAT(totals, HasSubstr("not yet Done)\n\n_none_\n"));
  EXPECT_THAT(
      render_daily_efficiency(page_config(), open),
      EndsWith("design.\n\n_No finished cards yet — charts appear after the first card reaches To Test._\n"));

  // One day after today, the card makes the tally non-empty, so the page has data, but no chart
  // day lies between its finish and today.
  const std::string ahead =
      render_daily_efficiency(page_config(), {{"a", {record("status: Done, finishedOn: 2025-03-06")}}});
  EXPECT_THAT(ahead, Not(HasSubstr("Project burndown")));
  EXPECT_THAT(ahead, HasSubstr(R"("dates":[],)"));
  EXPECT_THAT(ahead, HasSubstr(R"("burndown":null})"));
}

}  // namespace
}  // namespace tarnvel::efficiency
