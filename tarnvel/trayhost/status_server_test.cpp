/*
 * Sends requests straight to serve_status through a hand-made Exchange, which allows Hosts,
 * Origins and foreign peers that a normal client would not produce; one test starts the real
 * server to check the reply headers. ask returns status and body as one text, and get parses the
 * JSON behind the status. Both call the handler directly, so what it throws reaches the test. The
 * app and its folder come from RunnerApp.
 */
#include "tarnvel/trayhost/status_server.h"

#include "tarnvel/logon_service.h"
#include "tests/support/runner_app.h"

namespace tarnvel::trayhost {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

/// A request as no honest client would send it.
struct Exchange : HttpExchange {
  const std::string& method() const override { return verb; }
  const std::string& target() const override { return path; }
  std::string header(std::string_view name) const override { return field_text(headers.get(name)); }
  const std::string& body() override { return content; }
  bool foreign_peer() const override { return foreign; }
  void reply(int status, const Headers&, std::string_view text) override {
    answer = std::to_string(status) + " " + std::string(text);
  }

  std::string verb, path, content, answer;
  Map headers;
  bool foreign = false;
};

class StatusServerTest : public testing::RunnerApp {
 protected:
  /// With a loopback Host, unless `headers` names another.
  std::string ask(const std::string& method, const std::string& target, const Map& headers = {},
                  const std::string& body = "", bool foreign = false) {
    Exchange request;
    request.verb = method;
    request.path = target;
    request.headers = {{"Host", "localhost"}};
    request.headers.merge(headers);
    request.content = body;
    request.foreign = foreign;
    serve_status(app(), request);
    return request.answer;
  }
  Value get(const std::string& target, const Map& headers = {}) {
    // Drops the three digits and the blank that reply puts before the body.
    return json_parse(ask("GET", target, headers).substr(4));
  }

