/*
 * Decides which paths of a hub may be written or shown, and builds the git patterns that keep
 * private files out of a commit. The write checks all rest on one boundary, the nearest folder
 * upwards where a git work tree begins, or the hub where there is none. One check reports a path
 * beyond it and goes on, another throws.
 */
#include "tarnvel/core/repository.h"

#include <algorithm>
#include <iostream>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"

namespace tarnvel::repository {
namespace {

constexpr char BUT[] = ":^";  // git's "!", which bash may replace

}  // namespace

// A `.git` that is a file counts too, as in a linked work tree. If the folder cannot be read,
// `is_empty` gives false and it counts as a top.
bool is_top(const fs::path& folder) {
  const fs::path git = folder / ".git";
  std::error_code unreadable;
  return tarnvel::exists(git) && !(is_dir(git) && fs::is_empty(git, unreadable));
}

std::optional<fs::path> nearest_top(const fs::path& start, int most) {
  std::optional<fs::path> empty;
  fs::path folder = resolve(start);
  for (int i = 0; i < most; ++i) {
    if (is_top(folder)) return folder;
    // Remembers only the nearest empty one, and returns it only if the climb finds no real top.
    if (!empty && tarnvel::exists(folder / ".git")) empty = folder;
    // The root is its own parent, so the climb must end here.
    if (folder == folder.parent_path()) break;
    folder = folder.parent_path();
  }
  return empty;
}

fs::path top_folder(const fs::path& hub) { return nearest_top(hub).value_or(hub); }

bool stays_inside(const fs::path& hub, const fs::path& path) {
  const fs::path top = top_folder(hub);
  return is_inside(path, top) && !is_inside(path, top / ".git");
}

bool may_change(const fs::path& hub, const fs::path& path) {
  if (stays_inside(hub, path)) return true;
  std::cerr << "⚠ left alone, for a link leads it out of the repository: " + path_text(path) + "\n";
  return false;
}

void require_inside(const fs::path& hub, const fs::path& path) {
  if (!stays_inside(hub, path)) throw ValueError(shown_path(path, hub) + " leads out of the hub");
}

// Judges the suffix of the link's target: a link `notes.md` to `secrets.env` is no page.
bool is_page(const fs::path& path) {
  return is_file(path) && suffix(resolve(path).filename().string()) == ".md";
}

// A name without a slash is taken whole, as `npos + 1` wraps to 0.
bool is_private(std::string_view name) {
  // Some file systems know no capitals.
  const std::string file = lower(name.substr(name.rfind('/') + 1));
  return file.ends_with("secrets.env") || file.starts_with("_kb_index") ||
         name.find(".claude/worktrees/") != std::string_view::npos;
}

std::vector<std::string> but_private() {
  std::vector<std::string> words;
  for (const std::string_view files : PRIVATE_FILES) words.push_back(BUT + std::string(files));
  // Git fails when a path is ignored that is named without a pattern.
  words.push_back(BUT + std::string("[") + SITE[0] + "]" + std::string(SITE.substr(1)) + "/*");
  return words;
}

std::string but(std::string file) {
  // A pattern for the same reason. Git would take some first signs for more of its own, such as "_".
  std::ranges::replace_if(
      file, [](char sign) { return contains(std::string_view("*?[\\"), sign); }, '?');
  // The first letter may take several bytes, and each becomes a "?": `_x[1].md` gives
  // `:^?x?1].md`, and "Ü" gives two signs.
  std::size_t letter_end = 0;
  next_char(file, letter_end);
  return BUT + file.replace(0, letter_end, letter_end, '?');
}

}  // namespace tarnvel::repository
