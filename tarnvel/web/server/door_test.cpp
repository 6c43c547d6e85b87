#include <gmock/gmock.h>

#include <cmath>

#include "tarnvel/base/digest.h"
#include "tarnvel/door_rules.h"
#include "tarnvel/web/server.h"

namespace tarnvel::server {
namespace {

using ::testing::HasSubstr;

double now() { return std::chrono::duration<double>(wall_now().time_since_epoch()).count(); }

std::string refused(const Map& job, std::string_view door, const Map& body = {}) {
  return door_refusal(job, "guid", door, body, now(), random_token());
}

TEST(Door, takes_only_a_fresh_request) {
  const Map job{{"type", "chat"}};
  const auto at = [&](double ts, std::string_view nonce) {
    return door_refusal(job, "guid", "chat", {}, ts, nonce);
  };
  const std::string nonce = random_token();
  EXPECT_THAT(at(now(), "a\nb"), HasSubstr("line break"));
  EXPECT_THAT(at(now() - door_rules::MAX_AGE_S - 1, nonce), HasSubstr("too old"));
  EXPECT_THAT(at(std::nan(""), nonce), HasSubstr("too old"));
  EXPECT_THAT(at(now() + 3600, nonce), HasSubstr("future"));
  EXPECT_EQ(at(now() + 30, nonce), "");
}

TEST(Door, keeps_a_request_within_its_job) {
  const Map implement{{"type", "implement"}, {"params", Map{{"card_key", "K-1"}}}, {"local", List{"abc"}}};
  EXPECT_EQ(refused(implement, "card/K-1"), "");
  EXPECT_THAT(refused(implement, "card/K-2"), HasSubstr("differs from the job in 'card"));
  EXPECT_EQ(refused(implement, "workflow"), "a job of type 'implement' may not use 'workflow'");
  EXPECT_NE(refused({{"type", "implement"}}, "card/%20"), "");
  EXPECT_EQ(refused(implement, "jobs/abc/answer"), "");
  EXPECT_EQ(refused(implement, "jobs/other/answer"), "the job did not start the run 'other'");
}

}  // namespace
}  // namespace tarnvel::server
