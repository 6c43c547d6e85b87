/*
 * Checks the functions that keep the list of task types in tarnvel.yml and the issueType of the
 * cards in step. A test fills a folder with a configuration and cards, calls a change, and
 * compares the result, the files left behind or the refusal. Refusals go through refused, which
 * also proves that the configuration stayed as it was. A change checks the new list, then edits
 * the cards and stores the list last; the tests of failing and killed changes rest on that order.
 */
#include "tarnvel/core/type_vocab.h"

#include <gmock/gmock.h>

#include <thread>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/json.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::type_vocab {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

class TaskTypes : public ::testing::Test {
 protected:
  TaskTypes() { list("[Story, Spike, Task]"); }

  // Replaces the whole configuration. The comment, the second key and the CRLF line ends show what
  // an edit must keep. The types go in as raw YAML, so a test can pass faulty lists.
  void list(const std::string& types) const {
    hub.write("tarnvel.yml", "# ours\r\ntask_types: " + types + "\r\nport: 1\r\n");
  }
  // The type is raw YAML too. A second card with the same key overwrites the first.
  void add_card(const std::string& key, const std::string& type) const {
    hub.write("cards/a/" + key + ".md", "---\ncard:\n  key: " + key + "\n  issueType: " + type + "\n---\n");
  }
  /// Status, message and further payload of the refusal; the list may not have changed.
  std::string refused(const auto& change) const {
    const std::string before = hub.read("tarnvel.yml");
    // Stays when nothing is thrown. As the file is compared below, an accepted change must also
    // have had nothing to write.
    std::string refusal = "accepted";
    try {
      change();
    } catch (const StatusError& error) {
      Map payload = error.payload();
      EXPECT_TRUE(payload.erase("ok") && payload.erase("error"));
      refusal = std::to_string(error.status()) + " " + error.message() + " " + json_line(payload);
    }
    EXPECT_EQ(hub.read("tarnvel.yml"), before);
    return refusal;
  }

  testing::Folder hub;
};

TEST_F(TaskTypes, are_written_once_each_in_their_first_spelling) {
  // Runs of blanks shrink to one space and the ends are trimmed, so the first and third names
  // differ in case alone and the first one stays.
  const TaskTypeChange change = write_task_types(hub.path(), {" Tech \t debt", "x: y", "TECH DEBT", "é\"\\"});
  EXPECT_EQ(json_line(to_json(change)),
            R"({"ok": true, "changed": true, "types": ["Tech debt", "x: y", "é\"\\"]})");
  // The inline list becomes a block with one quoted name a line, while the lines around it and the
  // CRLF ends are kept.
  EXPECT_EQ(
      hub.read("tarnvel.yml"),
      "# ours\r\n"
      "task_types:   # the card TYPE vocabulary (issueType) — the FIRST entry is the protected default; "
      "managed from the board's ⚙ Task types tab / `tarnvel task-types`\r\n"
      "  - \"Tech debt\"\r\n  - \"x: y\"\r\n  - \"é\\\"\\\\\"\r\nport: 1\r\n");
  EXPECT_FALSE(write_task_types(hub.path(), change.types).changed);
}

TEST_F(TaskTypes, refuse_names_and_lists_that_cannot_be) {
  const auto write = [&](const std::vector<std::string>& types) {
    return refused([&] { write_task_types(hub.path(), types); });
  };
  EXPECT_EQ(write({" \t"}),
            "400 task type ' \\t' is not a valid name "
            "(1-60 chars, no brackets, braces, commas, colons or #) {}");
  // Each bad name follows a good one: a single fault refuses the whole list.
  for (const std::string name : {":x", "a[", "a]", "{a", "a}", "a,b", "a #1"}) {
    EXPECT_THAT(write({"fine", name}), StartsWith("400 ")) << name;
  }
  EXPECT_THAT(write({std::string(61, 'x')}), StartsWith("400 "));
  EXPECT_EQ(write({}), "409 at least one task type must remain — the default cannot be deleted {}");

  // A configuration in braces has no place for a block entry, which shows when the edited text is
  // parsed.
  hub.write("tarnvel.yml", "{task_types: [a]}\n");
  EXPECT_THAT(write({"b"}), HasSubstr("rendered task_types block failed to re-parse: "));
  // This text parses, but the save still fails; the comparison in refused shows that the earlier
  // file is back.
  hub.write("tarnvel.yml", "tarnvel: 99\n");
  EXPECT_THAT(write({"b"}), HasSubstr("task types save failed — previous configuration restored ("));
}

