/*
 * Sends label requests to the handlers on a small hub that lists `api` and has one card labelled
 * `api` and `ops`. The steps build on each other: each one starts from the labels that the step
 * before left behind.
 */
#include "tarnvel/web/api/web_labels.h"

#include <gmock/gmock.h>

#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_labels {
namespace {

using server::Reply;
using ::testing::HasSubstr;
using testing::shown;
using Api = testing::Handlers<LabelsAPI, testing::EchoedJobs>;

TEST(LabelsHandler, answers_a_change_with_the_labels_as_they_are_now) {
  const testing::BoardHub hub("labels: [api]\n");
  hub.add_card("K-1", "labels: [api, ops]");
  const auto post = [&](std::string_view json) {
    return shown(Api::call(&LabelsAPI::_labels_post, hub.path(), testing::body(json)));
  };

  EXPECT_THAT(post(R"({"action": "add", "name": "api"})"), HasSubstr(R"("changed": false)"));
  // The same spelling again is no change, but one that differs in case is a conflict.
  EXPECT_EQ(post(R"({"action": "add", "name": "API"})"),
            R"(409 {"ok": false, "error": "label 'api' already exists", "field": "name"})");
  EXPECT_EQ(post("{}"), R"(400 {"ok": false, "error": "unknown action ''"})");
  EXPECT_FALSE(hub.rebuilt());

  // Blanks and capitals around the action do not matter.
  EXPECT_THAT(post(R"({"action": " Adopt ", "name": "ops"})"), HasSubstr(R"("labels": ["api", "ops"])"));
  EXPECT_TRUE(hub.rebuilt());
  EXPECT_THAT(post(R"({"action": "rename", "name": "api", "to": "web", "actor": " ada "})"),
              HasSubstr(R"("cards": ["K-1"], "labels": ["web", "ops"], "usage": {"web": 1, "ops": 1})"));
  EXPECT_THAT(hub.card("K-1"), HasSubstr("by ada (live board)"));
  // The card still carries `ops` after the label has left the list, so it shows up as unlisted.
  post(R"({"action": "remove", "name": "ops"})");
  EXPECT_EQ(Api::call(&LabelsAPI::_labels_get, hub.path()).payload.get("unlisted"), List{"ops"});
}

}  // namespace
}  // namespace tarnvel::web_labels
