#include "tarnvel/core/sharing.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/shell_word.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::sharing {

using checkout::has_upstream;

namespace {

constexpr double TIMEOUT = 30;  // seconds

/// What git prints. It writes nothing meanwhile, not even its index, which an agent may need just now.
std::optional<std::string> ask(const fs::path& hub, std::vector<std::string> args) {
  args.insert(args.begin(), {"--no-optional-locks", "-c", "core.quotePath=false"});
  return identity::git_output(args, hub, TIMEOUT);
}

std::string one_answer(const fs::path& hub, const std::vector<std::string>& args) {
  return std::string(trim(ask(hub, args).value_or("")));
}

/// `own_paths`, also while the configuration cannot be read.
std::vector<std::string> own_paths_in(const fs::path& hub) {
  try {
    return own_paths(config::load_config(hub));
  } catch (const Error&) {
    return {"."};
  }
}

struct Commit {
  std::string name;  // its id and subject
  bool inside = false, outside = false;
};

/// The branch's commits that no remote has, newest first, and whether they touch the hub's own files and
/// others.
std::vector<Commit> unpushed(const fs::path& hub, const std::vector<std::string>& own) {
  constexpr char START = '\x1E';
  // From the repository's folder, with a "/" at its end.
  const std::string prefix = one_answer(hub, {"rev-parse", "--show-prefix"});
  const auto is_own = [&](std::string_view file) {
    if (!file.starts_with(prefix)) return false;
    file.remove_prefix(prefix.size());
    return std::ranges::any_of(own, [&](const std::string& path) {
      return path == "." || file == path || file.starts_with(path + "/");
    });
  };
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
      (is_own(line) ? commits.back().inside : commits.back().outside) = true;
    }
  }
  return commits;
}

std::string outside_names(const std::vector<Commit>& commits) {
  constexpr std::size_t MOST = 3;
  std::vector<std::string> names;
  for (const Commit& commit : commits) {
    if (commit.outside) names.push_back(commit.name);
  }
  if (names.size() <= MOST) return join(names, " · ");
  return join({names.begin(), names.begin() + MOST}, " · ") + " and " + std::to_string(names.size() - MOST) +
         " more";
}

/// While a merge is open, the others' files wait in the index as it has taken them: those are no changes of
/// ours.
int count_uncommitted(const fs::path& hub, const std::vector<std::string>& own, bool is_merging) {
  // Git would run what the settings of a repository inside the hub say, and shares none of its changes.
  std::vector<std::string> args = {
      "status", "--porcelain", "-z", "--no-renames", "--untracked-files=all", "--ignore-submodules=dirty",
      "--"};
  args.insert(args.end(), own.begin(), own.end());
  const std::string files = ask(hub, args).value_or("");
  const std::string site = one_answer(hub, {"rev-parse", "--show-prefix"}) + "site/";
  int count = 0;
  // "XY name": the state in the index, and that of the file beside it.
  for (const std::string_view file : split(files, std::string_view("\0", 1))) {
    if (file.size() > 3 && !(is_merging && file[1] == ' ') && !repository::is_private(file.substr(3)) &&
        !file.substr(3).starts_with(site))
      ++count;
  }
  return count;
}

/// Whether `git push` needs no more words. It refuses a branch that began as another one of the remote.
bool knows_where_to_push(const fs::path& hub, const std::string& branch) {
  return has_upstream(hub) &&
         (one_answer(hub, {"config", "branch." + branch + ".merge"}) == "refs/heads/" + branch ||
          !one_answer(hub, {"rev-parse", "--abbrev-ref", "@{push}"}).empty());
}

