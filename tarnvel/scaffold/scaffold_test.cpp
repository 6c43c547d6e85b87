/*
 * Checks the way from wizard answers to a hub on disk, and the search for repositories that can
 * feed those answers. The first tests compare the YAML made from the answers, as text and as
 * loaded configuration. The `CreateHub` tests then run the whole creation in temporary folders and
 * look at the files, at what Git would offer to commit and at what a refused or interrupted run
 * leaves. Several prepare `SHOPProject` beforehand, because creation also has to cope with a
 * folder that is already in use.
 */
#include "tarnvel/scaffold.h"

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::scaffold {
namespace {

using tarnvel::testing::Env;
using tarnvel::testing::Folder;
using tarnvel::testing::git;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

// The least that a hub needs, as both id and name are required. Without a `hub_name`, the id
// `shop` leads to the folder `SHOPProject`, which later tests spell out.
WizardAnswers answers(const std::string& name = "Acme Shop") {
  WizardAnswers a;
  a.id = "shop";
  a.name = name;
  return a;
}

TEST(RenderConfigYaml, WritesLittleForFewAnswers) {
  // The whole text is compared, comments and spacing included, so a change to the template or to a
  // default needs the same change here. Only the date is computed.
  EXPECT_EQ(render_config_yaml(answers()),
            "# tarnvel.yml — created by the Tarnvel wizard on " + date_text(today()) + R"(.
tarnvel: 1

project:
  id: shop
  name: Acme Shop
  profile: software

cards:
  dir: cards

workspace:
  code_repos: []   # grounding gate — the tech lead lists the source repos here

sections:
  []   # defined after agent discovery (L1)

schedule:
  team_devs: 1          # set in Settings later
  hours_per_dev_day: 8  # set in Settings later
  tshirt_hours: { S: 2.5, M: 6.0, L: 12.0 }
  default_hours: 4.0
  estimate_bounds: { min: 0.5, max: 24.0 }
  pace_window_workdays: 10
  holidays: []

lifecycle:
  synonyms:
    done: [done, closed, complete, completed]
    totest: ["to test", totest, testing, "ready for test", "in review"]
    revise: [revise, revision, rejected, rework]
    inprog: ["in progress", in-progress, doing, wip]
  default_progress: { todo: 0, inprog: 50, totest: 90, revise: 60, done: 100 }

dashboards:
  global_title: Acme Shop Build Progress
  dom_prefix: shop
  gen_note_tool: the Tarnvel engine
  generator_label: tarnvel
  flow_metrics: true
  port: 8011
)");
}

TEST(RenderConfigYaml, GivesWhatAnEmptyFileGives) {
  const Folder hub;
  hub.write("tarnvel.yml", render_config_yaml(answers()));
  // `cfg` comes from the rendered file, `plain` from the id and name alone. Comparing them ties
  // the defaults written into the file to the built-in ones: changing a synonym in just one place
  // fails here.
  const config::Config cfg = config::load_config(hub.path()), plain(hub.path(), "shop", "Acme Shop");
  EXPECT_THAT(cfg.warnings, IsEmpty());
  EXPECT_EQ(cfg.status_table, plain.status_table);
  EXPECT_EQ(cfg.status_lookup, plain.status_lookup);
  EXPECT_THAT(cfg.statuses, IsEmpty());
  EXPECT_EQ(cfg.gen_note, plain.gen_note);
  EXPECT_EQ(cfg.global_title, plain.global_title);
}

TEST(RenderConfigYaml, WritesEveryAnswer) {
  WizardAnswers a = answers();
  // Comes out as `SHP`: trimmed and in upper case.
  a.code = " shp ";
  a.language = "pt-BR";
  a.description = "Sells: things\nand more";
  a.pack_pin = "software@1";
  // The text `"12"` must keep its quotes, or YAML would read a number. The empty note is still
  // written, as `""`.
  a.business = {{"vat", "12"}, {"markets", List{"de", "no"}}, {"note", ""}};
  // Seen from the hub `/w/hub`, `/w/API` becomes `../API`, and its missing name is taken from the
  // folder as `api`. The comma in the second path forces quotes, since it would otherwise end the
  // value inside `{ }`.
  a.repos = {{"", "/w/API"}, {"web", "/w/hub/web, old"}};
  a.remote_repos = {"https://host/x.git"};
  a.knowledge = {{"/w/hub/docs/specs", "specs", "**/*.md", ""}, {"/w/prd.pdf", "other", "", "read: first"}};
  a.environments = {{"test", "https://test", ""}};
  // An empty title is derived from the name, so `data_layer` gives `Data_Layer`. A title with a
  // colon is quoted.
  a.sections = {{"data_layer", "", {}}, {"ops", "Ops: on call", {"on", "duty"}}};
  a.deadline = "2025-12-01";
  // Two members give `team_devs: 2`. The integer 6 and the decimal 7.0 each keep their form in the
  // output.
  a.team = {{"Ana", 6}, {"Ben", 7.0}};
  a.flow_metrics = false;
  a.port = 9000;
  const std::string text = render_config_yaml(a, "/w/hub");
  // Starts at `code`, since the lines before it are covered by the test with few answers. With a
  // pinned pack the `lifecycle` block has to give way to a comment, because a block in the hub
  // would override the statuses of the pack.
  EXPECT_EQ(text.substr(text.find("  code: ")), R"(  code: SHP
  language: pt-BR
  description: "Sells: things\nand more"

pack: software@1   # template pack, pinned (spec §6) — statuses/card types come from it

business:   # captured at hub creation from the pack intake questionnaire
            # — master data your agent reads first
  vat: "12"
  markets: ["de", "no"]
  note: ""

cards:
  dir: cards

workspace:
  code_repos:
  # Paths are relative to this hub — keep them that way so the committed
  # value stays correct on every clone (an absolute path is machine-local).
    - { id: api, path: ../API }
    - { id: web, path: "web, old" }
  remote_repos:   # online Git URLs, stored for later analysis (realignment D4 — the agent clones later)
    - { url: "https://host/x.git" }

knowledge:   # existing material discovery reads FIRST (fewer interview questions)
             # a path may be a FILE or a DIRECTORY (dirs are enumerated by
             # `tarnvel knowledge`; default pattern "*.md", "**/" recurses)
             # Paths are relative to this hub — keep them that way so the
             # committed value stays correct on every clone.
  - { path: docs/specs, kind: specs, pattern: "**/*.md" }
  - { path: ../prd.pdf, kind: other, note: "read: first" }

environments:   # NON-SECRET env info (secrets -> tarnvel.secrets.env, gitignored)
  - { name: test, url: "https://test" }

sections:
  - name: data_layer
    title: Data_Layer
    aliases: []
  - name: ops
    title: "Ops: on call"
    aliases: [on, duty]

schedule:
  deadline: 2025-12-01
  team_devs: 2
  hours_per_dev_day: 6
  team:   # informational (engine capacity = team_devs × hours_per_dev_day)
    - { name: Ana, hours_per_day: 6 }
    - { name: Ben, hours_per_day: 7.0 }
  tshirt_hours: { S: 2.5, M: 6.0, L: 12.0 }
  default_hours: 4.0
  estimate_bounds: { min: 0.5, max: 24.0 }
  pace_window_workdays: 10
  holidays: []

# lifecycle: (omitted) — statuses come from the pinned pack; a hub
# lifecycle: block here would override it (spec §5.3)

dashboards:
  global_title: Acme Shop Build Progress
  dom_prefix: shop
  gen_note_tool: the Tarnvel engine
  generator_label: tarnvel
  flow_metrics: false
  port: 9000
)");
}

TEST(RenderConfigYaml, LeavesOutWhatSaysNothing) {
  WizardAnswers a = answers();
  // The baseline: none of the incomplete answers set below may change a byte of it. An empty
  // profile falls back to `software`, and an entry without its path, name or URL is dropped along
  // with its heading.
  const std::string few = render_config_yaml(a);
  a.profile = "";
  a.knowledge = {{"", "specs", "", "x"}};
  a.environments = {{"", "https://test", ""}};
  a.remote_repos = {" ", ""};
  EXPECT_EQ(render_config_yaml(a), few);

  const Folder base;
  // Blanks one required field at a time, so each must be refused by itself while the other is
  // filled in.
  for (std::string WizardAnswers::*needed : {&WizardAnswers::id, &WizardAnswers::name}) {
    WizardAnswers lacking = answers();
    lacking.*needed = "";
    EXPECT_THROW(create_hub(base.path(), lacking), LookupError);
  }
  a.repos = {{"api", ""}};  // not the folder that we were started in
  EXPECT_THROW(render_config_yaml(a, base.path()), LookupError);
  // Covers the refused `create_hub` calls above as well: required answers are checked before any
  // folder is made.
  EXPECT_TRUE(fs::is_empty(base.path()));
}

TEST(CreateHub, WritesWhatWasAskedFor) {
  const Folder base;
  base.write("prd.md", "# PRD\n");
  WizardAnswers a = answers();
  a.sections = {{"backend", "", {}}, {"frontend", "", {}}};
  a.requirements_text = "\n Sell things. \n";
  a.secrets_text = "TOKEN=1\n";
  // Only the first path exists, which is why `ingested` is 1 below; the missing one does not stop
  // the creation.
  a.knowledge = {{(base / "prd.md").string(), "other", "", ""}, {"/gone", "other", "", ""}};
  a.git_init = true;
  const NewHub made = create_hub(base.path(), a);

  EXPECT_EQ(made.hub, (base / "SHOPProject").string());
  // Compared as paths, so the kind of separator does not matter, but the order does.
  EXPECT_THAT(std::vector<fs::path>(made.created.begin(), made.created.end()),
              ElementsAre("tarnvel.yml", "cards/about.md", "cards/roadmap.md", "cards/backend/_progress.md",
                          "cards/frontend/_progress.md", "docs/README.md", "docs/requirements-inbox.md",
                          "tarnvel.secrets.env", "tools/tarnvel_hook.py", "mkdocs.yml", ".gitignore"));
  EXPECT_EQ(made.ingested, 1);
  EXPECT_EQ(made.git_init, "initialized");
  EXPECT_EQ(made.skills_error, "");
  EXPECT_THAT(made.skills, Not(IsEmpty()));
  EXPECT_EQ(made.guid, registry::guid_of(made.hub));
  // The text is trimmed and ends in exactly one line break.
  EXPECT_THAT(base.read("SHOPProject/docs/requirements-inbox.md"),
              ::testing::EndsWith("keeps it for traceability.\n\nSell things.\n"));
  const fs::path secrets = base / "SHOPProject/tarnvel.secrets.env";
  EXPECT_THAT(read_text(secrets), HasSubstr("`environments:` instead.\nTOKEN=1\n"));
  // Without `--untracked-files=all` Git would name a new folder only once and could hide a file
  // inside it.
  EXPECT_THAT(git(made.hub, {"status", "--porcelain", "--untracked-files=all"}), Not(HasSubstr("secrets")));
  SKIP_WITHOUT_MODES();
  // Equality, not a mask: a single bit for the group or others would fail.
  EXPECT_EQ(fs::status(secrets).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(CreateHub, WorksWithAwkwardNames) {
  const Folder base;
  // Each name is a trap for some reader: `no` can be a boolean in YAML, a colon starts a value, `-
  // x` looks like a list item and `!x` like a tag. `{name}` is also a place in the templates and
  // must not be filled a second time, and U+0085 can count as a line break.
  for (const std::string name :
       {"Ops: on call", "no", "Straße", "O'Brien", "- x", "!x", "{name}", "a\u0085b"}) {
    WizardAnswers a = answers(name);
    a.id = "no";
    a.hub_name = name;
    a.sections = {{"no", name, {"off"}}};
    const NewHub made = create_hub(base.path(), a);
    EXPECT_EQ(made.skills_error, "") << name;
    const config::Config cfg = config::load_config(made.hub);
    EXPECT_EQ(cfg.project_id, "no");
    // The project name is expected with its white space collapsed, while the section title must
    // come back exactly as given.
    EXPECT_EQ(cfg.project_name, collapse(name));
    EXPECT_EQ(cfg.section_titles.at("no"), name);
    EXPECT_EQ(cfg.section_aliases.at("off"), "no");
    EXPECT_EQ(yaml_load(read_text(fs::path(made.hub) / "mkdocs.yml")).get("site_name").text(),
              name + " — Implementation Cards");
  }
}

TEST(CreateHub, ListsTheCodeThatLiesInItsFolder) {
  // `.` means that the hub's own folder is listed as a code repository. One source file is enough,
  // whatever the case of its ending. Documents, the hub's own folders and `.venv` do not count,
  // nor does code in a subfolder with its own `.git`; `run.sh` beside such a subfolder does.
  const struct {
    std::vector<std::string> files;
    std::string listed;  // the paths
  } CASES[] = {
      {{}, ""},
      {{"src/app.py"}, "."},
      {{"db/1.SQL"}, "."},
      {{"desktop.ini", "Offer.DOC", "notes/Minutes 3.11.2026", "notes/To Mr. Hall", "LICENSE", "old.zip"},
       ""},
      {{".venv/a.py", "docs/conf.py", "cards/a.js", "site/a.js", "tools/tarnvel_hook.py"}, ""},
      {{"web/.git/HEAD", "web/app.js"}, ""},
      {{"web/.git/HEAD", "web/app.js", "run.sh"}, "."},
  };
  for (const auto& c : CASES) {
    const Folder base;
    for (const std::string& file : c.files) base.write("SHOPProject/" + file, "a\n");
    std::string listed;
    for (const config::CodeRepo& repo :
         config::load_config(create_hub(base.path(), answers()).hub).code_repos) {
      // Joined without a separator, so an unwanted second entry shows too: `.` twice would give
      // `..`.
      listed += relative_path(repo.path, base / "SHOPProject");
    }
    EXPECT_EQ(listed, c.listed) << join(c.files, " ");
  }

  const Folder base;
  base.write("SHOPProject/app/main.c", "a\n");
  WizardAnswers a = answers();
  a.repos = {{"app", (base / "SHOPProject/app").string()}};
  // The code in `app` would also make the hub's folder count, but an answer that already names it
  // must not lead to a second entry.
  EXPECT_EQ(config::load_config(create_hub(base.path(), a).hub).code_repos.size(), 1U)
      << "it is in the answers";
}

TEST(CreateHub, LeavesNothingBehindWhenRefused) {
  const Folder base;
  WizardAnswers a = answers();
  // The valid section stands first on purpose: all names have to be checked before the first file
  // is written. The second would lead out of the cards folder.
  a.sections = {{"ok", "", {}}, {"../../x", "", {}}};
  EXPECT_THROW(create_hub(base.path(), a), ValueError);
  a = answers();
  a.pack = "nothing-like-it@1";
  EXPECT_THROW(create_hub(base.path(), a), packs::PackError);
  EXPECT_TRUE(fs::is_empty(base.path()));

  base.write("SHOPProject/tarnvel.yml", "mine");
  // Caught by hand because the message matters too: it must name the file that is in the way.
  try {
    create_hub(base.path(), answers());
    ADD_FAILURE();
  } catch (const FileExists& error) {
    EXPECT_EQ(error.message(), (base / "SHOPProject/tarnvel.yml").string() + " already exists");
  }
  EXPECT_EQ(base.read("SHOPProject/tarnvel.yml"), "mine");
}

TEST(CreateHub, TakesSectionsAndPagesFromThePack) {
  const Folder base;
  WizardAnswers a = answers();
  a.pack = "checklist";
  EXPECT_THROW(create_hub(base.path(), a), StatusError) << "the pack asks for business facts";
  a.business = {{"legal_name", "Acme"}, {"country", "France"}, {"period", "2025"}};
  a.flow_metrics = false;
  // Not expected in the result: the sections of the pack take precedence over those in the
  // answers.
  a.sections = {{"mine", "", {}}};
  const NewHub made = create_hub(base.path(), a);
  EXPECT_EQ(made.pack, "checklist@1");
  EXPECT_EQ(made.skills_error, "");
  EXPECT_THAT(config::load_config(made.hub).section_order,
              ElementsAre("preparation", "execution", "closing"));
  // Roadmap directly after Progress shows that the places for the efficiency and flow pages were
  // both filled with nothing.
  EXPECT_THAT(base.read("SHOPProject/mkdocs.yml"),
              HasSubstr("nav:\n  - Progress: index.md\n  - Roadmap: roadmap.md\n"));
  EXPECT_THAT(base.read("SHOPProject/cards/about.md"),
              HasSubstr("**To Do → In Progress → To Review → Done** (+ **Revise** when"));
}

TEST(CreateHub, KeepsFilesThatWereInTheWay) {
  const Folder base;
  base.write("SHOPProject/docs/README.md", "mine");
  base.write("SHOPProject/docs/other.md", "too");
  // Takes the usual name of the backup folder, so the replaced files must go to `replaced-2` and
  // not mix with older ones.
  base.write("SHOPProject/replaced/x", "");
  // The byte order mark must not survive in the middle of the merged file, where it would become
  // part of the pattern `.env`.
  base.write("SHOPProject/.gitignore", "\uFEFF.env\n");
  SKIP_WITHOUT_LINKS();
  // The target does not exist, so writing through the link would create `profile` beside the hub.
  fs::create_symlink("../profile", base / "SHOPProject/mkdocs.yml");
  const NewHub made = create_hub(base.path(), answers());
  EXPECT_EQ(made.replaced, (base / "SHOPProject/replaced-2").string());
  EXPECT_EQ(base.read("SHOPProject/replaced-2/docs/README.md"), "mine");
  EXPECT_THAT(base.read("SHOPProject/docs/README.md"), StartsWith("# Acme Shop — project bible\n"));
  EXPECT_EQ(base.read("SHOPProject/docs/other.md"), "too");
  EXPECT_FALSE(fs::exists(base / "profile")) << "a link led out of the hub";
  const std::string ignored = base.read("SHOPProject/.gitignore");
  EXPECT_THAT(ignored, ::testing::EndsWith("\n*.code-workspace\n\n.env\n"));

  // Without `tarnvel.yml` creation is allowed again. The other files are the hub's own, so nothing
  // is set aside, and `.gitignore` must not grow by a second copy of its lines.
  fs::remove(base / "SHOPProject/tarnvel.yml");
  EXPECT_EQ(create_hub(base.path(), answers()).replaced, "");
  EXPECT_EQ(base.read("SHOPProject/.gitignore"), ignored);
}

TEST(CreateHub, WritesThroughNoLinkOutOfTheRepositoryOrIntoGitsFolder) {
  SKIP_WITHOUT_LINKS();
  // Creation puts its hook script into `tools`, here a link. Both targets are forbidden: one lies
  // outside the repository, the other inside it but in Git's folder, where hooks are run from.
  for (const char* target : {"elsewhere", "SHOPProject/.git/hooks"}) {
    const Folder base;
    make_folders(base / "SHOPProject/.git");
    make_folders(base / target);
    fs::create_directory_symlink(base / target, base / "SHOPProject/tools");
    EXPECT_THROW(create_hub(base.path(), answers()), ValueError) << target;
    EXPECT_THAT(list_names(base / target), IsEmpty());
  }
}

TEST(CreateHub, TellsWhatCouldNotBeSetUp) {
  const Folder base;
  WizardAnswers a = answers();
  a.git_init = true;
  {
    // The block keeps the useless `PATH` to this one creation; the `git` call after it needs the
    // real one. A failed `git init` is reported in the result, and the hub is made all the same.
    const Env no_programs("PATH", "/nowhere");
    const NewHub made = create_hub(base.path(), a);
    EXPECT_THAT(made.git_init, StartsWith("failed: OsError: "));
    EXPECT_THAT(made.git_init, HasSubstr(" (run `git init` in " + made.hub + " manually)"));
  }
  git(base.path(), {"init"});
  a.hub_name = "inside";
  // The base folder is a repository by now, so a hub inside it gets none of its own, and that is
  // no failure.
  EXPECT_EQ(create_hub(base.path(), a).git_init, "");
}

TEST(CreateHub, MakesASiteThatMkDocsBuilds) {
  const Folder base;
  // The engine's own hooks need the program.
  base.write("python/tarnvel/__init__.py", "");
  // A small module under the engine's name. It checks that it is handed the hub's folder, and its
  // second function adds ` and hooks` to the page text, so finding those words in the built page
  // proves that the hooks ran.
  base.write("python/tarnvel/site_hooks.py",
             "def make_hooks(hub):\n"
             "    assert (hub / 'tarnvel.yml').is_file()\n"
             "    return lambda config, **_: None, lambda markdown, **_: markdown + ' and hooks'\n");
  // The name has characters that are special in YAML and in HTML, and it passes through both.
  const NewHub made = create_hub(base.path(), answers("O'Brien: <shop> & more"));
  Environment env = environment();
  env["PYTHONPATH"] = (base / "python").string();
  env["PYTHONDONTWRITEBYTECODE"] = "1";
  const RunResult built = run({"mkdocs", "build", "-q", "-f", "mkdocs.yml"}, {.cwd = made.hub, .env = env});
  ASSERT_TRUE(built.ok()) << built.error << built.err;
  const std::string page = base.read("SHOPProject/site/about/index.html");
  EXPECT_THAT(page, HasSubstr(" and hooks"));
  EXPECT_THAT(page, HasSubstr("Implementation Cards</title>"));
}

TEST(DetectRepos, ListsWorkingCopies) {
  const Folder base;
  git(base.path(), {"init", "-b", "main"});
  base.write("api/x", "");
  tarnvel::testing::make_repository(base / "api");
  git(base / "api", {"checkout", "-b", "next"});
  git(base / "api", {"remote", "add", "origin", "https://host/api.git"});
  // A `.git` file that points nowhere still makes a working copy. Its origin and branch stay
  // empty, and the other rows are not affected.
  base.write("linked/.git", "gitdir: /gone");
  // Must not be listed: `plain` has no `.git` itself, and the search goes only one level down.
  base.write("plain/deep/.git/config", "");

  const std::vector<RepoRow> rows = detect_repos(base.path());
  ASSERT_EQ(rows.size(), 3U);
  EXPECT_EQ(rows[0].name, base.path().filename().string() + " (this folder)");
  EXPECT_EQ(rows[1].path, (base / "api").string());
  EXPECT_EQ(rows[1].origin + " " + rows[1].default_branch, "https://host/api.git next");
  EXPECT_EQ(rows[2].name + rows[2].origin + rows[2].default_branch, "linked");
  EXPECT_THAT(detect_repos(base / "api/x"), IsEmpty());
}

TEST(CreateHub, StoppedHalfWayOffersGitNoCredentialsAndHidesNoCards) {
  const Folder base;
  // Makes creation fail midway: the secrets file is written before `tools` is needed as a folder.
  base.write("SHOPProject/tools", "a file where a folder is needed");
  git(base.path(), {"init", "-q"});
  WizardAnswers a = answers();
  a.secrets_text = "TOKEN=1";
  // Named like the folder of the built site, so an ignore rule for `site` that is not tied to the
  // hub's root would hide these cards.
  a.sections = {{"site", "", {}}};
  EXPECT_THROW(create_hub(base.path(), a), OsError);
  ASSERT_TRUE(fs::exists(base / "SHOPProject/tarnvel.secrets.env"));
  base.write("SHOPProject/site/index.html", "");
  const std::string offered = git(base.path(), {"status", "--porcelain", "--untracked-files=all"});
  // The ignore rules must already be in force when the secrets file is written; adding them as the
  // last step would leave it on offer here.
  EXPECT_THAT(offered, Not(HasSubstr("secrets")));
  EXPECT_THAT(offered, Not(HasSubstr("index.html")));
  EXPECT_THAT(offered, HasSubstr("cards/site/_progress.md"));
}

}  // namespace
}  // namespace tarnvel::scaffold
