/*
 * Runs whole chat turns against a scripted agent and checks the events that a poll would show, the
 * agent's logged arguments and input, and the pointer left on disk. The fixture puts an idle chat
 * into the shared `_chats`; `begin` makes it "running" and plays the turn on another thread, and
 * `events` reads on from where its last call ended. Tests that need a finished turn wait for the
 * future first, while those that step in during a turn poll with `eventually`.
 */
#include "tarnvel/web/chat.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>

#include "tarnvel/base/files.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/jobs.h"
#include "tests/support/agent.h"

namespace tarnvel::chat {
namespace {

using ::testing::ElementsAre;
using testing::eventually;
using testing::FakeAgent;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

class Chat : public ::testing::Test {
 protected:
  Chat() {
    folder.write("hub/tarnvel.yml", "project: {id: p, name: Shop}\n");
    make_folders(hub / "cards");
  }
  // This runs before the members are destroyed, so no background build is still at work in
  // `folder` when that goes.
  ~Chat() override { jobs::rebuild_wait(); }

  // The chat is "running" before this returns, even if the new thread has not begun. The lambda
  // copies `message` and `runtime`, as the references may be gone by the time it reads them.
  std::future<void> begin(const std::string& message, const std::string& runtime = DEFAULT_HARNESS) const {
    chat->begin_turn();
    return std::async(std::launch::async, [=, this] {
      _run_chat_turn(id, hub, agent.exe(), message, "", guid, {.runtime = runtime, .questions = true});
    });
  }
  /// Those that came since the last call.
  std::vector<std::string> events() {
    const Map view = chat_view(hub, id, seen).value();
    // The next call asks from here on: after three events from index 0, `next` is 3 and those
    // three are not shown again.
    seen = static_cast<std::size_t>(view.get("next").integer());
    std::vector<std::string> shown;
    for (const Value& event : view.get("events").list()) {
      shown.push_back(event.get("kind").text() + ": " + event.get("text").text());
    }
    return shown;
  }

