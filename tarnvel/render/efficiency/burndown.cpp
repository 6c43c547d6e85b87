/*
 * Computes the burndown: the estimated hours left day by day, then a projection at the recent
 * pace. _burndown totals the cards, calls add_past, derives the pace and the finish, and then
 * calls add_future. That order is required, because the pace and the projection start from the
 * remaining hours that add_past sets, and the axis reaches to the projected finish. Labels and
 * both series grow together in add_day, so one index means the same day in each.
 */
#include <algorithm>
#include <cstdlib>

#include "tarnvel/base/number.h"
#include "tarnvel/render/efficiency/shared.h"

namespace tarnvel::efficiency {
namespace {

using schedule::workdays_between;

/// At a crawling pace the axis would run for centuries.
constexpr int MOST_DAYS_AHEAD = 3660;

/// The estimated hours that were finished, by day.
using Finishes = std::map<Date, double>;

void add_day(BurndownModel& b, const Date& day, std::optional<double> actual,
             std::optional<double> projected) {
  b.labels.push_back(date_text(day));
  b.actual.push_back(actual);
  b.projected.push_back(projected);
}

void add_past(BurndownModel& b, const Finishes& fin, const Date& today) {
  std::set<Date> work;
  for (const auto& [day, hours] : fin) work.insert(day);
  double burned = 0;
  for (const Date& day : chart_days(work, today)) {
    // Only charted days are subtracted. Hours whose finish day is not among them, such as one
    // after today, stay in the remaining work.
    if (const auto finished = fin.find(day); finished != fin.end()) burned += finished->second;
    add_day(b, day, round_to(b.scope - burned, 1), {});
  }
  b.remaining = *b.actual.back();
  // The projection starts on the last actual point, so the two lines meet there.
  b.projected.back() = b.remaining;
}

void add_future(BurndownModel& b, double pace, const Date& today, const Date& deadline) {
  const Date tomorrow = add_days(today, 1);
  const Date end =
      std::min(std::max(deadline, b.projFinish.value_or(deadline)), add_days(today, MOST_DAYS_AHEAD));
  for (Date day = tomorrow; day <= end; day = add_days(day, 1)) {
    // Weekends are skipped, but a deadline on a weekend keeps its label so that it can be marked.
    if (weekday(day) >= 5 && day != deadline) continue;
    // Both ends count, so tomorrow already takes one day's pace if it is a workday: 3h left at 2h
    // a day gives 1, then 0 instead of -1.
    const double left = std::max(0.0, b.remaining - pace * workdays_between(tomorrow, day));
    add_day(b, day, {}, pace > 0 ? std::optional(round_to(left, 1)) : std::nullopt);
  }
}

/// The first of the last `workdays` workdays, not before `start`.
Date window_start(const Date& start, const Date& today, int workdays) {
  Date win_start = today;
  // From Sunday 9 March 2025 with two workdays, the walk skips the weekend, takes Friday and
  // Thursday, and returns 6 March. If it meets no workday, today is returned.
  for (Date day = today; workdays > 0 && day >= start; day = add_days(day, -1)) {
    if (weekday(day) >= 5) continue;
    win_start = day;
    --workdays;
  }
  return win_start;
}

double burned_between(const Finishes& fin, const Date& first, const Date& last) {
  double burned = 0;
  for (auto day = fin.lower_bound(first); day != fin.end() && day->first <= last; ++day) {
    burned += day->second;
  }
  return burned;
}

/// Around a weekend no workday may lie between the two; the sign still tells early from late.
int workdays_to_spare(const Date& finish, const Date& deadline) {
  // workdays_between counts both ends, hence the minus one: Friday 7 to Monday 10 March 2025 holds
  // two workdays, which leaves one to spare.
  if (finish <= deadline) return std::max(0, workdays_between(finish, deadline) - 1);
  return -std::max(1, workdays_between(deadline, finish) - 1);
}

std::string status_tile(const Config& cfg, const BurndownModel& b) {
  if (!cfg.deadline) return common::tile("—", "no deadline set", common::GREY);
  if (!b.delta) return common::tile("—", "no pace data", common::GREY);
  const std::string days = std::to_string(std::abs(*b.delta)) + "d";
  return *b.delta >= 0 ? common::tile(days, "AHEAD of deadline", common::GREEN)
                       : common::tile(days, "BEHIND deadline", common::RED);
}

}  // namespace

std::optional<BurndownModel> _burndown(const Config& cfg, const Cards& all_cards, std::optional<Date> today) {
  const Date now = today.value_or(cfg.today());
  BurndownModel b;
  Finishes fin;
  for (const cards::CardRecord* card : all_cards) {
    if (card->node || card->unscheduled) continue;
    b.scope += card->est;
    if (const auto finished = finish_day(*card)) fin[*finished] += card->est;
  }
  // The map is sorted, so its first key is the earliest finish. With nothing finished by today
  // there is no history to draw or to take a pace from.
  if (fin.empty() || fin.begin()->first > now) return std::nullopt;
  const Date start = fin.begin()->first;
  add_past(b, fin, now);

  const Date win_start = window_start(start, now, cfg.pace_window_wd);
  // At least 1, because a history that lies within one weekend has no workday and this is a
  // divisor.
  b.winWd = std::max(1, workdays_between(win_start, now));
  double pace = burned_between(fin, win_start, now) / b.winWd;
  // Nothing was finished in the window, so the average over the whole history replaces it: 10h
  // burned over five workdays gives 2h a day.
  if (pace <= 0) pace = (b.scope - b.remaining) / std::max(1, workdays_between(start, now));
  // Only the displayed pace is rounded; the projection goes on with the exact value.
  b.pace = round_to(pace, 1);

  if (b.remaining <= 0) {
    b.projFinish = now;
  } else if (pace > 0) {
    // Without a pace projFinish stays empty, and so does delta, which status_tile reports as
    // missing pace data.
    b.projFinish = schedule::add_workdays(now, b.remaining / pace);
  }
  add_future(b, pace, now, cfg.deadline.value_or(now));

  if (!cfg.deadline) return b;
  // The deadline may have no label, for instance when the axis was cut off before it; the index
  // then stays empty.
  const auto label = std::ranges::find(b.labels, date_text(*cfg.deadline));
  if (label != b.labels.end()) b.deadlineIdx = static_cast<std::size_t>(label - b.labels.begin());
  if (b.projFinish) b.delta = workdays_to_spare(*b.projFinish, *cfg.deadline);
  return b;
}

std::string _burndown_tiles(const Config& cfg, const BurndownModel& b) {
  using common::tile;
  const auto shown = [](const std::optional<Date>& day) { return day ? common::day_text(*day) : "—"; };
  return R"(<div style="display:flex;gap:10px;flex-wrap:wrap;margin:6px 0 10px 0">)" +
         tile(schedule::hfmt(b.remaining) + "h", "Workload remaining", common::PLAIN) +
         tile(general(b.pace) + "h", "Pace / workday (last " + std::to_string(b.winWd) + "wd)",
              common::BLUE) +
         tile(shown(b.projFinish), "Projected finish", common::VIOLET) +
         tile(shown(cfg.deadline), "Deadline", common::PLAIN) + status_tile(cfg, b) + "</div>\n";
}

}  // namespace tarnvel::efficiency
