/*
 * Learns the state of a checkout by running git through `identity` and by looking at files in
 * git's own folder. Most questions go through `ask` or `one_answer`, which turn a failure into an
 * empty text; where failure must differ from an empty answer, the function calls `identity` itself
 * and checks the result. Listings of file names are separated by NUL bytes, so that unusual names
 * survive. Nothing is cached here, but `usual_branch` may have git store the remote's answer in
 * the clone.
 */
#include "tarnvel/core/checkout.h"

#include <algorithm>
#include <map>
#include <optional>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/shell_word.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::checkout {
namespace {

constexpr double TIMEOUT = 10;         // seconds
constexpr double STATUS_TIMEOUT = 30;  // it looks at all files
// The length is given because a view made from the literal alone would end at the first NUL and be
// empty.
constexpr std::string_view NUL("\0", 1);

std::string ask(const fs::path& folder, const std::vector<std::string>& args) {
  return identity::git_output(args, folder, TIMEOUT).value_or("");
}

std::string one_answer(const fs::path& folder, const std::vector<std::string>& args) {
  return std::string(trim(ask(folder, args)));
}

// Git has to start in a folder, so a file, or a path that does not exist, is replaced by its
// parent.
fs::path folder_of(const fs::path& path) { return is_dir(path) ? path : path.parent_path(); }

struct Trace {
  std::string_view file;  // in git's folder
  std::string_view name, finish;
  bool takes_all = false;
};
constexpr std::string_view MERGE = "MERGE_HEAD";
// The first trace found wins, so the order matters: "rebase-apply/applying" must precede
// "rebase-apply", because that folder is there in both cases and a series of patches would be
// called a rebase.
constexpr Trace TRACES[] = {
    {MERGE, "a merge", "commit --no-edit"},
    {"rebase-merge", "a rebase", "rebase --continue", true},
    {"rebase-apply/applying", "a series of patches", "am --continue"},
    {"rebase-apply", "a rebase", "rebase --continue", true},
    {"CHERRY_PICK_HEAD", "a cherry-pick", "cherry-pick --continue"},
    {"REVERT_HEAD", "a revert", "revert --continue"},
};

/// By name, the numbers of the versions that git's index has of each unmerged file: 1 is the one that both
/// sides come from, 2 ours and 3 theirs.
std::map<std::string, std::string> unmerged(const fs::path& path) {
  // `--full-name` gives names from the top of the repository wherever git starts, and `-z` keeps
  // git from quoting them.
  const std::string listing =
      ask(folder_of(path), {"ls-files", "--unmerged", "--full-name", "-z", "--", path_text(path)});
  std::map<std::string, std::string> files;
  for (const std::string_view entry : split(listing, NUL)) {
    // "<mode> <id> <version>", a tab and the name.
    const std::size_t tab = entry.find('\t');
    // The character before the tab is the version. Entries ending in 2 and 3 for b.md build up
    // "23" under that name. The empty piece after the last NUL has no tab and is skipped.
    if (tab != entry.npos && tab > 0) files[std::string(entry.substr(tab + 1))] += entry[tab - 1];
  }
  return files;
}

// Leaving out three parts turns "refs/remotes/origin/main" into "main".
std::string usual_branch_known(const fs::path& folder) {
  // Nothing for one that is gone, as after the remote has renamed it.
  return one_answer(folder, {"for-each-ref", "--format=%(symref:lstrip=3)", "refs/remotes/origin/HEAD"});
}

/// Whether an entry of a reflog, as "commit (merge): Its subject", tells of a new commit. Others tell of one
/// that was there before: "pull: Fast-forward", "reset: moving to HEAD~1".
bool tells_of_new(std::string_view entry) {
  constexpr std::string_view MAKERS[] = {"commit", "cherry-pick", "revert", "am"};
  constexpr std::string_view STEPS[] = {"(pick)",  "(reword)", "(edit)",    "(squash)",
                                        "(fixup)", "(merge)",  "(continue)"};
  // This must come first: its first word is among the makers, yet the commit was there before.
  if (entry == "cherry-pick: fast-forward") return false;
  // Without a colon the whole entry is the action and `rest` is empty. "rebase (pick): Subject"
  // counts by the end of its action, "commit (merge): Subject" by its first word, and "pull: Merge
  // made by the 'ort' strategy." by its rest.
  const std::size_t colon = std::min(entry.find(": "), entry.size());
  const std::string_view action = entry.substr(0, colon), rest = entry.substr(colon);
  return contains(MAKERS, action.substr(0, action.find(' '))) || rest.starts_with(": Merge made by ") ||
         std::ranges::any_of(STEPS, [&](std::string_view step) { return action.ends_with(step); });
}

}  // namespace

