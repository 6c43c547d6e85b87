/*
 * Checks the text functions, NaturalKey and Pattern from the outside, mostly by comparing literal
 * inputs with exact results. The tests share only the constant BAD and can run in any order. Many
 * inputs mix characters of one to four bytes with broken sequences, because offsets count bytes
 * while lengths, widths and columns count characters. Where two functions must agree, such as
 * reading forward and backward, or validating and repairing, one is checked against the other over
 * the same inputs.
 */
#include "tarnvel/base/text.h"

#include <gmock/gmock.h>

#include <chrono>

#include "tarnvel/base/errors.h"

namespace tarnvel {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Two of the three bytes of a character. Decoding with loss makes one U+FFFD of both, not one for
// each.
const std::string BAD = "\xE2\x80";  // the beginning of a character

TEST(Characters, classes) {
  for (char32_t c : {0x09, 0x0D, 0x1C, 0x20, 0x85, 0xA0, 0x1680, 0x200A, 0x2028, 0x202F, 0x205F, 0x3000}) {
    EXPECT_TRUE(is_space(c)) << std::hex << static_cast<unsigned>(c);
  }
  // Characters without width, such as 0x200B and 0xFEFF, are not white space, so trimming leaves
  // them in place.
  for (char32_t c : {0x08, 0x1B, 0x21, 0x180E, 0x200B, 0x2060, 0xFEFF}) {
    EXPECT_FALSE(is_space(c)) << std::hex << static_cast<unsigned>(c);
  }
  EXPECT_TRUE(is_printable(' ') && is_printable(U'é') && is_printable(U'📝'));
  // Includes the no-break space, the soft hyphen, and a private and an unassigned code point. Of
  // the blanks, the plain one is expected to be printable.
  for (char32_t c : {0x7F, 0xA0, 0xAD, 0x200B, 0x2028, 0xE000, 0x0378}) {
    EXPECT_FALSE(is_printable(c)) << std::hex << static_cast<unsigned>(c);
  }
  // Numeric signs such as ½ count as word characters, but a combining accent alone does not.
  EXPECT_TRUE(is_word(U'_') && is_word(U'é') && is_word(U'½') && is_word(U'漢'));
  EXPECT_FALSE(is_word(U'-') || is_word(0x0301));
  EXPECT_TRUE(is_digit(U'٣'));
  // A superscript two has a numeric value but is no decimal digit, so it must not take part in
  // numbers.
  EXPECT_FALSE(is_digit(U'²'));
  EXPECT_EQ(digit_value(U'٣'), 3);
}

TEST(Characters, read_the_same_in_both_directions) {
  // The first string gives its length, 12 bytes, because the zero byte inside would otherwise end
  // it. The others hold cut sequences, surrogates, overlong forms and stray continuation bytes.
  for (std::string s :
       {std::string("aé€📝\0z", 12), "a" + BAD + "b", std::string("\xED\xA0\x80\xF4\x90\x80\x80"),
        std::string("\xC0\xAF\xE2\x80\x80\x80\x80\xF0\x9F\x93"), std::string("\x80\x80\x80\x80\x80")}) {
    std::vector<std::pair<std::size_t, char32_t>> forward, back;
    for (std::size_t pos = 0; pos < s.size();) {
      std::size_t start = pos;
      char32_t c = next_char(s, pos);
      forward.emplace_back(start, c);
    }
    for (std::size_t pos = s.size(); pos > 0;) {
      char32_t c = previous_char(s, pos);
      // Inserted in front, so both lists run from the start of the text and can be compared
      // directly, offsets included.
      back.emplace(back.begin(), pos, c);
    }
    EXPECT_EQ(forward, back);
    // length skips ASCII in blocks, so it is held against the plain walk by characters.
    EXPECT_EQ(length(s), forward.size());
  }
}

TEST(Utf8, bad_bytes) {
  struct Case {
    std::string bytes, lossy;
  };
  // A cut but otherwise proper sequence gives one U+FFFD. In "\xED\xA0\x80" the second byte may
  // not follow the first, so each of the three bytes gives its own.
  for (const auto& [bytes, lossy] :
       {Case{"\xEF\xBB\xBFgrün", "\xEF\xBB\xBFgrün"}, Case{"a" + BAD, "a\uFFFD"}, Case{BAD + "b", "\uFFFDb"},
        Case{"\xC0\xAF", "\uFFFD\uFFFD"}, Case{"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},
        Case{"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"}, Case{"\xF0\x9F\x93x\xFF", "\uFFFDx\uFFFD"}}) {
    EXPECT_EQ(decode_lossy(bytes), lossy);
    // The two must agree: a text is valid exactly when decoding with loss leaves it unchanged. A
    // byte order mark is valid and stays.
    EXPECT_EQ(valid_utf8(bytes), bytes == lossy);
    if (bytes == lossy) {
      EXPECT_EQ(decode_strict(bytes), bytes);
    } else {
      EXPECT_THROW(decode_strict(bytes), DecodeError);
    }
  }
  std::string out;
  // 0x110000 lies just beyond the last code point, so U+FFFD is written for it.
  for (char32_t c : {U'a', U'é', U'€', U'📝', char32_t{0x110000}}) append_char(out, c);
  EXPECT_EQ(out, "aé€📝\uFFFD");
}

TEST(Case, full_mapping) {
  EXPECT_EQ(lower("ABC-xyz 09"), "abc-xyz 09");
  // The last sigma of a word takes its final form, and İ becomes two characters. A mapping of
  // single characters could do neither.
  EXPECT_EQ(lower("ÉCOLE ΟΔΟΣ İ"), "école οδος i̇");
  EXPECT_EQ(upper("straße é"), "STRASSE É");
  // folded trims as well as lowering the case; the blanks at the ends here are Unicode ones.
  EXPECT_EQ(folded("\u3000 In Prüfung\u00A0\n"), "in prüfung");
  EXPECT_EQ(casefold("STRASSE"), casefold("straße"));
  EXPECT_EQ(lower("É" + BAD + "É"), "é" + BAD + "é") << "bytes that are no UTF-8 stay";
}

TEST(Case, titles) {
  struct Case {
    const char *text, *title;
  };
  // A letter is raised after anything that is no letter, hence "They'Re" and "2Nd". One character
  // can become two, as ß does, and ǆ has a title form that differs from its capital.
  for (auto [text, title] :
       {Case{"ground-card", "Ground-Card"}, Case{"they're 2nd_level APIs", "They'Re 2Nd_Level Apis"},
        Case{"élan ßa ΟΔΟΣ ﬁn ǆ", "Élan Ssa Οδος Fin ǅ"}, Case{"", ""}, Case{"x 1", "X 1"}}) {
    EXPECT_EQ(title_case(text), title);
  }
  EXPECT_EQ(display_name("back-end"), "Back End");
}

TEST(Pieces, trim_and_collapse) {
  EXPECT_EQ(trim("\u2003\x1F a b\u00A0\n"), "a b");
  EXPECT_EQ(trim_left(" a "), "a ");
  EXPECT_EQ(trim_right(" a "), " a");
  EXPECT_EQ(trim(" \u3000 "), "");
  // A zero-width space is not white space, so it survives.
  EXPECT_EQ(trim("\u200Ba"), "\u200Ba");
  EXPECT_THAT(split_space("\n a\u2009b \t c"), ElementsAre("a", "b", "c"));
  EXPECT_THAT(split_space(" \n"), IsEmpty());
  EXPECT_EQ(collapse(" a \n\n b\u00A0c "), "a b c");
  // The two blanks inside the line stay. The runs with a line break, CRLF or U+2028, shrink to one
  // blank.
  EXPECT_EQ(one_line("a  b \r\n  c\u2028d"), "a  b c d");
}

TEST(Pieces, lengths_and_cuts) {
  EXPECT_EQ(length("añ📝"), 3u);
  EXPECT_EQ(first("ñ📝x", 2), "ñ📝");
  EXPECT_EQ(last("xñ📝", 2), "ñ📝");
  // More characters asked for than there are: the whole text, no error.
  EXPECT_EQ(first("ñ", 9), "ñ");
  EXPECT_EQ(last("añ", 0), "");
  EXPECT_EQ(pad_left("ñ", 3), "  ñ");
  // Five characters are already more than the width of 3, so nothing is added or cut.
  EXPECT_EQ(pad_right("ñandú", 3), "ñandú");
  EXPECT_EQ(pad_right("ñ", 2), "ñ ");
}

TEST(Pieces, lines) {
  EXPECT_THAT(lines_lf("a\r\n\nb\n"), ElementsAre("a\r", "", "b", ""));
  EXPECT_THAT(lines_lf(""), ElementsAre(""));
  EXPECT_THAT(lines_any("a\r\n\nb\rc\n"), ElementsAre("a", "", "b", "c"));
  // The first carriage return is a break of its own and the CRLF a second one, so there are two
  // empty lines.
  EXPECT_THAT(lines_any("\r\r\n"), ElementsAre("", ""));
  EXPECT_THAT(lines_any(""), IsEmpty());
  // Only carriage return and line feed count here; U+2028 and the form feed stay in the line.
  EXPECT_THAT(lines_any("a\u2028b\f"), ElementsAre("a\u2028b\f"));
  // "long enough" is longer than eight bytes, so the scan takes a block before it meets the first
  // break. The tab stops the scan too but is no break, and so stays in its line.
  EXPECT_THAT(lines_unicode("long enough\vb\u0085c\u2029d\x1E\te\r\nf"),
              ElementsAre("long enough", "b", "c", "d", "\te", "f"));
  EXPECT_THAT(lines_unicode("é\r\n\nx", true), ElementsAre("é\r\n", "\n", "x"));
  // The pair is folded, the lone carriage return stays, and of "\r\r\n" only the second carriage
  // return goes.
  EXPECT_EQ(fold_crlf("a\r\nb\rc\r\r\n"), "a\nb\rc\r\n");
  EXPECT_EQ(fold_newlines("a\r\nb\rc\r\r\n"), "a\nb\nc\n\n");
}

TEST(Pieces, whole_lines) {
  // Blank lines go only at the two ends. The indent before "a", the blanks after "b" and the empty
  // line between them stay.
  EXPECT_EQ(trim_blank_lines(" \n\n  a \n\n b  \n \t\n\n"), "  a \n\n b  ");
  EXPECT_EQ(trim_blank_lines("  a"), "  a");
  EXPECT_EQ(trim_blank_lines(" \n "), "");
  // The match at offset 2 is passed over because it does not start a line; the next line begins at
  // 7.
  EXPECT_EQ(find_line("a ## b\n## c", "## "), 7u);
  EXPECT_EQ(find_line("## b\n## c", "## "), 0u);
  EXPECT_EQ(find_line("## b\n## c", "## ", 1), 5u);
  EXPECT_EQ(find_line("a ## b", "## "), std::string_view::npos);
  EXPECT_EQ(place_text("a\né: x", 5), "line 2, column 3");
}

TEST(Pieces, split_join_replace) {
  // Separators are taken from the left, so the first comma of ",, " belongs to the part "b,".
  EXPECT_THAT(split("a, b,, c", ", "), ElementsAre("a", "b,", "c"));
  EXPECT_THAT(split("", ","), ElementsAre(""));
  EXPECT_EQ(join({"", "a", "b"}, ", "), ", a, b");
  EXPECT_EQ(replace_all("aaa", "aa", "b"), "ba");
}

TEST(NaturalKey, order) {
  // Listed in the expected order. The numbers in the last two names don't fit into 64 bits, and
  // the shorter one must still come first.
  const std::vector<std::string> names = {"1.md",
                                          "2.md",
                                          "10.md",
                                          "a1.md",
                                          "a.md",
                                          "PROJ-2.md",
                                          "proj-12.md",
                                          "T99999999999999999999.md",
                                          "T100000000000000000000.md"};
  for (std::size_t i = 0; i < names.size(); ++i) {
    for (std::size_t j = 0; j < names.size(); ++j) {
      int order = NaturalKey(names[i]).compare(NaturalKey(names[j]));
      // Each pair is compared both ways round, which also shows that swapping the two names swaps
      // the sign.
      EXPECT_EQ(order < 0, i < j) << names[i] << " " << names[j];
      EXPECT_EQ(order == 0, i == j) << names[i] << " " << names[j];
    }
  }
  EXPECT_EQ(NaturalKey("A01.md").compare(NaturalKey("a1.md")), 0);
  EXPECT_EQ(NaturalKey("T٣").compare(NaturalKey("t3")), 0);
  // The name that goes on comes before the one that ends, the opposite of plain string order.
  EXPECT_LT(NaturalKey("T2").compare(NaturalKey("T")), 0);
}

TEST(Escapes, slug) {
  // The bytes of "Ü" are no ASCII letters and stand at the start, so they vanish without leaving a
  // dash.
  EXPECT_EQ(slug("  Über Cards & Rules! "), "ber-cards-rules");
  EXPECT_EQ(slug("日本", "misc"), "misc");
}

TEST(Escapes, fill) {
  // The value of `name` looks like a field itself; it must reach the result as it is.
  const Fields values = {{"name", "{id} $&"}, {"id", "7"}, {"spare", "x"}};
  // Without the flag the outer braces of "{{id}}" are plain text around a field, which gives
  // "{7}". Braces around nothing, a blank or "a b" stay.
  EXPECT_EQ(fill("{name}/{id} { } {} {a b} {{id}}", values), "{id} $&/7 { } {} {a b} {7}");
  // With the flag, doubled braces become single ones and shield the name between them. The lone
  // brace at the end is still copied.
  EXPECT_EQ(fill("{{id}} {id} }} {", values, true), "{id} 7 } {");
  try {
    fill("Hello {who}", values);
    FAIL();
  } catch (const LookupError& error) {
    EXPECT_EQ(error.key(), "who");
  }
}

TEST(Escapes, markup_and_addresses) {
  const char* text = "<a b=\"it's\"> & é";
  EXPECT_EQ(escape_markup(text), "&lt;a b=\"it's\"&gt; &amp; é");
  EXPECT_EQ(escape_attribute(text), "&lt;a b=&quot;it's&quot;&gt; &amp; é");
  EXPECT_EQ(escape_html(text), "&lt;a b=&quot;it&#x27;s&quot;&gt; &amp; é");
  EXPECT_EQ(percent_encode("a b/é-._~"), "a%20b%2F%C3%A9-._~");
  // Small hex digits are accepted and a plus stays a plus. The byte 0xFF is no UTF-8 and becomes
  // U+FFFD, while the malformed "%zz" and the cut "%4" are left alone.
  EXPECT_EQ(percent_decode("a%20b+%c3%A9%FF%zz%4"), "a b+é\uFFFD%zz%4");
}

TEST(Pattern, groups) {
  Pattern pattern(R"((?<key>\w+)=(\d+)?)");
  std::string text = "– größe=٣ b=";
  auto match = pattern.search(text);
  ASSERT_TRUE(match);
  EXPECT_EQ(group_text(text, *match, 0), "größe=٣");
  EXPECT_EQ(group_text(text, *match, pattern.group("key")), "größe");
  EXPECT_EQ(pattern.group("none"), 0u);
  // Goes on from the end of the first match and finds "b=". Its second group took no part but
  // still has an entry that can be asked.
  match = pattern.search(text, match->front().end);
  ASSERT_TRUE(match);
  EXPECT_FALSE((*match)[2].matched);
  // search finds a match further on, but match_at accepts only one that starts exactly at the
  // offset, here the dash at 0.
  EXPECT_FALSE(pattern.match_at(text));
  EXPECT_TRUE(pattern.match_at(text, text.find('b')));
  EXPECT_FALSE(pattern.search(text, text.size() + 1));
}

TEST(Pattern, flags_and_bad_bytes) {
  // Only the line "bé" matches. In "Bxé\r\n" a carriage return stands between the é and the line
  // feed, and `$` does not skip it.
  EXPECT_TRUE(Pattern("^b.*É$", Pattern::CASELESS | Pattern::MULTILINE).contains("a\nBxé\r\nbé\nc"));
  EXPECT_FALSE(Pattern("a.b").contains("a\nb"));
  EXPECT_TRUE(Pattern("a.b", Pattern::DOT_ALL).contains("a\nb"));
  // Broken bytes before the match neither raise an error nor hide it.
  EXPECT_TRUE(Pattern("bé").contains("a" + BAD + "bé"));
  EXPECT_THROW(Pattern("(a"), ValueError);
}

TEST(Pattern, all_and_replace) {
  auto mark = [](const Pattern::Match&) { return std::string("-"); };
  // Empty matches count too, also right behind "x" and at the end. The one before "é" must not
  // split its two bytes.
  EXPECT_EQ(Pattern("x*").replace("abxé", mark), "-a-b--é-");
  // The four word boundaries are at 0, 2, 3 and 5. All are empty matches, so this also shows that
  // the loop moves on.
  EXPECT_EQ(Pattern(R"(\b)").all("ab cd").size(), 4u);
  std::string many;
  for (int i = 0; i < 100'000; ++i) many += "é 1\n";
  auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(Pattern(R"(\d)").all(many).size(), 100'000u);
  // A search that went over the whole text for each of the 100,000 matches would take far longer;
  // the limit is wide enough for slow machines.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
      << "no check of the rest each time";
}

TEST(Pattern, giving_up_is_no_answer) {
  // The limit written in the pattern makes the search give up early. On many a's without a b,
  // `(a+)+b` tries a huge number of ways to divide them before the second branch gets its turn.
  const Pattern hopeless("(*LIMIT_MATCH=1000)^(?:(a+)+b|.*!)");
  EXPECT_TRUE(hopeless.contains("aa!"));
  // The second branch would match this text, so "no match" would be a wrong answer; an error is
  // expected instead.
  EXPECT_THROW(hopeless.contains(std::string(60, 'a') + "!"), ValueError);
  // A default view has a null pointer, which must act as empty text.
  EXPECT_FALSE(hopeless.contains(std::string_view()));
}

TEST(Text, half_a_surrogate_pair_becomes_one_sign) {
  // Each half of a surrogate pair gives one sign here, whereas decode_lossy gives one for each of
  // its three bytes.
  EXPECT_EQ(well_formed("a\xED\xA0\xBD \xED\xB8\x80"), "a\uFFFD \uFFFD");
  // U+D7A3 also begins with the byte 0xED but is a proper character and must stay. A lone 0xED at
  // the end becomes one sign.
  EXPECT_EQ(well_formed("\uD7A3😀\xFF\xED"), "\uD7A3😀\uFFFD\uFFFD");
}

}  // namespace
}  // namespace tarnvel