  // The order of the members matters: `hub` is made from `folder`, and `chat` from `id` and `hub`.
  testing::Folder folder;
  const fs::path hub = folder / "hub";
  FakeAgent agent{{{{"say", "Hello."}}}};
  const std::string id = jobs::new_job_id(), guid = jobs::new_job_id();
  const std::shared_ptr<ChatRecord> chat = _chats.add(id, hub, "ana");
  std::size_t seen = 0;
};

TEST_F(Chat, a_turn_is_guarded_and_the_next_goes_on_in_its_session) {
  const std::string card = "---\ncard:\n  key: K-1\n  status: ";
  const fs::path file = folder.write("hub/cards/a/K-1.md", card + "In Progress\n---\n");
  // The agent closes the card by itself, without a person's acceptance, which the guards answer
  // with a warning after its last words.
  agent.plan({{{"write", file.string()}, {"text", card + "Done\n---\n"}}, {{"say", "Closed it."}}});
  begin("First").get();
  EXPECT_THAT(events(), ElementsAre("tool: ▸ Write cards/a/K-1.md", "text: Closed it.",
                                    StartsWith("info: ⚠ done guard: K-1.md")));
  EXPECT_EQ(chat->status(), "idle");
  EXPECT_THAT(agent.log(), HasSubstr(R"("--permission-mode", "default")"));
  EXPECT_THAT(agent.log(), HasSubstr("Edit(/" + (hub / "cards").string() + "/**)"));
  // The log holds escaped text, so these raw strings look for a backslash and an n, not for line
  // breaks. The person's message comes last, after a blank line.
  EXPECT_THAT(agent.log(),
              ::testing::AllOf(HasSubstr(R"(into a question.\n\nYou answer in the board chat of this hub. )"),
                               HasSubstr("Begin no procedure"), HasSubstr(R"(\n\nFirst")")));
  const ChatPointer pointer = _load_chat_ptr(guid).value();
  EXPECT_EQ(pointer.session_id + " " + pointer.actor, "fake-session ana");
  EXPECT_EQ(fs::status(_chat_ptr(guid)).permissions(), fs::perms::owner_read | fs::perms::owner_write);

  begin("Second").get();
  EXPECT_THAT(agent.log(), HasSubstr(R"("--resume=fake-session"])"));
  // The quote right before the word shows that the opening instructions are not sent again to a
  // resumed session.
  EXPECT_THAT(agent.log(), HasSubstr(R"("text": "Second")"));
}

TEST_F(Chat, a_hub_cannot_let_it_write_elsewhere) {
  folder.write("home/.profile", "");
  fs::remove_all(hub / "cards");
  // A relative target counts from the folder of the link, so `cards` leads to `home` beside the
  // hub, and no folder may be opened for editing.
  fs::create_directory_symlink("../home", hub / "cards");
  begin("Hi").get();
  EXPECT_THAT(agent.log(), Not(HasSubstr("Edit(")));
}

TEST_F(Chat, a_lost_session_starts_afresh) {
  const testing::Env lost("FAKE_LOST", "old");
  // The resumed id is the one that the variable names as lost. The turn must say so and still
  // answer, and the new id takes the place of the old.
  chat->resume({.session_id = "old"});
  begin("Hi").get();
  EXPECT_THAT(events(),
              ElementsAre("info: ↻ the earlier conversation is gone — starting afresh", "text: Hello."));
  EXPECT_EQ(chat->session_id(), "fake-session");

  // A turn that is refused because of this unreadable file still ends with an event that tells
  // why.
  folder.write("hub/.mcp.json", "{broken");
  begin("Hi again").get();
  EXPECT_THAT(events(), ElementsAre(StartsWith("error: trust this folder first")));
}

TEST_F(Chat, another_runtime_has_a_session_of_its_own_and_takes_no_remarks) {
  // The script prints its session and then sleeps for 600 seconds, so the turn lasts until it is
  // stopped. With `exec` the sleep takes the place of the shell, and no child is left behind it.
  const testing::Env codex("TARNVEL_CODEXCLI", testing::write_program(folder / "codex", R"(#!/bin/sh
echo "$@" > arguments; echo '{"type":"thread.started","thread_id":"t1"}'; exec sleep 600
)")
                                                   .string());
  std::atomic<bool> has_session = false;
  harness::set_tap({.event = [&](const auto&, const auto&) { has_session = true; }});
  chat->resume({.session_id = "s1"});
  auto turn = begin("Hi", "codex-cli");
  // A stop before this event could end the agent before it has named "t1", which the last check
  // needs.
  EXPECT_TRUE(eventually([&] { return has_session.load(); }));
  EXPECT_FALSE(steer_chat_turn(id, "bo", "Psst"));
  EXPECT_EQ(steer_refusal(id), "Codex takes no remarks while it works — send it as your next message");
  stop_chat_turn(id);
  turn.get();
  // The tap refers to the local `has_session`, so it is taken away before that goes out of scope,
  // and after the turn that calls it.
  harness::set_tap({});
  // "s1" came without a runtime and so belongs to the default one; Codex must not be asked to
  // resume it.
  EXPECT_THAT(folder.read("arguments"), Not(HasSubstr("resume")));
  EXPECT_EQ(json_line(_load_chat_ptr(guid)->sessions), R"({"claude-cli": "s1", "codex-cli": "t1"})");
}

TEST_F(Chat, a_remark_and_an_answer_reach_the_agent_at_work) {
  EXPECT_FALSE(steer_chat_turn(id, "bo", "Too early"));
  EXPECT_EQ(steer_refusal(id), "the assistant is not working — send it as your next message");
  agent.plan({FakeAgent::ask()});
  auto turn = begin("Hi");
  // The open question holds the agent, so the turn is surely still running for the steps up to the
  // answer.
  EXPECT_TRUE(eventually([&] { return questions::pending("chat", id).has_value(); }));
  EXPECT_EQ(steer_refusal(id), std::nullopt);
  EXPECT_TRUE(steer_chat_turn(id, "bo", "Be brief"));
  // A running chat must survive this; the same call after the turn deletes it.
  _chats.erase_idle(hub);
  questions::answer("chat", id, questions::pending("chat", id)->id, Map{{"Which database?", "None"}}, "ana");
  turn.get();
  EXPECT_THAT(events(), ElementsAre(StartsWith("question: ❓"), "steer: Be brief",
                                    "answer: 💬 answered by ana: None", "text: heard: Be brief"));
  EXPECT_EQ(last_chat(hub), id);
  EXPECT_FALSE(chat_view(folder.path(), id, 0));
  _chats.erase_idle(hub);
  EXPECT_EQ(last_chat(hub), "");
}

TEST_F(Chat, a_stop_that_comes_before_the_agent_ends_that_turn_only) {
  EXPECT_FALSE(stop_chat_turn(id));
  agent.plan({{{"sleep", 600}}});
  // The turn is "running" but has no agent yet, so the stop has to be remembered. `begin` calls
  // `begin_turn` once more, which must not forget it; the end of the turn must, or "Again" would
  // be stopped too.
  chat->begin_turn();
  EXPECT_TRUE(stop_chat_turn(id));
  begin("Hi").get();
  EXPECT_THAT(events(), ElementsAre("info: ⏹ stopped"));
  agent.plan({{{"exit", 9}}});
  begin("Again").get();
  EXPECT_THAT(events(), ElementsAre("error: the agent ended without an answer (exit 9)"));
}

TEST_F(Chat, no_guid_leads_out_of_the_folder_and_a_broken_pointer_is_none) {
  // Both are no plain file names, so they share the one path that is never written.
  EXPECT_EQ(_chat_ptr("../x"), _chat_ptr(""));
  _run_chat_turn(id, hub, agent.exe(), "Hi", "", "../x");
  EXPECT_FALSE(is_file(_chat_ptr("")));
  make_folders(_chat_ptr(guid).parent_path());
  // In turn: JSON that breaks off, a list where an object belongs, and an object whose session is
  // empty.
  for (const char* text : {"{", "[]", R"({"session_id": ""})"}) {
    write_text(_chat_ptr(guid), text);
    EXPECT_FALSE(_load_chat_ptr(guid));
  }
}

}  // namespace
}  // namespace tarnvel::chat
