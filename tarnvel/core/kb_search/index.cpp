#include <atomic>
#include <chrono>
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

/// What of an older index may be taken over.
struct Reuse {
  /// Entries of files that did not change since then, without a look into the file.
  FileTime since = FileTime::min();
  /// The ages of those files; git takes seconds for them in a large repository.
  bool ages = false;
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

KbIndex build(const fs::path& hub, const std::vector<knowledge::KnowledgeFile>& files, KbIndex old,
              Reuse reuse) {
  std::unordered_map<std::string_view, KbFileEntry*> known;
  for (auto& [path, entry] : old.files) known.emplace(path, &entry);

  std::vector<Indexed> indexed(files.size());
  parallel_for(files.size(), [&](std::size_t i) {
    const fs::path path = hub / files[i].path;
    const auto before = known.find(files[i].path);
    indexed[i] =
        index_file(path, files[i].file_class, before == known.end() ? nullptr : before->second, reuse.since);
    if (indexed[i].entry && (indexed[i].split || !reuse.ages))
      indexed[i].entry->age = git_facts::age_days(path);
  });

  KbIndex index;
  for (std::size_t i = 0; i < files.size(); ++i) {
    if (!indexed[i].entry) continue;
    index.scanned += indexed[i].split;
    index.sections += static_cast<int>(indexed[i].entry->sections.size());
    index.files.emplace_back(files[i].path, *std::move(indexed[i].entry));
  }
  index.built_at = utc_seconds(wall_now());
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
  if (is_current(root, index, files, since)) return index;

  const FileTime begun = FileTime::clock::now();
  index = build(root, files, load_index(root), {.since = since, .ages = is_of_today(index)});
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
  KbIndex index = build(root, governed_files(root), force ? KbIndex() : load_index(root), {});
  if (save) store(root, index, begun);
  return index;
}

void refresh_index(const fs::path& hub) {
  const fs::path root = resolve(hub);
  const FileTime since = indexed_at(root);
  const KbIndex index = load_index(root, std::vector<std::string>());
  if (!is_of_today(index) || !is_current(root, index, governed_files(root), since)) build_index(root);
}

}  // namespace tarnvel::kb_search
