#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// What agents find in a hub: the ten role skills and their procedures, `AGENTS.md`, permissions, the MCP
/// entry; and the plugin that serves all hubs of a machine.
///
/// All files lie at the top of the git repository around the hub, or in the hub where there is none. A
/// generated file names its project in a marker line: files without it belong to people and are never
/// touched. Nor is anything written or deleted outside the repository: what a link leads there is left alone
/// and named on standard error. Nothing is kept between calls; any thread. File errors are `OsError`s.
namespace tarnvel::playbooks {

using config::Config;

// ---- Places and markers

/// The format of the generated skills. A file with a higher one belongs to a newer engine.
inline constexpr std::int64_t SKILLS_VERSION = 10;
/// A pointer to the served procedure, a frozen copy of it, and the portable twin for other harnesses.
inline constexpr std::array<std::string_view, 3> SKILL_SHAPES = {"stub", "full", "agents"};

/// The nearest folder with a `.git`, at most five above `start`, absolute.
std::optional<fs::path> find_repo_root(const fs::path& start);
/// `.claude/skills`, `.agents/skills` and `AGENTS.md` of a hub.
fs::path skills_root(const fs::path& hub);
fs::path agents_root(const fs::path& hub);
fs::path agents_md_path(const fs::path& hub);

struct SkillMarker {
  std::string project;
  std::int64_t version = 1;
  std::string shape = "full";
};
/// The first marker in a skill's text. Ids with other characters than a–z, 0–9 and "-" do not read back.
std::optional<SkillMarker> marker_of(std::string_view text);

// ---- Roles

/// The ten roles, in the order of every list of skills.
std::vector<std::string> role_ids();
/// `<role>-<pid>` of each role: a skill's folder, and what people type after "/".
std::vector<std::string> expected_skill_names(std::string_view pid);
/// The name without its project; any other text as it is.
std::string role_of(std::string_view name, std::string_view pid);
/// Of a role or a skill name; nothing when the project has no such skill.
std::optional<std::string> skill_name(std::string_view role, std::string_view pid);
/// When to use the skill, on one line; takes a role too. `LookupError` for an unknown one.
std::string skill_description(const Config& cfg, std::string_view name);

// ---- Skill texts and procedures

/// This install holds no procedure for a role.
class ContentMissing : public RuntimeError {
 public:
  explicit ContentMissing(std::string role);
  std::string_view type() const noexcept override { return "ContentMissing"; }

  const std::string& role() const noexcept { return role_; }

 private:
  std::string role_;
};

/// The file of a skill in each shape. `LookupError` for an unknown name. `render_skill` is the full one, with
/// the rules of the hub and its repositories; `no_code_quotes` as for `rules::rules_block`.
std::string stub_skill(const Config& cfg, std::string_view name);
std::string agents_skill(const Config& cfg, std::string_view name);
std::string render_skill(const Config& cfg, std::string_view name, std::optional<bool> no_code_quotes = {});
/// What an agent is to follow: the skill without front matter and marker. `LookupError` for an unknown name;
/// `ContentMissing` or `content::ContentUnavailable` when there is no procedure.
std::string render_playbook(const Config& cfg, std::string_view name,
                            std::optional<bool> no_code_quotes = {});
/// The same for an agent on this machine: with the hub's folder, as a word for a shell, where git is told
/// `-C <hub>`, with a push of no other branch, and without files that a loss of power has emptied. Files that
/// a team shares keep that place open.
std::string with_hub_folder(const Config& cfg, std::string_view procedure);
/// What to read with it: where the hub lies on this machine, and for a role that needs it the code.
std::string on_this_machine(const Config& cfg, std::string_view name);

/// The status in which agents leave a card of that type to a person; "" when it has none for review, and
/// stays as it is.
std::string handover_status(const Config& cfg, std::string_view type = "");

/// Makes the full text of a role's skill, up to the end of the procedure.
using Builder = std::function<std::string(const Config& cfg, const fs::path& hub, int port)>;
/// By role and a literal "-{pid}": "progress-{pid}".
using Builders = std::map<std::string, Builder>;
/// Those of the companion package; nothing when it is not installed.
std::optional<Builders> builders();
/// What the companion package has under a private name, `_BUILDERS`. `LookupError` for any other name.
Builders module_attr(std::string_view name);

/// Whether a cloud keeps the hub; never throws.
bool hosted(const fs::path& hub);
/// While it lives, `hosted` gives one answer for every hub in this thread. Scopes may nest.
class HostedScope {
 public:
  explicit HostedScope(bool hosted);
  ~HostedScope();
  HostedScope(const HostedScope&) = delete;
  HostedScope& operator=(const HostedScope&) = delete;

