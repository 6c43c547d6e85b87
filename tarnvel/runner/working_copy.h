#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarnvel/runner/cloud.h"

/// The clone of a cloud's hub in which its jobs work, one after the other.
namespace tarnvel::runner {

/// What became of work that was to reach the hub.
struct Delivery {
  std::vector<std::string> notes = {};  // what people should know of it
  std::string problem = {};             // why the hub does not have it; "" when it does
  bool is_final = true;                 // it does not help to try again
};

/// The runner's own clone. Nobody else works there, so that whatever lies there is a job's. Remembers in
/// git's folder which one's, so that nothing depends on this process.
class WorkingCopy {
 public:
  /// Makes the clone when it is missing, and writes the account's list of hubs, so that this one is all that
  /// its agents know. `guid` must be well-formed. `Error` when there is no clone and none can be made.
  WorkingCopy(const Cloud& cloud, const std::string& guid);
  /// One that a job has used.
  explicit WorkingCopy(fs::path path) : path_(std::move(path)) {}

  const fs::path& path() const { return path_; }

  /// Brings it level with the cloud's hub. Work that waits for its delivery stays, and so does what this same
  /// job did before it was interrupted; what else is there is set aside in a branch. What people should know
  /// about it. `ProcessError` when git can do nothing with the clone.
  std::vector<std::string> prepare(const std::string& job);
  /// Puts a new clone in its place, as after a loss of power. What people should know about it.
  /// `ProcessError` when none can be made: then this one stays.
  std::string abandon(const Cloud& cloud, const std::string& guid) const;

  /// The job is over, and all that it left here is to be delivered in a commit with this message and the
  /// author who counts now. False when it left nothing.
  bool finish(const std::string& message) const;
  /// Brings finished work to the hub, together with what others did there meanwhile. What a job left
  /// unfinished is set aside first; the next one tells people. A person's clone of the hub follows, where
  /// nothing of the person's is in the way. `ProcessError` when git can do nothing with the clone.
  Delivery deliver();
  /// In its trail. Not while a job is at work here.
  void tell_next_job(const std::string& line) const;

 private:
  Delivery share() const;
  Delivery collect() const;
  Delivery merge_others() const;
  /// Why nothing was committed; "" also when there was nothing.
  std::string commit_all(const std::string& message, const List& author = {}) const;
  /// Moves all that the usual branch does not have at `back_to` to a branch of its own, which the problem
  /// names.
  Delivery set_aside(const std::string& what, const std::string& back_to) const;
  Delivery set_aside_unfinished(const Value& note) const;
  /// What people should know about it.
  std::vector<std::string> mend();
  void update_persons_clone() const;

  /// What git prints, trimmed; nothing when it says no. `ProcessError` when it cannot read the clone,
  /// `RuntimeError` when it does not answer.
  std::optional<std::string> ask(const std::vector<std::string>& args) const;
  std::string answer(const std::vector<std::string>& args) const { return ask(args).value_or(""); }
  /// "" when none is checked out.
  std::string branch() const { return answer({"symbolic-ref", "--quiet", "--short", "HEAD"}); }
  std::string head() const { return answer({"rev-parse", "HEAD"}); }
  bool has_conflicts() const { return !answer({"ls-files", "--unmerged"}).empty(); }
  /// Whether one commit goes on from another.
  bool has(const std::string& commit, const std::string& in) const;
  bool has_unshared(const std::string& commit) const;
  bool is_changed_since(const std::string& start) const;
  std::string of_others() const { return "refs/remotes/origin/" + home_; }

  fs::path note_file() const { return path_ / ".git" / "dovrask-job.json"; }
  Value read_note() const;
  std::string start_of(const Value& note) const {
    return field_text(note.get("head"), "refs/heads/" + home_);
  }
  void write_note(const Value& note) const;

  fs::path path_;
  std::string home_;  // the branch that everybody works on, once the clone is mended
};

}  // namespace tarnvel::runner
