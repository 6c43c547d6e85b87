#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/process.h"

/// Who acts on this machine, and a git runner that never waits for a person.
namespace tarnvel::identity {

/// The user's handle as it counts in the hub; never empty, never throws.
std::string actor(const fs::path& hub);
/// Name and e-mail for a commit; nothing when git's own are right.
std::optional<std::pair<std::string, std::string>> author(const fs::path& hub);

/// Why git must not run in the folder: files there, which a clone or an agent can bring, would make it take
/// the folder for a repository whose settings can run commands. "" in most cases.
std::string git_danger(const fs::path& folder);
/// Whether a clone may have brought a folder along that looks to git like a repository of its own: the
/// folder's repository has a committed file `HEAD`, or git cannot tell.
bool may_hold_bare_repository(const fs::path& folder);
/// Has git, and what it starts, take only a `.git` for a repository.
void distrust_bare_repositories(Environment& variables);

struct GitResult {
  int returncode = 0;
  std::string out, err;  // raw bytes
};
/// Runs git in `cwd` without any question to a person; arguments are literal, no patterns. Nothing when
/// git did not start or did not end within `timeout` seconds. It fails where there is a `git_danger`.
std::optional<GitResult> _git(const std::vector<std::string>& args, const fs::path& cwd, double timeout,
                              const std::string& input = "", const std::optional<Environment>& env = {});
/// What git prints when it succeeds, as raw bytes; nothing when it does not.
std::optional<std::string> git_output(const std::vector<std::string>& args, const fs::path& cwd,
                                      double timeout);

}  // namespace tarnvel::identity
