/*
 * Builds one hub that holds many mistakes at once, beside near misses that must stay unmentioned,
 * and compares the complete list of doubts. Wording, order and grouping are all checked, so a new
 * kind of doubt or a changed sentence shows up here. The hub goes through the real configuration
 * and collection first, and the last part makes sure that a card spoilt by a merge is told of as
 * skipped instead.
 */
#include <gmock/gmock.h>

#include "tarnvel/core/cards.h"
#include "tests/support/folder.h"

namespace tarnvel::cards {
namespace {

using ::testing::ElementsAre;

TEST(Doubts, name_what_readable_cards_get_wrong) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "");
  // Clones in which cards are made apart give the same next key.
  hub.write_card("a/k-1.md", "key: K-1, status: wip, dependsOn: [k-2, K-99]");
  // Doubles K-1 in another letter case and folder. "Draft" passes although "Accepted" below is
  // unknown to the hub.
  hub.write_card("b/x/k-1.md", "key: k-1, status: Draft");
  // Makes K-2 to K-8, seven cards with one unknown status, to go past the five keys that a line
  // names. K-2 also answers the dependency written as k-2 above.
  for (int i = 2; i < 9; ++i) {
    const std::string key = "K-" + std::to_string(i);
    hub.write_card("b/" + key + ".md", "key: " + key + ", status: Accepted");
  }
  // K-98 does not exist either, but this card is done, so no line may mention it.
  hub.write_card("b/done.md", "key: K-20, status: Done, dependsOn: K-98");
  // A story is a node, so "Parked" raises no doubt, nor does "none" for the hours. The deadline
  // and the missing parent do.
  hub.write_card("b/story.md",
                 "key: ST-1, type: story, status: Parked, parent: EP-1, estimateHours: none, deadline: 1.5.");
  hub.write_card("b/wish.md", "key: ST-2, type: story");
  // Lies in the same folder as the stories without a doubt, being of another type.
  hub.write_card("b/epic.md", "key: EP-2, type: epic");
  // Only the comma number and the dotted date are faults; "50%", 0 and the empty date must pass.
  hub.write_card(
      "b/dates.md",
      "key: K-24, estimateHours: '1,5', spentHours: 0, progress: 50%, deadline: 31.12.2026, finishedOn: ''");
  hub.write("cards/b/kept-both.md", "---\ncard:\n  key: K-21\n  labels: [a]\n  labels: [b]\n---\n");
  const std::string unchosen = "<<<<<<< HEAD\n=======\n>>>>>>> 1c2d3e4\n";
  hub.write("cards/b/body.md", "---\ncard: {key: K-22}\n---\n" + unchosen);
  hub.write("cards/b/_progress.md", unchosen);
  // Here the marks are inside the front matter, so there is no record and K-23 must be missing
  // from the doubts.
  hub.write("cards/b/skipped.md", "---\ncard:\n" + unchosen + "  key: K-23\n---\n");
  testing::make_repository(hub.path());
  // This is the file by which git knows that a merge is under way.
  hub.write(".git/MERGE_HEAD", "");
  const Config cfg = config::load_config(hub.path());
  // `ElementsAre` allows no line more or less and no other order: merge traces, doubled keys,
  // hidden nodes, statuses, unread values, dependencies, parents.
  EXPECT_THAT(
      find_doubts(cfg, collect(cfg)),
      ElementsAre("cards/b/_progress.md: two versions of this file were merged and nobody has chosen "
                  "yet: lines 1 to 3",
                  "cards/b/body.md: two versions of this file were merged and nobody has chosen yet: "
                  "lines 4 to 6",
                  "cards/b/kept-both.md: card.labels stands twice, in lines 4 and 5; the last entry "
                  "counts",
                  "K-1 is the key of 2 cards: cards/a/k-1.md, cards/b/x/k-1.md — if it is one card "
                  "that was moved twice, delete the copy that is out of date; else give the newer card a "
                  "new key: its `key:`, its heading, its file name and its folder cards/_files/k-1, and "
                  "`parent:` and `dependsOn:` of the cards that mean it",
                  "ST-2 cannot be seen, for ST-1 lies in the same folder, cards/b — move each into a folder "
                  "of its own, with the cards that have it as `parent:`",
                  "the hub has no status 'Accepted', it counts as one to do: "
                  "K-2, K-3, K-4, K-5, K-6 and 2 more",
                  "deadline '1.5.' is no date like 2025-03-05 and does not count: ST-1",
                  "deadline '31.12.2026' is no date like 2025-03-05 and does not count: K-24",
                  "estimateHours '1,5' is no number like 1.5 and does not count: K-24",
                  "no card is called K-99, for which K-1 waits",
                  "no card is called EP-1, the parent of ST-1"));
  const std::vector<SkippedCard> skipped = collect_with_skipped(cfg).second;
  ASSERT_EQ(skipped.size(), 1u);
  EXPECT_EQ(
      skipped[0].reason,
      "frontmatter is not YAML: two versions of this file were merged and nobody has chosen yet: lines 3 "
      "to 5");
}

}  // namespace
}  // namespace tarnvel::cards
