#include "tarnvel/runner/working_copy.h"

#include <algorithm>
#include <utility>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/git_facts.h"
#include "tarnvel/core/hub_commit.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/ides.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/runner.h"

namespace tarnvel::runner {

namespace {

constexpr double CLONE_TIMEOUT = 600, GIT_TIMEOUT = 120;  // seconds
/// Lies in the clone's git folder, and is gone with it.
constexpr std::string_view JOB_START = "dovrask-job.json";

/// Git repeats what the cloud says, which may quote the login that it was given.
std::vector<std::string> tokens() {
  std::vector<std::string> all;
  for (const Pairing& pairing : read_pairings()) all.push_back(pairing.token);
  return all;
}

/// Why it failed, on one line; "" when it did not.
std::string git(const std::vector<std::string>& args, const fs::path& folder, double timeout = GIT_TIMEOUT) {
  constexpr std::size_t LONGEST = 300;
  const std::optional<identity::GitResult> answer = identity::_git(args, folder, timeout);
  if (answer && answer->returncode == 0) return "";
  const std::string why = hub_commit::whole_failure_text(answer, tokens());
  return why.empty() ? "git did not say why" : std::string(first(why, LONGEST));
}

std::vector<std::string> with_files(std::vector<std::string> args, const std::vector<std::string>& files) {
  args.push_back("--");
  args.insert(args.end(), files.begin(), files.end());
  return args;
}

/// Below git's folder. A killed git leaves them, and no other dares to work until they are gone.
std::vector<fs::path> locks_in(const fs::path& git_folder) {
  std::vector<fs::path> locks;
  for (const std::string& name : list_names(git_folder)) {
    if (name.ends_with(".lock")) locks.push_back(git_folder / name);
  }
  std::error_code ignored;
  for (fs::recursive_directory_iterator entry(git_folder / "refs", ignored), end; entry != end;
       entry.increment(ignored)) {
    if (entry->path().extension() == ".lock") locks.push_back(entry->path());
  }
  return locks;
}

bool is_young(const fs::path& lock) {
  constexpr auto LONGEST_WORK = std::chrono::seconds(3);
  const std::optional<fs::file_time_type> made = write_time(lock);
  if (!made) return false;
  const auto age = fs::file_time_type::clock::now() - *made;
  return -LONGEST_WORK < age && age < LONGEST_WORK;
}

/// The files that a job changed which found and left the clone so, both as `WorkingCopy::as_found`.
std::vector<std::string> changes(const Value& found, const Value& left) {
  std::vector<std::string> names;
  for (const auto& [name, digest] : left.get("files").map()) {
    if (found.get("files").get(name) != digest) names.push_back(name);
  }
  return names;
}

/// "a.md, b.md and 3 more"
std::string listed(const std::vector<std::string>& files) {
  constexpr std::size_t MOST = 10;
  const std::vector<std::string> named(files.begin(),
                                       files.begin() + std::min(std::ssize(files), std::ptrdiff_t{MOST}));
  return join(named, ", ") +
         (files.size() > MOST ? " and " + std::to_string(files.size() - MOST) + " more" : "");
}

/// Git asks us for the token each time, so that it stands in no address, argument or setting.
std::string credential_helper() {
  return "!'" + replace_all(this_program().generic_string(), "'", R"('\'')") + "' runner credential";
}

bool is_hub(const fs::path& folder) { return is_file(folder / config::CONFIG_FILENAME); }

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

std::pair<fs::path, std::string> readably_named(const fs::path& folder, const std::string& guid) {
  try {
    return hubs::rename_to_readable(folder, config::load_config(folder), guid);
  } catch (const Error& error) {
    return {folder, "⚠ " + error.message()};
  }
}

fs::path own_clone(const Cloud& cloud, const std::string& guid) {
  const fs::path root = clones_folder(cloud.pairing().key);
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

std::vector<std::string> WorkingCopy::prepare(const std::string& job) {
  std::vector<std::string> told;
  const auto tell = [&](const std::string& line) {
    if (!line.empty()) told.push_back(line);
  };
  if (is_ours_) mend();
  const Value earlier = read_start();
  const bool goes_on = earlier.get("job").text() == job;
  tell(goes_on ? return_to(earlier.get("branch").text()) : part_from(earlier));
  tell(pull());
  // Finished work that could not be pushed when it was done.
  if (is_ours_ && earlier.get("job").is_null() && has_unshared("HEAD")) push();

  found_head_ = head();
  if (goes_on) {
    write_start(resumed(earlier));
    return told;
  }
  Value start = as_found();
  start["job"] = job;
  if (const Value withheld = read_start().get("withheld"); !withheld.is_null()) start["withheld"] = withheld;
  write_start(start);
  return told;
}

std::string WorkingCopy::abandon() const {
  // Not beside the new one, where agents would find it.
  const fs::path folder = path_.parent_path().parent_path() += "-damaged",
                 kept = folder / (path_.filename().string() + "-" + random_hex(6));
  private_folder(folder);
  if (const auto error = rename_entry(path_, kept)) throw_os_error(error.value(), path_text(path_));
  return "the runner's clone of the hub was damaged and is made anew; the old one is kept on the runner's "
         "machine, in the folder " +
         shown_path(kept, folder.parent_path());
}

std::string WorkingCopy::commit(const std::string& message) const {
  const Value start = read_start();
  if (const std::vector<std::string> changed = changes(start, as_found()); !changed.empty()) {
    // Others' agents may be committing in the same clone.
    const FolderLock turn(git_folder(), GIT_TIMEOUT);
    std::string problem = git(with_files({"add", "--all"}, changed), path_);
    if (problem.empty()) problem = committing(with_files({"commit", "--quiet", "-m", message}, changed));
    if (!problem.empty()) return problem;
  }
  return return_to(start.get("branch").text());
}

bool WorkingCopy::has_commits() const {
  return head() != found_head_ || has_unshared("HEAD", read_start().get("head").text());
}

void WorkingCopy::forget_job() const {
  const Value withheld = read_start().get("withheld");
  write_start(withheld.is_null() ? Value() : Map{{"withheld", withheld}});
}

void WorkingCopy::leave_job() const {
  Value start = read_start();
  start["left"] = as_found();
  write_start(start);
}

std::string WorkingCopy::push() const {
  const Value withheld = read_start().get("withheld");
  const std::string& unfinished = withheld.get("commit").text();
  if (!unfinished.empty() && has_unshared(unfinished) &&
      git({"merge-base", "--is-ancestor", unfinished, "HEAD"}, path_).empty()) {
    return "they stand behind unfinished commits of the job " +
           collapse(first(withheld.get("job").text(), 8)) + " — push both, or take those away";
  }
  std::vector<std::string> args = {"push", "--quiet"};
  if (!git({"rev-parse", "--verify", "--quiet", "@{upstream}"}, path_).empty())
    args.insert(args.end(), {"--set-upstream", "origin", "HEAD"});
  std::string problem = git(args, path_);
  if (!problem.empty() && is_ours_ && rebase()) problem = git(args, path_);
  return problem;
}

std::string WorkingCopy::head() const {
  return std::string(trim(identity::git_output({"rev-parse", "HEAD"}, path_, GIT_TIMEOUT).value_or("")));
}

std::string WorkingCopy::branch() const {
  const auto name = identity::git_output({"symbolic-ref", "--quiet", "--short", "HEAD"}, path_, GIT_TIMEOUT);
  return std::string(trim(name.value_or("")));
}

std::string WorkingCopy::usual_branch() const {
  const auto name = identity::git_output({"symbolic-ref", "--quiet", "--short", "refs/remotes/origin/HEAD"},
                                         path_, GIT_TIMEOUT);
  const std::string_view of_origin = trim(name ? std::string_view(*name) : "");
  return of_origin.empty() ? branch() : std::string(of_origin.substr(of_origin.find('/') + 1));
}

bool WorkingCopy::has_unshared(const std::string& commit, const std::string& since) const {
  std::vector<std::string> args = {"rev-list", "--max-count=1", commit, "--not", "--remotes"};
  if (!since.empty()) args.push_back(since);
  const auto found = identity::git_output(args, path_, GIT_TIMEOUT);
  return found && !trim(*found).empty();
}

void WorkingCopy::mend() const {
  const fs::path folder = git_folder();
  const FolderLock turn(folder, GIT_TIMEOUT);
  const Event never;
  while (std::ranges::any_of(locks_in(folder), is_young)) never.wait(0.05);
  for (const fs::path& lock : locks_in(folder)) remove_file(lock);

  for (const auto& [sign, command] :
       {std::pair("rebase-merge", "rebase"), std::pair("rebase-apply", "rebase"),
        std::pair("MERGE_HEAD", "merge"), std::pair("CHERRY_PICK_HEAD", "cherry-pick"),
        std::pair("REVERT_HEAD", "revert")}) {
    if (tarnvel::exists(folder / sign)) git({command, "--abort"}, path_);
  }
  if (!git({"status", "--porcelain"}, path_).empty()) {
    remove_file(folder / "index");
    git({"reset", "--quiet"}, path_);
  }
}

Value WorkingCopy::as_found() const {
  const auto listing = identity::git_output(
      {"status", "--porcelain", "-z", "--no-renames", "--untracked-files=all"}, path_, GIT_TIMEOUT);
  if (!listing) throw ProcessError("git cannot tell which files of the hub have changed");
  Map files;
  for (const std::string_view entry : split(*listing, std::string_view("\0", 1))) {
    if (entry.size() <= 3 || repository::is_private(entry.substr(3))) continue;
    files.set(entry.substr(3), digest_of(path_ / entry.substr(3)));
  }
  return Map{{"branch", branch()}, {"head", head()}, {"files", std::move(files)}};
}

Value WorkingCopy::resumed(Value start) const {
  const Value left = start.get("left");
  start.make_map().erase("left");
  if (left.is_null() || is_ours_) return start;
  const Value now = as_found();
  for (const auto& [name, digest] : now.get("files").map()) {
    if (!left.get("files").map().has(name)) start["files"][name] = digest;
  }
  return start;
}

std::string WorkingCopy::part_from(const Value& earlier) const {
  Value start = earlier;
  if (start.get("job").is_null()) {
    const std::string usual = usual_branch();
    if (!is_ours_ || branch() == usual) return "";
    // An agent has left it there.
    start = as_found();
    start["branch"] = usual;
    start["head"] = "refs/heads/" + usual;
  }
  const std::string id = collapse(first(start.get("job").text(), 8)),
                    job = id.empty() ? "an earlier job" : "the job " + id;
  const Value now = as_found(), left = start.get("left").is_null() ? now : start.get("left");
  std::vector<std::string> leftovers = changes(start, left);
  // What a person has written there since is theirs.
  std::erase_if(leftovers, [&](const std::string& name) {
    return now.get("files").get(name) != left.get("files").get(name);
  });
  const bool has_commits = has_unshared(left.get("head").text(), start.get("head").text());
  if (is_ours_) {
    if (leftovers.empty() && !has_commits && now.get("branch") == start.get("branch")) return "";
    const std::string kept = set_aside(start, leftovers);
    // Else it would be shared with the next job's work.
    if (kept.empty())
      throw ProcessError("what " + job + " left unfinished in the runner's clone cannot be set aside");
    return "what " + job + " left unfinished is kept on the runner's machine, in the branch " + kept;
  }
  if (has_commits) {
    write_start(Map{{"withheld", Map{{"commit", left.get("head")}, {"job", start.get("job")}}}});
    leftovers.push_back("commits that are not pushed");
  }
  return leftovers.empty() ? ""
                           : job + " was interrupted, and left in this working copy: " + listed(leftovers);
}

std::string WorkingCopy::set_aside(const Value& start, const std::vector<std::string>& files) const {
  const std::string name = "set-aside-" + format_time(wall_now(), "%Y%m%d-%H%M%S") + "-" + random_hex(4);
  const std::string &home = start.get("branch").text(), &found_head = start.get("head").text();
  const auto done = [&](const std::vector<std::string>& args) { return git(args, path_).empty(); };
  const bool committed =
      files.empty() ||
      (done({"reset", "--quiet"}) && done(with_files({"add", "--all"}, files)) &&
       committing({"commit", "--quiet", "--no-verify", "-m", "left unfinished by a cloud job"}).empty());
  if (!committed || !done({"branch", name})) return set_all_aside();
  // The agent may have committed here as well, before it went to a branch of its own.
  if (!done({"merge-base", "--is-ancestor", "refs/heads/" + home, name}) &&
      has_unshared("refs/heads/" + home, found_head)) {
    done({"branch", name + "-2", home});
  }
  const bool is_home = branch() == home || done({"checkout", "--quiet", home, "--"});
  return is_home && done({"reset", "--quiet", "--keep", found_head}) ? name : set_all_aside();
}

std::string WorkingCopy::return_to(const std::string& home) const {
  const std::string now = branch();
  if (home.empty() || now == home) return "";
  const bool fits = git({"merge-base", "--is-ancestor", "refs/heads/" + home, "HEAD"}, path_).empty();
  if (fits) return git({"checkout", "--quiet", "-B", home}, path_);
  return "the agent left its work on " + (now.empty() ? "no branch" : "the branch " + now) +
         ", and that does not go on from " + home;
}

std::string WorkingCopy::pull() {
  std::string problem = git({"pull", "--quiet", "--ff-only", "--no-rebase"}, path_);
  if (!problem.empty()) problem = "the hub could not be updated: " + problem;
  if (!problem.empty() && is_ours_ && git({"fetch", "--quiet"}, path_).empty()) {
    if (rebase()) {
      problem.clear();
    } else if (const std::string kept = set_all_aside(); !kept.empty()) {
      problem =
          "what earlier jobs left unpushed conflicts with the hub; it is kept on the runner's machine, in "
          "the branch " +
          kept;
    }
  }
  return problem;
}

// Nobody looks after the runner's own clone: once a teammate had pushed during a job, it would never pull or
// push again. A person's history is left to the person.
bool WorkingCopy::rebase() const {
  if (committing({"pull", "--quiet", "--rebase"}).empty()) return true;
  git({"rebase", "--abort"}, path_);
  return false;
}

std::string WorkingCopy::set_all_aside() const {
  const std::string kept = "set-aside-" + format_time(wall_now(), "%Y%m%d-%H%M%S") + "-" + random_hex(4);
  const std::string home = usual_branch();
  const bool done =
      git({"add", "--all"}, path_).empty() &&
      committing({"commit", "--quiet", "--no-verify", "--allow-empty", "-m", "left unpushed by cloud jobs"})
          .empty() &&
      git({"branch", kept}, path_).empty() &&
      git({"checkout", "--quiet", "-B", home, "refs/remotes/origin/" + home}, path_).empty();
  return done ? kept : "";
}

std::string WorkingCopy::committing(std::vector<std::string> args) const {
  if (const auto author = identity::author(path_)) {
    const auto& [name, email] = *author;
    args.insert(args.begin(),
                {"-c", "user.name=" + name, "-c", "user.email=" + (email.empty() ? name : email)});
  }
  return git(args, path_);
}

fs::path WorkingCopy::git_folder() const {
  if (is_dir(path_ / ".git")) return path_ / ".git";
  const auto folder = identity::git_output({"rev-parse", "--absolute-git-dir"}, path_, GIT_TIMEOUT);
  if (!folder) throw ProcessError(path_.string() + " is no git repository");
  return trim(*folder);
}

Value WorkingCopy::read_start() const {
  try {
    return json_parse(read_bytes(git_folder() / JOB_START));
  } catch (const Error&) {
    return {};
  }
}

void WorkingCopy::write_start(const Value& start) const {
  const fs::path file = git_folder() / JOB_START;
  if (start.is_null()) {
    remove_file(file);
  } else {
    write_private(file, json_pretty(start) + "\n");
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
    // A stranger's hub may have the same id.
    const std::string origin = bare_address(git_facts::origin_of(hub.path));
    const auto is_same = [&](const fs::path& other) {
      return is_clone_of(other, origin) || repository::top_folder(other) == fs::path(origin);
    };
    for (const fs::path& other : hubs::retire_other_listings(*project, hub.path, is_same)) {
      hub.notes.push_back("· " + other.string() + " is no longer listed for this project; its files stay");
    }
  }
  return hub;
}

}  // namespace tarnvel::runner
