/*
 * Runs snapshot, merged and enforce against card files in a temporary hub folder. A test writes
 * cards and takes a snapshot, then rewrites, moves or deletes files as an agent would, and calls
 * the guard. The checks look at the warnings and, in several tests, at the text left on disk. The
 * snapshot has to come before the change, since the guard judges a card by the difference between
 * the two.
 */
#include "tarnvel/core/done_guard.h"

#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"

namespace tarnvel::done_guard {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using namespace std::chrono_literals;

// Two review statuses show which one is chosen: a reopened card gets Check with progress 85, the
// first listed, not Check again with 95. Section z stands before a, so the configured order can be
// told from the alphabetical one.
constexpr const char* CONFIG = R"(project: {id: p, name: P}
sections: [{name: z}, {name: a}]
lifecycle:
  statuses:
  - {name: Open, stage: backlog}
  - {name: Doing, stage: active}
  - {name: Check, stage: review, progress: 85}
  - {name: Check again, stage: review, progress: 95}
  - {name: Redo, stage: rework}
  - {name: Done, stage: closed}
  - {name: Shipped, stage: closed}
)";

class DoneGuard : public ::testing::Test {
 protected:
  DoneGuard() { hub.write("tarnvel.yml", CONFIG); }

  // `rest` lands inside the card map, so its lines need two spaces of indent and a line end;
  // `body` follows the front matter. Progress is fixed at 100, which makes a reset by the guard
  // visible.
  static std::string text(const std::string& status, const std::string& rest = "",
                          const std::string& body = "") {
    return "---\ncard:\n  key: K\n  status: " + status + "\n  progress: 100\n" + rest + "---\n" + body;
  }
  void put(const std::string& name, const std::string& content) const { hub.write("cards/" + name, content); }
  std::vector<std::string> guard(const DoneSnapshot& snap, const std::string& job = "j1") const {
    return enforce(hub.path(), snap, job, 2025y / 3 / 5);
  }

  testing::Folder hub;
};

TEST_F(DoneGuard, a_closed_card_goes_back_to_review_and_a_node_to_where_it_was) {
  // The card holds this one mark both before and after the change, so it does not count as a new
  // acceptance.
  const std::string earlier = "## Progress log\n- _ACCEPTED → Done_\n";
  put("a/1.md", text("Doing", "", earlier));
  put("z/2.md", text("Unlisted", "  type: story\n"));
  const DoneSnapshot snap = snapshot(hub.path());
  put("a/1.md", text("shipped", "", earlier));
  put("z/2.md", text("Done", "  type: story\n"));

  // z/2.md comes first, as CONFIG lists its section first. The empty job id turns into `job ?` in
  // the log entry below.
  EXPECT_THAT(guard(snap, ""),
              ElementsAre(HasSubstr("2.md"),
                          "⚠ done guard: 1.md — the agent set the closed-stage status 'shipped'; reverted to "
                          "Check (refused, logged)"));
  // Status and progress go back together: 100 becomes the 85 of Check.
  EXPECT_EQ(hub.read("cards/a/1.md"), replace_all(text("Check", "", earlier), "100", "85") +
                                          "- _2025-03-05 — ⚠ agent-set Done — reverted to Check (job ?)_\n");
  // A node gets back even a status that CONFIG does not list, and its progress stays 100.
  EXPECT_THAT(hub.read("cards/z/2.md"), HasSubstr(text("Unlisted", "  type: story\n")));
  // Both cards are open again by now, so the same snapshot gives no second revert.
  EXPECT_THAT(guard(snap), ElementsAre());
}

TEST_F(DoneGuard, leaves_alone_what_it_cannot_or_need_not_judge) {
  // In order: a new mark, here in a front matter field; a card closed before; a node with no
  // former status to return to; front matter broken by a tab; a byte that is not UTF-8; a file
  // that was no card at the snapshot.
  const std::vector<std::pair<std::string, std::string>> changes = {
      {text("Check"), text("Done", "  note: ACCEPTED → Done\n")},
      {text("Done"), text("Shipped")},
      {text("", "  type: story\n"), text("Done", "  type: story\n")},
      {text("Doing"), text("Done", "\tbroken\n")},
      {text("Doing"), text("Done", "", "\xFF")},
      {"No card yet", text("Done")},
  };
  for (const auto& [before, after] : changes) {
    put("a/1.md", before);
    // A key of its own keeps the deleted card from being taken for 1.md.
    put("a/gone.md", replace_all(text("Doing"), "key: K", "key: GONE"));
    const DoneSnapshot snap = snapshot(hub.path());
    put("a/1.md", after);
    fs::remove(hub / "cards/a/gone.md");
    EXPECT_THAT(guard(snap), ElementsAre()) << after;
    EXPECT_EQ(hub.read("cards/a/1.md"), after);
  }
}

