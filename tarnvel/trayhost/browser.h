#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"

/// Shows pages and files with the desktop's own programs. Nothing waits for them, and they outlive us; any
/// thread.
namespace tarnvel::trayhost {

/// In a plain window of a Chromium-family browser, else in the default browser. Gives the name of that
/// program, "browser", or "none" when nothing was started, as with `TARNVEL_NO_WINDOW` set.
std::string open_window(const std::string& url);
/// The browsers that it tries, in that order, on the system that `InterpreterInfo::platform` names. They need
/// not exist.
std::vector<fs::path> app_browsers(std::string_view platform);

/// False when nothing could be started.
bool open_in_default_browser(const std::string& url);
/// With the program that is meant for it; a failure is silent.
void open_on_desktop(const fs::path& path);

}  // namespace tarnvel::trayhost
