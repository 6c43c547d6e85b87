/*
 * Renders a page's cards as a sequence of tables, one for each stage plus one for functional
 * cards. three_lists sorts the cards into rows by bucket, Rows turns a card into a table line, and
 * _lane_titles supplies the headings. Header cells and row cells are built in different places, so
 * the columns named in three_lists must match in number and order what Rows writes for that
 * bucket.
 */
#include "tarnvel/base/text.h"
#include "tarnvel/render/dashboards.h"

namespace tarnvel::dashboards {
namespace {

using cards::CardRecord;
using common::_md_cell;
using common::Lines;

struct Stage {
  const char* bucket;
  const char* name;  // unless the hub has its own
  // Added after the built-in name and after the hub's own names alike, so it brings its own
  // leading space.
  const char* remark;
};
// The order here does not reach the page: _lane_titles stores the entries in a map, and
// three_lists fixes the order of the lanes.
constexpr Stage STAGES[] = {{"inprog", "In progress", ""},
                            {"totest", "To test", " — manager review queue"},
                            {"revise", "Revise", " — sent back by the manager"},
                            {"todo", "Not started", ""},
                            {"done", "Done", ""}};

constexpr char FUNCTIONAL_TITLE[] = "📝 Functional — awaiting technical grounding";
// The small element opened here is closed in three_lists, after the optional sentence about hours.
constexpr char LEGEND[] =
    "<small>Depends on: ✅ done · 🔨 in progress · 🧪 to test · 🔁 revise · ⬜ not started · "
    "🟢 = all dependencies Done → card is startable now.";
constexpr char HOURS_LEGEND[] = " Est = total hours (AI + developer check); ≈ = fallback estimate.";

/// The cells of one page's cards.
struct Rows {
  // Held by reference, like the two maps below, so a Rows must not outlive the arguments it was
  // built from.
  const fs::path& from_dir;
  const schedule::KeyBuckets& key_bucket;
  const SectionMap& with_section;
  bool checklist;

  std::string row(const CardRecord& card) const {
    return start(card) + common::assignee_cell(card) + " | " + effort_cell(card) + " | " + tail(card) + " |";
  }

  std::string func_row(const CardRecord& card) const { return start(card) + _md_cell(card.task) + " |"; }

  // An empty with_section means that the table has no Section column; start applies the same test,
  // which keeps header and rows aligned.
  Lines columns(const Lines& own) const {
    Lines all = with_section.empty() ? Lines{"Card", "Story"} : Lines{"Card", "Section", "Story"};
    all.insert(all.end(), own.begin(), own.end());
    return all;
  }

  std::string start(const CardRecord& card) const {
    std::string cells = "| " + common::_link(card, from_dir) + " | ";
    // The map is keyed by the card's address, so a card must reach this point by reference; a copy
    // would not be found.
    if (!with_section.empty()) cells += _md_cell(with_section.at(&card)) + " | ";
    return cells + _md_cell(card.story, 24) + " | ";
  }

  std::string effort_cell(const CardRecord& card) const {
    if (!checklist) return common::est_cell(card);
    return card.spent > 0 ? schedule::hfmt(card.spent) + "h" : "—";
  }

  std::string tail(const CardRecord& card) const {
    if (card.bucket == "inprog") return common::bar_cell(card.progress);
    if (card.bucket == "todo") return _md_cell(card.task) + " | " + common::deps_cell(card, key_bucket);
    return _md_cell(card.task);
  }
};

std::string counted(const std::string& title, const Lines& rows) {
  return title + " (" + std::to_string(rows.size()) + ")";
}

Lines status_names(const config::Config& cfg, std::string_view bucket) {
  Lines names;
  for (const config::StatusEntry& entry : cfg.stage_statuses(bucket)) names.push_back(entry.name);
  return names;
}

}  // namespace

std::map<std::string, std::string> _lane_titles(const config::Config* cfg) {
  std::map<std::string, std::string> titles;
  for (const Stage& stage : STAGES) {
    const bool own = cfg && !cfg->statuses.empty();
    // Several statuses may share one bucket; their names are then joined by a slash in a single
    // title.
    const Lines names = own ? status_names(*cfg, stage.bucket) : Lines{stage.name};
    titles[stage.bucket] =
        std::string(schedule::bucket_icon(stage.bucket)) + " " + join(names, " / ") + stage.remark;
  }
  return titles;
}

std::string three_lists(const common::Cards& cards, const fs::path& from_dir,
                        const schedule::KeyBuckets& key_bucket, const SectionMap& with_section,
                        const config::Config* cfg) {
  // cfg may be null: the cards are then treated as having hours, and the titles use the built-in
  // names.
  const Rows cells{from_dir, key_bucket, with_section, cfg && common::is_checklist(*cfg)};
  std::map<std::string, Lines> rows;
  Lines functional;
  for (const CardRecord* card : cards) {
    // Functional cards stay out of the stage lanes whatever their bucket is. Those that have a
    // node are not listed at all.
    if (card->grounding != "functional") {
      rows[card->bucket].push_back(cells.row(*card));
    } else if (!card->node) {
      functional.push_back(cells.func_row(*card));
    }
  }

  const auto titles = _lane_titles(cfg);
  const auto lane = [&](const std::string& bucket, std::string_view kind, Lines columns, bool expanded) {
    // These two columns go in front because row writes the assignee and effort cells before the
    // tail. The list is taken by value so that it can be extended here.
    columns.insert(columns.begin(), {"Assignee", cells.checklist ? "Spent" : "Est"});
    return common::list_block(counted(titles.at(bucket), rows[bucket]), kind, cells.columns(columns),
                              rows[bucket], expanded);
  };
  // The lanes for work in progress, not started and done appear even when empty, with a count of
  // 0. The functional, to test and revise blocks are added only when they have cards.
  Lines blocks = {lane("inprog", "info", {"Progress"}, true)};
  if (!functional.empty()) {
    blocks.push_back(common::list_block(counted(FUNCTIONAL_TITLE, functional), "abstract",
                                        cells.columns({"Functional intent"}), functional, true));
  }
  if (!rows["totest"].empty()) blocks.push_back(lane("totest", "warning", {"Task"}, true));
  if (!rows["revise"].empty()) blocks.push_back(lane("revise", "danger", {"Task"}, true));
  blocks.push_back(lane("todo", "note", {"Task", "Depends on"}, false));
  // The legend follows the not started lane, whose Depends on column uses its icons. A checklist
  // has no Est column, so the sentence about hours is dropped.
  blocks.push_back(std::string(LEGEND) + (cells.checklist ? "" : HOURS_LEGEND) + "</small>\n");
  blocks.push_back(lane("done", "success", {"Task"}, false));
  return join(blocks, "\n");
}

}  // namespace tarnvel::dashboards
