/*
 * Drives the workflow handler through its actions, then follows renamed statuses into the files
 * that agents and readers use. The second test is one long sequence: each save starts from the
 * files that the steps before it left, so the order of its steps matters.
 */
#include "tarnvel/web/api/web_workflow.h"

#include <gmock/gmock.h>

#include "tarnvel/core/section_list.h"
#include "tarnvel/scaffold.h"
#include "tests/support/board_hub.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_workflow {
namespace {

using server::Reply;
using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::shown;
using Api = testing::Handlers<WorkflowAPI, testing::EchoedJobs>;

TEST(WorkflowHandler, previews_saves_and_migrates) {
  const testing::BoardHub hub;
  hub.add_card("K-1", "status: Parked");
  const auto post = [&](const Map& req) { return Api::call(&WorkflowAPI::_workflow_post, hub.path(), req); };
  Value model = Api::call(&WorkflowAPI::_workflow_get, hub.path()).payload;
  model["transitions"]["Done"] = List{"Revise"};

  // This snapshot is compared after the five posts below: a preview, a save without a model, a
  // migration without cards and an unknown action must leave every file as it was.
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
  // The request named no actor, so the card's record says "manager".
  EXPECT_THAT(hub.card("K-1"), HasSubstr("by manager (live board)"));
  EXPECT_TRUE(hub.rebuilt());
}

TEST(WorkflowHandler, tells_agents_and_readers_of_new_statuses) {
  const testing::BoardHub hub;
  const testing::Env registry("TARNVEL_REGISTRY_DIR", (hub.around / "registry").string());
  // The hub is scaffolded below under its own names, so the config that BoardHub brought has to go
  // first.
  fs::remove(hub.path() / "tarnvel.yml");
  scaffold::WizardAnswers answers;
  answers.id = "shop";
  answers.name = "Shop";
  answers.hub_name = "hub";
  scaffold::create_hub(hub.around.path(), answers);
  const std::string agents = "AGENTS.md", about = "cards/about.md",
                    skill = ".agents/skills/implement-ai-card-shop/SKILL.md",
                    unwanted = ".claude/skills/implement-ai-card-shop/SKILL.md";
  // Removed to show that a save does not bring back a skill file that people have deleted.
  fs::remove(hub.path() / unwanted);

  // Renames the status of the stage "totest" and saves. The transitions are emptied because they
  // could still name the status as it was.
  const auto call_review = [&](const char* name) {
    Value model = Api::call(&WorkflowAPI::_workflow_get, hub.path()).payload;
    List statuses = model.get("statuses").list();
    for (Value& status : statuses) {
      if (status.get("stage").text() == "totest") status["name"] = name;
    }
    model["statuses"] = std::move(statuses);
    model["transitions"] = Map();
    const Reply reply =
        Api::call(&WorkflowAPI::_workflow_post, hub.path(), Map{{"action", "save"}, {"model", model}});
    EXPECT_EQ(reply.status, 200) << shown(reply);
  };
  call_review("Proofing");
  for (const std::string& file : {agents, skill, about}) {
    EXPECT_THAT(hub.read(file), AllOf(HasSubstr("Proofing"), Not(HasSubstr("To Test")))) << file;
  }
  EXPECT_FALSE(fs::exists(hub.path() / unwanted));

  // Sections added after scaffolding must survive the next rewrite of the agents' file.
  scaffold::ensure_sections(hub.path(), {{"desk", "Desk", {}}, {"members", "Members", {}}});
  call_review("Checking");
  EXPECT_THAT(hub.read(agents), AllOf(HasSubstr("**Checking**"), HasSubstr("Sections: desk · members.")));
  call_review("Proofing");

  // What people have added stays, and so does a frozen skill.
  const std::string frozen = "<!-- tarnvel:generated project=shop v10 shape=full -->\nEnds at Proofing.\n";
  // The frozen skill carries the marker of a generated file and names Proofing, the current
  // status, so a plain replacement of names would alter it.
  hub.write(unwanted, frozen);
  for (const std::string& file : {agents, about}) hub.write(file, hub.read(file) + "Ask Ines first.\n");
  const std::string agents_text = hub.read(agents);
  call_review("Reading");
  // Joined, the two files are compared in one go: both must be unchanged, though the status is now
  // Reading. The cards' page differs, as it takes the new name and keeps the added line.
  EXPECT_EQ(hub.read(agents) + hub.read(unwanted), agents_text + frozen);
  EXPECT_THAT(hub.read(about), AllOf(HasSubstr("→ Reading →"), HasSubstr("Ask Ines first.")));
  EXPECT_THAT(hub.read(skill), HasSubstr("Reading"));

  // Here the edit sits inside the chain of statuses itself, so the page is left alone entirely,
  // even though it goes on naming Reading.
  const std::string own_words = replace_all(hub.read(about), "→ Reading →", "→ Reading (on Fridays) →");
  hub.write(about, own_words);
  call_review("Proofing");
  EXPECT_EQ(hub.read(about), own_words);
  // A lone 0xFF byte is not valid UTF-8. The save must still answer 200, and the skill must still
  // get its new name.
  hub.write(about, "\xFF");
  call_review("Checking");
  EXPECT_THAT(hub.read(skill), HasSubstr("Checking"));
}

}  // namespace
}  // namespace tarnvel::web_workflow
