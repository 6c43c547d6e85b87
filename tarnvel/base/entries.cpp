#include "tarnvel/base/entries.h"

#include <chrono>

#include "tarnvel/base/port/file.h"

namespace tarnvel {

using std::chrono::file_clock;
using std::chrono::nanoseconds;

std::error_code rename_entry(const fs::path& from, const fs::path& to) {
  return {port::replace(from, to), std::generic_category()};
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

}  // namespace tarnvel
