/*
 * Writes trackers into a folder and checks which step is read from them, for the strict reading
 * and for the one meant for display. The two part on a broken file: the strict one throws, the
 * other gives an empty text.
 */
#include "tarnvel/core/trackers.h"

#include <gtest/gtest.h>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"

namespace tarnvel::trackers {
namespace {

using tarnvel::testing::Folder;

// Marks go from the start of a line only, so "**Ship** it." keeps its second pair, and a check box
// or a number stays. The heading must start its line and have exactly two "#" and one space; a
// second heading with two spaces closes the part instead of continuing it.
TEST(ImmediateNextStep, IsTheFirstContentBelowItsHeading) {
  const struct {
    std::string_view what, tracker, expected;
  } cases[] = {
      {"plain", "# A\nabove\n## Immediate next step\n\nShip it.\nLater.\n", "Ship it."},
      {"heading in capitals with more words", "## IMMEDIATE NEXT STEPS this week\n- Ship it.\n", "Ship it."},
      {"CR LF", "## Immediate next step\r\n\r\n- Ship it.\r\n", "Ship it."},
      {"other line ends", "## Immediate next step\u2028Ship it.\x0bLater.", "Ship it."},
      {"rules and empty marks", "## Immediate next step\n---\n* * *\n>\n> Ship it.\n", "Ship it."},
      {"check box", "## Immediate next step\n- [ ] Ship it.\n", "[ ] Ship it."},
      {"bold", "## Immediate next step\n**Ship** it.\n", "Ship** it."},
      {"numbered", "## Immediate next step\n1. Ship it.\n", "1. Ship it."},
      {"lower heading", "## Immediate next step\n### Now\nShip it.\n", "### Now"},
      {"no such headings", " ## Immediate next step\na\n### Immediate next step\nb\n", ""},
      {"closed by another heading", "## Immediate next step\n##  Immediate next step\nShip it.\n", ""},
      {"opened again", "## Immediate next step\n## B\nb\n## Immediate next step\nShip it.\n", "Ship it."},
      {"empty file", "", ""},
  };
  const Folder section;
  for (const auto& [what, tracker, expected] : cases) {
    // Each case replaces the tracker of the one before.
    section.write("_progress.md", tracker);
    EXPECT_EQ(immediate_next_step(section.path()), expected) << what;
  }
}

// "é" takes two bytes in UTF-8, so a cut by bytes would leave only 100 of them.
TEST(ImmediateNextStep, IsCutByCharacters) {
  const Folder section;
  std::string words;
  for (int i = 0; i < 250; ++i) words += "é";
  section.write("_progress.md", "## Immediate next step\n" + words);
  EXPECT_EQ(immediate_next_step(section.path()), first(words, 200));
}

TEST(ImmediateNextStep, of_a_section_with_cards_is_what_people_wrote) {
  const Folder section;
  section.write("_progress.md", "## Immediate next step\n\n" + std::string(FIRST_STEP) + "\n");
  EXPECT_EQ(shown_next_step(section.path(), false), FIRST_STEP);
  EXPECT_EQ(shown_next_step(section.path(), true), "");
  // Only the first step itself is passed over; the search goes on below it.
  section.write("_progress.md", "## Immediate next step\n" + std::string(FIRST_STEP) + "\n\nAsk the bank.\n");
  EXPECT_EQ(shown_next_step(section.path(), true), "Ask the bank.");
  section.write("_progress.md", "\xff");
  EXPECT_EQ(shown_next_step(section.path(), true), "");
}

TEST(ImmediateNextStep, TellsAMissingTrackerFromABrokenOne) {
  const Folder section;
  EXPECT_EQ(immediate_next_step(section.path()), "");
  // The byte 0xFF cannot occur in UTF-8.
  section.write("_progress.md", "\xff");
  EXPECT_THROW(immediate_next_step(section.path()), DecodeError);
}

}  // namespace
}  // namespace tarnvel::trackers
