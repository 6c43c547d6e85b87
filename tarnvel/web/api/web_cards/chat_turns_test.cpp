/*
 * Exercises the chat endpoints of the cards API by calling the handlers directly against a
 * temporary hub, with a scripted or absent agent in place of a real one. A turn opens or continues
 * a chat and replies with its id; steering, stopping and answering then address that id. The agent
 * works in the background, so the tests poll for an event, a pending question or the end of the
 * run before they go on. Chats live in a registry outside the fixture, which is why the fixture
 * resets its hub when it goes.
 */
#include <gmock/gmock.h>

#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/api/web_cards.h"
#include "tarnvel/web/chat.h"
#include "tests/support/agent.h"
#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_cards {
namespace {

using server::Reply;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::FakeAgent;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::shown;
using ::testing::StartsWith;
using Api = testing::Handlers<CardsAPI, testing::EchoedJobs>;

class ChatTurns : public ::testing::Test {
 protected:
  // The destructor body runs before the members are destroyed, so the hub still exists when the
  // reset reaches it.
  ~ChatTurns() override { turn({{"reset", true}}); }

  Reply turn(const Map& req) const { return Api::call(&CardsAPI::_chat_turn, hub.path(), req, "some-guid"); }
  std::string open(const Map& req) const { return turn(req).payload.get("chat").text(); }
  Reply steer(const std::string& id, std::string_view text) const {
    return Api::call(&CardsAPI::_chat_steer, hub.path(), id, Map{{"text", text}});
  }
  Reply answer(const std::string& id, const Map& req) const {
    return Api::call(&CardsAPI::_chat_answer, hub.path(), id, req, "some-guid");
  }
  /// "kind: text" each.
  std::vector<std::string> events(const std::string& id) const {
    // Reads from event 0, so the result is the chat's log from its start rather than what was
    // added since an earlier look.
    const Map view = chat::chat_view(hub.path(), id, 0).value();
    std::vector<std::string> lines;
    for (const Value& event : view.get("events").list())
      lines.push_back(event.get("kind").text() + ": " + event.get("text").text());
    return lines;
  }
  // ASSERT_TRUE needs a void function, and its failure leaves this helper but not the calling
  // test. The id must still be in the registry, since the result of find is dereferenced.
  static void await_end(const std::string& id) {
    ASSERT_TRUE(testing::eventually([&] { return !chat::_chats.find(id)->running(); }));
  }

