/*
 * Keeps proposals as JSON files in one folder of the hub and ends them by rewriting their status.
 * Each access first checks that this folder stays inside the hub: the two readers then give
 * nothing, while storing demands it. Settling reads, checks and writes under one hold of the
 * configuration lock, so that of two decisions about the same proposal only the first finds it
 * open.
 */
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/discovery/shared.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::discovery {
namespace {

const fs::path FOLDER = fs::path(config::FILES_REL) / ".plan";

/// The stored proposal, or nothing when it lacks the text `needed`. A link in its place is none of ours.
Map load(const fs::path& file, std::string_view needed = "") {
  try {
    const std::string text = is_link(file) ? "" : read_bytes(file);
    return text.find(needed) == std::string::npos ? Map() : json_parse(text).map();
  } catch (const Error&) {
    return {};
  }
}

}  // namespace

Map load_proposal(const fs::path& hub, std::string_view name) {
  return repository::stays_inside(hub, hub / FOLDER) ? load(hub / FOLDER / name) : Map();
}

std::vector<Map> open_proposals(const fs::path& hub, std::string_view beginning) {
  if (!repository::stays_inside(hub, hub / FOLDER)) return {};
  // Those that were decided stay, and become many: they are not parsed.
  const std::string needed = "\"" + std::string(PROPOSED) + "\"";
  std::vector<Map> proposals;
  for (const std::string& name : list_names(hub / FOLDER)) {
    if (!name.starts_with(beginning) || !name.ends_with(".json")) continue;
    // The search in the text is only a cheap filter. The quoted word may stand in another field,
    // so the parsed status decides.
    Map document = load(hub / FOLDER / name, needed);
    if (document.get("status").text() == PROPOSED) proposals.push_back(std::move(document));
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
  // `store_proposal` takes this lock again further down, so it must be one that a thread can take
  // twice.
  const std::lock_guard lock(config::config_lock(hub));
  Map document = load_proposal(hub, name);
  // A missing or broken file comes back as an empty map and ends here too, just like a proposal
  // already decided.
  if (document.get("status").text() != PROPOSED) return false;
  document.merge(status_fields(status, actor));
  store_proposal(hub, name, document);
  return true;
}

}  // namespace tarnvel::discovery
