// Two people with a clone, a board and a machine each share a hub through one remote.

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/process.h"
#include "tests/agents/program.h"
#include "tests/support/agent.h"

namespace tarnvel {
namespace {

using ::testing::AllOf;
using testing::eventually;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

// Ends with `lines ` so that a test can put the range right behind it, as the one with the
// unreadable hub does with `1 to 7`.
constexpr std::string_view MERGED = "two versions of this file were merged and nobody has chosen yet: lines ";

std::string card(const std::string& key, const std::string& fields, const std::string& more = "") {
  return "---\ncard:\n  key: " + key + "\n" + fields + "---\n# " + key +
         "\n\n## Progress log\n- _2025-01-01 — made_\n" + more;
}

/// A clone and the machine that it lies on.
class Person {
 public:
  /// With `who` another computer of the person of that name.
  Person(const testing::Folder& around, std::string name, const std::string& who = "")
      : around_(around), name_(std::move(name)), who_(who.empty() ? name_ : who) {}
  /// The board ends well when it is asked to, which it does not after a sanitizer's finding.
  ~Person() {
    // Without a call of open_board() there is no child to end.
    if (!board_) return;
    board_->end_tree(60);
    EXPECT_EQ(board_->wait(), 0) << board_->error_output();
  }

  // `name_` is the folder and `who_` the person: `home` is a second clone of Ana's, whose commits
  // and claims still bear `ana`.
  fs::path clone() const { return around_ / name_; }
  // The path is joined as plain text, so `../elsewhere/code.c` climbs out of the clone into the
  // shared folder.
  fs::path write(const std::string& file, const std::string& text) const {
    return around_.write(name_ + "/" + file, text);
  }
  std::string read(const std::string& file) const { return around_.read(name_ + "/" + file); }

  /// What it prints; of a failed run its exit code stands behind that.
  std::string git(std::vector<std::string> words, const fs::path& folder = {}) const {
    // The `-c` settings hold for this one call. Git started by a shell gets none of them and needs
    // a name from the configuration.
    words.insert(words.begin(), {"git", "-c", "user.name=" + who_, "-c", "user.email=" + who_ + "@x"});
    return output(words, folder);
  }
  std::string dovrask(std::vector<std::string> words, const fs::path& folder = {}) const {
    words.insert(words.begin(), program());
    return output(words, folder);
  }

  /// As the procedures have it: what lies in the hub is committed, then the others' work is merged.
  std::string pull() const {
    // `--all` also takes up new and deleted files. With nothing to commit the next command fails,
    // which is ignored here: only what the pull prints is returned, and there the tests look for
    // `CONFLICT`.
    git({"add", "--all", "hub"});
    git({"commit", "-qm", "hub", "--", "hub"});
    return git({"pull", "--no-rebase", "--no-edit"});
  }
  // Git prints `rejected` when the remote has commits that this clone lacks, so a pull() has to
  // come first whenever somebody else has pushed.
  void push() const { EXPECT_THAT(git({"push", "-q"}), Not(HasSubstr("rejected"))); }

  void open_board() {
    // Port 0 lets the system choose a free one, so tests can run side by side; the real address is
    // known only from the first line that the board prints.
    board_.emplace(
        std::vector<std::string>{program(), "--hub", clone() / "hub", "board", "--no-open", "--port", "0"},
        machine());
    const std::string line = board_->read_line().value_or("");
    ASSERT_THAT(line, HasSubstr("http://")) << board_->error_output();
    // An address that ends in `/hub/x` becomes one that ends in `/api/hub/x/`, and routes such as
    // `card/K-1` are put right behind it.
    api_ = replace_all(line.substr(line.find("http://")), "/hub/", "/api/hub/") + "/";
  }
  std::string get(const std::string& route) const { return http_request("GET", api_ + route).body; }
  /// The status and the body.
  std::string post(const std::string& route, const Map& body) const {
    const HttpResponse response =
        http_request("POST", api_ + route, {{"Content-Type", "application/json"}}, json_line(body));
    // Three digits and a space stand before the body, so run_agent() finds the JSON from the fifth
    // character on.
    return std::to_string(response.status) + " " + response.body;
  }

