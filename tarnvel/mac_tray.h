#pragma once

#include <memory>

#include "tarnvel/trayhost/tray.h"

/// The runner's tray on macOS: a status item with a menu, and a window of its own for the status page.
namespace tarnvel::mac_tray {

/// `OsError` on other systems.
std::unique_ptr<trayhost::Tray> make_cocoa_tray(trayhost::App& app);

/// Builds an app without starting any runner, opens its status window and waits up to `timeout` seconds for
/// the page in it to report. Prints the verdict, and gives 0 when it passed, else 1. On the main thread;
/// changes the environment. An empty `tray` lets the app choose.
int selfcheck(double timeout = 20, const trayhost::TrayMaker& tray = {});

}  // namespace tarnvel::mac_tray
