/*
 * Checks that the rules handler stores blocks of the project, refuses the account level and starts
 * a rebuild only after a real change.
 */
#include "tarnvel/web/api/web_rules.h"

#include <gmock/gmock.h>

#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_rules {
namespace {

using server::Reply;
using ::testing::HasSubstr;
using testing::shown;
using Api = testing::Handlers<RulesAPI, testing::EchoedJobs>;

TEST(RulesHandler, writes_the_rules_of_the_project_only) {
  const testing::BoardHub hub;
  const auto post = [&](const Map& req) { return Api::call(&RulesAPI::_rules_post, hub.path(), req); };
  const auto model = [&] { return Api::call(&RulesAPI::_rules_get, hub.path()).payload; };
  const Value block = model().get("levels").list().back().get("blocks").list().at(0).get("id");

  // The level is folded before it is compared, so neither the spaces nor the capital get past the
  // refusal.
  EXPECT_EQ(shown(post({{"level", " Account "}, {"block", block}, {"text", "x"}})),
            shown({403, refusal_payload(ACCOUNT_REFUSED, {{"field", "level"}})}));
  // A blank level is an error, whereas the missing one in the next post falls back to "project"
  // and gets as far as the check of the text.
  EXPECT_EQ(post({{"level", " "}, {"block", block}, {"text", "x"}}).payload.get("field"), "level");
  EXPECT_EQ(post({{"block", block}, {"text", 3}}).payload.get("field"), "text");
  EXPECT_EQ(post({{"block", block}}).payload.get("changed"), false);
  EXPECT_FALSE(hub.rebuilt());

  const Reply saved = post({{"block", block}, {"text", "Write tests."}});
  EXPECT_EQ(saved.payload.get("model"), model());
  EXPECT_THAT(json_line(model()), HasSubstr("Write tests."));
  EXPECT_TRUE(hub.rebuilt());
}

}  // namespace
}  // namespace tarnvel::web_rules
