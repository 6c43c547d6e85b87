#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"

/// Whole files, private files, locks. Failures are `OsError`s unless a line says otherwise.
namespace tarnvel {

/// The bytes as they are. A folder, a special file and one above 1 GiB are `OsError`s.
std::string read_bytes(const fs::path& path);

struct ReadOptions {
  /// Bad UTF-8 becomes U+FFFD instead of a `DecodeError`.
  bool lossy = false;
  /// Leave CR LF and CR as they are instead of folding them to LF.
  bool keep_cr = false;
};
std::string read_text(const fs::path& path, ReadOptions options = {});

/// Whether the bytes are on the disk before they get the file's name, and a new file's name when the call
/// returns, so that a power cut too leaves the old content or the new one. What can be generated again need
/// not wait for that.
enum class Flush { YES, NO };

/// Replaces the file by `bytes` at once: whoever reads it, and whenever the process ends, finds the old
/// content or the new one, whole. Keeps the file's mode and writes through links. Where no temporary
/// file can be made beside it, it is written in place.
void write_text(const fs::path& path, std::string_view bytes, Flush flush = Flush::YES);
/// The same for a file that is ours alone, in a folder that may come from a stranger: a link in its place is
/// replaced, never followed.
void write_own(const fs::path& path, std::string_view bytes, Flush flush = Flush::YES);
/// Writes, folders included, only when the file is missing or its text differs (CR LF read as LF).
/// For generated files: it does not flush. True when it wrote.
bool write_if_changed(const fs::path& path, std::string_view text);
/// `FileExists` when anything has that name already.
void create_new(const fs::path& path, std::string_view bytes);
/// Makes a file under the first name that is free: `a.png`, `a-2.png`, `a-3.png`; with a higher `number` from
/// that one on. Its path.
fs::path create_free(const fs::path& folder, const fs::path& name, std::string_view bytes, int number = 1);
/// Adds `line` and an LF in one write, and flushes them.
void append_line(const fs::path& path, std::string_view line);
/// With all missing parents.
void make_folders(const fs::path& folder);

/// Deletes the temporary files that killed processes have left in the folder, as every write there does.
/// Never throws.
void remove_leftovers(const fs::path& folder);

/// When the file was last written or put in its place. Unlike its date, no program can set that. Follows
/// links; nothing when there is no such file.
std::optional<fs::file_time_type> change_time(const fs::path& path);

/// Names in the folder, sorted by bytes; empty when it cannot be listed.
std::vector<std::string> list_names(const fs::path& folder);

/// Makes the folder, readable by its owner only.
void private_folder(const fs::path& folder);
/// As `write_text`, but only the owner can read the file, from its first byte on, and git never sees its
/// temporary file.
void write_private(const fs::path& path, std::string_view bytes);

/// False when there was none.
bool remove_file(const fs::path& path);
/// Deletes a file or a whole tree without following links; a refused step is tried again after giving
/// the owner the right to do it. True when nothing is left at `path`. Never throws.
bool remove_tree(const fs::path& path);

/// A lock between processes, on a file of its own, held until destroyed (or until the process ends).
class FileLock {
 public:
  /// `OsError` when it stays taken for `wait_seconds`.
  FileLock(const fs::path& path, double wait_seconds);
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

 private:
  std::intptr_t handle_;
};

/// A lock between the processes of all users who can read a folder, under whatever path they know it. It
/// leaves no file and hinders nobody who does not ask for it. Held until the thread that made it destroys it,
/// or the process ends. Threads of one process must take turns by other means.
class FolderLock {
 public:
  /// `FileMissing` without the folder; `OsError` with the code of `std::errc::operation_would_block` when it
  /// stays taken for `wait_seconds`.
  FolderLock(const fs::path& folder, double wait_seconds);
  ~FolderLock();
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

 private:
  std::intptr_t handle_;
};

}  // namespace tarnvel
