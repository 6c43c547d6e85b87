/*
 * Builds the settings with which an agent's program starts `dovrask mcp` for one project, and
 * prints them. Four of the snippets share one JSON text and the fifth says the same in TOML.
 * Printing takes the project's id from the hub's configuration; snippets go to standard output,
 * complaints to standard error with the code 2.
 */
#include <iostream>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/mcp_stdio.h"

namespace tarnvel::mcp_stdio {

Map mcp_server_entry(std::string_view pid) {
  return {{"command", "dovrask"}, {"args", List{"mcp", "--project", pid}}};
}

std::vector<Snippet> config_snippets(std::string_view pid) {
  const std::string json = json_pretty(Map{{"mcpServers", Map{{"dovrask", mcp_server_entry(pid)}}}});
  // The list is written as a JSON line because TOML reads an array of quoted strings the same way,
  // with the same escape for a quote: `a"b` becomes `"a\"b"`.
  const std::string toml =
      "[mcp_servers.dovrask]\n"
      "command = \"dovrask\"\n"
      "args = " +
      json_line(List{"mcp", "--project", pid}) + "\n";
  return {
      {"claude", "the hub repo's `.mcp.json` (emitted by `dovrask agent install`)", json},
      {"cursor", "the hub repo's `.cursor/mcp.json`", json},
      {"gemini", "the `mcpServers` block of `~/.gemini/settings.json`", json},
      {"cline", "Cline's `cline_mcp_settings.json` (MCP Servers ▸ Configure)", json},
      {"codex", "Codex's `~/.codex/config.toml`", toml},
  };
}

int print_config(const fs::path& hub, const std::optional<std::string>& harness) {
  if (!is_file(hub / config::CONFIG_FILENAME)) {
    std::cerr << "no Dovrask hub at " << hub.string()
              << " — run inside a hub, or name the project: `dovrask mcp config --project <id>`\n";
    return 2;
  }
  const std::vector<Snippet> snippets = config_snippets(config::load_config(hub).project_id);
  const auto print = [](const Snippet& snippet) {
    std::cout << snippet.text << (snippet.text.ends_with('\n') ? "" : "\n");
  };

  if (!harness) {
    for (const Snippet& snippet : snippets) {
      std::cout << "## " << snippet.name << " — " << snippet.where << "\n";
      print(snippet);
      std::cout << "\n";
    }
    return 0;
  }
  std::vector<std::string> names;
  bool found = false;
  for (const Snippet& snippet : snippets) {
    names.emplace_back(snippet.name);
    // An empty name matches every snippet, which prints them all without headings. Blanks alone
    // are not empty and match none. The names are collected before this check, so the complaint
    // below can list them all.
    if (!harness->empty() && folded(*harness) != snippet.name) continue;
    print(snippet);
    found = true;
  }
  if (found) return 0;
  std::cerr << "unknown harness " << literal(*harness) << " — dovrask prints: " << join(names, ", ") << "\n";
  return 2;
}

}  // namespace tarnvel::mcp_stdio
