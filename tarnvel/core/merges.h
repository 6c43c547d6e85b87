#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// Merges of git that nobody has finished: what they leave in files, and when no commit should be made.
///
/// Any thread; only reads.
namespace tarnvel::merges {

/// "two versions of this file were merged and nobody has chosen yet: lines 66 to 74"; "" for a text without
/// git's three marks. Marks that a fenced block quotes as a whole do not count.
std::string unchosen(std::string_view text);
/// The same of a file with that text, when git knows of the merge: while one is open, and when it was
/// committed with its marks. People write about conflicts, too.
std::string unchosen(const fs::path& file, std::string_view text);

struct UnchosenFile {
  std::string path, why;  // relative to the hub, with "/"; as `unchosen` says
};
/// All such files of a hub but those, in the order of their paths. Attachments are nobody's to choose in.
std::vector<UnchosenFile> unchosen_files(const fs::path& hub, const std::vector<fs::path>& but = {});

/// Refuses to change such a file: a `StatusError` 409 that tells how to finish. A file that cannot be read is
/// left to the caller.
void require_chosen(const fs::path& file);
/// Lets the change pass after which the marks are gone.
void require_chosen(const fs::path& file, std::string_view new_text);

/// The JSON object of a file that several people change; empty without the file. Refuses one that holds none,
/// which would be written anew without what others did: "`what` cannot be read, for …".
Map object_to_change(const fs::path& file, std::string_view what);

/// Both versions of a text that git has merged: with the first part of each conflict, and with the second. Of
/// any other text twice the same.
std::pair<std::string, std::string> versions(std::string_view text);

/// What a person writes about a conflict, kept from looking like one: its marks begin behind a blank.
std::string as_words(std::string text);

/// Why nothing should be committed now, and how to finish what is open: a merge or a rebase, no branch, or an
/// unmerged file at or below `path`. "" when nothing is in the way, and outside a repository.
std::string obstacle(const fs::path& path);

}  // namespace tarnvel::merges
