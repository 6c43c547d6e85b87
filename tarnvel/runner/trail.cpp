#include "tarnvel/runner/trail.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

#include "tarnvel/base/text.h"
#include "tarnvel/runner/admission.h"
#include "tarnvel/web/api/questions.h"

namespace tarnvel::runner {

namespace {

using Kind = harness::AgentEvent::Kind;

constexpr std::size_t LINES_A_POST = 500;
constexpr std::size_t MOST_LINES_WAITING = 20'000;  // while the cloud is away

/// Whether the agent itself has offered every one of the answers.
bool are_offered(const List& questions, const Value& answers) {
  return std::ranges::all_of(questions::drawable(questions), [&](const Value& question) {
    const Value& answer = answers.get(question.get("key").text());
    const List picks = answer.is_list() ? answer.list() : List{answer};
    return std::ranges::all_of(picks, [&](const Value& pick) {
      return std::ranges::any_of(question.get("options").list(), [&](const Value& option) {
        return pick.is_text() && option.get("label").text() == trim(pick.text());
      });
    });
  });
}

std::string close_path(const std::string& question) {
  return "/question/" + percent_encode(question) + "/close";
}

}  // namespace

/// Takes events from the agents' threads to ours.
class Trail::Inbox {
 public:
  void add(const harness::AgentEvent& event) {
    const bool tells = contains(
        std::array{Kind::TEXT, Kind::TOOL_USE, Kind::QUESTION, Kind::FAULT, Kind::RESULT}, event.kind);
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
      deliver(close_path(*asked_), Map{{"closed", true}});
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
  end_passage(Doubt::DROP);
}

std::vector<Post> Trail::take_rest() {
  std::vector<Post> posts;
  if (asked_) posts.push_back(courier_.seal(close_path(*std::exchange(asked_, {})), Map{{"closed", true}}));
  while (next_lines()) {
    posts.push_back(courier_.seal("/trail", Map{{"lines", under_way_}}));
    under_way_.clear();
  }
  return posts;
}

void Trail::take_events() {
  for (const harness::AgentEvent& event : inbox_->take()) {
    const bool was_faulty = std::exchange(is_faulty_, event.kind == Kind::FAULT);
    if (event.kind == Kind::TEXT) {
      passage_ = passage_ ? std::move(*passage_) + "\n" + event.text : event.text;
      continue;
    }
    if (event.kind == Kind::RESULT) {
      take_result(event);
      continue;
    }
    const std::string passage = end_passage(Doubt::WAIT);
    if (is_faulty_ && !was_faulty) step("⚠", event.text);  // not each time that it tries again
    if (event.kind == Kind::QUESTION) prefaces_[event.request_id] = first(passage, questions::PREFACE_MAX);
    if (event.kind == Kind::TOOL_USE) {
      const std::string file = courier_.clean(event.input.get("file_path").text());
      step("▸ " + event.tool, file.empty() ? "" : shown_path(file, hub_));
    }
  }
}

void Trail::take_result(const harness::AgentEvent& event) {
  // An agent that goes on to its end has only forgotten to close a block; one that fails may be amid it.
  end_passage(event.is_error ? Doubt::DROP : Doubt::SEND);
  last_result_ = event;
  const std::string_view said = trim(event.text);
  // It repeats the last words, and these may be the end of a block of code.
  if (courier_.forbids_code() && !said.empty() && last_words_.find(said) != std::string::npos)
    last_result_->text = holds_words_ ? "the agent ended with an error" : last_passage_;
}

std::string Trail::end_passage(Doubt doubt) {
  const std::string passage = std::exchange(passage_, std::nullopt).value_or("");
  const bool is_blank = trim(passage).empty();
  if (!courier_.forbids_code()) return is_blank ? "" : add_passage(passage);

  std::vector<std::string> ready = is_blank ? std::vector<std::string>() : pieces_.feed(passage);
  if (!is_blank) {
    last_words_ = passage;
    holds_words_ = ready.empty();
  }
  if (ready.empty() && doubt != Doubt::WAIT) {
    ready = pieces_.flush();
    if (doubt == Doubt::DROP) ready.clear();
    holds_words_ = holds_words_ && doubt == Doubt::DROP;
  }
  std::string cleaned;
  for (const std::string& whole : ready) cleaned = add_passage(whole);
  return cleaned;
}

std::string Trail::add_passage(const std::string& passage) {
  last_passage_ = passage;
  // A line break in a string is written out there, so that no mark of code begins a line.
  if (in_json_ && passage.find_first_of("{}\\") != std::string::npos) return "";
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

bool Trail::next_lines() {
  if (!under_way_.empty()) return true;
  if (dropped_ > 0)
    under_way_.push_back("⚠ " + std::to_string(std::exchange(dropped_, 0)) + " lines left out");
  for (; !lines_.empty() && under_way_.size() < LINES_A_POST; lines_.pop_front()) {
    under_way_.push_back(std::move(lines_.front()));
  }
  return !under_way_.empty();
}

void Trail::post_lines() {
  do {
    next_lines();
    const Value reply = deliver("/trail", Map{{"lines", under_way_}});
    under_way_.clear();
    for (const Value& answer : reply.get("answers").list()) pass_on(answer);
  } while (!lines_.empty());
}

void Trail::pass_on(const Value& answer) {
  if (field_text(answer.get("qid")) != asked_ || answer == unfit_answer_) return;
  const std::optional<questions::QuestionView> open = questions::pending(lane_, owner_);
  if (open && needs_proof() && !are_offered(open->questions, answer.get("answers"))) {
    unfit_answer_ = answer;
    return step(
        "⚠ nobody has signed the answer, which may only pick what was offered; the question stays open");
  }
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
