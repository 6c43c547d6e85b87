#include "tarnvel/core/cards/log.h"

#include <algorithm>
#include <utility>

#include "tarnvel/base/text.h"
#include "tarnvel/core/packs.h"

namespace tarnvel::cards {
namespace {

using Announcement = LogLine::Announcement;

/// Removes `start` from the front; false when the text begins differently.
bool take(std::string_view& text, std::string_view start) {
  if (!text.starts_with(start)) return false;
  text.remove_prefix(start.size());
  return true;
}

/// Removes white space from the front; false when there is none.
bool take_space(std::string_view& text) {
  const std::size_t before = text.size();
  text = trim_left(text);
  return text.size() < before;
}

/// Removes a number of exactly `digits` decimal digits, of any script, from the front.
std::optional<int> take_number(std::string_view& text, int digits) {
  int number = 0;
  std::size_t pos = 0;
  for (int i = 0; i < digits; ++i) {
    if (pos == text.size()) return std::nullopt;
    const int value = digit_value(next_char(text, pos));
    if (value < 0) return std::nullopt;
    number = number * 10 + value;
  }
  text.remove_prefix(pos);
  return number;
}

bool word_at(std::string_view text, std::size_t pos) {
  return pos < text.size() && is_word(next_char(text, pos));
}

bool word_before(std::string_view text, std::size_t pos) {
  return pos > 0 && is_word(previous_char(text, pos));
}

/// The day of a line such as `- _2025-03-05 …`; nothing may go on right behind the date, and it must exist.
/// What follows it stays in `line`.
std::optional<Date> take_date(std::string_view& line) {
  line = trim_left(line);
  if (!take(line, "-")) return std::nullopt;
  take_space(line);
  if (take(line, "_")) take_space(line);
  const auto year = take_number(line, 4);
  if (!year || !take(line, "-")) return std::nullopt;
  const auto month = take_number(line, 2);
  if (!month || !take(line, "-")) return std::nullopt;
  const auto day = take_number(line, 2);
  if (!day || word_at(line, 0)) return std::nullopt;

  const Date date{std::chrono::year(*year), std::chrono::month(*month), std::chrono::day(*day)};
  if (*year == 0 || !date.ok()) return std::nullopt;
  return date;
}

/// Whether one word, such as a release's tag, and " by " follow.
bool one_word_by(std::string_view text) {
  const std::size_t end = text.find(' ');
  return end != std::string_view::npos && text.substr(end).starts_with(" by ");
}

/// Whether the text behind the date tells what was done to the card as to many others: a name of the hub's
/// was changed, or it came into a release or its guide.
bool is_upkeep(std::string_view text) {
  if (!take(text, " — ")) return false;
  if (take(text, "task type renamed ") || take(text, "task type migrated ") || take(text, "label renamed "))
    return true;
  // With an arrow the card has moved to another stage.
  if (take(text, "status migrated from ")) return text.find("→") == std::string_view::npos;
  return (take(text, "released in ") || take(text, "documented in ") ||
          take(text, "classified for release ")) &&
         one_word_by(text);
}

char ascii_lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

/// Where the name that begins at `pos` ends in the line, in any letter case; each of its blanks may be
/// missing there.
std::optional<std::size_t> name_end(std::string_view line, std::size_t pos, std::string_view folded_name) {
  while (!folded_name.empty()) {
    const bool more = pos < line.size();
    if (take(folded_name, " ")) {
      if (more && line[pos] == ' ') ++pos;
    } else if (!more) {
      return std::nullopt;
    } else if (static_cast<unsigned char>(line[pos]) < 0x80) {
      if (ascii_lower(line[pos++]) != folded_name.front()) return std::nullopt;
      folded_name.remove_prefix(1);
    } else {
      const std::size_t start = pos;
      next_char(line, pos);
      if (!take(folded_name, casefold(line.substr(start, pos - start)))) return std::nullopt;
    }
  }
  return pos;
}

/// Where the text begins that follows white space and bold markers.
std::size_t behind_markers(std::string_view line, std::size_t pos) {
  std::string_view rest = trim_left(line.substr(pos));
  while (take(rest, "*")) {
  }
  return line.size() - trim_left(rest).size();
}

/// Where the announcement that starts at `pos` ends; nothing when none does.
std::optional<std::size_t> announcement_end(std::string_view line, std::size_t pos) {
  std::string_view rest = line.substr(pos);
  if (take(rest, "->") || take(rest, "→")) return line.size() - rest.size();
  if (ascii_lower(line[pos]) != 's') return std::nullopt;

  const auto word_end = name_end(line, pos, "status");
  if (!word_end) return std::nullopt;
  rest = line.substr(*word_end);
  if (take(rest, ":")) return line.size() - rest.size();
  // A dotted path or a longer word before "=" is a field of something else.
  const bool whole_word = pos == 0 || (line[pos - 1] != '.' && !word_before(line, pos));
  take_space(rest);
  if (whole_word && take(rest, "=")) return line.size() - rest.size();
  return std::nullopt;
}

std::vector<Announcement> announcements(std::string_view line) {
  std::vector<Announcement> found;
  for (std::size_t pos = 0; pos < line.size(); ++pos) {
    // Nearly every character ends here: "-", "s" or the first byte of "→" begin an announcement.
    if (line[pos] != '-' && ascii_lower(line[pos]) != 's' && line[pos] != '\xE2') continue;
    if (const auto end = announcement_end(line, pos)) found.push_back({pos, behind_markers(line, *end)});
  }
  return found;
}

/// Whether one of the names stands there.
bool is_named(const LogLine& line, const Announcement& place, const std::vector<std::string>& names) {
  return std::ranges::any_of(names, [&](const std::string& name) {
    const auto end = name_end(line.text, place.name, name);
    return end && !(word_before(line.text, *end) && word_at(line.text, *end));
  });
}

/// The first announcement of one of the names; null when there is none.
const Announcement* first_of(const LogLine& line, const std::vector<std::string>& names) {
  const auto first = std::ranges::find_if(
      line.announcements, [&](const Announcement& place) { return is_named(line, place, names); });
  return first != line.announcements.end() ? &*first : nullptr;
}

/// Whether the line tells of a move to a status of the stage. What the system wrote, "→ **To Test** by" or
/// "status=To Test", holds the name of that day, which is an alias since the status was renamed.
bool leads_to(const LogLine& line, const std::vector<std::string>& names,
              const std::vector<std::string>& earlier_names) {
  return std::ranges::any_of(line.announcements, [&](const Announcement& place) {
    const char before = line.text[place.name - 1];
    return is_named(line, place, names) ||
           ((before == '*' || before == '=') && is_named(line, place, earlier_names));
  });
}

void add_name(std::vector<std::string>& names, std::string_view name) {
  if (!trim(name).empty()) names.push_back(casefold(name));
}

/// Whether the hub has renamed a status that was called so. Its pack's aliases were never names.
bool was_name(const Config& cfg, const std::string& alias) {
  const auto has_it = [&](const config::StatusEntry& status) { return contains(status.aliases, alias); };
  return std::ranges::any_of(cfg.statuses, has_it) &&
         !(cfg.pack && std::ranges::any_of(cfg.pack->statuses, has_it));
}

}  // namespace

StatusNames::StatusNames(const Config& cfg) {
  for (std::size_t i = 0; i < by_stage.size(); ++i) {
    const std::string_view stage = config::BUCKETS[i];
    for (const config::StatusEntry& entry : cfg.stage_statuses(stage)) {
      add_name(by_stage[i], entry.name);
      if (stage == "totest") add_name(review, entry.name);
      if (stage == "done") add_name(closed, entry.name);
      for (const std::string& alias : entry.aliases) {
        add_name(by_stage[i], alias);
        if (stage == "totest" && was_name(cfg, alias)) add_name(earlier_review, alias);
        if (stage == "done" && was_name(cfg, alias)) add_name(earlier_closed, alias);
      }
    }
  }
}

std::vector<LogLine> log_lines(const Lines& body) {
  std::vector<LogLine> log;
  for (const std::string_view line : body) {
    std::string_view rest = line;
    const auto day = take_date(rest);
    if (!day) continue;
    const bool upkeep = is_upkeep(rest);
    log.push_back({*day, line, upkeep ? std::vector<Announcement>() : announcements(line), upkeep});
  }
  return log;
}

DodCount dod_count(const Lines& body) {
  DodCount count;
  bool inside = false;
  for (const std::string_view line : body) {
    std::string_view heading = trim(line);
    if (take(heading, "##") && take_space(heading) && take(heading, "✅") && take_space(heading) &&
        lower(heading) == "done when") {
      inside = true;
      continue;
    }
    if (!inside) continue;
    std::string_view rest = line;
    if (take(rest, "##") && take_space(rest)) break;
    rest = trim_left(line);
    if (!take(rest, "-")) continue;
    take_space(rest);
    const bool ticked = take(rest, "[x]") || take(rest, "[X]");
    if ((ticked || take(rest, "[ ]")) && take_space(rest)) {
      ++count.total;
      if (ticked) ++count.done;
    }
  }
  return count;
}

std::vector<Flip> flip_history(const StatusNames& names, const std::vector<LogLine>& log) {
  std::vector<Flip> history;
  for (const LogLine& line : log) {
    // Each stage counts with its first mention; the one that starts last wins, then the greater name.
    std::pair<std::size_t, std::string_view> winner;
    for (std::size_t i = 0; i < names.by_stage.size(); ++i) {
      const Announcement* first = first_of(line, names.by_stage[i]);
      if (first) winner = std::max(winner, {first->start, config::BUCKETS[i]});
    }
    if (!winner.second.empty()) history.emplace_back(line.day, winner.second);
  }
  return history;
}

std::optional<Date> finish_date(const StatusNames& names, const std::vector<LogLine>& log,
                                std::string_view bucket) {
  if (bucket != "done" && bucket != "totest") return std::nullopt;
  std::optional<Date> review, closed, last;
  for (const LogLine& line : log) {
    if (!line.upkeep) last = line.day;
    if (leads_to(line, names.review, names.earlier_review)) review = line.day;
    if (leads_to(line, names.closed, names.earlier_closed)) closed = line.day;
  }
  return review ? review : closed ? closed : last;
}

std::optional<Date> last_log_date(const std::vector<LogLine>& log) {
  std::optional<Date> latest;
  for (const LogLine& line : log) latest = std::max(latest, std::optional(line.day));
  return latest;
}

DodCount dod_count(std::string_view body) { return dod_count(lines_unicode(body)); }

std::vector<Flip> flip_history(const Config& cfg, std::string_view body) {
  return flip_history(StatusNames(cfg), log_lines(lines_unicode(body)));
}

std::optional<Date> finish_date(const Config& cfg, std::string_view body, std::string_view bucket) {
  return finish_date(StatusNames(cfg), log_lines(lines_unicode(body)), bucket);
}

std::optional<Date> last_log_date(std::string_view body) {
  return last_log_date(log_lines(lines_unicode(body)));
}

}  // namespace tarnvel::cards
