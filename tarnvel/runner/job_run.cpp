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

constexpr const char* PROCESS_ENDS = "the runner was stopped";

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
  std::string reason() const {
    if (barked_.is_set()) return reason_;
    // Who ends the process stops its agents too, before we may have looked.
    return around_.stop.is_set() ? PROCESS_ENDS : "";
  }

 private:
  void watch() {
    do {
      if (!barked_.is_set() && !(reason_ = find_reason()).empty()) barked_.set();
      // Again and again: a job may start one agent after the other.
      if (barked_.is_set()) jobs::stop_agents();
    } while (!dismissed_.wait(around_.beat));
  }

  std::string find_reason() {
    if (around_.stop.is_set()) return PROCESS_ENDS;
    worked_ += waking_seconds(seen_);
    if (limit_ > 0 && worked_ > limit_) return "stopped after " + short_number(limit_) + " s";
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
  double seen_ = mono_now(), worked_ = 0;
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
    auto ledger = std::make_shared<job_ledger::JobLedger>(_audit_root(), cloud.pairing().key, job.fields,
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
  JobRun(const Cloud& cloud, const Job& job, const Surroundings& around, Outbox& outbox)
      : cloud_(cloud),
        job_(job),
        around_(around),
        outbox_(outbox),
        ledger_(open_ledger(cloud, job, around)) {}

  std::string run() {
    leave_word({"stopped", "the runner ended before the job did"});
    Outcome outcome;
    try {
      outcome = work();
    } catch (const std::exception& error) {
      outcome = {"failed", error.what()};
    }
    trail_.close();
    if (ledger_ && outcome.status == "refused") ledger_->refused(outcome.text);
    if (ledger_)
      ledger_->keep_full(outcome.status == "done" ? field_text(answer_, outcome.text) : outcome.text);
    leave_word(outcome);
    if (outcome.status == "done") spend_proof(cloud_, job_);
    return outcome.status;
  }

 private:
  Outcome work() {
    if (std::string reason = refusal_of(cloud_, job_); !reason.empty()) return {"refused", std::move(reason)};
    if (job_.needs_agent()) return work_on_hub();
    announce();
    return machine_job(job_);
  }

  Outcome work_on_hub() {
    std::optional<Watchdog> watchdog(std::in_place, job_, around_);
    prepare_hub();
    const JobEnvironment environment(job_.params());
    announce();

    std::optional<Outcome> outcome;
    if (watchdog->reason().empty()) outcome = follow(LocalJob(job_, job_.hub_guid(), cloud_.pairing().cloud));
    if (const std::string reason = watchdog->reason(); !reason.empty()) return {"stopped", reason};
    watchdog.reset();

    trail_.close();
    answer_ = trail_.last_passage();
    if (outcome->status == "done" && !in_json_ && !answer_.empty()) outcome->text = answer_;
    jobs::rebuild_wait();
    const std::string label = subject::job_subject(job_.type(), job_.params(), job_.id()).label;
    has_work_ = hub_->finish(collapse(label) + " (cloud job " + job_.name() + ")");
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
    in_json_ = local.answers_in_json();
    if (in_json_) trail_.expect_json();
    const Event never;
    while (true) {
      if (std::optional<Outcome> outcome = local.outcome()) {
        // A system that ends all programs may have told the agent first.
        constexpr double WORD_FROM_SYSTEM = 1;  // seconds
        if (outcome->status == "failed") around_.stop.wait(WORD_FROM_SYSTEM);
        return *outcome;
      }
      // A process that is ending has seconds left, and needs them for the status.
      if (!around_.stop.is_set()) trail_.exchange();
      never.wait(around_.beat);
    }
  }

  void prepare_hub() {
    hub_.emplace(cloud_, job_.hub_guid());
    trail_.set_hub(hub_->path());
    std::vector<std::string> warnings;
    try {
      warnings = hub_->prepare(job_.id());
    } catch (const ProcessError&) {
      trail_.step("⚠", hub_->abandon(cloud_, job_.hub_guid()));
      hub_.emplace(cloud_, job_.hub_guid());
      trail_.set_hub(hub_->path());
      warnings = hub_->prepare(job_.id());
    }
    for (const std::string& warning : warnings) trail_.step("⚠", warning);
  }

  /// A job's error may quote its agent in part or amid other words, where code can no longer be told. Then
  /// the agent's own error stands for it whole, and of an answer that was of no use nothing is quoted.
  std::string cleanable(const Outcome& outcome) const {
    const std::optional<harness::AgentEvent>& result = trail_.last_result();
    if (outcome.status != "failed" || !courier_.forbids_code() || !result) return outcome.text;
    return result->is_error ? field_text(result->text, outcome.text)
                            : outcome.text.substr(0, outcome.text.find(" — "));
  }

  /// What the cloud is to be told, from now on also by the next process.
  void leave_word(const Outcome& outcome) {
    Outbox::Content content = {.cloud = cloud_.pairing().cloud,
                               .job = job_.id(),
                               .record = ledger_ ? ledger_->path() : fs::path(),
                               .reason = outcome.status == "done" ? "" : outcome.text,
                               .clone = has_work_ ? hub_->path() : fs::path(),
                               .cap = courier_.cap(),
                               .forbids_code = courier_.forbids_code(),
                               .posts = trail_.take_rest()};
    content.posts.push_back(
        courier_.seal("/status", courier_.status_body(outcome.status, cleanable(outcome), outcome.result)));
    outbox_.put(std::move(content));
  }

  const Cloud& cloud_;
  Job job_;
  const Surroundings& around_;
  Outbox& outbox_;
  const std::shared_ptr<job_ledger::JobLedger> ledger_;  // null: the job runs without
  Courier courier_{cloud_, job_, ledger_.get()};
  Trail trail_{courier_, ledger_};
  std::optional<WorkingCopy> hub_;
  std::string answer_;  // the agent's, in full
  bool in_json_ = false, has_work_ = false;
};

}  // namespace

std::string carry_out(const Cloud& cloud, const Job& job, const Surroundings& around, Outbox& outbox) {
  return JobRun(cloud, job, around, outbox).run();
}

}  // namespace tarnvel::runner
