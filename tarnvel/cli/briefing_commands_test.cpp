#include <gtest/gtest.h>

#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

class BriefingCommands : public ::testing::Test {
 protected:
  BriefingCommands() {
    hub.write("tarnvel.yml",
              "project: {id: shop, name: Shop}\nschedule: {default_hours: many}\n"
              "sections: [{name: web, aliases: [Site]}, {name: api}]\n");
    hub.write_card("web/1.md", "key: P-1");
    hub.write("cards/web/2.md", "---\ncard: [\n---\n");
  }
  std::string output(const std::vector<std::string>& words) const {
    return testing::run_command(words, hub.path());
  }

  testing::Folder hub;
};

TEST_F(BriefingCommands, of_the_hub_or_one_section) {
  EXPECT_TRUE(output({"resume"}).starts_with("== Shop (shop) · "));
  EXPECT_TRUE(output({"resume", "site"}).starts_with("== Web (web) — 1 card(s) · "));
  EXPECT_TRUE(output({"summary"}).starts_with("== SCHEDULE — "));
  EXPECT_TRUE(output({"summary", "SITE"}).starts_with("== Web (web) — 1 card(s) · "));
  EXPECT_TRUE(output({"summary", "api"}).starts_with("== Api (api) — no cards yet"));
  EXPECT_TRUE(output({"summary", "nowhere"}).starts_with("1unknown section"));
  EXPECT_TRUE(output({"resume", "nowhere"}).starts_with("1unknown section"));
}

TEST_F(BriefingCommands, of_a_section_that_the_hub_does_not_declare) {
  hub.write_card("Old/3.md", "key: P-3");
  hub.write("cards/Old/_progress.md", "## Immediate next step\nClose it.\n");
  EXPECT_NE(output({"resume"}).find("== Old (Old) — 1 card(s)"), std::string::npos);
  EXPECT_NE(output({"resume", "Old"}).find("(tracker)\nClose it.\n"), std::string::npos);
  EXPECT_TRUE(output({"summary", "Old"}).starts_with("== Old (Old) — 1 card(s)"));
}

TEST_F(BriefingCommands, doctor_lists_what_is_wrong) {
  hub.write("docs/big.md", std::string(41'000, 'x'));
  const std::string report = output({"doctor"});
  EXPECT_TRUE(
      report.starts_with("== DOCTOR — Shop (shop)\n   maturity: below L0\n"
                         "   ✘ docs/execution-plan.md\n   ✔ 2 section(s)\n   ✔ planned cards\n⚠ "))
      << report;
  for (const char* fault :
       {"default_hours", "⚠ cards/web/2.md — ", "⚠ docs/big.md (40.0 KB)", "⚠ skills: "}) {
    EXPECT_NE(report.find(fault), report.npos) << report;
  }
  EXPECT_TRUE(report.ends_with("   next: write the project bible — board › Knowledge › Build Knowledge\n"));
}

}  // namespace
}  // namespace tarnvel::cli
