#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/core/request_history.h"

/// Restores the Requests that an agent changed in the files themselves.
///
/// Reads on all cores, and never throws: what fails is one line on standard error.
namespace tarnvel::request {

struct RequestSnapshot {
  struct Card : card_marks::Card {
    std::vector<std::string> blocks;  // the Request, and any further section of that name
    std::string other;                // the Request's second version, while nobody has chosen after a merge
    std::string next_heading;         // the line that follows the first; may be empty
  };

  std::map<std::string, std::string> notes;  // of persons' edits, by the names of their files
  std::optional<Ends> ends;                  // of the hub's history; nothing when git did not answer
  std::vector<Card> cards;
  std::set<fs::path> files;  // of all cards, also of those without a Request
};

/// Before a job: every Request that somebody has written.
RequestSnapshot snapshot(const fs::path& hub);
/// For a job that begins while another runs: that one's agent may have changed a Request already, so what its
/// snapshot knows counts, and `later` adds only the cards that are new.
RequestSnapshot merged(RequestSnapshot earlier, const RequestSnapshot& later);

/// After it: puts each Request back that differs, with one log entry, and gives a warning for each. It names
/// a copy of the card as it was, for what a person writes in an editor meanwhile looks like an agent's. What
/// a person wrote through the engine stays, and so does what git knows to be a person's (`History`). Where
/// both changed a Request they are merged; where git cannot, any text will do that leaves nothing out on
/// which all agree, and adds nothing. While git does not answer, nothing is written, and the warning says so,
/// as it says why words could not be put back.
std::vector<std::string> enforce(const fs::path& hub, const RequestSnapshot& snap,
                                 const std::string& job_id = "", std::optional<Date> today = {});

}  // namespace tarnvel::request
