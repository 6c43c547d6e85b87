#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/errors.h"

/// Ordered JSON and YAML values; errors carrying them.
namespace tarnvel {

class Value;
using List = std::vector<Value>;

/// Text keys in the order in which they were first set.
class Map {
 public:
  using Entry = std::pair<std::string, Value>;
  using const_iterator = std::vector<Entry>::const_iterator;

  Map() = default;
  Map(std::initializer_list<Entry> entries);
  Map(const Map& other);
  Map(Map&&) noexcept;
  Map& operator=(const Map& other);
  Map& operator=(Map&&) noexcept;
  ~Map();

  std::size_t size() const;
  bool empty() const;
  void reserve(std::size_t size);
  const_iterator begin() const;
  const_iterator end() const;

  /// Null pointer when the key is absent.
  const Value* find(std::string_view key) const;
  Value* find(std::string_view key);
  bool has(std::string_view key) const { return find(key) != nullptr; }
  /// The value, or null when the key is absent.
  const Value& get(std::string_view key) const;
  /// The value; a null one is added when the key is absent.
  Value& operator[](std::string_view key);
  /// A key that is set again keeps its place.
  void set(std::string_view key, Value value);
  /// False when the key was absent.
  bool erase(std::string_view key);
  /// Sets every entry of `other`: later value, first place.
  void merge(const Map& other);

 private:
  using Index = std::unordered_map<std::string, std::size_t>;

  std::size_t index_of(std::string_view key) const;
  void build_index();

  std::vector<Entry> entries_;
  /// Positions by key, kept from some size on only.
  std::unique_ptr<Index> index_;
};

/// A whole number beyond 64 bits, by its digits (with a "-" before them when negative).
struct BigInt {
  std::string digits;
  bool operator==(const BigInt&) const = default;
};

/// A value as read from JSON or YAML, or to be written as JSON.
///
/// Reading is tolerant: `get`, `text`, `list`, `map` give something empty when the value is of another
/// kind, so that files written by people can be read without tests at every step.
class Value {
 public:
  enum class Kind { NUL, BOOL, INT, BIG_INT, REAL, TEXT, DATE, TIME, LIST, MAP };

  Value() = default;
  Value(std::nullptr_t) {}
  Value(bool b) : data_(b) {}
  Value(int n) : data_(std::int64_t{n}) {}
  Value(unsigned n) : data_(std::int64_t{n}) {}
  Value(long n) : data_(std::int64_t{n}) {}
  Value(long long n) : data_(std::int64_t{n}) {}
  Value(unsigned long n);
  Value(unsigned long long n);
  Value(double d) : data_(d) {}
  Value(BigInt n) : data_(std::move(n)) {}
  Value(const char* text) : data_(std::string(text)) {}
  Value(std::string_view text) : data_(std::string(text)) {}
  Value(std::string text) : data_(std::move(text)) {}
  Value(Date date) : data_(date) {}
  /// A date with a time of day.
  Value(Time time) : data_(time) {}
  Value(List list) : data_(std::move(list)) {}
  Value(Map map) : data_(std::move(map)) {}
  Value(const std::vector<std::string>& texts);
  /// Other pointers would silently become `true`.
  template <typename T>
  Value(const T*) = delete;

  Kind kind() const { return static_cast<Kind>(data_.index()); }
  bool is_null() const { return kind() == Kind::NUL; }
  bool is_bool() const { return kind() == Kind::BOOL; }
  /// Whole numbers of any size.
  bool is_int() const { return kind() == Kind::INT || kind() == Kind::BIG_INT; }
  bool is_real() const { return kind() == Kind::REAL; }
  bool is_number() const { return is_int() || is_real(); }
  bool is_text() const { return kind() == Kind::TEXT; }
  bool is_date() const { return kind() == Kind::DATE; }
  bool is_time() const { return kind() == Kind::TIME; }
  bool is_list() const { return kind() == Kind::LIST; }
  bool is_map() const { return kind() == Kind::MAP; }

