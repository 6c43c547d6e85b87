#include <algorithm>
#include <atomic>
#include <cstdio>
#include <iostream>
#include <memory>
#include <utility>

#include "tarnvel/base/about.h"
#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/subject.h"
#include "tarnvel/door_rules.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/runner.h"
#include "tarnvel/runner/job_run.h"
#include "tarnvel/runner/updates.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::runner {

namespace {

constexpr double USUAL_POLL = 5;  // seconds
constexpr int LONGEST_WAIT = 12;  // polls, after errors
constexpr double UPDATE_EVERY = 3600;
/// For a job to end and say so; the supervisor kills the process after 10 s.
constexpr double LAST_WORDS = 8;

void say(std::string_view key, std::string_view text) {
  std::cout << log_line(key, text) + "\n" << std::flush;
}

bool has_agent() {
  return std::ranges::any_of(harness::runtimes(),
                             [](const harness::Runtime& runtime) { return !runtime.resolve_exe().empty(); });
}

Allow wanted_work(bool with_agent) {
  const Allow allow = machine_allow();
  Allow wanted = {allow.hubs, {}};
  for (const std::string_view type : JOB_TYPES) {
    if (allow.has_type(type) && (with_agent || !contains(door_rules::AGENT_TYPES, type)))
      wanted.types.emplace_back(type);
  }
  return wanted;
}

/// Asks one account's cloud for jobs and carries them out, one at a time. Neither its log nor its state,
/// which a report takes to the cloud, may hold what an agent was told or said.
class Service {
 public:
  Service(std::string key, bool supervised) : key_(std::move(key)), supervised_(supervised), outbox_(key_) {}

  Event stop;

  /// Until `stop` is set, the engine is replaced or the account removed; the exit code.
  int run() {
    for (double wait = 0; !stop.wait(wait);) {
      if (is_replaced()) {
        say(key_, "⬆ the engine is now " + installation_.version() + " — ending, to be started again");
        return EXIT_UPDATED;
      }
      wait = poll_;
      try {
        const std::optional<Pairing> pairing = find_pairing(key_);
        if (!pairing || pairing->key != key_) {
          remove_tree(state_file(key_));
          // A supervisor would take an end that it has not asked for as a crash.
          if (!supervised_) return 0;
        } else if (is_due(*pairing)) {
          if (turn(Cloud(*pairing))) wait = 0;
          patience_ = 0;
        }
      } catch (const CloudError& error) {
        refused(error);
      } catch (const std::exception& error) {
        failed("idle", error.what());
      }
    }
    return 0;
  }

 private:
  bool is_replaced() const {
    const std::string version = is_archive_ ? installation_.version() : "";
    return !version.empty() && version != started_as_;
  }

  /// After errors some polls are let pass, unless the machine was paired again meanwhile.
  bool is_due(const Pairing& pairing) {
    if (std::exchange(token_, pairing.token) != pairing.token) polls_to_wait_ = 0;
    polls_to_wait_ = std::max(polls_to_wait_ - 1, 0);
    return polls_to_wait_ == 0;
  }

  /// True when there may be more to do at once.
  bool turn(const Cloud& cloud) {
    state_["cloud"] = cloud.pairing().cloud;
    state_["runner"] = cloud.pairing().runner;
    settle(cloud);
    for (const Delivery& late : outbox_.deliver_late_work()) {
      for (const std::string& note : late.notes) say(key_, "· " + note);
      if (late.problem.empty()) say(key_, "✔ nothing waits for the hub any more");
      if (!late.problem.empty()) note_error("late work has not reached the hub: " + late.problem);
    }
    if (tarnvel::exists(_paused_flag())) {
      show("paused");
      return false;
    }
    const bool with_agent = has_agent();
    Cloud::Claimed claimed;
    try {
      claimed = cloud.claim(wanted_work(with_agent));
    } catch (const CloudError& error) {
      // An engine that is too old for its cloud gets no other way out.
      if (error.status() == 426 && updates(cloud)) return true;
      throw;
    }
    state_["cloud_limit"] = claimed.summary_chars;
    if (const std::string failure = std::exchange(failure_, ""); !failure.empty()) {
      if (state_["last_error"].text() == failure) state_["last_error"] = "";
      say(key_, "✔ in touch with " + cloud.pairing().label() + " again");
    }
    if (claimed.job) {
      work(cloud, *claimed.job);
      // A cloud that hands the same job over again and again must not make us spin.
      return std::exchange(last_job_, claimed.job->id()) != claimed.job->id();
    }
    if (updates(cloud)) return true;
    show(with_agent ? "idle" : "needs-agent-update");
    return false;
  }

