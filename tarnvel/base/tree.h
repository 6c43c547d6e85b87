#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <vector>

#include "tarnvel/base/paths.h"

/// Finds files in a folder and in those below it.
namespace tarnvel {

enum class FileLinks { SKIP, TAKE };

/// Regular files below the folder, as names relative to it with "/", in natural order. `enter` and `take`
/// decide by the name of a folder or file; linked folders are never entered. It reads the `most_folders`
/// nearest folders: somebody else's files may name the whole disk. What cannot be read is left out.
std::vector<std::string> files_below(const fs::path& folder,
                                     const std::function<bool(const std::string&)>& enter,
                                     const std::function<bool(const std::string&)>& take,
                                     FileLinks links = FileLinks::SKIP, std::size_t most_folders = 5'000);

}  // namespace tarnvel
