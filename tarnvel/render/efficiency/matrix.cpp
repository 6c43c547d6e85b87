/*
 * Turns a per-developer, per-day tally into the HTML block that compares developers: heading,
 * explanation, period buttons, table, JSON data and legend. matrix_block first asks _daily_payload
 * for the data, and an empty tally ends there with a short placeholder. Otherwise
 * _matrix_rows_html lets row() sum up each developer from the first finished day up to today,
 * while the same tally goes into the page as JSON for the script. The ids of the filter bar, table
 * and data element all begin with `dom_prefix`, so they have to change together.
 */
#include <algorithm>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/render/efficiency/shared.h"

namespace tarnvel::efficiency {

// One header for each cell of ROW, in the same order; a column added, moved or dropped here needs
// the same change there. A namespace-level const is local to its file by default, so it is the
// extern declaration in shared.h that lets other files link to this array.
const std::array<std::string_view, 10> MATRIX_HEADERS = {
    "Developer",     "Finished",    "Est / Spent",   "⚡ Efficiency",   "📅 Avg daily eff",
    "📦 Tickets/day", "⏱ Hours/day", "🔋 Utilization", "🎯 Delivery/day", "Days active"};

const char* const BTN_STYLE =
    "padding:6px 14px;border:1px solid rgba(128,128,128,.4);border-radius:8px;"
    "background:var(--md-code-bg-color);color:var(--md-typeset-color);cursor:pointer;font-weight:700";

namespace {

// The first text becomes the button's `data-range` value, the second its label; the buttons appear
// in this order.
constexpr std::pair<const char*, const char*> PERIODS[] = {{"1d", "Today"},       {"3d", "Last 3 days"},
                                                           {"week", "This week"}, {"month", "This month"},
                                                           {"all", "All time"},   {"custom", "Custom"}};

constexpr char HEADING[] = "## 🧮 Per developer — the full picture";

constexpr char EXPLANATION[] =
    "One number can lie: **600% efficiency** on a single 6h card done in 1h still means only **1 booked "
    "hour** that day (🔋 12.5% utilization → 🎯 75% delivery). Read the three factors together, **over the "
    "period selected below** (default: last 3 days). Per-day figures count Mon–Fri workdays inside the "
    "period, from the developer's first finished card — idle days count against the average. A card lands on "
    "the day the dev finished it (**To Test** flip; To Test + Done cards included), with its whole "
    "`spentHours` booked to that day; >8h/day = several card sessions run in parallel.";

constexpr char LEGEND[] =
    "<small>⚡ <b>Efficiency</b> = Σ estimated ÷ Σ spent — speed per ticket, blind to volume · 📅 <b>Avg "
    "daily eff</b> = mean of each active day's est÷spent · 📦/⏱ = finished tickets / booked hours per "
    "workday · 🔋 <b>Utilization</b> = booked hours ÷ {hours}h day (>100% = parallel sessions) · 🎯 "
    "<b>Delivery/day</b> = estimated-hours-worth finished per workday ÷ {hours}h <b>= Efficiency × "
    "Utilization</b> — the bottom line. Days active = days with ≥1 finish, of the period's workdays.</small>";

// The date inputs start hidden. The newline at the end adds to the one that joins the block's
// lines, which leaves a blank line between this bar and the table.
constexpr char FILTER_BAR[] =
    R"(<div id="{prefix}-matrix-filter" style="display:flex;flex-wrap:wrap;gap:6px;align-items:center;)"
    R"(margin:8px 0 10px 0">{buttons}<span id="{prefix}-matrix-custom" style="display:none">)"
    R"(<input type="date" data-mx="from" style="{field}"> → <input type="date" data-mx="to" style="{field}">)"
    R"(</span><span id="{prefix}-matrix-range" style="font-size:.75em;opacity:.65"></span></div>)"
    "\n";

constexpr char DATE_STYLE[] =
    "padding:5px 8px;border:1px solid rgba(128,128,128,.4);border-radius:6px;"
    "background:var(--md-default-bg-color);color:var(--md-typeset-color)";

constexpr char ROW[] =
    R"(<tr><td><b>{name}</b></td><td style="text-align:right">{finished}</td><td>{est} / {spent}</td>)"
    R"(<td>{efficiency}</td><td>{daily}</td><td style="text-align:right"><b>{tickets}</b></td>)"
    R"(<td style="text-align:right"><b>{hours}h</b></td><td>{utilization}</td><td>{delivery}</td>)"
    R"(<td>{active} of {workdays}</td></tr>)";

