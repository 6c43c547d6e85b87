#pragma once

#include <string>
#include <string_view>

#include "tarnvel/base/paths.h"

/// Reads the section trackers that people and agents keep by hand.
namespace tarnvel::trackers {

/// The step that a new section's tracker names. It says nothing once the section has cards.
inline constexpr std::string_view FIRST_STEP =
    "Author this section's first cards (agent discovery proposes them; the manager approves).";

/// The first line of content below "## Immediate next step" in the section's `_progress.md`, without list
/// marks, at most 200 characters. "" when there is no tracker or it names none. `OsError` or `DecodeError`
/// when the tracker cannot be read.
std::string immediate_next_step(const fs::path& section_dir);
/// The same to be shown beside the section: once it has cards, what people wrote below `FIRST_STEP` counts.
/// "" for a tracker that cannot be read too.
std::string shown_next_step(const fs::path& section_dir, bool has_cards);

}  // namespace tarnvel::trackers
