#include "tarnvel/core/sharing.h"

#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/merges.h"

namespace tarnvel::sharing {
namespace {

constexpr double TIMEOUT = 30;  // seconds

/// What git prints. It writes nothing meanwhile, not even its index, which an agent may need just now.
std::optional<std::string> ask(const fs::path& hub, std::vector<std::string> args) {
  args.insert(args.begin(), {"--no-optional-locks", "-c", "core.quotePath=false"});
  return identity::_git_output(args, hub, TIMEOUT);
}

std::string one_answer(const fs::path& hub, const std::vector<std::string>& args) {
  return std::string(trim(ask(hub, args).value_or("")));
}

bool has_upstream(const fs::path& hub) {
  return !one_answer(hub, {"rev-parse", "--abbrev-ref", "--symbolic-full-name", "@{upstream}"}).empty();
}

struct Commit {
  std::string name;  // its id and subject
  bool inside = false, outside = false;
};

/// The branch's commits that no remote has, newest first, and whether they touch files in the hub and others.
std::vector<Commit> unpushed(const fs::path& hub) {
  constexpr char START = '\x1E';
  // From the repository's folder, with a "/" at its end.
  const std::string prefix = one_answer(hub, {"rev-parse", "--show-prefix"});
  std::vector<std::string> args = {"log", "-c", "--no-renames", "--name-only", "--format=%x1E%h %s"};
  const std::vector<std::string> range = has_upstream(hub)
                                             ? std::vector<std::string>{"@{upstream}..HEAD"}
                                             : std::vector<std::string>{"HEAD", "--not", "--remotes"};
  args.insert(args.end(), range.begin(), range.end());
  const std::string log = decode_lossy(ask(hub, args).value_or(""));
  std::vector<Commit> commits;
  for (const std::string_view line : lines_lf(log)) {
    if (line.starts_with(START)) {
      commits.push_back({std::string(line.substr(1))});
    } else if (!line.empty() && !commits.empty()) {
      (line.starts_with(prefix) ? commits.back().inside : commits.back().outside) = true;
    }
  }
  return commits;
}

int count_uncommitted(const fs::path& hub) {
  const std::string files =
      ask(hub, {"status", "--porcelain", "-z", "--no-renames", "--untracked-files=all", "--", "."})
          .value_or("");
  return static_cast<int>(std::ranges::count(files, '\0'));
}

/// As a word for a terminal.
std::string quoted(const fs::path& path) {
  const std::string text = path_text(path);
  const bool plain = std::ranges::all_of(text, [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) ||
           std::string_view("/\\:._-+").find(c) != std::string_view::npos;
  });
  if (plain) return text;
  return HOST_STYLE == Style::WINDOWS ? "\"" + text + "\"" : "'" + replace_all(text, "'", R"('\'')") + "'";
}

std::vector<std::string> commands_for(const fs::path& hub, const Unshared& what, const std::string& remotes) {
  if (!merges::obstacle(hub).empty()) return {};
  std::vector<std::string> commands = {"cd " + quoted(hub)};
  if (what.changes > 0) {
    commands.insert(commands.end(), {"git add --all .", "git commit -m \"Work on the board\" -- ."});
  }
  if (has_upstream(hub)) {
    commands.insert(commands.end(), {"git pull --no-rebase --no-edit", "git push"});
  } else {
    const std::vector<std::string_view> names = lines_any(remotes);
    const std::string_view remote = contains(names, "origin") ? "origin" : names.front();
    commands.push_back("git push -u " + std::string(remote) + " HEAD");
  }
  return commands;
}

}  // namespace

Value Unshared::to_json() const {
  return Map{{"changes", changes}, {"commits", commits}, {"commands", commands}};
}

std::optional<Unshared> unshared(const fs::path& hub) {
  const std::string remotes = one_answer(hub, {"remote"});
  if (remotes.empty()) return {};
  Unshared found;
  found.changes = count_uncommitted(hub);
  found.commits = static_cast<int>(std::ranges::count(unpushed(hub), true, &Commit::inside));
  if (found.changes + found.commits == 0) return {};
  found.commands = commands_for(hub, found, remotes);
  return found;
}

std::string told(const Unshared& what) {
  const int count = what.changes + what.commits;
  return count == 1 ? "1 change is only on this computer"
                    : std::to_string(count) + " changes are only on this computer";
}

std::vector<std::string> unpushed_outside(const fs::path& hub) {
  std::vector<std::string> names;
  if (one_answer(hub, {"remote"}).empty()) return names;
  for (const Commit& commit : unpushed(hub)) {
    if (commit.outside) names.push_back(commit.name);
  }
  return names;
}

}  // namespace tarnvel::sharing
