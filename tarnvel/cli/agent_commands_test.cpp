/*
 * Runs the agent commands on a temporary hub and a small data folder, and compares what they
 * print. The fixture's run() feeds standard input and returns the output as one text, in which a
 * failing exit code stands as a digit at the start or the end. That is why expectations look like
 * StartsWith("1This session") or EndsWith("2").
 */
#include <gmock/gmock.h>

#include <iostream>
#include <sstream>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/text.h"
#include "tests/support/command.h"
#include "tests/support/folder.h"

namespace tarnvel::cli {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

class AgentCommands : public ::testing::Test {
 protected:
  // The data folder holds the procedure of progress alone, so commands that need another one fail.
  // The setting outlives the fixture, so the destructor puts the former folder back.
  AgentCommands() {
    hub.write("tarnvel.yml", "project: {id: shop, name: Shop}\n");
    data.write("procedures/progress.md", "# progress\n\nRun `dovrask --project {pid} resume`.\n");
    data.write("dovrask_content/packs/README.md", "");
    set_data_folder(data.path());
  }
  ~AgentCommands() override { set_data_folder(own_data); }

  std::string run(const std::vector<std::string>& words, const std::string& input = "") const {
    std::istringstream given(input);
    std::streambuf* const console = std::cin.rdbuf(given.rdbuf());
    std::cin.clear();
    const std::string output = testing::run_command(words, hub.path());
    // Must be undone before returning, since the buffer of `given` ends with this function.
    std::cin.rdbuf(console);
    return output;
  }

