/*
 * Feeds logs to the reader as a card would hold them and compares what comes out. `read` checks
 * single entries in a short "kind|status|by|words" form with the fields behind it, and the later
 * tests check whole logs, where the order of entries and their neighbours change the result. The
 * log lines are written oldest first, while results come newest first.
 */
#include "tarnvel/core/card_history.h"

#include <gtest/gtest.h>

#include "tarnvel/base/json.h"
#include "tests/support/folder.h"

namespace tarnvel::card_history {
namespace {

class History : public ::testing::Test {
 protected:
  History() {
    // One status for each stage, so that each kind of move can occur; the alias lets `doing` be
    // read as In Progress.
    hub.write("tarnvel.yml", R"(
lifecycle:
  statuses:
    - {name: To Do, stage: backlog}
    - {name: In Progress, stage: active, aliases: [doing]}
    - {name: To Test, stage: review}
    - {name: Revise, stage: rework}
    - {name: Done, stage: closed}
)");
  }

  /// The fields of the one entry, without its text.
  std::string read(const std::string& entry) const {
    // The item under "## Plan" must not be counted; if it were, two entries would come back and
    // the next line would say so.
    const auto found =
        entries(cfg(), "", "## Plan\n\n- _2025-01-01 — no log_\n\n## Progress log\n" + entry + "\n");
    if (found.size() != 1) return std::to_string(found.size()) + " entries";
    std::string shown = found[0].kind + "|" + found[0].status + "|" + found[0].by + "|" + found[0].words;
    for (const auto& [name, value] : found[0].fields) shown += "|" + name + "=" + value;
    return shown;
  }
  config::Config cfg() const { return config::load_config(hub.path()); }

