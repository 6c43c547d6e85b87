/*
 * Runs the briefing commands against a temporary hub that has one good card, one unreadable card
 * and a bad setting, and compares the printed text. An unknown section shows up as a 1 followed by
 * the error message.
 */
#include <gmock/gmock.h>

#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

class BriefingCommands : public ::testing::Test {
 protected:
  BriefingCommands() {
    // The word "many" stands where a number of hours belongs, which yields the configuration
    // warning that the doctor test looks for.
    hub.write("tarnvel.yml",
              "project: {id: shop, name: Shop}\nschedule: {default_hours: many}\n"
              "sections: [{name: web, aliases: [Site]}, {name: api}]\n");
    hub.write_card("web/1.md", "key: P-1");
    // The bracket is never closed, so this card cannot be parsed; the tests therefore count 1 card
    // in web, not 2.
    hub.write("cards/web/2.md", "---\ncard: [\n---\n");
  }
  std::string output(const std::vector<std::string>& words) const {
    return testing::run_command(words, hub.path());
  }

  testing::Folder hub;
};

TEST_F(BriefingCommands, of_the_hub_or_one_section) {
  EXPECT_THAT(output({"resume"}), StartsWith("== Shop (shop) · "));
  EXPECT_THAT(output({"resume", "site"}), StartsWith("== Web (web) — 1 card(s) · "));
  EXPECT_THAT(output({"summary"}), StartsWith("== SCHEDULE — "));
  EXPECT_THAT(output({"summary", "SITE"}), StartsWith("== Web (web) — 1 card(s) · "));
  EXPECT_THAT(output({"summary", "api"}), StartsWith("== Api (api) — no cards yet"));
  EXPECT_THAT(output({"summary", "nowhere"}), StartsWith("1unknown section"));
  EXPECT_THAT(output({"resume", "nowhere"}), StartsWith("1unknown section"));
}

TEST_F(BriefingCommands, of_a_section_that_the_hub_does_not_declare) {
  // No entry in tarnvel.yml names this folder; the section exists through its files alone, and its
  // name keeps its capital.
  hub.write_card("Old/3.md", "key: P-3");
  hub.write("cards/Old/_progress.md", "## Immediate next step\nClose it.\n");
  EXPECT_THAT(output({"resume"}), HasSubstr("== Old (Old) — 1 card(s)"));
  EXPECT_THAT(output({"resume", "Old"}), HasSubstr("(tracker)\nClose it.\n"));
  EXPECT_THAT(output({"summary", "Old"}), StartsWith("== Old (Old) — 1 card(s)"));
}

TEST_F(BriefingCommands, doctor_lists_what_is_wrong) {
  // 41,000 bytes divided by 1,024 is 40.04, which the report shows as 40.0 KB.
  hub.write("docs/big.md", std::string(41'000, 'x'));
  const std::string report = output({"doctor"});
  EXPECT_THAT(report, StartsWith("== DOCTOR — Shop (shop)\n   maturity: below L0\n"
                                 "   ✘ docs/execution-plan.md\n   ✔ 2 section(s)\n   ✔ planned cards\n⚠ "));
  for (const char* fault :
       {"default_hours", "⚠ cards/web/2.md — ", "⚠ docs/big.md (40.0 KB)", "⚠ skills: "}) {
    EXPECT_THAT(report, HasSubstr(fault));
  }
  // Pins the next step as the last line, after the faults and the notes on sharing.
  EXPECT_THAT(report, EndsWith("   next: write the project bible — board › Knowledge › Build Knowledge\n"));
}

}  // namespace
}  // namespace tarnvel::cli
