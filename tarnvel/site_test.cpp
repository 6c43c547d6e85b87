/*
 * Checks the steps around a MkDocs run: the navigation built from the cards, the command with its
 * environment, the guard on the output folder, and the copying of assets. Each test lays out its
 * own small folder. MkDocs itself is not run: a script takes its name on PATH, or PATH is set so
 * that none is found.
 */
#include "tarnvel/site.h"

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/site_programs.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::site {
namespace {

using tarnvel::testing::Env;
using tarnvel::testing::Folder;
using ::testing::ElementsAre;
using ::testing::ThrowsMessage;

TEST(HierarchyNav, HoldsEveryCardOnceAndOnlyPagesThatExist) {
  const Folder hub;
  hub.write("tarnvel.yml", "");
  for (const char* page : {"index.md", "about.md", "flow.md", "back-end/_progress.md"}) {
    hub.write(std::string("cards/") + page, "");
  }
  hub.write_card("back-end/e/e-1.md", "key: E-1, type: epic, task: Epic");
  hub.write_card("back-end/e/e-2.md", "key: E-2, type: epic");
  hub.write_card("back-end/e/s/s-1.md", "key: S-1, type: story, task: '<b> \"x\"'");
  hub.write_card("back-end/e/s/t-1.md", "key: T-1, task: One");
  // Repeats the key T-1 in another folder. Both cards must show, so a card is told apart by its
  // file and not by its key.
  hub.write_card("back-end/loose-ends/t-2.md", "key: T-1, task: Twin");
  config::Config cfg = config::load_config(hub.path());
  // With this off, the existing flow.md has no entry in the expected navigation.
  cfg.flow_metrics = false;
  cfg.hierarchy = {{"epic", "Epic"}, {"story", "Story"}};
  cfg.hierarchy_types = {"epic", "story"};
  // S-1 lies in folder s below e, so its escaped title heads a group inside that of E-1. E-2
  // shares folder e with E-1 and gets an entry at the end of Back End; without a task its label is
  // the key alone.
  EXPECT_EQ(json_pretty(hierarchy_nav(cfg)), json_pretty(yaml_load(R"(
- Progress: index.md
- How the cards work: about.md
- Back End:
  - Tracker: back-end/_progress.md
  - Epic:
    - E-1 · Epic: back-end/e/e-1.md
    - "&lt;b&gt; &quot;x&quot;":
      - S-1 · &lt;b&gt; &quot;x&quot;: back-end/e/s/s-1.md
      - T-1 · One: back-end/e/s/t-1.md
  - Loose Ends:
    - T-1 · Twin: back-end/loose-ends/t-2.md
  - E-2: back-end/e/e-2.md
)")));
}

TEST(SiteCommand, TellsMkDocsWhereWeAre) {
  const Folder hub;
  hub.write("tarnvel.yml", "dashboards: {port: 8123}");
  hub.write("mkdocs.yml", "");
  // Stands for a person's agreement, so the hub's own mkdocs.yml is the file expected after -f.
  const Env agreed(site_programs::AGREED_ENV, "1");
  const std::string mkdocs = tarnvel::testing::write_program(hub / "bin/mkdocs", "#!/bin/sh\n").string();
  // PYTHONPATH already has a value, which must follow our folder and not be lost.
  const Env path("PATH", tarnvel::testing::path_with(hub / "bin")), python("PYTHONPATH", "mine");
  const SiteCommand command = site_command(hub.path(), "serve", {"http://board", "", true});
  EXPECT_THAT(command.argv, ElementsAre(mkdocs, "serve", "-f", (resolve(hub.path()) / "mkdocs.yml").string(),
                                        "-a", "127.0.0.1:8123"));
  const Environment& variables = command.options.env.value();
  EXPECT_EQ(variables.at("PYTHONPATH"), (data_folder() / "python").string() + PATH_SEPARATOR + "mine");
  EXPECT_EQ(variables.at(BOARD_URL_ENV), "http://board");
  EXPECT_EQ(variables.at(SKIN_ENV), "shell");

  // The same arguments would give shell, as above; a skin already in the environment wins.
  const Env skin(SKIN_ENV, "none");
  EXPECT_EQ(site_command(hub.path(), "build", {"", "", true}).options.env->at(SKIN_ENV), "none");
}

TEST(SiteCommand, SaysWhatIsMissing) {
  const Folder hub;
  hub.write("tarnvel.yml", "");
  // Hides a MkDocs that the machine may have, so the second message can be reached.
  const Env path("PATH", hub.path().string());
  const auto build = [&] { build_site(hub.path()); };
  EXPECT_THAT(build, ThrowsMessage<RuntimeError>("this hub has no mkdocs.yml"));
  hub.write("mkdocs.yml", "");
  EXPECT_THAT(build,
              ThrowsMessage<RuntimeError>(
                  "MkDocs is not installed — install mkdocs and mkdocs-material, then run this again"));
}

TEST(RequireOwnSite, KeepsAProjectsOwnFolder) {
  const Folder hub;
  EXPECT_NO_THROW(require_own_site(hub / "site")) << "there is none yet";
  hub.write("site/.git", "");
  EXPECT_NO_THROW(require_own_site(hub / "site"));
  hub.write("site/index.html", "Ours for years");
  EXPECT_THAT([&] { require_own_site(hub / "site"); },
              ThrowsMessage<RuntimeError>(::testing::HasSubstr((hub / "site").string())));
  // The foreign index.html is still there; installing the assets is what makes the folder count as
  // ours.
  install_assets(hub / "site");
  EXPECT_NO_THROW(require_own_site(hub / "site"));
}

TEST(InstallAssets, KeepsThemCurrentAndOutOfGit) {
  const Folder docs;
  docs.write("index.md", "");
  tarnvel::testing::make_repository(docs.path());
  EXPECT_THAT(install_assets(docs.path()), ElementsAre("assets/daily-efficiency.js", "assets/review.js"));
  EXPECT_EQ(tarnvel::testing::git(docs.path(), {"status", "--porcelain"}), "");

  const auto old = fs::last_write_time(docs / "assets/chart.min.js") - std::chrono::hours(1);
  fs::last_write_time(docs / "assets/chart.min.js", old);
  // Read back rather than taken from old, since a file system may round the time.
  const auto stamped = fs::last_write_time(docs / "assets/chart.min.js");
  docs.write("assets/review.js", "// of an earlier release");
  install_assets(docs.path());
  EXPECT_EQ(fs::last_write_time(docs / "assets/chart.min.js"), stamped);
  EXPECT_EQ(docs.read("assets/review.js"), read_bytes(data_folder() / "site/review.js"));
}

}  // namespace
}  // namespace tarnvel::site
