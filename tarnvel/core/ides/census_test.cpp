/*
 * Builds clones with real git and checks which of them the census lists, and under which id. The
 * fixture points the registry and the hubs folder into a folder of the test. The kept answer
 * outlives a test, so each one begins with a forced search.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tarnvel/core/ides.h"
#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::ides {
namespace {

using tarnvel::testing::Env;
using tarnvel::testing::Folder;
using tarnvel::testing::git;

class Census : public ::testing::Test {
 protected:
  std::string add_clone(const std::string& name, const std::string& origin) {
    folder.write(name + "/tarnvel.yml", "project: { id: shop }\n");
    git(folder / name, {"init", "-q"});
    git(folder / name, {"remote", "add", "origin", origin});
    return (folder / name).string();
  }

  // Must stay the first member: the two below read it when they are initialized.
  Folder folder;
  Env machine{"TARNVEL_REGISTRY_DIR", (folder / "machine").string()};
  Env hubs{"TARNVEL_HUBS_DIR", (folder / "hubs").string()};
};

TEST_F(Census, FindsTheClonesOfCloudHubs) {
  EXPECT_EQ(json_line(hubs_census(true)), "{}") << "no registry, no hubs folder";

  // The slashes at the end of the address must not hide its ".git".
  const std::string listed = add_clone("work/shop", "https://cloud.example/git/hub-1.git//");
  registry::register_hub(listed);
  fs::create_directories(folder / "hubs");
  SKIP_WITHOUT_LINKS();
  // A second way to the same clone; the next line adds a second clone of the same hub. The listed
  // folder wins over both.
  fs::create_directory_symlink(listed, folder / "hubs/again");
  add_clone("hubs/copy", "https://cloud.example/git/hub-1.git");
  const std::string second = add_clone("hubs/shop2", "ssh://cloud.example/git/ana/hub-2.git");
  // Has no "/git/" in its address, so it is no cloud hub.
  add_clone("hubs/elsewhere", "https://hosting.example/ana/hub-3.git");
  // Nothing stands before ".git", so there is no id.
  add_clone("hubs/nameless", "https://cloud.example/git/.git");
  add_clone("hubs/no-git", "https://cloud.example/git/hub-4");
  // Registered like the first one, yet left out as a runner's clone.
  registry::register_hub(add_clone("Runner-Hubs/a/b", "https://cloud.example/git/hub-5.git"));
  fs::remove(folder / "hubs/no-git/tarnvel.yml");
  folder.write("hubs/worktree/tarnvel.yml", "");
  // A `.git` that is a file marks a linked worktree.
  folder.write("hubs/worktree/.git", "gitdir: ../shop2/.git\n");

  const std::string expected = json_line(Map{{"hub-1", listed}, {"hub-2", second}});
  EXPECT_EQ(json_line(hubs_census(true)), expected);

  const std::string third = add_clone("hubs/shop3", "https://cloud.example/git/hub-6.git");
  // Added after the last search, so hub-6 shows only once a new one is forced.
  EXPECT_EQ(json_line(hubs_census()), expected) << "an answer holds for a while";
  EXPECT_EQ(hubs_census(true).get("hub-6").text(), third);
}

TEST_F(Census, TheHubsFolderMayStartAtHome) {
  const Env home("HOME", folder.path().string());
  const std::string clone = add_clone("tarnvel/hubs/shop", "https://cloud.example/git/hub-1.git");
  // The default folder and one spelled with "~" must lead to the same clone.
  for (const char* named : {"", "~/tarnvel/hubs"}) {
    const Env hubs_dir("TARNVEL_HUBS_DIR", named);
    EXPECT_EQ(hubs_census(true).get("hub-1").text(), clone) << named;
  }
}

}  // namespace
}  // namespace tarnvel::ides
