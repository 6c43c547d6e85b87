/*
 * Checks what the workspace handler writes and reports when no IDE can be started.
 */
#include "tarnvel/web/api/web_workspace.h"

#include <gmock/gmock.h>

#include "tests/support/folder.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_workspace {
namespace {

using server::Reply;
using ::testing::HasSubstr;
using testing::shown;
using Api = testing::Handlers<WorkspaceAPI, testing::EchoedJobs>;

TEST(WorkspaceHandler, writes_the_project_and_tells_why_it_stays_closed) {
  // The empty list leaves no IDE to launch, whatever is installed on the machine that runs the
  // test.
  const testing::Env no_ides("TARNVEL_IDES", "[]");
  const testing::Folder hub;
  hub.write("tarnvel.yml", "project: {id: shop}\nworkspace: {code_repos: [{id: app, path: gone}]}\n");
  const auto post = [&](const Map& req) {
    return Api::call(&WorkspaceAPI::_workspace_post, hub.path(), req);
  };

  // A null `open` is present but not true, so no launch is tried and the note stays empty. The
  // repository at "gone" does not exist and is reported as missing.
  const Value quiet = post({{"open", nullptr}}).payload;
  EXPECT_EQ(quiet.get("path"), (hub / "shop.code-workspace").string());
  EXPECT_EQ(quiet.get("written"), true);
  EXPECT_EQ(quiet.get("missing").list().at(0).get("id"), "app");
  EXPECT_EQ(quiet.get("note"), "");

  const Reply opened = post({{"ide", " Cursor "}});
  EXPECT_THAT(shown(opened), HasSubstr(R"("opened": false, "note": "Cursor is not on this machine)"));
  // The first post already wrote the same project, so this one changes nothing.
  EXPECT_EQ(opened.payload.get("written"), false);
  EXPECT_EQ(
      shown(post({{"ide", "ed"}})),
      R"(400 {"ok": false, "error": "no workspace generator for 'ed' — this engine offers: cursor, intellij, )"
      R"(pycharm, rider, vscode, windsurf", "field": "ide"})");
}

}  // namespace
}  // namespace tarnvel::web_workspace
