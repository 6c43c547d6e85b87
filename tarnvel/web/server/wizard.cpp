/*
 * Gives the JSON for picking or making a hub: the registered hubs, the pack library, the code
 * repositories found from a base folder, and the outcome of creating a hub. Each request is worked
 * out afresh from the registry, the library or the disk. Only creation takes a lock, and only
 * there do failures become refusals with a status.
 */
#include <mutex>

#include "tarnvel/base/about.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/hub_answers.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/scaffold.h"
#include "tarnvel/web/server/shared.h"

namespace tarnvel::server {
namespace {

// A hub whose configuration cannot be loaded still gets a row, with an empty id, its folder's name
// and the error in `problem`, so one broken hub does not hide the others.
Value hub_json(const std::string& guid, const fs::path& hub) {
  Map row{
      {"guid", guid}, {"path", hub.string()}, {"id", ""}, {"name", hub.filename().string()}, {"problem", ""}};
  try {
    const config::Config cfg = config::load_config(hub);
    row.set("id", cfg.project_id);
    row.set("name", cfg.project_name);
  } catch (const Error& error) {
    row.set("problem", error.message());
  }
  return row;
}

}  // namespace

Value hubs_json() {
  List hubs;
  fs::path base = home_folder();
  for (const auto& [guid, entry] : registry::list_hubs()) {
    const fs::path hub = entry.get("path").text();
    hubs.push_back(hub_json(guid, hub));
    // The last hub listed wins; without hubs it stays the home folder.
    base = hub.parent_path();
  }
  return Map{{"ok", true}, {"version", ENGINE_VERSION}, {"base", base.string()}, {"hubs", std::move(hubs)}};
}

Value library_json() {
  List domains, untimed;
  const packs::Library library = packs::library();
  for (const packs::LibraryDomain& domain : *library) {
    domains.push_back(to_json(domain));
    for (const packs::PackRow& mission : domain.missions) {
      if (!mission.timed) untimed.emplace_back(mission.id);
    }
  }
  return Map{{"ok", true}, {"library", std::move(domains)}, {"untimed", std::move(untimed)}};
}

Value repos_json(const std::string& base) {
  List repos;
  for (scaffold::RepoRow& repo : scaffold::detect_repos(expand_home(base))) {
    // The origin goes out in the answer, so a password in it is taken out first.
    repo.origin = hub_answers::without_password(repo.origin);
    repos.push_back(repo.to_json());
  }
  return Map{{"ok", true}, {"repos", std::move(repos)}};
}

Value create_hub(const Map& req) {
  static std::mutex one_at_a_time;
  // Held from the check to the creation, so that no second request creates a hub between the two.
  const std::lock_guard lock(one_at_a_time);
  const fs::path base_dir = expand_home(trimmed_text(req.get("base_dir")));
  try {
    const auto answers = hub_answers::check_answers(base_dir, req.get("answers"));
    return merge_ok(scaffold::create_hub(base_dir, answers).to_json().map());
  } catch (const FileExists& error) {
    throw refusal(409, error.message());
  } catch (const ValueError& error) {
    throw refusal(400, error.message());
  }
}

}  // namespace tarnvel::server
