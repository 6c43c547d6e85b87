#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Reading and printing numbers, the same on every machine and in every locale.
namespace tarnvel {

/// White space around, a sign, ASCII digits, nothing else; values out of range saturate.
std::optional<std::int64_t> parse_int(std::string_view s);
/// White space around, a sign, decimal or exponent form. Too large a value does not read, too small a
/// one is 0. No hexadecimal, no infinity.
std::optional<double> parse_finite(std::string_view s);
/// Also inf, infinity and nan in any letter case; too large a value is infinite.
std::optional<double> parse_real(std::string_view s);

/// The shortest text that reads back as the same number, always with a point or an exponent:
/// 3.0, 0.1, 1e-05, 1e+16.
std::string float_text(double d);
/// At most six significant digits, as `%g`.
std::string general(double d);
/// Whole numbers with all their digits and no point, others as `general`; -0 is 0.
std::string short_number(double d);
/// Exactly `digits` digits after the point; ties of the exact value go to even.
std::string fixed(double d, int digits);
/// `fixed` read back; never -0.
double round_to(double d, int digits);
/// To a whole number, ties to even.
double round_even(double d);
/// max(lo, min(hi, x)); a value that is no number gives `hi`.
double clamp(double x, double lo, double hi);
/// 1,048,576
std::string grouped(std::int64_t n);

}  // namespace tarnvel
