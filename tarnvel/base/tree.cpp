/*
 * Lists files in two passes. The first reads folders level by level and numbers each one as it is
 * queued, so that a limit on folders cuts off the farthest. The second walks the stored entries
 * depth first by those numbers, which puts the files of a folder where its name sorts among its
 * neighbours.
 */
#include "tarnvel/base/tree.h"

#include <algorithm>

#include "tarnvel/base/text.h"

namespace tarnvel {
namespace {

struct Entry {
  std::string name;
  NaturalKey key;
  bool is_folder = false;
  std::size_t number = 0;  // of a folder, in the order in which they are read
};
using Entries = std::vector<Entry>;

void add_files(const std::vector<Entries>& folders, std::size_t number, const std::string& prefix,
               std::vector<std::string>& files) {
  // A folder that was queued but lies beyond the limit has a number and no entries.
  if (number >= folders.size()) return;
  for (const Entry& entry : folders[number]) {
    if (entry.is_folder) {
      add_files(folders, entry.number, prefix + entry.name + "/", files);
    } else {
      files.push_back(prefix + entry.name);
    }
  }
}

}  // namespace

std::vector<std::string> files_below(const fs::path& folder,
                                     const std::function<bool(const std::string&)>& enter,
                                     const std::function<bool(const std::string&)>& take, FileLinks links,
                                     std::size_t most_folders) {
  const auto read = [&](const fs::path& path) {
    Entries entries;
    std::error_code error;
    // The increment sets the error anew, so one entry that cannot be examined is passed over
    // without ending the loop.
    for (fs::directory_iterator at(path, error), end; !error && at != end; at.increment(error)) {
      const std::string name = at->path().filename().string();
      const bool dir = at->is_directory(error);
      if (!(dir ? enter(name) : take(name) && at->is_regular_file(error))) continue;
      if ((dir || links == FileLinks::SKIP) && is_link(at->path())) continue;
      entries.push_back({name, NaturalKey(name), dir});
    }
    std::ranges::sort(entries, [](const Entry& a, const Entry& b) {
      // Names with equal keys fall back to plain comparison, so the result does not depend on the
      // order the disk gives.
      const int order = a.key.compare(b.key);
      return order != 0 ? order < 0 : a.name < b.name;
    });
    return entries;
  };

  std::vector<fs::path> paths = {folder};
  std::vector<Entries> folders;
  while (folders.size() < std::min(paths.size(), most_folders)) {
    // A copy, because adding to the paths below may move them in memory.
    const fs::path path = paths[folders.size()];
    for (Entry& entry : folders.emplace_back(read(path))) {
      if (!entry.is_folder) continue;
      entry.number = paths.size();
      paths.push_back(path / entry.name);
    }
  }
  std::vector<std::string> files;
  add_files(folders, 0, "", files);
  return files;
}

}  // namespace tarnvel
