/*
 * Carries out the file operations of the base with POSIX calls and reports failures as `errno`
 * values, or as an empty or false result where the caller needs no reason. Paths go straight to
 * the system, except in deletion, which walks from one open folder to the next. Locks are `flock`
 * locks that live with an open descriptor: taking one hands out the bare number, and the matching
 * unlock call must get it back to end the lock and close it.
 */
#include <dirent.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "tarnvel/base/port/descriptor.h"
#include "tarnvel/base/port/file.h"

namespace tarnvel::port {

namespace {

// Cuts the file type out of `st_mode`: 0100644 becomes 0644. The set-ID and sticky bits stay.
constexpr mode_t PERMISSIONS = 07777;

int fd(std::intptr_t handle) { return static_cast<int>(handle); }

// Only for the result of a call just made, as any later call may change `errno`.
int error_of(int result) { return result < 0 ? errno : 0; }

#ifdef __APPLE__
// The fields have other names here; pointers to them let the rest of the code say `info.*WRITTEN`
// on every system.
constexpr auto WRITTEN = &stat::st_mtimespec, CHANGED = &stat::st_ctimespec;
#else
constexpr auto WRITTEN = &stat::st_mtim, CHANGED = &stat::st_ctim;
#endif

std::chrono::nanoseconds since_1970(const timespec& time) {
  // A date beyond the year 2255 would overflow.
  constexpr time_t FARTHEST = 9'000'000'000;
  // 9'000'000'000 seconds are 9.0e18 nanoseconds, and 64 bits hold about 9.22e18, so there is room
  // for the part below a second.
  return std::chrono::seconds(std::clamp(time.tv_sec, -FARTHEST, FARTHEST)) +
         std::chrono::nanoseconds(time.tv_nsec);
}

FileFacts facts_from(const struct stat& info) {
  using Kind = FileFacts::Kind;
  const Kind other = S_ISDIR(info.st_mode) ? Kind::FOLDER : Kind::OTHER;
  return {S_ISREG(info.st_mode) ? Kind::FILE : other, static_cast<std::uint64_t>(info.st_size),
          since_1970(info.*WRITTEN)};
}

#if defined(__linux__)
constexpr unsigned EXCLUSIVELY = RENAME_NOREPLACE, SWAPPED = RENAME_EXCHANGE;
#elif defined(__APPLE__)
constexpr unsigned EXCLUSIVELY = RENAME_EXCL, SWAPPED = RENAME_SWAP;
#else
// Never reaches a system call: `rename_with` answers ENOTSUP here, which sends `name_new` to its
// other way.
constexpr unsigned EXCLUSIVELY = 0, SWAPPED = 0;
#endif

/// Fails with EINVAL or ENOTSUP where the system or the file system cannot.
int rename_with([[maybe_unused]] unsigned manner, [[maybe_unused]] const fs::path& from,
                [[maybe_unused]] const fs::path& to) {
#if defined(__linux__)
  return error_of(renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), manner));
#elif defined(__APPLE__)
  return error_of(renamex_np(from.c_str(), to.c_str(), manner));
#else
  return ENOTSUP;
#endif
}

// Reads all names before the caller acts on them, so that `remove_entry` does not delete from a
// folder while it is being listed. The stream stays the caller's to close.
std::vector<std::string> names_of(DIR* folder) {
  std::vector<std::string> names;
  while (const dirent* entry = readdir(folder)) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
  }
  return names;
}

// Adds to the rights and takes none away: 0555 becomes 0755. Links are left out because the change
// would reach their target. A failure shows when the caller repeats its step.
void give_owner_rights(int folder, const char* name) {
  struct stat info;
  if (fstatat(folder, name, &info, AT_SYMLINK_NOFOLLOW) == 0 && !S_ISLNK(info.st_mode)) {
    fchmodat(folder, name, (info.st_mode & PERMISSIONS) | S_IRWXU, 0);
  }
}

