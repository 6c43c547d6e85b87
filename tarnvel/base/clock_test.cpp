/*
 * Checks parsing, calendar arithmetic, formatting and the two kinds of clock. Parsed values are
 * compared as text through shown, so a refusal is simply the expected word "none" in a table of
 * cases. The expectations are fixed strings, and the local time test sets its own zone in order
 * not to depend on the machine's.
 */
#include "tarnvel/base/clock.h"

#include <gtest/gtest.h>

#include "tests/support/folder.h"

namespace tarnvel {
namespace {

std::string shown(std::optional<Date> date) { return date ? date_text(*date) : "none"; }
std::string shown(std::optional<Time> time) { return time ? utc_micros(*time) : "none"; }

TEST(Clock, parse_date) {
  struct Case {
    const char *text, *date;
  };
  // Week dates may fall in a neighbouring year: 2025-W01 begins in 2024, and 2020-W53-7 lies in
  // 2021. The refused texts cover mixed dashes, missing digits, days that do not exist and results
  // beyond year 9999.
  for (auto [text, date] : {Case{"2025-03-05", "2025-03-05"}, Case{"20240229", "2024-02-29"},
                            Case{"2025-W01", "2024-12-30"},   Case{"2020-W53-7", "2021-01-03"},
                            Case{"2025W101", "2025-03-03"},   Case{"0001-01-01", "0001-01-01"},
                            Case{"9999-12-31", "9999-12-31"}, Case{"2023-02-29", "none"},
                            Case{"2021-W53", "none"},         Case{"2025-W00", "none"},
                            Case{"2025-W10-8", "none"},       Case{"2025-W101", "none"},
                            Case{"2025-0305", "none"},        Case{"202503-05", "none"},
                            Case{"2025-3-5", "none"},         Case{" 2025-03-05", "none"},
                            Case{"2025-03-05x", "none"},      Case{"0000-01-01", "none"},
                            Case{"9999-W52-7", "none"},       Case{"", "none"}}) {
    EXPECT_EQ(shown(parse_date(text)), date) << text;
  }
}

TEST(Clock, parse_time) {
  struct Case {
    const char *text, *time;
  };
  // The seventh digit of the fraction is cut, not rounded, and an offset can move the date.
  for (auto [text, time] :
       {Case{"2025-03-05", "2025-03-05T00:00:00+00:00"},
        Case{"2025-03-05T14:05", "2025-03-05T14:05:00+00:00"},
        Case{"2025-03-05 14:05:09.12Z", "2025-03-05T14:05:09.120000+00:00"},
        Case{"20250305T00:30:00.1234567+01:00", "2025-03-04T23:30:00.123456+00:00"},
        Case{"2025-03-05T14:05-0530", "2025-03-05T19:35:00+00:00"}, Case{"2025-03-05T24:00", "none"},
        Case{"2025-03-05T14:05:60", "none"}, Case{"2025-03-05T14:05:09.", "none"},
        Case{"2025-03-05T14", "none"}, Case{"2025-03-05T14:05 ", "none"}, Case{"2025-03-05T14:05+1", "none"},
        Case{"2025-03-05T", "none"}}) {
    EXPECT_EQ(shown(parse_time(text)), time) << text;
  }
}

TEST(Clock, calendar) {
  Date friday = parse_date("2024-03-01").value();
  EXPECT_EQ(weekday(friday), 4);
  // 2024 is a leap year, so the day before 1 March is the 29th.
  EXPECT_EQ(date_text(add_days(friday, -1)), "2024-02-29");
  EXPECT_EQ(days_between(friday, add_days(friday, 400)), 400);
}

TEST(Clock, format) {
  Time t = parse_time("2025-03-05T04:05:09.000007Z").value();
  EXPECT_EQ(format_time(t, "%a %d %b %Y, %H:%M:%S 100%% %q %"), "Wed 05 Mar 2025, 04:05:09 100% %q %");
  EXPECT_EQ(utc_seconds(t), "2025-03-05T04:05:09+00:00");
  EXPECT_EQ(utc_micros(t), "2025-03-05T04:05:09.000007+00:00");
  // Before 1970 the count is negative; cutting towards zero would give midnight of the next day.
  EXPECT_EQ(utc_seconds(parse_time("1969-12-31T23:59:59.5Z").value()), "1969-12-31T23:59:59+00:00");
}

TEST(Clock, a_sleep_of_the_machine_does_not_count) {
  double seen = mono_now() - 3600;
  EXPECT_EQ(waking_seconds(seen), 10);
  // The call before has moved `seen` to the present, so next to nothing has passed.
  EXPECT_LT(waking_seconds(seen), 10);
  // Setting the reading back stands for a wait of two seconds.
  seen -= 2;
  EXPECT_GE(waking_seconds(seen), 2);
}

TEST(Clock, local_time_follows_daylight_saving) {
  // One hour ahead of UTC in winter, two in summer. tzset makes the C library read the changed
  // variable.
  testing::Env zone("TZ", "CET-1CEST,M3.5.0,M10.5.0/3");
  tzset();
  EXPECT_EQ(shown(to_local(parse_time("2025-01-31T23:30:00.25Z").value())),
            "2025-02-01T00:30:00.250000+00:00");
  EXPECT_EQ(shown(to_local(parse_time("2025-07-01T12:00Z").value())), "2025-07-01T14:00:00+00:00");
}

}  // namespace
}  // namespace tarnvel
