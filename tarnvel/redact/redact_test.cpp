/*
 * Checks the replacement of code in whole texts, in single lines, in message bodies and in texts
 * that arrive in pieces. Most cases are tables of input and expected output, in which `shortened`
 * turns the long placeholders into "{2}" or "{}" so that they stay readable. Two further tests
 * compare the hand-written search with regular expressions on random input. The tests of
 * `Outbound` and `Pieces` use one object for several calls, because what it remembers from call to
 * call is part of what they check.
 */
#include "tarnvel/redact.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"

namespace tarnvel::redact {
namespace {

using ::testing::ElementsAre;

/// With "{2}" for the placeholder of two lines, and "{}" for that of a line.
std::string shortened(std::string_view text) {
  // The branch reset `(?|` makes the number group 1 in both alternatives. The lookahead refuses "1
  // lines", so a wrong plural is left unshortened and fails the comparison.
  static const Pattern COUNTED(
      R"(\[code omitted by the workspace setting — (?|(1) line|(?!1 )(\d+) lines)\])");
  const std::string counted = COUNTED.replace(
      text, [&](const Pattern::Match& match) { return "{" + std::string(group_text(text, match, 1)) + "}"; });
  return replace_all(counted, LINE_PLACEHOLDER, "{}");
}

// `cleaned` is in the short form that `shortened` gives; `count` is the number of replacements,
// not of lines.
struct Case {
  std::string_view text, cleaned;
  std::size_t count;
};

void expect_stripped(std::initializer_list<Case> cases) {
  for (const auto& [text, cleaned, count] : cases) {
    const Stripped stripped = strip_code(text);
    EXPECT_EQ(shortened(stripped.text), cleaned) << literal(text);
    EXPECT_EQ(stripped.count, count) << literal(text);
  }
}

// Text that is kept must come back unchanged and also count nothing.
void expect_kept(std::initializer_list<std::string_view> texts) {
  for (const std::string_view text : texts) expect_stripped({{text, text, 0}});
}

// The number is that of the lines between the fences, blank ones included: an unclosed
// "```\nx\n\n\n" gives 3. A shorter run or the other character closes nothing, so four backticks
// hold a whole block of three.
TEST(StripCode, fenced_blocks) {
  expect_stripped({
      {"a\n```py\nx\ny\n```\nb\n", "a\n{2}\nb\n", 1},
      {"   ```\nx\n  ```  \nafter", "   {1}\nafter", 1},
      {"\u00A0```\nx\n```", "\u00A0{1}", 1},
      {"```\nx\n\n\n", "{3}\n", 1},
      {"```", "{0}", 1},
      {"text\n```\n", "text\n{0}\n", 1},
      {"````\n```\nx\n```\n````\nb", "{3}\nb", 1},
      {"~~~~ `a`\n```\n~~~~~\nb\n ~~~\nc", "{1}\nb\n {1}", 2},
      {"```\n~~~\n```\n~~~\nx\n~~~", "{1}\n{1}", 2},
      {"a\r\n```\r\nx\r\n```\r\nb\r\n", "a\r\n{1}\r\nb\r\n", 1},
  });
}

// The text behind an opening run is not counted as a line when the block goes on below:
// "```sh\nls\n```" gives 1. A later run with a word right behind it, such as "```sh", begins a new
// block and does not close the old one.
TEST(StripCode, runs_of_backticks_that_open_no_fence) {
  expect_stripped({
      {"Use ```x = 1``` here", "Use {1} here", 1},
      {"Use ```x```` or ```y```.", "Use {1} or {1}.", 2},
      {"Run: ```sh\nls\n```\nafter", "Run: {1}\nafter", 1},
      {"Run: ```sh\nls\npwd```, then", "Run: {2}, then", 1},
      {"Run: ```sh\nls\n```sh\npwd\n```\nafter", "Run: {1}\n{1}\nafter", 2},
      {"Run: ````sh\na ```b``` c\n````\n", "Run: {1}\n", 1},
      {"Run: ```sh\n\nls\n \n", "Run: {2}\n", 1},
      {"Run: ```sh\r\n\r\n \n", "Run: {1}\r\n\r\n \n", 1},
      {"```a`b\nx\n```", "{1}", 1},
  });
  // Kept are a run with a space behind it, a run with nothing but line ends after it, runs of
  // fewer than three, and tildes in the middle of a line.
  expect_kept({"", "type ``` to quote\nmore", "ends in ```", "ends in ```\r\n\n", "`a` ``b`` and ~~~\nc\n"});
}

// An unclosed tag counts only at the beginning of a row, so the second one in
// "<pre>x</pre><pre>y\nz" stays. The last case counts 2, because the fence inside is replaced
// first and the element around it afterwards.
TEST(StripCode, pre_elements) {
  expect_stripped({
      {"a <pre>x\ny</pre> b\n", "a {2} b\n", 1},
      {"<PRE class=\"c\">\nx\ny\n</pre >\nb", "{2}\nb", 1},
      {"<pre></pre><pre>\r\n\n</pre>", "{0}{0}", 2},
      {"<pre>code\n   \n</pre>", "{2}", 1},
      {"intro\n  <pre a>first\nsecond\nthird\n", "intro\n{3}\n", 1},
      {"intro\n<pre>\n", "intro\n{0}\n", 1},
      {"intro\r\n<pre>\r\nx\r\n", "intro\r\n{1}\r\n", 1},
      {"intro\u2028<pre>x", "intro\u2028{1}", 1},
      {"<pre>x</pre><pre>y\nz", "{1}<pre>y\nz", 1},
      {"<pre>\n```\nx\n```\n</pre>", "{1}", 2},
  });
  expect_kept({"`<pre>x</pre>`", "<preview>x</pre>", "<preé>x</pre>", "a <pre>x\ny", "<pre\nx"});
}

// Three indented rows are needed, and blank rows between them are counted but do not help to reach
// three. Under a list item nothing is replaced; ten digits, or a "+" without a space, make no list
// item.
TEST(StripCode, indented_blocks) {
  expect_stripped({
      {"p\n\n    a\n    b\n    c\nafter", "p\n\n{3}\nafter", 1},
      {"\ta\n\n\tb\n\n\tc\n\nafter", "{5}\n\nafter", 1},
      {"- item\n\np\n    a\n    b\n    c", "- item\n\np\n{3}", 1},
      {"1234567890. x\n\ta\n\tb\n\tc", "1234567890. x\n{3}", 1},
      {"+x\n\ta\n    \n\tb\n\tc\n   d", "+x\n{4}\n   d", 1},
      {"-\r\n\ta\r\n\tb\r\n\tc\r\n", "-\r\n{3}\r\n", 1},
  });
  expect_kept({"    a\n    b\n", "- item\n\n    a\n    b\n    c", "    - a\n    b\n    c",
               "١) x\n\ta\n\tb\n\tc", "*\n\ta\n\tb\n\tc", "\ta\n\tb\n   c\n\td"});
}

// A search that gives up on long input would let the code through, so 13 million characters must
// still be found.
TEST(StripCode, finds_code_of_any_size) {
  const std::string code(13'000'000, 'x');
  EXPECT_EQ(shortened(strip_code("a <pre>" + code + "</pre> b").text), "a {1} b");
  EXPECT_EQ(shortened(strip_code_line("a ```" + code + "``` b")), "a {} b");
}

/// What a filter makes of the lines, with "-" for one that it drops, and its count.
std::string filtered(std::string_view lines) {
  // The lines are parted by "|" here, so a kept empty line shows as nothing between two bars,
  // while a dropped one shows as "-".
  LineFilter filter;
  std::string out;
  for (const std::string_view line : split(lines, "|")) out += filter.feed(line).value_or("-") + "|";
  return shortened(out) + std::to_string(filter.blocks());
}

// A fence ends at a run of its own character that is at least as long, or at an unindented line
// that begins with a sign such as "✔" or "°". That line is itself kept, and may open the next
// fence, as "× ```ls" does.
TEST(LineFilter, drops_what_stands_in_a_fence) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"```py|x|```|plain|", "{}|-|-|plain||1"},
      {"    ````|```|~~~~| ````` |a", "    {}|-|-|-|a|1"},
      {"```| ✔ x|+ x|é|\xFF|✔ done|a", "{}|-|-|-|-|✔ done|a|1"},
      {"~~~|× ```ls|x|° a", "{}|× {}|-|° a|2"},
      {"a ```x``` b ````y```` c|d", "a {} b {} c|d|2"},
      {"ends ```  |a", "ends ```  |a|0"},
      {"```a`b|x", "{}|-|1"},
      {"a <PrE>x</pre> `<pre>y <pre b>z|next", "a {} `<pre>y {}|next|2"},
      {"```|a\n```\nx\n```|b\r|c", "{}|a\n{1}|b\r|-|2"},
  };
  for (const auto& [lines, expected] : cases) EXPECT_EQ(filtered(lines), expected) << literal(lines);
}

