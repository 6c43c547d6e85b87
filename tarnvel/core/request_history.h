#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/core/card_marks.h"
#include "tarnvel/core/request.h"

/// What persons did to the Requests of cards, as far as git knows.
///
/// An agent can have made only what came into being during its job. Every version that was in the clone
/// before, on any branch or in a stash, and every one that came from a remote since, is a person's: the names
/// in commits tell nothing. Any thread; where git does not answer, a `NoAnswer`.
namespace tarnvel::request {

struct NoAnswer : RuntimeError {
  NoAnswer() : RuntimeError("git did not answer") {}
};

/// A Request without its trailing white space; "" stands for none.
using Words = std::string;
/// The Request of a card, and any further section of that name.
std::vector<RequestSection> request_sections(std::string_view text);
std::vector<Words> requests_of(std::string_view text);
Words first_of(const std::vector<Words>& blocks);

/// What git makes of both. Of a conflict it takes both sides, and says so.
Words merge(const Words& ours, const Words& base, const Words& theirs, bool& has_conflict);

/// Where the history of the hub's clone ends; nowhere without a repository.
struct Ends {
  std::string head = std::string(40, '0');  // the checkout's commit, or what git writes for none
  std::vector<std::string> all;             // of the branches, here and on remotes, and of the stashes
};
Ends find_ends(const fs::path& hub);

/// By one commit; in `gained` by a line of them, up to the newest. One that merely carries the words on is
/// none, nor is one without the card.
struct Change {
  std::string commit;
  std::vector<Words> replaced = {};  // all versions since the change began, the oldest first; at least one
  std::vector<Words> after = {};     // with any further section

  const Words& words() const {
    static const Words NONE;
    return after.empty() ? NONE : after.front();
  }
};

struct History {
  card_marks::Marks marks;  // of the card
  // Below the hub: where it lay when the job began, where it lies now, and its other places in commits.
  std::vector<std::string> files;

  // Each with the oldest first:
  std::vector<Change> gained = {};     // the checkout has it since the job began, or will with an open merge
  std::vector<Change> elsewhere = {};  // on other branches and in stashes
  std::vector<Change> past = {};       // the checkout had it before the job
  std::vector<Words> by_agents = {};   // what agents committed during the job
  // All Requests in persons' versions of `gained` and of `elsewhere`.
  std::vector<Words> gained_sections = {}, other_sections = {};
};
/// Fills in `gained`.
void find_gained(const fs::path& hub, const Ends& before, const std::vector<History*>& cards);
/// Fills in `elsewhere` and `past`, which can take seconds.
void find_others(const fs::path& hub, const Ends& before, std::vector<History*> cards);

}  // namespace tarnvel::request
