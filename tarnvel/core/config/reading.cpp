/*
 * Reads typed settings out of parsed YAML and sorts mistakes into two kinds. A wrong structure,
 * such as a text where a mapping or list belongs, ends the loading with a ConfigError through
 * Findings::refuse; a wrong single value only adds a warning, and the getter goes on with its
 * fallback or leaves the item out. Nested blocks share one Findings, so the warnings gather in one
 * place.
 */
#include "tarnvel/core/config/reading.h"

#include <chrono>
#include <cmath>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"

namespace tarnvel::config {

namespace {

/// Also of texts, since quotes around a number are easily left over.
std::optional<Number> as_number(const Value& value) {
  if (value.is_text()) {
    // Whole numbers are tried first, then finite real ones; both go through this function again,
    // so `"8"` ends up like `8`.
    if (auto whole = parse_int(value.text())) return as_number(*whole);
    if (auto real = parse_finite(value.text())) return as_number(*real);
    return std::nullopt;
  }
  // Infinity and NaN count as no number.
  if (!value.is_number() || !std::isfinite(value.real())) return std::nullopt;
  return Number(value.real(), text_form(value));
}

}  // namespace

// Never returns; Block::list relies on that and reads the value as a list right after its check.
void Findings::refuse(const std::string& what) const { throw ConfigError(file + ": " + what); }

// Null passes as an empty mapping, so a key without a value is no mistake. The block keeps only
// pointers: the findings and the value must outlive it.
Block::Block(Findings& findings, std::string name, const Value& value)
    : findings_(&findings), name_(std::move(name)), value_(&value) {
  if (!value.is_null() && !value.is_map()) {
    findings.refuse((name_.empty() ? "the file" : name_) + " must be a mapping, got " + literal(value));
  }
}

std::string Block::path_of(std::string_view key) const {
  return name_.empty() ? std::string(key) : name_ + "." + std::string(key);
}

void Block::ignore(std::string_view key, const Value& value, std::string_view expected) const {
  findings_->warnings.push_back(path_of(key) + ": " + literal(value) + " is not " + std::string(expected) +
                                " and is ignored");
}

Block Block::block(std::string_view key) const { return Block(*findings_, path_of(key), get(key)); }

const List& Block::list(std::string_view key) const {
  const Value& value = get(key);
  if (!value.is_null() && !value.is_list()) {
    findings_->refuse(path_of(key) + " must be a list, got " + literal(value));
  }
  return value.list();
}

// Entries carry the list's path without an index, so warnings about two of them name the same
// place.
std::vector<Block> Block::blocks(std::string_view key) const {
  std::vector<Block> blocks;
  for (const Value& item : list(key)) {
    if (item.is_map()) {
      blocks.emplace_back(*findings_, path_of(key), item);
    } else {
      ignore(key, item, "a mapping");
    }
  }
  return blocks;
}

// Numbers and booleans are taken as texts too. Null gives nothing without a warning, a list or
// mapping gives nothing with one.
std::optional<std::string> Block::scalar(std::string_view key, const Value& value) const {
  if (value.is_null()) return std::nullopt;
  if (value.is_list() || value.is_map()) {
    ignore(key, value, "a text");
    return std::nullopt;
  }
  return source_text(value);
}

std::string Block::text(std::string_view key, std::string_view fallback) const {
  return scalar(key, get(key)).value_or(std::string(fallback));
}

std::vector<std::string> Block::texts(std::string_view key) const {
  std::vector<std::string> texts;
  for (const Value& item : list(key)) {
    // Null, unusable and blank items all become an empty text here and are dropped.
    std::string text(trim(scalar(key, item).value_or("")));
    if (!text.empty()) texts.push_back(std::move(text));
  }
  return texts;
}

// Only a real boolean counts: a quoted `"true"` is a text, which brings a warning and the
// fallback.
bool Block::flag(std::string_view key, bool fallback) const {
  const Value& value = get(key);
  if (value.is_bool()) return value.boolean();
  if (!value.is_null()) ignore(key, value, "true or false");
  return fallback;
}

int Block::whole(std::string_view key, int fallback, int least, int most) const {
  const Value& value = get(key);
  if (value.is_null()) return fallback;
  const auto number = as_number(value);
  // With a range from 1 to 10, `8`, `8.0` and `"8"` give 8, while 8.5 and 11 are ignored. The
  // range check must come before the cast, which is undefined for a value that int cannot hold.
  if (number && *number == std::floor(*number) && *number >= least && *number <= most) {
    return static_cast<int>(*number);
  }
  ignore(key, value, "a whole number from " + std::to_string(least) + " to " + std::to_string(most));
  return fallback;
}

Number Block::number(std::string_view key, Number fallback, bool zero_allowed) const {
  const Value& value = get(key);
  if (value.is_null()) return fallback;
  const auto number = as_number(value);
  // Zero is what separates hours, which takes it, from positive, which does not; negative numbers
  // fail in both.
  if (number && (*number > 0 || (zero_allowed && *number == 0.0))) return *number;
  ignore(key, value, zero_allowed ? "a number from 0 on" : "a number above 0");
  return fallback;
}

Number Block::positive(std::string_view key, Number fallback) const { return number(key, fallback, false); }

Number Block::hours(std::string_view key, Number fallback) const { return number(key, fallback, true); }

std::optional<Date> Block::as_date(std::string_view key, const Value& value) const {
  if (value.is_null()) return std::nullopt;
  // Drops the time of day: 2025-06-30 18:00 becomes 2025-06-30. floor goes to the earlier day
  // before 1970 as well, where a plain cast would round towards 1970.
  if (value.is_time()) return Date(std::chrono::floor<std::chrono::days>(value.time()));
  const auto date = parse_date(trim(text_form(value)));
  if (!date) ignore(key, value, "a date like 2025-06-30");
  return date;
}

std::optional<Date> Block::date(std::string_view key) const { return as_date(key, get(key)); }

// Items that are null or no date are left out, so the result can be shorter than the list.
std::vector<Date> Block::dates(std::string_view key) const {
  std::vector<Date> dates;
  for (const Value& item : list(key)) {
    if (const auto date = as_date(key, item)) dates.push_back(*date);
  }
  return dates;
}

}  // namespace tarnvel::config
