#include "tarnvel/runner/job_run.h"

#include <algorithm>
#include <thread>

#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/subject.h"
#include "tarnvel/runner/admission.h"
#include "tarnvel/runner/local_job.h"
#include "tarnvel/runner/trail.h"
#include "tarnvel/runner/working_copy.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::runner {

namespace {

/// Stops the job's agents when it is killed, its time is over or the process ends. On a thread of its own,
/// since the job's may be waiting for the cloud.
class Watchdog {
 public:
  Watchdog(const Job& job, const Surroundings& around)
      : id_(job.id()),
        limit_(parse_finite(text_form(job.params().get("max_seconds"))).value_or(0)),
        around_(around) {}
  ~Watchdog() {
    dismissed_.set();
    thread_.join();
  }

  /// Why the job is stopped; "" while it may go on.
  std::string reason() const { return barked_.is_set() ? reason_ : ""; }

 private:
  void watch() {
    do {
      if (!barked_.is_set() && !(reason_ = find_reason()).empty()) barked_.set();
      // Again and again: a job may start one agent after the other.
      if (barked_.is_set()) jobs::stop_agents();
    } while (!dismissed_.wait(around_.beat));
  }

  std::string find_reason() const {
    if (around_.stop.is_set()) return "the runner was stopped";
    if (limit_ > 0 && mono_now() - started_ > limit_) return "stopped after " + short_number(limit_) + " s";
    return takes_kill_flag() ? "stopped on the runner's machine" : "";
  }

  bool takes_kill_flag() const {
    const std::optional<fs::file_time_type> raised = write_time(flag_);
    if (!raised || *raised < started_on_disk_) return false;
    try {
      const std::string named = read_bytes(flag_);
      if (!trim(named).empty() && trim(named) != trim(id_)) return false;
    } catch (const OsError&) {
      return false;  // another account's runner was first
    }
    remove_tree(flag_);
    return true;
  }

  const std::string id_;
  const double limit_;
  const Surroundings& around_;
  const fs::path flag_ = _kill_flag();
  const double started_ = mono_now();
  const fs::file_time_type started_on_disk_ = fs::file_time_type::clock::now();
  std::string reason_;  // no longer written once `barked_` is set
  Event barked_, dismissed_;
  std::thread thread_{[this] { watch(); }};
};

/// Who acts and what may be quoted, for this job's agents and the commands that they run.
class JobEnvironment {
 public:
  explicit JobEnvironment(const Value& params) {
    const std::string teammate = collapse(field_text(params.get("teammate_handle")));
    if (!teammate.empty()) set("TARNVEL_ACTOR", teammate);
    if (truthy(params.get("no_code_quotes"))) set("TARNVEL_NO_CODE_QUOTES", "1");
  }
  ~JobEnvironment() {
    jobs::stop_agents();  // one still runs when the job is given up
    jobs::rebuild_wait();
    for (const auto& [name, value] : before_)
      set_env(name, value.empty() ? std::nullopt : std::optional(value));
  }
  JobEnvironment(const JobEnvironment&) = delete;
  JobEnvironment& operator=(const JobEnvironment&) = delete;

 private:
  void set(const std::string& name, const std::string& value) {
    before_[name] = env(name);
    set_env(name, value);
  }

  Environment before_;
};

std::shared_ptr<job_ledger::JobLedger> open_ledger(const Cloud& cloud, const Job& job,
                                                   const Surroundings& around) {
  const harness::Choice choice = harness::split_picker(field_text(job.params().get("model")));
  const std::string usual = job.needs_agent() ? harness::get(harness::DEFAULT_ID).engine : "";
  const std::string engine = field_text(job.params().get("engine"), field_text(choice.engine, usual));
  try {
    auto ledger = std::make_shared<job_ledger::JobLedger>(_audit_root(), cloud.pairing().org, job.fields,
                                                          engine, choice.model);
    around.on_audit("");
    return ledger;
  } catch (const OsError& error) {
    around.on_audit("job " + job.name() + " is not in the ledger: " + error.message());
    return nullptr;
  }
}

class JobRun {
 public:
  JobRun(const Cloud& cloud, const Job& job, const Surroundings& around)
      : cloud_(cloud), job_(job), around_(around), ledger_(open_ledger(cloud, job, around)) {}

