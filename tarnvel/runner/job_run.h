#pragma once

#include <functional>
#include <string>

#include "tarnvel/base/threads.h"
#include "tarnvel/runner/cloud.h"

/// One job, from its claim to its last post.
namespace tarnvel::runner {

/// What a job has from the process that it runs in.
struct Surroundings {
  const Event& stop;  // the process is to end
  double beat;        // seconds between two looks at the job
  /// Told "" when the ledger takes the job, else why it does not.
  std::function<void(const std::string&)> on_audit;
};

struct JobEnd {
  std::string status;
  std::string undelivered = {};  // why the cloud does not know it
};
/// Whatever goes wrong with the job becomes its outcome. Changes the environment meanwhile, so no other
/// thread may read that.
JobEnd carry_out(const Cloud& cloud, const Job& job, const Surroundings& around);

}  // namespace tarnvel::runner
