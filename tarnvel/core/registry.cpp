/*
 * Keeps the list of hubs in one JSON file, by guid, with each hub's path, state and cloud. Every
 * change goes through update(), which holds a mutex and a lock file while it reads, changes and
 * writes, so a change must not call update() again. Plain queries read the file without that lock.
 * _registry_file() picks the file: a runner has its own list, named by an environment variable,
 * and otherwise the person's list is used. A file that cannot be understood counts as empty for
 * queries and is moved aside before the first write.
 */
#include "tarnvel/core/registry.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <iostream>
#include <mutex>
#include <system_error>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

namespace tarnvel::registry {

namespace {

// The message in set_retention spells this number out, so both have to change together.
constexpr double MOST_DAYS = 36'500;

struct Contents {
  Map root;
  bool broken = false;  // the file holds something else; it must not be written over

  const Map& hubs() const { return root.get("hubs").map(); }
};

fs::path persons_file() { return registry_folder() / "registry.json"; }

Contents read(const fs::path& file = _registry_file()) {
  std::string bytes;
  try {
    bytes = read_bytes(file);
  } catch (const FileMissing&) {
    // No file yet is the normal start, not a broken one, so nothing will be moved aside.
    return {};
  }
  std::string problem;
  try {
    const Value value = json_parse(bytes);
    const Value& hubs = value.get("hubs");
    // A mapping without `hubs` is still good; only a `hubs` of another kind makes the file broken.
    if (value.is_map() && (hubs.is_null() || hubs.is_map())) return {value.map()};
    problem = "it holds no list of hubs";
  } catch (const ParseError& error) {
    problem = error.message();
  }
  static std::atomic<bool> told = false;
  // exchange lets a single thread report, once per process, however often the file is read.
  if (!told.exchange(true)) {
    std::cerr << "the hub registry " << file.string() << " counts as empty: " << problem << "\n";
  }
  return {{}, true};
}

Map new_list() { return {{"version", 1}, {"retention_days", nullptr}, {"hubs", Map{}}}; }

Map new_entry(const fs::path& folder, std::string_view cloud) {
  return {{"path", folder.string()},
          {"state", "active"},
          {"cloud", cloud},
          {"registered_at", utc_seconds(wall_now())}};
}

/// Moves a broken file out of the way, to a name that is free.
void keep_broken_file(const fs::path& file) {
  fs::path kept = file.string() + ".bad";
  // Tries registry.json.bad, then .bad2, .bad3 and so on, so earlier kept files survive.
  for (int n = 2; tarnvel::exists(kept); ++n) kept = file.string() + ".bad" + std::to_string(n);
  const std::error_code error = rename_entry(file, kept);
  // Throwing here keeps update() from writing over a file that could not be moved.
  if (error) throw_os_error(error.value(), file.string());
}

/// Reads the registry, lets `change` work on it and writes it when `change` says so; alone among all
/// threads and processes.
void update(const std::function<bool(Map& root, Map& hubs)>& change) {
  static std::mutex mutex;
  const std::lock_guard guard(mutex);
  const fs::path file = _registry_file();
  // The lock file lies in this folder, so the folder has to exist first.
  make_folders(file.parent_path());
  // Declared outside the try so that the lock is held until the write is done.
  std::optional<FileLock> lock;
  try {
    lock.emplace(file.parent_path() / "registry.lock", 5);
  } catch (const OsError& error) {
    // Only a lock held by somebody else gets the plainer message; other errors pass unchanged.
    if (error.code() != static_cast<int>(std::errc::operation_would_block)) throw;
    throw OsError("the hub registry is in use", error.code());
  }

  Contents contents = read(file);
  Map root = new_list();
  root.merge(contents.root);
  // Without a change nothing is written, and a broken file stays where it is.
  if (!change(root, root["hubs"].make_map())) return;
  if (contents.broken) keep_broken_file(file);
  write_text(file, json_pretty(root) + "\n");
}

/// The entry that must be there.
Value& listed(Map& hubs, std::string_view guid) {
  Value* entry = hubs.find(guid);
  if (!entry) throw LookupError("no hub " + std::string(guid) + " in the registry", std::string(guid));
  return *entry;
}

fs::path existing_folder(const fs::path& path) {
  fs::path folder = resolve(path);
  if (path.empty() || !is_dir(folder)) throw OsError("no such folder: " + path.string());
  return folder;
}

/// "" when no entry has that path.
std::string guid_at(const Map& hubs, const fs::path& folder) {
  for (const auto& [guid, entry] : hubs) {
    const fs::path listed_path = entry.get("path").text();
    // Two paths are the same when neither sorts before the other, so path_less alone decides what
    // counts as equal.
    if (!path_less(listed_path, folder) && !path_less(folder, listed_path)) return guid;
  }
  return "";
}

bool activate(Value& entry) {
  if (entry.get("state").text() == "active") return false;
  entry["state"] = "active";
  // An active hub must not carry the time of an earlier stay in the trash.
  entry.make_map().erase("trashed_at");
  return true;
}

/// The hubs of that state, without clones of the runner in a person's list, where older versions put them.
Map hubs_in(const fs::path& file, std::string_view state) {
  const bool is_persons = file == persons_file();
  const Contents contents = read(file);
  Map found;
  for (const auto& [guid, entry] : contents.hubs()) {
    const std::string& path = entry.get("path").text();
    // One in the trash goes with the next sweep, whatever became of its folder.
    if (entry.get("state").text() != state || (path.empty() && state != "trashed")) continue;
    if (!is_persons || !is_runners_clone(path)) found.set(guid, entry);
  }
  return found;
}

}  // namespace

Map list_hubs(std::string_view state) { return hubs_in(_registry_file(), state); }

std::string register_hub(const fs::path& hub, std::string_view cloud, std::string_view guid) {
  const fs::path folder = existing_folder(hub);
  std::string result;
  update([&](Map&, Map& hubs) {
    // A folder that is already listed keeps its guid, and the one offered is ignored. Registering
    // it again also takes it out of the trash.
    result = guid_at(hubs, folder);
    if (result.empty()) {
      // The offered guid is used only when it is well formed and free; otherwise a new one is
      // made.
      result = is_guid(guid) && !hubs.has(guid) ? std::string(guid) : uuid4();
      hubs.set(result, new_entry(folder, cloud));
      return true;
    }
    Value& entry = hubs[result];
    bool changed = activate(entry);
    // An empty cloud means "not told" and leaves the recorded one alone.
    if (!cloud.empty() && entry.get("cloud").text() != cloud) {
      entry["cloud"] = cloud;
      changed = true;
    }
    return changed;
  });
  return result;
}

void unregister(std::string_view guid) {
  update([&](Map&, Map& hubs) { return hubs.erase(guid); });
}

void trash_hub(std::string_view guid) {
  update([&](Map&, Map& hubs) {
    Value& entry = listed(hubs, guid);
    if (entry.get("state").text() == "trashed") return false;
    entry["state"] = "trashed";
    entry["trashed_at"] = utc_seconds(wall_now());
    return true;
  });
}

void restore_hub(std::string_view guid) {
  update([&](Map&, Map& hubs) {
    Value& entry = listed(hubs, guid);
    // Throws when the folder is gone, before the entry is touched, so the hub stays in the trash.
    existing_folder(entry.get("path").text());
    return activate(entry);
  });
}

bool is_guid(std::string_view guid) {
  const auto allowed = [](char c) { return is_ascii_letter(c) || is_ascii_digit(c) || c == '_' || c == '-'; };
  return guid.size() >= 8 && guid.size() <= 64 && std::ranges::all_of(guid, allowed);
}

std::string guid_of(const fs::path& hub) {
  const fs::path folder = resolve(hub);
  return is_dir(folder) ? guid_at(read().hubs(), folder) : "";
}

Map entry_of(std::string_view guid) { return read().hubs().get(guid).map(); }

std::optional<double> get_retention() {
  const Contents contents = read();
  const Value& days = contents.root.get("retention_days");
  // Written as a negated range so that NaN, for which both comparisons are false, is refused too.
  if (!days.is_number() || !(days.real() >= 0 && days.real() <= MOST_DAYS)) return std::nullopt;
  return days.real();
}

void set_retention(std::optional<double> days) {
  if (days && !(*days >= 0 && *days <= MOST_DAYS)) {
    throw ValueError("retention days must be a number from 0 to 36500");
  }
  update([&](Map& root, Map&) {
    // No value is stored as null, which get_retention reads as not set.
    root.set("retention_days", days ? number_value(*days) : Value());
    return true;
  });
}

fs::path registry_folder() {
  const std::string folder = env("TARNVEL_REGISTRY_DIR");
  return folder.empty() ? home_folder() / ".tarnvel" : fs::path(folder);
}

fs::path _registry_file() { return is_runners() ? fs::path(env(LIST_ENV)) : persons_file(); }

bool is_runners() { return !env(LIST_ENV).empty(); }

void write_runners_list(const fs::path& list, const fs::path& hub, std::string_view cloud,
                        std::string_view guid, const fs::path& stands_for) {
  // The list is made anew with this one hub; whatever the file held is replaced.
  Map entry = new_entry(hub, cloud), root = new_list();
  if (!stands_for.empty()) entry.set("stands_for", stands_for.string());
  root["hubs"].make_map().set(guid, std::move(entry));
  write_text(list, json_pretty(root) + "\n");
}

fs::path place_among_code(const fs::path& hub) {
  const std::string persons = is_runners() ? entry_of(guid_of(hub)).get("stands_for").text() : "";
  // Outside a runner, or without a recorded `stands_for`, the hub stands for itself.
  return persons.empty() ? hub : fs::path(persons);
}

bool is_runners_clone(const fs::path& folder) {
  // Compares whole path parts without regard to case: `Runner-Hubs/a` matches, `runner-hubs-old/a`
  // does not.
  return std::ranges::any_of(folder,
                             [](const fs::path& part) { return lower(part.string()) == "runner-hubs"; });
}

// Reads the person's list even inside a runner, where list_hubs would show the runner's own.
Map persons_hubs() { return hubs_in(persons_file(), "active"); }

}  // namespace tarnvel::registry