std::vector<std::string> commands_for(const fs::path& hub, const Unshared& what,
                                      const std::vector<std::string>& own, const std::string& remotes) {
  // With "/", for bash drops every "\".
  std::vector<std::string> commands = {"cd " + shell_word(fs::path(path_text(hub)).generic_string())};
  if (what.changes > 0) {
    std::string files = join(own, " ");
    for (const std::string_view but : repository::BUT_PRIVATE) files += " " + shell_word(std::string(but));
    commands.insert(commands.end(),
                    {"git add --all " + files, "git commit -m \"Work on the board\" -- " + files});
  }
  // "--ff" for those whose settings refuse any merge that is more.
  const std::string pull = "git pull --no-rebase --ff --no-edit", branch = checkout::branch(hub);
  if (knows_where_to_push(hub, branch)) {
    commands.insert(commands.end(), {pull, "git push"});
    return commands;
  }
  const std::vector<std::string_view> names = lines_any(remotes);
  const std::string remote(contains(names, "origin") ? "origin" : names.front());
  // Somebody may have pushed it without "-u", and others have gone on there.
  const std::string there = "refs/remotes/" + remote + "/" + branch;
  if (!one_answer(hub, {"rev-parse", "--verify", "--quiet", there}).empty()) {
    commands.push_back(pull + " " + remote + " " + shell_word(branch));
  }
  commands.push_back("git push -u " + remote + " HEAD");
  return commands;
}

/// What has to be finished before anything is shared; "" when nothing.
std::string obstacle(const fs::path& hub) {
  const std::string open = merges::obstacle(hub);
  if (!open.empty()) return open;
  // Their marks would reach the others.
  const std::vector<merges::UnchosenFile> files = merges::unchosen_files(hub);
  return files.empty() ? "" : files.front().path + ": " + files.front().why;
}

/// Whether no other file has that name, as a card's. Pages, trackers and pictures are called alike.
bool is_name_of_one(const std::string& name) {
  return suffix(name) == ".md" && !name.starts_with('_') && name != "index.md";
}

/// Whether others have pushed to the branch, or have all of it in the usual one. People have two computers.
bool is_shared_branch(const fs::path& hub, const std::string& usual) {
  std::vector<std::string> ours = {one_answer(hub, {"config", "user.email"})};
  if (const auto author = identity::author(hub)) ours.insert(ours.end(), {author->first, author->second});
  const auto made_here = checkout::made_here(hub).value_or(std::set<std::string, std::less<>>());
  const std::string log =
      ask(hub, {"log", "--format=%H %ce", "HEAD", "@{upstream}", "--not", usual}).value_or("");
  const std::vector<std::string_view> commits = lines_any(log);
  return commits.empty() || std::ranges::any_of(commits, [&](std::string_view commit) {
           const std::size_t id_end = commit.find(' ');
           return !made_here.contains(commit.substr(0, id_end)) && !contains(ours, commit.substr(id_end + 1));
         });
}

}  // namespace

Value Unshared::to_json() const {
  return Map{{"changes", changes},
             {"commits", commits},
             {"commands", List(commands.begin(), commands.end())},
             {"notes", List(notes.begin(), notes.end())}};
}

std::optional<Unshared> unshared(const fs::path& hub) {
  const std::string remotes = one_answer(hub, {"remote"});
  if (remotes.empty()) return {};
  const std::vector<std::string> own = own_paths_in(hub);
  const std::vector<Commit> commits = unpushed(hub, own);
  Unshared found;
  found.changes = count_uncommitted(hub, own, checkout::is_merging(hub));
  found.commits = static_cast<int>(std::ranges::count(commits, true, &Commit::inside));
  if (found.changes + found.commits == 0) return {};
  if (const std::string open = obstacle(hub); !open.empty()) {
    found.notes.push_back("Nothing can be shared yet: " + open);
    return found;
  }
  found.commands = commands_for(hub, found, own, remotes);
  if (const std::string others = outside_names(commits); !others.empty()) {
    found.notes.push_back("This pushes commits with files outside the hub, too: " + others);
  }
  if (const std::string branch = branch_note(hub); !branch.empty()) found.notes.push_back(branch);
  return found;
}

std::string told(const Unshared& what) {
  const int count = what.changes + what.commits;
  return count == 1 ? "1 change is only on this computer"
                    : std::to_string(count) + " changes are only on this computer";
}

