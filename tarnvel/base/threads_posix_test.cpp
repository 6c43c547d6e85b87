/*
 * Raises real signals inside the test process to see how they end a wait on an event and how a
 * second unanswered one ends the process.
 */
#include <gtest/gtest.h>
#include <signal.h>

#include <chrono>
#include <thread>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/threads.h"

namespace tarnvel {
namespace {

TEST(Event, CtrlCInterruptsTheWatchingThreadOnly) {
  watch_interrupts();
  Event event;
  std::thread other([&] { EXPECT_TRUE(event.wait(10)); });
  std::thread sender([] { std::this_thread::sleep_for(std::chrono::milliseconds(50)), raise(SIGINT); });
  EXPECT_THROW(event.wait(10), Interrupt);
  // The wait that threw has also cleared the flag, so this one simply runs out of time.
  EXPECT_FALSE(event.wait(0)) << "once only";
  raise(SIGTERM);
  EXPECT_THROW(event.wait(10), Interrupt) << "asked to end";
  event.set();
  other.join();
  sender.join();
  for (const int number : {SIGINT, SIGTERM}) signal(number, SIG_DFL);
}

TEST(Event, TheSecondCtrlCEndsAProgramThatDoesNotListen) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Nothing waits in between, so the flag is still set when the second signal arrives.
  EXPECT_EXIT((watch_interrupts(), raise(SIGINT), raise(SIGINT)), ::testing::ExitedWithCode(130), "");
}

}  // namespace
}  // namespace tarnvel