 private:
  static std::string program() { return testing::tried_program(); }
  // Each clone gets a registry folder of its own, named after `name_`, so the hubs that one
  // machine knows stay unknown to the other, even when both belong to one person. Only the options
  // are changed, not the environment of the test itself.
  RunOptions machine(const fs::path& folder = {}) const {
    RunOptions options;
    options.cwd = folder.empty() ? clone() : folder;
    options.env = environment();
    (*options.env)["TARNVEL_REGISTRY_DIR"] = (around_ / (name_ + "-machine")).string();
    (*options.env)["TARNVEL_ACTOR"] = who_;
    return options;
  }
  std::string output(const std::vector<std::string>& words, const fs::path& folder) const {
    const RunResult result = run(words, machine(folder));
    // The code is put on without a separator and only after a failure. A test that compares the
    // whole output for equality therefore proves success too.
    return result.text() + (result.ok() ? "" : std::to_string(result.code));
  }

  // Only a reference: the folder has to outlive the person, whose destructor still waits for a
  // board that works in it.
  const testing::Folder& around_;
  std::string name_, who_;
  std::optional<Child> board_;
  std::string api_;
};

// Builds the shared state anew for each test: a bare `origin.git`, Ana's clone with the first
// commit pushed to it, and Ben's clone made from that. Changes travel between the two only through
// commits, push() and pull(), so a test that forgets one of these steps sees the old files in the
// other clone.
class Team : public ::testing::Test {
 protected:
  Team() {
    testing::git(folder.path(), {"init", "-q", "--bare", "-b", "main", "origin.git"});
    ana.write("code.c", "1\n");
    ana.write("hub/tarnvel.yml", "project: {id: shop, name: Shop, code: K}\nsections: [{name: a}]\n");
    // K-1 is free to be claimed: it is to do and nobody has it. K-2 is already to be tested, so
    // the board can accept it or send it back.
    ana.write("hub/cards/a/k-1.md",
              card("K-1", "  estimateHours: 1\n  task: Pay\n  status: To Do\n  assignee: nobody\n"));
    ana.write("hub/cards/a/k-2.md", card("K-2", "  estimateHours: 1\n  task: Cart\n  status: To Test\n"));
    // The files have to be there first: the push below needs a commit on `main`, and Ben's clone
    // gets just what that commit holds. The last test counts on this being one single commit.
    testing::make_repository(ana.clone());
    ana.git({"remote", "add", "origin", "../origin.git"});
    ana.git({"push", "-q", "-u", "origin", "main"});
    testing::git(folder.path(), {"clone", "-q", "origin.git", "ben"});
    // After this one call with `--hub` the tests name the hub by `--project shop`, even from
    // folders outside it.
    for (const Person* person : {&ana, &ben}) person->dovrask({"--hub", "hub", "summary"});
  }

  /// Both have written to the same card, and Ana has pulled.
  void conflict() {
    // Ben's claim has to reach the remote before Ana pulls. Her pull() then commits her own line
    // and merges, so the conflict arises in her clone and stays open there, while Ben's clone is
    // clean.
    EXPECT_THAT(ben.dovrask({"--project", "shop", "card", "start", "K-1"}),
                HasSubstr("committed and pushed"));
    ana.write("hub/cards/a/k-1.md", ana.read("hub/cards/a/k-1.md") + "- _2025-01-02 — in blue, please_\n");
    EXPECT_THAT(ana.pull(), HasSubstr("CONFLICT"));
  }

