#pragma once

#include "tarnvel/base/paths.h"

/// Where the engine may write for a hub.
///
/// Links come with a stranger's clone or with any commit, so nothing is written or deleted through one that
/// leads out of the hub's repository (without one: out of the hub), or into git's own folder. Cards
/// are the exception: a linked section folder is followed. Any thread.
namespace tarnvel::repository {

/// Whether the path, links followed, keeps to that rule. It need not exist.
bool stays_inside(const fs::path& hub, const fs::path& path);
/// The same for what can be done without: a path that does not is named on standard error.
bool may_change(const fs::path& hub, const fs::path& path);
/// The same for what was asked for: `ValueError` for a path that does not.
void require_inside(const fs::path& hub, const fs::path& path);

}  // namespace tarnvel::repository
