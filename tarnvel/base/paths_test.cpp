/*
 * Checks the path functions mostly through tables of inputs and expected results, with the input
 * printed when a case fails. `Resolve` builds real files and links in a folder of its own, whereas
 * the tests for `below`, `relative` and `path_less` use text alone and so cover Windows paths on
 * any system. The remaining tests cover suffixes, the home folder, safe file names and the data
 * folder.
 */
#include "tarnvel/base/paths.h"

#include <gtest/gtest.h>

#include "tarnvel/base/errors.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel {
namespace {

using testing::Env;
using testing::Folder;

constexpr Style POSIX = Style::POSIX, WINDOWS = Style::WINDOWS;

TEST(Resolve, FollowsLinksAndKeepsWhatIsMissing) {
  SKIP_WITHOUT_LINKS();
  Folder folder;
  folder.write("real/file", "");
  fs::create_directory_symlink("real", folder / "link");
  // The target is relative to "real", where the link lies, so it means "outside/new" in the test
  // folder. That is not created, which forces the walk name by name.
  fs::create_symlink("../outside/new", folder / "real/dangling");
  fs::create_symlink("loop", folder / "loop");
  const struct {
    const char *path, *expected;
  } cases[] = {
      {"link/file", "real/file"},
      {"link/missing/deep", "real/missing/deep"},
      {"link/missing/../other/./x", "real/other/x"},
      {"link/../real/file", "real/file"},
      {"link/dangling", "outside/new"},
      {"link/dangling/x", "outside/new/x"},
      {"real/", "real"},
      {"gone/", "gone"},
  };
  // The expected side is not resolved, so the test folder's own path must be free of links. In
  // "link/missing/../other/./x", "link" becomes "real", "missing" is added and taken off again,
  // and "other/x" remains.
  for (const auto& c : cases) EXPECT_EQ(resolve(folder / c.path), folder / c.expected) << c.path;
  // Shows that the walk ends on a link to itself and still keeps the names after it.
  EXPECT_EQ(resolve(folder / "loop/x").filename(), "x");
  EXPECT_EQ(resolve("gone"), fs::current_path() / "gone");
  EXPECT_EQ(resolve("/../.."), "/");

  EXPECT_EQ(resolve_strict(folder / "link/file"), folder / "real/file");
  EXPECT_THROW(resolve_strict(folder / "link/missing"), FileMissing);
  // The strict form reports the loop for which `resolve` returns a path.
  EXPECT_THROW(resolve_strict(folder / "loop"), OsError);

  EXPECT_TRUE(is_inside(folder / "link/file", folder / "real"));
  // Both names lead to the same folder, which also shows that a folder is inside itself.
  EXPECT_TRUE(is_inside(folder / "real", folder / "link"));
  EXPECT_FALSE(is_inside(folder / "real/dangling", folder / "real")) << "a link out of the folder";
  EXPECT_FALSE(is_inside(folder / "real/../x", folder / "real"));
  // "real2" begins with the same letters, which a plain prefix test would accept.
  EXPECT_FALSE(is_inside(folder / "real2", folder / "real"));
}

TEST(PathText, DropsWhatSaysNothing) {
  const struct {
    // `text` is expected from `path_text`, which keeps "..", and `normal` from `normalized`, which
    // works it out.
    const char *path, *text, *normal;
  } cases[] = {
      {"a//b/./c/", "a/b/c", "a/b/c"},
      {"/a/../b", "/a/../b", "/b"},
      {"../a/..", "../a/..", ".."},
      {".", ".", "."},
      {"./", ".", "."},
      {"", "", ""},
      {"/", "/", "/"},
      {"a/..", "a/..", "."},
  };
  for (const auto& c : cases) {
    // The table is written with "/", but `path_text` answers with the system's own separator.
    EXPECT_EQ(path_text(c.path), fs::path(c.text).make_preferred().string()) << c.path;
    EXPECT_EQ(normalized(c.path), c.normal) << c.path;
  }
}

TEST(Below, ComparesByComponent) {
  const struct {
    const char *path, *base;
    Style style;
    // An empty string means the same path, and `nullopt` means that it lies elsewhere; the two
    // must not be mixed up.
    std::optional<std::string> rest;
  } cases[] = {
      {"/hub/cards/a.md", "/hub", POSIX, "cards/a.md"},
      {"/hub/cards/a.md", "/hub//cards/.", POSIX, "a.md"},
      {"/hub", "/hub/", POSIX, ""},
      {"/hub2/a", "/hub", POSIX, std::nullopt},
      {"/", "/hub", POSIX, std::nullopt},
      {"hub/a", "/hub", POSIX, std::nullopt},
      {"a/b", "a", POSIX, "b"},
      {"C:\\Hub\\cards\\a.md", "c:/Hub", WINDOWS, "cards/a.md"},
      {"D:\\Hub\\a", "C:\\Hub", WINDOWS, std::nullopt},
      {"\\\\host\\share\\hub\\a", "//HOST/share/hub", WINDOWS, "a"},
  };
  // On POSIX `fs::path` leaves backslashes as they are, and the given style makes `parts_of` cut
  // at them.
  for (const auto& c : cases) EXPECT_EQ(below(c.path, c.base, c.style), c.rest) << c.path << " " << c.base;
  EXPECT_EQ(shown_path("/hub/a/b", "/hub"), "a/b");
  EXPECT_EQ(shown_path("/other/b", "/hub"), "/other/b");
  EXPECT_EQ(shown_path("D:\\other\\b", "C:\\hub", WINDOWS), "D:/other/b");
}

TEST(Relative, ClimbsWhereItMust) {
  const struct {
    const char *path, *base;
    Style style;
    std::optional<std::string> expected;
  } cases[] = {
      {"/a/b/c", "/a/b", POSIX, "c"},
      {"/a/b", "/a/b/", POSIX, "."},
      {"/a/x/y", "/a/b/c", POSIX, "../../x/y"},
      {"/a/../x", "/a", POSIX, "../x"},
      {"/", "/a/b", POSIX, "../.."},
      {"C:\\a\\b", "c:\\a\\c", WINDOWS, "../b"},
      {"D:\\a", "C:\\a", WINDOWS, std::nullopt},
  };
  // "/a/../x" is first folded to "/x"; from "/a" that is one step up and then "x".
  for (const auto& c : cases) EXPECT_EQ(relative(c.path, c.base, c.style), c.expected) << c.path;
}

TEST(PathLess, SortsByComponent) {
  EXPECT_TRUE(path_less("a/b", "a-b", POSIX)) << "as texts it is the other way round";
  EXPECT_FALSE(path_less("a", "a", POSIX));
  // Capital letters have smaller codes than small ones, so "B" comes first. In the Windows style
  // both are lower-cased, and "b" follows "a".
  EXPECT_TRUE(path_less("B", "a", POSIX));
  EXPECT_FALSE(path_less("B", "a", WINDOWS));
}

TEST(Names, SuffixAndHome) {
  EXPECT_EQ(suffix("Photo.JPG"), ".jpg");
  EXPECT_EQ(suffix("a.tar.gz"), ".gz");
  EXPECT_EQ(suffix(".gitignore"), "");
  EXPECT_EQ(suffix("README"), "");
  const Env home("HOME", "/home/ada");
  EXPECT_EQ(expand_home("~"), "/home/ada");
  EXPECT_EQ(expand_home("~/hub"), "/home/ada/hub");
  EXPECT_EQ(expand_home("~ada/hub"), "~ada/hub");
  EXPECT_EQ(expand_home("/x/~"), "/x/~");
}

TEST(SafeName, IsOneNameInItsFolder) {
  const std::string plain[] = {"job-17", "a b.json", ".hidden", "ä"};
  for (const std::string& name : plain) EXPECT_EQ(safe_name(name), name);
  // Fixes the exact form: dots stay, the separator becomes "_", and the digits come from the
  // unchanged input.
  EXPECT_EQ(safe_name("../x"), ".._x-d6b96a97");
  EXPECT_EQ(safe_name("a:b", POSIX), "a:b");
  EXPECT_EQ(safe_name("a:b", WINDOWS).substr(0, 4), "a_b-");
  // The explicit length keeps the zero byte. Without it the string would end at "a", which is a
  // plain name.
  for (const std::string& name : {std::string(""), std::string("."), std::string(".."),
                                  std::string("a\0b", 3), std::string("a\\b"), std::string(500, 'x')}) {
    const std::string safe = safe_name(name);
    EXPECT_NE(safe, name);
    // The 500 letters are cut to 200, and the dash and digits make 209 bytes.
    EXPECT_LT(safe.size(), 240u);
    EXPECT_EQ(safe.find_first_of(std::string("/\\\0", 3)), std::string::npos);
    EXPECT_FALSE(is_plain_name(name));
  }
  EXPECT_TRUE(is_plain_name("a b.json"));
  EXPECT_FALSE(is_plain_name(".hidden"));
  // Both start with "a_b-", so only the digits tell them apart.
  EXPECT_NE(safe_name("a/b"), safe_name("a\\b"));
}

TEST(DataFolder, IsTheSourceTreeForABuildNotInstalled) {
  // A source header can be found there only if the lookup fell back to the source tree, so no
  // installed data folder may lie beside the test program.
  EXPECT_TRUE(fs::exists(data_folder() / "base/paths.h")) << data_folder();
}

}  // namespace
}  // namespace tarnvel
