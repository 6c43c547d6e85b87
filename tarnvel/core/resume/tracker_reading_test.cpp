/*
 * Checks the tracker reader from the bottom up: first blocks, then paragraphs and items, then the
 * test for open blockers, and last a hub on disk with several sections and an inbox.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/text.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/resume/shared.h"
#include "tests/support/folder.h"

namespace tarnvel::resume {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;

TEST(TrackerReading, blocks_by_heading) {
  const Blocks blocks = _tracker_blocks(
      "# Title\n## 🚀 START Here \r\none\r\n\n### more\n##no\n## Blockers\nold\n## Open things\n## "
      "blockers\nnew");
  // "##no" lacks the blank and "### more" has a third sign, so both stay as content. The second
  // "Blockers" replaces "old" but keeps its place before "Open things".
  EXPECT_THAT(blocks, ElementsAre(Pair("🚀 start here", ElementsAre("one\r", "", "### more", "##no")),
                                  Pair("blockers", ElementsAre("new")), Pair("open things", IsEmpty())));
  EXPECT_THAT(_block(blocks, "block"), ElementsAre("new"));
  EXPECT_THAT(_block(blocks, "none"), IsEmpty());
  EXPECT_THAT(_tracker_blocks("no heading"), IsEmpty());
}

TEST(TrackerReading, paragraphs_and_items) {
  const Lines lines = lines_lf("\nfirst\n  goes on\n \t\r\n\n- one\n  - inside\n- two\n\n  lost\n- three");
  // The line of blank, tab and carriage return also parts paragraphs.
  EXPECT_THAT(_paragraphs(lines),
              ElementsAre("first\n  goes on", "- one\n  - inside\n- two", "  lost\n- three"));
  EXPECT_THAT(_items(lines), ElementsAre("- one\n  - inside", "- two", "- three"));
  EXPECT_THAT(_items(lines_lf("None.\n")), IsEmpty());
  EXPECT_THAT(_paragraphs({}), IsEmpty());
}

TEST(TrackerReading, open_blockers_say_so_near_their_beginning) {
  const auto open = [](const std::string& item) {
    return open_blockers(_tracker_blocks("## Blockers / open questions\n" + item)).size() == 1;
  };
  EXPECT_TRUE(open("- waits\n  for Ana: OPEN"));
  EXPECT_TRUE(open("- REOPENED"));
  EXPECT_FALSE(open("- open"));
  // The limit of 80 counts characters, not bytes: 2 for "- ", 74 and the 4 of "OPEN" just fit.
  // With 75 the "N" falls outside.
  EXPECT_TRUE(open("- " + replace_all(std::string(74, '.'), ".", "ä") + "OPEN"));
  EXPECT_FALSE(open("- " + replace_all(std::string(75, '.'), ".", "ä") + "OPEN"));
}

TEST(TrackerReading, blockers_and_inbox_of_a_hub) {
  const testing::Folder hub;
  Config cfg(hub.path(), "shop", "Shop");
  cfg.section_order = {"web", "api", "new"};
  const std::string api = "## Blockers\n- OPEN " + std::string(500, 'x'), web = "## Blockers\nNone.\n\xff";
  hub.write("cards/api/_progress.md", api);
  hub.write("cards/web/_progress.md", web);
  hub.write("cards/other/_progress.md", api);
  // "- OPEN " takes 7 of the 400 characters, which leaves 393. "new" has no tracker and "other" is
  // not in the section order, so neither adds blockers or tokens.
  EXPECT_THAT(_all_blockers(cfg), Pair(ElementsAre("[api] - OPEN " + std::string(393, 'x')),
                                       knowledge::est_tokens(api) + knowledge::est_tokens(web)));

  EXPECT_EQ(_inbox_open(cfg), 0);
  hub.write("cards/_inbox.md",
            "# Inbox\n- no\n## Open\n- one\n  more\n\n- two\n- three\n## Archive\n- old\n");
  // The points before "Open" and under "Archive" do not count, nor does the continuation line.
  EXPECT_EQ(_inbox_open(cfg), 3);
}

}  // namespace
}  // namespace tarnvel::resume
