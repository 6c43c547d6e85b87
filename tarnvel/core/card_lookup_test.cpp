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
  void add(const std::string& file, const std::string& fields) const {
    hub.write("cards/" + file, "---\ncard: {" + fields + "}\n---\n");
  }
  config::Config cfg() const {
    hub.write("tarnvel.yml", "");
    return config::load_config(hub.path());
  }
  /// "section/task" of the card found.
  std::string find(const Value& key) const {
    const auto [card, section] = find_card(cfg(), key);
    return card ? section + "/" + card->task : section + "none";
  }
  std::vector<std::string> below(const std::string& key) const {
    std::vector<std::string> keys;
    for (const cards::CardRecord& card : descendants(cfg(), key)) keys.push_back(card.key);
    return keys;
  }

  testing::Folder hub;
};

TEST_F(CardLookup, an_exact_key_wins_over_one_in_other_letter_case) {
  add("a/k-1.md", "key: k-1, task: lower");
  add("b/x/other.md", "key: K-1, task: exact");
  add("b/named.md", "key: 12, task: number");
  EXPECT_EQ(find("K-1"), "b/exact");
  EXPECT_EQ(find(" k-1 "), "a/lower");
  EXPECT_EQ(find("NAMED"), "none");
  EXPECT_EQ(find(12), "b/number");
  add("b/x/other.md", "key: K-2, task: changed");
  EXPECT_EQ(find("K-1"), "a/lower");
}

TEST_F(CardLookup, several_cards_come_in_the_order_asked_for) {
  add("a/k-1.md", "key: K-1");
  add("b/other.md", "key: K-2");
  std::vector<std::string> sections;
  for (const auto& [card, section] : find_cards(cfg(), {"k-2", "", "K-1", "K-3", "K-1"})) {
    sections.push_back(card ? section + "/" + card->key : "none");
  }
  EXPECT_THAT(sections, ElementsAre("b/K-2", "none", "a/K-1", "none", "a/K-1"));
}

TEST_F(CardLookup, nothing_is_found_for_nothing) {
  EXPECT_EQ(find("K-1"), "none");
  add("a/1.md", "key: K-1, task: x");
  for (const Value& key : {Value(), Value(""), Value("  "), Value("K-2")}) EXPECT_EQ(find(key), "none");
}

TEST_F(CardLookup, descendants_follow_folders_and_parents) {
  add("a/shop/epic.md", "key: E-1, type: epic");
  add("a/shop/pay/story.md", "key: S-1, type: story");
  add("a/shop/pay/1.md", "key: K-1");
  add("a/else/2.md", "key: K-2, parent: s-1");
  add("b/3.md", "key: K-3, parent: K-2");
  add("b/4.md", "key: K-4");
  EXPECT_THAT(below("E-1"), ElementsAre("K-1", "K-2", "S-1", "K-3"));
  EXPECT_THAT(below("S-1"), ElementsAre("K-1", "K-2", "K-3"));
  EXPECT_THAT(below("K-4"), IsEmpty());
}

TEST_F(CardLookup, descendants_end_on_a_circle) {
  add("a/1.md", "key: K-1, parent: K-2");
  add("a/2.md", "key: K-2, parent: K-1");
  EXPECT_THAT(below("K-1"), ElementsAre("K-2"));
}

}  // namespace
}  // namespace tarnvel::nodes
