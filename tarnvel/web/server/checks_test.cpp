/*
 * Hands made-up requests straight to `serve`, without a socket, and checks the status, the headers
 * and whether the body was read. An Exchange starts out as a request that the board's own page
 * could send, and a Spoiler then changes it, so a refusal can be traced to that change. The
 * refusal tests walk the route tables themselves, so a route added there is held to the same rules
 * without a change here.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/web/server.h"
#include "tarnvel/web/server/shared.h"
#include "tests/support/agent.h"
#include "tests/support/board_hub.h"

namespace tarnvel::server {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

// Nothing listens on this port; it just has to match the Host and Origin that an Exchange starts
// with.
constexpr int PORT = 8780;

/// A request as the board page sends it, until a test spoils it.
class Exchange : public HttpExchange {
 public:
  Exchange(std::string_view method, std::string target) : method_(method), target_(std::move(target)) {
    send("{}");
  }

  // Keeps the length in step with the text. A test that wants a wrong length sets the header
  // afterwards.
  void send(std::string text) {
    headers["Content-Length"] = std::to_string(text.size());
    body_ = std::move(text);
  }
  /// The status and body of the answer.
  std::string served() {
    serve(*this, PORT);
    return answer_;
  }

  const std::string& method() const override { return method_; }
  const std::string& target() const override { return target_; }
  // A missing header reads as "", which is how `serve` sees a request without it. Names must be
  // spelled here just as `serve` asks for them.
  std::string header(std::string_view name) const override {
    const auto found = headers.find(std::string(name));
    return found == headers.end() ? "" : found->second;
  }
  const std::string& body() override {
    // Noted so that a test can tell a refusal by the headers alone from one that needed the body.
    body_read = true;
    return body_;
  }
  void reply(int status, const Headers& sent, std::string_view text) override {
    answer_ = std::to_string(status) + " " + std::string(text);
    answer_headers = {sent.begin(), sent.end()};
  }
  bool foreign_peer() const override { return foreign; }

  std::map<std::string, std::string> answer_headers, headers = {{"Host", "127.0.0.1:8780"},
                                                                {"Origin", "http://127.0.0.1:8780"},
                                                                {"Sec-Fetch-Site", "same-origin"},
                                                                {"Content-Type", "application/json"}};
  bool foreign = false, body_read = false;

 private:
  std::string method_, target_, body_, answer_;
};

using Spoiler = std::function<void(Exchange&)>;

// Captures by value, because the strings passed in may be gone by the time the spoiler is called.
Spoiler header(const std::string& name, const std::string& value) {
  return [=](Exchange& exchange) { exchange.headers[name] = value; };
}
Spoiler body(const std::string& text) {
  return [=](Exchange& exchange) { exchange.send(text); };
}
// The object counts as one level: nested(3) is {"a": [[]]}. `depth` must be at least 2, as 1
// leaves no value and 0 wraps around.
std::string nested(std::size_t depth) {
  return "{\"a\": " + std::string(depth - 1, '[') + std::string(depth - 1, ']') + "}";
}

class Checks : public ::testing::Test {
 protected:
  Checks() { hub.add_card("K-1", "status: To Do"); }

  /// The request on every route that takes the method, or on all without one, gets the refusal.
  void expect_refused(std::string_view method, const Spoiler& spoil, int status) const {
    const auto send = [&](const Route& route, const std::string& prefix) {
      if (!method.empty() && route.method != method) return;
      Exchange exchange(route.method, prefix + replace_all(route.pattern, "*", "K-1"));
      spoil(exchange);
      EXPECT_THAT(exchange.served(), StartsWith(std::to_string(status) + R"( {"ok": false, "error": ")"))
          << route.pattern;
      // Just a malformed body, status 400, may cost the reading of it. The other refusals must
      // come before that.
      EXPECT_EQ(exchange.body_read, status == 400) << route.pattern;
      EXPECT_THAT(exchange.answer_headers["Content-Type"], StartsWith("application/json"));
    };
    for (const Route& route : machine_routes()) send(route, "");
    for (const Route& route : hub_routes()) send(route, api);
  }

  testing::NoAgent no_agent;
  // With 1 MB for files, upload routes take bodies up to 1 + 6 * 1 = 7 MiB and the small ones 2
  // MiB. The sizes in the tests follow from this.
  testing::BoardHub hub{"files: {max_mb: 1}\n"};
  // `api` is built from `guid`, so `guid` has to be declared first.
  const std::string guid = registry::register_hub(hub.path()), api = "/api/hub/" + guid + "/";
};

TEST_F(Checks, strangers_are_refused_on_every_route) {
  // Compared at the end, to show that no refused request has written to the hub.
  const auto before = hub.files();
  expect_refused(
      "", [](Exchange& exchange) { exchange.foreign = true; }, 403);
  for (const char* host :
       {"", "evil.example:8780", "127.0.0.1", "127.0.0.1:8781", "localhost.evil.example:8780"}) {
    expect_refused(
        "",
        [&](Exchange& exchange) {
          exchange.headers["Host"] = host;
          exchange.headers["Origin"] = "http://" + std::string(host);
        },
        403);
  }
  for (const char* origin :
       {"null", "http://127.0.0.1:8010", "https://127.0.0.1:8780", "http://evil.example"}) {
    expect_refused("", header("Origin", origin), 403);
  }
  for (const char* site : {"same-site", "cross-site"})
    expect_refused("", header("Sec-Fetch-Site", site), 403);
  EXPECT_EQ(hub.files(), before);
}

TEST_F(Checks, bad_bodies_are_refused_on_every_route) {
  const auto before = hub.files();
  // What follows the ";" does not count, so "text/plain; application/json" is still plain text.
  for (const char* type : {"", "text/plain", "text/plain; application/json", "multipart/form-data"}) {
    expect_refused("POST", header("Content-Type", type), 415);
  }
  expect_refused("POST", header("Content-Length", ""), 411);
  // One byte above the largest limit, so it is too much for small and upload routes alike. The
  // body itself stays at two bytes: the header decides.
  expect_refused("POST", header("Content-Length", std::to_string(7 * 1024 * 1024 + 1)), 413);
  // Does not fit into 64 bits, and must still be refused as too large, not as a missing length.
  expect_refused("POST", header("Content-Length", "99999999999999999999999"), 413);
  // In turn: no object, broken off, a byte that is not UTF-8, one level deeper than allowed, and
  // very much deeper.
  for (const std::string& text : {std::string("[]"), std::string("{"), std::string("{\"a\": \"\xFF\"}"),
                                  nested(101), nested(100'000)}) {
    expect_refused("POST", body(text), 400);
  }
  EXPECT_EQ(hub.files(), before);
}

TEST_F(Checks, what_is_within_the_limits_reaches_its_handler) {
  const auto post = [&](const std::string& route, const Spoiler& change) {
    Exchange exchange("POST", api + route);
    change(exchange);
    return exchange.served();
  };
  // The cases on the edge: no body counts as an empty object, 100 levels are the deepest allowed,
  // and neither capitals nor a charset spoil the type.
  for (const Spoiler& change :
       {body(""), body(nested(100)), header("Content-Type", "Application/JSON; charset=utf-8")}) {
    EXPECT_THAT(post("card/K-1", change), HasSubstr("nothing to change"));
  }
  // About 3 MiB: over the 2 MiB of the card route, but within the 7 MiB of the files route. There
  // the handler refuses it in its own words, as it decodes to some 2.25 MiB.
  const Spoiler large = body(R"({"name": "a", "content_b64": ")" + std::string(3 * 1024 * 1024, 'A') + "\"}");
  EXPECT_THAT(post("card/K-1", large), HasSubstr("request body too large"));
  EXPECT_THAT(post("files", large), HasSubstr("file exceeds files.max_mb cap (1 MB)"));
}

TEST_F(Checks, a_link_from_elsewhere_opens_the_page_and_nothing_else) {
  const auto follow = [](const std::string& target) {
    Exchange exchange("GET", target);
    // Replaces all the headers, so there is no Origin. The host in capitals must be accepted too.
    exchange.headers = {
        {"Host", "LOCALHOST:8780"}, {"Sec-Fetch-Site", "cross-site"}, {"Sec-Fetch-Mode", "navigate"}};
    return exchange.served();
  };
  EXPECT_THAT(follow("/hub/" + guid), StartsWith("200 <!DOCTYPE html>"));
  EXPECT_THAT(follow("/hub/gone"), StartsWith("404 <!DOCTYPE html>"));
  // This is no page address, so the exception for links does not apply and the foreign site is
  // refused.
  EXPECT_THAT(follow(api + "board"), StartsWith("403"));
}

TEST_F(Checks, stored_files_cannot_act_as_the_board) {
  hub.write("cards/_files/k-1/a b.png", "image");
  hub.write("cards/_files/k-1/é.html", "<script>");
  // The query is decoded: "+" is a space, %2F a slash and %C3%A9 the letter é.
  Exchange image("GET", api + "file?rel=cards/_files/k-1/a+b.png"),
      html("GET", api + "file?rel=cards%2F_files/k-1/%C3%A9.html");
  EXPECT_EQ(image.served(), "200 image");
  EXPECT_EQ(image.answer_headers["Content-Type"], "image/png");
  EXPECT_EQ(html.served(), "200 <script>");
  // A stored page is sent as a download and in a sandbox, so that its script does not run with the
  // board's origin.
  EXPECT_EQ(html.answer_headers["Content-Disposition"], "attachment; filename*=UTF-8''%C3%A9.html");
  EXPECT_EQ(html.answer_headers["Content-Security-Policy"], "sandbox");
  EXPECT_EQ(html.answer_headers["X-Content-Type-Options"], "nosniff");
}

}  // namespace
}  // namespace tarnvel::server
