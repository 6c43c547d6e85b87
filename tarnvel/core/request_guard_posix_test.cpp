// A person's words and an agent's, in all the ways in which git brings words.

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/request_guard.h"
#include "tests/support/folder.h"

namespace tarnvel::request {
namespace {

/// In a folder whose name git quotes.
const std::string CARD = "hub/cards/\"a\\/k-1.md";

const std::string BEN = R"(
ben() {
  git clone -q . ../ben
  cd ../ben
  git config user.name Ben
  git config user.email ben@example.test
}
)";

std::string story(const std::string& words) {
  return "---\ncard:\n  key: K-1\n---\n# Login\n\n" + render_request_block("Ana", "2025-03-01", words) +
         "\n## Plan\n\nSteps.\n\n## Progress log\n- _2025-03-01 — created by Ana_\n";
}

/// Runs lines of a shell and fails the test when one of them fails. `$CARD` is the card, and `ben` goes to a
/// new clone of Ben's.
void sh(const fs::path& folder, const std::string& lines) {
  const RunResult result = run({"sh", "-ec", "CARD='" + CARD + "'\n" + BEN + lines}, {.cwd = folder});
  EXPECT_TRUE(result.ok()) << lines << "\n" << result.text();
}

/// The clone "ana" is on the branch main, which says Blue and has said Teal. Her branch "hers" says Green,
/// and so does by now the main that she shares with Ben.
void make_clone(const testing::Folder& folder) {
  folder.write("ana/hub/tarnvel.yml", "project: {id: p, name: P}\n");
  folder.write("ana/" + CARD, story("First.\n\nLarge."));
  sh(folder / "ana", R"(
git init -q -b main --template=
git config user.name Ana
git config user.email ana@example.test
git config maintenance.auto false
git add .
git commit -qm First
sed -i s/First/Teal/ $CARD
git commit -qam Teal
git branch old
git commit -q --amend -m 'The same on another branch'
sed -i s/Teal/Blue/ $CARD
git commit -qam Blue
git clone -q --bare --template= . ../shared.git
git remote add origin "$PWD/../shared.git"
git fetch -q
git branch -q -u origin/main
git clone -q --template= ../shared.git ../ben
git switch -q -c hers
sed -i s/Blue/Green/ $CARD
git commit -qam Green
git switch -q main
cd ../ben
sed -i s/Blue/Green/ $CARD
git -c user.name=Ben -c user.email=ben@example.test commit -qam Green
git push -q
git rev-parse main > ../news
echo "$PWD/../shared.git/objects" > ../ana/.git/objects/info/alternates)");
}

struct Way {
  const char* commands;
  bool leaves_words = false;     // of hers behind, which has to be mended
  bool makes_no_commit = false;  // so that nobody knows what an agent has written over
  const char* before = "";       // the job
};
constexpr Way WAYS[] = {
    {"git merge -q --no-edit hers"},
    {"git merge -q --no-edit --no-ff hers"},
    {"git merge -q --no-edit -s ours hers", true},
    {"git merge -q --squash hers; git commit -qm Hers; git branch -qD hers"},
    {"git cherry-pick hers"},
    {"git cherry-pick -n hers", false, true},
    {"git rebase -q hers"},
    {"git rebase -q main hers"},
    {"git reset -q --hard hers"},
    {"git switch -q hers"},
    {"git checkout -q hers -- $CARD", false, true},
    {"git stash pop -q", false, true, "git checkout -q hers -- .; git stash -q; git branch -qD hers"},
    {"git worktree add -q ../tree; git -C ../tree merge -q --no-edit hers; git merge -q --no-edit tree"},
    {"git pull -q --no-rebase --no-edit"},
    {"git pull -q --rebase"},
    {"git pull -q --no-rebase --squash; git commit -qm News"},
    {"git fetch -q; git reset -q --hard origin/main"},
    {"git fetch -q; git checkout -q origin/main -- $CARD", false, true},
};

struct Agent {
  const char* before;  // the way is gone
  const char* after;
  bool is_wrong = false, rewords = false;
};
constexpr Agent AGENTS[] = {
    {"true", "true"},
    {"echo '- _done_' >> hub/log.md; git add hub; git commit -qm Work", "true"},
    {"true", "sed -i '/^Large/a Red.' $CARD; git commit -qam Work", true},
    {"true", "sed -i -E 's/^(Green|Blue).$/Red./' $CARD; git commit -qam Work", true, true},
    {"true", "sed -i -E 's/^(Green|Blue).$/Teal./' $CARD; git commit -qam Work", true, true},
};

/// What a job does in a copy of that clone: the words that stand there then, and whether somebody was warned.
std::string play(const testing::Folder& base, const std::string& before, const std::string& job,
                 const std::string& later = "") {
  const testing::Folder folder;
  sh(folder.path(), "cp -r " + base.path().string() + "/ana .\ncd ana\n" + before);
  const fs::path clone = folder / "ana";
  const RequestSnapshot snap = snapshot(clone / "hub");
  sh(clone, job);
  std::string told = enforce(clone / "hub", snap, "j1").empty() ? "" : ", told";
  const auto words = [&] {
    const std::optional<RequestWords> found =
        request_words(folder.read("ana/" + CARD) + folder.read("ana/hub/cards/b/k-1.md") +
                      folder.read("ana/hub/cards/b/k-2.md"));
    return found ? replace_all(found->text, "\n\n", " ") : "none";
  };
  told = words() + told;
  if (later.empty()) return told;
  sh(clone, later);
  return told + "; then " + words();
}

TEST(RequestGuardAndGit, a_persons_words_stand_and_an_agents_go_in_whatever_way_they_came) {
  const testing::Folder base;
  make_clone(base);
  const std::string share = "git commit -qam Shared || true; git merge -q --no-edit " + base.read("news");
  parallel_for(std::size(WAYS) * std::size(AGENTS), [&](std::size_t i) {
    const Way& way = WAYS[i / std::size(AGENTS)];
    const Agent& agent = AGENTS[i % std::size(AGENTS)];
    const std::string job = std::string(agent.before) + "\n" + way.commands + "\n" + agent.after;
    const std::string words = way.makes_no_commit && agent.rewords ? "Blue. Large." : "Green. Large.";
    const std::string told = way.leaves_words || agent.is_wrong ? ", told" : "";
    EXPECT_EQ(play(base, way.before, job, share), words + told + "; then Green. Large.") << job;
  });
}

TEST(RequestGuardAndGit, knows_whose_words_they_are_wherever_the_card_and_the_clone_lie) {
  struct Scene {
    const char *before, *job, *words;
  };
  constexpr Scene SCENES[] = {
      // She has moved the story while Ben wrote in it.
      {"mkdir hub/cards/b; mv $CARD hub/cards/b",
       "git add .; git commit -qm Work; git pull -q --no-rebase --no-edit", "Green. Large."},
      {"ben; sed -i 's/Login/Sign in/; s/Blue/Pink/' $CARD; git commit -qam Pink; cd ../ana; mkdir "
       "hub/cards/b; mv $CARD hub/cards/b",
       "git add .; git commit -qm Work; git pull -q --no-rebase --no-edit ../ben main", "Pink. Large."},
      {"ben; sed -i s/Blue/Pink/ $CARD; git commit -qam Pink; cd ../ana; mkdir hub/cards/b; sed 's/# "
       "Login/# Sign in/' $CARD > hub/cards/b/k-1.md; rm $CARD",
       "git add .; git commit -qm Work; git pull -q --no-rebase --no-edit ../ben main", "Pink. Large."},
      {"true",
       "mkdir hub/cards/b; sed 's/# Login/# Sign in/; s/Blue/Red/' $CARD > hub/cards/b/k-1.md; rm $CARD",
       "Blue. Large., told"},
      // The agent gives the story a new key, or has changed it while Ben did.
      {"true", "mkdir hub/cards/b; sed 's/K-1/K-2/; s/Blue/Red/' $CARD > hub/cards/b/k-2.md; rm $CARD",
       "Blue. Large., told"},
      {"sed -i '/created by/d' $CARD; git commit -qam 'No log'",
       "mkdir hub/cards/b; sed 's/K-1/K-2/; s/Blue/Red/' $CARD > hub/cards/b/k-2.md; rm $CARD",
       "Blue. Large., told"},
      {"ben; mkdir hub/cards/b; sed s/K-1/K-2/ $CARD > hub/cards/b/k-2.md; rm $CARD; git add .; git commit "
       "-qm 'A new key'",
       "sed -i s/Blue/Red/ $CARD; git commit -qam Work; git pull -q --no-rebase --no-edit ../ben main",
       "Blue. Large., told"},
      // She has given it a new key while Ben wrote in the old file.
      {"ben; sed -i s/Blue/Pink/ $CARD; git commit -qam Pink; cd ../ana; mkdir hub/cards/b; sed s/K-1/K-2/ "
       "$CARD > hub/cards/b/k-2.md; rm $CARD; git add .; git commit -qm 'A new key'",
       "git pull -q --no-rebase --no-edit ../ben main", "Pink. Large."},
      // Git takes her new story for the one that she has deleted, and puts into it what Ben wrote there.
      {"ben; sed -i '/^Large/a Square.' $CARD; git commit -qam Square; cd ../ana; mkdir hub/cards/b; sed "
       "'s/K-1/K-2/; s/Login/Fees/; s/Blue/Gray/' $CARD > hub/cards/b/k-2.md; rm $CARD; git add .; git "
       "commit -qm Fees",
       "git pull -q --no-rebase --no-edit ../ben main; grep -q Square hub/cards/b/k-2.md",
       "Gray. Large., told"},
      // She has reworded what Ben's merge brings back to her, an agent's words among it.
      {"cp $CARD ../new; git rm -q $CARD; git commit -qm Later; ben; git commit -q --allow-empty -m His; cd "
       "../ana; mkdir -p \"${CARD%/*}\"; cp ../new $CARD; git add .; git commit -qm New; cd ../ben; git "
       "pull -q --no-rebase --no-edit; cd ../ana; sed -i s/Blue/Navy/ $CARD; git commit -qam Navy",
       "git pull -q --no-rebase --no-edit ../ben main", "Navy. Large."},
      {"ben; git commit -q --allow-empty -m His; cd ../ana; sed -i s/Blue/Red/ $CARD; git commit -qam Work; "
       "cd ../ben; git pull -q --no-rebase --no-edit; cd ../ana; sed -i s/Red/Blue/ $CARD",
       "git commit -qam Work; git pull -q --no-rebase --no-edit ../ben main", "Blue. Large."},
      {"ben; sed -i '/^Large/a Square.' $CARD; git commit -qam His; cd ../ana; sed -i s/Blue/Red/ $CARD; "
       "git commit -qam Work; cd ../ben; git pull -q --no-rebase --no-edit; cd ../ana; sed -i s/Red/Blue/ "
       "$CARD",
       "git commit -qam Work; git pull -q --no-rebase --no-edit ../ben main", "Blue. Large.\nSquare."},
      // Ben has merged, and kept her words only.
      {"ben; sed -i '/^Large/a Square.' $CARD; git commit -qam His; cd ../ana; sed -i s/Blue/Navy/ $CARD; "
       "git commit -qam Navy; cd ../ben; git pull -q --no-rebase --no-commit; git checkout -q origin/main "
       "-- $CARD; git commit -qm Hers; cd ../ana; sed -i s/Navy/Pink/ $CARD; git commit -qam Pink",
       "git pull -q --no-rebase --no-edit ../ben main", "Pink. Large."},
      {"ben; sed -i '/^## 📝/,/^Large/d' $CARD; git commit -qam None", "git pull -q ../ben main", "none"},
      // Each has merged what the other had before.
      {"ben; sed -i '/^Large/a Square.' $CARD; git commit -qam His; cd ../ana; sed -i s/Blue/Navy/ $CARD; "
       "git commit -qam Navy; git fetch -q ../ben main; cd ../ben; git pull -q --no-rebase --no-edit; sed -i "
       "/Square/d $CARD; git commit -qam Less; cd ../ana; git merge -q --no-edit FETCH_HEAD",
       "git pull -q --no-rebase --no-edit ../ben main", "Navy. Large."},
      // Ben has deleted the story, and the agent keeps it.
      {"ben; git rm -q $CARD; git commit -qm Gone",
       "echo - >> $CARD; git commit -qam Work; git pull -q --no-rebase ../ben main || git add .; git commit "
       "-qm Kept",
       "Blue. Large."},
      // Ben has merged two versions and chosen his own; the agent takes the other.
      {"ben; sed -i s/Blue/Pink/ $CARD; git commit -qam Pink; git merge -q -s ours --no-edit origin/hers",
       "git pull -q ../ben main; sed -i s/Pink/Green/ $CARD", "Pink. Large., told"},
      // An older checkout is brought up to date.
      {"git switch -q -c work main~1", "git merge -q main", "Blue. Large."},
      {"git switch -q -c work main~1", "git merge -q main; sed -i s/Blue/Teal/ $CARD", "Blue. Large., told"},
      // She has gone on herself, in another line than on her branch.
      {"sed -i s/Large/Huge/ $CARD; git commit -qam Huge", "git merge -q --squash hers; git commit -qm Hers",
       "Green. Huge."},
      {"sed -i s/Large/Huge/ $CARD", "git stash -q; git merge -q hers; git stash pop -q", "Green. Huge."},
      {"sed -i s/Large/Huge/ $CARD; git commit -qam Huge", "git checkout -q hers -- $CARD",
       "Green. Huge., told"},
      {"sed -i s/Large/Huge/ $CARD; git commit -qam Huge", "git cherry-pick hers; sed -i s/Huge/Large/ $CARD",
       "Green. Huge., told"},
      // On her branch she has come back to the words that it began with, and gone on from there.
      {"git switch -q hers; sed -i s/Green/Blue/ $CARD; git commit -qam Back; sed -i s/Blue/Pink/ $CARD; "
       "git commit -qam Pink; git switch -q main; sed -i s/Large/Huge/ $CARD; git commit -qam Huge",
       "git merge -q --no-edit hers; sed -i '/^Huge/a Red.' $CARD", "Pink. Huge., told"},
      // Git leaves the choice between two of her versions.
      {"sed -i s/Blue/Navy/ $CARD; git commit -qam Navy",
       "git cherry-pick hers || sed -i 's/^>>>>>>>.*/>>>>>>> hers/' $CARD",
       "<<<<<<< HEAD\nNavy.\n=======\nGreen.\n>>>>>>> hers Large."},
      {"sed -i s/Blue/Navy/ $CARD; git commit -qam Navy",
       "git rebase -q hers || sed -i 's/^>>>>>>>.*/>>>>>>> hers/' $CARD",
       "<<<<<<< HEAD\nGreen.\n=======\nNavy.\n>>>>>>> hers Large."},
      {"sed -i s/Blue/Navy/ $CARD",
       "git stash -q; git merge -q hers; git stash pop -q || sed -i 's/^>>>>>>>.*/>>>>>>> hers/' $CARD",
       "<<<<<<< Updated upstream\nGreen.\n=======\nNavy.\n>>>>>>> hers Large."},
      {"sed -i s/Blue/Navy/ $CARD; git commit -qam Navy",
       "git cherry-pick hers || git checkout -q --theirs $CARD; git commit -qam Chosen", "Green. Large."},
      {"sed -i s/Blue/Navy/ $CARD; git commit -qam Navy",
       "git cherry-pick hers || git checkout -q --theirs $CARD; sed -i s/Green/Teal/ $CARD; git commit -qam "
       "Chosen",
       "Navy. Large., told"},
      // On her branch she has reworded one line twice, and here another one.
      {"git switch -q hers; sed -i s/Green/Pink/ $CARD; git commit -qam Pink; git switch -q main; sed -i "
       "s/Large/Huge/ $CARD; git commit -qam Huge",
       "git merge -q --squash hers; sed -i '/^Huge/a Red.' $CARD", "Pink. Huge., told"},
      // Only the last commit of her branch is picked.
      {"git switch -q hers; sed -i s/Large/Huge/ $CARD; git commit -qam Huge; git switch -q main",
       "git cherry-pick hers", "Blue. Huge."},
      // Ben has reworded since what her branch says, too.
      {"ben; sed -i s/Blue/Green/ $CARD; git commit -qam Green; sed -i s/Green/Pink/ $CARD; git commit -qam "
       "Pink",
       "git pull -q ../ben main; git cherry-pick hers || sed -i 's/^>>>>>>>.*/>>>>>>> hers/' $CARD",
       "<<<<<<< HEAD\nPink.\n=======\nGreen.\n>>>>>>> hers Large."},
      // The agent puts words there that Ben has replaced, and git cannot merge them.
      {"ben; sed -i s/Blue/Pink/ $CARD; git commit -qam Pink; sed -i s/Pink/Green/ $CARD; git commit -qam "
       "Green; cd ../ana; sed -i s/Blue/Navy/ $CARD",
       "sed -i s/Navy/Pink/ $CARD; git commit -qam Work; git pull -q --no-rebase ../ben main || true",
       "Navy.\nGreen. Large., told"},
      // Ben has made another story with the same key, and the agent gives it a new one.
      {"ben; mkdir hub/cards/b; sed s/Blue/Pink/ $CARD > hub/cards/b/k-1.md; git add .; git commit -qm Login",
       "git pull -q --no-rebase --no-edit ../ben main", "Blue. Large."},
      {"ben; mkdir hub/cards/b; sed 's/Login/Fees/; s/Blue/Pink/; s/by Ana/by Ben/' $CARD > "
       "hub/cards/b/k-1.md; git add .; git commit -qm Fees",
       "git pull -q --no-rebase --no-edit ../ben main; cd hub/cards/b; sed s/K-1/K-2/ k-1.md > k-2.md; rm "
       "k-1.md",
       "Blue. Large."},
      // Hers gets the new key, and in the other one nobody has written a Request.
      {"mkdir hub/cards/b; sed 's/Login/Fees/; /^## 📝/,/^Large/d' $CARD > hub/cards/b/k-1.md",
       "sed s/K-1/K-2/ $CARD > hub/cards/b/k-2.md; rm $CARD", "Blue. Large."},
      // A story was moved twice, and the old copy goes.
      {"mkdir hub/cards/b; sed s/Blue/Pink/ $CARD > hub/cards/b/k-1.md", "rm $CARD", "Pink. Large."},
      // Ben has written a further section.
      {"ben; sed -i 's/^## Plan/## 📝 Request of the desk\\n\\nA list.\\n\\n&/' $CARD; git commit -qam Desk",
       "git pull -q --no-rebase --no-edit ../ben main", "Blue. Large."},
      {"true", "sed -i 's/^## Plan/## 📝 Request of the desk\\n\\nRed.\\n\\n&/' $CARD; git commit -qam Work",
       "Blue. Large., told"},
      // Git has lost what he wrote.
      {"ben; sed -i s/Blue/Pink/ $CARD; git commit -qam Pink",
       "git pull -q ../ben main; rm -f .git/objects/$(git rev-parse HEAD:$CARD | sed 's/../&\\//')",
       "Pink. Large., told"},
      {"ben; sed -i s/Blue/Pink/ $CARD; git commit -qam Pink",
       "git pull -q ../ben main; rm -f .git/objects/$(git rev-parse HEAD | sed 's/../&\\//')",
       "Pink. Large., told"},
      // As in a submodule.
      {"git switch -q --detach", "git fetch -q; git switch -q --detach origin/main", "Green. Large."},
      // A clone without history.
      {"git fetch -q --depth 1 \"file://$PWD\" main; rm .git/objects/info/alternates",
       "git fetch -q --depth 1; git reset -q --hard origin/main; sed -i '/^Large/a Red.' $CARD",
       "Green. Large., told"},
      // Git no longer knows what was there before, or who made what.
      {"sed -i s/Blue/Navy/ $CARD; git commit -qam Navy",
       "git reset -q --hard HEAD~1; git reflog expire --expire=now --all; git prune", "Blue. Large., told"},
      {"git config core.logAllRefUpdates false; rm -r .git/logs",
       "sed -i s/Blue/Red/ $CARD; git commit -qam Work", "Red. Large., told"},
      // The repository is new.
      {"rm -rf .git", "git init -q; git add .; git -c user.name=a -c user.email=a@b commit -qm First",
       "Blue. Large."},
      {"rm -rf .git",
       "sed -i s/Blue/Red/ $CARD; git init -q; git add .; git -c user.name=a -c user.email=a@b commit -qm "
       "First",
       "Blue. Large., told"},
  };
  const testing::Folder base;
  make_clone(base);
  parallel_for(std::size(SCENES), [&](std::size_t i) {
    EXPECT_EQ(play(base, SCENES[i].before, SCENES[i].job), SCENES[i].words) << SCENES[i].before << "\n"
                                                                            << SCENES[i].job;
  });
}

}  // namespace
}  // namespace tarnvel::request
