#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// The machine's private record of each cloud job: `<root>/<organisation>/<month>/<job>.json`, beside an
/// `index.jsonl` with a line for each that has ended. Only their owner can read the files.
namespace tarnvel::job_ledger {

/// One job, from its start to its end. The hooks may come from any thread, also after the end; they never
/// fail, and what could not be written is written by the next.
class JobLedger {
 public:
  /// Writes the open record; that of an earlier job with this id in this month becomes "<job>~1", "~2" and so
  /// on. `OsError` when that fails, or its folder cannot be made.
  JobLedger(const fs::path& root, std::string_view org_slug, const Value& job, std::string_view engine = "",
            std::string_view model = "");
  /// Goes on with the record of an earlier process, open or final, by its `path()`. `Error` when there is
  /// none.
  explicit JobLedger(const fs::path& record);

  /// Of the final record.
  const fs::path& path() const { return path_; }

  /// "argv" with the argument list of an agent program, or "stdin" with a text that it was given.
  void on_agent(std::string_view kind, const Value& payload);
  /// After a post to the cloud, with its reply. A status other than "running" makes the record final.
  void on_post(std::string_view path, const Value& body, const Value& resp = {});
  /// The whole answer, of which a summary was posted.
  void keep_full(std::string_view text);
  /// No later post changes this status. It is written by the next hook.
  void refused(std::string_view reason);
  /// Makes the record final. A job that is still running becomes "unfinished", or without `close_running`
  /// stays open.
  void finish(std::string_view status = "", std::string_view reason = "", bool close_running = true);

 private:
  void save();
  Value& question(const std::string& qid);
  void finalize();

  std::mutex mutex_;  // held for the whole of a hook
  fs::path dir_, path_, partial_;
  Value rec_;
  bool done_ = false;
};

inline constexpr double DEFAULT_MAX_MB = 500;

/// Deletes whole months, oldest first and never the current one, until the ledger is no larger than `max_mb`:
/// a positive number or its text, else the default. Returns "<organisation>/<month>" of each that is gone.
std::vector<std::string> enforce_cap(const fs::path& root, const Value& max_mb);

// The queries take no lock, skip what they cannot read and never throw.

/// The newest jobs, ended and open: {`at`, `job`, `hub`, `type`, `status`, `requested_by`, `bytes_sent`,
/// `lines_sent`, `org`}.
List rows(const fs::path& root, std::int64_t last = 20);
/// The record of the first job, by path, whose id begins with `job`; null when there is none.
Value record(const fs::path& root, std::string_view job);
/// {`jobs_month`, `mb`, `path`}. Walks the whole ledger.
Value summary(const fs::path& root);

}  // namespace tarnvel::job_ledger
