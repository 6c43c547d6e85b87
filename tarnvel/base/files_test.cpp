/*
 * Holds the file functions to the promises that are the same on every platform: which errors they
 * raise, how texts are decoded and compared, and that refused writes leave nothing behind. Each
 * test works in a folder of its own.
 */
#include "tarnvel/base/files.h"

#include <gtest/gtest.h>

#include "tarnvel/base/errors.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using testing::Folder;

TEST(WriteText, TakesLongNamesAndRefusesWhatIsNoFile) {
  Folder folder;
  // 255 is the longest name that common file systems take, so a temporary name cannot simply be
  // this one with something added. The first write creates the file, the second replaces it.
  const std::string name(255, 'n');
  write_text(folder / name, "x");
  write_text(folder / name, "y");
  EXPECT_EQ(folder.read(name), "y");
  EXPECT_THROW(write_text(folder.path(), "x"), OsError);
  EXPECT_THROW(write_text(folder / "missing/card.md", "x"), FileMissing);
}

TEST(ReadText, DecodesAndFolds) {
  Folder folder;
  const fs::path file = folder.write("a", "one\r\ntwo\rthree\n");
  EXPECT_EQ(read_text(file), "one\ntwo\nthree\n");
  EXPECT_EQ(read_text(file, {.keep_cr = true}), "one\r\ntwo\rthree\n");
  // The byte 0xFF occurs nowhere in valid UTF-8.
  const fs::path broken = folder.write("b", "a\xFFz");
  EXPECT_EQ(read_text(broken, {.lossy = true}), "a\uFFFDz");
  EXPECT_THROW(read_text(broken), DecodeError);
}

TEST(ReadBytes, TakesRegularFilesOnly) {
  Folder folder;
  EXPECT_EQ(read_bytes(folder.write("empty", "")), "");
  EXPECT_THROW(read_bytes(folder.path()), OsError);
  EXPECT_THROW(read_bytes(folder / "missing"), FileMissing);
  // Windows would fill the file, and its C library makes none of 2 GiB.
  fs::resize_file(folder / "empty", HOST_STYLE == Style::WINDOWS ? (1 << 30) + 1 : std::uintmax_t{1} << 42);
  EXPECT_THROW(read_bytes(folder / "empty"), OsError) << "more than fits into memory";
}

TEST(WriteIfChanged, LeavesEqualTextsAlone) {
  Folder folder;
  const fs::path file = folder / "new/page.md";
  EXPECT_TRUE(write_if_changed(file, "a\nb\n"));
  EXPECT_FALSE(write_if_changed(file, "a\nb\n"));
  folder.write("new/page.md", "a\r\nb\r\n");
  EXPECT_FALSE(write_if_changed(file, "a\nb\n"));
  // A CR without LF is no line end in this comparison, so the text differs from the `a`, `b` lines
  // on disk.
  EXPECT_TRUE(write_if_changed(file, "a\nb\r"));
}

TEST(CreateNew, NeverReplaces) {
  Folder folder;
  create_new(folder / "a", "first");
  EXPECT_THROW(create_new(folder / "a", "second"), FileExists);
  EXPECT_THROW(create_new(folder / "missing/a", "second"), FileMissing);
  EXPECT_EQ(folder.read("a"), "first");
  // The refused call has left no temporary file either.
  EXPECT_EQ(list_names(folder.path()), std::vector<std::string>{"a"});
}

}  // namespace
}  // namespace tarnvel
