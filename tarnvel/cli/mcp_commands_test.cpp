#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/cli/cli.h"
#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

TEST(McpCommands, ConfigNeedsNoHubToExplainItself) {
  const testing::Folder folder;
  folder.write("shop/tarnvel.yml", "project: { id: shop }\n");
  registry::register_hub(folder / "shop");
  const fs::path before = fs::current_path();
  fs::current_path(folder.path());
  const Capture output;
  EXPECT_EQ(main({"mcp", "config", "codex", "--project", "shop"}), 0);
  EXPECT_THAT(output.text(), HasSubstr("args = [\"mcp\", \"--project\", \"shop\"]\n"));
  {
    const Capture explanation;
    EXPECT_THROW(main({"mcp", "config"}), ExitRequest);
    EXPECT_THAT(explanation.text(), StartsWith("no Dovrask hub at " + folder.path().string() + " — "));
  }
  fs::current_path(before);
}

}  // namespace
}  // namespace tarnvel::cli
