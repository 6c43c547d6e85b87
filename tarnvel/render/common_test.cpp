/*
 * Pins the exact text of the small builders at their limits: progress out of range, characters
 * that mean something in markdown, and dependencies without a known stage.
 */
#include "tarnvel/render/common.h"

#include <gmock/gmock.h>

#include <limits>

#include "tarnvel/render/records_fixture.h"

namespace tarnvel::common {
namespace {

using tarnvel::testing::record;
using ::testing::EndsWith;

TEST(Common, BarsShowAnyProgressAndNeverOverflow) {
  EXPECT_EQ(uni_bar(-5), "░░░░░░░░░░");
  EXPECT_EQ(uni_bar(1), "█░░░░░░░░░");
  EXPECT_EQ(uni_bar(99), "█████████░");
  // Halves go to the even number, so 62.5 shows as 62.
  EXPECT_EQ(bar_cell(62.5), "`██████░░░░` **62%**");
  EXPECT_EQ(bar_cell(600), "`██████████` **600%**");
  EXPECT_EQ(bar_cell(std::numeric_limits<double>::infinity()), "`██████████` **inf%**");
}

TEST(Common, ACellShowsItsTextAsItIs) {
  EXPECT_EQ(_md_cell(" a|b\n *[c]* `List<d>` & \\_{e} "),
            R"(a\|b \*\[c\]\* \`List&lt;d&gt;\` &amp; \\\_\{e})");
  EXPECT_EQ(_md_cell("äöü<x", 5), "äöü&lt;x");
  // Six characters against a limit of five: four stay and the mark follows. `<` counts as one,
  // though it is written `&lt;`.
  EXPECT_EQ(_md_cell("äöü<xy", 5), "äöü&lt;…");
}

TEST(Common, LinksLeadFromThePageToTheCard) {
  cards::CardRecord card = record("key: K_1");
  // The name holds `%2F` as plain characters, which must not turn into a slash.
  card.path = "/hub/cards/a b/ü (1)#%2F.md";
  EXPECT_EQ(_link(card, "/hub/cards/c"), R"([K\_1](../a%20b/%C3%BC%20%281%29%23%252F.md))");
}

TEST(Common, DependenciesShowTheirStages) {
  const schedule::KeyBuckets buckets = {{"A", "done"}, {"B", "totest"}};
  EXPECT_EQ(deps_cell(record(""), buckets), "🟢");
  // The lower-case key finds the bucket of `A` but is shown as written.
  EXPECT_EQ(deps_cell(record("dependsOn: [a]"), buckets), "🟢 ✅ a");
  EXPECT_EQ(deps_cell(record("dependsOn: [A, B, C]"), buckets), "✅ A, 🧪 B, ⬜ C");
  EXPECT_EQ(deps_cell(record("type: story"), buckets), "—");
}

TEST(Common, TitlesCannotBreakOutOfTheirFold) {
  EXPECT_EQ(list_block("\"<b>\"\nnow", "note", {"A", "B"}, {"| 1 | 2 |"}, true),
            "???+ note \"&quot;&lt;b&gt;&quot; now\"\n\n    | A | B |\n    |---|---|\n    | 1 | 2 |\n");
}

}  // namespace
}  // namespace tarnvel::common
