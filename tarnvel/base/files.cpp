#include "tarnvel/base/files.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <map>
#include <mutex>
#include <thread>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/port/file.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

using Kind = port::FileFacts::Kind;
using Purpose = port::File::Purpose;

/// Temporary files are called `.<file>.<process id>-<number>` and this.
constexpr std::string_view TEMPORARY = ".tarnvel-tmp";

std::string temporary_name(const fs::path& target, int number) {
  constexpr std::size_t LONGEST_NAME = 50;  // characters, of four bytes at most
  return "." + std::string(first(target.filename().string(), LONGEST_NAME)) + "." +
         std::to_string(own_pid()) + "-" + std::to_string(number) + std::string(TEMPORARY);
}

/// Deletes those of `names` that are temporary files whose writer has ended.
void remove_orphans(const fs::path& folder, const std::vector<std::string>& names) {
  for (std::string_view name : names) {
    if (!name.starts_with('.') || !name.ends_with(TEMPORARY)) continue;
    const fs::path file = folder / name;
    name.remove_suffix(TEMPORARY.size());
    name.remove_prefix(name.rfind('.') + 1);
    const auto writer = parse_int(name.substr(0, name.find('-')));
    if (writer && *writer != own_pid() && !pid_is_from(*writer, file)) remove_tree(file);
  }
}

/// `remove_leftovers` before a write. A large folder is left in peace for a second: listing it for each of
/// its files would take quadratic time.
void tidy_beside(const fs::path& target) {
  using Clock = std::chrono::steady_clock;
  constexpr std::size_t LARGE = 200;
  struct Rests {
    std::mutex mutex;
    std::map<fs::path, Clock::time_point> until;
  };
  // Never destroyed: threads may write until the very end.
  static Rests& rests = *new Rests;

  const fs::path folder = target.has_parent_path() ? target.parent_path() : ".";
  {
    std::lock_guard lock(rests.mutex);
    const auto known = rests.until.find(folder);
    if (known != rests.until.end() && Clock::now() < known->second) return;
  }
  const std::vector<std::string> names = list_names(folder);
  remove_orphans(folder, names);
  std::lock_guard lock(rests.mutex);
  if (names.size() > LARGE) rests.until[folder] = Clock::now() + std::chrono::seconds(1);
}

/// A new file beside the one it is to replace; deleted unless it was moved there.
class TemporaryFile {
 public:
  /// Those of a new file, of the target, or the owner's alone. A SECRET one lies in a folder of its own and
  /// is called ".git", the one name that git never lists.
  enum class Rights { USUAL, KEPT, SECRET };

  TemporaryFile(const fs::path& target, Rights rights) {
    // A name of that process id may be in use on another thread.
    constexpr int MOST_TRIES = 1000;
    tidy_beside(target);
    for (int n = 0; n < MOST_TRIES; ++n) {
      path_ = target.parent_path() / temporary_name(target, n);
      error_ = create(target, rights);
      if (error_ != EEXIST) break;
    }
    there_ = error_ == 0;
  }
  ~TemporaryFile() {
    file_.close();
    if (there_) port::remove_file(path_);
    if (!folder_.empty()) remove_tree(folder_);
  }
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;

  /// What went wrong so far; 0: nothing.
  int error() const { return error_; }

  /// Fills the file and gives it the target's name; what has it already is replaced or, with `fresh`, an
  /// error. Nobody ever sees a part of it under that name. Does nothing after an error.
  void move_to(const fs::path& target, std::string_view bytes, Flush flush, bool fresh = false) {
    if (error_ == 0) error_ = file_.write(bytes);
    if (error_ == 0 && flush == Flush::YES) error_ = file_.flush();
    // Some file systems tell only now that the disk is full.
    if (error_ == 0) error_ = file_.close();
    if (error_ == 0) error_ = fresh ? port::name_new(path_, target) : port::replace(path_, target);
    if (error_ == 0) there_ = false;
  }

