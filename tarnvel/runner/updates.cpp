#include "tarnvel/runner/updates.h"

#include <algorithm>

#include "tarnvel/base/about.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/runner.h"

namespace tarnvel::runner {

namespace {

/// Empty, and so the lowest, unless the text is dotted numbers.
std::vector<std::int64_t> numbers_of(std::string_view version) {
  std::vector<std::int64_t> numbers;
  for (const std::string_view part : split(version, ".")) {
    if (part.empty() || !std::ranges::all_of(part, is_ascii_digit)) return {};
    numbers.push_back(*parse_int(part));
  }
  return numbers;
}

/// The last line that the program printed. `ProcessError` when it fails.
std::string last_line_of(const std::string& what, const std::vector<std::string>& argv, double timeout,
                         const fs::path& cwd = {}) {
  const RunResult result = run(argv, {.cwd = cwd, .timeout = timeout});
  if (result.state == RunResult::State::TIMED_OUT)
    throw ProcessError(what + " did not end within " + short_number(timeout) + " s");
  const std::string output =
      decode_lossy(result.ok() ? result.out : result.out + "\n" + result.err + result.error);
  const std::string line(lines_lf(trim(output)).back());
  if (!result.ok())
    throw ProcessError(what + " failed — " + field_text(line, "exit code " + std::to_string(result.code)));
  return line;
}

}  // namespace

std::string Installation::version() const {
  try {
    return field_text(json_parse(read_bytes(root_ / "release.json")).get("version"));
  } catch (const Error&) {
    return "";
  }
}

std::optional<Release> Installation::newer_release(const Cloud& cloud) const {
  const std::optional<Release> release = cloud.offered_release();
  return release && is_newer(release->version) ? release : std::nullopt;
}

void Installation::install(const Cloud& cloud, const Release& release,
                           const release_verify::KeyRing& ring) const {
  constexpr double LOCK_WAIT = 600;  // seconds
  make_folders(logon_service::runner_dir());
  const FileLock lock(logon_service::runner_dir() / "update.lock", LOCK_WAIT);
  if (!is_newer(release.version)) return;  // another process was first

  const std::string archive = cloud.download(release);
  const auto verdict = release_verify::verify_release(release.name, sha256_hex(archive), release.signature,
                                                      release.key_id, ring);
  if (!verdict.ok) throw RuntimeError(collapse(verdict.why));

  const fs::path fresh = beside(".new");
  try {
    unpack(archive, fresh);
    check(fresh);
    swap_in(fresh);
  } catch (const Error& error) {
    remove_tree(fresh);
    throw RuntimeError(error.message() + " — nothing installed");
  }
}

bool Installation::is_newer(std::string_view other) const {
  return numbers_of(other) > std::max(numbers_of(version()), numbers_of(ENGINE_VERSION));
}

void Installation::unpack(const std::string& archive, const fs::path& folder) const {
  constexpr double TIMEOUT = 300;
  const std::string name = "archive-" + random_hex(8);
  if (!remove_tree(folder))
    throw OsError("what an earlier update left cannot be removed: " + folder.string());
  make_folders(folder);
  write_private(folder / name, archive);
  last_line_of("unpacking the release", {"tar", "-xf", name, "--no-same-owner", "--strip-components=1"},
               TIMEOUT, folder);
  remove_tree(folder / name);
}

void Installation::check(const fs::path& folder) const {
  constexpr double TIMEOUT = 60;
  // The signature does not cover the version that the cloud named: an old release, well signed, may come.
  const std::string said =
      last_line_of("the new engine", {(folder / "bin" / program_.filename()).string(), "--version"}, TIMEOUT);
  const std::string reported = said.substr(said.rfind(' ') + 1);
  if (!is_newer(reported))
    throw RuntimeError("the release holds the engine " + literal(reported) + ", which is not newer");
  if (!is_file(folder / "release.json")) throw RuntimeError("the release holds no release.json");

  // Unpacked into a shared folder such as ~/.local, the engine must not take that folder's place.
  for (const char* part : {"", "bin", "share"}) {
    for (const std::string& name : list_names(root_ / part)) {
      const bool is_ours = name.starts_with("tarnvel") || name.starts_with("dovrask") || name == ".DS_Store";
      if (is_ours || tarnvel::exists(folder / part / name)) continue;
      throw RuntimeError((root_ / part / name).string() +
                         " is no part of the engine, whose whole folder an update replaces");
    }
  }
}

void Installation::swap_in(const fs::path& folder) const {
  const fs::path former = beside(".old");
  flush_tree(folder);
  if (!exchange_entries(root_, folder)) {
    remove_tree(former);
    rename_entry(folder, former);
    return;
  }
  // Killed between these two, it leaves a machine without an engine: `_child_specs` brings the former one
  // back.
  remove_tree(former);
  std::error_code error = rename_entry(root_, former);
  if (!error) {
    error = rename_entry(folder, root_);
    if (error) rename_entry(former, root_);
  }
  if (error) throw OsError(root_.string() + " cannot be replaced (" + error.message() + ")", error.value());
}

std::string update_engine() {
  if (package_info().kind != "archive") {
    throw RuntimeError("this engine was not installed by the runner — update it where it came from");
  }
  const std::vector<Pairing> pairings = read_pairings();
  if (pairings.empty())
    throw RuntimeError("no account is paired on this machine — updates come from its cloud");
  const Cloud cloud(pairings.front());
  const Installation installation;
  const std::optional<Release> release = installation.newer_release(cloud);
  if (!release) return "· up to date";
  installation.install(cloud, *release);
  return "✔ updated to " + installation.version();
}

std::string update_agent() {
  constexpr double TIMEOUT = 840;
  const harness::Runtime& runtime = harness::get(harness::DEFAULT_ID);
  const std::string exe = runtime.resolve_exe();
  if (exe.empty()) throw RuntimeError(runtime.label + " was not found on this machine");
  const std::string said = last_line_of("claude update", {exe, "update"}, TIMEOUT);
  harness::probe_inventory(_inventory_cache(), true);
  return "✔ " + field_text(said, runtime.label + " is up to date");
}

}  // namespace tarnvel::runner
