#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

/// A card's progress log in fields: who did what, when, and what was said with it. Any thread.
namespace tarnvel::card_history {

/// What the guard around an agent writes when it reopens a card that the agent has closed.
inline constexpr std::string_view REVERT_LOG = "⚠ agent-set Done — reverted to {status} (job {job_id})";

struct Entry {
  std::string date;  // YYYY-MM-DD; "", like the next three, when the entry does not tell
  /// Of a move by the stage it led to: accepted, sentBack, handedOver, started or moved. Else reopened, by
  /// the guard around an agent; changed, when fields were set; or noted.
  std::string kind;
  std::string status;  // where a move led
  std::string by;
  std::string words;  // said with it; of a noted entry all of it
  std::vector<std::pair<std::string, std::string>> fields;
  std::string text;  // as it stands in the file

  /// Without empty `fields`.
  Value to_json() const;
};

/// The entries below "## Progress log" in a card's text, the newest first. `type` is the card's.
std::vector<Entry> entries(const config::Config& cfg, std::string_view type, std::string_view text);

struct HandOver {
  std::string since, by;  // a date and a name; "" when the card does not tell
};
/// How a card in review got there.
HandOver hand_over(const config::Config& cfg, const cards::CardRecord& card);

}  // namespace tarnvel::card_history
