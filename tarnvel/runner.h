#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/machine.h"

/// Pairs the machine with clouds, carries out their jobs, and updates the engine.
///
/// Failures are `Error`s whose text holds no token and no pairing code.
namespace tarnvel::runner {

struct PairingRequest {
  std::string cloud;  // https, or http on this machine
  std::string code;
  std::string name = {};  // "": the machine's
  bool serve_org = false;
};
/// Asks the cloud, and stores the account.
Pairing connect(const PairingRequest& request);

/// This process becomes the account's runner ("": the first account's) until Ctrl-C or, when `supervised`,
/// the end of standard input; the exit code. Prints what it logs. For the main thread, before any other
/// starts.
///
/// `TARNVEL_RUNNER_POLL` gives the seconds between two requests for work, 5 by default; other waits follow
/// it.
int run_account(std::string_view selector, bool supervised);
/// Keeps a runner process for every account until Ctrl-C. For the main thread, before any other starts.
void supervise_accounts();

/// Installs the signed release that the first account's cloud offers, when it is newer; a line for people.
std::string update_engine();
/// Lets Claude Code update itself; a line for people.
std::string update_agent();

/// The answer to git's request for a login: that of a paired cloud for its own hubs, else "".
std::string git_credential(std::string_view request);

struct ClonedHub {
  fs::path path;
  std::vector<std::string> notes;  // for people
};
/// Clones the repository of a hub, and lists the hub, which may lie below its top, in place of other
/// clones of that repository. Without `folder` it gets a readable name in the working folder.
ClonedHub clone_hub(const std::string& url, const std::optional<fs::path>& folder);

}  // namespace tarnvel::runner
