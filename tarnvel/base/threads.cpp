#include "tarnvel/base/threads.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <exception>
#include <iostream>
#include <limits>
#include <system_error>
#include <thread>
#include <vector>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/port/process.h"

namespace tarnvel {

namespace {

void run_reporting(const std::string& name, const std::function<void()>& work) {
  try {
    work();
  } catch (const std::exception& error) {
    swallowed(name, error);
  } catch (const ExitRequest& request) {
    if (!request.text.empty()) std::cerr << name + ": " + request.text + "\n";
  } catch (const Interrupt&) {
  }
}

// Ctrl-C, noted by the signal handler until the main thread asks.
std::atomic<bool> interrupted = false;
static_assert(std::atomic<bool>::is_always_lock_free);
std::atomic<std::thread::id> watching_thread;

void note_interrupt() {
  // Nobody took the last one: the main thread is busy, and the person means it.
  if (interrupted.exchange(true)) port::exit_now(130);
}

}  // namespace

void start_thread(const std::string& name, std::function<void()> work) {
  try {
    std::thread([name, work = std::move(work)] {
      port::name_thread(name);
      run_reporting(name, work);
    }).detach();
  } catch (const std::system_error& error) {
    throw OsError("cannot start a thread: " + error.code().message(), error.code().value());
  }
}

void parallel_for(std::size_t count, const std::function<void(std::size_t)>& work) {
  // Work that itself calls us runs on the threads that are there.
  thread_local bool inside = false;
  static const std::size_t cores = std::max(1u, std::thread::hardware_concurrency());
  const std::size_t workers = inside ? 1 : std::min(cores, count);
  if (workers <= 1) {
    for (std::size_t i = 0; i < count; ++i) work(i);
    return;
  }

  // Pieces are small enough to even out slow ones, and given out in order: what failed first by index is
  // known once everything before it is done.
  const std::size_t piece = std::max<std::size_t>(1, count / (workers * 16));
  std::atomic<std::size_t> next = 0;
  std::atomic<std::size_t> failed = std::numeric_limits<std::size_t>::max();
  std::mutex failure_mutex;
  std::exception_ptr failure;

  const auto take_pieces = [&] {
    inside = true;
    while (true) {
      const std::size_t start = next.fetch_add(piece);
      const std::size_t end = std::min(count, start + piece);
      for (std::size_t i = start; i < end; ++i) {
        if (i > failed) break;
        try {
          work(i);
        } catch (...) {
          std::lock_guard lock(failure_mutex);
          if (i < failed) {
            failed = i;
            failure = std::current_exception();
          }
        }
      }
      if (end >= count || end > failed) break;
    }
    inside = false;
  };

  std::vector<std::thread> threads;
  threads.reserve(workers - 1);
  try {
    while (threads.size() + 1 < workers) threads.emplace_back(take_pieces);
  } catch (const std::system_error&) {
    // No more threads to be had: those that run do the work.
  }
  take_pieces();
  for (std::thread& thread : threads) thread.join();
  if (failure) std::rethrow_exception(failure);
}

void Event::set() {
  std::lock_guard lock(mutex_);
  set_ = true;
  changed_.notify_all();
}

void Event::clear() {
  std::lock_guard lock(mutex_);
  set_ = false;
}

bool Event::is_set() const {
  std::lock_guard lock(mutex_);
  return set_;
}

bool Event::wait(double seconds) const {
  using Clock = std::chrono::steady_clock;
  constexpr double LONGEST = 1e9;  // more would overflow the clock
  // A signal handler may wake no condition, so the thread that watches for Ctrl-C looks up now and then.
  constexpr auto GLANCE = std::chrono::milliseconds(100);

  const auto length = std::chrono::duration<double>(seconds < 0 ? LONGEST : std::min(seconds, LONGEST));
  const auto end = Clock::now() + std::chrono::duration_cast<Clock::duration>(length);
  const bool watching = std::this_thread::get_id() == watching_thread.load();

  std::unique_lock lock(mutex_);
  while (true) {
    if (watching && interrupted.exchange(false)) throw Interrupt{};
    if (set_) return true;
    if (Clock::now() >= end) return false;
    changed_.wait_until(lock, watching ? std::min(end, Clock::now() + GLANCE) : end);
  }
}

void watch_interrupts() {
  watching_thread = std::this_thread::get_id();
  port::on_interrupt(note_interrupt);
}

Timer::Timer(double seconds, std::function<void()> work) : cancelled_(std::make_shared<Event>()) {
  start_thread("timer", [cancelled = cancelled_, seconds = std::max(0.0, seconds), work = std::move(work)] {
    if (!cancelled->wait(seconds)) work();
  });
}

Timer::~Timer() { cancel(); }

void Timer::cancel() { cancelled_->set(); }

}  // namespace tarnvel
