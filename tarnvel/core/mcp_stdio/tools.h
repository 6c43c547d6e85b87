#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/value.h"

/// The tools that agents are offered, and the command behind each.
namespace tarnvel::mcp_stdio {

/// An argument of a tool; its value is a text.
struct Property {
  std::string_view name, description;
  std::string_view choices = "";  // separated by blanks; a hint for the agent, not a check
};

struct Tool {
  std::string_view name, description;
  /// The words of the command: `{name}` stands for an argument that must be given, `[name]` for one that may
  /// be left out.
  std::string_view command;
  std::array<Property, 3> properties = {};  // those without a name do not count
};
extern const std::array<Tool, 10> TOOLS;

/// What the client tells its agent about the server.
extern const std::string_view INSTRUCTIONS;
/// The newest first.
inline constexpr std::array<std::string_view, 3> KNOWN_PROTOCOLS = {"2025-06-18", "2025-03-26", "2024-11-05"};

/// Null for an unknown name.
const Tool* find_tool(std::string_view name);
/// The arguments that must be given.
std::vector<std::string> required(const Tool& tool);
/// The words of the tool's command. An argument is one word, whatever it holds. `LookupError` when a required
/// one is missing.
std::vector<std::string> argv_of(const Tool& tool, const Map& arguments);
/// All tools as clients want them listed: {`name`, `description`, `inputSchema`}.
List tool_rows();

}  // namespace tarnvel::mcp_stdio
