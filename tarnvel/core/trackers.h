#pragma once

#include <string>

#include "tarnvel/base/paths.h"

/// Reads the section trackers that people and agents keep by hand.
namespace tarnvel::trackers {

/// The first line of content below "## Immediate next step" in the section's `_progress.md`, without list
/// marks, at most 200 characters. "" when there is no tracker or it names none. `OsError` or `DecodeError`
/// when the tracker cannot be read.
std::string immediate_next_step(const fs::path& section_dir);

}  // namespace tarnvel::trackers
