/*
 * Wraps the platform layer's file calls in `std::filesystem` and `std::error_code` types. Error
 * numbers become codes of the generic category, which compare with `std::errc`, and 0 becomes "no
 * error". Dates cross the border as nanoseconds of the system clock and are converted to and from
 * the file clock.
 */
#include "tarnvel/base/entries.h"

#include <chrono>

#include "tarnvel/base/port/file.h"

namespace tarnvel {

using std::chrono::file_clock;
using std::chrono::nanoseconds;

std::error_code rename_entry(const fs::path& from, const fs::path& to) {
  return {port::replace(from, to), std::generic_category()};
}

std::error_code exchange_entries(const fs::path& one, const fs::path& other) {
  return {port::exchange(one, other), std::generic_category()};
}

void flush_tree(const fs::path& folder) {
  for (const std::string& name : port::names_in(folder)) {
    const fs::path entry = folder / name;
    // Following links could lead out of the folder or round in a circle.
    if (port::link_target(entry)) continue;
    if (port::facts_of(entry).kind == port::FileFacts::Kind::FOLDER) {
      // Entries that cannot be opened are passed over, and the rest is still flushed.
      flush_tree(entry);
    } else if (port::File file; file.open(entry, port::File::Purpose::READ) == 0) {
      file.flush();
    }
  }
  // After what it names.
  if (port::File self; self.open(folder, port::File::Purpose::READ) == 0) self.flush();
}

std::optional<fs::file_time_type> write_time(const fs::path& path) {
  const port::FileFacts facts = port::facts_of(path);
  if (facts.kind == port::FileFacts::Kind::NOTHING) return std::nullopt;
  return file_clock::from_sys(std::chrono::sys_time<nanoseconds>(facts.written));
}

void set_write_time(const fs::path& path, fs::file_time_type time) {
  port::set_write_time(path,
                       std::chrono::duration_cast<nanoseconds>(file_clock::to_sys(time).time_since_epoch()));
}

bool is_of_another_user(const fs::path& path) { return port::is_of_another_user(path); }

}  // namespace tarnvel
