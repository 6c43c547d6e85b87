/*
 * Reads the progress log of a card back into fields. The log is cut out of the text, split into
 * items and turned round, and each item is tried as a move, then as a change of fields, then as
 * the guard's note, and is otherwise a plain note. Some entries get their meaning only from a
 * neighbour, so `entries` corrects kinds while it walks from new to old. `hand_over` walks the
 * same way, but stops at the hand-over that counts and falls back on the card's record when the
 * log shows none.
 */
#include "tarnvel/core/card_history.h"

#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"

namespace tarnvel::card_history {
namespace {

using config::Config;
using config::StatusEntry;

constexpr std::string_view HEADING = "## progress log";
constexpr std::string_view ACCEPTED = "ACCEPTED ";

/// The text below the log's heading.
std::string_view log_of(std::string_view text) {
  std::size_t start = find_line(text, "## ");
  while (start < text.size()) {
    const std::size_t line_end = std::min(text.find('\n', start), text.size());
    const std::size_t next = std::min(find_line(text, "## ", line_end), text.size());
    // The heading is compared in lower case and without trailing space, so "## Progress Log" is
    // found as well.
    if (lower(trim_right(text.substr(start, line_end - start))) == HEADING)
      return text.substr(line_end, next - line_end);
    start = next;
  }
  return {};
}

/// The list items of the log, the newest first; lines that go on belong to theirs.
std::vector<std::string_view> items_of(std::string_view log) {
  std::vector<std::string_view> items;
  // A mark counts only in the first column, so an indented list stays part of the item above it.
  const auto begins_item = [&](std::size_t pos) {
    const std::string_view mark = log.substr(pos, 2);
    return (mark == "- " || mark == "* ") && (pos == 0 || log[pos - 1] == '\n');
  };
  // Goes on line by line. Without a further line break the position becomes `log.size()`, which
  // ends the loops.
  const auto next_item = [&](std::size_t pos) {
    while (pos < log.size() && !begins_item(pos)) pos = std::min(log.find('\n', pos), log.size() - 1) + 1;
    return pos;
  };
  for (std::size_t start = next_item(0); start < log.size();) {
    const std::size_t end = next_item(start + 1);
    // Drops the mark and trims the rest: "- a\n  b\n- c" gives "a\n  b" and "c".
    items.push_back(trim(log.substr(start + 1, end - start - 1)));
    start = end;
  }
  std::ranges::reverse(items);
  return items;
}

// The statuses of the card's own type come first, then those of the hub.
const StatusEntry* status_named(const Config& cfg, std::string_view type, std::string_view name) {
  const StatusEntry* own = config::find_status(cfg.status_table_for(std::string(type)), name);
  return own ? own : config::find_status(cfg.status_table, name);
}

void set_move(const Config& cfg, std::string_view type, std::string_view status, Entry& entry) {
  const StatusEntry* known = status_named(cfg, type, status);
  // A name that the settings do not know is kept as written, and its kind is then "moved".
  entry.status = known ? known->name : std::string(trim(status));
  const std::string stage = known ? known->stage : "";
  entry.kind = stage == "done"     ? "accepted"
               : stage == "revise" ? "sentBack"
               : stage == "totest" ? "handedOver"
               : stage == "inprog" ? "started"
                                   : "moved";
}

/// "→ **To Test** by mira (web board): try it on a Friday", with or without the bold type.
bool read_move(const Config& cfg, std::string_view type, Entry& entry) {
  // The groups are the acceptance, the bold name, the plain name, the person and the words. A
  // plain name ends before " by ", ": " or " — ". The person ends as early as possible, so in "by
  // ines: done by night" the second " by " stays in the words. A remark in brackets after the name
  // is dropped.
  static const Pattern MOVE(
      R"(\A(ACCEPTED )?(?:→|->)[ \t]*(?:\*\*(.+?)\*\*|(.+?)(?= by |: | — |\z))(?: by (.+?)(?: \([^()]*\))?)?(?:(?:: | — )(.*))?\z)",
      Pattern::DOT_ALL);
  const auto match = MOVE.match_at(entry.text);
  if (!match) return false;
  const auto group = [&](std::size_t number) { return group_text(entry.text, *match, number); };
  set_move(cfg, type, group(2).empty() ? group(3) : group(2), entry);
  // The prefix decides even when the hub no longer has the status, for which `set_move` has just
  // said "moved".
  if (!group(1).empty()) entry.kind = "accepted";
  entry.by = group(4);
  entry.words = group(5);
  return true;
}

/// "['a', 'b']" is "a, b".
std::string shown_value(std::string_view value) {
  if (value == "None") return "";
  return value.starts_with('[') ? replace_all(replace_all(replace_all(value, "'", ""), "[", ""), "]", "")
                                : std::string(value);
}

/// "status=To Test, evidence.pr=12 by mira (web board) — try it".
bool read_change(const Config& cfg, std::string_view type, Entry& entry) {
  // The name may not contain " by " and must be followed by brackets, so the last " by " before
  // them counts: in "task=stop by name by ines (cli)" the value is "stop by name".
  static const Pattern CHANGE(
      R"(\A((?:evidence\.)?\w[\w-]*=.*?) by ((?:(?! by ).)+?) \([^()]*\)(?: — (.*))?\z)", Pattern::DOT_ALL);
  // A comma separates fields only where a name and "=" follow, so "task=Sort, then stop, labels=x"
  // has two fields, not three.
  static const Pattern NEXT_FIELD(R"(, (?=(?:evidence\.)?\w[\w-]*=))");
  const auto match = CHANGE.match_at(entry.text);
  if (!match) return false;
  const std::string_view set = group_text(entry.text, *match, 1);
  entry.kind = "changed";
  entry.by = group_text(entry.text, *match, 2);
  entry.words = group_text(entry.text, *match, 3);
  const auto add = [&](std::string_view pair) {
    const std::size_t equals = pair.find('=');
    const std::string_view name = pair.substr(0, equals), value = pair.substr(equals + 1);
    if (name == "status") {
      // Replaces the kind "changed": setting the status is a move, whatever else was set with it.
      set_move(cfg, type, value, entry);
    } else {
      entry.fields.emplace_back(name, shown_value(value));
    }
  };
  std::size_t start = 0;
  for (const Pattern::Match& separator : NEXT_FIELD.all(set)) {
    add(set.substr(start, separator[0].start - start));
    start = separator[0].end;
  }
  add(set.substr(start));
  // A move brings the progress of its status.
  if (!entry.status.empty())
    std::erase_if(entry.fields, [](auto& field) { return field.first == "progress"; });
  return true;
}

Entry read_entry(const Config& cfg, std::string_view type, std::string_view item) {
  // The underscores, the date and the dash after it may be missing, as in entries written by hand;
  // without a date the whole item is the text.
  static const Pattern DATED(R"(\A_?(\d{4}-\d\d-\d\d)[ \t]+(?:[—–-][ \t]+)?(.*?)_?\z)", Pattern::DOT_ALL);
  // Takes a name only before the first colon or long dash, so a " by " in what was said later
  // names nobody.
  static const Pattern AUTHOR(R"(\A[^:—]*? by ((?:(?! by )[^:—,()])+?)(?: \(|[:,]| —|\z))");
  Entry entry;
  entry.text = item;
  if (const auto match = DATED.match_at(item)) {
    entry.date = group_text(item, *match, 1);
    entry.text = group_text(item, *match, 2);
  }
  // Both leave the entry untouched when they return false, so the next reading starts afresh.
  if (read_move(cfg, type, entry) || read_change(cfg, type, entry)) return entry;
  // Compares only the part before the first placeholder, since status and job differ from entry to
  // entry.
  if (entry.text.starts_with(REVERT_LOG.substr(0, REVERT_LOG.find('{')))) {
    entry.kind = "reopened";
    return entry;
  }
  entry.kind = "noted";
  entry.words = entry.text;
  if (const auto match = AUTHOR.match_at(entry.text)) entry.by = group_text(entry.text, *match, 1);
  return entry;
}

/// Whether somebody only took their own decision back: the card is in review again as it was.
bool takes_back(const Entry& entry, const Entry& before) {
  return entry.kind == "handedOver" && entry.words.empty() && !entry.by.empty() &&
         (before.kind == "accepted" || before.kind == "sentBack") && before.by == entry.by &&
         before.date == entry.date;
}

}  // namespace

Value Entry::to_json() const {
  Map json = {{"date", date}, {"kind", kind}, {"status", status}, {"by", by}, {"words", words}};
  List pairs;
  for (const auto& [name, value] : fields) pairs.push_back(List{name, value});
  if (!pairs.empty()) json.set("fields", std::move(pairs));
  json.set("text", text);
  return json;
}

std::vector<Entry> entries(const Config& cfg, std::string_view type, std::string_view text) {
  std::vector<Entry> read;
  bool was_reopened = false;
  for (const std::string_view item : items_of(log_of(text))) {
    Entry& entry = read.emplace_back(read_entry(cfg, type, item));
    // The walk goes from new to old, so the entry before this one in `read` is the later one; it
    // loses its "handedOver".
    if (read.size() > 1 && takes_back(read[read.size() - 2], entry)) read[read.size() - 2].kind = "moved";
    if (entry.kind == "reopened") {
      // Stays set across notes and field changes until the next older move, which is the one that
      // the guard took back.
      was_reopened = true;
    } else if (!entry.status.empty()) {
      // An agent closed it, which was no acceptance.
      if (was_reopened && entry.kind == "accepted" && !entry.text.starts_with(ACCEPTED)) entry.kind = "moved";
      was_reopened = false;
    }
  }
  return read;
}

HandOver hand_over(const Config& cfg, const cards::CardRecord& card) {
  try {
    const std::string text = read_text(card.path);
    Entry later;
    for (const std::string_view item : items_of(log_of(text))) {
      Entry entry = read_entry(cfg, card.type, item);
      // Stops once `later` is a hand-over that the entry before it does not explain as a decision
      // taken back. Otherwise the walk goes on to the older one, whose date and name then count.
      if (later.kind == "handedOver" && !takes_back(later, entry)) break;
      later = std::move(entry);
    }
    // Asked again after the loop, because the hand-over may be the oldest entry or there may be
    // none.
    if (later.kind == "handedOver") return {later.date, later.by};
  } catch (const Error&) {
    // its record tells the day all the same
  }
  // The record knows days but no names: the last flip to review counts, else the last activity.
  const auto move = std::find_if(card.history.rbegin(), card.history.rend(),
                                 [](const cards::Flip& flip) { return flip.second == "totest"; });
  if (move != card.history.rend()) return {date_text(move->first), ""};
  return {card.lastActivity ? date_text(*card.lastActivity) : "", ""};
}

}  // namespace tarnvel::card_history