  /// The content when the value is of that kind, else something empty (false, 0, "", [], {}).
  bool boolean() const;
  /// A big whole number saturates.
  std::int64_t integer() const;
  /// Also of whole numbers.
  double real() const;
  const std::string& text() const;
  Date date() const;
  Time time() const;
  const List& list() const;
  const Map& map() const;

  /// To change a list or a map in place; a value of another kind becomes an empty one first.
  List& make_list();
  Map& make_map();

  /// `map().get(key)`.
  const Value& get(std::string_view key) const;
  /// `make_map()[key]`.
  Value& operator[](std::string_view key);
  void push_back(Value value) { make_list().push_back(std::move(value)); }

  /// How a number or a plain YAML scalar was spelled in the text it was read from; "" for other values
  /// and for those made by the program.
  std::string_view source() const;
  void set_source(std::string spelling);

 private:
  friend std::string text_form(const Value& v);

  std::variant<std::monostate, bool, std::int64_t, BigInt, double, std::string, Date, Time, List, Map> data_;
  std::string source_;
};

inline std::size_t Map::size() const { return entries_.size(); }
inline bool Map::empty() const { return entries_.empty(); }
inline void Map::reserve(std::size_t size) { entries_.reserve(size); }
inline Map::const_iterator Map::begin() const { return entries_.begin(); }
inline Map::const_iterator Map::end() const { return entries_.end(); }

/// The number that decimal digits stand for, with an optional sign before them, at any length.
Value whole_number(std::string_view digits);

/// False for null, false, 0, 0.0, "", [] and {}.
bool truthy(const Value& v);
/// By value: 1 = 1.0 = true, maps in any order.
bool equal(const Value& a, const Value& b);
inline bool operator==(const Value& a, const Value& b) { return equal(a, b); }

/// The text itself; digits; `float_text`; `True` `False` `None`; `YYYY-MM-DD`, `YYYY-MM-DD HH:MM:SS`;
/// lists and maps as `literal`.
std::string text_form(const Value& v);
/// How messages quote a value: as `text_form`, but texts in single quotes, or in double ones when they
/// hold a single and no double quote; control and other unprintable characters as escapes.
std::string literal(const Value& v);
/// `text_form` when truthy, else the fallback.
std::string field_text(const Value& v, std::string_view fallback = "");
/// `field_text` trimmed; the fallback when nothing is left.
std::string trimmed_text(const Value& v, std::string_view fallback = "");
/// `source()` when there is one, else `text_form`.
std::string source_text(const Value& v);
/// Reals cut toward zero, true is 1, texts by `parse_int`; `ValueError` for anything else.
std::int64_t to_int(const Value& v);
/// A whole number where `d` is one: 30, not 30.0.
Value number_value(double d);
/// Null without a value.
template <typename T>
Value or_null(const std::optional<T>& v) {
  return v ? Value(*v) : Value();
}
/// YYYY-MM-DD as a text; null without a date.
inline Value date_or_null(const std::optional<Date>& date) { return date ? date_text(*date) : Value(); }
/// {`ok` true} with `m` merged over it.
Value merge_ok(const Map& m);

/// An error that a web handler answers unchanged: a status and a JSON payload. Its message is the
/// payload's `error`.
class StatusError : public Error {
 public:
  StatusError(int status, Map payload, std::string_view default_message = "request refused");

  int status() const noexcept { return status_; }
  const Map& payload() const noexcept { return payload_; }
  std::string_view type() const noexcept override { return "StatusError"; }

 private:
  int status_;
  Map payload_;
};

/// The payload {`ok` false, `error` text, extras…}; an extra of the same name replaces.
Map refusal_payload(std::string_view text, const Map& extras = {});
StatusError refusal(int status, std::string_view text, const Map& extras = {});

/// `Type('message')`.
std::string error_repr(const std::exception& error);

}  // namespace tarnvel