 private:
  std::optional<bool> outer_;
};
[[nodiscard]] HostedScope rendering_as(bool hosted);

// ---- The other files

inline constexpr std::int64_t AGENTS_MD_VERSION = 2;

std::string render_agents_md(const Config& cfg);
/// "missing", "generated" or "hand-written".
std::string agents_md_state(const fs::path& hub, std::string_view pid);
/// The file's path, written or left to a newer engine; nothing when it is hand-written.
std::optional<fs::path> write_agents_md(const Config& cfg);

/// What a harness's settings and the MCP entry can be.
inline constexpr std::array<std::string_view, 4> SETTINGS_STATES = {"ok", "behind", "missing", "unreadable"};
inline constexpr std::array<std::string_view, 4> MCP_JSON_STATES = SETTINGS_STATES;

/// `.claude/settings.json`, where the permission rules stand.
fs::path settings_path(const fs::path& hub);
/// The rules that let an agent use the hub's skills and the plugin's, and those with the engine's command.
std::vector<std::string> skill_allow_tools(std::string_view pid);
std::vector<std::string> settings_allow_rules(std::string_view pid);
/// `skill_allow_tools` of a hub for an agent run; empty when it has no usable configuration, or an id that
/// could be read as further rules.
std::vector<std::string> run_skill_grants(const fs::path& hub);
/// The names under which agents call the skills that implement and ground cards.
std::vector<std::string> implement_skill_names(std::string_view pid);

/// One of `SETTINGS_STATES`; of a text at hand (nothing: no file) or of the hub's file.
std::string settings_text_state(const std::optional<std::string>& text, std::string_view pid);
std::string settings_state(const fs::path& hub, std::string_view pid);
/// Those of `settings_allow_rules` that the file lacks; none when it is unreadable.
std::vector<std::string> settings_missing_rules(const fs::path& hub, std::string_view pid);
/// Adds the missing rules and leaves the rest as it is. The path; nothing for an unreadable file, which
/// stays as it is.
std::optional<fs::path> merge_settings(const Config& cfg);

/// `.mcp.json`, where harnesses find MCP servers; the engine's entry in it as above.
fs::path mcp_json_path(const fs::path& hub);
std::string mcp_json_state(const fs::path& hub, std::string_view pid);
std::optional<fs::path> merge_mcp_json(const Config& cfg);

/// What the folder holds for Claude Code that could start programs and that `install_skills` does not write;
/// nothing when there is none. `OsError` for what cannot be read.
std::optional<fs::path> foreign_file(const fs::path& folder);

// ---- Installing, status, healing

/// Writes all files of the hub that are missing or outdated; `shape` is that of the skills for Claude Code.
/// The paths of the skills that are current now, then of the three other files unless they were left alone.
/// `ValueError`, before anything is written, for an unknown shape and a project id that could lead to
/// another folder or command.
std::vector<fs::path> install_skills(const Config& cfg, std::string_view shape = "stub");
/// Brings the hub's changed words into those of its pointers, twins and `AGENTS.md` that are exactly what it
/// gave `before`: no line of a person goes, and frozen skills stay. Fails as `install_skills`.
void refresh_skills(const Config& before, const Config& now);
/// The result of `install_skills` on one line; with the `hub` it also tells which file a link has kept out.
std::string describe_install(const std::vector<fs::path>& written, const fs::path& hub = {});

/// Where one skill file stands. What its marker says is given for generated files only.
struct SkillRow {
  std::string name;
  bool present = false;
  bool hand_written = false;  // also another project's
  std::optional<std::string> shape;
  std::optional<std::int64_t> version;
  std::optional<bool> behind, ahead;  // compared with `SKILLS_VERSION`
};
/// Of all files that `install_skills` writes.
struct SkillsStatus {
  std::vector<SkillRow> skills, agents;
  std::string agents_md, settings, mcp_json;  // their states; "" when not looked at
  int settings_missing_rules = 0;
  int behind = 0, missing = 0, present = 0, missing_twins = 0, hand_written = 0;
  std::optional<std::int64_t> oldest;
  std::int64_t expected = SKILLS_VERSION;
  bool ok = false;  // nothing is behind or missing
};
Value to_json(const SkillsStatus& status);

/// Without `cfg` the hub's configuration is loaded: `config::ConfigError`.
SkillsStatus skills_status(const fs::path& hub, const Config* cfg = nullptr);
/// One line.
std::string status_verdict(const SkillsStatus& status);
/// A line for each file, then the verdict; no last line end.
std::string format_skills_status(const SkillsStatus& status);

/// Generated files that git reports as changed.
struct Healing {
  std::vector<fs::path> restored;  // only an engine version had changed: they are as committed again
  std::vector<fs::path> kept;
};
/// Undoes changes of the project's generated files that are no more than another engine version.
Healing heal_version_only_diffs(const fs::path& hub, std::string_view pid);

// ---- Skills of several projects in one repository

/// Project id → its skill folders: "progress-shop (active)", "progress-shop (archived) [.agents]".
std::vector<std::pair<std::string, std::vector<std::string>>> list_generated_projects(const fs::path& hub);
/// Moves a project's skill folders to where no harness looks, and back. The names of those moved. A folder
/// in the way is replaced when it is the project's own, else kept in the archive under another name.
std::vector<std::string> archive_project(const fs::path& hub, std::string_view pid);
std::vector<std::string> enable_project(const fs::path& hub, std::string_view pid);

// ---- The plugin for Claude Code, in the engine's own repository

inline constexpr std::string_view PLUGIN_NAME = "dovrask";
inline constexpr std::string_view PLUGIN_DIR = "plugins/dovrask";
inline constexpr std::string_view MARKETPLACE_FILE = ".claude-plugin/marketplace.json";

/// A skill's file; `LookupError` for an unknown role.
std::string plugin_skill(std::string_view role);
std::string plugin_manifest();
/// `source`: where the plugin lies, as seen from the manifest's repository.
std::string marketplace_manifest(std::string_view source = "./plugins/dovrask");
/// The generated files: path below the repository's folder, text.
std::vector<std::pair<std::string, std::string>> render_plugin();
/// "" when the files below `root` are current, else which are not and what to run.
std::string plugin_check(const fs::path& root);
/// Writes those that differ; their paths.
std::vector<std::string> write_plugin(const fs::path& root);

/// The plugin as a repository of its own: path, bytes. `RuntimeError` when git does not list its files.
std::vector<std::pair<std::string, std::string>> render_mirror(const fs::path& root);
struct MirrorChanges {
  std::vector<std::string> written, deleted;
};
/// Makes the folder `target` equal to it, and deletes everything else there but `.git`.
MirrorChanges write_mirror(const fs::path& root, const fs::path& target);

// ---- IDE projects: files for one developer's machine, kept out of git

/// A folder that the IDE shows, by its absolute path.
struct WorkspaceFolder {
  std::string name, path;
};
Value to_json(const WorkspaceFolder& folder);
struct WorkspaceOutcome {
  fs::path path;                          // what the IDE is to open
  std::vector<WorkspaceFolder> folders;   // the hub, then its code repositories on this machine
  std::vector<config::CodeRepo> missing;  // those that are not there
  bool changed = false;                   // a project file was written or removed
};
/// Nothing: those that the hub names.
using CodeRepos = std::optional<std::vector<config::CodeRepo>>;
/// Writes the project files of an IDE; a second call changes nothing. `LookupError` for a repository without
/// id, `ValueError` when the file to be opened is a link out of the repository.
struct WorkspaceGenerator {
  std::string_view ide;  // its id in `ides::IDES`
  WorkspaceOutcome (*write)(const Config& cfg, const CodeRepos& repos);
};
extern const std::array<WorkspaceGenerator, 6> WORKSPACE_GENERATORS;

/// Keeps the search index of the hub's docs, which every build writes, out of git; takes it out when it was
/// committed.
void ensure_kb_index_ignored(const fs::path& hub);

// ---- Without a hub or a runner

/// What to answer where no hub was found at or above `start`: this machine's projects and the ways in.
std::string no_hub_message(const fs::path& start);

/// Whether this machine's runner is paired with a cloud account; never throws.
bool runner_paired();
/// What to answer where it is not, but must be.
extern const std::string NO_RUNNER_LINE;

}  // namespace tarnvel::playbooks
