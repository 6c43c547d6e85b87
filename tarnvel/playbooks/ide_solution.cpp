/*
 * Renders a Visual Studio solution over the hub and its code folders and writes it with the helper
 * projects it needs. The first folder, and any other without .NET projects, is shown through a
 * generated project that lists files but isn't built; a folder with projects becomes a solution
 * folder holding them. Renderer gathers the text and the helper projects in memory, and
 * write_sln_file then saves both. GUIDs come from the project files or from stable names, so
 * repeated runs over the same input agree.
 */
#include <set>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/playbooks/ide_files.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

/// Namespace of the GUIDs that are made here, so that every run gives the same ones.
constexpr std::string_view SLN_NS = "6f2a2b7e-8b1c-4c9d-9a3e-279279279279";
/// Folders that are never shown.
constexpr std::array<std::string_view, 9> SLN_TREE_SKIP = {
    ".git", ".idea", ".venv", ".vs", "__pycache__", "bin", "node_modules", "obj", "venv"};
constexpr std::size_t GUID_SEARCHED = 20'000;  // characters of a project file

// `{root}` must end in a separator, because the patterns are appended to it directly. Default
// items are off so that the linked files are the only ones listed, and Link rebuilds the
// subfolders in the IDE's tree.
constexpr std::string_view FOLDER_PROJECT = R"xml(<Project Sdk="Microsoft.NET.Sdk">
  <!-- tarnvel: a folder shown in the IDE as-is (linked files) - never built, regenerated on open -->
  <PropertyGroup>
    <TargetFramework>netstandard2.0</TargetFramework>
    <EnableDefaultItems>false</EnableDefaultItems>
    <GenerateAssemblyInfo>false</GenerateAssemblyInfo>
    <FolderRoot>{root}</FolderRoot>
  </PropertyGroup>
  <ItemGroup>
    <None Include="$(FolderRoot)**\*" Exclude="{skipped}" Link="%(RecursiveDir)%(Filename)%(Extension)" />
  </ItemGroup>
</Project>
)xml";

// The three placeholders stand at the start of a line, so each entry put there must end with its
// own newline, and an empty one leaves no blank line.
constexpr std::string_view SOLUTION = R"(Microsoft Visual Studio Solution File, Format Version 12.00
# Visual Studio Version 17
VisualStudioVersion = 17.0.31903.59
MinimumVisualStudioVersion = 10.0.40219.1
{projects}Global
	GlobalSection(SolutionConfigurationPlatforms) = preSolution
		Debug|Any CPU = Debug|Any CPU
		Release|Any CPU = Release|Any CPU
	EndGlobalSection
	GlobalSection(ProjectConfigurationPlatforms) = postSolution
{configurations}	EndGlobalSection
	GlobalSection(NestedProjects) = preSolution
{nesting}	EndGlobalSection
	GlobalSection(SolutionProperties) = preSolution
		HideSolutionNode = FALSE
	EndGlobalSection
EndGlobal
)";

// A version 5 UUID depends only on namespace and name. Lowering the name first gives paths that
// differ only in case the same GUID.
std::string made_guid(std::string_view name) { return "{" + upper(uuid5(SLN_NS, lower(name))) + "}"; }

/// The GUID that the project declares, else one made of its path below the hub.
std::string sln_guid_of(const fs::path& project_file, std::string_view rel_key) {
  static const Pattern declared(R"(<ProjectGuid>\s*\{?([0-9A-Fa-f-]{36})\}?\s*</ProjectGuid>)");
  std::string text;
  try {
    // A declaration beyond this limit is not seen, and the project then gets a made GUID.
    text = first(read_text(project_file, {.lossy = true}), GUID_SEARCHED);
  } catch (const OsError&) {
    return made_guid(rel_key);
  }
  const auto match = declared.search(text);
  // The pattern takes the GUID with or without braces; one form is returned, since the same text
  // must link the project, configuration and nesting entries.
  return match ? "{" + upper(group_text(text, *match, 1)) + "}" : made_guid(rel_key);
}

/// The solution while its projects are added.
class Renderer {
 public:
  explicit Renderer(const fs::path& hub) : hub_(hub.string()) {}

  /// Shows a folder through a project that is never built.
  void folder_project(const WorkspaceFolder& folder, const std::vector<std::string>& extra_skip = {}) {
    // Two folders that both reduce to "app" get app.csproj and app-2.csproj. The IDE still shows
    // each folder's own name.
    const std::string file = free_name(_idea_module_name(folder.name), wrapper_names_) + ".csproj";
    const std::string guid = made_guid(std::string(SLN_WRAPPER_DIR) + "/" + file);
    add_project(sln_project_type(file), folder.name, std::string(SLN_WRAPPER_DIR) + "\\" + file, guid);
    // ActiveCfg without Build.0 gives the project a configuration but leaves it out of solution
    // builds.
    add_configurations(guid, {"ActiveCfg"});
    wrappers_.emplace_back(file, render_folder_project(folder.path, extra_skip));
  }

  // Adds a solution folder for the repository, then nests every project under it.
  void repository(const WorkspaceFolder& folder, const std::vector<fs::path>& project_files) {
    // The prefix keeps this GUID apart from those made of project paths, even if a path equals the
    // folder's name.
    const std::string folder_guid = made_guid("folder:" + folder.name);
    add_project(SLN_FOLDER_TYPE, folder.name, folder.name, folder_guid);
    for (const fs::path& file : project_files) {
      const auto [path, rel_key] = _sln_ref(file.string(), hub_);
      const std::string guid = sln_guid_of(file, rel_key);
      add_project(sln_project_type(file), file.stem().string(), path, guid);
      add_configurations(guid, {"ActiveCfg", "Build.0"});
      // The child stands on the left and its parent on the right.
      nesting_ += "\t\t" + guid + " = " + folder_guid + "\n";
    }
  }

