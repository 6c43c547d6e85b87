/*
 * Checks the plugin, its mirror and the messages for a machine without a project or a runner, all
 * against real temporary folders. The plugin tests build the generated files, spoil one and see
 * which are reported and rewritten; the mirror test then copies such a plugin into a target full
 * of leftovers. The last two tests point TARNVEL_REGISTRY_DIR at a folder of their own, so what is
 * registered or paired on the real machine cannot change the outcome.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/about.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/playbooks.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::playbooks {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::SizeIs;
using ::testing::StartsWith;

TEST(Plugin, names_no_project) {
  EXPECT_THAT(
      plugin_skill("progress"),
      StartsWith("---\n"
                 "name: progress\n"
                 "description: >-\n"
                 "  Use when the user invokes /dovrask:progress [section], or asks \"where are we on the "
                 "project\",\n"
                 "  \"resume the project\", \"what's next\". Session-start briefing — run FIRST in every "
                 "session: the\n"
                 "  state + the single next card, then it hands off to /dovrask:implement-ai-card.\n"
                 "allowed-tools: "));
  // Claude Code runs a command in this form and puts its output in the skill. There is no
  // --project here, unlike in a project's stub, because one plugin serves every project.
  EXPECT_THAT(plugin_skill("progress"), HasSubstr("\n!`tarnvel playbook progress`\n"));
  EXPECT_THAT(plugin_skill("checkpoint"), HasSubstr("or is closing a\n  project session. End-of-session"));
  EXPECT_THAT(plugin_skill("review-card"), HasSubstr("\ncontext: fork\n"));
  for (const std::string& role : role_ids()) EXPECT_THAT(plugin_skill(role), Not(HasSubstr("zz")));
  EXPECT_THROW(plugin_skill("juggle"), LookupError);
}

TEST(Plugin, is_written_where_it_is_stale) {
  const testing::Folder root;
  // Twelve is one skill for each of the ten roles plus the two manifests. The message names the
  // first four files and shortens the rest to "…".
  EXPECT_EQ(
      plugin_check(root.path()),
      std::string("the plugin is stale — 12 generated file(s) differ from the builders (plugins/dovrask/"
                  ".claude-plugin/plugin.json, .claude-plugin/marketplace.json, plugins/dovrask/skills/"
                  "progress/SKILL.md, plugins/dovrask/skills/checkpoint/SKILL.md …): run `") +
          BUILD_PLUGIN_COMMAND + "`");
  EXPECT_THAT(write_plugin(root.path()), SizeIs(12));
  EXPECT_EQ(plugin_check(root.path()), "");
  // A checkout that turned the line ends into CRLF is not stale, so nothing is written.
  root.write("plugins/dovrask/skills/progress/SKILL.md", replace_all(plugin_skill("progress"), "\n", "\r\n"));
  EXPECT_THAT(write_plugin(root.path()), SizeIs(0));
  root.write(MARKETPLACE_FILE, "{}");
  EXPECT_THAT(plugin_check(root.path()), HasSubstr("1 generated file(s) differ from the builders (.claude-"
                                                   "plugin/marketplace.json): run"));
  EXPECT_THAT(write_plugin(root.path()), ElementsAre(std::string(MARKETPLACE_FILE)));

  const Value manifest = json_parse(root.read("plugins/dovrask/.claude-plugin/plugin.json"));
  EXPECT_EQ(manifest.get("version"), ENGINE_VERSION);
  const Value market = json_parse(root.read(MARKETPLACE_FILE));
  // The path is relative to the root of the repository; the mirror needs another one, see below.
  EXPECT_EQ(market.get("plugins").list().at(0).get("source"), "./plugins/dovrask");
}

TEST(Mirror, holds_what_git_tracks_and_nothing_else) {
  const testing::Folder root, target;
  // An empty folder that is no repository has nothing to mirror and must fail before the target is
  // touched.
  EXPECT_THROW(write_mirror(root.path(), target.path()), RuntimeError);
  write_plugin(root.path());
  root.write("plugins/dovrask/evals/case.md", "");
  root.write("plugins/dovrask/hooks/hooks.json", "{}");
  testing::make_repository(root.path());
  // Changed after the repository was made: this later content is what must arrive, with its
  // carriage return and its invalid byte intact.
  root.write("plugins/dovrask/hooks/hooks.json", "{\r\n}\xFF");
  root.write("plugins/dovrask/untracked.md", "");

  target.write(".git/config", "");
  // Differs from the source in the carriage return alone, which the mirror, unlike write_plugin,
  // counts as a change.
  target.write("hooks/hooks.json", "{\n}\xFF");
  target.write("skills/old/SKILL.md", "");
  target.write("evals/case.md", "");
  target.write("kept-elsewhere/x", "");
  fs::create_directories(target / "empty/deeper");
  const testing::Folder elsewhere;
  // The link must go without the folder behind it being emptied; "precious" is read back at the
  // end.
  elsewhere.write("precious", "x");
  SKIP_WITHOUT_LINKS();
  fs::create_directory_symlink(elsewhere.path(), target / "link");

  const MirrorChanges changes = write_mirror(root.path(), target.path());
  // Ten skills, the plugin manifest, hooks.json and the marketplace file make 13. The untracked
  // file is not among them, and the evals are left out though they were there when the repository
  // was made.
  EXPECT_THAT(changes.written, SizeIs(13));
  EXPECT_EQ(changes.written.back(), MARKETPLACE_FILE);
  EXPECT_THAT(changes.deleted,
              ElementsAre("evals/case.md", "kept-elsewhere/x", "link", "skills/old/SKILL.md"));
  EXPECT_EQ(target.read("hooks/hooks.json"), "{\r\n}\xFF");
  // In the mirror the plugin lies at the top, so its source is "." and not ./plugins/dovrask.
  EXPECT_EQ(target.read(MARKETPLACE_FILE), marketplace_manifest("."));
  EXPECT_FALSE(fs::exists(target / "empty"));
  EXPECT_TRUE(fs::exists(target / ".git/config"));
  EXPECT_EQ(elsewhere.read("precious"), "x");

  // A second run finds nothing to do, so the first one left the target exactly as the comparison
  // wants it.
  const MirrorChanges again = write_mirror(root.path(), target.path());
  EXPECT_THAT(again.written, SizeIs(0));
  EXPECT_THAT(again.deleted, SizeIs(0));
}

TEST(NoHub, shows_the_projects_of_this_machine) {
  const testing::Folder registry, shop, bakery, broken, gone;
  const testing::Env own_registry("TARNVEL_REGISTRY_DIR", registry.path().string());
  const std::string head =
                        "no Dovrask project here — some/where and its parents hold no tarnvel.yml.\n"
                        "projects on this machine:\n  ",
                    tail = std::string(
                               "open a project folder (cd into it, or start your agent from it), `dovrask "
                               "clone <hub-git-url>` for an existing one, or start the trial at ") +
                           TRIAL_URL + " — the runner download is the first step";
  EXPECT_EQ(no_hub_message("some/where"), head + "none yet\n" + tail);

  shop.write("tarnvel.yml", "project: {id: shop}\n");
  bakery.write("tarnvel.yml", "project: {id: bakery}\n");
  broken.write("tarnvel.yml", "\xFF");
  // Registered with shop first but listed with bakery first. The hub with unreadable YAML and the
  // one without a tarnvel.yml are passed over without an error.
  for (const auto* hub : {&shop, &bakery, &broken, &gone}) registry::register_hub(hub->path());
  EXPECT_EQ(no_hub_message("some/where"), head + "bakery  →  " + bakery.path().string() + "\n  shop  →  " +
                                              shop.path().string() + "\n" + tail);
}

TEST(Runner, is_paired_with_an_account_or_not) {
  const testing::Folder folder;
  const testing::Env own_folder("TARNVEL_REGISTRY_DIR", folder.path().string());
  EXPECT_FALSE(runner_paired());
  // Broken JSON counts as not paired, just like an empty list, and does not throw.
  for (const auto& [content, paired] :
       {std::pair("[]", false), {"{broken", false}, {"[{\"key\": \"a\"}]", true}}) {
    folder.write("pairings.json", content);
    EXPECT_EQ(runner_paired(), paired) << content;
  }
  EXPECT_THAT(NO_RUNNER_LINE, HasSubstr(std::string(" start the trial at ") + TRIAL_URL + " (the runner "));
}

}  // namespace
}  // namespace tarnvel::playbooks
