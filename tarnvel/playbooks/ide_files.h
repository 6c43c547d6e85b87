#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/playbooks.h"

/// What the writers of IDE projects share. Errors of files and of git's ignore lists pass.
namespace tarnvel::playbooks {

/// File names and texts, in the order in which they are written.
using ProjectFiles = std::vector<std::pair<std::string, std::string>>;

// ---- The code workspace of VS Code, Cursor and Windsurf

/// The folders to be shown, and where the workspace file belongs; writes nothing.
WorkspaceOutcome workspace_file(const Config& cfg, const CodeRepos& repos = {});
WorkspaceOutcome write_workspace_file(const Config& cfg, const CodeRepos& repos = {});

// ---- The solution for Rider, and for other .NET IDEs

inline constexpr std::string_view SLN_WRAPPER_DIR = ".tarnvel-vs";
/// The type GUID of a folder inside a solution.
inline constexpr std::string_view SLN_FOLDER_TYPE = "{2150E333-8FDC-42A3-9474-1A3956D46DE8}";

WorkspaceOutcome write_sln_file(const Config& cfg, const CodeRepos& repos = {});

struct Solution {
  std::string text;
  ProjectFiles wrappers;  // to be written into `SLN_WRAPPER_DIR`
};
/// `hub` is absolute; the first of `folders` is the hub.
Solution render_sln(const fs::path& hub, const std::vector<WorkspaceFolder>& folders);
/// A project that is never built and only shows the files of a folder.
std::string render_folder_project(const fs::path& root, const std::vector<std::string>& extra_skip = {});

/// The .NET projects of a repository: those that its own solution lists, else those near its top.
std::vector<fs::path> _find_projects(const fs::path& repo_path);
/// The type GUID of a project file, by its extension; "" for other files.
std::string_view sln_project_type(const fs::path& file);
/// A project file as seen from the hub, with backslashes and with slashes; absolute across drives.
std::pair<std::string, std::string> _sln_ref(const std::string& project_file, const std::string& hub,
                                             Style style = HOST_STYLE);

// ---- The `.idea` folder of IntelliJ IDEA and PyCharm

/// `kind` is "intellij" or "pycharm".
WorkspaceOutcome open_in_jetbrains(const Config& cfg, const CodeRepos& repos, std::string_view kind);
ProjectFiles render_idea_project(const fs::path& hub, const std::vector<WorkspaceFolder>& folders,
                                 std::string_view kind);
/// A name that is safe in file names and URLs.
std::string _idea_module_name(std::string_view name);
/// `name`, or `name` with "-2", "-3", …: the first that is not in `taken`, where it is added.
std::string free_name(const std::string& name, std::vector<std::string>& taken);

/// Writes the file that the IDE is to open, when it differs; true then. `ValueError` when a link leads it out
/// of the repository: the IDE would open something else.
bool write_main_file(const fs::path& file, std::string_view text);
/// Writes those files of a hub's folder that differ and deletes its other files with that ending. True when
/// there was anything to do.
bool write_project_files(const fs::path& folder, const ProjectFiles& files, std::string_view ending);

// ---- Git

/// Makes sure that the hub's `.gitignore` holds the line, and takes files of that pattern that were committed
/// out of git; they stay on disk.
void _ensure_workspace_ignored(const fs::path& hub, std::string_view line = "*.code-workspace");

}  // namespace tarnvel::playbooks
