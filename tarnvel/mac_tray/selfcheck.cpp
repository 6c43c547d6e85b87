#include <fmt/format.h>

#include <iostream>
#include <thread>

#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/mac_tray.h"
#include "tarnvel/trayhost/app.h"

namespace tarnvel::mac_tray {

namespace {

using trayhost::App;

constexpr double POLL_SECONDS = 0.25;

struct Outcome {
  Value present;  // after how many seconds the page reported
  Value focus, closed;
  std::string error;
};

void say(const std::string& line) { std::cout << line << std::endl; }

void prepare_environment() {
  set_env("TARNVEL_TRAY_STUB", std::nullopt);
  set_env("TARNVEL_NO_WINDOW", std::nullopt);
  if (!environment().contains("TARNVEL_HARNESS_MODELS")) set_env("TARNVEL_HARNESS_MODELS", "{}");
}

/// Waits for the page, tries the window's other two steps, and ends the tray's loop.
void _watch(App& app, double timeout, Outcome& outcome) {
  for (const double start = mono_now(); mono_now() - start < timeout;) {
    if (!app.windows().live_windows().empty()) {
      outcome.present = round_to(mono_now() - start, 2);
      break;
    }
    if (app.stop_all.wait(POLL_SECONDS)) break;
  }
  try {
    outcome.focus = app.tray().focus_window(trayhost::WINDOW_TITLE);
    outcome.closed = app.tray().close_windows(trayhost::WINDOW_TITLE);
  } catch (const std::exception& error) {
    outcome.error = error_repr(error);
  }
  app.stop_all.set();
  app.tray().quit();
}

Outcome try_window(App& app, double timeout) {
  app.server().start();
  app.tray().open_window(app.url());

  Outcome outcome;
  std::thread watcher([&] { _watch(app, timeout, outcome); });
  std::string loop_error;
  try {
    app.tray().loop();
  } catch (const std::exception& error) {
    loop_error = "loop: " + error_repr(error);
  }
  app.stop_all.set();
  watcher.join();
  if (!loop_error.empty()) outcome.error = loop_error;

  app.server().stop();
  app.tray().close();
  return outcome;
}

}  // namespace

int selfcheck(double timeout, const trayhost::TrayMaker& tray) {
  prepare_environment();
  std::shared_ptr<App> app;
  try {
    app = std::make_shared<App>(trayhost::AppOptions{.open_win = false, .tray = tray});
  } catch (const std::exception& error) {
    say("FAIL 205-check-shell: the app did not come up — " + error_repr(error));
    return 1;
  }
  if (app->tray().kind() != "cocoa") {
    say(fmt::format(
        "FAIL 205-check-shell: the shell is '{}', not cocoa (is the Cocoa bridge library missing from the "
        "engine's runtime?)",
        app->tray().kind()));
    return 1;
  }

  say("· 205-check-shell: shell cocoa on " + app->url() + " — opening the window");
  const auto [present, focus, closed, error] = try_window(*app, timeout);
  const bool passed = !present.is_null() && error.empty();
  say(
      fmt::format("{} 205-check-shell: status item + window + WKWebView on {} — page present after {} s · "
                  "focus={} · closed={}{}",
                  passed ? "PASS" : "FAIL", app->url(), present.is_null() ? "never" : text_form(present),
                  text_form(focus), text_form(closed), error.empty() ? "" : " · error=" + error));
  return passed ? 0 : 1;
}

}  // namespace tarnvel::mac_tray
