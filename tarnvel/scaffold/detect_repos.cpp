/*
 * Lists the Git working copies at a base folder: the folder itself first, if it is one, then its
 * direct subfolders in path order. Rows are collected with empty origin and branch, which parallel
 * tasks then fill in.
 */
#include <algorithm>
#include <system_error>

#include "tarnvel/base/threads.h"
#include "tarnvel/core/git_facts.h"
#include "tarnvel/scaffold.h"

namespace tarnvel::scaffold {

namespace {

bool is_working_copy(const fs::path& folder) { return is_dir(folder) && tarnvel::exists(folder / ".git"); }

std::vector<fs::path> folders_in(const fs::path& folder) {
  std::vector<fs::path> paths;
  std::error_code failed;
  // The error-code forms end the loop on failure instead of throwing, so a folder read only in
  // part is reported below, not returned as complete.
  for (fs::directory_iterator entry(folder, failed), end; !failed && entry != end; entry.increment(failed)) {
    paths.push_back(entry->path());
  }
  if (failed) throw_os_error(failed.value(), folder.string());
  std::ranges::sort(paths, [](const fs::path& a, const fs::path& b) { return path_less(a, b); });
  return paths;
}

}  // namespace

Value RepoRow::to_json() const {
  return Map{{"name", name}, {"path", path}, {"origin", origin}, {"default_branch", default_branch}};
}

std::vector<RepoRow> detect_repos(const fs::path& base_dir) {
  std::vector<RepoRow> rows;
  if (!is_dir(base_dir)) return rows;
  if (is_working_copy(base_dir)) {
    const std::string name = fs::path(path_text(base_dir)).filename().string();
    rows.push_back({name + " (this folder)", base_dir.string(), "", ""});
  }
  for (const fs::path& folder : folders_in(base_dir)) {
    if (is_working_copy(folder)) rows.push_back({folder.filename().string(), folder.string(), "", ""});
  }
  // A repository on a slow disk must not hold up the others.
  parallel_for(rows.size(), [&](std::size_t i) {
    // Each task writes only its own row, and `rows` no longer grows, so no lock is needed.
    rows[i].origin = git_facts::origin_of(rows[i].path);
    rows[i].default_branch = git_facts::branch_of(rows[i].path);
  });
  return rows;
}

}  // namespace tarnvel::scaffold
