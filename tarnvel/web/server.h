#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/web/handler_host.h"

namespace tarnvel {
class HttpServer;
}

/// The local web server: serves the board page, checks every request and routes it to its handler.
namespace tarnvel::server {

/// Serves the board until Ctrl-C, on `port` or else on the first free one from 8780 on; lists `hub` and, with
/// `open`, shows it in the browser. Where this user's server runs already, that one is shown. The exit code.
/// For the main thread.
int run(std::optional<int> port, bool open, const std::optional<fs::path>& hub);

/// The hub's page on this user's running server; "" without one, and for a hub that is not listed.
std::string board_url(const fs::path& hub);

/// The server alone, answering on 127.0.0.1 until it is destroyed; port 0 is any free one. `OsError` when the
/// port is taken.
std::unique_ptr<HttpServer> listen(int port);

/// Answers a request without a socket and its checks; jobs that it starts run in this process. `path` is
/// percent-encoded, like "/api/hub/<guid>/card/K-1". Errors come as replies. Any thread.
Reply dispatch(std::string_view method, std::string_view path, const Query& query, const Map& body);
/// Reads what follows the "?" of an address.
Query parse_query(std::string_view text);

/// Why this request for a door may not stand behind this cloud job, {`type`, `params`, `local`: ids of the
/// local jobs that it started}; "" when it may. `ts` is in seconds since 1970. The caller checks the
/// signature, and that the nonce belongs to this job. Any thread.
std::string door_refusal(const Map& job, std::string_view guid, std::string_view door, const Map& body,
                         double ts, std::string_view nonce);

}  // namespace tarnvel::server
