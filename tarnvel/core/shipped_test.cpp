/*
 * Checks which finished cards are listed, in what order, and how they come out as JSON and as the
 * printed report. The tests with a hub write small card files into a folder, load a configuration
 * from it and hand that to `shipped`. Rows are mostly compared by their keys in sequence, so a
 * wrong order fails as well as a wrong choice.
 */
#include "tarnvel/core/shipped.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/json.h"
#include "tests/support/folder.h"

namespace tarnvel::shipped {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class Shipped : public ::testing::Test {
 protected:
  // Writes the configuration anew at each call, so a test may add cards before or after it. Only
  // `beta` has a title here; the report test shows another folder, `alpha`, under its own name.
  config::Config cfg() const {
    hub.write("tarnvel.yml", "project: {id: shop, name: Shop}\nsections: [{name: beta, title: Beta site}]\n");
    return config::load_config(hub.path());
  }
  std::string report(const Query& query) const {
    const Capture capture;
    print_shipped(cfg(), shipped(cfg(), query));
    return capture.text();
  }

  testing::Folder hub;
};

std::vector<std::string> keys(const std::vector<ShippedRow>& rows) {
  std::vector<std::string> keys;
  for (const ShippedRow& row : rows) keys.push_back(row.key);
  return keys;
}

Date day(std::string_view text) { return parse_date(text).value(); }

TEST(Lanes, of_an_option) {
  for (const char* all : {"", "all", " All "})
    EXPECT_THAT(lanes_of(all), ElementsAre("done", "totest")) << all;
  EXPECT_THAT(lanes_of(" Done "), ElementsAre("done"));
  EXPECT_THAT(lanes_of("todo"), ElementsAre("todo"));
}

TEST_F(Shipped, lists_the_window_in_order_and_undated_cards_apart) {
  // P-10 comes before P-9 on the same day since keys are compared as texts: `1` sorts before `9`.
  hub.write_card("a/1.md", "key: P-10, status: Done, finishedOn: 2025-03-02");
  hub.write_card("a/2.md", "key: P-9, status: Done, finishedOn: 2025-03-02");
  hub.write_card("a/3.md", "key: P-1, status: To Test, finishedOn: 2025-03-05");
  // One day before the window, as P-3 is one day after it; cards on 2025-03-02 and 2025-03-05
  // themselves are inside.
  hub.write_card("a/4.md", "key: P-2, status: Done, finishedOn: 2025-03-01");
  hub.write_card("a/5.md", "key: P-3, status: Done, finishedOn: 2025-03-06");
  hub.write_card("b/6.md", "key: P-5, status: Done");
  hub.write_card("b/7.md", "key: P-4, status: Done");
  hub.write_card("b/8.md", "key: P-6, status: In Progress, finishedOn: 2025-03-03");
  const Query window{.since = day("2025-03-02"), .until = day("2025-03-05")};
  const ShippedResult both = shipped(cfg(), window);
  EXPECT_THAT(keys(both.rows), ElementsAre("P-10", "P-9", "P-1"));
  // Sorted by key, though P-5 stands in the earlier file; the window does not drop them.
  EXPECT_THAT(keys(both.undated), ElementsAre("P-4", "P-5"));
  EXPECT_FALSE(both.released);

  EXPECT_THAT(keys(shipped(cfg(), {.lanes = {"todo", "totest"}}).rows), ElementsAre("P-1"));
  // Not one of the words is a lane, so both lanes apply instead of an empty result.
  EXPECT_THAT(shipped(cfg(), {.lanes = {"todo"}}).lanes, ElementsAre("done", "totest"));
  EXPECT_THAT(keys(shipped(cfg(), {.sections = {"b", "c"}}).undated), ElementsAre("P-4", "P-5"));
  EXPECT_THAT(keys(shipped(cfg(), {.sections = {"B"}}).undated), IsEmpty());
}

TEST_F(Shipped, picked_cards_are_listed_whatever_their_state) {
  hub.write_card("a/1.md", "key: P-1, status: To Do");
  hub.write_card("a/2.md", "key: P-2, status: Done, finishedOn: 2025-03-05");
  hub.write_card("a/3.md", "key: P-3, status: Done, finishedOn: 2025-03-05");
  hub.write_card("a/4.md", "key: S-1, type: story");
  hub.write_card("a/5.md", "key: N-1, type: release-note, status: Done");
  // Keys match without regard to case and outer blanks, and beat the window: P-2 finished years
  // after `until`. S-1 and N-1 stay out even when named, because of their types.
  const ShippedResult picked =
      shipped(cfg(), {.until = day("2020-01-01"), .keys = {" p-1 ", "", "P-2", "S-1", "N-1"}});
  EXPECT_THAT(keys(picked.rows), ElementsAre("P-2"));
  EXPECT_THAT(keys(picked.undated), ElementsAre("P-1"));
  // Blank keys count as none at all, so the lanes decide again and P-1, still to do, drops out.
  EXPECT_THAT(keys(shipped(cfg(), {.keys = {" "}}).rows), ElementsAre("P-2", "P-3"));
}

TEST_F(Shipped, released_cards_stand_apart_on_request) {
  hub.write_card("a/1.md", "key: P-1, status: Done, finishedOn: 2025-03-05, releasedIn: [v1]");
  hub.write_card("a/2.md", "key: P-2, status: Done, releasedIn: v1");
  hub.write_card("a/3.md", "key: P-3, status: Done, finishedOn: 2025-03-05, releasedIn: ['', ' ']");
  const ShippedResult result = shipped(cfg(), {.since = day("2025-03-05"), .exclude_released = true});
  EXPECT_THAT(keys(result.rows), ElementsAre("P-3"));
  EXPECT_THAT(keys(result.undated), IsEmpty());
  // P-2 has no finish date and stands before the dated P-1; by key alone it would come second.
  EXPECT_THAT(keys(result.released.value()), ElementsAre("P-2", "P-1"));
}

TEST_F(Shipped, json_of_a_row) {
  // Values of unexpected types: a number as summary becomes text, 0 as layer and a bare 3 as
  // releasedIn count as nothing, a single component becomes a list, and 1.10 keeps its last zero.
  hub.write_card(
      "beta/1.md",
      "key: P-1, task: Pay, status: Done, finishedOn: 2025-03-05, estimateHours: 2, summary: 42, layer: 0, "
      "components: api, entities: [' a ', '', 3], releasedIn: 3, documentedIn: [1.10]");
  const Value json = to_json(shipped(cfg(), {.since = day("2025-03-01"), .classify = true}));
  EXPECT_EQ(
      json_line(json),
      R"({"since": "2025-03-01", "until": null, "lanes": ["done", "totest"], "count": 1, "rows": [)"
      R"({"key": "P-1", "section": "beta", "section_title": "Beta site", "story": "", "task": "Pay", )"
      R"("status": "Done", "bucket": "done", "assignee": "", "est": 2.0, "spent": 0.0, "finish": "2025-03-05", )"
      R"("card": "cards/beta/1.md", "parent": "", "changeClass": "", "userFacing": "", "summary": "42", )"
      R"("layer": "", "epic": "", "components": ["api"], "entities": ["a", "3"], "releasedIn": [], )"
      R"("documentedIn": ["1.10"], "change_kind": "feature", "user_facing": "yes", "derived": true, )"
      R"("reason": "no change kind stored — feature assumed; user-facing assumed — a suggestion until someone )"
      R"(stores it."}], "undated": []})");
}

