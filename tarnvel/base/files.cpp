#include "tarnvel/base/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <memory>
#include <thread>

#include "tarnvel/base/descriptor.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

constexpr mode_t PERMISSIONS = 07777;

/// Returns 0, or the error.
int write_all(const Descriptor& file, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = write(file.get(), bytes.data(), bytes.size());
    if (written >= 0) {
      bytes.remove_prefix(static_cast<std::size_t>(written));
    } else if (errno != EINTR) {
      return errno;
    }
  }
  return 0;
}

/// A new file beside the one it is to replace; deleted unless it was moved there.
class TemporaryFile {
 public:
  TemporaryFile(const fs::path& target, std::string_view prefix, mode_t mode) {
    // A name of that process id may be left of a killed process, or in use on another thread.
    constexpr int MOST_TRIES = 1000;
    constexpr std::size_t LONGEST_NAME = 200;
    const std::string stem = std::string(prefix) + target.filename().string().substr(0, LONGEST_NAME) + "." +
                             std::to_string(getpid());
    for (int n = 0; n < MOST_TRIES; ++n) {
      path_ = target.parent_path() / (stem + (n == 0 ? "" : "-" + std::to_string(n)) + ".tmp");
      file_ = Descriptor(open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
      error_ = file_ ? 0 : errno;
      if (error_ != EEXIST) break;
    }
    there_ = error_ == 0;
  }
  ~TemporaryFile() {
    if (there_) unlink(path_.c_str());
  }
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;

  /// What went wrong so far; 0: nothing.
  int error() const { return error_; }
  const Descriptor& file() const { return file_; }

  /// Fills the file and gives it the target's name; what has it already is replaced or, with `fresh`, an
  /// error. Nobody ever sees a part of it under that name. Does nothing after an error.
  void move_to(const fs::path& target, std::string_view bytes, bool fresh = false) {
    if (error_ == 0) error_ = write_all(file_, bytes);
    // Some file systems tell only now that the disk is full.
    if (error_ == 0 && close(file_.release()) != 0 && errno != EINTR) error_ = errno;
    if (error_ == 0) error_ = fresh ? name_new(target) : replace(target);
    if (error_ == 0) there_ = false;
  }

 private:
  int replace(const fs::path& target) const { return rename(path_.c_str(), target.c_str()) == 0 ? 0 : errno; }

  int name_new(const fs::path& target) const {
    if (renameat2(AT_FDCWD, path_.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0) return 0;
    // Network file systems know no such renaming.
    if (errno != EINVAL || link(path_.c_str(), target.c_str()) != 0) return errno;
    unlink(path_.c_str());
    return 0;
  }

  fs::path path_;
  Descriptor file_;
  int error_ = 0;
  bool there_ = false;  // under its own name
};

/// Mode and, as far as we may, owner and group of the file that is replaced.
void copy_rights(const struct stat& old, const Descriptor& file) {
  struct stat now;
  if (fstat(file.get(), &now) != 0) return;
  if (now.st_uid != old.st_uid || now.st_gid != old.st_gid) {
    [[maybe_unused]] const bool kept = fchown(file.get(), old.st_uid, old.st_gid) == 0 ||
                                       fchown(file.get(), static_cast<uid_t>(-1), old.st_gid) == 0;
  }
  fchmod(file.get(), old.st_mode & PERMISSIONS);
}

void write_in_place(const fs::path& path, std::string_view bytes) {
  const Descriptor file(open(path.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC | O_NOCTTY));
  const int error = file ? write_all(file, bytes) : errno;
  if (error != 0) throw_os_error(error, path.string());
}

/// The file may be written, but none can take its place: a closed folder, or a file that is itself mounted.
bool refuses_replacement(int error) {
  return error == EACCES || error == EPERM || error == EROFS || error == EBUSY;
}

std::vector<std::string> names_in(DIR* folder) {
  std::vector<std::string> names;
  while (const dirent* entry = readdir(folder)) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
  }
  return names;
}

void give_owner_rights(int folder, const char* name) {
  struct stat info;
  if (fstatat(folder, name, &info, AT_SYMLINK_NOFOLLOW) == 0 && !S_ISLNK(info.st_mode)) {
    fchmodat(folder, name, (info.st_mode & PERMISSIONS) | S_IRWXU, 0);
  }
}

/// Deletes what `name` is in the open `folder`. Goes from folder to folder through their descriptors, so
/// that nobody can lead it elsewhere by putting a link in the way. Deletes what it can when something stays.
bool remove_entry(int folder, const std::string& name) {
  const auto insist = [&](const auto& step) {
    if (step()) return true;
    if (errno != EACCES && errno != EPERM) return false;
    give_owner_rights(folder, ".");
    give_owner_rights(folder, name.c_str());
    return step();
  };

  if (insist([&] { return unlinkat(folder, name.c_str(), 0) == 0; }) || errno == ENOENT) return true;
  if (errno != EISDIR) return false;

  DIR* inner = nullptr;
  const bool opened = insist([&] {
    Descriptor fd(openat(folder, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    inner = fd ? fdopendir(fd.get()) : nullptr;
    if (inner) fd.release();
    return inner != nullptr;
  });
  if (!opened) return false;
  for (const std::string& entry : names_in(inner)) remove_entry(dirfd(inner), entry);
  closedir(inner);
  return insist([&] { return unlinkat(folder, name.c_str(), AT_REMOVEDIR) == 0; }) || errno == ENOENT;
}

}  // namespace

std::string read_bytes(const fs::path& path) {
  // Without O_NONBLOCK a named pipe would keep us waiting for a writer.
  const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
  struct stat info;
  if (!file || fstat(file.get(), &info) != 0) throw_os_error(errno, path.string());
  if (S_ISDIR(info.st_mode)) throw_os_error(EISDIR, path.string());
  if (!S_ISREG(info.st_mode)) throw OsError("not a regular file: " + path.string(), EINVAL);

  // Nothing that people write is as long; a file that is would take all memory.
  constexpr off_t LONGEST = 1 << 30;
  if (info.st_size > LONGEST) throw_os_error(EFBIG, path.string());

  // One byte more than expected: a read that does not fill it has met the end. Files of the system itself
  // claim to be empty.
  constexpr std::size_t MORE = 65536;
  const auto expected = static_cast<std::size_t>(info.st_size);
  std::string bytes(expected + 1, '\0');
  std::size_t size = 0;
  while (true) {
    const ssize_t got = read(file.get(), bytes.data() + size, bytes.size() - size);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) throw_os_error(errno, path.string());
    size += static_cast<std::size_t>(got);
    if (got == 0 || size == expected) break;
    if (size == bytes.size()) bytes.resize(size + MORE);
  }
  bytes.resize(size);
  return bytes;
}

std::string read_text(const fs::path& path, ReadOptions options) {
  std::string text = read_bytes(path);
  if (options.lossy) {
    text = decode_lossy(std::move(text));
  } else if (!valid_utf8(text)) {
    throw DecodeError("not UTF-8: " + path.string());
  }
  return options.keep_cr ? text : fold_newlines(std::move(text));
}

void write_text(const fs::path& path, std::string_view bytes) {
  const fs::path target = resolve(path);
  struct stat old;
  const bool replaces = stat(target.c_str(), &old) == 0;
  if (replaces && !S_ISREG(old.st_mode)) return write_in_place(target, bytes);

  TemporaryFile temporary(target, ".", replaces ? 0600 : 0666);
  if (replaces && temporary.error() == 0) copy_rights(old, temporary.file());
  temporary.move_to(target, bytes);
  if (replaces && refuses_replacement(temporary.error())) return write_in_place(target, bytes);
  if (temporary.error() != 0) throw_os_error(temporary.error(), target.string());
}

void write_own(const fs::path& path, std::string_view bytes) {
  std::error_code ignored;
  if (fs::is_symlink(path, ignored) && unlink(path.c_str()) != 0) throw_os_error(errno, path.string());
  write_text(path, bytes);
}

bool write_if_changed(const fs::path& path, std::string_view text) {
  if (is_file(path) && fold_crlf(read_bytes(path)) == fold_crlf(std::string(text))) return false;
  make_folders(path.parent_path());
  write_text(path, text);
  return true;
}

void create_new(const fs::path& path, std::string_view bytes) {
  TemporaryFile temporary(path, ".", 0666);
  temporary.move_to(path, bytes, true);
  if (temporary.error() != 0) throw_os_error(temporary.error(), path.string());
}

void append_line(const fs::path& path, std::string_view line) {
  std::string bytes(line);
  bytes += '\n';
  const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOCTTY, 0666));
  const int error = file ? write_all(file, bytes) : errno;
  if (error != 0) throw_os_error(error, path.string());
}