TEST_F(TaskTypes, the_model_tells_how_cards_use_them) {
  // A card with a type of its own is a node and is not counted, so Story comes to 2, from the
  // cards 3 and 6.
  hub.write_card("a/0.md", "key: S, type: story, issueType: Story");
  add_card("1", "Zeta");
  add_card("2", "story");
  add_card("3", "\" Story \"  # x");
  add_card("4", "Beta");
  add_card("5", "3");
  add_card("6", "Story");
  add_card("7", "alpha");
  add_card("8", "\"  \"");
  const TaskTypeModel model = task_types_model(hub.path());
  // Usage keeps the spellings apart, while unlisted ignores case: story is absent from it, and
  // alpha sorts before Beta. The blank type of card 8 appears in neither.
  EXPECT_EQ(json_line(to_json(model)),
            R"({"types": ["Story", "Spike", "Task"], "default": "Story", )"
            R"("usage": {"Zeta": 1, "story": 1, "Story": 2, "Beta": 1, "3": 1, "alpha": 1}, )"
            R"("unlisted": ["3", "alpha", "Beta", "Zeta"]})");
  EXPECT_EQ(cards_of_type(model.usage, "STORY"), 3);
}

TEST_F(TaskTypes, a_rename_changes_one_line_of_a_card) {
  list("[\"Spike\", 5\" pipe, Task]");
  // A card is edited when its issueType can be replaced as a line of the card block. It stays when
  // that cannot be done: an inline mapping, a comment inside a value over two lines, an earlier
  // namesake in another block or in a text, or an anchor that another line needs. A node is not
  // concerned.
  const struct {
    std::string_view what, before, after;  // "" when the card stays
  } cases[] = {
      {"plain", "card:\n  key: K\n  issueType: Spike\n  task: x",
       "card:\n  key: K\n  issueType: \"Dig\"\n  task: x"},
      {"letters, quotes, comment", "card:\n    issueType:  'SPIKE' # why\n    key: K",
       "card:\n    issueType: \"Dig\"   # why\n    key: K"},
      {"line ends", "card:\r\n  issueType: spike\r\n  key: K", "card:\n  issueType: \"Dig\"\n  key: K"},
      {"over two lines", "card:\n  issueType:\n    Spike\n  key: K\n",
       "card:\n  issueType: \"Dig\"\n  key: K\n"},
      {"a comment between its lines", "card:\n  key: K\n  issueType:\n    Spike  # why", ""},
      {"later namesakes", "card:\n  key: K\n  issueType: Spike\njira:\n  issueType: Spike",
       "card:\n  key: K\n  issueType: \"Dig\"\njira:\n  issueType: Spike"},
      {"another type", "card:\n  key: K\n  issueType: Spikes", ""},
      {"node", "card:\n  key: K\n  type: story\n  issueType: Spike", ""},
      {"inline", "card: {key: K, issueType: Spike}", ""},
      {"another block first", "jira:\n  issueType: Spike\ncard:\n  key: K\n  issueType: Spike", ""},
      {"a text first", "card:\n  key: K\n  summary: |\n    issueType: Spike\n  issueType: Spike", ""},
      {"needed elsewhere", "card:\n  key: K\n  issueType: &t Spike\n  task: *t", ""},
  };
  for (const auto& [what, before, after] : cases) {
    const std::string old = "---\n" + std::string(before) + "\n---\n\n# Body\n";
    hub.write("cards/a/k.md", old);
    // The lower case finds the listed Spike, but the log entry quotes the name as the caller gave
    // it.
    const TaskTypeChange change = rename_type(hub.path(), "spike", "Dig");
    const std::string log = "\n## Progress log\n- _" + date_text(today()) +
                            " — task type renamed spike → Dig by manager (live board)_\n";
    EXPECT_EQ(hub.read("cards/a/k.md"),
              after.empty() ? old : "---\n" + std::string(after) + "\n---\n\n# Body\n" + log)
        << what;
    EXPECT_EQ(change.cards->size(), after.empty() ? 0 : 1) << what;
    EXPECT_THAT(change.types, ElementsAre("Dig", "5\" pipe", "Task")) << what;
    // The rename took Spike out of the list, even if the card stayed, so the next case needs it
    // back.
    list("[\"Spike\", 5\" pipe, Task]");
  }

  // Names with a quote mark or an apostrophe must be found again once written: the second rename
  // reads what the first one wrote.
  add_card("k", "\"5\\\" pipe\"");
  rename_type(hub.path(), "5\" pipe", "it's");
  EXPECT_THAT(*rename_type(hub.path(), "it's", "Pipe").cards, ElementsAre("k"));
}

