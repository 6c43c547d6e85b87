/*
 * Starts a browser, or the desktop's opener, as a detached program and reports only whether it
 * could be started. Each of the three ways to open something first asks `service_prefix` whether
 * the program must be moved out of a systemd service: without a prefix it is started directly,
 * else through `systemd-run`. `open_window` goes through the candidates of `app_browsers` until
 * one starts, and falls back on the default browser.
 */
#include "tarnvel/trayhost/browser.h"

#include <array>

#include "tarnvel/base/about.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

namespace tarnvel::trayhost {

namespace {

using Words = std::vector<std::string>;

constexpr std::array MAC_BROWSERS = {
    "Google Chrome.app/Contents/MacOS/Google Chrome", "Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
    "Chromium.app/Contents/MacOS/Chromium", "Brave Browser.app/Contents/MacOS/Brave Browser"};
constexpr std::array WINDOWS_ROOTS = {"ProgramFiles(x86)", "ProgramFiles", "LOCALAPPDATA"};
constexpr std::array BROWSER_NAMES = {"msedge", "google-chrome", "chrome", "chromium", "chromium-browser"};
constexpr std::array DISPLAY_VARIABLES = {"DISPLAY", "WAYLAND_DISPLAY", "XAUTHORITY", "XDG_CURRENT_DESKTOP",
                                          "XDG_SESSION_TYPE"};

/// A service of systemd takes all programs of its group along when it ends, and has no display when it was
/// started before the desktop. The words that start a program outside it, on the display of which systemd has
/// learned since; none when we are no such service.
Words service_prefix() {
  if (env("INVOCATION_ID").empty()) return {};
  // The time limit keeps a systemd that does not answer from holding up the window for long. Any
  // failure means no prefix, and so a direct start.
  const RunResult listing = run({"systemctl", "--user", "show-environment"}, {.timeout = 3});
  if (!listing.ok()) return {};
  Words prefix = {"systemd-run", "--user", "--collect", "--scope", "--quiet", "--", "env"};
  // The started program inherits our display, so nothing has to be handed to `env`.
  if (!env("DISPLAY").empty() || !env("WAYLAND_DISPLAY").empty()) return prefix;
  for (const std::string_view line : lines_any(listing.out)) {
    // A line such as DISPLAY=:0 is compared by the part before the =, and passed on whole as an
    // argument of `env`.
    if (contains(DISPLAY_VARIABLES, line.substr(0, line.find('=')))) prefix.emplace_back(line);
  }
  return prefix;
}

// With a prefix, true means only that `systemd-run` was started, not that the program behind it
// was.
bool start(Words prefix, const Words& argv) {
  prefix.insert(prefix.end(), argv.begin(), argv.end());
  try {
    start_detached(prefix);
    return true;
  } catch (const OsError&) {
    return false;
  }
}

}  // namespace

std::string open_window(const std::string& url) {
  if (!env("TARNVEL_NO_WINDOW").empty()) return "none";
  const Words prefix = service_prefix();
  for (const fs::path& browser : app_browsers(interpreter_info().platform)) {
    // Candidates may be mere guesses at a path, hence the check before the start; one that fails
    // to start gives way to the next.
    if (is_file(browser) && start(prefix, {browser.string(), "--app=" + url, "--window-size=780,720"})) {
      return browser.filename().string();
    }
  }
  return open_in_default_browser(url) ? "browser" : "none";
}

std::vector<fs::path> app_browsers(std::string_view platform) {
  std::vector<fs::path> browsers;
  if (platform.starts_with("win")) {
    for (const char* variable : WINDOWS_ROOTS) {
      const fs::path root = env(variable);
      // An unset variable would leave a relative path, which depends on the working folder.
      if (root.empty()) continue;
      browsers.push_back(root / "Microsoft" / "Edge" / "Application" / "msedge.exe");
      browsers.push_back(root / "Google" / "Chrome" / "Application" / "chrome.exe");
    }
  } else if (platform.starts_with("macosx")) {
    for (const fs::path& folder : {fs::path("/Applications"), home_folder() / "Applications"}) {
      for (const char* bundled : MAC_BROWSERS) browsers.push_back(folder / bundled);
    }
  }
  // Names found on the search path come last, on every system; elsewhere than on Windows and macOS
  // they are the only candidates.
  for (const char* name : BROWSER_NAMES) {
    if (const std::optional<fs::path> found = which(name)) browsers.push_back(*found);
  }
  return browsers;
}

bool open_in_default_browser(const std::string& url) {
  const Words prefix = service_prefix();
  return prefix.empty() ? open_url(url) : start(prefix, {"xdg-open", url});
}

void open_on_desktop(const fs::path& path) {
  if (const Words prefix = service_prefix(); prefix.empty()) {
    open_path(path);
  } else {
    start(prefix, {"xdg-open", resolve(path).string()});
  }
}

}  // namespace tarnvel::trayhost
