#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/process.h"
#include "tarnvel/core/harness.h"

namespace tarnvel::harness {

/// What one record of an agent's output means.
struct Reading {
  std::vector<AgentEvent> events = {};
  std::optional<Value> reply = {};            // to be written back at once
  std::optional<std::string> withdrawn = {};  // a request that no longer wants an answer
  std::optional<bool> more_turns = {};        // whether it goes on after its result
};

/// How one kind of agent program is started and spoken with. An object serves one process; `read` and
/// `finish` are for one thread, the others for any.
class Dialect {
 public:
  virtual ~Dialect() = default;

  /// Without the program itself.
  virtual std::vector<std::string> arguments(const Launch& launch) const = 0;
  virtual Environment variables(const Launch&) const { return {}; }
  /// A person's words as they go to its input.
  virtual std::string user_input(std::string_view text) const = 0;
  /// What asks it to stop; nothing when it can only be ended.
  virtual std::optional<Value> interrupt() const { return {}; }

  virtual Reading read(const Value& record) = 0;
  /// What the end of the output means.
  virtual Reading finish() { return {}; }

  /// Asks the program for the models that it offers, without any prompt.
  virtual std::vector<std::string> models(const fs::path&) const { return {}; }
};

std::unique_ptr<Dialect> claude_dialect();
std::unique_ptr<Dialect> codex_dialect();
std::unique_ptr<Dialect> dialect_of(const Runtime& runtime);

/// Ours, as the agent of that launch may have it.
Environment agent_environment(const Launch& launch = {});
/// A line of output as a record; null when it is none.
Value record_of(std::string line);

}  // namespace tarnvel::harness
