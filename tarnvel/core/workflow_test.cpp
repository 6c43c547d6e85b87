/*
 * Checks how the table of statuses is shown, saved and refused, and how cards follow it. The
 * fixture writes a configuration and cards into a folder; save and migrate run a change there and
 * give its result or refusal as one line of JSON, and the tests then read the files. The
 * configuration is loaded anew for each call, so a later step sees what an earlier one stored.
 */
#include "tarnvel/core/workflow.h"

#include <gmock/gmock.h>

#include <future>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/locks.h"
#include "tests/support/folder.h"

namespace tarnvel::workflow {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

// The first name needs quotes and escapes in YAML. Stages are given in either vocabulary: inprog
// is saved as active, while closed is already the word of the file.
constexpr std::string_view STATUSES = R"([
  {"name": "Open: \"new\"", "stage": "backlog", "progress": 0, "aliases": ["To Do"]},
  {"name": "Busy", "stage": "inprog", "progress": 40, "wip": 3},
  {"name": "Again", "stage": "rework", "progress": 60},
  {"name": "Done", "stage": "closed", "progress": 100}])";

class Workflow : public ::testing::Test {
 protected:
  Workflow() {
    // The comments and the port must survive a save. The synonym makes shipped another word for
    // Done until a save moves it into the statuses.
    hub.write("tarnvel.yml", "# ours\nlifecycle:\n  # kept\n  synonyms: {done: [shipped]}\nport: 1\n");
    hub.write("cards/a/_progress.md", "");
  }

  void add_card(const std::string& key, const std::string& status) const {
    // No status in these tests has a progress of 7, so the number shows whether a change has set
    // it.
    hub.write("cards/a/" + key + ".md",
              "---\ncard:\n  key: " + key + "\n  status: " + status + "\n  progress: 7\n---\n");
  }
  config::Config cfg() const { return config::load_config(hub.path()); }
  static Value model(std::string_view statuses = STATUSES, std::string_view transitions = "null") {
    return Map{{"statuses", json_parse(statuses)}, {"transitions", json_parse(transitions)}};
  }
  /// The result, or the status and payload of the refusal.
  static std::string outcome(const auto& change) {
    try {
      return json_line(change());
    } catch (const WorkflowError& error) {
      return std::to_string(error.status()) + " " + json_line(error.payload());
    }
  }
  std::string save(const Value& edited) const {
    return outcome([&] { return write_lifecycle(hub.path(), edited, "ada", "board"); });
  }
  std::string migrate(std::string_view from, std::string_view to) const {
    return outcome([&] { return migrate_status(hub.path(), cfg(), from, to, "ada", "board"); });
  }

  testing::Folder hub;
};

TEST_F(Workflow, counts_cards_by_status) {
  // A and B add up to 2 for In Progress, as doing is an alias of it, and F counts for Done through
  // the synonym. The draft and the blank status are counted nowhere, which leaves Parked as
  // unlisted.
  for (const auto& [key, status] : std::map<std::string, std::string>{{"A", "doing"},
                                                                      {"B", "In Progress"},
                                                                      {"C", "Parked"},
                                                                      {"D", "Draft"},
                                                                      {"E", ""},
                                                                      {"F", "Shipped"}}) {
    add_card(key, status);
  }
  const Value shown = workflow_model(cfg(), hub.path());
  EXPECT_EQ(shown.get("source"), "default");
  EXPECT_EQ(json_line(shown.get("usage")),
            R"({"To Do": 0, "In Progress": 2, "To Test": 0, "Revise": 0, "Done": 1})");
  EXPECT_EQ(json_line(shown.get("unlisted")), R"({"Parked": 1})");
  EXPECT_EQ(json_line(shown.get("stages").list().at(2)), R"({"id": "totest", "word": "review"})");
}

