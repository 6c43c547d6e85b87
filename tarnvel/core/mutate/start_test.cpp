/*
 * Starts cards in a small hub on disk and checks both the returned result and the card file. Each
 * test may set `config`, writes one card with write(), then calls start(), which stores the
 * configuration, loads it anew and claims the card on a fixed day. Later calls in a test see what
 * earlier ones wrote.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/core/mutate/mutate_fixture.h"
#include "tests/support/folder.h"

namespace tarnvel::mutate {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;

class StartCard : public ::testing::Test {
 protected:
  void write(const std::string& fields, const std::string& log = "") const {
    hub.write("cards/a/k-1.md", "---\ncard:\n  key: K-1\n" + fields + "---\n\n## Progress log\n" + log);
  }
  std::string text() const { return hub.read("cards/a/k-1.md"); }
  // The key is passed with blanks and in lower case on purpose: the card must be found as K-1 all
  // the same.
  CardStartResult start(std::string_view actor, bool take = false) const {
    hub.write("tarnvel.yml", config);
    return start_card(config::load_config(hub.path()), " k-1 ", actor, take, MAY_1);
  }
  // Gives the message of the error, or an empty text when the card was started.
  std::string refusal() const {
    try {
      start("Ana");
      return "";
    } catch (const Error& error) {
      return error.message();
    }
  }

  testing::Folder hub;
  std::string config;
};

TEST_F(StartCard, a_free_card_is_claimed) {
  // Two statuses share the stage of begun work; the first, Building, must be chosen.
  config =
      "lifecycle:\n  statuses:\n    - {name: Open, stage: todo}\n    - {name: Building, stage: inprog}\n"
      "    - {name: Fixing, stage: inprog}\n    - {name: Testing, stage: totest}\n"
      "    - {name: Rework, stage: revise}\n    - {name: Closed, stage: done}\n";
  write("  status: Testing\n  assignee: Ben\n",
        "- _2024-04-02 — → **Building** by Ben_\n- _2024-04-05 — note_\n");
  // Testing is not begun work, so Ben's name does not stop the claim. The actor's line break and
  // extra blanks become one blank.
  const auto result = start(" Ana \n Lee ");
  EXPECT_TRUE(result.changed);
  EXPECT_EQ(result.key, "K-1");
  EXPECT_EQ(result.section, "a");
  EXPECT_EQ(result.previous.status, "Testing");
  EXPECT_EQ(result.previous.assignee, "Ben");
  // The date of the move to Building counts, not that of the later note.
  EXPECT_EQ(result.since, "2024-04-02");
  EXPECT_THAT(text(), HasSubstr("  status: Building\n  assignee: \"Ana Lee\"\n"));
  EXPECT_THAT(text(), EndsWith("- _2024-05-01 — → **Building** by Ana Lee (implement start)_\n"));
}

TEST_F(StartCard, a_held_card_changes_hands_only_on_request) {
  write("  status: In Progress\n  assignee: Ben\n", "- _2024-04-05 — note_\n");
  const std::string before = text();
  EXPECT_TRUE(start("BEN").already);
  const auto refused = start("Ana");
  EXPECT_TRUE(refused.refused);
  EXPECT_FALSE(refused.changed);
  EXPECT_EQ(refused.holder, "Ben");
  // The log holds no move into progress, so the date of the last activity stands in.
  EXPECT_EQ(refused.since, "2024-04-05");
  EXPECT_EQ(text(), before);

  // With an empty actor, "manager" takes the card over.
  EXPECT_TRUE(start("", true).changed);
  EXPECT_THAT(text(), EndsWith("— → **In Progress** by manager (implement takeover from Ben)_\n"));
}

TEST_F(StartCard, without_a_status_for_work_in_progress_the_assignee_holds_the_card) {
  config =
      "lifecycle:\n  statuses:\n    - {name: Open, stage: todo}\n    - {name: Again, stage: revise}\n"
      "    - {name: Closed, stage: done}\n";
  write("  status: Open\n  assignee: \"\"\n");
  // The status stays Open, and the assignee alone now marks the card as held, which is why Ben is
  // refused below.
  EXPECT_EQ(start("Ana").status, "Open");
  EXPECT_THAT(text(), HasSubstr("  status: Open\n  assignee: \"Ana\"\n"));
  EXPECT_THAT(text(), EndsWith("- _2024-05-01 — taken by Ana (implement start)_\n"));
  EXPECT_TRUE(start("Ben").refused);
  EXPECT_TRUE(start("ana").already);
  EXPECT_TRUE(start("Ben", true).changed);
}

TEST_F(StartCard, only_cards_can_be_started) {
  // No card has been written yet, so the first refusal is the failed lookup.
  EXPECT_EQ(refusal(), "'K-1' not found");
  write("  type: story\n");
  EXPECT_EQ(refusal(), "K-1 is a Story node — not implementable (start one of its technical cards instead)");
}

}  // namespace
}  // namespace tarnvel::mutate
