/*
 * Checks the options of the board command and hands them to the server, whose result becomes the
 * exit code.
 */
#include "tarnvel/cli/families.h"
#include "tarnvel/web/server.h"

namespace tarnvel::cli {

namespace {

int board(const Call& call) {
  constexpr int HIGHEST_PORT = 65535;
  std::optional<int> port;
  if (const std::optional<std::int64_t> given = call.whole_number("--port")) {
    // Checked on the 64-bit number, before the cast could cut it; 0 is allowed.
    if (*given < 0 || *given > HIGHEST_PORT) throw UsageError("--port takes a number up to 65535");
    port = static_cast<int>(*given);
  }
  return server::run(port, !call.has("--no-open"), call.hub_if_any());
}

constexpr Command COMMANDS[] = {
    {"board", "[--port N] [--no-open]", "open the board in the browser; Ctrl-C ends it", board},
};

}  // namespace

Commands board_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
