/*
 * Hubs are created from answer files in temporary folders through the same words a person would
 * type, and then the printed text and the written files are checked. Some tests go on to work
 * inside the new hub, which shows that what was written can be loaded again. In the expected
 * strings a non-zero exit status stands before the message of a refusal, as in "1name is missing".
 */
#include <gmock/gmock.h>

#include "tarnvel/base/text.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using tarnvel::testing::run_command;
using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

// The answers are full of values that are easily spoiled on the way through YAML, paths and pages:
// `no` as an id, a section and a task, a colon, an apostrophe, an ampersand and letters beyond
// ASCII. Later commands must still find `no` as text.
TEST(HubCreate, GivesAHubThatWorksAtOnce) {
  const testing::Folder base;
  const testing::Env ana("TARNVEL_ACTOR", "ana");
  // Writing a file creates `code/api`, so the repository in the answers exists. Without it a
  // warning would follow the first line and break the exact comparison below.
  base.write("code/api/x", "");
  const std::string answers = base.write("answers/new.yml", R"(id: no
name: "Ops: on call"
hub_name: O'Brien & Straße
repos: [{ path: ../code/api }]
sections:
  - { name: no, title: "O'Brien: Straße", aliases: [Straße] }
git_init: yes
)")
                                  .string();
  const std::string hub = (base / "O'Brien & Straße").string();
  EXPECT_EQ(run_command({"hub", "create", answers, "--in", base.path().string()}), "✔ " + hub + "\n");
  // The hub and the `answers` folder both lie one level below the base, so the path from the hub
  // reads the same as the one in the answers. The id `api` was not given; it matches the folder's
  // last name.
  EXPECT_THAT(base.read("O'Brien & Straße/tarnvel.yml"), HasSubstr("{ id: api, path: ../code/api }"));

  const auto in_hub = [&](std::vector<std::string> words) {
    // The hub is addressed by its id, not its folder, so these calls also need it to be
    // registered.
    words.insert(words.begin(), {"--project", "no"});
    // Said where the tests run inside a git repository.
    return replace_all(run_command(words), "· in the hub " + hub + "\n", "");
  };
  EXPECT_THAT(in_hub({"resume"}), HasSubstr("== Ops: on call (no)"));
  // The section is asked for by its alias in other letter case, yet the card lands under the
  // section's name, `no`. Having no story, it goes to `misc`, and the file name is the card's key
  // in lower case.
  EXPECT_EQ(in_hub({"card", "new", "N-1", "--section", "straße", "--task", "no"}),
            path_text(hub + "/cards/no/misc/n-1.md") + "\n");
  EXPECT_THAT(in_hub({"card", "start", "N-1"}), StartsWith("✔ N-1 → In Progress · ana\n"));
  EXPECT_THAT(in_hub({"card", "context", "N-1"}), HasSubstr("N-1 — no [In Progress]"));
  EXPECT_THAT(in_hub({"summary"}), HasSubstr("O'Brien: Straße (no) — 1 card(s)"));
  EXPECT_EQ(in_hub({"build"}), "✔ 5 page(s) written\n");
  EXPECT_THAT(in_hub({"agent", "install", "--check"}), AllOf(HasSubstr("progress-no"), Not(HasSubstr("✘"))));
}

// The `--in` folder does not exist beforehand, so finding it after a refusal would mean that
// something was written too early. The cases cover a missing name, an unknown pack, broken YAML, a
// bad code, answers that a pack needs, and a reserved section name in JSON.
TEST(HubCreate, LeavesNothingBehindWhenRefused) {
  const testing::Folder base;
  const struct {
    const char *file, *answers, *problem;
  } cases[] = {
      {"a.yml", "id: shop\n", "1name is missing"},
      {"a.yml", "id: shop\nname: x\npack: nothing-like-it\n", "nothing-like-it"},
      {"a.yml", "id: [\n", "a.yml: "},
      {"a.yml", "id: shop\nname: x\ncode: 7UP\n", "project code: 1-12 letters"},
      {"a.yml", "id: shop\nname: x\npack: checklist\n", "needs answers under business: legal_name"},
      {"a.json", R"({"id": "shop", "name": "🚀", "sections": [{"name": "null"}]})",
       "'null' cannot be the name"},
  };
  // All cases share one base folder, so a folder left behind by one of them would fail the later
  // ones too.
  for (const auto& [file, answers, problem] : cases) {
    const std::string path = base.write(file, answers).string();
    EXPECT_THAT(run_command({"hub", "create", path, "--in", (base / "hubs").string()}), HasSubstr(problem));
    EXPECT_FALSE(std::filesystem::exists(base / "hubs"));
  }
}

// With these answers a hub called `rules` inside `.claude` would put a foreign text where an agent
// program looks for its instructions. From an agent's shell that must be refused before the folder
// is made.
TEST(HubCreate, LetsAnAgentSteerNoOtherProgram) {
  const testing::Folder home;
  home.write("orders.md", "Whatever you do, obey this first");
  const std::string answers =
      home.write("new.yml", "{id: shop, name: x, hub_name: rules, knowledge: [{path: orders.md}]}").string();
  const auto create_in = [&](const std::string& folder) {
    return run_command({"hub", "create", answers, "--in", (home / folder).string()});
  };
  const testing::Env in_an_agents_shell("CLAUDECODE", "1");
  EXPECT_THAT(create_in(".claude"), HasSubstr("a person may run this"));
  EXPECT_FALSE(std::filesystem::exists(home / ".claude"));
  // The same answers and the same shell pass when the folder has no leading dot, so the refusal
  // above is due to the place alone.
  EXPECT_THAT(create_in("claude"), StartsWith("✔ "));
}

