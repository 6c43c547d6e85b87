/*
 * Checks the dynamic `Value` and the insertion-ordered `Map` with the functions that print,
 * compare, convert and wrap them into replies. Most tests build a value from plain C++ literals
 * and compare its printed form, so that one string shows kind, order and nesting. `DAY` and
 * `MOMENT` are constant inputs, and no test depends on another.
 */
#include "tarnvel/base/value.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <stdexcept>

namespace tarnvel {
namespace {

using namespace std::chrono_literals;

const Date DAY{2025y / 3 / 5};
const Time MOMENT = std::chrono::sys_days(DAY) + 14h + 5min + 9s;

TEST(Map, keeps_the_order_of_first_places) {
  // The doubled "b" keeps its first place but takes the last value, 3. Merging changes "a" from 2
  // to 5 in place, and only the new "c" goes to the end.
  Map m{{"b", 1}, {"a", 2}, {"b", 3}};
  m.merge({{"c", 4}, {"a", 5}});
  EXPECT_EQ(literal(m), "{'b': 3, 'a': 5, 'c': 4}");
  EXPECT_TRUE(m.erase("b"));
  EXPECT_FALSE(m.erase("b"));
  // Erasing gave up the place, so "b" now comes last.
  m["b"] = 6;
  EXPECT_EQ(literal(m), "{'a': 5, 'c': 4, 'b': 6}");
}

TEST(Map, finds_keys_at_any_size) {
  Map m;
  for (int i = 0; i < 1000; ++i) m[std::to_string(i)] = i;
  // 499 keys stand behind "500"; the lookups below would miss if erasing left stale positions.
  EXPECT_TRUE(m.erase("500"));
  Map copy = m;
  copy.set("new", 1);
  for (int i = 0; i < 1000; ++i) EXPECT_EQ(copy.has(std::to_string(i)), i != 500);
  EXPECT_EQ(copy.get("999").integer(), 999);
  EXPECT_EQ(copy.get("new").integer(), 1);
  EXPECT_TRUE(m.get("new").is_null());
}

TEST(Value, reads_as_empty_when_it_is_of_another_kind) {
  const Value text = "x";
  EXPECT_EQ(text.integer(), 0);
  EXPECT_TRUE(text.list().empty());
  EXPECT_TRUE(text.get("a").get("b").is_null());
  EXPECT_EQ(Value(7).text(), "");
  Value v = text;
  // Writing replaces the kind where reading only yields empty: the text gives way to a map, and
  // the missing "b" becomes a list.
  v["a"]["b"].push_back(1);
  EXPECT_EQ(literal(v), "{'a': {'b': [1]}}");
}

TEST(Value, text_form_literal_and_truth) {
  struct Case {
    Value value;
    const char* text;
    bool truthy;
  };
  for (const auto& [value, text, is_true] :
       {Case{{}, "None", false}, Case{true, "True", true}, Case{false, "False", false}, Case{0, "0", false},
        Case{-7, "-7", true}, Case{18446744073709551615u, "18446744073709551615", true},
        Case{0.0, "0.0", false}, Case{3.0, "3.0", true}, Case{1e-5, "1e-05", true}, Case{"", "", false},
        Case{"a'b", "a'b", true}, Case{DAY, "2025-03-05", true}, Case{MOMENT, "2025-03-05 14:05:09", true},
        Case{List{}, "[]", false}, Case{Map{}, "{}", false},
        Case{List{1, "a", nullptr}, "[1, 'a', None]", true},
        Case{Map{{"k", List{DAY, Map{{"x", 1.5}}}}}, "{'k': [2025-03-05, {'x': 1.5}]}", true}}) {
    EXPECT_EQ(text_form(value), text);
    EXPECT_EQ(truthy(value), is_true) << text;
    // Only a text on its own differs between the two forms; inside a list or map it is quoted in
    // both.
    if (!value.is_text()) {
      EXPECT_EQ(literal(value), text);
    }
  }
}

TEST(Value, literal_of_texts) {
  // Single quotes are the default. Double ones serve a text with ' but no ", and with both present
  // the ' is escaped.
  for (auto [text, expected] : std::initializer_list<std::pair<const char*, const char*>>{
           {"plain é 📝", "'plain é 📝'"},
           {"it's", "\"it's\""},
           {"it's \"so\"", "'it\\'s \"so\"'"},
           {"a\\b\t\n\r", "'a\\\\b\\t\\n\\r'"},
           {"\x01\x7F\u00A0\u2028\U000E0001", "'\\x01\\x7f\\xa0\\u2028\\U000e0001'"}}) {
    EXPECT_EQ(literal(text), expected);
  }
}

TEST(Value, equal_compares_by_value) {
  EXPECT_EQ(Value(1), Value(1.0));
  EXPECT_EQ(Value(true), Value(1));
  EXPECT_EQ(Value(0.0), Value(false));
  EXPECT_EQ(Value(18446744073709551615u), Value(BigInt{"18446744073709551615"}));
  EXPECT_EQ(Value(9223372036854775808u), Value(9223372036854775808.0));
  // 2^63 - 1 has no exact double and rounds to 2^63, so comparing after a conversion to double
  // would call these equal.
  EXPECT_NE(Value(9223372036854775807), Value(9223372036854775808.0));
  EXPECT_NE(Value(1), Value("1"));
  EXPECT_NE(Value(nullptr), Value(false));
  EXPECT_NE(Value(std::nan("")), Value(std::nan("")));
  EXPECT_EQ(Value(Map{{"a", 1}, {"b", List{2}}}), Value(Map{{"b", List{2.0}}, {"a", true}}));
  // A missing key reads as null, so equality must also check that the key exists.
  EXPECT_NE(Value(Map{{"a", nullptr}}), Value(Map{{"b", nullptr}}));
  EXPECT_NE(Value(List{1, 2}), Value(List{2, 1}));
}

TEST(Value, texts_of_fields) {
  EXPECT_EQ(field_text(0, "none"), "none");
  EXPECT_EQ(field_text(" x "), " x ");
  EXPECT_EQ(trimmed_text(" x "), "x");
  EXPECT_EQ(trimmed_text("  ", "none"), "none");
  Value read = 1.1;
  EXPECT_EQ(source_text(read), "1.1");
  read.set_source("1.10");
  EXPECT_EQ(source_text(read), "1.10");
  EXPECT_EQ(text_form(read), "1.1");
}

TEST(Value, to_int) {
  constexpr auto MAX = std::numeric_limits<std::int64_t>::max();
  constexpr auto MIN = std::numeric_limits<std::int64_t>::min();
  EXPECT_EQ(to_int(-2.9), -2);
  EXPECT_EQ(to_int(true), 1);
  EXPECT_EQ(to_int(" +42 "), 42);
  // Numbers out of range are clamped to the nearer limit, infinities included; NaN has none and
  // throws below.
  EXPECT_EQ(to_int(1e300), MAX);
  EXPECT_EQ(to_int(-std::numeric_limits<double>::infinity()), MIN);
  EXPECT_EQ(to_int(BigInt{"-99999999999999999999"}), MIN);
  for (const Value& bad : {Value("4.5"), Value(), Value(List{1}), Value(std::nan(""))})
    EXPECT_THROW(to_int(bad), ValueError) << literal(bad);
}

TEST(Value, number_value) {
  // Whole doubles lose their ".0" and -0.0 its sign; 1e20 is beyond 64 bits and still prints every
  // digit.
  for (const auto& [number, text] : std::initializer_list<std::pair<double, const char*>>{
           {30.0, "30"}, {-0.0, "0"}, {0.5, "0.5"}, {1e20, "100000000000000000000"}}) {
    EXPECT_EQ(text_form(number_value(number)), text);
  }
}

TEST(Value, replies) {
  EXPECT_EQ(literal(merge_ok({{"key", "A-1"}})), "{'ok': True, 'key': 'A-1'}");
  EXPECT_EQ(literal(merge_ok({{"ok", false}})), "{'ok': False}");
  // The extra "error" replaces the message but keeps its place before "key", and `what()` follows
  // the replaced text.
  const StatusError error = refusal(404, "no such card", {{"key", "A-1"}, {"error", "gone"}});
  EXPECT_EQ(error.status(), 404);
  EXPECT_STREQ(error.what(), "gone");
  EXPECT_EQ(literal(error.payload()), "{'ok': False, 'error': 'gone', 'key': 'A-1'}");
  EXPECT_STREQ(StatusError(500, {}, "failed").what(), "failed");
  EXPECT_EQ(error_repr(ValueError("it's")), "ValueError(\"it's\")");
}

}  // namespace
}  // namespace tarnvel
