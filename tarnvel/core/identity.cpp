/*
 * Works out who acts on this machine and runs git as a child process under a controlled
 * environment. The git calls made here go through `_git`, which asks `git_danger` about the folder
 * before it starts anything, then builds the variables and hands over to `run`. `git_user` reads
 * the configured name and e-mail that way; `actor` and `author` both rank them in `actor_of`,
 * against the environment and the login name. Nothing is remembered between calls, so a changed
 * variable or setting counts at the next one.
 */
#include "tarnvel/core/identity.h"

#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::identity {

namespace {

constexpr double CONFIG_TIMEOUT = 10;

/// Set inside git hooks; they would name another repository than the working folder does.
constexpr const char* REPOSITORY_VARIABLES[] = {"GIT_DIR",    "GIT_WORK_TREE",  "GIT_INDEX_FILE",
                                                "GIT_PREFIX", "GIT_COMMON_DIR", "GIT_OBJECT_DIRECTORY"};

/// The first argument that is no option of git itself.
std::string_view subcommand(const std::vector<std::string>& args) {
  for (std::size_t i = 0; i < args.size(); ++i) {
    if (!args[i].starts_with('-')) return args[i];
    // These two take their value as the next argument, which must not pass for the command: {"-C",
    // "x", "status"} gives "status".
    if (args[i] == "-C" || args[i] == "-c") ++i;
  }
  return "";
}

/// On one line, without control characters.
std::string clean(std::string_view name) {
  std::string text = decode_lossy(std::string(name)), out;
  for (std::size_t pos = 0; pos < text.size();) {
    char32_t c = next_char(text, pos);
    // Tabs and line ends pass, for `collapse` to make blanks of them; without them "Ana\tMaría"
    // would become one word.
    if (!is_control(c) || is_space(c)) append_char(out, c);
  }
  return collapse(out);
}

struct GitUser {
  std::string name, email;
};

/// As git's configuration counts in the hub; empty where it has none.
GitUser git_user(const fs::path& hub) {
  GitUser user;
  // With -z an entry is the key, a line end, the value and a NUL. The exit code needs no look: git
  // fails when no key matches, and then prints no entry either.
  auto result = _git({"config", "-z", "--get-regexp", "^user\\.(name|email)$"}, hub, CONFIG_TIMEOUT);
  if (!result) return user;
  for (std::string_view entry : split(result->out, std::string_view("\0", 1))) {
    // The last value counts.
    std::size_t line_end = entry.find('\n');
    // Skips the empty piece after the last NUL, and a key that was written without a value.
    if (line_end == std::string_view::npos) continue;
    std::string value = clean(entry.substr(line_end + 1));
    (entry.starts_with("user.name") ? user.name : user.email) = value;
  }
  return user;
}

std::string login_name() {
  for (const char* variable : {"LOGNAME", "USER", "USERNAME"}) {
    std::string name = clean(env(variable));
    if (!name.empty()) return name;
  }
  return clean(system_user());
}

/// One more setting for git, which counts over those in files.
void configure(Environment& variables, const std::string& key, const std::string& value) {
  // Git reads the pairs numbered 0 to count - 1. With a count of 1 the new pair gets number 1 and
  // the count becomes 2, so pairs that were there stay; a count that is no number starts again at
  // 0.
  const std::int64_t count = parse_int(variables["GIT_CONFIG_COUNT"]).value_or(0);
  const std::string number = std::to_string(count);
  variables["GIT_CONFIG_KEY_" + number] = key;
  variables["GIT_CONFIG_VALUE_" + number] = value;
  variables["GIT_CONFIG_COUNT"] = std::to_string(count + 1);
}

std::string actor_of(const GitUser& user) {
  // The first name that is not empty wins. Without an "@" `find` gives npos and the whole e-mail
  // counts.
  for (std::string name :
       {clean(env("TARNVEL_ACTOR")), user.name, user.email.substr(0, user.email.find('@')), login_name()}) {
    if (!name.empty()) return name;
  }
  return "manager";
}

}  // namespace

std::string actor(const fs::path& hub) { return actor_of(git_user(hub)); }

std::optional<std::pair<std::string, std::string>> author(const fs::path& hub) {
  GitUser user = git_user(hub);
  std::string name = clean(env("TARNVEL_ACTOR"));
  bool same = name.empty() || name == user.name;
  // An actor named like git's user changes nothing, but git needs both name and e-mail to commit
  // on its own.
  if (same && !user.name.empty() && !user.email.empty()) return {};
  // The configured e-mail goes along only when no actor is named, as it would belong to somebody
  // else.
  return std::pair(actor_of(user), name.empty() ? user.email : "");
}

