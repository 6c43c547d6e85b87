#include "tarnvel/web/api/web_hierarchy.h"

#include <gmock/gmock.h>

#include "tarnvel/base/threads.h"
#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_hierarchy {
namespace {

using server::Reply;
using ::testing::HasSubstr;
using testing::shown;
using Api = testing::Handlers<HierarchyAPI, testing::EchoedJobs>;

constexpr std::string_view FILES = R"("files": [{"name": "a.png", "content_b64": "aGk="}])";

class Hierarchy : public ::testing::Test {
 protected:
  /// `$files` in the request stands for an upload.
  Reply post(std::string_view json) const {
    return Api::call(&HierarchyAPI::_hierarchy_post, hub.path(), "",
                     testing::body(replace_all(json, "$files", FILES)));
  }

  testing::BoardHub hub{"project: {code: S}\nsections: [{name: shop}]\n"};
};

TEST_F(Hierarchy, tells_its_tiers_and_actions) {
  EXPECT_THAT(
      shown(Api::call(&HierarchyAPI::_hierarchy_get, hub.path(), "")),
      HasSubstr(
          R"("tiers": [{"type": "epic", "label": "Epic"}, {"type": "story", "label": "Story"}], "leaf": "", )"
          R"("declared": false, "overrides": ["Parked", "Cancelled", "Closed"], "actions": ["node", )"));
}

TEST_F(Hierarchy, takes_a_story_from_its_request_to_its_end) {
  EXPECT_EQ(shown(post(R"({"action": " Node ", "type": "Story", "title": " Pay  now", "section": "shop",
                           "text": "By card.", "by": " ", "actor": "ada", $files})")),
            R"(200 {"ok": true, "key": "S-1", "path": "cards/shop/pay-now/s-1.md", )"
            R"("attachments": ["cards/_files/s-1/a.png"]})");
  EXPECT_THAT(hub.read("cards/shop/pay-now/s-1.md"),
              AllOf(HasSubstr("**By:** ada"), HasSubstr("By card."), HasSubstr("(../../_files/s-1/a.png)")));
  EXPECT_TRUE(hub.rebuilt());

  EXPECT_EQ(shown(post(R"({"action": "breakdown", "story": " s-1", "cards": [{"title": "Form"}]})")),
            R"(200 {"ok": true, "created": ["S-2"], "story": "S-1"})");
  EXPECT_EQ(post(R"({"action": "node", "type": "epic", "title": "Money", "section": "shop", "key": " e-1 "})")
                .payload.get("key"),
            "E-1");
  post(R"({"action": "reparent", "key": "S-1", "parent": "E-1", "move": false})");
  EXPECT_THAT(hub.read("cards/shop/pay-now/s-1.md"), HasSubstr("E-1"));
  post(R"({"action": "reparent", "key": "S-1", "parent": "E-1"})");
  post(R"({"action": "override", "key": "S-1", "status": "Parked"})");
  post(R"({"action": "files", "key": "S-1", $files})");
  EXPECT_THAT(hub.read("cards/shop/money/pay-now/s-1.md"),
              AllOf(HasSubstr("status: Parked"), HasSubstr("a-2.png")));

  EXPECT_EQ(post(R"({"action": "delete", "key": "S-1"})").status, 409);
  EXPECT_EQ(post(R"({"action": "delete", "key": "S-1", "force": true})").status, 200);
  EXPECT_EQ(
      post(
          R"({"action": "promote", "type": "story", "title": "Pay", "section": "shop", "folder": "money/pay-now"})")
          .payload.get("path"),
      "cards/shop/money/pay-now/s-3.md");
}

TEST_F(Hierarchy, a_card_without_a_story_lies_in_its_section) {
  const auto add = [&](const std::string& card) {
    const std::string request = R"({"section": "shop", "actor": "ada", "cards": [)" + card + "]}";
    return shown(Api::call(&HierarchyAPI::_new_cards, hub.path(), json_parse(request).map()));
  };
  EXPECT_EQ(add(R"({"title": "Sweep", "hours": "2"})"),
            R"(200 {"ok": true, "created": ["S-1"], "section": "shop"})");
  EXPECT_THAT(hub.read("cards/shop/s-1.md"),
              AllOf(HasSubstr("estimateHours: 2.0"), HasSubstr("created by ada")));
  EXPECT_THAT(add(R"({"title": " "})"), HasSubstr(R"("error": "a title is required", "field": "cards")"));
  EXPECT_THAT(add(R"({"title": "A"}, {"title": "B", "type": "odd"})"), HasSubstr("no cards of type 'odd'"));
  EXPECT_EQ(hub.read("cards/shop/s-2.md"), "");
}

TEST_F(Hierarchy, a_story_that_is_filed_anew_during_a_job_keeps_its_new_words) {
  const std::string file =
      R"({"action": "node", "type": "story", "key": "S-1", "section": "shop", "title": )";
  ASSERT_EQ(post(file + R"("Pay", "text": "By card."})").status, 200);
  jobs::Guards guards(hub.path());
  post(R"({"action": "delete", "key": "S-1"})");
  ASSERT_EQ(post(file + R"("Ship", "text": "By post."})").status, 200);
  EXPECT_TRUE(guards.enforce("j1").empty());
  EXPECT_THAT(hub.read("cards/shop/ship/s-1.md"), HasSubstr("By post."));
}

TEST_F(Hierarchy, a_story_whose_words_cannot_be_noted_is_refused_whole) {
  const testing::Folder elsewhere;
  const testing::Env registry("TARNVEL_REGISTRY_DIR", elsewhere.path().string());
  elsewhere.write("request-edits", "");
  hub.write("cards/_files/kept.txt", "");
  const auto before = hub.files();
  EXPECT_THROW(
      post(
          R"({"action": "node", "type": "story", "title": "Pay", "section": "shop", "text": "By card.", $files})"),
      OsError);
  EXPECT_EQ(hub.files(), before);
}

TEST_F(Hierarchy, refusals_leave_no_stored_file_behind) {
  hub.add_card("S-1", "type: story");
  hub.add_card("K-1");
  hub.write("cards/_files/kept.txt", "");
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"{}", R"(400 {"ok": false, "error": "unknown action ''", "field": "action"})"},
      {R"({"action": "files", "files": ""})",
       R"(400 {"ok": false, "error": "files must be a list of {name, content_b64}", "field": "files"})"},
      {R"({"action": "breakdown", "cards": "x"})",
       R"(400 {"ok": false, "error": "cards must be a list", "field": "cards"})"},
      {R"({"action": "breakdown", "section": "shop", "cards": [{"title": "T"}]})", R"("ok": false)"},
      {R"({"action": "node", "type": "saga", "title": "T", "section": "shop", $files})",
       R"("field": "type")"},
      {R"({"action": "node", "type": "story", "title": "T", "section": "shop", "attachments": "a", $files})",
       R"(400 {"ok": false, "error": "attachments must be a list", "field": null})"},
      {R"({"action": "promote", "type": "story", "title": "T", "section": "shop", "folder": "gone", $files})",
       R"("field": "folder")"},
      {R"({"action": "scope-keep", "key": "S-1"})", "409"},
      {R"({"action": "scope-replan"})",
       R"(404 {"ok": false, "error": "? is not a Story/Epic node", "field": "key"})"},
      {R"({"action": "scope-replan", "key": "k-1"})", "K-1 is not a Story/Epic node"},
      {R"({"action": "scope-replan", "key": "s-1"})",
       R"(409 {"ok": false, "error": "S-1 is not flagged — nothing to re-plan", "field": "key"})"},
  };
  const auto before = hub.files();
  for (const auto& [request, refusal] : cases) EXPECT_THAT(shown(post(request)), HasSubstr(refusal));
  EXPECT_EQ(hub.files(), before);
}

