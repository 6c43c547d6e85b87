/*
 * Exercises the background threads, the parallel loop, events and timers with real threads.
 * Nothing here can join a detached thread, so such tests poll with a time limit or wait for an
 * event that the work itself sets. Short sleeps only make an unlucky order of steps likely.
 */
#include "tarnvel/base/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <set>
#include <thread>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tests/support/agent.h"

namespace tarnvel {
namespace {

void sleep_ms(int milliseconds) { std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)); }

TEST(StartThread, ReportsWhatEscapes) {
  const Capture capture;
  start_thread("sweeper", [] { throw ValueError("no broom"); });
  start_thread("asker", [] { throw ExitRequest("enough"); });
  EXPECT_TRUE(testing::eventually([&] {
    const std::string text = capture.text();
    const std::vector<std::string_view> lines = lines_lf(text);
    return contains(lines, "sweeper: ValueError: no broom") && contains(lines, "asker: enough");
  }));
}

TEST(ParallelFor, DoesEverythingOnceOnSeveralThreads) {
  // Counts 0 and 1 take the plain loop on the calling thread; 7 can give each worker pieces of one
  // index, 10,000 larger ones.
  for (const std::size_t count : {0, 1, 2, 7, 10'000}) {
    std::vector<std::atomic<int>> done(count);
    parallel_for(count, [&](std::size_t i) { ++done[i]; });
    for (const auto& times : done) ASSERT_EQ(times, 1);
  }
  const std::size_t cores = std::max(1u, std::thread::hardware_concurrency());
  std::mutex mutex;
  std::set<std::thread::id> threads;
  const auto has_company = [&] {
    std::lock_guard lock(mutex);
    return threads.size() >= std::min<std::size_t>(2, cores);
  };
  parallel_for(64, [&](std::size_t i) {
    parallel_for(4, [&](std::size_t) {
      std::lock_guard lock(mutex);
      threads.insert(std::this_thread::get_id());
    });
    // Index 0 holds its thread until another one has been seen. Without this, one quick thread
    // could take all the pieces. On a single core one thread is enough, as the inner loop has
    // already noted it.
    if (i == 0) {
      EXPECT_TRUE(testing::eventually(has_company));
    }
  });
  EXPECT_LE(threads.size(), cores) << "work inside work adds none";
}

TEST(ParallelFor, ThrowsTheFirstFailureByIndex) {
  for (int round = 0; round < 200; ++round) {
    try {
      parallel_for(1000, [&](std::size_t i) {
        // The delay lets higher indexes fail first on other threads, so 300 has to displace a
        // failure that is already recorded.
        if (i == 300) sleep_ms(1);
        if (i >= 300) throw ValueError(std::to_string(i));
      });
      FAIL();
    } catch (const ValueError& error) {
      ASSERT_EQ(error.message(), "300");
    }
  }
}

TEST(Event, IsAwaitedUntilSetOrLate) {
  Event event;
  EXPECT_FALSE(event.wait(0));
  EXPECT_FALSE(event.wait(0.02));
  std::thread setter([&] { sleep_ms(20), event.set(); });
  EXPECT_TRUE(event.wait());
  setter.join();
  EXPECT_TRUE(event.is_set());
  event.clear();
  EXPECT_FALSE(event.wait(0));
}

TEST(Timer, RunsOnceUnlessCancelled) {
  const auto early_runs = std::make_shared<std::atomic<int>>(0);
  {
    const auto work = [early_runs] { ++*early_runs; };
    Timer destroyed(600, work);
    Timer cancelled(600, work);
    cancelled.cancel();
    cancelled.cancel();
  }
  // Each timer thread keeps a copy of the work, and with it of the pointer. The count falls to 1
  // only when both threads have let go.
  EXPECT_TRUE(testing::eventually([&] { return early_runs.use_count() == 1; })) << "the threads have ended";
  EXPECT_EQ(*early_runs, 0);

  std::atomic<int> runs = 0;
  Event ran;
  // The timer raises -1 to 0. Passed on as it is, it would make the event wait without end.
  Timer timer(-1, [&] { ++runs, ran.set(); });
  EXPECT_TRUE(ran.wait(10));
  // Leaves time for a wrong second run to show in the count.
  sleep_ms(20);
  EXPECT_EQ(runs, 1);
}

}  // namespace
}  // namespace tarnvel
