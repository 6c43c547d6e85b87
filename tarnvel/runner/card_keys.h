#pragma once

#include <string>

#include "tarnvel/base/paths.h"

/// Who makes cards at the same time on two machines gives them the same keys.
namespace tarnvel::runner {

/// Theirs stay. New cards of the clone whose keys are also those of new cards in `others`, a commit that is
/// not merged yet, get the next free ones, and what the clone's own commits say of them follows. Changes the
/// files; gives a line for people about it, or "". `Error` when the hub cannot be read.
std::string give_free_keys(const fs::path& clone, const std::string& others);

/// Whether a card that came to the clone between the commits `from` and `to` has the key of one that lies
/// uncommitted in `persons`, another clone of the hub.
bool is_key_in_use(const fs::path& clone, const std::string& from, const std::string& to,
                   const fs::path& persons);

}  // namespace tarnvel::runner