std::string git_command(const fs::path& folder) { return "git -C " + shell_path(folder) + " "; }

std::vector<std::string> commit_commands(const fs::path& hub, const std::vector<std::string>& parts,
                                         std::string_view message) {
  std::string files = join(parts, " ");
  for (const std::string& but : repository::but_private()) files += " " + shell_word(but);
  // Naming the files again after `--` limits the commit to them, so other changes that are already
  // staged stay out of it.
  return {git_command(hub) + "add --all " + files,
          git_command(hub) + "commit -m \"" + std::string(message) + "\" -- " + files};
}

fs::path git_folder(const fs::path& folder) {
  // In a linked work tree and in a submodule it is only a file.
  if (repository::is_top(folder) && is_dir(folder / ".git")) return folder / ".git";
  return one_answer(folder, {"rev-parse", "--absolute-git-dir"});
}

fs::path common_git_folder(const fs::path& folder) {
  if (repository::is_top(folder) && is_dir(folder / ".git")) return folder / ".git";
  // Git may answer with a path relative to the folder. Joining handles both forms, since an
  // absolute right side replaces the left. An empty answer needs its own check, or the folder
  // itself would be returned.
  const std::string common = one_answer(folder, {"rev-parse", "--git-common-dir"});
  return common.empty() ? fs::path() : folder / common;
}

std::string refusal(const fs::path& folder) {
  const fs::path start = folder_of(folder);
  // Without a repository git is not run at all, so a missing git is no refusal there.
  if (!repository::nearest_top(start) && identity::git_danger(start).empty()) return "";
  // It needs the index and the last commit, as all that shares work does.
  const auto answer = identity::_git(
      {"--no-optional-locks", "status", "--porcelain", "--untracked-files=no", "--ignore-submodules=dirty"},
      start, STATUS_TIMEOUT);
  if (!answer) return std::string(NO_ANSWER);
  if (answer->returncode == 0) return "";
  const std::string words = collapse(decode_lossy(answer->err));
  // With the parenthesis git says that no folder above is a repository either. The form with a
  // colon, for a `.git` file that points nowhere, is still reported.
  if (words.find("not a git repository (") != words.npos) return "";
  return words.empty() ? std::string(NO_ANSWER) : words;
}

std::string branch(const fs::path& folder) {
  return one_answer(folder, {"symbolic-ref", "--quiet", "--short", "HEAD"});
}

bool is_detached(const fs::path& folder) {
  const fs::path git = git_folder(folder);
  try {
    // On a branch HEAD starts with "ref:", even before its first commit; otherwise it holds an id.
    // Unlike an empty `branch`, this does not take a failure of git for a detached HEAD.
    return !git.empty() && !read_bytes(git / "HEAD").starts_with("ref:");
  } catch (const OsError&) {
    return false;
  }
}

std::string usual_branch(const fs::path& folder) {
  if (std::string known = usual_branch_known(folder); !known.empty()) return known;
  const std::string listing =
      ask(folder, {"for-each-ref", "--format=%(refname:lstrip=3)", "refs/remotes/origin"});
  const std::vector<std::string_view> branches = lines_any(listing);
  // `symbolic-ref` reads the link without checking its target. As `usual_branch_known` found
  // nothing, an answer here means that the branch it names is gone.
  const auto is_gone = [&] {
    return !one_answer(folder, {"symbolic-ref", "--quiet", "refs/remotes/origin/HEAD"}).empty();
  };
  // With one branch or none there is nothing to choose, so the remote is not contacted, unless a
  // dead link shows that its usual branch has changed.
  if (branches.size() < 2 && !is_gone()) return branches.empty() ? "" : std::string(branches.front());
  identity::_git({"remote", "set-head", "origin", "--auto"}, folder, TIMEOUT);
  // The result of `set-head` is not looked at: if the remote could not be reached, this reads ""
  // again.
  return usual_branch_known(folder);
}

bool has_upstream(const fs::path& folder) {
  return !one_answer(folder, {"rev-parse", "--abbrev-ref", "--symbolic-full-name", "@{upstream}"}).empty();
}

std::vector<std::string> push_words(const fs::path& folder) {
  if (one_answer(folder, {"config", "push.default"}) != "matching") return {"push"};
  // "matching" would push all branches that have a namesake on the remote. `-c` overrides it for
  // this one command and leaves the person's setting alone.
  return {"-c", "push.default=current", "push"};
}

bool has_loose_commits(const fs::path& folder, const std::vector<std::string>& paths) {
  std::vector<std::string> args = {"rev-list",   "--max-count=1", "HEAD",   "--not",
                                   "--branches", "--remotes",     "--tags", "--"};
  args.insert(args.end(), paths.begin(), paths.end());
  const auto answer = identity::git_output(args, folder, TIMEOUT);
  // One commit is enough to know. No answer counts as loose commits, so that a failure never reads
  // as "nothing to lose".
  return !answer || !trim(*answer).empty();
}

