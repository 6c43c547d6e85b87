#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/value.h"

/// Stages, status entries, transitions. Pure functions; any thread.
namespace tarnvel::config {

/// The stages of a card, in their order on the board.
inline constexpr std::array<std::string_view, 5> BUCKETS = {"todo", "inprog", "totest", "revise", "done"};

struct StatusEntry {
  std::string name;
  std::string stage;  // one of BUCKETS
  int progress = 0;
  std::vector<std::string> aliases;
  std::optional<int> wip;

  bool operator==(const StatusEntry&) const = default;
};
Value to_json(const StatusEntry& entry);
/// The entry whose name or alias is `word`, without regard to letter case and blanks around; null when
/// there is none.
const StatusEntry* find_status(const std::vector<StatusEntry>& table, std::string_view word);
/// The name of the first status of one of the BUCKETS; "" when the table has none.
std::string first_status(const std::vector<StatusEntry>& table, std::string_view bucket);

/// Each entry's name, then its aliases.
std::vector<std::string> _names_of(const std::vector<StatusEntry>& entries);
std::vector<StatusEntry> _stage_of(const std::vector<StatusEntry>& table, std::string_view stage);

/// For each status that has a rule, in file order, the statuses that may follow it.
using Transitions = std::vector<std::pair<std::string, std::vector<std::string>>>;

/// The bucket that a stage word names (backlog, active, review, rework, closed, or a bucket itself; letter
/// case and blanks around do not matter); nothing for any other value.
std::optional<std::string> stage_id(const Value& raw);

/// Reads a `transitions` value against its status table; null gives none. Names and aliases match folded;
/// the result holds the table's own names, without repeats and the status itself. For a wrong value `fail`
/// gets the text, which begins with `prefix`, and must throw.
Transitions parse_transitions(const Value& raw, const std::vector<StatusEntry>& table,
                              const std::string& prefix, const std::function<void(std::string)>& fail);

}  // namespace tarnvel::config