// The leading "x" keeps a fence, a tag or an indented row from standing at the very start. Up to
// 13 pieces follow. The generator is used directly because the standard fixes its numbers, but not
// those of the distributions.
std::string random_text(std::mt19937& random, const std::vector<std::string_view>& pieces) {
  std::string text = "x";
  for (auto left = random() % 14; left > 0; --left) text += pieces[random() % pieces.size()];
  return text;
}

TEST(LineFilter, agrees_with_the_patterns_that_describe_it) {
  const Pattern closed(R"((`{3,}).*?\1)"), open(R"((?<!`)`{3,}(?!`)(?=\S|$).*)");
  const Pattern pre(R"((?<!`)<pre\b[^>]*>.*?(?:</pre\s*>|$))", Pattern::CASELESS);
  const auto placeholder = [](const Pattern::Match&) { return std::string(LINE_PLACEHOLDER); };
  std::mt19937 random(1);
  for (int round = 0; round < 20'000; ++round) {
    const std::string line = random_text(
        random, {"`", "``", "```", "````", " ", "é", "<pre", "<PRE>", ">", "</pre", "</pRe>", "\u2003"});
    // Inside out: closed runs go first, then a run left open takes the rest of the line, and
    // `<pre` is looked for in what remains.
    const std::string expected =
        pre.replace(open.replace(closed.replace(line, placeholder), placeholder), placeholder);
    ASSERT_EQ(strip_code_line(line), expected) << literal(line);
  }
}

