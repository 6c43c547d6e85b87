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
constexpr std::string_view NUL("\0", 1);
constexpr char NOTHING_YET[] = "Nothing can be shared yet: ";

/// What git prints. It writes nothing meanwhile, not even its index, which an agent may need just now.
std::optional<std::string> ask(const fs::path& hub, std::vector<std::string> args) {
  args.insert(args.begin(), {"--no-optional-locks", "-c", "core.quotePath=false"});
  return identity::git_output(args, hub, TIMEOUT);
}

std::string one_answer(const fs::path& hub, const std::vector<std::string>& args) {
  return std::string(trim(ask(hub, args).value_or("")));
}

/// `RuntimeError` with git's own words when it does not work in the hub's repository.
void require_git(const fs::path& hub) {
  if (const std::string refusal = checkout::refusal(hub); !refusal.empty()) throw RuntimeError(refusal);
}

/// The same for an answer that must not be missing: work would be hidden or published if that counted as
/// "nothing". `RuntimeError` when git fails; "" outside a repository.
std::string needed(const fs::path& hub, const std::vector<std::string>& args) {
  if (std::optional<std::string> answer = ask(hub, args)) return *std::move(answer);
  require_git(hub);
  if (ask(hub, {"rev-parse", "--git-dir"})) throw RuntimeError("git did not answer `git " + args[0] + "`");
  return "";
}

std::string needed_line(const fs::path& hub, const std::vector<std::string>& args) {
  return std::string(trim(needed(hub, args)));
}

bool has_commits(const fs::path& hub) {
  if (ask(hub, {"rev-parse", "--verify", "--quiet", "HEAD"})) return true;
  require_git(hub);
  return false;
}

/// Whether the hub shares its folder with code, as its list says: what lies there tells nobody whose it is.
bool shares_folder(const config::Config& cfg) {
  const fs::path top = repository::top_folder(cfg.root);
  return std::ranges::any_of(cfg.code_repos, [&](const config::CodeRepo& repo) {
    if (repo.path.empty() || !is_inside(repo.path, cfg.root)) return false;
    if (is_dir(repo.path)) return repository::top_folder(repo.path) == top;
    // It may have another name now. A clone of its own, which not everybody has, is ignored.
    const std::string inside = shown_path(resolve(repo.path), resolve(cfg.root));
    return checkout::ignored(cfg.root, {inside + "/a"}).empty();
  });
}

std::vector<std::string> hub_paths(const fs::path& hub) {
  std::vector<std::string> paths(std::begin(repository::HUB_PATHS), std::end(repository::HUB_PATHS));
  // Git refuses a folder in which it knows no file, as one that is empty or ignored.
  std::vector<std::string> args = {"ls-files", "--cached", "--others", "--exclude-standard", "-z", "--"};
  args.insert(args.end(), paths.begin(), paths.end());
  const std::optional<std::string> listing = ask(hub, args);
  if (!listing) return paths;
  const std::vector<std::string_view> files = split(*listing, NUL);
  std::erase_if(paths, [&](const std::string& path) {
    return path != config::CONFIG_FILENAME && std::ranges::none_of(files, [&](std::string_view file) {
             return (file == path || file.starts_with(path + "/")) && !repository::is_private(file);
           });
  });
  return paths;
}

/// `own_paths`; while the configuration cannot be read, no more than what is the hub's in any case.
std::vector<std::string> own_paths_in(const fs::path& hub) {
  try {
    return own_paths(config::load_config(hub));
  } catch (const Error&) {
    return hub_paths(hub);
  }
}

/// How the branch's commits reach the others.
struct Way {
  std::vector<std::string> unpushed;  // the commits that a push would take along, as `git log` names them
  std::string pull, push;             // the words behind "git"; no `pull` where nobody has pushed yet
};

