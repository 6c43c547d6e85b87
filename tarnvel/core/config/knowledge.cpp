#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"

namespace tarnvel::config {

namespace {

/// `*` stands for any characters, `?` for one.
bool matches(std::string_view name, std::string_view pattern) {
  std::size_t n = 0, p = 0;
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
      next_char(name, retry_name);
      n = retry_name;
      p = after_star;
    } else {
      return false;
    }
  }
  return pattern.find_first_not_of('*', p) == std::string_view::npos;
}

/// The nearest come first, for a hub can name the whole disk.
std::vector<fs::path> files_below(const fs::path& top, std::string_view pattern, bool recurse) {
  constexpr std::size_t MOST_FOLDERS = 2000;
  std::vector<fs::path> files, folders = {top};
  for (std::size_t i = 0; i < folders.size() && i < MOST_FOLDERS; ++i) {
    const fs::path folder = folders[i];
    for (const std::string& name : list_names(folder)) {
      if (name.starts_with('.')) continue;
      fs::path path = folder / name;
      if (is_file(path)) {
        if (matches(name, pattern)) files.push_back(std::move(path));
      } else if (recurse && is_dir(path) && !is_link(path)) {
        folders.push_back(std::move(path));
      }
    }
  }
  std::ranges::sort(files, [](const fs::path& a, const fs::path& b) { return path_less(a, b); });
  return files;
}

}  // namespace

std::vector<KnowledgeSource> resolve_knowledge(const Config& cfg) {
  std::vector<KnowledgeSource> sources;
  for (const KnowledgeEntry& entry : cfg.knowledge) {
    const fs::path path = normalized(cfg.root / trim(entry.path));
    KnowledgeSource source{entry.path, entry.kind, entry.note, tarnvel::exists(path), is_dir(path), {}};
    if (is_file(path)) source.files.push_back(path);
    if (source.is_dir) {
      std::string_view pattern = entry.pattern;
      const bool recurse = pattern.starts_with("**/");
      if (recurse) pattern.remove_prefix(3);
      source.files = files_below(path, pattern, recurse);
    }
    sources.push_back(std::move(source));
  }
  return sources;
}

}  // namespace tarnvel::config
