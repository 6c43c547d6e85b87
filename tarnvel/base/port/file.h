#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// The system's own calls, the same on every system, for the modules of the base alone: they decide, and
/// these only do. Here for files. An `int` is 0 or, on every system, an `errno` value.
namespace tarnvel::port {

namespace fs = std::filesystem;

template <typename T>
struct Result {
  T value = {};
  int error = 0;
};

struct FileFacts {
  enum class Kind { NOTHING, FILE, FOLDER, OTHER };
  Kind kind = Kind::NOTHING;
  std::uint64_t size = 0;
  std::chrono::nanoseconds written = {};  // since 1970
};

/// Links followed.
FileFacts facts_of(const fs::path& path);
/// Of its content or its name, since 1970.
std::optional<std::chrono::nanoseconds> change_time(const fs::path& path);
void set_write_time(const fs::path& path, std::chrono::nanoseconds time);
/// Whether the system would start it.
bool is_runnable(const fs::path& path);
/// Neither ours nor the administrator's; of a link itself.
bool is_of_another_user(const fs::path& path);
/// Absolute, links followed, of what exists.
Result<fs::path> real_path(const fs::path& path);
/// Nothing when it is no link.
std::optional<fs::path> link_target(const fs::path& path);
/// In no order; empty when it cannot be listed.
std::vector<std::string> names_in(const fs::path& folder);

/// Gives a file or a folder the name `to`, at once. What has that name is replaced; for `name_new` it is
/// EEXIST.
int replace(const fs::path& from, const fs::path& to);
int name_new(const fs::path& from, const fs::path& to);
/// Gives each the other's name, at once. ENOTSUP or EINVAL where the system or the disk cannot.
int exchange(const fs::path& one, const fs::path& other);
/// Deletes what `name` is in `folder`, with all below it but never through a link, and takes the rights to do
/// so where it can. Deletes what it can when something stays. True when it is gone.
bool remove_all(const fs::path& folder, const std::string& name);
/// A file or a link.
int remove_file(const fs::path& path);

/// A new folder for its owner alone.
int make_private_folder(const fs::path& folder);
void close_to_others(const fs::path& folder);

/// An open file that no child inherits, closed with the object. It keeps nobody else from the file.
class File {
 public:
  enum class Purpose {
    READ,
    OVERWRITE,  // what exists
    APPEND,
    CREATE,          // what does not exist
    CREATE_PRIVATE,  // the same, for its owner alone
    LOCK,
  };

  File() = default;
  ~File() { close(); }
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  int open(const fs::path& path, Purpose purpose);
  /// As CREATE, with the rights and, as far as we may, the owner of `model`.
  int create_like(const fs::path& path, const fs::path& model);
  int close();
  std::intptr_t release() { return std::exchange(handle_, -1); }

  Result<FileFacts> facts() const;
  /// 0 at the end.
  Result<std::size_t> read(char* buffer, std::size_t size) const;
  /// All of it.
  int write(std::string_view bytes) const;
  /// To the disk, where the file system can.
  int flush() const;

  /// EWOULDBLOCK while another has the lock.
  int try_lock() const;
  /// Of a locked file that was released.
  static void unlock_and_close(std::intptr_t handle);

 private:
  std::intptr_t handle_ = -1;
};

/// The lock of the folder that has this path when the call ends; EWOULDBLOCK while another process has it.
Result<std::intptr_t> try_lock_folder(const fs::path& folder);
/// On the thread that took it.
void unlock_folder(std::intptr_t lock);

}  // namespace tarnvel::port
