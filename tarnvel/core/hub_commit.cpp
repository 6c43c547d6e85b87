#include "tarnvel/core/hub_commit.h"

#include <algorithm>
#include <set>
#include <string_view>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/merges.h"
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

constexpr std::size_t LONGEST = 16'000;  // bytes of names in a command line, half of what Windows takes

/// Thousands of files are too many for a command line, which git then gets on its input.
GitAnswer git_on_files(Args args, const std::vector<std::string>& files, const fs::path& root,
                       double timeout) {
  const std::string names = join(files, std::string_view("\0", 1));
  if (names.size() < LONGEST) return identity::_git(with_files(std::move(args), files), root, timeout);
  args.insert(args.end(), {"--pathspec-from-file=-", "--pathspec-file-nul"});
  return identity::_git(args, root, timeout, names);
}

/// Agents that share a clone work at the same moment, and git would refuse all but the first.
std::optional<FolderLock> take_turn(const fs::path& folder, double wait_seconds) {
  try {
    return std::optional<FolderLock>(std::in_place, folder, wait_seconds);
  } catch (const OsError&) {
    return std::nullopt;  // git itself tells what is wrong
  }
}

/// The paths inside the repository, relative to it: files that exist, and deleted ones that git knows.
std::vector<std::string> rels(const fs::path& hub, const fs::path& root, const std::vector<fs::path>& paths) {
  const fs::path top = resolve(root);
  std::set<std::string> kept, missing;
  for (const fs::path& path : paths) {
    const fs::path file = hub / path;
    const std::optional<std::string> name = below(resolve(file), top);
    if (name) (tarnvel::exists(file) ? kept : missing).insert(name->empty() ? "." : *name);
  }
  for (auto from = missing.begin(); from != missing.end();) {
    auto to = from;
    for (std::size_t size = 0; to != missing.end() && (to == from || size + to->size() < LONGEST); ++to) {
      size += to->size() + 1;
    }
    const GitAnswer tracked = identity::_git(with_files({"ls-files", "-z"}, {from, to}), root, FILES_TIMEOUT);
    if (ok(tracked)) {
      for (const std::string_view name : split(tracked->out, std::string_view("\0", 1))) kept.emplace(name);
    } else if (!kept.empty()) {
      // Left out, they would seem to be committed with the others. `git add` tells what is wrong.
      kept.insert(from, to);
    }
    from = to;
  }
  kept.erase("");  // behind the last name of git's list
  return {kept.begin(), kept.end()};
}

/// Returns them.
std::vector<std::string> drop_ignored(const fs::path& root, std::vector<std::string>& files) {
  std::string input;
  for (const std::string& file : files) input += file + '\0';
  const GitAnswer answer = identity::_git({"check-ignore", "--stdin", "-z"}, root, FILES_TIMEOUT, input);
  std::vector<std::string> ignored;
  if (!ok(answer)) return ignored;
  for (const std::string_view name : split(answer->out, std::string_view("\0", 1))) {
    if (std::erase(files, name) > 0) ignored.emplace_back(name);
  }
  return ignored;
}

