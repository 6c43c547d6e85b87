/*
 * Checks the editing of tarnvel.yml on two levels. The first four tests hand strings to
 * splice_block, set_entry, add_item and remove_items and compare the whole result, so comments,
 * blank lines, indentation and line ends count as much as the values. The EditConfig tests run
 * changes through edit_config on a file in a folder of their own: what may be saved, what a failed
 * save leaves behind, and whether the file survives several threads, several processes and a kill.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <list>
#include <thread>

#include "tarnvel/base/yaml.h"
#include "tarnvel/core/config.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::config {
namespace {

using tarnvel::testing::Folder;
using ::testing::HasSubstr;
using ::testing::StartsWith;

// Has a comment and LF line ends of its own: the comment must arrive unchanged, while the CR LF
// case expects the line ends to follow the file.
const std::string LABELS = "labels:   # managed\n  - \"a\"\n";

// A missing block goes to the end behind a blank line; an existing one is swapped from its key's
// line to the end of its value. So "# old" on the key's line goes, while "# top" and "# next"
// stay.
TEST(SpliceBlock, ReplacesOnlyTheKeysLines) {
  const struct {
    std::string_view what, text, expected;
  } cases[] = {
      {"no file yet", "", "labels:   # managed\n  - \"a\"\n"},
      {"missing", "project:\n  id: shop\n", "project:\n  id: shop\n\nlabels:   # managed\n  - \"a\"\n"},
      {"missing, no last line end", "tarnvel: 1", "tarnvel: 1\n\nlabels:   # managed\n  - \"a\"\n"},
      {"comments around", "# top\nlabels: [x] # old\n# next\nport: 1\n",
       "# top\nlabels:   # managed\n  - \"a\"\n# next\nport: 1\n"},
      {"several lines, comment at column 0 inside", "labels:\n- x\n# about y\n- y\n\n# next\nport: 1\n",
       "labels:   # managed\n  - \"a\"\n\n# next\nport: 1\n"},
      {"nested and quoted namesakes",
       "a:\n  labels: [1]\nb: |\n  labels: no\nlabels:\n  - x\nc: 'labels: x'\n",
       "a:\n  labels: [1]\nb: |\n  labels: no\nlabels:   # managed\n  - \"a\"\nc: 'labels: x'\n"},
      {"doubled: the last one counts", "labels: [x]\nport: 1\nlabels: [y]\n",
       "labels: [x]\nport: 1\nlabels:   # managed\n  - \"a\"\n"},
      {"CR LF", "port: 1\r\nlabels: [x]\r\nid: 2\r\n",
       "port: 1\r\nlabels:   # managed\r\n  - \"a\"\r\nid: 2\r\n"},
      {"flow style over lines", "labels: [x,\n  y\n  ]\nport: 1\n",
       "labels:   # managed\n  - \"a\"\nport: 1\n"},
      {"null", "labels:\nport: 1\n", "labels:   # managed\n  - \"a\"\nport: 1\n"},
      {"byte-order mark", "\ufefflabels: [x]\nport: 1\n", "\ufefflabels:   # managed\n  - \"a\"\nport: 1\n"},
      {"umlauts before", "name: Bürö → ✔\nlabels: [ä]\nport: 1\n",
       "name: Bürö → ✔\nlabels:   # managed\n  - \"a\"\nport: 1\n"},
  };
  for (const auto& [what, text, expected] : cases) {
    const std::string result = splice_block(std::string(text), LABELS, "labels");
    EXPECT_EQ(result, expected) << what;
    // The second splice has to find the block that the first one wrote; otherwise every save would
    // append another copy.
    EXPECT_EQ(splice_block(result, LABELS, "labels"), result) << what;
    // Reads the result back as YAML: of doubled keys the last one counts, so replacing the first
    // would leave `[y]` in force.
    EXPECT_EQ(yaml_load(result).get("labels"), Value(List{"a"})) << what;
  }
}

// The item is YAML source, not a plain value: `"A"` with its quotes is a text, and nullopt removes
// the entry. Further lines of an item move two blanks deeper than the entry, empty ones stay
// empty, so the block text under `code: |2-` begins at column 4.
TEST(SetEntry, TouchesOneEntry) {
  const struct {
    std::string_view what, text;
    std::optional<std::string> item;
    std::string_view expected;
  } cases[] = {
      {"missing block", "id: 1\n", "\"A\"", "id: 1\n\nproject:\n  code: \"A\"\n"},
      {"removed from a missing block", "id: 1\n", std::nullopt, "id: 1\n"},
      {"inserted in the block's indentation", "project:\n    id: shop\n\n# next\nport: 1\n", "\"A\"",
       "project:\n    id: shop\n    code: \"A\"\n\n# next\nport: 1\n"},
      {"inserted at the end of the file", "project:\n  id: shop", "\"A\"",
       "project:\n  id: shop\n  code: \"A\"\n"},
      {"replaced", "project:\n  code: B\n  id: shop\n", "\"A\"", "project:\n  code: \"A\"\n  id: shop\n"},
      {"equal, written otherwise", "project:\n  code: A  # short\n", "\"A\"",
       "project:\n  code: A  # short\n"},
      {"same letters, another kind", "project:\n  code: 12\n", "\"12\"", "project:\n  code: \"12\"\n"},
      {"removed with all its lines", "project:\n  code:\n    - x\n    - y\n  id: shop\n", std::nullopt,
       "project:\n  id: shop\n"},
      {"empty block keeps its comment", "project:   # who we are\nport: 1\n", "\"A\"",
       "project:   # who we are\n  code: \"A\"\nport: 1\n"},
      {"empty flow mapping", "project: {}   # who\nport: 1\n", "\"A\"",
       "project:   # who\n  code: \"A\"\nport: 1\n"},
      {"explicit null", "project: ~\n", "\"A\"", "project:\n  code: \"A\"\n"},
      {"CR LF", "project:\r\n  id: shop\r\n", "\"A\"", "project:\r\n  id: shop\r\n  code: \"A\"\r\n"},
      {"several lines", "project:\n  id: shop\n", "|2-\n- one\n\n- two",
       "project:\n  id: shop\n  code: |2-\n    - one\n\n    - two\n"},
      {"a list", "project:\n  code: 1\n", "\n- x\n- y", "project:\n  code:\n    - x\n    - y\n"},
      {"doubled block: the last one counts", "project:\n  code: B\nproject:\n  id: shop\n", "\"A\"",
       "project:\n  code: B\nproject:\n  id: shop\n  code: \"A\"\n"},
  };
  for (const auto& [what, text, item, expected] : cases) {
    const std::string result = set_entry(std::string(text), "project", "code", item);
    EXPECT_EQ(result, expected) << what;
    // A repeated call must change nothing. For an item this rests on same_value, which compares
    // kind and value: `A` equals `"A"` and keeps its spelling, but `12` differs from `"12"` and is
    // rewritten.
    EXPECT_EQ(set_entry(result, "project", "code", item), result) << what;
  }
  // Entries within braces have no lines of their own, so there is no indentation to copy for a new
  // one.
  EXPECT_THROW(set_entry("project: { id: shop }\n", "project", "code", "\"A\""), ConfigError);
  // Removal has to throw as well: handing the text back unchanged would look like success although
  // `code` is still there.
  EXPECT_THROW(set_entry("project: { code: B }\n", "project", "code", std::nullopt), ConfigError);
}

// The indentation comes from the list's first item, or is two blanks if there is none. Comments
// that are indented below the last item stay above the new one; a comment at column 0 belongs to
// what follows, so the item goes before it.
TEST(AddItem, AppendsInTheListsOwnIndentation) {
  const struct {
    std::string_view text, expected;
  } cases[] = {
      {"", "knowledge:\n  - new\n"},
      {"id: 1\n", "id: 1\n\nknowledge:\n  - new\n"},
      {"knowledge:\n- a\n# next\nport: 1\n", "knowledge:\n- a\n- new\n# next\nport: 1\n"},
      {"knowledge:   # read FIRST\n             # files\n    - { path: a }\n\nport: 1\n",
       "knowledge:   # read FIRST\n             # files\n    - { path: a }\n    - new\n\nport: 1\n"},
      {"knowledge: []   # none\nport: 1\n", "knowledge:   # none\n  - new\nport: 1\n"},
      {"knowledge:\n  []   # later\nport: 1\n", "knowledge:   # later\n  - new\nport: 1\n"},
      {"knowledge:\n  - a", "knowledge:\n  - a\n  - new\n"},
      {"knowledge:\n  - |\n    a", "knowledge:\n  - |\n    a\n  - new\n"},
      {"knowledge:\n  - a\n  # about a\n# next\n", "knowledge:\n  - a\n  # about a\n  - new\n# next\n"},
      {"knowledge:\r\n  - a\r\n", "knowledge:\r\n  - a\r\n  - new\r\n"},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(add_item(std::string(text), "knowledge", "new"), expected) << text;
  }
  try {
    // The list has a value but no item with a line of its own, which add_item refuses instead of
    // rewriting it.
    add_item("knowledge: [a]\n", "knowledge", "new");
    FAIL();
  } catch (const ConfigError& error) {
    EXPECT_EQ(error.message(), "knowledge is written on one line — edit it by hand");
  }
}

// An item takes along the comments that are indented deeper than its dash: "# inside" at column 4
// goes, "# end" at column 2 stays. The `- path: a` within the note is block text, not an item, and
// goes with its owner.
TEST(RemoveItems, TakesTheLinesOfTheseItemsOnly) {
  const auto without_b = [](const std::string& text) {
    return remove_items(text, "knowledge", [](const Value& item) { return item.get("path") == "b"; });
  };
  EXPECT_EQ(
      without_b(
          "knowledge:\n  # first\n  - path: b\n    # inside\n\n  # second\n  - { path: a }\n  - path: b\n"
          "    note: |\n      - path: a\n      # a text\n  # end\nport: 1\n"),
      "knowledge:\n  # first\n\n  # second\n  - { path: a }\n  # end\nport: 1\n");
  // The last line has no line end, and removing the item before it must not add one.
  EXPECT_EQ(without_b("knowledge:\r\n- path: b\r\n- path: c"), "knowledge:\r\n- path: c");
  // Without item lines the text comes back as it is, before any parsing; that is why even the
  // unclosed `{` does not throw here.
  for (const std::string other : {"", "port: 1\n", "knowledge: [{ path: b }]\n", "knowledge: {\n"}) {
    EXPECT_EQ(without_b(other), other);
  }
  // Removing the item would take away the anchor that `files` refers to. with_list notices that
  // more than the list would change and refuses.
  EXPECT_THROW(without_b("knowledge:\n- &b { path: b }\nfiles: *b\n"), ConfigError);
}

TEST(EditConfig, WritesOnlyWhatLoads) {
  const Folder hub;
  const std::string old = "# ours\r\nproject: { id: shop }\r\n";
  const fs::path file = hub.write("tarnvel.yml", old);
  fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write);

  // An unchanged text returns false before it is parsed or written.
  EXPECT_FALSE(edit_config(hub.path(), [](const std::string& text) { return text; }));
  try {
    // The brace is never closed, so parse_config throws before write_text is reached, and
    // change_file wraps the error in its own message.
    edit_config(hub.path(), [](const std::string& text) { return text + "labels: {\r\n"; });
    FAIL();
  } catch (const ConfigError& error) {
    EXPECT_THAT(error.message(), StartsWith("save failed — previous configuration restored ("));
    EXPECT_THAT(error.message(), HasSubstr("it is not valid YAML"));
  }
  EXPECT_EQ(hub.read("tarnvel.yml"), old);
  // The change runs outside change_file's try block, so its own exception reaches the caller
  // unwrapped.
  EXPECT_THROW(edit_config(hub.path(), [](const std::string&) -> std::string { throw ValueError("no"); }),
               ValueError);
  EXPECT_EQ(hub.read("tarnvel.yml"), old);

  EXPECT_TRUE(edit_config(hub.path(), [](const std::string& text) { return text + "port: 1\r\n"; }));
  EXPECT_EQ(hub.read("tarnvel.yml"), old + "port: 1\r\n");
  // Counts the entries of the folder: tarnvel.yml must be the only one, after failed saves too.
  EXPECT_EQ(std::distance(fs::directory_iterator(hub.path()), {}), 1) << "no temporary file stays";
  // Stands behind the other checks, so that a skip costs only the one for permissions.
  SKIP_WITHOUT_MODES();
  EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

// The same empty file is accepted at first and refused later; the difference is whether git can
// tell that it once had words.
TEST(EditConfig, RefusesAFileThatALossOfPowerHasEmptied) {
  const Folder hub;
  hub.write("tarnvel.yml", "");
  const auto add = [&] {
    return edit_config(hub.path(), [](const std::string& old) { return old + "port: 1\n"; });
  };
  EXPECT_TRUE(add()) << "it was always empty";
  // The file holds `port: 1` by now, so the repository is made around a file with text, which the
  // next line empties.
  testing::make_repository(hub.path());
  hub.write("tarnvel.yml", "");
  EXPECT_THROW(add(), ConfigError);
  // The refusal comes before the change is called, so nothing has been written.
  EXPECT_EQ(hub.read("tarnvel.yml"), "");
}

// Reading, changing and writing have to happen under one lock. If two threads read the same old
// text, the later write would drop the other's label and fewer than eight would remain.
TEST(EditConfig, LosesNoChangeOfManyThreads) {
  const Folder hub;
  hub.write("tarnvel.yml", "labels: []\n");
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&hub, i] {
      edit_config(hub.path(),
                  [i](const std::string& text) { return add_item(text, "labels", std::to_string(i)); });
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(load_config(hub.path()).labels.size(), 8u);
}

TEST(EditConfig, LosesNoChangeOfManyProcesses) {
  SKIP_WITHOUT_TWINS();
  const Folder hub;
  hub.write("tarnvel.yml", "labels: []\n");
  // Four processes with ten numbers each give 0 to 39 without a duplicate, so 40 labels mean that
  // no save was lost. A mutex that works only within one process would not be enough.
  const auto add = [&](int i) {
    edit_config(hub.path(),
                [i](const std::string& text) { return add_item(text, "labels", std::to_string(i)); });
  };
  std::list<testing::Twin> children;
  for (int process = 0; process < 4; ++process) {
    children.emplace_back([&] {
      for (int i = 0; i < 10; ++i) add(10 * process + i);
    });
  }
  for (testing::Twin& child : children) EXPECT_TRUE(child.succeeded());
  EXPECT_EQ(load_config(hub.path()).labels.size(), 40u);
}

/// Kills a process that saves without end, again and again: the file is whole each time.
TEST(EditConfig, AKilledProcessLeavesAWholeFile) {
  SKIP_WITHOUT_TWINS();
  const Folder hub;
  // A long body makes each save take longer, which raises the chance that the kill falls into a
  // write.
  const std::string body(200'000, 'x');
  hub.write("tarnvel.yml", "project: { id: a }\n# " + body + " end\n");
  for (int round = 0; round < 20; ++round) {
    std::optional<testing::Twin> child(std::in_place, [&] {
      // The letter changes with each pass because edit_config does not write a text equal to the
      // old one. The loop has no end of its own; only child.reset() stops it.
      for (char letter = 'a';; letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1)) {
        edit_config(hub.path(), [&](const std::string&) {
          return "project: { id: " + std::string(1, letter) + " }\n# " + body + " end\n";
        });
      }
    });
    // The wait grows from 5,000 to 37,300 microseconds over the 20 rounds, so the kills fall at
    // different points of a save.
    std::this_thread::sleep_for(std::chrono::microseconds(5'000 + 1'700 * round));
    child.reset();
    const std::string text = hub.read("tarnvel.yml");
    // The 26 are the 21 characters before the body and the 5 of " end\n". Each letter gives the
    // same size, so it does not matter which save was the last.
    ASSERT_EQ(text.size(), body.size() + 26) << round;
    ASSERT_TRUE(text.ends_with(" end\n")) << round;
  }
}

}  // namespace
}  // namespace tarnvel::config
