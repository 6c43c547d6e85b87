/*
 * Keeps one child process running for each paired account, until it is told to stop. The loop in
 * _supervise_children regularly asks for the wanted accounts, passes them to the supervisor's
 * follow, which marks slots as new or ending, and then calls look, which starts, watches and
 * removes them. One thread per child collects its output, while all decisions and callbacks happen
 * in the loop's own thread. At the end the wanted list becomes empty, and the loop goes on until
 * the last child is gone.
 */
#include <algorithm>
#include <iostream>
#include <list>
#include <memory>
#include <mutex>
#include <utility>

#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/machine.h"

namespace tarnvel::runner {

namespace {

constexpr double GLANCE = 0.1;     // seconds between two looks at the children
constexpr double SPECS_EVERY = 5;  // accounts may also be paired in a terminal

/// A child whose output is read all the time, lest it pile up.
class Process {
 public:
  static std::shared_ptr<Process> start(const std::vector<std::string>& argv) {
    auto process = std::make_shared<Process>(argv);
    // The thread holds its own reference, so the process object outlives its slot until the output
    // has ended.
    start_thread("runner output", [process] {
      while (std::optional<std::string> line = process->child.read_line()) {
        const std::lock_guard lock(process->mutex_);
        process->lines_.push_back(std::move(*line));
      }
      process->silent.set();
    });
    return process;
  }
  explicit Process(const std::vector<std::string>& argv) : child(argv, {}, true) {}

  std::vector<std::string> take_lines() {
    const std::lock_guard lock(mutex_);
    return std::exchange(lines_, {});
  }

  Child child;
  Event silent;  // it has ended, and all its lines are here

 private:
  std::mutex mutex_;
  std::vector<std::string> lines_;
};

// With a process it runs, without one it waits for `start_at`. Once `end_by` is set it is not
// started again, and it goes as soon as it has no process.
struct Slot {
  ChildSpec spec;
  std::shared_ptr<Process> process = {};  // null while it waits for `start_at`
  double start_at = 0, started_at = 0;
  double retry = 0;                   // the last wait after a crash
  std::optional<double> end_by = {};  // set once it was asked to end
  std::string last_line = {};
};

class Supervisor {
 public:
  Supervisor(bool echo, const Note& note, const OnEvent& on_event, Patience patience)
      : echo_(echo), note_(note), on_event_(on_event), patience_(patience) {}
  /// Also when a callback has thrown, no child stays behind.
  ~Supervisor() {
    for (const Slot& slot : slots_) {
      if (slot.process) slot.process->child.end_tree();
    }
  }

  bool empty() const { return slots_.empty(); }

  // Accounts are matched by key alone: a known one keeps the command it was first given.
  void follow(const std::vector<ChildSpec>& specs) {
    for (Slot& slot : slots_) {
      if (slot.end_by || std::ranges::find(specs, slot.spec.key, &ChildSpec::key) != specs.end()) continue;
      // Closing the input is the polite request to end; `watch` uses force after this time.
      slot.end_by = mono_now() + patience_.for_end;
      if (slot.process) slot.process->child.close_input();
    }
    for (const ChildSpec& spec : specs) {
      const auto same = [&](const Slot& slot) { return slot.spec.key == spec.key; };
      // A slot that is still ending also counts, so an account that comes back waits for its old
      // child to go and is added by a later call. Two children never share a key.
      if (std::ranges::none_of(slots_, same)) slots_.push_back({.spec = spec});
    }
  }

  void look() {
    for (Slot& slot : slots_) {
      if (slot.process) watch(slot);
      // Not an else: a child that has just ended for an update starts again in this same pass.
      if (!slot.process && !slot.end_by && mono_now() >= slot.start_at) start(slot);
    }
    slots_.remove_if([](const Slot& slot) { return slot.end_by && !slot.process; });
  }

 private:
  void tell(const std::string& kind, const Slot& slot, const std::string& detail,
            const std::string& line) const {
    note_(line);
    if (on_event_) on_event_(kind, slot.spec.key, detail);
  }

  // A program that cannot be started is treated as a crash, with the same growing waits.
  void start(Slot& slot) const {
    slot.started_at = mono_now();
    slot.last_line.clear();
    try {
      slot.process = Process::start(slot.spec.argv);
    } catch (const OsError& error) {
      return crashed(slot, error.message());
    }
    const std::string pid = "pid " + std::to_string(slot.process->child.pid());
    tell("started", slot, pid, "▶ the runner for " + slot.spec.key + " started (" + pid + ")");
  }

