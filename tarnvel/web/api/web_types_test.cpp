/*
 * Takes one type through refusal, rename and removal, and checks the answers, the card that used
 * it and the rebuilds.
 */
#include "tarnvel/web/api/web_types.h"

#include <gmock/gmock.h>

#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_types {
namespace {

using server::Reply;
using ::testing::HasSubstr;
using testing::shown;
using Api = testing::Handlers<TypeVocabAPI, testing::EchoedJobs>;

TEST(TypesHandler, answers_a_change_with_the_types_as_they_are_now) {
  const testing::BoardHub hub("task_types: [Task, Bug]\n");
  hub.add_card("K-1", "issueType: Bug");
  const auto post = [&](std::string_view json) {
    return shown(Api::call(&TypeVocabAPI::_task_types_post, hub.path(), testing::body(json)));
  };

  // "bug" matches the listed "Bug" despite its case, so there is nothing to add.
  EXPECT_THAT(post(R"({"action": "add", "name": "bug"})"), HasSubstr(R"("changed": false)"));
  // K-1 still uses the type and no `migrate_to` is given, hence the conflict.
  EXPECT_THAT(post(R"({"action": "remove", "name": "Bug"})"), ::testing::StartsWith("409"));
  EXPECT_EQ(post(R"({"action": "adopt"})"), R"(400 {"ok": false, "error": "unknown action 'adopt'"})");
  EXPECT_FALSE(hub.rebuilt());

  // The action is accepted in capitals, and the count of one shows that K-1 was moved to the new
  // name.
  EXPECT_THAT(post(R"({"action": "RENAME", "name": "Bug", "to": "Fault"})"),
              HasSubstr(R"("usage": {"Fault": 1})"));
  EXPECT_TRUE(hub.rebuilt());
  // With a target the removal goes through: K-1 becomes a Task, and its text records who did it
  // and from where.
  EXPECT_EQ(post(R"({"action": "remove", "name": "Fault", "migrate_to": "Task", "actor": "ada"})"),
            R"(200 {"ok": true, "changed": true, "types": ["Task"], "cards": ["K-1"], "default": "Task", )"
            R"("usage": {"Task": 1}, "unlisted": []})");
  EXPECT_THAT(hub.card("K-1"), HasSubstr("by ada (live board)"));
  EXPECT_EQ(Api::call(&TypeVocabAPI::_task_types_get, hub.path()).payload.get("types"), List{"Task"});
}

}  // namespace
}  // namespace tarnvel::web_types
