#pragma once

#include <memory>

#include "tarnvel/core/harness.h"

namespace tarnvel::jobs {

/// An agent that `stop_agents` can reach. It is ended with the object, as `harness::end` does: it may not
/// work on when the guards have run.
class OverseenAgent {
 public:
  /// As `harness::start`; `RuntimeError` while agents are being stopped.
  OverseenAgent(const std::string& runtime, const harness::Launch& launch);
  ~OverseenAgent();
  OverseenAgent(const OverseenAgent&) = delete;
  OverseenAgent& operator=(const OverseenAgent&) = delete;

  const std::shared_ptr<harness::Proc>& proc() const { return proc_; }
  bool was_stopped() const;

 private:
  std::shared_ptr<harness::Proc> proc_;
};

inline constexpr const char* STOPPED = "stopped before the agent had finished";

}  // namespace tarnvel::jobs
