/*
 * Starts, stops and pauses the runner, which a background thread supervises, and looks for agents
 * on another thread. Starting, stopping and restarting hold `control_mutex_` throughout, so they
 * cannot interleave, while `mutex_` covers only short reads and writes of shared state. The app
 * and its thread share a `Supervisor`: `stop` asks the thread to finish, and `ended` tells that it
 * has. Pausing is a flag file apart from this and leaves the thread running.
 */
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/machine.h"
#include "tarnvel/trayhost/app.h"

namespace tarnvel::trayhost {

namespace {

constexpr const char* AGENT_HARNESSES[] = {"claude-cli", "codex-cli"};

std::string who(const std::string& key) { return key == "runner" ? "the runner" : "the runner for " + key; }

/// "claude-cli[opus,sonnet] · codex-cli[]"
std::string inventory_text(const List& inventory) {
  std::vector<std::string> agents;
  for (const Value& agent : inventory) {
    std::vector<std::string> models;
    for (const Value& model : agent.get("models").list()) models.push_back(text_form(model));
    agents.push_back(field_text(agent.get("id")) + "[" + join(models, ",") + "]");
  }
  return agents.empty() ? "no agent found on this machine" : join(agents, " · ");
}

}  // namespace

bool App::running() const {
  const std::lock_guard lock(mutex_);
  // A supervisor whose thread has finished by itself stays in `supervisor_`, so `ended` has to be
  // asked as well.
  return supervisor_ && !supervisor_->ended.is_set();
}

bool App::paused() const { return tarnvel::exists(runner::_paused_flag()); }

void App::start_runner() {
  const std::lock_guard control(control_mutex_);
  start_supervisor();
}

void App::stop_runner() {
  const std::lock_guard control(control_mutex_);
  stop_supervisor();
}

void App::restart_runner() {
  // Held across both steps, so that no other start or stop gets in between.
  const std::lock_guard control(control_mutex_);
  stop_supervisor();
  start_supervisor();
}

std::string App::pause() {
  std::string failure;
  try {
    // `paused()` asks only whether the file exists; the time in it plays no part there.
    write_text(runner::_paused_flag(), utc_micros(wall_now()));
  } catch (const OsError& error) {
    failure = "could not write the pause flag: " + error.message();
  }
  note(failure.empty() ? "⏸ Pause — the running job finishes, nothing new is claimed" : "⚠ " + failure);
  refresh_tray();
  return failure;
}

void App::resume() {
  remove_file(runner::_paused_flag());
  note("▶ Resume — claiming again");
  refresh_tray();
}

void App::_on_event(const std::string& kind, const std::string& key, const std::string& detail) {
  {
    const std::lock_guard lock(mutex_);
    if (kind == "restart") {
      ++history_.restarts;
      // `crashes` counts those since the last restart or start: after crash, crash, restart, crash
      // it is 1, while `restarts` has grown by 4.
      history_.crashes = 0;
      history_.last_update = "engine restarted after a self-update (" + key + ")";
    } else if (kind == "crash") {
      ++history_.restarts;
      ++history_.crashes;
      history_.last_error = who(key) + " ended — " + detail;
    }
  }
  refresh_tray();
}

bool App::probe(bool force) {
  // Sets the flag and learns its old value in one step, so of two callers at the same time one is
  // turned away.
  if (probing_.exchange(true)) return false;
  try {
    start_thread("tarnvel-agent-probe", [self = shared_from_this(), force] {
      self->attempt("agent probe", [&] { self->run_probe(force); });
      self->probing_ = false;
      self->refresh_tray();
    });
  } catch (...) {
    // No thread will clear the flag now, and left set it would refuse every later probe.
    probing_ = false;
    throw;
  }
  return true;
}

void App::recheck_agents() {
  for (const char* id : AGENT_HARNESSES) runner::harness_status(id, true);
}

void App::forget_inventory() {
  const std::lock_guard lock(mutex_);
  inventory_.reset();
}

// Expects `control_mutex_` to be held: the check and the store lock `mutex_` separately, so two
// callers at once could both start a supervisor.
void App::start_supervisor() {
  // Whoever has waited for the app's last stop must not start runners that would claim a job and die with it.
  if (running() || stop_all.is_set()) return;
  const auto supervisor = std::make_shared<Supervisor>();
  {
    const std::lock_guard lock(mutex_);
    supervisor_ = supervisor;
    history_.since = utc_seconds(wall_now());
    history_.crashes = 0;
  }
  const auto specs = [this] {
    std::vector<runner::ChildSpec> children = runner::_child_specs(runner::read_pairings(), true);
    for (runner::ChildSpec& child : children) child.argv.front() = program();
    return children;
  };
  note("▶ Start — supervising the runner");
  const auto supervise = [self = shared_from_this(), supervisor, specs] {
    self->attempt("the supervisor", [&] {
      runner::_supervise_children(specs, supervisor->stop, false, std::bind_front(&App::note, self.get()),
                                  std::bind_front(&App::_on_event, self.get()), &self->rescan_);
    });
    supervisor->ended.set();
  };
  try {
    start_thread("tarnvel-supervisor", supervise);
  } catch (...) {
    // Without a thread nobody else would set this; `running()` would stay true and a stop would
    // wait for the whole of `stop_wait`.
    supervisor->ended.set();
    throw;
  }
  refresh_tray();
}

void App::stop_supervisor() {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<Supervisor> supervisor = supervisor_;
  // Released for the wait, since `_on_event` and `running()` need the same mutex while the runner
  // is ending.
  lock.unlock();

  if (supervisor) supervisor->stop.set();
  const bool ended = !supervisor || supervisor->ended.wait(options_.stop_wait);

  lock.lock();
  // Dropped even when the wait ran out: the thread holds its own share of the object and can still
  // set `ended`.
  supervisor_.reset();
  lock.unlock();
  note(ended ? "■ Stop — the runner and its jobs were ended"
             : "⚠ Stop — the runner is still ending its jobs");
  refresh_tray();
}

void App::run_probe(bool force) {
  const List found = harness::probe_inventory(runner::_inventory_cache(), force,
                                              [this](const std::string& line) { note("🔎 " + line); });
  {
    const std::lock_guard lock(mutex_);
    inventory_ = found;
  }
  recheck_agents();
  note((force ? "🔎 Re-probe — " : "🔎 agents — ") + inventory_text(found));
}

}  // namespace tarnvel::trayhost
