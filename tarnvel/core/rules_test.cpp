/*
 * Checks the rule texts from the file to the procedure and back, on a hub in a test folder. The
 * tests write `tarnvel.yml` by hand or through `set_block`, then compare the exact text of the
 * section, the file or the error payload.
 */
#include "tarnvel/core/rules.h"

#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tarnvel/core/config.h"
#include "tests/support/folder.h"

namespace tarnvel::rules {
namespace {

using ::testing::HasSubstr;

constexpr std::string_view NO_QUOTES_START = "\n## Agent rules\n\n- Never quote code outside this machine: ";

class Rules : public ::testing::Test {
 protected:
  Value set(std::string_view block, const Value& text) const {
    return set_block(hub.path(), "project", block, text, "ana");
  }

  testing::Folder hub;
};

TEST_F(Rules, stand_in_procedures) {
  EXPECT_EQ(rules_block(hub.path()), "");
  EXPECT_THAT(rules_block(hub.path(), true), ::testing::StartsWith(NO_QUOTES_START));
  // The file names `texts` before `general`, holds a blank `code` and an unknown `x`. The section
  // must follow the order of the block table and leave out the last two.
  hub.write("tarnvel.yml",
            "rules:\n  texts: |\n    Say it\n\n    simply.\n  general: '- Ask.'\n  code: ' '\n  x: y\n");
  constexpr std::string_view TEXTS =
      "### How agents work here\n\n- Ask.\n\n### Cards, release notes and guides\n\nSay it\n\nsimply.\n";
  EXPECT_EQ(rules_block(hub.path()), "\n## Agent rules\n\n" + std::string(TEXTS));

  // Blanks and a capital letter do not keep the variable from counting as set.
  const testing::Env runner("TARNVEL_NO_CODE_QUOTES", " Yes ");
  EXPECT_THAT(rules_block(hub.path()), ::testing::StartsWith(NO_QUOTES_START));
  EXPECT_THAT(rules_block(hub.path()), ::testing::EndsWith(" instead.\n\n" + std::string(TEXTS)));
  // An explicit false wins over the variable set above.
  EXPECT_EQ(rules_block(hub.path(), false), "\n## Agent rules\n\n" + std::string(TEXTS));

  hub.write("tarnvel.yml", "- no mapping\n");
  EXPECT_THROW(rules_block(hub.path()), config::ConfigError);
}

TEST_F(Rules, are_written_so_that_people_can_read_them) {
  hub.write("tarnvel.yml", "project:\n  id: shop # ours\n");
  // The input mixes blank lines at both ends, a control character, blanks before a line end, CR LF
  // and U+2028. Only the right ends of lines are trimmed, so the two blanks before `- Always.`
  // must survive.
  EXPECT_EQ(
      json_line(set(" general ", "\n\n- Ask first.\x07 \r\n\r\n  - Always.\u2028- \"Now\": yes #1\n \n")),
      R"({"ok": true, "changed": true, "level": "project", "block": "general"})");
  const std::string written =
      "project:\n  id: shop # ours\n\nrules:\n  general: |2-\n    - Ask first.\n\n      - Always.\n"
      "    - \"Now\": yes #1\n";
  EXPECT_EQ(hub.read("tarnvel.yml"), written);
  // Saving what is already stored reports no change.
  EXPECT_FALSE(set("general", "- Ask first.\n\n  - Always.\n- \"Now\": yes #1").get("changed").boolean());
  EXPECT_FALSE(set("code", nullptr).get("changed").boolean());
  EXPECT_EQ(hub.read("tarnvel.yml"), written);

  // Each text is hard to hold in YAML: a leading tab, a first line deeper than the next, a seeming
  // comment, a byte order mark, a lone quote, two blank lines in a row. Whatever form is written,
  // reading must give back the same characters.
  for (const std::string text :
       {"\tTab", "  indented\nless", "# no comment", "\uFEFFmark", "'", "a\n\n\nb"}) {
    EXPECT_TRUE(set("code", text).get("changed").boolean());
    EXPECT_EQ(config::load_config(hub.path()).rules["code"], text);
  }
  set("code", " \n");
  // Clearing the block leaves no trace of the texts saved in the loop.
  EXPECT_EQ(hub.read("tarnvel.yml"), written);

  const Value model = rules_model(hub.path(), true, false);
  EXPECT_THAT(json_line(model),
              HasSubstr(R"({"id": "account", "writable": false, "blocks": [{"id": "general", )"
                        R"("title": "How agents work here", "text": ""})"));
  const Value& project = model.get("levels").list().at(1);
  EXPECT_TRUE(project.get("writable").boolean());
  EXPECT_EQ(project.get("blocks").list().at(0).get("text"), "- Ask first.\n\n  - Always.\n- \"Now\": yes #1");
}

TEST_F(Rules, refuse_what_they_cannot_hold) {
  hub.write("tarnvel.yml", "rules: {code: x}\n");
  // The first three cases fail on one argument each. In the last all arguments are valid, and the
  // refusal comes from the one-line `rules` in the file.
  const struct {
    std::string_view level, block;
    Value text;
    std::string error, field;
  } CASES[] = {
      {"account", "code", "x", "unknown rule level 'account'", "level"},
      {"project", " ", "x", "unknown rule block ''", "block"},
      {"project", "code", 7, "a rule text must be text, got 7", "text"},
      {"project", "general", "x", "rules is written on one line — edit it by hand", "text"},
  };
  for (const auto& c : CASES) {
    try {
      set_block(hub.path(), c.level, c.block, c.text, "ana");
      ADD_FAILURE() << c.error;
    } catch (const RulesError& error) {
      EXPECT_EQ(error.status(), 400);
      EXPECT_EQ(error.payload(), Value(Map{{"ok", false}, {"error", c.error}, {"field", c.field}}));
    }
  }
  // No refused call may have touched the file.
  EXPECT_EQ(hub.read("tarnvel.yml"), "rules: {code: x}\n");
}

}  // namespace
}  // namespace tarnvel::rules
