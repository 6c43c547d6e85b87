/*
 * Tests reading, writing and `PeopleJson` through the public interface, mostly by comparing whole
 * texts. Parsed values are printed with `literal`, so that one comparison covers types, order and
 * content. The file tests each work in a folder of their own and look at the bytes on disk as well
 * as at the state.
 */
#include "tarnvel/base/json.h"

#include <gtest/gtest.h>

#include <limits>

#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using namespace std::string_literals;

// The message of the refusal. When nothing is refused, the value comes back behind "none: ", so a
// failing comparison shows what was read.
std::string problem_of(std::string_view json) {
  try {
    return "none: " + literal(json_parse(json));
  } catch (const ParseError& error) {
    return error.what();
  }
}

TEST(Json, parse) {
  const Value v =
      json_parse(R"( {"b": [1, -2.50, 1e2, true, null], "a": "x\n\u00e9\ud83d\ude00", "b2": {}} )");
  EXPECT_EQ(literal(v), "{'b': [1, -2.5, 100.0, True, None], 'a': 'x\\né😀', 'b2': {}}");
  // The value prints as -2.5, yet the source keeps its last zero.
  EXPECT_EQ(v.get("b").list()[1].source(), "-2.50");
  EXPECT_EQ(literal(json_parse(R"({"a": 1, "b": 2, "a": 3})")), "{'a': 3, 'b': 2}");
  EXPECT_EQ(text_form(json_parse("-123456789012345678901234567890")), "-123456789012345678901234567890");
}

TEST(Json, parse_refuses_what_is_no_json) {
  EXPECT_EQ(problem_of("{\"a\": 1,\n \"é\" 2}"),
            "Missing a colon after a name of object member (line 2, column 6)");
  // The `s` suffix matters for the texts with a NUL: as a plain literal, `{}\0` would end before
  // it and be valid. 666333e303 is about 6.7e308, more than a `double` holds.
  for (const std::string& bad :
       {""s, "\uFEFF{}"s, "{} {}"s, "[1,]"s, "01"s, "1."s, "nul"s, "'a'"s, "\"\xFF\""s, "\"a\tb\""s,
        "\"\\x41\""s, "NaN"s, "// c\n1"s, "{}\0"s, "[1\0]"s, "1e400"s, "666333e303"s}) {
    EXPECT_THROW(json_parse(bad), ParseError) << bad;
  }
}

TEST(Json, parse_ends_at_512_levels) {
  EXPECT_NO_THROW(json_parse(std::string(512, '[') + std::string(512, ']')));
  // The 513th bracket has been taken when the builder refuses it, so the place is one column
  // further.
  EXPECT_EQ(problem_of(std::string(513, '[') + std::string(513, ']')),
            "More than 512 levels (line 1, column 514)");
  // A million levels show that the reading stops at the limit instead of recursing on.
  EXPECT_THROW(json_parse(std::string(1'000'000, '[')), ParseError);
}

TEST(Json, lone_halves_of_pairs_come_back) {
  // In turn a high half alone, a high half before a whole pair, a low half alone, and an escaped
  // backslash before plain letters.
  const char* json = R"(["\ud83d", "\ud83d\ud83d\ude00", "\ude00x", "\\ud83d"])";
  EXPECT_EQ(json_line_ascii(json_parse(json)), json);
}

TEST(Json, parse_any_encoding) {
  const std::string expected = "{'é': '😀'}";
  EXPECT_EQ(literal(json_parse_any("\uFEFF{\"é\": \"😀\"}")), expected);
  const std::u16string utf16 = u"{\"é\": \"😀\"}";
  const std::u32string utf32 = U"{\"é\": \"😀\"}";
  // Takes the units as they lie in memory, so the name holds on a little-endian machine.
  const std::string little16(reinterpret_cast<const char*>(utf16.data()), utf16.size() * 2);
  const std::string little32(reinterpret_cast<const char*>(utf32.data()), utf32.size() * 4);
  const auto swapped = [](std::string s, std::size_t width) {
    for (std::size_t i = 0; i < s.size(); i += width) std::reverse(s.begin() + i, s.begin() + i + width);
    return s;
  };
  // The first four have no mark and are told by their zero bytes; the others carry one. The marks
  // with zeros need the `s` suffix to keep them.
  for (const std::string& bytes : {little16, swapped(little16, 2), little32, swapped(little32, 4),
                                   "\xFF\xFE" + little16, "\xFE\xFF" + swapped(little16, 2),
                                   "\xFF\xFE\0\0"s + little32, "\0\0\xFE\xFF"s + swapped(little32, 4)}) {
    EXPECT_EQ(literal(json_parse_any(bytes)), expected);
  }
  EXPECT_EQ(json_parse_any("7"), Value(7));
  // One byte more makes the length odd, which no UTF-16 text has.
  EXPECT_THROW(json_parse_any(little16 + " "), ParseError);
}

