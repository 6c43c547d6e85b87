/*
 * Runs the HTTP server and client against each other over real loopback connections, and checks
 * the query decoder by itself. A Site puts a handler of the test behind a free port, and
 * http_request() talks to it, or a RawClient where the exact bytes matter. Handlers run on the
 * server's threads, so what they share with a test is an atomic or an Event and has to be declared
 * before the server, which is then destroyed first.
 */
#include "tarnvel/base/http.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/port/socket.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/threads.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using testing::Env;
using testing::Folder;

/// Serves `handler` while it lives.
class Site {
 public:
  // Port 0 lets the system choose, so tests can't collide on a fixed number; url() asks the server
  // for the real one.
  explicit Site(HttpServer::Handler handler, HttpLimits limits = {})
      : server_(0, std::move(handler), limits) {
    server_.start();
  }
  std::string url(const std::string& path = "/") const {
    return "http://127.0.0.1:" + std::to_string(server_.port()) + path;
  }
  HttpServer& server() { return server_; }

 private:
  HttpServer server_;
};

Headers sized(std::string_view body) { return {{"Content-Length", std::to_string(body.size())}}; }

void echo(HttpExchange& exchange) {
  const std::string body =
      exchange.method() + " " + exchange.target() + " " + exchange.header("x-word") + " " + exchange.body();
  // The 404 for PUT lets a test see that the client returns an error status as an answer instead
  // of throwing.
  exchange.reply(exchange.method() == "PUT" ? 404 : 200, sized(body), body);
}

/// A connection that says what no proper client would.
class RawClient {
 public:
  explicit RawClient(int number) : socket_(port::Socket::connect("127.0.0.1", std::to_string(number), 60)) {}
  void say(std::string_view bytes) { socket_.send(bytes); }
  // Reads until the server ends its output. There is no deadline, so this hangs if the connection
  // stays open.
  std::string hear() {
    std::string all;
    char buffer[4096];
    for (int got;
         socket_.wait(port::Socket::For::READING, {}) && (got = socket_.receive(buffer, sizeof buffer)) > 0;)
      all.append(buffer, static_cast<std::size_t>(got));
    return all;
  }

 private:
  port::Socket socket_;
};

TEST(Http, CarriesRequestsAndAnswers) {
  Site site(echo);
  // The fragment stays with the client, the escape %20 reaches the handler undecoded, and header
  // names match in either case: X-Word is found as x-word.
  const HttpResponse answer = http_request("GET", site.url("/a%20b?c=d#part"), {{"X-Word", "hello"}});
  EXPECT_EQ(answer.status, 200);
  EXPECT_EQ(answer.reason, "OK");
  EXPECT_EQ(answer.body, "GET /a%20b?c=d hello ");
  EXPECT_EQ(http_request("PUT", site.url("?x"), {}, "text").status, 404);

  // Far more than the 65536 bytes the server takes in one read, so body() has to put it together
  // from many pieces.
  const std::string large(5'000'000, 'x');
  EXPECT_EQ(http_request("POST", site.url(), {}, large).body, "POST /  " + large);

  std::atomic<int> good = 0;
  // Each request carries its own number, so an answer that went to the wrong client would not be
  // counted.
  parallel_for(200, [&](std::size_t i) {
    if (http_request("POST", site.url(), {}, std::to_string(i)).body == "POST /  " + std::to_string(i))
      ++good;
  });
  EXPECT_EQ(good, 200);
}

TEST(HttpServer, SendsTheHeadersInTheirOrderAndCloses) {
  Site site([](HttpExchange& exchange) {
    // The line end inside X-A must not begin a header of its own: reply() turns \r and \n into one
    // space each, which gives the two spaces expected below.
    exchange.reply(403, {{"X-B", "1"}, {"Content-Length", "2"}, {"X-A", "a\r\nX-Forged: 1"}}, "no");
  });
  RawClient client(site.server().port());
  client.say("GET / HTTP/1.1\r\nHost: x\r\n\r\n");
  const std::string text = client.hear();
  EXPECT_TRUE(text.starts_with("HTTP/1.0 403 Forbidden\r\nServer: ")) << text;
  EXPECT_TRUE(text.ends_with(" GMT\r\nX-B: 1\r\nContent-Length: 2\r\nX-A: a  X-Forged: 1\r\n\r\nno")) << text;
}

