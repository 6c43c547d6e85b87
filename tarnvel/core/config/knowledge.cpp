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

void add_files(std::vector<fs::path>& files, const fs::path& folder, std::string_view pattern, bool recurse) {
  for (const std::string& name : list_names(folder)) {
    if (name.starts_with('.')) continue;
    fs::path path = folder / name;
    if (is_file(path)) {
      if (matches(name, pattern)) files.push_back(std::move(path));
    } else if (recurse && is_dir(path) && !is_link(path)) {
      add_files(files, path, pattern, true);
    }
  }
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
      add_files(source.files, path, pattern, recurse);
      std::ranges::sort(source.files, [](const fs::path& a, const fs::path& b) { return path_less(a, b); });
    }
    sources.push_back(std::move(source));
  }
  return sources;
}

}  // namespace tarnvel::config