std::string git_danger(const fs::path& folder) {
  fs::path above = resolve(folder);
  // Climbs as git does when it looks for a repository, and stops at the first real top, which is
  // not itself tested for `HEAD`.
  for (; !repository::is_top(above); above = above.parent_path()) {
    // Git's marks of a repository folder: `HEAD` with objects and refs, or with `commondir`, as
    // linked worktrees have it.
    const bool has_history = is_dir(above / "objects") && is_dir(above / "refs");
    if (tarnvel::exists(above / "HEAD") && (has_history || tarnvel::exists(above / "commondir"))) {
      return path_text(above) +
             " looks to git like a repository of its own, whose settings could run commands: delete the file "
             "HEAD in there";
    }
    // The root is its own parent; without this the loop would not end.
    if (above == above.parent_path()) break;
  }
  // An agent that may change nothing but cards could have its commands run by us.
  for (fs::path cards = above; cards.has_relative_path(); cards = cards.parent_path()) {
    // Counts from the repository's top upward: a top at hub/cards/web is refused, while for
    // hub/code/cards the top is hub/code and no `cards` lies above it.
    if (cards.filename() == "cards" && is_file(cards.parent_path() / "tarnvel.yml")) {
      return path_text(above) +
             " is a repository among a hub's cards, whose settings could run commands: delete .git in there";
    }
  }
  return "";
}

bool may_hold_bare_repository(const fs::path& folder) {
  if (!repository::is_top(repository::top_folder(folder))) return false;  // nothing was cloned
  // `_git` sets literal paths, so the option must lift that or the pattern would be taken for a
  // file name. `icase` also finds "head", which is the same file where letter case does not count.
  const auto heads = git_output(
      {"--no-literal-pathspecs", "ls-files", "--recurse-submodules", "--", ":(top,icase,glob)**/HEAD"},
      folder, CONFIG_TIMEOUT);
  return !heads || !heads->empty();
}

// Git then takes a bare repository only when it is named by `--git-dir` or `GIT_DIR`.
void distrust_bare_repositories(Environment& variables) {
  configure(variables, "safe.bareRepository", "explicit");
}

std::optional<GitResult> _git(const std::vector<std::string>& args, const fs::path& cwd, double timeout,
                              const std::string& input, const std::optional<Environment>& env) {
  // Before 2.38 it has no setting for that.
  if (const std::string danger = git_danger(cwd); !danger.empty())
    return GitResult{128, "", "fatal: " + danger};
  // A given environment replaces that of the process; the settings below are added to either.
  Environment variables = env ? *env : environment();
  distrust_bare_repositories(variables);
  // A person's own would put lines about signatures among the answers, and leave out what lies outside the
  // folder or in the first commit.
  configure(variables, "log.showSignature", "false");
  configure(variables, "diff.relative", "false");
  configure(variables, "log.showRoot", "true");
  for (const char* name : REPOSITORY_VARIABLES) variables.erase(name);
  variables["GIT_TERMINAL_PROMPT"] = "0";
  variables["GIT_ASKPASS"] = "";
  variables["SSH_ASKPASS_REQUIRE"] = "never";
  variables["LANGUAGE"] = "en";
  // `check-ignore` refuses literal paths.
  if (subcommand(args) == "check-ignore") {
    // Erased rather than just not set, since the variable may be inherited.
    variables.erase("GIT_LITERAL_PATHSPECS");
  } else {
    variables["GIT_LITERAL_PATHSPECS"] = "1";
  }

  std::vector<std::string> argv = {"git"};
  argv.insert(argv.end(), args.begin(), args.end());
  RunResult result = run(argv, {.cwd = cwd, .env = std::move(variables), .input = input, .timeout = timeout});
  // Only a git that did not start or finish gives nothing; a failing exit code is still a result,
  // which callers must look at.
  if (!result.ran()) return {};
  return GitResult{result.code, std::move(result.out), std::move(result.err)};
}

std::optional<std::string> git_output(const std::vector<std::string>& args, const fs::path& cwd,
                                      double timeout) {
  std::optional<GitResult> result = _git(args, cwd, timeout);
  if (!result || result->returncode != 0) return {};
  return std::move(result->out);
}

}  // namespace tarnvel::identity
