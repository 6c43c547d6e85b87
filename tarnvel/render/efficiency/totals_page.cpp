/*
 * Renders the page of overall efficiency: the developer matrix, closed cards grouped by developer
 * and by section, and the cards still running. render_efficiency selects the cards once and hands
 * them to the parts, each of which returns finished Markdown or HTML for a placeholder in PAGE.
 * Both grouped tables take the same path, _eff_groups, _eff_rows and totals_table, and differ only
 * in the key function.
 */
#include <algorithm>
#include <functional>
#include <unordered_map>

#include "tarnvel/base/text.h"
#include "tarnvel/render/efficiency.h"
#include "tarnvel/render/efficiency/shared.h"

namespace tarnvel::efficiency {
namespace {

using cards::CardRecord;
using schedule::hfmt;

// The matrix text ends with a newline of its own, so the heading right below its placeholder still
// gets a blank line before it.
constexpr char PAGE[] = R"({gen_note}
# ⚡ Efficiency — estimated vs actually spent

[⬅ Global dashboard](index.md) · [📈 Daily efficiency — day-by-day graphs](daily-efficiency.md)

**Efficiency = estimated ÷ spent** (from card frontmatter `estimateHours` / `spentHours`): **100%** = exactly on estimate, **>100%** = faster than estimated, **<100%** = slower. `spentHours` accumulates only real working stints (maintained by `/implement-card` at every progress sync), so idle desk-time never counts.

{matrix}
## Per developer (Done cards)

{developers}

## Per section (Done cards)

{sections}

## Running now (cards with time booked, not yet Done)

{running}

<small>Generated from card frontmatter · deadline model: {devs} devs × {hours}h/day · rebuilt at every push/serve.</small>
)";

/// The totals of some closed cards; the hours are those of the cards with booked time.
struct EffGroup {
  int n = 0;
  double est = 0, spent = 0;
  // These cards are included in `n` as well.
  int nodata = 0;
  double unrated = 0;  // hours on cards that nobody estimates
};
/// By name, in the order of their first cards.
using EffGroups = std::vector<std::pair<std::string, EffGroup>>;

// The key function decides what counts as one group: cards with equal keys are added together,
// even when they come from different sections.
EffGroups _eff_groups(const Cards& cards, const std::function<std::string(const CardRecord&)>& key_fn) {
  EffGroups groups;
  std::unordered_map<std::string, std::size_t> places;
  for (const CardRecord* card : cards) {
    const auto [place, added] = places.try_emplace(key_fn(*card), groups.size());
    if (added) groups.push_back({place->first, {}});
    EffGroup& group = groups[place->second].second;
    ++group.n;
    // Each card takes exactly one branch. Estimates and spent hours are therefore summed over the
    // same cards, which the ratio of the two relies on.
    if (card->spent <= 0) {
      ++group.nodata;
    } else if (common::is_rated(*card)) {
      group.est += card->est;
      group.spent += card->spent;
    } else {
      group.unrated += card->spent;
    }
  }
  return groups;
}

Lines _eff_rows(EffGroups groups) {
  // Groups without rated hours count as 0 instead of dividing by zero, and so come last. The
  // stable sort keeps equal groups in the order of their first cards.
  std::ranges::stable_sort(groups, std::greater(), [](const auto& named) {
    return named.second.spent > 0 ? named.second.est / named.second.spent : 0;
  });
  Lines rows;
  for (const auto& [name, group] : groups) {
    const std::string note = group.nodata > 0 ? " ⚠ " + std::to_string(group.nodata) + " without time" : "";
    // Each alternative fills two columns and brings the "|" between them. Rated hours take
    // precedence: a group with 3h rated and 2h unrated shows only the 3h, and the unrated ones
    // appear only when there are no others.
    const std::string figures = group.spent > 0 ? common::hour_figure(group.est) + " / " +
                                                      common::hour_figure(group.spent) + " | " +
                                                      common::bar_cell(100 * group.est / group.spent)
                                : group.unrated > 0 ? "— / " + common::hour_figure(group.unrated) + " | —"
                                                    : "— | _no time data yet_";
    // The name is escaped here, when written, so grouping works on the raw key.
    rows.push_back("| **" + name_cell(name) + "** | " + std::to_string(group.n) + note + " | " + figures +
                   " |");
  }
  return rows;
}

std::string totals_table(const std::string& first_column, const Lines& rows) {
  if (rows.empty()) return "_No Done cards yet._";
  return "| " + first_column + " | Done cards | Est / Spent | Efficiency |\n|---|---|---|---|\n" +
         join(rows, "\n");
}

/// Those that have used most of their estimate come first.
std::string running_table(const Config& cfg, Cards cards) {
  // Works on its own copy of the pointer list, so the caller's selection is unchanged. Cards in
  // review stay in, since only To Do and Done are removed.
  std::erase_if(cards, [](const CardRecord* card) {
    return card->bucket == "todo" || card->bucket == "done" || card->spent <= 0;
  });
  if (cards.empty()) return "_none_";
  // Cards without a usable estimate count as 0 and end up below the rated ones, in their original
  // order.
  std::ranges::stable_sort(cards, std::greater(), [](const CardRecord* card) {
    return common::is_rated(*card) ? card->spent / card->est : 0;
  });
  std::string table = "| Card | Assignee | Spent / Est | Status |\n|---|---|---|---|";
  for (const CardRecord* card : cards) {
    table += "\n| " + common::_link(*card, cfg.cards) + " | " +
             (card->assignee.empty() ? "—" : name_cell(card->assignee)) + " | " + hfmt(card->spent) + "h / " +
             (common::is_rated(*card) ? hfmt(card->est) + "h" : "—") + " | " +
             std::string(schedule::bucket_icon(card->bucket)) + " " + std::to_string(card->progress) + "% |";
  }
  return table;
}

}  // namespace

std::string render_efficiency(const Config& cfg, const cards::Sections& sections) {
  // Keyed by address, because title_of gets only the card and needs the title of its section. This
  // works because work_cards returns pointers to these same records; with copies, `at` would
  // throw.
  std::unordered_map<const CardRecord*, std::string> titles;
  for (const auto& [name, cards] : sections) {
    for (const CardRecord& card : cards) titles[&card] = cfg.section_title_or_name(name);
  }
  const auto title_of = [&](const CardRecord& card) { return titles.at(&card); };
  const Cards all = work_cards(sections);
  // The matrix gets the full list, as finish_day also accepts cards in review, while the grouped
  // tables take only closed ones. The same developer can thus have 3 finished cards above and 2
  // Done cards below.
  Cards done = all;
  std::erase_if(done, [](const CardRecord* card) { return card->bucket != "done"; });
  return fill(PAGE, {{"gen_note", cfg.gen_note},
                     {"matrix", join(matrix_block(cfg, _user_daily(all)), "\n")},
                     {"developers", totals_table("Who", _eff_rows(_eff_groups(done, developer_of)))},
                     {"sections", totals_table("Section", _eff_rows(_eff_groups(done, title_of)))},
                     {"running", running_table(cfg, all)},
                     {"devs", cfg.team_devs.text},
                     {"hours", cfg.hours_per_dev_day.text}});
}

}  // namespace tarnvel::efficiency