 private:
  int create(const fs::path& target, Rights rights) {
    if (rights == Rights::USUAL) return file_.open(path_, Purpose::CREATE);
    if (rights == Rights::KEPT) return file_.create_like(path_, target);
    if (const int error = port::make_private_folder(path_)) return error;
    folder_ = path_;
    path_ /= ".git";
    return file_.open(path_, Purpose::CREATE_PRIVATE);
  }

  fs::path path_, folder_;
  port::File file_;
  int error_ = 0;
  bool there_ = false;  // under its own name
};

using Rights = TemporaryFile::Rights;

/// `TemporaryFile::move_to`, with a new file when another process has deleted the first one: one that cannot
/// see ours, as in an agent's sandbox, takes it for an orphan. Returns what went wrong; 0: nothing.
int put(const fs::path& target, std::string_view bytes, Rights rights, Flush flush, bool fresh = false) {
  constexpr int MOST_TRIES = 10;
  const bool is_new = flush == Flush::YES && port::facts_of(target).kind == Kind::NOTHING;
  int error = 0;
  for (int i = 0; i < MOST_TRIES; ++i) {
    TemporaryFile temporary(target, rights);
    temporary.move_to(target, bytes, flush, fresh);
    error = temporary.error();
    if (error != ENOENT) break;
  }
  // The bytes are on the disk, and a new name lies in the folder. Not every system opens one.
  const fs::path folder = target.has_parent_path() ? target.parent_path() : ".";
  if (port::File names; error == 0 && is_new && !names.open(folder, Purpose::READ)) names.flush();
  return error;
}

void check(int error, const fs::path& path) {
  if (error != 0) throw_os_error(error, path.string());
}

void write_in_place(const fs::path& path, std::string_view bytes, Purpose purpose = Purpose::OVERWRITE) {
  port::File file;
  check(file.open(path, purpose), path);
  check(file.write(bytes), path);
  check(file.flush(), path);
}

/// The file may be written, but none can take its place: a closed folder, or a file that is itself mounted.
bool refuses_replacement(int error) {
  return error == EACCES || error == EPERM || error == EROFS || error == EBUSY;
}

/// Follows no link: whoever can put one there would choose what is written to.
void replace_file(const fs::path& target, std::string_view bytes, Flush flush) {
  const Kind old = port::facts_of(target).kind;
  const bool replaces = old != Kind::NOTHING;
  if (replaces && old != Kind::FILE) return write_in_place(target, bytes);

  const int error = put(target, bytes, replaces ? Rights::KEPT : Rights::USUAL, flush);
  if (replaces && refuses_replacement(error)) return write_in_place(target, bytes);
  check(error, target);
}

/// Repeats `try_lock`, which returns the error, while another has the lock.
void take_turn(const fs::path& path, double wait_seconds, const auto& try_lock) {
  using Clock = std::chrono::steady_clock;
  // Whoever pauses long is overtaken by everybody who comes later.
  constexpr auto SHORTEST = std::chrono::microseconds(250), LONGEST = std::chrono::microseconds(4000);

  const auto end = Clock::now() + std::chrono::duration<double>(wait_seconds);
  for (auto pause = SHORTEST;; pause = std::min(pause * 2, LONGEST)) {
    if (const int error = try_lock(); error != EWOULDBLOCK) return check(error, path);
    if (Clock::now() >= end) throw OsError("in use by another process: " + path.string(), EWOULDBLOCK);
    std::this_thread::sleep_for(pause);
  }
}

}  // namespace

