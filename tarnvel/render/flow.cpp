/*
 * Measures how long cards stay in each stage, using the dated moves in their histories.
 * render_flow passes the cards one by one to add_card, which collects everything in one Measures
 * object; three functions then turn that into tables, and PAGE receives them. Two of them take
 * Measures by non-const reference, because they add missing map entries or sort and shorten the
 * waiting list. Its entries point into the sections, so they are valid only as long as those are.
 */
#include "tarnvel/render/flow.h"

#include <algorithm>
#include <functional>
#include <map>
#include <numeric>
#include <optional>
#include <vector>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/render/common.h"

namespace tarnvel::flow {
namespace {

using cards::CardRecord;
using Days = std::vector<int>;

constexpr char PAGE[] = R"({gen_note}
# 🌊 Flow intelligence

[⬅ Global dashboard](index.md){efficiency}

How long cards stay in each stage, in calendar days, read from the dated status moves in their progress logs; a card that comes back to a stage counts there again.

## Time in each stage

{stages}

## From start to review

{cycle}

## Waiting longest

{waiting}
)";
constexpr char NO_MOVES[] = "_No status moves yet._", NONE_WAITING[] = "_No card waits._";

// Sets which stages get a row, and in which order. Stays in other stages are collected too but not
// shown in that table.
constexpr std::pair<const char*, const char*> STAGES[] = {
    {"inprog", "In progress"}, {"totest", "To test"}, {"revise", "Revise"}};
constexpr std::size_t MOST_WAITING = 20;

struct Waiting {
  const CardRecord* card;
  // Points to the name inside the section itself, which is why render_flow has to loop by
  // reference; a copy would be gone after each round.
  const std::string* section;
  int days;
};

struct Measures {
  std::map<std::string, Days> stays;  // by stage
  std::map<std::string, int> now_there;
  Days start_to_review;
  std::vector<Waiting> waiting;
};

/// Logs are written by hand, and not always in order.
int days_from(const Date& first, const Date& last) { return std::max(0, days_between(first, last)); }

// Counts from the first start to the first review or closing after it, so later rounds of rework
// add nothing. Without a start the second search covers an empty range and yields nothing, which
// keeps `start` from being read at the end.
std::optional<int> start_to_review(const std::vector<cards::Flip>& history) {
  const auto start = std::ranges::find(history, "inprog", &cards::Flip::second);
  const auto review = std::find_if(start, history.end(), [](const cards::Flip& flip) {
    return flip.second == "totest" || flip.second == "done";
  });
  if (review == history.end()) return std::nullopt;
  return days_from(start->first, review->first);
}

/// Without the moves within a stage, as from one review to the next, which end no stay.
std::vector<cards::Flip> stays_of(const CardRecord& card) {
  std::vector<cards::Flip> stays = card.history;
  // Keeps the first move of each run, so "3 totest, 4 totest, 5 done" becomes one review stay of
  // two days, from the 3rd to the 5th.
  const auto repeated = std::ranges::unique(stays, {}, &cards::Flip::second);
  stays.erase(repeated.begin(), repeated.end());
  return stays;
}

void add_card(Measures& measures, const CardRecord& card, const std::string& section, const Date& today) {
  ++measures.now_there[card.bucket];
  const std::vector<cards::Flip> history = stays_of(card);
  // Each move ends the stay begun by the one before. Starting at 1 leaves out histories with no or
  // one move without subtracting from an unsigned size.
  for (std::size_t i = 1; i < history.size(); ++i) {
    measures.stays[history[i - 1].second].push_back(days_from(history[i - 1].first, history[i].first));
  }
  if (const auto days = start_to_review(history)) measures.start_to_review.push_back(*days);

  const bool under_way = card.bucket != "todo" && card.bucket != "done";
  // The current stay can be dated only if the last logged move led to the stage the card is in
  // now. Otherwise the card still counts under "Now there", but not as waiting.
  if (!under_way || history.empty() || history.back().second != card.bucket) return;
  const int days = days_from(history.back().first, today);
  // The unfinished stay also enters the stage's average and maximum, so these can change from day
  // to day without any move.
  measures.stays[card.bucket].push_back(days);
  measures.waiting.push_back({&card, &section, days});
}

// Must not get an empty list, which would divide zero by zero; the callers check first. Starting
// from 0.0 makes the sum a double.
double average(const Days& days) {
  return std::accumulate(days.begin(), days.end(), 0.0) / static_cast<double>(days.size());
}

// Sorts its own copy. For an odd size both positions are the same; for 2, 3, 7, 10 they are 1 and
// 2, giving (3 + 7) / 2 = 5. An empty list is not allowed, as the unsigned size would wrap around.
double median(Days days) {
  std::ranges::sort(days);
  return (days[(days.size() - 1) / 2] + days[days.size() / 2]) / 2.0;
}

// The singular is chosen from the rounded text, so 1.04 reads "1 day".
std::string days_text(double days) {
  const std::string figure = schedule::hfmt(round_to(days, 1));
  return figure + (figure == "1" ? " day" : " days");
}

std::string row(const common::Lines& cells) { return "\n| " + join(cells, " | ") + " |"; }

/// The hub's statuses of a stage; `usual` where they are called so.
std::string stage_name(const config::Config& cfg, std::string_view bucket, const char* usual) {
  std::vector<std::string> names;
  for (const config::StatusEntry& entry : cfg.stage_statuses(bucket)) names.push_back(entry.name);
  const std::string name = join(names, ", ");
  return folded(name) == folded(usual) ? usual : common::_md_cell(name);
}

std::string stages_table(const config::Config& cfg, Measures& measures) {
  std::string table = "| Stage | Stays | Average | Longest | Now there |\n|---|---:|---:|---:|---:|";
  bool any = false;
  for (const auto& [bucket, usual] : STAGES) {
    // Creates an empty entry for a stage without stays. References into a std::map stay valid
    // through later insertions.
    const Days& stays = measures.stays[bucket];
    const std::string name = stage_name(cfg, bucket, usual);
    if (name.empty()) continue;
    // Set only for stages that get a row. If none of them has a stay, the whole table gives way to
    // the message, even when cards are there now.
    any = any || !stays.empty();
    table += row({std::string(schedule::bucket_icon(bucket)) + " " + name, std::to_string(stays.size()),
                  stays.empty() ? "—" : days_text(average(stays)),
                  stays.empty() ? "—" : days_text(std::ranges::max(stays)),
                  std::to_string(measures.now_there[bucket])});
  }
  return any ? table : NO_MOVES;
}

std::string cycle_table(const Days& days) {
  if (days.empty()) return NO_MOVES;
  return "| Cards | Median | Average |\n|---|---|---|" +
         row({std::to_string(days.size()), days_text(median(days)), days_text(average(days))});
}

std::string waiting_table(const config::Config& cfg, Measures& measures) {
  auto& waiting = measures.waiting;
  if (waiting.empty()) {
    // Tells a hub whose cards have moved but are not waiting from one without any recorded stay.
    // All stages count here, not only those in STAGES.
    const bool moved =
        std::ranges::any_of(measures.stays, [](const auto& stage) { return !stage.second.empty(); });
    return moved ? NONE_WAITING : NO_MOVES;
  }
  // Sorting must come before the cut, so that the longest waits are the ones kept. Equal waits
  // stay in the order of the sections.
  std::ranges::stable_sort(waiting, std::greater(), &Waiting::days);
  waiting.resize(std::min(waiting.size(), MOST_WAITING));
  std::string table = "| Card | Section | Assignee | Stage | Waiting |\n|---|---|---|---|---:|";
  for (const auto& [card, section, days] : waiting) {
    table += row({common::_link(*card, cfg.cards),
                  common::_md_cell(cfg.section_title_or_display_name(*section)), common::assignee_cell(*card),
                  std::string(schedule::bucket_icon(card->bucket)), days_text(days)});
  }
  return table;
}

}  // namespace

std::string render_flow(const config::Config& cfg, const cards::Sections& sections) {
  // Read once, so that all open stays end on the same day.
  const Date today = cfg.today();
  Measures measures;
  for (const auto& [name, cards] : sections) {
    for (const CardRecord& card : cards) {
      // Cards with `node` set are left out of all three tables, including the counts of cards now
      // in a stage.
      if (!card.node) add_card(measures, card, name, today);
    }
  }
  return fill(PAGE, {{"gen_note", cfg.gen_note},
                     {"efficiency", common::is_checklist(cfg) ? "" : " · [⚡ Efficiency](efficiency.md)"},
                     {"stages", stages_table(cfg, measures)},
                     {"cycle", cycle_table(measures.start_to_review)},
                     {"waiting", waiting_table(cfg, measures)}});
}

}  // namespace tarnvel::flow
