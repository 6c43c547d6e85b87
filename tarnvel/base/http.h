#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// HTTP client and loopback server.
namespace tarnvel {

using Headers = std::vector<std::pair<std::string, std::string>>;

struct HttpTimeouts {
  double connect = 20;  // seconds
  double idle = 20;     // without any data; negative: no limit
};

struct HttpResponse {
  int status = 0;
  std::string reason;
  std::string body;
  Headers headers;
};

/// One request over HTTP/1.1, `http://` or `https://` with the certificate checked. Follows no
/// redirects; uses the proxy that the environment names, but never for this machine itself. Every status is
/// an answer; no connection, or one that breaks, is an `OsError`; but a refusal (400 and above) whose body
/// breaks off counts, with an empty one. `ValueError` for a malformed address or header.
HttpResponse http_request(const std::string& method, const std::string& url, const Headers& headers = {},
                          const std::string& body = "", HttpTimeouts timeouts = {});

/// Whether something takes connections on that port of 127.0.0.1.
bool port_listens(int port);

/// `HttpExchange::foreign_peer` for a connection that another process of ours has taken, by the ports of its
/// two ends on 127.0.0.1.
bool is_foreign_caller(int from_port, int to_port);

struct HttpLimits {
  std::uint64_t header_bytes = 64 * 1024;
  std::uint64_t body_bytes = 64 * 1024 * 1024;
  double head_seconds = 10;  // for a request to arrive
  double body_seconds = 120;
};

/// One request to the loopback server, alive while its handler runs.
class HttpExchange {
 public:
  virtual ~HttpExchange() = default;
  virtual const std::string& method() const = 0;
  /// As sent: path and query.
  virtual const std::string& target() const = 0;
  /// Any letter case; "" when absent.
  virtual std::string header(std::string_view name) const = 0;
  /// Read when first asked for; `ValueError` when it is over the limit or breaks off.
  virtual const std::string& body() = 0;
  /// Sends the answer with the headers in this order, after `Server` and `Date`; once per request. Who no
  /// longer listens is no error.
  virtual void reply(int status, const Headers& headers, std::string_view body) = 0;
  /// True when the other end of the connection belongs to a known user other than ours and root, or was
  /// abandoned at once, which would hide its user. The request is then empty, whatever came: refuse it.
  virtual bool foreign_peer() const = 0;
};

/// Serves 127.0.0.1 with a thread per request, 64 at most; every connection carries one request. What
/// escapes from the handler is reported on standard error; without a reply the connection just closes.
class HttpServer {
 public:
  using Handler = std::function<void(HttpExchange&)>;

  /// Binds at once, port 0 to a free one; `OsError` when it is taken.
  HttpServer(int port, Handler handler, HttpLimits limits = {});
  ~HttpServer();
  HttpServer(const HttpServer&) = delete;
  HttpServer& operator=(const HttpServer&) = delete;

  int port() const;
  /// Returns at once; requests are served on other threads.
  void start();
  /// Takes no more requests, and waits this long for those under way (negative: until they have ended).
  /// Harmless when never started. Not for handlers, which would wait for themselves.
  void stop(double wait_seconds = -1);

 private:
  struct State;
  std::shared_ptr<State> state_;
};

/// The first value of `name` in a query string, decoded ("+" is a blank there); else the fallback.
std::string first_value(std::string_view query, std::string_view name, std::string_view fallback = "");

}  // namespace tarnvel
