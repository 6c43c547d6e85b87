#include <gtest/gtest.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/cli/cli.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

class BriefingCommands : public ::testing::Test {
 protected:
  BriefingCommands() {
    hub.write("tarnvel.yml",
              "project: {id: shop, name: Shop}\nschedule: {default_hours: many}\n"
              "sections: [{name: web, aliases: [Site]}, {name: api}]\n");
    hub.write("cards/web/1.md", "---\ncard: {key: P-1}\n---\n");
    hub.write("cards/web/2.md", "---\ncard: [\n---\n");
  }
  std::string output(std::vector<std::string> words) const {
    words.insert(words.begin(), {"--hub", hub.path().string()});
    const Capture capture;
    main(words);
    return capture.text();
  }

  testing::Folder hub;
};

TEST_F(BriefingCommands, of_the_hub_or_one_section) {
  EXPECT_TRUE(output({"resume"}).starts_with("== Shop (shop) · "));
  EXPECT_TRUE(output({"resume", "site"}).starts_with("== Web (web) — 1 card(s) · "));
  EXPECT_TRUE(output({"summary"}).starts_with("== SCHEDULE — "));
  EXPECT_TRUE(output({"summary", "SITE"}).starts_with("== Web (web) — 1 card(s) · "));
  EXPECT_TRUE(output({"summary", "api"}).starts_with("== Api (api) — no cards yet"));
  EXPECT_THROW(output({"summary", "nowhere"}), ExitRequest);
  EXPECT_THROW(output({"resume", "nowhere"}), ExitRequest);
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
