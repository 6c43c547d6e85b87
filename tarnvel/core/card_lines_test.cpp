/*
 * Checks the rendering of values, the edits of front matter lines and the file writers against
 * exact expected texts. The first tests work on strings alone, mostly as tables of input and
 * result; the last three write real files into a temporary folder and read them back. Exact texts
 * matter here because the code promises to leave comments, order and indentation alone, which a
 * comparison of parsed values would not show.
 */
#include "tarnvel/core/card_lines.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/yaml.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::mutate {
namespace {

using ::testing::HasSubstr;

// A fixed date keeps the expected log entries independent of the clock.
constexpr Date MAY_1{std::chrono::year(2024), std::chrono::month(5), std::chrono::day(1)};

// Covers every form through `_fmt` and the type names through `_fmt_typed`, both with values that
// are accepted and with ones that must throw.
TEST(CardLines, values_are_rendered_by_key_and_type) {
  struct Case {
    std::string key;
    Value value;
    std::string text;
  };
  // The pairs show where quoting starts. "In review: QA" and "Blocked #2" would read as a mapping
  // and a comment without quotes, and "No" as a flag. In lists 1.10 needs quotes because a number
  // would lose its zero, while 2024 survives bare. 2024-W18-3 is the Wednesday of ISO week 18,
  // which is 1 May.
  for (const Case& c : std::vector<Case>{
           {"progress", "40", "40"},
           {"estimateHours", 2.5, "2.5"},
           {"spentHours", " 3.0 ", "3"},
           {"progress", true, "1"},
           {"progress", 1e20, "100000000000000000000"},
           {"estimateHours", 0.00001, "1e-05"},
           {"deadline", "", R"("")"},
           {"deadline", "20240501", "2024-05-01"},
           {"finishedOn", "2024-W18-3", "2024-05-01"},
           {"task", "  Fix\nthe  login ", R"("Fix the login")"},
           {"assignee", "Zoë", R"("Zoë")"},
           {"status", "In  Progress", "In Progress"},
           {"status", "In review: QA", R"("In review: QA")"},
           {"status", "Blocked #2", R"("Blocked #2")"},
           {"status", "No", R"("No")"},
           {"labels", "ui, backend,,", "[ui, backend]"},
           {"labels", List{"1.4.0", "web app", "x,y", ""}, R"([1.4.0, web app, "x,y", ""])"},
           {"labels", List{"1.10", "no", "0", "- x", "2024"}, R"(["1.10", "no", "0", "- x", 2024])"},
       }) {
    EXPECT_EQ(_fmt(c.key, c.value), c.text) << c.key;
  }
  EXPECT_EQ(_fmt_typed("select", "Feature"), R"("Feature")");
  EXPECT_EQ(_fmt_typed("number", 7), "7");
  // The capital letter makes it an unknown type, so the number falls through to quoted text.
  EXPECT_EQ(_fmt_typed("Number", 7), R"("7")");
  EXPECT_EQ(_fmt_typed("tags", "a, ,"), "[a]");
  // Empty text is refused for a number, though the table above accepts it for a date.
  for (const char* bad : {"abc", "inf", "nan", ""}) EXPECT_THROW(_fmt("progress", bad), ValueError) << bad;
  // A month that does not exist, missing zero padding, a missing day and an added time are all
  // refused rather than guessed at.
  for (const char* bad : {"2024-13-01", "2024-5-1", "2024-05", "2024-05-01 10:00"}) {
    EXPECT_THROW(_fmt("deadline", bad), ValueError) << bad;
  }
}

TEST(CardLines, a_comment_is_told_from_a_number_sign_in_the_value) {
  // The expected comments include the blanks before the sign, since `set` puts them back as they
  // were. The rows with \" and '' fail if an escape closes the quote too early; the one with
  // "it's" fails if an apostrophe inside a word opens one.
  for (const auto& [value, comment] : std::vector<std::pair<std::string, std::string>>{
           {" open   # set by agent", "   # set by agent"},
           {" 'a # b'", ""},
           {" 'x' # y", " # y"},
           {" a#b", ""},
           {R"( "a \" # b" # c)", " # c"},
           {" 'it''s # 1' # c", " # c"},
           {" it's # c", " # c"},
           {" # c\r\n", " # c"},
       }) {
    EXPECT_EQ(_trailing_comment(value), comment) << value;
  }
}

// Each row sets one key to NEW and compares the whole text, so a stray change to any other line
// shows up.
TEST(CardLines, only_the_lines_of_a_key_change) {
  struct Case {
    std::string before, block, key, after;
    // Matters only for keys that have no line yet; rows about the end of a block switch it off.
    bool prepend = true;
  };
  for (const Case& c : std::vector<Case>{
           {"card:\n  status: open  # from template\n  x: 1", "card", "status",
            "card:\n  status: NEW  # from template\n  x: 1"},
           {"card:\n  task: 'Fix #12'\r\n  x: 1\n", "card", "task", "card:\n  task: NEW\n  x: 1"},
           // A missing key goes to the start, or behind the blank lines at the end.
           {"card:\n    key: K\njira:\n  a: 1", "card", "status",
            "card:\n    status: NEW\n    key: K\njira:\n  a: 1"},
           {"evidence:\n  a: 1\n\njira: 1", "evidence", "b", "evidence:\n  a: 1\n\n  b: NEW\njira: 1", false},
           {"evidence:\njira: 1", "evidence", "b", "evidence:\n  b: NEW\njira: 1", false},
           {"card:\n  key: K", "evidence", "b", "card:\n  key: K\n\nevidence:\n  b: NEW", false},
           {"", "card", "status", "card:\n  status: NEW"},
           // The card's own key, not one below another key; comments at the very start end nothing.
           {"card:\n  links:\n    status: deep\n  status: own", "card", "status",
            "card:\n  links:\n    status: deep\n  status: NEW"},
           {"card:\n  key: K\n# note\n  status: own", "card", "status",
            "card:\n  key: K\n# note\n  status: NEW"},
           {"cardinal:\n  status: x\ncard:\n  status: y", "card", "status",
            "cardinal:\n  status: x\ncard:\n  status: NEW"},
           // Everything that belongs to the old value goes with it.
           {"card:\n  labels:  # ours\n    - a\n    - b\n  x: 1", "card", "labels",
            "card:\n  labels: NEW  # ours\n  x: 1"},
           {"card:\n  labels:\n  - a\n  - b\n  x: 1", "card", "labels", "card:\n  labels: NEW\n  x: 1"},
           {"card:\n  task: >\n    long\n\n    text\n  x: 1", "card", "task", "card:\n  task: NEW\n  x: 1"},
           {"card:\n  note: |\n    status: no key\n  status: own", "card", "status",
            "card:\n  note: |\n    status: no key\n  status: NEW"},
           // A block on its header's line gets lines of its own.
           {"card: {}  # mine", "card", "status", "card:  # mine\n  status: NEW"},
           {"card: {key: K-7, progress: 40, parent: ~, labels: [1.10, no], at: {a: b}}", "card", "status",
            "card:\n  status: NEW\n  key: \"K-7\"\n  progress: \"40\"\n  parent: null\n  labels: [1.10, no]\n"
            "  at: {\"a\": b}"},
           {"card: {status: x}", "card", "status", "card:\n  status: NEW"},
           {"evidence: see the wiki", "evidence", "b", "evidence: # see the wiki\n  b: NEW", false},
           // Where the YAML is broken elsewhere, lines are taken at their word.
           {"card:\n  task: a: b\n  status: x  # c\n  y: 1", "card", "status",
            "card:\n  task: a: b\n  status: NEW  # c\n  y: 1"},
       }) {
    // NEW stands for text that is already rendered and goes in as it is. The results have no LF at
    // their end, even where the input had one, because `Lines::text` takes it off.
    EXPECT_EQ(_set_mapping_values(c.before, c.block, {{c.key, "NEW"}}, c.prepend), c.after) << c.before;
  }
  // With no values even the CRLF and the inline block stay, though any real edit would rewrite
  // both.
  EXPECT_EQ(_set_mapping_values("card: {a: 1}\r\n", "card", {}, true), "card: {a: 1}\r\n");
  // Each missing key is inserted at the top in turn, so b ends up above a.
  EXPECT_EQ(_set_mapping_values("card:", "card", {{"a", "1"}, {"b", "2"}}, true), "card:\n  b: 2\n  a: 1");
}

TEST(CardLines, a_change_that_could_not_take_effect_is_refused) {
  // The rows fail at different points. A header whose value runs on is refused in `open_block`.
  // With "&s open" the edit goes through at first, but the anchor is gone, the alias *s has
  // nothing to refer to, and the second reading in `require_only` fails.
  for (const char* fm : {
           "card: {key: K,\n  status: x}",                              // goes on behind its line
           "card:\n  status: &s open\n  was: *s",                       // others refer to the old value
           "card:\n  ? status\n  : open",                               // in a form of its own
           "  card: {key: K}",                                          // its keys would stand beside it
           "? card\n: status: open",                                    // the whole block is
           "base: &b {x: 1}\ncard: &c\n  <<: *b\n  key: K\nother: *c",  // others take it over
           "card:\n- status",                                           // no mapping
           "{card: {status: x}}",                                       // all on one line
           "card: {key: K, status: x\nother: [",                        // broken, and on one line
       }) {
    EXPECT_THROW(_set_mapping_values(fm, "card", {{"status", "NEW"}}, true), ValueError) << fm;
  }
}

TEST(CardLines, a_dropped_key_is_gone) {
  // The key `scope` stands twice in the block and once more below `deep`, so the test tells
  // duplicates from a nested key of the same name.
  const std::string fm =
      "card:\n  scope: a\n  labels:\n  - x\n  scope: b  # twice\n  deep:\n    scope: c\njira:\n  key: 1";
  // Both lines of the block go, the second along with its comment; the one below `deep` stays.
  EXPECT_EQ(_drop_mapping_key(fm, "card", "scope"),
            std::pair(std::string("card:\n  labels:\n  - x\n  deep:\n    scope: c\njira:\n  key: 1"), true));
  // List items at the same indentation as their key belong to its value and are removed with it.
  EXPECT_EQ(_drop_mapping_key(fm, "card", "labels").first,
            "card:\n  scope: a\n  scope: b  # twice\n  deep:\n    scope: c\njira:\n  key: 1");
  // `key` exists only in the other block, so nothing may be dropped and the text must come back
  // unchanged.
  EXPECT_EQ(_drop_mapping_key(fm, "card", "key"), std::pair(fm, false));
  // A key inside an inline block has no line of its own and is reported as not removed.
  EXPECT_EQ(_drop_mapping_key("card: {scope: a}", "card", "scope"),
            std::pair(std::string("card: {scope: a}"), false));
}

TEST(CardLines, log_entries_go_to_the_end) {
  const std::string heading = "\n## Progress log\n";
  // Surplus LFs at the end are cut before the entry, and an existing heading is not added again.
  // The row with a later section shows that the entry goes to the end of the text and not below
  // the heading. The last row has a deeper heading, which is found because the search looks for a
  // part of the text.
  for (const auto& [before, after] : std::vector<std::pair<std::string, std::string>>{
           {"Body.\n\n\n", "Body.\n" + heading + "- _2024-05-01 — x_\n"},
           {heading, heading + "- _2024-05-01 — x_\n"},
           {heading + "- a\n\n\n", heading + "- a\n- _2024-05-01 — x_\n"},
           {heading + "\n## More\ntext", heading + "\n## More\ntext\n- _2024-05-01 — x_\n"},
           {"### Progress log", "### Progress log\n- _2024-05-01 — x_\n"},
       }) {
    EXPECT_EQ(_with_log(before, "x", MAY_1), after);
  }
  // An empty log returns the text before any tidying, so both LFs stay.
  EXPECT_EQ(_with_log("a\n\n", "", MAY_1), "a\n\n");
  // Line breaks in the log become blanks; otherwise its second part would start a heading of its
  // own in the card.
  EXPECT_THAT(_with_log("a", "sent back:\n\n## not a heading", MAY_1),
              HasSubstr("— sent back: ## not a heading_\n"));
}

TEST(CardLines, a_link_that_takes_the_cards_place_meanwhile_leads_nowhere) {
  SKIP_WITHOUT_LINKS();
  const testing::Folder folder;
  const fs::path card = folder.write("cards/k-1.md", "---\ncard: {}\n---\n");
  const fs::path kept = folder.write("profile", "kept");
  // `edit_front_matter` calls this between reading and writing, which is the moment when a swapped
  // path could send the write to another file.
  const auto change = [&](std::string_view) {
    fs::remove(card);
    fs::create_symlink(kept, card);
    return std::optional<std::string>("card:\n  key: K-1\n");
  };
  EXPECT_TRUE(edit_front_matter(card, "", change, "", {}));
  // The write must replace the link itself: the file it points to keeps its text, and the card's
  // path holds the new content.
  EXPECT_EQ(folder.read("profile"), "kept");
  EXPECT_THAT(folder.read("cards/k-1.md"), HasSubstr("key: K-1"));
}

TEST(CardLines, core_fields_are_set_as_they_are_given) {
  const testing::Folder folder;
  // CRLF line ends in the file show that the result is written with LF throughout.
  const fs::path card = folder.write("K-7.md", "---\r\ncard:\r\n  key: K-7\r\n---\r\n\r\nBody\r\n");
  const auto result = set_core_fields(card,
                                      {{"scope", "changed"},
                                       {"task", "A  B"},
                                       {"story", "x"},
                                       {"parent", ""},
                                       {"progress", "0"},
                                       {"dependsOn", List{"K-1", "K-2"}},
                                       {"type", "a: b\nc"}},
                                      "flagged", MAY_1);
  // The keys stand in reverse order of the values because each is put at the top. `task` keeps its
  // double blank, `type` keeps its line break as an escape within quotes, and `progress` stays a
  // bare 0.
  EXPECT_EQ(folder.read("K-7.md"),
            "---\ncard:\n  type: \"a: b\\nc\"\n  dependsOn: [K-1, K-2]\n  progress: 0\n  parent: \"\"\n"
            "  story: \"x\"\n  task: \"A  B\"\n  scope: changed\n  key: K-7\n---\n\nBody\n\n## Progress log\n"
            "- _2024-05-01 — flagged_\n");
  // `applied` holds the rendered text with its quotes, not the value that was passed in.
  EXPECT_EQ(result.applied.get("task").text(), "\"A  B\"");
}

TEST(CardLines, a_core_field_is_removed_with_one_entry) {
  const testing::Folder folder;
  // Both fences have trailing blanks, which shows below which of them is written anew.
  const std::string text = "---  \ncard:\n  scope: changed\n  key: K\n---  \n\nBody\n";
  const fs::path card = folder.write("K.md", text);
  // The key is missing, so the file must stay the same to the byte, without a log entry although a
  // text for it was given.
  EXPECT_FALSE(remove_core_field(card, "parent", "x"));
  EXPECT_EQ(folder.read("K.md"), text);
  EXPECT_TRUE(remove_core_field(card, "scope", "kept", MAY_1));
  // The opening fence has lost its blanks and the closing one has kept them, as only the text
  // behind the YAML is carried over.
  EXPECT_EQ(folder.read("K.md"),
            "---\ncard:\n  key: K\n---  \n\nBody\n\n## Progress log\n- _2024-05-01 — kept_\n");

  const fs::path plain = folder.write("plain.md", "no card\n");
  try {
    remove_core_field(plain, "scope");
    // Reached only when nothing was thrown; without it the test would pass in that case.
    FAIL();
  } catch (const ValueError& error) {
    EXPECT_EQ(error.message(), "plain.md: no frontmatter");
  }
  // A missing file gives its own error type, not the `ValueError` for a card without front matter.
  EXPECT_THROW(set_core_fields(folder / "missing.md", {{"scope", "x"}}), FileMissing);
}

}  // namespace
}  // namespace tarnvel::mutate
