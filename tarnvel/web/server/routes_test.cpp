#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/door_rules.h"
#include "tarnvel/web/server.h"
#include "tarnvel/web/server/shared.h"
#include "tests/support/agent.h"
#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"

namespace tarnvel::server {
namespace {

using testing::eventually;
using testing::FakeAgent;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::shown;

class Routes : public ::testing::Test {
 protected:
  Routes() { hub.add_card("K-1", "status: To Do"); }

  Reply get(const std::string& route, std::string_view query = "") const {
    return dispatch("GET", api + route, parse_query(query), {});
  }
  Reply post(const std::string& route, const Map& req) const {
    return dispatch("POST", api + route, {}, req);
  }

  testing::NoAgent no_agent;
  testing::BoardHub hub;
  const std::string guid = registry::register_hub(hub.path()), api = "/api/hub/" + guid + "/";
};

TEST_F(Routes, are_found_by_path_method_and_hub) {
  const std::string unknown = R"(404 {"ok": false, "error": "unknown route"})";
  for (const char* route : {"", "board/", "card", "card/", "card/K-1/x", "../../ping"})
    EXPECT_EQ(shown(get(route)), unknown) << route;
  EXPECT_EQ(post("board", {}).status, 405);
  EXPECT_EQ(dispatch("OPTIONS", api + "card/K-1", {}, {}).status, 405);
  EXPECT_EQ(get("card/%4B-1").payload.get("key"), "K-1");
  EXPECT_EQ(get("card/K-1%2Fsections").payload.get("error"), "unknown card K-1/sections");

  const std::string gone = R"(404 {"ok": false, "error": "unknown hub"})";
  EXPECT_EQ(shown(dispatch("GET", "/api/hub/other/board", {}, {})), gone);
  registry::trash_hub(guid);
  EXPECT_EQ(shown(get("board")), gone);
  registry::restore_hub(guid);
  fs::remove(hub.path() / "tarnvel.yml");
  EXPECT_EQ(shown(get("board")), gone);
}

TEST_F(Routes, all_answer_a_request_that_says_nothing) {
  for (const Route& route : hub_routes()) {
    if (route.pattern == "workspace") continue;  // would start an IDE
    const Reply reply = dispatch(route.method, api + replace_all(route.pattern, "*", "K-1"), {}, {});
    EXPECT_LT(reply.status, 500) << route.pattern << shown(reply);
  }
}

TEST_F(Routes, include_every_door) {
  for (const door_rules::Door& door : door_rules::DOOR_TYPES) {
    const std::string pattern = replace_all(door.pattern, "[^/]+", "*");
    EXPECT_TRUE(std::ranges::any_of(hub_routes(), [&](const Route& route) {
      return route.method == "POST" && route.pattern == pattern;
    })) << door.pattern;
  }
}

TEST_F(Routes, errors_become_replies) {
  EXPECT_EQ(get("docs/file", "path=../tarnvel.yml").payload.get("ok"), false);
  hub.write("tarnvel.yml", "- no mapping");
  const Capture output;
  const Reply reply = get("board");
  EXPECT_EQ(reply.status, 500);
  EXPECT_EQ(output.text(), "GET " + api + "board: ConfigError: " + reply.payload.get("error").text() + "\n");
  EXPECT_EQ(dispatch("GET", "/api/hubs", {}, {}).payload.get("hubs").list().back().get("problem"),
            reply.payload.get("error"));
}

TEST_F(Routes, half_a_character_spoils_no_card) {
  post("card/K-1", testing::body(R"({"set": {"task": "Cut \ud83d", "\ud83d": 1}})"));
  EXPECT_EQ(get("card/K-1").payload.get("task"), "Cut \uFFFD");
}

TEST_F(Routes, a_job_is_polled_with_its_question) {
  const Map question = {{"question", "Which database?"}, {"options", nullptr}};
  const FakeAgent agent({{{"ask", List{question}}}, {{"say", "Done"}}});
  const std::string job = "jobs/" + post("jobs", {{"message", "Work"}}).payload.get("job").text();
  ASSERT_TRUE(eventually([&] { return get(job).payload.map().has("question"); }));
  EXPECT_EQ(get("jobs").payload.get("jobs").list().at(0).get("asks"), true);
  EXPECT_EQ(get(job).payload.get("question").get("questions"), Value(List{question}));
  post(job + "/answer",
       {{"id", get(job).payload.get("question").get("id")}, {"answers", Map{{"Which database?", "SQLite"}}}});
  ASSERT_TRUE(eventually([&] { return get(job).payload.get("status") == "done"; }));
  EXPECT_EQ(get(job).payload.get("summary"), "Done");

  const testing::BoardHub other;
  EXPECT_EQ(shown(dispatch("GET", "/api/hub/" + registry::register_hub(other.path()) + "/" + job, {}, {})),
            R"(404 {"ok": false, "error": "unknown job"})");
}

TEST_F(Routes, a_chat_is_polled_from_where_the_page_is) {
  const FakeAgent agent({FakeAgent::ask(), {{"say", "Done"}}});
  const std::string chat = "chat/" + post("chat", {{"message", "Hi"}}).payload.get("chat").text();
  EXPECT_EQ("chat/" + get("chat").payload.get("chat").text(), chat);
  ASSERT_TRUE(eventually([&] { return get(chat).payload.map().has("question"); }));
  const Value asked = get(chat, "after=-1").payload;
  EXPECT_EQ(asked.get("events").list().at(0).get("text"), "Hi");
  post(chat + "/answer",
       {{"id", asked.get("question").get("id")}, {"answers", Map{{"Which database?", "SQLite"}}}});
  ASSERT_TRUE(eventually([&] { return get(chat).payload.get("status") == "idle"; }));
  EXPECT_THAT(shown(get(chat, "after=" + text_form(asked.get("next")))),
              AllOf(HasSubstr("Done"), Not(HasSubstr("\"Hi\""))));
  EXPECT_EQ(shown(get("chat/gone")), R"(404 {"ok": false, "error": "unknown chat"})");
}

TEST_F(Routes, planning_begins_with_what_the_wizard_was_told) {
  const testing::Folder base;
  const std::string brief = base.write("brief.md", "x").string(), gone = (base / "gone.md").string();
  const Map answers{{"id", "shop"},
                    {"name", "Shop"},
                    {"requirements_text", "# Booking\n\n> by phone\n\nOnline."},
                    {"knowledge", List{Map{{"path", brief}}, Map{{"path", gone}}}}};
  const Value made =
      dispatch("POST", "/api/hubs", {}, {{"base_dir", base.path().string()}, {"answers", answers}}).payload;
  EXPECT_EQ(made.get("notFound"), List{gone});
  const std::string planning = "/api/hub/" + made.get("guid").text() + "/";
  const auto told = [&] {
    const Value poll = dispatch("GET", planning + "discover", {}, {}).payload;
    return poll.get("requirement").text() + json_line(poll.get("attachments"));
  };
  EXPECT_EQ(told(),
            "# Booking\n\n> by phone\n\nOnline."
            R"(["cards/_files/sources/brief.md"])");
  dispatch("POST", planning + "discover", {}, {{"requirement", "- Pay"}});
  EXPECT_EQ(told(), "- Pay[]");
  const Value plan = dispatch("GET", planning + "discover", {}, {}).payload.get("proposal").get("plan");
  dispatch("POST", planning + "plan/approve", {}, {{"plan", plan}});
  EXPECT_EQ(told(), "[]");
  jobs::rebuild_wait();
}

TEST(Wizard, makes_a_hub_once) {
  const testing::Folder base;
  base.write("app/README", "");
  testing::make_repository(base / "app");
  testing::git(base / "app", {"remote", "add", "origin", "https://ada:secret@git.example/app.git"});
  EXPECT_THAT(shown(dispatch("GET", "/api/repos", {{"base", {base.path().string()}}}, {})),
              AllOf(HasSubstr("git.example/app.git"), Not(HasSubstr("secret"))));
  EXPECT_THAT(shown(dispatch("GET", "/api/library", {}, {})), HasSubstr(R"("id": "software")"));

  const auto create = [&](const Map& answers) {
    return dispatch("POST", "/api/hubs", {}, {{"base_dir", base.path().string()}, {"answers", answers}});
  };
  EXPECT_EQ(create({{"name", "Shop"}}).payload.get("field"), "id");
  EXPECT_EQ(create({{"id", "shop"}, {"name", "Shop"}, {"pack", "gone@1"}}).status, 400);
  const Map answers{{"id", "shop"}, {"name", "Shop"}, {"pack", "software"}};
  const std::string guid = create(answers).payload.get("guid").text();
  EXPECT_EQ(dispatch("GET", "/api/hub/" + guid + "/board", {}, {}).payload.get("project").get("name"),
            "Shop");
  EXPECT_EQ(create(answers).status, 409);
  EXPECT_EQ(dispatch("GET", "/api/hubs", {}, {}).payload.get("base"), base.path().string());
}

}  // namespace
}  // namespace tarnvel::server
