/*
 * Checks how read_pairings treats a missing, a good and a broken file, in a temporary folder that
 * stands in for the runner's.
 */
#include "tarnvel/machine.h"

#include <gtest/gtest.h>

#include "tarnvel/base/errors.h"
#include "tests/support/folder.h"

namespace tarnvel::runner {
namespace {

TEST(Pairings, come_from_the_runners_folder) {
  const testing::Folder folder;
  // Set before the first read, which would otherwise look in the real folder.
  const testing::Env own_folder("TARNVEL_REGISTRY_DIR", folder.path().string());
  EXPECT_TRUE(read_pairings().empty());

  folder.write("pairings.json",
               R"([{"key": "acme", "org": "Acme", "cloud": "https://a.example", "company": "Acme Ltd",)"
               R"( "workspace_name": "Shop", "name": "desk", "serve_org": true, "token": "secret"},)"
               R"( {"key": "zeta"}])");
  const auto pairings = read_pairings();
  ASSERT_EQ(pairings.size(), 2u);
  EXPECT_EQ(pairings[0].key, "acme");
  EXPECT_EQ(pairings[0].workspace_name, "Shop");
  EXPECT_EQ(pairings[0].token, "secret");
  EXPECT_EQ(pairings[1].key, "zeta");
  // A field that the file leaves out reads as empty text.
  EXPECT_EQ(pairings[1].cloud, "");

  // Unlike a missing file, an empty one, an object and broken JSON all throw, so damage is not
  // mistaken for "no pairings".
  for (const char* broken : {"", "{}", "[{]"}) {
    folder.write("pairings.json", broken);
    EXPECT_THROW(read_pairings(), ParseError) << broken;
  }
}

}  // namespace
}  // namespace tarnvel::runner
