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
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/git_facts.h"
#include "tarnvel/core/identity.h"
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
  const std::optional<Time> built = parse_time(index.built_at);
  return built && Date(std::chrono::floor<std::chrono::days>(to_local(*built))) == today();
}

/// Git's folder keeps which commit was checked out when the index was stored, and which index that was: the
/// index itself may be shared.
fs::path note_file(const fs::path& hub) {
  const fs::path folder = checkout::git_folder(hub);
  return folder.empty() ? folder : folder / ("tarnvel-index-" + sha256_hex(path_text(hub)).substr(0, 12));
}

std::string note_text(FileTime stored, const std::string& head) {
  return std::to_string(static_cast<std::int64_t>(stored.time_since_epoch().count())) + " " + head;
}

bool is_ancestor(const fs::path& hub, const std::string& commit, const std::string& of) {
  constexpr double TIMEOUT = 30;
  const auto answer = identity::_git({"merge-base", "--is-ancestor", commit, of}, hub, TIMEOUT);
  return answer && answer->returncode == 0;
}

/// The stored index, with the commit that was checked out then; "" when nobody knows.
struct Stored {
  KbIndex index;
  std::string head;
};

/// Days since the last commits of files. Git takes seconds for all of them in a large repository, so where it
/// is sure that only commits were added, those of an index of the same day are taken over.
class Ages {
 public:
  /// `has_all`: the older index holds every page.
  Ages(const fs::path& hub, const Stored& old, const std::string& head, bool has_all)
      : adds_(has_all && is_of_today(old.index) && !old.head.empty() &&
              (old.head == head || is_ancestor(hub, old.head, head))) {
    if (head.empty()) return;
    top_ = resolve(git_facts::toplevel_of(hub));
    if (adds_ && head == old.head) return;
    std::optional<git_facts::FileAges> ages = git_facts::ages_now(hub, adds_ ? old.head : "");
    if (!ages && std::exchange(adds_, false)) ages = git_facts::ages_now(hub);
    if (ages) ages_ = std::move(*ages);
  }

  /// `before` is the one in the older index.
  std::optional<int> of(const fs::path& file, std::optional<int> before) const {
    const auto name = top_.empty() ? std::nullopt : below(resolve(file), top_);
    if (!name) return elsewhere(file);
    if (!adds_) before.reset();
    const auto found = ages_.find(*name);
    if (found == ages_.end()) return before ? before : elsewhere(file);
    // A pull may bring commits that are older than ours.
    return before ? std::min(*before, found->second) : found->second;
  }

 private:
  /// Of a page in another repository: that of a linked section, or a submodule.
  std::optional<int> elsewhere(const fs::path& file) const {
    const fs::path top = git_facts::toplevel_of(file);
    if (top.empty() || resolve(top) == top_) return {};
    const std::scoped_lock lock(mutex_);
    const auto [repository, is_new] = others_.try_emplace(top);
    if (is_new) repository->second = git_facts::ages_now(top).value_or(git_facts::FileAges());
    const auto name = below(resolve(file), resolve(top));
    const auto found = name ? repository->second.find(*name) : repository->second.end();
    return found == repository->second.end() ? std::nullopt : std::optional(found->second);
  }

  bool adds_;  // to the ages of the older index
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
  if (old && old->sections.empty()) old = nullptr;  // its text was not stored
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
Stored build(const fs::path& hub, const std::vector<knowledge::KnowledgeFile>& files, Stored old,
             FileTime since = FileTime::min()) {
  const std::string head = git_facts::head_of(hub);
  std::unordered_map<std::string_view, KbFileEntry*> known;
  for (auto& [path, entry] : old.index.files) known.emplace(path, &entry);
  const bool has_all = std::ranges::all_of(
      files, [&](const knowledge::KnowledgeFile& file) { return known.contains(file.path); });
  const Ages ages(hub, old, head, has_all);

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
  return {std::move(index), head};
}

/// Without the text of pages that lie outside the repository: git may be told to share the index, and whoever
/// lists such a page need not be the one who can read it.
std::string storable(const fs::path& hub, const KbIndex& index) {
  const fs::path top = repository::top_folder(hub);
  if (!repository::is_top(top)) return write_index(index);
  std::vector<char> is_foreign(index.files.size());
  parallel_for(is_foreign.size(),
               [&](std::size_t i) { is_foreign[i] = !below(resolve(hub / index.files[i].first), top); });
  if (!contains(is_foreign, 1)) return write_index(index);
  KbIndex stored = index;
  for (std::size_t i = 0; i < is_foreign.size(); ++i) {
    if (is_foreign[i]) stored.files[i].second.sections.clear();
  }
  return write_index(stored);
}

void add_missing_text(const fs::path& hub, KbIndex& index) {
  parallel_for(index.files.size(), [&](std::size_t i) {
    auto& [path, entry] = index.files[i];
    if (!entry.sections.empty()) return;
    try {
      entry.sections = split_sections(decode_lossy(read_bytes(hub / path)));
    } catch (const OsError&) {
      // It has gone meanwhile.
    }
  });
}

/// Stores the index when the hub has a place for it inside its repository.
void store(const fs::path& hub, const Stored& made, FileTime begun) {
  if (!is_dir(hub / "docs") || !repository::stays_inside(hub, hub / "docs")) return;
  write_own(index_path(hub), storable(hub, made.index), Flush::NO);
  set_write_time(index_path(hub), begun - CLOCK_GRAIN);
  const fs::path note = note_file(hub);
  if (note.empty()) return;
  try {
    write_own(note, note_text(indexed_at(hub), made.head), Flush::NO);
  } catch (const OsError&) {
    // An agent's sandbox may protect git's folder. The next search asks git for all ages again.
  }
}

/// `time` is when the index was stored.
std::string stored_head(const fs::path& hub, FileTime time) {
  const fs::path file = note_file(hub);
  if (!is_file(file)) return "";
  const std::string note = read_bytes(file), start = note_text(time, "");
  return note.starts_with(start) ? note.substr(start.size()) : "";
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
  const std::string head = stored_head(root, since);
  if (is_current(root, index, files, since) && head == git_facts::head_of(root)) {
    add_missing_text(root, index);
    return index;
  }

  const FileTime begun = FileTime::clock::now();
  Stored made = build(root, files, {load_index(root), head}, since);
  try {
    store(root, made, begun);
  } catch (const OsError& e) {
    swallowed("the knowledge index was not stored", e);
  }
  return std::move(made.index);
}

KbIndex build_index(const fs::path& hub, bool force, bool save) {
  const fs::path root = resolve(hub);
  const FileTime begun = FileTime::clock::now();
  Stored old;
  if (!force) old = {load_index(root), stored_head(root, indexed_at(root))};
  Stored made = build(root, governed_files(root), std::move(old));
  if (save) store(root, made, begun);
  return std::move(made.index);
}

void refresh_index(const fs::path& hub) {
  const fs::path root = resolve(hub);
  const FileTime since = indexed_at(root);
  const KbIndex index = load_index(root, std::vector<std::string>());
  if (!is_of_today(index) || stored_head(root, since) != git_facts::head_of(root) ||
      !is_current(root, index, governed_files(root), since))
    build_index(root);
}

}  // namespace tarnvel::kb_search
