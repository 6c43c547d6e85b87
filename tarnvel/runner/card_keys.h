#pragma once

#include <string>
#include <vector>

#include "tarnvel/base/paths.h"

/// Who makes cards at the same time on two machines gives them the same keys.
namespace tarnvel::runner {

/// Theirs stay. New cards of the clone whose keys are also those of new cards in `others`, a commit that is
/// not merged yet, get the next free ones, and what the clone's own commits say of them follows. Changes the
/// files; a line for people about each card. `Error` when the hub cannot be read.
std::vector<std::string> give_free_keys(const fs::path& clone, const std::string& others);

}  // namespace tarnvel::runner
