/*
 * Finds the next step in a section's tracker by reading line by line and returning the first
 * content below the right heading. Both public functions share one search and differ in the line
 * it passes over and in what an unreadable file does.
 */
#include "tarnvel/core/trackers.h"

#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::trackers {

namespace {

constexpr std::size_t LONGEST = 200;  // characters

std::string_view without_marks(std::string_view line) {
  line = trim(line);
  // A line of marks alone, such as "---", has no other character; the minimum then removes all of
  // it.
  line.remove_prefix(std::min(line.find_first_not_of("-*> "), line.size()));
  return trim(line);
}

std::string next_step(const fs::path& section_dir, std::string_view passed_over) {
  const fs::path tracker = section_dir / config::TRACKER_FILENAME;
  if (!tarnvel::exists(tracker) || (is_link(tracker) && !repository::is_page(tracker))) return "";
  const std::string text = read_text(tracker);
  bool inside = false;
  for (const std::string_view line : lines_unicode(text)) {
    if (line.starts_with("## ")) {
      // Another "## " heading ends the search until the right one returns; "### " counts as
      // content.
      inside = lower(line).starts_with("## immediate next step");
    } else if (inside) {
      if (const std::string_view step = without_marks(line); !step.empty() && step != passed_over) {
        return std::string(first(step, LONGEST));
      }
    }
  }
  return "";
}

}  // namespace

std::string immediate_next_step(const fs::path& section_dir) { return next_step(section_dir, ""); }

std::string shown_next_step(const fs::path& section_dir, bool has_cards) {
  try {
    return next_step(section_dir, has_cards ? FIRST_STEP : "");
  } catch (const Error&) {
    return "";  // the rest of the section is worth showing without it
  }
}

}  // namespace tarnvel::trackers
