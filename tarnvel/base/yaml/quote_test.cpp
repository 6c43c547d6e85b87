/*
 * Checks the functions that write texts as YAML scalars, mostly against the reader: what they
 * write must load as the same text. The awkward texts go through quoting in block and flow places,
 * and tables then fix the exact escapes and the answers of plain_ok and key_ok. The last test
 * compares the card and configuration forms, which quote more readily and treat line ends
 * differently.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/yaml.h"

namespace tarnvel {
namespace {

using namespace std::string_literals;

/// Texts that YAML takes for something else, or not at all, when they stand bare.
const std::string AWKWARD[] = {"",
                               " x",
                               "x ",
                               "- x",
                               "-",
                               "!x",
                               "In review: QA",
                               "Blocked #2",
                               "[x]",
                               "{x",
                               "*x",
                               "&x",
                               "| x",
                               "%x",
                               "@x",
                               "\"x\" y",
                               "'x' y",
                               "x:",
                               "a\nb",
                               "a\r\nb",
                               "a\rb",
                               "a\tb",
                               "a\\b",
                               "a\0b"s,
                               "a\x01\x1B"
                               "b",
                               "a\x7F"
                               "b",
                               "a\u0085b",
                               "a\u009Fb",
                               "a \u2028 b",
                               "a\u2029b",
                               "\uFEFFa",
                               "a\uFFFE\uFFFF",
                               "é — 📝: x"};

TEST(YamlQuote, everything_reads_back) {
  for (const std::string& s : AWKWARD) {
    // The comment behind the value shows that the quotes close where they should.
    EXPECT_EQ(yaml_load("k: " + yaml_quote(s) + " # note").get("k"), Value(s)) << literal(s);
    // config_quoted drops each CR, so the text that is read back is shorter by their number.
    EXPECT_EQ(yaml_load("k: " + config_quoted(s)).get("k").text().size(),
              s.size() - std::count(s.begin(), s.end(), '\r'));
    for (const Place place : {Place::BLOCK, Place::FLOW}) {
      const std::string scalar = yaml_scalar(s, place, ReadAs::TEXT);
      // Flow puts a blank and a brace behind the scalar, which a bare text must not swallow.
      const Value v = yaml_load(place == Place::BLOCK ? "k: " + scalar : "{ k: " + scalar + " }");
      EXPECT_EQ(v.get("k"), Value(s)) << literal(s);
    }
  }
}

TEST(YamlQuote, escapes) {
  EXPECT_EQ(yaml_quote("é\"\\/\n\t\x01\x7F\u0085\u00A0\u2028\uFEFF\uFFFF📝"),
            R"("é\"\\/\n\t\u0001\u007f\u0085)"
            "\u00A0"
            R"(\u2028\ufeff\uffff📝")");
  // A broken byte and an encoded lone surrogate each become U+FFFD. The last part is a real
  // backslash followed by letters, so only the backslash is doubled.
  EXPECT_EQ(yaml_quote("a\xFF \xED\xA0\xBD \\ud83d"), "\"a\uFFFD \uFFFD \\\\ud83d\"");
}

TEST(PlainOk, asks_how_yaml_reads_the_text) {
  struct Case {
    const char* text;
    bool spelled, same, text_type;
  };
  // The flags stand for SPELLED, SAME and TEXT. 1.10 reads as one scalar, but its number prints as
  // 1.1, so SAME fails; 1.5 prints as written and passes. 0 fails SAME because it is not truthy.
  // Where SPELLED fails, the other two fail with it.
  for (auto [text, spelled, same, text_type] :
       {Case{"In Progress", true, true, true}, Case{"ui/web-1.0", true, true, true},
        Case{"é — x", true, true, true},       Case{"1.10", true, false, false},
        Case{"1.5", true, true, false},        Case{"40", true, true, false},
        Case{"007", true, false, false},       Case{"0", true, false, false},
        Case{"no", true, false, false},        Case{"True", true, true, false},
        Case{"yes", true, false, false},       Case{"null", true, false, false},
        Case{"2025-03-05", true, true, false}, Case{"1.4.0", true, true, true},
        Case{"a:b", true, true, true},         Case{"a#b", true, true, true},
        Case{"-x", true, true, true},          Case{"a: b", false, false, false},
        Case{"a #b", false, false, false},     Case{"- x", false, false, false},
        Case{"-", false, false, false},        Case{"", false, false, false},
        Case{" a", false, false, false},       Case{"a\nb: c", false, false, false},
        Case{"!x", false, false, false}}) {
    for (const Place place : {Place::BLOCK, Place::FLOW}) {
      EXPECT_EQ(plain_ok(text, place, ReadAs::SPELLED), spelled) << text;
      EXPECT_EQ(plain_ok(text, place, ReadAs::SAME), same) << text;
      EXPECT_EQ(plain_ok(text, place, ReadAs::TEXT), text_type) << text;
    }
  }
  // In a block a comma and a bracket are ordinary characters; in a flow list they would split or
  // end it.
  EXPECT_TRUE(plain_ok("a, b]", Place::BLOCK, ReadAs::TEXT));
  EXPECT_FALSE(plain_ok("a, b", Place::FLOW, ReadAs::TEXT));
  // Inside brackets this reads as [a] and a comment, with the same events as one good scalar. Only
  // comparing the scalar's text with the original shows the difference.
  EXPECT_FALSE(plain_ok("a] #", Place::FLOW, ReadAs::TEXT));
}

TEST(KeyOk, holds_for_keys_that_yaml_reads_as_spelled) {
  // 007 and no count as good keys because the loader keeps keys as spelled, whatever type they
  // would have as values.
  for (const char* key : {"legal name", "vat_id", "007", "no", "a:b", "Straße"})
    EXPECT_TRUE(key_ok(key)) << key;
  // Some of these do load, but not as the one key that was asked for: 'a' loses its quotes, and
  // "a: 1\nb" gives two keys. << fails because 0 is nothing to merge.
  for (const char* key : {"", " a", "a ", "a: b", "a #b", "# a", "- a", "? a", "<<", "'a'", "[a]", "&a b",
                          "!a b", "a\nb", "--- a", "a: 1\nb"}) {
    EXPECT_FALSE(key_ok(key)) << key;
  }
}

TEST(YamlQuote, scalars_of_cards_and_configurations) {
  // true, null and 007 stay bare even though YAML would give them other types: may_stay_bare asks
  // only for the spelling.
  for (const char* bare :
       {"api", "Acme Shop", "backend-api", "true", "null", "007", "2025-03-05", "docs\\specs", "é"}) {
    EXPECT_EQ(card_scalar(bare), bare);
    EXPECT_EQ(config_scalar(bare), bare);
  }
  struct Case {
    std::string text, card, config;
  };
  // The two forms differ just at line ends. For a line feed the card has a blank and the
  // configuration \n; a lone CR is escaped as \x0d in the card and dropped from the configuration.
  // 50% and it's are quoted though YAML would take them bare.
  for (const auto& [text, card, config] :
       {Case{"", R"("")", R"("")"}, Case{" a", R"(" a")", R"(" a")"}, Case{"a: b", R"("a: b")", R"("a: b")"},
        Case{"50%", R"("50%")", R"("50%")"}, Case{"it's", R"("it's")", R"("it's")"},
        Case{"C:\\x \"y\"", R"("C:\\x \"y\"")", R"("C:\\x \"y\"")"}, Case{"- x", R"("- x")", R"("- x")"},
        Case{"!", R"("!")", R"("!")"}, Case{"a\nb", R"("a b")", R"("a\nb")"},
        Case{"a\r\nb", R"("a b")", R"("a\nb")"}, Case{"a\rb", R"("a\x0db")", R"("ab")"},
        Case{"a\tb: c", "\"a\tb: c\"", "\"a\tb: c\""},
        Case{"a\x1B\u0085\u2028", R"("a\x1b\x85\u2028")", R"("a\x1b\x85\u2028")"}}) {
    EXPECT_EQ(card_scalar(text), card);
    EXPECT_EQ(config_scalar(text), config);
    EXPECT_EQ(config_quoted(text), config);
  }
  // config_quoted adds quotes even where config_scalar would leave the text bare.
  EXPECT_EQ(config_quoted("5"), "\"5\"");
}

}  // namespace
}  // namespace tarnvel
