#include "tarnvel/core/hub_commit.h"

#include <algorithm>
#include <string_view>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sharing.h"

namespace tarnvel::hub_commit {
namespace {

using GitAnswer = std::optional<identity::GitResult>;
using Args = std::vector<std::string>;

constexpr double FILES_TIMEOUT = 30;  // seconds, for what looks at the files
constexpr double LOOKUP_TIMEOUT = 10;
constexpr std::size_t TAIL_LENGTH = 200;

bool ok(const GitAnswer& answer) { return answer && answer->returncode == 0; }

Args with_files(Args args, const std::vector<std::string>& files) {
  args.push_back("--");
  args.insert(args.end(), files.begin(), files.end());
  return args;
}

/// Thousands of files are too many for a command line.
GitAnswer git_on_files(Args args, const std::vector<std::string>& files, const fs::path& root,
                       double timeout) {
  args.insert(args.end(), {"--pathspec-from-file=-", "--pathspec-file-nul"});
  return identity::_git(args, root, timeout, join(files, std::string_view("\0", 1)));
}

void add_new(std::vector<std::string>& list, std::string_view item) {
  if (!item.empty() && !contains(list, item)) list.emplace_back(item);
}

/// Where git keeps the index of this work tree, or with `common` what all of its clone share. In a linked one
/// and in a submodule `.git` is only a file.
fs::path git_folder(const fs::path& root, bool common = false) {
  if (is_dir(root / ".git")) return root / ".git";
  const auto folder = identity::git_output({"rev-parse", common ? "--git-common-dir" : "--absolute-git-dir"},
                                           root, LOOKUP_TIMEOUT);
  return root / trim(folder.value_or(""));
}

/// Agents that share a clone work at the same moment, and git would refuse all but the first.
std::optional<FolderLock> take_turn(const fs::path& folder, double wait_seconds) {
  try {
    return std::optional<FolderLock>(std::in_place, folder, wait_seconds);
  } catch (const OsError&) {
    return std::nullopt;  // git itself tells what is wrong
  }
}

/// The paths inside the repository, relative to it: files that exist, then deleted ones that git knows.
std::vector<std::string> rels(const fs::path& hub, const fs::path& root, const std::vector<fs::path>& paths) {
  const fs::path top = resolve(root);
  std::vector<std::string> kept, missing;
  for (const fs::path& path : paths) {
    const fs::path file = hub / path;
    const std::optional<std::string> name = below(resolve(file), top);
    if (name) add_new(tarnvel::exists(file) ? kept : missing, name->empty() ? "." : *name);
  }
  constexpr std::ptrdiff_t MOST = 500;  // in a command line
  for (auto from = missing.begin(); from != missing.end();) {
    const auto to = from + std::min(MOST, missing.end() - from);
    const GitAnswer tracked = identity::_git(with_files({"ls-files", "-z"}, {from, to}), root, FILES_TIMEOUT);
    from = to;
    if (!ok(tracked)) continue;
    for (const std::string_view name : split(tracked->out, std::string_view("\0", 1))) add_new(kept, name);
  }
  return kept;
}

void drop_ignored(const fs::path& root, std::vector<std::string>& files) {
  std::string input;
  for (const std::string& file : files) input += file + '\0';
  const GitAnswer answer = identity::_git({"check-ignore", "--stdin", "-z"}, root, FILES_TIMEOUT, input);
  if (!ok(answer)) return;
  for (const std::string_view ignored : split(answer->out, std::string_view("\0", 1))) {
    std::erase(files, ignored);
  }
}

/// Why nothing was committed; "" when it was.
std::string commit(const fs::path& root, std::vector<std::string> files, const std::string& message,
                   const CommitOptions& options) {
  if (files.empty()) return "nothing to commit — none of the files exist";
  drop_ignored(root, files);
  std::erase_if(files, repository::is_private);
  if (files.empty()) return "nothing to commit — every file is git-ignored";

  const GitAnswer added = git_on_files({"add"}, files, root, FILES_TIMEOUT);
  if (!ok(added)) return "git add failed: " + failure_text(added);
  // Does not start with too many files, which then count as changed.
  if (ok(identity::_git(with_files({"diff", "--cached", "--quiet"}, files), root, FILES_TIMEOUT))) {
    return "nothing to commit — the files are unchanged";
  }

  Args args;
  if (options.author && !options.author->first.empty()) {
    const auto& [name, email] = *options.author;
    args = {"-c", "user.name=" + name, "-c", "user.email=" + (email.empty() ? name : email)};
  }
  args.insert(args.end(), {"commit", "-q", "-m", message});
  const GitAnswer committed = git_on_files(args, files, root, options.timeout);
  return ok(committed) ? "" : "commit failed: " + failure_text(committed);
}

/// Names the commits that would go along although they are none of the hub's; "" when there are none.
std::string waiting_for(const fs::path& hub) {
  const std::string others = sharing::unpushed_outside(hub);
  if (others.empty()) return "";
  return "not pushed, for unpushed commits with files outside the hub would go along: " + others +
         " — run `git push` when they may be shared";
}

/// Why the commit was not shared; "" when it was.
std::string push(const fs::path& root, double timeout, const std::vector<std::string>& secrets) {
  // Others can commit meanwhile: a remote may let us wait for long.
  const double start = mono_now();
  const std::optional<FolderLock> turn = take_turn(git_folder(root, true) / "refs", timeout);
  const double time_left = std::max(timeout - (mono_now() - start), 0.0);
  const GitAnswer upstream = identity::_git(
      {"rev-parse", "--abbrev-ref", "--symbolic-full-name", "@{upstream}"}, root, LOOKUP_TIMEOUT);
  Args args = {"push", "--quiet"};
  if (!ok(upstream) || trim(upstream->out).empty()) {
    if (!ok(identity::_git({"remote", "get-url", "origin"}, root, LOOKUP_TIMEOUT))) {
      return "no remote configured — the commit stays local";
    }
    args.insert(args.end(), {"-u", "origin", "HEAD"});
  }
  const GitAnswer pushed = identity::_git(args, root, time_left);
  if (!pushed) {
    return "push did not finish within " + std::to_string(static_cast<long long>(timeout)) +
           " s — the commit stays local";
  }
  return ok(pushed) ? "" : "push failed: " + failure_text(pushed, secrets);
}

}  // namespace

CommitResult commit_and_push(const fs::path& hub, const std::vector<fs::path>& paths,
                             const std::string& message, const CommitOptions& options) {
  CommitResult result;
  const std::optional<fs::path> root = knowledge::git_root(hub);
  if (!root) {
    result.note = "not a git repo — the change is in the file only";
    return result;
  }
  result.root = root->string();

  std::optional<FolderLock> turn = take_turn(git_folder(*root), options.timeout);
  result.note = commit(*root, rels(hub, *root, paths), message, options);
  if (!result.note.empty()) return result;

  result.committed = true;
  const GitAnswer id = identity::_git({"rev-parse", "--short", "HEAD"}, *root, LOOKUP_TIMEOUT);
  if (ok(id)) result.sha = trim(id->out);
  turn.reset();
  if (options.hub_only) result.note = waiting_for(hub);
  if (result.note.empty()) result.note = push(*root, options.timeout, options.secrets);
  result.pushed = result.note.empty();
  return result;
}

std::string whole_failure_text(const GitAnswer& failed, const std::vector<std::string>& secrets) {
  if (!failed) return "git did not answer (is git installed and on PATH?)";
  std::string text(trim(decode_lossy(failed->err)));
  if (text.empty()) text = trim(decode_lossy(failed->out));
  // Before the text is cut, which could leave half of one.
  for (const std::string& secret : secrets) {
    if (!secret.empty()) text = replace_all(text, secret, "…");
  }

  std::vector<std::string> all, telling;
  for (std::string_view line : lines_any(text)) {
    line = trim(line);
    if (line.empty()) continue;
    all.emplace_back(line);
    for (const std::string_view start : {"error:", "fatal:", "! [", "ssh:", "remote:"}) {
      if (line.starts_with(start)) telling.emplace_back(line);
    }
  }
  return join(telling.empty() ? all : telling, " · ");
}

std::string failure_text(const GitAnswer& failed, const std::vector<std::string>& secrets) {
  return std::string(last(whole_failure_text(failed, secrets), TAIL_LENGTH));
}

}  // namespace tarnvel::hub_commit
