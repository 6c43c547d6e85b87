#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/paths.h"

/// Builds the board page from its shell and its numbered parts, and cuts a page that was edited by hand back
/// into them.
///
/// A part's name is its layer and its file: "css/010-base.css". Sources and pages that break the rules, or
/// are no UTF-8, are a `ValueError` of one line; files that cannot be read or written an `OsError`. No state,
/// no lock, any thread.
namespace tarnvel::board_assembler {

inline constexpr std::array<std::string_view, 3> LAYERS = {"css", "html", "js"};
/// The most lines that a part should have.
inline constexpr std::size_t CAP_LINES = 1000;

/// `ui` in the data folder.
fs::path ui_dir();
/// `ui/board`, which an installed program does not have.
fs::path parts_dir();
/// `ui/board.html`.
fs::path board();

/// The layer's files in natural order, whatever they are called before their ending.
std::vector<fs::path> parts_of(std::string_view layer, const fs::path& folder = parts_dir());
/// The text of the page.
std::string assemble(const fs::path& folder = parts_dir());

/// Why the page is stale; "" when it is current, or there is no parts folder.
std::string check(const fs::path& folder = parts_dir(), const fs::path& page = board());
/// Replaces the page at once, unless it is current. True when it wrote.
bool write_if_changed(const fs::path& folder = parts_dir(), const fs::path& page = board());

using Reporter = std::function<void(const std::string& line)>;
/// Prints the line at once.
void _say(const std::string& line);
/// `write_if_changed` for a program that must go on: a rebuild or its failure is one line for `report`. Does
/// nothing without a parts folder.
bool ensure_fresh(const fs::path& folder = parts_dir(), const fs::path& page = board(),
                  const Reporter& report = _say);

/// Names and texts, in the order of the page.
using Parts = std::vector<std::pair<std::string, std::string>>;
/// The parts that a page holds. Its shell must be unchanged. Of two blocks with one name the later counts.
Parts split(std::string_view text, const fs::path& folder = parts_dir());
/// Makes the part files equal to those of the page, and deletes all others. The names of those written, then
/// "- " and the name of each one deleted. A page that cannot be split changes nothing.
std::vector<std::string> write_split(std::string_view text, const fs::path& folder = parts_dir());

struct PartSize {
  std::string name;
  std::size_t lines = 0;
  std::uintmax_t bytes = 0;
};
std::vector<PartSize> stats(const fs::path& folder = parts_dir());
/// Names and line counts of the parts above `CAP_LINES`.
std::vector<std::pair<std::string, std::size_t>> over_cap(const fs::path& folder = parts_dir());

/// The gate as a command: prints the verdict of `check`, or its error on standard error. 0 when the page is
/// current, else 1.
int main();

}  // namespace tarnvel::board_assembler