  testing::Folder hub, data;
  // Set before the constructor's body runs, so it holds the folder from before set_data_folder().
  const fs::path own_data = data_folder();
};

TEST_F(AgentCommands, procedures_are_printed) {
  // The role, its skill's name with the project id, and the former name all lead to one procedure.
  for (const char* role : {"progress", "progress-shop", "brief"}) {
    EXPECT_THAT(run({"playbook", role}),
                StartsWith("# progress\n\nRun `dovrask --project shop resume`.\n\n**On this machine**"));
  }
  EXPECT_THAT(run({"playbook", "juggle"}),
              StartsWith("unknown role 'juggle' — there are progress, checkpoint, "));
  EXPECT_THAT(run({"playbook"}), EndsWith("2"));
  // The message names 'implement-ai-card' because the former name is translated before the
  // procedure is looked for.
  EXPECT_THAT(run({"playbook", "implement-card"}),
              StartsWith("1the procedure of 'implement-ai-card' is not"));
  EXPECT_THAT(run({"playbook", "--list"}),
              HasSubstr("\nreview-card\n    Use when the user invokes /review-card-shop"));
}

TEST_F(AgentCommands, procedures_end_with_what_the_hubs_maker_was_asked_for) {
  hub.write("tarnvel.yml", "project: {id: shop, name: Shop}\nbusiness: {market: Lisbon}\n");
  EXPECT_THAT(run({"playbook", "progress"}), HasSubstr("\n- Market: Lisbon\n"));
}

TEST_F(AgentCommands, procedures_are_found_from_around_the_hub_and_not_followed_in_a_copy) {
  // This repository has its hub one folder down, with project id "web", so the output tells it
  // from the fixture's "shop".
  const testing::Folder around;
  around.write("hub/tarnvel.yml", "project: {id: web, name: Web}\n");
  testing::make_repository(around.path());
  testing::git(around.path(), {"worktree", "add", "-q", ".claude/worktrees/idea"});
  const fs::path before = fs::current_path();
  // The current folder belongs to the whole process, so it is put back before the result is looked
  // at.
  const auto from = [&](const fs::path& folder, const fs::path& named = {}) {
    fs::current_path(folder);
    const std::string told = testing::run_command({"playbook", "progress"}, named);
    fs::current_path(before);
    return told;
  };
  EXPECT_THAT(from(around.path()), HasSubstr("dovrask --project web resume"));
  // One start is above the copied hub and one is inside it; both have to be refused.
  for (const char* copy : {".claude/worktrees/idea", ".claude/worktrees/idea/hub"}) {
    EXPECT_THAT(from(around / copy), StartsWith("1This session works in a copy of the repository"));
  }
  EXPECT_THAT(from(around / ".claude/worktrees/idea", hub.path()), HasSubstr("--project shop resume"))
      << "a hub of its own has no copy there";
}

TEST_F(AgentCommands, skills_are_installed_checked_and_healed) {
  EXPECT_THAT(run({"agent", "install", "--check"}), EndsWith("by the platform\n1"));
  EXPECT_THAT(run({"agent", "install"}), StartsWith("10 skill(s) in .claude/skills + 10 twin(s)"));
  EXPECT_THAT(run({"agent", "install", "--check"}), EndsWith("skills up to date (v10)\n"));
  // Full skills need the text of each procedure, and that of checkpoint is not in the data folder;
  // the stubs above did without.
  EXPECT_THAT(run({"agent", "install", "--full"}), StartsWith("1the procedure of 'checkpoint'"));

  run({"agent", "install"});
  constexpr std::string_view SKILL = ".claude/skills/progress-shop/SKILL.md";
  // Makes the skill look as an older engine left it and commits that. The next install would
  // differ from the commit in the version only, so the committed text has to come back.
  hub.write(SKILL, replace_all(hub.read(SKILL), "\n0.2.72:", "\n0.1.9:"));
  const std::string committed = hub.read(SKILL);
  testing::make_repository(hub.path());
  EXPECT_THAT(
      run({"agent", "install"}),
      HasSubstr("\n· as committed again, only an engine version had changed: " + (hub / SKILL).string()));
  EXPECT_EQ(hub.read(SKILL), committed);
}

TEST_F(AgentCommands, installing_tells_the_statuses_and_leaves_peoples_words) {
  hub.write(
      "tarnvel.yml",
      "project: {id: shop, name: Shop}\nlifecycle: {statuses: [{name: New, stage: backlog}, {name: Shown, "
      "stage: review}, {name: Again, stage: rework}, {name: Sold, stage: closed}]}\n");
  const std::string
      made = "Lifecycle: **To Do → In Progress → To Test → Done** (+ **Revise** when the manager\r\n",
      told = "Lifecycle: **New → Shown → Sold** (+ **Again** when the manager\r\n",
      own = "Lifecycle: **New → Shown (on Fridays) → Sold** (+ **Again** when the manager\n",
      unreadable = "\xFF" + made;
  // The line with the default statuses is retold with the hub's own. One that is already right,
  // one with somebody's addition and one with a byte that is not UTF-8 stay as they are, and the
  // "\r\n" is kept.
  for (const auto& [page, expected] :
       {std::pair(made, told), {told, told}, {own, own}, {unreadable, unreadable}}) {
    hub.write("cards/about.md", page);
    // The page that cannot be read must not make the install fail either.
    EXPECT_THAT(run({"agent", "install"}), ::testing::Not(EndsWith("1"))) << page;
    EXPECT_EQ(hub.read("cards/about.md"), expected);
  }
}

TEST_F(AgentCommands, the_hook_refuses_or_keeps_silent) {
  EXPECT_THAT(run({"agent", "hook"}, R"({"tool_name": "Bash", "tool_input": {"command": "git push -f"}})"),
              ::testing::AllOf(StartsWith("Never push by force"), EndsWith("\n2")));
  EXPECT_EQ(run({"agent", "hook"}, R"({"tool_name": "Bash", "tool_input": {"command": "ls"}})"), "");
  // Broken input is told, but no exit code stands before the message.
  EXPECT_THAT(run({"agent", "hook"}, "no JSON"), StartsWith("agent hook: ParseError: "));
}

}  // namespace
}  // namespace tarnvel::cli