/// Why nothing was committed; "" when it was.
std::string commit(const fs::path& root, std::vector<std::string> files, const std::string& message,
                   const CommitOptions& options, std::vector<std::string>& ignored) {
  if (files.empty()) return "nothing to commit — none of the files exist";
  ignored = drop_ignored(root, files);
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

/// Names what git was told to ignore, and where; "" when there was nothing.
std::string left_out_note(const CommitResult& result) {
  if (result.ignored.empty()) return "";
  const std::vector<checkout::Ignored> files = checkout::ignored(result.root, result.ignored);
  if (files.empty()) return "";
  const std::string more = files.size() > 1 ? " and " + std::to_string(files.size() - 1) + " more" : "";
  return "Nobody else gets " + files[0].path + more + ", for git ignores it: " + files[0].why;
}

/// Git's own words when it refuses to look into the repository.
std::string no_repository_note(const fs::path& hub) {
  const std::string refusal = checkout::refusal(hub);
  return refusal.empty() ? "not a git repo — the change is in the file only"
                         : "the change is in the file only: " + refusal;
}

/// Why the commit was not shared; "" when it was.
std::string push(const fs::path& root, Args args, double timeout, const std::vector<std::string>& secrets,
                 bool& was_late) {
  // Others can commit meanwhile: a remote may let us wait for long.
  const double start = mono_now();
  const std::optional<FolderLock> turn = take_turn(checkout::common_git_folder(root) / "refs", timeout);
  const double time_left = std::max(timeout - (mono_now() - start), 0.0);
  args.emplace_back("--quiet");
  if (!checkout::has_upstream(root)) {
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
  if (ok(pushed)) return "";
  was_late = whole_failure_text(pushed).find("! [rejected]") != std::string::npos;
  return "push failed: " + failure_text(pushed, secrets);
}

}  // namespace

CommitResult commit_and_push(const fs::path& hub, const std::vector<fs::path>& paths,
                             const std::string& message, const CommitOptions& options) {
  CommitResult result;
  const std::optional<fs::path> root = knowledge::git_root(hub);
  if (!root) {
    result.note = no_repository_note(hub);
    return result;
  }
  result.root = root->string();

  std::optional<FolderLock> turn = take_turn(checkout::git_folder(*root), options.timeout);
  if (checkout::is_detached(*root)) {
    result.note = "nothing was committed: " + merges::obstacle(hub);
    return result;
  }
  std::vector<fs::path> files = paths;
  try {
    if (options.hub_only) files = sharing::with_old_places(hub, std::move(files));
  } catch (const RuntimeError& error) {
    result.note = "nothing was committed: " + error.message();
    return result;
  }
  result.note = commit(*root, rels(hub, *root, files), message, options, result.ignored);
  if (!result.note.empty()) return result;

  result.committed = true;
  const GitAnswer id = identity::_git({"rev-parse", "--short", "HEAD"}, *root, LOOKUP_TIMEOUT);
  if (ok(id)) result.sha = trim(id->out);
  turn.reset();
  const std::string more = options.hub_only ? sharing::push_obstacle(hub) : "";
  result.is_held = !more.empty();
  if (result.is_held) result.note = "not pushed, for " + more;
  if (result.note.empty()) {
    result.note = push(*root, options.hub_only ? checkout::push_words(*root) : Args{"push"}, options.timeout,
                       options.secrets, result.was_late);
  }
  result.pushed = result.note.empty();
  return result;
}

std::string share(const fs::path& hub, const std::vector<fs::path>& paths, const std::string& message) {
  const std::string saved = "It is saved on this computer only: ";
  if (const std::string open = merges::obstacle(hub); !open.empty()) return saved + open;
  const CommitResult result =
      commit_and_push(hub, paths, message, {.author = identity::author(hub), .hub_only = true});
  if (result.root.empty()) {
    const std::string refusal = checkout::refusal(hub);
    return refusal.empty() ? "" : saved + refusal;
  }
  if (result.pushed || result.note.starts_with("nothing to commit")) return left_out_note(result);
  const std::optional<sharing::Unshared> unshared = sharing::unshared(hub);
  if (result.committed && !unshared) return left_out_note(result);
  const std::string why = saved + (result.was_late ? "others have pushed meanwhile" : result.note);
  if (!unshared || unshared->commands.empty() || result.is_held) return why;
  const std::string notes = unshared->notes.empty() ? "" : ". " + join(unshared->notes, ". ");
  return why + ". To share it, let the agent do that, or run `" + join(unshared->commands, "`, `") + "`" +
         notes;
}

std::string whole_failure_text(const GitAnswer& failed, const std::vector<std::string>& secrets) {
  if (!failed) return std::string(checkout::NO_ANSWER);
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
