#include <fcntl.h>
#include <signal.h>

#include <cerrno>
#include <exception>
#include <iostream>
#include <string>
#include <vector>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/cli/cli.h"
#include "tarnvel/core/mcp_stdio.h"

namespace tarnvel {
namespace {

/// What whoever started us may have left in a state that the rest of the program does not expect.
void set_up_process() {
  signal(SIGPIPE, SIG_IGN);
  // Ignored, it would hide how our children ended.
  signal(SIGCHLD, SIG_DFL);
  // A closed standard stream would lend its number to the first file we open.
  while (true) {
    const int lowest = open("/dev/null", O_RDWR);
    if (lowest > STDERR_FILENO) close(lowest);
    if (lowest < 0 || lowest > STDERR_FILENO) break;
  }
  guard_terminal();
}

/// Services, desktop entries and agents' settings start parts of the engine by module name.
int run_module(const std::string& name, const std::vector<std::string>& words) {
  if (name == "tarnvel") return cli::main(words);
  throw ExitRequest("no module named " + name);
}

int run(const std::vector<std::string>& words) {
  if (words.empty() || words[0] != "-m") return cli::main(words);
  const std::string name = words.size() > 1 ? words[1] : "";
  return run_module(name, {words.begin() + (words.size() > 1 ? 2 : 1), words.end()});
}

int exit_status(const std::vector<std::string>& words) {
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
  set_up_process();
  mcp_stdio::set_command_line(cli::main);
  int status = exit_status({argv + (argc > 0 ? 1 : 0), argv + argc});

  errno = 0;
  if (!std::cout.flush() && status == 0) {
    // Who stops reading early knows it; a full disk must not pass for success.
    if (errno != EPIPE) std::cerr << "the output could not be written\n";
    status = 1;
  }
  leave(status);
}