  // Declared before the people, so it is destroyed after them, when their boards have ended.
  testing::Folder folder;
  Person ana{folder, "ana"}, ben{folder, "ben"};
};

// Ana's board writes before, during and after a merge. Only the note on the card in conflict is
// refused; all others have to arrive in Ben's clone at the end.
TEST_F(Team, words_from_the_board_outlive_a_conflict_and_its_mending) {
  ASSERT_NO_FATAL_FAILURE(ana.open_board());
  // The cards start with one hour, so the first note on K-1 changes its front matter as well.
  const auto note = [&](const std::string& key, const std::string& words) {
    return ana.post("card/" + key, {{"set", Map{{"estimateHours", 2}}}, {"note", words}, {"actor", "ana"}});
  };
  EXPECT_THAT(ana.post("card/K-2", {{"action", "revise"}, {"note", "The sum is wrong"}, {"actor", "ana"}}),
              StartsWith("200"));
  EXPECT_THAT(note("K-1", "before the pull"), StartsWith("200"));
  // Ben has not seen Ana's note, so his claim builds on the first version of the card.
  ben.dovrask({"--project", "shop", "card", "start", "K-1"});
  EXPECT_THAT(ana.pull(), HasSubstr("CONFLICT"));

  // A refusal and not a silent loss: the answer names the lines and the command that ends the
  // merge.
  EXPECT_THAT(note("K-1", "lost"),
              AllOf(StartsWith("409"), HasSubstr(MERGED), HasSubstr(" commit --no-edit`")));
  // The merge is still open, but K-2 has no conflict, so it can be written to.
  EXPECT_THAT(note("K-2", "during the merge"), StartsWith("200"));
  EXPECT_THAT(ana.get("card/K-1/panel"), AllOf(HasSubstr("before the pull"), HasSubstr(MERGED)));
  // The board is asked again until it shows the conflict, since its overview may lag behind the
  // files.
  EXPECT_TRUE(eventually(
      [&] { return ana.get("board").find("k-1.md: " + std::string(MERGED)) != std::string::npos; }));

  std::string mended;
  const std::string both = ana.read("hub/cards/a/k-1.md");
  for (const std::string_view line : lines_lf(both)) {
    // Git puts a label behind the outer marks, so these are known by their start; the middle one
    // stands alone and is compared whole. All other lines stay, which keeps the words of both
    // sides.
    const bool is_mark = line.starts_with("<<<<<<<") || line == "=======" || line.starts_with(">>>>>>>");
    if (!is_mark) mended.append(line).append("\n");
  }
  ana.write("hub/cards/a/k-1.md", mended);
  // Adding the file tells git that its conflict is settled; without it the commit would be
  // refused. `--no-edit` takes the message that the merge has prepared, so no editor opens.
  ana.git({"add", "hub/cards/a/k-1.md"});
  ana.git({"commit", "--no-edit"});
  EXPECT_THAT(note("K-1", "after the merge"), StartsWith("200"));
  // Commits what the board has written since the merge; push() alone would leave that behind.
  ana.pull();
  ana.push();

  ben.pull();
  EXPECT_THAT(
      ben.read("hub/cards/a/k-1.md"),
      AllOf(HasSubstr(R"(assignee: "ben")"), HasSubstr("before the pull"), HasSubstr("after the merge")));
  EXPECT_THAT(ben.read("hub/cards/a/k-2.md"),
              AllOf(HasSubstr("The sum is wrong"), HasSubstr("during the merge")));
}

// Claiming and publishing have to be refused for the whole hub while a merge is open, also for
// cards that are not in conflict themselves.
TEST_F(Team, nothing_is_claimed_or_published_while_a_merge_is_open) {
  conflict();
  // Compared at the end: neither the refused claims nor the refused release may have made a
  // commit.
  const std::string head = ana.git({"rev-parse", "HEAD"});
  const auto start = [&](const std::string& key) {
    return ana.dovrask({"--project", "shop", "card", "start", key});
  };
  EXPECT_THAT(start("K-1"), AllOf(HasSubstr(MERGED), HasSubstr(" commit --no-edit`")));
  // K-2 has no marks in it, so here the open merge itself is the reason, not the card.
  EXPECT_THAT(start("K-2"), AllOf(HasSubstr("a merge is not finished"), HasSubstr(" commit --no-edit`")));
  EXPECT_THAT(
      ana.dovrask({"--project", "shop", "doctor"}),
      AllOf(HasSubstr("cards/a/k-1.md: " + std::string(MERGED)), HasSubstr("a merge is not finished")));
  EXPECT_THAT(ana.dovrask({"--project", "shop", "build"}),
              HasSubstr("cards/a/k-1.md: " + std::string(MERGED)));

  // With a finished note and a release that includes K-2, publishing has something to do, so the
  // refusal below is about the merge.
  ana.write("hub/cards/communications/rel-1.md", card("REL-1", "  type: release-note\n  status: Done\n"));
  ana.write("hub/releases/1/release.json", R"({"release": {"tag": "1", "include": ["K-2"]}})");
  ASSERT_NO_FATAL_FAILURE(ana.open_board());
  EXPECT_THAT(ana.post("release/1/publish", {}), HasSubstr("nothing was published: a merge is not finished"));
  // Refused before anything is written: K-2 must not be marked as released.
  EXPECT_THAT(ana.read("hub/cards/a/k-2.md"), Not(HasSubstr("releasedIn")));
  EXPECT_EQ(ana.git({"rev-parse", "HEAD"}), head);
}

// Pushing the claim would push Ben's earlier commit along with it. The claim is therefore kept on
// his computer, and the answer names the commit that stands in the way.
TEST_F(Team, a_claim_takes_no_unfinished_code_along) {
  ben.write("code.c", "half\n");
  ben.git({"commit", "-qam", "Half of it"});
  EXPECT_THAT(ben.dovrask({"--project", "shop", "card", "start", "K-1"}),
              AllOf(HasSubstr("✔ K-1 → In Progress · ben\n  Pay\nnot pushed"), HasSubstr("Half of it")));
  // `ls-remote` begins its line with the commit's id. The first 40 characters of Ana's HEAD are
  // that id without the line end, and she has not moved since the fixture's push, so equality
  // means that nothing was published.
  EXPECT_THAT(ana.git({"ls-remote", "origin", "main"}),
              StartsWith(ana.git({"rev-parse", "HEAD"}).substr(0, 40)));
  EXPECT_THAT(ben.dovrask({"--project", "shop", "doctor"}),
              AllOf(HasSubstr("1 change is only on this computer"), HasSubstr("Half of it")));
}

// The move is not committed when the claim is made. If the claim committed only the new path, Ben
// would pull a second file with the key K-1 beside the old one, and his claim would meet a doubled
// key instead of Ana's name.
TEST_F(Team, a_card_that_was_moved_and_claimed_is_there_once) {
  fs::create_directory(ana.clone() / "hub/cards/a/shop");
  fs::rename(ana.clone() / "hub/cards/a/k-1.md", ana.clone() / "hub/cards/a/shop/k-1.md");
  EXPECT_THAT(ana.dovrask({"--project", "shop", "card", "start", "K-1"}), HasSubstr("committed and pushed"));
  ben.pull();
  EXPECT_THAT(ben.dovrask({"--project", "shop", "card", "start", "K-1"}), HasSubstr("K-1 is held by ana"));
}

TEST_F(Team, a_claim_that_nobody_got_can_still_be_shared) {
  const auto start = [&] { return ben.dovrask({"--project", "shop", "card", "start", "K-1"}); };
  // Git refuses to change the index while this file exists, so the claim is written to the card
  // but cannot be committed.
  const fs::path busy = ben.write(".git/index.lock", "");
  EXPECT_THAT(start(), HasSubstr("✔ K-1 → In Progress · ben\n  Pay\ngit add failed"));
  fs::remove(busy);
  // Ana's push moves the remote on, so Ben's next push is bound to be rejected.
  ana.write("hub/docs/plan.md", "Hers\n");
  ana.pull();
  ana.push();
  ben.write("hub/cards/a/k-2.md", ben.read("hub/cards/a/k-2.md") + "- _2025-01-02 — his note_\n");
  // `·` instead of `✔`: the card is Ben's already, and the call only tries to share it again. The
  // commands are expected in the order in which they have to run: add, pull, push.
  EXPECT_THAT(start(),
              AllOf(StartsWith("· K-1 → In Progress · ben"), HasSubstr("! [rejected]"),
                    HasSubstr("To share it:\n      git -C "), HasSubstr(" add --all "),
                    HasSubstr(" pull --no-rebase --ff --no-edit\n      git -C "), HasSubstr(" push\n")));
  EXPECT_THAT(start(),
              AllOf(StartsWith("· K-1 → In Progress · ben"), HasSubstr("To share it:\n      git -C ")));
  // The same steps as the told ones, done by hand.
  ben.pull();
  ben.push();
  // Equality shows that no advice is left and that the run succeeded, since a failure would add
  // its exit code.
  EXPECT_EQ(start(), "· K-1 → In Progress · ben\n  Pay\n");
}

// Takes the commands that the doctor tells and runs them as a person would who copies them into a
// shell.
TEST_F(Team, the_told_commands_share_a_hub_with_a_linked_folder) {
  // The shell below runs git without the `-c` settings of Person::git(), so the clone itself has
  // to say who commits.
  for (const char* setting : {"user.name", "user.email"}) ana.git({"config", setting, "ana"});
  ana.write("manual/a.md", "Hers\n");
  // The target is read from `hub/`, so it is `manual/` in the clone. Git stores the link and not
  // what it leads to: `a.md` is committed only if its own folder is added too.
  fs::create_directory_symlink("../manual", ana.clone() / "hub/docs");
  const auto doctor = [&] { return ana.dovrask({"--project", "shop", "doctor"}); };
  const std::string told = doctor();
  // Stops at the first command that fails; otherwise the exit code would be that of the last one
  // alone.
  std::string commands = "set -e\n";
  for (const std::string_view line : lines_lf(told)) {
    // Six spaces set the commands apart from the prose around them.
    if (line.starts_with("      ")) commands += std::string(line) + "\n";
  }
  EXPECT_THAT(commands, HasSubstr(" add --all "));
  // Runs in the folder of the test, not in the clone, so the commands have to name their folder
  // themselves.
  const RunResult shared = run({"sh", "-c", commands});
  EXPECT_TRUE(shared.ok()) << shared.text();
  EXPECT_THAT(doctor(), Not(HasSubstr("only on this computer")));
}

TEST_F(Team, a_claim_on_a_branch_of_ones_own_says_that_nobody_sees_it) {
  const auto note =
      HasSubstr("⚠ The hub's checkout is on the branch cache: the others see what is done here");
  // Only Ben leaves `main`. Ana claims the same card there without the warning, which shows that
  // it hangs on the branch and not on the claim.
  ben.git({"switch", "-q", "-c", "cache"});
  EXPECT_THAT(ben.dovrask({"--project", "shop", "card", "start", "K-1"}), note);
  EXPECT_THAT(ana.dovrask({"--project", "shop", "card", "start", "K-1"}), Not(note));
  ben.git({"fetch", "-q"});
  EXPECT_THAT(ben.dovrask({"--project", "shop", "doctor"}), note);
}

/// The manager has two computers, and the agent that the board starts on one of them shares the hub as the
/// procedures have it.
class TwoComputers : public Team {
 protected:
  // Adds a story and a third clone to what Team has built. `home` as a member only holds names, so
  // its folder may be made here, after the story is on the remote. In the end all three clones
  // hold the same story.
  TwoComputers() {
    // Her agent's commits bear her name.
    ana.git({"config", "user.name", "ana"});
    ana.git({"config", "user.email", "ana@x"});
    ana.write(STORY, story("Blue.\n\nLarge.\n\nRound."));
    ana.pull();
    ana.push();
    testing::git(folder.path(), {"clone", "-q", "origin.git", "home"});
    ben.pull();
  }

