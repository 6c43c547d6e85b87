#pragma once

#include <mutex>
#include <optional>

#include "tarnvel/base/files.h"
#include "tarnvel/base/paths.h"

/// Turns for the writers of a hub. They hold between all threads, processes and users of this machine, die
/// with their holder and leave no file. Readers need none.
namespace tarnvel::locks {

/// For `std::lock_guard`: one holder at a time, who may take it again.
class FolderMutex {
 public:
  explicit FolderMutex(fs::path folder) : folder_(std::move(folder)) {}
  /// `OsError` when another process keeps it for long.
  void lock();
  void unlock();

 private:
  fs::path folder_;
  std::recursive_mutex threads_;
  int depth_ = 0;
  std::optional<FolderLock> processes_;
};
FolderMutex& folder_mutex(const fs::path& folder);

/// Makes reading a card, deciding and writing it one step; it also covers the other files of the card's
/// folder. Every function that changes a card takes it itself: a caller needs it only around a decision of
/// its own, and must read the card after taking it. It is the last lock to be taken: its holder waits for
/// nothing, neither for the hub's lock nor for another card's.
[[nodiscard]] std::unique_lock<FolderMutex> lock_card(const fs::path& card);

}  // namespace tarnvel::locks
