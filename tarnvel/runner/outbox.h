#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/job_ledger.h"
#include "tarnvel/runner/cloud.h"

/// What an account's cloud has yet to be told of a job.
namespace tarnvel::runner {

struct Post {
  std::string path;       // below the job's own, like "/status"
  Value body;             // as it leaves the machine
  bool recorded = false;  // the ledger has it, since it was tried before
};

/// Lies on the disk until the cloud knows it all, so that neither a lost network nor a killed process makes
/// the runner forget how a job ended. For one thread.
class Outbox {
 public:
  struct Content {
    std::string cloud, job;
    fs::path record = {};     // of the ledger; empty without one
    std::string reason = {};  // for the ledger
    fs::path hub = {};        // with commits to push before the outcome is told; empty without any
    bool own_hub = false;     // it is the runner's
    bool forbids_code = false;
    std::vector<Post> posts;  // in their order; the last one tells the outcome
  };

  /// With what an earlier process has left.
  explicit Outbox(std::string_view account);

  bool empty() const { return content_.posts.empty(); }
  const std::string& job() const { return content_.job; }
  /// In place of what was there. A disk that takes no more costs only the safety.
  void put(Content content);

  /// Sends all of it, pushes the hub, and closes the ledger's record. Why the cloud will never take the
  /// outcome, or "". `CloudError` when something is left for another time.
  std::string send(const Cloud& cloud);

 private:
  std::string deliver(const Cloud& cloud, job_ledger::JobLedger* ledger);
  std::string post(const Cloud& cloud, job_ledger::JobLedger* ledger, Post& post);
  void save() const;

  const fs::path file_;
  Content content_;
};

}  // namespace tarnvel::runner
