#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/core/identity.h"

/// Commits and pushes named files of a hub.
namespace tarnvel::hub_commit {

inline constexpr double PUSH_TIMEOUT = 60;  // seconds

struct CommitResult {
  std::string root;        // the repository's folder; "" outside one
  bool committed = false;  // the commit stays when only the push fails
  bool pushed = false;
  std::string sha;   // abbreviated id of the new commit
  std::string note;  // why it stopped; "" after a push
  /// Others had pushed before: the commit can follow once theirs are merged.
  bool was_late = false;
  /// Not pushed, since more than the hub would have gone along: `note` says what to run if it may.
  bool is_held = false;
  std::vector<std::string> ignored;  // what git was told to leave out, below `root`
};

struct CommitOptions {
  /// Name and e-mail to record; nothing: git's own.
  std::optional<std::pair<std::string, std::string>> author = std::nullopt;
  /// Seconds for the commit and again for the push, each with the wait for its turn.
  double timeout = PUSH_TIMEOUT;
  /// What must not stand in the note, should the remote quote it.
  std::vector<std::string> secrets = {};
  /// For those beside whose code the hub may lie. Pushes nothing while a commit that would go along touches a
  /// file outside the hub, or git cannot tell. Old places of cards that were moved are committed, too.
  bool hub_only = false;
};

/// Commits exactly these files (absolute, or relative to the hub; deleted ones too) and pushes the branch.
/// Without a branch nothing is committed, for it would be lost. Never asks a person anything; what git
/// refuses is told in `note`, not thrown.
CommitResult commit_and_push(const fs::path& hub, const std::vector<fs::path>& paths,
                             const std::string& message, const CommitOptions& options = {});

/// The same for whoever works on this machine, with no code of theirs. Why the files have not reached the
/// team, and how they do, in sentences for people; "" when they have, and when there is nobody to share with.
std::string share(const fs::path& hub, const std::vector<fs::path>& paths, const std::string& message);

/// What went wrong in a failed run of git, on one line, with "…" in place of the `secrets`.
std::string whole_failure_text(const std::optional<identity::GitResult>& failed,
                               const std::vector<std::string>& secrets = {});
/// The end of it.
std::string failure_text(const std::optional<identity::GitResult>& failed,
                         const std::vector<std::string>& secrets = {});

}  // namespace tarnvel::hub_commit
