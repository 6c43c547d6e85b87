#pragma once

#include <cstdint>
#include <list>
#include <mutex>

#include "tarnvel/base/process.h"

/// Ends the agents of a process that was killed.
namespace tarnvel::runner {

/// Each agent leads a session of its own, which outlives us. A guard beside it waits for the end of this
/// process, and goes with this object. Any thread.
class AgentGuards {
 public:
  /// `OsError` when no guard can be started. On Windows there is none.
  void watch(std::int64_t group);

 private:
  std::mutex mutex_;
  std::list<Child> guards_;
};

}  // namespace tarnvel::runner
