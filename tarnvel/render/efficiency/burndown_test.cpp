/*
 * Tests the burndown model and its tiles on small sets of dated hours. The burndown helper turns
 * pairs of hours and finish day into records and unwraps the resulting model. Tests that set no
 * fixed_today run on the day that page_config supplies, which the expected series show to be
 * 2025-03-05.
 */
#include <gmock/gmock.h>

#include "tarnvel/render/efficiency/shared.h"
#include "tarnvel/render/records_fixture.h"

namespace tarnvel::efficiency {
namespace {

using namespace tarnvel::testing;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr std::nullopt_t NONE = std::nullopt;

/// Cards by their hours and their finish day, "" for an open one.
BurndownModel burndown(const Config& cfg, const std::vector<std::pair<double, const char*>>& work) {
  std::vector<cards::CardRecord> cards;
  for (const auto& [hours, finish] : work) {
    cards.push_back(record(*finish ? "status: To Test" : ""));
    cards.back().est = hours;
    cards.back().finish = parse_date(finish);
  }
  // Cards are passed as pointers, so the vector must have stopped growing before this call.
  // value() throws if there is no model, so a test needs at least one finish that is not after
  // today.
  return _burndown(cfg, common::cards_of(cards)).value();
}

TEST(Burndown, ProjectsThePaceOfTheWindowUpToTheDeadline) {
  Config cfg = page_config();
  cfg.deadline = day("2025-03-08");
  // The scope is 17h. Saturday's 8h leave 9 and the 6h of 4 March leave 3, which still include the
  // hour dated after today. The window holds three workdays, so 6h give a pace of 2h.
  const BurndownModel b = burndown(cfg, {{8, "2025-03-01"}, {6, "2025-03-04"}, {1, "2025-03-20"}, {2, ""}});
  EXPECT_THAT(b.labels, ElementsAre("2025-03-01", "2025-03-03", "2025-03-04", "2025-03-05", "2025-03-06",
                                    "2025-03-07", "2025-03-08"));
  EXPECT_THAT(b.actual, ElementsAre(9, 9, 3, 3, NONE, NONE, NONE));
  EXPECT_THAT(b.projected, ElementsAre(NONE, NONE, NONE, 3, 1, 0, 0));
  EXPECT_EQ(b.deadlineIdx, 6U);
  EXPECT_THAT(_burndown_tiles(cfg, b),
              AllOf(HasSubstr(">3h<"), HasSubstr(">2h<"), HasSubstr("(last 3wd)"), HasSubstr(">07 Mar 2025<"),
                    HasSubstr(">08 Mar 2025<"), HasSubstr("#00c853\">0d<"), HasSubstr("AHEAD of deadline")));
}

TEST(Burndown, FallsBackOnTheWholeHistory) {
  Config cfg = page_config();
  cfg.pace_window_wd = 2;
  cfg.fixed_today = day("2025-03-09");
  // The two-workday window, 6 and 7 March, is empty, so the pace is 10h over five workdays. The 3h
  // left then need 1.5 workdays after Sunday, which ends on Tuesday.
  const BurndownModel b = burndown(cfg, {{10, "2025-03-03"}, {3, ""}});
  EXPECT_EQ(b.winWd, 2);
  EXPECT_EQ(b.pace, 2);
  EXPECT_EQ(b.projFinish, day("2025-03-11"));
  EXPECT_THAT(b.projected, ElementsAre(NONE, NONE, NONE, NONE, 3, 1, 0));
  EXPECT_THAT(_burndown_tiles(cfg, b), HasSubstr("no deadline set"));
}

TEST(Burndown, LateIsNeverShownAsAhead) {
  // Along with the open hours, 8h are finished on Friday 7 March, a pace of 8h a day. Eight open
  // hours therefore end on Monday 10 March, and zero open hours end today.
  const struct {
    const char *today, *deadline;
    double open_hours;
    int delta;
  } cases[] = {
      {"2025-03-07", "2025-03-08", 8, -1},  // finished on the Monday after
      {"2025-03-07", "2025-03-10", 8, 0},  {"2025-03-07", "2025-03-13", 8, 3},
      {"2025-03-07", "2025-03-03", 8, -5}, {"2025-03-08", "2025-03-09", 0, 0},
      {"2025-03-09", "2025-03-08", 0, -1},
  };
  for (const auto& c : cases) {
    Config cfg = page_config();
    cfg.fixed_today = day(c.today);
    cfg.deadline = day(c.deadline);
    EXPECT_EQ(burndown(cfg, {{8, "2025-03-07"}, {c.open_hours, ""}}).delta, c.delta) << c.today << c.deadline;
  }
}

TEST(Burndown, HasNoProjectionWithoutAPace) {
  Config cfg = page_config();
  cfg.deadline = day("2025-03-06");
  // The finished card of zero hours is enough for a model to exist, yet it gives no pace in the
  // window or in the whole history.
  const BurndownModel b = burndown(cfg, {{0, "2025-03-05"}, {3, ""}});
  EXPECT_THAT(b.projected, ElementsAre(3, NONE));
  EXPECT_THAT(_burndown_tiles(cfg, b), HasSubstr("no pace data"));
}

TEST(Burndown, AMistypedYearAddsOneDay) {
  const Config cfg = page_config();
  const std::size_t days = burndown(cfg, {{8, "2025-03-04"}, {6, "2014-03-04"}, {1, ""}}).labels.size();
  // The finish in the year 206 may add its own label but must not stretch the axis over the
  // centuries between. Its 6h are burned first, so 21h of scope start at 15.
  const BurndownModel b = burndown(cfg, {{8, "2025-03-04"}, {6, "2014-03-04"}, {6, "0206-03-04"}, {1, ""}});
  EXPECT_EQ(b.labels.size(), days + 1);
  EXPECT_EQ(b.actual.front(), 15);
}

TEST(Burndown, EndsTheAxisAfterTenYears) {
  Config cfg = page_config();
  cfg.deadline = day("2100-01-01");
  // A pace of 0.5h turns 10,000h into 20,000 workdays. The axis stops 3660 days after today,
  // before the deadline, while the projected finish is not cut.
  const BurndownModel b = burndown(cfg, {{0.5, "2025-03-05"}, {10'000, ""}});
  EXPECT_EQ(b.labels.back(), "2035-03-13");
  EXPECT_EQ(b.deadlineIdx, NONE);
  EXPECT_EQ(b.projFinish, schedule::add_workdays(cfg.today(), 20'000));
  EXPECT_LT(b.delta, 0);
}

}  // namespace
}  // namespace tarnvel::efficiency
