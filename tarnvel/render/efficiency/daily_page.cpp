/*
 * Builds the day-by-day page: an introduction, the burndown, three chart cells, a data table and
 * the data for the charts. render_daily_efficiency tallies the work cards by developer and day,
 * turns the tally into a payload, adds the burndown series and fills the templates. The canvases
 * are left empty here, and the page names assets/daily-efficiency.js as the source of its charts.
 * Without a payload the page ends after a short notice.
 */
#include <functional>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/render/efficiency.h"
#include "tarnvel/render/efficiency/shared.h"

namespace tarnvel::efficiency {
namespace {

// The text starts and ends with line breaks, so it can follow gen_note directly and be followed by
// a section or by the notice.
constexpr char INTRODUCTION[] = R"(
# 📈 Daily efficiency — day by day, per developer

[⬅ Global dashboard](index.md) · [⚡ Efficiency totals & matrix](efficiency.md)

Three daily views of the same work — read together they catch what a single total hides: a 600%-efficiency day with one booked hour shows as a spike on the first chart and a dip on the other two. Each card counts on the day the dev finished it (**To Test** flip; To Test + Done cards), with its whole `spentHours` booked to that day. Weekdays with nothing finished show as **0** — visible idle time, by design.

)";

constexpr char NO_DATA[] = "_No finished cards yet — charts appear after the first card reaches To Test._\n";

// The section ends with its own horizontal rule, so it can be left out as a whole when there is no
// burndown model.
constexpr char BURNDOWN[] = R"(## 📉 Project burndown — total workload

{tiles}
{chart}
<small>Scope = Σ `estimateHours` over all cards (<b>{scope}</b>); a card retires its full estimate on its finish day. Dashed = projection at the recent pace (<b>{pace}h</b> of estimated work finished per workday, last {workdays} workdays — keep this pace and the line hits zero at the projected finish); ◆ = the deadline. The capacity-based forecast on the [global dashboard](index.md) uses planned capacity ({devs} devs × {hours}h) instead of observed pace.</small>

---

)";

// The closing div belongs to the grid that CHART_GRID opens. The blank line after it ends the HTML
// block, which lets the table be parsed as Markdown.
constexpr char CHARTS[] = R"({switch}
{grid}
{efficiency}
{tickets}
{hours}
</div>

{table}
{island}

<small>Generated from card frontmatter + Progress-log dates by <code>{generator}</code> · charts: <code>assets/daily-efficiency.js</code> (Chart.js, vendored).</small>
)";

// Charts stand side by side while each can have at least 420 pixels; on a narrower page they wrap.
constexpr char CHART_GRID[] = R"(<div style="display:grid;grid-template-columns:repeat(auto-fit,)"
                              R"(minmax(420px,1fr));gap:16px;margin:4px 0 12px 0">)";

constexpr char EFFICIENCY_CAPTION[] =
    "Estimated ÷ spent over the cards finished that day — dashed line = <b>100%</b> (exactly on estimate); "
    "gaps = days with no time-tracked finish.";
constexpr char TICKETS_CAPTION[] = "Cards that reached To Test/Done that day.";
constexpr char HOURS_CAPTION[] =
    "<code>spentHours</code> booked to the project that day — <b>hours consumption</b>, not wall-clock "
    "presence: a developer running several card sessions in parallel consumes more than one {hours}h "
    "dev-day. Dashed line = one <b>{hours}h</b> dev-day for scale.";

// The id takes the configured prefix, and the data-gran values tell the three buttons apart, since
// they share one style and have no handler in the markup.
constexpr char GRAN_BUTTONS[] =
    R"(<div id="{prefix}-gran" style="display:flex;gap:8px;align-items:center;margin:4px 0 16px 0">)"
    R"(<button data-gran="day" style="{style}">Day</button>)"
    R"(<button data-gran="week" style="{style}">Week</button>)"
    R"(<button data-gran="month" style="{style}">Month</button>)"
    R"(<span style="font-size:.75em;opacity:.65">week/month = averages per workday in the bucket, so the )"
    "y-axis keeps the same meaning · click a name in a legend to hide/show that developer</span></div>\n";
constexpr char GRAN_STYLE[] =
    "padding:6px 22px;border:1px solid rgba(128,128,128,.4);border-radius:8px;"
    "background:var(--md-code-bg-color);color:var(--md-typeset-color);cursor:pointer;font-weight:700";

std::string _gran_buttons(const Config& cfg) {
  return fill(GRAN_BUTTONS, {{"prefix", cfg.dom_prefix}, {"style", GRAN_STYLE}});
}

// Chart.js sizes a responsive canvas from its parent, so the height and the relative position are
// set on the div and not on the canvas.
std::string _chart_div(const std::string& canvas_id) {
  return R"(<div style="position:relative;height:330px;background:var(--md-code-bg-color);border-radius:10px;)"
         R"(padding:12px;margin:4px 0 10px 0"><canvas id=")" +
         canvas_id + "\"></canvas></div>\n";
}

