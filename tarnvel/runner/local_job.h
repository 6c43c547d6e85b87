#pragma once

#include <optional>
#include <string>

#include "tarnvel/runner/cloud.h"

/// A cloud's job as the same job that a person would start on the board.
namespace tarnvel::runner {

struct Outcome {
  std::string status;  // "done", "failed", "stopped" or "refused"
  std::string text = {};
  Value result = {};
};

class LocalJob {
 public:
  /// Starts it on the hub with this guid of the registry. `Error` when its door refuses.
  LocalJob(const Job& job, const std::string& guid);

  /// Under which its questions are filed.
  std::string lane() const { return is_chat_ ? "chat" : "agent"; }
  const std::string& owner() const { return owner_; }
  /// Nothing while it runs.
  std::optional<Outcome> outcome();

 private:
  bool is_chat_;
  std::string owner_;
  std::string route_;  // that tells how it stands; "" when nothing runs
  Value started_;      // its door's reply
  int unanswered_ = 0;
};

/// Carries out a job that needs neither hub nor agent. `Error` when it fails.
Outcome machine_job(const Job& job);

}  // namespace tarnvel::runner
