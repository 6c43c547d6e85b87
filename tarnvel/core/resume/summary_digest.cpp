/*
 * Turns the summary's section states into plain rows and returns them beside the schedule lines.
 * One helper copies a state into a row, shortening the next step and keeping the nodes that wait
 * for a person; the entry function applies it to the states in the order they come.
 */
#include <algorithm>
#include <array>

#include "tarnvel/base/text.h"
#include "tarnvel/core/resume/shared.h"
#include "tarnvel/core/summary.h"

namespace tarnvel::resume {
namespace {

/// Phases of stories and epics that wait for a person.
constexpr std::array<std::string_view, 3> ATTENTION_STATES = {"Submitted", "Needs attention",
                                                              "Ready for your review"};

SectionRow row_of(const summary::Section& section) {
  SectionRow row = {.name = section.name,
                    .title = section.title,
                    .header = section.header,
                    .next = summary::shortened(section.next, NEXT_HEAD),
                    .in_progress = section.in_progress(),
                    .attention = {},
                    .startable = {}};
  // The phase must equal a listed state exactly, so a title that merely contains "Submitted" adds
  // nothing here.
  for (const summary::Node& node : section.nodes) {
    if (contains(ATTENTION_STATES, node.phase)) row.attention.push_back(node.line);
  }
  for (const summary::Startable& card : section.startable) row.startable.push_back({card.key, card.estimate});
  return row;
}

}  // namespace

std::pair<std::vector<std::string>, std::vector<SectionRow>> _sections_block(
    const Config& cfg, const cards::Sections& sections, const schedule::KeyBuckets& key_bucket) {
  std::vector<SectionRow> rows;
  std::ranges::transform(summary::section_states(cfg, sections, key_bucket), std::back_inserter(rows),
                         row_of);
  // The schedule lines are made from the sections on their own; they do not depend on the rows.
  return {summary::schedule_lines(cfg, sections), std::move(rows)};
}

}  // namespace tarnvel::resume
