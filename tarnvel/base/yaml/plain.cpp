/*
 * Decides what an unquoted YAML scalar means: null, bool, number, date, time or plain text.
 * plain_value asks special_value, which looks at the first character and passes the text to
 * number_or_date or word; number_or_date then picks a reader by the character behind the leading
 * digits. An empty optional means "not this form" all the way up, and plain_value turns it into a
 * text. Nothing here reports an error, so a malformed number or an impossible date stays a text as
 * well.
 */
#include <algorithm>
#include <charconv>
#include <limits>
#include <optional>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml/events.h"

namespace tarnvel::yaml {

namespace {

/// Takes pieces off the front of a text.
class Scanner {
 public:
  // Holds only a view, so a Scanner passed by value can run ahead without moving the caller's.
  explicit Scanner(std::string_view s) : rest_(s) {}

  bool at_end() const { return rest_.empty(); }
  char peek() const { return rest_.empty() ? '\0' : rest_.front(); }
  bool take(char c) {
    // peek() gives '\0' at the end too; the second test tells that from a real NUL character.
    if (peek() != c || rest_.empty()) return false;
    rest_.remove_prefix(1);
    return true;
  }
  std::string_view take_run(std::string_view characters) {
    // When every character fits, the search gives npos and substr takes all that is left.
    const std::string_view run = rest_.substr(0, rest_.find_first_not_of(characters));
    rest_.remove_prefix(run.size());
    return run;
  }
  /// A number of `least` to `most` digits; -1 when there are fewer.
  int take_number(std::size_t least, std::size_t most) {
    int n = 0;
    std::size_t count = 0;
    // Stops after `most` digits and leaves the rest: 1 to 2 digits of "123" give 12, with "3"
    // still to come. On -1 nothing is taken.
    while (count < most && count < rest_.size() && is_ascii_digit(rest_[count]))
      n = n * 10 + (rest_[count++] - '0');
    if (count < least) return -1;
    rest_.remove_prefix(count);
    return n;
  }

 private:
  std::string_view rest_;
};

constexpr std::string_view DIGITS = "0123456789_";

std::string without_underscores(std::string_view s) {
  std::string out(s);
  out.erase(std::remove(out.begin(), out.end(), '_'), out.end());
  return out;
}

std::optional<Value> whole(std::string_view digits, int base, bool negative) {
  // The sign goes in before parsing, so that the smallest negative number fits as well.
  const std::string number = (negative ? "-" : "") + without_underscores(digits);
  if (base == 10) return whole_number(number);
  std::int64_t n = 0;
  const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), n, base);
  // Covers numbers beyond 64 bits and runs without a digit: 0x alone stays a text.
  if (error != std::errc()) return {};
  return n;
}

/// The rest of 190:20:30 or 190:20:30.15 behind its first part.
std::optional<Value> base_60(std::string_view first, Scanner rest, bool negative) {
  double sum = parse_real(without_underscores(first)).value_or(0);
  while (rest.take(':')) {
    // Each part behind the first must lie in 0 to 59. 1:30 gives 1 * 60 + 30 = 90, but 1:60 is a
    // text.
    const int part = rest.take_number(1, 2);
    if (part < 0 || part > 59) return {};
    sum = sum * 60 + part;
  }
  if (rest.take('.')) {
    const std::string_view fraction = rest.take_run(DIGITS);
    if (!rest.at_end()) return {};
    sum += parse_real("0." + without_underscores(fraction)).value_or(0);
    return negative ? -sum : sum;
  }
  // Every whole number up to here is exact.
  constexpr double EXACT = 9007199254740992.0;
  // A leading zero makes 01:30 a text, so it is not taken for a number of seconds. With a fraction
  // the function has returned before this check.
  if (!rest.at_end() || first.front() == '0' || sum > EXACT) return {};
  return static_cast<std::int64_t>(negative ? -sum : sum);
}

std::optional<Value> real(std::string_view s, Scanner behind_point) {
  // Only checks the shape behind the point; the value is parsed from all of `s` below, sign
  // included.
  behind_point.take_run(DIGITS);
  if (behind_point.take('e') || behind_point.take('E')) {
    // The exponent needs a sign: 1.0e+3 is a number, 1.0e3 a text.
    if (!behind_point.take('-') && !behind_point.take('+')) return {};
    if (behind_point.take_run("0123456789").empty()) return {};
  }
  if (!behind_point.at_end()) return {};
  return parse_real(without_underscores(s));
}

std::optional<Value> infinite(std::string_view s) {
  const bool negative = s.starts_with('-');
  const bool sign = negative || s.starts_with('+');
  const std::string_view word = s.substr(sign ? 1 : 0);
  if (word == ".inf" || word == ".Inf" || word == ".INF") {
    constexpr double INFINITE = std::numeric_limits<double>::infinity();
    return negative ? -INFINITE : INFINITE;
  }
  // Only infinity may carry a sign; -.nan is a text.
  if (!sign && (word == ".nan" || word == ".NaN" || word == ".NAN")) {
    return std::numeric_limits<double>::quiet_NaN();
  }
  return {};
}

/// Hours and minutes east of UTC; nothing when they are no offset.
std::optional<std::chrono::minutes> offset(Scanner& rest) {
  // A time without an offset counts as UTC.
  if (rest.at_end() || rest.take('Z')) return std::chrono::minutes(0);
  const bool west = rest.take('-');
  if (!west && !rest.take('+')) return {};
  const int hours = rest.take_number(1, 2);
  // Without a colon the minutes are 0; with one, exactly two digits must follow, or -1 fails the
  // check below.
  const int minutes = rest.take(':') ? rest.take_number(2, 2) : 0;
  if (hours < 0 || hours > 23 || minutes < 0 || minutes > 59) return {};
  return std::chrono::minutes((west ? -1 : 1) * (hours * 60 + minutes));
}

