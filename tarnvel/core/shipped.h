#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/change_class.h"
#include "tarnvel/core/config.h"

/// Cards finished in a release window. Only reads.
namespace tarnvel::shipped {

/// The buckets of finished cards, in their order.
inline constexpr std::array<std::string_view, 2> LANES = {"done", "totest"};
/// How people know them, and their signs in the report; in the order of `LANES`.
inline constexpr std::array<std::string_view, 2> LANE_LABEL = {"accepted", "pending acceptance"};
inline constexpr std::array<std::string_view, 2> LANE_MARK = {"✅", "⏳"};

/// The lanes that an option names: both for "all" and "", else that one word, unchecked.
std::vector<std::string> lanes_of(std::string_view lane);

/// Whether the card's work is in a release already. That of a card which was sent back after its latest
/// release belongs to the next one.
bool is_released(const config::Config& cfg, const cards::CardRecord& card);

/// What a row reads from the card's file itself, not from its record; the lists hold no blank texts.
struct Extras {
  std::string summary, layer, epic;
  std::vector<std::string> components, entities, releasedIn, documentedIn;
  bool released = false;  // as `is_released`
};

struct ShippedRow {
  std::string key, section, section_title, story, task, status, bucket, assignee;
  double est = 0, spent = 0;
  std::optional<Date> finish;
  std::string card;  // its file, relative to the hub, with "/"
  std::string parent, changeClass, userFacing;
  Extras extras;
  std::optional<change_class::ChangeClassification> classification;  // when asked for
};
/// One flat mapping; the classification as `change_kind`, `user_facing`, `derived`, `reason`.
Value to_json(const ShippedRow& row);

struct Query {
  std::optional<Date> since = {}, until = {};  // finish dates, both included
  std::vector<std::string> lanes = {};         // both when none of them is a lane
  std::vector<std::string> sections = {};      // exact names of their folders; all when empty
  std::vector<std::string> keys = {};  // when not empty, these cards, whatever their lane and finish date
  bool exclude_released = false;       // puts cards that are in a release already apart
  bool classify = false;
};

struct ShippedResult {
  std::vector<ShippedRow> rows;                 // by finish date, then key
  std::vector<ShippedRow> undated;              // by key
  std::map<std::string, std::string> sections;  // configured titles
  std::optional<Date> since, until;
  std::vector<std::string> lanes;                   // those used
  std::optional<std::vector<ShippedRow>> released;  // only with `exclude_released`
};
/// For the command and the web: `since`, `until`, `lanes`, `count`, `rows`, `undated`.
Value to_json(const ShippedResult& result);

/// Reads the hub afresh, on all cores. `OsError` when its cards folder cannot be listed.
ShippedResult shipped(const config::Config& cfg, const Query& query = {});
/// Prints the report for people.
void print_shipped(const config::Config& cfg, const ShippedResult& result);

}  // namespace tarnvel::shipped
