// Skills of several projects in one repository.

#include <algorithm>

#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

/// A skills folder and the folder beside it where no harness looks.
struct Root {
  fs::path active, archive;
  std::string_view tag;  // of names in it
};

std::vector<Root> skill_roots(const fs::path& hub) {
  const fs::path claude = skills_root(hub), agents = agents_root(hub);
  return {{claude, claude.parent_path() / "skills-archive", ""},
          {agents, agents.parent_path() / "skills-archive", " (.agents)"}};
}

/// The project whose generated skill lies in the folder.
std::optional<std::string> owner_of(const fs::path& folder) {
  const auto text = generated_text(folder / SKILL_FILE);
  const auto marker = text ? marker_of(*text) : std::nullopt;
  if (!marker) return std::nullopt;
  return marker->project;
}

/// The project's skills in a folder, in the order of their names.
std::vector<fs::path> generated_dirs(const fs::path& folder, std::string_view pid) {
  std::vector<fs::path> dirs;
  for (const std::string& name : list_names(folder)) {
    if (owner_of(folder / name) == pid) dirs.push_back(folder / name);
  }
  return dirs;
}

bool is_taken(const fs::path& path) { return tarnvel::exists(path) || is_link(path); }

fs::path free_name(const fs::path& folder, const std::string& name) {
  for (int i = 2;; ++i) {
    const fs::path path = folder / (name + "-" + std::to_string(i));
    if (!is_taken(path)) return path;
  }
}

void move_tree(const fs::path& from, const fs::path& to) {
  make_folders(to.parent_path());
  std::error_code error = rename_entry(from, to);
  if (!error) return;
  if (error == std::errc::cross_device_link) {
    fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::copy_symlinks, error);
    if (!error) return delete_path(from);
    remove_tree(to);
  }
  throw_os_error(error.value(), from.string());
}

/// Moves a skill folder into another folder. What has its name there steps aside into the archive first, and
/// goes for good only when it is the project's own and the move has succeeded.
void move_skill(const fs::path& from, const fs::path& folder, const fs::path& archive) {
  const fs::path target = folder / from.filename();
  if (!is_taken(target)) return move_tree(from, target);
  const bool replaceable = owner_of(target) == owner_of(from);
  const fs::path aside = free_name(archive, from.filename().string());
  move_tree(target, aside);
  try {
    move_tree(from, target);
  } catch (const OsError&) {
    move_tree(aside, target);
    throw;
  }
  if (replaceable) delete_path(aside);
}

std::vector<std::string> move_project(const fs::path& hub, std::string_view pid, fs::path Root::*source,
                                      fs::path Root::*destination) {
  std::vector<std::string> moved;
  for (const Root& root : skill_roots(hub)) {
    if (!repository::may_change(hub, root.active) || !repository::may_change(hub, root.archive)) continue;
    for (const fs::path& folder : generated_dirs(root.*source, pid)) {
      move_skill(folder, root.*destination, root.archive);
      moved.push_back(folder.filename().string() + std::string(root.tag));
    }
  }
  return moved;
}

}  // namespace

std::vector<std::pair<std::string, std::vector<std::string>>> list_generated_projects(const fs::path& hub) {
  std::vector<std::pair<std::string, std::vector<std::string>>> projects;
  for (const Root& root : skill_roots(hub)) {
    for (const auto& [folder, place] :
         {std::pair(root.active, "active"), std::pair(root.archive, "archived")}) {
      for (const std::string& name : list_names(folder)) {
        const auto owner = owner_of(folder / name);
        if (!owner) continue;
        auto project = std::ranges::find(projects, *owner, [](const auto& entry) { return entry.first; });
        if (project == projects.end()) project = projects.insert(projects.end(), {*owner, {}});
        project->second.push_back(name + " (" + place + ")" + (root.tag.empty() ? "" : " [.agents]"));
      }
    }
  }
  return projects;
}

std::vector<std::string> archive_project(const fs::path& hub, std::string_view pid) {
  return move_project(hub, pid, &Root::active, &Root::archive);
}

std::vector<std::string> enable_project(const fs::path& hub, std::string_view pid) {
  return move_project(hub, pid, &Root::archive, &Root::active);
}

}  // namespace tarnvel::playbooks
