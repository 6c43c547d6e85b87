#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "tarnvel/base/paths.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/schedule.h"
#include "tarnvel/render/common.h"

/// The site's pages of the hub and of its sections, as markdown. They only ask the disk whether a section
/// has a tracker, and never fail; any thread.
namespace tarnvel::dashboards {

/// The title of each stage's lane, by bucket: the hub's own status names where it declares some.
std::map<std::string, std::string> _lane_titles(const config::Config* cfg);

/// The title of each card's section.
using SectionMap = std::unordered_map<const cards::CardRecord*, std::string>;
/// The cards in their order, sorted into a folded table for each stage, for a page in `from_dir`. A
/// `with_section` that is not empty must know every card, and adds a column.
std::string three_lists(const common::Cards& cards, const fs::path& from_dir,
                        const schedule::KeyBuckets& key_bucket, const SectionMap& with_section = {},
                        const config::Config* cfg = nullptr);

/// How much is left to do: one line and its LF.
std::string section_effort_line(const config::Config& cfg, const schedule::Stats& s);
/// `_dashboard.md` of the section folder `name`.
std::string render_section(const config::Config& cfg, const std::string& name,
                           const std::vector<cards::CardRecord>& cards,
                           const schedule::KeyBuckets& key_bucket);

/// The open work against the time that is left: heading, four tiles, a sentence and a note.
std::string schedule_block(const config::Config& cfg, const schedule::Stats& s);
/// `index.md` of the cards folder.
std::string render_global(const config::Config& cfg, const cards::Sections& sections,
                          const schedule::KeyBuckets& key_bucket);

}  // namespace tarnvel::dashboards