  void work(const Cloud& cloud, const Job& job) {
    constexpr std::size_t LONGEST_LABEL = 120;
    const std::string label(
        first(subject::job_subject(job.type(), job.params(), job.id()).label, LONGEST_LABEL));
    const std::string hub = field_text(job.fields.get("hub_name"), job.hub_guid());
    say(key_, "▶ job " + job.name() + " — " + label);
    state_["last_error"] = "";
    const auto on_audit = [&](const std::string& note) {
      if (!note.empty()) say(key_, "⚠ " + note);
      state_["audit_note"] = note;
      show("busy", Map{{"id", job.id()}, {"type", job.type()}, {"label", label}, {"hub", hub}});
    };
    const std::string status = carry_out(cloud, job, {stop, std::min(poll_, 1.0), on_audit}, outbox_);
    say(key_, status == "done" ? "✔ job " + job.name() + " done"
                               : "✘ job " + job.name() + " " + status + " — `dovrask runner ledger " +
                                     job.name() + "` tells why");
    settle(cloud);
    show("idle");
  }

  /// Tells the cloud how the last job ended, before it is asked for another.
  void settle(const Cloud& cloud) {
    if (outbox_.empty()) return;
    const std::string job = collapse(first(outbox_.job(), 8)), refusal = outbox_.send(cloud);
    if (!refusal.empty()) note_error("the outcome of job " + job + " was not delivered: " + refusal);
  }

  /// True when a newer engine was installed.
  bool updates(const Cloud& cloud) {
    if (!is_archive_ || mono_now() < next_update_) return false;
    const std::vector<Pairing> pairings = read_pairings();
    if (pairings.empty() || pairings.front().key != key_) return false;
    next_update_ = mono_now() + UPDATE_EVERY;
    try {
      const std::optional<Release> release = installation_.newer_release(cloud);
      state_["update"] = release ? Value(Map{{"version", release->version}}) : Value();
      if (!release || update_policy() != "automatic") return false;
      show("updating");
      installation_.install(cloud, *release);
      return true;
    } catch (const Error& error) {
      note_error("no update: " + error.message());
      return false;
    }
  }

  void refused(const CloudError& error) {
    const std::string said = " (" + error.message() + ")";
    if (error.status() == 401 || error.status() == 403) {
      return failed("needs-repair", "the cloud no longer accepts this machine" + said + " — pair it again");
    }
    if (error.status() == 426) return failed("needs-update", "the cloud needs a newer engine" + said);
    failed("idle", error.status() == 0 ? error.message() : "the cloud hands out no work" + said);
  }

  void failed(std::string_view state, const std::string& why) {
    failure_ = why;
    note_error(why);
    show(state);
    polls_to_wait_ = patience_ = std::clamp(2 * patience_, 1, LONGEST_WAIT);
  }

  void note_error(const std::string& text) {
    if (std::exchange(state_["last_error"], text).text() != text) say(key_, "✘ " + text);
  }

  void show(std::string_view state, const Value& job = {}) {
    const bool is_new = std::exchange(state_["state"], state).text() != state;
    if (is_new && state == "paused") say(key_, "⏸ paused");
    if (is_new && state == "needs-agent-update")
      say(key_, "⚠ no agent program was found — asking for no jobs that need one");
    state_["job"] = job;
    state_["at"] = utc_seconds(wall_now());
    try {
      write_private(state_file(key_), json_pretty(state_) + "\n");
    } catch (const OsError& error) {
      swallowed("runner state", error);
    }
  }

