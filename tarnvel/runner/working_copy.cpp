#include "tarnvel/runner/working_copy.h"

#include <algorithm>
#include <utility>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/git_facts.h"
#include "tarnvel/core/hub_commit.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/ides.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/runner.h"

namespace tarnvel::runner {

namespace {

constexpr double CLONE_TIMEOUT = 600, GIT_TIMEOUT = 120;  // seconds

/// Git repeats what the cloud says, which may quote the login that it was given.
std::vector<std::string> tokens() {
  std::vector<std::string> all;
  for (const Pairing& pairing : read_pairings()) all.push_back(pairing.token);
  return all;
}

/// Why it failed, on one line; "" when it did not.
std::string git(const std::vector<std::string>& args, const fs::path& folder, double timeout = GIT_TIMEOUT) {
  const std::optional<identity::GitResult> answer = identity::_git(args, folder, timeout);
  if (answer && answer->returncode == 0) return "";
  return hub_commit::_failure_text(answer, tokens());
}

/// Git asks us for the token each time, so that it stands in no address, argument or setting.
std::string credential_helper() {
  return "!'" + replace_all(_program().generic_string(), "'", R"('\'')") + "' runner credential";
}

bool is_hub(const fs::path& folder) { return is_file(folder / "tarnvel.yml"); }

/// Without a login and a last "/".
std::string bare_address(std::string url) {
  while (url.ends_with('/')) url.pop_back();
  const std::size_t scheme_end = url.find("://");
  if (scheme_end == std::string::npos) return url;
  const std::size_t host = scheme_end + 3, login_end = url.substr(0, url.find('/', host)).rfind('@');
  return login_end == std::string::npos ? url : url.erase(host, login_end + 1 - host);
}

bool is_clone_of(const fs::path& folder, const std::string& url) {
  return is_hub(folder) && bare_address(git_facts::origin_of(folder)) == url;
}

/// The hub of a clone: its folder itself, or the one hub below it. Of several those nearest to the top count,
/// for a repository may keep others as examples.
fs::path hub_in(const fs::path& clone) {
  if (is_hub(clone)) return clone;
  const std::string files = identity::_git_output({"ls-files", "-z"}, clone, GIT_TIMEOUT).value_or("");
  std::vector<fs::path> hubs;
  for (const std::string_view file : split(files, std::string_view("\0", 1))) {
    if (file.ends_with("/" + std::string(config::CONFIG_FILENAME))) {
      hubs.push_back(fs::path(file).parent_path());
    }
  }
  const auto depth = [](const fs::path& hub) { return std::distance(hub.begin(), hub.end()); };
  std::ranges::stable_sort(hubs, {}, depth);
  if (hubs.empty()) throw ProcessError("the repository holds no tarnvel.yml");
  if (hubs.size() > 1 && depth(hubs[0]) == depth(hubs[1])) {
    throw ProcessError("the repository holds several hubs, " + hubs[0].generic_string() + " and " +
                       hubs[1].generic_string() +
                       " among them: clone it with git, and name one with --hub from then on");
  }
  return clone / hubs[0];
}

/// The hub's folder. Leaves nothing behind when it fails.
fs::path clone(const std::string& url, const fs::path& folder, bool of_paired_cloud) {
  if (is_file(folder) || !list_names(folder).empty()) throw FileExists(folder.string() + " exists already");
  make_folders(folder.parent_path());
  std::vector<std::string> args = {"clone", "--quiet"};
  if (of_paired_cloud) {
    // The empty helper keeps the person's own from storing the token. Sent on to another paired cloud, git
    // would sign in there, and fetch that one's hub for this one.
    args.insert(args.end(), {"-c", "credential.helper=", "-c", "credential.helper=" + credential_helper(),
                             "-c", "credential.useHttpPath=true", "-c", "http.followRedirects=false"});
  }
  args.insert(args.end(), {"--", url, folder.string()});
  std::string problem = git(args, {}, CLONE_TIMEOUT);
  try {
    // A cloud keeps each hub in a repository of its own.
    if (problem.empty() && of_paired_cloud && !is_hub(folder))
      problem = "the repository holds no tarnvel.yml";
    if (problem.empty()) return hub_in(folder);
  } catch (const ProcessError& error) {
    problem = error.message();
  }
  remove_tree(folder);
  throw ProcessError("the hub could not be cloned: " + problem);
}

std::pair<fs::path, std::string> readably_named(const fs::path& folder, const std::string& guid) {
  try {
    return hubs::rename_to_readable(folder, config::load_config(folder), guid);
  } catch (const Error& error) {
    return {folder, "⚠ " + error.message()};
  }
}

fs::path own_clone(const Cloud& cloud, const std::string& guid) {
  const fs::path root = _clones_folder(cloud.pairing().key);
  // A name tells eight characters of the guid only, and the account's key may once have been another cloud's.
  for (const std::string& name : list_names(root)) {
    if (!hubs::folder_matches_guid(name, guid) || !is_clone_of(root / name, cloud.hub_url(guid))) continue;
    // The program may have moved since.
    git({"config", "--replace-all", "credential.helper", credential_helper(), "runner credential$"},
        root / name);
    return root / name;
  }
  private_folder(root);
  const fs::path folder = root / (random_hex(6) + "-" + guid.substr(0, 8));
  clone(cloud.hub_url(guid), folder, true);
  return readably_named(folder, guid).first;
}

std::string digest_of(const fs::path& file) {
  try {
    return sha256_hex(read_bytes(file));
  } catch (const OsError&) {
    return "";
  }
}

}  // namespace

WorkingCopy::WorkingCopy(const Cloud& cloud, const std::string& guid)
    : path_(ides::hubs_census(true).get(guid).text()) {
  is_ours_ = path_.empty() || !is_clone_of(path_, cloud.hub_url(guid));
  path_ = resolve(is_ours_ ? own_clone(cloud, guid) : path_);
  listed_as_ = registry::register_hub(path_, cloud.pairing().cloud, guid);
}

std::string WorkingCopy::pull() {
  std::string problem = git({"pull", "--quiet", "--ff-only", "--no-rebase"}, path_);
  if (!problem.empty()) problem = "the hub could not be updated: " + problem;
  if (!problem.empty() && is_ours_ && git({"fetch", "--quiet"}, path_).empty()) {
    if (rebase()) {
      problem.clear();
    } else if (const std::string branch = set_aside(); !branch.empty()) {
      problem =
          "what earlier jobs left unpushed conflicts with the hub; it is kept on the runner's machine, in "
          "the branch " +
          branch;
    }
  }
  found_uncommitted_ = uncommitted();
  found_head_ = head();
  return problem;
}

WorkingCopy::Pushed WorkingCopy::push(const std::string& message) const {
  std::vector<fs::path> changed;
  for (const auto& [name, digest] : uncommitted()) {
    const auto found = found_uncommitted_.find(name);
    if (found == found_uncommitted_.end() || found->second != digest) changed.push_back(name);
  }
  std::string problem;
  if (!changed.empty()) {
    const auto result = hub_commit::commit_and_push(path_, changed, message,
                                                    {.author = identity::author(path_), .secrets = tokens()});
    if (!result.committed) return {true, result.note};
    problem = result.note;
  } else if (head() != found_head_) {  // the agent has committed itself
    problem = git({"push", "--quiet"}, path_);
  } else {
    return {};
  }
  if (!problem.empty() && is_ours_ && rebase()) problem = git({"push", "--quiet"}, path_);
  return {true, problem};
}

std::map<std::string, std::string> WorkingCopy::uncommitted() const {
  const auto listing = identity::_git_output(
      {"status", "--porcelain", "-z", "--no-renames", "--untracked-files=all"}, path_, GIT_TIMEOUT);
  if (!listing) throw ProcessError("git cannot tell which files of the hub have changed");
  std::map<std::string, std::string> files;
  for (const std::string_view entry : split(*listing, std::string_view("\0", 1))) {
    if (entry.size() > 3) files.emplace(entry.substr(3), digest_of(path_ / entry.substr(3)));
  }
  return files;
}

std::string WorkingCopy::head() const {
  return identity::_git_output({"rev-parse", "HEAD"}, path_, GIT_TIMEOUT).value_or("");
}

// Nobody looks after the runner's own clone: once a teammate had pushed during a job, it would never pull or
// push again. A person's history is left to the person.
bool WorkingCopy::rebase() const {
  if (committing({"pull", "--quiet", "--rebase"}).empty()) return true;
  git({"rebase", "--abort"}, path_);
  return false;
}

std::string WorkingCopy::set_aside() const {
  const std::string branch = "set-aside-" + format_time(wall_now(), "%Y%m%d-%H%M%S");
  const bool done =
      git({"add", "--all"}, path_).empty() &&
      committing({"commit", "--quiet", "--allow-empty", "-m", "left unpushed by cloud jobs"}).empty() &&
      git({"branch", branch}, path_).empty() &&
      git({"reset", "--quiet", "--hard", "@{upstream}"}, path_).empty();
  return done ? branch : "";
}

std::string WorkingCopy::committing(std::vector<std::string> args) const {
  if (const auto author = identity::author(path_)) {
    const auto& [name, email] = *author;
    args.insert(args.begin(),
                {"-c", "user.name=" + name, "-c", "user.email=" + (email.empty() ? name : email)});
  }
  return git(args, path_);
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

  ClonedHub hub = {resolve(folder.value_or(safe_name(name))), {}};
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
    for (const fs::path& other : hubs::retire_other_listings(*project, hub.path)) {
      hub.notes.push_back("· " + other.string() + " is no longer listed for this project; its files stay");
    }
  }
  return hub;
}

}  // namespace tarnvel::runner
