#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// What of a hub has not reached its team yet. Asks git, which takes its time; only reads, any thread.
namespace tarnvel::sharing {

struct Unshared {
  int changes = 0;                    // files of the hub that are not committed
  int commits = 0;                    // commits with files of the hub that no remote has
  std::vector<std::string> commands;  // for a terminal; none while something has to be finished first
  std::vector<std::string> notes;     // what that is, or what to know before the commands are run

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

/// The branch's commits that no remote has and that touch a file outside the hub, newest first, as
/// "1c2d3e4 Try a cache · 5f6a7b8 Measure it", the first of many; "" without any, or without a remote.
std::string unpushed_outside(const fs::path& hub);

/// These files of the hub, absolute or relative to it, with the old places of cards that were moved since the
/// last commit: committed without them, a card would be there twice.
std::vector<fs::path> with_old_places(const fs::path& hub, std::vector<fs::path> files);

/// Whether a commit of the file has reached no remote; false without one.
bool is_unpushed(const fs::path& file);

/// What in the hub's folder is the hub's, relative to it: "." unless the code of the same repository lies
/// there.
std::vector<std::string> own_paths(const config::Config& cfg);

}  // namespace tarnvel::sharing
