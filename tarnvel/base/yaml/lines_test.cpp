/*
 * Checks how front matter is cut from a text and how `key_span` locates a key, its value and its
 * list items. The helpers slice the source by the returned byte offsets and put "¦" at the split,
 * so an expected string shows both where a span lies and where its value or dash begins.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"

namespace tarnvel {
namespace {

TEST(FrontMatter, parts) {
  struct Case {
    const char *text, *yaml, *fence, *body;
  };
  // After "\n---" only white space may stand on the line, so "----" and "--- x" stay in the YAML.
  // In "---\n\n---\nfoo" the opening takes both line ends and no later fence follows; its last
  // line end is then tried as the start of the closing fence, which leaves empty YAML.
  for (auto [text, yaml, fence, body] :
       {Case{"---\na: 1\n---\nbody", "a: 1", "\n---\n", "body"}, Case{"---\na: 1\n---", "a: 1", "\n---", ""},
        Case{"--- \t\n \n  a: 1\n--- \n\n \n  body\n", "  a: 1", "\n--- \n\n \n", "  body\n"},
        Case{"---\na: 1\n----\n--- x\nb: 2\n---\u00A0\n", "a: 1\n----\n--- x\nb: 2", "\n---\u00A0\n", ""},
        Case{"---\n\n---\nfoo\n---\nbar", "---\nfoo", "\n---\n", "bar"},
        Case{"---\n\n---\nfoo", "", "\n---\n", "foo"}, Case{"---\n \n\n---\nfoo", "", "\n---\n", "foo"},
        Case{"---\na: 1\n\n---\n", "a: 1\n", "\n---\n", ""}}) {
    const auto front = front_matter(text);
    ASSERT_TRUE(front) << text;
    EXPECT_EQ(front->yaml, yaml);
    EXPECT_EQ(front->fence, fence);
    EXPECT_EQ(std::string_view(text).substr(front->end), body);
    EXPECT_EQ(std::string_view(text).substr(front->yaml_start, front->yaml.size()), yaml);
  }
  // "---\n---\n" yields nothing because its single line end cannot belong to both fences.
  for (const char* none :
       {"", "---", "---\n", "---\n---\n", "a\n---\n---\n", "\uFEFF---\na\n---\n", "\n---\na\n---\n",
        "---\na: 1\n", "--- x\na\n---\n", "---a\n---\n", "---\na\n---b\n"}) {
    EXPECT_FALSE(front_matter(none)) << none;
  }
}

// No time is measured; quadratic work would show as a very long run. Each of the 300,000 false
// fences must be refused after a short look, without scanning the rest.
TEST(FrontMatter, is_linear) {
  std::string fences = "---\n", blanks = "---";
  for (int i = 0; i < 300'000; ++i) fences += "\n--- x";
  for (int i = 0; i < 1'000'000; ++i) blanks += " \n";
  EXPECT_FALSE(front_matter(fences));
  EXPECT_FALSE(front_matter(blanks + "x"));
}

/// The key's lines with "¦" before its value; "none" when it was not found.
std::string lines_of(const std::string& text, const std::vector<std::string>& path) {
  const auto span = key_span(text, path);
  if (!span) return "none";
  EXPECT_EQ(text.find_first_not_of(' ', span->line), span->line + span->indent);
  return text.substr(span->line, span->value - span->line) + "¦" +
         text.substr(span->value, span->end - span->value);
}

TEST(KeySpan, finds_the_lines_of_a_key) {
  const std::string text =
      "# status: no\n"
      "jira:\n"
      "  status: nested elsewhere\n"
      "card:   # the card\n"
      "  deep:\n"
      "    status: deeper\n"
      "  text: |\n"
      "    status: in a text\n"
      "\n"
      "# a comment at the margin\n"
      "  status: open   # note\n"
      "  empty:\n"
      "  noted:   # note\n"
      "  labels:\n"
      "  - ui\n"
      "  - web   # last\n"
      "  # about the next\n"
      "  long: one\n"
      "    two\n"
      "  \"quoted\": &q [a,\n"
      "    b]\n"
      "\n"
      "# the end\n"
      "card2: x";
  // "empty" has no value and "deep" has its value on a later line, so for both the split falls
  // right behind the colon. "text" ends before the blank line and the comment at the margin.
  for (const auto& [path, expected] : std::initializer_list<std::pair<std::vector<std::string>, const char*>>{
           {{"card", "status"}, "  status: ¦open   # note\n"},
           {{"card", "deep"}, "  deep:¦\n    status: deeper\n"},
           {{"card", "deep", "status"}, "    status: ¦deeper\n"},
           {{"card", "text"}, "  text: ¦|\n    status: in a text\n"},
           {{"card", "empty"}, "  empty:¦\n"},
           {{"card", "noted"}, "  noted:¦   # note\n"},
           {{"card", "labels"}, "  labels:¦\n  - ui\n  - web   # last\n"},
           {{"card", "long"}, "  long: ¦one\n    two\n"},
           {{"card", "quoted"}, "  \"quoted\": ¦&q [a,\n    b]\n"},
           {{"card2"}, "card2: ¦x"},
           {{"status"}, "none"},
           {{"card", "missing"}, "none"},
           {{"card2", "x"}, "none"},
           {{}, "none"}}) {
    EXPECT_EQ(lines_of(text, path), expected);
  }
  // The end comes from the last piece, "b]", because the end mark of a block mapping reaches past
  // the comments after it.
  EXPECT_TRUE(lines_of(text, {"card"}).ends_with("    b]\n"));
}

TEST(KeySpan, the_last_occurrence_counts) {
  EXPECT_EQ(lines_of("a: 1\nb: 2\na: 3\n", {"a"}), "a: ¦3\n");
  // The second "a" counts although its flow mapping is not searched; the first "b" would be a
  // value that YAML overrides.
  EXPECT_EQ(lines_of("a:\n  b: 1\na: {b: 2}\n", {"a", "b"}), "none");
}

TEST(KeySpan, counts_bytes_and_all_line_ends) {
  // Parser marks count characters without the byte-order mark, spans count bytes: "b" is character
  // 6 but byte 13 (3 + 2 + 2 + 4 + 2).
  EXPECT_EQ(lines_of("\uFEFFé: 📝\r\nb: ü\r\nc: 1", {"b"}), "b: ¦ü\r\n");
  EXPECT_EQ(lines_of("\uFEFFé: 📝\r\n", {"é"}), "é: ¦📝\r\n");
  EXPECT_EQ(lines_of("a: 1\rb: 2\u0085c: 3\u2028d: 4", {"b"}), "b: ¦2\u0085");
  EXPECT_EQ(lines_of("a: 1\rb: 2\u0085c: 3\u2028d: 4", {"c"}), "c: ¦3\u2028");
}

/// The items' lines, with "¦" before each dash.
std::string items_of(const std::string& text) {
  std::string lines;
  // `value()` throws when the key is not found, so an empty result means a key without items.
  const KeySpan span = key_span(text, {"a"}).value();
  for (const ItemSpan& item : span.items) {
    lines += text.substr(item.line, item.indent) + "¦" +
             text.substr(item.line + item.indent, item.end - item.line - item.indent);
  }
  return lines;
}

TEST(KeySpan, has_the_lines_of_items) {
  // "# inside" belongs to the first item because more of it follows; "# below" comes after its
  // last piece and is left out. Dashes within texts start no item.
  EXPECT_EQ(items_of("é: ü\n"
                     "a:  # ours\n"
                     "  # before\n"
                     "  - x: é  # one\n"
                     "    # inside\n"
                     "    y:\n"
                     "      - deeper\n"
                     "    # below\n"
                     "\n"
                     "  -\n"
                     "  - |\n"
                     "    - a text\n"
                     "\n"
                     "# at the margin\n"
                     "  - \"two\n"
                     "     - lines\"\n"
                     "  # the end\n"
                     "b: 1\n"),
            "  ¦- x: é  # one\n    # inside\n    y:\n      - deeper\n"
            "  ¦-\n"
            "  ¦- |\n    - a text\n"
            "  ¦- \"two\n     - lines\"\n");
  EXPECT_EQ(items_of("a:\r\n- x\r\n- - y\r\n  - z"), "¦- x\r\n¦- - y\r\n  - z");
  // The anchored list has no items because changing one of its lines would also change what `*all`
  // stands for.
  for (const char* other : {"a:", "a: []", "a: [x]", "a: -5", "a:\n  x: 1", "a: &all\n- x\nb: *all"}) {
    EXPECT_EQ(items_of(other), "") << other;
  }
}

TEST(KeySpan, nothing_where_lines_cannot_be_changed) {
  // In the text with "b: [" the error comes after "a" was found, yet it voids the result: the
  // whole stream is read first, which also rules out a second document.
  for (const char* text : {"{a: 1}", "- a: 1", "? a\n: 1", "a: 1\nb: [", "a: 1\n---\na: 2", "", "a"}) {
    EXPECT_EQ(lines_of(text, {"a"}), "none") << text;
  }
}

}  // namespace
}  // namespace tarnvel
