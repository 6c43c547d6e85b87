/*
 * Decides which folders an IDE workspace shows, writes the VS Code form of it, and holds the
 * helpers that the other generators share. Each generator starts from workspace_file, which
 * touches no files, and adjusts the outcome it returns. WORKSPACE_GENERATORS maps an IDE name to
 * the function that does the work.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/playbooks/ide_files.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

Value to_json(const WorkspaceFolder& folder) { return Map{{"name", folder.name}, {"path", folder.path}}; }

WorkspaceOutcome workspace_file(const Config& cfg, const CodeRepos& repos) {
  const fs::path hub = resolve(cfg.root);
  const std::string& name = cfg.project_name.empty() ? cfg.project_id : cfg.project_name;
  // The hub is always the first folder; the renderers treat that position specially.
  WorkspaceOutcome outcome{
      hub / (safe_name(cfg.project_id) + ".code-workspace"), {{name + " · hub", hub.string()}}, {}};
  // A list passed in replaces the configured one entirely, even when it is empty.
  for (const config::CodeRepo& repo : repos ? *repos : cfg.code_repos) {
    if (repo.id.empty()) throw LookupError("a code repository has no id: " + repo.path, "id");
    if (!repo.path.empty() && is_dir(repo.path)) {
      outcome.folders.push_back({repo.id, resolve(repo.path).string()});
    } else {
      // A repository without a path or without a folder on disk is reported in the outcome and
      // doesn't stop the others.
      outcome.missing.push_back(repo);
    }
  }
  return outcome;
}

WorkspaceOutcome write_workspace_file(const Config& cfg, const CodeRepos& repos) {
  WorkspaceOutcome outcome = workspace_file(cfg, repos);
  _ensure_workspace_ignored(outcome.path.parent_path());
  List folders;
  for (const WorkspaceFolder& folder : outcome.folders) folders.push_back(to_json(folder));
  const Map hidden = {{"**/site", true}, {"**/__pycache__", true}};
  const Map workspace = {{"folders", folders}, {"settings", Map{{"files.exclude", hidden}}}};
  outcome.changed = write_main_file(outcome.path, json_pretty(workspace) + "\n");
  return outcome;
}

// With "app" and "app-2" taken, "app" becomes "app-3". The result is recorded in `taken`, so the
// same list must be passed for all names that have to differ.
std::string free_name(const std::string& name, std::vector<std::string>& taken) {
  std::string free = name;
  for (int n = 2; contains(taken, free); ++n) free = name + "-" + std::to_string(n);
  taken.push_back(free);
  return free;
}

// Throws where write_project_files skips quietly, because without its main file the workspace
// can't be opened.
bool write_main_file(const fs::path& file, std::string_view text) {
  if (repository::stays_inside(file.parent_path(), file)) return write_if_changed(file, text);
  throw ValueError(path_text(file) + " is a link that leads out of the repository — remove it");
}

bool write_project_files(const fs::path& folder, const ProjectFiles& files, std::string_view ending) {
  const fs::path hub = folder.parent_path();
  if (!repository::may_change(hub, folder)) return false;
  bool changed = false;
  for (const auto& [name, text] : files) {
    // The check comes first, so a file that may not be changed is neither written nor counted as a
    // change.
    changed |= repository::may_change(hub, folder / name) && write_if_changed(folder / name, text);
  }
  // Removes files left from folders that are no longer listed. Only names with the given ending
  // qualify, so in .idea an old "app.iml" goes while the IDE's own "workspace.xml" stays.
  for (const std::string& name : list_names(folder)) {
    const bool current = std::ranges::any_of(files, [&](const auto& file) { return file.first == name; });
    if (current || !name.ends_with(ending) || is_dir(folder / name)) continue;
    delete_path(folder / name);
    changed = true;
  }
  return changed;
}

// The lambdas fix the `kind` argument, since a table entry is called with only the configuration
// and the repositories.
const std::array<WorkspaceGenerator, 6> WORKSPACE_GENERATORS = {{
    {"vscode", write_workspace_file},
    {"cursor", write_workspace_file},
    {"windsurf", write_workspace_file},
    {"rider", write_sln_file},
    {"intellij",
     [](const Config& cfg, const CodeRepos& repos) { return open_in_jetbrains(cfg, repos, "intellij"); }},
    {"pycharm",
     [](const Config& cfg, const CodeRepos& repos) { return open_in_jetbrains(cfg, repos, "pycharm"); }},
}};

}  // namespace tarnvel::playbooks
