#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::testing {

/// Waits for something that another thread or process brings about; false when four minutes did not.
inline bool eventually(const std::function<bool()>& condition) {
  for (const double limit = mono_now() + 240; !condition();) {
    if (mono_now() > limit) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return true;
}

/// While it lives the machine has no agent program, whatever is installed.
struct NoAgent {
  Env claude{"TARNVEL_CLAUDE", "no-such-program"}, codex{"TARNVEL_CODEXCLI", "no-such-program"};
};

/// While it lives, `tests/fake_agent.py` is the machine's only agent program. Each of its processes carries
/// out the plan as it stands when the prompt comes. A step is one of
///
///     {"say", text}   {"write", file}, {"text", bytes}   {"run", shell command}   {"sleep", seconds}
///     {"ask", list of questions}   {"permit", tool}   {"exit", code}
///
/// and the last `say` is its answer.
class FakeAgent {
 public:
  explicit FakeAgent(const std::vector<Map>& steps = {}) { plan(steps); }

  void plan(const std::vector<Map>& steps) const {
    std::string lines;
    for (const Map& step : steps) lines += json_line(step) + "\n";
    folder_.write("plan", lines);
  }

  /// A step that asks "Which database?", with the options "Postgres" and "SQLite".
  static Map ask() {
    const List options = {Map{{"label", "Postgres"}}, Map{{"label", "SQLite"}}};
    return {{"ask", List{Map{{"question", "Which database?"}, {"options", options}}}}};
  }
  /// A step that goes on only after `release`; meanwhile the agent reads nothing.
  Map hold() const {
    const std::string gate = script_path(folder_.path());
    return {{"run", "while [ -d '" + gate + "' ] && [ ! -e '" + gate + "/released' ]; do sleep 0.02; done"}};
  }
  void release() const { folder_.write("released", ""); }

  std::string exe() const { return exe_; }
  /// Of all its processes: "argv […]" at each start, "in <line>" for each line read, "ran <code> <output>".
  std::string log() const { return folder_.read("log"); }

 private:
  Folder folder_;
  std::string exe_ =
      program_for(data_folder().parent_path() / "tests" / "fake_agent.py", folder_.path()).string();
  Env claude_{"TARNVEL_CLAUDE", exe_}, codex_{"TARNVEL_CODEXCLI", "no-such-program"};
  Env plan_{"FAKE_PLAN", (folder_ / "plan").string()}, log_{"FAKE_LOG", (folder_ / "log").string()};
};

}  // namespace tarnvel::testing
