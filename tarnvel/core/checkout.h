#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"

/// Where a checkout of git stands: its branch and the one that the others look at, what is open, ignored, and
/// made here.
///
/// A `folder` may lie anywhere in it. Never asks a person and never fails: without an answer of git the
/// result is empty. Any thread.
namespace tarnvel::checkout {

/// The start of a command of git that does the same in any folder: "git -C /home/ana/hub ".
std::string git_command(const fs::path& folder);

/// The commands that commit these parts of a hub with all that is new there, but for what is never shared.
std::vector<std::string> commit_commands(const fs::path& hub, const std::vector<std::string>& parts,
                                         std::string_view message);

/// Where git keeps the index of this work tree, and what all work trees of its clone share.
fs::path git_folder(const fs::path& folder);
fs::path common_git_folder(const fs::path& folder);

inline constexpr std::string_view NO_ANSWER = "git did not answer (is git installed and on PATH?)";
/// Git's own words, on one line, when it does not work in the repository around the folder: it belongs to
/// another user, its index is damaged, git itself is broken or missing. "" when it works, and where there is
/// no repository.
std::string refusal(const fs::path& folder);

/// "main"; "" when no branch is checked out.
std::string branch(const fs::path& folder);
/// Whether none is, so that a commit would be lost.
bool is_detached(const fs::path& folder);
/// The branch of "origin" that a new clone starts with. A clone knows it; where the repository was made here,
/// the remote is asked once it has several branches, and git remembers the answer.
std::string usual_branch(const fs::path& folder);
bool has_upstream(const fs::path& folder);
/// The words behind "git" that push the branch which is checked out, and no other: "push", unless a person
/// has set that it takes all branches along.
std::vector<std::string> push_words(const fs::path& folder);
/// Whether there are commits that no branch, no remote and no tag has, as after work while no branch was
/// checked out; with `paths`, relative to the folder, only those that touch them. Also when git cannot tell.
bool has_loose_commits(const fs::path& folder, const std::vector<std::string>& paths = {});
/// The newest commit before those, abbreviated; the one that is checked out when there are none.
std::string newest_kept_commit(const fs::path& folder);

/// What has to be finished before anything is committed. All empty when nothing is open.
struct OpenWork {
  std::string name;        // "a merge", "a rebase", …
  std::string finish;      // the words behind "git" that end it, once all is chosen
  bool takes_all = false;  // git goes on only when nothing else has changed
};
OpenWork open_work(const fs::path& folder);
bool is_merging(const fs::path& folder);
/// Names below the repository's folder, of the files at or below `path` in which two versions are still to be
/// chosen from; and of those among them that were not there before, so that each side has added one.
std::vector<std::string> unmerged_files(const fs::path& path);
std::vector<std::string> twice_added_files(const fs::path& path);

/// Those files at or below these paths, relative to `folder`, that are empty while git has words for them.
/// After a loss of power they are nobody's work: git does not flush what it checks out. Nothing when git does
/// not answer.
std::optional<std::vector<std::string>> emptied_files(const fs::path& folder,
                                                      const std::vector<std::string>& paths);

/// A path that git ignores, and why: ".gitignore, line 12, says `[Rr]eleases/`".
struct Ignored {
  std::string path, why;
};
/// Of these paths, relative to `folder`. They need not exist.
std::vector<Ignored> ignored(const fs::path& folder, const std::vector<std::string>& paths);

/// The ids of the commits that were made in this clone, whoever is named as their author. Others came with a
/// pull, a fetch or a push. Nothing when git does not answer, or has no reflog to tell it from.
std::optional<std::set<std::string, std::less<>>> made_here(const fs::path& folder);

}  // namespace tarnvel::checkout
