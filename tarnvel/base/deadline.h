#pragma once

#include <algorithm>
#include <chrono>
#include <optional>

namespace tarnvel {

/// When waiting ends; nothing: never.
using Deadline = std::optional<std::chrono::steady_clock::time_point>;

/// Negative seconds, and more than anybody waits, mean no end.
inline Deadline deadline_in(double seconds) {
  using Clock = std::chrono::steady_clock;
  if (seconds < 0 || seconds > 1e9) return std::nullopt;
  return Clock::now() + std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
}

/// What is left of it in milliseconds, as `poll` wants it.
inline int poll_timeout(const Deadline& deadline) {
  if (!deadline) return -1;
  const auto left =
      std::chrono::ceil<std::chrono::milliseconds>(*deadline - std::chrono::steady_clock::now());
  return static_cast<int>(std::clamp<long long>(left.count(), 0, 1'000'000'000));
}

}  // namespace tarnvel
