#include "tarnvel/core/merges.h"

#include <algorithm>
#include <optional>
#include <unordered_set>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/identity.h"

namespace tarnvel::merges {
namespace {

constexpr double TIMEOUT = 10;  // seconds
constexpr std::string_view UNCHOSEN = "two versions of this file were merged and nobody has chosen yet: ";

// ---- Marks in a text

using Lines = std::vector<std::string_view>;

/// Whether git begins a part of a conflict with this line: "<<<<<<< HEAD", "=======", ">>>>>>> 1c2d3e4".
bool is_mark(std::string_view line, char sign) {
  constexpr std::size_t LENGTH = 7;
  const std::size_t end = std::min(line.find_first_not_of(sign), line.size());
  return end == LENGTH && (line.size() == LENGTH || line[LENGTH] == ' ' || line[LENGTH] == '\r');
}

std::size_t next_mark(const Lines& lines, char sign, std::size_t from) {
  while (from < lines.size() && !is_mark(lines[from], sign)) ++from;
  return from;
}

/// The run of "`" or "~" that begins or ends a fenced block; "" for any other line.
std::string_view fence_of(std::string_view line) {
  constexpr std::size_t MOST_INDENT = 3, LEAST_LENGTH = 3;
  const std::size_t indent = line.find_first_not_of(' ');
  if (indent > MOST_INDENT || (line[indent] != '`' && line[indent] != '~')) return {};
  line.remove_prefix(indent);
  line = line.substr(0, line.find_first_not_of(line[0]));
  return line.size() >= LEAST_LENGTH ? line : std::string_view();
}

/// The line that ends the fenced block which begins at `start`; nothing when none begins or ends.
std::optional<std::size_t> fence_end(const Lines& lines, std::size_t start) {
  const std::string_view fence = fence_of(lines[start]);
  if (fence.empty()) return {};
  for (std::size_t i = start + 1; i < lines.size(); ++i) {
    if (fence_of(lines[i]).starts_with(fence) && trim(lines[i]) == fence_of(lines[i])) return i;
  }
  return {};
}

/// "3 to 9", counted from 1, for each conflict.
std::vector<std::string> conflicts(std::string_view text) {
  std::vector<std::string> found;
  if (find_line(text, ">>>>>>>") == text.npos) return found;
  const Lines lines = lines_lf(text);
  std::size_t quoted_up_to = 0;  // behind the last line of the fenced block that we are in
  for (std::size_t i = 0; i < lines.size(); ++i) {
    if (const auto end = i < quoted_up_to ? std::nullopt : fence_end(lines, i)) quoted_up_to = *end + 1;
    if (!is_mark(lines[i], '<')) continue;
    const std::size_t end = next_mark(lines, '>', next_mark(lines, '=', i));
    if (end == lines.size()) break;
    if (end >= quoted_up_to) {
      found.push_back(std::to_string(i + 1) + " to " + std::to_string(end + 1));
      quoted_up_to = 0;
    }
    i = end;
  }
  return found;
}

// ---- Files of a hub

/// What people and agents write there; the rest is made from it.
constexpr std::string_view FOLDERS[] = {"cards", "docs", "guide", "releases"};
constexpr std::string_view TEXT_FILES[] = {".md", ".yml", ".yaml", ".json", ".txt", ".env"};

/// In the order of their paths, without `but`.
std::vector<fs::path> text_files(const fs::path& hub, const std::vector<fs::path>& but) {
  std::unordered_set<std::string> known;
  for (const fs::path& file : but) known.insert(file.string());
  std::vector<fs::path> files;
  const auto add = [&](const fs::directory_entry& entry) {
    std::error_code ignored;
    const bool is_text = contains(TEXT_FILES, suffix(entry.path().filename().string()));
    if (is_text && !known.contains(entry.path().string()) && entry.is_regular_file(ignored)) {
      files.push_back(entry.path());
    }
  };
  std::error_code error;
  for (fs::directory_iterator entry(hub, error), end; !error && entry != end; entry.increment(error)) {
    add(*entry);
  }
  for (const std::string_view folder : FOLDERS) {
    fs::recursive_directory_iterator entry(hub / folder, fs::directory_options::skip_permission_denied,
                                           error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) add(*entry);
  }
  std::ranges::sort(files, [](const fs::path& a, const fs::path& b) { return path_less(a, b); });
  return files;
}

std::string unchosen_in(const fs::path& file) {
  try {
    return unchosen(read_bytes(file));
  } catch (const OsError&) {
    return "";
  }
}

// ---- The state of a repository

struct OpenWork {
  std::string_view trace;  // in git's folder
  std::string_view name, end;
  std::string_view also = "";  // to be added, too
};
/// Git goes on with a rebase only when nothing else has changed, and the board writes meanwhile.
constexpr std::string_view ALL_CHANGES = " and all that has changed meanwhile";

constexpr OpenWork OPEN_WORK[] = {
    {"MERGE_HEAD", "a merge", "commit --no-edit"},
    {"rebase-merge", "a rebase", "rebase --continue", ALL_CHANGES},
    {"rebase-apply/applying", "a series of patches", "am --continue"},
    {"rebase-apply", "a rebase", "rebase --continue", ALL_CHANGES},
    {"CHERRY_PICK_HEAD", "a cherry-pick", "cherry-pick --continue"},
    {"REVERT_HEAD", "a revert", "revert --continue"},
};

}  // namespace

std::string unchosen(std::string_view text) {
  const std::vector<std::string> places = conflicts(text);
  return places.empty() ? "" : std::string(UNCHOSEN) + "lines " + join(places, ", ");
}

std::vector<UnchosenFile> unchosen_files(const fs::path& hub, const std::vector<fs::path>& but) {
  const std::vector<fs::path> files = text_files(hub, but);
  std::vector<UnchosenFile> found(files.size());
  parallel_for(files.size(), [&](std::size_t i) {
    found[i] = {shown_path(files[i], hub), unchosen_in(files[i])};
  });
  std::erase_if(found, [](const UnchosenFile& file) { return file.why.empty(); });
  return found;
}

void require_chosen(const fs::path& file) {
  const std::string why = unchosen_in(file);
  if (why.empty()) return;
  throw refusal(409, file.filename().string() + " cannot be changed yet, for " + why +
                         ". Keep what is right there, take git's marks out, then `git add` the file and "
                         "`git commit --no-edit`");
}

std::string obstacle(const fs::path& path) {
  const fs::path folder = is_dir(path) ? path : path.parent_path();
  const auto answer =
      identity::git_output({"rev-parse", "--absolute-git-dir", "--show-toplevel"}, folder, TIMEOUT);
  if (!answer) return "";
  const std::size_t line_end = answer->find('\n');
  const fs::path git_folder = answer->substr(0, line_end);
  const std::string place = " in " + std::string(trim(answer->substr(line_end)));
  for (const OpenWork& open : OPEN_WORK) {
    if (!tarnvel::exists(git_folder / open.trace)) continue;
    return std::string(open.name) + " is not finished" + place +
           ": choose in the files that `git status` calls unmerged, `git add` them" + std::string(open.also) +
           ", then `git " + std::string(open.end) +
           "`. Don't abort it: that deletes what was written meanwhile";
  }
  const auto unmerged = identity::git_output(
      {"ls-files", "--unmerged", "--full-name", "-z", "--", path_text(path)}, folder, TIMEOUT);
  if (unmerged && !unmerged->empty()) {
    // Each entry is "<mode> <id> <stage>", a tab and the name.
    const std::string_view entry = std::string_view(*unmerged).substr(0, unmerged->find('\0'));
    return "git has merged two versions of " + std::string(entry.substr(entry.find('\t') + 1)) +
           " and nobody has chosen yet: keep what is right in that file, then `git add` it";
  }
  const auto branch = identity::_git({"symbolic-ref", "--quiet", "HEAD"}, folder, TIMEOUT);
  if (branch && branch->returncode != 0) {
    return "no branch is checked out" + place +
           ", so that a commit would be lost: `git switch` to the hub's branch first";
  }
  return "";
}

}  // namespace tarnvel::merges
