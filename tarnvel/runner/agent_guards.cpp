#include "tarnvel/runner/agent_guards.h"

#include "tarnvel/base/paths.h"

namespace tarnvel::runner {

namespace {

/// Its input ends when nobody holds the other end of the pipe any more.
constexpr const char* SCRIPT = R"(read -r _; kill -s TERM -- "-$1"; sleep 3; kill -s KILL -- "-$1")";

}  // namespace

void AgentGuards::watch(std::int64_t group) {
  if (HOST_STYLE == Style::WINDOWS) return;
  const std::lock_guard lock(mutex_);
  guards_.emplace_back(std::vector<std::string>{"sh", "-c", SCRIPT, "guard", std::to_string(group)});
}

}  // namespace tarnvel::runner
