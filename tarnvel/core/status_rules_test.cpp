/*
 * Checks the lookup of stage words and statuses and the reading of transitions against one small
 * table. Valid values are compared as parsed rules; for wrong ones `refusal_of` catches the error
 * that `parse` throws through its callback and returns the text, so the exact wording is part of
 * what is tested.
 */
#include "tarnvel/core/status_rules.h"

#include <gmock/gmock.h>

namespace tarnvel::config {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;

const std::vector<StatusEntry> TABLE = {{"To Do", "todo", 0, {"Backlog"}, {}},
                                        {"In Progress", "inprog", 50, {"Doing", "wip"}, {}},
                                        {"Done", "done", 100, {}, {}}};

Transitions parse(const Value& raw) {
  return parse_transitions(raw, TABLE, "hub transitions", [](std::string text) { throw ValueError(text); });
}

std::string refusal_of(const Value& raw) {
  try {
    parse(raw);
  } catch (const ValueError& error) {
    return error.message();
  }
  // An empty text means that the value was accepted.
  return "";
}

TEST(StageId, KnowsStageWordsAndBuckets) {
  EXPECT_EQ(stage_id("backlog"), "todo");
  EXPECT_EQ(stage_id(" Review "), "totest");
  EXPECT_EQ(stage_id("REWORK"), "revise");
  for (std::string_view bucket : BUCKETS) EXPECT_EQ(stage_id(bucket), bucket);
  // A list is refused even when its one item is a valid bucket, because only text is read.
  for (const Value& other : {Value(), Value("later"), Value(""), Value(1), Value(List{"todo"})}) {
    EXPECT_EQ(stage_id(other), std::nullopt) << literal(other);
  }
}

TEST(FindStatus, MatchesNamesAndAliasesFolded) {
  // Comparing addresses shows that the result points into the table and is no copy.
  EXPECT_EQ(find_status(TABLE, " DOING "), &TABLE[1]);
  EXPECT_EQ(find_status(TABLE, "done"), &TABLE[2]);
  EXPECT_EQ(find_status(TABLE, "todo"), nullptr);
  EXPECT_EQ(find_status(TABLE, " "), nullptr);
}

TEST(ParseTransitions, GivesTheTablesOwnNamesInFileOrder) {
  EXPECT_THAT(parse(Value()), IsEmpty());
  EXPECT_THAT(
      parse(Map{{"doing", List{"done", "DONE", "wip", "backlog"}}, {"To Do", "In Progress"}, {"Done", {}}}),
      ElementsAre(Pair("In Progress", ElementsAre("Done", "To Do")),
                  Pair("To Do", ElementsAre("In Progress")), Pair("Done", IsEmpty())));
}

TEST(ParseTransitions, RefusesWithTheCallersPrefix) {
  EXPECT_EQ(refusal_of(List{"Done"}),
            "hub transitions must be a mapping of status to statuses, got ['Done']");
  EXPECT_EQ(refusal_of(Map{{"Later", List{}}}), "hub transitions: unknown status 'Later'");
  EXPECT_EQ(refusal_of(Map{{"To Do", List{"Later"}}}), "hub transitions: unknown status 'Later'");
  // The message quotes the key as written, although the clash is over "In Progress".
  EXPECT_EQ(refusal_of(Map{{"Doing", List{}}, {"wip", List{}}}), "hub transitions: duplicate status 'wip'");
  EXPECT_EQ(refusal_of(Map{{"Done", 5}}), "hub transitions: 'Done' must list statuses, got 5");
}

}  // namespace
}  // namespace tarnvel::config
