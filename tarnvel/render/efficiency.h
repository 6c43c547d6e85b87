#pragma once

#include <string>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// The site's two pages about estimated and spent hours. Pure functions that never fail; any thread.
///
/// A workday is here any day from Monday to Friday: holidays are not taken out.
namespace tarnvel::efficiency {

/// `efficiency.md`: each developer's figures with the data of their period filter, the totals of closed
/// cards, the running ones.
std::string render_efficiency(const config::Config& cfg, const cards::Sections& sections);
/// `daily-efficiency.md`: the burndown and the places and data of the day-by-day charts.
std::string render_daily_efficiency(const config::Config& cfg, const cards::Sections& sections);

}  // namespace tarnvel::efficiency
