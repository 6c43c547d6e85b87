/*
 * Checks that output captured from both standard streams stays in order, that captures nest and
 * survive other threads' printing, and that leaving ends a process whose threads still run.
 */
#include "tarnvel/base/console.h"

#include <gtest/gtest.h>

#include <atomic>
#include <iostream>
#include <thread>

#include "tarnvel/base/errors.h"

namespace tarnvel {
namespace {

TEST(Capture, HoldsBothStreamsInOrderAndNests) {
  const Capture outer;
  std::cout << "one " << 2;
  std::cerr << " three";
  {
    const Capture inner;
    std::cout << "inside";
    // The expected text shows that this prints the action, the error's type and its message, with
    // a line end.
    swallowed("saving", ValueError("too long"));
    EXPECT_EQ(inner.text(), "insidesaving: ValueError: too long\n");
  }
  std::cout.put('!');
  EXPECT_EQ(outer.text(), "one 2 three!");
}

TEST(Capture, MayEndWhileOtherThreadsPrint) {
  const Capture outer;
  std::atomic<bool> stop = false;
  std::thread printer([&] {
    while (!stop) std::cout << "x";
  });
  for (int i = 0; i < 1000; ++i) {
    const Capture inner;
    // An empty capture passes too: the printer may not get a turn within one round.
    EXPECT_EQ(inner.text().find_first_not_of('x'), std::string::npos);
  }
  stop = true;
  printer.join();
}

TEST(Leave, FlushesAndEndsUnderLivingThreads) {
  EXPECT_EXIT(
      {
        std::thread([] {
          while (true) std::this_thread::yield();
        }).detach();
        std::cerr << "last words";
        leave(7);
      },
      ::testing::ExitedWithCode(7), "last words");
}

}  // namespace
}  // namespace tarnvel
