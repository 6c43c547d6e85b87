/*
 * Reads trackers and the inbox, which are loosely written Markdown, and draws the open blockers
 * and the number of open inbox entries from them. Text is split into blocks by heading, a block is
 * found by the beginning of its heading, and its lines are then grouped into items or paragraphs.
 * Blocks hold views into the text, so the text must outlive them.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/resume/shared.h"

namespace tarnvel::resume {
namespace {

// Longest part of a blocker that is passed on, its "- " included.
constexpr std::size_t BLOCKER_HEAD = 400;
/// A blocker is open when it says so here.
constexpr std::size_t BLOCKER_STATE = 80;

// A lone "\r" is blank too, which matters because files are read with their carriage returns kept.
bool is_blank(std::string_view line) { return trim(line).empty(); }

}  // namespace

std::string read_loosely(const fs::path& path) { return read_text(path, {.lossy = true, .keep_cr = true}); }

std::string joined(Lines::const_iterator begin, Lines::const_iterator end) {
  std::string text;
  for (auto line = begin; line != end; ++line) {
    if (line != begin) text += '\n';
    text += *line;
  }
  return text;
}

// Lines before the first "## " heading are dropped. When a heading comes again, the block keeps
// its first place but holds the later lines.
Blocks _tracker_blocks(std::string_view text) {
  Blocks blocks;
  Lines* current = nullptr;
  for (const std::string_view line : lines_lf(text)) {
    if (line.starts_with("## ")) {
      std::string key = folded(line.substr(3));
      auto block = std::ranges::find(blocks, key, &Blocks::value_type::first);
      // Inserting may move the blocks, so the pointer to the current one is taken anew afterwards.
      if (block == blocks.end()) block = blocks.insert(block, {std::move(key), {}});
      current = &block->second;
      current->clear();
    } else if (current) {
      current->push_back(line);
    }
  }
  return blocks;
}

// The prefix must be given folded, as the keys are. The first match in order wins, and no match
// gives an empty block.
Lines _block(const Blocks& blocks, std::string_view prefix) {
  const auto block =
      std::ranges::find_if(blocks, [&](const auto& entry) { return entry.first.starts_with(prefix); });
  return block != blocks.end() ? block->second : Lines();
}

std::vector<std::string> _paragraphs(const Lines& lines) {
  std::vector<std::string> paragraphs;
  auto start = std::ranges::find_if_not(lines, is_blank);
  while (start != lines.end()) {
    const auto end = std::find_if(start, lines.end(), is_blank);
    paragraphs.push_back(joined(start, end));
    start = std::find_if_not(end, lines.end(), is_blank);
  }
  return paragraphs;
}

// An item ends at a blank line or at the next "- " in the first column. Indented points stay in
// their item; text after a blank line belongs to none.
std::vector<std::string> _items(const Lines& lines) {
  const auto begins = [](std::string_view line) { return line.starts_with("- "); };
  std::vector<std::string> items;
  auto start = std::ranges::find_if(lines, begins);
  while (start != lines.end()) {
    const auto end = std::find_if(start + 1, lines.end(),
                                  [&](std::string_view line) { return begins(line) || is_blank(line); });
    items.push_back(joined(start, end));
    start = std::find_if(end, lines.end(), begins);
  }
  return items;
}

fs::path tracker_path(const Config& cfg, const std::string& section) {
  return cfg.cards / section / config::TRACKER_FILENAME;
}

std::vector<std::string> open_blockers(const Blocks& tracker) {
  std::vector<std::string> open;
  for (const std::string& item : _items(_block(tracker, "blockers"))) {
    // Capitals count and word limits do not: "REOPENED" is open, "open" is not.
    if (first(item, BLOCKER_STATE).find("OPEN") != std::string_view::npos) {
      open.emplace_back(first(item, BLOCKER_HEAD));
    }
  }
  return open;
}

int _inbox_open(const Config& cfg) {
  const fs::path inbox = cfg.cards / "_inbox.md";
  if (!is_file(inbox)) return 0;
  const std::string text = read_loosely(inbox);
  return static_cast<int>(std::ranges::count_if(
      _block(_tracker_blocks(text), "open"), [](std::string_view line) { return line.starts_with("- "); }));
}

std::pair<std::vector<std::string>, int> _all_blockers(const Config& cfg) {
  std::vector<std::string> blockers;
  int tokens = 0;
  for (const std::string& section : cfg.section_order) {
    const fs::path tracker = tracker_path(cfg, section);
    if (!repository::is_page(tracker)) continue;
    const std::string text = read_loosely(tracker);
    // Counted for the whole page, even when it has no open blocker.
    tokens += knowledge::est_tokens(text);
    for (const std::string& blocker : open_blockers(_tracker_blocks(text))) {
      blockers.push_back("[" + section + "] " + blocker);
    }
  }
  return {std::move(blockers), tokens};
}

}  // namespace tarnvel::resume
