#include <gmock/gmock.h>

#include "tests/support/folder.h"

#ifdef __SANITIZE_ADDRESS__
/// Freed memory is kept from reuse, to catch who still uses it. So much is kept by default that tests which
/// read many files spend most of their time on new memory.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=8"; }
#endif

int main(int argc, char** argv) {
  tarnvel::testing::Folder home;
  tarnvel::testing::Env home_variable("HOME", home.path().string());
  tarnvel::testing::Env registry("TARNVEL_REGISTRY_DIR", (home / "registry").string());
  tarnvel::testing::Env runners_list("TARNVEL_HUB_LIST", std::nullopt), actor("TARNVEL_ACTOR", std::nullopt);
  tarnvel::testing::Env system_config("GIT_CONFIG_NOSYSTEM", "1");
  ::testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
