#include <iostream>

#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/trayhost.h"
#include "tarnvel/trayhost/app.h"
#include "tarnvel/trayhost/browser.h"

namespace tarnvel::trayhost {

namespace {

constexpr double ANSWER_WAIT = 5, START_WAIT = 30;
const std::string NO_WINDOW = "no window could be opened here";

std::string ask_app(std::string_view path, const Map& body) {
  const std::optional<loopback::Record> record = app_record();
  const std::optional<Map> reply = record ? loopback::post(*record, path, body, ANSWER_WAIT) : std::nullopt;
  return reply ? field_text(reply->get("how"), "focused") : "";
}

std::string_view query_of(std::string_view url) {
  url = url.substr(0, url.find('#'));
  const std::size_t mark = url.find('?');
  return mark == std::string_view::npos ? "" : url.substr(mark + 1);
}

/// Keeps other starts waiting until this one has found an app, or can be found itself. Null where no lock can
/// be had, which must not keep the app from running.
std::unique_ptr<FileLock> lock_start() {
  try {
    make_folders(app_file().parent_path());
    return std::make_unique<FileLock>(app_file().replace_filename("app.lock"), START_WAIT);
  } catch (const OsError&) {
    return nullptr;
  }
}

}  // namespace

std::optional<loopback::Record> app_record() {
  std::optional<loopback::Record> record = loopback::read_record(app_file());
  // Neither is enough alone: a clock that was set puts the first in doubt, and an app that ends closes its
  // port early.
  if (record && !pid_is_from(record->pid, app_file()) && !port_listens(record->port)) return std::nullopt;
  return record;
}

std::string request_window(std::string_view query) { return ask_app("api/window", {{"query", query}}); }

std::string request_app() { return ask_app("api/app", {}); }

std::string open_live_window(const std::string& url) {
  const std::string how = request_window(query_of(url));
  return how.empty() ? open_window(url) : how;
}

std::string open_live_app(const std::string& url) {
  const std::string how = request_app();
  return how.empty() ? open_window(url) : how;
}

int run(bool open_win, int port) {
  std::unique_ptr<FileLock> starting = lock_start();
  if (const std::optional<loopback::Record> live = app_record()) {
    starting.reset();
    const std::string url = loopback::address(live->port);
    const std::string how = open_win ? open_live_window(url) : "window not opened (--no-window)";
    std::cout << "· the runner app is already running (pid " << live->pid << ") — " << how << " (" << url
              << ")\n";
    return 0;
  }

  // Kept until the process ends: destroying it would wait for requests, and an update takes minutes.
  static std::shared_ptr<App> app;
  app = std::make_shared<App>(AppOptions{.port = port, .open_win = open_win});
  app->end_on_interrupt();
  app->run([&] { starting.reset(); });
  return 0;
}

int status_open() {
  const std::optional<loopback::Record> live = app_record();
  if (!live) {
    std::cout << "✘ the runner app is not running — start it: dovrask runner app\n";
    return 1;
  }
  const std::string url = loopback::address(live->port);
  const std::string how = open_live_window(url);
  std::cout << (how == "none" ? "⚠ " + NO_WINDOW : "✔ status window opened (" + how + ")") + " — " + url +
                   "\n";
  return 0;
}

}  // namespace tarnvel::trayhost
