/*
 * Builds a JetBrains project in the hub's .idea folder, with one module for the hub and one for
 * each code folder found. The folder list comes from workspace_file, rendering turns it into names
 * and texts in memory, and write_project_files puts them on disk and removes stale modules.
 */
#include "tarnvel/base/text.h"
#include "tarnvel/playbooks/ide_files.h"

namespace tarnvel::playbooks {

namespace {

constexpr std::string_view MODULE = R"(<?xml version="1.0" encoding="UTF-8"?>
<module type="{type}" version="4">
  <component name="NewModuleRootManager">
    <content url="{url}" />
    <orderEntry type="sourceFolder" forTests="false" />
  </component>
</module>
)";

constexpr std::string_view MODULES = R"(<?xml version="1.0" encoding="UTF-8"?>
<project version="4">
  <component name="ProjectModuleManager">
    <modules>
{modules}    </modules>
  </component>
</project>
)";

constexpr std::string_view MODULES_ITEM =
    R"(      <module fileurl="file://$PROJECT_DIR$/.idea/{name}.iml" filepath="$PROJECT_DIR$/.idea/{name}.iml" />
)";

}  // namespace

// "my app (v2)" becomes "my-app-v2-" in the loop and "my-app-v2" after trimming. A "-" already in
// the name counts as plain and ends a run, so "a - b" gives "a---b".
std::string _idea_module_name(std::string_view name) {
  std::string module;
  bool replaced = false;  // a run of other characters becomes one "-"
  for (const char c : name) {
    const bool plain = is_ascii_letter(c) || is_ascii_digit(c) || c == '_' || c == '.' || c == '-';
    if (plain || !replaced) module += plain ? c : '-';
    replaced = !plain;
  }
  const std::size_t start = module.find_first_not_of("-.");
  // Reached for an empty name or one made only of separators, such as "..."; the file still needs
  // a name.
  if (start == std::string::npos) return "module";
  return module.substr(start, module.find_last_not_of("-.") + 1 - start);
}

ProjectFiles render_idea_project(const fs::path& hub, const std::vector<WorkspaceFolder>& folders,
                                 std::string_view kind) {
  const std::string jb_module_type = kind == "pycharm" ? "PYTHON_MODULE" : "WEB_MODULE";
  ProjectFiles files;
  std::vector<std::string> names;
  std::string modules;
  for (const WorkspaceFolder& folder : folders) {
    // Two folders may reduce to the same module name; the second then gets "-2", so neither .iml
    // overwrites the other.
    const std::string name = free_name(_idea_module_name(folder.name), names);
    // For module files in `.idea` this is the project's folder.
    const std::string url =
        files.empty() ? "file://$MODULE_DIR$" : "file://" + resolve(folder.path).generic_string();
    files.emplace_back(name + ".iml",
                       fill(MODULE, {{"type", jb_module_type}, {"url", escape_attribute(url)}}));
    // The name needs no escaping here, since it holds only ASCII letters, digits, "_", "." and
    // "-".
    modules += fill(MODULES_ITEM, {{"name", name}});
  }
  files.emplace_back("modules.xml", fill(MODULES, {{"modules", modules}}));
  // Takes the name of the first folder, which is the hub's display name when the list comes from
  // workspace_file.
  files.emplace_back(".name", (folders.empty() ? hub.filename().string() : folders.front().name) + "\n");
  return files;
}

WorkspaceOutcome open_in_jetbrains(const Config& cfg, const CodeRepos& repos, std::string_view kind) {
  WorkspaceOutcome outcome = workspace_file(cfg, repos);
  // Replaces the .code-workspace path with the hub folder itself, which is what the outcome names
  // for these IDEs.
  outcome.path = resolve(cfg.root);
  _ensure_workspace_ignored(outcome.path, ".idea/");
  // The ".iml" ending limits the cleanup to old modules; other files in .idea are left alone.
  outcome.changed = write_project_files(outcome.path / ".idea",
                                        render_idea_project(outcome.path, outcome.folders, kind), ".iml");
  return outcome;
}

}  // namespace tarnvel::playbooks
