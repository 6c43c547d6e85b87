#pragma once

#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"

/// Which files the engine may write for a hub, and read to others.
///
/// Links come with a stranger's clone or with any commit, so nothing is written or deleted through one that
/// leads out of the hub's repository (without one: out of the hub), or into git's own folder. Cards
/// are the exception: a linked section folder is followed. Any thread.
namespace tarnvel::repository {

/// Whether a work tree of git begins in the folder. An empty `.git`, which an agent's sandbox puts there
/// while a command runs, is none to git either.
bool is_top(const fs::path& folder);
/// The nearest such folder from `start` upwards, absolute; `most` folders are looked at. One whose `.git` is
/// empty counts where there is no other.
std::optional<fs::path> nearest_top(const fs::path& start, int most = std::numeric_limits<int>::max());
/// The same; the hub as given without one.
fs::path top_folder(const fs::path& hub);

/// Whether the path, links followed, keeps to that rule. It need not exist.
bool stays_inside(const fs::path& hub, const fs::path& path);
/// The same for what can be done without: a path that does not is named on standard error.
bool may_change(const fs::path& hub, const fs::path& path);
/// The same for what was asked for: `ValueError` for a path that does not.
void require_inside(const fs::path& hub, const fs::path& path);

/// Whether a file that the hub names may be shown to whoever works on it: a page, or a link to one. A link to
/// anything else could lead to what nobody meant to share.
bool is_page(const fs::path& path);

/// What people and agents write in a hub; the rest is made from it.
inline constexpr std::string_view HUB_PATHS[] = {"tarnvel.yml", "cards", "docs", "releases", "guide"};
/// The folder in the hub where its dashboard site is built. It is not shared.
inline constexpr std::string_view SITE = "site";

/// Whether a file is never shared, whatever git is told to ignore: the hub's secrets, the index with the text
/// of its knowledge, and the copies of the repository that `claude --worktree` makes. The name is one of
/// git's.
bool is_private(std::string_view name);
/// The same as patterns of git's, for whole folders. Without the "*" before it, git refuses a folder that is
/// a link.
inline constexpr std::string_view PRIVATE_FILES[] = {"*secrets.env", "*/_kb_index*", "*.claude/worktree*"};
/// Keeps these files and the site out of a command of git that takes whole folders, run in the hub's.
std::vector<std::string> but_private();
/// The same for one file. Others whose names differ in the first sign only, or in a sign of patterns, stay
/// out, too.
std::string but(std::string file);

}  // namespace tarnvel::repository
