/*
 * Takes back changes to generated files that differ from the last commit in nothing but engine
 * versions. Git names the modified files, each is compared with its committed text after the
 * versions are masked, and a match is checked out again. Everything else is listed as kept and
 * stays untouched.
 */
#include "tarnvel/base/text.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

constexpr double NO_TIMEOUT = -1;

/// Every skill and `AGENTS.md`, relative to `base`.
std::vector<std::string> generated_files(const fs::path& hub, const fs::path& base, std::string_view pid) {
  std::vector<std::string> files;
  for (const fs::path& root : {skills_root(hub), agents_root(hub)}) {
    for (const std::string& name : expected_skill_names(pid)) {
      files.push_back(shown_path(root / name / SKILL_FILE, base));
    }
  }
  files.push_back(shown_path(agents_md_path(hub), base));
  return files;
}

/// Those that git reports as modified, either staged or not.
std::vector<std::string> modified_files(const std::vector<std::string>& among, const fs::path& base) {
  std::vector<std::string> args = {"status", "--porcelain", "--untracked-files=no", "--"};
  args.insert(args.end(), among.begin(), among.end());
  // When git fails, the list is empty and nothing gets healed.
  const std::string status = identity::git_output(args, base, NO_TIMEOUT).value_or("");
  std::vector<std::string> files;
  for (const std::string_view line : lines_any(status)) {
    // The line ` M AGENTS.md` has two status letters, a blank and the path. Trimming accepts `M`
    // in either column; `MM`, changed in both places, does not pass.
    if (line.size() > 3 && trim(line.substr(0, 2)) == "M") files.emplace_back(trim(line.substr(3)));
  }
  return files;
}

bool is_own(std::string_view text, std::string_view pid) {
  const auto marker = marker_of(text);
  return marker && marker->project == pid;
}

/// The text with the engine versions in it masked.
std::string version_neutral(std::string text) {
  // Drops the token with the blank before it, so a marker with ` engine=1.2.3-rc1` equals one that
  // has no such token.
  static const Pattern ENGINE_TOKEN_RE(R"( engine=[0-9]+\.[0-9]+\.[0-9]+[^ \t\r\n]*)");
  // Turns `predates 1.2.3:` into `predates <v>:`.
  static const Pattern HEAL_VERSION_RE(R"((predates[ \t\r\n]+)[0-9]+\.[0-9]+\.[0-9]+:)");
  // Newlines are folded first, otherwise a checkout with CRLF would differ from the committed text
  // on every line.
  text = ENGINE_TOKEN_RE.replace(fold_newlines(std::move(text)), [](const Pattern::Match&) { return ""; });
  return HEAL_VERSION_RE.replace(
      text, [&](const Pattern::Match& match) { return std::string(group_text(text, match, 1)) + "<v>:"; });
}

}  // namespace

Healing heal_version_only_diffs(const fs::path& hub, std::string_view pid) {
  const fs::path base = base_folder(hub);
  Healing result;
  for (const std::string& name : modified_files(generated_files(hub, base, pid), base)) {
    const fs::path file = base / name;
    const auto text = generated_text(file);
    if (!text) continue;
    const auto committed = identity::git_output({"show", "HEAD:" + name}, base, NO_TIMEOUT);
    // A file without this project's marker is kept even if only a version differs in it.
    const bool only_version = committed && is_own(*text, pid) &&
                              version_neutral(*text) == version_neutral(decode_lossy(*committed));
    // The checkout runs only for such files and resets the index too. If it fails, the file counts
    // as kept.
    const bool restored =
        only_version && identity::git_output({"checkout", "HEAD", "--", name}, base, NO_TIMEOUT);
    (restored ? result.restored : result.kept).push_back(file);
  }
  return result;
}

}  // namespace tarnvel::playbooks
