#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// Workdays, card statistics and the capacity forecast, and how cards are counted and shown. Pure functions
/// that never fail; any thread.
///
/// A workday is a day from Monday to Friday that is no holiday.
namespace tarnvel::schedule {

/// From `first` to `last`, both counted; 0 when `last` lies before `first`.
int workdays_between(const Date& first, const Date& last, const std::vector<Date>& holidays = {});
/// The workday on which `n` workdays of work end that begin on the day after `start`: a begun day counts
/// whole. `start` itself for 0 and below; at most 9999-12-31.
Date add_workdays(const Date& start, double n, const std::vector<Date>& holidays = {});

/// The types of cards that are the texts of a release.
inline constexpr std::array<std::string_view, 2> RELEASE_TEXTS = {"release-note", "user-guide"};

/// Figures of a list of cards, in the order of their JSON form. Nodes count nowhere, unscheduled cards only
/// in the numbers of cards and in `pct`: the texts of a release only where all cards are such texts.
struct Stats {
  int total = 0, done = 0, todo = 0, inprog = 0, totest = 0, revise = 0;
  double est_total = 0, est_left = 0;  // hours
  int unestimated = 0;
  int pct = 0;   // of the cards
  int wpct = 0;  // of the hours; of the cards when there are none
};
Value to_json(const Stats& stats);
Stats stats_of(const std::vector<const cards::CardRecord*>& cards);

/// Whether the open work fits until the hub's deadline; today counts as a whole day of work.
struct Forecast {
  std::optional<double> delta;  // workdays to spare, below 0 when it does not fit; nothing without a deadline
  double days_needed = 0;
  int days_avail = 0;
  Date finish;
};
Value to_json(const Forecast& forecast);
Forecast schedule_of(const config::Config& cfg, double open_hours);

/// The bucket of every card of a hub by its key; of cards with the same key that of the last.
using KeyBuckets = std::unordered_map<std::string, std::string>;
KeyBuckets key_buckets(const cards::Sections& sections);
/// The bucket of the card that a dependency names, in any letter case; "todo" when there is none.
std::string_view dependency_bucket(const KeyBuckets& buckets, std::string_view key);
/// Whether somebody can take up the card now: it is open, planned in technical steps, and all it depends on
/// is done.
bool startable(const cards::CardRecord& card, const KeyBuckets& buckets);

/// The sign of a bucket; "" for an unknown one.
std::string_view bucket_icon(std::string_view bucket);
/// "⬜ 5 · 🔨 2 · 🧪 1 · 🔁 0 · ✅ 4".
std::string bucket_counts(const Stats& stats);
/// Hours with at most two decimals: 8, 7.5, 1.26; "∞" when they are not finite.
std::string hfmt(double hours);

}  // namespace tarnvel::schedule