// The pieces keep the other rules out: a dot stands before each backtick, so no run reaches three,
// and after each line feed, so no row begins with a tag or an indentation.
TEST(StripCode, finds_the_pre_elements_that_the_pattern_finds) {
  const Pattern pre(R"((?<!`)<pre\b[^>]*>(.*?)</pre\s*>)", Pattern::CASELESS | Pattern::DOT_ALL);
  // Counts become "#" on one side and whole elements on the other, so only the places are
  // compared, not the numbers.
  const Pattern counted(R"(\{\d+\})");
  const auto mark = [](const Pattern::Match&) { return "#"; };
  std::mt19937 random(2);
  for (int round = 0; round < 20'000; ++round) {
    const std::string text =
        random_text(random, {".`", " ", "é", "\n.", "<pre", "<PRE>", ">", "</pre", "</pRe>", "\u2003", "<"});
    ASSERT_EQ(counted.replace(shortened(strip_code(text).text), mark), pre.replace(text, mark))
        << literal(text);
  }
}

TEST(Outbound, cuts_only_a_summary_that_cleaning_made_longer) {
  const auto summary = [](std::size_t limit, const std::string& text) {
    return length(Outbound(limit).body("jobs/1/status", Map{{"summary", text}}).get("summary").text());
  };
  const std::string words(40, 'w');
  // 40 letters, a space and the 7 characters of code make 48. The placeholder takes 48 alone,
  // which gives 89, and that is cut to 60.
  EXPECT_EQ(summary(60, words + " ```x```"), 60u);
  // A limit of 0 cuts nothing.
  EXPECT_EQ(summary(0, words + " ```x```"), 89u);
  // Here 100 characters shrink to 89, so the text stays whole although it is over the limit.
  EXPECT_EQ(summary(60, words + " ```" + std::string(53, 'x') + "```"), 89u);
}