std::string read_bytes(const fs::path& path) {
  port::File file;
  check(file.open(path, Purpose::READ), path);
  const auto [facts, unknown] = file.facts();
  check(unknown, path);
  if (facts.kind == Kind::FOLDER) throw_os_error(EISDIR, path.string());
  if (facts.kind != Kind::FILE) throw OsError("not a regular file: " + path.string(), EINVAL);

  // Nothing that people write is as long; a file that is would take all memory.
  constexpr std::uint64_t LONGEST = 1 << 30;
  if (facts.size > LONGEST) throw_os_error(EFBIG, path.string());

  // One byte more than expected: a read that does not fill it has met the end. Files of the system itself
  // claim to be empty.
  constexpr std::size_t MORE = 65536;
  const auto expected = static_cast<std::size_t>(facts.size);
  std::string bytes(expected + 1, '\0');
  std::size_t size = 0;
  while (true) {
    const auto [got, error] = file.read(bytes.data() + size, bytes.size() - size);
    check(error, path);
    size += got;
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

void write_text(const fs::path& path, std::string_view bytes, Flush flush) {
  replace_file(resolve(path), bytes, flush);
}

void write_own(const fs::path& path, std::string_view bytes, Flush flush) {
  if (is_link(path)) check(port::remove_file(path), path);
  replace_file(path, bytes, flush);
}

bool write_if_changed(const fs::path& path, std::string_view text) {
  if (is_file(path) && fold_crlf(read_bytes(path)) == fold_crlf(std::string(text))) return false;
  make_folders(path.parent_path());
  write_text(path, text, Flush::NO);
  return true;
}

void create_new(const fs::path& path, std::string_view bytes) {
  check(put(path, bytes, Rights::USUAL, Flush::YES, true), path);
}

fs::path create_free(const fs::path& folder, const fs::path& name, std::string_view bytes, int number) {
  while (true) {
    const std::string mark = number == 1 ? "" : "-" + std::to_string(number);
    const fs::path file = folder / (name.stem().string() + mark + name.extension().string());
    try {
      create_new(file, bytes);
      return file;
    } catch (const FileExists&) {
      ++number;
    }
  }
}

void append_line(const fs::path& path, std::string_view line) {
  write_in_place(path, std::string(line) + '\n', Purpose::APPEND);
}

void make_folders(const fs::path& folder) {
  if (folder.empty()) return;
  std::error_code error;
  fs::create_directories(folder, error);
  if (error) throw_os_error(error.value(), folder.string());
}

void remove_leftovers(const fs::path& folder) { remove_orphans(folder, list_names(folder)); }

std::optional<fs::file_time_type> change_time(const fs::path& path) {
  const std::optional<std::chrono::nanoseconds> time = port::change_time(path);
  if (!time) return std::nullopt;
  return std::chrono::file_clock::from_sys(std::chrono::sys_time<std::chrono::nanoseconds>(*time));
}

std::vector<std::string> list_names(const fs::path& folder) {
  std::vector<std::string> names = port::names_in(folder);
  std::sort(names.begin(), names.end());
  return names;
}

void private_folder(const fs::path& folder) {
  make_folders(folder.parent_path());
  const int error = port::make_private_folder(folder);
  if (error == 0) return;
  if (!is_dir(folder)) throw_os_error(error, folder.string());
  port::close_to_others(folder);
}

void write_private(const fs::path& path, std::string_view bytes) {
  const fs::path target = resolve(path);
  check(put(target, bytes, Rights::SECRET, Flush::YES), target);
}

bool remove_file(const fs::path& path) {
  std::error_code error;
  const bool existed = fs::remove(path, error);
  if (error) throw_os_error(error.default_error_condition().value(), path.string());
  return existed;
}

bool remove_tree(const fs::path& path) {
  const fs::path entry = path_text(path);
  const fs::path parent = entry.has_parent_path() ? entry.parent_path() : ".";
  if (!entry.has_filename() || entry.filename() == "." || entry.filename() == "..") return false;
  return port::remove_all(parent, entry.filename().string());
}

FileLock::FileLock(const fs::path& path, double wait_seconds) {
  port::File file;
  check(file.open(path, Purpose::LOCK), path);
  take_turn(path, wait_seconds, [&] { return file.try_lock(); });
  handle_ = file.release();
}

FileLock::~FileLock() { port::File::unlock_and_close(handle_); }

FolderLock::FolderLock(const fs::path& folder, double wait_seconds) {
  take_turn(folder, wait_seconds, [&] {
    const auto [lock, error] = port::try_lock_folder(folder);
    handle_ = lock;
    return error;
  });
}

FolderLock::~FolderLock() { port::unlock_folder(handle_); }

}  // namespace tarnvel
