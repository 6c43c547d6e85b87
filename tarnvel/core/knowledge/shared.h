#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/knowledge.h"

/// What the parts of `knowledge` share, apart from its header.
namespace tarnvel::knowledge {

inline constexpr std::string_view EXECUTION_PLAN = "docs/execution-plan.md";
inline constexpr std::string_view REQUIREMENTS_INBOX = "docs/requirements-inbox.md";

/// `list_files` for who has read the configuration already.
std::vector<KnowledgeFile> list_files(const config::Config& cfg);

/// `docs/_kb_state.json`; empty when it is missing or broken.
Value load_state(const fs::path& hub);
/// The same for who will change it: a broken one is refused, so that nothing of it is lost.
Value state_to_change(const fs::path& hub);

void save_state(const fs::path& hub, const Value& state);

/// Hands the state to `change` and stores it when it changed; one thread at a time for each hub.
template <typename Change>
auto change_state(const fs::path& hub, const Change& change) {
  const std::scoped_lock lock(config::config_lock(hub));
  const Value old = state_to_change(hub);
  Value state = old;
  auto result = change(state);
  if (state != old) save_state(hub, state);
  return result;
}

/// A document to be worked into the knowledge base.
struct Input {
  PendingInput shown;  // without a `why` when it does not wait
  std::string mark;    // of its content as it is now
};
std::vector<Input> all_inputs(const config::Config& cfg, const Value& state);
/// Those whose present content nobody has worked in or dismissed.
std::vector<Input> waiting_inputs(const config::Config& cfg, const Value& state);
/// Notes in the state who dealt with the input, and how; the entry.
Map settle(Value& state, const Input& input, std::string_view how, const std::string& by,
           const std::string& note);

/// The agent's road of `build_knowledge`; how many inputs it read.
std::size_t build_with_agent(const config::Config& cfg, const std::string& mode, const BuildArgs& args);

/// A file of a code repository that tells agents how to work there.
struct HouseRule {
  std::string repo;  // id of the repository
  std::string id;    // `<repository id>/<file>`
  std::string path;  // relative to the hub folder
  bool used;         // false when a person left it out
};
std::vector<HouseRule> house_rules(const config::Config& cfg);

}  // namespace tarnvel::knowledge
