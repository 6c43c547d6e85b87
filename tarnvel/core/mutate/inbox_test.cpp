/*
 * Checks the inbox file as a whole after append_inbox: the order and form of entries in a new
 * file, and the place of an entry in files changed by hand.
 */
#include <gtest/gtest.h>

#include "tarnvel/core/mutate/mutate_fixture.h"
#include "tests/support/folder.h"

namespace tarnvel::mutate {
namespace {

TEST(Inbox, messages_stand_in_order_in_the_open_part) {
  const testing::Folder hub;
  EXPECT_EQ(append_inbox(hub.path(), "  first _one_\n", " Ana ", MAY_1), hub / "cards/_inbox.md");
  // The pasted heading is indented, so the next message still finds the real Archive section. The
  // blank author becomes "manager".
  append_inbox(hub.path(), "pasted:\r\n## Archive\r\n# kept", " ", MAY_1);
  append_inbox(hub.path(), "last", "Ben", MAY_1);
  EXPECT_EQ(hub.read("cards/_inbox.md"), R"(# 📥 Inbox — manager → agent

> Messages dropped from the live board. The progress playbook reads this file
> at every session start; the agent answers/act then moves handled entries to
> the Archive section below (never deletes them).

## Open
- _2024-05-01 — **Ana**: first _one__
- _2024-05-01 — **manager**: pasted:
  ## Archive
# kept_
- _2024-05-01 — **Ben**: last_

## Archive
)");
}

TEST(Inbox, a_file_edited_by_hand_keeps_its_lines) {
  const testing::Folder hub;
  const std::string entry = "- _2024-05-01 — **Ana**: hi_\n";
  // With two Archive headings the first one counts; without any, the entry goes to the end and the
  // surplus empty lines vanish.
  for (const auto& [before, after] : std::vector<std::pair<std::string, std::string>>{
           {"## Open\n- a\n## Archive\n- old\n\n## Archive\n",
            "## Open\n- a\n" + entry + "\n## Archive\n- old\n\n## Archive\n"},
           {"Notes\n\n\n", "Notes\n" + entry},
       }) {
    hub.write("cards/_inbox.md", before);
    append_inbox(hub.path(), "hi", "Ana", MAY_1);
    EXPECT_EQ(hub.read("cards/_inbox.md"), after);
  }
}

}  // namespace
}  // namespace tarnvel::mutate
