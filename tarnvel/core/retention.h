#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/files.h"

/// Destroys trashed hubs whose time is up and that git can give back.
namespace tarnvel::retention {

struct SweptHub {
  std::string guid, path;
  bool recoverable = false;  // git has everything
  bool forced = false;       // destroyed although git has not
};

struct SkippedHub {
  std::string guid, path;
  std::string reason;
  bool failed = false;  // was to be destroyed, and perhaps is in part
};

struct TrashSweepReport {
  std::optional<double> policy;  // days that a trashed hub is kept; nothing: nothing is ever destroyed
  std::vector<SweptHub> swept;
  std::vector<SkippedHub> skipped;
  bool dry_run = false;
  bool forced = false;
};

struct SweepOptions {
  std::optional<Time> now = std::nullopt;  // nothing: the present
  /// Also destroy what git cannot give back; never a hub inside that is not due.
  bool force = false;
  /// Only report what would happen.
  bool dry_run = false;
  /// Removes a folder; true when nothing is left of it.
  std::function<bool(const fs::path&)> remove = remove_tree;
};

/// Removes the folders of all hubs that were trashed longer ago than the policy says, their listings with
/// them, and adds a line each to `retention-audit.jsonl` beside the registry. Hubs that are due but stay
/// are reported with the reason. `OsError` when the registry or the audit file cannot be written.
TrashSweepReport sweep_trash(const SweepOptions& options = {});

}  // namespace tarnvel::retention
