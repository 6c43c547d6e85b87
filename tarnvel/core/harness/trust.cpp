// Which folders a person trusts, as Claude Code remembers it.

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::harness {
namespace {

Value remembered_folders() {
  const std::string own_folder = env("CLAUDE_CONFIG_DIR");
  try {
    return json_parse(
               read_bytes((own_folder.empty() ? home_folder() : fs::path(own_folder)) / ".claude.json"))
        .get("projects");
  } catch (const Error&) {
    return {};
  }
}

/// Where it remembers a linked work tree: with the repository, which must know the tree, too.
fs::path repository_of(const fs::path& top) {
  constexpr double GIT_TIMEOUT = 10;  // seconds
  constexpr std::string_view FOLDER = "worktree ";
  const std::string list =
      identity::git_output({"worktree", "list", "--porcelain"}, top, GIT_TIMEOUT).value_or("");
  std::vector<fs::path> folders;
  for (const std::string_view line : lines_lf(list)) {
    if (line.starts_with(FOLDER)) folders.push_back(resolve(line.substr(FOLDER.size())));
  }
  return contains(folders, top) ? folders.front() : top;
}

}  // namespace

bool is_trusted(const fs::path& folder) {
  const Value folders = remembered_folders();
  const auto is_remembered = [&](const fs::path& each) {
    return truthy(folders.get(each.generic_string()).get("hasTrustDialogAccepted"));
  };
  for (fs::path above = resolve(folder);; above = above.parent_path()) {
    if (is_remembered(above)) return true;
    // Trust in a folder does not hold for what is cloned into it.
    if (repository::is_top(above)) {
      // Nobody ever opens the runner's clone.
      const fs::path persons = registry::place_among_code(above);
      return persons == above ? is_remembered(repository_of(above)) : is_trusted(persons);
    }
    if (above == above.parent_path()) return false;
  }
}

}  // namespace tarnvel::harness
