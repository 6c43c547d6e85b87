/*
 * Checks on Linux that the platform built into the engine names the machine type which the running
 * kernel reports.
 */
#include <gtest/gtest.h>
#include <sys/utsname.h>

#include "tarnvel/base/about.h"

namespace tarnvel {
namespace {

TEST(About, NamesTheMachine) {
  utsname machine;
  ASSERT_EQ(uname(&machine), 0);
  if (std::string(machine.sysname) != "Linux") GTEST_SKIP() << "other systems name a version too";
  EXPECT_EQ(interpreter_info().platform, std::string("linux-") + machine.machine);
}

}  // namespace
}  // namespace tarnvel
