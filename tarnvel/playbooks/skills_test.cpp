/*
 * Checks where skills lie, how their markers and names are read, and what the rendered texts say.
 * The Skills fixture gives each test a hub folder and a Config. Tests that call install_procedures
 * swap the data folder for one with a single small procedure, which makes whole texts comparable;
 * the others read the shipped procedures and look for telling phrases. Two tests write a pack of
 * their own to show that the wording follows the hub's statuses and card types.
 */
#include "tarnvel/playbooks/shared.h"

#include <gmock/gmock.h>

#include "tarnvel/base/shell_word.h"
#include "tarnvel/core/content.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"

namespace tarnvel::playbooks {
namespace {

using ::testing::AllOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

TEST(Places, are_at_the_top_of_the_repository) {
  const testing::Folder top;
  top.write("repo/.git", "gitdir: elsewhere");
  // From "5" the repository is the sixth folder looked at, the start included, and is still found;
  // from "6" it would be the seventh.
  const fs::path repo = resolve(top / "repo"), near = repo / "1/2/3/4/5", far = near / "6";
  fs::create_directories(far);
  EXPECT_EQ(skills_root(near), repo / ".claude/skills");
  EXPECT_EQ(agents_root(repo), repo / ".agents/skills");
  // Out of reach of the repository, the folder itself serves as the base.
  EXPECT_EQ(agents_md_path(far), far / "AGENTS.md");
  EXPECT_EQ(find_repo_root("/"), std::nullopt);

  // An agent's sandbox puts empty ones there while a command runs.
  fs::create_directory(near / ".git");
  // The empty .git lies nearer but does not win while a real repository is within reach.
  EXPECT_EQ(skills_root(near), repo / ".claude/skills");
  // From here the real one is too far up, so the folder with the empty .git is taken after all.
  EXPECT_EQ(agents_md_path(far), near / "AGENTS.md");
}

TEST(Markers, tell_project_version_and_shape) {
  // The first marker in a text wins, here the one for acme over the one for b. Missing parts give
  // version 1 and shape "full", and a version after the shape is not read. The project ends at the
  // first character that is not a small letter, a digit or a hyphen.
  const struct {
    std::string text, project;
    std::int64_t version;
    std::string shape;
  } CASES[] = {
      {"---\nname: x\n---\n" + _marker("acme", "stub") + "\n" + _marker("b"), "acme", 10, "stub"},
      {"<!--tarnvel:generated\r\n  project=acme -->", "acme", 1, "full"},
      {"<!-- tarnvel:generated project=acme shape=agents v3 -->", "acme", 1, "agents"},
      {_marker("my_shop"), "my", 1, "full"},
  };
  for (const auto& c : CASES) {
    const auto marker = marker_of(c.text);
    ASSERT_TRUE(marker) << c.text;
    EXPECT_EQ(marker->project, c.project);
    EXPECT_EQ(marker->version, c.version);
    EXPECT_EQ(marker->shape, c.shape);
  }
  EXPECT_FALSE(marker_of("# acme"));
  // The pattern takes small letters only, so this is no marker at all.
  EXPECT_FALSE(marker_of(_marker("Acme")));
  // Plugin skills belong to no project and carry no marker that names one.
  EXPECT_FALSE(marker_of(plugin_skill("progress")));
}

TEST(Roles, name_the_skills_of_a_project) {
  // The project is called "card" because one role ends in the same word: cutting or adding the
  // ending once too often would show.
  const auto names = expected_skill_names("card");
  ASSERT_EQ(names.size(), 10u);
  EXPECT_EQ(names.front(), "progress-card");
  EXPECT_EQ(names.back(), "review-card-card");
  EXPECT_EQ(skill_name("review-card", "card"), "review-card-card");
  EXPECT_EQ(skill_name("review-card-card", "card"), "review-card-card");
  EXPECT_EQ(skill_name("progress-other", "card"), std::nullopt);
  EXPECT_EQ(role_of("review-card-card", "card"), "review-card");
  EXPECT_EQ(role_of("progress-acme", "other"), "progress-acme");
}

// The hub's folder is declared before cfg, which is built from its path. The project name has
// braces in it to show that values put into a text are not searched for places again.
class Skills : public ::testing::Test {
 protected:
  Skills() : cfg(hub.path(), "acme", "Acme {x} Web") { hub.write("tarnvel.yml", ""); }
  // The data folder is shared by the whole process, so later tests would read this one's
  // procedures if it were not set back.
  ~Skills() override { set_data_folder(own_data); }

