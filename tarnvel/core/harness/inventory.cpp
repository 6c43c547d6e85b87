/*
 * Finds the agent programs on this machine and remembers them in two ways. The whole list goes
 * into a cache file with the time of the search and is taken from there for a day, as long as the
 * programs still exist; otherwise each runtime is resolved, asked for its version and its models,
 * and the file is written anew. The status of one program is kept apart from that, in memory, for
 * ten minutes and behind a mutex. Callers can force a new look in both cases.
 */
#include <map>
#include <mutex>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/harness/dialect.h"

namespace tarnvel::harness {
namespace {

constexpr auto INVENTORY_AGE = std::chrono::hours(24);
constexpr double STATUS_AGE_S = 600, VERSION_WAIT_S = 10;

/// The first dotted number that the program prints; "" without one.
std::string version_of(const std::string& exe) {
  // At least one dot is needed, so "build 7 of 1.4.12" gives "1.4.12" and not "7".
  static const Pattern dotted(R"([0-9]+(?:\.[0-9]+)+)");
  RunOptions options;
  options.env = agent_environment();
  options.timeout = VERSION_WAIT_S;
  const RunResult result = run({exe, "--version"}, options);
  // The output of a failed run is not searched, so a number in an error text cannot pass for a
  // version.
  const auto found = result.ok() ? dotted.search(result.out) : std::nullopt;
  return found ? std::string(group_text(result.out, *found, 0)) : "";
}

std::vector<std::string> models_of(const Runtime& runtime, const std::string& exe) {
  try {
    // When set, this replaces the question to the program: {"codex-cli": ["a", "b"]} gives a and b
    // for that runtime.
    const std::string listed = env("TARNVEL_HARNESS_MODELS");
    if (listed.empty()) return dialect_of(runtime)->models(exe);
    std::vector<std::string> names;
    const Value by_runtime = json_parse(listed);
    for (const Value& name : by_runtime.get(runtime.id).list()) names.push_back(text_form(name));
    return names;
  } catch (const Error& error) {
    swallowed("The models of " + runtime.label + " are not known", error);
    return {};
  }
}

}  // namespace

std::optional<List> fresh_inventory(const fs::path& cache) {
  Value stored;
  try {
    stored = json_parse(read_bytes(cache));
  } catch (const Error&) {
    return {};
  }
  const std::optional<Time> at = parse_time(stored.get("at").text());
  const Value& inventory = stored.get("inventory");
  // A time in the future is refused, since its negative age would pass for fresh. An empty list is
  // refused too, so a machine without agents is searched at every call.
  if (!at || *at > wall_now() || wall_now() - *at >= INVENTORY_AGE || inventory.list().empty()) return {};
  const auto is_there = [](const Value& entry) { return is_file(entry.get("path").text()); };
  // One program that is gone discards the whole list.
  return std::ranges::all_of(inventory.list(), is_there) ? std::optional(inventory.list()) : std::nullopt;
}

List probe_inventory(const fs::path& cache, bool force, const std::function<void(const std::string&)>& log) {
  if (auto known = force ? std::nullopt : fresh_inventory(cache)) return *known;

  List inventory;
  for (const Runtime& runtime : runtimes()) {
    const std::string exe = runtime.resolve_exe();
    if (exe.empty()) {
      if (log) log(runtime.label + ": not found");
      continue;
    }
    const std::string version = version_of(exe);
    const std::vector<std::string> models = models_of(runtime, exe);
    if (log) {
      log(runtime.label + (version.empty() ? "" : " " + version) + ": " + exe +
          (models.empty() ? "" : " — " + join(models, ", ")));
    }
    inventory.push_back(Map{{"id", runtime.id},
                            {"models", models},
                            {"engine", runtime.engine},
                            {"label", runtime.label},
                            {"path", exe},
                            {"version", version}});
  }
  try {
    make_folders(cache.parent_path());
    write_private(cache, json_pretty(Map{{"at", utc_seconds(wall_now())}, {"inventory", inventory}}) + "\n");
  } catch (const OsError& error) {
    // The search has succeeded all the same, so the caller still gets its list.
    swallowed("The list of agent programs was not saved", error);
  }
  return inventory;
}

Map program_status(std::string_view runtime_id, bool force) {
  struct Known {
    double at;
    Map status;
  };
  static std::mutex mutex;
  static std::map<std::string, Known> known;

  const Runtime& runtime = get(runtime_id);
  if (!force) {
    const std::lock_guard lock(mutex);
    // The key is the bare id, so "codex-cli" and "codex-cli:mini" share one entry.
    const auto found = known.find(runtime.id);
    if (found != known.end() && mono_now() - found->second.at < STATUS_AGE_S) return found->second.status;
  }
  // The lock is not held while the program runs. Two callers may both ask it, and the later answer
  // stays.
  const std::string exe = runtime.resolve_exe();
  const Map status = {{"harness", runtime.id},
                      {"found", !exe.empty()},
                      {"path", exe},
                      {"version", exe.empty() ? "" : version_of(exe)}};
  const std::lock_guard lock(mutex);
  known[runtime.id] = {mono_now(), status};
  return status;
}

}  // namespace tarnvel::harness
