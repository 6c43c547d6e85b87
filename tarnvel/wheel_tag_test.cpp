/*
 * Checks the whole tag for a name that passes unchanged and for two that are shortened, with a
 * different platform spelling in each case.
 */
#include "tarnvel/wheel_tag.h"

#include <gtest/gtest.h>

#include "tarnvel/base/about.h"

namespace tarnvel::wheel_tag {
namespace {

TEST(WheelTag, joins_name_version_and_platform) {
  const std::pair<InterpreterInfo, std::string> cases[] = {
      {{"dovrask", 0, 3, "macosx-11.0-arm64"}, "dovrask03-macosx_11_0_arm64"},
      {{"cpython", 3, 12, "win-amd64"}, "cp312-win_amd64"},
      {{"pypy", 3, 9, "linux-x86_64"}, "pp39-linux_x86_64"},
  };
  for (const auto& [info, tag] : cases) {
    // `wheel_tag` takes no argument, so each case must replace the shared info first.
    set_interpreter_info(info);
    EXPECT_EQ(wheel_tag(), tag);
  }
}

}  // namespace
}  // namespace tarnvel::wheel_tag
