#include "tarnvel/web/jobs/oversight.h"

#include <condition_variable>
#include <map>

#include "tarnvel/base/threads.h"
#include "tarnvel/core/done_guard.h"
#include "tarnvel/core/request_guard.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::jobs {
namespace {

constexpr auto GUARDS_WAIT = std::chrono::seconds(5);

std::mutex mutex;  // of all below
std::condition_variable guards_gone;
std::map<std::shared_ptr<harness::Proc>, bool> stopped_by_proc;
int guards_alive = 0;
/// While above 0 no agent starts: a job may want a second one when its first has been ended.
int stoppers = 0;

/// What a job found when it began.
struct Before {
  request::RequestSnapshot requests;
  done_guard::DoneSnapshot states;
};
using Guarded = std::shared_ptr<const Before>;
/// Of the living guards, by hub, the newest last.
std::multimap<fs::path, std::weak_ptr<const Before>> guarded_hubs;

/// Null when no job runs on the hub.
Guarded under_guard(const fs::path& hub) {
  const std::lock_guard lock(mutex);
  std::erase_if(guarded_hubs, [](const auto& entry) { return entry.second.expired(); });
  Guarded newest;
  for (const auto& [guarded_hub, before] : guarded_hubs) {
    if (Guarded alive = guarded_hub == hub ? before.lock() : nullptr) newest = std::move(alive);
  }
  return newest;
}

Guarded guard(const fs::path& hub, bool may_write) {
  // Asked first: the other job may restore and end while we read what its agent has done.
  const Guarded earlier = under_guard(hub);
  Before now = {may_write ? request::snapshot(hub) : request::RequestSnapshot(), done_guard::snapshot(hub)};
  if (earlier) {
    if (may_write) now.requests = request::merged(earlier->requests, now.requests);
    now.states = done_guard::merged(earlier->states, std::move(now.states));
  }
  const Guarded before = std::make_shared<Before>(std::move(now));
  if (!may_write) return before;
  const std::lock_guard lock(mutex);
  guarded_hubs.emplace(hub, before);
  return before;
}

}  // namespace

OverseenAgent::OverseenAgent(const std::string& runtime, const harness::Launch& launch) {
  // Held while it starts, so that `stop_agents` either finds it or has forbidden it.
  const std::lock_guard lock(mutex);
  if (stoppers > 0) throw RuntimeError(STOPPED);
  proc_ = harness::start(runtime, launch);
  stopped_by_proc[proc_] = false;
}

OverseenAgent::~OverseenAgent() {
  harness::end(*proc_);
  const std::lock_guard lock(mutex);
  stopped_by_proc.erase(proc_);
}

bool OverseenAgent::was_stopped() const {
  const std::lock_guard lock(mutex);
  return stopped_by_proc.at(proc_);
}

/// Counted before they are taken, so that a stop also catches a job whose agent is yet to start.
struct Guards::Snapshots {
  Snapshots() {
    const std::lock_guard lock(mutex);
    ++guards_alive;
  }
  ~Snapshots() {
    const std::lock_guard lock(mutex);
    --guards_alive;
    guards_gone.notify_all();
  }

  fs::path hub;
  Guarded before;
};

Guards::Guards(const fs::path& hub, bool may_write) : snapshots_(std::make_unique<Snapshots>()) {
  snapshots_->hub = hub;
  snapshots_->before = guard(hub, may_write);
}

Guards::~Guards() = default;

std::vector<std::string> Guards::enforce(const std::string& job_id) {
  const Before& before = *snapshots_->before;
  std::vector<std::string> warnings = request::enforce(snapshots_->hub, before.requests, job_id);
  for (std::string& warning : done_guard::enforce(snapshots_->hub, before.states, job_id)) {
    warnings.push_back(std::move(warning));
  }
  return warnings;
}

void stop_agents(bool for_good) {
  std::unique_lock lock(mutex);
  ++stoppers;
  std::vector<std::shared_ptr<harness::Proc>> running;
  for (auto& [proc, stopped] : stopped_by_proc) {
    running.push_back(proc);
    stopped = true;
  }
  lock.unlock();
  parallel_for(running.size(), [&](std::size_t i) { harness::end(*running[i]); });
  lock.lock();
  guards_gone.wait_for(lock, GUARDS_WAIT, [] { return guards_alive == 0; });
  if (!for_good) --stoppers;
}

}  // namespace tarnvel::jobs
