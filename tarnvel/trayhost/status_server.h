#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "tarnvel/base/http.h"

namespace tarnvel::trayhost {

class App;

/// Serves an app's status page, its state and its commands on 127.0.0.1, to the app's own user alone.
class StatusServer {
 public:
  /// Binds the app's port at once; `OsError` when that is taken.
  explicit StatusServer(App& app);

  void start() { httpd_.start(); }
  /// Closes the port. Replies on their way, such as that to who ends the app, get two seconds; what takes
  /// longer is waited for only when the server is destroyed.
  void stop() { httpd_.stop(2); }

 private:
  HttpServer httpd_;
};

/// Answers one request. What it throws ends that request without a reply.
void serve_status(App& app, HttpExchange& request);

/// How much of a log is shown unless somebody asks for more or less.
inline constexpr std::size_t LOG_LINES = 200;
/// The last lines of the runners' logs, the newest last.
std::vector<std::string> log_tail(std::size_t count = LOG_LINES);

}  // namespace tarnvel::trayhost
