/*
 * Renders the schedule block of a dashboard: a heading, a row of tiles, one sentence and a small
 * note, in Markdown with inline HTML. schedule_block chooses among four forms by asking whether
 * the project is a checklist and whether a deadline exists. The checklist forms count cards as
 * steps and meet in steps_block; the other two work in hours from a Forecast and meet in
 * hours_block. Both paths end in block, which fills the common template.
 */
#include <cmath>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/render/dashboards.h"

namespace tarnvel::dashboards {
namespace {

using common::day_text;
using common::hour_figure;
using common::tile;
using config::Config;
using schedule::Forecast;
using schedule::Stats;

// The names in braces are the keys that block hands to fill, so rename them in both places. The
// blank line after the div ends the HTML block; without it the Markdown in the sentence, such as
// its bold figures, would not be parsed.
constexpr char BLOCK[] = R"(## 📅 Schedule — {deadline}

<div style="display:flex;gap:10px;flex-wrap:wrap;margin-bottom:10px">{tiles}</div>

{sentence}

<small>{note} Recomputed at every build ({today}).</small>
)";

constexpr char HOURS_NOTE[] =
    "Total project estimate: {hours} across {total} cards. Remaining = Σ estimateHours × (1 − progress).";
constexpr char CHECKLIST_NOTE[] =
    "Checklist mission (<code>scheduling: none</code>): progress counts steps, not hours.";

// No separator stands before the ending and warning placeholders, so a non-empty value must bring
// its own leading punctuation or space.
constexpr char HOURS_SENTENCE[] =
    "**{status}** — at {devs} devs × {hours}h/day ({capacity} card-hours/workday), the remaining **{left}** "
    "≈ **{needed}** working days; forecast finish **{finish}**{ending}{warning}";
constexpr char STEPS_SENTENCE[] = "**{done} of {total} steps closed** — {open} open step(s){ending}";
constexpr char WHERE_TO_SET[] = "from the board (Set deadline) or under `schedule:` in tarnvel.yml.";

std::string block(const Config& cfg, const std::string& tiles, const std::string& sentence,
                  const std::string& note) {
  return fill(BLOCK, {{"deadline", cfg.deadline ? "deadline " + day_text(*cfg.deadline) : "no deadline set"},
                      {"tiles", tiles},
                      {"sentence", sentence},
                      {"note", note},
                      {"today", day_text(cfg.today())}});
}

/// What the two forms of a checklist share; `ending` closes the sentence.
std::string steps_block(const Config& cfg, const Stats& s, const Value& pace, const Value& days_avail,
                        const std::string& ending) {
  const std::string done = std::to_string(s.done), total = std::to_string(s.total);
  const std::string open = std::to_string(s.total - s.done);
  // pace and days_avail arrive as Value because a caller may pass a number or a dash.
  return block(cfg,
               tile(open, "Steps open", common::PLAIN) + tile(pace, "Steps/workday to finish", common::BLUE) +
                   tile(days_avail, "Workdays left", common::VIOLET) +
                   tile(done + "/" + total, "Steps closed", common::GREEN),
               fill(STEPS_SENTENCE, {{"done", done}, {"total", total}, {"open", open}, {"ending", ending}}),
               CHECKLIST_NOTE);
}

/// What the two forms with hours share; `status` opens the sentence and `ending` closes it.
std::string hours_block(const Config& cfg, const Stats& s, const Forecast& sch, const std::string& last_tiles,
                        const std::string& status, const std::string& ending) {
  const std::string left = hour_figure(s.est_left), needed = fixed(sch.days_needed, 1);
  // Empty when no card lacks an estimate. Otherwise it starts with its own separator, since it
  // follows the ending directly.
  const std::string warning = s.unestimated == 0 ? ""
                                                 : " · ⚠ " + std::to_string(s.unestimated) +
                                                       " card(s) still lack `estimateHours` (fallback used)";
  // The first two tiles are common to both forms; last_tiles brings the ones that depend on the
  // deadline.
  return block(cfg,
               tile(left, "Work remaining", common::PLAIN) +
                   tile(needed, "Days needed (" + cfg.team_devs.text + " devs)", common::BLUE) + last_tiles,
               fill(HOURS_SENTENCE, {{"status", status},
                                     {"devs", cfg.team_devs.text},
                                     {"hours", cfg.hours_per_dev_day.text},
                                     {"capacity", general(cfg.capacity_per_day)},
                                     {"left", left},
                                     {"needed", needed},
                                     {"finish", day_text(sch.finish)},
                                     {"ending", ending},
                                     {"warning", warning}}),
               fill(HOURS_NOTE, {{"hours", hour_figure(s.est_total)}, {"total", std::to_string(s.total)}}));
}

std::string _schedule_block_counts_no_deadline(const Config& cfg, const Stats& s) {
  return steps_block(cfg, s, "—", "—", std::string("; **no deadline set** — set it ") + WHERE_TO_SET);
}

std::string _schedule_block_counts(const Config& cfg, const Stats& s) {
  // This branch must come first, because the code below dereferences the deadline.
  if (!cfg.deadline) return _schedule_block_counts_no_deadline(cfg, s);
  const int open_cards = s.total - s.done;
  const int days_avail = schedule::workdays_between(cfg.today(), *cfg.deadline, cfg.holidays);
  // With zero workdays left there is nothing to divide by, so the pace becomes a dash. The cast
  // prevents integer division: 6 open steps over 4 workdays give 1.5, not 1.
  const std::string pace = days_avail != 0 ? fixed(static_cast<double>(open_cards) / days_avail, 1) : "—";
  // The sentence names a pace only when there are both workdays and open steps; otherwise it stops
  // after the workday count.
  return steps_block(
      cfg, s, pace, days_avail,
      ", " + std::to_string(days_avail) + " workdays to the deadline" +
          (days_avail != 0 && open_cards != 0 ? " ≈ **" + pace + " steps/workday** to finish on time."
                                              : "."));
}

std::string _schedule_block_no_deadline(const Config& cfg, const Stats& s, const Forecast& sch) {
  // The work remaining, days needed and finish date need no deadline and still come from the
  // forecast; only the two deadline tiles turn into dashes.
  return hours_block(cfg, s, sch,
                     tile("—", "Workdays left", common::VIOLET) + tile("—", "no deadline set", common::GREY),
                     "No deadline set", std::string(". Set the deadline ") + WHERE_TO_SET);
}

}  // namespace

