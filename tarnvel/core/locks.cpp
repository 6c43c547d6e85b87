#include "tarnvel/core/locks.h"

#include <map>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"

namespace tarnvel::locks {

void FolderMutex::lock() {
  constexpr double LONGEST_WAIT = 30;  // seconds
  std::unique_lock thread(threads_);
  if (depth_ == 0) {
    try {
      processes_.emplace(folder_, LONGEST_WAIT);
    } catch (const FileMissing&) {
      // The caller will find out when it reads, and name the file it meant.
    } catch (const OsError& error) {
      if (error.code() == static_cast<int>(std::errc::operation_would_block)) {
        throw OsError("another process is changing this hub — try again", error.code());
      }
      swallowed("The hub is not locked against other processes", error);
    }
  }
  ++depth_;
  thread.release();
}

void FolderMutex::unlock() {
  if (--depth_ == 0) processes_.reset();
  threads_.unlock();
}

FolderMutex& folder_mutex(const fs::path& folder) {
  static std::mutex guard;
  static std::map<fs::path, FolderMutex> mutexes;
  const fs::path real = resolve(folder);
  const std::lock_guard lock(guard);
  return mutexes.try_emplace(real, real).first->second;
}

std::unique_lock<FolderMutex> lock_card(const fs::path& card) {
  // Not the file itself: every write puts another one in its place.
  return std::unique_lock(folder_mutex(resolve(card).parent_path()));
}

}  // namespace tarnvel::locks