TEST_F(Hierarchy, hands_a_changed_scope_to_the_agent_or_keeps_the_plan) {
  hub.add_card("S-1", "type: story; scope: Changed");
  EXPECT_EQ(
      json_line(
          post(R"({"action": "scope-replan", "key": " s-1", "engine": "codex"})").payload.get("breakdown")),
      R"({"action": "ground", "key": "S-1", "engine": "codex", "delta": true, "actor": "manager"})");
  EXPECT_FALSE(hub.rebuilt());
  EXPECT_EQ(post(R"({"action": "scope-keep", "key": "S-1"})").status, 200);
  EXPECT_THAT(hub.card("S-1"), Not(HasSubstr("scope: ")));
}

TEST_F(Hierarchy, gives_stories_that_are_filed_at_once_a_key_each) {
  std::vector<std::string> keys(16);
  parallel_for(keys.size(), [&](std::size_t i) {
    keys[i] = post(R"({"action": "node", "type": "story", "section": "shop", "title": "T)" +
                   std::to_string(i) + "\"}")
                  .payload.get("key")
                  .text();
  });
  for (std::size_t i = 1; i <= keys.size(); ++i) EXPECT_TRUE(contains(keys, "S-" + std::to_string(i))) << i;
}

}  // namespace
}  // namespace tarnvel::web_hierarchy
