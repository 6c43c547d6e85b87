/*
 * Loads hubs from a temporary folder with `load_config` and checks the statuses, transitions,
 * priorities and tiers that come out. `load` writes the hub's file and reads it at once, so a test
 * that needs a pack calls `add_pack` first. Two tests share the blocks in `PACK`; the later ones
 * bring small packs of their own.
 */
#include <gmock/gmock.h>

#include "tarnvel/core/config.h"
#include "tarnvel/core/packs.h"
#include "tests/support/folder.h"

namespace tarnvel::config {
namespace {

using tarnvel::testing::Env;
using tarnvel::testing::Folder;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Pair;

// Keeps the table's order, which `ElementsAre` then checks too.
std::vector<std::string> names(const std::vector<StatusEntry>& table) {
  std::vector<std::string> names;
  for (const StatusEntry& entry : table) names.push_back(entry.name);
  return names;
}

class Statuses : public ::testing::Test {
 protected:
  Config load(std::string_view text) {
    hub.write("hub/tarnvel.yml", text);
    return load_config(hub / "hub");
  }
  /// A pack `audit`, version 1, with the given blocks.
  void add_pack(const std::string& blocks) {
    // `blocks` is appended to the head as it stands, so it has to be YAML that starts at the top
    // level. The folders `audit/1` repeat the id and version of the head.
    hub.write("packs/audit/1/pack.yml", R"(pack: 1
id: audit
version: 1
domain: Business
task_type: Audit
name: Audit
scheduling: none
sections: []
)" + blocks);
  }

