// Two people and a remote: the git commands of the procedures, as the built program prints them.

#include <gmock/gmock.h>

#include "tarnvel/base/text.h"
#include "tests/agents/program.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using ::testing::AllOf;
using testing::git;
using ::testing::HasSubstr;
using ::testing::Not;

constexpr const char* CARD = "cards/web/k-1.md";

class Procedures : public ::testing::Test {
 protected:
  Procedures() {
    place.write("start/tarnvel.yml", "project: {id: p, name: P, code: K}\nsections: [{name: web}]\n");
    place.write("start/.gitignore",
                "/cards/index.md\n/cards/*efficiency.md\n/cards/flow.md\n/cards/*/_dashboard.md\n"
                "/docs/_kb_index.json\n");
    place.write(
        std::string("start/") + CARD,
        "---\ncard:\n  key: K-1\n  status: To Do\n  assignee: \"\"\n---\n\n## 📝 Request\n\nMake it blue.\n\n"
        "## Progress log\n");
    testing::make_repository(place / "start");
    git(place.path(), {"clone", "-q", "--bare", "start", "remote.git"});
    for (const char* person : {"ines", "tomas"}) {
      git(place.path(), {"clone", "-q", "remote.git", person});
      git(place / person, {"config", "user.name", person});
      git(place / person, {"config", "user.email", std::string(person) + "@example.org"});
      git(place / person, {"config", "commit.gpgsign", "false"});
    }
  }

  /// What `dovrask` and git print for somebody who stands in a folder.
  std::string shell(const std::string& folder, const std::string& script) const {
    Environment env = environment();
    env["PATH"] = testing::tried_program().parent_path().string() + ":" + env["PATH"];
    return run({"sh", "-c", script}, {.cwd = place / folder, .env = env, .input = ""}).text();
  }
  /// The commands that a procedure tells in the step of that title.
  std::string commands(const std::string& hub, const std::string& role, const std::string& title) const {
    const std::string text = shell(hub, "dovrask --project p playbook " + role);
    const std::size_t start = text.find(". **" + title);
    EXPECT_NE(start, text.npos) << text;
    std::string found;
    const std::string step = text.substr(start, text.find(". **", start + 1) - start);
    for (const std::string_view line : lines_lf(step)) {
      if (line.starts_with("       ")) found.append(trim(line)).append("\n");
    }
    return found;
  }
  /// Shares and takes over what there is, as every procedure begins and ends.
  std::string exchange(const std::string& hub) {
    std::string& told = exchanges_[hub];
    if (told.empty()) told = commands(hub, "progress", "Exchange");
    return shell(hub, told);
  }
  void replace(const std::string& file, std::string_view from, std::string_view to) const {
    const std::string text = place.read(file);
    EXPECT_THAT(text, HasSubstr(std::string(from))) << file;
    place.write(file, replace_all(text, from, to));
  }

  testing::Folder place;

 private:
  std::map<std::string, std::string> exchanges_;  // by hub
};

TEST_F(Procedures, words_written_before_and_during_a_conflict_survive_its_mending) {
  replace(std::string("ines/") + CARD, "it blue.", "it green.");
  replace(std::string("ines/") + CARD, "log\n", "log\n- _2030-01-02 — green_\n");
  place.write("ines/cards/_inbox.md", "Which green?\n");
  EXPECT_THAT(shell("tomas", "dovrask --project p card start K-1"), HasSubstr("K-1 → In Progress"));
  exchange("tomas");

  EXPECT_THAT(exchange("ines"), HasSubstr("CONFLICT"));
  EXPECT_THAT(place.read(std::string("ines/") + CARD), AllOf(HasSubstr("it green."), HasSubstr("— green_")));
  place.write("ines/cards/web/_progress.md", "Written meanwhile.\n");
  // Whoever comes next and knows nothing of it takes no mark for settled.
  exchange("ines");
  EXPECT_THAT(git(place / "ines", {"status", "--porcelain"}), HasSubstr("UU " + std::string(CARD)));

  shell("ines", "sed -i -e '/^<<<<<<< /d' -e '/^=======$/d' -e '/^>>>>>>> /d' " + std::string(CARD) +
                    " && git add " + CARD + " && git commit --no-edit");
  exchange("ines");
  exchange("tomas");
  for (const std::string person : {"ines", "tomas"}) {
    EXPECT_THAT(place.read(person + "/" + CARD),
                AllOf(HasSubstr("Make it green."), HasSubstr("— green_"), HasSubstr("assignee: \"tomas\""),
                      HasSubstr("by tomas"), Not(HasSubstr("<<<<"))));
    EXPECT_EQ(place.read(person + "/cards/_inbox.md"), "Which green?\n");
    EXPECT_EQ(place.read(person + "/cards/web/_progress.md"), "Written meanwhile.\n");
  }
  EXPECT_THAT(git(place / "tomas", {"log", "--format=%an %s"}), HasSubstr("ines Work in the hub"));
}

