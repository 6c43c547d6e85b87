/*
 * Turns the knowledge entries of a loaded configuration into sources with the files they stand
 * for. resolve_knowledge makes one source per entry, in the same order; for a folder it has
 * files_in collect the names that fit the entry's pattern. An entry whose path is missing stays in
 * the result, with no files.
 */
#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/base/tree.h"
#include "tarnvel/core/config.h"

namespace tarnvel::config {

namespace {

/// `*` stands for any characters, `?` for one.
bool matches(std::string_view name, std::string_view pattern) {
  std::size_t n = 0, p = 0;
  // Remember the last `*`: where the pattern goes on behind it, and up to where it has swallowed
  // the name. npos means that there was none yet.
  std::size_t retry_name = 0, after_star = std::string_view::npos;
  while (n < name.size()) {
    if (p < pattern.size() && pattern[p] == '*') {
      after_star = ++p;
      retry_name = n;
    } else if (p < pattern.size() && pattern[p] == '?') {
      next_char(name, n);
      ++p;
    } else if (p < pattern.size() && pattern[p] == name[n]) {
      ++n;
      ++p;
    } else if (after_star != std::string_view::npos) {
      // Lets the last `*` take one character more and tries again. With "a.b.md" and "*.md" the
      // first dot fits but "b" is not "m", so the star grows to "a.b".
      next_char(name, retry_name);
      n = retry_name;
      p = after_star;
    } else {
      return false;
    }
  }
  // The name is used up; what is left of the pattern may only be stars.
  return pattern.find_first_not_of('*', p) == std::string_view::npos;
}

/// The folder's files of that pattern; with "**/" before it, also those of the folders below.
std::vector<fs::path> files_in(const fs::path& folder, std::string_view pattern) {
  const bool recurse = pattern.starts_with("**/");
  if (recurse) pattern.remove_prefix(3);
  const auto enter = [&](const std::string& name) { return recurse && !name.starts_with('.'); };
  const auto take = [&](const std::string& name) { return !name.starts_with('.') && matches(name, pattern); };
  std::vector<fs::path> files;
  for (const std::string& name : files_below(folder, enter, take, FileLinks::TAKE)) {
    files.push_back((folder / name).make_preferred());
  }
  std::ranges::sort(files, [](const fs::path& a, const fs::path& b) { return path_less(a, b); });
  return files;
}

}  // namespace

std::vector<KnowledgeSource> resolve_knowledge(const Config& cfg) {
  std::vector<KnowledgeSource> sources;
  for (const KnowledgeEntry& entry : cfg.knowledge) {
    // An absolute entry path replaces cfg.root here.
    const fs::path path = normalized(cfg.root / trim(entry.path));
    KnowledgeSource source{entry.path, entry.kind, entry.note, tarnvel::exists(path), is_dir(path), {}};
    if (is_file(path)) source.files.push_back(path);
    if (source.is_dir) source.files = files_in(path, entry.pattern);
    sources.push_back(std::move(source));
  }
  return sources;
}

}  // namespace tarnvel::config
