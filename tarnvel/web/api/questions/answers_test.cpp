/*
 * Pins down how answers to an agent's questions are checked, normalised and put into words, by
 * calling the free functions of `questions` without any process. `judged` sends a pair of answers
 * through `validate` and then `answers_line`, so that one string shows either the normal form or
 * the refusal. The other cases call `validate`, `drawable` and the wording functions directly,
 * with questions as untidy as an agent may send them.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/json.h"
#include "tarnvel/web/api/questions.h"

namespace tarnvel::questions {
namespace {

const List ASKED = json_parse(R"([
  {"question": " One? ", "header": " Storage ", "options": [{"label": "A"}, {"label": "B"}, {}, "C"]},
  {"question": "Many?", "multiSelect": true, "options": [{"label": "A"}, {"label": " B "}, {"label": " C"}]}
])")
                       .list();

/// The normalised answers, or the reason of the refusal.
std::string judged(const Value& one, const Value& many) {
  // The keys must repeat the question's text with its padding: " One? " is found here, while
  // "One?" is refused further down.
  const Answered result = validate(ASKED, Map{{" One? ", one}, {"Many?", many}});
  EXPECT_EQ(result.status, result.accepted() ? 200 : 400);
  return result.accepted() ? answers_line(ASKED, *result.norm) : result.why;
}

TEST(Answers, are_brought_into_one_form) {
  // Blank, null and 0 entries drop out of a list while the repeated "A" stays, so five entries
  // become "A, A".
  EXPECT_EQ(judged(" A ", List{"A", " ", nullptr, 0, "A"}), "A ; A, A");
  EXPECT_EQ(judged(List{"B"}, "A, B"), "B ; A, B");
  EXPECT_EQ(judged("my own", List{" B ", " C", 7}), "my own ; B, C, 7");
  EXPECT_TRUE(validate({}, Map{}).accepted());
}

TEST(Answers, may_be_several_options_that_the_agent_sent_as_plain_texts) {
  const List asked = {Map{{"question", "Which?"}, {"multiSelect", true}, {"options", List{"A", "B"}}}};
  // "mine" takes the one free-text place, so A and B pass only because plain texts count as listed
  // options too.
  EXPECT_EQ(validate(asked, Map{{"Which?", List{"A", "B", "mine"}}}).norm->get("Which?"), "A, B, mine");
}

TEST(Answers, are_drawn_from_one_form_whatever_the_agent_sent) {
  const auto drawn = [](std::string_view question) {
    return json_line(drawable({json_parse(question)}).at(0));
  };
  EXPECT_EQ(
      drawn(R"({"question": "Which? ", "header": " Days ", "options": null})"),
      R"({"key": "Which? ", "header": "Days", "question": "Which?", "multiSelect": false, "options": []})");
  // Without a question the header moves into its place and leaves `header` empty; options that are
  // null or have an empty label vanish.
  EXPECT_EQ(drawn(R"({"header": "Days", "multiSelect": true, "options": ["All", null, {"label": ""},
                      {"label": "Some", "description": "on request"}]})"),
            R"({"key": "", "header": "", "question": "Days", "multiSelect": true, "options": )"
            R"([{"label": "All", "description": ""}, {"label": "Some", "description": "on request"}]})");
  EXPECT_TRUE(drawable({}).empty());
}

TEST(Answers, are_refused_with_the_reason) {
  for (const Value& one : List{nullptr, " ", 1, List{}, List{"A", "B"}, List{1}}) {
    EXPECT_EQ(judged(one, "A"), "the question ' One? ' is not answered");
  }
  EXPECT_EQ(judged("A", nullptr), "answer 'Many?' with a list of its options");
  EXPECT_EQ(judged("A", List{}), "the question 'Many?' is not answered");
  EXPECT_EQ(judged("A", List{"A", "x", "y"}), "'Many?': only the listed options plus one free-text answer");
  EXPECT_EQ(validate(ASKED, List{}).why, "answers must name each question with its answer");
  EXPECT_EQ(validate(ASKED, Map{{"One?", "A"}}).why, "no such question in this request: 'One?'");
  EXPECT_EQ(validate(ASKED, Map{{std::string(150, 'x'), "A"}}).why,
            "no such question in this request: '" + std::string(120, 'x') + "'");
}

TEST(Answers, only_free_text_is_limited_and_by_characters) {
  std::string longest;
  // An é takes two bytes in UTF-8, so a limit counted in bytes would refuse this text at half its
  // length.
  for (std::size_t i = 0; i < OTHER_MAX; ++i) longest += "é";
  EXPECT_EQ(judged(" " + longest, "A"), longest + " ; A");
  EXPECT_EQ(judged(longest + "x", "A"), "a free-text answer is at most 2000 characters");
  EXPECT_EQ(judged("A", longest + "x"), "a free-text answer is at most 2000 characters");
  // A listed label may exceed the limit. The question has no text, so its answer stands under the
  // key "".
  const List offered = {Map{{"options", List{Map{{"label", longest + "x"}}}}}};
  EXPECT_TRUE(validate(offered, Map{{"", longest + "x"}}).accepted());
}

TEST(Answers, and_questions_are_put_into_words) {
  EXPECT_EQ(question_line({ASKED[0], Map{{"question", "Why?"}}}),
            "❓ question for you: Storage — One? (A · B) ; Why?");
  const Map norm = {{" One? ", "A"}};
  EXPECT_EQ(late_message(ASKED, norm, false),
            R"(Answer to your question "One?": A ; Answer to your question "Many?": )");
  EXPECT_EQ(late_message({ASKED[0]}, norm),
            R"(Answer to your question "One?": A — continue the work with this answer.)");
  const std::vector<std::pair<double, const char*>> waits = {
      {3600, "60 min"}, {90, "90 s"}, {59.5, "1 min"}, {60.5, "1 min"}, {59.4, "59 s"}, {0, "0 s"}};
  // Seconds are rounded first, a half to the even number, so 59.5 and 60.5 both become 60 and read
  // "1 min"; 90 is no whole number of minutes and stays in seconds.
  for (const auto& [seconds, words] : waits) EXPECT_EQ(_fmt_wait(seconds), words);
}

}  // namespace
}  // namespace tarnvel::questions
