#include "tarnvel/runner/working_copy.h"

#include <mutex>
#include <optional>
#include <utility>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/git_facts.h"
#include "tarnvel/core/hub_commit.h"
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

fs::path new_clone(const Cloud& cloud, const std::string& guid) {
  const fs::path root = clones_folder(cloud.pairing().key);
  private_folder(root);
  fs::path folder = root / (random_hex(6) + "-" + guid.substr(0, 8));
  clone(cloud.hub_url(guid), folder, true);
  return folder;
}

fs::path own_clone(const Cloud& cloud, const std::string& guid) {
  const fs::path root = clones_folder(cloud.pairing().key);
  // A name tells eight characters of the guid only, and the account's key may once have been another cloud's.
  for (const std::string& name : list_names(root)) {
    if (!hubs::folder_matches_guid(name, guid) || !is_clone_of(root / name, cloud.hub_url(guid))) continue;
    renew_login(root / name);
    return root / name;
  }
  return readably_named(new_clone(cloud, guid), guid).first;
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

/// Of what can come from the hub again. Git does not flush all that it writes, and after a loss of power its
/// newest files are empty.
std::vector<fs::path> empty_files(const fs::path& git_folder) {
  std::vector<fs::path> files;
  for (const char* part : {"objects", "refs/remotes"}) {
    std::error_code ignored;
    for (fs::recursive_directory_iterator entry(git_folder / part, ignored), end; entry != end;
         entry.increment(ignored)) {
      // Git's locks always are, and stay behind when it is killed.
      if (entry->path().extension() != ".lock" && entry->is_regular_file(ignored) &&
          entry->file_size(ignored) == 0) {
        files.push_back(entry->path());
      }
    }
  }
  return files;
}

/// Brings back from the hub what a loss of power took, so that work which waits here is not lost with it.
/// `Error` when the hub is out of reach.
void restore_objects(const fs::path& git_folder, const std::string& url) {
  const std::vector<fs::path> empty = empty_files(git_folder);
  if (empty.empty()) return;
  const fs::path anew = git_folder / "anew", packs = fs::path("objects") / "pack";
  remove_tree(anew);
  clone(url, anew, true);
  for (const std::string& name : list_names(anew / ".git" / packs)) {
    if (const auto error = rename_entry(anew / ".git" / packs / name, git_folder / packs / name))
      throw_os_error(error.value(), name);
  }
  remove_tree(anew);
  for (const fs::path& file : empty) remove_file(file);
  remove_file(git_folder / "index");  // it may name what only this clone had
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
  for (const std::string_view files : repository::PRIVATE_FILES) patterns += std::string(files) + "\n";
  hide(git_folder, patterns);
}

/// Git does not, and a loss of power empties what it wrote in the last half minute. Other programs' data goes
/// along, so the wait has an end. Windows has no such program.
void put_on_disk(const fs::path& clone) {
  constexpr double LONGEST = 10;  // seconds
  run({"sync", "-f", path_text(clone)}, {.timeout = LONGEST});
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

WorkingCopy::WorkingCopy(const Cloud& cloud, const std::string& guid)
    : WorkingCopy(resolve(own_clone(cloud, guid))) {
  registry::write_runners_list(clones_list(cloud.pairing().key), path_, cloud.pairing().cloud, guid,
                               persons_clone(cloud.hub_url(guid)));
}

std::vector<std::string> WorkingCopy::prepare(const std::string& job) {
  std::vector<std::string> told = mend();
  const auto tell = [&](const Delivery& delivery) {
    told.insert(told.end(), delivery.notes.begin(), delivery.notes.end());
    if (!delivery.problem.empty()) told.push_back(delivery.problem);
  };
  const Value note = read_note();
  const bool goes_on = !note.map().has("message") && note.get("job").text() == job;
  if (goes_on) finish("What " + name_of(note) + " did before it was interrupted");
  const Delivery collected = collect();
  tell(collected.is_final ? collected : set_aside_unfinished(note));
  const Value rest = read_note();
  for (const Value& line : rest.get("untold").list()) told.push_back(line.text());
  tell(goes_on ? merge_others() : share());
  write_note(Map{{"job", job}, {"head", goes_on ? note.get("head").text() : head()}});
  return told;
}

std::string WorkingCopy::abandon(const Cloud& cloud, const std::string& guid) const {
  const fs::path anew = new_clone(cloud, guid);
  // Not beside the new one, where agents would find it.
  const fs::path folder = path_.parent_path().parent_path() += "-damaged",
                 kept = folder / (path_.filename().string() + "-" + random_hex(6));
  private_folder(folder);
  if (const auto error = rename_entry(path_, kept)) throw_os_error(error.value(), path_text(path_));
  readably_named(anew, guid);
  return "the runner's clone of the hub was damaged and is made anew; the old one is kept on the runner's "
         "machine, in " +
         kept.generic_string();
}

bool WorkingCopy::finish(const std::string& message) const {
  Value note = read_note();
  bool has_worked = true;
  try {
    has_worked = is_changed_since(note.get("head").text());
  } catch (const Error& error) {
    swallowed("Git cannot tell what a job has left", error);  // its delivery finds out
  }
  note["message"] = message;
  note["author"] = author_of(path_);
  write_note(has_worked ? note : Value());
  return has_worked;
}

Delivery WorkingCopy::deliver() {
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

void WorkingCopy::tell_next_job(const std::string& line) const {
  Value note = read_note();
  note["untold"].push_back(line);
  write_note(note);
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

// Commits what a finished job left, on the usual branch, and keeps from there what no job has finished.
Delivery WorkingCopy::collect() const {
  const Value note = read_note();
  if (!note.map().has("message")) {
    List untold = note.get("untold").list();
    if (is_changed_since(start_of(note))) untold.emplace_back(set_aside_unfinished(note).problem);
    write_note(untold.empty() ? Value() : Map{{"untold", std::move(untold)}});
    return {};
  }
  const std::string start = start_of(note);
  Delivery collected;
  if (has_conflicts()) {
    collected = set_aside("the agent left a merge unfinished, and its work", start);
  } else {
    std::string problem = commit_all(note.get("message").text(), note.get("author").list());
    if (problem.empty() && branch() != home_) {
      // An agent may only have looked at what others did there, or have pushed its own branch.
      const auto made_here = checkout::made_here(path_);
      const bool is_its_own = has_unshared("HEAD") || !made_here || made_here->contains(head());
      if (!is_its_own || has("HEAD", home_)) {
        problem = git_without_hooks({"checkout", "--quiet", home_, "--"}, path_);
      } else if (has(home_, "HEAD")) {
        problem = git_without_hooks({"checkout", "--quiet", "-B", home_}, path_);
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
      !git_without_hooks({"rebase", "--quiet", "--onto", of_others(), known}, path_).empty()) {
    git({"rebase", "--abort"}, path_);
    return set_aside("work that conflicts with what others did", of_others());
  }
  if (has(of_others(), "HEAD")) return {};

  Delivery merged;
  if (const std::string note = give_free_keys(path_, of_others()); !note.empty()) {
    merged.notes = {note};
    problem = commit_all(note);
  }
  if (problem.empty())
    problem = git_without_hooks({"merge", "--quiet", "--ff", "--no-edit", of_others()}, path_);
  if (problem.empty()) return merged;
  const bool conflicts = has_conflicts();
  git({"merge", "--abort"}, path_);
  if (!conflicts) return {std::move(merged.notes), problem, false};
  return set_aside("work that conflicts with what others did", of_others());
}

std::string WorkingCopy::commit_all(const std::string& message, const List& author) const {
  std::string problem = git({"add", "--all"}, path_);
  const bool is_merge = tarnvel::exists(path_ / ".git" / "MERGE_HEAD");
  if (!problem.empty() || (!is_merge && git({"diff", "--cached", "--quiet"}, path_).empty())) return problem;
  std::vector<std::string> args;
  if (!author.empty()) args = {"-c", "user.name=" + author[0].text(), "-c", "user.email=" + author[1].text()};
  args.insert(args.end(), {"commit", "--quiet", "-m", message});
  return git_without_hooks(args, path_);
}

Delivery WorkingCopy::set_aside(const std::string& what, const std::string& back_to) const {
  // The commit below may move the branch that `back_to` names.
  const std::string start = answer({"rev-parse", back_to});
  if (start.empty()) throw ProcessError(what + " cannot be set aside: git does not know " + back_to);
  const std::string name = "set-aside-" + format_time(wall_now(), "%Y%m%d-%H%M%S") + "-" + random_hex(4);
  std::string problem = commit_all("Left by a cloud job");
  if (problem.empty()) problem = git({"branch", name}, path_);
  std::string branches = name;
  // The agent may have committed here as well, before it went to a branch of its own.
  if (problem.empty() && !has(home_, name)) {
    branches += " " + name + "-2";
    problem = git({"branch", name + "-2", home_}, path_);
  }
  git({"rebase", "--quit"}, path_);
  if (problem.empty())
    problem = git_without_hooks({"checkout", "--quiet", "--force", "-B", home_, start, "--"}, path_);
  // Else it would be shared with the next job's work.
  if (!problem.empty()) throw ProcessError(what + " cannot be set aside: " + problem);
  return {
      {},
      what +
          " is kept on the runner's machine; to get it, run there in a clone: git pull --no-rebase --ff \"" +
          path_.generic_string() + "\" " + branches};
}

Delivery WorkingCopy::set_aside_unfinished(const Value& note) const {
  return set_aside("what " + name_of(note) + " left unfinished", start_of(note));
}

std::vector<std::string> WorkingCopy::mend() {
  // A killed git leaves its locks; one that still runs takes them away.
  const fs::path folder = path_ / ".git";
  const Event never;
  for (int n = 0; n < 60 && !locks_in(folder).empty(); ++n) never.wait(0.05);
  for (const fs::path& lock : locks_in(folder)) remove_file(lock);

  // In place of a broken repository git takes one around it, such as that of a person's home.
  if (answer({"rev-parse", "--git-dir"}) != ".git")
    throw ProcessError("git does not know the runner's clone");
  restore_objects(folder, git_facts::origin_of(path_));
  fetch(path_);
  home_ = checkout::usual_branch(path_);

  hide_private_files(folder);
  if (!is_file(folder / "index") || !git({"status", "--porcelain"}, path_).empty()) {
    remove_file(folder / "index");
    git({"reset", "--quiet"}, path_);
  }
  // Fails when something is missing that the hub does not have either.
  answer({"rev-list", "--objects", "--quiet", "--branches", "--not", "--remotes"});
  if (home_.empty()) throw RuntimeError("git cannot tell the hub's usual branch");
  // Without a job it is the runner's own.
  if (!read_note().map().has("job") && tarnvel::exists(folder / "MERGE_HEAD"))
    git({"merge", "--abort"}, path_);
  // Agents commit, too.
  if (const List author = author_of(path_); !author.empty()) {
    set(path_, "user.name", author[0].text());
    set(path_, "user.email", author[1].text());
  }
  // Nobody is there to unlock a key.
  set(path_, "commit.gpgSign", "false");
  set(path_, "core.fsync", "all");
  // Before 2.36 git has another name for it, of which later ones warn.
  const auto settings = identity::git_output({"help", "--config"}, path_, GIT_TIMEOUT);
  if (settings && settings->find("core.fsync\n") == std::string::npos)
    set(path_, "core.fsyncObjectFiles", "true");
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
  if (git_facts::branch_of(clone) != home_ || !merges::obstacle(clone).empty()) return;
  // Fails, too, when she has commits that are not known here.
  if (!git({"merge-base", "--is-ancestor", hers, now}, path_).empty()) return;
  // Her new card would no longer be the only one with its key.
  if (is_key_in_use(path_, hers, now, clone)) return;
  // Whole, for git takes a name that begins with "-" for an option, and one of them runs commands.
  const std::string branch = "refs/heads/" + home_;
  // From here, for a fetch from the cloud would change what she sees of it even where git then refuses.
  const bool is_done =
      git({"fetch", "--quiet", "--no-tags", path_.string(), branch}, clone).empty() &&
      git({"-c", "merge.autoStash=false", "merge", "--quiet", "--ff-only", "--no-overwrite-ignore", now},
          clone)
          .empty();
  if (is_done) git({"fetch", "--quiet", "--no-tags", path_.string(), branch + ":" + of_others()}, clone);
}

std::optional<std::string> WorkingCopy::ask(const std::vector<std::string>& args) const {
  const std::optional<identity::GitResult> result = identity::_git(args, path_, GIT_TIMEOUT);
  constexpr int FATAL = 128;
  // Missing, slow or killed, it says nothing about the clone.
  if (!result || result->returncode > FATAL) throw RuntimeError("git did not answer in " + path_text(path_));
  if (result->returncode > 1)
    throw ProcessError("git cannot read the runner's clone: " + hub_commit::failure_text(result));
  return result->returncode == 0 ? std::optional(std::string(trim(result->out))) : std::nullopt;
}

bool WorkingCopy::has(const std::string& commit, const std::string& in) const {
  return ask({"merge-base", "--is-ancestor", commit, in}).has_value();
}

bool WorkingCopy::has_unshared(const std::string& commit) const {
  return !answer({"rev-list", "--max-count=1", commit, "--not", "--remotes"}).empty();
}

bool WorkingCopy::is_changed_since(const std::string& start) const {
  return branch() != home_ || head() != answer({"rev-parse", start}) ||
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
    // What the job finds and leaves would come back emptied, and count as its work.
    if (note.map().has("job")) put_on_disk(path_);
    write_private(note_file(), json_pretty(note) + "\n");
  }
}

}  // namespace tarnvel::runner