TEST_F(Workflow, is_saved_beside_what_people_wrote) {
  // Rules may use an alias or another case; they are stored under the names from the table.
  const Value edited = model(STATUSES, R"({"to do": ["busy"], "Done": []})");
  EXPECT_EQ(save(edited), R"({"ok": true, "changed": true})");
  const std::string text = hub.read("tarnvel.yml");
  EXPECT_THAT(text, HasSubstr(R"(  statuses:
    - { name: "Open: \"new\"", stage: backlog, progress: 0, aliases: ["To Do"] }
    - { name: "Busy", stage: active, progress: 40, wip: 3 }
    - { name: "Again", stage: rework, progress: 60 }
    - { name: "Done", stage: closed, progress: 100 }
  transitions:
    "Open: \"new\"": ["Busy"]
    "Done": []
)"));
  EXPECT_THAT(text, AllOf(HasSubstr("# ours\n"), HasSubstr("# kept\n"), HasSubstr("port: 1\n"),
                          Not(HasSubstr("synonyms"))));

  const Value shown = workflow_model(cfg(), hub.path());
  EXPECT_EQ(shown.get("source"), "hub");
  // The shown model can be sent back as it is, and an unedited one must not change the file.
  EXPECT_EQ(save(shown), R"({"ok": true, "changed": false})");
  // A model without transitions removes the stored ones.
  EXPECT_EQ(save(model()), R"({"ok": true, "changed": true})");
  EXPECT_TRUE(cfg().transitions.empty());
}

TEST_F(Workflow, refuses_what_could_not_be_used_and_leaves_the_file) {
  add_card("A", "doing");
  add_card("B", "doing");
  add_card("C", "To Test");
  const auto changed = [](std::string_view from, std::string_view to) {
    return model(replace_all(STATUSES, from, to));
  };
  // All but the last case have a fault in the model itself, found before the cards are looked at.
  // The last model is valid, but it has no place for the words doing and To Test, which cards use;
  // its payload counts both though the message names one.
  const std::pair<Value, std::string_view> cases[] = {
      {"text", R"(400 {"ok": false, "error": "a workflow needs a list of statuses", "field": "statuses"})"},
      {changed("rework", "active"), "needs at least one rework-stage status"},
      {changed("Again", "busy"), "duplicate status name/alias 'busy'"},
      {changed("Again", R"(A\u2028gain)"), "is not a valid name (1-60 characters on one line)"},
      {changed("To Do", std::string(61, 'x')), "is not a valid name"},
      {model(STATUSES, R"({"Busy": ["Gone"]})"), R"(unknown status 'Gone'", "field": "transitions"})"},
      {model(),
       R"(409 {"ok": false, "error": "status 'doing' is on 2 card(s) — keep it as an alias or move its )"
       R"(cards first", "inUse": {"doing": 2, "To Test": 1}})"},
  };
  const std::string before = hub.read("tarnvel.yml");
  for (const auto& [edited, refusal] : cases) EXPECT_THAT(save(edited), HasSubstr(refusal));
  EXPECT_EQ(hub.read("tarnvel.yml"), before);
}

TEST_F(Workflow, a_card_stays_in_its_status_when_another_one_takes_the_name_over) {
  add_card("A", "Done");
  add_card("B", "To Test");
  add_card("C", "shipped");
  // The first argument names the closing status, so that each call can decide what becomes of
  // Done, whose name now belongs to the review stage.
  const auto edited = [](std::string_view finished, const Map& renamed) {
    Value changed = model(replace_all(R"([
      {"name": "To Do", "stage": "backlog", "progress": 0},
      {"name": "Done", "stage": "review", "progress": 85, "aliases": ["To Test"]},
      {"name": "Revise", "stage": "rework", "progress": 60},
      {"name": "FINISHED", "stage": "closed", "progress": 100, "aliases": ["shipped"]}])",
                                      "FINISHED", std::string(finished)));
    changed["renamed"] = renamed;
    return changed;
  };
  // The two renamings cross: Done becomes Accepted, and To Test becomes Done. Card A must be
  // rewritten to stay finished. B and C have words that are now aliases of their own status, so
  // their files stay the same, without a log entry.
  EXPECT_EQ(save(edited("Accepted", {{"done", "Accepted"}, {"To Test", "Done"}})),
            R"({"ok": true, "changed": true})");
  EXPECT_THAT(hub.read("cards/a/A.md"), HasSubstr("status: Accepted\n  progress: 7\n"));
  EXPECT_THAT(hub.read("cards/a/A.md"), HasSubstr("status migrated from Done to Accepted by ada (board)"));
  for (const auto& [key, status] : std::map<std::string, std::string>{{"B", "To Test"}, {"C", "shipped"}})
    EXPECT_THAT(hub.read("cards/a/" + key + ".md"), EndsWith("status: " + status + "\n  progress: 7\n---\n"));

  // Whose status was removed has no other one that the name could mean.
  add_card("A", "Done");
  hub.write("tarnvel.yml", "port: 1\n");
  // Filed is not declared as the new name of Done. The old Done is thus gone, and card A would
  // slip into review, so the table is refused.
  EXPECT_THAT(save(edited("Filed", {{"To Test", "Done"}})), HasSubstr(R"("inUse": {"Done": 1})"));
  EXPECT_THAT(save(edited("Filed", {{"Done", "Nowhere"}})), HasSubstr("400"));
  add_card("D", "doing");
  // Done is settled now, but the table has no status left for doing.
  EXPECT_THAT(save(edited("Filed", {{"Done", "Filed"}})), HasSubstr(R"("inUse": {"doing": 1})"));
}