TEST(HttpServer, AnAnswerArrivesThoughTheBodyWasNotRead) {
  // The handler never asks for the body, so most of the 3 MB is still on its way when the answer
  // goes out. The server has to read on for a moment before it closes, or a reset could destroy
  // the answer. That depends on timing, hence the many rounds.
  Site site([](HttpExchange& exchange) { exchange.reply(413, sized("too much"), "too much"); });
  for (int i = 0; i < 20; ++i) {
    EXPECT_EQ(http_request("POST", site.url(), {}, std::string(3'000'000, 'x')).body, "too much");
  }
}

TEST(HttpServer, LimitsTheBody) {
  Site site(
      [](HttpExchange& exchange) {
        try {
          exchange.reply(200, {}, exchange.body());
        } catch (const ValueError& error) {
          exchange.reply(413, {}, error.message());
        }
      },
      {.body_bytes = 10, .body_seconds = 0.2});
  // Ten bytes are just allowed. Eleven are refused by Content-Length alone, as is the huge length,
  // whose body never comes. Chunked bodies announce no length, so there the limit strikes during
  // parsing: 3 + 2 bytes pass, a chunk of F, that is 15, does not. Five bytes of ten promised run
  // into the 0.2 seconds and count as broken off.
  const struct {
    const char *request, *answer;
  } cases[] = {
      {"Content-Length: 10\r\n\r\n0123456789", "0123456789"},
      {"Content-Length: 11\r\n\r\n0123456789A", "request body too large"},
      {"Content-Length: 99999999999999999\r\n\r\n", "request body too large"},
      {"Transfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n2\r\nde\r\n0\r\n\r\n", "abcde"},
      {"Transfer-Encoding: chunked\r\n\r\nF\r\n0123456789ABCDE\r\n0\r\n\r\n", "request body too large"},
      {"Content-Length: 10\r\n\r\n01234", "the request breaks off"},
      {"\r\n", ""},
  };
  for (const auto& c : cases) {
    RawClient client(site.server().port());
    client.say(std::string("POST / HTTP/1.1\r\n") + c.request);
    const std::string text = client.hear();
    EXPECT_EQ(text.substr(text.find("\r\n\r\n") + 4), c.answer) << c.request;
  }
}

TEST(HttpServer, AsksForABodyThatIsAnnounced) {
  Site site(echo);
  RawClient client(site.server().port());
  client.say("POST / HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 2\r\n\r\n");
  // Gives the handler time to ask for the body while only the head is there, so that the interim
  // answer is what sets things going.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  client.say("hi");
  const std::string text = client.hear();
  EXPECT_TRUE(text.starts_with("HTTP/1.1 100 Continue\r\n\r\nHTTP/1.0 200 OK")) << text;
  EXPECT_TRUE(text.ends_with("hi"));
}

TEST(HttpServer, SurvivesBadRequestsAndBadHandlers) {
  const Capture capture;
  Site site([](HttpExchange& exchange) {
    if (exchange.target() == "/fail") throw ValueError("broken");
    if (exchange.target() != "/silent") echo(exchange);
  });
  // These fail in read_head(), which answers 400 itself; the handler is not called.
  for (const char* bad :
       {"hello\r\n\r\n", "GET / HTTP/1.1\r\nContent-Length: -1\r\n\r\n", "\x16\x03\x01\r\n\r\n"}) {
    RawClient client(site.server().port());
    client.say(bad);
    EXPECT_TRUE(client.hear().starts_with("HTTP/1.0 400 ")) << bad;
  }
  // Without a reply the server just closes the connection, which the client reports as an error.
  // The request after these two shows that the server goes on.
  EXPECT_THROW(http_request("GET", site.url("/fail")), OsError);
  EXPECT_THROW(http_request("GET", site.url("/silent")), OsError);
  EXPECT_EQ(http_request("GET", site.url()).status, 200);
  // The message is already written, because serve() reports the exception before the Exchange is
  // destroyed and the connection closes.
  EXPECT_NE(capture.text().find("GET /fail: ValueError: broken\n"), std::string::npos) << capture.text();
}