void make_folders(const fs::path& folder) {
  if (folder.empty()) return;
  std::error_code error;
  fs::create_directories(folder, error);
  if (error) throw_os_error(error.value(), folder.string());
}

std::vector<std::string> list_names(const fs::path& folder) {
  const std::unique_ptr<DIR, int (*)(DIR*)> stream(opendir(folder.c_str()), closedir);
  if (!stream) return {};
  std::vector<std::string> names = names_in(stream.get());
  std::sort(names.begin(), names.end());
  return names;
}

void private_folder(const fs::path& folder) {
  make_folders(folder.parent_path());
  if (mkdir(folder.c_str(), 0700) == 0) return;
  const int error = errno;
  if (!is_dir(folder)) throw_os_error(error, folder.string());
  chmod(folder.c_str(), 0700);
}

void write_private(const fs::path& path, std::string_view bytes) {
  const fs::path target = resolve(path);
  TemporaryFile temporary(target, "", 0600);
  temporary.move_to(target, bytes);
  if (temporary.error() != 0) throw_os_error(temporary.error(), target.string());
}

bool remove_tree(const fs::path& path) {
  const fs::path entry = path_text(path);
  const fs::path parent = entry.has_parent_path() ? entry.parent_path() : ".";
  if (!entry.has_filename() || entry.filename() == "." || entry.filename() == "..") return false;
  const Descriptor folder(open(parent.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  return folder ? remove_entry(folder.get(), entry.filename().string()) : errno == ENOENT;
}

FileLock::FileLock(const fs::path& path, double wait_seconds) {
  using Clock = std::chrono::steady_clock;
  constexpr auto SHORTEST = std::chrono::milliseconds(1), LONGEST = std::chrono::milliseconds(50);

  Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  if (!file) throw_os_error(errno, path.string());
  const auto end = Clock::now() + std::chrono::duration<double>(wait_seconds);
  for (auto pause = SHORTEST; flock(file.get(), LOCK_EX | LOCK_NB) != 0;
       pause = std::min(pause * 2, LONGEST)) {
    if (errno != EWOULDBLOCK && errno != EINTR) throw_os_error(errno, path.string());
    if (Clock::now() >= end) throw OsError("in use by another process: " + path.string(), EWOULDBLOCK);
    std::this_thread::sleep_for(pause);
  }
  handle_ = file.release();
}

FileLock::~FileLock() { close(static_cast<int>(handle_)); }

}  // namespace tarnvel