Way way_to_others(const fs::path& hub, const std::string& remotes) {
  const std::string branch = needed_line(hub, {"branch", "--show-current"}), ref = "refs/heads/" + branch;
  const auto told = [&](const std::string& field) {
    return needed_line(hub, {"for-each-ref", "--format=%(" + field + ")", ref});
  };
  std::string remote = told("push:remotename"), there = told("push");
  // `git push` refuses a branch that began as another one of the remote.
  const bool is_known = has_upstream(hub) &&
                        (!there.empty() || one_answer(hub, {"config", "branch." + branch + ".merge"}) == ref);
  if (!is_known) {
    const std::vector<std::string_view> names = lines_any(remotes);
    remote = contains(names, "origin") ? "origin" : names.front();
    there.clear();
  }
  if (there.empty()) there = "refs/remotes/" + remote + "/" + branch;
  // Somebody may have pushed it without "-u", and others have gone on there.
  const bool is_there = !branch.empty() && !needed_line(hub, {"for-each-ref", there}).empty();
  Way way;
  way.unpushed =
      is_there ? std::vector{there + "..HEAD"} : std::vector<std::string>{"HEAD", "--not", "--remotes"};
  // "--ff" for those whose settings refuse any merge that is more.
  if (is_known || is_there) way.pull = "pull --no-rebase --ff --no-edit";
  if (!is_known && is_there) way.pull += " " + shell_word(remote) + " " + shell_word(branch);
  way.push = is_known ? join(checkout::push_words(hub), " ") : "push -u " + shell_word(remote) + " HEAD";
  return way;
}

struct Commit {
  std::string name;  // its id and subject
  bool inside = false, outside = false;
};

