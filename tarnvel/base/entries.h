#pragma once

#include <filesystem>
#include <optional>
#include <system_error>

/// Names, dates and owners of files, where `std::filesystem` will not do on Windows: its `rename` gives no
/// reason and gives up at a virus scanner's first glance, and its dates are whole seconds. Nothing here
/// throws.
namespace tarnvel {

namespace fs = std::filesystem;

/// Gives a file or a folder another path on the same disk; a file that has it already is replaced.
std::error_code rename_entry(const fs::path& from, const fs::path& to);

/// Gives each of two entries on the same disk the other's path, at once. Fails where the system or the disk
/// cannot.
std::error_code exchange_entries(const fs::path& one, const fs::path& other);

/// Puts a folder with all below it on the disk, as far as the system can.
void flush_tree(const fs::path& folder);

/// The file's date, links followed; nothing when there is no such file.
std::optional<fs::file_time_type> write_time(const fs::path& path);
/// As far as we may.
void set_write_time(const fs::path& path, fs::file_time_type time);

/// Whether it belongs to a user of this machine who is neither us nor the administrator; of a link itself.
bool is_of_another_user(const fs::path& path);

}  // namespace tarnvel