  void watch(Slot& slot) const {
    const bool overdue = slot.end_by && mono_now() >= *slot.end_by;
    if (overdue) slot.process->child.end_tree(0);
    // Asked before the lines are taken: once `silent` is set all lines are there, so the last ones
    // cannot be missed.
    const bool ended = overdue || slot.process->silent.is_set();
    for (const std::string& line : slot.process->take_lines()) {
      slot.last_line = line;
      if (echo_) note_(line);
    }
    if (!ended) return;

    // The slot is emptied before any callback hears of the end; -1 stands in when no exit code is
    // at hand.
    const int code = std::exchange(slot.process, nullptr)->child.wait(0).value_or(-1);
    const std::string detail = "exit code " + std::to_string(code), who = "the runner for " + slot.spec.key;
    // Comes first, since a child that was asked to end has stopped, whatever its exit code.
    if (slot.end_by) {
      tell("stopped", slot, detail, "■ " + who + " stopped");
    } else if (code == EXIT_UPDATED) {
      slot.retry = 0;
      tell("restart", slot, detail, "⬆ " + who + " starts again as the updated engine");
    } else {
      crashed(slot, detail);
    }
  }

  void crashed(Slot& slot, const std::string& detail) const {
    const bool ran_well = mono_now() - slot.started_at > patience_.last_retry;
    // Doubles the wait within its bounds: with a first of 1 and a last of 60 it gives 1, 2, 4 and
    // so on up to 60. A run longer than the last wait starts over at the first.
    slot.retry = std::clamp(ran_well ? 0 : 2 * slot.retry, patience_.first_retry, patience_.last_retry);
    slot.start_at = mono_now() + slot.retry;
    // With echo on, the child's last words have already been noted.
    const std::string said = echo_ || slot.last_line.empty() ? "" : " (" + slot.last_line + ")";
    tell("crash", slot, detail,
         "✘ the runner for " + slot.spec.key + " ended — " + detail + said + "; again in " +
             short_number(slot.retry) + " s");
  }

  const bool echo_;
  // References, not copies: both callbacks must outlive the supervisor.
  const Note& note_;
  const OnEvent& on_event_;
  const Patience patience_;
  std::list<Slot> slots_;
};

/// True when it is set, or Ctrl-C comes, within a glance.
bool comes(const Event& event) {
  try {
    return event.wait(GLANCE);
  } catch (const Interrupt&) {
    return true;
  }
}

}  // namespace

// Asked once and then kept, so the path stays the same even if the file is moved later.
const fs::path& this_program() {
  static const fs::path program = own_program();
  return program;
}

namespace {

/// Where folders cannot be exchanged at once, an update that is killed leaves the program beside its place.
void restore_program() {
  // Two levels up: for /opt/x/bin/program this is /opt/x, and its leftover is /opt/x.old.
  const fs::path root = this_program().parent_path().parent_path();
  if (is_dir(root)) return;
  try {
    // No waiting: a running update holds this lock, and its folders must not be moved under it.
    const FileLock no_update_runs(logon_service::runner_dir() / "update.lock", 0);
    rename_entry(fs::path(root) += ".old", root);
  } catch (const OsError&) {
    // One is at work.
  }
}

}  // namespace

std::vector<ChildSpec> _child_specs(const std::vector<Pairing>& pairings, bool quiet) {
  // Comes first because the children are started from that path.
  restore_program();
  const std::string program = this_program().string();
  if (pairings.empty() && !quiet)
    std::cout << "· no account is paired yet — see `dovrask help runner connect`" << std::endl;
  std::vector<ChildSpec> specs;
  for (const Pairing& pairing : pairings) {
    specs.push_back(
        {pairing.key,
         {program, "-m", "tarnvel", "runner", "start", "--account", pairing.key, "--supervised"}});
  }
  return specs;
}

void _supervise_children(const std::function<std::vector<ChildSpec>()>& specs, const Event& stop, bool echo,
                         const Note& note, const OnEvent& on_event, Event* rescan, Patience patience) {
  Supervisor supervisor(echo, note, on_event, patience);
  std::optional<double> asked_at;
  std::string problem;
  for (bool stopped = stop.is_set(); !stopped; stopped = comes(stop)) {
    if (!asked_at || (rescan && rescan->is_set()) || mono_now() - *asked_at > SPECS_EVERY) {
      // Cleared before the list is read, so a request that comes in meanwhile leads to another
      // look.
      if (rescan) rescan->clear();
      asked_at = mono_now();
      try {
        supervisor.follow(specs());
        problem.clear();
      } catch (const Error& error) {
        // The same problem is noted once, not at every try; a success in between lets it be told
        // again. The children run on meanwhile.
        if (std::exchange(problem, error.message()) != error.message()) note("✘ " + problem);
      }
    }
    supervisor.look();
  }

  supervisor.follow({});
  // Ctrl-C only cuts a glance short here; the children still get their time to end.
  for (const Event never; supervisor.look(), !supervisor.empty();) comes(never);
}

}  // namespace tarnvel::runner