  const std::string key_;
  const bool supervised_;
  const double poll_ =
      std::clamp(parse_finite(env("TARNVEL_RUNNER_POLL")).value_or(USUAL_POLL), 0.01, 3600.0);
  const Installation installation_;
  const bool is_archive_ = package_info().kind == "archive";
  const std::string started_as_ = package_info().version;

  Map state_ = {{"org", key_},       {"cloud", ""},
                {"runner", ""},      {"live", true},
                {"state", ""},       {"pid", own_pid()},
                {"at", ""},          {"job", nullptr},
                {"last_error", ""},  {"engine", ENGINE_VERSION},
                {"update", nullptr}, {"cloud_limit", 0},
                {"audit_note", ""}};
  int patience_ = 0, polls_to_wait_ = 0;
  std::string token_;
  std::string failure_;  // why there was no job to be had last time
  double next_update_ = mono_now();
  std::string last_job_;
  Outbox outbox_;
};

void log_restored(std::string_view key, const std::vector<std::string>& texts) {
  for (const std::string& text : texts) say(key, "· from the logon service's environment: " + text);
}

Pairing account(std::string_view selector) {
  if (std::optional<Pairing> found = find_pairing(selector)) return *found;
  if (!selector.empty()) throw LookupError("no pairing matches " + literal(selector), std::string(selector));
  const std::vector<Pairing> pairings = read_pairings();
  if (pairings.empty())
    throw RuntimeError("no account is paired on this machine — see `dovrask help runner connect`");
  return pairings.front();
}

/// Waits for it, and tells whether it came in time; Ctrl-C ends the wait.
bool comes(const Event& event, double seconds) {
  try {
    return event.wait(seconds);
  } catch (const Interrupt&) {
    return false;
  }
}

}  // namespace

int run_account(std::string_view selector, bool supervised) {
  const std::vector<std::string> restored = logon_service::load_task_env();
  const Pairing pairing = account(selector);
  const std::string& key = pairing.key;
  if (const std::int64_t other = take_account(key)) {
    throw RuntimeError("a runner for " + key + " is already running (pid " + std::to_string(other) + ")");
  }
  set_env(registry::LIST_ENV, clones_list(key).string());
  watch_interrupts();
  log_restored(key, restored);
  say(key, "▶ engine " + std::string(ENGINE_VERSION) + " serves " + pairing.label());

  // The service has a thread of its own, so that neither a slow cloud nor git can hold up the end. The
  // threads may outlive this call.
  struct Shared {
    Shared(const std::string& account_key, bool is_supervised) : service(account_key, is_supervised) {}
    Service service;
    Event ended;
    std::atomic<int> code = 0;
  };
  const auto shared = std::make_shared<Shared>(key, supervised);
  const fs::path pid_file = runner_pid_file(key);
  if (supervised) {
    start_thread("supervisor watch", [shared] {
      while (std::fgetc(stdin) != EOF) continue;
      shared->service.stop.set();
    });
  }
  start_thread("runner", [shared, key] {
    shared->code = shared->service.run();
    if (shared->code == 0) say(key, "■ stopped");
    shared->ended.set();
    shared->service.stop.set();
  });

  comes(shared->service.stop, -1);
  shared->service.stop.set();
  const double asked_at = mono_now();
  jobs::stop_agents(true);
  comes(shared->ended, std::max(0.0, LAST_WORDS - (mono_now() - asked_at)));
  remove_tree(pid_file);
  return shared->code;
}

void supervise_accounts() {
  log_restored("supervisor", logon_service::load_task_env());
  watch_interrupts();
  bool quiet = false;
  const auto specs = [&] { return _child_specs(read_pairings(), std::exchange(quiet, true)); };
  _supervise_children(specs, Event(), true, [](const std::string& line) {
    std::cout << line + "\n" << std::flush;
  });
}

}  // namespace tarnvel::runner
