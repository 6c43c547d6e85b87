/*
 * Finds packs by id and version, fetching them through the content service where needed. load_pack
 * parses the reference, indexes the versions under the search roots, may have _serve bring a pack
 * to this machine, and then indexes again before it reads and validates one file. Answers and
 * failures of the service are remembered per hub and pack for a limited time in one process-wide
 * store behind a mutex. A companion folder with packs switches the fetching off.
 */
#include <algorithm>
#include <iostream>
#include <mutex>
#include <set>
#include <tuple>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/content.h"
#include "tarnvel/core/packs/shared.h"

namespace tarnvel::packs {
namespace {

/// How long an answer of the content service, or its failure, is good for.
constexpr double MISS_TTL_S = 60.0;

/// The engine's own packs, in the data folder.
constexpr const char* BUILTIN_PACKS_DIR = "packs";

/// The parser's own words help only those who know YAML.
constexpr const char* YAML_ADVICE =
    ". Look there and above for a text that needs quotes (it holds \": \" or begins with a sign), "
    "an open quote or bracket, a colon without a blank behind it, uneven indents, or a [] left before a list";

/// What the content service said, by hub folder ("" without one) and pack. Never locked while it works.
struct ServedPacks {
  // Kept only for requests without a version, which is why its key holds none.
  struct Hit {
    double time;
    std::int64_t version;
  };
  // The key includes the version asked for, so a failure for ops@3 does not block ops@2. why is
  // thrown again as it stands.
  struct Miss {
    double time;
    std::string why;
  };
  std::mutex mutex;
  std::map<std::pair<std::string, std::string>, Hit> hits;
  std::map<std::tuple<std::string, std::string, std::optional<std::int64_t>>, Miss> misses;
  std::set<std::string> said;  // warnings printed already
};

ServedPacks& served_packs() {
  static ServedPacks served;
  return served;
}

void _say(const std::string& line) {
  ServedPacks& served = served_packs();
  const std::lock_guard lock(served.mutex);
  // insert tells whether the line is new, so a repeated warning is printed once per process. Text
  // and line break go out as one string.
  if (served.said.insert(line).second) std::cerr << line + "\n";
}

/// The served packs' folders, the preferred one first; none when the service fails.
std::vector<fs::path> _served_roots(const std::optional<fs::path>& prefer) {
  std::vector<fs::path> roots;
  try {
    roots = content::service().pack_roots();
  } catch (const std::exception&) {
    return {};
  }
  if (prefer) {
    // Stable, so the other roots keep the order the service gave them.
    std::stable_partition(roots.begin(), roots.end(),
                          [&](const fs::path& root) { return below(root, *prefer) == ""; });
  }
  return roots;
}

/// Where the content service puts packs for a hub.
std::optional<fs::path> _hub_root(const fs::path& hub) {
  // Without a hub, or with a companion folder, there is no preferred root; a failing service has
  // the same effect and is no error.
  if (hub.empty() || _companion_root()) return std::nullopt;
  try {
    content::Service& service = content::service();
    return service.packs_root(service.resolve(hub, "pack").cloud);
  } catch (const std::exception&) {
    return std::nullopt;
  }
}

}  // namespace

bool is_id(std::string_view s) {
  // Plain character ranges, independent of the locale. Ids may begin with a digit or end in a
  // dash, but they hold no slash, dot or "@", so they fit both a folder name and a reference.
  const auto allowed = [](char c) { return (c >= 'a' && c <= 'z') || is_ascii_digit(c) || c == '-'; };
  return !s.empty() && s.front() != '-' && std::all_of(s.begin(), s.end(), allowed);
}

std::optional<std::int64_t> version_of(std::string_view folder_name) {
  // Admits digits only, so "-1", "+1" or "v2" are no versions.
  if (!std::ranges::all_of(folder_name, is_ascii_digit)) return std::nullopt;
  return parse_int(folder_name);
}

PackRef parse_ref(std::string_view ref) {
  const std::string_view trimmed = trim(ref);
  const std::size_t at = trimmed.find('@');
  PackRef parsed{std::string(trimmed.substr(0, at)), std::nullopt};
  // Everything behind the first "@" must be the version: "ops@latest" and "ops@1@2" are refused
  // rather than read as the newest ops.
  if (at != std::string_view::npos) parsed.version = version_of(trimmed.substr(at + 1));
  if (!is_id(parsed.id) || (at != std::string_view::npos && !parsed.version)) {
    throw PackError("invalid pack reference " + literal(ref) + " (expected <id> or <id>@<version>)");
  }
  return parsed;
}

std::vector<std::string> subfolders(const fs::path& folder) {
  std::vector<std::string> names;
  std::error_code error;
  // The forms with an error code do not throw; on an error the loop ends and the code is reported
  // once below. A missing folder is an error too, so callers check with is_dir first.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    if (is_dir(entry->path())) names.push_back(entry->path().filename().string());
  }
  if (error) throw_os_error(error.value(), folder.string());
  // Directory iteration has no fixed order, and the catalogue's signature depends on a stable one.
  std::sort(names.begin(), names.end());
  return names;
}

std::optional<fs::path> _companion_root() {
  const auto companion = content::service().companion();
  if (!companion || !is_dir(*companion / "packs")) return std::nullopt;
  return *companion / "packs";
}

std::vector<fs::path> _search_roots(const std::optional<fs::path>& prefer) {
  // The order is the precedence: the user's folder, the companion, served packs, and the built-in
  // ones last.
  std::vector<fs::path> roots = {env("TARNVEL_PACKS_DIR")};
  if (const auto companion = _companion_root()) roots.push_back(*companion);
  const auto served = _served_roots(prefer);
  roots.insert(roots.end(), served.begin(), served.end());
  roots.push_back(data_folder() / BUILTIN_PACKS_DIR);
  // This also removes the empty path that an unset variable leaves behind.
  std::erase_if(roots, [](const fs::path& root) { return !is_dir(root); });
  return roots;
}

