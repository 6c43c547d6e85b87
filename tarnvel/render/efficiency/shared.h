#pragma once

#include <array>
#include <cstddef>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/render/common.h"

/// What the two efficiency pages are made of. Without a `today` the configuration's counts.
namespace tarnvel::efficiency {

using common::Cards;
using common::Lines;
using config::Config;

/// What one developer finished on one day; the hours are those of the cards with booked time.
struct DayTally {
  int finished = 0;
  double spent = 0, est = 0;
  double unrated = 0;  // of the hours spent, those on cards that nobody estimates

  /// What `est` can be compared with.
  double rated() const { return spent - unrated; }
};
/// By developer, in the order of their first cards.
using DailyTally = std::vector<std::pair<std::string, std::map<Date, DayTally>>>;

/// The cards of all sections but those that are the texts of a release.
Cards work_cards(const cards::Sections& sections);
/// When the developer of a card that is closed or in review finished it: its `finish`. Where that is the day
/// of its acceptance, the day on which it came into review for the last time.
std::optional<Date> finish_day(const cards::CardRecord& card);
/// The assignee, or the name that stands for none.
std::string developer_of(const cards::CardRecord& card);
/// A name as a cell of a markdown table.
std::string name_cell(std::string_view name);

/// The days of a chart: from the first with `work` to `last` every workday, and weekends with work. Of what
/// lies more than ten years back only days with work, for a mistyped year would make it run for centuries.
std::vector<Date> chart_days(const std::set<Date>& work, const Date& last);

DailyTally _user_daily(const Cards& cards);
/// What the pages' script reads; nothing for an empty tally.
std::optional<Map> _daily_payload(const Config& cfg, const DailyTally& daily, std::optional<Date> today = {});
/// The element `<dom_prefix><id_end>` that holds the payload.
std::string data_island(const Config& cfg, std::string_view id_end, const Map& payload);

extern const std::array<std::string_view, 10> MATRIX_HEADERS;
extern const char* const BTN_STYLE;
/// Green from `hi` on, orange from `lo` on, else red.
std::string _pct_cell(double v, double lo, double hi);
Lines _matrix_rows_html(const Config& cfg, const DailyTally& daily, std::optional<Date> today = {});
std::string _matrix_filter_bar(const Config& cfg);
Lines matrix_block(const Config& cfg, const DailyTally& daily);

/// The estimated hours that remained after each day, and that will remain at the recent pace.
struct BurndownModel {
  Lines labels;
  std::vector<std::optional<double>> actual, projected;  // one for each label
  std::optional<std::size_t> deadlineIdx;
  double scope = 0, remaining = 0;
  double pace = 0;  // hours per workday
  int winWd = 1;    // workdays that the pace is taken from
  std::optional<Date> projFinish;
  std::optional<int> delta;  // workdays to spare, below 0 when late
};
/// Of the cards that `schedule::stats_of` counts hours of. Nothing while none is finished.
std::optional<BurndownModel> _burndown(const Config& cfg, const Cards& all_cards,
                                       std::optional<Date> today = {});
std::string _burndown_tiles(const Config& cfg, const BurndownModel& b);

}  // namespace tarnvel::efficiency
