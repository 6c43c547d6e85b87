#include <gtest/gtest.h>

#include <algorithm>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/json.h"
#include "tarnvel/cli/cli.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

TEST(CardQueryCommands, ReportAndJsonOfShippedAgreeForEveryOption) {
  const testing::Folder hub;
  hub.write("tarnvel.yml",
            "project: {id: shop, name: Shop}\nsections: [{name: web, aliases: [Site]}, {name: api}]\n");
  const auto add = [&](const std::string& file, const std::string& fields) {
    hub.write("cards/" + file, "---\ncard: {" + fields + "}\n---\n");
  };
  add("web/1.md", "key: P-1, status: Done, finishedOn: 2025-03-01");
  add("web/2.md", "key: P-2, status: To Test, finishedOn: 2025-03-02");
  add("api/3.md", "key: P-3, status: Done, finishedOn: 2025-03-03");
  add("api/4.md", "key: P-4, status: Done");

  struct Case {
    std::vector<std::string> options;
    std::vector<std::string> keys;
  };
  for (const Case& c : std::vector<Case>{
           {{}, {"P-1", "P-2", "P-3", "P-4"}},
           {{"--since", "2025-03-02"}, {"P-2", "P-3", "P-4"}},
           {{"--until=2025-03-02"}, {"P-1", "P-2", "P-4"}},
           {{"--lane", "totest"}, {"P-2"}},
           {{"--section", "site"}, {"P-1", "P-2"}},
           {{"--section", "web", "--section", "api", "--lane", "done"}, {"P-1", "P-3", "P-4"}},
       }) {
    std::vector<std::string> words = {"--hub", hub.path().string(), "shipped"};
    words.insert(words.end(), c.options.begin(), c.options.end());
    const auto output = [&] {
      const Capture capture;
      main(words);
      return capture.text();
    };
    const std::string report = output();
    words.push_back("--json");
    const std::string json = json_line(json_parse(output()));
    for (const std::string key : {"P-1", "P-2", "P-3", "P-4"}) {
      const bool listed = std::find(c.keys.begin(), c.keys.end(), key) != c.keys.end();
      EXPECT_EQ(report.find(" " + key + " ") != report.npos, listed) << key << '\n' << report;
      EXPECT_EQ(json.find("\"key\": \"" + key + "\"") != json.npos, listed) << key << '\n' << json;
    }
  }
  EXPECT_THROW(main({"--hub", hub.path().string(), "shipped", "--section", "nowhere"}), ExitRequest);
}

TEST(CardQueryCommands, ContextPrintsTheReadingSet) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "");
  hub.write("cards/a/K-1.md", "---\ncard: {key: K-1, task: Pay, status: Done}\n---\n");
  const Capture capture;
  main({"--hub", hub.path().string(), "card", "context", "K-1"});
  EXPECT_TRUE(capture.text().starts_with("== CARD CONTEXT K-1 — Pay [Done]\n\n== LEDGER\n"));
  EXPECT_THROW(main({"--hub", hub.path().string(), "card", "context", "K-2"}), ExitRequest);
}

}  // namespace
}  // namespace tarnvel::cli
