/*
 * Maps the ids of cloud hubs to their clones on this machine. Folders from the registry and then
 * from the hubs folder are sifted down to real, distinct clones; their origins are read in
 * parallel and turned into ids, and the first clone of an id stays. `hubs_census` keeps the last
 * answer with its time in static variables, guarded by a mutex.
 */
#include <mutex>
#include <set>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/git_facts.h"
#include "tarnvel/core/ides.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::ides {

namespace {

constexpr double CENSUS_TTL_S = 60;

fs::path hubs_folder() {
  const std::string folder = env("TARNVEL_HUBS_DIR");
  return folder.empty() ? home_folder() / "tarnvel" / "hubs" : expand_home(folder);
}

std::vector<fs::path> candidates() {
  std::vector<fs::path> folders;
  try {
    for (const auto& [guid, entry] : registry::persons_hubs()) folders.emplace_back(entry.get("path").text());
  } catch (const OsError&) {
    // A registry that cannot be read lists nothing.
  }
  const fs::path hubs = hubs_folder();
  // Appended after the registry's folders: this order decides which of several clones counts.
  for (const std::string& name : list_names(hubs)) folders.push_back(hubs / name);
  return folders;
}

bool is_hub_clone(const fs::path& folder) {
  // `.git` must be a folder, which leaves out linked worktrees, where it is a file.
  return is_file(folder / "tarnvel.yml") && repository::is_top(folder) && is_dir(folder / ".git");
}

/// Every clone once, however it is spelled.
std::vector<fs::path> hub_clones() {
  std::vector<fs::path> clones;
  std::set<std::string> seen;
  for (const fs::path& folder : candidates()) {
    if (!is_hub_clone(folder)) continue;
    // Links are resolved and letters lowered for the comparison only; the answer keeps the folder
    // as it was listed.
    const fs::path place = resolve(folder);
    if (!registry::is_runners_clone(place) && seen.insert(lower(place.string())).second) {
      clones.push_back(folder);
    }
  }
  return clones;
}

/// "" for the address of another kind of repository.
std::string_view cloud_hub_id(std::string_view origin) {
  constexpr std::string_view END = ".git";
  while (origin.ends_with('/')) origin.remove_suffix(1);
  if (!origin.ends_with(END) || origin.find("/git/") == origin.npos) return "";
  origin.remove_suffix(END.size());
  return origin.substr(origin.rfind('/') + 1);
}

Map make_census() {
  const std::vector<fs::path> clones = hub_clones();
  std::vector<std::string> origins(clones.size());
  // Each call writes a string of its own, so no lock is needed, and the merge below still runs in
  // the order of the candidates.
  parallel_for(clones.size(), [&](std::size_t i) { origins[i] = git_facts::origin_of(clones[i]); });

  Map census;
  for (std::size_t i = 0; i < clones.size(); ++i) {
    const std::string_view id = cloud_hub_id(origins[i]);
    if (!id.empty() && !census.has(id)) census.set(id, clones[i].string());
  }
  return census;
}

}  // namespace

Map hubs_census(bool force) {
  struct Census {
    double began;
    Map clones;
  };
  static std::mutex mutex;
  static std::optional<Census> census;

  // Taken before the search, so that an answer's age includes the time it took.
  const double now = mono_now();
  if (!force) {
    const std::scoped_lock lock(mutex);
    if (census && now - census->began < CENSUS_TTL_S) return census->clones;
  }
  // Searches without the lock, so others can still read the kept answer. Two callers may search at
  // once; the last to finish is kept.
  Map clones = make_census();
  const std::scoped_lock lock(mutex);
  census = {now, clones};
  return clones;
}

}  // namespace tarnvel::ides
