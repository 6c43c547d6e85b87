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

using Requests = std::shared_ptr<const request::RequestSnapshot>;
/// Of the living guards, by hub, the newest last.
std::multimap<fs::path, std::weak_ptr<const request::RequestSnapshot>> guarded_requests;

/// Null when no job runs on the hub.
Requests requests_under_guard(const fs::path& hub) {
  const std::lock_guard lock(mutex);
  std::erase_if(guarded_requests, [](const auto& entry) { return entry.second.expired(); });
  Requests newest;
  for (const auto& [guarded_hub, requests] : guarded_requests) {
    if (Requests alive = guarded_hub == hub ? requests.lock() : nullptr) newest = std::move(alive);
  }
  return newest;
}

Requests guard_requests(const fs::path& hub) {
  // Asked first: the other job may restore and end while we read its agent's words.
  const Requests earlier = requests_under_guard(hub);
  request::RequestSnapshot now = request::snapshot(hub);
  const Requests requests =
      std::make_shared<request::RequestSnapshot>(earlier ? request::merged(*earlier, now) : std::move(now));
  const std::lock_guard lock(mutex);
  guarded_requests.emplace(hub, requests);
  return requests;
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
  Requests requests;
  done_guard::DoneSnapshot states;
};

Guards::Guards(const fs::path& hub) : snapshots_(std::make_unique<Snapshots>()) {
  snapshots_->hub = hub;
  snapshots_->requests = guard_requests(hub);
  snapshots_->states = done_guard::snapshot(hub);
}

Guards::~Guards() = default;

std::vector<std::string> Guards::enforce(const std::string& job_id) {
  std::vector<std::string> warnings = request::enforce(snapshots_->hub, *snapshots_->requests, job_id);
  for (std::string& warning : done_guard::enforce(snapshots_->hub, snapshots_->states, job_id)) {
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
