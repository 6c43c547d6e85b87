#pragma once

#include <condition_variable>
#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

/// Background threads, events, timers, work on all cores.
namespace tarnvel {

/// Starts a detached thread; what escapes from `work` is reported on standard error. The program may end
/// while it runs.
void start_thread(const std::string& name, std::function<void()> work);

/// Calls `work(i)` for every i below `count`, on all cores, and waits. The first exception by index is
/// thrown again. `work` must be safe to run side by side.
void parallel_for(std::size_t count, const std::function<void(std::size_t)>& work);

/// Set by one thread, awaited by others.
class Event {
 public:
  void set();
  void clear();
  bool is_set() const;
  /// True when it is set within `seconds`; a negative number waits without end. On the main thread
  /// Ctrl-C throws `Interrupt`, once `watch_interrupts` was called.
  bool wait(double seconds = -1) const;

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  bool set_ = false;
};

/// From now on Ctrl-C makes an `Event::wait` of the calling (main) thread throw `Interrupt`.
void watch_interrupts();

/// Runs `work` once, on a thread of its own, after `seconds`, unless it is cancelled or destroyed
/// before. Neither waits for work that has begun.
class Timer {
 public:
  Timer(double seconds, std::function<void()> work);
  ~Timer();
  Timer(const Timer&) = delete;
  Timer& operator=(const Timer&) = delete;

  void cancel();

 private:
  std::shared_ptr<Event> cancelled_;
};

}  // namespace tarnvel
