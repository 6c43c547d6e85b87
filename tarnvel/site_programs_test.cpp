/*
 * Scaffolds a hub in a folder of its own, edits files in it, and checks how settings_file answers:
 * with a path when the hub runs nothing but ours or a person has agreed, and with NotAgreed
 * otherwise. To play the person, a test passes the digest of a caught NotAgreed to agree, after
 * which the same files must pass.
 */
#include "tarnvel/site_programs.h"

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/scaffold.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::site_programs {
namespace {

using tarnvel::testing::Env;
using ::testing::ElementsAre;

class SitePrograms : public ::testing::Test {
 protected:
  SitePrograms() {
    scaffold::WizardAnswers answers;
    answers.id = "move";
    answers.name = "Move & \"go\"";
    answers.hub_name = "hub";
    answers.git_init = false;
    scaffold::create_hub(base.path(), answers);
  }

  std::string settings() const { return base.read("hub/mkdocs.yml"); }

  /// What the hub would run unasked; empty when it is only us.
  std::vector<std::string> unseen() const {
    try {
      settings_file(hub);
      return {};
    } catch (const NotAgreed& error) {
      return error.files();
    }
  }

  // Must stay above hub: members are initialised in order of declaration, and hub is built from
  // base.
  const tarnvel::testing::Folder base;
  const fs::path hub = base / "hub";
};

TEST_F(SitePrograms, AHubOfOursStartsAtOnceAndLoadsNoFileOfItsOwn) {
  base.write("hub/mkdocs.yml",
             settings() + "extra: {tarnvel_nav: hierarchy}\nrepo_url: https://a.example/b\n");
  const std::string hook = base.read("hub/tools/tarnvel_hook.py");
  // The hook is tried with LF and with CRLF line ends, as a checkout may convert them; neither
  // form may need a person.
  for (const std::string& text : {hook, replace_all(hook, "\n", "\r\n")}) {
    base.write("hub/tools/tarnvel_hook.py", text);
    const Value read = yaml_load(read_text(settings_file(hub)));
    EXPECT_EQ(read.get("site_name").text(), yaml_load(settings()).get("site_name").text());
    // The list holds just the hook from the data folder, so the hub's own copy is not loaded.
    EXPECT_EQ(read.get("hooks"), Value(List{path_text(resolve(data_folder() / "python/tarnvel/hook.py"))}));
  }
}

TEST_F(SitePrograms, WhatAHubBringsWaitsForAPerson) {
  const std::string made = settings();
  for (const char* line : {
           "hooks: [tools/other.py]",
           "hooks: [tools/tarnvel_hook.py, tools/other.py]",
           "hooks: []",
           "plugins: [search, macros]",
           "plugins: {gen-files: {scripts: [tools/other.py]}}",
           "theme: {name: material, custom_dir: overrides}",
           "theme: {name: mkdocs, analytics: {gtag: \"');a();('\"}}",
           "extra_templates: [a.html]",
           "extra_javascript: [a.js]",
           "markdown_extensions: [tools.other]",
           "markdown_extensions: [pymdownx.snippets: {base_path: /}]",
           "extra: {x: !!python/object/apply:os.system [id]}",
           "INHERIT: other.yml",
           "docs_dir: ..",
           "site_dir: docs",
           "copyright: <script src=a.js></script>",
           "repo_url: ' JavaScript:a()'",
           "nav: [{'&lt;img&gt;': index.md}]",
           "- no: mapping",
       }) {
    // Each round starts from the made settings again, so the one added line has to cause the
    // refusal.
    base.write("hub/mkdocs.yml", made + line + "\n");
    EXPECT_FALSE(unseen().empty()) << line;
  }
  base.write("hub/mkdocs.yml", made);
  EXPECT_TRUE(unseen().empty());
  // The settings are as made here; one line added to the hook is enough.
  base.write("hub/tools/tarnvel_hook.py", base.read("hub/tools/tarnvel_hook.py") + "import other\n");
  EXPECT_FALSE(unseen().empty());
}

TEST_F(SitePrograms, APersonAgreesOnceForExactlyTheseFiles) {
  base.write("hub/tools/helper.py", "a");
  base.write("hub/overrides/main.html", "a");
  base.write("hub/tools/helpers/a.py", "a");
  base.write("hub/more/other.py", "a");
  base.write("hub/more.yml", "hooks: [more/other.py]\n");
  base.write("hub/mkdocs.yml",
             settings() +
                 "theme: {name: material, custom_dir: overrides}\nx: !!python/name:a.b\nINHERIT: more.yml\n");
  // Sorted by path. The helpers are listed though no setting names them, and more/other.py is
  // found through the inherited more.yml.
  const auto files = ElementsAre("mkdocs.yml", "more.yml", "more/other.py", "overrides/main.html",
                                 "tools/helper.py", "tools/helpers/a.py", "tools/tarnvel_hook.py");
  for (const char* file :
       {"hub/tools/helper.py", "hub/tools/helpers/a.py", "hub/more/other.py", "hub/overrides/main.html"}) {
    base.write(file, "b");
    try {
      settings_file(hub);
      ADD_FAILURE() << "ran a changed " << file;
    } catch (const NotAgreed& error) {
      EXPECT_THAT(error.files(), files);
      agree(error.digest());
    }
    // A card is no program, so changing one after the agreement must not ask again.
    base.write("hub/cards/roadmap.md", file);
    EXPECT_EQ(settings_file(hub), resolve(hub) / "mkdocs.yml");
  }
  // Nobody agrees to this content; the environment variable alone lets it through.
  base.write("hub/tools/helper.py", "c");
  const Env build_server(AGREED_ENV, "1");
  EXPECT_EQ(settings_file(hub), resolve(hub) / "mkdocs.yml");
}

TEST_F(SitePrograms, NothingIsEmptiedThroughALinkOutOfTheHub) {
  SKIP_WITHOUT_LINKS();
  // The link leads to the hub's parent, so emptying site through it would reach the hub itself.
  fs::create_directory_symlink(base.path(), hub / "site");
  EXPECT_THROW(settings_file(hub), ValueError);
}

}  // namespace
}  // namespace tarnvel::site_programs
