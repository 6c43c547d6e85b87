#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/schedule.h"

/// Small builders of markdown and HTML for the generated pages. Pure functions that never fail; any thread.
namespace tarnvel::common {

/// Records are told apart by their place, as keys may repeat.
using Cards = std::vector<const cards::CardRecord*>;
using Lines = std::vector<std::string>;

/// Colours of figures. The skin knows them by these spellings.
inline constexpr char PLAIN[] = "var(--md-typeset-color)", GREY[] = "#9e9e9e", BLUE[] = "#2962ff",
                      VIOLET[] = "#7e57c2", GREEN[] = "#00c853", ORANGE[] = "#ff9800",
                      DEEP_ORANGE[] = "#ff5722", RED[] = "#ff1744";

Cards cards_of(const std::vector<cards::CardRecord>& cards);
/// Section after section.
Cards all_cards(const cards::Sections& sections);
/// Whether the hub counts steps instead of hours.
bool is_checklist(const config::Config& cfg);

/// Whether the card's hours can be compared with its estimate. Types that nobody plans, like a spike, have
/// none unless somebody gave it.
bool is_rated(const cards::CardRecord& card);

/// "07 Mar 2025", or as a pattern of `format_time` says.
std::string day_text(const Date& day, std::string_view pattern = "%d %b %Y");
/// Rounded to one decimal, with the unit: "7.5h".
std::string hour_figure(double hours);
/// Ten characters, of which at least one is filled above 0.
std::string uni_bar(int percent);
/// The bar as a code span, then the figure in bold; above 100 the bar is full.
std::string bar_cell(double percent);
/// One figure with its label, on one line without LF.
std::string tile(const Value& value, std::string_view label, std::string_view colour);
/// A fold of the given admonition kind around a table; `rows` are whole lines. Ends with one LF.
std::string list_block(std::string_view title, std::string_view kind, const Lines& columns, const Lines& rows,
                       bool expanded);
/// Progress and the number of cards in each stage: one line and its LF.
std::string header_block(const schedule::Stats& stats, bool counts_only);

/// A link to the card's page from a page in `from_dir`, fit for a table cell, with the card's title as
/// tooltip.
std::string _link(const cards::CardRecord& card, const fs::path& from_dir);
/// Any text as one table cell that shows it as it is, cut to `limit` characters unless that is 0. Not for
/// headings: the table of contents would show its backslashes as numbers.
std::string _md_cell(std::string_view text, std::size_t limit = 0);
std::string assignee_cell(const cards::CardRecord& card);
/// With "≈" before a fallback estimate.
std::string est_cell(const cards::CardRecord& card);
/// The dependencies with the signs of their stages, behind 🟢 when none is open.
std::string deps_cell(const cards::CardRecord& card, const schedule::KeyBuckets& key_bucket);

}  // namespace tarnvel::common