// Needs at least one day, since it reads `days.begin()`. _user_daily ensures that by adding a day
// for each developer it lists.
std::string row(const Config& cfg, const std::string& name, const std::map<Date, DayTally>& days,
                const Date& today) {
  DayTally sum;
  double day_efficiencies = 0;
  int rated_days = 0;
  for (const auto& [day, tally] : days) {
    sum.finished += tally.finished;
    sum.spent += tally.spent;
    sum.unrated += tally.unrated;
    sum.est += tally.est;
    if (tally.rated() > 0) {
      // The daily figure is a plain mean of the days' percentages, so a short day weighs as much
      // as a long one. With 6h estimated for 1h spent on one day and 1.26h for 2.52h on another,
      // it is (600 + 50) / 2 = 325%, while the totals give 206%. Days without rated hours are left
      // out, which also avoids dividing by zero.
      day_efficiencies += 100 * tally.est / tally.rated();
      ++rated_days;
    }
  }
  const int active = static_cast<int>(days.size());
  // Finishing cards at weekends can give more active days than workdays, and a first finish after
  // today leaves no workdays to count. Taking the larger number keeps "active of workdays"
  // sensible and the divisor above zero.
  const int workdays = std::max({schedule::workdays_between(days.begin()->first, today), active, 1});
  const double capacity = workdays * cfg.hours_per_dev_day;
  // Hours per day and utilization take all booked hours, while efficiency takes only those on
  // estimated cards. The cast for tickets per day prevents integer division, which would turn 1
  // card in 2 workdays into 0 instead of 0.5.
  return fill(ROW, {{"name", escape_markup(name)},
                    {"finished", std::to_string(sum.finished)},
                    {"est", common::hour_figure(sum.est)},
                    {"spent", common::hour_figure(sum.rated())},
                    {"efficiency", sum.rated() > 0 ? _pct_cell(100 * sum.est / sum.rated(), 70, 100) : "—"},
                    {"daily", rated_days > 0 ? _pct_cell(day_efficiencies / rated_days, 70, 100) : "—"},
                    {"tickets", fixed(static_cast<double>(sum.finished) / workdays, 1)},
                    {"hours", fixed(sum.spent / workdays, 1)},
                    {"utilization", _pct_cell(100 * sum.spent / capacity, 40, 75)},
                    {"delivery", _pct_cell(100 * sum.est / capacity, 60, 100)},
                    {"active", std::to_string(active)},
                    {"workdays", std::to_string(workdays)}});
}

// The rows are finished HTML and are joined as they are, so names must have been escaped before,
// as row() does.
std::string table(const Config& cfg, const Lines& rows) {
  std::string html = "<table id=\"" + cfg.dom_prefix + "-matrix-table\"><thead><tr>";
  for (const std::string_view header : MATRIX_HEADERS) html += "<th>" + std::string(header) + "</th>";
  return html + "</tr></thead><tbody>" + join(rows, "") + "</tbody></table>";
}

}  // namespace

// The colour is chosen before rounding, so 69.6 against a lower bound of 70 is red although it
// reads 70%.
std::string _pct_cell(double v, double lo, double hi) {
  const std::string colour = v >= hi ? common::GREEN : v >= lo ? common::ORANGE : common::RED;
  return "<span style=\"color:" + colour + ";font-weight:700\">" + fixed(v, 0) + "%</span>";
}

Lines _matrix_rows_html(const Config& cfg, const DailyTally& daily, std::optional<Date> today) {
  // Sorts the rows by name, whereas the tally is in order of first cards. The keys are views of
  // the names in `daily`, which outlives this map.
  std::map<std::string_view, std::string> by_name;
  const Date last = today.value_or(cfg.today());
  for (const auto& [name, days] : daily) by_name[name] = row(cfg, name, days, last);
  Lines rows;
  for (auto& [name, html] : by_name) rows.push_back(std::move(html));
  return rows;
}

std::string _matrix_filter_bar(const Config& cfg) {
  std::string buttons;
  for (const auto& [range, label] : PERIODS) {
    buttons += fill(R"(<button data-range="{range}" style="{style}">{label}</button>)",
                    {{"range", range}, {"style", BTN_STYLE}, {"label", label}});
  }
  return fill(FILTER_BAR, {{"prefix", cfg.dom_prefix}, {"buttons", buttons}, {"field", DATE_STYLE}});
}

Lines matrix_block(const Config& cfg, const DailyTally& daily) {
  const auto payload = _daily_payload(cfg, daily);
  if (!payload) return {HEADING, "", "_No finished cards yet._", ""};
  // The empty strings become blank lines once the caller joins the list with newlines. They keep
  // the HTML parts apart from the Markdown, and the last one ends the block with a newline.
  return {HEADING,
          "",
          EXPLANATION,
          "",
          _matrix_filter_bar(cfg),
          table(cfg, _matrix_rows_html(cfg, daily)),
          "",
          data_island(cfg, "-matrix-data", *payload),
          "",
          fill(LEGEND, {{"hours", cfg.hours_per_dev_day.text}}),
          ""};
}

}  // namespace tarnvel::efficiency
