/*
 * Runs an agent program as a child process and turns its output into a queue of events. A thread
 * of its own reads the lines, has the dialect interpret them and fills the queue, which is
 * bounded; callers take events out with a time limit until the output is over and the queue is
 * empty. Messages go the other way as lines on the child's input. One mutex for each process
 * guards the queue and the flags, and it is released before anything is written to the child. When
 * the callers drop their last pointer, the child is ended and the reading thread is let go.
 */
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <set>

#include "tarnvel/base/console.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/harness/dialect.h"

namespace tarnvel::harness {
namespace {

constexpr double WRITE_WAIT_S = 5, STOP_WAIT_S = 5, END_GRACE_S = 3;
constexpr std::size_t ERRORS_KEPT = 2000;
constexpr std::size_t LONGEST_WORDS = 500;  // bytes
constexpr std::size_t EVENTS_QUEUED = 256;
/// A flood is so much output that is unread or means nothing, or so much in all. A single line can hold a few
/// megabytes of pictures.
constexpr std::size_t FLOOD_BYTES = 64 << 20;
constexpr std::uint64_t TOTAL_BYTES = std::uint64_t{1} << 30;

std::mutex tap_mutex;
Tap current_tap;

// Copies the hook under the lock and calls it without, so a hook may itself call `set_tap`, and a
// slow one blocks no other thread here. What it throws does not reach the agent's threads.
template <typename Hook, typename Payload>
void tell_tap(Hook Tap::*member, const Proc& proc, const Payload& payload) {
  std::unique_lock lock(tap_mutex);
  const Hook hook = current_tap.*member;
  lock.unlock();
  try {
    if (hook) hook(proc, payload);
  } catch (const std::exception& error) {
    swallowed("Watching an agent failed", error);
  }
}

bool is_session_id(std::string_view id) {
  // The first character must be a letter or a digit, so "-x" is refused and cannot look like an
  // option among the arguments. The length is 1 to 64.
  static const Pattern pattern(R"([A-Za-z0-9][A-Za-z0-9-]{0,63}\z)");
  return pattern.match_at(id).has_value();
}

}  // namespace

/// Shared by the callers, who hold it through the pointer that `start` gives, and by the threads that serve
/// it.
class Proc : public std::enable_shared_from_this<Proc> {
 public:
  Proc(const Runtime& kind, std::unique_ptr<Dialect> speech, const std::vector<std::string>& argv,
       const RunOptions& options)
      : runtime(kind), dialect(std::move(speech)), child(argv, options) {}

  /// The body of the thread that turns the output into events.
  void pump();
  /// Nobody will ask for events any more.
  void abandon();

  bool write(const std::string& line) {
    // The tap sees only lines that were delivered.
    if (!child.write_line(line, WRITE_WAIT_S)) return false;
    tell_tap(&Tap::input, *this, line);
    return true;
  }

  const Runtime& runtime;
  const std::unique_ptr<Dialect> dialect;
  Child child;
  std::atomic<bool> stopping = false, flooded = false;

  std::mutex mutex;  // of all below
  std::condition_variable changed;
  std::deque<AgentEvent> queue;
  // Ids of requests that the agent took back; `write_stdin` refuses answers to them.
  std::set<std::string> withdrawn;
  // `input_over` says that the caller is done with the input. The input itself stays open while
  // `more_turns` holds.
  bool more_turns = false, input_over = false, output_over = false, abandoned = false;
  std::string words;

