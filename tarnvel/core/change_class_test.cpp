/*
 * Checks the classification on cards and configurations built in memory, from the single
 * validators up to `classify` and the log text. One table of cases drives most of `classify`: each
 * row gives the stored words and the hub's kinds, then the expected result with its full reason.
 * Cards that must stay unclassified have a test of their own.
 */
#include "tarnvel/core/change_class.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tarnvel::change_class {
namespace {

using ::testing::ElementsAre;

config::Config hub_with(std::vector<std::string> kinds) {
  config::Config cfg("/hub", "p", "P");
  cfg.change_kinds = std::move(kinds);
  return cfg;
}

TEST(ChangeClass, kinds_come_from_the_hub_as_it_writes_them) {
  // An empty list must act like no configuration at all, while a list of the hub's own replaces
  // the defaults instead of adding to them.
  const config::Config plain = hub_with({}), own = hub_with({"New", "Fix", " padded "});
  EXPECT_THAT(kinds_of(), ElementsAre("feature", "fix", "chore", "analysis", "docs"));
  EXPECT_EQ(kinds_of(&plain), kinds_of());
  EXPECT_THAT(kinds_of(&own), ElementsAre("New", "Fix", " padded "));
  EXPECT_EQ(valid_kind(" FIX ", &own), "Fix");
  // Only the wanted word is trimmed, not the hub's kinds, so "padded" cannot equal " padded ".
  EXPECT_EQ(valid_kind("padded", &own), "");
  EXPECT_EQ(valid_kind("feature", &own), "");
  EXPECT_EQ(valid_kind(Value(), &own), "");
}

TEST(ChangeClass, user_facing_words) {
  for (const Value& yes : {Value(" Yes "), Value("TRUE"), Value("y"), Value(true), Value(1)}) {
    EXPECT_EQ(valid_user_facing(yes), "yes") << literal(yes);
  }
  for (const char* no : {"no", "False", "0", "N"}) EXPECT_EQ(valid_user_facing(no), "no") << no;
  // The typed values false and 0 count as nothing stored, unlike the texts "False" and "0" above,
  // which mean no.
  for (const Value& none : {Value(false), Value(0), Value(), Value(""), Value("maybe")}) {
    EXPECT_EQ(valid_user_facing(none), "") << literal(none);
  }
}

TEST(ChangeClass, classify_suggests_what_is_not_stored) {
  // An empty `reason` also says that nothing was suggested, so the loop expects `derived` to be
  // false for that row.
  struct Case {
    std::string stored_kind, stored_user_facing, task_type, layer;
    std::vector<std::string> kinds;
    std::string kind, user_facing, reason;
  };
  const std::string end = " — a suggestion until someone stores it.";
  for (const Case& c : std::vector<Case>{
           {"FIX", "True", "Story", "database", {"Fix"}, "Fix", "yes", ""},
           {"",
            "",
            "Story",
            "Backend",
            {},
            "feature",
            "yes",
            "no change kind stored — feature assumed (task type story); user-facing assumed (layer backend)" +
                end},
           {"", "no", " Bug ", "", {}, "fix", "no", "task type Bug reads as a fix" + end},
           {"docs",
            "",
            "",
            " Database ",
            {},
            "docs",
            "no",
            "layer database is not something a user sees" + end},
           {"rumour",
            "yes",
            "Bug",
            "",
            {"New", "Fix"},
            "New",
            "yes",
            "no change kind stored — New assumed (task type bug)" + end},
           {"docs", "maybe", "", "", {}, "docs", "yes", "user-facing assumed" + end},
       }) {
    cards::CardRecord card;
    // With neither a key nor a grounding the record would count as empty and not be classified.
    card.key = "K-1";
    card.grounding = "Functional";  // in other letter case it does not count
    card.changeClass = c.stored_kind;
    card.userFacing = c.stored_user_facing;
    card.issueType = c.task_type;
    card.layer = c.layer;
    const config::Config cfg = hub_with(c.kinds);
    const ChangeClassification result = classify(card, &cfg);
    EXPECT_EQ(result.kind, c.kind);
    EXPECT_EQ(result.user_facing, c.user_facing);
    EXPECT_EQ(result.reason, c.reason);
    EXPECT_EQ(result.derived, !c.reason.empty());
  }
}

TEST(ChangeClass, nodes_and_functional_cards_are_not_classified) {
  cards::CardRecord node, functional;
  node.key = functional.key = "K-1";
  // Both store a valid kind, which shows that even stored words are left out of the result for
  // such cards.
  node.changeClass = functional.changeClass = "fix";
  node.node = true;
  functional.grounding = "functional";
  for (const cards::CardRecord& card : {node, functional, cards::CardRecord()}) {
    const ChangeClassification result = classify(card);
    // The joined text is empty only when all three parts are.
    EXPECT_EQ(result.kind + result.user_facing + result.reason, "");
    EXPECT_FALSE(result.derived);
  }
}

TEST(ChangeClass, log_line) {
  EXPECT_EQ(log_line("fix", "yes"), "🏷 classified fix · user-facing");
  // The flag is compared exactly, so callers pass the "yes" that `valid_user_facing` gives, not
  // the stored spelling.
  EXPECT_EQ(log_line("fix", "Yes"), "🏷 classified fix · not user-facing");
}

}  // namespace
}  // namespace tarnvel::change_class
