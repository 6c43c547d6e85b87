/*
 * Runs the shell process from its arguments to its exit status. `main` reads the options, checks
 * that the shell can run and hands over to `run_shell`, which opens the first windows and then
 * serves commands on loopback while the window library holds the thread. The record that leads
 * other processes to the server is published once the server runs, and removed when the library
 * returns or throws.
 */
#include <iostream>

#include "tarnvel/base/files.h"
#include "tarnvel/win_shell.h"
#include "tarnvel/win_shell/runtime.h"
#include "tarnvel/win_shell/shell.h"

namespace tarnvel::win_shell {

namespace {

constexpr int FAILED = 1, NOT_AVAILABLE = 3, WRONG_ARGUMENTS = 4;
constexpr HttpLimits COMMAND_LIMITS = {.body_bytes = 1024 * 1024, .body_seconds = 5};

struct Options {
  std::string status_url, query;
  std::vector<std::string> clouds;
  bool open_status = false;
};

/// `ValueError` when they are wrong.
Options read_options(const std::vector<std::string>& arguments) {
  Options options;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const std::string& word = arguments[i];
    // A flag that lacks its value matches no branch and ends as an unknown argument. A value is
    // taken as it stands, so "--query --open-status" sets the query to "--open-status".
    const bool has_value = i + 1 < arguments.size();
    if (word == "--status" && has_value) {
      options.status_url = arguments[++i];
    } else if (word == "--cloud" && has_value) {
      options.clouds.push_back(arguments[++i]);
    } else if (word == "--query" && has_value) {
      options.query = arguments[++i];
    } else if (word == "--open-status") {
      options.open_status = true;
    } else {
      throw ValueError("unknown argument: " + word);
    }
  }
  if (options.status_url.empty()) throw ValueError("--status <url> is required");
  return options;
}

struct Surfaces {
  std::vector<std::string> clouds;
  bool picker = false, status = false;
};

/// The first windows; never none.
Surfaces start_surfaces(const std::vector<runner::Pairing>& pairings, const Options& options) {
  // A query is used by the status page alone, so giving one asks for that window too.
  const bool wants_status = options.open_status || !options.query.empty();
  if (!options.clouds.empty()) return {options.clouds, false, wants_status};
  if (wants_status || pairings.empty()) return {{}, false, true};
  if (pairings.size() == 1) return {{pairings[0].cloud}, false, false};
  return {{}, true, false};
}

void run_shell(const Options& options, const Machine& machine) {
  machine.set_taskbar_identity("VELQOR.Dovrask.Shell");
  const std::vector<runner::Pairing> pairings = runner::read_pairings();
  Shell shell(*machine.library, options.status_url, pairings);

  const Surfaces surfaces = start_surfaces(pairings, options);
  // The opening functions take no lock, so they must be done before the server lets other threads
  // in.
  for (const std::string& cloud : surfaces.clouds) shell.open_cloud(cloud);
  if (surfaces.picker) shell.open_picker();
  if (surfaces.status) shell.open_status(options.query);

  HttpServer server(
      0, [&shell](HttpExchange& request) { serve_commands(shell, request); }, COMMAND_LIMITS);
  server.start();
  // Port 0 leaves the choice to the system, so the number is known only after the start.
  loopback::publish(shell_file(), server.port(), shell.token());
  const auto shut_down = [&] {
    server.stop();
    remove_file(shell_file());
  };
  try {
    make_folders(profile_dir());
    machine.library->start(profile_dir());
  } catch (...) {
    // The record must go on this way out too, or `shell_request` would try a shell that is gone.
    shut_down();
    throw;
  }
  shut_down();
}

int fail(int status, const std::string& reason) {
  std::cerr << "✘ " + reason + "\n";
  return status;
}

}  // namespace

int main(const std::vector<std::string>& arguments, const Machine& machine) {
  Options options;
  try {
    options = read_options(arguments);
  } catch (const ValueError& error) {
    return fail(WRONG_ARGUMENTS, error.message());
  }
  // The arguments are judged first, so wrong ones give 4 even where the shell cannot run.
  if (const auto [ok, why] = shell_available(machine); !ok) {
    const std::string hint =
        why == "no-webview2" ? std::string(" — install the WebView2 runtime: ") + EVERGREEN_URL : "";
    return fail(NOT_AVAILABLE, "the Dovrask shell cannot start here (" + why + ")" + hint);
  }
  try {
    run_shell(options, machine);
    return 0;
  } catch (const Error& error) {
    return fail(FAILED, error.message());
  }
}

int main(const std::vector<std::string>& arguments) { return main(arguments, this_machine()); }

}  // namespace tarnvel::win_shell
