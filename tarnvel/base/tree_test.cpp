/*
 * Builds small folder trees on disk and compares the exact list of files found, order included.
 * The cases cover sorting and filtering, links, and the limit on folders.
 */
#include "tarnvel/base/tree.h"

#include <gmock/gmock.h>

#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel {
namespace {

using ::testing::ElementsAre;

bool any(const std::string&) { return true; }

TEST(FilesBelow, are_in_natural_order_without_what_nobody_wants) {
  const testing::Folder folder;
  for (const char* name : {"b.md", "a10/x.md", "a9/x.md", "a9/x.txt", "skipped/x.md"}) folder.write(name, "");
  const auto enter = [](const std::string& name) { return name != "skipped"; };
  const auto take = [](const std::string& name) { return name.ends_with(".md"); };
  EXPECT_THAT(files_below(folder.path(), enter, take), ElementsAre("a9/x.md", "a10/x.md", "b.md"));
  // A folder that does not exist gives an empty list and no exception.
  EXPECT_THAT(files_below(folder / "gone", enter, take), ElementsAre());
}

TEST(FilesBelow, follow_no_link_to_a_folder) {
  SKIP_WITHOUT_LINKS();
  const testing::Folder folder;
  folder.write("a/x.md", "");
  fs::create_directory_symlink(folder.path(), folder / "a/loop");
  // A link without a target is no regular file, so it is left out even when links to files are
  // taken.
  fs::create_symlink(folder / "gone", folder / "a/broken.md");
  fs::create_symlink(folder / "a/x.md", folder / "a/link.md");
  EXPECT_THAT(files_below(folder.path(), any, any), ElementsAre("a/x.md"));
  EXPECT_THAT(files_below(folder.path(), any, any, FileLinks::TAKE), ElementsAre("a/link.md", "a/x.md"));
}

TEST(FilesBelow, are_the_nearest_ones_of_a_whole_disk) {
  const testing::Folder disk;
  for (const char* name : {"home/ana/deep/far.md", "home/ben/x.md", "work/near.md"}) disk.write(name, "");
  // The four reads go to the top folder, home, work and home/ana. home/ben and home/ana/deep are
  // queued but not read, so their files are missing.
  EXPECT_THAT(files_below(disk.path(), any, any, FileLinks::SKIP, 4), ElementsAre("work/near.md"));
}

}  // namespace
}  // namespace tarnvel
