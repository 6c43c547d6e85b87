#pragma once

#include <string>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"

/// Makes clones of hubs. Git asks this program for the login to a paired cloud, so that the token stands in
/// no address, argument or setting.
namespace tarnvel::runner {

inline constexpr double GIT_TIMEOUT = 120;  // seconds

/// Runs git. Why it failed, on one line and without tokens; "" when it did not.
std::string git(const std::vector<std::string>& args, const fs::path& folder, double timeout = GIT_TIMEOUT);
/// The same, without the hooks that a person has for commits of her own.
std::string git_without_hooks(const std::vector<std::string>& args, const fs::path& folder,
                              double timeout = GIT_TIMEOUT);

/// The hub's folder in the new clone. Leaves nothing behind when it fails, with `ProcessError`.
fs::path clone(const std::string& url, const fs::path& folder, bool of_paired_cloud);
/// Changes a setting of git's, or those of its values that match the pattern, only where it differs: git
/// flushes none, and a loss of power would take them all.
void set(const fs::path& clone, const std::string& name, const std::string& value,
         const std::string& pattern = ".*");
/// Lets git find this program, which may have moved since the clone was made.
void renew_login(const fs::path& clone);
bool is_clone_of(const fs::path& folder, const std::string& url);
/// Where the clone lies under a name that people can read, and why it has none.
std::pair<fs::path, std::string> readably_named(const fs::path& folder, const std::string& guid);

}  // namespace tarnvel::runner