std::string branch_note(const fs::path& hub) {
  const std::string branch = checkout::branch(hub), name = checkout::usual_branch(hub);
  if (branch.empty() || name.empty() || branch == name) return "";
  const std::string usual = "refs/remotes/origin/" + name;
  const auto others_work_there = [&] {
    return !one_answer(hub,
                       {"log", "--no-merges", "--max-count=1", "--format=%h", "HEAD.." + usual, "--", "."})
                .empty();
  };
  // Some teams keep the hub on another branch than the usual one.
  if (has_upstream(hub) && !others_work_there() && is_shared_branch(hub, usual)) return "";
  return "The hub's checkout is on the branch " + branch +
         ": the others see what is done here once it is merged into " + name;
}

std::vector<std::string> never_shared(const fs::path& hub) {
  const std::string config_file(config::CONFIG_FILENAME);
  std::vector<std::string> notes;
  for (const checkout::Ignored& file :
       checkout::ignored(hub, {config_file, "cards/a/a.md", "docs/a.md", "guide/a.md", "releases/a/a.md"})) {
    if (file.path == config_file) return {};  // somebody keeps the whole hub to themselves
    notes.push_back("nobody else gets what lies in " + file.path.substr(0, file.path.find('/') + 1) +
                    ", for git ignores it: " + file.why);
  }
  return notes;
}

std::string unpushed_outside(const fs::path& hub) {
  if (one_answer(hub, {"remote"}).empty()) return "";
  return outside_names(unpushed(hub, own_paths_in(hub)));
}

std::vector<fs::path> with_old_places(const fs::path& hub, std::vector<fs::path> files) {
  const std::string gone = ask(hub, {"ls-files", "--deleted", "-z"}).value_or("");
  std::vector<fs::path> old_places;
  for (const std::string_view name : split(gone, std::string_view("\0", 1))) {
    const fs::path place(name);
    const auto was_there = [&](const fs::path& file) {
      return file.filename() == place.filename() &&
             one_answer(hub, {"ls-files", "--", path_text(hub / file)}).empty();
    };
    if (is_name_of_one(place.filename().string()) && std::ranges::any_of(files, was_there))
      old_places.push_back(place);
  }
  std::ranges::move(old_places, std::back_inserter(files));
  return files;
}

bool is_unpushed(const fs::path& file) {
  const fs::path folder = file.parent_path();
  return !one_answer(folder, {"remote"}).empty() &&
         !one_answer(folder, {"log", "--max-count=1", "--format=%h", "HEAD", "--not", "--remotes", "--",
                              path_text(file)})
              .empty();
}

std::vector<std::string> own_paths(const config::Config& cfg) {
  const fs::path top = repository::top_folder(cfg.root);
  const bool holds_code = std::ranges::any_of(cfg.code_repos, [&](const config::CodeRepo& repo) {
    return is_dir(repo.path) && is_inside(repo.path, cfg.root) && repository::top_folder(repo.path) == top;
  });
  if (!holds_code) return {"."};
  std::vector<std::string> paths = {std::string(config::CONFIG_FILENAME), "cards", "docs", "releases",
                                    "guide"};
  // Git refuses a folder in which it knows no file, as one that is empty or ignored.
  std::vector<std::string> args = {"ls-files", "--cached", "--others", "--exclude-standard", "-z", "--"};
  args.insert(args.end(), paths.begin(), paths.end());
  const std::optional<std::string> listing = ask(cfg.root, args);
  if (!listing) return paths;
  const std::vector<std::string_view> files = split(*listing, std::string_view("\0", 1));
  std::erase_if(paths, [&](const std::string& path) {
    return path != config::CONFIG_FILENAME && std::ranges::none_of(files, [&](std::string_view file) {
             return (file == path || file.starts_with(path + "/")) && !repository::is_private(file);
           });
  });
  return paths;
}

}  // namespace tarnvel::sharing
