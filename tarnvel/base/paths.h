#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

/// Path rules, containment, the data folder.
///
/// Rules that differ between systems are functions of the text with a `Style`, so that both can be
/// tested anywhere.
namespace tarnvel {

namespace fs = std::filesystem;

enum class Style { POSIX, WINDOWS };
#ifdef _WIN32
inline constexpr Style HOST_STYLE = Style::WINDOWS;
#else
inline constexpr Style HOST_STYLE = Style::POSIX;
#endif
/// What stands between the folders of `PATH` and its like.
inline constexpr char PATH_SEPARATOR = HOST_STYLE == Style::WINDOWS ? ';' : ':';

/// Absolute, links followed; a tail that does not exist is kept. Never throws.
fs::path resolve(const fs::path& path);
/// The same, but `FileMissing` or `OsError` unless everything exists.
fs::path resolve_strict(const fs::path& path);
/// Without "//", "." parts and a last separator; ".." stays. With the system's own separator: for whole paths
/// that people read, never for what is stored.
std::string path_text(const fs::path& path);
/// Without "." and ".." parts, worked out from the text alone.
fs::path normalized(const fs::path& path);

/// What is left of `path` below `base`, with "/"; "" for the same path, nothing when it lies elsewhere.
/// Compares the texts by component.
std::optional<std::string> below(const fs::path& path, const fs::path& base, Style style = HOST_STYLE);
/// `below`, else the whole path with "/".
std::string shown_path(const fs::path& path, const fs::path& base, Style style = HOST_STYLE);
/// From `base` to `path` with "/" and "..", "." for the same; nothing across drives. Both absolute.
std::optional<std::string> relative(std::string_view path, std::string_view base, Style style = HOST_STYLE);
/// `relative`, else the whole path with "/".
std::string relative_path(const fs::path& path, const fs::path& base);
/// Both resolved; a folder counts as inside itself.
bool is_inside(const fs::path& path, const fs::path& folder);
/// Order by component, without regard to letter case on Windows.
bool path_less(const fs::path& a, const fs::path& b, Style style = HOST_STYLE);

/// Lower-cased, from the last "." that is not the first character: ".md"; else "".
std::string suffix(std::string_view name);
/// A leading "~" becomes the home folder.
fs::path expand_home(std::string_view path);
fs::path home_folder();

/// Follow links; false instead of an error.
bool is_file(const fs::path& path);
bool is_dir(const fs::path& path);
bool exists(const fs::path& path);
/// Whether the last name is a link, to something or to nothing. `fs::is_symlink` knows none on Windows.
bool is_link(const fs::path& path);

/// A plain file name as it is; else separators and controls (on Windows also `<>:"|?*`) become "_",
/// followed by "-" and 8 digits of the SHA-256 of `s`.
std::string safe_name(std::string_view s, Style style = HOST_STYLE);
/// Whether `safe_name` keeps the name, and people see the file: it does not begin with ".".
bool is_plain_name(std::string_view s, Style style = HOST_STYLE);

/// Where the program's own files lie: `share/tarnvel` beside the installed program, else the source
/// tree it was built from. Looked up once.
const fs::path& data_folder();
/// Its pages, styles and icons.
fs::path ui_folder();
/// For tests.
void set_data_folder(const fs::path& folder);

}  // namespace tarnvel
