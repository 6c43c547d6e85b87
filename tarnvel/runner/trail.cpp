#include "tarnvel/runner/trail.h"

#include <array>
#include <mutex>
#include <utility>

#include "tarnvel/base/text.h"
#include "tarnvel/web/api/questions.h"

namespace tarnvel::runner {

namespace {

using Kind = harness::AgentEvent::Kind;

constexpr std::size_t LINES_A_POST = 500;
constexpr std::size_t MOST_LINES_WAITING = 20'000;  // while the cloud is away

}  // namespace

/// Takes events from the agents' threads to ours.
class Trail::Inbox {
 public:
  void add(const harness::AgentEvent& event) {
    const bool tells =
        contains(std::array{Kind::TEXT, Kind::TOOL_USE, Kind::QUESTION, Kind::RESULT}, event.kind);
    // What a sub-agent does meanwhile must not tear a passage apart.
    if (!tells || !event.parent.empty()) return;
    const std::lock_guard lock(mutex_);
    events_.push_back(event);
  }
  std::vector<harness::AgentEvent> take() {
    const std::lock_guard lock(mutex_);
    return std::exchange(events_, {});
  }

 private:
  std::mutex mutex_;
  std::vector<harness::AgentEvent> events_;
};

Trail::Trail(Courier& courier, std::shared_ptr<job_ledger::JobLedger> ledger)
    : courier_(courier), inbox_(std::make_shared<Inbox>()) {
  harness::Tap tap;
  tap.event = [inbox = inbox_](const harness::Proc&, const harness::AgentEvent& event) { inbox->add(event); };
  if (ledger) {
    tap.started = [ledger](const harness::Proc&, const std::vector<std::string>& argv) {
      ledger->on_agent("argv", argv);
    };
    tap.input = [ledger](const harness::Proc&, const std::string& line) { ledger->on_agent("stdin", line); };
  }
  harness::set_tap(std::move(tap));
}

Trail::~Trail() { harness::set_tap({}); }

void Trail::step(std::string_view head, std::string_view detail) {
  add_line(collapse(courier_.clean(head) + " " + courier_.clean(detail)));
}

void Trail::follow_questions(std::string lane, std::string owner) {
  lane_ = std::move(lane);
  owner_ = std::move(owner);
}

bool Trail::exchange() {
  // Asked first: the event of an open question, which brings its preface, is then in the inbox.
  const std::optional<questions::QuestionView> open = questions::pending(lane_, owner_);
  take_events();
  try {
    if (asked_ && (!open || open->id != *asked_)) {
      deliver("/question/" + percent_encode(*asked_) + "/close", Map{{"closed", true}});
      asked_.reset();
    }
    if (asked_ || !lines_.empty() || !under_way_.empty()) post_lines();
    if (open && !asked_) {
      deliver("/question",
              Map{{"qid", open->id}, {"questions", open->questions}, {"preface", prefaces_[open->id]}});
      asked_ = open->id;
    }
    return true;
  } catch (const CloudError&) {
    return false;
  }
}

void Trail::close() {
  take_events();
  end_passage(false);
}

void Trail::take_events() {
  for (const harness::AgentEvent& event : inbox_->take()) {
    if (event.kind == Kind::TEXT) {
      passage_ = passage_ ? std::move(*passage_) + "\n" + event.text : event.text;
      continue;
    }
    const std::string passage = end_passage(event.kind == Kind::TOOL_USE);
    if (event.kind == Kind::QUESTION) prefaces_[event.request_id] = first(passage, questions::PREFACE_MAX);
    if (event.kind == Kind::RESULT) last_result_ = event;
    if (event.kind == Kind::TOOL_USE) {
      const std::string file = courier_.clean(event.input.get("file_path").text());
      step("▸ " + event.tool, file.empty() ? "" : shown_path(file, hub_));
    }
  }
}

std::string Trail::end_passage(bool may_wait) {
  const std::string passage = std::exchange(passage_, std::nullopt).value_or("");
  const bool is_blank = trim(passage).empty();
  if (!courier_.forbids_code()) return is_blank ? "" : add_passage(passage);

  std::vector<std::string> ready = is_blank ? std::vector<std::string>() : pieces_.feed(passage);
  if (ready.empty() && !may_wait) ready = pieces_.flush();
  std::string cleaned;
  for (const std::string& whole : ready) cleaned = add_passage(whole);
  return cleaned;
}

std::string Trail::add_passage(const std::string& passage) {
  last_passage_ = passage;
  const std::string cleaned(trim_blank_lines(courier_.clean(passage)));
  for (const std::string_view line : lines_unicode(cleaned)) add_line(line);
  return cleaned;
}

void Trail::add_line(std::string_view line) {
  lines_.emplace_back(line);
  if (lines_.size() <= MOST_LINES_WAITING) return;
  lines_.pop_front();
  ++dropped_;
}

void Trail::post_lines() {
  do {
    if (under_way_.empty()) {
      if (dropped_ > 0)
        under_way_.push_back("⚠ " + std::to_string(std::exchange(dropped_, 0)) + " lines left out");
      for (; !lines_.empty() && under_way_.size() < LINES_A_POST; lines_.pop_front()) {
        under_way_.push_back(std::move(lines_.front()));
      }
    }
    const Value reply = deliver("/trail", Map{{"lines", under_way_}});
    under_way_.clear();
    for (const Value& answer : reply.get("answers").list()) pass_on(answer);
  } while (!lines_.empty());
}

void Trail::pass_on(const Value& answer) {
  if (field_text(answer.get("qid")) != asked_ || answer == unfit_answer_) return;
  const questions::Answered outcome = questions::answer(lane_, owner_, *asked_, answer.get("answers"),
                                                        trimmed_text(answer.get("author"), "manager"));
  if (outcome.status != 400) return;
  unfit_answer_ = answer;
  // Not its reason, which quotes the options on one line.
  step("⚠ the answer does not fit the question, which stays open");
}

Value Trail::deliver(const std::string& path, const Value& body) {
  try {
    return courier_.post(path, body);
  } catch (const CloudError& error) {
    if (error.may_pass()) throw;
    return {};
  }
}

}  // namespace tarnvel::runner