TEST(HttpServer, StopsThoughSomebodyHoldsAnIdleConnection) {
  std::atomic<bool> finished = false;
  Event begun, may_end;
  const auto handler = [&](HttpExchange& exchange) {
    begun.set();
    may_end.wait(60);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    finished = true;
    exchange.reply(200, {}, "done");
  };
  // The idle connection could hold its thread for 600 seconds; only the stop signal ends that wait
  // early.
  auto server = std::make_unique<HttpServer>(0, handler, HttpLimits{.head_seconds = 600});
  const int port = server->port();
  // The constructor already listens, so a taken port shows there and not in start().
  EXPECT_THROW(HttpServer(port, echo), OsError) << "taken";
  server->start();
  RawClient idle(port), busy(port);
  busy.say("GET / HTTP/1.1\r\n\r\n");
  ASSERT_TRUE(begun.wait(60));

  const auto start = std::chrono::steady_clock::now();
  // Waits until the accepting thread has ended and its listener is closed, but not for the request
  // under way, whose handler still waits for may_end.
  server->stop(0);
  EXPECT_FALSE(finished);
  EXPECT_THROW(http_request("GET", "http://127.0.0.1:" + std::to_string(port)), OsError);
  EXPECT_FALSE(port_listens(port));
  // The port can be taken again although the old request still runs. This server is never started,
  // and stop() must cope with that too.
  HttpServer next(port, echo);
  EXPECT_TRUE(port_listens(port));
  next.stop();
  // Has to come before the reset, as the destructor calls stop() again and would wait for a
  // handler that nobody releases.
  may_end.set();
  server.reset();
  EXPECT_TRUE(finished) << "requests under way are finished";
  EXPECT_TRUE(busy.hear().ends_with("done"));
  // Neither the 600 seconds for a head nor the 60 seconds in the handler may have run out.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60));
}

TEST(HttpServer, KnowsItsOwnUser) {
  Site site([](HttpExchange& exchange) { exchange.reply(exchange.foreign_peer() ? 403 : 200, {}, ""); });
  EXPECT_EQ(http_request("GET", site.url()).status, 200);
}

TEST(HttpRequest, UnderstandsEveryWayToEndAnAnswer) {
  Site site([](HttpExchange& exchange) {
    const std::string& target = exchange.target();
    // The reply is sent as it stands, so the handler writes the chunks itself.
    if (target == "/chunked")
      exchange.reply(200, {{"Transfer-Encoding", "chunked"}}, "3\r\nabc\r\n2\r\nde\r\n0\r\n\r\n");
    if (target == "/open") exchange.reply(200, {}, "to the end");
    // Promises 100 bytes and sends 7. With status 200 the client must throw, while the same cut
    // under 401 still gives the status.
    if (target == "/short") exchange.reply(200, {{"Content-Length", "100"}}, "cut off");
    if (target == "/refused") exchange.reply(401, {{"Content-Length", "100"}}, "cut off");
    if (target == "/none") exchange.reply(204, {}, "");
    if (target == "/moved") exchange.reply(302, {{"Location", "/open"}, {"Content-Length", "0"}}, "");
  });
  EXPECT_EQ(http_request("GET", site.url("/chunked")).body, "abcde");
  EXPECT_EQ(http_request("GET", site.url("/open")).body, "to the end");
  EXPECT_THROW(http_request("GET", site.url("/short")), OsError);
  EXPECT_EQ(http_request("GET", site.url("/refused")).status, 401);
  EXPECT_EQ(http_request("GET", site.url("/none")).status, 204);
  // The redirect is handed to the caller, not followed: /open would have given 200.
  EXPECT_EQ(http_request("GET", site.url("/moved")).status, 302);
}

TEST(HttpRequest, GivesUpInTime) {
  Event given_up;
  std::atomic<bool> late = false;
  // Holds the answer back until the client has given up; late becomes true only if that takes 60
  // seconds.
  Site site([&](HttpExchange&) { late = !given_up.wait(60); });
  EXPECT_THROW(http_request("GET", site.url(), {}, "", {.idle = 0.1}), OsError);
  given_up.set();
  // Waits for the handler to end, so that late is written before it is read.
  site.server().stop();
  EXPECT_FALSE(late);
}

