#pragma once

#include <optional>
#include <ostream>
#include <string>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/schedule.h"

/// The state of the work as text: for people, and for the briefing at session start, which finds its lines by
/// their first signs.
namespace tarnvel::summary {

/// Prints the whole hub, or `only` one section, named in any letter case. `sections` are those of
/// `cards::collect`, `key_bucket` those of the whole hub. Without `out` it goes to standard output. Keeps no
/// state; any thread.
void print_summary(const config::Config& cfg, const cards::Sections& sections,
                   const schedule::KeyBuckets& key_bucket, const std::optional<std::string>& only = {},
                   std::ostream* out = nullptr);

}  // namespace tarnvel::summary
