#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <unordered_map>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/git_facts.h"
#include "tarnvel/core/kb_search.h"
#include "tarnvel/core/kb_search/index_file.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::kb_search {
namespace {

using FileTime = fs::file_time_type;

/// File systems stamp files with a coarser clock than ours.
constexpr std::chrono::milliseconds CLOCK_GRAIN(20);

std::vector<knowledge::KnowledgeFile> governed_files(const fs::path& hub) {
  std::vector<knowledge::KnowledgeFile> files = knowledge::list_files(hub);
  std::erase_if(files, [](const auto& file) { return !knowledge::is_governed(file.file_class); });
  return files;
}

/// When the stored index was begun: files that are older stand in it as they are. The index file carries
/// that time as its own.
FileTime indexed_at(const fs::path& hub) {
  const FileTime time = write_time(index_path(hub)).value_or(FileTime::min());
  return time > FileTime::clock::now() ? FileTime::min() : time;
}

bool is_unchanged(const fs::path& file, const KbFileEntry& entry, FileTime since) {
  std::error_code error;
  return change_time(file).value_or(since) < since &&
         static_cast<std::int64_t>(fs::file_size(file, error)) == entry.bytes && !error;
}

/// Whether the index, begun at `since`, holds exactly these files, as they are now.
bool is_current(const fs::path& hub, const KbIndex& index, const std::vector<knowledge::KnowledgeFile>& files,
                FileTime since) {
  if (index.files.size() != files.size()) return false;
  std::atomic<bool> current = true;
  parallel_for(files.size(), [&](std::size_t i) {
    const auto& [path, entry] = index.files[i];
    if (path != files[i].path || !is_unchanged(hub / path, entry, since)) current = false;
  });
  return current;
}

/// Ages count days: the first new index of a day renews them.
bool is_of_today(const KbIndex& index) {
  return index.built_at.substr(0, 10) == utc_seconds(wall_now()).substr(0, 10);
}

/// Days since the last commits of files. Git takes seconds for all of them in a large repository, so those of
/// an index of the same day are taken over, and only newer commits are asked for.
class Ages {
 public:
  Ages(const fs::path& hub, const KbIndex& old, const std::string& head) : partial_(is_of_today(old)) {
    if (head.empty() || (partial_ && head == old.head)) return;
    top_ = resolve(git_facts::toplevel_of(hub));
    std::optional<git_facts::FileAges> ages;
    if (partial_ && !old.head.empty()) ages = git_facts::ages_now(hub, old.head);
    partial_ = ages.has_value();
    if (!ages) ages = git_facts::ages_now(hub);
    if (ages) ages_ = std::move(*ages);
  }

  /// `before` is the one in the older index.
  std::optional<int> of(const fs::path& file, std::optional<int> before) const {
    const auto name = top_.empty() ? std::nullopt : below(resolve(file), top_);
    const auto found = name ? ages_.find(*name) : ages_.end();
    if (found != ages_.end()) return found->second;
    if (partial_) return before;
    return name ? std::nullopt : elsewhere(file);
  }

 private:
  /// Of a linked section, which may lie in another repository.
  std::optional<int> elsewhere(const fs::path& file) const {
    const fs::path top = git_facts::toplevel_of(file);
    if (top.empty()) return {};
    const std::scoped_lock lock(mutex_);
    const auto [repository, is_new] = others_.try_emplace(top);
    if (is_new) repository->second = git_facts::ages_now(top).value_or(git_facts::FileAges());
    const auto name = below(resolve(file), resolve(top));
    const auto found = name ? repository->second.find(*name) : repository->second.end();
    return found == repository->second.end() ? std::nullopt : std::optional(found->second);
  }

