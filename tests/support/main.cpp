#include <gmock/gmock.h>

#include "tests/support/folder.h"

int main(int argc, char** argv) {
  tarnvel::testing::Folder home;
  // For good: threads of what was tested may still read them when the tests have ended.
  tarnvel::testing::set_variable("HOME", home.path().string());
  tarnvel::testing::set_variable("TARNVEL_REGISTRY_DIR", (home / "registry").string());
  tarnvel::testing::set_variable("GIT_CONFIG_NOSYSTEM", "1");
  for (const char* name : {"TARNVEL_HUB_LIST", "TARNVEL_ACTOR"})
    tarnvel::testing::set_variable(name, std::nullopt);
  ::testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