/// Deletes what `name` is in the open `folder`. Goes from folder to folder through their descriptors, so
/// that nobody can lead it elsewhere by putting a link in the way. Deletes what it can when something stays.
bool remove_entry(int folder, const std::string& name) {
  // Deleting needs rights to the folder around the entry, listing needs them to the entry itself,
  // so both are given before the one repeat. After false, `errno` is that of the last step, and
  // the code below relies on it.
  const auto insist = [&](const auto& step) {
    if (step()) return true;
    if (errno != EACCES && errno != EPERM) return false;
    give_owner_rights(folder, ".");
    give_owner_rights(folder, name.c_str());
    return step();
  };

  // Removes files and links, a link without its target. What somebody else has deleted meanwhile
  // counts as gone.
  if (insist([&] { return unlinkat(folder, name.c_str(), 0) == 0; }) || errno == ENOENT) return true;
  // Systems differ in what they say of a folder.
  if (errno != EISDIR && errno != EPERM) return false;

  DIR* inner = nullptr;
  // A file that may not be deleted can get here with EPERM too; O_DIRECTORY then refuses it. Once
  // `fdopendir` succeeds the stream owns the descriptor, hence the release; otherwise `entered`
  // closes it.
  const bool opened = insist([&] {
    Descriptor entered(openat(folder, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    inner = entered ? fdopendir(entered.get()) : nullptr;
    if (inner) entered.release();
    return inner != nullptr;
  });
  if (!opened) return false;
  // The results can be ignored: whatever stays makes the removal of the folder itself fail below.
  for (const std::string& entry : names_of(inner)) remove_entry(dirfd(inner), entry);
  closedir(inner);
  return insist([&] { return unlinkat(folder, name.c_str(), AT_REMOVEDIR) == 0; }) || errno == ENOENT;
}

/// Closing is not enough while a child that is just being started has the descriptor too.
void unlock(const Descriptor& file) { flock(file.get(), LOCK_UN); }

// A call cut short by a signal counts as a lock held by another, so the caller has just one case
// for trying later.
int lock(int file) { return flock(file, LOCK_EX | LOCK_NB) == 0 ? 0 : errno == EINTR ? EWOULDBLOCK : errno; }

}  // namespace

// Every failure looks like a missing file, also a link that leads nowhere.
FileFacts facts_of(const fs::path& path) {
  struct stat info;
  return stat(path.c_str(), &info) == 0 ? facts_from(info) : FileFacts();
}

// Setting the write time moves this one to the present, so `set_write_time` cannot hide a change
// from it.
std::optional<std::chrono::nanoseconds> change_time(const fs::path& path) {
  struct stat info;
  return stat(path.c_str(), &info) == 0 ? std::optional(since_1970(info.*CHANGED)) : std::nullopt;
}

void set_write_time(const fs::path& path, std::chrono::nanoseconds time) {
  // Rounds down, as the nanoseconds must not be negative: 1.5 seconds before 1970 become -2
  // seconds and 500'000'000 nanoseconds. The time of last reading is left alone.
  const auto seconds = std::chrono::floor<std::chrono::seconds>(time);
  const timespec read_and_written[] = {{0, UTIME_OMIT}, {seconds.count(), (time - seconds).count()}};
  utimensat(AT_FDCWD, path.c_str(), read_and_written, 0);
}

// The kind matters because X_OK on a folder only means that it may be entered.
bool is_runnable(const fs::path& path) {
  return facts_of(path).kind == FileFacts::Kind::FILE && access(path.c_str(), X_OK) == 0;
}

Result<fs::path> real_path(const fs::path& path) {
  const std::unique_ptr<char, decltype(&free)> real(realpath(path.c_str(), nullptr), free);
  if (!real) return {{}, errno};
  return {real.get()};
}

// The target is as the link states it, so it may be relative to the link's folder.
std::optional<fs::path> link_target(const fs::path& path) {
  std::error_code error;
  fs::path target = fs::read_symlink(path, error);
  return error ? std::nullopt : std::optional(std::move(target));
}

std::vector<std::string> names_in(const fs::path& folder) {
  const std::unique_ptr<DIR, int (*)(DIR*)> stream(opendir(folder.c_str()), closedir);
  return stream ? names_of(stream.get()) : std::vector<std::string>();
}

int replace(const fs::path& from, const fs::path& to) { return error_of(::rename(from.c_str(), to.c_str())); }

int name_new(const fs::path& from, const fs::path& to) {
  // Only these two errors mean that the system lacks such a rename; others, such as EEXIST, are
  // the answer.
  const int error = rename_with(EXCLUSIVELY, from, to);
  if (error != EINVAL && error != ENOTSUP) return error;
  // `link` never replaces a name either. For a moment the file has both names, and folders cannot
  // be linked, so for them this fails.
  if (link(from.c_str(), to.c_str()) != 0) return errno;
  unlink(from.c_str());
  return 0;
}

// Has no substitute, since a row of plain renames would not happen at once.
int exchange(const fs::path& one, const fs::path& other) { return rename_with(SWAPPED, one, other); }

bool remove_all(const fs::path& folder, const std::string& name) {
#ifdef __linux__
  // Needs no right to read the folder, only to go through it.
  constexpr int TO_PASS_THROUGH = O_PATH;
#else
  constexpr int TO_PASS_THROUGH = O_RDONLY;
#endif
  const Descriptor opened(open(folder.c_str(), TO_PASS_THROUGH | O_DIRECTORY | O_CLOEXEC));
  // Without the folder there is nothing in it, so that is success.
  return opened ? remove_entry(opened.get(), name) : errno == ENOENT;
}

int remove_file(const fs::path& path) { return error_of(unlink(path.c_str())); }

// Fails with EEXIST when something has the name, so 0 means that the folder is new.
int make_private_folder(const fs::path& folder) { return error_of(mkdir(folder.c_str(), 0700)); }

bool is_of_another_user(const fs::path& path) {
  struct stat entry = {};
  return lstat(path.c_str(), &entry) == 0 && entry.st_uid != 0 && entry.st_uid != geteuid();
}

void close_to_others(const fs::path& folder) { chmod(folder.c_str(), 0700); }

int File::open(const fs::path& path, Purpose purpose) {
  // Closes nothing first, so the object must not hold a file yet. After a failure `handle_` is -1
  // again.
  const auto with = [&](int flags, mode_t mode) {
    handle_ = ::open(path.c_str(), flags | O_CLOEXEC | O_NOCTTY, mode);
    return error_of(fd(handle_));
  };
  switch (purpose) {
    case Purpose::READ:
      // Without O_NONBLOCK a named pipe would keep us waiting for a writer.
      return with(O_RDONLY | O_NONBLOCK, 0);
    // Gives ENOENT when nothing is there and ELOOP when the last part of the path is a link.
    case Purpose::OVERWRITE:
      return with(O_WRONLY | O_TRUNC | O_NOFOLLOW, 0);
    // The system finds the end anew for each write, so writers do not overwrite one another. A
    // umask of 022 makes 0666 into 0644.
    case Purpose::APPEND:
      return with(O_WRONLY | O_CREAT | O_APPEND, 0666);
    case Purpose::CREATE:
      return with(O_WRONLY | O_CREAT | O_EXCL, 0666);
    case Purpose::CREATE_PRIVATE:
      return with(O_WRONLY | O_CREAT | O_EXCL, 0600);
    // Does not truncate, so opening it leaves what a holder wrote in it.
    case Purpose::LOCK:
      return with(O_RDWR | O_CREAT, 0600);
  }
  return EINVAL;
}

int File::create_like(const fs::path& path, const fs::path& model) {
  // Starts out private, so nobody else can open the file before its rights are settled. From here
  // on it exists, and what cannot be copied is no error.
  if (const int error = open(path, Purpose::CREATE_PRIVATE)) return error;
  struct stat old, now;
  if (stat(model.c_str(), &old) != 0 || fstat(fd(handle_), &now) != 0) return 0;
  if (now.st_uid != old.st_uid || now.st_gid != old.st_gid) {
    // Mostly only the administrator may give files away; the second attempt leaves the owner and
    // sets the group alone.
    [[maybe_unused]] const bool kept = fchown(fd(handle_), old.st_uid, old.st_gid) == 0 ||
                                       fchown(fd(handle_), static_cast<uid_t>(-1), old.st_gid) == 0;
  }
  // After the owner, because changing that can clear the set-ID bits.
  fchmod(fd(handle_), old.st_mode & PERMISSIONS);
  return 0;
}

// The handle is forgotten before the result is known. Closing again after EINTR could hit a
// descriptor that another thread has just got.
int File::close() { return handle_ == -1 || ::close(fd(release())) == 0 || errno == EINTR ? 0 : errno; }

Result<FileFacts> File::facts() const {
  struct stat info;
  if (fstat(fd(handle_), &info) != 0) return {{}, errno};
  return {facts_from(info)};
}

// May give less than `size` before the end.
Result<std::size_t> File::read(char* buffer, std::size_t size) const {
  while (true) {
    const ssize_t got = ::read(fd(handle_), buffer, size);
    if (got >= 0) return {static_cast<std::size_t>(got)};
    if (errno != EINTR) return {0, errno};
  }
}

int File::write(std::string_view bytes) const {
  while (!bytes.empty()) {
    const ssize_t written = ::write(fd(handle_), bytes.data(), bytes.size());
    if (written >= 0) {
      // The system may take only a part: of 10 bytes it took 4 of, the last 6 go into the next
      // round.
      bytes.remove_prefix(static_cast<std::size_t>(written));
    } else if (errno != EINTR) {
      return errno;
    }
  }
  return 0;
}

// EINVAL and ENOTSUP say that there is nothing to flush to, as with a pipe.
int File::flush() const { return fsync(fd(handle_)) == 0 || errno == EINVAL || errno == ENOTSUP ? 0 : errno; }

// The lock belongs to this opening of the file, so a second `File` on the same path is kept out
// even within one process.
int File::try_lock() const { return lock(fd(handle_)); }

// The temporary takes over the handle and closes it once the lock is off.
void File::unlock_and_close(std::intptr_t handle) { unlock(Descriptor(fd(handle))); }

Result<std::intptr_t> try_lock_folder(const fs::path& folder) {
  Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!opened) return {-1, errno};
  if (const int error = lock(opened.get())) return {-1, error};
  // The last holder may just have moved the folder away.
  struct stat locked, named;
  if (fstat(opened.get(), &locked) != 0 || stat(folder.c_str(), &named) != 0) return {-1, errno};
  // Device and inode together identify a folder. When they differ, the path has a new folder, and
  // that is the one to lock.
  if (locked.st_dev != named.st_dev || locked.st_ino != named.st_ino) return try_lock_folder(folder);
  // Released so that the lock outlasts this call; `unlock_folder` must get the number back.
  return {opened.release()};
}

void unlock_folder(std::intptr_t lock) { unlock(Descriptor(fd(lock))); }

}  // namespace tarnvel::port
