/*
 * Two thin commands hand a hub to the MCP server or print how agent programs are set up to reach
 * it.
 */
#include "tarnvel/cli/families.h"
#include "tarnvel/core/mcp_stdio.h"

namespace tarnvel::cli {

namespace {

int serve(const Call& call) {
  mcp_stdio::serve(call.hub());
  return 0;
}

// Outside a hub the current folder is passed on instead of failing, so the explanation can still
// be given. The status is whatever print_config returns.
int config(const Call& call) {
  const auto harness = call.words().empty() ? std::nullopt : std::optional(call.word(0));
  return mcp_stdio::print_config(call.hub_if_any().value_or(fs::current_path()), harness);
}

constexpr Command COMMANDS[] = {
    {"mcp", "[--project ID]", "serve the hub to an agent over standard input and output", serve},
    {"mcp config", "[HARNESS] [--project ID]", "show how agent programs are told of the server", config},
};

}  // namespace

Commands mcp_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
