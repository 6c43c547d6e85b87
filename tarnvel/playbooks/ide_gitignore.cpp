/*
 * Keeps generated files out of git by two routes. One adds a rule to the hub's .gitignore and then
 * takes matching files that git already tracks out of its index. The other serves the knowledge
 * index: it takes the first route when that file is tracked or already named in .gitignore, and
 * otherwise puts the rule in the repository's local exclude file, so the shared .gitignore stays
 * unchanged.
 */
#include <optional>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/playbooks/ide_files.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

constexpr std::string_view KB_INDEX_IGNORE = "docs/_kb_index.json";

std::string_view comment_above(std::string_view line) {
  if (line == "*.code-workspace") {
    return "# per-developer IDE workspace (absolute machine paths) — card 140";
  }
  if (line == ".idea/") {
    return "# per-developer JetBrains project over the hub + the mapped repos (machine paths) — card 279";
  }
  if (line == KB_INDEX_IGNORE) {
    return "# the knowledge index, rebuilt by every `tarnvel build` — never committed "
           "(it conflicted on every sync)";
  }
  return "# per-developer Rider solution over the mapped repos (machine paths) — card 279";
}

std::string text_of(const fs::path& file) { return is_file(file) ? read_text(file) : ""; }

/// The text without empty lines at its end, then `gap`; nothing when it holds none.
std::string ready_for_more(std::string_view text, std::string_view gap) {
  if (trim(text).empty()) return "";
  // With gap "\n\n", "bin\n\n\n" becomes "bin\n\n", so the next rule follows exactly one blank
  // line.
  return std::string(text.substr(0, text.find_last_not_of('\n') + 1)) + std::string(gap);
}

/// What git prints; nothing when it cannot be started. A failure of git is an empty answer.
std::optional<std::string> ask_git(const fs::path& hub, const std::vector<std::string>& args) {
  const auto result = identity::_git(args, hub, GIT_TIMEOUT);
  return result ? std::optional(result->out) : std::nullopt;
}

/// Each followed by a NUL.
std::optional<std::string> tracked_files(const fs::path& hub, std::string_view pattern) {
  // The option keeps wildcards working even where the environment asks git for literal pathspecs;
  // `*.code-workspace` depends on it.
  return ask_git(hub, {"--no-literal-pathspecs", "ls-files", "-z", "--", std::string(pattern)});
}

}  // namespace

void _ensure_workspace_ignored(const fs::path& hub, std::string_view line) {
  const fs::path file = hub / ".gitignore";
  const std::string text = text_of(file);
  if (!contains(lines_lf(text), line) && repository::may_change(hub, file)) {
    write_text(file, ready_for_more(text, "\n\n") + std::string(comment_above(line)) + "\n" +
                         std::string(line) + "\n");
  }
  // Runs even when the rule was already there, because an ignore rule has no effect on files that
  // git tracks.
  const std::string tracked = tracked_files(hub, line).value_or("");
  // The length is explicit because a plain "\0" literal would convert to an empty view. The NUL
  // after the last name leaves an empty piece, skipped below.
  for (const std::string_view name : split(tracked, std::string_view("\0", 1))) {
    // `--cached` removes the index entry only; the file stays on disk.
    if (!name.empty()) ask_git(hub, {"rm", "--cached", "--quiet", "--", std::string(name)});
  }
}

void ensure_kb_index_ignored(const fs::path& hub) {
  if (!repository::is_top(hub)) return;
  const auto tracked = tracked_files(hub, KB_INDEX_IGNORE);
  const auto answer = ask_git(hub, {"rev-parse", "--git-path", "info/exclude"});
  // Without both answers the right route is unknown, so nothing is written.
  if (!tracked || !answer) return;
  if (!tracked->empty() || contains(lines_lf(text_of(hub / ".gitignore")), KB_INDEX_IGNORE)) {
    _ensure_workspace_ignored(hub, KB_INDEX_IGNORE);
    return;
  }

  const std::string_view exclude = trim(*answer);
  if (exclude.empty()) return;
  // Git may answer with a relative or an absolute path; joining with an absolute one drops the
  // hub.
  const fs::path file = hub / exclude;
  const std::string text = text_of(file);
  if (contains(lines_lf(text), KB_INDEX_IGNORE)) return;
  make_folders(file.parent_path());
  write_text(file, ready_for_more(text, "\n") + std::string(KB_INDEX_IGNORE) + "\n");
}

}  // namespace tarnvel::playbooks
