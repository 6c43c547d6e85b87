/*
 * Compares the generated pages with their expected markdown, down to rounding and escaping. Cards
 * come from `record` and the hub from `page_config`, and each test alters its own copy of that
 * config. The section page, the schedule block and the global page are checked both in hours and,
 * with `scheduling` set to "none", in steps. The expected dates rest on a fixed today, 05 Mar
 * 2025.
 */
#include "tarnvel/render/dashboards.h"

#include <gmock/gmock.h>

#include "tarnvel/render/records_fixture.h"
#include "tests/support/folder.h"

namespace tarnvel::dashboards {
namespace {

using namespace tarnvel::testing;
using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

TEST(Lanes, SortTheCardsByStage) {
  // F is Done, but its grounding is functional, so it waits in the functional lane and not in the
  // done one. G is a story with the same grounding and turns up in no lane. N, P and R have no
  // estimate and show the fallback of 4h, while the story S and the release note show none at all.
  const std::vector<cards::CardRecord> cards = {
      record("key: D, status: Done, task: Closed, estimateHours: 2.5"),
      record("key: N, task: Open, dependsOn: [D], story: A story with a very long name"),
      record("key: S, type: story, task: Node"),
      record("key: G, type: story, grounding: functional"),
      record("key: F, status: Done, grounding: functional, task: Wish"),
      record("key: P, status: In Progress, progress: 25, assignee: ana"),
      record("key: R, status: Revise, task: a|b"),
      record("key: REL-1, status: Revise, type: release-note, task: Note")};
  // The buckets serve the sign of N's dependency; P and R are missing from them and still reach
  // their lanes by their own status. No lane is printed for the stage to test, where no card is.
  // The story's name is cut to 24 characters, the mark included. The legend follows the table that
  // has the dependency column.
  EXPECT_EQ(three_lists(common::cards_of(cards), fs::absolute("/hub/cards/a"), {{"D", "done"}}),
            R"md(???+ info "🔨 In progress (1)"

    | Card | Story | Assignee | Est | Progress |
    |---|---|---|---|---|
    | [P](p.md) |  | ana | ≈4h | `██░░░░░░░░` **25%** |

???+ abstract "📝 Functional — awaiting technical grounding (1)"

    | Card | Story | Functional intent |
    |---|---|---|
    | [F](f.md "Wish") |  | Wish |

???+ danger "🔁 Revise — sent back by the manager (2)"

    | Card | Story | Assignee | Est | Task |
    |---|---|---|---|---|
    | [R](r.md "a&#124;b") |  | — | ≈4h | a\|b |
    | [REL-1](rel-1.md "Note") |  | — | — | Note |

??? note "⬜ Not started (2)"

    | Card | Story | Assignee | Est | Task | Depends on |
    |---|---|---|---|---|---|
    | [N](n.md "Open") | A story with a very lon… | — | ≈4h | Open | 🟢 ✅ D |
    | [S](s.md "Node") |  | — | — | Node | — |

<small>Depends on: ✅ done · 🔨 in progress · 🧪 to test · 🔁 revise · ⬜ not started · 🟢 = all dependencies Done → card is startable now. Est = total hours (AI + developer check); ≈ = fallback estimate.</small>

??? success "✅ Done (1)"

    | Card | Story | Assignee | Est | Task |
    |---|---|---|---|---|
    | [D](d.md "Closed") |  | — | 2.5h | Closed |
)md");
}

TEST(Lanes, AreNamedAfterTheHubsOwnStatuses) {
  config::Config cfg = page_config();
  EXPECT_EQ(_lane_titles(&cfg).at("totest"), "🧪 To test — manager review queue");
  // Both names lie in the bucket `inprog`, so they share one lane and are joined in the order of
  // the table.
  cfg.statuses = cfg.status_table = {{"Doing", "inprog", 10, {}, {}}, {"Polishing", "inprog", 80, {}, {}}};
  EXPECT_EQ(_lane_titles(&cfg).at("inprog"), "🔨 Doing / Polishing");
  // A stage for which the hub declares no status keeps its entry, with the sign and no name.
  // Without the entry `at` would throw.
  EXPECT_EQ(_lane_titles(&cfg).at("done"), "✅ ");
}

TEST(Lists, ExplainTheirSignsAlikeInEveryHub) {
  config::Config cfg = page_config();
  cfg.scheduling = "none";
  cfg.hierarchy = {{"season", "Season"}, {"occasion", "Occasion"}};
  cfg.statuses = cfg.status_table = {{"To Do", "todo", 0, {}, {}},
                                     {"Tasting", "totest", 70, {}, {}},
                                     {"Chef's tasting", "totest", 90, {}, {}},
                                     {"On the shelf", "done", 100, {}, {}}};
  // With no cards at all, a table head and the legend are still written. The legend keeps the
  // built-in stage names although the hub has its own, the column is still "Story" in spite of the
  // hierarchy, and the sentence on estimates is left out.
  EXPECT_THAT(
      three_lists({}, {}, {}, {}, &cfg),
      AllOf(HasSubstr(
                "<small>Depends on: ✅ done · 🔨 in progress · 🧪 to test · 🔁 revise · ⬜ not "
                "started · "
                "🟢 = all dependencies Done → card is startable now.</small>\n"),
            HasSubstr("| Card | Story |")));
}

TEST(SectionPage, TellsTheEffortInHoursOrSteps) {
  // The third card has no estimate and counts 4h, so the total is 6 + 6 + 4 = 16h, and 10h remain
  // without the done card. At 8h a day that is 1.25, shown as 1.2.
  const std::vector<cards::CardRecord> cards = {record("status: Done, estimateHours: 6, spentHours: 2.5"),
                                                record("estimateHours: 6"), record("")};
  config::Config cfg = page_config();
  EXPECT_THAT(render_section(cfg, "back-end", cards, {}), StartsWith(cfg.gen_note + R"(
# 📊 Back End — Progress

[⬅ Global dashboard](../index.md) · [🗺 Roadmap](../roadmap.md)

**Progress** `███░░░░░░░` **37%** · 3 card(s): ⬜ 2 · 🔨 0 · 🧪 0 · 🔁 0 · ✅ 1

<small>⏱ Estimated: <b>16h</b> total · <b>10h</b> remaining ≈ <b>1.2</b> dev-days (8h/day) · ⚠ 1 card(s) without estimateHours</small>

???+ info)"));

  // The same cards now weigh alike: one of three closed is 33%. The hours spent still have their
  // column.
  cfg.scheduling = "none";
  EXPECT_THAT(render_section(cfg, "a", cards, {}),
              AllOf(HasSubstr("**33%** · 3 step(s)"),
                    HasSubstr("<small>📋 <b>1</b> of <b>3</b> steps closed · <b>2</b> open</small>\n"),
                    HasSubstr("| Assignee | Spent | Task |"), HasSubstr("| — | 2.5h |"),
                    Not(HasSubstr("fallback estimate"))));
}

TEST(ScheduleBlock, HasAFormForEachKindOfHub) {
  // Today counts as a workday, so three are left up to 07 Mar. 4h need 0.5 of them, and the margin
  // of 2.5 shows as 2 days. 27.2h need 3.4, and the lack of 0.4 shows as 0 days but is still
  // BEHIND. Up to 11 Mar, a holiday, there are 4 workdays: 3 steps / 4 = 0.75, shown as 0.8. With
  // no workdays left, the rate is a dash.
  const struct {
    const char *scheduling, *deadline;
    double hours;
    const char *tiles, *sentence;
  } cases[] = {
      {"time", "2025-03-07", 4, "4h|Work remaining|0.5|Days needed (1 devs)|3|Workdays left|2d|ahead|",
       "**🟢 AHEAD by 2 days** — at 1 devs × 8h/day (8 card-hours/workday), the remaining **4h** ≈ "
       "**0.5** "
       "working days; forecast finish **05 Mar 2025** vs deadline **07 Mar 2025** (3 workdays available)."},
      {"None", "2025-03-07", 27.2, "|3.4|Days needed (1 devs)|3|Workdays left|0d|BEHIND|",
       "**🔴 BEHIND by 0 days** — at 1 devs × 8h/day (8 card-hours/workday), the remaining **27.2h** ≈ "
       "**3.4** "
       "working days; forecast finish **10 Mar 2025** vs deadline **07 Mar 2025** (3 workdays available)."},
      {"time", "", 2, "|0.2|Days needed (1 devs)|—|Workdays left|—|no deadline set|",
       "**No deadline set** — at 1 devs × 8h/day (8 card-hours/workday), the remaining **2h** ≈ **0.2** "
       "working days; forecast finish **05 Mar 2025**. Set the deadline from the board (Set deadline) or "
       "under `schedule:` in tarnvel.yml."},
      {"none", "2025-03-11", 0, "3|Steps open|0.8|Steps/workday to finish|4|Workdays left|2/5|Steps closed|",
       "**2 of 5 steps closed** — 3 open step(s), 4 workdays to the deadline ≈ **0.8 steps/workday** to "
       "finish on time."},
      {"none", "2025-03-01", 0, "|—|Steps/workday to finish|0|Workdays left|",
       "**2 of 5 steps closed** — 3 open step(s), 0 workdays to the deadline."},
      {"none", "", 0, "|—|Steps/workday to finish|—|Workdays left|",
       "**2 of 5 steps closed** — 3 open step(s); **no deadline set** — set it from the board (Set deadline) "
       "or under `schedule:` in tarnvel.yml."},
  };
  for (const auto& c : cases) {
    config::Config cfg = page_config();
    cfg.scheduling = c.scheduling;
    // The empty text of some cases stands for a hub without a deadline.
    cfg.deadline = parse_date(c.deadline);
    cfg.holidays = {day("2025-03-11")};
    const std::string block = schedule_block(cfg, {.total = 5, .done = 2, .est_left = c.hours});
    const auto lines = lines_lf(block);
    // Ends the test if the layout has changed, as the reads of `lines[2]` and `lines[4]` need
    // those lines to exist.
    ASSERT_EQ(lines.size(), 8U);
    // Each run of tags becomes one bar, so a case holds the text of the tiles and none of their
    // styling.
    EXPECT_THAT(Pattern("(<[^>]*>)+").replace(lines[2], [](const auto&) { return "|"; }), HasSubstr(c.tiles));
    EXPECT_EQ(lines[4], c.sentence);
  }
  EXPECT_THAT(schedule_block(page_config(), {.total = 2, .est_total = 8.25, .unestimated = 2}),
              EndsWith(" · ⚠ 2 card(s) still lack `estimateHours` (fallback used)\n\n<small>Total project "
                       "estimate: 8.2h across 2 cards. Remaining = Σ estimateHours × (1 − progress). "
                       "Recomputed at every build (05 Mar 2025).</small>\n"));
}

TEST(GlobalPage, KeepsOddTitlesAndEqualKeysApart) {
  const Folder hub;
  // An empty file is enough, as its presence alone brings the tracker link. `back-end` has no such
  // file and gets no link.
  hub.write("a b/_progress.md", "");
  config::Config cfg = page_config();
  cfg.cards = hub.path();
  cfg.global_title = "<R&D>";
  cfg.section_titles["a b"] = "x|y]";
  // No card is given a key of its own, yet each must be listed under its own section; `SectionMap`
  // goes by the record's address for this. In the first section 4h of 16h are done, hence 25%.
  cards::Sections sections = {{"a b", {record("status: Done, task: one"), record("estimateHours: 12")}},
                              {"back-end", {record("status: Done, task: two")}}};
  const std::string page = render_global(cfg, sections, {});
  EXPECT_THAT(page, HasSubstr("\n# 📊 &lt;R&amp;D&gt;\n"));
  EXPECT_THAT(page, HasSubstr(R"(| ✅ | Est. left | Progress | |
|---|---:|---:|---:|---:|---:|---:|---:|---|---|
| **[x\|y\]](a%20b/_dashboard.md)** | 2 | 1 | 0 | 0 | 0 | 1 | 12h | `██░░░░░░░░` **25%** | [📊 dashboard](a%20b/_dashboard.md) · [📝 tracker](a%20b/_progress.md) |
| **[Back End](back-end/_dashboard.md)** | 1 | 0 | 0 | 0 | 0 | 1 | 0h | `██████████` **100%** | [📊 dashboard](back-end/_dashboard.md) |

<small>⬜)"));
  EXPECT_THAT(page, HasSubstr(R"() | x\|y\] |  | — | ≈4h | one |)"));
  EXPECT_THAT(page, HasSubstr(") | Back End |  | — | ≈4h | two |\n\n---\n\n<small>New here?"));

  // In steps, one of two closed is 50%, where the hours gave 25%.
  cfg.scheduling = "none";
  EXPECT_THAT(render_global(cfg, sections, {}), AllOf(HasSubstr("merge rules.\n"), HasSubstr("| ✅ | Open |"),
                                                      HasSubstr("| 1 | `█████░░░░░` **50%**")));
  // Without sections the table ends after its head, and the legend still follows.
  EXPECT_THAT(render_global(cfg, {}, {}),
              AllOf(HasSubstr("---|\n\n<small>⬜"), HasSubstr("| Card | Story |")));
}

}  // namespace
}  // namespace tarnvel::dashboards
