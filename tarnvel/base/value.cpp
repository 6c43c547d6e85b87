/*
 * Holds the values that JSON and YAML are read into, and the ways to compare, convert and print
 * them. A map keeps its entries in a vector, in order, and adds a hash index of positions once it
 * is large. Getters answer a wrong kind or an absent key with shared empty objects, so lookups can
 * be chained. Printing runs through two functions that call each other: one gives plain text, the
 * other the quoted form used inside lists and maps. The errors at the end carry such a map as
 * their payload.
 */
#include "tarnvel/base/value.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

/// Below this many entries, comparing keys one by one beats hashing.
constexpr std::size_t INDEXED_FROM = 48;
constexpr std::size_t ABSENT = static_cast<std::size_t>(-1);

// Getters return references, so what they give for a missing value has to outlive the call.
const Value NOTHING;
const std::string NO_TEXT;
const List NO_LIST;
const Map NO_MAP;

/// The smallest double above every 64-bit integer.
constexpr double INT_LIMIT = 9223372036854775808.0;

/// Toward zero; values out of range saturate.
std::int64_t truncated(double d) {
  // Casting a double that does not fit is undefined, so the limits are tested first. The lower
  // limit itself fits, hence "<" there and ">=" above. NaN passes both tests, and the caller must
  // keep it out, as to_int does.
  if (d >= INT_LIMIT) return std::numeric_limits<std::int64_t>::max();
  if (d < -INT_LIMIT) return std::numeric_limits<std::int64_t>::min();
  return static_cast<std::int64_t>(d);
}

// Infinity equals its own truncation, so it needs the second test.
bool is_whole(double d) { return std::trunc(d) == d && std::isfinite(d); }

/// Whole numbers and booleans, by their digits.
std::string whole_digits(const Value& v) {
  if (v.is_bool()) return v.boolean() ? "1" : "0";
  return text_form(v);
}

// A whole number and a real are compared by digits, not as doubles: as a double, 9007199254740993
// would round to 9007199254740992 and seem equal to it. The swap happens at most once, since two
// reals are dealt with before it.
bool equal_numbers(const Value& a, const Value& b) {
  if (a.is_real() && b.is_real()) return a.real() == b.real();
  if (a.is_real()) return equal_numbers(b, a);
  if (!b.is_real()) return whole_digits(a) == whole_digits(b);
  const double d = b.real();
  return is_whole(d) && whole_digits(a) == short_number(d);
}

// Keys are unique within a map, so with equal sizes it is enough to find every key of one in the
// other.
bool equal_maps(const Map& a, const Map& b) {
  return a.size() == b.size() && std::all_of(a.begin(), a.end(), [&](const Map::Entry& entry) {
           const Value* other = b.find(entry.first);
           return other && equal(entry.second, *other);
         });
}

void append_quoted(std::string& out, std::string_view s) {
  // The text it's comes out in double quotes without an escape. When both kinds of quote occur,
  // single ones enclose the text and those inside get a backslash.
  const bool only_single = s.find('\'') != s.npos && s.find('"') == s.npos;
  const char32_t quote = only_single ? '"' : '\'';
  append_char(out, quote);
  for (std::size_t pos = 0; pos < s.size();) {
    const char32_t c = next_char(s, pos);
    if (c == quote || c == '\\') {
      out += '\\';
      append_char(out, c);
    } else if (c == '\t') {
      out += "\\t";
    } else if (c == '\n') {
      out += "\\n";
    } else if (c == '\r') {
      out += "\\r";
    } else if (is_printable(c)) {
      append_char(out, c);
    } else {
      const auto code = static_cast<std::uint32_t>(c);
      out += code <= 0xFF     ? fmt::format("\\x{:02x}", code)
             : code <= 0xFFFF ? fmt::format("\\u{:04x}", code)
                              : fmt::format("\\U{:08x}", code);
    }
  }
  append_char(out, quote);
}

// Lists and maps must be handled here, because text_form hands them back to literal. A new kind of
// container without a case of its own would make the two call each other without end.
void append_literal(std::string& out, const Value& v) {
  switch (v.kind()) {
    case Value::Kind::TEXT:
      append_quoted(out, v.text());
      break;
    case Value::Kind::LIST: {
      std::string_view separator;
      out += '[';
      for (const Value& item : v.list()) {
        out += separator;
        append_literal(out, item);
        separator = ", ";
      }
      out += ']';
      break;
    }
    case Value::Kind::MAP: {
      std::string_view separator;
      out += '{';
      for (const auto& [key, value] : v.map()) {
        out += separator;
        append_quoted(out, key);
        out += ": ";
        append_literal(out, value);
        separator = ", ";
      }
      out += '}';
      break;
    }
    default:
      out += text_form(v);
  }
}

}  // namespace

Map::Map(std::initializer_list<Entry> entries) {
  reserve(entries.size());
  // Goes through set, so a key listed twice ends up as one entry with the later value.
  for (const Entry& entry : entries) set(entry.first, entry.second);
}

