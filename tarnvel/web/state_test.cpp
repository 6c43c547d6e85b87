/*
 * Tests the choices read from requests, the JSON of the whole board and the models of the engines.
 * The `State` fixture writes a pack and a hub into a test folder; its tests add cards, load the
 * configuration and parse the text of `board_json` back, so that broken JSON fails them too. The
 * engines are tested against a fake agent, by asking again until the background probe has
 * delivered.
 */
#include "tarnvel/web/state.h"

#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tarnvel/core/trackers.h"
#include "tests/support/agent.h"
#include "tests/support/folder.h"

namespace tarnvel::state {
namespace {

using ::testing::ElementsAre;

// Only `probe` has transitions, so the board's own `next` is null while that type's is not. `step`
// has no name, and the board is expected to show it as Step.
constexpr std::string_view PACK = R"(pack: 1
id: audit
version: 1
domain: Business
task_type: Audit
name: Audit
scheduling: time
sections: []
statuses:
  - { name: Open, stage: backlog, progress: 0 }
  - { name: Back, stage: rework, progress: 50 }
  - { name: Filed, stage: closed, progress: 100 }
card_types:
  - id: step
  - id: probe
    name: A Probe
    statuses:
      - { name: Waiting, stage: backlog, progress: 0 }
      - { name: Again, stage: rework, progress: 10 }
      - { name: Taken, stage: closed, progress: 100 }
    transitions: { Waiting: [Taken] }
)";

class State : public ::testing::Test {
 protected:
  State() {
    hub.write("packs/audit/1/pack.yml", PACK);
    hub.write("tarnvel.yml", "pack: audit@1\nsections: [{name: shop, title: The shop}]\n");
  }
  // Loads anew on each call, so it sees what a test has written since, even a replaced
  // tarnvel.yml.
  config::Config cfg() const { return config::load_config(hub.path()); }

