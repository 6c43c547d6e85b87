#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/loopback.h"

/// The runner app: one quiet process per user that keeps the runners alive and shows how they are, as a tray
/// icon and in a status window. Here are the ways to start it, or to reach the one that runs.
///
/// The words that tell how a window was shown: "focused", "opened", "already open", "shell", "cocoa",
/// "browser", the name of a browser's program, or "none".
namespace tarnvel::trayhost {

/// Where the running app listens; nothing when none runs. A record that a dead app left behind counts for
/// nothing, also when its process id has become another program's.
std::optional<loopback::Record> app_record();

/// Asks the running app for its status window, which gets `query`. "" when there is no app to ask, or no
/// answer within 5 s.
std::string request_window(std::string_view query = "");
/// The same for the window that the app opens at its start.
std::string request_app();
/// Both ask the running app first, and else show `url` in a browser.
std::string open_live_window(const std::string& url);
std::string open_live_app(const std::string& url);

/// Runs the app until it is told to end, on the main thread; port 0 lets it choose. When one runs already,
/// asks that for its window and says so. Gives the exit code. `OsError` when the port is taken. Threads of
/// the app may go on afterwards: end the process with `leave`.
int run(bool open_win = true, int port = 0);
/// Opens the status window of the running app and says how, or that none could be opened. Gives the exit
/// code: 1 when no app runs.
int status_open();

}  // namespace tarnvel::trayhost
