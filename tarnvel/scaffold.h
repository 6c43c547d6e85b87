#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/hub_answers.h"

/// Creates hubs; finds repositories for them.
namespace tarnvel::scaffold {

using hub_answers::WizardAnswers;

struct NewHub {
  std::string hub;                     // its folder: `base_dir` and its name
  std::string hub_name;                // the folder's name
  std::vector<std::string> created;    // files, relative to the hub, in the order of writing
  std::vector<std::string> skills;     // paths of the agents' skills
  std::string skills_error;            // why there are none, and what to run
  std::string git_init;                // "", "initialized", or why not
  std::string guid;                    // in this machine's list of hubs; "" when it could not be listed
  std::string pack;                    // id and version; "" without one
  int ingested = 0;                    // documents and folders taken in
  std::vector<std::string> not_found;  // documents and folders that the answers name and nobody has
  std::string replaced;                // folder that keeps files which were in the way; "" without any

  /// `replaced` and `notFound` only when there is something to tell.
  Value to_json() const;
};
/// Makes a hub in a folder below `base_dir`, which may exist already. `FileExists` when it is a hub;
/// `ValueError`s for names that cannot be used and of the pack, and those of `check_business`: nothing has
/// been written then, nor after a `LookupError` for an answer that is missing. Once the files stand, what
/// fails in setting up git, skills and the rest is told in the result or on standard error. Two threads must
/// not make the same hub at once.
NewHub create_hub(const fs::path& base_dir, WizardAnswers answers);

/// Tells the hub's statuses in the line "Lifecycle: …" of its page about the cards, while that holds nothing
/// but statuses: those of new hubs, of the hub's pack, and what it had `before` or has `now`. Never throws.
void retell_lifecycle(const config::Config& before, const config::Config& now);
/// The same, and in the files for agents that are as the hub had them `before`. Fails as
/// `playbooks::install_skills`.
void retell_statuses(const config::Config& before, const config::Config& now);

/// Whether the file holds the text of a hook file as new hubs get it, or have ever got it.
bool is_own_hook(const fs::path& file);

/// Any value's text in double quotes, for `tarnvel.yml`.
std::string _yaml_qstr(const Value& value);
/// A path as the hub's configuration names it: relative to the hub, so that it is right on every clone. As it
/// came without a hub, and on another drive.
std::string _hub_yaml_path(const std::optional<fs::path>& hub, const std::string& raw);
/// The text of `tarnvel.yml`. Sources, environments and addresses that are empty are left out. `LookupError`
/// without `id` or `name`, and for a repository without a path, a section or a member without a name.
std::string render_config_yaml(const WizardAnswers& answers, const std::optional<fs::path>& hub = {});

struct RepoRow {
  std::string name;
  std::string path;
  std::string origin;          // may hold a password
  std::string default_branch;  // the one checked out

  Value to_json() const;
};
/// The git working copies in a folder, the folder itself first; empty when it is none. `OsError` when it
/// cannot be listed.
std::vector<RepoRow> detect_repos(const fs::path& base_dir);

}  // namespace tarnvel::scaffold
