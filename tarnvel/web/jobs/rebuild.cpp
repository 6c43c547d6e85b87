/*
 * Rebuilds the pages of a hub on a background thread, with at most one thread per hub. An entry in
 * `building` stands for a running thread, and its flag for a request that no build has taken up
 * yet. Requests that come during a build therefore merge into one further round. `building_mutex`
 * covers the map, and `finished` wakes those who wait in `rebuild_wait`.
 */
#include <condition_variable>
#include <map>

#include "tarnvel/base/console.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/engine.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::jobs {
namespace {

std::mutex building_mutex;
std::condition_variable finished;
/// The hubs that are being built, and whether a further build is wanted.
std::map<fs::path, bool> building;

void report(const fs::path& hub, const std::exception& error) {
  swallowed("The pages of " + hub.string() + " were not rebuilt", error);
}

/// False, and the hub is free, when nothing is left to do.
bool take_request(const fs::path& hub) {
  const std::lock_guard lock(building_mutex);
  // The flag is cleared before the build begins, so a request that arrives during the build sets
  // it again and gets its own round.
  if (std::exchange(building[hub], false)) return true;
  // Under the same lock as the check: a new request either finds the entry and its flag is still
  // read, or finds none and starts a thread.
  building.erase(hub);
  finished.notify_all();
  return false;
}

void build_while_wanted(const fs::path& hub) {
  while (take_request(hub)) {
    try {
      engine::build(config::load_config(hub));
    } catch (const std::exception& error) {
      report(hub, error);
    }
  }
}

}  // namespace

void _rebuild_async(const fs::path& hub) {
  const std::lock_guard lock(building_mutex);
  if (!building.insert_or_assign(hub, true).second) return;
  try {
    start_thread("rebuild", [hub] { build_while_wanted(hub); });
  } catch (const std::exception& error) {
    // Without this, later requests would count on a thread that never ran. The entry came and went
    // under one lock, so no waiter has seen it.
    building.erase(hub);
    report(hub, error);
  }
}

bool rebuild_wait(const fs::path& hub, double seconds) {
  // An empty path waits for all hubs.
  const auto at_rest = [&] { return hub.empty() ? building.empty() : !building.contains(hub); };
  std::unique_lock lock(building_mutex);
  // False when the time ran out with a build still under way; a negative `seconds` waits without
  // limit.
  if (seconds >= 0) return finished.wait_for(lock, std::chrono::duration<double>(seconds), at_rest);
  finished.wait(lock, at_rest);
  return true;
}

}  // namespace tarnvel::jobs