  // Has to stand before `packs`, whose value is made from this folder: members are set up in the
  // order of their declaration.
  testing::Folder hub;
  testing::Env packs{"TARNVEL_PACKS_DIR", (hub / "packs").string()};
};

std::string shown(const Choice& choice) { return choice.ok ? choice.text : "refused"; }

/// "id:value of `key`" of each.
std::vector<std::string> column(const List& entries, std::string_view key) {
  std::vector<std::string> cells;
  for (const Value& entry : entries)
    cells.push_back(entry.get("id").text() + ":" + text_form(entry.get(key)));
  return cells;
}

TEST(Choices, are_read_from_a_request) {
  EXPECT_EQ(shown(_engine_of({})), "");
  // `model` wins over `engine`, and the blanks around it are cut off.
  EXPECT_EQ(shown(_engine_of({{"model", " codex:m-1.5 "}, {"engine", "claude"}})), "codex:m-1.5");
  EXPECT_EQ(shown(_engine_of({{"model", ""}, {"engine", "claude"}})), "claude");
  EXPECT_EQ(shown(_engine_of({{"model", "a b"}})), "refused");
  EXPECT_EQ(shown(_effort_of({{"effort", " XHigh "}})), "xhigh");
  EXPECT_EQ(shown(_effort_of({{"effort", "None"}})), "");
  EXPECT_EQ(shown(_effort_of({{"effort", 3}})), "refused");
}

TEST_F(State, the_board_has_every_card_and_tells_what_it_left_out) {
  hub.write_card("shop/pay/s.md", "key: S-1, type: story, task: Pay");
  hub.write_card("shop/pay/t.md", "key: T-1, type: probe, status: taken");
  // The byte FF is not valid UTF-8. The board must still parse, and the section's `next` is
  // expected to be empty.
  hub.write("cards/shop/_progress.md", "## Immediate next step\n\xFF");
  // The configuration names only `shop`, yet `misc` is expected as a second section.
  hub.write_card("misc/u.md", "key: U-1");
  hub.write_card("misc/broken.md", "task: no key");
  // Fixes which editors count as found, so that the expected list does not depend on the machine.
  const testing::Env ides("TARNVEL_IDES", R"(["cursor"])");
  const Value board = json_parse(board_json(cfg()));

  const Value& shop = board.get("sections").list().at(0);
  EXPECT_EQ(shop.get("title"), "The shop");
  EXPECT_EQ(shop.get("next"), "");
  // T-1 is the one done: its status Taken has the stage `closed`.
  EXPECT_EQ(shop.get("stats").get("done"), 1);
  EXPECT_EQ(shop.get("tree").get("stories").list().at(0).get("key"), "S-1");
  EXPECT_EQ(shop.get("cards").list().at(0).get("tierLabel"), "Story");
  const Value& probe = shop.get("cards").list().at(1);
  EXPECT_EQ(probe.get("path"), "cards/shop/pay/t.md");
  EXPECT_EQ(probe.get("section"), "shop");
  EXPECT_EQ(probe.get("statusName"), "Taken");
  EXPECT_EQ(board.get("sections").list().at(1).get("cards").list().at(0).get("key"), "U-1");
  EXPECT_EQ(board.get("skipped").list().at(0).get("path"), "cards/misc/broken.md");
  EXPECT_TRUE(board.get("next").is_null());
  EXPECT_EQ(json_line(board.get("ides")), R"([{"id": "cursor", "label": "Cursor"}])");
  EXPECT_EQ(json_line(board.get("types").get("probe").get("next")), R"({"Waiting": ["Taken"]})");
  EXPECT_EQ(json_line(board.get("cardTypes")), R"([{"id": "step", "name": "Step", "leaf": true}, )"
                                               R"({"id": "probe", "name": "A Probe", "leaf": false}])");
}

TEST_F(State, the_board_tells_who_handed_a_card_over_and_what_was_decided_since_yesterday) {
  const auto write = [&](const std::string& key, const std::string& status,
                         const std::vector<std::string>& log) {
    std::string lines;
    // The first entry is dated the furthest back and the last one today: three entries fall 2, 1
    // and 0 days ago.
    int days_ago = static_cast<int>(log.size()) - 1;
    for (const std::string& entry : log) {
      const Date day = add_days(cfg().today(), -days_ago--);
      lines += "- _" + date_text(day) + " — " + entry + "_\n";
    }
    hub.write_card("shop/" + key + ".md", "key: " + key + ", status: " + status,
                   "\n## Progress log\n" + lines);
  };
  // Replaces the fixture's configuration and with it the audit pack, which has no To Test or Done.
  hub.write("tarnvel.yml", "project: {id: p}\n");
  // The next step is the stock text `FIRST_STEP`, which is not shown for a section that has cards.
  hub.write("cards/shop/_progress.md",
            "## Immediate next step\n\n" + std::string(trackers::FIRST_STEP) + "\n");
  // Sent back yesterday and handed over today: the newer event counts.
  write("K-1", "To Test", {"→ **Revise** by ines: no", "→ **To Test** by mira"});
  // Accepted two days ago, so it is too old for `recent`, although its later entries are not.
  write("K-2", "Done", {"ACCEPTED → **Done** by ines (live board)", "looked at", "again"});
  // In Progress is none of the events, so yesterday's Revise is what counts.
  write("K-3", "In Progress", {"→ **Revise** by ines: no", "→ **In Progress** by mira"});
  write("K-4", "Done", {"ACCEPTED → **Done** by ines (live board)"});
  // An agent had closed it, which the guard took back.
  write("K-5", "To Test", {"status=Done by ines (cli)"});
  const Value board = json_parse(board_json(cfg()));
  const List& cards = board.get("sections").list().at(0).get("cards").list();
  EXPECT_EQ(board.get("sections").list().at(0).get("next"), "");
  EXPECT_EQ(cards.at(0).get("since"), date_text(cfg().today()));
  EXPECT_EQ(cards.at(0).get("by"), "mira");
  EXPECT_FALSE(cards.at(1).map().has("since"));
  Map recent = board.get("recent").map();
  // The date changes from day to day, so it is left out of the comparison.
  recent.erase("since");
  EXPECT_EQ(json_line(recent), R"({"accepted": ["K-4"], "sentBack": ["K-3"], "handedOver": ["K-1"]})");
}

TEST(Engines, get_their_models_in_the_background) {
  const testing::FakeAgent agent;
  const auto engines = [] { return engines_json().get("engines").list(); };
  // The first answer comes without waiting: the program is found, but its models are still an
  // empty list. This call also starts the probe.
  const List at_first = engines();
  EXPECT_THAT(column(at_first, "found"), ElementsAre("claude:True", "codex:False"));
  EXPECT_THAT(column(at_first, "models"), ElementsAre("claude:[]", "codex:[]"));
  // Every try calls `engines_json` again, until the probe has filled the cache.
  EXPECT_TRUE(testing::eventually([&] { return engines().at(0).get("models") == List{"fake-1"}; }));
}

}  // namespace
}  // namespace tarnvel::state
