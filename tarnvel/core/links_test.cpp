/*
 * Sets up a repository with a hub in it, puts symbolic links into the hub's cards folder and
 * checks which files reached through them count as not shared. The fixture prepares the targets:
 * ignored and private files, a nested repository, and folders outside the repository. The tests
 * then add the links and load the configuration anew for each question.
 */
#include "tarnvel/core/links.h"

#include <gmock/gmock.h>

#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::links {
namespace {

using ::testing::UnorderedElementsAre;

class Links : public ::testing::Test {
 protected:
  void SetUp() override {
    SKIP_WITHOUT_LINKS();
    folder.write("home/notes.md", "");
    folder.write("listed/k-1.md", "");
    folder.write("listed/notes.txt", "");
    // The patterns count from `repo`, so `drafts` is ignored although the hub lists it as a
    // section.
    folder.write("repo/.gitignore", "/hub/drafts/\n*.key\n/clone/\n");
    folder.write("repo/hub/tarnvel.yml", "sections: [{name: listed}, {name: drafts}, {name: web}]\n");
    for (const char* name :
         {"docs/plan.md", "docs/server.key", "drafts/d.md", "tarnvel.secrets.env", "cards/web/k-2.md"})
      folder.write("repo/hub/" + std::string(name), "");
    testing::make_repository(folder / "repo");
    folder.write("repo/vendor/own.txt", "");
    testing::make_repository(folder / "repo/vendor");
  }
  // A relative target counts from the folder that holds the link: "../" from `cards`, "../../"
  // from `cards/web`.
  void link(const std::string& name, const fs::path& target) const {
    fs::create_symlink(target, hub / "cards" / name);
  }
  /// Names below the cards folder.
  std::vector<std::string> foreign(const std::vector<std::string>& names) const {
    std::vector<fs::path> files;
    for (const std::string& name : names) files.push_back(hub / "cards" / name);
    std::vector<std::string> found;
    for (const fs::path& file : foreign_files(config::load_config(hub), hub / "cards", files))
      found.push_back(shown_path(file, hub / "cards"));
    return found;
  }

  const testing::Folder folder;
  const fs::path hub = folder / "repo/hub";
};

TEST_F(Links, lead_the_sites_readers_only_to_what_the_team_shares) {
  link("team.txt", "../tarnvel.secrets.env");
  link("web/key.txt", "../../docs/server.key");
  link("web/plan.md", "../../docs/plan.md");
  link("git.txt", "../../.git/config");
  link("gone.txt", "gone");
  link("Notes", folder / "home");
  link("drafts", "../drafts");
  link("docs", "../docs");
  link("hub", "..");
  link("vendor", "../../vendor");
  link("listed", folder / "listed");
  // Of the linked section `listed`, outside the repository, the card k-1.md passes and notes.txt
  // does not.
  EXPECT_THAT(
      foreign({"team.txt", "web/key.txt", "web/plan.md", "web/k-2.md", "git.txt", "gone.txt",
               "Notes/notes.md", "drafts/d.md", "docs/plan.md", "docs/server.key", "hub/tarnvel.secrets.env",
               "hub/tarnvel.yml", "vendor/own.txt", "listed/k-1.md", "listed/notes.txt"}),
      UnorderedElementsAre("team.txt", "web/key.txt", "git.txt", "gone.txt", "Notes/notes.md", "drafts/d.md",
                           "docs/server.key", "hub/tarnvel.secrets.env", "vendor/own.txt",
                           "listed/notes.txt"));

  // Git refuses to look into it.
  folder.write("repo/.git/HEAD", "");
  // The emptied HEAD makes git fail, so plan.md, shared a moment ago, is now held back. k-2.md is
  // reached through no link and stays out of the answer.
  EXPECT_THAT(foreign({"web/plan.md", "web/k-2.md"}), UnorderedElementsAre("web/plan.md"));
}

TEST_F(Links, may_stand_for_the_cards_folder_where_the_team_shares_that) {
  const auto is_foreign_to = [&](const fs::path& target) {
    // Removes an earlier link but not what it leads to, and makes room: a link cannot be created
    // over an existing name.
    fs::remove_all(hub / "cards");
    fs::create_symlink(target, hub / "cards");
    return is_foreign(config::load_config(hub), hub / "cards");
  };
  EXPECT_FALSE(is_foreign(config::load_config(hub), hub / "cards"));
  EXPECT_FALSE(is_foreign_to("docs"));
  EXPECT_TRUE(is_foreign_to(".."));
  EXPECT_TRUE(is_foreign_to("drafts"));
  EXPECT_TRUE(is_foreign_to(folder / "home"));
}

}  // namespace
}  // namespace tarnvel::links
