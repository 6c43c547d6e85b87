#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/discovery/shared.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::discovery {
namespace {

const fs::path FOLDER = fs::path(config::FILES_REL) / ".plan";

}  // namespace

Map load_proposal(const fs::path& hub, std::string_view name) {
  const fs::path file = hub / FOLDER / name;
  try {
    return repository::stays_inside(hub, file) ? json_parse(read_bytes(file)).map() : Map();
  } catch (const Error&) {
    return {};
  }
}

std::vector<Map> load_proposals(const fs::path& hub, std::string_view beginning) {
  std::vector<Map> proposals;
  for (const std::string& name : list_names(hub / FOLDER)) {
    if (!name.starts_with(beginning) || !name.ends_with(".json")) continue;
    if (Map document = load_proposal(hub, name); !document.empty()) proposals.push_back(std::move(document));
  }
  return proposals;
}

void store_proposal(const fs::path& hub, std::string_view name, const Map& document) {
  repository::require_inside(hub, hub / FOLDER);
  const std::lock_guard lock(config::config_lock(hub));
  make_folders(hub / FOLDER);
  write_own(hub / FOLDER / name, json_pretty(document) + "\n");
}

Map status_fields(std::string_view status, const std::string& actor) {
  return {{"status", status}, {"at", utc_seconds(wall_now())}, {"by", actor}};
}

bool settle_proposal(const fs::path& hub, std::string_view name, std::string_view status,
                     const std::string& actor) {
  const std::lock_guard lock(config::config_lock(hub));
  Map document = load_proposal(hub, name);
  if (document.get("status").text() != PROPOSED) return false;
  document.merge(status_fields(status, actor));
  store_proposal(hub, name, document);
  return true;
}

}  // namespace tarnvel::discovery
