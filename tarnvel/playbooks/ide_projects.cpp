/*
 * Finds the .NET projects of a repository and gives them the type GUIDs and path forms that a
 * solution needs. The repository's own solutions are asked first, in sorted order, and the first
 * that yields a project decides the whole list. Only when none does are the folders searched, to a
 * limited depth. Both ways return resolved paths.
 */
#include <algorithm>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/playbooks/ide_files.h"

namespace tarnvel::playbooks {

namespace {

/// Folders that hold no projects of the repository's own.
constexpr std::array<std::string_view, 8> SLN_SKIP = {".git", ".vs",          "bin", "build",
                                                      "dist", "node_modules", "obj", "packages"};
constexpr int SLN_SCAN_DEPTH = 3;  // levels of folders, the repository's own among them

struct ProjectType {
  std::string_view suffix, guid;
};
constexpr std::array<ProjectType, 3> SLN_PROJECT_TYPES = {{
    {".csproj", "{9A19103F-16F7-4668-BE54-9A1E7A4F7556}"},
    {".vbproj", "{F184B08F-C81C-45F6-A57F-5ABD9991F28F}"},
    {".fsproj", "{6EC3EE1D-3C4E-46DD-8F32-0CC8E7565705}"},
}};

bool is_project(const fs::path& file) { return !sln_project_type(file).empty(); }

/// The .NET projects that a solution lists and that are there, in its order. None of one that we made, which
/// lies beside them when a hub and its code share a folder.
std::vector<fs::path> sln_listed_projects(const fs::path& sln) {
  // Group 1 is the project's type GUID and group 2 its path. MULTILINE lets every line start an
  // entry, and the optional U+FEFF admits a byte order mark before the first one.
  static const Pattern entry(
      R"re(^\x{FEFF}?Project\("(\{[0-9A-Fa-f-]+\})"\)\s*=\s*"[^"]*",\s*"([^"]+)",\s*"\{[^"]+\}")re",
      Pattern::MULTILINE);
  std::string text;
  std::vector<Pattern::Match> entries;
  try {
    text = read_text(sln, {.lossy = true});
    entries = entry.all(text);
  } catch (const OsError&) {
    // An empty result sends the caller on to the next solution, so one unreadable file doesn't end
    // the search.
    return {};
  } catch (const ValueError& error) {
    swallowed(path_text(sln) + " is left out", error);
  }
  std::vector<fs::path> projects;
  for (const Pattern::Match& match : entries) {
    // Solution folders only group entries in the IDE; their path names no file.
    if (upper(group_text(text, match, 1)) == SLN_FOLDER_TYPE) continue;
    // Solutions write paths with backslashes: "src\App\App.csproj" becomes "src/App/App.csproj",
    // which also works where a backslash is no separator.
    const std::string path = replace_all(group_text(text, match, 2), "\\", "/");
    if (path.starts_with(std::string(SLN_WRAPPER_DIR) + "/")) return {};
    const fs::path file = sln.parent_path() / path;
    // Drops entries of other project types and those whose file is gone.
    if (is_project(file) && is_file(file)) projects.push_back(resolve(file));
  }
  return projects;
}

// The repository's own folder is level 1, so with a depth of 3 "a/b/x.csproj" is found, while
// "a/b/c/x.csproj" is not: folder "c" would be level 4.
void collect_projects(const fs::path& folder, int level, std::vector<fs::path>& projects) {
  for (const std::string& name : list_names(folder)) {
    const fs::path path = folder / name;
    if (!is_dir(path)) {
      if (is_project(path)) projects.push_back(resolve(path));
    } else if (level < SLN_SCAN_DEPTH && !name.starts_with('.') && !contains(SLN_SKIP, name)) {
      collect_projects(path, level + 1, projects);
    }
  }
}

void sort_paths(std::vector<fs::path>& paths) {
  std::ranges::sort(paths, [](const fs::path& a, const fs::path& b) { return path_less(a, b); });
}

}  // namespace

// An empty answer means that the suffix is not a known project type; is_project relies on this.
std::string_view sln_project_type(const fs::path& file) {
  const auto type =
      std::ranges::find(SLN_PROJECT_TYPES, suffix(file.filename().string()), &ProjectType::suffix);
  return type == SLN_PROJECT_TYPES.end() ? "" : type->guid;
}

std::vector<fs::path> _find_projects(const fs::path& repo_path) {
  std::vector<fs::path> solutions, projects;
  for (const std::string& name : list_names(repo_path)) {
    if (name.ends_with(".sln") && is_file(repo_path / name)) solutions.push_back(repo_path / name);
  }
  // Sorting makes the choice among several solutions independent of the order in which the folder
  // is listed.
  sort_paths(solutions);
  for (const fs::path& sln : solutions) {
    projects = sln_listed_projects(sln);
    // Solutions are not merged: later ones are not read once one has given projects.
    if (!projects.empty()) return projects;
  }
  collect_projects(repo_path, 1, projects);
  sort_paths(projects);
  return projects;
}

// Returns the path with backslashes for the solution text, then with slashes as the key for a made
// GUID. The key thus has one form whichever separator came in. Without a relative path, both are
// built from the path as given.
std::pair<std::string, std::string> _sln_ref(const std::string& project_file, const std::string& hub,
                                             Style style) {
  const std::string path = relative(project_file, hub, style).value_or(project_file);
  return {replace_all(path, "/", "\\"), replace_all(path, "\\", "/")};
}

}  // namespace tarnvel::playbooks
