/*
 * Asks for files in a temporary hub and compares the media type, or the status of the refusal, as
 * one short text. The refused paths cover plain text tricks as well as links.
 */
#include "tarnvel/web/hub_file.h"

#include <gtest/gtest.h>

#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::files {
namespace {

class StoredFile : public ::testing::Test {
 protected:
  std::string served(std::string_view rel) const {
    try {
      const HubFile file = hub_file(config::Config(hub.path(), "p", "P"), rel);
      return file.type + (file.is_inline ? " inline" : "");
    } catch (const StatusError& error) {
      EXPECT_EQ(error.message(), "no such file: " + std::string(rel));
      return std::to_string(error.status());
    }
  }

  testing::Folder hub;
};

TEST_F(StoredFile, is_shown_only_when_it_can_carry_no_script) {
  for (const std::string name : {"a.JPG", "b.webp", "c.svg", "d.png.html"})
    hub.write("cards/_files/k-1/" + name, "x");
  EXPECT_EQ(served("cards/_files/k-1/a.JPG"), "image/jpeg inline");
  EXPECT_EQ(served("cards/_files/k-1/b.webp"), "image/webp inline");
  EXPECT_EQ(served("cards/_files/k-1/c.svg"), "application/octet-stream");
  // The last suffix decides, so the ".png" in the middle does not make this an image.
  EXPECT_EQ(served("cards/_files/k-1/d.png.html"), "application/octet-stream");
}

TEST_F(StoredFile, lies_among_the_stored_files) {
  // These files exist, so a 404 for one of them comes from the rules and not from its absence.
  for (const char* name :
       {"tarnvel.secrets.env", "cards/a/k.md", "cards/_files/.sources.json", "cards/_files/k/a"}) {
    hub.write(name, "x");
  }
  for (const char* rel :
       {"tarnvel.secrets.env", "cards/_files/../../tarnvel.secrets.env", "cards/_files/..\\a\\k.md",
        "cards/_files/.sources.json", "cards/_files/k", "cards/_files/k/b", "cards/_files/", ""}) {
    EXPECT_EQ(served(rel), "404") << rel;
  }
}

TEST_F(StoredFile, is_not_reached_through_a_link) {
  SKIP_WITHOUT_LINKS();
  const fs::path secret = hub.write("private/a.png", "x");
  fs::create_directories(hub / "cards/_files");
  fs::create_symlink(secret, hub / "cards/_files/a.png");
  EXPECT_EQ(served("cards/_files/a.png"), "404");
  // The second case links the whole folder instead of one file, so the name below it is an
  // ordinary file.
  fs::remove_all(hub / "cards/_files");
  fs::create_directory_symlink(hub / "private", hub / "cards/_files");
  EXPECT_EQ(served("cards/_files/a.png"), "404");
}

}  // namespace
}  // namespace tarnvel::files