  JobEnd run() {
    Outcome outcome;
    try {
      outcome = work();
    } catch (const std::exception& error) {
      outcome = {"failed", error.what()};
    }
    trail_.close();
    if (ledger_ && outcome.status == "refused") ledger_->refused(outcome.text);
    if (ledger_) ledger_->keep_full(outcome.text);

    const JobEnd end = {outcome.status, report(outcome)};
    if (ledger_) {
      const std::string why = outcome.status == "done" ? "" : outcome.text;
      ledger_->finish(end.status,
                      end.undelivered.empty() ? why : "the cloud was not told: " + end.undelivered);
      job_ledger::enforce_cap(_audit_root(), machine_settings().get("ledger_max_mb"));
    }
    return end;
  }

 private:
  Outcome work() {
    if (std::string reason = refusal_of(job_); !reason.empty()) return {"refused", std::move(reason)};
    if (job_.needs_agent()) return work_on_hub();
    announce();
    return machine_job(job_);
  }

  Outcome work_on_hub() {
    std::optional<Watchdog> watchdog(std::in_place, job_, around_);
    WorkingCopy hub(cloud_, job_.hub_guid());
    trail_.set_hub(hub.path());
    if (const std::string warning = hub.pull(); !warning.empty()) trail_.step("⚠", warning);
    const JobEnvironment environment(job_.params());
    announce();

    std::optional<Outcome> outcome;
    if (watchdog->reason().empty()) outcome = follow(LocalJob(job_, hub.listed_as()));
    if (!watchdog->reason().empty()) return {"stopped", watchdog->reason()};
    watchdog.reset();

    trail_.close();
    if (outcome->status == "done" && !trail_.last_passage().empty()) outcome->text = trail_.last_passage();
    share(hub);
    return *outcome;
  }

  void announce() {
    try {
      courier_.post("/status", courier_.status_body("running"));
    } catch (const CloudError&) {
      // The work is still wanted, and its outcome is posted with more patience.
    }
  }

  Outcome follow(LocalJob local) {
    trail_.follow_questions(local.lane(), local.owner());
    const Event never;
    while (true) {
      if (std::optional<Outcome> outcome = local.outcome()) return *outcome;
      // A process that is ending has seconds left, and needs them for the status.
      if (!around_.stop.is_set()) trail_.exchange();
      never.wait(around_.beat);
    }
  }

  void share(const WorkingCopy& hub) {
    jobs::rebuild_wait();
    const std::string label = subject::job_subject(job_.type(), job_.params(), job_.id()).label;
    const WorkingCopy::Pushed pushed = hub.push(collapse(label) + " (cloud job " + job_.name() + ")");
    if (!pushed.problem.empty()) {
      trail_.step("⚠ the hub's changes are not pushed:", pushed.problem);
    } else if (pushed.anything) {
      trail_.step("✔ the hub's changes are pushed");
    }
  }

  /// A job's error may quote its agent in part or amid other words, where code can no longer be told. Then
  /// the agent's own error stands for it whole, and of an answer that was of no use nothing is quoted.
  std::string cleanable(const Outcome& outcome) const {
    const std::optional<harness::AgentEvent>& result = trail_.last_result();
    if (outcome.status != "failed" || !courier_.forbids_code() || !result) return outcome.text;
    return result->is_error ? field_text(result->text, outcome.text)
                            : outcome.text.substr(0, outcome.text.find(" — "));
  }

  /// Posts the rest of the trail, then the outcome; why the cloud did not take that, or "".
  std::string report(const Outcome& outcome) {
    constexpr int TRIES = 10, TRIES_FOR_TRAIL = 5;
    constexpr double LONGEST_WAIT = 60;  // beats
    const Value body = courier_.status_body(outcome.status, cleanable(outcome), outcome.result);
    double wait = 1;
    for (int tried = 1;; ++tried, wait = std::min(2 * wait, LONGEST_WAIT)) {
      const bool is_last = tried == TRIES || around_.stop.is_set();
      try {
        if (trail_.exchange() || tried >= TRIES_FOR_TRAIL || is_last) {
          courier_.post("/status", body);
          return "";
        }
      } catch (const CloudError& error) {
        if (is_last || !error.may_pass()) return error.message();
      }
      around_.stop.wait(wait * around_.beat);
    }
  }

  const Cloud& cloud_;
  const Job& job_;
  const Surroundings& around_;
  const std::shared_ptr<job_ledger::JobLedger> ledger_;  // null: the job runs without
  Courier courier_{cloud_, job_, ledger_.get()};
  Trail trail_{courier_, ledger_};
};

}  // namespace

JobEnd carry_out(const Cloud& cloud, const Job& job, const Surroundings& around) {
  return JobRun(cloud, job, around).run();
}

}  // namespace tarnvel::runner
