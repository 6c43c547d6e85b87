/*
 * Runs the broker against real child processes and compares the returned status, the events and
 * the lines that reached the agent. The fixture starts a small shell program that appends its
 * input to a file; `ask`, `reply` and `reply_late` drive the broker, and `told` reads the file
 * back. `told` ends the program to do so, so it has to come after everything that is meant to
 * reach that process. `TearDown` checks that the clock was released as often as it was held.
 */
#include <gmock/gmock.h>

#include <atomic>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/web/api/questions.h"
#include "tests/support/agent.h"

namespace tarnvel::questions {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// The counters are atomic because the release after an expiry can come from the timer's thread.
struct CountingClock : Clock {
  void hold() override { ++held; }
  void release() override { ++released; }
  std::atomic<int> held = 0, released = 0;
};

class Broker : public ::testing::Test {
 protected:
  void TearDown() override {
    // Closes what a test left open, so each hold must have met its release by the next line.
    forget("agent", owner);
    EXPECT_EQ(clock->held, clock->released);
  }

  /// An agent that writes down what it is told.
  std::shared_ptr<harness::Proc> listener() const {
    return harness::start("claude-cli", {exe, folder.path()});
  }
  /// What each line told it.
  List told() const {
    // End of input lets `cat` finish; only then is the file sure to be complete.
    harness::close_input(*proc);
    while (!harness::ended(*proc)) harness::next(*proc, 1);
    List responses;
    const std::string lines = folder.read("told");
    for (const std::string_view line : lines_any(lines)) {
      responses.push_back(json_parse(line).get("response").get("response"));
    }
    return responses;
  }

  std::optional<QuestionView> ask(const std::string& id, OpenOptions options = {}) {
    options.clock = clock;
    if (!options.on_event) options.on_event = note;
    // The plain text is dropped by `open`, so the tests see the single question "Q".
    const Map input = {{"questions", List{"no mapping", Map{{"question", "Q"}}}}};
    return open("agent", owner, proc, {.request_id = id, .input = input}, options);
  }
  static std::string shown(const Answered& result) {
    return std::to_string(result.status) + " " + result.why;
  }
  std::string reply(const std::string& id, const std::string& author = "ana", const Value& with = "A") {
    return shown(answer("agent", owner, id, Map{{"Q", with}}, author));
  }
  std::string reply_late(const std::string& id, const Value& with = "A") {
    return shown(answer_late("agent", owner, id, Map{{"Q", with}}, ""));
  }

