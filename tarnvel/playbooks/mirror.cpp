// The plugin as a repository of its own.

#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/playbooks/shared.h"

namespace tarnvel::playbooks {

namespace {

// The closing slash limits the match to the folder, so a file such as evals.md would still be
// mirrored.
constexpr std::string_view MIRROR_EXCLUDE = "evals/";

/// Deletes what is not wanted, and folders without content. `below` is the folder's path in the mirror.
void tidy(const fs::path& folder, const std::string& below, const std::vector<std::string>& wanted,
          std::vector<std::string>& deleted) {
  for (const std::string& name : list_names(folder)) {
    const fs::path entry = folder / name;
    const std::string path = below + name;
    // Matches at the top of the mirror only, where it keeps the target's own repository alive.
    if (path == ".git") continue;
    // A link to a folder is not entered but judged like a file, so nothing behind it is deleted.
    if (is_dir(entry) && !is_link(entry)) {
      tidy(entry, path + "/", wanted, deleted);
      // Checked after the descent, which may just have emptied the folder. Removed folders are not
      // reported.
      if (list_names(entry).empty()) delete_path(entry);
    } else if (!std::ranges::binary_search(wanted, path)) {
      delete_path(entry);
      deleted.push_back(path);
    }
  }
}

}  // namespace

std::vector<std::pair<std::string, std::string>> render_mirror(const fs::path& root) {
  const std::string folder = std::string(PLUGIN_DIR) + "/";
  const auto listing = identity::_git({"ls-files", "-z", "--", std::string(PLUGIN_DIR)}, root, GIT_TIMEOUT);
  if (!listing || listing->returncode != 0) {
    const std::string reason = listing ? decode_lossy(listing->err) : "git did not run";
    throw RuntimeError("git ls-files failed — not a git checkout of the engine: " +
                       std::string(trim(reason)));
  }
  std::vector<std::pair<std::string, std::string>> files;
  // The explicit length is needed, since "\0" read as a C string would be empty. The empty piece
  // after the last separator fails the prefix test.
  for (const std::string_view path : split(listing->out, std::string_view("\0", 1))) {
    if (!path.starts_with(folder)) continue;
    const std::string_view name = path.substr(folder.size());
    if (name.starts_with(MIRROR_EXCLUDE)) continue;
    // Git supplies the names, but the bytes come from the working tree, so uncommitted edits are
    // included.
    files.emplace_back(name, read_bytes(root / path));
  }
  // Must come before the manifest is added, because after that the list is never empty.
  if (files.empty()) {
    throw RuntimeError("no tracked files under " + std::string(PLUGIN_DIR) + " — commit the plugin first");
  }
  std::erase_if(files, [](const auto& file) { return file.first == MARKETPLACE_FILE; });
  files.emplace_back(MARKETPLACE_FILE, marketplace_manifest("."));
  return files;
}

MirrorChanges write_mirror(const fs::path& root, const fs::path& target) {
  MirrorChanges changes;
  std::vector<std::string> wanted;
  // Rendering finishes before the first write, so a git failure leaves the target as it was.
  for (const auto& [path, bytes] : render_mirror(root)) {
    wanted.push_back(path);
    const fs::path file = target / path;
    if (is_file(file) && read_bytes(file) == bytes) continue;
    make_folders(file.parent_path());
    write_text(file, bytes, Flush::NO);
    changes.written.push_back(path);
  }
  // The binary search in tidy needs this order.
  std::ranges::sort(wanted);
  tidy(target, "", wanted, changes.deleted);
  std::ranges::sort(changes.deleted);
  return changes;
}

}  // namespace tarnvel::playbooks
