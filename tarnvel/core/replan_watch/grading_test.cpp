/*
 * Pins down the grading from outside, through units, classify and worst. The tables cover how text
 * is cut and which tier one changed sentence gets; the tests after them cover sentences that come,
 * go or move, and the merging of tiers. The last three feed large input that strains the patterns,
 * the typo limits and the block search.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/core/replan_watch.h"

namespace tarnvel::replan_watch {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

using Units = std::vector<std::string>;

// Each row shows one rule of the cutting. The first three differ only in the dividing line: a bare
// "---" passes as a table's alignment row and joins its neighbours, while "***" and a quoted "---"
// part them.
TEST(Grading, a_text_is_cut_into_sentences) {
  for (const auto& [text, expected] : std::vector<std::pair<std::string, Units>>{
           {"Intro line\n---\nafter", {"intro line after"}},
           {"Intro line\n***\nafter", {"intro line", "after"}},
           {"Intro line\n> ---\nafter", {"intro line", "after"}},
           {"## Title", {"title"}},
           {"#NoSpace", {"#nospace"}},
           {"    # four blanks", {"# four blanks"}},
           {"| Col A | Col B |\n|---|:--:|\n| x **bold** | y |", {"col a col b", "x bold y"}},
           {"| a | | b |", {"a b"}},
           {"a | b", {"a | b"}},
           {"- [x] done item", {"done item"}},
           {"1) numbered", {"numbered"}},
           {"-no space", {"-no space"}},
           {"> - item", {"- item"}},
           {"- item\n  continued", {"item", "continued"}},
           {"1. First. Second.", {"first", "second"}},
           {"e.g. this", {"e.g", "this"}},
           {"Then?No split", {"then?no split"}},
           {"para one\n>\npara two", {"para one para two"}},
           {"see [the guide](guide.md) and <br/> tags", {"see the guide and tags"}},
           {"text with ![Alt](docs/img/flow%20v2.png) end", {"text with img:flow%20v2.png end"}},
           {R"(![a](docs\img/flow.png#top "Title") x)", {"img:flow.png x"}},
           {"It’s _em_, *x* and snake_case , `code` ~~old~~ «q» — done !",
            {"its em, x and snake_case, code old q - done"}},
           {"one\r\n\r\ntwo", {"one", "two"}},
           {"a\rb", {"a b"}},
           {"a\xC2\xA0 b\xE2\x80\xA8"
            "c",
            {"a b c"}},
           {"STRASSE\n\nStraße", {"strasse", "strasse"}},
           {"", {}},
           {" \n...\n", {}},
       }) {
    EXPECT_EQ(units(text), expected) << text;
  }
}

// Both sides of a case are a single unit, so a change that is not cosmetic must show up as exactly
// one pair and nothing as added.
TEST(Grading, a_change_gets_its_tier) {
  struct Case {
    std::string before, after, tier;
    // A case that names neither flag expects both to be false.
    bool typo = false, numbers = false;
  };
  for (const Case& c : std::vector<Case>{
           {"Users **can** export the report.", "users can export the report", "cosmetic"},
           {"Do it now", "Do it now!", "cosmetic"},
           {"The colour is red", "The color is red.", "minor", true},
           {"Teh quick brwon fox.", "The quick brown fox.", "minor", true},
           {"Teh quik brwon fox", "The quick brown fox", "material"},
           {"Call the API", "Call the UI", "material"},
           {"the ab case", "the ba case", "minor", true},
           {"Send the report", "Send the full report", "material"},
           {"Retry 3 times.", "Retry 5 times.", "material", false, true},
           {"Show 3 items.", "Show three items.", "material", false, true},
           {"Weight 1,5 kg.", "Weight 1.5 kg.", "material", false, true},
       }) {
    const UnitDiff diff = classify(c.before, c.after);
    EXPECT_EQ(diff.tier, c.tier) << c.before;
    EXPECT_EQ(diff.numbers, c.numbers) << c.before;
    EXPECT_THAT(diff.added, IsEmpty()) << c.before;
    ASSERT_EQ(diff.changed.size(), c.tier == "cosmetic" ? 0U : 1U) << c.before;
    EXPECT_EQ(!diff.changed.empty() && diff.changed[0].typo, c.typo) << c.before;
  }
}

TEST(Grading, sentences_that_come_go_or_move_are_material) {
  // The first unit of the old text, "export works", is matched; "import works" is then left over
  // once before it and once behind it, so it is both added and removed.
  const UnitDiff moved = classify("Export works. Import works.", "Import works. Export works.");
  EXPECT_EQ(moved.tier, "material");
  EXPECT_THAT(moved.added, ElementsAre("import works"));
  EXPECT_THAT(moved.removed, ElementsAre("import works"));

  // One unit against two cannot be paired, so all three are listed.
  const UnitDiff split = classify("Users can export and print.", "Users can export. Users can print.");
  EXPECT_EQ(split.tier, "material");
  EXPECT_THAT(split.removed, ElementsAre("users can export and print"));
  EXPECT_THAT(split.added, ElementsAre("users can export", "users can print"));
  EXPECT_THAT(split.changed, IsEmpty());

  const UnitDiff inserted = classify("One.\n\nLast colour.", "One.\n\nAll 5 of them.\n\nLast color.");
  EXPECT_EQ(inserted.tier, "material");
  // The 5 stands in an added sentence, and numbers are compared within pairs.
  EXPECT_FALSE(inserted.numbers);

  // Without the empty line both letters form one paragraph, so two units become one.
  EXPECT_EQ(classify("A\n\nB", "A\nB").tier, "material");
}

TEST(Grading, the_worst_tier_counts) {
  EXPECT_EQ(worst({}), "cosmetic");
  EXPECT_EQ(worst({"minor", "cosmetic"}), "minor");
  EXPECT_EQ(worst({"cosmetic", "material", "minor"}), "material");
  EXPECT_THROW(worst({"huge"}), ValueError);
}

// The long run of blanks before a "|" is tried against the alignment pattern, the run of backticks
// against the code pattern.
TEST(Grading, long_runs_of_signs_do_not_make_the_patterns_give_up) {
  std::string before, after;
  for (int i = 0; i < 1500; ++i) {
    // Each "old" turns into a "new" between two kept lines, which gives 1500 stretches of one
    // pair; the words share no letter, so none is a typo.
    before += "- kept line " + std::to_string(i) + "\n- old\n";
    after += "- kept line " + std::to_string(i) + "\n- new\n";
  }
  EXPECT_EQ(classify(before + std::string(100'000, ' ') + "|", after + std::string(100'000, '`')).tier,
            "material");
}

TEST(Grading, pasted_data_is_no_misspelled_word) {
  // One character more in 100,000 would pass for a typo by its ratio, but the word is over the
  // length limit.
  const std::string word(100'000, 'x');
  std::string words;
  // The unit has 20,001 words, above the limit, so even "colour" to "color" is not looked at as a
  // typo.
  for (int i = 0; i < 20'000; ++i) words += "0 ";
  EXPECT_EQ(classify("It says " + word, "It says " + word + "y").tier, "material");
  EXPECT_EQ(classify(words + "colour", words + "color").tier, "material");
}

TEST(Grading, of_lines_that_repeat_the_first_are_kept) {
  std::string before, after;
  for (int i = 0; i < 2000; ++i) {
    before += "- a\n- a\n";
    after += "- a\n- b\n";
  }
  // The first 2000 old lines are matched one by one, with a "b" added between neighbours, 1999 in
  // all. The tail sets the other 2000 "a" against the last "b"; the counts differ, so nothing is
  // paired.
  const UnitDiff diff = classify(before, after);
  EXPECT_EQ(diff.added, Units(2000, "b"));
  EXPECT_EQ(diff.removed, Units(2000, "a"));
  EXPECT_THAT(diff.changed, IsEmpty());
}

}  // namespace
}  // namespace tarnvel::replan_watch
