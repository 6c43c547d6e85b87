#pragma once

#include <array>
#include <string>
#include <string_view>

#include "tarnvel/base/value.h"
#include "tarnvel/core/config.h"

/// Rewrites a card's markdown for the site. Pure functions that never fail; any thread.
namespace tarnvel::injections {

/// The page of a card, whose front matter is `meta`: its badge, the review form while it waits for its test,
/// the view toggle when it holds a request, then its text with the log as a table and technical detail
/// folded. Any other page comes back as it is.
std::string transform_page(const config::Config& cfg, std::string_view markdown, const Value& meta);

/// Hours and stage at a glance, from the `card` mapping of the front matter. Like the two that follow, HTML
/// that ends with an empty line.
std::string _card_badge(const config::Config& cfg, const Value& card);
/// The fields of accepting or sending back; `review.js` brings them to life. While more reviews come first,
/// the button to accept names the next one, as the status in `card` has it.
std::string _review_block(const config::Config& cfg, std::string_view key, const Value& card = {});
/// The buttons that close and open the technical folds, and their script.
std::string _readmode_toggle(const config::Config& cfg);
/// That `script` element alone.
std::string readmode_script(const config::Config& cfg);

inline constexpr std::array<std::string_view, 6> TECH_SECTION_PREFIXES = {
    "## 🔧", "## 🗄", "## ✅ Test cases", "## 📎", "## Execution & Progress", "## Summary"};
inline constexpr std::string_view TECH_FOLD_TITLE = "🔧 Technical details — click to expand";

/// Folds what stands between "## Execution & Progress" and the line "**Progress log:**".
std::string _collapse_execution_rules(std::string_view md);
/// The entries below that line as a table, the last one first; what else follows it stands below the table.
std::string _progress_log_table(std::string_view md);
bool _is_tech_heading(std::string_view heading);
/// Folds the body of every technical section; headings within the request begin none.
std::string _fold_technical_sections(std::string_view md);

}  // namespace tarnvel::injections
