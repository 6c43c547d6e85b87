/*
 * Reads the clocks and turns dates and times into text and back. The parsers share a view that
 * take and take_number shorten from the front; these two leave it alone when they fail, and text
 * left over at the end means refusal. parse_time gives the part before the gap to parse_date, the
 * rest to take_time_of_day, and what that leaves to parse_offset. Times are split with floor, so
 * moments before 1970 get the right day and a fraction that is not negative.
 */
#include "tarnvel/base/clock.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <utility>

#include "tarnvel/base/port/process.h"

namespace tarnvel {

using namespace std::chrono;

namespace {

constexpr std::array<std::string_view, 12> MONTHS = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                     "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
constexpr std::array<std::string_view, 7> DAYS = {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"};

/// Takes exactly `digits` ASCII digits from the front of `s`.
std::optional<int> take_number(std::string_view& s, std::size_t digits) {
  if (s.size() < digits) return {};
  int value = 0;
  for (char c : s.substr(0, digits)) {
    if (c < '0' || c > '9') return {};
    value = value * 10 + (c - '0');
  }
  // Reached only when all the digits were good, so a failed call takes nothing.
  s.remove_prefix(digits);
  return value;
}

bool take(std::string_view& s, char c) {
  if (!s.starts_with(c)) return false;
  s.remove_prefix(1);
  return true;
}

std::string padded(long number, std::size_t width) {
  std::string digits = std::to_string(number);
  if (digits.size() < width) digits.insert(0, width - digits.size(), '0');
  return digits;
}

// Keeps years within the four digits that date_text writes and parse_date reads; year 0 is refused
// too.
bool in_range(const Date& date) { return date.ok() && date.year() >= year(1) && date.year() <= year(9999); }

/// Week 1 is the one with the year's first Thursday.
std::optional<Date> week_date(int y, int week, int day) {
  if (y < 1 || week < 1 || week > 53 || day < 1 || day > 7) return {};
  sys_days fourth = year(y) / January / 4;
  // 4 January lies in week 1 of each year. For 2025 it is a Saturday, weekday 5, so week 1 begins
  // on 30 December 2024.
  sys_days monday = fourth - days(weekday(Date(fourth))) + weeks(week - 1);
  // A week belongs to the year of its Thursday. 2021-W53 would begin on 3 January 2022, and its
  // Thursday, 6 January 2022, gives it away.
  Date thursday(monday + days(3));
  if (thursday.year() != year(y)) return {};  // a short year has no week 53
  Date date(monday + days(day - 1));
  // The last week can run past the range: 9999-W52-7 would be 2 January 10000.
  return in_range(date) ? std::optional(date) : std::nullopt;
}

/// "Z", ±HH, ±HHMM or ±HH:MM.
std::optional<minutes> parse_offset(std::string_view s) {
  if (s == "Z") return minutes(0);
  // The sign is noted before it is taken, and applies to hours and minutes together: "-0530" is
  // -330 minutes.
  int sign = s.starts_with('-') ? -1 : 1;
  if (!take(s, '-') && !take(s, '+')) return {};
  auto hour = take_number(s, 2);
  if (!hour || *hour > 23) return {};
  if (s.empty()) return sign * hours(*hour);
  // The colon may be missing, so the result is not looked at.
  take(s, ':');
  auto minute = take_number(s, 2);
  if (!minute || *minute > 59 || !s.empty()) return {};
  return sign * (hours(*hour) + minutes(*minute));
}

/// HH:MM[:SS[.f]] from the front of `s`; digits beyond microseconds are cut.
std::optional<microseconds> take_time_of_day(std::string_view& s) {
  auto hour = take_number(s, 2);
  if (!hour || *hour > 23 || !take(s, ':')) return {};
  auto minute = take_number(s, 2);
  if (!minute || *minute > 59) return {};
  microseconds time = hours(*hour) + minutes(*minute);
  if (!take(s, ':')) return time;
  auto second = take_number(s, 2);
  if (!second || *second > 59) return {};
  time += seconds(*second);
  if (!take(s, '.')) return time;
  // The first digit is worth 100,000 microseconds and each further one a tenth of that: ".12"
  // gives 120,000. From the seventh digit on the unit is 0, so digits are still taken but add
  // nothing.
  int unit = 100'000;
  std::size_t digits = 0;
  for (; digits < s.size() && s[digits] >= '0' && s[digits] <= '9'; ++digits, unit /= 10) {
    time += microseconds((s[digits] - '0') * unit);
  }
  if (digits == 0) return {};
  s.remove_prefix(digits);
  return time;
}

}  // namespace

Date today() { return Date(floor<days>(to_local(wall_now()))); }

Time wall_now() { return floor<microseconds>(system_clock::now()); }

double waking_seconds(double& seen) {
  constexpr double LONGEST = 10;
  const double now = mono_now();
  // The old reading is subtracted while the new one is stored, so time cut off by the limit is not
  // made up for in the next call.
  return std::min(now - std::exchange(seen, now), LONGEST);
}

double mono_now() { return duration<double>(steady_clock::now().time_since_epoch()).count(); }

Time to_local(Time utc) {
  // The C library converts whole seconds only; the fraction is set aside here and added again at
  // the end.
  auto whole = floor<seconds>(utc);
  std::time_t stamp = system_clock::to_time_t(whole);
  const std::tm local = port::local_time(stamp);
  // The C structure counts years from 1900 and months from 0.
  sys_days day = year(local.tm_year + 1900) / (local.tm_mon + 1) / local.tm_mday;
  return day + hours(local.tm_hour) + minutes(local.tm_min) + seconds(local.tm_sec) + (utc - whole);
}

std::string date_text(const Date& date) {
  return padded(static_cast<int>(date.year()), 4) + "-" + padded(static_cast<unsigned>(date.month()), 2) +
         "-" + padded(static_cast<unsigned>(date.day()), 2);
}

std::optional<Date> parse_date(std::string_view s) {
  auto y = take_number(s, 4);
  if (!y) return {};
  // Dashes must stand in both places or in neither: the comparisons below refuse "2025-0305" as
  // well as "202503-05".
  bool dashes = take(s, '-');
  if (take(s, 'W')) {
    auto week = take_number(s, 2);
    if (!week) return {};
    // Without a day the week stands for its Monday.
    if (s.empty()) return week_date(*y, *week, 1);
    if (take(s, '-') != dashes) return {};
    auto day = take_number(s, 1);
    if (!day || !s.empty()) return {};
    return week_date(*y, *week, *day);
  }
  auto month = take_number(s, 2);
  if (!month || take(s, '-') != dashes) return {};
  auto day = take_number(s, 2);
  if (!day || !s.empty()) return {};
  Date date = year(*y) / *month / *day;
  return in_range(date) ? std::optional(date) : std::nullopt;
}

std::optional<Time> parse_time(std::string_view s) {
  std::size_t gap = s.find_first_of("T ");
  auto date = parse_date(s.substr(0, gap));
  if (!date) return {};
  // No gap: the text is a date alone and means midnight UTC.
  if (gap == std::string_view::npos) return sys_days(*date);
  s.remove_prefix(gap + 1);
  auto time = take_time_of_day(s);
  if (!time) return {};
  auto offset = s.empty() ? minutes(0) : parse_offset(s);
  if (!offset) return {};
  // Local time runs ahead of UTC by the offset, so it is subtracted: 00:30+01:00 is 23:30 of the
  // day before.
  return sys_days(*date) + *time - *offset;
}

Date add_days(const Date& date, int count) { return Date(sys_days(date) + days(count)); }

int days_between(const Date& from, const Date& to) {
  return static_cast<int>((sys_days(to) - sys_days(from)).count());
}

int weekday(const Date& date) {
  // The ISO encoding runs from Monday 1 to Sunday 7.
  return static_cast<int>(std::chrono::weekday(sys_days(date)).iso_encoding()) - 1;
}

std::string format_time(Time t, std::string_view pattern) {
  auto day = floor<days>(t);
  Date date(day);
  hh_mm_ss clock(floor<seconds>(t - day));
  std::string out;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    // A "%" at the very end has no code after it and is copied as it stands.
    if (pattern[i] != '%' || i + 1 == pattern.size()) {
      out += pattern[i];
      continue;
    }
    switch (char code = pattern[++i]) {
      case 'Y':
        out += padded(static_cast<int>(date.year()), 4);
        break;
      case 'm':
        out += padded(static_cast<unsigned>(date.month()), 2);
        break;
      case 'd':
        out += padded(static_cast<unsigned>(date.day()), 2);
        break;
      case 'H':
        out += padded(clock.hours().count(), 2);
        break;
      case 'M':
        out += padded(clock.minutes().count(), 2);
        break;
      case 'S':
        out += padded(clock.seconds().count(), 2);
        break;
      case 'b':
        out += MONTHS[static_cast<unsigned>(date.month()) - 1];
        break;
      case 'a':
        out += DAYS[static_cast<std::size_t>(weekday(date))];
        break;
      case '%':
        out += '%';
        break;
      default:
        // Unknown codes are kept with their "%", so "%q" comes out unchanged.
        out.append({'%', code});
    }
  }
  return out;
}

std::string utc_seconds(Time t) { return format_time(t, "%Y-%m-%dT%H:%M:%S+00:00"); }

std::string utc_micros(Time t) {
  auto fraction = (t - floor<seconds>(t)).count();
  if (fraction == 0) return utc_seconds(t);
  // Padding keeps the place value: 7 microseconds become "000007", not "7".
  return format_time(t, "%Y-%m-%dT%H:%M:%S.") + padded(fraction, 6) + "+00:00";
}

}  // namespace tarnvel