  testing::Folder hub;
};

TEST_F(History, tells_who_decided_what_with_which_words) {
  // Many cases hold a second " by ", a comma or a colon inside the words or a value, where a
  // simpler split would cut in the wrong place. "task=Sort, then stop by name" must stay one
  // field, and `progress=80` disappears because the status set with it brings its own.
  const std::pair<const char*, const char*> cases[] = {
      {"ACCEPTED → **Done** by ines (live board)", "accepted|Done|ines|"},
      {"ACCEPTED → **Done** by Ines B. (live board): well done: all", "accepted|Done|Ines B.|well done: all"},
      // A status that the hub has given up since.
      {"ACCEPTED → **Filed** by ines (override)", "accepted|Filed|ines|"},
      {"→ **Revise** by ines: it says \"due in -2 days\" by night",
       "sentBack|Revise|ines|it says \"due in -2 days\" by night"},
      {"→ **To Test** by agent-7 — table made — branch `x` in `app`",
       "handedOver|To Test|agent-7|table made — branch `x` in `app`"},
      {"-> to test: sorted by name", "handedOver|To Test||sorted by name"},
      {"→ **doing** by mira (implement start)", "started|In Progress|mira|"},
      {"status=To Test, progress=80 by mira (live board) — try it", "handedOver|To Test|mira|try it"},
      {"task=Sort, then stop by name, labels=['a', 'b'], evidence.pr=None by ines (live board)",
       "changed||ines||task=Sort, then stop by name|labels=a, b|evidence.pr="},
      {"due-date=2027-01-05, evidence.build-no=77 by ines (live board)",
       "changed||ines||due-date=2027-01-05|evidence.build-no=77"},
      {"created by ines", "noted||ines|created by ines"},
      {"two steps by two, then a rest", "noted||two|two steps by two, then a rest"},
  };
  for (const auto& [text, expected] : cases)
    EXPECT_EQ(read("- _2025-03-04 — " + std::string(text) + "_"), expected);
}

TEST_F(History, entries_written_by_hand_come_newest_first) {
  // The first item runs over two lines, the second has a star and no date, and the log ends at "##
  // Notes". The newest is the one that stands last in the log, not the one with the latest date,
  // as the undated item in the middle shows.
  const std::vector<Entry> found = entries(cfg(), "",
                                           "## Progress log\n\n- 2025-03-04 measured\n  twice\n* no day\n- "
                                           "_2025-03-05 — → **Done**_\n\n## Notes\n- x\n");
  ASSERT_EQ(found.size(), 3u);
  EXPECT_EQ(
      json_line(found[0].to_json()),
      R"({"date": "2025-03-05", "kind": "accepted", "status": "Done", "by": "", "words": "", "text": "→ **Done**"})");
  EXPECT_EQ(found[1].date + found[1].words, "no day");
  EXPECT_EQ(found[2].date + " " + found[2].words, "2025-03-04 measured\n  twice");
  EXPECT_TRUE(entries(cfg(), "", "# No log\n").empty());
}

TEST_F(History, what_an_agent_closed_was_not_accepted) {
  // Builds a log in which `closing` comes before a note and the guard's reversal, and returns the
  // kinds with the newest first.
  const auto kinds = [&](const std::string& closing) {
    std::string shown;
    for (const Entry& entry :
         entries(cfg(), "",
                 "## Progress log\n- _2025-03-03 — ACCEPTED → **Done** by ines (live board)_\n"
                 "- _2025-03-04 — → **To Test** by mira_\n- _2025-03-05 — " +
                     closing +
                     "_\n- _2025-03-05 — all green_\n"
                     "- _2025-03-05 — ⚠ agent-set Done — reverted to To Test (job 7)_\n")) {
      shown += entry.kind + " ";
    }
    return shown;
  };
  // The reversal looks past the note to the next older move, so the closing is "moved". The
  // acceptance by ines further down keeps its kind, as the hand-over between them has already used
  // up the mark.
  EXPECT_EQ(kinds("status=Done by ines (cli)"), "reopened noted moved handedOver accepted ");
  // It closed the card without a word.
  EXPECT_EQ(kinds("priority=High by ines (cli)"), "reopened noted changed handedOver accepted ");
}

TEST_F(History, a_card_in_review_tells_who_handed_it_over) {
  const auto shown = [&](const std::string& log) {
    // The file is written anew each time, so the fallback to the card's record is tested along
    // with the log.
    const fs::path file = hub.write_card("a/k.md", "key: K-1, status: To Test", "\n## Progress log\n" + log);
    const HandOver found = hand_over(cfg(), cards::parse_card(cfg(), file).value());
    return found.since + " " + found.by;
  };
  // The change of priority is skipped. The walk then stops at the hand-over by tomas, because the
  // older entry is by ines and so explains nothing; the one by mira is not reached.
  EXPECT_EQ(
      shown("- _2025-03-04 — → **To Test** by mira_\n- _2025-03-05 — → **Revise** by ines: no_\n"
            "- _2025-03-06 — → **To Test** by tomas_\n- _2025-03-07 — priority=High by ines (live board)_\n"),
      "2025-03-06 tomas");
  // Ines accepts the card and sets it back the same day without a word. Her entry is no new
  // hand-over, so the one by mira still counts.
  const std::string taken_back =
      "- _2025-03-04 — → **To Test** by mira: try it_\n- _2025-03-05 — ACCEPTED → **Done** by ines (live "
      "board)_\n"
      "- _2025-03-05 — status=To Test, finishedOn= by ines (live board)_\n";
  EXPECT_EQ(shown(taken_back), "2025-03-04 mira");
  EXPECT_EQ(entries(cfg(), "", "## Progress log\n" + taken_back).front().kind, "moved");
  // The log has no entry that reads as a move, so the record answers: it gives the day on which
  // the text mentions the status, not the later day of the last note, and no name.
  EXPECT_EQ(shown("- _2025-03-04 — tested, so status: To Test now_\n- _2025-03-05 — looked at_\n"),
            "2025-03-04 ");
  // Without even such a mention the day of the last activity is left, and an empty log gives
  // neither day nor name.
  EXPECT_EQ(shown("- _2025-03-04 — written_\n"), "2025-03-04 ");
  EXPECT_EQ(shown(""), " ");
}

}  // namespace
}  // namespace tarnvel::card_history
