/*
 * Runs the card commands from end to end in a temporary git repository that holds one card, K-1.
 * Besides the printed replies, the tests look at the card files and the git log, since claiming
 * commits and classifying writes. Refusals are checked by their messages, some of which appear
 * after a leading 1.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/paths.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

class CardCommands : public ::testing::Test {
 protected:
  CardCommands() {
    // An empty configuration is enough: the default hierarchy supplies the epic and story tiers,
    // and undeclared sections are accepted.
    hub.write("tarnvel.yml", "");
    hub.write("cards/a/k-1.md", "---\ncard:\n  key: K-1\n---\n");
    testing::make_repository(hub.path());
  }
  std::string run(const std::vector<std::string>& words) const {
    return testing::run_command(words, hub.path());
  }

  testing::Folder hub;
};

TEST_F(CardCommands, a_card_is_started_once) {
  const testing::Env ana("TARNVEL_ACTOR", "ana");
  EXPECT_THAT(run({"card", "start", "k-1"}), StartsWith("✔ K-1 → In Progress · ana\n"));
  EXPECT_EQ(testing::git(hub.path(), {"log", "-1", "--format=%s"}), "K-1: implement start");
  // The start commits the card's file alone, so a clean tree also means that nothing else was left
  // changed.
  EXPECT_EQ(testing::git(hub.path(), {"status", "--porcelain"}), "");
  // Compared in full: a repeated start adds no line about committing or sharing here.
  EXPECT_EQ(run({"card", "start", "K-1"}), "· K-1 → In Progress · ana\n");

  // Takes over from the value set for ana until the end of the test.
  const testing::Env ben("TARNVEL_ACTOR", "ben");
  // Stops at the first digit of the year, so the test does not depend on the day it runs.
  EXPECT_THAT(run({"card", "start", "K-1"}), StartsWith("✘ K-1 is held by ana since 2"));
  EXPECT_THAT(run({"card", "start", "K-1", "--take"}), StartsWith("✔ K-1 → In Progress · ben\n"));
  EXPECT_THAT(run({"card", "start", "K-2"}), HasSubstr("'K-2' not found"));
}

TEST_F(CardCommands, a_start_tells_what_may_be_wrong_with_it) {
  // The changed scope is on the story; K-1 names it as parent and is warned about through it.
  hub.write("cards/a/s-1.md", "---\ncard:\n  key: S-1\n  type: story\n  scope: changed\n---\n");
  // A card in Revise does not count as held, so ana needs no --take although ben is assigned, and
  // gets a warning instead.
  hub.write("cards/a/k-1.md",
            "---\ncard:\n  key: K-1\n  parent: S-1\n  status: Revise\n  assignee: ben\n---\n");
  const testing::Env ana("TARNVEL_ACTOR", "ana");
  EXPECT_THAT(run({"card", "start", "K-1"}),
              HasSubstr("\n⚠ it was assigned to ben\n⚠ the scope has changed since it was planned"));
}

TEST_F(CardCommands, a_start_says_that_it_has_pushed) {
  const testing::Folder origin;
  // A bare repository has no checked-out branch that could refuse the push.
  testing::git(origin.path(), {"init", "-q", "--bare"});
  testing::git(hub.path(), {"remote", "add", "origin", origin.path().string()});
  const testing::Env ana("TARNVEL_ACTOR", "ana");
  EXPECT_THAT(run({"card", "start", "K-1"}), HasSubstr("\ncommitted and pushed, with every earlier commit"));
}

TEST_F(CardCommands, a_card_is_classified) {
  EXPECT_EQ(run({"card", "classify", "K-1", "--kind", "FIX", "--user-facing", "no"}),
            "✔ K-1 · fix · not user-facing\n");
  // The quotes matter: many YAML readers take a bare no for the boolean false.
  EXPECT_THAT(hub.read("cards/a/k-1.md"), HasSubstr("  userFacing: \"no\"\n  changeClass: \"fix\"\n"));
  const std::string classified = hub.read("cards/a/k-1.md");
  EXPECT_THAT(classified, HasSubstr("🏷 classified fix · not user-facing_\n"));
  EXPECT_EQ(run({"card", "classify", "K-1", "--kind", "fix", "--user-facing", "no"}),
            "· K-1 · fix · not user-facing\n");
  EXPECT_EQ(hub.read("cards/a/k-1.md"), classified) << "nothing has changed";
  EXPECT_THAT(run({"card", "classify", "K-1", "--kind", "x", "--user-facing", "no"}),
              HasSubstr("--kind is one of: feature, fix, chore, analysis, docs"));
  EXPECT_THAT(run({"card", "classify", "K-1", "--kind", "fix", "--user-facing", "x"}),
              HasSubstr("--user-facing is yes or no"));
  // Kind and answer are valid here, so the call gets as far as looking up the card.
  EXPECT_EQ(run({"card", "classify", "K-2", "--kind", "fix", "--user-facing", "no"}), "1unknown card K-2");
}

TEST_F(CardCommands, new_cards_find_their_place) {
  const testing::Env ana("TARNVEL_ACTOR", "ana");
  const auto printed = [&](const std::string& card) { return (hub / ("cards/" + card)).string() + "\n"; };
  const fs::path wish = hub.write("wish.txt", "Let me pay later.\n");
  // The folder "pay" is made from the task of the story, and the capital in "Story" does not
  // matter.
  EXPECT_EQ(run({"card", "new", "st-1", "--type", "Story", "--section", "web", "--task", "Pay", "--request",
                 wish.string(), "--by", "Ben"}),
            printed("web/pay/st-1.md"));
  EXPECT_THAT(hub.read("cards/web/pay/st-1.md"), HasSubstr("**By:** Ben"));
  // No key is given. K-1 is in use and ST-1 has another prefix, so the next one is K-2; "WEB"
  // agrees with the parent's "web".
  EXPECT_EQ(run({"card", "new", "--parent", "ST-1", "--section", "WEB", "--task", "no", "--hours", "2.5"}),
            printed("web/pay/k-2.md"));
  EXPECT_THAT(hub.read("cards/web/pay/k-2.md"), HasSubstr("  story: Pay\n  parent: ST-1\n  task: \"no\"\n"));
  EXPECT_THAT(hub.read("cards/web/pay/k-2.md"), HasSubstr("  estimateHours: 2.5\n"));
  EXPECT_EQ(run({"card", "new", "--section", "b", "--story", "Idea", "--task", "X", "--functional"}),
            printed("b/idea/k-3.md"));

  // Supplies a valid task for each case, so the refusal comes from the words the case adds.
  const auto refused = [&](std::vector<std::string> words) {
    words.insert(words.begin(), {"card", "new", "--task", "X"});
    return run(words);
  };
  EXPECT_EQ(refused({"k-1", "--section", "a"}), "1K-1 is already used");
  EXPECT_EQ(refused({"--parent", "X-1"}), "1unknown card X-1");
  EXPECT_EQ(refused({"--parent", "ST-1", "--section", "a"}), "1ST-1 lies in section web");
  EXPECT_EQ(refused({"--section", "a", "--type", "x"}),
            "1this hub has no card type 'x' — it has epic, story; an ordinary card needs no --type");
  // K-4 shows that the refused calls before it used up no number: K-1 to K-3 exist, and the key is
  // chosen before the parent is checked.
  EXPECT_EQ(refused({"--parent", "K-1"}), "1K-4 cannot go under K-1 — only under a Story");
  EXPECT_THAT(refused({"--section", "a", "--hours", "-1"}), StartsWith("--hours cannot be below zero"));
  EXPECT_EQ(run({"card", "classify", "st-1", "--kind", "fix", "--user-facing", "no"}),
            "1ST-1 is a Story node — classify the cards below it");
  EXPECT_THAT(refused({}), StartsWith("--section or --parent is needed\n"));
  // Refused before standard input is read, so the dash does not make the test wait.
  EXPECT_THAT(refused({"--section", "a", "--request", "-"}), StartsWith("a --request needs --functional"));
}

TEST_F(CardCommands, a_section_goes_by_its_title_too) {
  hub.write("tarnvel.yml", "sections: [{name: pay, title: Оплата}, {name: ship, title: Доставка}]\n");
  // The lower-case spelling finds the title, so case is folded beyond ASCII. Without --story the
  // card lands in "misc".
  const std::string made = run({"card", "new", "--section", "оплата", "--task", "Карты"});
  EXPECT_EQ(made, (hub / "cards/pay/misc/k-2.md").string() + "\n");
  EXPECT_THAT(run({"summary", "Оплата"}), HasSubstr("(pay) — 1 card(s)"));
  // Once the configuration declares sections, a new name is refused instead of starting a section.
  EXPECT_EQ(run({"card", "new", "--section", "Возвраты", "--task", "X"}),
            "1unknown section 'Возвраты' — defined: pay, ship");
}

TEST_F(CardCommands, new_cards_take_the_packs_type) {
  // Each run loads the configuration anew, so rewriting this file halfway through the test takes
  // effect at once.
  hub.write("tarnvel.yml", "pack: checklist@1\n");
  run({"card", "new", "--section", "preparation", "--task", "Chairs"});
  // No --type was given; the type comes from the pack.
  EXPECT_THAT(hub.read("cards/preparation/misc/k-2.md"), HasSubstr("  type: step\n"));
  hub.write("tarnvel.yml", "pack: software@1\n");
  run({"card", "new", "--section", "web", "--task", "Cache", "--type", "Spike", "--hours", "3"});
  EXPECT_THAT(hub.read("cards/web/misc/k-3.md"), HasSubstr("  type: spike\n"));
  // The estimate is stored as a decimal number, so 3 becomes 3.0.
  EXPECT_THAT(hub.read("cards/web/misc/k-3.md"), HasSubstr("  estimateHours: 3.0\n"));
}

}  // namespace
}  // namespace tarnvel::cli
