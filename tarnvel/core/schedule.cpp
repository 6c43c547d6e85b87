/*
 * Calculates with workdays, sums up cards and forecasts when the open work ends. The day
 * arithmetic handles weekends by whole weeks plus a rest and then corrects for holidays, which are
 * first reduced to distinct weekdays in order. The forecast counts workdays up to the deadline and
 * steps forward by the days of work needed. Whether a card can start is decided from a table of
 * buckets by key, which callers build once and pass in.
 */
#include "tarnvel/core/schedule.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"

namespace tarnvel::schedule {
namespace {

/// Sums of hours carry tiny errors; what exceeds a whole workday by less than this does not begin another.
constexpr double TOLERANCE = 1e-9;
constexpr Date LAST_DAY{std::chrono::year(9999), std::chrono::month(12), std::chrono::day(31)};

// `weekday` gives 0 for Monday, so 5 and 6 are the weekend.
bool is_weekend(const Date& date) { return weekday(date) >= 5; }

/// Those that fall on a weekday, each once, in order.
std::vector<Date> free_weekdays(std::vector<Date> holidays) {
  // A holiday on a weekend, or one listed twice, would otherwise take away a workday that was
  // never counted. Callers also rely on the order, for binary search and for pushing days forward.
  std::erase_if(holidays, is_weekend);
  std::sort(holidays.begin(), holidays.end());
  holidays.erase(std::unique(holidays.begin(), holidays.end()), holidays.end());
  return holidays;
}

/// The `count`-th day from Monday to Friday after `start`; `count` is at least 1.
Date weekday_after(const Date& start, int count) {
  // From a weekend we count as from the Friday before.
  const int back = std::max(0, weekday(start) - 4);
  // Whole weeks are seven days for five workdays; the rest is at most 4 and so crosses at most one
  // weekend. From a Thursday, 7 workdays are 7 + 2 days plus 2 for the weekend: 11 days on, a
  // Monday. From a Saturday, 1 workday is -1 + 1 + 2: the Monday after.
  const int rest = count % 5;
  const bool over_weekend = weekday(start) - back + rest > 4;
  return add_days(start, -back + count / 5 * 7 + rest + (over_weekend ? 2 : 0));
}

int percent(double part, double whole) {
  // Rounds down, but not because of a rounding error: 100 * 0.29 is slightly below 29 in floating
  // point and still gives 29. `whole` must be above 0.
  return static_cast<int>(std::floor(100 * part / whole + TOLERANCE));
}

}  // namespace

int workdays_between(const Date& first, const Date& last, const std::vector<Date>& holidays) {
  const int days = days_between(first, last) + 1;
  if (days <= 0) return 0;
  // Any seven days in a row hold five weekdays, so only the remaining days are looked at one by
  // one. Friday to Monday is 4 days with the weekdays 4, 5, 6 and 0, which makes 2 workdays.
  int workdays = days / 7 * 5;
  for (int i = 0; i < days % 7; ++i) workdays += (weekday(first) + i) % 7 < 5;
  if (holidays.empty()) return workdays;
  const std::vector<Date> free = free_weekdays(holidays);
  // The two bounds enclose the holidays from `first` to `last`, both included.
  return workdays - static_cast<int>(std::upper_bound(free.begin(), free.end(), last) -
                                     std::lower_bound(free.begin(), free.end(), first));
}

Date add_workdays(const Date& start, double n, const std::vector<Date>& holidays) {
  // 2.5 days end on the third workday, while 1 + 1e-12 still ends on the first.
  const double whole = std::ceil(n - TOLERANCE);
  // Written as a negation so that NaN, for which every comparison is false, also returns `start`.
  if (!(whole > 0)) return start;
  // More weekdays than there are up to the last day.
  if (whole > 5.0 / 7 * days_between(start, LAST_DAY) + 5) return std::max(start, LAST_DAY);

  // The limit above keeps infinity and numbers too large for an int away from this cast.
  Date day = weekday_after(start, static_cast<int>(whole));
  // The ascending order matters, since a step forward can land on the next holiday. One workday
  // after Wednesday 2025-04-30 is 05-01; if that is a holiday it becomes 05-02, and if that is one
  // too, Monday 05-05.
  for (const Date& holiday : free_weekdays(holidays)) {
    if (holiday > start && holiday <= day) day = weekday_after(day, 1);
  }
  return std::min(day, LAST_DAY);
}

Value to_json(const Stats& stats) {
  return Map{{"total", stats.total},
             {"done", stats.done},
             {"todo", stats.todo},
             {"inprog", stats.inprog},
             {"totest", stats.totest},
             {"revise", stats.revise},
             {"est_total", stats.est_total},
             {"est_left", stats.est_left},
             {"unestimated", stats.unestimated},
             {"pct", stats.pct},
             {"wpct", stats.wpct}};
}

Stats stats_of(const std::vector<const cards::CardRecord*>& cards) {
  const auto is_release_text = [](const cards::CardRecord* card) {
    return contains(RELEASE_TEXTS, card->type);
  };
  // Nodes do not count as work here, so a list of nodes and release texts still counts the texts.
  const bool has_work = std::ranges::any_of(
      cards, [&](const cards::CardRecord* card) { return !card->node && !is_release_text(card); });
  Stats stats;
  for (const cards::CardRecord* card : cards) {
    if (card->node || (has_work && is_release_text(card))) continue;
    ++stats.total;
    if (card->bucket == "done") ++stats.done;
    if (card->bucket == "todo") ++stats.todo;
    if (card->bucket == "inprog") ++stats.inprog;
    if (card->bucket == "totest") ++stats.totest;
    if (card->bucket == "revise") ++stats.revise;
    // By now the card is in `total` and its bucket; only its hours are left out.
    if (card->unscheduled) continue;
    stats.est_total += card->est;
    stats.est_left += card->remaining;
    if (!card->estimated) ++stats.unestimated;
  }
  if (stats.total > 0) stats.pct = 100 * stats.done / stats.total;
  // With 9 hours estimated and 3 left this is 66. Without estimated hours a division by zero is
  // avoided by taking the share of cards.
  stats.wpct = stats.est_total > 0 ? percent(stats.est_total - stats.est_left, stats.est_total) : stats.pct;
  return stats;
}

Value to_json(const Forecast& forecast) {
  return Map{{"delta", or_null(forecast.delta)},
             {"days_needed", forecast.days_needed},
             {"days_avail", forecast.days_avail},
             {"finish", date_text(forecast.finish)}};
}

Forecast schedule_of(const config::Config& cfg, double open_hours) {
  const Date today = cfg.today();
  const Date yesterday = add_days(today, -1);
  Forecast forecast;
  forecast.finish = today;
  if (cfg.deadline) forecast.days_avail = workdays_between(today, *cfg.deadline, cfg.holidays);
  if (open_hours > 0) {
    forecast.days_needed = open_hours / cfg.capacity_per_day;
    // Counting from yesterday makes today the first day of work: on a Wednesday, 20 hours at 8 a
    // day are 2.5 days and end on Friday. `max` covers work so small that it rounds to no day at
    // all, which would give yesterday.
    forecast.finish = std::max(today, add_workdays(yesterday, forecast.days_needed, cfg.holidays));
  }
  if (!cfg.deadline) return forecast;

  double delta = forecast.days_avail - forecast.days_needed;
  // After the deadline `days_avail` is 0, so the workdays already missed are taken off as well.
  // With a deadline on Friday, today a Wednesday and one day of work, that is 0 - 1 - 2 = -3.
  if (open_hours > 0 && *cfg.deadline < today) {
    delta -= workdays_between(add_days(*cfg.deadline, 1), yesterday, cfg.holidays);
  }
  // The work fits when its last day is no later than the deadline.
  forecast.delta = delta < 0 && delta >= -TOLERANCE ? 0 : delta;
  return forecast;
}

KeyBuckets key_buckets(const cards::Sections& sections) {
  KeyBuckets buckets;
  for (const cards::SectionCards& section : sections) {
    for (const cards::CardRecord& card : section.cards) buckets.insert_or_assign(card.key, card.bucket);
  }
  return buckets;
}

std::string_view dependency_bucket(const KeyBuckets& buckets, std::string_view key) {
  // The exact spelling is tried first; only then the key without blanks around it and in capitals.
  auto found = buckets.find(std::string(key));
  if (found == buckets.end()) found = buckets.find(upper(trim(key)));
  // The view points into `buckets`, which must outlive it and stay unchanged while it is used.
  return found != buckets.end() ? std::string_view(found->second) : "todo";
}

bool startable(const cards::CardRecord& card, const KeyBuckets& buckets) {
  return !card.node && !card.unscheduled && card.grounding == "technical" && card.bucket == "todo" &&
         std::all_of(card.deps.begin(), card.deps.end(),
                     [&](const std::string& key) { return dependency_bucket(buckets, key) == "done"; });
}

std::string_view bucket_icon(std::string_view bucket) {
  constexpr std::pair<std::string_view, std::string_view> ICONS[] = {
      {"todo", "⬜"}, {"inprog", "🔨"}, {"totest", "🧪"}, {"revise", "🔁"}, {"done", "✅"}};
  for (const auto& [known, icon] : ICONS) {
    if (known == bucket) return icon;
  }
  return "";
}

std::string bucket_counts(const Stats& stats) {
  const auto count = [](std::string_view bucket, int cards) {
    return std::string(bucket_icon(bucket)) + " " + std::to_string(cards);
  };
  return join({count("todo", stats.todo), count("inprog", stats.inprog), count("totest", stats.totest),
               count("revise", stats.revise), count("done", stats.done)},
              " · ");
}

std::string hfmt(double hours) {
  if (!std::isfinite(hours)) return "∞";
  std::string text = fixed(hours, 2);
  // Two decimals are present at this point, so zeros before the point are not touched: "100.00"
  // becomes "100." and then "100".
  text.erase(text.find_last_not_of('0') + 1);
  if (text.ends_with('.')) text.pop_back();
  // A small negative number such as -0.001 is rounded to "-0.00" and would show a minus sign.
  return text == "-0" ? "0" : text;
}

}  // namespace tarnvel::schedule