  // Writes a procedure for progress alone, so each other role is known but has no text. The file
  // under packs is what makes the companion package count as installed. The two newlines at the
  // end show which path trims them.
  void install_procedures(bool companion) {
    data.write("procedures/progress.md",
               "# progress\n\nRun `dovrask --project {pid} resume` ({sections}).\n\n");
    if (companion) data.write("dovrask_content/packs/README.md", "");
    set_data_folder(data.path());
  }

  testing::Folder hub, data;
  const fs::path own_data = data_folder();
  Config cfg;
};

TEST_F(Skills, put_no_harmful_id_into_commands) {
  install_procedures(false);
  cfg.project_id = "x$(touch y)";
  // The name does belong to the project, so skill_role lets it pass; the error comes from the
  // check of the id before the procedure is filled in.
  EXPECT_THROW(render_playbook(cfg, "progress-x$(touch y)"), ValueError);
}

TEST_F(Skills, come_as_pointers_to_the_procedure) {
  EXPECT_THAT(
      stub_skill(cfg, "progress-acme"),
      StartsWith(
          "---\n"
          "name: progress-acme\n"
          "description: >-\n"
          "  Use when the user invokes /progress-acme [section], or asks \"where are we on Acme {x} "
          "Web\",\n"
          "  \"resume acme\", \"what's next\". Session-start briefing — run FIRST in every session: the\n"
          "  state + the single next card, then it hands off to /implement-ai-card-acme.\n"
          "allowed-tools: Bash(tarnvel:*) Bash(dovrask:*) Bash(git:*)\n"
          "argument-hint: \"[section]\"\n"
          "---\n" +
          _marker("acme", "stub") + "\n\n# progress-acme\n\nApplying these ARGUMENTS: `$ARGUMENTS`\n"));
  // Names the project, so the command does not depend on the folder it runs in.
  EXPECT_THAT(stub_skill(cfg, "progress-acme"), HasSubstr("\n!`tarnvel --project acme playbook progress`\n"));
  // The lines for a forked skill come between the tools and the argument hint.
  EXPECT_THAT(stub_skill(cfg, "review-card-acme"),
              HasSubstr("Bash(git:*)\ncontext: fork\nagent: general-purpose\neffort: low\nargument-hint: "));
  EXPECT_THAT(stub_skill(cfg, "kb-curate-acme"), Not(HasSubstr("argument-hint")));
  // The ending is not "-acme", so the whole name is looked up as a role and not found.
  EXPECT_THROW(stub_skill(cfg, "progress-other"), LookupError);
}

TEST_F(Skills, have_twins_for_other_harnesses) {
  // Progress is harmless and may be started by the agent itself; kb-curate below may not.
  EXPECT_THAT(agents_skill(cfg, "progress-acme"), Not(HasSubstr("disable-model-invocation")));
  EXPECT_THAT(agents_skill(cfg, "progress-acme"), HasSubstr("(`[section]`); never work from"));
  EXPECT_THAT(agents_skill(cfg, "kb-curate-acme"),
              HasSubstr("\ndisable-model-invocation: true\n---\n" + _marker("acme", "agents") +
                        "\n\n# kb-curate-acme\n"));
  EXPECT_THAT(agents_skill(cfg, "kb-curate-acme"), HasSubstr("(it takes no argument); never work from"));
}

TEST_F(Skills, are_frozen_with_the_rules_of_the_hub) {
  install_procedures(true);
  // The guidance is trimmed to "Be brief."; that of other roles must not show up.
  cfg.hub_guidance = {{"progress", " Be brief. \n"}, {"checkpoint", "x"}, {"kb-curate", " "}};
  cfg.sections = {{"api", "", {"backend", "be"}}, {"web", "", {}}};
  // One newline at the end, though the file has two: render_skill trims them and puts one back.
  const std::string procedure =
      "# progress\n\nRun `dovrask --project acme resume` (api (backend, be) · web).\n";
  const std::string rules = "\n## House rules (from tarnvel.yml)\n\nBe brief.\n";
  const std::string skill = render_skill(cfg, "progress-acme", false);
  EXPECT_THAT(skill, EndsWith("---\n" + _marker("acme") + "\n\n" + procedure + rules));
  // Front matter, marker and the blank line after it are gone, the rest is the same to the last
  // newline.
  EXPECT_EQ(render_playbook(cfg, "progress-acme"), procedure + rules);
  // The rule about quoting code comes after the hub's own rules, and only when asked for.
  EXPECT_THAT(render_playbook(cfg, "progress-acme", true),
              HasSubstr(rules + "\n## Agent rules\n\n- Never quote code"));

  EXPECT_THROW(render_skill(cfg, "progress-other"), LookupError);
  // A bare role is not enough here, though skill_name would complete it.
  EXPECT_THROW(render_skill(cfg, "progress"), LookupError);
  try {
    // Checkpoint is a role of the project but has no procedure in this data folder, so the error
    // is ContentMissing and not LookupError.
    render_playbook(cfg, "checkpoint-acme");
    ADD_FAILURE();
  } catch (const ContentMissing& error) {
    EXPECT_EQ(error.role(), "checkpoint");
    EXPECT_THAT(error.what(), HasSubstr("(`tarnvel playbook checkpoint` prints the current one)"));
  }
}

TEST_F(Skills, shipped_procedures_are_short) {
  hub.write("shop/.git/HEAD", "");
  // The hub lies inside the repository of its code, with a second repository beside it, so the
  // procedures have both cases to speak of.
  hub.write("shop/hub/tarnvel.yml",
            "project: {id: corner-shop, name: The corner shop}\npack: software@1\n"
            "workspace: {code_repos: [{id: shop, path: ..}, {id: web, path: ../../web}]}\n"
            "sections: [{name: lending, aliases: [desk]}, {name: members}]\n");
  const Config shop = config::load_config(hub / "shop/hub");
  for (const std::string& role : role_ids()) {
    // Each procedure is read into an agent's context, so its length is held below an estimated
    // 1300 tokens.
    EXPECT_LT(knowledge::est_tokens(render_playbook(shop, role + "-corner-shop")), 1300) << role;
  }
}

TEST_F(Skills, name_the_places_on_this_machine_apart) {
  hub.write(
      "tarnvel.yml",
      "project: {id: acme}\nworkspace: {code_repos: [{id: app, path: app}, {id: web, path: ../gone}]}\n");
  hub.write("app/main.py", "");
  const Config app = config::load_config(hub.path());
  const std::string folder = path_text(app.root);
  const std::string hub_line = "\n**On this machine**\n\n- the hub: `" + folder + "`\n";
  // The second repository's folder does not exist; it is still listed, so the agent learns that it
  // is missing.
  EXPECT_EQ(on_this_machine(app, "review-card-acme"),
            hub_line + "- `app`: `" + path_text(app.root / "app") + "`\n- `web`: not on this machine\n");
  // Progress does not read code, so it gets the hub's line alone.
  EXPECT_EQ(on_this_machine(app, "progress-acme"), hub_line);
  // Teams share frozen copies of it.
  const std::string procedure = render_playbook(app, "review-card-acme");
  // The playbook keeps the placeholder, and only with_hub_folder puts in the path of this machine.
  EXPECT_THAT(procedure, AllOf(HasSubstr("git -C <hub> push\n"), Not(HasSubstr(folder))));
  EXPECT_THAT(with_hub_folder(app, procedure),
              AllOf(HasSubstr("git -C " + shell_word(fs::path(folder).generic_string()) + " push\n"),
                    Not(HasSubstr("<hub>"))));
}

TEST_F(Skills, leave_the_checkout_of_the_code_on_its_branch) {
  hub.write("tarnvel.yml", "project: {id: acme}\nworkspace: {code_repos: [{id: web, path: ../web}]}\n");
  const Config apart = config::load_config(hub.path());
  // A review looks at the code in a detached worktree and implementing gets a branch in a new one,
  // so neither switches the branch of the checkout itself.
  EXPECT_THAT(render_playbook(apart, "review-card-acme"),
              HasSubstr("git -C <code> worktree add --detach .worktrees/"));
  EXPECT_THAT(render_playbook(apart, "implement-ai-card-acme"),
              HasSubstr("git -C <code> worktree add --no-track -b"));
}

TEST_F(Skills, push_nothing_of_others_from_a_hub_in_a_subfolder) {
  // In git ':!.' leaves out the current folder, so the comparison sees only unpushed changes
  // outside the hub, and && lets the push run only if the part before it succeeds.
  constexpr const char* CAREFUL = " '@{push}' HEAD -- ':!.' && git -C <hub> push\n";
  hub.write("shop/.git/HEAD", "");
  // The second hub lies eight levels below the repository, deeper than find_repo_root looks, and
  // must get the careful push all the same.
  for (const std::string folder : {"shop/hub", "shop/1/2/3/4/5/6/7/hub"}) {
    hub.write(folder + "/tarnvel.yml", "project: {id: shop}\n");
    EXPECT_THAT(render_playbook(config::load_config(hub / folder), "progress-shop"), HasSubstr(CAREFUL));
  }
  hub.write("shop/tarnvel.yml", "project: {id: shop}\n");
  // Here the hub is the top of the repository, so nothing in it lies outside the hub.
  EXPECT_THAT(render_playbook(config::load_config(hub / "shop"), "progress-shop"), Not(HasSubstr(CAREFUL)));
}

TEST_F(Skills, procedures_take_up_a_card_that_was_sent_back) {
  const std::string progress = render_playbook(cfg, "progress-acme");
  // Cards sent back come before new ones. If the first text is missing, find gives the largest
  // value there is and the comparison fails too.
  EXPECT_LT(progress.find("under \"to revise:\""), progress.find("== NEXT"));
  EXPECT_THAT(render_playbook(cfg, "implement-ai-card-acme"),
              HasSubstr("If it was sent back, the newest log line with `Revise` says why"));
}

TEST_F(Skills, shipped_procedures_fit_the_hub) {
  hub.write("tarnvel.yml", "project: {id: acme}\npack: checklist@1\n");
  const Config books = config::load_config(hub.path());
  for (const std::string& role : role_ids()) {
    const std::string procedure = render_playbook(books, role + "-acme");
    EXPECT_THAT(procedure, StartsWith("# " + role + "\n"));
    // An open brace would be a place that hub_words does not fill or a misspelt one.
    EXPECT_THAT(procedure, Not(HasSubstr("{"))) << "a place that nobody fills";
  }
  const std::string procedure = render_playbook(books, "implement-ai-card-acme");
  // The type, the status and the name of the tier below come from the checklist pack, not from the
  // usual words.
  EXPECT_THAT(procedure, HasSubstr("(`proof` on a card of type `step`)"));
  EXPECT_THAT(procedure, HasSubstr("change the `status:` line to `To Review`,"));
  EXPECT_THAT(procedure, Not(HasSubstr("branch"))) << "there is no code";
  EXPECT_THAT(render_playbook(books, "build-functional-card-acme"), HasSubstr("existing Job"));
}

TEST_F(Skills, speak_of_the_statuses_and_tiers_that_the_hub_has) {
  // Makes the hub's "press@1" resolve to the pack written below, which has no review stage, two
  // tiers with names of their own and one type, photo, that is neither a tier nor the leaf.
  const testing::Env packs("TARNVEL_PACKS_DIR", (hub / "packs").string());
  hub.write("packs/press/1/pack.yml", R"(pack: 1
id: press
version: 1
domain: Press
task_type: Essays
name: Press
scheduling: none
sections: []
statuses:
  - {name: Idea, stage: backlog, progress: 0}
  - {name: Rewrite, stage: rework, progress: 0}
  - {name: Printed, stage: closed, progress: 100}
card_types:
  - {id: volume, name: Volume}
  - {id: issue, name: Issue}
  - {id: essay, name: Essay}
  - {id: photo, name: Photo}
hierarchy:
  tiers: [{type: volume, label: Year}, {type: issue, label: Edition}]
  leaf: essay
)");
  hub.write("tarnvel.yml",
            "project: {id: acme, language: ru}\npack: press@1\nchange_kinds: [essay, correction]\n");
  const Config press = config::load_config(hub.path());
  const std::string implement = render_playbook(press, "implement-ai-card-acme");
  EXPECT_THAT(implement, HasSubstr("(essay, correction)"));
  // Without a review status there is nothing to flip, so the procedure must say so rather than
  // name an empty status.
  EXPECT_THAT(implement, HasSubstr("Leave `status:` as it is"));
  EXPECT_THAT(implement, HasSubstr("Ask the person to close the card"));
  EXPECT_EQ(handover_status(press, "essay"), "");
  // The functional card is of the tier just above the leaf: issue, not volume.
  EXPECT_THAT(render_playbook(press, "build-functional-card-acme"),
              HasSubstr("card new --type issue --section"));
  const std::string build = render_playbook(press, "build-ai-card-acme");
  // Essay is the default as the leaf of the hierarchy. Volume and issue are tiers and so are not
  // offered.
  EXPECT_THAT(build, HasSubstr("Without `--type` it is `essay` (Essay); others: `photo` (Photo)."));
  EXPECT_THAT(build, HasSubstr("in the language \"ru\""));

  const std::string instructions = render_agents_md(press);
  for (const char* text :
       {"sets a card to Printed** — an implementation leaves the status as it is; the manager",
        "`dovrask --project acme whoami`, the ONE identity door), commits and pushes;",
        "check — and leaves its status, never Printed.", "says \"break down edition X\"",
        "a new Edition/Year", "--task \"…\"\n", "--kind essay|correction --user-facing"}) {
    EXPECT_THAT(instructions, HasSubstr(text));
  }
  std::vector<std::string> texts = {instructions};
  for (const std::string& role : role_ids()) {
    texts.push_back(render_playbook(press, role + "-acme"));
    texts.push_back(stub_skill(press, role + "-acme"));
  }
  // The usual names must not slip through in a procedure, a stub or AGENTS.md. "A Edition" would
  // be the wrong article before the hub's own label.
  for (const char* word : {"To Test", "In Progress", "Done", "Story", "Epic", "stories", "A Edition"})
    EXPECT_THAT(texts, Each(Not(HasSubstr(word))));
}

TEST_F(Skills, shipped_procedures_name_the_statuses_of_each_type) {
  const testing::Env packs("TARNVEL_PACKS_DIR", (hub / "packs").string());
  // The statuses belong to the type essay alone, so cards of other types keep the usual ones and
  // the procedures have to name both. "Proofing: chef" has a colon and a blank, which YAML reads
  // as a key unless it is quoted.
  hub.write("packs/own/1/pack.yml", R"(pack: 1
id: own
version: 1
domain: Press
task_type: Essays
name: Own
scheduling: none
sections: []
card_types:
  - id: essay
    name: Essay
    statuses:
      - {name: Idea, stage: backlog, progress: 0}
      - {name: Writing, stage: active, progress: 0}
      - {name: "Proofing: chef", stage: review, progress: 0}
      - {name: Rewrite, stage: rework, progress: 0}
      - {name: Printed, stage: closed, progress: 100}
)");
  hub.write("tarnvel.yml", "project: {id: acme}\npack: own@1\n");
  const Config books = config::load_config(hub.path());
  const std::string procedure = render_playbook(books, "implement-ai-card-acme");
  EXPECT_THAT(procedure, HasSubstr("`To Test`; `\"Proofing: chef\"` on a card of type `essay`"))
      << "as YAML needs it";
  EXPECT_THAT(procedure, HasSubstr("→ **<that status, without quotation marks>** by"))
      << "as the log is read";
  // In running text the same status stands without the quotation marks that the card file needs.
  EXPECT_THAT(procedure, HasSubstr("closed (`Proofing: chef`, `To Test`, `Printed`, `Done`)"));
  EXPECT_THAT(render_playbook(books, "ground-card-acme"),
              HasSubstr("`To Do`; `Idea` on a card of type `essay`"));
}

TEST_F(Skills, are_served_bare_without_the_companion_package) {
  install_procedures(false);
  cfg.hub_guidance = {{"progress", "Be brief."}};
  // Both newlines at the end are still there, and neither the guidance nor the rule about quotes
  // is added: the text comes as the content service filled it.
  EXPECT_EQ(render_playbook(cfg, "progress-acme", true),
            "# progress\n\nRun `dovrask --project acme resume` (" + _sections_line(cfg) + ").\n\n");
  EXPECT_THROW(render_playbook(cfg, "progress-other"), LookupError);
  // Here the content service itself has no such text. render_skill fails differently, since its
  // table of builders is empty.
  EXPECT_THROW(render_playbook(cfg, "checkpoint-acme"), content::ContentUnavailable);
  EXPECT_THROW(render_skill(cfg, "progress-acme"), ContentMissing);
}

TEST_F(Skills, companion_package_is_asked_for_private_names) {
  install_procedures(false);
  EXPECT_THROW(module_attr("_BUILDERS"), LookupError);
  install_procedures(true);
  // Only progress has a procedure file here, so the table has one entry, with "{pid}" left
  // unfilled in its key.
  EXPECT_THAT(module_attr("_BUILDERS"), ElementsAre(::testing::Key("progress-{pid}")));
  try {
    module_attr("_other");
    ADD_FAILURE();
  } catch (const LookupError& error) {
    EXPECT_STREQ(error.what(), "module 'tarnvel.playbooks' has no attribute '_other'");
  }
}

TEST_F(Skills, know_whether_a_cloud_keeps_the_hub) {
  EXPECT_FALSE(hosted(hub.path()));
  {
    // Blanks around the value and its case do not matter.
    const testing::Env flag("TARNVEL_HOSTED", " TRUE ");
    EXPECT_TRUE(hosted(hub.path()));
    // From here on the override decides, though the flag is still set; the inner scope replaces it
    // and gives it back when it ends.
    const auto local = rendering_as(false);
    EXPECT_FALSE(hosted(hub.path()));
    {
      const auto cloud = rendering_as(true);
      EXPECT_TRUE(hosted(hub.path()));
    }
    EXPECT_FALSE(hosted(hub.path()));
  }
  registry::register_hub(hub.path(), "https://cloud.example");
  // Flag and scopes are gone, so the answer now comes from the cloud address in the registry.
  EXPECT_TRUE(hosted(hub.path()));
}

}  // namespace
}  // namespace tarnvel::playbooks
