/*
 * Checks the reading of whole card files through parse_card: the texts are written into a hub
 * folder and read back from there. Most tests give a few lines of the `card` block and compare one
 * field in its JSON form, which shows the type as well as the value. The fixture's configuration
 * has small bounds, sizes and progress values, so that the expected numbers can be worked out by
 * hand.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/cards.h"
#include "tests/support/folder.h"

namespace tarnvel::cards {
namespace {

class Record : public ::testing::Test {
 protected:
  Record() : cfg(load(hub)) {}

  static Config load(const testing::Folder& hub) {
    hub.write("tarnvel.yml", R"(
schedule: {tshirt_hours: {S: 2.5}, default_hours: 4.0, estimate_bounds: {min: 0.5, max: 24}}
lifecycle:
  statuses:
    - {name: To Do, stage: backlog}
    - {name: In Progress, stage: active, progress: 35}
    - {name: To Test, stage: review, progress: 90}
    - {name: Rework, stage: rework, progress: 60}
    - {name: Done, stage: closed, progress: 100}
)");
    Config cfg = config::load_config(hub.path());
    // Here Done leads to "totest" with 80, in the lifecycle above to "done" with 100, so a result
    // tells which of the two tables was used.
    cfg.type_tables["note"] = {{"Sketch", "revise", 20, {}, {}}, {"Done", "totest", 80, {}, {}}};
    cfg.unscheduled_types.insert("note");
    // Ranks count from 0, so a card without a priority gets 2, behind both.
    cfg.priorities = {"High", "Low"};
    return cfg;
  }

  std::optional<CardRecord> read(const std::string& text) const {
    return parse_card(cfg, hub.write("cards/a/K-1.md", text));
  }
  /// The JSON form of one field of a card with these lines in its `card` block.
  std::string field(const std::string& name, const std::string& lines) const {
    // The lines are indented by two blanks to fall inside the block below the key. A line that
    // sets `key` again is meant to replace K-1.
    std::string text = "---\ncard:\n  key: K-1\n";
    for (const std::string_view line : lines_lf(lines)) text += "  " + std::string(line) + "\n";
    const auto card = read(text + "---\n");
    return card ? json_line(to_json(*card).get(name)) : "no card";
  }

  struct Case {
    const char *name, *lines, *value;
  };
  void expect(std::initializer_list<Case> cases) const {
    for (const auto& [name, lines, value] : cases) EXPECT_EQ(field(name, lines), value) << lines;
  }

  // Must stay above `cfg`: members are initialised in the order of their declaration, and loading
  // writes into this folder.
  testing::Folder hub;
  Config cfg;
};

TEST_F(Record, a_whole_card) {
  // The line ends are CRLF throughout, and the unknown block `jira` does no harm. The finish comes
  // from finishedOn, a date without dashes, as the log has no move into review or done. Progress
  // 35 comes from the status, which leaves 8 * 0.65 = 5.2 hours.
  const auto card = read(
      "---\r\n"
      "# a comment\r\n"
      "card:\r\n"
      "  key: K-1\r\n"
      "  story: Login\r\n"
      "  task: 'Send a code'\r\n"
      "  status: in progress\r\n"
      "  estimateHours: 8\r\n"
      "  spentHours: 2\r\n"
      "  dependsOn: [K-2]\r\n"
      "  finishedOn: 20250305\r\n"
      "evidence: {tests: 3}\r\n"
      "jira: {id: 7}\r\n"
      "---\r\n"
      "\r\n"
      "## 📝 Request\r\n"
      "\r\n"
      "**By:** Ana · **On:** 2025-03-01\r\n"
      "\r\n"
      "Words\r\n"
      "\r\n"
      "## ✅ Done when\r\n"
      "- [x] sent\r\n"
      "- [ ] read\r\n"
      "\r\n"
      "## Progress log\r\n"
      "- _2025-03-02: → **In Progress**_\r\n");
  ASSERT_TRUE(card);
  EXPECT_EQ(
      json_line(to_json(*card)),
      R"({"key": "K-1", "story": "Login", "task": "Send a code", "labels": [], "priority": "", "priorityRank": 2, )"
      R"("issueType": "", "changeClass": "", "userFacing": "", "layer": "", "releasedIn": [], "documentedIn": [], )"
      R"("status": "in progress", "type": "", "node": false, "unscheduled": false, "parent": "", "scope": "", )"
      R"("grounding": "technical", "bucket": "inprog", "progress": 35, "assignee": "", "est": 8.0, )"
      R"("estimated": true, "spent": 2.0, "remaining": 5.2, "deps": ["K-2"], "evidence": {"tests": 3}, )"
      R"("dod": {"done": 1, "total": 2}, "history": [["2025-03-02", "inprog"]], "finish": "2025-03-05", )"
      R"("deadline": null, "requestBy": "Ana", "lastActivity": "2025-03-02", "path": )" +
          json_line((hub / "cards/a/K-1.md").string()) + "}");
}

TEST_F(Record, fields_as_people_write_them) {
  // YAML reads yes and no as booleans, shown as "True" and as an empty text. An empty tag survives
  // alone but not in a list, where null becomes "None". 2025-W10-3 is the Wednesday of week 10, 5
  // March.
  expect({
      {"key", "key: 12", "\"12\""},
      {"labels", "labels: ' a, b '", "[\"a, b\"]"},
      {"labels", "labels: [' a ', '', ~, 0, ' ', 3]", "[\"a\", \"3\"]"},
      {"labels", "labels: 3", "[]"},
      {"priorityRank", "priority: ' low '", "1"},
      {"userFacing", "userFacing: yes", "\"True\""},
      {"userFacing", "userFacing: no", "\"\""},
      {"releasedIn", "releasedIn: 'v1 '", "[\"v1 \"]"},
      {"releasedIn", "releasedIn: ''", "[\"\"]"},
      {"releasedIn", "releasedIn: [' v1 ', ~, '']", "[\"v1\", \"None\"]"},
      {"releasedIn", "releasedIn: [1.10, 2]", "[\"1.10\", \"2\"]"},
      {"documentedIn", "documentedIn: {v1: x, v2: y}", "[\"v1\", \"v2\"]"},
      {"parent", "parent: ' ep-1 '", "\"EP-1\""},
      {"scope", "scope: ' Changed'", "\"changed\""},
      {"grounding", "grounding: ' Functional '", "\"functional\""},
      {"grounding", "grounding: other", "\"technical\""},
      {"deps", "dependsOn: K-2, K-3", "[\"K-2, K-3\"]"},
      {"deps", "dependsOn: [7, ' K-2']", "[\"7\", \" K-2\"]"},
      {"deps", "dependsOn: ''", "[]"},
      {"status", "status: ' To Test '", "\"To Test\""},
      {"bucket", "status: ' TO TEST '", "\"totest\""},
      {"bucket", "status: elsewhere", "\"todo\""},
      {"finish", "finishedOn: soon", "null"},
      {"finish", "finishedOn: 2025-03-05 10:00:00", "null"},
      {"deadline", "deadline: 2025-03-05", "\"2025-03-05\""},
      {"deadline", "deadline: 2025-W10-3", "\"2025-03-05\""},
  });
}

TEST_F(Record, progress_and_hours) {
  // Hours are held between 0.5 and 24, so 100 becomes 24 and 1e-3 becomes 0.5. "3h" is no number,
  // and the size S steps in with 2.5; the unknown XXL gets the default of 4.
  expect({
      {"progress", "progress: 40 %", "40"},
      {"progress", "progress: 150", "100"},
      {"progress", "progress: -5", "0"},
      {"progress", "progress: 0\nstatus: In Progress", "0"},
      {"progress", "progress: 40.5\nstatus: In Progress", "35"},
      {"progress", "progress: true\nstatus: In Progress", "35"},
      {"progress", "progress: 40\nstatus: Done", "100"},
      {"remaining", "progress: 40\nstatus: Done", "0.0"},
      {"remaining", "progress: 25\nestimateHours: 8", "6.0"},
      {"est", "estimateHours: 100", "24.0"},
      {"est", "estimateHours: 1e-3", "0.5"},
      {"est", "estimateHours: 3h\nestimate: s", "2.5"},
      {"estimated", "estimateHours: 3h\nestimate: s", "false"},
      {"est", "estimate: XXL", "4.0"},
      {"spent", "spentHours: -1", "0.0"},
      {"spent", "spentHours: ' 1.5 '", "1.5"},
  });
}

TEST_F(Record, card_types) {
  // Status, progress and hours are filled in on purpose: none of them may show in the record of a
  // node.
  const std::string node = "type: story\nstatus: Done\nprogress: 40\nestimateHours: 3\nspentHours: 2";
  EXPECT_EQ(field("node", node), "true");
  EXPECT_EQ(field("bucket", node), "\"todo\"");
  EXPECT_EQ(field("progress", node), "0");
  EXPECT_EQ(field("est", node), "0.0");
  EXPECT_EQ(field("estimated", node), "false");
  EXPECT_EQ(field("spent", node), "0.0");

  const std::string note = "type: note\nstatus: done";
  EXPECT_EQ(field("unscheduled", note), "true");
  EXPECT_EQ(field("bucket", note), "\"totest\"");
  EXPECT_EQ(field("progress", note), "80");
}

TEST_F(Record, evidence_is_a_mapping_or_nothing) {
  const auto list = read("---\ncard: {key: K-1}\nevidence: [a]\n---\n");
  ASSERT_TRUE(list);
  EXPECT_TRUE(list->evidence.empty());
}

TEST_F(Record, what_is_no_card) {
  // Among these are a byte-order mark, a missing second fence, a key outside the block, an empty
  // or zero key, an unclosed brace and a byte that is not UTF-8. Only the absence of a record is
  // checked, not the reason.
  for (const char* text :
       {"", "# text\n", "\xEF\xBB\xBF---\ncard: {key: K-1}\n---\n", "---\n---\n", "---\ncard: {key: K-1}\n",
        "---\n- card\n---\n", "---\ncard: K-1\n---\n", "---\nkey: K-1\n---\n", "---\ncard: {key: ''}\n---\n",
        "---\ncard: {key: 0}\n---\n", "---\ncard: {key: K-1\n---\n",
        "---\ncard: {key: K-1, task: \xFF}\n---\n"}) {
    EXPECT_FALSE(read(text)) << text;
  }
  // A missing file and a directory must give no record either, rather than an exception.
  EXPECT_FALSE(parse_card(cfg, hub / "cards/missing.md"));
  EXPECT_FALSE(parse_card(cfg, hub / "cards"));
}

}  // namespace
}  // namespace tarnvel::cards
