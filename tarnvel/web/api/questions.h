#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "tarnvel/base/value.h"
#include "tarnvel/core/harness.h"

/// The questions that running agents ask people, and people's answers.
///
/// Questions are filed by lane ("agent", "chat") and owner (the job's or the chat's id), and kept for the
/// life of the process. Any thread may call any function. One lock covers them all, and is held while
/// `on_event` and the clock are called and while an agent is written to; a callback may call back in here.
namespace tarnvel::questions {

inline constexpr double QUESTION_WAIT_S = 600;
inline constexpr std::size_t QUESTION_MAX_PER_RUN = 3;
inline constexpr std::size_t OTHER_MAX = 2000;  // characters of a free-text answer
inline constexpr std::size_t PREFACE_MAX = 8000;

/// For an agent's instructions: when to ask; how to offer a next action in the chat, and how when it cannot
/// ask.
extern const char* const RULE;
extern const char* const CHAT_OFFER;
extern const char* const CHAT_OFFER_IN_WORDS;
/// The refusals that an agent is told, with `{tool}`, `{wait}` and `{n}`.
extern const char* const PERMISSION;
extern const char* const EXPIRED;
extern const char* const OVER_CAP;

/// A question as people are shown it.
struct QuestionView {
  std::string id;
  List questions;  // mappings with `question`, `header`, `options` and `multiSelect`, as the agent sent them
  std::string asked_at, deadline;  // UTC
  std::int64_t wait_s = 0;
  std::string preface;  // what the agent said before it asked
  bool expired = false;

  /// Without an empty `preface` and a false `expired`.
  Value to_json() const;
};

/// The time limits of a run, which stand still while it waits for a person.
class Clock {
 public:
  virtual ~Clock() = default;
  virtual void hold() = 0;
  virtual void release() = 0;
};

/// Told what happens to a question: `kind` is question, answer, unreached, expired or permission.
using OnEvent = std::function<void(const std::string& kind, const std::string& text, const Map& fields)>;

/// What callbacks throw is dropped.
struct OpenOptions {
  OnEvent on_event = {};
  std::shared_ptr<Clock> clock = {};  // held once, and released once when the question is no longer open
  double wait_s = QUESTION_WAIT_S;
  std::function<void(const QuestionView&)> on_open = {};
  /// Only when the question expires.
  std::function<void(const std::string& id, const std::string& status)> on_close = {};
  std::string preface = {};
};

/// Registers the question of `event`, which expires after its wait. Nothing, and the agent is told to decide
/// itself, when this process has asked `QUESTION_MAX_PER_RUN` already. A null `proc` is an agent that has
/// ended.
std::optional<QuestionView> open(const std::string& lane, const std::string& owner_id,
                                 std::shared_ptr<harness::Proc> proc, const harness::AgentEvent& event,
                                 OpenOptions options);

/// What became of a person's answers.
struct Answered {
  /// From each question's text to its answer as one text; nothing when they were refused.
  std::optional<Map> norm = {};
  int status = 200;      // for the web: 200, 400, 404 or 409
  std::string why = {};  // of a refusal

  bool accepted() const { return norm.has_value(); }
};

/// Delivers the answers to an open question. Answers that do not fit leave it open.
Answered answer(const std::string& lane, const std::string& owner_id, const std::string& qid,
                const Value& answers, const std::string& author);
/// Tells the agent to write the question down and end its turn. False when no such question is open.
bool expire(const std::string& lane, const std::string& owner_id, const std::string& qid);
/// Refuses a request that is no question; true when the refusal reached the agent.
bool deny_permission(harness::Proc& proc, const harness::AgentEvent& event, const OnEvent& on_event);
/// For the end of a run: closes the open questions of `proc` (null: of the owner) and gives their number.
/// Their `on_event` and clock are not called afterwards.
std::size_t forget(const std::string& lane, const std::string& owner_id, const harness::Proc* proc = nullptr);

/// The oldest open question.
std::optional<QuestionView> pending(const std::string& lane, const std::string& owner_id);
/// That question, when it has expired and is not answered yet.
std::optional<QuestionView> expired_record(const std::string& lane, const std::string& owner_id,
                                           const std::string& qid);
/// The newest such question.
std::optional<QuestionView> expired_pending(const std::string& lane, const std::string& owner_id);
/// Records the answers to an expired question. The caller carries them to an agent, as `late_message`.
Answered answer_late(const std::string& lane, const std::string& owner_id, const std::string& qid,
                     const Value& answers, const std::string& author);

// These take no lock.

/// A view's questions in the one form in which a page draws them: {`key` under which the answer is sent,
/// `header`, `question`, `multiSelect`, `options` [{`label`, `description`}]}. Agents leave things out, and
/// send options as plain texts.
List drawable(const List& questions);

/// Tests `answers`, as a request carried them, against the offered options; a refusal has the status 400.
Answered validate(const List& questions, const Value& answers);
/// "❓ question for you: Storage — Which database? (Postgres · SQLite)"
std::string question_line(const List& questions);
/// The answers in the order of the questions, joined with " ; ".
std::string answers_line(const List& questions, const Map& norm);
/// The answers as a new message to the agent; with `work` it is told to go on.
std::string late_message(const List& questions, const Map& norm, bool work = true);
/// "10 min", "90 s".
std::string _fmt_wait(double seconds);

}  // namespace tarnvel::questions
