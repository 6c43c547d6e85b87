/*
 * Reads numbers from texts and prints them. `parse_real` does the reading of reals, and
 * `parse_finite` only drops its infinite and NaN results. Printing goes through fmt, with NaN
 * caught first so that it never shows a sign; `round_to` combines both by printing and reading
 * back.
 */
#include "tarnvel/base/number.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

/// Takes a leading sign; true for "-".
bool take_sign(std::string_view& s) {
  bool negative = s.starts_with('-');
  if (negative || s.starts_with('+')) s.remove_prefix(1);
  return negative;
}

}  // namespace

std::optional<std::int64_t> parse_int(std::string_view s) {
  s = trim(s);
  bool negative = take_sign(s);
  // Only one sign was taken, so the second one in `+-1` fails here.
  if (s.empty() || !std::all_of(s.begin(), s.end(), is_ascii_digit)) return {};
  std::uint64_t size = 0;
  bool fits = std::from_chars(s.data(), s.data() + s.size(), size).ec == std::errc();
  constexpr auto MAX = std::numeric_limits<std::int64_t>::max();
  // -9223372036854775808 has a size of 2^63, one above MAX, and gets its right value from this
  // branch. It also keeps the negation below from overflowing.
  if (!fits || size > static_cast<std::uint64_t>(MAX)) {
    return negative ? std::numeric_limits<std::int64_t>::min() : MAX;
  }
  return negative ? -static_cast<std::int64_t>(size) : static_cast<std::int64_t>(size);
}

std::optional<double> parse_finite(std::string_view s) {
  auto number = parse_real(s);
  return number && std::isfinite(*number) ? number : std::nullopt;
}

std::optional<double> parse_real(std::string_view s) {
  s = trim(s);
  bool negative = take_sign(s);
  double size = 0;
  // A digit or point in front keeps `strtod` from taking blanks, a second sign or words by itself.
  if (!s.empty() && (is_ascii_digit(s.front()) || s.front() == '.')) {
    // Not every C++ library has `from_chars` for reals. This one would read hexadecimal too; a locale, which
    // it would heed, the program never sets.
    if (s.find_first_not_of("0123456789.eE+-") != s.npos) return {};
    // `strtod` needs a NUL at the end, which a view does not promise.
    const std::string text(s);
    char* end = nullptr;
    size = std::strtod(text.c_str(), &end);
    // `1e` is read up to the `e` only, and `.` not at all; both are refused.
    if (*end != '\0') return {};
  } else {
    std::string word = lower(s);
    if (word == "inf" || word == "infinity") {
      size = std::numeric_limits<double>::infinity();
    } else if (word == "nan") {
      size = std::numeric_limits<double>::quiet_NaN();
    } else {
      return {};
    }
  }
  return negative ? -size : size;
}

std::string float_text(double d) {
  if (std::isnan(d)) return "nan";
  std::string text = fmt::format("{}", d);
  // 3 prints as `3` and gets `.0`; `1e+16` has an exponent and stays.
  if (std::isfinite(d) && text.find_first_of(".e") == std::string::npos) text += ".0";
  return text;
}

std::string general(double d) { return std::isnan(d) ? "nan" : fmt::format("{:g}", d); }

std::string short_number(double d) {
  if (d == 0) return "0";
  return std::isfinite(d) && d == std::trunc(d) ? fmt::format("{:.0f}", d) : general(d);
}

std::string fixed(double d, int digits) { return std::isnan(d) ? "nan" : fmt::format("{:.{}f}", d, digits); }

double round_to(double d, int digits) {
  double rounded = parse_real(fixed(d, digits)).value_or(d);
  // -0.001 at two digits reads back as -0.0, which equals 0 and so becomes plain 0.
  return rounded == 0 ? 0 : rounded;
}

// Follows the current rounding mode, which by default is to nearest, ties to even.
double round_even(double d) { return std::nearbyint(d); }

double clamp(double x, double lo, double hi) {
  // NaN fails the comparison and gives `hi`. With `lo` above `hi`, `lo` wins: 1 between 4 and 3
  // gives 4.
  double below = x < hi ? x : hi;
  return below > lo ? below : lo;
}

std::string grouped(std::int64_t n) {
  std::string text = std::to_string(n);
  std::size_t start = n < 0 ? 1 : 0;
  // Goes from the right: 1048576 gets a comma at 4, then at 1, and stops. `start` leaves the sign
  // out, so -999 gets none.
  for (std::size_t i = text.size(); i > start + 3;) text.insert(i -= 3, 1, ',');
  return text;
}

}  // namespace tarnvel
