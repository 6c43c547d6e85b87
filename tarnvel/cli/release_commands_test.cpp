/*
 * Runs the release and guide commands on a small hub and checks both what they print and the files
 * they leave. gtest builds the fixture anew for each test, so each starts from the same two cards
 * and no draft. Within a test the runs build on each other: a redraft needs the first draft, and
 * the guide commands need a release.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

class ReleaseCommands : public ::testing::Test {
 protected:
  ReleaseCommands() {
    hub.write("tarnvel.yml", "project:\n  id: shop\n  name: Shop\n");
    hub.write_card("web/s-1.md", "key: S-1, status: Done, finishedOn: 2025-03-03");
    hub.write_card("web/s-2.md", "key: S-2, status: To Test, finishedOn: 2025-03-04");
  }

  std::string run(std::vector<std::string> words) {
    return testing::run_command(std::move(words), hub.path());
  }

  testing::Folder hub;
};

TEST_F(ReleaseCommands, TheNoteIsDraftedOnceAndItsScopeStays) {
  EXPECT_THAT(
      run({"release", "draft", "v1", "--lane", "done", "--title", "Spring", "--deploy", "2025-03-09"}),
      StartsWith("✔ REL-V1 drafted from 1 card(s): "));
  EXPECT_THAT(hub.read("cards/communications/rel-v1.md"),
              HasSubstr("# Spring\n\n_Release v1 · 2025-03-09_\n"));
  // A refused command's text begins with a 1, directly ahead of the message; a successful one has
  // none.
  EXPECT_EQ(run({"release", "draft", "v1"}), "1the draft exists: cards/communications/rel-v1.md");

  // The first draft took in the done lane alone. Still 1 card after --lane all shows that a reset
  // keeps the scope, since S-2 is in To Test.
  const std::string again = run({"release", "draft", "v1", "--reset", "--lane", "all"});
  EXPECT_THAT(again, StartsWith("✔ REL-V1 drafted from 1 card(s): "));
  EXPECT_THAT(again, HasSubstr("--lane was not used"));
}

TEST_F(ReleaseCommands, TheGuideIsWrittenAsItsProcedureSays) {
  EXPECT_EQ(run({"guide", "draft", "v1"}), "1unknown release v1");
  // The same guide call was refused above while v1 was unknown; this draft makes it known.
  run({"release", "draft", "v1"});
  EXPECT_THAT(run({"guide", "draft", "v1"}), StartsWith("✔ GUIDE-V1 drafted: "));
  EXPECT_THAT(run({"guide", "stage", "v1"}), HasSubstr("name one chapter"));
  EXPECT_THAT(run({"guide", "stage", "v1", "--new", "cart"}), HasSubstr("--new needs --title"));
  EXPECT_THAT(run({"guide", "stage", "v1", "--new", "cart", "--title", "Your cart"}), HasSubstr("cart.md\n"));
  EXPECT_THAT(hub.read("cards/_files/guide-v1/chapters/cart.md"),
              StartsWith("# Your cart\n\n_Screen: Your cart_"));
  EXPECT_THAT(run({"guide", "diff", "v1"}), HasSubstr("| cart | new |"));
}

}  // namespace
}  // namespace tarnvel::cli
