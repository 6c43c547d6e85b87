/*
 * Checks what is read from the body of a card: the checklist count, the latest dated line, the
 * moves between stages and the day the work was finished. The first two need no configuration and
 * are plain tests over tables of bodies. The others run in a fixture that loads a small hub, calls
 * the overloads taking a configuration and a body, and shortens the results to strings.
 */
#include <gtest/gtest.h>

#include <array>
#include <random>

#include "tarnvel/base/text.h"
#include "tarnvel/core/cards.h"
#include "tests/support/folder.h"

namespace tarnvel::cards {
namespace {

class Log : public ::testing::Test {
 protected:
  Log() : cfg(load()) {}

  // Shows a move as month, day and stage, so 2025-03-02 into done reads "03-02 done "; no move
  // gives an empty string.
  std::string history(const std::string& body) const {
    std::string shown;
    for (const auto& [day, stage] : flip_history(cfg, body))
      shown += date_text(day).substr(5) + ' ' + stage + ' ';
    return shown;
  }
  std::string finish(const std::string& body, std::string_view bucket) const {
    const auto date = finish_date(cfg, body, bucket);
    return date ? date_text(*date) : "none";
  }

  Config cfg;

 private:
  static Config load() {
    const testing::Folder hub;
    hub.write("tarnvel.yml", R"(
lifecycle:
  statuses:
    - {name: To Do, stage: backlog}
    - {name: In Progress, stage: active, aliases: [doing]}
    - {name: To Test, stage: review, aliases: [in review]}
    - {name: Größer, stage: rework}
    - {name: Done, stage: closed, aliases: [accepted]}
    - {name: Signed (QA), stage: closed}
)");
    return config::load_config(hub.path());
  }
};

TEST(DodCount, counts_the_first_checklist) {
  struct Case {
    const char* body;
    int done, total;
  };
  // The heading may be indented or in capitals, but needs its check mark. An item needs a dash, a
  // box with a blank or an x, and a text set off from it: in the fifth case only "- [ ] d" is one.
  // A deeper heading does not end the list, another section such as Log does.
  for (const auto& [body, done, total] : {
           Case{"no list\n- [x] a", 0, 0},
           Case{"## ✅ Done when\nprose", 0, 0},
           Case{"## Done when\n- [x] a", 0, 0},
           Case{"  ##\t✅  DONE WHEN \n- [x] a\n  - [X] b\n-[ ] c\n", 2, 3},
           Case{"## ✅ Done when\n- [-] a\n* [x] b\n- [x]\n- [x]c\n- [ ] d", 0, 1},
           Case{"## ✅ Done when\n- [x] a\n### more\n ## more\n## ✅ Done when\n- [x] b\n## Log\n- [x] c", 2,
                2},
           Case{"## ✅ Done when\n- [x] a\n## Log\n## ✅ Done when\n- [x] b", 1, 1},
       }) {
    const DodCount count = dod_count(body);
    EXPECT_EQ(count.done, done) << body;
    EXPECT_EQ(count.total, total) << body;
  }
}

TEST(LastLogDate, takes_every_list_item_that_begins_with_a_date) {
  struct Case {
    const char *body, *date;
  };
  // The latest day wins, not the last line. U+2028 parts lines as a line feed does, and full-width
  // digits are read like plain ones. Days the calendar lacks are passed over, as is a date with a
  // time or a further digit behind it.
  for (const auto& [body, date] : {
           Case{"- 2025-03-02 b\n- 2025-03-01 a", "2025-03-02"},
           Case{"  -_ 2025-03-02_", "none"},
           Case{"  - _2025-03-02: x_", "2025-03-02"},
           Case{"-2025-03-02", "2025-03-02"},
           Case{"- [x] done\u2028- 2025-03-02", "2025-03-02"},
           Case{"- 2025-02-30 x\n- 0000-01-01 x\n- 2025-13-01 x", "none"},
           Case{"- 2025-03-02T10:00\n- 2025-03-021\n- 2025-3-02\n2025-03-02\n* 2025-03-02", "none"},
           Case{"- ２０２５-03-02 x", "2025-03-02"},
       }) {
    const auto latest = last_log_date(body);
    EXPECT_EQ(latest ? date_text(*latest) : "none", date) << body;
  }
}

TEST_F(Log, flip_history_keeps_the_order_of_the_lines) {
  EXPECT_EQ(history("- 2025-03-02 → **Done**\n"
                    "→ In Progress\n"
                    "- _2025-03-01 ana: status = doing (x)_\n"
                    "- 2025-02-30 → Done\n"
                    "- 2025-03-01 **Status:** Größer, was GRÖSSER\n"
                    "- 2025-03-03 nothing moved\n"),
            "03-02 done 03-01 inprog 03-01 revise ");
  // Each stage counts with its first mention; the mention that starts last wins.
  EXPECT_EQ(history("- 2025-03-01 → Done → In Progress → Done"), "03-01 inprog ");
}

// Between ")" and "*" a regular expression sees no word boundary, so a search that asks for one
// behind the name would miss this status.
TEST_F(Log, a_status_may_end_in_a_character_that_is_no_letter) {
  EXPECT_EQ(history("- 2025-03-01 → **Signed (QA)** by ana"), "03-01 done ");
}

TEST_F(Log, finish_date_prefers_the_last_move_into_review) {
  const std::string log =
      "- 2025-03-01 → To Test\n- 2025-03-04 → To Test\n- 2025-03-05 → Done\n- 2025-03-02 note\n";
  // Even for a done card the move into To Test on 03-04 counts, not the one into Done on 03-05.
  EXPECT_EQ(finish(log, "done"), "2025-03-04");
  EXPECT_EQ(finish(log, "totest"), "2025-03-04");
  EXPECT_EQ(finish(log, "inprog"), "none");
  EXPECT_EQ(finish("- 2025-03-05 → Done\n- 2025-03-06 x", "done"), "2025-03-05");
  // Aliases do not count here, and without a move it is the last line, not the latest day.
  EXPECT_EQ(finish("- 2025-03-05 → in review\n- 2025-03-06 x\n- 2025-03-04 x", "totest"), "2025-03-04");
  EXPECT_EQ(finish("no log", "done"), "none");
}

TEST_F(Log, a_move_counts_after_its_status_was_renamed) {
  for (const std::string move :
       {"→ **In Review** by mira: try it", "status=in review, progress=90 by mira (live board)"}) {
    // The second line is no move. Were the alias in the first one passed over, the last line would
    // decide and give 03-09.
    EXPECT_EQ(finish("- _2025-03-05 — " + move + "_\n- _2025-03-09 — priority=High by ana (live board)_\n",
                     "totest"),
              "2025-03-05")
        << move;
  }
  EXPECT_EQ(finish("- _2025-03-05 — ACCEPTED → **Accepted** by ana_\n- _2025-03-09 — x_\n", "done"),
            "2025-03-05");
}

TEST_F(Log, an_alias_of_the_pack_finishes_no_card) {
  const std::string log =
      "- _2025-03-05 — → **To Test** by mira_\n- _2025-03-09 — the provider's status=testing_\n";
  const std::string renamed = R"(
lifecycle:
  statuses:
    - {name: To Do, stage: backlog}
    - {name: Doing, stage: active}
    - {name: QA, stage: review, aliases: [testing, To Test]}
    - {name: Revise, stage: rework}
    - {name: Done, stage: closed}
)";
  const testing::Folder hub;
  // The first round has the pack alone; in the second To Test is only an alias of QA. If the words
  // about the provider counted as a move, 03-09 would come out.
  for (const std::string& lifecycle : {std::string(), renamed}) {
    hub.write("tarnvel.yml", "pack: software@1\n" + lifecycle);
    cfg = config::load_config(hub.path());
    EXPECT_EQ(finish(log, "done"), "2025-03-05") << lifecycle;
  }
}

TEST_F(Log, what_is_done_to_many_cards_finishes_none) {
  for (const std::string upkeep :
       {"status migrated from Done to Accepted by ana", "task type renamed Bug to Fault by ana",
        "label renamed a to b by ana", "released in v1.2 by ana", "documented in v1.2 by ana",
        "classified for release v1.2 by ana"}) {
    // Without a move the last line decides, and upkeep must not be that line: 03-05, not 03-09.
    EXPECT_EQ(finish("- _2025-03-05 — shipped_\n- _2025-03-09 — " + upkeep + "_\n", "done"), "2025-03-05")
        << upkeep;
  }
  // Close to upkeep in wording, but the first has an arrow to a status and the second names no
  // version, so both count.
  for (const std::string work :
       {"status migrated from Check → **To Test** by ana", "released in the evening"})
    EXPECT_EQ(finish("- _2025-03-05 — x_\n- _2025-03-09 — " + work + "_\n", "totest"), "2025-03-09") << work;
}

/// The expression that defines a move to one of the names.
Pattern flip_re(std::string_view names) {
  const std::string name = "\\s*\\**\\s*(?:" + std::string(names) + ")\\b";
  // The look-behind refuses "status =" as the tail of a longer word or behind a dot, as in
  // "x.status = done".
  return Pattern("(?:->|→)" + name + "|Status:" + name + "|(?<![.\\w])status\\s*=" + name, Pattern::CASELESS);
}

TEST_F(Log, moves_are_found_exactly_where_the_expression_finds_them) {
  const std::array<std::pair<std::string, Pattern>, 4> stages = {{
      {"todo", flip_re("To ?Do")},
      {"inprog", flip_re("In ?Progress|doing")},
      {"totest", flip_re("To ?Test|in ?review")},
      {"done", flip_re("Done|accepted")},
  }};
  const std::array<std::string_view, 26> pieces = {"->",     "→",       "Status:",     "status",
                                                   "STATUS", "=",       " ",           "  ",
                                                   "\t",     "*",       "**",          "_",
                                                   ".",      "x",       "é",           "-",
                                                   "To Do",  "todo",    "IN PROGRESS", "In  Progress",
                                                   "doing",  "ToTest",  "in review",   "done",
                                                   "Done",   "accepted"};
  std::mt19937 random(1);
  std::string found;
  for (int round = 0; round < 8000; ++round) {
    std::string line = "- 2025-03-01 ";
    for (int i = 0; i < 8; ++i) line += pieces[random() % pieces.size()];
    std::pair<std::size_t, std::string> winner;
    for (const auto& [stage, pattern] : stages) {
      // The search gives the first match of a stage, and among the stages the greatest start wins:
      // the rule of flip_history, written a second way.
      if (const auto match = pattern.search(line)) winner = std::max(winner, {match->front().start, stage});
    }
    const std::string expected = winner.second.empty() ? "" : "03-01 " + winner.second + " ";
    ASSERT_EQ(history(line), expected) << line;
    found += expected;
  }
  // Keeps the comparison from passing on empty strings alone: each stage must have won at least
  // once.
  for (const auto& [stage, pattern] : stages) EXPECT_NE(found.find(stage), found.npos);
}

TEST_F(Log, renamed_types_and_labels_neither_finish_nor_move_a_card) {
  const std::string body =
      "- _2024-01-05 — accepted_\n"
      "- _2025-03-01 — task type renamed Check → To Test by ana (cli)_\n"
      "- _2025-03-02 — task type migrated Spike → In Progress by ana (cli)_\n"
      "- _2025-03-03 — label renamed a to status: Done by ana (board)_\n";
  // The arrows lead to real status names, but in lines about types and labels. That leaves the
  // plain line of 2024-01-05 to give the finish.
  EXPECT_EQ(finish(body, "done"), "2024-01-05");
  EXPECT_EQ(history(body), "");
}

}  // namespace
}  // namespace tarnvel::cards
