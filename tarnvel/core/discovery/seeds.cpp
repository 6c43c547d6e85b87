/*
 * Makes seeds of cards from a requirement and its small text attachments by their lists and
 * headings alone. Each text is first split at its list items, and at its "## " headings only when
 * it has no items. A requirement that yields nothing either way becomes one card, while such an
 * attachment adds none.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/discovery/shared.h"

namespace tarnvel::discovery {
namespace {

constexpr std::size_t MOST_SEEDS = 60;
constexpr std::uintmax_t LARGEST_TEXT = 1024 * 1024;

Seed make_seed(std::string_view heading, std::string_view line, std::string_view below) {
  Map card = {{"title", _title(line)}};
  // A title that had to be cut keeps its words in the summary.
  const bool whole = card.get("title").text() == collapse(line);
  // A title that was kept whole with nothing below it gives an empty text here, and the card then
  // gets no summary.
  const std::string summary(trim((whole ? "" : std::string(line) + "\n") + std::string(below)));
  if (!summary.empty()) card.set("summary", summary);
  return {_title(heading), std::move(card)};
}

/// A card for each line that `start` matches, with its first group as the title and all down to the next such
/// line or the next heading of one or two marks as the summary.
std::vector<Seed> seeds_at(std::string_view text, const Pattern& start) {
  std::vector<Seed> seeds;
  std::string_view heading, title;
  std::string below;
  // Ends the card being collected. Without a title it only drops the collected lines, which is how
  // text before the first match disappears.
  const auto finish = [&] {
    if (!trim(title).empty()) seeds.push_back(make_seed(heading, title, below));
    title = {};
    below.clear();
  };
  bool in_code = false;
  for (const std::string_view line : lines_lf(text)) {
    // The switch comes before matching, so list items and "# " comments inside a fenced block stay
    // part of the summary.
    if (trim_left(line).starts_with("```")) in_code = !in_code;
    const auto match = in_code ? std::nullopt : start.match_at(line);
    if (match || (!in_code && (line.starts_with("# ") || line.starts_with("## ")))) {
      // This must run before `heading` changes: with "# A", "- one", "# B", the card "one" belongs
      // under "A".
      finish();
      if (match) title = group_text(line, *match, 1);
      if (line.starts_with("# ")) heading = line.substr(2);
    } else {
      below.append(line).append("\n");
    }
  }
  finish();
  return seeds;
}

std::vector<Seed> seeds_in(std::string_view text) {
  // Marker and checkbox stay out of the group: "- [x] Pay" and "3) Pay" both give "Pay".
  static const Pattern ITEM(R"((?:[-*+]|\d+[.)])[ \t]+(?:\[[ xX]\][ \t]+)?(.*))"), HEADING("## (.*)");
  if (const auto front = front_matter(text)) text.remove_prefix(front->end);
  std::vector<Seed> seeds = seeds_at(text, ITEM);
  return seeds.empty() ? seeds_at(text, HEADING) : seeds;
}

bool is_small_text(const fs::path& file) {
  std::error_code ignored;
  const std::string kind = suffix(file.filename().string());
  // On an error `file_size` gives the largest value of its type, so a file of unknown size counts
  // as too large.
  return (kind == ".md" || kind == ".txt") && is_file(file) && fs::file_size(file, ignored) <= LARGEST_TEXT;
}

}  // namespace

std::vector<Seed> seeds_of(const std::string& requirement, const std::vector<fs::path>& attachments) {
  const std::string words = fold_newlines(requirement);
  std::vector<Seed> seeds = seeds_in(words);
  if (const std::string_view all = trim(words); seeds.empty() && !all.empty()) {
    const std::string_view line = all.substr(0, all.find('\n'));
    seeds.push_back(
        {"", {{"title", _title(line.starts_with("# ") ? line.substr(2) : line)}, {"summary", all}}});
  }
  for (const fs::path& file : attachments) {
    if (!is_small_text(file)) continue;
    constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
    std::string text = read_text(file, {.lossy = true});
    // Left in place, the mark would hide a heading or list item on the first line.
    if (text.starts_with(BYTE_ORDER_MARK)) text.erase(0, BYTE_ORDER_MARK.size());
    std::ranges::move(seeds_in(text), std::back_inserter(seeds));
  }
  // The requirement's seeds come first, so a surplus is cut from the end of the attachments.
  seeds.resize(std::min(seeds.size(), MOST_SEEDS));
  return seeds;
}

}  // namespace tarnvel::discovery
