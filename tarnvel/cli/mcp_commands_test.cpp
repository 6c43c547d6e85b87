/*
 * The configuration command is run once for a hub named by its id and once where there is no hub.
 */
#include <gmock/gmock.h>

#include "tarnvel/core/registry.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using tarnvel::testing::run_command;
using ::testing::HasSubstr;
using ::testing::StartsWith;

TEST(McpCommands, ConfigNeedsNoHubToExplainItself) {
  const testing::Folder folder;
  folder.write("shop/tarnvel.yml", "project: { id: shop }\n");
  registry::register_hub(folder / "shop");
  // The working directory belongs to the whole process, so it is remembered here and put back at
  // the end for the tests that follow.
  const fs::path before = fs::current_path();
  fs::current_path(folder.path());
  EXPECT_THAT(run_command({"mcp", "config", "codex", "--project", "shop"}),
              HasSubstr("args = [\"mcp\", \"--project\", \"shop\"]\n"));
  // The hub lies in the subfolder `shop`, which must not count as a hub at the current folder.
  EXPECT_THAT(run_command({"mcp", "config"}),
              StartsWith("no Dovrask hub at " + folder.path().string() + " — "));
  fs::current_path(before);
}

}  // namespace
}  // namespace tarnvel::cli