TEST_F(Procedures, commit_no_secrets_and_only_on_a_branch) {
  place.write("ines/.gitignore", "");
  place.write("ines/tarnvel.secrets.env", "TOKEN=1\n");
  place.write("ines/docs/_kb_index.json", "{}");
  place.write("ines/docs/a.md", "# A\n");
  exchange("ines");
  EXPECT_THAT(git(place / "remote.git", {"ls-tree", "-r", "--name-only", "main"}),
              AllOf(HasSubstr("docs/a.md"), Not(HasSubstr("secrets")), Not(HasSubstr("_kb_index"))));

  git(place / "ines", {"checkout", "-q", "--detach"});
  place.write("ines/docs/b.md", "# B\n");
  exchange("ines");
  git(place / "ines", {"switch", "-q", "main"});
  EXPECT_EQ(place.read("ines/docs/b.md"), "# B\n");
  exchange("ines");
  exchange("tomas");
  EXPECT_EQ(place.read("tomas/docs/b.md"), "# B\n");
}

class ProceduresAmongCode : public Procedures {
 protected:
  ProceduresAmongCode() {
    shell("ines",
          "mkdir hub && git mv .gitignore tarnvel.yml cards hub && "
          "echo 'workspace: {code_repos: [{id: app, path: ..}]}' >> hub/tarnvel.yml && "
          "git commit -qam 'The hub moves' && git push");
    shell("tomas", "git pull");
  }
};

TEST_F(ProceduresAmongCode, share_no_unfinished_code) {
  place.write("tomas/app.py", "half a thought");
  place.write("tomas/hub/docs/a.md", "# A\n");
  const auto shared = [&] { return git(place / "remote.git", {"log", "--name-only", "--format=", "main"}); };
  exchange("tomas/hub");
  EXPECT_THAT(shared(), AllOf(HasSubstr("hub/docs/a.md"), Not(HasSubstr("app.py"))));
  shell("tomas", "git add app.py && git commit -qm 'Not ready'");
  place.write("tomas/hub/docs/b.md", "# B\n");
  exchange("tomas/hub");
  EXPECT_THAT(shared(), AllOf(Not(HasSubstr("b.md")), Not(HasSubstr("app.py"))));
}

TEST_F(ProceduresAmongCode, bring_the_work_to_a_colleague_and_leave_the_hub_on_its_branch) {
  const auto filled = [](std::string text) {
    for (const auto& [name, value] :
         {std::pair("<KEY>", "K-1"), {"<branch>", "K-1-blue"}, {"<start>", "origin/main"}}) {
      text = replace_all(text, name, value);
    }
    return text;
  };
  shell("tomas", filled(commands("tomas/hub", "implement-ai-card", "Implement")));
  place.write("tomas/.worktrees/K-1/app.py", "blue");
  const std::string procedure = shell("tomas/hub", "dovrask --project p playbook implement-ai-card");
  const std::size_t push = procedure.find("`git push -u") + 1;
  ASSERT_NE(push, 0u);
  shell("tomas/.worktrees/K-1", "git add -A && git commit -qm 'K-1: blue' && " +
                                    filled(procedure.substr(push, procedure.find('`', push) - push)));

  EXPECT_EQ(git(place / "tomas", {"status", "--short", "--branch"}), "## main...origin/main");
  exchange("ines/hub");
  EXPECT_EQ(git(place / "ines", {"show", "origin/K-1-blue:app.py"}), "blue");
  EXPECT_EQ(git(place / "ines", {"ls-files", "app.py"}), "");
  shell("ines", filled(commands("ines/hub", "review-card", "Read what was done")));
  EXPECT_EQ(place.read("ines/.worktrees/K-1-review/app.py"), "blue");
}

}  // namespace
}  // namespace tarnvel
