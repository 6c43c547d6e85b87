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

/// The request by which a person would start the job on the board.
struct LocalRequest {
  std::string door;   // as `door_rules` names it
  Map body;           // without what the cloud has added
  std::string route;  // tells how the job stands; its id follows a last "/"
};
/// `ValueError` when a parameter is missing that it needs.
LocalRequest request_of(const Job& job);

class LocalJob {
 public:
  /// Starts it on the hub with this guid of the registry, for somebody of this cloud. `Error` when its door
  /// refuses.
  LocalJob(const Job& job, const std::string& guid, const std::string& cloud);

  /// Under which its questions are filed.
  std::string lane() const { return is_chat_ ? "chat" : "agent"; }
  const std::string& owner() const { return owner_; }
  /// Whether its agent answers in JSON, for this program. `outcome` tells in words what came of that.
  bool answers_in_json() const { return in_json_; }
  /// Nothing while it runs.
  std::optional<Outcome> outcome();

 private:
  std::string summary_of(const Value& view) const;

  const std::string type_, hub_;  // `hub_`: what its routes begin with
  const bool is_chat_;
  bool in_json_ = false;
  std::string owner_;
  std::string route_;  // that tells how it stands; "" when nothing runs
  Value started_;      // its door's reply
  int unanswered_ = 0;
};

/// Carries out a job that needs neither hub nor agent. `Error` when it fails.
Outcome machine_job(const Job& job);

}  // namespace tarnvel::runner
