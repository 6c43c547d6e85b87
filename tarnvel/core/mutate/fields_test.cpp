/*
 * Runs edit_card, set_core_fields, stamp_released and stamp_documented against a real card file
 * and checks what is left on disk. A test first calls write(), which stores the file and remembers
 * its path in `card`; the calls under test take that path. The outcome is then compared either as
 * raw text, to prove that other lines keep their bytes, or through loaded(), which parses the
 * front matter again to show what a YAML reader would see. Refusals are checked by the returned
 * lists, by the exceptions and by the file staying as it was.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/mutate/mutate_fixture.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::mutate {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

/// Odd on purpose: comments, CR LF, keys that no program knows, an order of its own.
constexpr std::string_view ODD_CARD = R"(---
# kept by hand
x-tool: {a: [1, 2]}
card:
    task:   'Fix #12'   # the title
    ours: ~
    status: To Do
    labels:
        - 1.10
        - "ours"
# a comment at the very start
    key: K-7
evidence:
    pr: old  # link

---

# Fix

Body — text.

## Progress log
- _2024-01-01 — created_
)";

// GoogleTest builds a new fixture for each test, so each one starts with its own folder and no
// card.
class CardFile : public ::testing::Test {
 protected:
  // Must come before any call that uses `card`, since the path is empty until then.
  void write(std::string_view text) { card = folder.write("K-7.md", text); }
  std::string text() const { return folder.read("K-7.md"); }
  // Dereferences the front matter without a check, so the file must have a fenced block when this
  // is called.
  Value loaded() const {
    const std::string all = text();
    return yaml_load(front_matter(all)->yaml);
  }

  testing::Folder folder;
  fs::path card;
};

TEST_F(CardFile, only_the_meant_lines_change) {
  // The card goes in with CR LF, while the expected text below has plain LF line ends.
  write(replace_all(ODD_CARD, "\n", "\r\n"));
  const auto result =
      edit_card(card, {{"status", "In Progress"}, {"assignee", "Zoë"}, {"labels", "ui"}},
                {.log = "moved",
                 .today = MAY_1,
                 .evidence_manifest = {Map{{"id", "pr"}}, Map{{"id", "build"}, {"type", "number"}}},
                 .evidence_changes = {{"pr", "new"}, {"build", 7}},
                 .listed_labels = {{"ui", "ours"}}});
  EXPECT_THAT(result.rejected, IsEmpty());
  // Builds the expected file from the input, so comments, odd spacing and unknown keys are
  // compared too. The label 1.10 survives because the list of known labels lacks it; "ours" is
  // listed but not wanted, so it goes.
  std::string expected(ODD_CARD);
  // Each pair is one edit. A new card field lands directly below `card:`, new evidence at the end
  // of its block; the text "new" is quoted, while the number 7 stays bare and the comment after
  // `pr` is kept.
  for (const auto& [from, to] : std::vector<std::pair<std::string, std::string>>{
           {"status: To Do", "status: In Progress"},
           {"card:\n", "card:\n    assignee: \"Zoë\"\n"},
           {"labels:\n        - 1.10\n        - \"ours\"\n", "labels: [ui, \"1.10\"]\n"},
           {"pr: old  # link\n", "pr: \"new\"  # link\n    build: 7\n"},
       }) {
    expected = replace_all(expected, from, to);
  }
  // The blank line before the fence is the one that an edit may take.
  expected = replace_all(expected, "build: 7\n\n---", "build: 7\n---");
  EXPECT_EQ(text(), expected + "- _2024-05-01 — moved_\n");
}

TEST_F(CardFile, awkward_values_read_back_the_same) {
  // Values that YAML could take for something else when written bare: numbers, booleans, nulls,
  // dates, indicators and merge keys, together with control characters, line separators and
  // noncharacters.
  for (const std::string value : {"1.10",       "no",       "0",        "- x",      "In review: QA",
                                  "Blocked #2", "~",        "null",     "'q'",      "\"q\"",
                                  "a\\b",       "{x}",      "[x]",      "@x",       "%x",
                                  "&a",         "*a",       "!t",       "| x",      "> x",
                                  "?",          "x:",       "=",        "<<",       "2024-05-01",
                                  "12:30",      "0x1F",     "1_000",    ".5",       "🚀 go",
                                  "a\x01z",     "a\x7Fz",   "a\u0085z", "a\u009Fz", "a\u2028z",
                                  "a\uFEFFz",   "a\uFFFEz", "a\uFFFFz", "---",      "Zoë"}) {
    // White space inside a text is one blank after an edit; the separators among it are white space too.
    const std::string shown = collapse(value);
    // Starts from the untouched card again, so that no value meets the remains of the one before
    // it.
    write(ODD_CARD);
    edit_card(card, {{"status", value}, {"task", value}, {"labels", List{value, "x"}}},
              {.evidence_manifest = {Map{{"id", "pr"}}}, .evidence_changes = {{"pr", value}}});
    // The status is compared by its text form, so a value such as 0 may come back as a number. The
    // task below must be a text again.
    EXPECT_EQ(text_form(loaded().get("card").get("status")), shown);
    EXPECT_EQ(loaded().get("card").get("task"), Value(shown));
    // Labels are compared with the value itself, not with the collapsed form: white space inside a
    // label is kept.
    EXPECT_EQ(text_form(loaded().get("card").get("labels").list().at(0)), value);
    EXPECT_EQ(loaded().get("evidence").get("pr"), Value(shown));

    // Unlike edit_card, set_core_fields keeps the inner white space of task and story.
    set_core_fields(card, {{"status", value}, {"task", value}, {"story", value}});
    EXPECT_EQ(text_form(loaded().get("card").get("status")), trim(value));
    EXPECT_EQ(loaded().get("card").get("task"), Value(value));
    EXPECT_EQ(loaded().get("card").get("story"), Value(value));

    // The odd card has no releasedIn, so the first stamp creates the list and the second extends
    // it. The third must recognise the first value in its stored form, whatever quoting it needed,
    // and add nothing.
    EXPECT_TRUE(stamp_released(card, value)) << value;
    EXPECT_TRUE(stamp_released(card, "next")) << value;
    EXPECT_FALSE(stamp_released(card, value)) << value;
    EXPECT_EQ(text_form(loaded().get("card").get("releasedIn").list().at(0)), trim(value));
  }
}

// One edit mixes good and bad changes: a bad one is reported by name and does not hold back the
// others.
TEST_F(CardFile, refused_changes_are_listed_and_the_rest_is_written) {
  write("---\ncard:\n  key: K-7\n---\n");
  const auto result =
      edit_card(card,
                {{"status", "done"},
                 {"priority", " high"},
                 {"issueType", "STORY"},
                 {"changeClass", "Fix"},
                 {"userFacing", true},
                 {"progress", "abc"},
                 {"deadline", ""},
                 {"key", "K-8"},
                 {"task", nullptr},
                 {"size", 3}},
                {.valid_statuses = {{"To Do", "Done"}},
                 .writable_extra = {{"size", "number"}},
                 .evidence_manifest = {Map{{"id", "pr"}}, Map{{"id", "on"}, {"type", "date"}}},
                 .evidence_changes = {{"other", 1}, {"on", "soon"}, {"pr", nullptr}},
                 .valid_priorities = {{"High"}},
                 .valid_task_types = {{"Story"}}});
  // Evidence is reported before the card's fields, each group in the order given. `other` is not
  // in the manifest, "soon" is no date, and null is refused for evidence and task alike.
  EXPECT_THAT(result.rejected,
              ElementsAre("evidence.other", "evidence.on", "evidence.pr", "progress", "key", "task"));
  // `applied` holds the values as written into the YAML, quotes included. " high" takes the
  // spelling of its list, "High", but the status stays "done" although the list has "Done". True
  // becomes "yes", and an empty deadline is accepted.
  EXPECT_EQ(literal(result.applied),
            R"({'status': 'done', 'priority': '"High"', 'issueType': '"Story"', 'changeClass': '"fix"', )"
            R"('userFacing': '"yes"', 'deadline': '""', 'size': '3'})");
}

TEST_F(CardFile, vocabularies_refuse) {
  const std::string before = "---\ncard:\n  key: K-7\n---\n";
  write(before);
  EXPECT_THAT(edit_card(card, {{"status", "Open"}}, {.valid_statuses = {{"Done"}}}).rejected,
              ElementsAre("status"));
  // The allowed next statuses refuse on their own, without a list of valid ones.
  EXPECT_THAT(edit_card(card, {{"status", "Open"}}, {.allowed_next = {{}}}).rejected, ElementsAre("status"));
  // With no list of priorities given, a priority is refused, not let through.
  EXPECT_THAT(edit_card(card, {{"priority", "High"}}).rejected, ElementsAre("priority"));
  EXPECT_THAT(edit_card(card, {{"issueType", "Bug"}}, {.valid_task_types = {{}}}).rejected,
              ElementsAre("issueType"));
  // The words for changeClass and userFacing need no option: both are checked although the call
  // passes no list for them.
  EXPECT_THAT(edit_card(card, {{"changeClass", "x"}}).rejected, ElementsAre("changeClass"));
  // A log text is given, yet the comparison below expects the old file: an edit with nothing to
  // apply leaves no log entry either.
  EXPECT_THAT(edit_card(card, {{"userFacing", "maybe"}}, {.log = "x"}).rejected, ElementsAre("userFacing"));
  EXPECT_EQ(text(), before);
  // An empty list of valid statuses does not restrict anything, so "Open" passes.
  const std::vector<std::string> none;
  EXPECT_THAT(edit_card(card, {{"status", "Open"}}, {.valid_statuses = none}).rejected, IsEmpty());
}

TEST_F(CardFile, labels_that_the_hub_does_not_list_stay) {
  // Returns the new labels as they were written into the file, so the expected values show order
  // and quoting.
  const auto labels_after = [&](const std::string& current, const Value& wanted,
                                std::optional<std::vector<std::string>> listed) {
    write("---\ncard:\n  labels: " + current + "\n  key: K\n---\n");
    return edit_card(card, {{"labels", wanted}}, {.listed_labels = std::move(listed)})
        .applied.get("labels")
        .text();
  };
  // A is listed but no longer wanted, so it goes; C is unlisted and stays behind the wanted B. The
  // second c repeats C in another letter case, and the blank and null entries are dropped.
  EXPECT_EQ(labels_after("[A, C, c, ' ', ~]", "B", {{"A", "B"}}), "[B, C]");
  // An empty list means that no label is known, so A and C both stay. Without a list, as in the
  // next case, the wanted labels replace all others.
  EXPECT_EQ(labels_after("[A, C]", "B", {std::vector<std::string>()}), "[B, A, C]");
  EXPECT_EQ(labels_after("[A, C]", "B", std::nullopt), "[B]");
  // A plain text is one label and is not split at its comma, which is why it needs quotes inside
  // the new list.
  EXPECT_EQ(labels_after("C, D", "B", {{"A"}}), R"([B, "C, D"])");
  EXPECT_EQ(labels_after("1.10", "B", {{"A"}}), R"([B, "1.10"])");
  // An editor got the label 1.10 as 1.1.
  EXPECT_EQ(labels_after("[1.10]", List{"1.1", "B"}, {{"B"}}), R"(["1.10", B])");
  // Broken elsewhere: the line itself still tells the labels.
  EXPECT_EQ(labels_after("[A, C]\n  task: a: b", "B", {{"A"}}), "[B, C]");
  // Here the list itself lacks its closing bracket, so the old labels cannot be told and no labels
  // are applied.
  EXPECT_EQ(labels_after("[A, C\n  task: a: b", "B", {{"A"}}), "");
}

TEST_F(CardFile, review_needs_all_required_evidence) {
  // `x` is not required, so it must not turn up among the missing ones although no case supplies
  // it.
  const List manifest = {Map{{"id", "pr"}, {"required", true}}, Map{{"id", "ok"}, {"required", true}},
                         Map{{"id", "x"}}};
  const auto missing = [&](const std::string& status, const std::string& evidence, const std::string& target,
                           Map changes = {}) {
    const std::string before = "---\ncard:\n  status: " + status + "\nevidence: " + evidence + "\n---\n";
    write(before);
    const auto result = edit_card(card, {{"status", target}, {"task", "new"}},
                                  {.log = "x",
                                   .evidence_manifest = manifest,
                                   .evidence_changes = std::move(changes),
                                   .review_statuses = {"In Review"},
                                   .closed_statuses = {"Done"}});
    // All or nothing: while evidence is missing, the file stays as it was and even the unrelated
    // new task is not applied.
    EXPECT_EQ(result.missingEvidence.empty(), text() != before);
    EXPECT_EQ(result.missingEvidence.empty(), !result.applied.empty());
    return join(result.missingEvidence, " ");
  };
  // A blank text and a null count as missing, while 0 and false in the next case are real answers.
  // The target status is matched in any letter case.
  EXPECT_EQ(missing("Open", "{pr: ' ', ok: ~}", "in review"), "pr ok");
  EXPECT_EQ(missing("Open", "{pr: 0, ok: false}", "in review"), "");
  // Evidence sent along with the status change counts already; an empty text sent the same way
  // does not.
  EXPECT_EQ(missing("Open", "{ok: 1}", "in review", {{"pr", "link"}}), "");
  EXPECT_EQ(missing("Open", "{ok: 1}", "in review", {{"pr", ""}}), "pr");
  // The check also runs when the card is in review already and when it goes from there to a closed
  // status. Closing straight from Open, the last case, asks for nothing.
  EXPECT_EQ(missing("In Review", "{ok: 1}", "In Review"), "pr");
  EXPECT_EQ(missing("In Review", "{ok: 1}", "Done"), "pr");
  EXPECT_EQ(missing("Open", "{}", "Done"), "");
}

TEST_F(CardFile, tags_are_stamped_once) {
  write("---\ncard:\n  releasedIn: ['1.4.0', \"\", 1.10]  # ours\n---\n");
  // Tags are compared trimmed and by the text in the file: the bare 1.10 equals "1.10" and is not
  // taken for 1.1. A blank tag is ignored.
  EXPECT_FALSE(stamp_released(card, " 1.4.0 "));
  EXPECT_FALSE(stamp_released(card, "1.10"));
  EXPECT_FALSE(stamp_released(card, "  "));
  EXPECT_TRUE(stamp_released(card, "Release 2 (beta)", "shipped", MAY_1));
  EXPECT_TRUE(stamp_documented(card, "guide-2"));
  // Rewriting the list drops its empty entry and keeps the comment behind it. 1.10 gets quotes, as
  // a bare one would read back as the number 1.1. The missing log section is added at the end,
  // with one entry, because the second stamp passed no log text.
  EXPECT_EQ(text(),
            "---\ncard:\n  documentedIn: [guide-2]\n  releasedIn: [1.4.0, \"1.10\", \"Release 2 (beta)\"]  # "
            "ours\n---\n"
            "\n## Progress log\n- _2024-05-01 — shipped_\n");

  // As with labels, a plain text is a single tag, comma or not.
  write("---\ncard:\n  releasedIn: 1.1, 1.2\n---\n");
  EXPECT_TRUE(stamp_released(card, "2"));
  EXPECT_EQ(text(), "---\ncard:\n  releasedIn: [\"1.1, 1.2\", 2]\n---\n");

  // Of a mapping, the keys are taken as tags and the values are dropped.
  write("---\ncard:\n  releasedIn: {1.1: x}\n---\n");
  EXPECT_TRUE(stamp_released(card, "2"));
  EXPECT_EQ(text(), "---\ncard:\n  releasedIn: [1.1, 2]\n---\n");

  // A bare date is not turned into a tag; the stamp is refused with an exception.
  write("---\ncard:\n  releasedIn: 2024-05-01\n---\n");
  EXPECT_THROW(stamp_released(card, "2"), ValueError);
}

TEST_F(CardFile, what_is_no_card_is_left_alone) {
  for (const std::string text : {"no front matter", "---\n- a\n---\n"}) {
    write(text);
    EXPECT_THROW(edit_card(card, {{"status", "x"}}), ValueError);
    EXPECT_THROW(stamp_released(card, "x"), ValueError);
    // `this->` is needed because the loop variable hides the method of the same name.
    EXPECT_EQ(this->text(), text);
  }
  // Returns the message of the refusal, or an empty text when the edit went through.
  const auto complaint = [this](std::string_view text) -> std::string {
    write(text);
    try {
      edit_card(card, {{"status", "x"}});
      return "";
    } catch (const ValueError& error) {
      return error.message();
    }
  };
  EXPECT_EQ(complaint(""), "K-7.md has no frontmatter");
  // Valid YAML, but `card` is a flow mapping spread over two lines, so the edit is refused with a
  // hint to change it by hand.
  EXPECT_EQ(
      complaint("---\ncard: {key: K-7,\n  status: y}\n---\n"),
      "K-7.md: the card's front matter does not allow changing 'card' on its own — edit the file by hand");
}

TEST_F(CardFile, two_processes_never_leave_a_broken_file) {
  SKIP_WITHOUT_TWINS();
  write(ODD_CARD);
  const auto edit_often = [&](const std::string& key) {
    // The length runs from 1 up to 498 at i = 71 and falls back to 5 at i = 72, so the file both
    // grows and shrinks and a partial overwrite would leave a visible tail.
    for (int i = 0; i < 150; ++i) edit_card(card, {{key, std::string(1 + i * 7 % 500, 'x')}}, {.log = key});
  };
  // Parent and child edit different fields of the same file at the same time.
  testing::Twin child([&] { edit_often("assignee"); });
  edit_often("task");
  EXPECT_TRUE(child.succeeded());
  EXPECT_EQ(loaded().get("card").get("key"), Value("K-7"));
  // The file must end in a complete log entry.
  EXPECT_TRUE(text().ends_with("_\n"));
  // The card must be the sole entry in the folder: no temporary or lock file may stay behind.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), fs::directory_iterator()), 1);
}

}  // namespace
}  // namespace tarnvel::mutate