  const std::string port = std::to_string(app().port());
  const Map token = {{"X-Tarnvel-Token", app().token()}};
};

TEST_F(StatusServerTest, answers_only_its_own_user_at_a_loopback_name) {
  EXPECT_EQ(ask("GET", "/", {}, "", true), "403 forbidden: another user\n");
  EXPECT_EQ(ask("POST", "/api/pause", token, "", true), "403 forbidden: another user\n");
  // The name may differ in case, follow a blank and leave out the port. A foreign Origin does not
  // bar a GET.
  for (const std::string& host : std::vector<std::string>{"127.0.0.1", " LocalHost:" + port}) {
    EXPECT_THAT(ask("GET", "/", {{"Host", host}, {"Origin", "https://evil.example"}}), StartsWith("200"));
  }
  // In turn: no name, a wrong port, a wrong name with the right port, and a name that merely
  // begins with localhost.
  for (const std::string& host :
       std::vector<std::string>{"", "localhost:1", "evil.example:" + port, "localhost.evil.example"}) {
    EXPECT_EQ(ask("GET", "/", {{"Host", host}}), "403 forbidden: non-loopback Host\n");
  }
  EXPECT_EQ(ask("PUT", "/"), "501 ");
  EXPECT_FALSE(app().paused());
}

TEST_F(StatusServerTest, acts_only_for_its_own_page_and_token) {
  Map headers = token;
  // The app's url() ends in a slash, which an Origin does not have, so even that one is refused.
  for (const std::string& origin :
       std::vector<std::string>{"null", "http://localhost", "https://localhost:" + port, app().url()}) {
    headers.set("Origin", origin);
    // A goodbye needs no token but is still held to the Origin.
    for (const char* target : {"/api/pause", "/api/bye"})
      EXPECT_EQ(ask("POST", target, headers), "403 forbidden: foreign Origin\n");
  }
  for (const char* target : {"/api/pause", "/nowhere"}) {
    EXPECT_EQ(ask("POST", target, {{"X-Tarnvel-Token", "guess"}}),
              R"(403 {"detail": "missing or wrong X-Tarnvel-Token"})");
  }
  EXPECT_EQ(ask("GET", "/api/pause", token), R"(404 {"detail": "unknown route"})");
  EXPECT_FALSE(app().paused());

  headers.set("Origin", "http://localhost:" + port);
  // The broken body counts as no arguments, and the app is paused all the same.
  EXPECT_THAT(ask("POST", "/api/pause", headers, "{broken"), StartsWith(R"(200 {"ok": true, "state": {)"));
  EXPECT_TRUE(app().paused());
  EXPECT_THAT(ask("POST", "/api/board/7", token, "[]"), StartsWith("200"));
  EXPECT_EQ(ask("POST", "/api/", token), R"(400 {"ok": false, "detail": "unknown command ''"})");
  EXPECT_EQ(ask("POST", "/nowhere", token), R"(404 {"detail": "unknown route"})");
}

TEST_F(StatusServerTest, serves_the_page_and_its_files_and_no_others) {
  app().server().start();
  for (const auto& [target, type] :
       std::vector<std::pair<const char*, const char*>>{{"?connect=1", "text/html; charset=utf-8"},
                                                        {"tokens.css", "text/css"},
                                                        {"favicon.ico", "image/x-icon"},
                                                        {"logo.png", "image/png"},
                                                        {"manifest.json", "application/manifest+json"},
                                                        {"icons/mark.svg", "image/svg+xml"},
                                                        {"api/menu", "application/json; charset=utf-8"}}) {
    const HttpResponse reply = http_request("GET", app().url() + target);
    EXPECT_EQ(reply.status, 200);
    EXPECT_THAT(reply.body, Not(IsEmpty()));
    // Handler does not set the first two headers, so they are left out of the comparison.
    EXPECT_EQ(Headers(reply.headers.begin() + 2, reply.headers.end()),
              (Headers{{"Content-Type", type},
                       {"Content-Length", std::to_string(reply.body.size())},
                       {"Cache-Control", "no-store"}}));
  }
  EXPECT_THAT(ask("GET", "/"),
              ::testing::AllOf(HasSubstr(app().token()), HasSubstr("<title>Dovrask runner</title>"),
                               Not(HasSubstr("{{"))));
  EXPECT_EQ(get("/api/menu").get("items").list().at(0), (List{"start", "Start"}));
  // manifest.json lies in the icon folder but lacks an icon's ending, mark.SVG fails on its case,
  // and %2F is not decoded, so it does not act as a separator.
  for (const char* name : {"", "..", "../logo-dark.png", "..\\logo-dark.png", "..%2Flogo-dark.png",
                           "manifest.json", "mark.SVG", "no.png"}) {
    EXPECT_EQ(ask("GET", std::string("/icons/") + name), R"(404 {"detail": "no such asset"})") << name;
  }
}

TEST_F(StatusServerTest, hands_a_query_to_one_poll_of_a_window) {
  const Map window = {{"X-Tarnvel-Window", "w"}};
  const auto query = [&](const Map& headers) { return get("/api/state", headers).get("app").get("query"); };
  // With a time 600 ahead the window counts as live however slowly the test runs, so show_window
  // finds one that can take the query.
  app().windows().window_seen("w", mono_now() + 600);
  app().windows().show_window("connect=1");
  get("/api/log", window);
  // Neither the log request nor a poll without a window's id takes the query. The first poll with
  // an id does, and the second finds none.
  EXPECT_EQ(query({}), "connect=1");
  EXPECT_EQ(query(window), "connect=1");
  EXPECT_EQ(query(window), "");
}

TEST_F(StatusServerTest, knows_a_window_from_its_poll_to_its_goodbye) {
  // Taken before the polls, so at this time no window has aged, however long the test takes.
  const double then = mono_now();
  for (const char* goodbye : {" 12\n", "\"12\"", R"({"id": 12})", "\"12"}) {
    get("/api/state", {{"X-Tarnvel-Window", "12"}});
    // A goodbye without an id matches no window, since empty ids are not recorded.
    ask("POST", "/api/bye");
    EXPECT_THAT(app().windows().live_windows(then), ElementsAre("12"));
    EXPECT_EQ(ask("POST", "/api/bye", {}, goodbye), R"(200 {"ok": true})");
    EXPECT_THAT(app().windows().live_windows(then), IsEmpty()) << goodbye;
  }
}

TEST_F(StatusServerTest, says_why_there_is_no_state_when_its_folder_cannot_be_used) {
  // A file where the log folder should be makes that folder unusable. The state then throws, while
  // the log route still answers with the app's notes.
  folder.write("logs", "in the way");
  app().refresh_tray();
  EXPECT_THROW(get("/api/state"), OsError);
  const std::string logs = (folder / "logs").make_preferred().string();
  EXPECT_THAT(get("/api/log").get("supervisor").list().back().text(), HasSubstr(logs));
}

TEST_F(StatusServerTest, gives_the_end_of_the_logs) {
  // The older file ends its lines with CR LF and holds a byte that is not valid UTF-8; the newer
  // one uses a lone CR and lacks a final line end.
  const fs::path older = folder.write("logs/runner.1.log", "a\r\nb\xFF\n");
  // Files written in quick succession may bear the same time, so their order is forced.
  fs::last_write_time(older, fs::last_write_time(older) - std::chrono::hours(1));
  folder.write("logs/runner.log", "c\rd");
  // A folder named like a log must add no lines and must not stop the others from being read.
  make_folders(folder / "logs" / "runner.2.log");
  for (const char* note : {"one", "two"}) app().note(note);

  EXPECT_EQ(get("/api/log?n=").get("lines"), (List{"a", "b�", "c", "d"}));
  // Three lines reach back from the newer file into the older.
  EXPECT_EQ(get("/api/log?n=3").get("lines"), (List{"b�", "c", "d"}));
  EXPECT_EQ(get("/api/log?n=1").get("supervisor"), List(1, app().notes().back()));
}

}  // namespace
}  // namespace tarnvel::trayhost
