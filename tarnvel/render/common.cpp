/*
 * Builds the pieces of markdown and HTML from which the pages are put together. Text is escaped
 * for the place it goes to: `link_title` serves tooltips, `_md_cell` table cells and
 * `escape_attribute` the titles of folds. Lists of cards hold pointers to the caller's records,
 * and the cell functions each turn one record into the text of one column.
 */
#include "tarnvel/render/common.h"

#include <algorithm>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"

namespace tarnvel::common {
namespace {

constexpr std::string_view TILE =
    R"(<div style="flex:1 1 130px;padding:10px 14px;text-align:center;background:var(--md-code-bg-color);)"
    R"(border-radius:10px"><div style="font-size:1.6em;font-weight:800;color:{colour}">{value}</div>)"
    R"(<div style="font-size:.7em;opacity:.75">{label}</div></div>)";

/// Any text between the quotes of a markdown link, also in a table. Backslashes would be shown there.
std::string link_title(std::string_view text) {
  std::string title;
  for (const char c : collapse(text)) {
    // `|` becomes `&#124;`. The listed characters are ASCII, so the bytes of a longer UTF-8 letter
    // never match and `c` is never negative here.
    if (contains(std::string_view("&<>\"'\\|`*_[](){}!"), c)) {
      title += "&#" + std::to_string(c) + ";";
    } else {
      title += c;
    }
  }
  return title;
}

}  // namespace

// The result points into `cards`, which must outlive it and must not grow or be reordered
// meanwhile.
Cards cards_of(const std::vector<cards::CardRecord>& cards) {
  Cards found;
  found.reserve(cards.size());
  for (const cards::CardRecord& card : cards) found.push_back(&card);
  return found;
}

Cards all_cards(const cards::Sections& sections) {
  Cards found;
  for (const cards::SectionCards& section : sections) {
    for (const cards::CardRecord& card : section.cards) found.push_back(&card);
  }
  return found;
}

// The spelling counts: a hub with "None" is still planned in hours.
bool is_checklist(const config::Config& cfg) { return cfg.scheduling == "none"; }

bool is_rated(const cards::CardRecord& card) { return card.estimated || !card.unscheduled; }

std::string day_text(const Date& day, std::string_view pattern) {
  return format_time(std::chrono::sys_days(day), pattern);
}

std::string hour_figure(double hours) { return schedule::hfmt(round_to(hours, 1)) + "h"; }

std::string uni_bar(int percent) {
  // The division rounds down, so 99 gives 9 and the bar is full only from 100. A percent of 1
  // gives 0 and is lifted to 1.
  const int filled = percent > 0 ? std::clamp(percent / 10, 1, 10) : 0;
  std::string bar;
  for (int i = 0; i < 10; ++i) bar += i < filled ? "█" : "░";
  return bar;
}

std::string bar_cell(double percent) {
  // Capped before the cast, since infinity has no defined value as an `int`. The figure keeps the
  // uncapped percent: 600 shows a full bar and 600%.
  const int capped = static_cast<int>(clamp(round_even(percent), 0, 100));
  return "`" + uni_bar(capped) + "` **" + fixed(percent, 0) + "%**";
}

std::string tile(const Value& value, std::string_view label, std::string_view colour) {
  // The colour goes in unescaped, so it must not be text from a card.
  return fill(TILE, {{"colour", std::string(colour)},
                     {"value", escape_markup(text_form(value))},
                     {"label", escape_markup(label)}});
}

std::string list_block(std::string_view title, std::string_view kind, const Lines& columns, const Lines& rows,
                       bool expanded) {
  std::string block = expanded ? "???+ " : "??? ";
  block += std::string(kind) + " \"" + escape_attribute(one_line(title)) + "\"\n\n";
  block += "    | " + join(columns, " | ") + " |\n    |";
  for (std::size_t i = 0; i < columns.size(); ++i) block += "---|";
  block += '\n';
  // Four spaces keep a row inside the fold. Rows are not escaped here, so their cells must be
  // already.
  for (const std::string& row : rows) block.append("    ").append(row) += '\n';
  return block;
}

std::string header_block(const schedule::Stats& stats, bool counts_only) {
  return "**Progress** " + bar_cell(counts_only ? stats.pct : stats.wpct) + " · " +
         std::to_string(stats.total) + (counts_only ? " step(s): " : " card(s): ") +
         schedule::bucket_counts(stats) + "\n";
}

std::string _link(const cards::CardRecord& card, const fs::path& from_dir) {
  const std::string path = relative_path(card.path, from_dir);
  const std::string tooltip = card.task.empty() ? "" : " \"" + link_title(card.task) + "\"";
  // The whole path is encoded, then its slashes are put back. A literal `%2F` in a file name has
  // become `%252F` by then and stays as it is.
  return "[" + _md_cell(card.key) + "](" + replace_all(percent_encode(path), "%2F", "/") + tooltip + ")";
}

std::string _md_cell(std::string_view text, std::size_t limit) {
  std::string plain = collapse(text);
  // Cut before escaping, so the limit counts shown characters and no entity is split. The mark is
  // one of them: a limit of 5 keeps 4 characters.
  if (limit > 0 && length(plain) > limit) plain = std::string(first(plain, limit - 1)) + "…";
  std::string cell;
  cell.reserve(plain.size());
  for (const char c : escape_markup(plain)) {
    if (std::string_view("\\|`*_[]{").find(c) != std::string_view::npos) cell += '\\';
    cell += c;
  }
  return cell;
}

std::string assignee_cell(const cards::CardRecord& card) {
  return card.assignee.empty() ? "—" : _md_cell(card.assignee, 24);
}

std::string est_cell(const cards::CardRecord& card) {
  // An unscheduled card shows no hours even if somebody estimated it.
  if (card.node || card.unscheduled) return "—";
  return (card.estimated ? "" : "≈") + schedule::hfmt(card.est) + "h";
}

std::string deps_cell(const cards::CardRecord& card, const schedule::KeyBuckets& key_bucket) {
  if (card.node) return "—";
  if (card.deps.empty()) return "🟢";
  Lines shown;
  bool all_done = true;
  for (const std::string& key : card.deps) {
    // A key that is missing from the buckets gets the sign of a card not started, and so keeps the
    // leading 🟢 away.
    const std::string_view bucket = schedule::dependency_bucket(key_bucket, key);
    all_done = all_done && bucket == "done";
    shown.push_back(std::string(schedule::bucket_icon(bucket)) + " " + _md_cell(key));
  }
  return (all_done ? "🟢 " : "") + join(shown, ", ");
}

}  // namespace tarnvel::common
