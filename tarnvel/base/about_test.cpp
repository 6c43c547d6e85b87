/*
 * Checks what the engine tells of itself. The last expectations hold only for a program outside
 * /usr with no release.json in the folder above its own.
 */
#include "tarnvel/base/about.h"

#include <gtest/gtest.h>

#include "tarnvel/base/paths.h"

namespace tarnvel {
namespace {

TEST(About, TellsOfTheRunningEngine) {
  const InterpreterInfo& info = interpreter_info();
  EXPECT_EQ(info.implementation, "dovrask");
  EXPECT_TRUE(std::string(ENGINE_VERSION)
                  .starts_with(std::to_string(info.major) + "." + std::to_string(info.minor) + "."));
  if (HOST_STYLE == Style::WINDOWS) {
    EXPECT_EQ(info.platform, "win-amd64");
  }
  EXPECT_EQ(package_info().kind, "source");
  EXPECT_EQ(package_info().version, ENGINE_VERSION);
}

}  // namespace
}  // namespace tarnvel