TEST(Outbound, cleans_a_body_by_its_path) {
  Outbound outbound;
  const auto posted = [&](std::string_view path, std::string_view body) {
    return shortened(json_line(outbound.body(path, json_parse(body))));
  };
  EXPECT_EQ(posted("/trail", R"({"lines": ["```", "x", "```", "```\nx\n```", 5]})"),
            R"({"lines": ["{}", "x", "{}", "{1}", "5"]})");
  // Names in a map are left alone, even where they hold code; only the values are cleaned.
  EXPECT_EQ(
      posted("/question", R"({"preface": "a ```x```", "questions": [{"a ```k```": ["b ```y```", 1]}]})"),
      R"({"preface": "a {1}", "questions": [{"a ```k```": ["b {1}", 1]}]})");
  // Fields of an unexpected type, and a body that is no map, pass through unchanged.
  for (const char* body : {R"({"summary": 5, "lines": "```", "preface": ["```"]})", R"(["```"])"}) {
    for (const char* path : {"/status", "/trail", "/question"}) EXPECT_EQ(posted(path, body), body);
  }
  EXPECT_EQ(posted("/question/q/close", R"({"preface": "```"})"), R"({"preface": "```"})");

  EXPECT_THAT(outbound.stream({"```", "x"}), ElementsAre(LINE_PLACEHOLDER));
  EXPECT_THAT(outbound.stream({"y", "```", "", "plain"}), ElementsAre("", "plain"));
  // Three from the trail, two from the question and one from the stream.
  EXPECT_EQ(outbound.blocks(), 6u);
}

TEST(Outbound, turns_answers_back_into_what_was_asked) {
  Outbound outbound;
  const Value asked = json_parse(R"([{"question": "Use ```q```?", "options": [{"label": "a ```1```"},)"
                                 R"( {"label": "a ```2```"}, {"label": "a ```1```"}, {"label": "plain"}]}])");
  const Value sent = outbound.questions("q1", asked).list().at(0);
  std::vector<std::string> labels;
  for (const Value& option : sent.get("options").list()) labels.push_back(option.get("label").text());
  EXPECT_EQ(shortened(join(labels, "|")), "a {1}|a {1} ·|a {1}|plain");
  // The same id again, with nothing changed: the originals of the first call must survive it.
  outbound.questions("q1", List{"nothing to remember"});

  const auto row = [&](const char* qid, Value answer) {
    return Value(
        Map{{"qid", qid}, {"answers", Map{{sent.get("question").text(), answer}}}, {"author", "ada"}});
  };
  // One answer, a list of answers, an id that was not asked, and a row that is no map; the last
  // two must come back as they went in.
  const List rows = outbound.answers(List{row("q1", labels[1]), row("q1", labels), row("q2", labels[0]), 7});
  EXPECT_EQ(json_line(rows.at(0)),
            R"({"qid": "q1", "answers": {"Use ```q```?": "a ```2```"}, "author": "ada"})");
  EXPECT_EQ(json_line(rows.at(1).get("answers")),
            R"({"Use ```q```?": ["a ```1```", "a ```2```", "a ```1```", "plain"]})");
  EXPECT_EQ(rows.at(2), row("q2", labels[0]));
  EXPECT_EQ(rows.at(3), Value(7));
  EXPECT_TRUE(outbound.answers("no list").empty());
}

// While a block is open, pieces without its mark are held back, since only a later fence shows
// whether they were code. A lone closing fence joins them into one block; a pair of fences, or the
// end, lets them go as plain text.
TEST(Pieces, a_block_is_followed_from_one_to_the_next) {
  const struct {
    std::vector<std::string> pieces;
    std::string_view cleaned;
  } cases[] = {
      {{"a\n```\nx\n```", "b"}, "a\n{1}|b|"},
      {{"a\n```py\nx", "x\n```\nb", "c"}, "a\n{1}|{1}\nb|c|"},
      {{"~~~\r\nx", "x", "```\r\nx\r\n~~~\r\nb"}, "{1}|{3}\r\nb|"},
      {{"````\nx", "```", "````"}, "{1}|{1}|"},
      {{"```\nx", "x\n```\nb\n```\nx\n```"}, "{1}|{1}\nb\n{1}|"},
      {{"```\nx", "x\n```\nb\n```py\nx", "x\n```"}, "{1}|{1}\nb\n{1}|{1}|"},
      // The closing fence was forgotten.
      {{"```\nx", "a", "b"}, "{1}|a|b|"},
      {{"```\nx", "a", "b\n```\nx\n```\nc", "d"}, "{1}|a|b\n{1}\nc|d|"},
  };
  for (const auto& row : cases) {
    Pieces pieces;
    std::string cleaned;
    const auto clean = [&](const std::vector<std::string>& texts) {
      for (const std::string& text : texts) cleaned += strip_code(text).text + "|";
    };
    for (const std::string& piece : row.pieces) clean(pieces.feed(piece));
    // Without this, pieces still held when the input ends, such as "a" and "b" after a forgotten
    // fence, would be lost.
    clean(pieces.flush());
    EXPECT_EQ(shortened(cleaned), row.cleaned);
  }
}

}  // namespace
}  // namespace tarnvel::redact
