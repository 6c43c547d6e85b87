#include "tarnvel/door_rules.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"

namespace tarnvel::door_rules {
namespace {

TEST(DoorTypes, name_who_may_call) {
  const struct {
    const char *door, *body, *types;
  } cases[] = {
      {"jobs", R"({"type": "workspace"})", "workspace"},
      {"jobs", R"({"type": "chat"})", "chat"},
      {"jobs", R"({"type": "=type"})", ""},
      {"jobs", "[]", ""},
      {"card/ABC-12", "{}", "implement scopecheck"},
      {"card/ABC-12/sections", "{}", "scopecheck"},
      {"release/2.4/write", "{}", "communicate"},
      {"chat/7c/answer", "{}", "chat"},
      {"jobs/7c/answer", "{}", "discovery communicate knowledge chat implement intake scopecheck"},
  };
  for (const auto& [door, body, types] : cases) {
    const auto found = door_types(door, json_parse(body));
    EXPECT_EQ(join({found.begin(), found.end()}, " "), types) << door << body;
  }
  for (const char* door :
       {"", "card/", "card/a/b/c", "/chat", "chat/", "chat\n", "status", "card//sections"}) {
    EXPECT_TRUE(door_types(door, Map{}).empty()) << door;
  }
}

TEST(BindProblem, names_the_first_field_that_leaves_the_job) {
  const struct {
    const char *door, *type, *params, *body, *problem;
  } cases[] = {
      {"card/abc%2D12", "implement", R"({"card_key": " ABC-12 "})", "{}", ""},
      {"card/abc-13/sections", "implement", R"({"card_key": "ABC-12", "key": "ABC-13"})", "{}", "card_key"},
      {"scope/abc-12/check", "scopecheck", R"({"card_key": "ABC-12"})", "{}", "key"},
      {"chat", "chat", R"({"text": "hello"})", R"({"message": "hello\n"})", ""},
      {"chat", "chat", R"({"text": " hello"})", R"({"message": "hello"})", "text"},
      {"jobs", "chat", R"({"runner_id": 4, "ide": "vscode", "depth": 1.0, "open": 1, "n": 0})", "{}", ""},
      {"jobs", "chat", R"({"depth": 2})", R"({"params": "text"})", "depth"},
      {"jobs", "chat", "null", R"({"params": {"model": "m", "depth": 1}})", "depth"},
      {"jobs", "chat", "{}", R"({"params": {"a": null}})", "a"},
      {"jobs", "chat", R"({"a": 1, "b": 1, "c": 1})", R"({"params": {"c": 2, "b": 2}})", "c"},
      {"jobs", "chat", R"({"a": {"x": 1, "y": [true]}})", R"({"params": {"a": {"y": [1], "x": 1}}})", ""},
      {"jobs", "chat", R"({"": 1, "key": "OTHER-1"})", R"({"params": {}})", "params"},
      {"ingest", "knowledge", R"({"a": 1})", R"({"params": {"a": 2}})", ""},
  };
  for (const auto& [door, type, params, body, problem] : cases) {
    EXPECT_EQ(bind_problem(door, type, json_parse(params), json_parse(body)), problem) << door << params;
  }
}

TEST(Readers, of_doors_and_parameters) {
  EXPECT_EQ(answered_job("chat/ab%20c/answer"), "ab c");
  EXPECT_EQ(answered_job("jobs/x/answer/"), "");
  EXPECT_EQ(mandate_of(Map{{"mandate", "ground"}}), "ground");
  EXPECT_EQ(mandate_of(Map{{"mandate", " ground"}}), "");
  EXPECT_EQ(card_of_params("intake", Map{{"card_key", "a-1"}, {"key", " b-2"}}), "B-2");
}

TEST(Message, is_six_lines_whatever_the_order_of_the_body) {
  const Value body = json_parse(R"({"b": 2.0, "a": {"z": "é\t", "y": 2}, "B": null})");
  EXPECT_EQ(message("hub", "card/A-1", body, 17, "n"),
            "dovrask-job/v1\nhub\ncard/A-1\n" + sha256_hex(R"({"B":null,"a":{"y":2,"z":"é\t"},"b":2.0})") +
                "\n17\nn");

  const std::pair<Value, const char*> times[] = {{17.9, "17"},
                                                 {-0.5, "0"},
                                                 {" +017 ", "17"},
                                                 {1e20, "100000000000000000000"},
                                                 {"-99999999999999999999", "-99999999999999999999"}};
  for (const auto& [ts, text] : times) EXPECT_EQ(lines_lf(message("", "", {}, ts, "")).at(4), text);
}

TEST(Message, is_refused_for_bad_texts_and_times) {
  for (const Value& ts : List{Value(), "1.5", "", NAN, INFINITY, List{}}) {
    EXPECT_THROW(message("h", "d", {}, ts, "n"), ValueError) << literal(ts);
  }
  for (const Value& body : List{json_parse(R"([{"a": "\ud83d"}])"), Map{{"\xFF", 1}}}) {
    EXPECT_THROW(message("h", "d", body, 1, "n"), ValueError);
  }
  EXPECT_THROW(message("h", "d", {}, 1, "\xC3"), ValueError);
}

}  // namespace
}  // namespace tarnvel::door_rules