/// The commits that a push would take along, newest first, and whether they touch the hub's own files and
/// others.
std::vector<Commit> unpushed(const fs::path& hub, const std::vector<std::string>& own, const Way& way) {
  constexpr char START = '\x1E';
  if (!has_commits(hub)) return {};
  // From the repository's folder, with a "/" at its end.
  const std::string prefix = needed_line(hub, {"rev-parse", "--show-prefix"});
  const auto is_own = [&](std::string_view file) {
    if (!file.starts_with(prefix)) return false;
    file.remove_prefix(prefix.size());
    // What has just come or gone is the hub's, too.
    return own.front() == "." || contains(repository::HUB_PATHS, file.substr(0, file.find('/')));
  };
  std::vector<std::string> args = {"log", "-c", "--no-renames", "--name-only", "--format=%x1E%h %s"};
  args.insert(args.end(), way.unpushed.begin(), way.unpushed.end());
  const std::string log = decode_lossy(needed(hub, args));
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

std::string push_obstacle(const fs::path& hub, const std::vector<Commit>& commits, const Way& way) {
  constexpr std::size_t MOST = 3;
  std::vector<std::string> names;
  for (const Commit& commit : commits) {
    if (commit.outside) names.push_back(commit.name);
  }
  if (names.empty()) return "";
  const std::string more = names.size() > MOST ? " and " + std::to_string(names.size() - MOST) + " more" : "";
  names.resize(std::min(names.size(), MOST));
  return "unpushed commits with files outside the hub would go along: " + join(names, " · ") + more +
         " — run `" + checkout::git_command(hub) + way.push + "` when they may be shared";
}

/// While a merge is open, the others' files wait in the index as it has taken them: those are no changes of
/// ours.
int count_uncommitted(const fs::path& hub, const std::vector<std::string>& own, bool is_merging) {
  // Git would run what the settings of a repository inside the hub say, and shares none of its changes.
  std::vector<std::string> args = {
      "status", "--porcelain", "-z", "--no-renames", "--untracked-files=all", "--ignore-submodules=dirty",
      "--"};
  args.insert(args.end(), own.begin(), own.end());
  const std::string files = needed(hub, args);
  const std::string site =
      needed_line(hub, {"rev-parse", "--show-prefix"}) + std::string(repository::SITE) + "/";
  int count = 0;
  // "XY name": the state in the index, and that of the file beside it.
  for (const std::string_view file : split(files, NUL)) {
    if (file.size() > 3 && !(is_merging && file[1] == ' ') && !repository::is_private(file.substr(3)) &&
        !file.substr(3).starts_with(site))
      ++count;
  }
  return count;
}

std::vector<std::string> commands_for(const fs::path& hub, const Unshared& what,
                                      const std::vector<std::string>& own, const Way& way) {
  std::vector<std::string> commands;
  if (what.changes > 0) commands = checkout::commit_commands(hub, own, "Work on the board");
  if (!way.pull.empty()) commands.push_back(checkout::git_command(hub) + way.pull);
  return commands;
}

/// What has to be finished before anything is shared; "" when nothing.
std::string obstacle(const fs::path& hub, const std::vector<std::string>& own) {
  const std::string open = merges::obstacle(hub);
  if (!open.empty()) return open;
  const auto files_now_empty = checkout::emptied_files(hub, own);
  if (!files_now_empty) throw RuntimeError("git did not answer `git ls-files`");
  std::string emptied;
  for (const std::string& file : *files_now_empty) emptied += " " + shell_word(file);
  if (!emptied.empty()) {
    const std::string git = "`" + checkout::git_command(hub);
    return "files are empty for which git has words, as after a loss of power: " + git + "checkout --" +
           emptied + "` brings them back, " + git + "add" + emptied + "` keeps them empty";
  }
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

std::optional<Unshared> find_unshared(const fs::path& hub) {
  const std::string remotes = needed_line(hub, {"remote"});
  if (remotes.empty()) return {};
  const std::vector<std::string> own = own_paths_in(hub);
  const Way way = way_to_others(hub, remotes);
  const std::vector<Commit> commits = unpushed(hub, own, way);
  Unshared found;
  found.changes = count_uncommitted(hub, own, checkout::is_merging(hub));
  found.commits = static_cast<int>(std::ranges::count(commits, true, &Commit::inside));
  if (found.changes + found.commits == 0) return {};
  if (const std::string open = obstacle(hub, own); !open.empty()) {
    found.notes.push_back(NOTHING_YET + open);
    return found;
  }
  found.commands = commands_for(hub, found, own, way);
  if (const std::string others = push_obstacle(hub, commits, way); others.empty()) {
    found.commands.push_back(checkout::git_command(hub) + way.push);
  } else {
    found.notes.push_back("The push is left out, for " + others);
  }
  if (const std::string branch = branch_note(hub); !branch.empty()) found.notes.push_back(branch);
  return found;
}

}  // namespace

Value Unshared::to_json() const {
  return Map{{"changes", changes},
             {"commits", commits},
             {"commands", List(commands.begin(), commands.end())},
             {"notes", List(notes.begin(), notes.end())}};
}

std::optional<Unshared> unshared(const fs::path& hub) {
  try {
    return find_unshared(hub);
  } catch (const RuntimeError& error) {
    return Unshared{.commands = {}, .notes = {NOTHING_YET + error.message()}};
  }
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

std::string push_obstacle(const fs::path& hub) {
  try {
    const std::string remotes = needed_line(hub, {"remote"});
    if (remotes.empty()) return "";
    const Way way = way_to_others(hub, remotes);
    return push_obstacle(hub, unpushed(hub, own_paths_in(hub), way), way);
  } catch (const RuntimeError& error) {
    return "git cannot tell what would go along: " + error.message();
  }
}

std::vector<fs::path> with_old_places(const fs::path& hub, std::vector<fs::path> files) {
  const std::string gone = needed(hub, {"ls-files", "--deleted", "-z"});
  std::vector<fs::path> old_places;
  for (const std::string_view name : split(gone, NUL)) {
    const fs::path place(name);
    const auto was_there = [&](const fs::path& file) {
      return file.filename() == place.filename() &&
             needed(hub, {"ls-files", "--", path_text(hub / file)}).empty();
    };
    if (is_name_of_one(place.filename().string()) && std::ranges::any_of(files, was_there))
      old_places.push_back(place);
  }
  std::ranges::move(old_places, std::back_inserter(files));
  return files;
}

bool is_unpushed(const fs::path& file) {
  const auto is_empty = [&](const std::vector<std::string>& question) {
    const std::optional<std::string> answer = ask(file.parent_path(), question);
    return answer && trim(*answer).empty();
  };
  return !is_empty({"remote"}) && !is_empty({"log", "--max-count=1", "--format=%h", "HEAD", "--not",
                                             "--remotes", "--", path_text(file)});
}

std::vector<std::string> own_paths(const config::Config& cfg) {
  return shares_folder(cfg) ? hub_paths(cfg.root) : std::vector<std::string>{"."};
}

}  // namespace tarnvel::sharing