VersionIndex _versions_of(const std::string& pack_id, const std::optional<fs::path>& prefer) {
  VersionIndex versions;
  for (const fs::path& root : _search_roots(prefer)) {
    const fs::path folder = root / pack_id;
    if (!is_dir(folder)) continue;
    for (const std::string& name : subfolders(folder)) {
      const auto version = version_of(name);
      const fs::path file = folder / name / "pack.yml";
      // emplace keeps an existing entry, so for equal versions the earlier root wins, while
      // versions found only in later roots are added. If the user's folder and the built-in one
      // both hold version 1, the user's is taken.
      if (version && is_file(file)) versions.emplace(*version, file);
    }
  }
  return versions;
}

// Has the service provide a pack and returns its version number, or nothing when a companion
// folder makes that needless. Throws PackUnavailable on a failure, a remembered one included. now
// is the time that the stored answers are measured against.
std::optional<std::int64_t> _serve(const std::string& pack_id, std::optional<std::int64_t> version,
                                   const fs::path& hub, double now) {
  if (_companion_root()) return std::nullopt;
  ServedPacks& served = served_packs();
  // Resolved, so different spellings of one hub folder share their entries.
  const std::string hub_key = hub.empty() ? "" : resolve(hub).string();
  const std::pair hit_key(hub_key, pack_id);
  const std::tuple miss_key(hub_key, pack_id, version);
  {
    const std::lock_guard lock(served.mutex);
    const auto hit = served.hits.find(hit_key);
    // An answer 59 seconds old still counts; at 60 the service is asked again. A request with a
    // fixed version skips this.
    if (!version && hit != served.hits.end() && now - hit->second.time < MISS_TTL_S) {
      return hit->second.version;
    }
    const auto miss = served.misses.find(miss_key);
    if (miss != served.misses.end() && now - miss->second.time < MISS_TTL_S) {
      throw PackUnavailable(miss->second.why);
    }
  }

  fs::path file;
  try {
    // Called without the lock, so a slow service does not hold up other threads; two of them may
    // ask for the same pack at once.
    file = content::service().pack(hub, pack_id, version);
  } catch (const content::ContentUnavailable& e) {
    const std::string wanted = version ? pack_id + "@" + std::to_string(*version) : pack_id;
    const std::string why = "the pack " + wanted + " is not on this machine — " + e.what();
    const std::lock_guard lock(served.mutex);
    // Only ContentUnavailable is remembered; other exceptions pass through, and the next call
    // tries again.
    served.misses.insert_or_assign(miss_key, ServedPacks::Miss{now, why});
    throw PackUnavailable(why);
  }
  // The version is the name of the folder that holds the file: for ops/4/pack.yml it is 4.
  const std::int64_t number = to_int(file.parent_path().filename().string());
  const std::lock_guard lock(served.mutex);
  // A success removes the outdated failure for the same request.
  served.misses.erase(miss_key);
  if (!version) served.hits.insert_or_assign(hit_key, ServedPacks::Hit{now, number});
  return number;
}

Value read_pack(const fs::path& file) {
  try {
    return yaml_load(read_text(file));
  } catch (const ParseError& e) {
    // refuse does not return, so no value is needed after it.
    refuse(file, "not valid YAML — " + e.message() + YAML_ADVICE);
  }
}

// Without a version the newest pack is wanted, so the service is asked even if a copy is here. A
// fixed version found on this machine is used without asking.
Pack load_pack(std::string_view reference, const fs::path& hub) {
  auto [id, version] = parse_ref(reference);
  const auto prefer = _hub_root(hub);
  VersionIndex versions = _versions_of(id, prefer);
  if (!version && !_companion_root()) {
    try {
      version = _serve(id, std::nullopt, hub);
    } catch (const PackUnavailable& e) {
      // The failure matters only when no copy is here; otherwise the highest local version is used
      // and the user is told.
      if (versions.empty()) throw;
      version = versions.rbegin()->first;
      _say(std::string("⚠ ") + e.what() + " — this machine's copy " + id + "@" + std::to_string(*version) +
           " is used");
    }
    // The service may have added files since the first index, so the versions are collected again.
    versions = _versions_of(id, prefer);
  } else if (versions.empty() || (version && !versions.contains(*version))) {
    // Reached for a fixed version that is not here, or for an unknown pack beside a companion. In
    // the latter case _serve does nothing and the checks below report the error.
    _serve(id, version, hub);
    versions = _versions_of(id, prefer);
  }

  if (versions.empty()) {
    std::vector<std::string> searched;
    for (const fs::path& root : _search_roots()) searched.push_back(path_text(root));
    throw UnknownPack("unknown pack " + literal(id) + " — nothing named that under " + join(searched, " · "));
  }
  // Still open when a companion folder kept the service from being asked; the highest version
  // found is then the newest.
  if (!version) version = versions.rbegin()->first;
  const auto found = versions.find(*version);
  if (found == versions.end()) {
    List available;
    for (const auto& [number, file] : versions) available.push_back(number);
    throw PackError("pack " + literal(id) + " has no version " + std::to_string(*version) +
                    " (available: " + literal(available) + ")");
  }
  // The id and version that led to the file are passed along, so validation can hold the content
  // against them.
  return _validate(read_pack(found->second), found->second, PackRef{id, version});
}

}  // namespace tarnvel::packs
