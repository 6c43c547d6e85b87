/*
 * Tests the card lookup on small hubs whose files each test writes itself. File names and keys are
 * chosen to disagree where it matters, so that a card found by its name can be told from one found
 * by reading all. The helpers of the fixture shorten results to strings and lists of keys that can
 * be compared at a glance.
 */
#include "tarnvel/core/card_lookup.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/folder.h"

namespace tarnvel::nodes {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class CardLookup : public ::testing::Test {
 protected:
  config::Config cfg() const {
    // An empty configuration is enough to load. It is loaded anew at each call, so a test can
    // change its own copy.
    hub.write("tarnvel.yml", "");
    return config::load_config(hub.path());
  }
  /// "section/task" of the card found.
  std::string find(const Value& key) const {
    const auto [card, section] = find_card(cfg(), key);
    // Without a card the section must be "", so the tests expect a bare "none"; a section left
    // over would show in front of it.
    return card ? section + "/" + card->task : section + "none";
  }
  std::vector<std::string> below(const std::string& key) const {
    std::vector<std::string> keys;
    for (const cards::CardRecord& card : descendants(cfg(), key)) keys.push_back(card.key);
    return keys;
  }

  testing::Folder hub;
};

// Section b is put first, and in it `2.md` comes before `10.md`. Neither `1.md`, which has "K-1"
// only in `dependsOn`, nor the well-named file in section a may win.
TEST_F(CardLookup, the_first_with_a_key_is_the_first_on_the_board) {
  hub.write_card("a/k-1.md", "key: K-1, task: in a later section");
  hub.write_card("b/1.md", "key: k-1, task: in other letters, dependsOn: [K-1]");
  hub.write_card("b/2.md", "key: K-1, task: first");
  hub.write_card("b/10.md", "key: K-1, task: in a later file");
  // In YAML `\x4b` is "K", so the text never holds "K-2" and only the reading of all cards can
  // find it.
  hub.write_card("b/11.md", R"(key: "\x4b-2", task: escaped)");
  config::Config ordered = cfg();
  ordered.section_order = {"b"};
  EXPECT_EQ(first_with_key(ordered, "K-1").value().task, "first");
  EXPECT_EQ(first_with_key(ordered, "K-2").value().task, "escaped");
  EXPECT_FALSE(first_with_key(ordered, "K-1 "));
}

// "K-1" passes over `a/k-1.md`, whose key is in small letters, and finds the exact one under
// another file name. Once that card has changed its key, the other is good enough. "NAMED" finds
// nothing, because a file name alone is no key.
TEST_F(CardLookup, an_exact_key_wins_over_one_in_other_letter_case) {
  hub.write_card("a/k-1.md", "key: k-1, task: lower");
  hub.write_card("b/x/other.md", "key: K-1, task: exact");
  hub.write_card("b/named.md", "key: 12, task: number");
  EXPECT_EQ(find("K-1"), "b/exact");
  EXPECT_EQ(find(" k-1 "), "a/lower");
  EXPECT_EQ(find("NAMED"), "none");
  EXPECT_EQ(find(12), "b/number");
  hub.write_card("b/x/other.md", "key: K-2, task: changed");
  EXPECT_EQ(find("K-1"), "a/lower");
}

TEST_F(CardLookup, several_cards_come_in_the_order_asked_for) {
  hub.write_card("a/k-1.md", "key: K-1");
  hub.write_card("b/other.md", "key: K-2");
  std::vector<std::string> sections;
  for (const auto& [card, section] : find_cards(cfg(), {"k-2", "", "K-1", "K-3", "K-1"})) {
    sections.push_back(card ? section + "/" + card->key : "none");
  }
  EXPECT_THAT(sections, ElementsAre("b/K-2", "none", "a/K-1", "none", "a/K-1"));
}

// The first lookup runs before there is any cards folder, the others with a card that none of the
// keys fits.
TEST_F(CardLookup, nothing_is_found_for_nothing) {
  EXPECT_EQ(find("K-1"), "none");
  hub.write_card("a/1.md", "key: K-1, task: x");
  for (const Value& key : {Value(), Value(""), Value("  "), Value("K-2")}) EXPECT_EQ(find(key), "none");
}

TEST_F(CardLookup, descendants_follow_folders_and_parents) {
  hub.write_card("a/shop/epic.md", "key: E-1, type: epic");
  hub.write_card("a/shop/pay/story.md", "key: S-1, type: story");
  hub.write_card("a/shop/pay/1.md", "key: K-1");
  hub.write_card("a/else/2.md", "key: K-2, parent: s-1");
  hub.write_card("b/3.md", "key: K-3, parent: K-2");
  hub.write_card("b/4.md", "key: K-4");
  // The order is the board's, not the tree's: K-2 is reached through S-1 but stands before it, and
  // K-3 comes last with section b.
  EXPECT_THAT(below("E-1"), ElementsAre("K-1", "K-2", "S-1", "K-3"));
  EXPECT_THAT(below("S-1"), ElementsAre("K-1", "K-2", "K-3"));
  EXPECT_THAT(below("K-4"), IsEmpty());
}

TEST_F(CardLookup, descendants_end_on_a_circle) {
  hub.write_card("a/1.md", "key: K-1, parent: K-2");
  hub.write_card("a/2.md", "key: K-2, parent: K-1");
  EXPECT_THAT(below("K-1"), ElementsAre("K-2"));
}

TEST_F(CardLookup, tells_why_the_file_of_a_missing_card_cannot_be_read) {
  // The conflict marker breaks the YAML, so only the file name still tells which card this was.
  hub.write("cards/a/k-1.md", "---\ncard:\n<<<<<<< HEAD\n  key: K-1\n---\n");
  EXPECT_NO_THROW(explain_missing(cfg(), "K-2"));
  try {
    explain_missing(cfg(), " K-1");
    // Reached only when nothing was thrown.
    ADD_FAILURE();
  } catch (const ValueError& error) {
    EXPECT_THAT(error.message(), ::testing::StartsWith("cards/a/k-1.md: frontmatter is not YAML"));
  }
}

}  // namespace
}  // namespace tarnvel::nodes
