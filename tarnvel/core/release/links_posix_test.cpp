/*
 * Checks that symbolic links leading out of the hub are neither written through nor published. One
 * link stands in for a release folder, the others for an image, a chapter and a page of the
 * published guide, and the outside folder is inspected at the end.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/files.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/mutate.h"
#include "tests/support/folder.h"

namespace tarnvel::release {
namespace {

TEST(ReleaseLinks, NothingOutsideTheHubIsWrittenOrPublished) {
  const testing::Folder hub, outside;
  hub.write("tarnvel.yml", "project:\n  id: shop\n  name: Shop\n");
  hub.write_card("web/s-1.md", "key: S-1");
  const fs::path secret = outside.write("secret.png", "secret");
  const Config cfg = config::load_config(hub.path());

  make_folders(hub / "releases");
  fs::create_directory_symlink(outside.path(), hub / "releases/v0");
  EXPECT_THROW(new_release(cfg, "v0", {}).save(cfg), ReleaseError);

  Release release = new_release(cfg, "v1", {});
  release.save(cfg);
  mutate::edit_card(guide::draft(cfg, release, "ana"), {{"status", "Done"}});
  hub.write("cards/_files/guide-v1/chapters/cart.md", "# Cart\n");
  fs::create_symlink(secret, hub / "cards/_files/guide-v1/shot.png");
  fs::create_symlink(secret, hub / "cards/_files/guide-v1/chapters/leak.md");
  make_folders(hub / "guide");
  fs::create_symlink(secret, hub / "guide/cart.md");
  EXPECT_TRUE(guide::card_files(cfg, "GUIDE-V1").empty());
  guide::publish_rows(cfg, "v1", {.actor = "ana", .push = false});

  // leak.md is missing because the linked chapter is not published.
  EXPECT_EQ(list_names(hub / "guide"), (std::vector<std::string>{"cart.md", "index.md"}));
  // A single file shows that saving v0 put nothing behind the linked folder; its unchanged content
  // shows that the page cart.md was not written through its link.
  EXPECT_EQ(list_names(outside.path()).size(), 1u);
  EXPECT_EQ(outside.read("secret.png"), "secret");
}

}  // namespace
}  // namespace tarnvel::release