TEST_F(DoneGuard, without_a_review_stage_the_former_status_returns) {
  // Turns both review statuses into active ones, which leaves no review status to fall back on.
  hub.write("tarnvel.yml", replace_all(CONFIG, "review", "active"));
  put("a/1.md", text("Doing"));
  const DoneSnapshot snap = snapshot(hub.path());
  put("a/1.md", text("Done"));
  EXPECT_THAT(guard(snap), ElementsAre(HasSubstr("reverted to Doing")));
}

TEST_F(DoneGuard, a_changed_workflow_reopens_nothing) {
  put("a/1.md", text("Check"));
  const DoneSnapshot snap = snapshot(hub.path());
  // Matches Check alone, not Check again. The card's stage becomes closed while its status text
  // stays the same.
  hub.write("tarnvel.yml", replace_all(CONFIG, "Check, stage: review", "Check, stage: closed"));
  // The longer body changes the fingerprint, so the card is not skipped merely for being
  // unchanged.
  put("a/1.md", text("Check", "", "A word more.\n"));
  EXPECT_THAT(guard(snap), ElementsAre());
}

TEST_F(DoneGuard, a_card_is_found_where_the_agent_has_put_it) {
  put("a/1.md", text("Doing"));
  const DoneSnapshot snap = snapshot(hub.path());
  fs::remove(hub / "cards/a/1.md");
  // Section, subfolder and status differ now; the key K and the file name are the same.
  put("z/pay/1.md", text("Done"));
  EXPECT_THAT(guard(snap), ElementsAre(HasSubstr("reverted to Check")));
  EXPECT_THAT(hub.read("cards/z/pay/1.md"), HasSubstr("status: Check"));
}

TEST_F(DoneGuard, a_card_that_gets_a_new_key_is_still_the_same) {
  // Cards have no log before somebody works on them.
  for (const std::string log : {"", "- _2025-03-01 — created by Ana_\n"}) {
    put("a/k.md", text("Doing", "", "# [K] Login\n\n## Progress log\n" + log));
    const DoneSnapshot snap = snapshot(hub.path());
    // Key and heading change together, and the file name below as well, so neither key nor path
    // leads back to the old card.
    const std::string renamed =
        replace_all(replace_all(hub.read("cards/a/k.md"), "key: K", "key: L"), "[K]", "[L]");
    fs::remove(hub / "cards/a/k.md");
    put("a/l.md", replace_all(renamed, "Doing", "Done"));
    // This later snapshot sees the card already closed and under key L; merging has to trace it to
    // the open card K.
    const DoneSnapshot of_another_job = merged(snap, snapshot(hub.path()));
    EXPECT_THAT(guard(snap), ElementsAre(HasSubstr("l.md"))) << log;
    // The guard above has reopened the card, so it is closed again for the merged snapshot.
    put("a/l.md", replace_all(renamed, "Doing", "Done"));
    EXPECT_THAT(guard(of_another_job), ElementsAre(HasSubstr("l.md"))) << log;
    fs::remove(hub / "cards/a/l.md");
  }
}

TEST_F(DoneGuard, the_day_that_an_agent_gave_goes_and_a_persons_stays) {
  const std::string day = "  finishedOn: 2025-03-01\n";
  for (const std::string& before : {std::string(), day}) {
    put("a/1.md", text("Doing", before));
    const DoneSnapshot snap = snapshot(hub.path());
    put("a/1.md", text("Done", day));
    EXPECT_EQ(guard(snap).size(), 1u);
    // The date is gone exactly when the card had none at the snapshot.
    EXPECT_EQ(hub.read("cards/a/1.md").find(day) == std::string::npos, before.empty());
  }
}

TEST_F(DoneGuard, what_another_jobs_agent_has_closed_counts_as_open) {
  put("a/1.md", text("Doing"));
  put("a/2.md", replace_all(text("Doing"), "key: K", "key: L"));
  const DoneSnapshot first = snapshot(hub.path());
  put("a/1.md", text("Done"));
  put("a/2.md", replace_all(text("Done", "", "- _ACCEPTED → Done_\n"), "key: K", "key: L"));
  // Here 1.md is Done on disk but counts as Doing, as in `first`. 2.md has gained a mark with its
  // Done, so neither snapshot reopens it.
  const DoneSnapshot second = merged(first, snapshot(hub.path()));
  EXPECT_THAT(guard(first), ElementsAre(HasSubstr("1.md")));
  put("a/1.md", text("Done"));
  EXPECT_THAT(guard(second), ElementsAre(HasSubstr("1.md")));
}

TEST_F(DoneGuard, a_configuration_that_does_not_load_is_reported_and_nothing_is_written) {
  put("a/1.md", text("Doing"));
  const DoneSnapshot snap = snapshot(hub.path());
  put("a/1.md", text("Done"));
  hub.write("tarnvel.yml", "[");
  const Capture output;
  EXPECT_THAT(guard(snap), ElementsAre());
  EXPECT_TRUE(snapshot(hub.path()).empty());
  // One line from the guard and one from the snapshot.
  EXPECT_EQ(lines_any(output.text()).size(), 2u);
}

}  // namespace
}  // namespace tarnvel::done_guard
