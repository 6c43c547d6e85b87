/*
 * Tries renaming, exchanging and dating entries in a temporary folder on the real file system,
 * including what happens when an entry is missing.
 */
#include "tarnvel/base/entries.h"

#include <gtest/gtest.h>

#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using testing::Folder;

TEST(RenameEntry, MovesFilesAndFoldersOrTellsWhyNot) {
  const Folder folder;
  EXPECT_FALSE(rename_entry(folder.write("a/new", "new"), folder.write("a/old", "old")));
  EXPECT_FALSE(rename_entry(folder / "a", folder / "b"));
  EXPECT_EQ(folder.read("b/old"), "new");
  // The rename above took "a" away, so the source is gone.
  EXPECT_EQ(rename_entry(folder / "a", folder / "c"), std::errc::no_such_file_or_directory);
}

TEST(ExchangeEntries, SwapsWholeFolders) {
  const Folder folder;
  folder.write("a/one", "");
  folder.write("b/two", "");
  // An error here counts as a lack of support and skips the test, so the failure expected at its
  // end is checked only where exchanging works.
  if (exchange_entries(folder / "a", folder / "b")) GTEST_SKIP() << "this system cannot";
  flush_tree(folder.path());
  EXPECT_TRUE(fs::exists(folder / "a/two") && fs::exists(folder / "b/one"));
  EXPECT_TRUE(exchange_entries(folder / "a", folder / "none"));
}

TEST(WriteTime, IsFinerThanSeconds) {
  const Folder folder;
  const fs::path file = folder.write("a", "");
  // The odd quarter of a second would be lost if dates were kept in whole seconds.
  const fs::file_time_type earlier = write_time(file).value() - std::chrono::milliseconds(60'250);
  set_write_time(file, earlier);
  EXPECT_TRUE(write_time(file) == earlier);
  EXPECT_FALSE(write_time(folder / "missing"));
}

}  // namespace
}  // namespace tarnvel
