/*
 * Sorts finished cards by developer and day and turns the result into the JSON that the pages
 * embed. Cards picked by work_cards go through _user_daily, where finish_day chooses the day and
 * developer_of the name; _daily_payload then rounds the sums and adds the chart's dates, and
 * data_island wraps them in a script element. Cards are passed as pointers into the sections,
 * which must stay alive and unmoved meanwhile.
 */
#include <algorithm>
#include <unordered_map>

#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/render/efficiency/shared.h"

namespace tarnvel::efficiency {
namespace {

/// 8 stays 8, and 8.0 stays 8.0.
Value as_configured(const config::Number& number) {
  // The text has to decide, since 8 and 8.0 are the same number once parsed.
  const auto whole = parse_int(number.text);
  return whole && static_cast<double>(*whole) == number.value ? Value(*whole) : Value(number.value);
}

}  // namespace

Cards work_cards(const cards::Sections& sections) {
  Cards found = common::all_cards(sections);
  std::erase_if(found,
                [](const cards::CardRecord* card) { return contains(schedule::RELEASE_TEXTS, card->type); });
  return found;
}

std::optional<Date> finish_day(const cards::CardRecord& card) {
  if (card.bucket != "done" && card.bucket != "totest") return std::nullopt;
  const auto& moves = card.history;
  // Steps back over the closing moves at the end, to the first of them. For "3 totest, 4 totest, 5
  // done, 9 done" it stops at index 2; if the card's date is the 5th, the result is the move
  // before, the 4th. A card whose date differs from that move keeps its own.
  std::size_t accepted = moves.size();
  while (accepted > 0 && moves[accepted - 1].second == "done") --accepted;
  const bool says_acceptance = accepted < moves.size() && card.finish == moves[accepted].first;
  const bool was_in_review = accepted > 0 && moves[accepted - 1].second == "totest";
  return says_acceptance && was_in_review ? moves[accepted - 1].first : card.finish;
}

std::string developer_of(const cards::CardRecord& card) {
  return card.assignee.empty() ? "(unassigned)" : card.assignee;
}

std::string name_cell(std::string_view name) {
  return replace_all(escape_markup(one_line(name)), "|", "&#124;");
}

DailyTally _user_daily(const Cards& cards) {
  DailyTally daily;
  std::unordered_map<std::string, std::size_t> places;
  for (const cards::CardRecord* card : cards) {
    const std::optional<Date> finished = finish_day(*card);
    if (!finished) continue;
    // Stores positions instead of pointers, because the vector may move its elements as it grows.
    const auto [place, added] = places.try_emplace(developer_of(*card), daily.size());
    if (added) daily.push_back({place->first, {}});
    DayTally& day = daily[place->second].second[*finished];
    ++day.finished;
    // A card without booked time raises only the count; adding its estimate would inflate
    // efficiency.
    if (card->spent > 0) {
      day.spent += card->spent;
      if (common::is_rated(*card))
        day.est += card->est;
      else
        day.unrated += card->spent;
    }
  }
  return daily;
}

// `work` must not be empty. Days after `last` are dropped, and the result is in ascending order
// because the old days are added first.
std::vector<Date> chart_days(const std::set<Date>& work, const Date& last) {
  const Date long_ago = add_days(last, -3660);
  std::vector<Date> days;
  for (const Date& day : work) {
    if (day < long_ago) days.push_back(day);
  }
  for (Date day = std::max(*work.begin(), long_ago); day <= last; day = add_days(day, 1)) {
    if (weekday(day) < 5 || work.contains(day)) days.push_back(day);
  }
  return days;
}

std::optional<Map> _daily_payload(const Config& cfg, const DailyTally& daily, std::optional<Date> today) {
  if (daily.empty()) return std::nullopt;
  Lines users, dates;
  Map series;
  std::set<Date> active;
  for (const auto& [name, days] : daily) {
    users.push_back(name);
    Map tallies;
    for (const auto& [day, tally] : days) {
      active.insert(day);
      List figures{tally.finished, round_to(tally.spent, 2), round_to(tally.est, 2)};
      // The fourth figure is present only when there are unrated hours, so a reader of the list
      // must accept three or four.
      if (tally.unrated > 0) figures.push_back(round_to(tally.unrated, 2));
      tallies.set(date_text(day), std::move(figures));
    }
    series.set(name, std::move(tallies));
  }
  std::ranges::sort(users);

  for (const Date& day : chart_days(active, today.value_or(cfg.today()))) dates.push_back(date_text(day));
  Map payload{{"users", users}, {"dates", dates}};
  payload.set("series", std::move(series));
  payload.set("hoursPerDay", as_configured(cfg.hours_per_dev_day));
  return payload;
}

std::string data_island(const Config& cfg, std::string_view id_end, const Map& payload) {
  return R"(<script type="application/json" id=")" + cfg.dom_prefix + std::string(id_end) + "\">" +
         json_island(payload) + "</script>";
}

}  // namespace tarnvel::efficiency