  // The words are three paragraphs with blank lines between them, so git can merge a change to the
  // first with one to the third, but not two changes to the same one.
  static std::string story(const std::string& words) {
    return card("ST-1", "  type: story\n  scope: changed\n",
                "\n## 📝 Request\n\n**By:** ana · **On:** 2025-01-01\n\n" + words + "\n\n## Plan\n");
  }
  // Replaces the whole story, so `words` has to repeat the paragraphs that this person did not
  // mean to change.
  static void writes(const Person& person, const std::string& words) {
    person.write(STORY, story(words));
    person.pull();
    person.push();
  }
  /// What the job told, once it has ended.
  std::string run_agent(const std::string& more = "true", const std::string& route = "jobs",
                        const Map& request = {{"message", "Plan the other story"}}) const {
    // The parts are joined by `;`, so a commit with nothing in it or a pull with a conflict does
    // not keep the rest from running. `more` stands between pull and push, where a merge can be
    // finished; `true` does nothing.
    const std::string share =
        "git add --all hub; git commit -qm Work -- hub; git pull -q --no-rebase --no-edit; " + more +
        "; git push -q";
    // Has to be set before the job starts: first the agent runs the command, then it says that it
    // is done.
    agent.plan({{{"run", share}}, {{"say", "Done."}}});
    const std::string started = ana.post(route, request);
    EXPECT_THAT(started, StartsWith("200"));
    // Skips the status and the space that post() puts before the body.
    const std::string job = json_parse(started.substr(4)).get("job").text();
    std::string poll;
    EXPECT_TRUE(eventually([&] {
      // Jobs from the other route are looked up under `breakdown/`. The last answer stays in
      // `poll`, so the caller gets the one that ended the wait.
      poll = ana.get((route == "jobs" ? "jobs/" : "breakdown/") + job);
      return json_parse(poll).get("status").text() != "running";
    }));
    return poll;
  }

