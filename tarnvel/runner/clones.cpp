#include "tarnvel/runner/clones.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/git_facts.h"
#include "tarnvel/core/hub_commit.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/runner.h"

namespace tarnvel::runner {

namespace {

constexpr double CLONE_TIMEOUT = 600;  // seconds

bool is_hub(const fs::path& folder) { return is_file(folder / config::CONFIG_FILENAME); }

/// Git repeats what the cloud says, which may quote the login that it was given.
std::vector<std::string> tokens() {
  std::vector<std::string> all;
  for (const Pairing& pairing : read_pairings()) all.push_back(pairing.token);
  return all;
}

/// Git asks us for the token each time, so that it stands in no address, argument or setting.
std::string credential_helper() {
  return "!'" + replace_all(this_program().generic_string(), "'", R"('\'')") + "' runner credential";
}

/// Without a login and a last "/".
std::string bare_address(std::string url) {
  while (url.ends_with('/')) url.pop_back();
  const std::size_t scheme_end = url.find("://");
  if (scheme_end == std::string::npos) return url;
  const std::size_t host = scheme_end + 3, login_end = url.substr(0, url.find('/', host)).rfind('@');
  return login_end == std::string::npos ? url : url.erase(host, login_end + 1 - host);
}

/// Git is asked at the top: it refuses to look into a hub that poses as a repository.
std::string origin_of(const fs::path& hub) {
  return bare_address(git_facts::origin_of(repository::top_folder(hub)));
}

/// A server may name a usual branch that nobody has pushed. Git then checks out nothing.
void check_out_any(const fs::path& clone) {
  if (git({"rev-parse", "--verify", "--quiet", "HEAD"}, clone).empty()) return;
  const std::string listing =
      identity::git_output({"for-each-ref", "--format=%(refname:lstrip=3)", "refs/remotes/origin"}, clone,
                           GIT_TIMEOUT)
          .value_or("");
  std::vector<std::string_view> branches = lines_any(listing);
  std::ranges::stable_sort(branches, {},
                           [](std::string_view name) { return name != "main" && name != "master"; });
  if (branches.empty()) return;
  // As a name and never as an option, whatever the server calls it.
  const std::string name(branches.front());
  git({"checkout", "--quiet", "-B", name, "refs/remotes/origin/" + name}, clone);
}

/// The hub of a clone: its folder itself, or the one hub below it.
fs::path hub_in(const fs::path& clone) {
  if (is_hub(clone)) return clone;
  const std::vector<fs::path> hubs = hubs::hubs_below(clone);
  if (hubs.empty()) throw ProcessError("the repository holds no tarnvel.yml");
  if (hubs.size() > 1) {
    throw ProcessError("the repository holds several hubs, " + shown_path(hubs[0], clone) + " and " +
                       shown_path(hubs[1], clone) +
                       " among them: clone it with git, and name one with --hub from then on");
  }
  return hubs[0];
}

}  // namespace

std::string git(const std::vector<std::string>& args, const fs::path& folder, double timeout) {
  constexpr std::size_t LONGEST = 300;
  const std::optional<identity::GitResult> answer = identity::_git(args, folder, timeout);
  if (answer && answer->returncode == 0) return "";
  const std::string why = hub_commit::whole_failure_text(answer, tokens());
  return why.empty() ? "git did not say why" : std::string(first(why, LONGEST));
}

std::string git_without_hooks(const std::vector<std::string>& args, const fs::path& folder, double timeout) {
  std::vector<std::string> all = {"-c", "core.hooksPath=/dev/null"};
  all.insert(all.end(), args.begin(), args.end());
  return git(all, folder, timeout);
}

fs::path clone(const std::string& url, const fs::path& folder, bool of_paired_cloud) {
  if (is_file(folder) || !list_names(folder).empty()) throw FileExists(folder.string() + " exists already");
  make_folders(folder.parent_path());
  // A person's settings may give remotes another name.
  std::vector<std::string> args = {"clone", "--quiet", "--origin", "origin"};
  if (of_paired_cloud) {
    // The empty helper keeps the person's own from storing the token. Sent on to another paired cloud, git
    // would sign in there, and fetch that one's hub for this one.
    args.insert(args.end(), {"-c", "credential.helper=", "-c", "credential.helper=" + credential_helper(),
                             "-c", "credential.useHttpPath=true", "-c", "http.followRedirects=false"});
  }
  args.insert(args.end(), {"--", url, folder.string()});
  std::string problem = (of_paired_cloud ? git_without_hooks : git)(args, {}, CLONE_TIMEOUT);
  try {
    // A cloud keeps each hub in a repository of its own.
    if (problem.empty() && of_paired_cloud && !is_hub(folder))
      problem = "the repository holds no tarnvel.yml";
    if (problem.empty()) {
      check_out_any(folder);
      return hub_in(folder);
    }
  } catch (const ProcessError& error) {
    problem = error.message();
  }
  remove_tree(folder);
  throw ProcessError("the hub could not be cloned: " + problem);
}

void set(const fs::path& clone, const std::string& name, const std::string& value,
         const std::string& pattern) {
  if (identity::git_output({"config", "--local", "--get", name}, clone, GIT_TIMEOUT) != value + "\n")
    git({"config", "--replace-all", name, value, pattern}, clone);
}

void renew_login(const fs::path& clone) {
  set(clone, "credential.helper", credential_helper(), "runner credential$");
}

bool is_clone_of(const fs::path& folder, const std::string& url) {
  return is_hub(folder) && origin_of(folder) == url;
}

std::pair<fs::path, std::string> readably_named(const fs::path& folder, const std::string& guid) {
  try {
    return hubs::rename_to_readable(folder, config::load_config(folder), guid);
  } catch (const Error& error) {
    return {folder, "⚠ " + error.message()};
  }
}

std::string git_credential(std::string_view request) {
  Map asked;
  for (const std::string_view line : lines_any(request)) {
    const std::size_t equals = line.find('=');
    if (equals != std::string_view::npos) asked.set(line.substr(0, equals), line.substr(equals + 1));
  }
  const std::string& path = asked.get("path").text();
  const std::string site = lower(asked.get("protocol").text() + "://" + asked.get("host").text()) + "/";
  for (const Pairing& pairing : read_pairings()) {
    const std::string hubs = pairing.cloud + "/git/";
    const bool is_its = hubs.starts_with(site) && (path.empty() || (site + path).starts_with(hubs));
    if (is_its) return "username=runner\npassword=" + pairing.token + "\n";
  }
  return "";
}

ClonedHub clone_hub(const std::string& url, const std::optional<fs::path>& folder) {
  const std::string address = bare_address(url);
  std::string name = address.substr(address.find_last_of("/\\:") + 1);
  if (name.ends_with(".git")) name.resize(name.size() - 4);
  const std::string cloud = address.substr(0, address.rfind("/git/" + name + ".git"));
  const bool of_cloud = cloud != address && cloud.starts_with("http") && registry::is_guid(name);
  const std::vector<Pairing> pairings = read_pairings();
  const bool is_paired = of_cloud && std::ranges::find(pairings, cloud, &Pairing::cloud) != pairings.end();

  // Other programs read hidden folders as their settings.
  const std::string visible = name.substr(std::min(name.find_first_not_of('.'), name.size()));
  ClonedHub hub = {resolve(folder.value_or(safe_name(visible))), {}};
  const fs::path clone_folder = hub.path;
  try {
    hub.path = clone(is_paired ? address : url, clone_folder, is_paired);
  } catch (const ProcessError& error) {
    if (!of_cloud || is_paired) throw;
    throw ProcessError(error.message() + " — this machine is not paired with " + cloud +
                       ", see `dovrask help runner connect`");
  }
  if (of_cloud && !folder && hub.path == clone_folder) {
    const auto [path, note] = readably_named(hub.path, name);
    if (std::exchange(hub.path, path) == path && !note.empty()) hub.notes.push_back(note);
  }
  registry::register_hub(hub.path, of_cloud ? cloud : "", of_cloud ? name : "");
  if (const std::optional<std::string> project = hubs::project_id_of(hub.path)) {
    // A stranger's hub may have the same id.
    const std::string origin = origin_of(hub.path);
    const auto is_same = [&](const fs::path& other) {
      return !origin.empty() &&
             (is_clone_of(other, origin) || repository::top_folder(other) == fs::path(origin));
    };
    for (const fs::path& other : hubs::retire_other_listings(*project, hub.path, is_same)) {
      hub.notes.push_back("· " + other.string() + " is no longer listed for this project; its files stay");
    }
  }
  return hub;
}

}  // namespace tarnvel::runner
