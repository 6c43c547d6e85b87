/*
 * Checks how nearest_hub treats a configuration owned by another user in a world-writable folder,
 * before and after the hub is registered.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "tarnvel/core/hubs.h"
#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"

namespace tarnvel::hubs {
namespace {

TEST(StrangersHub, counts_in_an_open_folder_only_once_it_is_registered) {
  if (geteuid() != 0) GTEST_SKIP() << "only the administrator can give files away";
  constexpr uid_t STRANGER = 65534;
  const testing::Folder top;
  const fs::path config = top.write("tarnvel.yml", "project: {id: shop}\n"), work = top / "work";
  fs::create_directory(work);
  EXPECT_EQ(nearest_hub(work), top.path());
  ASSERT_EQ(lchown(config.c_str(), STRANGER, STRANGER), 0);
  // Foreign ownership alone does not make is_planted pass a hub over; some folder from it upwards
  // must also be writable by others.
  fs::permissions(top.path(), fs::perms::all);
  EXPECT_EQ(nearest_hub(work), std::nullopt);
  registry::register_hub(top.path());
  EXPECT_EQ(nearest_hub(work), top.path());
}

}  // namespace
}  // namespace tarnvel::hubs
