/*
 * Checks the settings that `print_config` prints against full texts, in a temporary hub whose
 * project id the test chooses. Refusals are compared through the same helper, by code and message.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/core/mcp_stdio.h"
#include "tests/support/folder.h"

namespace tarnvel::mcp_stdio {
namespace {

using tarnvel::testing::Folder;

// The umlaut stays as it is in both formats and is not turned into an escape.
constexpr std::string_view JSON = R"({
  "mcpServers": {
    "dovrask": {
      "command": "dovrask",
      "args": [
        "mcp",
        "--project",
        "läden"
      ]
    }
  }
}
)";
constexpr std::string_view TOML = R"([mcp_servers.dovrask]
command = "dovrask"
args = ["mcp", "--project", "läden"]
)";

struct Printed {
  int code = 0;
  std::string text;
};

Printed print(const fs::path& hub, const std::optional<std::string>& harness) {
  // Must exist before the call and until its text has been read. It holds standard error too,
  // which is where the refusals are printed.
  const Capture output;
  const int code = print_config(hub, harness);
  return {code, output.text()};
}

TEST(McpConfig, PrintsOneSnippetOrAllWithHeadings) {
  const Folder hub;
  hub.write("tarnvel.yml", "project: { id: läden, name: Läden }\n");
  const std::string json(JSON), toml(TOML);
  EXPECT_EQ(print(hub.path(), " Claude ").text, json);
  EXPECT_EQ(print(hub.path(), "codex").text, toml);
  // An empty name gives all five snippets without headings or blank lines between them, unlike no
  // name at all.
  EXPECT_EQ(print(hub.path(), "").text, json + json + json + json + toml);

  const Printed all = print(hub.path(), std::nullopt);
  EXPECT_EQ(all.code, 0);
  EXPECT_EQ(all.text, "## claude — the hub repo's `.mcp.json` (emitted by `dovrask agent install`)\n" + json +
                          "\n## cursor — the hub repo's `.cursor/mcp.json`\n" + json +
                          "\n## gemini — the `mcpServers` block of `~/.gemini/settings.json`\n" + json +
                          "\n## cline — Cline's `cline_mcp_settings.json` (MCP Servers ▸ Configure)\n" +
                          json + "\n## codex — Codex's `~/.codex/config.toml`\n" + toml + "\n");
}

TEST(McpConfig, QuotesTheProjectForEachFormat) {
  // A quote in the id would end the string early in either format, so each text must hold it
  // escaped.
  for (const Snippet& snippet : config_snippets("a\"b")) {
    EXPECT_THAT(snippet.text, ::testing::HasSubstr(R"("a\"b")")) << snippet.name;
  }
}

TEST(McpConfig, RefusesUnknownHarnessesAndOtherFolders) {
  const Folder hub;
  hub.write("tarnvel.yml", "project: { id: shop }\n");
  fs::create_directory(hub / "docs");
  // The blanks come back unchanged in the message, although names are otherwise compared without
  // regard to blanks and case.
  for (const std::string harness : {"vscode", "  "}) {
    const Printed unknown = print(hub.path(), harness);
    EXPECT_EQ(unknown.code, 2);
    EXPECT_EQ(unknown.text,
              "unknown harness '" + harness + "' — dovrask prints: claude, cursor, gemini, cline, codex\n");
  }
  // The folder lies inside a hub but is refused: `print_config` looks only in the folder it is
  // given, not in those above.
  const Printed elsewhere = print(hub / "docs", "claude");
  EXPECT_EQ(elsewhere.code, 2);
  EXPECT_EQ(elsewhere.text, "no Dovrask hub at " + (hub / "docs").string() +
                                " — run inside a hub, or name the project: `dovrask mcp config --project "
                                "<id>`\n");
}

}  // namespace
}  // namespace tarnvel::mcp_stdio
