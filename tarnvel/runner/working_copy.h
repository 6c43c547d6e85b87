#pragma once

#include <string>
#include <vector>

#include "tarnvel/runner/cloud.h"

/// The clone of a cloud's hub in which a job runs.
namespace tarnvel::runner {

/// Remembers in the clone how a job found it, so that what an interrupted job has left is neither taken for
/// somebody else's nor shared with another job's work.
class WorkingCopy {
 public:
  /// The person's own clone of this cloud's hub, else the runner's, made when it is missing; listed in the
  /// registry. `guid` must be well-formed. `Error` when there is none and none can be made.
  WorkingCopy(const Cloud& cloud, const std::string& guid);
  /// One that a job has used.
  WorkingCopy(fs::path path, bool is_ours) : path_(std::move(path)), is_ours_(is_ours) {}

  const fs::path& path() const { return path_; }
  /// It is the runner's own, which nobody looks after.
  bool is_ours() const { return is_ours_; }
  /// The hub's guid in the registry, which need not be the cloud's.
  const std::string& listed_as() const { return listed_as_; }

  /// Mends the runner's own clone, and fetches what others did. From here on changes count as the job's, and
  /// so do those that it made before it was interrupted. What people should know about it. `ProcessError`
  /// when git can do nothing with the clone.
  std::vector<std::string> prepare(const std::string& job);
  /// Makes way for a new clone, as after a loss of power. What people should know about it.
  std::string abandon() const;
  /// Commits the files that the job changed, where the others' work is. Why that failed, or "".
  std::string commit(const std::string& message) const;
  /// Whether the job, or its agent, has committed anything.
  bool has_commits() const;
  /// The job is over, and what it did no longer tells it from others.
  void forget_job() const;
  /// It was stopped, and what it has committed is not to be shared with others' work.
  void leave_job() const;

  /// Shares the commits; why that failed, or "".
  std::string push() const;

 private:
  /// {`branch`, `head`, `files`: those that differ from the last commit, each with a digest of what it holds}
  Value as_found() const;
  std::string head() const;
  std::string branch() const;
  /// The branch that others' work is on.
  std::string usual_branch() const;
  bool has_unshared(const std::string& commit, const std::string& since = "") const;

  void mend() const;
  /// The same job comes again. What a person has begun since it was stopped is not the job's.
  Value resumed(Value start) const;
  /// Another job comes than the one that found the clone so. What becomes of that one's leftovers; "" when
  /// there are none.
  std::string part_from(const Value& earlier) const;
  /// Moves these files and all that was committed since to a branch of their own; its name, or "" when it
  /// failed.
  std::string set_aside(const Value& start, const std::vector<std::string>& files) const;
  /// The same with all that the cloud does not have.
  std::string set_all_aside() const;
  /// Goes back to the branch on which the job began, and takes its commits there. Why it cannot, or "".
  std::string return_to(const std::string& branch) const;

  std::string pull();
  /// Puts our commits behind the cloud's. False when they conflict; nothing has changed then.
  bool rebase() const;
  /// Runs git for a command that makes commits; why it failed, or "".
  std::string committing(std::vector<std::string> args) const;

  fs::path git_folder() const;
  Value read_start() const;
  void write_start(const Value& start) const;

  fs::path path_;
  std::string listed_as_;
  bool is_ours_ = false;
  std::string found_head_;
};

}  // namespace tarnvel::runner
