#include "tarnvel/web/api/web_workflow.h"

#include <gmock/gmock.h>

#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_workflow {
namespace {

using server::Reply;
using ::testing::HasSubstr;
using testing::shown;
using Api = testing::Handlers<WorkflowAPI, testing::EchoedJobs>;

TEST(WorkflowHandler, previews_saves_and_migrates) {
  const testing::BoardHub hub;
  hub.add_card("K-1", "status: Parked");
  const auto post = [&](const Map& req) { return Api::call(&WorkflowAPI::_workflow_post, hub.path(), req); };
  Value model = Api::call(&WorkflowAPI::_workflow_get, hub.path()).payload;
  model["transitions"]["Done"] = List{"Revise"};

  const auto before = hub.files();
  EXPECT_EQ(shown(post({{"action", " PREVIEW "}, {"model", model}})), R"(200 {"ok": true, "valid": true})");
  EXPECT_EQ(post({{"action", "preview"}}).payload.get("field"), "statuses");
  EXPECT_EQ(post({{"action", "save"}}).status, 400);
  EXPECT_EQ(post({{"action", "migrate"}, {"from", "Gone"}, {"to", "Done"}}).payload.get("migrated"), 0);
  EXPECT_EQ(shown(post({{"action", "delete"}})), R"(400 {"ok": false, "error": "unknown action 'delete'"})");
  EXPECT_EQ(hub.files(), before);

  EXPECT_EQ(post({{"action", "save"}, {"model", model}}).payload.get("model").get("transitions"),
            model.get("transitions"));
  EXPECT_TRUE(hub.rebuilt());
  EXPECT_EQ(shown(post({{"action", "migrate"}, {"from", "Parked"}, {"to", "To Do"}})),
            R"(200 {"ok": true, "migrated": 1, "cards": ["K-1"]})");
  EXPECT_THAT(hub.card("K-1"), HasSubstr("by manager (live board)"));
  EXPECT_TRUE(hub.rebuilt());
}

}  // namespace
}  // namespace tarnvel::web_workflow
