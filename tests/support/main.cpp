#include <gmock/gmock.h>

#include "tests/support/folder.h"

#ifdef __SANITIZE_ADDRESS__
/// Freed memory is kept from reuse, to catch who still uses it. So much is kept by default that tests which
/// read many files spend most of their time on new memory.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=8"; }
#endif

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
