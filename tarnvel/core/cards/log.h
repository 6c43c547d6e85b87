#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/core/cards.h"

/// The readings of a card's body for those who read many bodies: lines are cut once, status names prepared
/// once. Pure functions; any thread.
namespace tarnvel::cards {

using Lines = std::vector<std::string_view>;

/// The hub's status names, ready to be looked for in log lines.
struct StatusNames {
  explicit StatusNames(const Config& cfg);

  /// Names and aliases, by position in `config::BUCKETS`.
  std::array<std::vector<std::string>, config::BUCKETS.size()> by_stage;
  /// Names alone, of the stages "totest" and "done".
  std::vector<std::string> review, closed;
  /// What those were called before the hub renamed them: it keeps such names as aliases.
  std::vector<std::string> earlier_review, earlier_closed;
};

/// A list item that begins with a date.
struct LogLine {
  /// A place that announces a status: an arrow, "Status:" or "status =".
  struct Announcement {
    std::size_t start;
    std::size_t name;  // where the status name is to begin
  };

  Date day;
  std::string_view text;
  std::vector<Announcement> announcements;
  /// It says nothing about the work: a name of the hub's was changed, or the card came into a release.
  bool upkeep = false;
};
std::vector<LogLine> log_lines(const Lines& body);

DodCount dod_count(const Lines& body);
std::vector<Flip> flip_history(const StatusNames& names, const std::vector<LogLine>& log);
std::optional<Date> finish_date(const StatusNames& names, const std::vector<LogLine>& log,
                                std::string_view bucket);
std::optional<Date> last_log_date(const std::vector<LogLine>& log);

}  // namespace tarnvel::cards