/// 2025-03-05, or with a time of day: 2025-3-5 14:05:09.5 +2.
std::optional<Value> date(std::string_view s) {
  Scanner rest(s);
  const int year = rest.take_number(4, 4);
  if (year < 0 || !rest.take('-')) return {};
  const int month = rest.take_number(1, 2);
  if (month < 0 || !rest.take('-')) return {};
  const int day = rest.take_number(1, 2);
  if (day < 0) return {};
  const Date date{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                  std::chrono::day(static_cast<unsigned>(day))};
  // Rejects days that the calendar lacks, such as 2025-02-29.
  if (!date.ok()) return {};
  // A date alone needs two digits for month and day, hence a length of 10. 2025-3-5 is a text,
  // though it is accepted with a time behind it.
  if (rest.at_end()) return s.size() == 10 ? std::optional<Value>(date) : std::nullopt;

  if (!rest.take('T') && !rest.take('t') && rest.take_run(" \t").empty()) return {};
  const int hour = rest.take_number(1, 2);
  if (hour < 0 || hour > 23 || !rest.take(':')) return {};
  const int minute = rest.take_number(2, 2);
  if (minute < 0 || minute > 59 || !rest.take(':')) return {};
  const int second = rest.take_number(2, 2);
  if (second < 0 || second > 59) return {};
  std::string micros = "0";
  // Digits past the sixth are cut off and missing ones filled with zeros: .5 becomes "500000"
  // microseconds.
  if (rest.take('.')) micros = std::string(rest.take_run("0123456789").substr(0, 6));
  micros.resize(6, '0');
  rest.take_run(" \t");
  const auto east = offset(rest);
  if (!east || !rest.at_end()) return {};
  // Taking the offset away gives UTC: 01:05:09 +02:00 is 23:05:09 on the day before.
  return Time(std::chrono::sys_days(date)) + std::chrono::hours(hour) + std::chrono::minutes(minute) +
         std::chrono::seconds(second) + std::chrono::microseconds(*parse_int(micros)) - *east;
}

std::optional<Value> number_or_date(std::string_view s) {
  Scanner rest(s);
  const bool negative = rest.take('-');
  if (!negative) rest.take('+');
  // A digit behind a leading point means a real such as .5; otherwise only the words for infinity
  // and NaN are left.
  if (rest.take('.')) return is_ascii_digit(rest.peek()) ? real(s, rest) : infinite(s);
  if (!is_ascii_digit(rest.peek())) return {};

  const std::string_view digits = rest.take_run(DIGITS);
  if (rest.take('.')) return real(s, rest);
  if (rest.peek() == ':') return base_60(digits, rest, negative);
  // date() gets the whole text, sign included, so a signed date fails there and stays a text.
  if (rest.peek() == '-') return date(s);
  // The prefix must follow a single 0, and at least one digit must follow the prefix, or whole()
  // finds nothing.
  if (digits == "0" && (rest.peek() == 'b' || rest.peek() == 'x')) {
    const bool binary = rest.take('b');
    if (!binary) rest.take('x');
    const std::string_view run = rest.take_run(binary ? "01_" : "0123456789abcdefABCDEF_");
    return rest.at_end() ? whole(run, binary ? 2 : 16, negative) : std::nullopt;
  }
  if (!rest.at_end()) return {};
  // A leading zero means octal: 010 is 8, and 08 is a text. A lone 0 takes the decimal way.
  if (digits.front() != '0' || digits.size() == 1) return whole(digits, 10, negative);
  return digits.find_first_of("89") == digits.npos ? whole(digits, 8, negative) : std::nullopt;
}

/// The words that mean something, in the three spellings that count.
std::optional<Value> word(std::string_view s) {
  struct Word {
    std::string_view spellings[3];
    Value::Kind kind;
    bool value;
  };
  static constexpr Word WORDS[] = {
      {{"null", "Null", "NULL"}, Value::Kind::NUL, false},
      {{"true", "True", "TRUE"}, Value::Kind::BOOL, true},
      {{"false", "False", "FALSE"}, Value::Kind::BOOL, false},
      {{"yes", "Yes", "YES"}, Value::Kind::BOOL, true},
      {{"no", "No", "NO"}, Value::Kind::BOOL, false},
      {{"on", "On", "ON"}, Value::Kind::BOOL, true},
      {{"off", "Off", "OFF"}, Value::Kind::BOOL, false},
  };
  // No word is longer than "false"; a longer one added to WORDS needs a higher bound.
  if (s.size() > 5) return {};
  for (const Word& word : WORDS) {
    for (const std::string_view spelling : word.spellings) {
      if (s == spelling) return word.kind == Value::Kind::NUL ? Value() : Value(word.value);
    }
  }
  return {};
}

/// Nothing for texts.
std::optional<Value> special_value(std::string_view s) {
  if (s.empty() || s == "~") return Value();
  const char c = s.front();
  if (is_ascii_digit(c) || c == '-' || c == '+' || c == '.') return number_or_date(s);
  // These are the first letters of all WORDS. A new word with another initial would never be
  // looked up unless it is added here.
  return std::string_view("nNtTfFyYoO").find(c) == std::string_view::npos ? std::nullopt : word(s);
}

}  // namespace

Value plain_value(std::string_view s) {
  std::optional<Value> special = special_value(s);
  Value v = special ? std::move(*special) : Value(s);
  // Texts get their source too, so callers can ask for the spelling whatever the type turned out
  // to be.
  v.set_source(std::string(s));
  return v;
}

}  // namespace tarnvel::yaml
