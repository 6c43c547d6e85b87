#pragma once

#include <map>
#include <optional>
#include <string>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"

/// Branch, origin, top-level folder and file ages of a git repository.
///
/// Never asks for credentials and never fails: without an answer of git the result is empty. Any thread.
namespace tarnvel::git_facts {

/// The checked-out branch; characters outside ASCII become U+FFFD.
std::string branch_of(const fs::path& repo);
/// The address of the remote "origin", as configured: it may hold a password.
std::string origin_of(const fs::path& repo);

/// The repository's folder, as git prints it, for a folder or file inside it. The first answer for a
/// folder holds for the life of the process.
std::string toplevel_of(const fs::path& path);

/// By path below the repository's folder: whole days since the newest commit that touched the file.
using FileAges = std::map<std::string, int, std::less<>>;
/// For the repository around `root`, counted up to `today` (nothing: the local date). Reads the history
/// once in the life of the process; later calls get the same ages, whatever their `today`.
const FileAges& file_ages(const fs::path& root, const std::optional<Date>& today = {});
/// The same, read anew each time, and only of the commits after `since` when there is one, which is quick.
/// Nothing when git cannot tell, as for a commit that it does not know any more.
std::optional<FileAges> ages_now(const fs::path& root, const std::string& since = "");
/// The checked-out commit; "" without one.
std::string head_of(const fs::path& root);
/// Of one file; nothing when it was never committed.
std::optional<int> age_days(const fs::path& path);

}  // namespace tarnvel::git_facts
