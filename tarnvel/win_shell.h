#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/loopback.h"

/// The runner's windows on Windows: a process of its own that shows the status page and the accounts' web
/// apps in web views, and that the runner app steers by commands on 127.0.0.1. Any thread may ask.
namespace tarnvel::win_shell {

/// Where people get the WebView2 runtime.
inline constexpr char EVERGREEN_URL[] = "https://developer.microsoft.com/microsoft-edge/webview2/";
inline constexpr char STATUS_TITLE[] = "Dovrask runner";

/// The version of the installed WebView2 runtime; "" when there is none that the shell could use.
std::string webview2_runtime();

struct Availability {
  bool ok = false;
  std::string why;  // "disabled", "no-pywebview" (this build has no window library) or "no-webview2"

  bool operator==(const Availability&) const = default;
};
Availability shell_available();

fs::path shell_file();
/// Where the pages keep their cookies.
fs::path profile_dir();

/// Of the running shell; nothing when none runs.
std::optional<loopback::Record> shell_record();
/// Sends {`do`: "focus", "open" or "close"; `surface`, `query`, `url`} to the running shell. Its answer is
/// "opened", "focused" or "closed"; "" when it did nothing, or did not answer.
std::string shell_request(const Map& command, double timeout = 5);

/// The shell process: `--status URL [--cloud URL]… [--query QUERY] [--open-status]`. On the main thread,
/// until its last window is closed. The exit status: 0; 1 after a failure, 3 when it cannot run here, 4 for
/// wrong arguments.
int main(const std::vector<std::string>& arguments);

}  // namespace tarnvel::win_shell
