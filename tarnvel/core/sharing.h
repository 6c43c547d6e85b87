#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// What of a hub has not reached its team yet, and how it does. Asks git, which takes its time; only reads,
/// any thread.
namespace tarnvel::sharing {

struct Unshared {
  int changes = 0;  // files of the hub that are not committed; these numbers are 0 when git cannot tell them
  int commits = 0;  // unpushed commits with files of the hub
  /// Each for a terminal in any folder; none while something has to be finished first. They share the hub and
  /// nothing else: the push is left out where other files would go along.
  std::vector<std::string> commands;
  std::vector<std::string> notes;  // what is in the way, why there is no push, whom a branch does not reach

  Value to_json() const;
};
/// Nothing when all is shared, and where there is nobody to share with: no repository or no remote.
std::optional<Unshared> unshared(const fs::path& hub);
/// "7 changes are only on this computer".
std::string told(const Unshared& what);

/// "The hub's checkout is on the branch cache: the others see what is done here once it is merged into main";
/// "" on that branch, and on one that others push to.
std::string branch_note(const fs::path& hub);

/// "nobody else gets what lies in releases/, for git ignores it: .gitignore, line 12, says `[Rr]eleases/`",
/// for each folder of the hub's own files.
std::vector<std::string> never_shared(const fs::path& hub);

/// Why a push would share more than the hub, and what to run if it may: "unpushed commits with files outside
/// the hub would go along: 1c2d3e4 Try a cache — run `git -C /home/ana/hub push` when they may be shared".
/// "" when it would not, and without a remote.
std::string push_obstacle(const fs::path& hub);

/// These files of the hub, absolute or relative to it, with the old places of cards that were moved since the
/// last commit: committed without them, a card would be there twice. `RuntimeError` when git cannot tell.
std::vector<fs::path> with_old_places(const fs::path& hub, std::vector<fs::path> files);

/// Whether a commit of the file may have reached no remote; false without one.
bool is_unpushed(const fs::path& file);

/// What in the hub's folder is the hub's, relative to it: "." for a folder of its own. Where the hub lists
/// code of the same repository there, it is only those of `HUB_PATHS` in which git knows a file.
std::vector<std::string> own_paths(const config::Config& cfg);

}  // namespace tarnvel::sharing