 private:
  void read_output();
  /// Keeps what the program says to people, in place of its records.
  void hear(std::string_view line);
  void take(Reading reading);
};

void Proc::pump() {
  try {
    read_output();
  } catch (const std::exception& error) {
    swallowed("An agent's output could not be read", error);
    child.end_tree(END_GRACE_S);
  }
  const std::lock_guard lock(mutex);
  // Set however the reading ended, since `next` and `ended` would otherwise never learn of the
  // end.
  output_over = true;
  changed.notify_all();
}

void Proc::read_output() {
  std::uint64_t total = 0, noise = 0;
  while (auto line = child.read_line()) {
    // The line break counts too, so even empty lines add up to a flood.
    const std::size_t size = line->size() + 1;
    // Must come first: the next step moves the line away.
    hear(*line);
    Reading reading = dialect->read(record_of(std::move(*line)));
    total += size;
    // Only an unbroken run of lines without events is noise; one event sets it back to 0. `total`
    // goes on growing.
    noise = reading.events.empty() ? noise + size : 0;
    take(std::move(reading));
    if (noise > FLOOD_BYTES || total > TOTAL_BYTES || child.flooded()) {
      flooded = true;
      child.end_tree(0);
      return;
    }
  }
  flooded = child.flooded();
  take(dialect->finish());
}

void Proc::hear(std::string_view line) {
  line = trim(line);
  // A sentence, no record and no noise.
  if (line.starts_with('{') || line.size() > LONGEST_WORDS || line.find(' ') == line.npos ||
      !valid_utf8(line))
    return;
  for (std::size_t pos = 0; pos < line.size();) {
    // One control character, such as the start of a colour code, rules out the whole line.
    if (!is_printable(next_char(line, pos))) return;
  }
  const std::lock_guard lock(mutex);
  // A later sentence replaces an earlier one, so the last one stays for `outcome`.
  words = line;
}

void Proc::take(Reading reading) {
  // Written before the lock is taken, because a write can wait for up to WRITE_WAIT_S.
  if (reading.reply) write(json_line(*reading.reply));
  std::unique_lock lock(mutex);
  if (reading.withdrawn) withdrawn.insert(*reading.withdrawn);
  if (reading.more_turns) more_turns = *reading.more_turns;
  // The second half of `close_input`, which leaves the input open while turns are to come. A
  // reading that says nothing about turns has an empty `more_turns`, which does not equal false,
  // and closes nothing.
  const bool is_last_turn = input_over && reading.more_turns == false;
  lock.unlock();
  if (is_last_turn) child.close_input();
  lock.lock();
  for (AgentEvent& event : reading.events) {
    // With 256 events waiting, the reader pauses here until `next` makes room or `abandon` lets it
    // go.
    changed.wait(lock, [this] { return queue.size() < EVENTS_QUEUED || abandoned; });
    if (abandoned) return;
    queue.push_back(std::move(event));
    changed.notify_all();
  }
}

void Proc::abandon() {
  // Ending the child gets the reader out of `read_line`; the flag below gets it out of its wait
  // for room in the queue. It may be in either.
  if (!child.wait(0)) child.end_tree(END_GRACE_S);
  const std::lock_guard lock(mutex);
  abandoned = true;
  changed.notify_all();
}

std::shared_ptr<Proc> start(std::string_view runtime_id, const Launch& launch) {
  const Runtime& runtime = get(runtime_id);
  if (!launch.resume.empty() && !is_session_id(launch.resume)) {
    throw ValueError(literal(launch.resume) + " is no session id");
  }
  std::unique_ptr<Dialect> dialect = dialect_of(runtime);
  std::vector<std::string> argv = dialect->arguments(launch);
  argv.insert(argv.begin(), launch.exe.string());
  RunOptions options;
  options.cwd = launch.cwd;
  options.env = agent_environment(launch);
  // The dialect's variables come last and win over those of the common environment.
  for (const auto& [name, value] : dialect->variables(launch)) (*options.env)[name] = value;
  options.backlog = FLOOD_BYTES;
  options.ends_with_us = true;

  const auto proc = std::make_shared<Proc>(runtime, std::move(dialect), argv, options);
  tell_tap(&Tap::started, *proc, argv);
  start_thread("agent output", [proc] { proc->pump(); });
  // The thread keeps the object alive, so the callers' pointers are counted apart.
  return std::shared_ptr<Proc>(proc.get(),
                               [owner = proc](Proc*) mutable { std::exchange(owner, {})->abandon(); });
}

std::optional<AgentEvent> next(Proc& proc, double wait_s) {
  std::unique_lock lock(proc.mutex);
  proc.changed.wait_for(lock, std::chrono::duration<double>(wait_s),
                        [&] { return !proc.queue.empty() || proc.output_over; });
  // Nothing is returned both after a timeout and at the end of the output; `ended` tells them
  // apart.
  if (proc.queue.empty()) return {};
  AgentEvent event = std::move(proc.queue.front());
  proc.queue.pop_front();
  // Wakes the reader, which may be waiting in `take` for room.
  proc.changed.notify_all();
  lock.unlock();
  tell_tap(&Tap::event, proc, event);
  return event;
}

bool ended(Proc& proc) {
  const std::lock_guard lock(proc.mutex);
  return proc.output_over && proc.queue.empty();
}

bool _alive(Proc& proc) { return !proc.child.wait(0); }

const Runtime& runtime_of(const Proc& proc) { return proc.runtime; }

bool send_text(Proc& proc, std::string_view text) {
  const bool delivered = proc.write(proc.dialect->user_input(text));
  // Such a program reads its input to the end before it begins.
  if (!proc.runtime.takes_remarks) proc.child.close_input();
  return delivered;
}

bool write_stdin(Proc& proc, const Value& message) {
  const Value& answered = message.get("response").get("request_id");
  std::unique_lock lock(proc.mutex);
  if (answered.is_text() && proc.withdrawn.contains(answered.text())) return false;
  lock.unlock();
  return proc.write(json_line(message));
}

void close_input(Proc& proc) {
  std::unique_lock lock(proc.mutex);
  proc.input_over = true;
  // Turns to come can ask questions only while the input is open.
  if (proc.more_turns) return;
  lock.unlock();
  proc.child.close_input();
}

void stop(Proc& proc) {
  // Only the first call does anything. The rest runs in a thread, as a polite stop can take
  // STOP_WAIT_S and more; a dialect without an interrupt message goes straight to `end`.
  if (proc.stopping.exchange(true)) return;
  start_thread("agent stop", [proc = proc.shared_from_this()] {
    if (const std::optional<Value> message = proc->dialect->interrupt()) {
      proc->write(json_line(*message));
      if (proc->child.wait(STOP_WAIT_S)) return;
    }
    end(*proc);
  });
}

void end(Proc& proc) { proc.child.end_tree(END_GRACE_S); }

Outcome outcome(Proc& proc) {
  const std::lock_guard lock(proc.mutex);
  // -1 stands for a child that is still running.
  return {.code = proc.child.wait(0).value_or(-1),
          .errors = std::string(last(decode_lossy(proc.child.error_output()), ERRORS_KEPT)),
          .words = proc.words,
          .flooded = proc.flooded};
}

void set_tap(Tap tap) {
  const std::lock_guard lock(tap_mutex);
  current_tap = std::move(tap);
}

}  // namespace tarnvel::harness