std::string _chart_cell(const std::string& title, const std::string& canvas_id, const std::string& caption) {
  // The line break at the end of _chart_div is trimmed, which keeps the cell on a single line of
  // HTML.
  return R"(<div><div style="font-weight:700;font-size:1.1em;margin:2px 0 6px 0">)" + title + "</div>" +
         std::string(trim_right(_chart_div(canvas_id))) + "<small>" + caption + "</small></div>";
}

Lines _daily_table(const DailyTally& daily) {
  // Regroups the tally from developer and day to day and developer. std::greater puts the latest
  // day first, and names within a day are in ascending order. The keys are views of the names in
  // daily, which must stay alive while this map is used.
  std::map<Date, std::map<std::string_view, DayTally>, std::greater<>> newest_first;
  for (const auto& [name, days] : daily) {
    for (const auto& [day, tally] : days) newest_first[day][name] = tally;
  }
  // The question marks open a collapsible block, whose content must be indented by four spaces;
  // hence the prefix on each table line.
  Lines lines = {"??? note \"📋 Data table (active days, newest first)\"", "",
                 "    | Day | Developer | Finished | Hours booked | Est. worth | Day efficiency |",
                 "    |---|---|---:|---:|---:|---:|"};
  for (const auto& [day, developers] : newest_first) {
    const std::string shown_day = common::day_text(day, "%a %d %b %Y");
    for (const auto& [name, tally] : developers) {
      // Efficiency divides the estimate by rated(), so 6h estimated over 4h rated gives 150%. A
      // day without rated hours shows a dash, which also avoids a division by zero.
      lines.push_back("    | " + shown_day + " | " + name_cell(name) + " | " +
                      std::to_string(tally.finished) + " | " + schedule::hfmt(tally.spent) + "h | " +
                      common::hour_figure(tally.est) + " | " +
                      (tally.rated() > 0 ? fixed(100 * tally.est / tally.rated(), 0) + "%" : "—") + " |");
    }
  }
  // The empty last entry makes join end the final row with a line break.
  lines.emplace_back();
  return lines;
}

std::string burndown_section(const Config& cfg, const BurndownModel& b) {
  return fill(BURNDOWN, {{"tiles", _burndown_tiles(cfg, b)},
                         {"chart", _chart_div(cfg.dom_prefix + "-chart-burndown")},
                         {"scope", common::hour_figure(b.scope)},
                         {"pace", general(b.pace)},
                         {"workdays", std::to_string(b.winWd)},
                         {"devs", cfg.team_devs.text},
                         {"hours", cfg.hours_per_dev_day.text}});
}

Value chart_data(const BurndownModel& b) {
  // Days without a value are written as null and not dropped, so both series keep the length of
  // the labels and deadlineIdx points at the right day.
  const auto series = [](const std::vector<std::optional<double>>& hours) {
    List list;
    for (const auto& day : hours) list.push_back(or_null(day));
    return list;
  };
  return Map{{"labels", b.labels},
             {"actual", series(b.actual)},
             {"projected", series(b.projected)},
             {"deadlineIdx", or_null(b.deadlineIdx)}};
}

}  // namespace

std::string render_daily_efficiency(const Config& cfg, const cards::Sections& sections) {
  // The tally and the burndown start from the same list of cards.
  const Cards all = work_cards(sections);
  const DailyTally daily = _user_daily(all);
  std::optional<Map> payload = _daily_payload(cfg, daily);
  // This return comes before the burndown is computed, so a page without a daily payload shows no
  // burndown either.
  if (!payload) return cfg.gen_note + INTRODUCTION + NO_DATA;

  const auto burndown = _burndown(cfg, all);
  // The key is set even without a model, with a null value, while the section itself is left out
  // below. It must be set before the payload is written into the data island.
  payload->set("burndown", burndown ? chart_data(*burndown) : Value());
  // Start of the canvas ids for the three daily charts; burndown_section builds its own id in the
  // same pattern.
  const std::string chart = cfg.dom_prefix + "-chart-";
  // Filled separately because the same placeholder means two things: here the length of a dev-day,
  // in CHARTS the whole cell of the hours chart.
  const std::string hours_caption = fill(HOURS_CAPTION, {{"hours", cfg.hours_per_dev_day.text}});
  // The generator label is escaped because it is placed inside an HTML code element.
  return cfg.gen_note + INTRODUCTION + (burndown ? burndown_section(cfg, *burndown) : "") +
         fill(CHARTS,
              {{"switch", _gran_buttons(cfg)},
               {"grid", CHART_GRID},
               {"efficiency", _chart_cell("⚡ Efficiency per day", chart + "eff", EFFICIENCY_CAPTION)},
               {"tickets", _chart_cell("📦 Tickets finished per day", chart + "tickets", TICKETS_CAPTION)},
               {"hours", _chart_cell("⏱ Total hours per day", chart + "hours", hours_caption)},
               {"table", join(_daily_table(daily), "\n")},
               {"island", data_island(cfg, "-daily-data", *payload)},
               {"generator", escape_markup(cfg.generator_label)}});
}

}  // namespace tarnvel::efficiency