std::string schedule_block(const Config& cfg, const Stats& s) {
  if (common::is_checklist(cfg)) return _schedule_block_counts(cfg, s);
  const Forecast sch = schedule::schedule_of(cfg, s.est_left);
  // An empty delta selects the form without a deadline. The code below dereferences cfg.deadline
  // with no test of its own, so it relies on schedule_of setting delta only when there is a
  // deadline.
  if (!sch.delta) return _schedule_block_no_deadline(cfg, s, sch);

  // Finishing exactly on time counts as ahead, so a delta of 0 shows a green "0d".
  const bool ahead = *sch.delta >= 0;
  // The sign is dropped here because the words carry it: a delta of -3 reads "3d" on the BEHIND
  // tile and "BEHIND by 3 days" in the sentence.
  const std::string days = fixed(std::abs(*sch.delta), 0);
  return hours_block(cfg, s, sch,
                     tile(sch.days_avail, "Workdays left", common::VIOLET) +
                         tile(days + "d", ahead ? "ahead" : "BEHIND", ahead ? common::GREEN : common::RED),
                     (ahead ? "🟢 AHEAD by " : "🔴 BEHIND by ") + days + " days",
                     " vs deadline **" + day_text(*cfg.deadline) + "** (" + std::to_string(sch.days_avail) +
                         " workdays available).");
}

}  // namespace tarnvel::dashboards
