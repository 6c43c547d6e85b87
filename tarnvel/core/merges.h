#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"

/// Merges of git that nobody has finished: what they leave in files, and when no commit should be made.
///
/// Any thread; only reads.
namespace tarnvel::merges {

/// "two versions of this file were merged and nobody has chosen yet: lines 66 to 74"; "" for a text without
/// git's three marks. Marks that a fenced block quotes as a whole do not count.
std::string unchosen(std::string_view text);

struct UnchosenFile {
  std::string path, why;  // relative to the hub, with "/"; as `unchosen` says
};
/// All such files of a hub but those, in the order of their paths.
std::vector<UnchosenFile> unchosen_files(const fs::path& hub, const std::vector<fs::path>& but = {});

/// Refuses to change such a file: a `StatusError` 409 that tells how to finish. A file that cannot be read is
/// left to the caller.
void require_chosen(const fs::path& file);

/// Why nothing should be committed now, and how to finish what is open: a merge or a rebase, no branch, or an
/// unmerged file at or below `path`. "" when nothing is in the way, and outside a repository.
std::string obstacle(const fs::path& path);

}  // namespace tarnvel::merges
