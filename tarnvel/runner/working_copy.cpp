#include "tarnvel/runner/working_copy.h"

#include <mutex>
#include <optional>
#include <utility>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/git_facts.h"
#include "tarnvel/core/hubs.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/ides.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/runner/card_keys.h"
#include "tarnvel/runner/clones.h"

namespace tarnvel::runner {

namespace {

fs::path own_clone(const Cloud& cloud, const std::string& guid) {
  const fs::path root = clones_folder(cloud.pairing().key);
  // A name tells eight characters of the guid only, and the account's key may once have been another cloud's.
  for (const std::string& name : list_names(root)) {
    if (!hubs::folder_matches_guid(name, guid) || !is_clone_of(root / name, cloud.hub_url(guid))) continue;
    renew_login(root / name);
    return root / name;
  }
  private_folder(root);
  const fs::path folder = root / (random_hex(6) + "-" + guid.substr(0, 8));
  clone(cloud.hub_url(guid), folder, true);
  return readably_named(folder, guid).first;
}

/// The person's clone of the same hub; empty when there is none.
fs::path persons_clone(const std::string& url) {
  for (const auto& [guid, folder] : ides::hubs_census(true)) {
    if (is_clone_of(folder.text(), url)) return folder.text();
  }
  return {};
}

/// Below git's folder.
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

/// Without branches that are gone, so that a new name of the usual one is noticed.
std::string fetch(const fs::path& clone) { return git({"fetch", "--quiet", "--prune", "origin"}, clone); }

/// Keeps git, and so agents that commit, from seeing such files.
void hide(const fs::path& git_folder, const std::string& patterns) {
  const fs::path file = git_folder / "info" / "exclude";
  const std::string text = is_file(file) ? read_bytes(file) : "", added = "\n" + patterns;
  if (text.find(added) != std::string::npos) return;
  make_folders(file.parent_path());
  write_text(file, text + added);
}

void hide_private_files(const fs::path& git_folder) {
  std::string patterns;
  for (const std::string_view but : repository::BUT_PRIVATE) patterns += std::string(but.substr(2)) + "\n";
  hide(git_folder, patterns);
}

/// Name and e-mail; empty when git's own are right.
List author_of(const fs::path& clone) {
  const auto author = identity::author(clone);
  if (!author) return {};
  const auto& [name, email] = *author;
  return {name, email.empty() ? name : email};
}

std::string name_of(const Value& note) {
  const std::string id = collapse(first(note.get("job").text(), 8));
  return id.empty() ? "an earlier job" : "the job " + id;
}

}  // namespace

WorkingCopy::WorkingCopy(fs::path path) : path_(std::move(path)) {
  fetch(path_);
  home_ = checkout::usual_branch(path_);
  if (home_.empty()) home_ = git_facts::branch_of(path_);
}

WorkingCopy::WorkingCopy(const Cloud& cloud, const std::string& guid)
    : WorkingCopy(resolve(own_clone(cloud, guid))) {
  registry::write_runners_list(clones_list(cloud.pairing().key), path_, cloud.pairing().cloud, guid,
                               persons_clone(cloud.hub_url(guid)));
}

std::vector<std::string> WorkingCopy::prepare(const std::string& job) const {
  std::vector<std::string> told = mend();
  const auto tell = [&](const Delivery& delivery) {
    told.insert(told.end(), delivery.notes.begin(), delivery.notes.end());
    if (!delivery.problem.empty()) told.push_back(delivery.problem);
  };
  const Value note = read_note();
  const bool is_finished = note.map().has("message"), goes_on = !is_finished && note.get("job").text() == job;
  const std::string start = field_text(note.get("head"), "refs/heads/" + home_),
                    what = "what " + name_of(note) + " left unfinished";
  if (goes_on) finish("What " + name_of(note) + " did before it was interrupted");
  if (goes_on || is_finished) {
    const Delivery collected = collect();
    tell(collected.is_final ? collected : set_aside(what, start));
  } else if (is_changed_since(start)) {
    tell(set_aside(what, start));
  }
  tell(goes_on ? merge_others() : share());
  write_note(Map{{"job", job}, {"head", goes_on ? start : head()}});
  return told;
}

std::string WorkingCopy::abandon() const {
  // Not beside the new one, where agents would find it.
  const fs::path folder = path_.parent_path().parent_path() += "-damaged",
                 kept = folder / (path_.filename().string() + "-" + random_hex(6));
  private_folder(folder);
  if (const auto error = rename_entry(path_, kept)) throw_os_error(error.value(), path_text(path_));
  return "the runner's clone of the hub was damaged and is made anew; the old one is kept on the runner's "
         "machine, in " +
         kept.generic_string();
}

bool WorkingCopy::finish(const std::string& message) const {
  Value note = read_note();
  const bool has_worked = is_changed_since(note.get("head").text());
  note["message"] = message;
  note["author"] = author_of(path_);
  write_note(has_worked ? note : Value());
  return has_worked;
}

Delivery WorkingCopy::deliver() const {
  const std::vector<std::string> notes = mend();
  Delivery delivery = share();
  delivery.notes.insert(delivery.notes.begin(), notes.begin(), notes.end());
  try {
    if (delivery.problem.empty()) update_persons_clone();
  } catch (const Error& error) {
    swallowed("A person's clone of the hub stays behind", error);
  }
  return delivery;
}

Delivery WorkingCopy::share() const {
  Delivery delivery = collect();
  std::optional<std::string> known;
  for (std::string refusal; delivery.problem.empty();) {
    Delivery merged = merge_others();
    merged.notes.insert(merged.notes.begin(), delivery.notes.begin(), delivery.notes.end());
    delivery = std::move(merged);
    if (!delivery.problem.empty() || has("HEAD", of_others())) break;
    // A push is refused when somebody else was first, and then there is something new to merge.
    std::string others = answer({"rev-parse", of_others()});
    if (known == others) return {std::move(delivery.notes), refusal, false};
    known = std::move(others);
    refusal = git({"push", "--quiet", "origin", "HEAD:refs/heads/" + home_}, path_);
  }
  return delivery;
}

// Commits what a finished job left, on the usual branch.
Delivery WorkingCopy::collect() const {
  const Value note = read_note();
  if (!note.map().has("message")) return {};
  const std::string start = note.get("head").text();
  Delivery collected;
  if (!checkout::unmerged_files(path_).empty()) {
    collected = set_aside("the agent left a merge unfinished, and its work", start);
  } else {
    std::string problem = commit_all(note.get("message").text(), note.get("author").list());
    if (problem.empty() && git_facts::branch_of(path_) != home_) {
      // An agent may only have looked at what others did there, or have pushed its own branch.
      const bool is_its_own = has_unshared("HEAD") || checkout::made_here(path_).contains(head());
      if (!is_its_own || has("HEAD", home_)) {
        problem = git({"checkout", "--quiet", home_, "--"}, path_);
      } else if (has(home_, "HEAD")) {
        problem = git({"checkout", "--quiet", "-B", home_}, path_);
      } else {
        collected = set_aside(
            "the agent worked on a branch that does not go on from " + home_ + ", and its work", start);
      }
    }
    if (!problem.empty()) return {{}, problem, false};
  }
  write_note({});
  return collected;
}

Delivery WorkingCopy::merge_others() const {
  std::string problem = fetch(path_);
  if (!problem.empty()) return {{}, "the hub could not be updated: " + problem, false};
  // What others took out of the history would come back with a merge.
  const std::string known = answer({"merge-base", "--fork-point", of_others(), "HEAD"});
  if (!known.empty() && !has(known, of_others()) &&
      !git({"rebase", "--quiet", "--onto", of_others(), known}, path_).empty()) {
    git({"rebase", "--abort"}, path_);
    return set_aside("work that conflicts with what others did", of_others());
  }
  if (has(of_others(), "HEAD")) return {};

  Delivery merged;
  if (const std::string note = give_free_keys(path_, of_others()); !note.empty()) {
    merged.notes = {note};
    problem = commit_all(note);
  }
  if (problem.empty()) problem = git({"merge", "--quiet", "--ff", "--no-edit", of_others()}, path_);
  if (problem.empty()) return merged;
  const bool conflicts = !checkout::unmerged_files(path_).empty();
  git({"merge", "--abort"}, path_);
  if (!conflicts) return {std::move(merged.notes), problem, false};
  return set_aside("work that conflicts with what others did", of_others());
}

std::string WorkingCopy::commit_all(const std::string& message, const List& author, bool checked) const {
  std::string problem = git({"add", "--all"}, path_);
  const bool is_merge = tarnvel::exists(path_ / ".git" / "MERGE_HEAD");
  if (!problem.empty() || (!is_merge && git({"diff", "--cached", "--quiet"}, path_).empty())) return problem;
  std::vector<std::string> args;
  if (!author.empty()) args = {"-c", "user.name=" + author[0].text(), "-c", "user.email=" + author[1].text()};
  args.insert(args.end(), {"commit", "--quiet", "-m", message});
  if (!checked) args.emplace_back("--no-verify");
  return git(args, path_);
}

Delivery WorkingCopy::set_aside(const std::string& what, const std::string& back_to) const {
  const std::string name = "set-aside-" + format_time(wall_now(), "%Y%m%d-%H%M%S") + "-" + random_hex(4);
  std::string problem = commit_all("Left by a cloud job", {}, false);
  if (problem.empty()) problem = git({"branch", name}, path_);
  std::string branches = name;
  // The agent may have committed here as well, before it went to a branch of its own.
  if (problem.empty() && !has(home_, name)) {
    branches += " " + name + "-2";
    problem = git({"branch", name + "-2", home_}, path_);
  }
  git({"rebase", "--quit"}, path_);
  if (problem.empty()) problem = git({"checkout", "--quiet", "--force", "-B", home_, back_to, "--"}, path_);
  // Else it would be shared with the next job's work.
  if (!problem.empty()) throw ProcessError(what + " cannot be set aside: " + problem);
  return {
      {},
      what +
          " is kept on the runner's machine; to get it, run there in a clone: git pull --no-rebase --ff \"" +
          path_.generic_string() + "\" " + branches};
}

std::vector<std::string> WorkingCopy::mend() const {
  // A killed git leaves its locks; one that still runs takes them away.
  const fs::path folder = path_ / ".git";
  const Event never;
  for (int n = 0; n < 60 && !locks_in(folder).empty(); ++n) never.wait(0.05);
  for (const fs::path& lock : locks_in(folder)) remove_file(lock);

  hide_private_files(folder);
  if (!git({"status", "--porcelain"}, path_).empty()) {
    remove_file(folder / "index");
    git({"reset", "--quiet"}, path_);
  }
  // Without a job it is the runner's own.
  if (read_note().is_null() && tarnvel::exists(folder / "MERGE_HEAD")) git({"merge", "--abort"}, path_);
  // Agents commit, too.
  if (const List author = author_of(path_); !author.empty()) {
    git({"config", "user.name", author[0].text()}, path_);
    git({"config", "user.email", author[1].text()}, path_);
  }
  // Nobody is there to unlock a key.
  git({"config", "commit.gpgSign", "false"}, path_);
  // The cloud has renamed its usual branch.
  if (answer({"for-each-ref", "refs/heads/" + home_}).empty()) {
    git({"branch", "--move", "--", home_}, path_);
    git({"branch", "--set-upstream-to=origin/" + home_}, path_);
  }

  std::vector<std::string> notes;
  const std::string others = answer({"ls-files", "--others", "--exclude-standard", "-z"});
  for (const std::string_view name : split(others, std::string_view("\0", 1))) {
    if (!name.ends_with('/')) continue;
    // Of a repository that an agent has made, git takes no files along, and before its first commit it takes
    // nothing else either.
    hide(folder, "/" + std::string(name) + "\n");
    notes.push_back("a git repository in the hub is not shared, and stays on the runner's machine: " +
                    (path_ / name).generic_string());
  }
  return notes;
}

void WorkingCopy::update_persons_clone() const {
  const fs::path clone = persons_clone(git_facts::origin_of(path_));
  if (clone.empty()) return;
  // Git looks at all files before it writes the first one, and what is saved between the two would be lost.
  const FolderLock turn(clone / ".git", GIT_TIMEOUT);
  const std::lock_guard unchanged(config::config_lock(clone));
  const std::string hers = git_facts::head_of(clone), now = head();
  if (git_facts::branch_of(clone) != home_ || !merges::obstacle(clone).empty() || !has(hers, now)) return;
  // Her new card would no longer be the only one with its key.
  if (is_key_in_use(path_, hers, now, clone)) return;
  // Whole, for git takes a name that begins with "-" for an option, and one of them runs commands.
  const std::string branch = "refs/heads/" + home_;
  // From here, for a fetch from the cloud would change what she sees of it even where git then refuses.
  const bool is_done =
      git({"fetch", "--quiet", "--no-tags", path_.string(), branch}, clone).empty() &&
      git({"-c", "merge.autoStash=false", "merge", "--quiet", "--ff-only", now}, clone).empty();
  if (is_done) git({"fetch", "--quiet", "--no-tags", path_.string(), branch + ":" + of_others()}, clone);
}

std::string WorkingCopy::answer(const std::vector<std::string>& args) const {
  return std::string(trim(identity::git_output(args, path_, GIT_TIMEOUT).value_or("")));
}

std::string WorkingCopy::head() const { return answer({"rev-parse", "HEAD"}); }

bool WorkingCopy::has(const std::string& commit, const std::string& in) const {
  return git({"merge-base", "--is-ancestor", commit, in}, path_).empty();
}

bool WorkingCopy::has_unshared(const std::string& commit) const {
  return !answer({"rev-list", "--max-count=1", commit, "--not", "--remotes"}).empty();
}

bool WorkingCopy::is_changed_since(const std::string& start) const {
  return git_facts::branch_of(path_) != home_ || head() != answer({"rev-parse", start}) ||
         !answer({"status", "--porcelain", "--untracked-files=normal", "--ignore-submodules=dirty"}).empty();
}

Value WorkingCopy::read_note() const {
  try {
    return json_parse(read_bytes(note_file()));
  } catch (const Error&) {
    return {};
  }
}

void WorkingCopy::write_note(const Value& note) const {
  if (note.is_null()) {
    remove_file(note_file());
  } else {
    write_private(note_file(), json_pretty(note) + "\n");
  }
}

}  // namespace tarnvel::runner