// The index holds positions and not pointers, so a copy of it fits the copied entries.
Map::Map(const Map& other)
    : entries_(other.entries_), index_(other.index_ ? std::make_unique<Index>(*other.index_) : nullptr) {}

Map::Map(Map&&) noexcept = default;

Map& Map::operator=(const Map& other) {
  // The copy is complete before anything old is dropped. If copying throws, this map is unchanged,
  // and `other` may even lie inside one of its own values.
  if (this != &other) *this = Map(other);
  return *this;
}

Map& Map::operator=(Map&&) noexcept = default;

Map::~Map() = default;

// Once an index exists it alone decides, so whatever changes the entries must keep it in step.
// Small maps are searched from the front.
std::size_t Map::index_of(std::string_view key) const {
  if (index_) {
    const auto found = index_->find(std::string(key));
    return found == index_->end() ? ABSENT : found->second;
  }
  const auto found =
      std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) { return entry.first == key; });
  return found == entries_.end() ? ABSENT : static_cast<std::size_t>(found - entries_.begin());
}

const Value* Map::find(std::string_view key) const {
  const std::size_t index = index_of(key);
  return index == ABSENT ? nullptr : &entries_[index].second;
}

// The pointer holds only until a key is added or erased, as both can move the entries.
Value* Map::find(std::string_view key) {
  const std::size_t index = index_of(key);
  return index == ABSENT ? nullptr : &entries_[index].second;
}

const Value& Map::get(std::string_view key) const {
  const Value* value = find(key);
  return value ? *value : NOTHING;
}

// The 48th entry causes the index to be built; after that each new key is added to it with its
// position. The returned reference is good until the next key is added or erased.
Value& Map::operator[](std::string_view key) {
  const std::size_t index = index_of(key);
  if (index != ABSENT) return entries_[index].second;
  entries_.emplace_back(std::string(key), Value());
  if (index_) {
    index_->emplace(key, entries_.size() - 1);
  } else if (entries_.size() >= INDEXED_FROM) {
    build_index();
  }
  return entries_.back().second;
}

// The value arrives as a copy of its own, so it may come from this same map even if adding the key
// moves the entries.
void Map::set(std::string_view key, Value value) { (*this)[key] = std::move(value); }

bool Map::erase(std::string_view key) {
  const std::size_t index = index_of(key);
  if (index == ABSENT) return false;
  entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(index));
  // Every entry behind the erased one has moved down by one, so all positions are taken anew. An
  // index once built stays, even when the map shrinks below the size that called for it.
  if (index_) build_index();
  return true;
}

void Map::merge(const Map& other) {
  for (const auto& [key, value] : other) set(key, value);
}

void Map::build_index() {
  index_ = std::make_unique<Index>();
  index_->reserve(entries_.size() * 2);
  for (std::size_t i = 0; i < entries_.size(); ++i) index_->emplace(entries_[i].first, i);
}

// This type has 32 bits on Windows and 64 on Linux; the wider constructor covers both.
Value::Value(unsigned long n) : Value(static_cast<unsigned long long>(n)) {}

Value::Value(unsigned long long n) {
  // 9223372036854775807 is the last number kept as an integer; the next one is kept as digits.
  if (n <= static_cast<unsigned long long>(std::numeric_limits<std::int64_t>::max())) {
    data_ = static_cast<std::int64_t>(n);
  } else {
    data_ = BigInt{std::to_string(n)};
  }
}

Value::Value(const std::vector<std::string>& texts) : data_(List(texts.begin(), texts.end())) {}

bool Value::boolean() const {
  const bool* b = std::get_if<bool>(&data_);
  return b && *b;
}

std::int64_t Value::integer() const {
  if (const auto* n = std::get_if<std::int64_t>(&data_)) return *n;
  if (const auto* n = std::get_if<BigInt>(&data_)) return parse_int(n->digits).value_or(0);
  return 0;
}

double Value::real() const {
  if (const auto* d = std::get_if<double>(&data_)) return *d;
  if (const auto* n = std::get_if<std::int64_t>(&data_)) return static_cast<double>(*n);
  if (const auto* n = std::get_if<BigInt>(&data_)) return parse_real(n->digits).value_or(0);
  return 0;
}

const std::string& Value::text() const {
  const auto* text = std::get_if<std::string>(&data_);
  return text ? *text : NO_TEXT;
}

Date Value::date() const {
  const auto* date = std::get_if<Date>(&data_);
  return date ? *date : Date{};
}

Time Value::time() const {
  const auto* time = std::get_if<Time>(&data_);
  return time ? *time : Time{};
}

const List& Value::list() const {
  const auto* list = std::get_if<List>(&data_);
  return list ? *list : NO_LIST;
}

const Map& Value::map() const {
  const auto* map = std::get_if<Map>(&data_);
  return map ? *map : NO_MAP;
}

List& Value::make_list() {
  // The assignment replaces the whole value, so the spelling it was read from is dropped along
  // with the old content.
  if (!is_list()) *this = List();
  return std::get<List>(data_);
}

Map& Value::make_map() {
  if (!is_map()) *this = Map();
  return std::get<Map>(data_);
}

