#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "tarnvel/web/api/web_jobs.h"

/// What the sources of this library share.
namespace tarnvel::web_jobs {

using jobs::JobRecord;

/// A new record of a table by job id: `hub`, `status`, `lines`, then the fields of its kind.
Map running_job(const fs::path& hub, const Map& fields);
/// Stores the hub's running record in a table by hub; null when one is running already.
std::shared_ptr<JobRecord> claim_job(jobs::JobTable& table, const fs::path& hub);
/// The record in place of one whose job failed on the request's thread.
Map failed_job(const std::exception& error);
/// The model of a run; "" when no engine is chosen.
std::string model_of(const std::string& engine, std::string_view purpose);

/// For all that happens between storing a running record and starting its job. An error ends the record,
/// which would block its hub for good otherwise, and goes on.
template <typename Start>
auto start_claimed(JobRecord& record, const Start& start) {
  try {
    return start();
  } catch (const std::exception& error) {
    record.fail(error);
    throw;
  }
}

}  // namespace tarnvel::web_jobs
