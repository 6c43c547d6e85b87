/*
 * Reads and changes JSON files in the runner's folder. An edit holds one lock, shared by all these
 * files, from reading to writing, so that no other edit is lost in between; plain reads take no
 * lock.
 */
#include "tarnvel/machine/store.h"

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/logon_service.h"

namespace tarnvel::runner::store {

Value read(std::string_view name, const Value& if_missing) {
  const fs::path file = logon_service::runner_dir() / name;
  try {
    Value content = json_parse_any(read_bytes(file));
    // Callers may rely on the kind they asked for: a list where an object belongs counts as
    // damage.
    if (content.kind() != if_missing.kind()) throw ParseError(if_missing.is_list() ? "no list" : "no object");
    return content;
  } catch (const FileMissing&) {
    return if_missing;
  } catch (const ValueError& error) {
    throw ParseError(file.string() + " is damaged (" + error.message() + ") — mend or delete it");
  }
}

Map read_map(std::string_view name) {
  try {
    return read(name, Map()).map();
  } catch (const Error&) {
    return {};
  }
}

FileLock lock() {
  constexpr double WAIT = 10;  // seconds
  // The lock file needs its folder first.
  make_folders(logon_service::runner_dir());
  return FileLock(logon_service::runner_dir() / "machine.lock", WAIT);
}

void edit(std::string_view name, const Value& if_missing, const std::function<void(Value&)>& change) {
  const FileLock held = lock();
  Value content = read(name, if_missing);
  const std::string before = json_pretty(content);
  change(content);
  // An edit without effect leaves the file untouched.
  if (const std::string after = json_pretty(content); after != before)
    write_private(logon_service::runner_dir() / name, after + "\n");
}

}  // namespace tarnvel::runner::store
