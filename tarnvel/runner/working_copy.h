#pragma once

#include <map>
#include <string>
#include <vector>

#include "tarnvel/runner/cloud.h"

/// The clone of a cloud's hub in which a job runs.
namespace tarnvel::runner {

class WorkingCopy {
 public:
  /// The person's own clone of this cloud's hub, else the runner's, made when it is missing; listed in the
  /// registry. `guid` must be well-formed. `Error` when there is none and none can be made.
  WorkingCopy(const Cloud& cloud, const std::string& guid);

  const fs::path& path() const { return path_; }
  /// The hub's guid in the registry, which need not be the cloud's.
  const std::string& listed_as() const { return listed_as_; }

  /// Fetches what others did; from here on changes count as the job's. What people should know about it, or
  /// "".
  std::string pull();

  struct Pushed {
    bool anything = false;     // the job changed the hub
    std::string problem = {};  // why that is not shared
  };
  /// Commits the files that the job changed, and pushes.
  Pushed push(const std::string& message) const;

 private:
  /// The files that differ from the last commit, each with a digest of what it holds.
  std::map<std::string, std::string> uncommitted() const;
  std::string head() const;
  /// Puts our commits behind the cloud's. False when they conflict; nothing has changed then.
  bool rebase() const;
  /// Moves all that is ours to a branch of its own and takes the cloud's state. That branch; "" when it
  /// failed.
  std::string set_aside() const;
  /// Runs git for a command that makes commits; why it failed, or "".
  std::string committing(std::vector<std::string> args) const;

  fs::path path_;
  std::string listed_as_;
  bool is_ours_ = false;
  std::map<std::string, std::string> found_uncommitted_;
  std::string found_head_;
};

}  // namespace tarnvel::runner
