/*
 * Keeps the questions that agents ask during their runs, filed by lane and owner, and carries the
 * answer or a denial back to the agent. `open` files a record, starts its timer and holds the
 * run's clock; `answer`, the timer or `expire` then writes to the process, and `_close` releases
 * the clock. Whoever takes LOCK first and finds the record OPEN wins, and later answers learn from
 * `judge` why they are refused. `answer_late` can still settle an expired question, but sends
 * nothing itself. `forget` cuts a record from its run and leaves it filed.
 */
#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

#include "tarnvel/base/console.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/web/api/questions.h"

namespace tarnvel::questions {
namespace {

constexpr const char* UNREACHED = "the run is finishing — the answer could not reach the agent";

// OPEN leads to each of the others, and EXPIRED only on to ANSWERED, through `answer_late`.
// ANSWERED and CLOSED are final.
enum class Status { OPEN, ANSWERED, EXPIRED, CLOSED };

struct QuestionRecord {
  std::string id;
  List questions;
  Time asked_at;
  double wait_s;
  std::string preface;
  Status status = Status::OPEN;
  std::string answered_by = {};

  /// What ties it to its run, until `forget`. A callback may call `forget`: copy before calling one.
  struct Run {
    std::shared_ptr<harness::Proc> proc = {};
    std::shared_ptr<Clock> clock = {};
    OnEvent on_event = {};
    decltype(OpenOptions::on_close) on_close = {};
    std::unique_ptr<Timer> timer = {};
  } run = {};
};

/// In the order in which they were asked. Of several with one id the last counts; the others are kept for the
/// cap alone.
using Records = std::vector<std::shared_ptr<QuestionRecord>>;

// Guards OWNERS and the records in it. Recursive, because `_emit` calls back while it is held and
// the callback may enter `forget` on the same thread, where a plain mutex would lock up.
std::recursive_mutex LOCK;
std::map<std::pair<std::string, std::string>, Records> OWNERS;

/// A copy, since a callback may add to them.
Records records_of(const std::string& lane, const std::string& owner_id) {
  const auto found = OWNERS.find({lane, owner_id});
  return found == OWNERS.end() ? Records() : found->second;
}

std::shared_ptr<QuestionRecord> find(const Records& records, const std::string& qid) {
  const auto found =
      std::find_if(records.rbegin(), records.rend(), [&](auto& each) { return each->id == qid; });
  return found == records.rend() ? nullptr : *found;
}

/// Takes the callback by value, so that it outlives a `forget` of its own.
template <typename Callback, typename... Arguments>
void call(Callback callback, const Arguments&... arguments) {
  // A callback's exception ends here; otherwise it would leave `answer` or `expire_record` before
  // the agent is told and the record closed.
  try {
    if (callback) callback(arguments...);
  } catch (const std::exception& error) {
    swallowed("Telling of an agent's question failed", error);
  }
}

void _emit(const OnEvent& on_event, const std::string& kind, const std::string& text, const Map& fields) {
  call(on_event, kind, text, fields);
}

bool tell(const std::shared_ptr<harness::Proc>& proc, const Value& message) {
  return proc && harness::write_stdin(*proc, message);
}

List _questions_of(const harness::AgentEvent& event) {
  List questions = event.input.get("questions").list();
  std::erase_if(questions, [](const Value& question) { return !question.is_map(); });
  return questions;
}

QuestionView _served(const QuestionRecord& record) {
  // The deadline is computed with the fraction of the wait, but the view's `wait_s` is cut to
  // whole seconds: 599.9 is served as 599.
  const auto wait = std::chrono::duration_cast<Time::duration>(std::chrono::duration<double>(record.wait_s));
  return {.id = record.id,
          .questions = record.questions,
          .asked_at = utc_seconds(record.asked_at),
          .deadline = utc_seconds(record.asked_at + wait),
          .wait_s = static_cast<std::int64_t>(record.wait_s),
          .preface = record.preface,
          .expired = record.status == Status::EXPIRED};
}

/// True when it was open.
bool _close(QuestionRecord& record, Status status) {
  // Lets only the first call through, so that the clock gets one `release` for its `hold` and the
  // first outcome stands.
  if (record.status != Status::OPEN) return false;
  record.status = status;
  // The timer's own work may be what brings us here, or may be waiting for LOCK on another thread,
  // so destroying a Timer must not wait for its work to end.
  record.run.timer.reset();
  if (const auto clock = record.run.clock) clock->release();
  return true;
}

/// The answers in their normal form when the record has the `wanted` status and they fit it; else why not.
Answered judge(const QuestionRecord* record, Status wanted, const Value& answers) {
  const auto conflict = [](std::string why) { return Answered{.status = 409, .why = std::move(why)}; };
  if (!record) return {.status = 404, .why = "no such question on this run"};
  if (record->status == wanted) return validate(record->questions, answers);
  switch (record->status) {
    case Status::OPEN:
      return conflict("the question is still open — answer it in place");
    case Status::ANSWERED:
      return conflict("the question was already answered by " + field_text(record->answered_by, "someone"));
    case Status::EXPIRED:
      return conflict("the question expired — nobody answered in time; the agent wrote it down");
    default:
      return conflict("the run has ended");
  }
}

bool expire_record(QuestionRecord& record) {
  std::unique_lock lock(LOCK);
  if (record.status != Status::OPEN) return false;
  // Copied because the event callback may call `forget`, which empties `run`; the agent is still
  // told and `on_close` still called.
  const auto proc = record.run.proc;
  const auto on_close = record.run.on_close;
  const std::string wait = _fmt_wait(record.wait_s);
  _emit(record.run.on_event, "expired",
        "⏳ no answer within " + wait + " — the agent writes the question down and ends its turn",
        {{"id", record.id}});
  tell(proc, harness::deny_message(record.id, fill(EXPIRED, {{"wait", wait}})));
  _close(record, Status::EXPIRED);
  lock.unlock();
  call(on_close, record.id, std::string("expired"));
  return true;
}

/// Of the records with this status the one that no other is `before`; the first of equals.
template <typename Before>
std::optional<QuestionView> choose(const std::string& lane, const std::string& owner_id, Status status,
                                   Before before) {
  const std::lock_guard lock(LOCK);
  const Records records = records_of(lane, owner_id);
  const QuestionRecord* chosen = nullptr;
  for (const auto& record : records) {
    // An older record with the same id can no longer be reached by that id, so offering it would
    // lead the answer to the newer one.
    if (record->status != status || find(records, record->id) != record) continue;
    if (!chosen || before(record->asked_at, chosen->asked_at)) chosen = record.get();
  }
  return chosen ? std::optional(_served(*chosen)) : std::nullopt;
}

}  // namespace

Value QuestionView::to_json() const {
  Map json = {{"id", id},
              {"questions", questions},
              {"asked_at", asked_at},
              {"deadline", deadline},
              {"wait_s", wait_s}};
  if (!preface.empty()) json.set("preface", preface);
  if (expired) json.set("expired", true);
  return json;
}

std::optional<QuestionView> open(const std::string& lane, const std::string& owner_id,
                                 std::shared_ptr<harness::Proc> proc, const harness::AgentEvent& event,
                                 OpenOptions options) {
  std::unique_lock lock(LOCK);
  Records& records = OWNERS[{lane, owner_id}];
  // Counts the process's questions in any status, so answered and expired ones use up the cap too.
  // Those that `forget` has cut loose do not count, and without a process there is no cap.
  const auto asked = static_cast<std::size_t>(
      std::ranges::count_if(records, [&](const auto& record) { return proc && record->run.proc == proc; }));
  if (asked >= QUESTION_MAX_PER_RUN) {
    tell(proc, harness::deny_message(event.request_id, fill(OVER_CAP, {{"n", std::to_string(asked)}})));
    return {};
  }

  const auto record = std::make_shared<QuestionRecord>(
      QuestionRecord{.id = event.request_id,
                     .questions = _questions_of(event),
                     .asked_at = wall_now(),
                     .wait_s = options.wait_s,
                     .preface = std::string(first(trim(options.preface), PREFACE_MAX))});
  // The timer comes first, as it may fail to start; its work waits for the lock.
  record->run = {.proc = std::move(proc),
                 .clock = options.clock,
                 .on_event = options.on_event,
                 .on_close = std::move(options.on_close),
                 .timer = std::make_unique<Timer>(options.wait_s, [record] { expire_record(*record); })};
  // Looked up before the push, since afterwards the same id would find the new record itself.
  const auto namesake = find(records, record->id);
  records.push_back(record);
  // Held before the namesake releases its own hold, so that a clock shared by both is not let go
  // in between.
  if (options.clock) options.clock->hold();
  if (namesake) _close(*namesake, Status::CLOSED);

  const QuestionView view = _served(*record);
  Map fields = {{"id", view.id}, {"questions", view.questions}};
  if (!view.preface.empty()) fields.set("preface", view.preface);
  // Sent under the lock, so this event precedes "answer" and "expired" even when the wait is so
  // short that the timer has already fired.
  _emit(options.on_event, "question", question_line(view.questions), fields);
  lock.unlock();
  // Other threads can reach the record by now: it may be answered or expired before `on_open`
  // runs.
  call(options.on_open, view);
  return view;
}

Answered answer(const std::string& lane, const std::string& owner_id, const std::string& qid,
                const Value& answers, const std::string& author) {
  const std::lock_guard lock(LOCK);
  const auto record = find(records_of(lane, owner_id), qid);
  const Answered judged = judge(record.get(), Status::OPEN, answers);
  // An answer that does not fit changes nothing; an open question stays open for another try until
  // its timer ends.
  if (!judged.accepted()) return judged;

  const auto proc = record->run.proc;
  if (proc && harness::_alive(*proc)) {
    _emit(record->run.on_event, "answer",
          "💬 answered by " + author + ": " + answers_line(record->questions, *judged.norm),
          {{"id", qid}, {"author", author}});
    if (tell(proc, harness::answer_message(qid, record->questions, *judged.norm))) {
      record->answered_by = author;
      // If the event callback forgot the run, the record is CLOSED by now and stays so, although
      // the answer arrived and is reported as accepted.
      _close(*record, Status::ANSWERED);
      return judged;
    }
    _emit(record->run.on_event, "unreached", std::string("⚠ ") + UNREACHED, {{"id", qid}});
  }
  // Final also when the process lives but its input cannot be written to; `answer_late` then
  // refuses as well.
  _close(*record, Status::CLOSED);
  return {.status = 409, .why = UNREACHED};
}

bool expire(const std::string& lane, const std::string& owner_id, const std::string& qid) {
  std::unique_lock lock(LOCK);
  const auto record = find(records_of(lane, owner_id), qid);
  // Released first, as otherwise this additional hold on the recursive lock would still cover
  // `on_close`.
  lock.unlock();
  return record && expire_record(*record);
}

bool deny_permission(harness::Proc& proc, const harness::AgentEvent& event, const OnEvent& on_event) {
  const std::string tool = field_text(event.tool, "tool");
  _emit(on_event, "permission", "⚠ " + tool + " refused — this run passes only questions to a person",
        {{"tool", tool}});
  return harness::write_stdin(proc,
                              harness::deny_message(event.request_id, fill(PERMISSION, {{"tool", tool}})));
}

std::size_t forget(const std::string& lane, const std::string& owner_id, const harness::Proc* proc) {
  const std::lock_guard lock(LOCK);
  std::size_t closed = 0;
  for (const auto& record : records_of(lane, owner_id)) {
    if (proc && record->run.proc.get() != proc) continue;
    if (_close(*record, Status::CLOSED)) ++closed;
    // An EXPIRED record keeps its status, so it can still be answered late; without its process it
    // no longer counts toward the cap.
    record->run = {};
  }
  return closed;
}

std::optional<QuestionView> pending(const std::string& lane, const std::string& owner_id) {
  return choose(lane, owner_id, Status::OPEN, std::less());
}

std::optional<QuestionView> expired_record(const std::string& lane, const std::string& owner_id,
                                           const std::string& qid) {
  const std::lock_guard lock(LOCK);
  const auto record = find(records_of(lane, owner_id), qid);
  return record && record->status == Status::EXPIRED ? std::optional(_served(*record)) : std::nullopt;
}

// Serves the newest expired question, whereas `pending` serves the oldest open one.
std::optional<QuestionView> expired_pending(const std::string& lane, const std::string& owner_id) {
  return choose(lane, owner_id, Status::EXPIRED, std::greater());
}

Answered answer_late(const std::string& lane, const std::string& owner_id, const std::string& qid,
                     const Value& answers, const std::string& author) {
  const std::lock_guard lock(LOCK);
  const auto record = find(records_of(lane, owner_id), qid);
  const Answered judged = judge(record.get(), Status::EXPIRED, answers);
  if (judged.accepted()) {
    record->answered_by = author;
    // Set directly, since `_close` acts on OPEN records alone; the timer and the clock were let go
    // at the expiry.
    record->status = Status::ANSWERED;
  }
  return judged;
}

}  // namespace tarnvel::questions
