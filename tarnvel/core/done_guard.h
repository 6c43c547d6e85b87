#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/core/card_marks.h"

/// Reopens the cards that an agent closed: only a person's acceptance closes a card.
///
/// Keeps no state, reads on all cores, and never throws: what fails is one line on standard error.
namespace tarnvel::done_guard {

/// Every acceptance leaves this on the card.
inline constexpr std::string_view ACCEPT_MARK = "ACCEPTED →";

struct CardState : card_marks::Card {
  std::string stage, status, type, finished;
  std::size_t accepts = 0;      // marks anywhere in the file
  std::size_t fingerprint = 0;  // of its text
};
using DoneSnapshot = std::vector<CardState>;

/// Before a job: the readable cards, in the order of `cards::collect`.
DoneSnapshot snapshot(const fs::path& hub);

/// For a job that begins while another runs: a card that the other one's agent has closed meanwhile counts as
/// `earlier` has it.
DoneSnapshot merged(const DoneSnapshot& earlier, DoneSnapshot later);

/// After it: each of these cards that is closed now, was not then and has no new acceptance goes back to
/// review with one log entry; a node, and a card whose type has no review, to its former status. One that has
/// another place or key by now is found again; one whose status and type are the same stays. A finish date
/// that was set since goes. Gives a warning for each.
std::vector<std::string> enforce(const fs::path& hub, DoneSnapshot snap, const std::string& job_id = "",
                                 std::optional<Date> today = {});

}  // namespace tarnvel::done_guard
