#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/cli/cli.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

class CardCommands : public ::testing::Test {
 protected:
  CardCommands() {
    hub.write("tarnvel.yml", "");
    hub.write("cards/a/k-1.md", "---\ncard:\n  key: K-1\n---\n");
    testing::make_repository(hub.path());
  }
  /// What was printed; a failure's exit code and text behind it.
  std::string run(std::vector<std::string> words) const {
    words.insert(words.begin(), {"--hub", hub.path().string()});
    const Capture output;
    try {
      main(words);
      return output.text();
    } catch (const ExitRequest& exit) {
      return output.text() + std::to_string(exit.code) + exit.text;
    }
  }

  testing::Folder hub;
};

TEST_F(CardCommands, a_card_is_started_once) {
  const testing::Env ana("TARNVEL_ACTOR", "ana");
  EXPECT_THAT(run({"card", "start", "k-1"}), StartsWith("✔ K-1 → In Progress · ana\n"));
  EXPECT_EQ(testing::git(hub.path(), {"log", "-1", "--format=%s"}), "K-1: implement start");
  EXPECT_EQ(testing::git(hub.path(), {"status", "--porcelain"}), "");
  EXPECT_EQ(run({"card", "start", "K-1"}), "· K-1 → In Progress · ana\n");

  const testing::Env ben("TARNVEL_ACTOR", "ben");
  EXPECT_THAT(run({"card", "start", "K-1"}), StartsWith("✘ K-1 is held by ana since 2"));
  EXPECT_THAT(run({"card", "start", "K-1", "--take"}), StartsWith("✔ K-1 → In Progress · ben\n"));
  EXPECT_THAT(run({"card", "start", "K-2"}), HasSubstr("'K-2' not found"));
}

TEST_F(CardCommands, a_card_is_classified) {
  EXPECT_EQ(run({"card", "classify", "K-1", "--kind", "FIX", "--user-facing", "no"}),
            "✔ K-1 · fix · not user-facing\n");
  EXPECT_THAT(hub.read("cards/a/k-1.md"), HasSubstr("  userFacing: \"no\"\n  changeClass: \"fix\"\n"));
  EXPECT_THAT(hub.read("cards/a/k-1.md"), HasSubstr("🏷 classified fix · not user-facing_\n"));
  EXPECT_THAT(run({"card", "classify", "K-1", "--kind", "x", "--user-facing", "no"}),
              HasSubstr("--kind is one of: feature, fix, chore, analysis, docs"));
  EXPECT_THAT(run({"card", "classify", "K-1", "--kind", "fix", "--user-facing", "x"}),
              HasSubstr("--user-facing is yes or no"));
  EXPECT_EQ(run({"card", "classify", "K-2", "--kind", "fix", "--user-facing", "no"}), "1unknown card K-2");
}

}  // namespace
}  // namespace tarnvel::cli