std::string newest_kept_commit(const fs::path& folder) {
  const std::string loose = one_answer(folder, {"rev-list", "--abbrev-commit", "--boundary", "--first-parent",
                                                "HEAD", "--not", "--branches", "--remotes", "--tags"});
  if (loose.empty()) return one_answer(folder, {"rev-parse", "--short", "HEAD"});
  // `--boundary` marks the kept commits at which the walk stops with "-" and lists them last:
  // "c3", "b2", "-a1" gives "a1". Ids are hexadecimal and hold no "-" themselves.
  const std::size_t kept = loose.rfind('-');  // before the last one
  return kept == loose.npos ? "" : loose.substr(kept + 1);
}

OpenWork open_work(const fs::path& folder) {
  const fs::path git = git_folder(folder);
  // Without the check for an empty `git`, the traces would be looked up in the process's working
  // folder.
  const auto trace = std::ranges::find_if(
      TRACES, [&](const Trace& open) { return !git.empty() && tarnvel::exists(git / open.file); });
  if (trace == std::end(TRACES)) return {};
  return {std::string(trace->name), std::string(trace->finish), trace->takes_all};
}

bool is_merging(const fs::path& folder) {
  const fs::path git = git_folder(folder);
  return !git.empty() && tarnvel::exists(git / MERGE);
}

std::vector<std::string> unmerged_files(const fs::path& path) {
  std::vector<std::string> files;
  for (const auto& [name, versions] : unmerged(path)) files.push_back(name);
  return files;
}

std::vector<std::string> twice_added_files(const fs::path& path) {
  std::vector<std::string> files;
  for (const auto& [name, versions] : unmerged(path)) {
    // Git lists the versions in ascending order. "23" lacks the common one, so both sides added
    // the file; "123" means that both changed it.
    if (versions == "23") files.push_back(name);
  }
  return files;
}

std::optional<std::vector<std::string>> emptied_files(const fs::path& folder,
                                                      const std::vector<std::string>& paths) {
  // One that was always empty may have other rights now.
  std::vector<std::string> args = {"-c", "core.fileMode=false", "ls-files", "--modified", "-z", "--"};
  args.insert(args.end(), paths.begin(), paths.end());
  const std::optional<std::string> modified = identity::git_output(args, folder, STATUS_TIMEOUT);
  if (!modified) return {};
  std::vector<std::string> files;
  for (const std::string_view name : split(*modified, NUL)) {
    std::error_code deleted;
    // Deleted files are listed as modified too, but their size cannot be read and comes back as
    // the largest number, not 0.
    if (fs::file_size(folder / name, deleted) == 0) files.emplace_back(name);
  }
  return files;
}

std::vector<Ignored> ignored(const fs::path& folder, const std::vector<std::string>& paths) {
  std::string input;
  for (const std::string& path : paths) input += path + '\0';
  const auto answer = identity::_git({"check-ignore", "--verbose", "--stdin", "-z"}, folder, TIMEOUT, input);
  std::vector<Ignored> found;
  if (!answer || answer->returncode != 0) return found;
  const std::vector<std::string_view> fields = split(answer->out, NUL);
  // Each record has four fields: source, line, pattern and path. Two records split into nine
  // pieces, the last one empty, and the bound stops before it.
  for (std::size_t i = 0; i + 3 < fields.size(); i += 4) {
    const std::string source(fields[i]), line(fields[i + 1]), pattern(fields[i + 2]);
    if (pattern.starts_with('!')) continue;  // that line takes it in again
    found.push_back({std::string(fields[i + 3]), source + ", line " + line + ", says `" + pattern + "`"});
  }
  return found;
}

std::optional<std::set<std::string, std::less<>>> made_here(const fs::path& folder) {
  // The branches also tell of work trees that are gone.
  const auto log = identity::git_output(
      {"log", "--walk-reflogs", "--exclude=refs/remotes/*", "--all", "--format=%H %gs"}, folder, TIMEOUT);
  if (!log || log->empty()) return {};
  std::set<std::string, std::less<>> commits;
  for (const std::string_view line : lines_lf(*log)) {
    const std::size_t id_end = line.find(' ');
    // Only the first space ends the id, as the entry has spaces of its own. A commit found in
    // several reflogs is stored once, and one entry that tells of making it is enough.
    if (id_end != line.npos && tells_of_new(line.substr(id_end + 1))) commits.emplace(line.substr(0, id_end));
  }
  return commits;
}

}  // namespace tarnvel::checkout
