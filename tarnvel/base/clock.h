#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

/// Dates, times, clocks.
namespace tarnvel {

using Date = std::chrono::year_month_day;
/// A point in time in UTC, or, where a header says so, a local time of day.
using Time = std::chrono::sys_time<std::chrono::microseconds>;

/// The local date.
Date today();
Time wall_now();
/// Seconds of a clock that never goes back; only differences mean something.
double mono_now();
/// The seconds since `seen`, which becomes the present, for who looks every few seconds: at most 10, since on
/// some systems that clock goes on while the machine sleeps.
double waking_seconds(double& seen);
/// The same instant as local time of day.
Time to_local(Time utc);

/// YYYY-MM-DD.
std::string date_text(const Date& date);
/// YYYY-MM-DD, YYYYMMDD, YYYY-Www, YYYY-Www-D, YYYYWww, YYYYWwwD (no day: Monday); real days only,
/// nothing around them.
std::optional<Date> parse_date(std::string_view s);
/// A date, or a date, "T" or a blank, HH:MM[:SS[.f]], then an offset or "Z"; without one it is UTC.
std::optional<Time> parse_time(std::string_view s);
Date add_days(const Date& date, int days);
/// `to` − `from`.
int days_between(const Date& from, const Date& to);
/// Monday 0 … Sunday 6.
int weekday(const Date& date);

/// `%Y %m %d %H %M %S %b %a` and `%%`, month and day names in English.
std::string format_time(Time t, std::string_view pattern);
/// 2025-03-05T14:05:09+00:00
std::string utc_seconds(Time t);
/// 2025-03-05T14:05:09.120000+00:00; without the fraction when it is zero.
std::string utc_micros(Time t);

}  // namespace tarnvel
