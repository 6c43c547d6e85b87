#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// The MCP server for agents: the engine's commands as tools.
namespace tarnvel::mcp_stdio {

/// Runs one command: `cli::main`, which this module cannot know.
using CommandLine = std::function<int(const std::vector<std::string>& words)>;
/// Handed over once, when the program starts. Without it every tool fails.
void set_command_line(CommandLine command_line);

/// Answers the JSON-RPC requests on standard input, one a line, until it ends or nobody reads the answers.
/// Standard output carries replies only: what tools print is their result, and what is printed between them
/// goes to standard error. For the main thread alone.
void serve(const fs::path& hub);

/// Runs a command on the hub: the result of a tool, {`content`, `isError`}, with all that it printed. Errors
/// that the command line does not answer itself pass.
Map call_door(const fs::path& hub, const std::vector<std::string>& argv);

/// How a harness starts the server for a project: {`command`, `args`}.
Map mcp_server_entry(std::string_view pid);

/// The server's entry in the form and place that one harness wants.
struct Snippet {
  std::string_view name;   // of the harness
  std::string_view where;  // the file it belongs to
  std::string text;
};
std::vector<Snippet> config_snippets(std::string_view pid);
/// Prints the snippet of one harness, or all of them with headings. The exit code: 2 for an unknown harness
/// and a folder that is no hub. `ConfigError` when the hub's configuration cannot be used.
int print_config(const fs::path& hub, const std::optional<std::string>& harness);

}  // namespace tarnvel::mcp_stdio
