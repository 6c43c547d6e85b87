/*
 * Runs the real supervision loop with small shell scripts as children and checks the events and
 * notes it reports. Each test sets the wanted children, then steers the loop from inside its event
 * callback, which runs in the same thread, so the shared lists need no lock. A test whose
 * condition never sets `stop` would not return.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/text.h"
#include "tarnvel/machine.h"

namespace tarnvel::runner {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;

class Supervision : public ::testing::Test {
 protected:
  static ChildSpec script(std::string key, std::string text) { return {key, {"sh", "-c", text}}; }

  /// Runs until `react`, which sees every event, sets `stop`.
  void supervise(const std::function<void()>& react, double for_end = 60) {
    const auto on_event = [&](const std::string& kind, const std::string& key, const std::string& detail) {
      events.push_back(kind + " " + key + (kind == "crash" ? " " + detail : ""));
      react();
    };
    _supervise_children([&] { return specs; }, stop, false,
                        [&](const std::string& line) { notes.push_back(line); }, on_event, &rescan,
                        {.first_retry = 0.01, .last_retry = 60, .for_end = for_end});
  }

  std::vector<ChildSpec> specs;
  Event stop, rescan;
  std::vector<std::string> events, notes;
};

// The waits are 0.01 s, then twice that. The note is passed on before its event, so the last one
// belongs to the second crash. The slot then has no process, hence no "stopped".
TEST_F(Supervision, a_crash_is_followed_by_ever_longer_waits) {
  specs = {script("a", "echo out of luck; exit 3")};
  supervise([&] {
    if (events.size() == 4) stop.set();
  });
  EXPECT_THAT(events, ElementsAre("started a", "crash a exit code 3", "started a", "crash a exit code 3"));
  EXPECT_EQ(notes.back(), "✘ the runner for a ended — exit code 3 (out of luck); again in 0.02 s");
}

// Exit code 75 is the one taken for an update. Although "restart a" sets `stop`, the same pass
// still starts it again, hence two starts.
TEST_F(Supervision, an_updated_runner_starts_again_and_a_missing_program_is_a_crash) {
  specs = {script("a", "exit 75"), {"b", {"/no/such/program"}}};
  supervise([&] {
    if (contains(events, "restart a")) stop.set();
  });
  EXPECT_THAT(events, Contains("started a").Times(2));
  EXPECT_THAT(events, Contains(::testing::StartsWith("crash b ")));
}

// cat ends when its input is closed. The old child may stop before or after the new one starts, so
// the order is left open.
TEST_F(Supervision, follows_the_list_of_accounts) {
  specs = {script("a", "cat")};
  supervise([&] {
    if (events.size() == 1) specs = {script("b", "cat")};
    if (events.size() == 1) rescan.set();
    if (events.size() == 3) stop.set();
  });
  EXPECT_THAT(events, ::testing::UnorderedElementsAre("started a", "stopped a", "started b", "stopped b"));
  EXPECT_FALSE(rescan.is_set());
}

// This script ignores both its closed input and TERM, so it lasts until the 0.1 s are over. It
// still counts as stopped, not crashed.
TEST_F(Supervision, a_child_that_does_not_end_is_killed) {
  specs = {script("a", "trap '' TERM; sleep 600")};
  supervise([&] { stop.set(); }, 0.1);
  EXPECT_THAT(events, ElementsAre("started a", "stopped a"));
}

}  // namespace
}  // namespace tarnvel::runner