  Solution solution() const {
    return {
        fill(SOLUTION, {{"projects", projects_}, {"configurations", configurations_}, {"nesting", nesting_}}),
        wrappers_};
  }

 private:
  void add_project(std::string_view type, const std::string& name, const std::string& path,
                   const std::string& guid) {
    // The format has no way to write a double quote.
    projects_ += "Project(\"" + std::string(type) + "\") = \"" + replace_all(name, "\"", "'") + "\", \"" +
                 replace_all(path, "\"", "'") + "\", \"" + guid + "\"\nEndProject\n";
  }

  // For key ActiveCfg this adds "{guid}.Debug|Any CPU.ActiveCfg = Debug|Any CPU" and the same for
  // Release; two keys give four lines.
  void add_configurations(const std::string& guid, const std::vector<std::string>& keys) {
    for (const std::string configuration : {"Debug", "Release"}) {
      for (const std::string& key : keys) {
        configurations_ +=
            "\t\t" + guid + "." + configuration + "|Any CPU." + key + " = " + configuration + "|Any CPU\n";
      }
    }
  }

  std::string hub_;
  std::string projects_, configurations_, nesting_;
  // Base names already used for helper projects, without the ".csproj" ending; free_name reads and
  // extends the list.
  std::vector<std::string> wrapper_names_;
  ProjectFiles wrappers_;
};

/// Where the hub and its code share a folder, the code's own solution may have the hub's name, and stays.
std::string solution_name(const fs::path& hub, const std::string& project) {
  const std::string name = project + ".sln";
  // `--error-unmatch` makes git fail for a name it does not track, rather than succeed with empty
  // output.
  const bool is_committed =
      identity::git_output({"ls-files", "--error-unmatch", "--", name}, hub, GIT_TIMEOUT).has_value();
  // A tracked solution that mentions the wrapper folder counts as generated and keeps the plain
  // name. Without that mention it belongs to the code, and "app" gives "app-hub.sln" instead.
  const bool is_the_codes = is_committed && is_file(hub / name) &&
                            read_text(hub / name, {.lossy = true}).find(SLN_WRAPPER_DIR) == std::string::npos;
  return is_the_codes ? project + "-hub.sln" : name;
}

}  // namespace

std::string render_folder_project(const fs::path& root, const std::vector<std::string>& extra_skip) {
  std::string folder = resolve(root).string();
  // Trailing separators go first, so that the one appended below is the only one.
  folder.resize(folder.find_last_not_of("/\\") + 1);
  // The set drops names given twice and sorts the rest, which keeps the text the same from run to
  // run.
  std::set<std::string> skipped(SLN_TREE_SKIP.begin(), SLN_TREE_SKIP.end());
  skipped.insert(extra_skip.begin(), extra_skip.end());
  std::vector<std::string> patterns;
  // "obj" becomes "$(FolderRoot)**\obj\**", which leaves out such a folder at any depth.
  for (const std::string& name : skipped) patterns.push_back("$(FolderRoot)**\\" + name + "\\**");
  return fill(FOLDER_PROJECT,
              {{"root", escape_markup(folder + "\\")}, {"skipped", escape_markup(join(patterns, ";"))}});
}

Solution render_sln(const fs::path& hub, const std::vector<WorkspaceFolder>& folders) {
  Renderer renderer(hub);
  for (std::size_t i = 0; i < folders.size(); ++i) {
    if (i == 0) {
      // Relies on the hub being first, as workspace_file puts it. The wrapper folder is skipped so
      // that the hub's tree doesn't show the generated projects.
      renderer.folder_project(folders[i], {"site", std::string(SLN_WRAPPER_DIR)});
      continue;
    }
    const std::vector<fs::path> projects = _find_projects(folders[i].path);
    if (projects.empty()) {
      renderer.folder_project(folders[i]);
    } else {
      renderer.repository(folders[i], projects);
    }
  }
  return renderer.solution();
}

WorkspaceOutcome write_sln_file(const Config& cfg, const CodeRepos& repos) {
  WorkspaceOutcome outcome = workspace_file(cfg, repos);
  const fs::path hub = outcome.path.parent_path();
  // Must come before the ignore rules: those take the chosen name out of the index, and this
  // choice depends on whether the name is tracked.
  const std::string name = solution_name(hub, safe_name(cfg.project_id));
  outcome.path = hub / name;
  for (const std::string& line : {name, std::string(SLN_WRAPPER_DIR) + "/", std::string(".vs/")}) {
    _ensure_workspace_ignored(hub, line);
  }
  const Solution solution = render_sln(hub, outcome.folders);
  // The solution comes last: it never names a wrapper that is not there.
  outcome.changed = write_project_files(hub / SLN_WRAPPER_DIR, solution.wrappers, ".csproj");
  // `|=` evaluates the call whatever the wrappers gave, so the solution is written even when no
  // wrapper changed.
  outcome.changed |= write_main_file(outcome.path, solution.text);
  return outcome;
}

}  // namespace tarnvel::playbooks
