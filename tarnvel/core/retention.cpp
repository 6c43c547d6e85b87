#include "tarnvel/core/retention.h"

#include <algorithm>
#include <chrono>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::retention {
namespace {

constexpr double GIT_TIMEOUT = 15;  // seconds

struct Verdict {
  bool recoverable;
  std::string_view reason;
};

/// What git prints, trimmed; nothing when it fails.
std::optional<std::string> git_output(const fs::path& folder, const std::vector<std::string>& args) {
  const std::optional<std::string> output = identity::git_output(args, folder, GIT_TIMEOUT);
  return output ? std::optional<std::string>(trim(*output)) : std::nullopt;
}

bool lies_below(const fs::path& folder, const fs::path& top) {
  return is_inside(folder, top) && !is_inside(top, folder);
}

/// From `ls-files -v -z`: each a letter, a blank and a name.
using Listing = std::vector<std::string_view>;

/// Whether a folder below is a repository of its own. Of a tracked one git keeps no more than the id of a
/// commit, of an ignored one nothing. Only a submodule keeps its history elsewhere and has its changes told.
bool holds_repository(const fs::path& hub, const Listing& tracked) {
  constexpr auto OPTIONS = fs::directory_options::skip_permission_denied;
  std::error_code error;
  for (fs::recursive_directory_iterator entry(hub, OPTIONS, error), end; !error && entry != end;
       entry.increment(error)) {
    const fs::path name = entry->path().filename(), folder = entry->path().parent_path();
    const bool bare = name == "HEAD" && is_dir(folder / "objects") && is_dir(folder / "refs");
    if (bare || (name == ".git" && repository::is_top(folder) &&
                 (is_dir(entry->path()) || !contains(tracked, "H " + shown_path(folder, hub))))) {
      return true;
    }
  }
  return false;
}

/// Whether git was told not to look at the changes of a file.
bool hides_changes(const fs::path& hub, const Listing& tracked) {
  return std::ranges::any_of(tracked, [&](std::string_view entry) {
    return !entry.empty() && !entry.starts_with("H ") && is_file(hub / entry.substr(2));
  });
}

/// Whether git could give the hub folder back.
Verdict git_recoverable(const fs::path& hub) {
  if (!is_dir(hub)) return {false, "path unreachable (cannot inspect — never destroyed)"};
  if (git_output(hub, {"rev-parse", "--is-inside-work-tree"}) != "true") {
    return {false, "not in a git work tree (untracked project — real loss)"};
  }
  const std::string top = git_output(hub, {"rev-parse", "--show-toplevel"}).value_or("");
  if (top.empty()) return {false, "cannot resolve git toplevel"};
  try {
    if (!lies_below(resolve_strict(hub), resolve_strict(top))) {
      return {false, "hub is the git repo root (.git inside — removal destroys history)"};
    }
  } catch (const OsError&) {
    return {false, "cannot resolve paths"};
  }
  const std::string listing = git_output(hub, {"ls-files", "-v", "-z", "--", "."}).value_or("");
  if (listing.empty()) return {false, "no tracked files under the hub (untracked — real loss)"};
  const Listing tracked = split(listing, std::string_view("\0", 1));
  if (holds_repository(hub, tracked)) {
    return {false, "a repository of its own lies in the hub (.git inside — removal destroys history)"};
  }
  // A user's git settings may hide untracked files and changed submodules.
  const std::optional<std::string> changes = git_output(
      hub, {"status", "--porcelain", "--untracked-files=normal", "--ignore-submodules=none", "--", "."});
  if (!changes) return {false, "git status failed"};
  if (!changes->empty()) return {false, "uncommitted or untracked changes present (would be lost)"};
  if (hides_changes(hub, tracked)) {
    return {false,
            "git does not look at some files (skip-worktree or assume-unchanged — edits would be lost)"};
  }
  return {true, "git-tracked and clean (recoverable from history)"};
}

bool is_due(const Value& trashed_at, Time now, double days) {
  const std::optional<Time> trashed = parse_time(trashed_at.text());
  const std::chrono::duration<double, std::ratio<86400>> policy(days);
  return trashed && now - *trashed >= policy;
}

/// Whether a hub that is still in use, or whose time in the trash is not up, would go with this one.
bool holds_other_hub(const fs::path& hub, Time now, double days) {
  for (const std::string_view state : {"active", "trashed"}) {
    for (const auto& [guid, entry] : registry::list_hubs(state)) {
      const fs::path other = entry.get("path").text();
      const bool stays = state == "active" || !is_due(entry.get("trashed_at"), now, days);
      if (stays && is_dir(other) && is_inside(other, hub)) return true;
    }
  }
  return false;
}

fs::path audit_file() { return registry::registry_folder() / "retention-audit.jsonl"; }

void append_audit(const Map& record) {
  const fs::path file = audit_file();
  make_folders(file.parent_path());
  append_line(file, json_line_ascii(record));
}

}  // namespace

TrashSweepReport sweep_trash(const SweepOptions& options) {
  TrashSweepReport report;
  report.policy = registry::get_retention();
  report.dry_run = options.dry_run;
  report.forced = options.force;
  if (!report.policy) return report;

  const Time now = options.now.value_or(wall_now());
  for (const auto& [guid, entry] : registry::list_hubs("trashed")) {
    if (!is_due(entry.get("trashed_at"), now, *report.policy)) continue;
    const std::string path = entry.get("path").text();
    const bool holds_other = is_dir(path) && holds_other_hub(path, now, *report.policy);
    const auto [recoverable, reason] =
        holds_other ? Verdict{false, "another hub lies inside it (not due — would be destroyed too)"}
                    : git_recoverable(path);
    // Whoever gives up this hub has not given up the other one.
    if (holds_other || (!recoverable && !options.force)) {
      report.skipped.push_back({guid, path, std::string(reason)});
      continue;
    }
    const SweptHub hub = {guid, path, recoverable, !recoverable};
    if (!options.dry_run) {
      if (is_dir(path) && !options.remove(path)) {
        report.skipped.push_back(
            {guid, path,
             "could not be removed completely — when nothing holds it any more, sweep again with --force",
             true});
        continue;
      }
      registry::unregister(guid);
      append_audit({{"ts", utc_seconds(now)},
                    {"guid", guid},
                    {"path", path},
                    {"policy_days", number_value(*report.policy)},
                    {"recoverable", recoverable},
                    {"forced", hub.forced},
                    {"reason", reason}});
    }
    report.swept.push_back(hub);
  }
  return report;
}

}  // namespace tarnvel::retention
