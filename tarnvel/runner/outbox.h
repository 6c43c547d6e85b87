#pragma once

#include <cstddef>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/job_ledger.h"
#include "tarnvel/runner/cloud.h"
#include "tarnvel/runner/working_copy.h"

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
    fs::path clone = {};      // with work for the hub, which goes there first; empty without any
    std::size_t cap = 0;      // the most characters of a summary; 0: any number
    bool forbids_code = false;
    std::vector<Post> posts;  // in their order; the last one tells the outcome
  };

  /// With what an earlier process has left.
  explicit Outbox(std::string_view account);

  bool empty() const { return content_.posts.empty(); }
  const std::string& job() const { return content_.job; }
  /// In place of what was there. A disk that takes no more costs only the safety.
  void put(Content content);

  /// Sends all of it, brings the work to the hub, and closes the ledger's record. Why the cloud will never
  /// take the outcome, or "". `CloudError` when something is left for another time. An outcome does not wait
  /// for a hub that is out of reach.
  std::string send(const Cloud& cloud);
  /// Tries again with the hubs that were. What became of the work that need not be tried again.
  std::vector<Delivery> deliver_late_work();

 private:
  std::string deliver(const Cloud& cloud, job_ledger::JobLedger* ledger);
  void send_trail(const Cloud& cloud, job_ledger::JobLedger* ledger);
  void hand_over_work(const Cloud& cloud, job_ledger::JobLedger* ledger);
  std::string post(const Cloud& cloud, job_ledger::JobLedger* ledger, Post& post);
  void save() const;

  const fs::path file_;
  Content content_;
  std::set<fs::path> late_;  // clones with work that waits for its hub
};

}  // namespace tarnvel::runner