const Value& Value::get(std::string_view key) const { return map().get(key); }

Value& Value::operator[](std::string_view key) { return make_map()[key]; }

std::string_view Value::source() const { return source_; }

void Value::set_source(std::string spelling) { source_ = std::move(spelling); }

Value whole_number(std::string_view digits) {
  // from_chars accepts a minus sign but no plus.
  if (digits.starts_with('+')) digits.remove_prefix(1);
  std::int64_t n = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), n);
  // Only the range error is acted on: 9223372036854775808 is kept as digits instead of being cut
  // to 64 bits.
  if (error == std::errc::result_out_of_range) return BigInt{std::string(digits)};
  return n;
}

bool truthy(const Value& v) {
  switch (v.kind()) {
    case Value::Kind::NUL:
      return false;
    case Value::Kind::BOOL:
      return v.boolean();
    case Value::Kind::INT:
      return v.integer() != 0;
    case Value::Kind::REAL:
      return v.real() != 0;
    case Value::Kind::TEXT:
      return !v.text().empty();
    case Value::Kind::LIST:
      return !v.list().empty();
    case Value::Kind::MAP:
      return !v.map().empty();
    // Dates, times and big whole numbers. Zero fits in 64 bits, so a big number is not expected to
    // be zero.
    default:
      return true;
  }
}

bool equal(const Value& a, const Value& b) {
  const auto counts = [](const Value& v) { return v.is_number() || v.is_bool(); };
  // Comes before the comparison of kinds, which would tell 1, 1.0 and true apart.
  if (counts(a) && counts(b)) return equal_numbers(a, b);
  if (a.kind() != b.kind()) return false;
  switch (a.kind()) {
    case Value::Kind::TEXT:
      return a.text() == b.text();
    case Value::Kind::DATE:
      return a.date() == b.date();
    case Value::Kind::TIME:
      return a.time() == b.time();
    case Value::Kind::LIST:
      // The vector compares its items with the == of values, which leads back here, so maps inside
      // lists also match in any order.
      return a.list() == b.list();
    case Value::Kind::MAP:
      return equal_maps(a.map(), b.map());
    default:
      // Only null gets here, as numbers and booleans were answered above.
      return true;
  }
}

std::string text_form(const Value& v) {
  switch (v.kind()) {
    case Value::Kind::NUL:
      return "None";
    case Value::Kind::BOOL:
      return v.boolean() ? "True" : "False";
    case Value::Kind::INT:
      return std::to_string(v.integer());
    case Value::Kind::BIG_INT:
      // The digits are read directly, since integer() cannot hold the number.
      return std::get<BigInt>(v.data_).digits;
    case Value::Kind::REAL:
      return float_text(v.real());
    case Value::Kind::TEXT:
      return v.text();
    case Value::Kind::DATE:
      return date_text(v.date());
    case Value::Kind::TIME:
      return format_time(v.time(), "%Y-%m-%d %H:%M:%S");
    default:
      return literal(v);
  }
}

std::string literal(const Value& v) {
  std::string out;
  append_literal(out, v);
  return out;
}

std::string field_text(const Value& v, std::string_view fallback) {
  return truthy(v) ? text_form(v) : std::string(fallback);
}

std::string trimmed_text(const Value& v, std::string_view fallback) {
  const std::string text = field_text(v);
  const std::string_view trimmed = trim(text);
  return std::string(trimmed.empty() ? fallback : trimmed);
}

std::string source_text(const Value& v) {
  return v.source().empty() ? text_form(v) : std::string(v.source());
}

std::int64_t to_int(const Value& v) {
  if (v.is_int()) return v.integer();
  if (v.is_bool()) return v.boolean() ? 1 : 0;
  // 2.9 gives 2 and -2.9 gives -2, and infinity gives the largest integer. NaN falls through to
  // the error below.
  if (v.is_real() && !std::isnan(v.real())) return truncated(v.real());
  if (const auto n = v.is_text() ? parse_int(v.text()) : std::nullopt) return *n;
  throw ValueError(literal(v) + " is no whole number");
}

// 2.5, infinity and NaN are not whole and stay reals.
Value number_value(double d) { return is_whole(d) ? whole_number(short_number(d)) : Value(d); }

Value merge_ok(const Map& m) {
  // Being set first, `ok` stays in front, though `m` may still change its value.
  Map merged{{"ok", true}};
  merged.merge(m);
  return merged;
}

StatusError::StatusError(int status, Map payload, std::string_view default_message)
    : Error(field_text(payload.get("error"), default_message)),
      status_(status),
      payload_(std::move(payload)) {}

Map refusal_payload(std::string_view text, const Map& extras) {
  Map payload{{"ok", false}, {"error", text}};
  payload.merge(extras);
  return payload;
}

StatusError refusal(int status, std::string_view text, const Map& extras) {
  return {status, refusal_payload(text, extras)};
}

std::string error_repr(const std::exception& error) {
  // Quoting turns a line break in the message into an escape.
  return fmt::format("{}({})", error_type(error), literal(error.what()));
}

}  // namespace tarnvel
