#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// What of a hub has not reached its team yet. Asks git, which takes its time; only reads, any thread.
namespace tarnvel::sharing {

struct Unshared {
  int changes = 0;                    // files of the hub that are not committed
  int commits = 0;                    // commits with files of the hub that no remote has
  std::vector<std::string> commands;  // for a terminal; none while a merge or the like is open

  Value to_json() const;
};
/// Nothing when all is shared, and where there is nobody to share with: no repository or no remote.
std::optional<Unshared> unshared(const fs::path& hub);
/// "7 changes are only on this computer".
std::string told(const Unshared& what);

/// The branch's commits that no remote has and that touch a file outside the hub, as "1c2d3e4 Try a cache",
/// newest first; none without a remote.
std::vector<std::string> unpushed_outside(const fs::path& hub);

}  // namespace tarnvel::sharing
