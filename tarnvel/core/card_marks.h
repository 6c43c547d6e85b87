#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/paths.h"

/// Finds a card again that lies in another place by now, and perhaps under another key.
///
/// Any thread; only reads.
namespace tarnvel::card_marks {

/// By which a card is known wherever it lies; "" for what it does not have.
struct Marks {
  std::string key, title;
  std::string origin;  // the first entry of its log: "- _2025-03-01 — created by ana_"
};
Marks marks_of(std::string_view text);
/// The same for the text behind the front matter, when that has been read.
Marks marks_of(std::string_view body, std::string key);
/// Two people's cards can have the same key, and a card can get another key or another title: two of the
/// three must agree, or the key with a card that has no title.
bool are_same(const Marks& a, const Marks& b);

struct Card {
  fs::path path;
  Marks marks;
};
/// Where each card of `before` lies in `now`: in its old place, else in a file that is new there; "" for one
/// that is gone. No two share a file. A card that had no log is known by its title alone when nothing tells
/// more.
std::vector<fs::path> follow(const std::vector<Card>& before, const std::vector<Card>& now);
/// The same in the hub as it is now; `others` are further files from before. An `Error` when a card has gone
/// and the hub's configuration does not load.
std::vector<fs::path> places_now(const fs::path& hub, const std::vector<Card>& before,
                                 const std::set<fs::path>& others = {});

}  // namespace tarnvel::card_marks
