#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/resume.h"
#include "tarnvel/core/schedule.h"

/// What the briefings are made of. Lengths and cuts count characters.
namespace tarnvel::resume {

// ---- Trackers and the inbox: files kept by hand, of which nothing is refused

/// A file as it is, but for bytes that are no UTF-8.
std::string read_loosely(const fs::path& path);

using Lines = std::vector<std::string_view>;
/// The lines below each "## " heading, by the heading in lower case, in order of first appearance. Of a
/// heading that comes again the last lines count.
using Blocks = std::vector<std::pair<std::string, Lines>>;
/// The lines as one text, without a line end behind the last.
std::string joined(Lines::const_iterator begin, Lines::const_iterator end);
/// Points into `text`.
Blocks _tracker_blocks(std::string_view text);
/// The lines of the first heading that begins with `prefix`; none without one.
Lines _block(const Blocks& blocks, std::string_view prefix);
/// Runs of lines that are not blank.
std::vector<std::string> _paragraphs(const Lines& lines);
/// Lines that begin with "- ", each with the lines that continue it.
std::vector<std::string> _items(const Lines& lines);

/// A section's tracker; it need not exist.
fs::path tracker_path(const Config& cfg, const std::string& section);
/// The beginnings of a tracker's blockers that are still open.
std::vector<std::string> open_blockers(const Blocks& tracker);
int _inbox_open(const Config& cfg);
/// The open blockers of all configured sections, and the tokens of all their trackers.
std::pair<std::vector<std::string>, int> _all_blockers(const Config& cfg);

// ---- The summary

/// What is kept of a later paragraph of a tracker's next step, and of a section's next step.
inline constexpr std::size_t PARA_HEAD = 200, NEXT_HEAD = PARA_HEAD;

/// The lines of the schedule, and the sections.
std::pair<std::vector<std::string>, std::vector<SectionRow>> _sections_block(
    const Config& cfg, const cards::Sections& sections, const schedule::KeyBuckets& key_bucket);

// ---- The rest

/// The document that leads into the project; nothing when there is none.
std::optional<fs::path> index_doc(const Config& cfg);
ReadingMap _reading_map(const Config& cfg);

NextProposal _propose(const Config& cfg, const std::vector<SectionRow>& rows);

/// Whether the knowledge base keeps to its limits, and the files that are near them.
struct Budget {
  std::string verdict;
  std::vector<std::string> warn;
};
Budget read_budget(const Config& cfg);

/// A number of tokens: 999, 1.0k.
std::string _k(int n);
/// The line on what a briefing costs, beside the trackers in its place. `saved` is worked out by
/// `percent_saved` and left out when there is none.
std::string ledger_line(int tokens, std::string_view others, int other_tokens, std::optional<int> saved);
int percent_saved(int tokens, int other_tokens);

}  // namespace tarnvel::resume
