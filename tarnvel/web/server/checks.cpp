#include <algorithm>
#include <array>
#include <limits>

#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/web/server.h"
#include "tarnvel/web/server/shared.h"

namespace tarnvel::server {
namespace {

constexpr double MIB = 1024 * 1024;
constexpr double SMALL_BODY = 2 * MIB;

/// Against foreign names that are made to point at this machine.
bool is_own_host(const std::string& host, int port) {
  return std::ranges::any_of(std::array{"127.0.0.1", "localhost", "[::1]"}, [&](const std::string& name) {
    return host == name + ":" + std::to_string(port) || (port == 80 && host == name);
  });
}

/// Links to the page may stand anywhere, the dashboard site for one.
bool opens_page(const HttpExchange& exchange, const Request& request) {
  const bool page_address = request.path == "/" || request.path.starts_with("/hub/");
  return page_address && request.method == "GET" && exchange.header("Sec-Fetch-Mode") == "navigate";
}

/// There is no login: who asks is this user, on our own page or without a browser.
void check_sender(const HttpExchange& exchange, const Request& request, int port) {
  if (exchange.foreign_peer()) throw refusal(403, "this board belongs to another user of the machine");
  const std::string host = lower(exchange.header("Host"));
  if (!is_own_host(host, port)) throw refusal(403, "the board answers at 127.0.0.1 and localhost only");
  if (opens_page(exchange, request)) return;
  const std::string origin = lower(exchange.header("Origin")), site = exchange.header("Sec-Fetch-Site");
  const bool own_origin = origin.empty() || origin == "http://" + host;
  if (!own_origin || !(site.empty() || site == "same-origin" || site == "none")) {
    throw refusal(403, "the board takes no requests from other sites");
  }
}

/// Uploads get room for several files in Base64, and for one that the handler refuses in its own words.
double largest_body(const Route& route, const Request& request) {
  if (route.body == Route::SMALL) return SMALL_BODY;
  return MIB + 6 * config::load_config(request.hub).files_max_mb * MIB;
}

Map read_body(HttpExchange& exchange, const Route& route, const Request& request) {
  // A foreign page cannot send this type without asking first, and is never told that it may.
  const std::string type = exchange.header("Content-Type");
  if (folded(type.substr(0, type.find(';'))) != "application/json") {
    throw refusal(415, "the content type must be application/json");
  }
  const std::optional<std::int64_t> size = parse_int(exchange.header("Content-Length"));
  if (!size) throw refusal(411, "the request must give its Content-Length");
  if (static_cast<double>(*size) > largest_body(route, request)) throw refusal(413, "request body too large");
  if (*size == 0) return {};

  Value body;
  try {
    body = json_parse(exchange.body());
  } catch (const ValueError&) {
    // broken off or malformed: refused as any other body that is no object
  }
  return checked_body(std::move(body));
}

/// These replies tell themselves which field of the request was refused.
constexpr std::array<std::string_view, 4> TELL_FIELD = {"hierarchy", "rules", "workflow", "card/*/files"};

/// The others have it beside them, for the page.
Headers take_field(std::string_view pattern, Value& payload) {
  if (contains(TELL_FIELD, pattern) || payload.get("ok") != false || !payload.map().has("field")) return {};
  const std::string field = payload.get("field").text();
  payload.make_map().erase("field");
  return {{"X-Tarnvel-Field", percent_encode(field)}};
}

void send(HttpExchange& exchange, Content content) {
  Headers headers = {{"Content-Type", content.type},
                     {"Content-Length", std::to_string(content.bytes.size())},
                     {"Cache-Control", "no-store"},
                     {"X-Content-Type-Options", "nosniff"}};
  std::ranges::move(content.headers, std::back_inserter(headers));
  exchange.reply(content.status, headers, content.bytes);
}

}  // namespace

void serve(HttpExchange& exchange, int port) {
  const std::string& target = exchange.target();
  const std::size_t mark = target.find('?');
  Request request;
  request.method = exchange.method();
  request.path = target.substr(0, mark);
  std::string_view pattern;
  answer(request, [&] {
    check_sender(exchange, request, port);
    const Route& route = find_route(request);
    if (!request.hub.empty()) pattern = route.pattern;
    if (mark != target.npos) request.query = parse_query(target.substr(mark + 1));
    if (request.method == "POST") request.req = read_body(exchange, route, request);
    route.handler(request);
  });
  if (!request.reply) return send(exchange, std::move(*request.content));
  auto& [status, payload] = *request.reply;
  Headers headers = pattern.empty() ? Headers() : take_field(pattern, payload);
  send(exchange,
       {.type = JSON_TYPE, .bytes = json_line(payload), .headers = std::move(headers), .status = status});
}

std::unique_ptr<HttpServer> listen(int port) {
  // Each route has a limit of its own, judged before the body is read.
  const HttpLimits limits{.body_bytes = std::numeric_limits<std::uint64_t>::max()};
  const auto bound = std::make_shared<int>();
  auto server = std::make_unique<HttpServer>(
      port, [bound](HttpExchange& exchange) { serve(exchange, *bound); }, limits);
  *bound = server->port();
  server->start();
  return server;
}

}  // namespace tarnvel::server