TEST(Json, unescape) {
  EXPECT_EQ(json_unescape(R"(a\/b\u00e9\n)"), "a/bé\n");
  for (const char* bad : {R"(a\)", R"(\u12)", R"(\x)", R"(\n"b)", "\\n\n"})
    EXPECT_EQ(json_unescape(bad), bad);
}

TEST(Json, writers) {
  const Value v = Map{{"b", List{1, 2.0, "é\x7F<😀"}}, {"a", Map{}}, {"c", List{}}, {"d", Value()}};
  // 0x7F stands in an ordinary literal, as a raw one would not resolve it; only the ASCII styles
  // escape it.
  EXPECT_EQ(json_line(v), R"({"b": [1, 2.0, "é)"
                          "\x7F"
                          R"(<😀"], "a": {}, "c": [], "d": null})");
  EXPECT_EQ(json_line_ascii(v),
            R"({"b": [1, 2.0, "\u00e9\u007f<\ud83d\ude00"], "a": {}, "c": [], "d": null})");
  EXPECT_EQ(json_island(v), R"({"b":[1,2.0,"\u00e9\u007f\u003c\ud83d\ude00"],"a":{},"c":[],"d":null})");
  // Keys are ordered by their bytes: é begins with C3, behind z with 7A. Inner maps are sorted
  // too.
  EXPECT_EQ(json_canonical(Map{{"é", 1}, {"z", Map{{"b", 1}, {"a", 2}}}}), R"({"z":{"a":2,"b":1},"é":1})");
  EXPECT_EQ(json_pretty(Map{{"b", List{1, Map{{"x", true}}}}, {"a", Map{}}}, 1),
            "{\n \"b\": [\n  1,\n  {\n   \"x\": true\n  }\n ],\n \"a\": {}\n}");
  EXPECT_EQ(json_sorted(Map{{"b", "é"}, {"a", 1}}), "{\n  \"a\": 1,\n  \"b\": \"\\u00e9\"\n}\n");
}

TEST(Json, writers_escape_texts) {
  EXPECT_EQ(json_line("\"\\/\n\r\t\b\f\x01\x1F\u2028"), R"("\"\\/\n\r\t\b\f\u0001\u001f)"
                                                        "\u2028\"");
  // Each bad byte gets a replacement of its own, also C3, which begins a character that never
  // ends.
  EXPECT_EQ(json_line("a\xFF\xC3"), "\"a\uFFFD\uFFFD\"");
}

TEST(Json, writers_take_every_kind_of_value) {
  constexpr double INFINITE = std::numeric_limits<double>::infinity();
  EXPECT_EQ(json_line(List{Date{std::chrono::year(2025) / 3 / 5}, Time{}, BigInt{"99999999999999999999"}}),
            R"(["2025-03-05", "1970-01-01 00:00:00", 99999999999999999999])");
  EXPECT_EQ(json_line(List{INFINITE, -INFINITE}), "[null, null]");
  EXPECT_EQ(json_canonical(List{INFINITE, -INFINITE, INFINITE - INFINITE}), "[Infinity,-Infinity,NaN]");
}

TEST(PeopleJson, keeps_what_is_not_changed) {
  testing::Folder folder;
  // The lone byte FC is no valid UTF-8, so `json_parse` would refuse this text.
  const auto path =
      folder.write("s.json", "{\"n\": [1.50, 1e2, 12345678901234567890123],\"p\": \"C:\\\\M\xFCller\"}");
  PeopleJson file(path);
  ASSERT_EQ(file.state(), PeopleJson::State::OK);
  // False although the file is laid out on one line: only content counts.
  EXPECT_FALSE(file.save());
  file.root()["new"] = Map{{"é", List{}}};
  EXPECT_TRUE(file.save());
  EXPECT_FALSE(file.save());
  // One new key lays the whole file out anew, but number spellings and the byte FC survive.
  EXPECT_EQ(folder.read("s.json"),
            "{\n  \"n\": [\n    1.50,\n    1e2,\n    12345678901234567890123\n  ],\n"
            "  \"p\": \"C:\\\\M\xFCller\",\n  \"new\": {\n    \"é\": []\n  }\n}\n");
  file.root()["p"] = true;
  EXPECT_TRUE(file.save());
  file.root()["p"] = 1;
  EXPECT_TRUE(file.save()) << "1 equals true, but is written otherwise";
}

TEST(PeopleJson, missing_and_unreadable) {
  testing::Folder folder;
  PeopleJson missing(folder / "a/b/c.json");
  EXPECT_EQ(missing.state(), PeopleJson::State::MISSING);
  // An untouched root equals the empty one at the start, so no file appears.
  EXPECT_FALSE(missing.save());
  missing.root()["x"] = 1;
  EXPECT_TRUE(missing.save());
  EXPECT_EQ(folder.read("a/b/c.json"), "{\n  \"x\": 1\n}\n");

  // The mark is refused as well, since `PeopleJson` does not go through `json_parse_any`.
  for (const char* text : {"[1]", "{", "", "\uFEFF{}"}) {
    PeopleJson file(folder.write("bad.json", text));
    EXPECT_EQ(file.state(), PeopleJson::State::UNREADABLE) << text;
    file.root()["x"] = 1;
    EXPECT_FALSE(file.save());
    EXPECT_EQ(folder.read("bad.json"), text);
  }

  // A folder is neither a file nor a link, so it counts as missing and the error comes with the
  // writing.
  fs::create_directory(folder / "taken.json");
  PeopleJson taken(folder / "taken.json");
  EXPECT_EQ(taken.state(), PeopleJson::State::MISSING);
  taken.root()["x"] = 1;
  EXPECT_THROW(taken.save(), OsError);
  // On Linux this exists, but reading it from the start fails, which has to surface as an error
  // and not as a state.
  EXPECT_THROW(PeopleJson("/proc/self/mem"), OsError) << "what cannot be read is not called spoiled";
}

}  // namespace
}  // namespace tarnvel
