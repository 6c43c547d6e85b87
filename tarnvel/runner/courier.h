#pragma once

#include <cstddef>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "tarnvel/core/job_ledger.h"
#include "tarnvel/redact.h"
#include "tarnvel/runner/outbox.h"

/// The one way by which anything about a job leaves the machine.
namespace tarnvel::runner {

/// Cleans, posts, and writes into the ledger. For one thread.
class Courier {
 public:
  /// `ledger` may be null.
  Courier(const Cloud& cloud, const Job& job, job_ledger::JobLedger* ledger);

  bool forbids_code() const { return outbound_.has_value(); }
  /// The most characters of a summary; 0: any number.
  std::size_t cap() const { return cap_; }
  /// Without code, where the job forbids it. Every text must come here whole, before it is split, joined to
  /// another on one line, or cut.
  std::string clean(std::string_view text);

  /// The body of a status post: `text` is cleaned whole, then cut to the cap.
  Value status_body(std::string_view status, std::string_view text = "", const Value& result = {});
  /// As it may leave the machine.
  Post seal(const std::string& path, const Value& body);
  /// The reply, its `answers` as the agent would know them. `CloudError`; the ledger has the post even then,
  /// as it may have arrived, but only once however often it is tried.
  Value post(const std::string& path, const Value& body);

 private:
  const Cloud& cloud_;
  const Job& job_;
  job_ledger::JobLedger* const ledger_;
  const std::size_t cap_;
  std::optional<redact::Outbound> outbound_;
  std::set<std::string> failed_;
};

}  // namespace tarnvel::runner
