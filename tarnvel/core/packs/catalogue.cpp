/*
 * Turns the packs found on this machine, or the rows of the content service, into a library
 * grouped by domain. list_packs reads one row per pack id, _grouped sorts the rows into domains,
 * and catalog keeps the result until the set of pack files or their change times differ. library
 * prefers the service and falls back on catalog. Both sources pass through row_of, so they share
 * the same defaults.
 */
#include <algorithm>
#include <map>
#include <mutex>
#include <set>
#include <tuple>

#include "tarnvel/base/files.h"
#include "tarnvel/core/content.h"
#include "tarnvel/core/packs/shared.h"

namespace tarnvel::packs {
namespace {

/// Every `pack.yml` on this machine with the time of its last change.
using Signature = std::vector<std::pair<fs::path, std::int64_t>>;

// mutex guards the other members. sig describes the disk as it was for value, so the two are
// replaced together; value is null until the first build.
struct CatalogCache {
  std::mutex mutex;
  Signature sig;
  Library value;
  int builds = 0;
};

CatalogCache& catalog_cache() {
  static CatalogCache cache;
  return cache;
}

Signature _discovery_signature() {
  Signature signature;
  // Roots come in search order and subfolders are sorted, so an unchanged disk gives an equal
  // signature and a plain comparison is enough.
  for (const fs::path& root : _search_roots()) {
    for (const std::string& id : subfolders(root)) {
      for (const std::string& version : subfolders(root / id)) {
        const fs::path file = root / id / version / "pack.yml";
        // The same test as in _versions_of: a file that cannot be a version of a pack must not
        // trigger a rebuild either.
        if (!version_of(version) || !is_file(file)) continue;
        if (const auto changed = change_time(file))
          signature.emplace_back(file, changed->time_since_epoch().count());
      }
    }
  }
  return signature;
}

/// A row from the top-level keys of a `pack.yml`, or from the content service.
PackRow row_of(const Map& data, std::string id, std::vector<std::int64_t> versions, std::int64_t latest) {
  PackRow row;
  row.id = std::move(id);
  row.versions = std::move(versions);
  row.latest = latest;
  // The id has to be set before this line, as it stands in for a missing name.
  row.name = field_text(data.get("name"), row.id);
  row.domain = field_text(data.get("domain"));
  row.task_type = field_text(data.get("task_type"));
  row.description = field_text(data.get("description"));
  row.category = field_text(data.get("category"));
  // Words are turned into text, so 7 becomes "7"; keywords that are not a list give none.
  for (const Value& word : data.get("keywords").list()) row.keywords.push_back(text_form(word));
  row.materials_examples = field_text(data.get("materials_examples"));
  row.intake = data.get("intake").map();
  // Only the exact text "none" turns this off; a pack without the key counts as timed.
  row.timed = data.get("scheduling").text() != "none";
  return row;
}

/// `LookupError` or `ValueError` for a row that lacks what a hub needs to pin the pack.
PackRow served_row(const Value& raw) {
  for (const std::string key : {"id", "latest", "versions"}) {
    if (!raw.map().has(key)) throw LookupError("a served pack has no " + key, key);
  }
  std::vector<std::int64_t> versions;
  // A version that to_int refuses fails the whole row, and with it the whole answer in library.
  for (const Value& version : raw.get("versions").list()) versions.push_back(to_int(version));
  return row_of(raw.map(), text_form(raw.get("id")), std::move(versions), to_int(raw.get("latest")));
}

Library _grouped(std::vector<PackRow> rows) {
  std::map<std::string, std::vector<PackRow>> groups;
  for (PackRow& row : rows) {
    // Packs without a domain share one group, while the row's own domain stays empty. The map
    // orders the groups by name, and "(" sorts before letters.
    groups[row.domain.empty() ? "(uncategorized)" : row.domain].push_back(std::move(row));
  }
  std::vector<LibraryDomain> domains;
  for (auto& [domain, missions] : groups) {
    std::stable_sort(missions.begin(), missions.end(), [](const PackRow& a, const PackRow& b) {
      // Rows without a task type come first; equal task types are ordered by id.
      return std::tie(a.task_type, a.id) < std::tie(b.task_type, b.id);
    });
    domains.push_back({domain, std::move(missions)});
  }
  // The result is shared and constant, so the cache can hand the same object to several callers
  // without a copy.
  return std::make_shared<const std::vector<LibraryDomain>>(std::move(domains));
}

}  // namespace

std::vector<PackRow> list_packs() {
  // A set, because the same id may have versions under several roots and must still give one row.
  std::set<std::string> ids;
  for (const fs::path& root : _search_roots()) {
    for (std::string& id : subfolders(root)) ids.insert(std::move(id));
  }
  std::vector<PackRow> rows;
  for (const std::string& id : ids) {
    const VersionIndex versions = _versions_of(id);
    // A folder without a numbered version that holds a pack.yml, such as one with only "draft", is
    // no pack.
    if (versions.empty()) continue;
    std::vector<std::int64_t> numbers;
    for (const auto& [number, file] : versions) numbers.push_back(number);
    Value data;
    try {
      // The highest version describes the pack, whichever root it comes from. If it cannot be
      // parsed, data stays null and the row has its id as name and otherwise defaults.
      data = read_pack(versions.rbegin()->second);
    } catch (const PackError&) {
      // Not valid YAML: the pack stays visible under its id.
    }
    rows.push_back(row_of(data.map(), id, std::move(numbers), versions.rbegin()->first));
  }
  return rows;
}

// The domain is written once for the group and not repeated in its missions.
Value to_json(const LibraryDomain& domain) {
  List missions;
  for (const PackRow& row : domain.missions) {
    List versions(row.versions.begin(), row.versions.end());
    missions.push_back(Map{{"task_type", row.task_type},
                           {"id", row.id},
                           {"name", row.name},
                           {"description", row.description},
                           {"category", row.category},
                           {"keywords", row.keywords},
                           {"materials_examples", row.materials_examples},
                           {"intake", row.intake},
                           {"latest", row.latest},
                           {"versions", std::move(versions)}});
  }
  return Map{{"domain", domain.domain}, {"missions", std::move(missions)}};
}

Library catalog(bool force) {
  CatalogCache& cache = catalog_cache();
  // Taken before the packs are read: if a file changes during the build, the stored signature is
  // already out of date and the next call builds again. The other order could keep an old library
  // under a new signature.
  Signature signature = _discovery_signature();
  {
    const std::lock_guard lock(cache.mutex);
    if (!force && cache.value && cache.sig == signature) return cache.value;
  }
  // Built without the lock, so readers do not wait for the disk. Two threads may therefore build
  // at once; the later one to finish is kept.
  Library value = _grouped(list_packs());
  const std::lock_guard lock(cache.mutex);
  cache.sig = std::move(signature);
  cache.value = value;
  ++cache.builds;
  return value;
}

int catalog_builds() {
  const std::lock_guard lock(catalog_cache().mutex);
  return catalog_cache().builds;
}

Library library() {
  // A companion folder with packs takes the place of the service, which is then not asked for
  // rows.
  if (!_companion_root()) {
    try {
      std::vector<PackRow> rows;
      // Rows are collected before anything is returned, so one faulty row drops the whole answer
      // and local and served packs are never mixed. A served library is built anew on each call
      // and does not enter the cache.
      for (const Value& row : content::service().packs_catalog()) rows.push_back(served_row(row));
      return _grouped(std::move(rows));
    } catch (const std::exception&) {
      // The packs on this machine stand in for a service that fails.
    }
  }
  return catalog();
}

}  // namespace tarnvel::packs
