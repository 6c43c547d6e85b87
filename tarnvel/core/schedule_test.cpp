/*
 * Checks the workday arithmetic against plain counting, and the card figures, forecasts,
 * dependencies and hour texts against worked examples. Counting and adding workdays are tested
 * over the same weeks and holidays, the second with the help of the first, so a failure in
 * counting can also show up in adding. The forecasts use a fixed day as today.
 */
#include "tarnvel/core/schedule.h"

#include <gtest/gtest.h>

#include <limits>

#include "tarnvel/base/json.h"

namespace tarnvel::schedule {
namespace {

Date day(std::string_view text) { return parse_date(text).value(); }

// Out of order on purpose, with Thursday 1 May given twice and 3 May a Saturday: only two of the
// four entries may take a workday away.
const std::vector<Date> HOLIDAYS = {day("2025-05-01"), day("2025-05-01"), day("2025-05-03"),
                                    day("2025-04-21")};

TEST(Schedule, workdays_between_agrees_with_counting_days) {
  // 2025-04-14 is a Monday, so the seven starts cover each day of the week, and thirty lengths
  // from each reach past both holidays.
  for (int start = 0; start < 7; ++start) {
    const Date first = add_days(day("2025-04-14"), start);
    int counted = 0;
    for (int length = 0; length < 30; ++length) {
      const Date last = add_days(first, length);
      const bool holiday = last == day("2025-05-01") || last == day("2025-04-21");
      // The expected number grows by one for each new last day that is a workday, without any of
      // the week arithmetic under test.
      counted += weekday(last) < 5 && !holiday;
      ASSERT_EQ(workdays_between(first, last, HOLIDAYS), counted)
          << date_text(first) << ' ' << date_text(last);
    }
  }
  EXPECT_EQ(workdays_between(day("2025-05-02"), day("2025-05-01")), 0);
}

TEST(Schedule, add_workdays_is_the_inverse_of_counting) {
  for (int start = 0; start < 7; ++start) {
    const Date from = add_days(day("2025-04-14"), start);
    for (int n = 1; n < 30; ++n) {
      const Date last = add_workdays(from, n, HOLIDAYS);
      // The count alone would also hold for a weekend right after the right day; the next check
      // therefore demands that the end is a workday itself.
      ASSERT_EQ(workdays_between(add_days(from, 1), last, HOLIDAYS), n) << date_text(from) << ' ' << n;
      ASSERT_EQ(workdays_between(last, last, HOLIDAYS), 1) << date_text(last);
    }
  }
}

TEST(Schedule, add_workdays_takes_any_number) {
  struct Case {
    double n;
    const char* date;
  };
  const double infinite = std::numeric_limits<double>::infinity();
  // 2025-03-07 is a Friday, so a begun first day ends on Monday the 10th and a begun second one on
  // Tuesday. An excess of 1e-12 begins no new day. Infinity stops at the last day, and infinity
  // minus infinity is NaN, which gives the start.
  for (const auto& [n, date] :
       {Case{0, "2025-03-07"}, Case{-3, "2025-03-07"}, Case{0.2, "2025-03-10"}, Case{1 + 1e-12, "2025-03-10"},
        Case{1.1, "2025-03-11"}, Case{1e9, "9999-12-31"}, Case{infinite, "9999-12-31"},
        Case{infinite - infinite, "2025-03-07"}}) {
    EXPECT_EQ(date_text(add_workdays(day("2025-03-07"), n)), date) << n;
  }
}

cards::CardRecord card(std::string bucket, double est, double remaining, bool estimated = true) {
  cards::CardRecord card;
  card.bucket = std::move(bucket);
  card.est = est;
  card.remaining = remaining;
  card.estimated = estimated;
  return card;
}

TEST(Schedule, stats_leave_out_nodes_and_the_hours_of_unscheduled_cards) {
  // Three cards count: `done`, `open` and `unscheduled`. The hours come from the first two only, 9
  // with 3 left, hence 33 percent of the cards and 66 of the hours. The note is left out because
  // there is other work.
  const cards::CardRecord done = card("done", 3, 0), open = card("inprog", 6, 3, false);
  cards::CardRecord node = card("todo", 0, 0, false), unscheduled = card("todo", 50, 50, false);
  node.node = true;
  unscheduled.unscheduled = true;
  cards::CardRecord note = card("done", 4, 0);
  note.type = "release-note";
  EXPECT_EQ(json_line(to_json(stats_of({&done, &open, &node, &unscheduled, &note}))),
            R"({"total": 3, "done": 1, "todo": 1, "inprog": 1, "totest": 0, "revise": 0, "est_total": 9.0, )"
            R"("est_left": 3.0, "unestimated": 1, "pct": 33, "wpct": 66})");
  // The 50 unscheduled hours do not count, so all 3 estimated hours are done, although only one
  // card of two is.
  EXPECT_EQ(stats_of({&unscheduled, &done}).wpct, 100);
  EXPECT_EQ(stats_of({&node, &note}).total, 1) << "the section that holds no other work";
  // Without hours the figure falls back to the share of cards, which is 0 here and also for an
  // empty list.
  EXPECT_EQ(stats_of({&unscheduled}).wpct, 0);
  EXPECT_EQ(stats_of({}).wpct, 0);
}

TEST(Schedule, forecast) {
  config::Config cfg("/hub", "p", "P");
  cfg.fixed_today = day("2025-03-05");  // a Wednesday
  cfg.capacity_per_day = 8;
  struct Case {
    const char* deadline;
    double open_hours;
    const char* forecast;
  };
  // At 8 hours a day, 40 hours from Wednesday take until Tuesday the 11th, one workday past Monday
  // the 10th. The last two cases have a deadline on the Friday before: missed days are deducted
  // only while work is open, so without any the delta stays 0.
  for (const auto& [deadline, open_hours, forecast] : {
           Case{"", 20, R"({"delta": null, "days_needed": 2.5, "days_avail": 0, "finish": "2025-03-07"})"},
           Case{"2025-03-10", 20,
                R"({"delta": 1.5, "days_needed": 2.5, "days_avail": 4, "finish": "2025-03-07"})"},
           Case{"2025-03-10", 40,
                R"({"delta": -1.0, "days_needed": 5.0, "days_avail": 4, "finish": "2025-03-11"})"},
           Case{"2025-03-05", 8,
                R"({"delta": 0.0, "days_needed": 1.0, "days_avail": 1, "finish": "2025-03-05"})"},
           Case{"2025-02-28", 8,
                R"({"delta": -3.0, "days_needed": 1.0, "days_avail": 0, "finish": "2025-03-05"})"},
           Case{"2025-02-28", 0,
                R"({"delta": 0.0, "days_needed": 0.0, "days_avail": 0, "finish": "2025-03-05"})"},
       }) {
    // An empty text is no date, so the first case runs without a deadline.
    cfg.deadline = parse_date(deadline);
    EXPECT_EQ(json_line(to_json(schedule_of(cfg, open_hours))), forecast) << deadline << ' ' << open_hours;
  }
}

TEST(Schedule, a_card_can_start_when_all_it_depends_on_is_done) {
  cards::CardRecord done = card("done", 1, 0), open = card("todo", 1, 1);
  done.key = "P-1";
  open.key = "P-2";
  const KeyBuckets buckets = key_buckets({{"a", {open, done}}, {"b", {open}}});

  struct Case {
    std::vector<std::string> deps;
    bool startable;
  };
  // No dependencies at all, or keys in another case and with blanks, let the card start. One open
  // dependency among several stops it, and so does the key P-9, which no card has.
  for (const auto& [deps, expected] :
       {Case{{}, true}, Case{{"P-1", " p-1 "}, true}, Case{{"P-1", "P-2"}, false}, Case{{"P-9"}, false}}) {
    cards::CardRecord next = card("todo", 1, 1);
    next.grounding = "technical";
    next.deps = deps;
    EXPECT_EQ(startable(next, buckets), expected) << ::testing::PrintToString(deps);
    // Even with its dependencies done, a card that is not planned in technical steps cannot start.
    next.grounding = "functional";
    EXPECT_FALSE(startable(next, buckets));
  }
}

TEST(Schedule, hours_as_shown) {
  const double infinite = std::numeric_limits<double>::infinity();
  // 100 must keep the zeros before its point, and -0.001 must lose its sign along with its
  // decimals.
  for (const auto& [hours, text] : std::vector<std::pair<double, std::string>>{
           {8, "8"}, {7.5, "7.5"}, {1.256, "1.26"}, {100, "100"}, {-0.001, "0"}, {infinite, "∞"}}) {
    EXPECT_EQ(hfmt(hours), text);
  }
}

}  // namespace
}  // namespace tarnvel::schedule