TEST_F(TaskTypes, follow_the_rules_of_each_change) {
  EXPECT_EQ(json_line(to_json(add_type(hub.path(), "spike"))),
            R"({"ok": true, "changed": false, "types": ["Story", "Spike", "Task"]})");
  EXPECT_THAT(add_type(hub.path(), "Tech   debt").types, ElementsAre("Story", "Spike", "Task", "Tech debt"));
  add_card("K-10", "SPIKE");
  add_card("K-2", "spike");

  const auto rename = [&](const std::string& from, const std::string& to) {
    return refused([&] { rename_type(hub.path(), from, to); });
  };
  EXPECT_EQ(rename("Bug", "Fault"), "404 task type 'Bug' is not in the project list {}");
  EXPECT_EQ(rename("Spike", "task"),
            "409 task type 'task' already exists — pick another name or remove one first {}");
  // Equal names need no change, so this passes although Bug is not listed.
  EXPECT_EQ(rename("Bug", "Bug"), "accepted");

  const auto remove = [&](const std::string& name, const std::string& to) {
    return refused([&] { remove_type(hub.path(), name, to); });
  };
  EXPECT_EQ(remove("Bug", ""), "accepted");
  EXPECT_EQ(remove("STORY", ""),
            "409 'Story' is the default task type — it cannot be deleted (rename it instead) "
            R"({"protected": "Story"})");
  // Without a target the refusal carries the number of cards and the types left to choose from.
  EXPECT_EQ(remove("spike", ""),
            "409 task type 'Spike' is on 2 cards — pick the type they move to "
            R"({"inUse": 2, "types": ["Story", "Task", "Tech debt"]})");
  EXPECT_EQ(remove("spike", " SPIKE"),
            "400 migrate_to must name ANOTHER listed task type (got ' SPIKE') "
            R"({"types": ["Story", "Task", "Tech debt"]})");
  EXPECT_THAT(remove("spike", "#"), StartsWith("400 task type '#' is not a valid name"));

  // Keys are ordered by their number, K-2 before K-10, though as plain text they would sort the
  // other way.
  EXPECT_EQ(
      json_line(to_json(remove_type(hub.path(), "spike", "tech DEBT", "ana", "command line"))),
      R"({"ok": true, "changed": true, "types": ["Story", "Task", "Tech debt"], "cards": ["K-2", "K-10"]})");
  EXPECT_THAT(hub.read("cards/a/K-2.md"),
              HasSubstr(" — task type migrated Spike → Tech debt by ana (command line)_\n"));
  // No card has Task, so the target is not needed and not checked.
  EXPECT_THAT(remove_type(hub.path(), "task", "ignored, as no card has it").types,
              ElementsAre("Story", "Tech debt"));

  // Entries that differ in case alone are one type, so the second cannot take over the cards of
  // the first.
  list("[Story, Spike, spike]");
  add_card("K-3", "Spike");
  EXPECT_THAT(remove("Spike", "spike"), StartsWith("400 migrate_to must name ANOTHER listed task type"));
}

TEST_F(TaskTypes, do_not_vanish_when_people_forgot_the_quotes) {
  // YAML reads the unquoted entry with a colon as a mapping, not as a name. Writing the list anew
  // would lose it, so each kind of change is refused.
  list("[Story, Spike, Bug: urgent]");
  add_card("K-1", "Spike");
  const std::string card = hub.read("cards/a/K-1.md");
  for (const std::string& refusal : {
           refused([&] { add_type(hub.path(), "Task"); }),
           refused([&] { rename_type(hub.path(), "Spike", "Dig"); }),
           refused([&] { remove_type(hub.path(), "Spike", "Story"); }),
       }) {
    EXPECT_EQ(refusal,
              "400 task_types: {'Bug': 'urgent'} is not a text and is ignored — put it in quotes first {}");
  }
  EXPECT_EQ(hub.read("cards/a/K-1.md"), card);
}

