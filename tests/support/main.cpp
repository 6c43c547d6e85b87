#include <gmock/gmock.h>

#include "tests/support/folder.h"

int main(int argc, char** argv) {
  tarnvel::testing::Folder home;
  tarnvel::testing::Env home_variable("HOME", home.path().string());
  tarnvel::testing::Env registry("TARNVEL_REGISTRY_DIR", (home / "registry").string());
  tarnvel::testing::Env actor("TARNVEL_ACTOR", std::nullopt);
  tarnvel::testing::Env system_config("GIT_CONFIG_NOSYSTEM", "1");
  ::testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
