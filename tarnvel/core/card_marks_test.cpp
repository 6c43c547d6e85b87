/*
 * Tests the matching of cards with files twice: on made-up lists, where the marks are given
 * directly, and on a hub on disk, where they are read from files with merge conflicts. Paths in
 * the lists are mere labels, as `follow` does not open them.
 */
#include "tarnvel/core/card_marks.h"

#include <gmock/gmock.h>

#include "tests/support/folder.h"

namespace tarnvel::card_marks {
namespace {

// They differ only in the name, which is enough to make two origins.
const std::string ANA = "- _2025-03-01 — created by Ana_", BEN = "- _2025-03-01 — created by Ben_";

TEST(CardMarks, tell_which_of_the_new_files_each_card_lies_in) {
  struct Case {
    const char* what;
    std::vector<Card> before, now;
    // One for each card of `before`, with "" for a card that is gone.
    std::vector<fs::path> places;
  };
  // In "two of three" file 2 shares only the key, while file 4 shares title and log and wins under
  // another key. In "each has its own" S-2 gets file 5 by all three marks before S-1 gets file 6
  // by title and log, which leaves none for S-3.
  const Case cases[] = {
      {"its old place comes first",
       {{"1", {"S-1", "Loans", ANA}}},
       {{"4", {"S-1", "Loans", ANA}}, {"1", {}}},
       {"1"}},
      {"two of three",
       {{"1", {"S-1", "Loans", ANA}}},
       {{"2", {"S-1", "Fees", BEN}}, {"4", {"S-4", "Loans", ANA}}},
       {"4"}},
      {"one is not enough",
       {{"1", {"S-1", "Loans", ANA}}},
       {{"2", {"S-1", "Fees", BEN}}, {"4", {"S-4", "Loans", BEN}}},
       {""}},
      {"without a log the title is enough",
       {{"1", {"S-1", "Loans", ""}}, {"2", {"S-2", "Fees", ""}}},
       {{"3", {"S-1", "Desk", ANA}}, {"4", {"S-4", "Loans", ANA}}, {"5", {"S-2", "All fees", BEN}}},
       {"4", ""}},
      {"what is missing tells nothing",
       {{"1", {"S-1", "", ""}}},
       {{"4", {"S-4", "", ""}}, {"notes", {}}},
       {""}},
      {"each has its own",
       {{"1", {"S-1", "Tests", ANA}}, {"2", {"S-2", "Tests", ANA}}, {"3", {"S-3", "Tests", ANA}}},
       {{"5", {"S-2", "Tests", ANA}}, {"6", {"S-6", "Tests", ANA}}},
       {"6", "5", ""}},
      {"another card's file is not free",
       {{"1", {"S-1", "Tests", ANA}}, {"2", {"S-2", "Tests", ANA}}},
       {{"2", {"S-2", "Tests", ANA}}},
       {"", "2"}},
  };
  for (const Case& one : cases) EXPECT_EQ(follow(one.before, one.now), one.places) << one.what;
}

TEST(CardMarks, are_read_after_a_merge_unless_git_has_mixed_two_cards) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "project: {id: p, name: P}\n");
  const auto either = [](const std::string& ours, const std::string& theirs) {
    return "<<<<<<< HEAD\n" + ours + "\n=======\n" + theirs + "\n>>>>>>> 1c2d3e4\n";
  };
  const std::string front = "---\ncard:\n  key: S-4\n---\n", title = "# [S-4] Loans\n",
                    log = "## Progress log\n" + ANA + "\n";
  // The file of S-1 is never written, so the search has to look at `s-4.md`.
  const fs::path gone = hub / "cards/a/s-1.md", file = hub / "cards/a/s-4.md";
  // A conflict further down in the log leaves key and title alike, so the card is found by title
  // and first entry. Two different headings make the marks void, and so does a missing key in the
  // last text.
  for (const auto& [text, place] : {std::pair(front + title + log + either("- _ours_", "- _theirs_"), file),
                                    {front + either("# [S-4] Loans", "# [S-2] Fees") + log, fs::path()},
                                    {title + log, fs::path()}}) {
    hub.write("cards/a/s-4.md", text);
    EXPECT_THAT(places_now(hub.path(), {{gone, {"S-1", "Loans", ANA}}}), ::testing::ElementsAre(place))
        << text;
  }
}

}  // namespace
}  // namespace tarnvel::card_marks
