/*
 * One hub is taken through listing, searching and measuring, and its files are changed between the
 * calls. The steps build on each other, so their order matters. Most outputs are compared whole,
 * which also fixes the column widths.
 */
#include <gmock/gmock.h>

#include "tarnvel/core/sources.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using testing::Folder;
using ::testing::HasSubstr;
using testing::run_command;

TEST(KnowledgeCommands, list_find_and_measure) {
  const Folder hub;
  hub.write("tarnvel.yml", "project: {id: shop}\n");
  const auto knowledge = [&](std::vector<std::string> options) {
    options.insert(options.begin(), "knowledge");
    return run_command(options, hub.path());
  };
  EXPECT_EQ(knowledge({}), "the hub has no knowledge sources yet\n");
  sources::register_source(hub.path(), hub.write("cards/_files/plan.pdf", "x"), "the\nplan");
  sources::register_source(hub.path(), hub.write("cards/_files/gone.png", "x"));
  // A registered file that disappears must stay in the list as "missing".
  fs::remove(hub / "cards/_files/gone.png");
  EXPECT_EQ(knowledge({}),
            "pdf       cards/_files/plan.pdf  the plan  waiting\n"
            "image     cards/_files/gone.png  missing\n");
  // This file is never registered, so it can only come from the waiting inputs.
  hub.write("docs/requirements-inbox.md", "x");
  hub.write("tarnvel.yml", "project: {id: shop}\nknowledge:\n  - {path: ../nowhere, kind: notes}\n");
  EXPECT_THAT(knowledge({}),
              HasSubstr("docs/requirements-inbox.md  waiting\nnotes     ../nowhere  missing\n"));
  fs::remove(hub / "docs/requirements-inbox.md");

  hub.write("docs/small.md", "## Deploy\nPush the image.\n");
  EXPECT_THAT(knowledge({"--find", "deploy"}), HasSubstr("  docs/small.md:L1-L3 · Deploy\n"));
  // The 26 bytes are 10 for the heading and 16 for the sentence, newlines included.
  EXPECT_EQ(knowledge({"--budget"}), "      26      2  ok  docs/small.md\n");
  // Without a newline, 50,000 bytes still count as one line. The file is over its limit, so the
  // output ends with the exit status 1.
  hub.write("docs/large.md", std::string(50'000, 'x'));
  EXPECT_EQ(knowledge({"--budget"}),
            "   50000      1  ❌   docs/large.md\n      26      2  ok  docs/small.md\n1");
}

}  // namespace
}  // namespace tarnvel::cli