  // Declared before `exe` and `proc`, whose initialisers use it: members are initialised in the
  // order of their declaration.
  testing::Folder folder;
  const fs::path exe = testing::write_program(folder / "agent", "#!/bin/sh\ncat >> told\n");
  // The broker's records are shared by the whole test program; a random owner keeps those of one
  // test away from another.
  const std::string owner = random_hex(12);
  std::shared_ptr<harness::Proc> proc = listener();
  const std::shared_ptr<CountingClock> clock = std::make_shared<CountingClock>();
  std::vector<std::string> events;
  const OnEvent note = [this](const std::string& kind, const std::string& text, const Map& fields) {
    events.push_back(kind + ": " + text + " " + json_line(fields));
  };
};

TEST_F(Broker, carries_one_fitting_answer_to_the_agent) {
  const QuestionView view = ask("q1", {.preface = " Because. "}).value();
  EXPECT_EQ(*parse_time(view.deadline) - *parse_time(view.asked_at), std::chrono::seconds(600));
  EXPECT_EQ(pending("agent", owner)->to_json(), view.to_json());
  EXPECT_FALSE(pending("chat", owner));

  EXPECT_EQ(reply("q2"), "404 no such question on this run");
  EXPECT_EQ(reply("q1", "ana", ""), "400 the question 'Q' is not answered");
  EXPECT_EQ(reply_late("q1"), "409 the question is still open — answer it in place");
  EXPECT_EQ(clock->released, 0);
  EXPECT_EQ(reply("q1"), "200 ");
  EXPECT_EQ(reply("q1", "bo"), "409 the question was already answered by ana");
  EXPECT_FALSE(expire("agent", owner, "q1"));
  EXPECT_FALSE(pending("agent", owner));

  EXPECT_THAT(events, ElementsAre(R"(question: ❓ question for you: Q {"id": "q1", "questions": )"
                                  R"([{"question": "Q"}], "preface": "Because."})",
                                  R"(answer: 💬 answered by ana: A {"id": "q1", "author": "ana"})"));
  EXPECT_EQ(json_line(told()), R"([{"behavior": "allow", "updatedInput": {"questions": [{"question": "Q"}], )"
                               R"("answers": {"Q": "A"}}}])");
}

TEST_F(Broker, a_question_expires_by_itself_and_can_be_answered_late_once) {
  const auto closed = std::make_shared<Event>();
  ask("q1", {.wait_s = 0.01, .on_close = [closed](const auto&, const auto&) { closed->set(); }});
  ASSERT_TRUE(closed->wait(60));
  // 599.9 s is rounded to 600 for the wording, hence "10 min", but cut to 599 in the view further
  // down.
  ask("q2", {.wait_s = 599.9});
  EXPECT_FALSE(expired_record("agent", owner, "q2"));
  EXPECT_TRUE(expire("agent", owner, "q2"));
  // Both questions have expired, so there is none to close; their records stay and can still be
  // answered below.
  EXPECT_EQ(forget("agent", owner), 0u);
  EXPECT_THAT(events.back(), HasSubstr("expired: ⏳ no answer within 10 min — the agent writes"));
  EXPECT_THAT(told().at(1).get("message").text(), HasSubstr("Nobody answered within 10 min. Do not guess"));

  EXPECT_EQ(reply("q2"), "409 the question expired — nobody answered in time; the agent wrote it down");
  EXPECT_THAT(json_line(expired_pending("agent", owner)->to_json()),
              HasSubstr(R"("wait_s": 599, "expired": true})"));
  EXPECT_EQ(reply_late("q2", 5), "400 the question 'Q' is not answered");
  EXPECT_EQ(reply_late("q2"), "200 ");
  EXPECT_EQ(reply_late("q2"), "409 the question was already answered by someone");
  EXPECT_EQ(expired_pending("agent", owner)->id, "q1");
}

TEST_F(Broker, a_process_may_ask_three_times_whatever_became_of_its_questions) {
  ask("same");
  ask("same");
  EXPECT_EQ(clock->released, 1);
  EXPECT_EQ(reply("same"), "200 ");
  ask("third");
  EXPECT_FALSE(ask("fourth"));
  // The two "same" and "third" held the clock; the refused fourth question never did.
  EXPECT_EQ(clock->held, 3);
  EXPECT_THAT(told().at(1).get("message").text(), HasSubstr("You already asked 3 questions"));

  const auto former = std::exchange(proc, listener());
  EXPECT_TRUE(ask("fifth"));
  EXPECT_EQ(pending("agent", owner)->id, "third");
  // Of the former process's three questions only "third" is still open; "fifth" belongs to the new
  // process and is left alone.
  EXPECT_EQ(forget("agent", owner, former.get()), 1u);
  EXPECT_EQ(reply("third"), "409 the run has ended");
  EXPECT_EQ(pending("agent", owner)->id, "fifth");
}

TEST_F(Broker, an_answer_that_cannot_arrive_closes_the_question) {
  const std::string unreached = "409 the run is finishing — the answer could not reach the agent";
  // The program never reads its input, and `exec` makes the sleep the process itself rather than a
  // child of the shell.
  proc =
      harness::start("claude-cli", {testing::write_program(folder / "deaf", "#!/bin/sh\nexec sleep 600\n")});
  ask("q1");
  ask("q2");
  harness::close_input(*proc);
  EXPECT_EQ(reply("q1"), unreached);
  harness::end(*proc);
  EXPECT_EQ(reply("q2"), unreached);
  EXPECT_EQ(reply_late("q2"), "409 the run has ended");
  // Two "question" events, then "answer" and "unreached" for q1, whose process lived but had its
  // input closed. For q2 the process had ended, so no "answer" event was sent and the refusal came
  // at once.
  ASSERT_EQ(events.size(), 4u);
  EXPECT_THAT(events[3], HasSubstr(R"(unreached: ⚠ the run is finishing)"));
}

TEST_F(Broker, callbacks_may_fail_and_may_forget_the_run) {
  const Capture output;
  const OnEvent rude = [this](const std::string& kind, const auto&, const auto&) {
    if (kind != "question") forget("agent", owner);
    throw RuntimeError("rude");
  };
  EXPECT_TRUE(ask("q1", {.on_event = rude, .on_open = [](const auto&) { throw RuntimeError("rude"); }}));
  // The event callback has emptied the record's `run` before the write, so this passes only
  // because `answer` copied the process beforehand.
  EXPECT_EQ(reply("q1"), "200 ");
  bool told_of_expiry = false;
  ask("q2", {.on_event = rude, .on_close = [&](const auto&, const auto&) { told_of_expiry = true; }});
  EXPECT_TRUE(expire("agent", owner, "q2"));
  EXPECT_TRUE(told_of_expiry);
  EXPECT_EQ(told().size(), 2u);
}

TEST_F(Broker, of_answers_and_an_expiry_at_the_same_moment_one_wins) {
  ask("q1");
  std::atomic<int> winners = 0;
  // Every fourth index expires the question and the other twelve reply, so 16 calls compete for
  // one open record.
  parallel_for(
      16, [&](std::size_t i) { winners += i % 4 ? reply("q1") == "200 " : expire("agent", owner, "q1"); });
  EXPECT_EQ(winners, 1);
  EXPECT_EQ(told().size(), 1u);
}

TEST_F(Broker, refuses_every_other_request) {
  EXPECT_TRUE(deny_permission(*proc, {.request_id = "r"}, note));
  EXPECT_THAT(
      events,
      ElementsAre(
          R"(permission: ⚠ tool refused — this run passes only questions to a person {"tool": "tool"})"));
  // The event names no tool, so the word "tool" takes its place in both texts.
  EXPECT_THAT(json_line(told()), HasSubstr(R"("deny", "message": "tool is not allowed in this run)"));
}

}  // namespace
}  // namespace tarnvel::questions