  testing::BoardHub hub{"project: {name: Shop}\n"};
};

TEST_F(ChatTurns, are_refused_in_order) {
  // Both the message and the model are bad here, and the message is reported. The next two
  // requests do the same for model before effort.
  EXPECT_THAT(shown(turn({{"message", " "}, {"model", "a b"}})),
              HasSubstr(R"(400 {"ok": false, "error": "empty message", "field": "message"})"));
  EXPECT_THAT(shown(turn({{"message", "Hi"}, {"model", "a/b"}, {"effort", "x"}})),
              HasSubstr("bad engine name"));
  EXPECT_THAT(shown(turn({{"message", "Hi"}, {"effort", "x"}})), HasSubstr("bad effort level — one of low,"));
  // A refused turn must not become the conversation that a later turn would resume.
  EXPECT_EQ(chat::last_chat(hub.path()), "");
}

TEST_F(ChatTurns, go_to_the_inbox_without_an_agent) {
  const testing::NoAgent none;
  // The message is trimmed to "Hi". The chat id was not registered by this test, yet the turn is
  // accepted.
  const Value reply =
      turn({{"message", " Hi "}, {"actor", "ada"}, {"chat", "gone"}, {"late", Map{{"x", 1}}}}).payload;
  const std::string id = reply.get("chat").text();
  // Comparing the whole map also proves that neither the sent "late" map nor a "resumed" key shows
  // up in the reply.
  EXPECT_EQ(reply, (Map{{"ok", true}, {"chat", id}, {"mode", "inbox"}}));
  EXPECT_THAT(events(id), ElementsAre("user: Hi", StartsWith("info: 💬 Shop"),
                                      StartsWith("info: ✉ no local Claude Code")));
  EXPECT_THAT(hub.read("cards/_inbox.md"), HasSubstr("**ada**: Hi"));
  // Stopping an idle chat succeeds with "stop" false, whereas steering one is a conflict.
  EXPECT_EQ(shown(Api::call(&CardsAPI::_chat_stop, hub.path(), id)),
            R"(200 {"ok": true, "stop": false, "status": "idle"})");
  EXPECT_THAT(shown(steer(id, "Wait")),
              HasSubstr(R"(409 {"ok": false, "error": "the assistant is not working)"));
}

TEST_F(ChatTurns, of_another_hub_are_unknown) {
  // Registers a chat under another folder, so the id exists but does not belong to this hub. The
  // replies must not differ from those for an id that does not exist.
  chat::_chats.add("theirs", hub.around / "other", "bo");
  const std::string unknown = R"(404 {"ok": false, "error": "unknown chat"})";
  EXPECT_EQ(shown(turn({{"message", "Hi"}, {"chat", "theirs"}})), unknown);
  EXPECT_EQ(shown(steer("theirs", "Wait")), unknown);
  EXPECT_EQ(shown(Api::call(&CardsAPI::_chat_stop, hub.path(), "theirs")), unknown);
  EXPECT_EQ(shown(answer("theirs", {})),
            R"(404 {"ok": false, "why": "unknown chat", "error": "unknown chat"})");
  // A reset of this hub leaves the other hub's chat registered, and the missing events show that
  // the refused calls wrote nothing to it.
  turn({{"reset", true}});
  EXPECT_FALSE(chat::_chats.find("theirs")->has_events());
}

TEST_F(ChatTurns, run_one_at_a_time_and_can_be_steered_and_stopped) {
  // The long sleep keeps the turn running until the stop below ends it.
  const FakeAgent agent({{{"say", "Thinking"}}, {{"sleep", 600}}});
  const std::string id = open({{"message", "Hi"}, {"actor", "ada"}, {"model", "claude:big"}});
  EXPECT_THAT(shown(turn({{"message", "More"}, {"chat", id}})), HasSubstr("409"));
  EXPECT_THAT(shown(steer(id, " ")), HasSubstr("say the remark — it rides verbatim"));
  ASSERT_TRUE(testing::eventually([&] { return contains(events(id), "text: Thinking"); }));
  // The request names no actor, so "ada" comes from the turn that opened the chat.
  EXPECT_EQ(shown(steer(id, "Wait")), R"(200 {"ok": true, "author": "ada"})");
  // A reset during a run keeps the chat: the stop that follows still finds it and reports it as
  // running.
  turn({{"reset", true}});
  EXPECT_EQ(shown(Api::call(&CardsAPI::_chat_stop, hub.path(), id)),
            R"(200 {"ok": true, "stop": true, "status": "running"})");
  await_end(id);
  EXPECT_THAT(events(id), Not(Contains("user: More")));
  // The engine prefix is split off: "claude:big" reaches the agent as the model "big".
  EXPECT_THAT(agent.log(), HasSubstr("--model=big"));
}

TEST_F(ChatTurns, resume_the_last_conversation_until_a_reset) {
  const FakeAgent agent({{{"say", "Hello"}}});
  await_end(open({{"message", "Hi"}, {"actor", "ada"}}));
  // Sends neither chat id nor actor, so the hub's last conversation has to supply both the session
  // and "ada".
  const Value reply = turn({{"message", "Again"}}).payload;
  const std::string id = reply.get("chat").text();
  await_end(id);
  EXPECT_EQ(reply.get("resumed").get("actor"), "ada");
  // ElementsAre is exact, so the first turn's "user: Hi" is not repeated in the log of the resumed
  // one.
  EXPECT_THAT(events(id), ElementsAre("user: Again",
                                      "info: ↺ resuming your previous conversation (ada · " +
                                          date_text(today()) + ") — 🗑 for a fresh start",
                                      StartsWith("info: 💬 Shop"), "text: Hello"));
  EXPECT_THAT(agent.log(), HasSubstr("--resume=fake-session"));

  EXPECT_EQ(shown(turn({{"reset", true}})), R"(200 {"ok": true, "reset": true})");
  // Unlike the running chat above, one that has ended is dropped by the reset.
  EXPECT_FALSE(chat::_chats.find(id));
  const Value fresh = turn({{"message", "Anew"}}).payload;
  await_end(fresh.get("chat").text());
  EXPECT_FALSE(fresh.map().has("resumed"));
}

TEST_F(ChatTurns, carry_a_late_answer_to_the_agent) {
  const FakeAgent agent({FakeAgent::ask()});
  const std::string id = open({{"message", "Hi"}, {"actor", "ada"}});
  // The question comes from the agent's background run, so its id can be read only after it is
  // pending.
  ASSERT_TRUE(testing::eventually([&] { return questions::pending("chat", id).has_value(); }));
  const std::string question = questions::pending("chat", id)->id;
  const Map req{{"id", question}, {"answers", Map{{"Which database?", "SQLite"}}}};
  // While the question is pending the answer goes to the jobs layer, whose test double echoes its
  // arguments. The actor is again taken from the chat.
  EXPECT_EQ(answer(id, req).payload, (Map{{"lane", "chat"}, {"owner", id}, {"req", req}, {"actor", "ada"}}));

  // Expiring the question lets the agent's run end, and from here on the same request counts as
  // late.
  questions::expire("chat", id, question);
  await_end(id);
  agent.plan({{{"say", "Thanks"}}});
  EXPECT_EQ(answer(id, {{"id", question}, {"answers", Map()}}).status, 400);
  const std::string message = "Answer to your question \"Which database?\": SQLite";
  // A late answer starts a new turn in the same chat, with question and answer joined into one
  // message because the agent no longer waits for a reply.
  EXPECT_EQ(answer(id, req).payload, (Map{{"ok", true},
                                          {"chat", id},
                                          {"mode", "live"},
                                          {"author", "ada"},
                                          {"resumed", true},
                                          {"job", id},
                                          {"text", message}}));
  await_end(id);
  EXPECT_THAT(events(id), ::testing::IsSupersetOf(
                              {std::string("answer: 💬 late answer by ada: SQLite"), "user: " + message}));
}

}  // namespace
}  // namespace tarnvel::web_cards