TEST_F(Workflow, migrates_the_cards_of_a_status) {
  add_card("A", "doing");
  add_card("B", "wip");
  add_card("C", "In Progress");
  add_card("D", "Released");
  // An alias moves just the cards with that word, so B and C stay. The target is an alias as well,
  // and the card gets the name of its status. The stage is the same, so the progress stays at 7.
  EXPECT_EQ(migrate("DOING", "wip"), R"({"ok": true, "migrated": 1, "cards": ["A"]})");
  EXPECT_THAT(hub.read("cards/a/A.md"), HasSubstr("status: In Progress\n  progress: 7\n"));
  EXPECT_THAT(hub.read("cards/a/A.md"),
              HasSubstr("status migrated from doing to In Progress by ada (board)"));

  // The name takes the cards with its aliases too. The stage changes here, so the progress becomes
  // that of To Do, and the log has an arrow.
  EXPECT_EQ(migrate("in progress", "todo"), R"({"ok": true, "migrated": 3, "cards": ["A", "B", "C"]})");
  EXPECT_THAT(hub.read("cards/a/B.md"), HasSubstr("status: To Do\n  progress: 0\n"));
  EXPECT_THAT(hub.read("cards/a/B.md"), HasSubstr("status migrated from wip → **To Do** by ada (board)"));

  EXPECT_THAT(migrate("To Do", "Done"), HasSubstr("409"));
  EXPECT_THAT(migrate("To Do", "To Test"), HasSubstr("cards enter review and close one by one"));
  // Released is in no table, so its card may enter a stage that is closed to those of To Do.
  EXPECT_EQ(migrate("Released", "Done"), R"({"ok": true, "migrated": 1, "cards": ["D"]})");
  EXPECT_EQ(migrate(" ", "Done"),
            R"(400 {"ok": false, "error": "name the status to move cards from", "field": "from"})");
  EXPECT_EQ(migrate("To Do", ""), R"(400 {"ok": false, "error": "unknown status ''", "field": "to"})");
}

TEST_F(Workflow, a_migration_leaves_a_card_that_was_moved_meanwhile) {
  add_card("A", "To Do");
  // A second card, which is not locked, shows how far the migration has come.
  const fs::path witness = hub.write("cards/0/Z.md", "---\ncard:\n  key: Z\n  status: To Do\n---\n");
  // Holds up the edit of card A until the test has changed it.
  auto lock = locks::lock_card(hub / "cards/a/A.md");
  auto result = std::async(std::launch::async, [&] { return migrate("To Do", "In Progress"); });
  // All cards have been found when the first is written.
  while (read_text(witness).find("migrated") == std::string::npos &&
         result.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready) {
  }
  // Written past the lock while the migration waits for it. Once it is free, the migration reads
  // the card again, finds Done and leaves it out of its result.
  add_card("A", "Done");
  lock.unlock();
  EXPECT_EQ(result.get(), R"({"ok": true, "migrated": 1, "cards": ["Z"]})");
  EXPECT_THAT(hub.read("cards/a/A.md"), HasSubstr("status: Done"));
}

}  // namespace
}  // namespace tarnvel::workflow