  static constexpr const char* STORY = "hub/cards/a/st-1/st-1.md";
  testing::FakeAgent agent;
  Person home{folder, "home", "ana"};
};

// The request changes while the agent runs, but through its pull. The board must not take that for
// the agent's own writing and put the old words back.
TEST_F(TwoComputers, what_the_manager_wrote_on_the_other_one_survives_her_agent) {
  ASSERT_NO_FATAL_FAILURE(ana.open_board());
  writes(home, "Green.\n\nLarge.\n\nRound.");
  EXPECT_THAT(run_agent(), Not(HasSubstr("request guard")));
  EXPECT_EQ(ana.read(STORY), story("Green.\n\nLarge.\n\nRound."));
}

TEST_F(TwoComputers, what_two_people_changed_stands_there_when_an_agent_has_merged_it) {
  ASSERT_NO_FATAL_FAILURE(ana.open_board());
  ana.write(STORY, story("Navy.\n\nLarge.\n\nRound."));
  // Ben starts from `Blue` and changes the third paragraph; Ana's change to the first is not
  // committed yet. The agent's commit and pull bring both together as `Navy`, `Large`, `Square`.
  writes(ben, "Blue.\n\nLarge.\n\nSquare.");
  EXPECT_THAT(run_agent(), Not(HasSubstr("request guard")));
  const std::string both = story("Navy.\n\nLarge.\n\nSquare.");
  EXPECT_EQ(ana.read(STORY), both);
  ben.pull();
  EXPECT_EQ(ben.read(STORY), both);

  // Now git cannot do it by itself: the next agent finds the merge open, and takes the marks out.
  ana.write(STORY, story("Navy.\n\nTiny.\n\nSquare."));
  // Now both change the second paragraph, so the agent's pull stops with marks in the story and
  // leaves the merge open.
  writes(home, "Navy.\n\nHuge.\n\nSquare.");
  EXPECT_THAT(run_agent(), Not(HasSubstr("request guard")));
  EXPECT_THAT(ana.read(STORY), AllOf(HasSubstr("Tiny.\n=======\nHuge.")));
  // Deletes the three marks and keeps `Tiny.` and `Huge.`, then ends the merge. In this run git
  // turns down the commit of a named path and the pull, because a merge is open, so the marks are
  // still there when `sed` starts.
  const std::string choose = std::string("sed -i -e '/^<<<<<<< /d' -e '/^=======$/d' -e '/^>>>>>>> /d' ") +
                             STORY + "; git add hub; git commit -q --no-edit";
  EXPECT_THAT(run_agent(choose), Not(HasSubstr("request guard")));
  ben.pull();
  EXPECT_EQ(ben.read(STORY), story("Navy.\n\nTiny.\nHuge.\n\nSquare."));
}

// The agent only shares the hub and says `Done.`, so the line about the new plan and the removed
// `scope: changed` are the program's own changes. They have to reach Ben as well, not just stay in
// Ana's clone.
TEST_F(TwoComputers, a_plan_made_anew_reaches_the_others_whole) {
  ASSERT_NO_FATAL_FAILURE(ana.open_board());
  const std::string told =
      run_agent("true", "hierarchy", {{"action", "scope-replan"}, {"key", "ST-1"}, {"actor", "ana"}});
  EXPECT_THAT(told, AllOf(HasSubstr(R"("status": "done")"), Not(HasSubstr("⚠"))));
  ben.pull();
  EXPECT_THAT(ben.read(STORY),
              AllOf(HasSubstr("re-planned after the scope change by ana"), Not(HasSubstr("scope: changed"))));
}

TEST_F(TwoComputers, the_board_says_that_nobody_looks_at_a_branch) {
  const std::string note = "The hub's checkout is on the branch cache: the others see what is done here";
  ASSERT_NO_FATAL_FAILURE(ana.open_board());
  ana.git({"switch", "-q", "-c", "cache"});
  // Gives the branch a counterpart on the remote, without which the agent's plain pull and push
  // would fail.
  ana.git({"push", "-q", "-u", "origin", "cache"});
  run_agent();
  // Gives the second agent something to commit and push on the branch.
  ana.write("hub/docs/plan.md", "Hers\n");
  run_agent();
  EXPECT_TRUE(eventually([&] { return ana.get("board").find(note) != std::string::npos; }));
  for (const char* command : {"doctor", "build"}) {
    EXPECT_THAT(ana.dovrask({"--project", "shop", command}), HasSubstr(note)) << command;
  }
}

// A work tree has its own copy of the hub on its own branch. A claim made from inside it has to go
// to the hub of the clone that it belongs to, where the others see it.
TEST_F(Team, work_trees_lead_to_the_hub_itself) {
  ben.git({"worktree", "add", "-q", "-b", "K-1", ".work/K-1"});
  const fs::path tree = ben.clone() / ".work/K-1";
  ben.dovrask({"--hub", "hub", "summary"}, tree);
  // A second clone with the same project id, known to the same machine: the folder in which a
  // command starts has to decide between them.
  testing::git(folder.path(), {"clone", "-q", "origin.git", "ben-2"});
  ben.dovrask({"--hub", folder / "ben-2/hub", "summary"});

  EXPECT_THAT(
      ben.dovrask({"--project", "shop", "card", "start", "K-1"}, tree),
      AllOf(HasSubstr("committed and pushed"), HasSubstr("in the hub " + (ben.clone() / "hub").string())));
  EXPECT_THAT(ben.read("hub/cards/a/k-1.md"), HasSubstr(R"(assignee: "ben")"));
  // The copy in the tree stays as it was checked out.
  EXPECT_THAT(ben.read(".work/K-1/hub/cards/a/k-1.md"), HasSubstr("assignee: nobody"));
  // This folder belongs to neither clone, so nothing decides between the two hubs and the call is
  // refused.
  EXPECT_THAT(ben.dovrask({"--project", "shop", "whoami"}, folder.path()), HasSubstr("is ambiguous"));

  ben.write(".work/K-1/code.c", "2\n");
  ben.git({"commit", "-qam", "K-1: pay"}, tree);
  ben.git({"push", "-q", "-u", "origin", "K-1"}, tree);
  ana.pull();
  // The range lists what the branch has beyond `main`: the code travels on the branch, the claim
  // on `main`.
  EXPECT_THAT(ana.git({"log", "--format=%s", "origin/main..origin/K-1"}), HasSubstr("K-1: pay"));
  EXPECT_THAT(ana.read("hub/cards/a/k-1.md"), HasSubstr(R"(assignee: "ben")"));
}

// Marks that people write as text must not lock a card, while those of a real merge still have to.
TEST_F(Team, who_writes_about_a_conflict_can_go_on_writing) {
  ASSERT_NO_FATAL_FAILURE(ana.open_board());
  const auto save = [&](const std::string& body) {
    return ana.post("card/K-1", {{"body", body}, {"actor", "ana"}});
  };
  const std::string words = "Git shows:\n\n<<<<<<< HEAD\nours\n=======\ntheirs\n>>>>>>> 1c2d3e4\n";
  // Written past the board, so here the marks stand at the start of their lines.
  ana.write("hub/cards/a/k-2.md", card("K-2", "  status: To Test\n", words));
  EXPECT_THAT(save("# K-1\n\n" + words), StartsWith("200"));
  // The board stores the line with a space before it, so it no longer begins as git's own mark
  // does.
  EXPECT_THAT(ana.read("hub/cards/a/k-1.md"), HasSubstr("\n <<<<<<< HEAD\n"));
  for (const char* key : {"card/K-1", "card/K-2"}) {
    EXPECT_THAT(ana.post(key, {{"set", Map{{"estimateHours", 2}}}, {"actor", "ana"}}), StartsWith("200"));
  }
  EXPECT_THAT(ana.dovrask({"--project", "shop", "doctor"}),
              AllOf(HasSubstr("To share:"), Not(HasSubstr("nobody has chosen"))));
  ana.pull();
  ana.push();

  // A real one is mended on the board.
  ben.pull();
  // Needs the pull above: Ben's claim has to build on the card that Ana has just pushed.
  conflict();
  // In a real conflict a text that still has marks is refused; one without them settles it.
  EXPECT_THAT(save("# K-1\n\n" + words), StartsWith("409"));
  EXPECT_THAT(save("# K-1\n\nBoth.\n"), StartsWith("200"));
}

// The other clone has the same project id and can be read. Falling back to it would claim the card
// in the wrong place, so the command has to stop at the broken file.
TEST_F(Team, an_unreadable_hub_leads_to_no_other_clone) {
  testing::git(folder.path(), {"clone", "-q", "origin.git", "ben-2"});
  ben.dovrask({"--hub", folder / "ben-2/hub", "summary"});
  const std::string yaml = ben.read("hub/tarnvel.yml");
  // The file has two lines. With the marks around and between two copies they make 1 + 2 + 1 + 2 +
  // 1 = 7, hence `1 to 7` below.
  ben.write("hub/tarnvel.yml", "<<<<<<< HEAD\n" + yaml + "=======\n" + yaml + ">>>>>>> 1c2d3e4\n");
  for (const fs::path& start : {ben.clone(), ben.clone() / "hub/cards"}) {
    EXPECT_THAT(
        ben.dovrask({"--project", "shop", "card", "start", "K-1"}, start),
        AllOf(HasSubstr("ben/hub/tarnvel.yml: " + std::string(MERGED) + "1 to 7"), Not(HasSubstr("✔"))));
  }
  // From outside both clones the broken hub is still named, rather than the readable one being
  // taken.
  const fs::path elsewhere = ben.write("../elsewhere/code.c", "").parent_path();
  EXPECT_THAT(ben.dovrask({"--project", "shop", "card", "start", "K-1"}, elsewhere),
              HasSubstr("ben/hub/tarnvel.yml: " + std::string(MERGED)));
  // Empty output means that nothing in the other clone was changed or added.
  EXPECT_EQ(testing::git(folder / "ben-2", {"status", "--porcelain"}), "");
}

TEST_F(Team, a_member_joins_with_one_command) {
  // Cem has no clone yet, so the first command runs in the shared folder and makes the one that
  // his later calls start in.
  const Person cem(folder, "cem");
  EXPECT_THAT(cem.dovrask({"clone", folder / "origin.git", "cem"}, folder.path()), HasSubstr("cem/hub\n"));
  EXPECT_THAT(cem.dovrask({"--project", "shop", "card", "start", "K-1"}), HasSubstr("committed and pushed"));
  // The remote now points to a branch that does not exist. Git by itself would then check out
  // nothing, but the command still has to find the hub.
  testing::git(folder / "origin.git", {"symbolic-ref", "HEAD", "refs/heads/nobody-pushed-it"});
  EXPECT_THAT(cem.dovrask({"clone", folder / "origin.git", "eva"}, folder.path()), HasSubstr("eva/hub\n"));

  ana.write("hub-2/tarnvel.yml", "project: {id: other}\n");
  ana.git({"add", "."});
  // A clone gets only what is committed, so the second hub has to be.
  ana.git({"commit", "-qm", "another hub"});
  EXPECT_THAT(cem.dovrask({"clone", ana.clone(), "dora"}, folder.path()),
              HasSubstr("several hubs, hub-2 and hub"));
  // The refusal leaves no half-made folder behind.
  EXPECT_FALSE(tarnvel::exists(folder / "dora"));
}

// Git can merge two moves or two new lines without a conflict and so leave a thing there twice.
// Commands have to refuse such a card, and the doctor has to name each place.
TEST_F(Team, what_a_merge_has_doubled_is_named_and_refused) {
  ana.write("hub/cards/a/pay/k-3.md", card("K-3", "  task: Pay later\n  parent: K-9\n"));
  ana.write("hub/cards/a/list/k-3.md", card("K-3", "  task: List\n  status: To Do\n  status: Done\n"));
  ana.write("hub/tarnvel.yml", ana.read("hub/tarnvel.yml") + "labels: [ana]\nlabels: [ben]\n");
  // The first call writes the key in small letters and still has to meet both cards.
  for (const std::vector<std::string>& words : std::vector<std::vector<std::string>>{
           {"card", "start", "k-3"},
           {"card", "context", "K-3"},
           {"card", "classify", "K-3", "--kind", "fix", "--user-facing", "no"}}) {
    std::vector<std::string> call = {"--project", "shop"};
    call.insert(call.end(), words.begin(), words.end());
    EXPECT_THAT(ana.dovrask(call),
                HasSubstr("K-3 is the key of 2 cards: cards/a/list/k-3.md, cards/a/pay/k-3.md"));
  }
  EXPECT_THAT(ana.dovrask({"--project", "shop", "doctor"}),
              AllOf(HasSubstr("labels stands twice, in lines 3 and 4"), HasSubstr("moved twice"),
                    HasSubstr("cards/a/list/k-3.md: card.status stands twice, in lines 5 and 6"),
                    HasSubstr("no card is called K-9, the parent of K-3")));
}

TEST_F(Team, an_accepted_card_is_reopened_by_a_person_only) {
  ana.write("hub/cards/a/k-2.md", card("K-2", "  status: Done\n"));
  EXPECT_THAT(ana.dovrask({"--project", "shop", "card", "start", "K-2"}),
              StartsWith("K-2 is accepted — a person reopens it on the board"));
  // One line for each commit: there is still only the fixture's, so the refused claim committed
  // nothing.
  const RunResult unchanged = run({"git", "-C", ana.clone(), "log", "--oneline"});
  EXPECT_EQ(std::ranges::count(unchanged.out, '\n'), 1);
}

}  // namespace
}  // namespace tarnvel
