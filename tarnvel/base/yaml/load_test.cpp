/*
 * Checks yaml_load from the outside, comparing printed values and error messages with the expected
 * text. Most cases go through shown(), which folds both outcomes into one string; the spelling
 * test looks at the Value itself. The cases cover the types of plain scalars, tags, merges,
 * aliases, the places given in errors and the limits on depth and copying.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/yaml.h"

namespace tarnvel {
namespace {

// Catches ParseError alone, so another exception still fails the test.
std::string shown(std::string_view yaml) {
  try {
    return literal(yaml_load(yaml));
  } catch (const ParseError& error) {
    return error.what();
  }
}

TEST(YamlLoad, plain_scalars_take_the_types_of_yaml_1_1) {
  // Quotes in an expected value mark a text that was not converted. 190:20:30 counts in base 60:
  // 190 * 60 + 20 = 11420, then 11420 * 60 + 30 = 685230. Times come out in UTC: 01:05:09 +02:00
  // falls on the evening before, 23:05:09-5 on the next morning.
  for (auto [yaml, expected] : std::initializer_list<std::pair<const char*, const char*>>{
           {"[~, null, Null, NULL, nULL]", "[None, None, None, None, 'nULL']"},
           {"[yes, On, TRUE, no, Off, FALSE]", "[True, True, True, False, False, False]"},
           {"[y, n, yES, \"yes\", '1']", "['y', 'n', 'yES', 'yes', '1']"},
           {"[0, -1, +1_000, 0b101, 010, 0x1F, -0x_f, 1:30, 190:20:30]",
            "[0, -1, 1000, 5, 8, 31, -15, 90, 685230]"},
           {"[08, 0b2, 0x, 1:60, 01:30, 1-2, 1 2, -, +]",
            "['08', '0b2', '0x', '1:60', '01:30', '1-2', '1 2', '-', '+']"},
           {"[9223372036854775808, -99999999999999999999]", "[9223372036854775808, -99999999999999999999]"},
           {"0xffffffffffffffffff", "'0xffffffffffffffffff'"},
           {"[1.5, 1., .5, -1_0.25, 1.0e+3, 1.5e-100, 1:30.5]",
            "[1.5, 1.0, 0.5, -10.25, 1000.0, 1.5e-100, 90.5]"},
           {"[1e3, 1.0e3, ., 1.2.3, 1.5h]", "['1e3', '1.0e3', '.', '1.2.3', '1.5h']"},
           {"[.inf, -.INF, .NaN, -.nan, inf]", "[inf, -inf, nan, '-.nan', 'inf']"},
           {"[2025-03-05, 2024-02-29]", "[2025-03-05, 2024-02-29]"},
           {"[2025-02-29, 2025-3-5, 2025-13-01, 20250305]",
            "['2025-02-29', '2025-3-5', '2025-13-01', 20250305]"},
           {"[2025-3-5 14:05:09, 2025-03-05T14:05:09.5Z]", "[2025-03-05 14:05:09, 2025-03-05 14:05:09]"},
           {"[2025-03-05 01:05:09 +02:00, 2025-03-05t23:05:09-5]",
            "[2025-03-04 23:05:09, 2025-03-06 04:05:09]"},
           {"2025-03-05 14:05", "'2025-03-05 14:05'"},
           {"2025-03-05 24:00:00", "'2025-03-05 24:00:00'"}}) {
    EXPECT_EQ(shown(yaml), expected);
  }
}

TEST(YamlLoad, tags) {
  // The quoted 'no' and "0x10" are converted because their tags ask for it.
  EXPECT_EQ(shown("[!!str 1, !!int \"0x10\", !!float 1, !!bool 'no', !!timestamp '2025-03-05']"),
            "['1', 16, 1.0, False, 2025-03-05]");
  EXPECT_EQ(shown("a: !!set {x}"), "{'a': {'x': None}}");
  EXPECT_EQ(shown("a: !!int x"), "found a value that does not fit its tag !!int (line 1, column 4)");
  EXPECT_EQ(shown("a: !!str [x]"), "found a value that does not fit its tag !!str (line 1, column 4)");
  EXPECT_EQ(shown("a: !env x"), "found the unknown tag !env (line 1, column 4)");
}

TEST(YamlLoad, keeps_spellings) {
  // The last two lines share one key: *k stands for the null spelled ~, so z replaces y.
  const Value v = yaml_load("a: 1.10\nb: 007\nc: No\nd: plain\ne: 'no'\n007: x\n&k ~: y\n*k : z\n");
  EXPECT_EQ(v.get("a").source(), "1.10");
  EXPECT_EQ(v.get("b").source(), "007");
  EXPECT_EQ(v.get("c").source(), "No");
  EXPECT_EQ(v.get("d").source(), "plain");
  // Quoted scalars skip plain_value, and no spelling is recorded for them.
  EXPECT_EQ(v.get("e").source(), "");
  EXPECT_TRUE(v.map().has("007"));
  EXPECT_EQ(v.get("~").text(), "z");
}

TEST(YamlLoad, documents) {
  EXPECT_EQ(shown(""), "None");
  EXPECT_EQ(shown("# nothing\n"), "None");
  EXPECT_EQ(shown("\uFEFF--- # c\na: 1\n...\n"), "{'a': 1}");
  EXPECT_EQ(shown("a: 1\n---\nb: 2\n"), "found a second document (line 2, column 1)");
  // The repeated key keeps its first position but takes the last value.
  EXPECT_EQ(shown("a: 1\nb: 2\na: 3\n"), "{'a': 3, 'b': 2}");
  EXPECT_EQ(shown("a: >-\n  x\n  y\nb: |\n  x\n  y\n"), "{'a': 'x y', 'b': 'x\\ny\\n'}");
}

TEST(YamlLoad, problems_name_their_place) {
  EXPECT_EQ(shown("a: 1\nb: c: d\n"), "mapping values are not allowed in this context (line 2, column 5)");
  EXPECT_EQ(shown("a: 1\nb: 'c\nd: 2\n"),
            "found unexpected end of stream while scanning a quoted scalar from line 2 (line 4, column 1)");
  // Columns count characters, not bytes: é takes two bytes but one column, which puts the control
  // character in column 4.
  EXPECT_EQ(shown("a: 1\né: \x07\n"), "control characters are not allowed (line 2, column 4)");
  EXPECT_EQ(shown("a: \xFF\n"), "invalid leading UTF-8 octet (line 1, column 4)");
  EXPECT_EQ(shown("? [a]\n: b\n"), "found a key that is no scalar (line 1, column 3)");
}

TEST(YamlLoad, merges) {
  // q stays 3 although the merge comes after it, and the merged p moves to the front.
  EXPECT_EQ(shown("x: &x {p: 1, q: 2}\ny:\n  q: 3\n  <<: *x\n  r: 4\n"),
            "{'x': {'p': 1, 'q': 2}, 'y': {'p': 1, 'q': 3, 'r': 4}}");
  // The first mapping in the list wins, so p is 1; the quoted '<<' is a key like others.
  EXPECT_EQ(shown("y:\n  <<: [{p: 1}, {p: 2, q: 3}]\n  '<<': 4\n"), "{'y': {'p': 1, 'q': 3, '<<': 4}}");
  EXPECT_EQ(shown("<<: 1\n"), "found no mapping to merge (line 1, column 1)");
}

TEST(YamlLoad, aliases) {
  // An alias takes the value its anchor had at that point, so reusing &a changes only the aliases
  // that follow.
  EXPECT_EQ(shown("[&a 1.10, *a, &a 2, *a, &b [*a], *b]"), "[1.1, 1.1, 2, 2, [2], [2]]");
  EXPECT_EQ(shown("&a [1, *a]"), "found the alias a without an anchor before it (line 1, column 8)");
  // The earlier &a is forgotten as soon as the second one opens its list.
  EXPECT_EQ(shown("[&a x, &a [*a]]"), "found the alias a without an anchor before it (line 1, column 12)");
}

TEST(YamlLoad, refuses_documents_made_to_explode) {
  // Each list names the one before nine times, so a8 would hold 9^9 = 387420489 items. The weights
  // run 10, 91, 820, 7381, 66430, and the sum passes 100000 at a4. The long text weighs 1001, so
  // its anchor and 99 aliases come to 100100.
  std::string lists = "a0: &a0 [x, x, x, x, x, x, x, x, x]\n",
              texts = "- &a " + std::string(100'000, 'x') + "\n";
  for (int i = 1; i < 9; ++i) {
    const std::string alias = "*a" + std::to_string(i - 1);
    lists += "a" + std::to_string(i) + ": &a" + std::to_string(i) + " [" + alias;
    for (int k = 0; k < 8; ++k) lists += ", " + alias;
    lists += "]\n";
  }
  for (int i = 0; i < 10'000; ++i) texts += "- *a\n";
  for (const std::string& yaml : {lists, texts}) {
    EXPECT_TRUE(shown(yaml).starts_with("found too many values through aliases"));
  }
  // The limit is exact: the 1001st bracket fails, while 1000 closed levels on the next line load.
  EXPECT_EQ(shown(std::string(5000, '[')), "found more than 1000 levels (line 1, column 1001)");
  EXPECT_NO_THROW(yaml_load(std::string(1000, '[') + std::string(1000, ']')));
}

}  // namespace
}  // namespace tarnvel