TEST(HttpRequest, RefusesWhatIsNoAddress) {
  for (const char* url :
       {"", "ftp://x/", "http://", "http:///path", "http://h/a b", "http://h/\r\nX: 1", "http://h:x/"}) {
    EXPECT_THROW(http_request("GET", url), ValueError) << url;
  }
  // A line end in a header is refused before connecting. Otherwise port 1, where hardly anything
  // listens, would give an OsError instead.
  EXPECT_THROW(http_request("GET", "http://127.0.0.1:1/", {{"A", "b\nC: d"}}), ValueError);
  EXPECT_THROW(http_request("GET", "http://no-such-host.invalid/"), OsError);
}

TEST(HttpRequest, UsesTheProxyOfTheEnvironment) {
  Site proxy([](HttpExchange& exchange) {
    const std::string text =
        exchange.method() + " " + exchange.target() + " " + exchange.header("Proxy-Authorization");
    exchange.reply(exchange.method() == "CONNECT" ? 407 : 200, sized(text), text);
  });
  std::string address = proxy.url("");
  address.insert(7, "ada:p%40ss@");
  const Env http("http_proxy", address), lower_https("https_proxy", std::nullopt),
      https("HTTPS_PROXY", address);
  const Env none("no_proxy", "other.example, .inner.example");

  // A proxy gets the whole address as target, and the credentials in a header with %40 decoded.
  // For https the client sends CONNECT first, and the 407 to that becomes an OsError.
  EXPECT_EQ(http_request("GET", "http://cloud.example:81/x?y").body,
            "GET http://cloud.example:81/x?y Basic YWRhOnBAc3M=");
  try {
    http_request("GET", "https://cloud.example/x");
    FAIL();
  } catch (const OsError& error) {
    EXPECT_NE(error.message().find("407"), std::string::npos) << error.message();
  }
  // Matches .inner.example, so the proxy is passed by and the name can't be found. Through the
  // proxy this would have succeeded.
  EXPECT_THROW(http_request("GET", "http://a.inner.example/"), OsError);
  Site site(echo);
  EXPECT_EQ(http_request("GET", site.url()).body, "GET /  ") << "this machine is reached directly";
}

TEST(HttpRequest, ChecksTheCertificate) {
  if (!which("openssl")) GTEST_SKIP() << "needs the openssl program";
  Folder folder;
  const std::string key = (folder / "key.pem").string(), certificate = (folder / "cert.pem").string();
  ASSERT_TRUE(
      run({"openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj", "/CN=localhost",
           "-addext", "subjectAltName=DNS:localhost", "-keyout", key, "-out", certificate})
          .ok());
  // Any free port; somebody else could take it in between, but nobody does.
  const int port = HttpServer(0, echo).port();
  Child server(
      {"openssl", "s_server", "-www", "-accept", std::to_string(port), "-key", key, "-cert", certificate}, {},
      true);
  // A request sent before openssl reports ACCEPT could find nobody listening.
  while (const auto line = server.read_line()) {
    if (line == "ACCEPT") break;
  }
  const std::string url = ":" + std::to_string(port) + "/";
  try {
    http_request("GET", "https://localhost" + url);
    FAIL();
  } catch (const OsError& error) {
    EXPECT_EQ(error.message(), "the certificate is not trusted (self-signed certificate): localhost");
  }
  // Naming the self-signed certificate as the accepted authority makes the same request succeed,
  // but only for localhost, the one name it contains.
  const Env trusted("SSL_CERT_FILE", certificate);
  EXPECT_EQ(http_request("GET", "https://localhost" + url).status, 200);
  EXPECT_THROW(http_request("GET", "https://127.0.0.1" + url), OsError)
      << "another name than the certificate's";
  EXPECT_THROW(http_request("GET", "http://localhost" + url), OsError);
}

TEST(FirstValue, DecodesTheQuery) {
  // The first of several equal names wins, and only the first = divides a field. Fields are split
  // before decoding, so b+c%26d becomes "b c&d" and its & separates nothing. A name without = is
  // present with an empty value; the fallback is for absent names.
  const struct {
    const char *query, *name, *value;
  } cases[] = {
      {"n=5&m=6&n=7", "n", "5"}, {"a=b+c%26d", "a", "b c&d"}, {"a%20b=c", "a b", "c"}, {"n", "n", ""},
      {"n=", "n", ""},           {"m=1", "n", "none"},        {"", "n", "none"},       {"n=a=b", "n", "a=b"},
  };
  for (const auto& c : cases) EXPECT_EQ(first_value(c.query, c.name, "none"), c.value) << c.query;
}

}  // namespace
}  // namespace tarnvel
