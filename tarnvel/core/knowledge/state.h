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

void save_state(const fs::path& hub, const Value& state);

/// Hands the state to `change` and stores it when it changed; one thread at a time for each hub.
template <typename Change>
auto change_state(const fs::path& hub, const Change& change) {
  const std::scoped_lock lock(config::config_lock(hub));
  const Value old = load_state(hub);
  Value state = old;
  auto result = change(state);
  if (state != old) save_state(hub, state);
  return result;
}

/// A file of a code repository that tells agents how to work there.
struct HouseRule {
  std::string repo;  // id of the repository
  std::string id;    // `<repository id>/<file>`
  std::string path;  // relative to the hub folder
  bool used;         // false when a person left it out
};
std::vector<HouseRule> house_rules(const config::Config& cfg);

}  // namespace tarnvel::knowledge