TEST_F(Shipped, report) {
  // The hours show the rounding: 2.25 is exact in binary and goes to the even 2.2, the sum 2.25 +
  // 1 + 1 = 4.25 to 4.2, while 0.35 is stored slightly below its value and gives 0.3. The summary
  // equals the task, so it is not printed again.
  hub.write_card("alpha/1.md",
                 "key: P-2, task: Log in, status: To Test, finishedOn: 2025-03-02, estimateHours: 2.25, "
                 "spentHours: 0.35, layer: web, assignee: ana, summary: Log in, components: [a, b]");
  hub.write_card("beta/2.md",
                 "key: P-1, status: Done, finishedOn: 2025-03-01, estimateHours: 1, summary: Words");
  hub.write_card("beta/3.md", "key: P-3, task: Late, status: Done, finishedOn: 2025-03-03, estimateHours: 1");
  hub.write_card("beta/4.md", "key: P-4, status: Done");
  EXPECT_EQ(report({.since = day("2025-01-01"), .until = day("2025-03-31")}),
            R"(== SHIPPED — Shop · window 2025-01-01 → 2025-03-31 · lanes done+totest
   3 card(s) · 4.2h est / 0.3h spent · 1 pending manager acceptance

== Beta site (beta) — 2 card(s)
   2025-03-01  ✅ P-1  [?]  Done  @unassigned  1.0h est / 0.0h spent
      task: (untitled)
      summary: Words
      card: cards/beta/2.md
   2025-03-03  ✅ P-3  [?]  Done  @unassigned  1.0h est / 0.0h spent
      task: Late
      card: cards/beta/3.md

== alpha (alpha) — 1 card(s)
   2025-03-02  ⏳ P-2  [web]  To Test  @ana  2.2h est / 0.3h spent
      task: Log in
      components: a, b
      card: cards/alpha/1.md

== UNDATED — 1 card(s) in lane with no dated finish in the Progress log
   (cannot be windowed — ask whether each belongs in this release)
   ✅ P-4  Done  cards/beta/4.md
)");
  EXPECT_EQ(report({.since = day("2026-01-01"), .lanes = {"totest"}}),
            "== SHIPPED — Shop · since 2026-01-01 · lanes totest\n"
            "   0 card(s) · 0.0h est / 0.0h spent\n"
            "   nothing shipped in this window — widen --since or check --lane\n");
}

}  // namespace
}  // namespace tarnvel::shipped
