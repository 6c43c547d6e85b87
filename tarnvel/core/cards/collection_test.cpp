/*
 * Runs the collection against real folders, with a fresh hub for each test. Most tests write a few
 * files, then compare either the flat text of `listed` or the skip reasons with what is expected.
 * The fixture's section order has a repeated name, one without a folder and one in another letter
 * case, so those cases are present wherever `cfg` is used.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/errors.h"
#include "tarnvel/core/cards.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::cards {
namespace {

using ::testing::ElementsAre;

class Collection : public ::testing::Test {
 protected:
  // `file` is relative to the cards folder, whereas paths given to `hub.write` start at the hub.
  void add(const std::string& file, const std::string& key) const { hub.write_card(file, "key: " + key); }
  Config cfg() const {
    Config cfg(hub.path(), "p", "P");
    // The second "build" must change nothing. "Zeta" must not match the folder zeta: if letter
    // case were ignored, zeta would come before alpha in the listing test.
    cfg.section_order = {"build", "discovery", "build", "Zeta"};
    return cfg;
  }
  /// "section: key key …" each.
  std::vector<std::string> listed() const {
    std::vector<std::string> lines;
    for (const SectionCards& section : collect(cfg())) {
      lines.push_back(section.section + ":");
      for (const CardRecord& card : section.cards) lines.back() += ' ' + card.key;
    }
    return lines;
  }

  testing::Folder hub;
};

// The cards of zeta lie at three depths, yet come as T1, T2, T10, since the file name decides
// before the path. top.md belongs to no section, as it lies directly in the cards folder.
TEST_F(Collection, lists_sections_and_cards_in_their_order) {
  add("zeta/T10.md", "T10");
  add("zeta/deep/er/T2.md", "T2");
  add("zeta/_archive/T1.md", "T1");
  add("zeta/_hidden.md", "no");
  add("alpha/b.md", "b");
  add("alpha/a.txt", "no");
  add("build/x.md", "x");
  add("_files/f.md", "no");
  add("top.md", "no");
  // An empty tracker file is enough to keep a section without cards. The folder "empty" has only a
  // readme without front matter and must vanish.
  hub.write("cards/tracked/_progress.md", "");
  hub.write("cards/empty/readme.md", "# text");
  EXPECT_THAT(listed(), ElementsAre("build: x", "alpha: b", "tracked:", "zeta: T1 T2 T10"));
}

TEST_F(Collection, follows_links_to_cards_and_sections_but_not_to_folders_inside) {
  add("a/one.md", "one");
  const testing::Folder elsewhere;
  elsewhere.write("two.md", "---\ncard: {key: two}\n---\n");
  SKIP_WITHOUT_LINKS();
  // A link to a file is read like the file, so "two" turns up in section a as well as in b, whose
  // whole folder is a link.
  std::filesystem::create_symlink(elsewhere / "two.md", hub / "cards/a/two.md");
  // If this link were followed, "one" would be listed again under a, and the descent would meet
  // the same link once more.
  std::filesystem::create_directory_symlink(hub / "cards/a", hub / "cards/a/loop");
  std::filesystem::create_directory_symlink(elsewhere.path(), hub / "cards/b");
  // The target counts from the link's own folder, so ".." is the hub, which holds the cards
  // folder. Taken as a section, it would list the cards a second time.
  std::filesystem::create_directory_symlink("..", hub / "cards/around");
  EXPECT_THAT(listed(), ElementsAre("a: one two", "b: two"));
}

TEST_F(Collection, tells_why_files_with_front_matter_gave_no_record) {
  hub.write("cards/a/1.md", "---\nkey: K-1\nstatus: x\n---\n");
  // Empty front matter and the list in the next file have no top-level keys to name, so both give
  // "(none)".
  hub.write("cards/a/2.md", "---\n\n---\n");
  hub.write("cards/a/3.md", "---\n- card\n---\n");
  hub.write_card("a/sub/4.md", "task: x");
  // The tab is in the third line of the file, counting the opening `---`, and that is the line the
  // reason must name.
  hub.write("cards/a/5.md", "---\ncard:\n\tkey: K-1\n---\n");
  hub.write_card("a/6.md", "key: K-1, task: \xFF");
  hub.write("cards/a/7.md", "# \xFF\n");
  // Makes 8.md a folder. Its name passes as a card's, but like 7.md and 9.md, which have no front
  // matter, it must give neither record nor reason.
  hub.write("cards/a/8.md/text", "");
  hub.write("cards/a/9.md", "# no front matter\n");
  const auto [sections, skipped] = collect_with_skipped(cfg());
  // Section a has no tracker and no record, so it is dropped; its skipped files must be reported
  // all the same.
  EXPECT_TRUE(sections.empty());

  std::vector<std::string> lines;
  for (const SkippedCard& card : skipped) {
    EXPECT_EQ(card.section, "a");
    lines.push_back(card.path + ": " + card.reason);
  }
  ASSERT_EQ(lines.size(), 6u);
  EXPECT_EQ(lines[0], "cards/a/1.md: no card: block — top-level keys: key, status (indent them under card:)");
  EXPECT_EQ(lines[1], "cards/a/2.md: no card: block — top-level keys: (none) (indent them under card:)");
  EXPECT_EQ(lines[2], "cards/a/3.md: no card: block — top-level keys: (none) (indent them under card:)");
  EXPECT_EQ(lines[3], "cards/a/sub/4.md: card: block without key");
  EXPECT_TRUE(lines[4].starts_with("cards/a/5.md: frontmatter is not YAML: ")) << lines[4];
  EXPECT_TRUE(lines[4].ends_with("(line 3, column 1)")) << lines[4];
  EXPECT_EQ(lines[5], "cards/a/6.md: frontmatter is not YAML: not valid UTF-8");
}

TEST_F(Collection, tells_of_cards_whose_front_matter_has_lost_its_place) {
  const std::string card = "---\ncard:\n  key: K-1\n---\n";
  hub.write("cards/a/1.md", "\uFEFF" + card);
  hub.write("cards/a/2.md", "\r\n" + card);
  hub.write("cards/a/3.md", "---\ncard:\n  key: K-1\n\n# Title\n");
  // Starts like the first file, with a byte-order mark before the rule, but has plain text instead
  // of a `card:` block. It is the one of the four that must not be told of.
  hub.write("cards/a/4.md", "\uFEFF---\n\nA note below a rule\n");
  const auto [sections, skipped] = collect_with_skipped(cfg());
  ASSERT_EQ(skipped.size(), 3u);
  for (const SkippedCard& file : skipped) {
    EXPECT_EQ(file.reason,
              "frontmatter is not YAML: it must begin in the very first line, without a byte-order mark, "
              "and end with a line ---");
  }
}

// Nothing has been written, so there is no cards folder: that is an error, not a hub without
// cards.
TEST_F(Collection, needs_the_cards_folder) { EXPECT_THROW(collect(cfg()), OsError); }

TEST_F(Collection, lists_files_in_natural_order) {
  SKIP_ON_WINDOWS("names that differ in letter case alone are one name here");
  // Stands in the expected order. A1, a01 and a1 tie as natural names and go by their bytes, as do
  // T2 and t2. The two long numbers exceed 64 bits and must still compare by value, the one with
  // more digits last.
  const std::vector<std::string> names = {"7.md",
                                          "A1.md",
                                          "a01.md",
                                          "a1.md",
                                          "a99999999999999999999999.md",
                                          "a100000000000000000000000.md",
                                          "a.md",
                                          "PROJ-2.md",
                                          "PROJ-12.md",
                                          "T2.md",
                                          "t2.md",
                                          "T10.md"};
  // Empty files will do, because `section_files` does not open them.
  for (const std::string& name : names) hub.write("cards/a/" + name, "");
  const SectionFiles section = section_files(cfg()).at(0);
  std::vector<std::string> found;
  for (const fs::path& file : section.files) found.push_back(file.filename().string());
  EXPECT_EQ(found, names);
}

}  // namespace
}  // namespace tarnvel::cards
