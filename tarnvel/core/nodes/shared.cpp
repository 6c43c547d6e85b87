#include "tarnvel/core/nodes/shared.h"

#include <map>
#include <mutex>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/registry.h"

namespace tarnvel::nodes {

NodeError _refuse(int status, std::string_view error, std::string_view field) {
  return {status, refusal_payload(error, {{"field", field}})};
}

struct HubLock::State {
  std::recursive_mutex mutex;
  int depth = 0;
  std::optional<FileLock> file;

  static State& of(const fs::path& hub) {
    static std::mutex guard;
    static std::map<fs::path, State> states;
    const std::lock_guard lock(guard);
    return states[hub];
  }
};

HubLock::HubLock(const fs::path& hub) : state_(State::of(resolve(hub))) {
  constexpr double LONGEST_WAIT = 10;  // seconds; no call takes as long
  state_.mutex.lock();
  if (state_.depth++ > 0) return;
  try {
    const fs::path folder = registry::registry_folder() / "locks";
    make_folders(folder);
    state_.file.emplace(folder / sha256_hex(path_text(resolve(hub))).substr(0, 32), LONGEST_WAIT);
  } catch (const OsError& error) {
    // New files are never written over others, so the work can go on.
    swallowed("The hub is not locked against other processes", error);
  }
}

HubLock::~HubLock() {
  if (--state_.depth == 0) state_.file.reset();
  state_.mutex.unlock();
}

Located _card(const Config& cfg, std::string_view key, std::string_view field) {
  auto [card, section] = find_card(cfg, key);
  if (!card) throw _refuse(404, "unknown card " + std::string(trim(key)), field);
  return {std::move(*card), std::move(section)};
}

Located _node(const Config& cfg, std::string_view key, std::string_view field) {
  Located found = _card(cfg, key, field);
  if (!found.card.node) throw _refuse(409, upper(found.card.key) + " is not a Story/Epic node", field);
  return found;
}

NewFiles::~NewFiles() {
  std::error_code ignored;  // a folder that others have used meanwhile stays
  for (auto path = made_.rbegin(); path != made_.rend(); ++path) fs::remove(*path, ignored);
}

void NewFiles::make_folders(const fs::path& folder) {
  std::vector<fs::path> missing;
  for (fs::path at = folder; !tarnvel::exists(at); at = at.parent_path()) missing.push_back(at);
  made_.insert(made_.end(), missing.rbegin(), missing.rend());
  tarnvel::make_folders(folder);
}

void NewFiles::create(const fs::path& file, std::string_view bytes) {
  create_new(file, bytes);
  made_.push_back(file);
}

}  // namespace tarnvel::nodes