TEST_F(TaskTypes, a_list_that_cannot_be_written_moves_no_card) {
  // In quotes this is a text for YAML, yet not a valid name. If the list were checked after the
  // cards, they would end up with a type that it lacks.
  list("[Story, Spike, \"a, b\"]");
  add_card("K-1", "Spike");
  const std::string before = hub.read("cards/a/K-1.md");
  EXPECT_THAT(refused([&] { rename_type(hub.path(), "Spike", "Dig"); }),
              HasSubstr("task type 'a, b' is not"));
  EXPECT_THAT(refused([&] { remove_type(hub.path(), "Spike", "Story"); }),
              HasSubstr("task type 'a, b' is not"));
  EXPECT_EQ(hub.read("cards/a/K-1.md"), before);
}

/// The process is killed once a given card has the new type.
TEST_F(TaskTypes, a_killed_rename_is_finished_by_the_next) {
  SKIP_WITHOUT_TWINS();
  // Enough cards that the child should still be writing when the loop below sees the middle one
  // changed.
  constexpr int CARDS = 1000;
  const auto file = [](int card) { return "cards/a/K-" + std::to_string(card) + ".md"; };
  for (int i = 0; i < CARDS; ++i) {
    hub.write(file(i),
              "---\ncard:\n  key: K-" + std::to_string(i) + "\n  issueType: Spike\n---\nSome text.\n");
  }
  std::optional<testing::Twin> child(std::in_place, [&] { rename_type(hub.path(), "Spike", "Dig"); });
  while (hub.read(file(CARDS / 2)).find("\"Dig\"") == std::string::npos) {
    ASSERT_TRUE(child->runs()) << "it ended before";
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  }
  child.reset();

  const auto type_counts = [&] {
    const Map usage = type_usage(hub.path());
    return std::pair(cards_of_type(usage, "Spike"), cards_of_type(usage, "Dig"));
  };
  const auto [old_cards, new_cards] = type_counts();
  // Were no old card left, the kill would have come too late to show anything.
  EXPECT_GT(old_cards, 0);
  EXPECT_EQ(old_cards + new_cards, CARDS);
  // The list still has Spike, which is what allows the same rename to be called again.
  EXPECT_THAT(read_task_types(hub.path()), ElementsAre("Story", "Spike", "Task"));

  rename_type(hub.path(), "Spike", "Dig");
  EXPECT_THAT(type_counts(), ::testing::Pair(0, CARDS));
  EXPECT_THAT(read_task_types(hub.path()), ElementsAre("Story", "Dig", "Task"));
  for (int i = 0; i < CARDS; ++i) {
    const std::string text = hub.read(file(i));
    EXPECT_THAT(text, HasSubstr("\nSome text.\n\n## Progress log\n- _")) << i;
    // Cards finished before the kill are not edited twice: the first entry of this kind is also
    // the last.
    EXPECT_EQ(text.find("task type renamed"), text.rfind("task type renamed")) << "logged once: " << i;
  }
}

TEST_F(TaskTypes, a_list_with_an_anchor_moves_no_card) {
  // The labels refer to the list by its anchor, so a list written without the anchor would break
  // them.
  hub.write("tarnvel.yml", "task_types: &t [Story, Spike]\nlabels: *t\n");
  add_card("K-1", "Spike");
  const std::string card = hub.read("cards/a/K-1.md");
  EXPECT_THAT(refused([&] { rename_type(hub.path(), "Spike", "Probe", "ana", "cli"); }), StartsWith("400 "));
  EXPECT_THAT(refused([&] { remove_type(hub.path(), "Spike", "Story", "ana", "cli"); }), StartsWith("400 "));
  EXPECT_EQ(hub.read("cards/a/K-1.md"), card);
}

// Without a list the hub acts as if it had Task alone, and the first change writes a list that
// starts from it.
TEST(AHubWithoutAList, HasTheDefaultType) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "project: {id: shop}\n");
  hub.write("cards/web/k-1.md", "---\ncard:\n  key: K-1\n  issueType: Task\n---\n");
  EXPECT_THAT(task_types_model(hub.path()).types, ElementsAre("Task"));
  EXPECT_THAT(add_type(hub.path(), "Bug").types, ElementsAre("Task", "Bug"));
  // Takes the stored list away, so that the rename meets the implied default.
  hub.write("tarnvel.yml", "project: {id: shop}\n");
  EXPECT_THAT(rename_type(hub.path(), "task", "Job").types, ElementsAre("Job"));
  EXPECT_THAT(hub.read("cards/web/k-1.md"), ::testing::HasSubstr("issueType: \"Job\"\n"));
}

}  // namespace
}  // namespace tarnvel::type_vocab