  Folder hub;
  // Has to stay below `hub`: members are built in the order of declaration, and this one uses its
  // path.
  Env packs{"TARNVEL_PACKS_DIR", (hub / "packs").string()};
};

// The card types cover each mix that `transitions_for` tells apart: `step` has rules but no table,
// `probe` both, `job` a table without rules, `area` neither. Digging's alias repeats the name of
// the hub's Checking on purpose.
constexpr const char* PACK = R"(statuses:
  - { name: Open, stage: backlog, progress: 0 }
  - { name: Checking, stage: active, progress: 40 }
  - { name: Return, stage: rework, progress: 50 }
  - { name: Filed, stage: closed, progress: 100 }
transitions: { Open: [Checking] }
guidance: { implement: Only facts., ground: Read the law. }
card_types:
  - id: step
    transitions: { Checking: [Filed] }
    fields:
      - { id: priority, label: Priority, type: select, options: [High, Low] }
  - id: probe
    name: A Probe
    unscheduled: true
    statuses:
      - { name: Waiting, stage: backlog, progress: 0 }
      - { name: Digging, stage: active, progress: 30, aliases: [checking] }
      - { name: Again, stage: rework, progress: 20 }
      - { name: Known, stage: closed, progress: 100 }
    transitions: { Waiting: [Digging] }
    fields:
      - { id: priority, label: Priority, type: select, options: [Low, 3] }
  - id: area
  - id: job
    statuses:
      - { name: Planned, stage: backlog, progress: 0 }
      - { name: Replan, stage: rework, progress: 0 }
      - { name: Over, stage: closed, progress: 100 }
hierarchy:
  tiers: [{ type: area, label: Field }, { type: job }]
  leaf: step
)";

TEST_F(Statuses, BuiltInTableWithSynonymsOfTheFile) {
  const Config cfg = load(R"(lifecycle:
  synonyms: { closed: [Shipped, "In  Progress"], active: [hacking, done, in review] }
  default_progress: { review: 95 }
)");
  EXPECT_THAT(cfg.statuses, IsEmpty());
  EXPECT_THAT(names(cfg.status_table), ElementsAre("To Do", "In Progress", "To Test", "Revise", "Done"));
  // `done` is missing because it names the status Done. `in review` could be taken because the
  // built-in aliases are set aside until the file's words are placed.
  EXPECT_THAT(cfg.status_table[1].aliases, ElementsAre("hacking", "in review"));
  EXPECT_THAT(cfg.status_table[2].aliases, ElementsAre("totest", "testing", "ready for test"));
  // The file gives no synonyms for rework, so Revise keeps its built-in aliases.
  EXPECT_THAT(cfg.status_table[3].aliases, ElementsAre("revision", "rejected", "rework"));
  EXPECT_EQ(cfg.status_progress("testing"), 95);
  EXPECT_EQ(cfg.status_lookup.at("shipped"), "done");
  // `closed` was a built-in alias of Done; the file's list for that stage replaces those aliases
  // instead of adding to them.
  EXPECT_FALSE(cfg.status_lookup.contains("closed"));
}

TEST_F(Statuses, EveryValueHasAnEntry) {
  const Config cfg = load("");
  EXPECT_EQ(cfg.status_entry(" IN PROGRESS ").name, "In Progress");
  EXPECT_EQ(cfg.status_entry("closed").name, "Done");
  for (const Value& odd : {Value(), Value("Nowhere"), Value(5), Value(List{"Done"}), Value("")}) {
    EXPECT_EQ(cfg.status_entry(odd, "no-type").name, "To Do") << literal(odd);
  }
  EXPECT_EQ(cfg.status_name("closed"), "Done");
  EXPECT_EQ(cfg.status_name(" Nowhere "), "Nowhere");
  EXPECT_EQ(cfg.status_name(Value()), "To Do");
}

// The file brings a full table, so the pack's statuses and the file's synonyms both have no
// effect, while `default_progress` still supplies missing figures.
TEST_F(Statuses, TheHubsOwnTableReplacesThePacks) {
  add_pack(PACK);
  const Config cfg = load(R"(pack: audit@1
lifecycle:
  statuses:
    - { name: New, stage: backlog, progress: 5 }
    - { name: Busy, stage: active, wip: 3 }
    - { name: Redo, stage: rework }
    - { name: Ended, stage: closed, aliases: [over] }
  synonyms: { active: [ignored] }
  default_progress: { active: 45 }
  transitions: { new: busy }
)");
  EXPECT_THAT(names(cfg.statuses), ElementsAre("New", "Busy", "Redo", "Ended"));
  EXPECT_EQ(cfg.statuses, cfg.status_table);
  // 45 comes from `default_progress`, and the last 3 is the file's `wip`.
  EXPECT_EQ(cfg.statuses[1], (StatusEntry{"Busy", "inprog", 45, {}, 3}));
  // Nothing in the file sets this figure: 60 is that of the built-in Revise.
  EXPECT_EQ(cfg.statuses[2].progress, 60);
  // The file writes `new: busy`; the result has the spelling of the table, and the single word has
  // become a list.
  EXPECT_THAT(cfg.transitions, ElementsAre(Pair("New", ElementsAre("Busy"))));
  EXPECT_EQ(cfg.transitions_for("step"), cfg.transitions) << "its rules are about the pack's statuses";
  // `probe` has a table of its own, so its rules still fit and are kept.
  EXPECT_THAT(cfg.transitions_for("probe"), ElementsAre(Pair("Waiting", ElementsAre("Digging"))));
}

TEST_F(Statuses, ReadsThePinnedPack) {
  add_pack(PACK);
  const Config cfg = load(R"(pack: audit@1
lifecycle:
  synonyms: { closed: [done, Open] }
guidance:
  implement-ai-card: Ask Ana.
)");
  EXPECT_EQ(cfg.pack_id + "@" + cfg.pack_version, "audit@1");
  EXPECT_EQ(cfg.pack_ref, "audit@1");
  EXPECT_EQ(cfg.pack->name, "Audit");
  EXPECT_EQ(cfg.scheduling, "none");

  EXPECT_THAT(names(cfg.statuses), ElementsAre("Open", "Checking", "Return", "Filed"));
  // `Open` is not added, as it already names the backlog status; `done` is free in this pack's
  // table.
  EXPECT_THAT(cfg.statuses[3].aliases, ElementsAre("done"));
  EXPECT_THAT(names(cfg.status_table_for("probe")), ElementsAre("Waiting", "Digging", "Again", "Known"));
  // Compares addresses: a type without a table gets the hub's table itself, not an equal copy.
  EXPECT_EQ(&cfg.status_table_for("step"), &cfg.status_table);
  // The same word means Checking in the hub's table and is an alias of Digging in that of `probe`.
  EXPECT_EQ(cfg.status_entry("checking", "probe").name, "Digging");

  EXPECT_THAT(cfg.transitions_for(""), ElementsAre(Pair("Open", ElementsAre("Checking"))));
  EXPECT_THAT(cfg.transitions_for("step"), ElementsAre(Pair("Checking", ElementsAre("Filed"))));
  EXPECT_THAT(cfg.transitions_for("job"), IsEmpty());

  // The hub's own status comes first, then that of `probe`. Planned of `job` is absent because
  // `job` is a tier.
  EXPECT_THAT(names(cfg.stage_statuses("todo")), ElementsAre("Open", "Waiting"));
  EXPECT_THAT(names(cfg.stage_statuses("inprog")), ElementsAre("Checking")) << "Digging's alias is taken";
  EXPECT_THAT(names(cfg.stage_statuses("done")), ElementsAre("Filed", "Known")) << "tiers have no moves";

  // `step` gives High and Low; `probe` adds only 3, since Low is already there.
  EXPECT_THAT(cfg.priorities, ElementsAre("High", "Low", "3"));
  EXPECT_EQ(cfg.priority_rank(" low "), 1);
  // A priority that is not in the list ranks one past the last index, 2.
  EXPECT_EQ(cfg.priority_rank(""), 3);

  EXPECT_TRUE(cfg.hierarchy_declared);
  EXPECT_EQ(cfg.hierarchy_leaf, "step");
  EXPECT_THAT(cfg.hierarchy_types, ElementsAre("area", "job"));
  // The last two are not from this pack; `use_pack` only adds to the set.
  EXPECT_THAT(cfg.unscheduled_types, ElementsAre("probe", "release-note", "user-guide"));
  EXPECT_EQ(cfg.tier_label("area"), "Field");
  EXPECT_EQ(cfg.tier_label("probe"), "A Probe");
  EXPECT_EQ(cfg.tier_label("other"), "other");
  EXPECT_EQ(cfg.tier_label(""), "");

  // The pack's text comes first and the file's follows after a blank line.
  EXPECT_THAT(cfg.hub_guidance, ElementsAre(Pair("ground-card", "Read the law."),
                                            Pair("implement-ai-card", "Only facts.\n\nAsk Ana.")));
}

// This pack has card types but neither statuses nor tiers, so the built-in table stays in use and
// `statuses` is empty.
TEST_F(Statuses, TypesWithTablesComeBeforeTheBuiltInOne) {
  add_pack(R"(card_types:
  - id: story
    statuses:
      - { name: Open, stage: backlog, progress: 0 }
      - { name: Return, stage: rework, progress: 50 }
      - { name: Filed, stage: closed, progress: 100 }
)");
  // The reference names no version; the one found is reported in `pack_version`, while `pack_ref`
  // stays as written.
  const Config cfg = load("pack: audit\n");
  EXPECT_EQ(cfg.pack_ref, "audit");
  EXPECT_EQ(cfg.pack_version, "1");
  EXPECT_THAT(cfg.statuses, IsEmpty());
  EXPECT_THAT(names(cfg.stage_statuses("done")), ElementsAre("Filed", "Done"));
  EXPECT_THAT(cfg.hierarchy, IsEmpty()) << "the pack's stories are ordinary cards";
  EXPECT_THAT(cfg.hierarchy_types, IsEmpty());
}

TEST_F(Statuses, ABrokenPackFailsTheHub) {
  add_pack("card_types: []\n");
  try {
    load("pack: audit@1\n");
    FAIL();
  } catch (const ConfigError& error) {
    // The error names the hub's file and its `pack` key in addition to the fault inside the pack.
    EXPECT_THAT(error.message(), HasSubstr(path_text("hub/tarnvel.yml") + ": pack: "));
    EXPECT_THAT(error.message(), HasSubstr("card_types must have at least one entry"));
  }
}

}  // namespace
}  // namespace tarnvel::config
