#include "tarnvel/core/hub_answers.h"

#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tarnvel/base/yaml.h"

namespace tarnvel::hub_answers {
namespace {

using ::testing::ElementsAre;

TEST(CheckAnswers, ReadsWhatPeopleWrite) {
  const WizardAnswers a = check_answers(fs::absolute("/hubs").string(), yaml_load(R"(
id: no
name: yes
code: on
language: " no "
deadline: 2025-03-05
port: 9000
flow_metrics: off
business: { legal name: 12, markets: [no, de] }
remote_repos: [{ url: "https://ana:secret@host/x.git" }, { url: " " }]
knowledge: [{ path: docs }, { path: "" }]
sections: [{ name: ops, title: "Ops: on call", aliases: [on, Straße] }]
team: [{ name: Ana }, { name: Ben, hours: 7.50 }]
)"));
  EXPECT_EQ(a.id + " " + a.name + " " + a.code + " " + a.language + " " + a.deadline,
            "no yes ON no 2025-03-05");
  EXPECT_EQ(a.port, 9000);
  EXPECT_FALSE(a.flow_metrics);
  EXPECT_EQ(json_line(a.business), R"({"legal name": "12", "markets": ["no", "de"]})");
  EXPECT_THAT(a.remote_repos, ElementsAre("https://host/x.git"));
  ASSERT_EQ(a.knowledge.size(), 1U);
  EXPECT_EQ(a.knowledge[0].kind, "other");
  EXPECT_THAT(a.sections.at(0).aliases, ElementsAre("on", "Straße"));
  EXPECT_EQ(a.team.at(0).hours.text + " " + a.team.at(1).hours.text, "8 7.50");

  const WizardAnswers least =
      check_answers(fs::absolute("/hubs").string(), json_parse(R"({"id": "shop", "name": "Shop"})"));
  EXPECT_EQ(least.profile, "software");
  EXPECT_EQ(least.port, 8011);
  EXPECT_TRUE(least.flow_metrics);
}

TEST(CheckAnswers, NamesTheAnswerThatCannotBeUsed) {
  const struct {
    std::string_view field, answers;
  } cases[] = {
      {"", "[]"},
      {"id", "{}"},
      {"id", R"({"id": "Shop"})"},
      {"id", R"({"id": "../x"})"},
      {"id", R"({"id": "aaaaaaaaaabbbbbbbbbbccccccccccddddddddddd"})"},
      {"name", R"({"id": "a", "name": " "})"},
      {"name", R"({"id": "a", "name": "a\nb"})"},
      {"name", R"({"id": "a", "name": ["a"]})"},
      {"hub_name", R"({"id": "a", "name": "a", "hub_name": "a/b"})"},
      {"hub_name", R"({"id": "a", "name": "a", "hub_name": ".."})"},
      {"profile", R"({"id": "a", "name": "a", "profile": "a: b"})"},
      {"business", R"({"id": "a", "name": "a", "business": {"a: b": 1}})"},
      {"repos", R"({"id": "a", "name": "a", "repos": [{"id": "x"}]})"},
      {"repos", R"({"id": "a", "name": "a", "repos": ["x"]})"},
      {"knowledge", R"({"id": "a", "name": "a", "knowledge": [{"path": "x", "kind": "a, b"}]})"},
      {"sections", R"({"id": "a", "name": "a", "sections": "x"})"},
      {"sections", R"({"id": "a", "name": "a", "sections": [{"name": "../x"}]})"},
      {"sections", R"({"id": "a", "name": "a", "sections": [{"name": "x"}, {"name": "x"}]})"},
      {"sections", R"({"id": "a", "name": "a", "sections": [{"name": "x", "aliases": ["a]"]}]})"},
      {"code", R"({"id": "a", "name": "a", "code": "7UP"})"},
      {"code", R"({"id": "a", "name": "a", "code": "МАГ"})"},
      {"language", R"({"id": "a", "name": "a", "language": "de\nen"})"},
      {"deadline", R"({"id": "a", "name": "a", "deadline": "2025-02-30"})"},
      {"deadline", R"({"id": "a", "name": "a", "deadline": "20250203"})"},
      {"team", R"({"id": "a", "name": "a", "team": [{"name": "x", "hours": 25}]})"},
      {"port", R"({"id": "a", "name": "a", "port": 80})"},
  };
  for (const auto& [field, answers] : cases) {
    try {
      check_answers(fs::absolute("/hubs").string(), json_parse(answers));
      ADD_FAILURE() << answers;
    } catch (const StatusError& error) {
      EXPECT_EQ(error.status(), 400);
      EXPECT_EQ(error.payload().get("field").text(), field) << error.what();
    }
  }
  EXPECT_THROW(check_answers("hubs", json_parse(R"({"id": "a", "name": "a"})")), StatusError);
}

TEST(CheckAnswers, TellsSectionsApartWhoseNamesWereMadeOfTheirTitles) {
  const WizardAnswers a = check_answers(fs::absolute("/hubs").string(), json_parse(R"({"id": "a", "name": "a",
      "sections": [{"name": "c-sdk", "title": "C++ SDK"}, {"name": "c-sdk", "title": "C# SDK"}]})"));
  EXPECT_EQ(a.sections.at(1).name, "c-sdk-2");
}

TEST(CheckBusiness, NamesWhatThePackNeedsToKnow) {
  const packs::Pack pack = packs::load_pack("checklist@1");
  try {
    check_business(pack, {{"legal_name", "Acme"}, {"period", " "}});
    ADD_FAILURE();
  } catch (const StatusError& error) {
    EXPECT_EQ(error.payload().get("field"), "business");
    EXPECT_STREQ(error.what(),
                 "the pack checklist needs answers under business: country (Country), period (Period)");
  }
  check_business(pack, {{"legal_name", "Acme"}, {"period", "2025"}, {"country", List{"France"}}});
}

TEST(WithoutPassword, KeepsWhatIsNeededToConnect) {
  for (const auto& [address, expected] : std::initializer_list<std::pair<const char*, const char*>>{
           {"https://ana:pw@host/x@y.git", "https://host/x@y.git"},
           {"https://token@host", "https://host"},
           {"ssh://git:pw@host/x.git", "ssh://git@host/x.git"},
           {"ssh://git@host:22/x.git", "ssh://git@host:22/x.git"},
           {"git@host:x.git", "git@host:x.git"},
           {"https://host/x@y", "https://host/x@y"}}) {
    EXPECT_EQ(without_password(address), expected);
  }
}

}  // namespace
}  // namespace tarnvel::hub_answers