  bool partial_;  // an older index has the others
  fs::path top_;
  git_facts::FileAges ages_;
  mutable std::mutex mutex_;
  mutable std::map<fs::path, git_facts::FileAges> others_;
};

struct Indexed {
  std::optional<KbFileEntry> entry;  // nothing when the file cannot be read
  bool split = false;
};

/// Takes over the `old` entry when the file is still the same.
Indexed index_file(const fs::path& path, const std::string& file_class, KbFileEntry* old, FileTime since) {
  if (old && is_unchanged(path, *old, since)) return {std::move(*old)};
  std::string bytes;
  try {
    bytes = read_bytes(path);
  } catch (const OsError&) {
    return {};
  }
  KbFileEntry entry;
  entry.sha = sha256_hex(bytes);
  if (old && old->sha == entry.sha) return {std::move(*old)};
  entry.bytes = static_cast<std::int64_t>(bytes.size());
  entry.tokens = knowledge::est_tokens(bytes);
  entry.file_class = file_class;
  entry.sections = split_sections(decode_lossy(std::move(bytes)));
  return {std::move(entry), true};
}

/// Takes over the `old` entries of files that did not change after `since` without a look into them.
KbIndex build(const fs::path& hub, const std::vector<knowledge::KnowledgeFile>& files, KbIndex old,
              FileTime since = FileTime::min()) {
  const std::string head = git_facts::head_of(hub);
  const Ages ages(hub, old, head);
  std::unordered_map<std::string_view, KbFileEntry*> known;
  for (auto& [path, entry] : old.files) known.emplace(path, &entry);

  std::vector<Indexed> indexed(files.size());
  parallel_for(files.size(), [&](std::size_t i) {
    const fs::path path = hub / files[i].path;
    const auto before = known.find(files[i].path);
    KbFileEntry* const entry = before == known.end() ? nullptr : before->second;
    const std::optional<int> age = entry ? entry->age : std::nullopt;
    indexed[i] = index_file(path, files[i].file_class, entry, since);
    if (indexed[i].entry) indexed[i].entry->age = ages.of(path, age);
  });

  KbIndex index;
  for (std::size_t i = 0; i < files.size(); ++i) {
    if (!indexed[i].entry) continue;
    index.scanned += indexed[i].split;
    index.sections += static_cast<int>(indexed[i].entry->sections.size());
    index.files.emplace_back(files[i].path, *std::move(indexed[i].entry));
  }
  index.built_at = utc_seconds(wall_now());
  index.head = head;
  return index;
}

/// Stores the index when the hub has a place for it inside its repository.
void store(const fs::path& hub, const KbIndex& index, FileTime begun) {
  if (!is_dir(hub / "docs") || !repository::stays_inside(hub, hub / "docs")) return;
  write_own(index_path(hub), write_index(index), Flush::NO);
  set_write_time(index_path(hub), begun - CLOCK_GRAIN);
}

}  // namespace

fs::path index_path(const fs::path& hub) { return hub / "docs" / INDEX_NAME; }

KbIndex load_index(const fs::path& hub, const std::optional<std::vector<std::string>>& wanted) {
  try {
    return read_index(read_bytes(index_path(hub)), wanted).value_or(KbIndex());
  } catch (const OsError&) {
    return {};
  }
}

KbIndex current_index(const fs::path& hub, const std::optional<std::vector<std::string>>& wanted) {
  const fs::path root = resolve(hub);
  // Taken first: should another process store an index meanwhile, we only look into more files than needed.
  const FileTime since = indexed_at(root);
  KbIndex index = load_index(root, wanted);
  if (index.files.empty()) return build_index(root);
  const std::vector<knowledge::KnowledgeFile> files = governed_files(root);
  if (is_current(root, index, files, since) && index.head == git_facts::head_of(root)) return index;

  const FileTime begun = FileTime::clock::now();
  index = build(root, files, load_index(root), since);
  try {
    store(root, index, begun);
  } catch (const OsError& e) {
    swallowed("the knowledge index was not stored", e);
  }
  return index;
}

KbIndex build_index(const fs::path& hub, bool force, bool save) {
  const fs::path root = resolve(hub);
  const FileTime begun = FileTime::clock::now();
  KbIndex index = build(root, governed_files(root), force ? KbIndex() : load_index(root));
  if (save) store(root, index, begun);
  return index;
}

void refresh_index(const fs::path& hub) {
  const fs::path root = resolve(hub);
  const FileTime since = indexed_at(root);
  const KbIndex index = load_index(root, std::vector<std::string>());
  if (!is_of_today(index) || index.head != git_facts::head_of(root) ||
      !is_current(root, index, governed_files(root), since))
    build_index(root);
}

}  // namespace tarnvel::kb_search
