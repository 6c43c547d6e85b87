/*
 * Turns the runner's folder into paths, status reports and log lines. The path functions create
 * the parent folders they need, so even a caller who only asks for a path may change the disk.
 * Reports combine stored JSON with what is true at the moment, such as whether a process lives or
 * a program file exists. Processes share this folder, so claiming an account and rotating the log
 * each happen under a file lock, with the state checked again inside it.
 */
#include <algorithm>

#include "tarnvel/base/console.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/machine.h"
#include "tarnvel/machine/store.h"

namespace tarnvel::runner {

namespace {

constexpr std::string_view INVENTORY = "agents.json";

fs::path own_path(const fs::path& name) {
  const fs::path path = logon_service::runner_dir() / name;
  // Who writes there learns of a failure; who only looks need not.
  std::error_code ignored;
  fs::create_directories(path.parent_path(), ignored);
  return path;
}

// A log whose size cannot be read, such as a missing one, counts as not full; so does one of
// exactly the limit.
bool is_full(const fs::path& log) {
  std::error_code missing;
  const std::uintmax_t size = fs::file_size(log, missing);
  return !missing && size > logon_service::LOG_MAX_BYTES;
}

void rotate(const fs::path& log) {
  constexpr double LOCK_WAIT = 2;  // seconds
  const FileLock lock(log.parent_path() / "rotation.lock", LOCK_WAIT);
  if (!is_full(log)) return;  // another process was first
  const auto numbered = [&](int n) {
    return n == 0 ? log : fs::path(log).replace_extension(std::to_string(n) + ".log");
  };
  // From the highest number down, so that no log lands on one that has yet to move. With three
  // backups 2 becomes 3, 1 becomes 2, and the live x.log becomes x.1.log.
  for (int n = logon_service::LOG_BACKUPS; n > 0; --n) rename_entry(numbered(n - 1), numbered(n));
}

// Whether the program is found is looked up now; the other fields are as the inventory recorded
// them.
Value agent_status(const Value& entry) {
  return Map{{"harness", field_text(entry.get("id"))},     {"label", field_text(entry.get("label"))},
             {"found", is_file(entry.get("path").text())}, {"version", field_text(entry.get("version"))},
             {"path", entry.get("path").text()},           {"models", entry.get("models").list()}};
}

}  // namespace

// A damaged state file is left out of the report, but damaged pairings make the whole call throw.
Value status_report() {
  const fs::path folder = logon_service::runner_dir();
  List states, pairings;
  for (const std::string& name : list_names(folder)) {
    if (!name.starts_with("state-") || !name.ends_with(".json")) continue;
    Map state = store::read_map(name);
    if (state.empty()) continue;
    // Worked out anew on each report, and replaces any "live" that the file itself holds.
    state["live"] = pid_is_from(state.get("pid").integer(), folder / name);
    states.push_back(std::move(state));
  }
  for (const Pairing& pairing : read_pairings()) pairings.push_back(pairing.to_json());
  return Map{{"states", std::move(states)}, {"pairings", std::move(pairings)}};
}

fs::path _paused_flag() { return own_path("paused"); }
fs::path _kill_flag() { return own_path("kill"); }
fs::path _inventory_cache() { return own_path(INVENTORY); }
fs::path _audit_root() { return own_path("ledger"); }
fs::path state_file(std::string_view key) { return own_path("state-" + safe_name(key) + ".json"); }
fs::path runner_pid_file(std::string_view key) { return own_path("runner-" + safe_name(key) + ".lock"); }
fs::path outbox_file(std::string_view key) { return own_path("outbox-" + safe_name(key) + ".json"); }
fs::path clones_folder(std::string_view key) { return own_path(fs::path("runner-hubs") / safe_name(key)); }
// The folder of the clones may not exist yet: only its parent, "runner-hubs", is created here.
fs::path clones_list(std::string_view key) { return clones_folder(key) / "registry.json"; }

// Gives 0 when the account now belongs to this process, else the pid of the one that holds it. The
// store's lock makes the check and the write one step, so two starting runners cannot both claim
// it.
std::int64_t take_account(std::string_view key) {
  const FileLock held = store::lock();
  const fs::path file = runner_pid_file(key);
  const std::int64_t holder = is_file(file) ? parse_int(read_bytes(file)).value_or(0) : 0;
  // Our own pid is no obstacle, so a process may take its account again.
  if (holder != own_pid() && pid_is_from(holder, file)) return holder;
  write_private(file, std::to_string(own_pid()) + "\n");
  return 0;
}

std::string as_line(std::string_view text) {
  const std::string whole = collapse(text);
  std::string line;
  for (std::size_t pos = 0; pos < whole.size();) {
    const char32_t c = next_char(whole, pos);
    // Control characters would act on a terminal that shows the log, so each becomes a visible
    // replacement character. The loop has no step of its own because next_char moves `pos`.
    append_char(line, is_control(c) ? U'\uFFFD' : c);
  }
  return line;
}

std::string log_line(std::string_view key, std::string_view text) {
  const std::string line =
      format_time(to_local(wall_now()), "%Y-%m-%d %H:%M:%S ").append(key) + " " + as_line(text);
  try {
    const fs::path log = logon_service::log_file();
    if (is_full(log)) rotate(log);
    append_line(log, line);
  } catch (const OsError& error) {
    // A failed rotation or write costs the line its place in the file, but the caller still gets
    // it back.
    swallowed("runner log", error);
  }
  return line;
}

Value harness_status(std::string_view id, bool force) { return harness::program_status(id, force); }

List agents_status(const List& inventory) {
  List rows;
  for (const Value& entry : inventory) rows.push_back(agent_status(entry));
  return rows;
}

Value claude_status() {
  const Map cache = store::read_map(INVENTORY);
  for (const Value& entry : cache.get("inventory").list()) {
    if (entry.get("id").text() == harness::DEFAULT_ID) return agent_status(entry);
  }
  // With no usable inventory entry, one of just id and label gives a row with the same fields.
  return agent_status(Map{{"id", harness::DEFAULT_ID}, {"label", harness::get(harness::DEFAULT_ID).label}});
}

}  // namespace tarnvel::runner