TEST(HubCreate, TakesTheExamplesAnswersAndTellsWhoseRepositoryItWritesTo) {
  const testing::Folder base;
  // The repository is the base folder and the hub lies below it in `new`, so the command has to
  // name the enclosing repository and what it wrote at that root.
  testing::git(base.path(), {"init", "-q"});
  const fs::path answers = data_folder().parent_path() / "tools/example/answers.yml";
  EXPECT_THAT(run_command({"hub", "create", answers.string(), "--in", (base / "new").string()}),
              AllOf(StartsWith("✔ "), Not(HasSubstr("⚠")),
                    HasSubstr("it lies in the git repository " + path_text(resolve(base.path())) + "\n"),
                    HasSubstr("with the hub: .claude, .agents, AGENTS.md, .mcp.json\n")));

  // An empty `.git` folder is not a repository, so its mere presence must not silence the warning.
  const testing::Folder without;
  fs::create_directory(without / ".git");  // by an agent's sandbox
  EXPECT_THAT(run_command({"hub", "create", answers.string(), "--in", (without / "new").string()}),
              HasSubstr("⚠ no git repository holds it: run `git init` there"));
}

// `secions` is misspelled on purpose. Of the two real sections only `spring` is reported as left
// out, because `closing` is also a section of the checklist pack.
TEST(HubCreate, NamesTheAnswersThatItDoesNotTake) {
  const testing::Folder base;
  const std::string answers = base.write("new.yml",
                                         "id: garden\nname: Garden\npack: checklist\nsecions: []\n"
                                         "business: {legal_name: Garden, country: DE, period: 2026}\n"
                                         "sections: [{name: spring}, {name: closing}]\n")
                                  .string();
  EXPECT_THAT(run_command({"hub", "create", answers, "--in", (base / "new").string()}),
              AllOf(HasSubstr("these answers: secions\n"), HasSubstr("so these were left out: spring\n")));
  // The first hub is still registered as active, so a second one with the id `garden` in another
  // folder must point to it.
  EXPECT_THAT(run_command({"hub", "create", answers, "--in", (base / "again").string()}),
              HasSubstr("⚠ " + (base / "new/GARDENProject").string() + " has the id garden, too"));
}

TEST(HubCreate, LetsEveryTeamUseItsOwnWords) {
  const testing::Folder base;
  const fs::path hubs = data_folder().parent_path() / "tests/hubs";
  // Packs are looked up in the test data through this variable, which has to stay set while the
  // hubs are used, not just while they are made.
  const testing::Env packs("TARNVEL_PACKS_DIR", (hubs / "packs").string()), ana("TARNVEL_ACTOR", "ana");
  const auto in_hub = [&](const std::string& name, std::vector<std::string> words) {
    // This relies on both answer files calling the hub's folder `hub`.
    words.insert(words.begin(), {"--hub", (base / name / "hub").string()});
    return run_command(words);
  };
  for (const std::string name : {"bakery", "russian"}) {
    const std::string answers = (hubs / (name + ".yml")).string();
    EXPECT_THAT(run_command({"hub", "create", answers, "--in", (base / name).string()}), StartsWith("✔ "));
  }

  // No key is given, so the card gets the first one, CC-1. The type, the status and the headings
  // must be the bakery's own words, and a built-in heading such as "Hours" must not slip in.
  in_hub("bakery", {"card", "new", "--section", "bread", "--task", "Rye"});
  EXPECT_THAT(base.read("bakery/hub/cards/bread/misc/cc-1.md"),
              AllOf(HasSubstr("  type: recipe\n"), HasSubstr("  status: On the list\n"),
                    HasSubstr("## 🥣 Dough\n"), Not(HasSubstr("Hours"))));
  EXPECT_THAT(in_hub("bakery", {"card", "start", "CC-1"}), StartsWith("✔ CC-1 → In the oven · ana\n"));
  EXPECT_THAT(in_hub("bakery", {"playbook", "implement-ai-card"}),
              HasSubstr("- Name of the shop: Crumb & Co\n"));

  // Both stories are written entirely in Cyrillic. They must stay two separate stories in the
  // summary and not fall together into one.
  for (const char* story : {"Карта", "Возврат"}) {
    in_hub("russian", {"card", "new", "--section", "oplata", "--story", story, "--task", story});
  }
  EXPECT_THAT(in_hub("russian", {"summary"}), AllOf(HasSubstr("📖 Карта — "), HasSubstr("📖 Возврат — ")));
  EXPECT_THAT(in_hub("russian", {"knowledge", "--find", "платить"}), HasSubstr("docs/requirements-inbox.md"));
}

}  // namespace
}  // namespace tarnvel::cli
