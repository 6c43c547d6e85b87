/*
 * Runs `shipped` and `card context` against a throwaway hub and checks what they print. A hub here
 * is a folder with a `tarnvel.yml` and cards in folders below it, so a test writes those first and
 * then hands the path to `run_command`. That helper returns one string: the printed output, then a
 * nonzero exit code, then the text of the error, so a result that begins with "1" means that
 * nothing was printed before the failure.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using testing::run_command;

TEST(CardQueryCommands, ReportAndJsonOfShippedAgreeForEveryOption) {
  const testing::Folder hub;
  hub.write("tarnvel.yml",
            "project: {id: shop, name: Shop}\nsections: [{name: web, aliases: [Site]}, {name: api}]\n");
  hub.write_card("web/1.md", "key: P-1, status: Done, finishedOn: 2025-03-01");
  hub.write_card("web/2.md", "key: P-2, status: To Test, finishedOn: 2025-03-02");
  hub.write_card("api/3.md", "key: P-3, status: Done, finishedOn: 2025-03-03");
  // P-4 has no finishing date, and the cases below expect it to pass both `--since` and `--until`.
  hub.write_card("api/4.md", "key: P-4, status: Done");

  struct Case {
    std::vector<std::string> options;
    std::vector<std::string> keys;
  };
  // `site` finds web through its alias Site, `totest` finds the status To Test, and two
  // `--section` options add up before `--lane` narrows them.
  for (const Case& c : std::vector<Case>{
           {{}, {"P-1", "P-2", "P-3", "P-4"}},
           {{"--since", "2025-03-02"}, {"P-2", "P-3", "P-4"}},
           {{"--until=2025-03-02"}, {"P-1", "P-2", "P-4"}},
           {{"--lane", "totest"}, {"P-2"}},
           {{"--section", "site"}, {"P-1", "P-2"}},
           {{"--section", "web", "--section", "api", "--lane", "done"}, {"P-1", "P-3", "P-4"}},
       }) {
    std::vector<std::string> words = {"shipped"};
    words.insert(words.end(), c.options.begin(), c.options.end());
    const std::string report = run_command(words, hub.path());
    words.push_back("--json");
    const std::string json = json_line(json_parse(run_command(words, hub.path())));
    // Keys that must be absent are checked too, so a filter that lets too much through fails as
    // well.
    for (const std::string key : {"P-1", "P-2", "P-3", "P-4"}) {
      const bool listed = contains(c.keys, key);
      EXPECT_EQ(report.find(" " + key + " ") != report.npos, listed) << key << '\n' << report;
      EXPECT_EQ(json.find("\"key\": \"" + key + "\"") != json.npos, listed) << key << '\n' << json;
    }
  }
  EXPECT_TRUE(run_command({"shipped", "--section", "nowhere"}, hub.path()).starts_with("1unknown section"));
  EXPECT_TRUE(run_command({"shipped", "--since", "2025-03-02", "--until", "2025-03-01"}, hub.path())
                  .starts_with("--until lies before --since\n"));
}

TEST(CardQueryCommands, ContextPrintsTheReadingSet) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "");
  hub.write_card("a/K-1.md", "key: K-1, task: Pay, status: Done");
  EXPECT_TRUE(run_command({"card", "context", "K-1"}, hub.path())
                  .starts_with("== CARD CONTEXT K-1 — Pay [Done]\n\n== LEDGER\n"));
  EXPECT_TRUE(run_command({"card", "context", "K-2"}, hub.path()).starts_with("1"));
}

}  // namespace
}  // namespace tarnvel::cli
