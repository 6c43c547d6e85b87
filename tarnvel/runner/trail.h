#pragma once

#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/harness.h"
#include "tarnvel/runner/courier.h"

/// What the cloud sees of a job while it runs: the agent's words, its steps, its questions, what holds it up.
namespace tarnvel::runner {

/// Listens to this process's agents while it lives. For one thread.
///
/// It is made from their events, never from the job's own lines: those are flattened, so that code can no
/// longer be told from words, and quote commands and answers.
class Trail {
 public:
  /// `ledger`, which may be null, is told how the agents are started and what they are told.
  Trail(Courier& courier, std::shared_ptr<job_ledger::JobLedger> ledger);
  ~Trail();
  Trail(const Trail&) = delete;
  Trail& operator=(const Trail&) = delete;

  /// A step of the runner's own: a symbol such as "⚠", and what it has to say.
  void step(std::string_view head, std::string_view detail = "");
  /// Files of this folder are named from there.
  void set_hub(const fs::path& hub) { hub_ = hub; }
  /// Under which the job's questions are filed.
  void follow_questions(std::string lane, std::string owner);
  /// The agent's answer is for a program. People could make nothing of it, nor tell code in it from words.
  void expect_json() { in_json_ = true; }

  /// Posts what is new and passes answers on. False when something is left for the next call, since the cloud
  /// did not take it.
  bool exchange();
  /// The agents have ended.
  void close();
  /// What is left to post; nothing afterwards.
  std::vector<Post> take_rest();

  /// Neither is cleaned, but both are whole.
  const std::string& last_passage() const { return last_passage_; }
  const std::optional<harness::AgentEvent>& last_result() const { return last_result_; }

 private:
  class Inbox;

  /// What to do with words that may be the middle of a block of code.
  enum class Doubt { WAIT, SEND, DROP };

  void take_events();
  void take_result(const harness::AgentEvent& event);
  /// Gives the passage, cleaned; "" while it is held back.
  std::string end_passage(Doubt doubt);
  std::string add_passage(const std::string& passage);
  void add_line(std::string_view line);
  /// Whether there is a post of lines under way.
  bool next_lines();
  void post_lines();
  void pass_on(const Value& answer);
  /// The reply; null when the cloud refuses the post for good, which is then given up.
  Value deliver(const std::string& path, const Value& body);

  Courier& courier_;
  const std::shared_ptr<Inbox> inbox_;
  fs::path hub_;
  std::string lane_, owner_;

  std::optional<std::string> passage_;  // texts that follow one another
  redact::Pieces pieces_;
  std::string last_passage_;
  std::string last_words_;    // as they came, though they may have been held back
  bool holds_words_ = false;  // those
  bool in_json_ = false;
  bool is_faulty_ = false;  // it tries again what failed, and nothing else has happened since
  std::optional<harness::AgentEvent> last_result_;
  std::map<std::string, std::string> prefaces_;  // by question id

  std::deque<std::string> lines_;
  std::size_t dropped_ = 0;
  std::vector<std::string> under_way_;  // a post that is tried again unchanged
  std::optional<std::string> asked_;    // the question that the cloud shows
  Value unfit_answer_;
};

}  // namespace tarnvel::runner
