#pragma once

#include <functional>
#include <string>

#include "tarnvel/base/threads.h"
#include "tarnvel/runner/outbox.h"

/// One job, from its claim to its outcome.
namespace tarnvel::runner {

/// What a job has from the process that it runs in.
struct Surroundings {
  const Event& stop;  // the process is to end
  double beat;        // seconds between two looks at the job
  /// Told "" when the ledger takes the job, else why it does not.
  std::function<void(const std::string&)> on_audit;
};

/// How it ended: "done", "failed", "stopped" or "refused". Whatever goes wrong with the job becomes its
/// outcome, which the `outbox` holds for the cloud, also should this process be killed. Changes the
/// environment meanwhile, for all threads.
std::string carry_out(const Cloud& cloud, const Job& job, const Surroundings& around, Outbox& outbox);

}  // namespace tarnvel::runner
