/*
 * Tests reading and printing of numbers at their edges: overflow, underflow, signed zero, NaN and
 * ties. Most cases are tables of texts and values; the last test compares random values with
 * `snprintf`.
 */
#include "tarnvel/base/number.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <limits>
#include <random>

namespace tarnvel {
namespace {

constexpr double INF = std::numeric_limits<double>::infinity();
const double NOT_A_NUMBER = std::nan("");

TEST(Number, parse_int) {
  // The no-break space is trimmed too, and the leading 0 does not make the number octal.
  EXPECT_EQ(parse_int("\u00A0+042 \n"), 42);
  EXPECT_EQ(parse_int("-9223372036854775808"), std::numeric_limits<std::int64_t>::min());
  EXPECT_EQ(parse_int("99999999999999999999"), std::numeric_limits<std::int64_t>::max());
  EXPECT_EQ(parse_int("-99999999999999999999"), std::numeric_limits<std::int64_t>::min());
  for (const char* bad : {"", "-", "+-1", "1.0", "1 2", "0x1F", "٣", "1_000"})
    EXPECT_FALSE(parse_int(bad)) << bad;
}

TEST(Number, parse_real) {
  struct Case {
    const char* text;
    double value;
  };
  // 0.0000000001e-320 is 1e-330, below the smallest `double`, and becomes 0; 5e-324 is that
  // smallest one and stays.
  for (auto [text, value] : {Case{" +1.5 ", 1.5}, Case{".5", 0.5}, Case{"5.", 5}, Case{"-1E-3", -0.001},
                             Case{"1e-999", 0}, Case{"0.0000000001e-320", 0}, Case{"5e-324", 5e-324},
                             Case{"000123456789012345678901234567890", 1.2345678901234568e29}}) {
    EXPECT_EQ(parse_finite(text), value) << text;
    EXPECT_EQ(parse_real(text), value) << text;
  }
  // 10000e306 is 1e310: its exponent alone would fit, the value does not.
  for (const char* large : {"1e309", "10000e306", "+Infinity", "INF"}) {
    EXPECT_FALSE(parse_finite(large)) << large;
    EXPECT_EQ(parse_real(large), INF) << large;
  }
  EXPECT_EQ(parse_real("-1e99999999999999999999"), -INF);
  EXPECT_TRUE(std::isnan(parse_real("NaN").value()));
  // `strtod` itself would take `0x10` and `nan(1)`, so these show that the checks around it hold.
  for (const char* bad : {"", ".", "1e", "e5", "0x10", "1,5", "1.5h", "--1", "nan(1)", "infinit"}) {
    EXPECT_FALSE(parse_real(bad)) << bad;
  }
}

TEST(Number, texts) {
  struct Case {
    double value;
    const char *exact, *general, *brief;
  };
  // The columns are `float_text`, `general` and `short_number`. 1e16 parts the last from the
  // others, and the negated NaN shows that no sign is printed.
  for (auto [value, exact, six, brief] :
       {Case{3, "3.0", "3", "3"}, Case{0.1, "0.1", "0.1", "0.1"}, Case{1e-5, "1e-05", "1e-05", "1e-05"},
        Case{1e16, "1e+16", "1e+16", "10000000000000000"},
        Case{123456789, "123456789.0", "1.23457e+08", "123456789"}, Case{-0.0, "-0.0", "-0", "0"},
        Case{1 / 3., "0.3333333333333333", "0.333333", "0.333333"}, Case{-INF, "-inf", "-inf", "-inf"},
        Case{-NOT_A_NUMBER, "nan", "nan", "nan"}}) {
    EXPECT_EQ(float_text(value), exact);
    EXPECT_EQ(general(value), six);
    EXPECT_EQ(short_number(value), brief);
  }
  EXPECT_EQ(grouped(1048576), "1,048,576");
  EXPECT_EQ(grouped(-999), "-999");
  EXPECT_EQ(grouped(-1000), "-1,000");
  EXPECT_EQ(grouped(0), "0");
}

TEST(Number, rounding) {
  // 0.125 is an exact tie and goes to the even 2; 2.675 is stored slightly below its spelling, so
  // it is no tie.
  EXPECT_EQ(fixed(0.125, 2), "0.12");
  EXPECT_EQ(fixed(2.675, 2), "2.67");
  EXPECT_EQ(fixed(0.5, 0), "0");
  EXPECT_EQ(round_to(2.5, 0), 2);
  // The sign bit is asked for, as -0.0 == 0 would hide the difference.
  EXPECT_FALSE(std::signbit(round_to(-0.001, 2)));
  EXPECT_EQ(round_even(3.5), 4);
  EXPECT_EQ(round_even(2.5), 2);
  EXPECT_EQ(clamp(5, 0, 3), 3);
  EXPECT_EQ(clamp(NOT_A_NUMBER, 0, 3), 3);
  EXPECT_EQ(clamp(1, 4, 3), 4);
}

TEST(Number, fixed_and_general_agree_with_the_c_library) {
  // The fixed seed repeats the same sequence in each run.
  std::mt19937_64 random(7);
  for (int i = 0; i < 20'000; ++i) {
    // A whole number below 4096 times a power of two from -20 to 19 is exact in a `double`, and
    // short binary fractions hit ties often. The largest is about 2.1e9, which fits the buffer
    // easily with five decimals.
    double value = std::ldexp(static_cast<double>(random() % 4096), static_cast<int>(random() % 40) - 20);
    int digits = static_cast<int>(random() % 6);
    char buffer[64];
    std::snprintf(buffer, sizeof buffer, "%.*f", digits, value);
    ASSERT_EQ(fixed(value, digits), buffer);
    std::snprintf(buffer, sizeof buffer, "%g", value);
    ASSERT_EQ(general(value), buffer);
  }
}

}  // namespace
}  // namespace tarnvel
