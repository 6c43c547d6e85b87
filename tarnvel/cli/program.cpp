/*
 * The process is prepared, the command line is handed to the CLI or to a module named after `-m`,
 * and each way out becomes an exit status. Errors travel up as exceptions and are turned into text
 * and a number in one place. Standard output is flushed before leaving, so that a failed write can
 * still change the status.
 */
#include <cerrno>
#include <exception>
#include <iostream>
#include <string>
#include <vector>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/port/process.h"
#include "tarnvel/base/process.h"
#include "tarnvel/cli/cli.h"
#include "tarnvel/core/mcp_stdio.h"
#include "tarnvel/mac_tray.h"
#include "tarnvel/trayhost/tray.h"
#include "tarnvel/ui/board_assembler.h"
#include "tarnvel/win_shell.h"

namespace tarnvel {
namespace {

/// Services, desktop entries and agents' settings start parts of the engine by module name.
int run_module(const std::string& name, const std::vector<std::string>& words) {
  if (name == "tarnvel") return cli::main(words);
  if (name == "tarnvel.win_shell") return win_shell::main(words);
  if (name == "tarnvel.ui.board_assembler") return board_assembler::main();
  throw ExitRequest("no module named " + name);
}

int run(const std::vector<std::string>& words) {
  if (words.empty() || words[0] != "-m") return cli::main(words);
  // A lone `-m` gives an empty name, which ends as "no module named ". The words then start at
  // offset 1, which is already the end; offset 2 would lie beyond it.
  const std::string name = words.size() > 1 ? words[1] : "";
  return run_module(name, {words.begin() + (words.size() > 1 ? 2 : 1), words.end()});
}

int exit_status(const std::vector<std::string>& words) {
  // By the shells' convention this is 128 plus 2, the number of SIGINT.
  constexpr int INTERRUPTED = 130;
  try {
    return run(words);
  } catch (const ExitRequest& request) {
    if (!request.text.empty()) std::cerr << request.text + "\n";
    return request.code;
  } catch (const Interrupt&) {
    return INTERRUPTED;
  } catch (const std::exception& error) {
    std::cerr << "internal error: " + error_text(error) + "\n";
    return 1;
  }
}

}  // namespace
}  // namespace tarnvel

int main(int argc, char** argv) {
  using namespace tarnvel;
  prepare_process();
  guard_terminal();
  // Both hooks are set before any command runs, since a command may need them.
  mcp_stdio::set_command_line(cli::main);
  trayhost::set_cocoa_maker(mac_tray::make_cocoa_tray);
  int status = exit_status(port::arguments(argc, argv));

  // Cleared so that the test for EPIPE below cannot see an error left over from earlier work.
  errno = 0;
  if (!std::cout.flush() && status == 0) {
    // Who stops reading early knows it; a full disk must not pass for success.
    if (errno != EPIPE) std::cerr << "the output could not be written\n";
    status = 1;
  }
  leave(status);
}
