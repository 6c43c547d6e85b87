/*
 * Checks the texts and refusals of `merges`, first on plain strings, then on small git
 * repositories in temporary folders. The fixtures leave a repository on its first branch with a
 * known history; a test then brings it to a conflict or off its branch and asks `obstacle` or
 * `require_chosen` what they say. Where the answer holds commands between backticks, several tests
 * run them and look at what git and the files hold afterwards, so the wording is tested by its
 * effect. Several tests go through more than one way in the same repository and abort or reset
 * after a round, because the next one starts from there.
 */
#include "tarnvel/core/merges.h"

#include <gmock/gmock.h>

#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"
#include "tarnvel/core/identity.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::merges {
namespace {

using ::testing::AllOf;
using ::testing::EndsWith;
using testing::git;
using ::testing::HasSubstr;
using ::testing::StartsWith;

// Five lines long, so a conflict that begins at line n is expected to end at line n + 4.
constexpr std::string_view CONFLICT = "<<<<<<< HEAD\nours\n=======\ntheirs\n>>>>>>> 1c2d3e4\n";

TEST(Marks, are_told_from_markdown_and_from_quoted_ones) {
  const std::string marks(CONFLICT);
  const std::string sentence = "two versions of this file were merged and nobody has chosen yet: lines ";
  const std::pair<std::string, std::string> cases[] = {
      {marks, "1 to 5"},
      {"a\n" + marks + "b\r\n<<<<<<< a\r\n||||||| b\r\n=======\r\n>>>>>>> c\r\n", "2 to 6, 8 to 11"},
      {"Title\n=======\n" + marks, "3 to 7"},
      {"Title\n=======\n>>>>>>> a\n<<<<<<< b\n", ""},
      {"> " + marks, ""},
      {"<<<<<<<< a:b\n=======\n========\n>>>>>>> x\n>>>>>>>> c:d\n" + marks, "1 to 5, 6 to 10"},
      {"<<<<<<<< eight\n=======\n>>>>>>> seven\n" + marks, "4 to 8"},
      {"<<<<<<<<< a\n=========\n>>>>>>>>> b\n", ""},
      {"How git tells of it:\n\n```text\n" + marks + "```\n", ""},
      {"~~~\n```\n" + marks + "~~~\n" + marks, "9 to 13"},
      {"```\nin one of them\n<<<<<<< a\n```\n=======\n```\n>>>>>>> b\n", "3 to 7"},
      {"```\nnever closed\n" + marks, "3 to 7"},
      {"", ""},
  };
  for (const auto& [text, lines] : cases) {
    // Without a range the whole answer has to be empty, not the sentence without its lines.
    EXPECT_EQ(unchosen(text), lines.empty() ? "" : sentence + lines) << text;
  }
}

/// Looking at all of the text for each of its lines would take longer than a test may.
TEST(Marks, are_found_soon_in_long_texts) {
  std::string fences, marks;
  // A fence with a word behind it can open a block but not close one. The first line therefore
  // opens a block that has no end, and the conflict behind the 200,000 lines still counts.
  for (int i = 0; i < 200'000; ++i) fences += "```a\n";
  for (int i = 0; i < 60'000; ++i) marks += CONFLICT;
  EXPECT_THAT(unchosen(fences + std::string(CONFLICT)), EndsWith("lines 200001 to 200005"));
  // 60,000 conflicts of five lines make 300,000 lines, and the last conflict takes the final five.
  EXPECT_THAT(unchosen(marks), EndsWith(" 299996 to 300000"));
}

TEST(Marks, are_found_in_all_that_people_write_in_a_hub) {
  const testing::Folder hub;
  for (const char* name : {"tarnvel.yml", "cards/_inbox.md", "cards/a/_progress.md", "docs/x/api.md",
                           "releases/1.0/release.yml"}) {
    hub.write(name, CONFLICT);
  }
  // This page and the attachment below hold the same marks but must not be listed: one lies
  // outside the places looked through, the other is nobody's to choose in.
  hub.write("site/page.md", CONFLICT);
  hub.write("cards/_files/k-1/notes.md", CONFLICT);
  // One string for the whole list, so that a wrong order and a file too many both fail the same
  // comparison.
  const auto found = [&] {
    std::string names;
    for (const UnchosenFile& file : unchosen_files(hub.path())) names += file.path + " ";
    return names;
  };
  EXPECT_EQ(found(), "") << "people write about conflicts, too";
  testing::make_repository(hub.path());
  EXPECT_EQ(found(), "");
  // That the file exists is enough for the merge to count as open, even with nothing in it.
  hub.write(".git/MERGE_HEAD", "");
  // `cards/_inbox.md` comes before `cards/a/` because `_` sorts before the small letters.
  EXPECT_EQ(found(),
            "cards/_inbox.md cards/a/_progress.md docs/x/api.md releases/1.0/release.yml tarnvel.yml ");
}

TEST(Marks, part_a_text_into_its_versions) {
  using Both = std::pair<std::string, std::string>;
  EXPECT_EQ(versions("a\n" + std::string(CONFLICT) + "b"), Both("a\nours\nb", "a\ntheirs\nb"));
  // The part between `|||||||` and `=======` is what both sides started from and goes into neither
  // version. With nothing behind `=======` the second version is empty.
  EXPECT_EQ(versions("<<<<<<< a\n1\n||||||| b\n0\n=======\n>>>>>>> c\n"), Both("1\n", ""));
  EXPECT_EQ(versions("<<<<<<<< a:b\n1\n|||||||| 5e\n0\n========\n2\n>>>>>>>> c:d\n"), Both("1\n", "2\n"));
  EXPECT_EQ(versions("Title\n=======\n"), Both("Title\n=======\n", "Title\n=======\n"));
}

TEST(Marks, become_words_behind_a_blank) {
  const std::string words = as_words("So it looks:\n" + std::string(CONFLICT));
  // The middle line stays as it is: without an opening mark it is no conflict, and in Markdown it
  // may underline a title.
  EXPECT_EQ(words, "So it looks:\n <<<<<<< HEAD\nours\n=======\ntheirs\n >>>>>>> 1c2d3e4\n");
  // Marks that already stand behind a blank get no second one, so a text may pass through here
  // repeatedly.
  EXPECT_EQ(as_words(words), words);
}

class Obstacles : public ::testing::Test {
 protected:
  // Both branches change the one line of the card after their common commit, so merging or
  // rebasing onto `other` is bound to stop at a conflict. The members below are set up before this
  // body runs, so these commits already have their committer.
  Obstacles() {
    folder.write("hub/card.md", "one\n");
    testing::make_repository(folder.path());
    git(folder.path(), {"switch", "-qc", "other"});
    folder.write("hub/card.md", "two\n");
    git(folder.path(), {"commit", "-qam", "two"});
    git(folder.path(), {"switch", "-q", "-"});
    folder.write("hub/card.md", "three\n");
    git(folder.path(), {"commit", "-qam", "three"});
  }
  std::string told() const { return obstacle(folder / "hub"); }
  // For commands that are meant to stop: a success would mean that the conflict the test needs did
  // not come about.
  void fail(const std::vector<std::string>& args) const {
    EXPECT_NE(identity::_git(args, folder.path(), 60)->returncode, 0);
  }

  testing::Folder folder;
  const testing::Env name{"GIT_COMMITTER_NAME", "ana"}, email{"GIT_COMMITTER_EMAIL", "ana@x"};
};

TEST_F(Obstacles, are_told_with_the_way_to_finish) {
  EXPECT_EQ(told(), "");
  EXPECT_EQ(obstacle(testing::Folder().path()), "") << "no repository";

  fail({"merge", "--no-edit", "other"});
  EXPECT_THAT(told(), AllOf(HasSubstr("a merge is not finished"), HasSubstr(" commit --no-edit`")));
  EXPECT_THROW(require_chosen(folder / "hub/card.md"), StatusError);
  // There is no such file, so there is nothing to choose in it.
  EXPECT_NO_THROW(require_chosen(folder / "hub/other.md"));
  EXPECT_THROW(require_chosen(folder / "hub/card.md", CONFLICT), StatusError);
  EXPECT_NO_THROW(require_chosen(folder / "hub/card.md", "chosen\n"));
  // The merge has to be gone before the rebase, which git does not start while another one is
  // open.
  git(folder.path(), {"merge", "--abort"});

  fail({"rebase", "other"});
  EXPECT_THAT(told(), AllOf(HasSubstr("a rebase is not finished"),
                            HasSubstr(" add` them and all that has changed meanwhile, then `git -C "),
                            HasSubstr(" rebase --continue`")));
  git(folder.path(), {"rebase", "--abort"});
}

/// The told commands are run as people run them: each in a new shell, from the top of the repository.
class NoBranch : public ::testing::Test {
 protected:
  NoBranch() {
    folder.write("hub/tarnvel.yml", "project: {id: shop}\n");
    folder.write("hub/cards/ä.md", "one\n");
    folder.write("code.c", "1\n");
    testing::make_repository(root);
    // The told commands make commits in shells of their own, and this fixture sets no committer in
    // the environment, so git takes the name from the repository.
    for (const char* setting : {"user.name", "user.email"}) git(root, {"config", setting, "ana"});
    git(root, {"switch", "-qc", "cache"});
    folder.write("code.c", "a colleague's\n");
    git(root, {"commit", "-qam", "Not reviewed"});
    // Writing the ref directly leaves the state of a fetch without any remote. Once the local
    // branch is deleted, the colleague's commit is known as `origin/cache` alone.
    git(root, {"update-ref", "refs/remotes/origin/cache", "cache"});
    git(root, {"switch", "-q", "main"});
    git(root, {"branch", "-qD", "cache"});
    // An empty commit makes `main~1` a place behind main that has the same files.
    git(root, {"commit", "-q", "--allow-empty", "-m", "Later"});
    git(root, {"update-ref", "refs/remotes/origin/main", "main"});
    git(root, {"symbolic-ref", "refs/remotes/origin/HEAD", "refs/remotes/origin/main"});
  }
  /// What the commands say that have failed.
  std::string run_told(const std::string& told) const {
    EXPECT_THAT(told, HasSubstr("so that a commit would be lost: "));
    // The pieces at odd places are the ones between backticks: "a `b` c `d`" parts into "a ", "b",
    // " c ", "d", and 1 and 3 are run.
    const std::vector<std::string_view> parts = split(told, "`");
    std::string failed;
    for (std::size_t i = 1; i < parts.size(); i += 2) {
      const std::string command = replace_all(parts[i], root.generic_string(), testing::script_path(root));
      // A failed command does not end the loop, as later ones may be needed to bring the rest of
      // the words along. Its output is kept for the caller, who may expect a conflict.
      const RunResult result = run({"sh", "-c", command}, {.cwd = root});
      if (!result.ok()) failed += command + "\n" + result.text();
    }
    return failed;
  }
  // For the ways without a conflict: the commands succeed, nothing is in the way any more, and
  // main is checked out.
  std::string follow_told() const {
    const std::string told = obstacle(folder / "hub");
    EXPECT_EQ(run_told(told), "");
    EXPECT_EQ(obstacle(folder / "hub"), "");
    EXPECT_EQ(git(root, {"branch", "--show-current"}), "main");
    return told;
  }

  testing::Folder folder;
  // Has to stay below `folder`, since members are set up in the order of their declaration.
  const fs::path root = folder.path();
};

TEST_F(NoBranch, what_somebody_only_looked_at_stays_where_it_is) {
  for (const char* place : {"main~1", "origin/cache"}) {
    git(root, {"switch", "-q", "--detach", place});
    folder.write("new.c", "half a thought\n");
    git(root, {"add", "new.c"});
    EXPECT_THAT(follow_told(), EndsWith(" switch main` first"));
    // Looking at the colleague's branch must not bring its commit onto main.
    EXPECT_EQ(git(root, {"rev-parse", "HEAD"}), git(root, {"rev-parse", "origin/main"}));
    EXPECT_EQ(folder.read("new.c"), "half a thought\n");
  }
}

TEST_F(NoBranch, what_was_written_in_the_hub_comes_along) {
  for (const auto& [place, is_staged] : {std::pair<std::string, bool>("main~1", false),
                                         {"origin/cache", false},
                                         {"main~1", true},
                                         {"origin/cache", true}}) {
    git(root, {"switch", "-q", "--detach", place});
    // One change is committed without a branch and the next one is not, since both kinds would be
    // left behind by a mere switch to main.
    folder.write("hub/cards/b.md", place + ", committed\n");
    git(root, {"add", "hub"});
    git(root, {"commit", "-qm", "Her words"});
    folder.write("hub/cards/ä.md", place + ", not committed\n");
    folder.write("new.c", "half a thought\n");
    if (is_staged) git(root, {"add", "new.c"});
    follow_told();
    EXPECT_EQ(folder.read("hub/cards/b.md"), place + ", committed\n");
    EXPECT_EQ(folder.read("hub/cards/ä.md"), place + ", not committed\n");
    // Code that was staged beside the hub must not slip into the commit that carries the words.
    EXPECT_EQ(git(root, {"log", "--oneline", "main", "--", "new.c"}), "");
    EXPECT_EQ(folder.read("new.c"), "half a thought\n");
    EXPECT_EQ(folder.read("code.c"), "1\n") << "nobody has reviewed the colleague's branch";
    // main is checked out here, so this takes the carried commits off it again before the next
    // round.
    git(root, {"reset", "-q", "--hard", "origin/main"});
  }
}

TEST_F(NoBranch, new_files_and_moved_ones_come_along) {
  folder.write("hub/cards/ä.md", "theirs\n");
  folder.write("hub/cards/_progress.md", "theirs\n");
  git(root, {"add", "hub"});
  git(root, {"commit", "-qm", "Theirs"});
  // One commit back is the state without their words, so both sides have made `_progress.md` and
  // both have touched `ä.md`.
  git(root, {"switch", "-q", "--detach", "main~1"});
  fs::create_directory(folder / "hub/cards/b");
  fs::rename(folder / "hub/cards/ä.md", folder / "hub/cards/b/ä.md");
  folder.write("hub/cards/_progress.md", "hers\n");
  folder.write("hub/docs/a.secrets.env", "KEY=1\n");
  // The conflict in `_progress.md` is expected; the moved card has to arrive in spite of it.
  EXPECT_THAT(run_told(obstacle(folder / "hub")), AllOf(HasSubstr("CONFLICT"), HasSubstr("_progress.md")));
  EXPECT_THAT(folder.read("hub/cards/_progress.md"), AllOf(HasSubstr("hers\n"), HasSubstr("theirs\n")));
  EXPECT_EQ(folder.read("hub/cards/b/ä.md"), "theirs\n") << "a colleague has written in it meanwhile";
  // The file with secrets lies in the hub, yet the commands must not have added it to the index.
  EXPECT_EQ(git(root, {"ls-files", "hub/docs"}), "");
}

TEST_F(NoBranch, a_story_that_only_a_colleagues_branch_has_comes_along) {
  git(root, {"switch", "-q", "--detach", "origin/cache"});
  folder.write("hub/cards/new.md", "one\n");
  git(root, {"add", "hub"});
  git(root, {"commit", "-qm", "A story"});
  // Now her commit counts as part of the colleague's branch, so just the later change to the card
  // is carried over. main has no such card, and git takes the change for one to a deleted file.
  git(root, {"update-ref", "refs/remotes/origin/cache", "HEAD"});
  for (const bool is_staged : {false, true}) {
    git(root, {"switch", "-q", "--detach", "origin/cache"});
    folder.write("hub/cards/new.md", "her words\n");
    folder.write("new.c", "half a thought\n");
    if (is_staged) git(root, {"add", "new.c"});
    const std::string told = obstacle(folder / "hub");
    EXPECT_THAT(told,
                EndsWith("; cards that git calls \"deleted in HEAD\" are to be kept, for main may not have "
                         "them yet"));
    EXPECT_THAT(run_told(told), HasSubstr("hub/cards/new.md deleted in HEAD"));
    // Somebody else may finish it.
    EXPECT_THAT(git(root, {"status"}), HasSubstr("deleted by us:   hub/cards/new.md"));
    // With staged code no cherry-pick is left open, so the answer speaks of the unmerged file
    // instead.
    EXPECT_THAT(obstacle(folder / "hub"), HasSubstr(is_staged ? "keep what is right in that file"
                                                              : "\"deleted by us\" are to be kept"));
    git(root, {"add", "hub"});
    // `true` as the editor ends at once and leaves the message as it is; otherwise git could wait
    // for somebody to type.
    if (!is_staged) git(root, {"-c", "core.editor=true", "cherry-pick", "--continue"});
    EXPECT_EQ(obstacle(folder / "hub"), "");
    // Reads the index, because beside staged code the words are staged but not yet committed.
    EXPECT_EQ(git(root, {"show", ":hub/cards/new.md"}), "her words");
    git(root, {"reset", "-q", "--hard", "origin/main"});
  }
}

TEST_F(NoBranch, a_conflict_beside_staged_code_keeps_back_none_of_the_words) {
  folder.write("hub/cards/ä.md", "theirs\n");
  git(root, {"commit", "-qam", "Theirs"});
  git(root, {"switch", "-q", "--detach", "main~1"});
  // Two commits, and the first one conflicts with main. The second must arrive all the same, which
  // a cherry-pick that stops at the first would prevent.
  for (const char* file : {"hub/cards/ä.md", "hub/cards/b.md"}) {
    folder.write(file, "hers\n");
    git(root, {"add", "hub"});
    git(root, {"commit", "-qm", "Her words"});
  }
  folder.write("new.c", "half a thought\n");
  git(root, {"add", "new.c"});
  EXPECT_THAT(run_told(obstacle(folder / "hub")), AllOf(HasSubstr(" cherry-pick "), HasSubstr("CONFLICT")));
  EXPECT_THAT(folder.read("hub/cards/ä.md"), AllOf(HasSubstr("hers\n"), HasSubstr("theirs\n")));
  EXPECT_EQ(folder.read("hub/cards/b.md"), "hers\n");
  git(root, {"add", "hub"});
  EXPECT_EQ(obstacle(folder / "hub"), "") << "nothing is left open";
}

TEST(TwoNewCards, with_one_key_are_both_kept) {
  const testing::Folder folder;
  const fs::path root = folder.path();
  const testing::Env name("GIT_COMMITTER_NAME", "ana"), email("GIT_COMMITTER_EMAIL", "ana@x");
  folder.write("hub/cards/a/k-1.md", "one\n");
  testing::make_repository(root);
  // Both branches make the same two new files, a card and a document, to show that they get
  // different advice.
  const auto add = [&](const std::string& text) {
    folder.write("hub/cards/a/k-2.md", text);
    folder.write("hub/docs/plan.md", text);
    git(root, {"add", "."});
    git(root, {"commit", "-qm", text});
  };
  git(root, {"switch", "-qc", "theirs"});
  add("theirs\n");
  git(root, {"switch", "-q", "main"});
  add("ours\n");
  // In a rebase git swaps the sides: "ours" is then the branch rebased onto. The expectations are
  // the same for both ways, so the told commands have to allow for that.
  for (const std::string command : {"merge", "rebase"}) {
    EXPECT_NE(identity::_git({command, "theirs"}, root, 60)->returncode, 0);
    const std::string told = obstacle(root / "hub");
    EXPECT_THAT(told,
                AllOf(HasSubstr("made a card with the key of hub/cards/a/k-2.md, and git has mixed them"),
                      HasSubstr("under the next key"), HasSubstr("choose in the other files")));
    EXPECT_THAT([&] { require_chosen(root / "hub/cards/a/k-2.md"); },
                ThrowsMessage<StatusError>(HasSubstr("under the next key")));
    EXPECT_THAT([&] { require_chosen(root / "hub/docs/plan.md"); },
                ThrowsMessage<StatusError>(HasSubstr("Keep what is right there")));
    const std::vector<std::string_view> parts = split(told, "`");
    const auto run_part = [&](std::size_t i) {
      return run({"sh", "-c", replace_all(parts[i], root.generic_string(), testing::script_path(root))}).out;
    };
    // The first command prints one's own card, to be saved under the next key; the second leaves
    // the other person's card under the old one.
    EXPECT_EQ(run_part(1), "ours\n") << told;
    run_part(3);
    EXPECT_EQ(folder.read("hub/cards/a/k-2.md"), "theirs\n");
    git(root, {command, "--abort"});
  }
}

TEST_F(Obstacles, marks_that_a_merge_was_committed_with_still_count) {
  const fs::path card = folder / "hub/card.md";
  fail({"merge", "--no-edit", "other"});
  // Commits the card with its marks, which also ends the merge, so from here on git has nothing
  // open.
  git(folder.path(), {"commit", "-qam", "Merged"});
  EXPECT_THAT([&] { require_chosen(card); },
              ThrowsMessage<StatusError>(HasSubstr(" commit -m Merged -- card.md`")));
  folder.write("hub/card.md", "chosen\n");
  // The new text in the file is enough; it need not be committed first.
  EXPECT_NO_THROW(require_chosen(card));
}

TEST_F(Obstacles, marks_that_a_rebase_was_committed_with_still_count) {
  fail({"rebase", "other"});
  git(folder.path(), {"add", "."});
  // After a rebase the commit has one parent, so its marks cannot be recognised by a merge commit.
  // The same kind of marks from an ordinary commit, below, have to pass as words.
  git(folder.path(), {"-c", "core.editor=true", "rebase", "--continue"});
  EXPECT_THROW(require_chosen(folder / "hub/card.md"), StatusError);
  folder.write("hub/other.md", "So git shows it:\n" + std::string(CONFLICT));
  git(folder.path(), {"add", "."});
  git(folder.path(), {"commit", "-qm", "Words"});
  EXPECT_NO_THROW(require_chosen(folder / "hub/other.md"));
}

TEST_F(Obstacles, a_file_that_two_people_have_moved_has_longer_marks) {
  // These lines keep the file recognisable as moved: 14 of the 21 bytes of the longer version are
  // unchanged, above the half that git asks for by default.
  const std::string rest = "1\n2\n3\n4\n5\n6\n7\n";
  folder.write("hub/story.md", "old\n" + rest);
  git(folder.path(), {"add", "."});
  git(folder.path(), {"commit", "-qm", "A story"});
  for (const char* name : {"theirs", "ours"}) {
    git(folder.path(), {"switch", "-qc", name, "main"});
    git(folder.path(), {"mv", "hub/story.md", "hub/" + std::string(name) + ".md"});
    // The parentheses make a string first, as two plain character pointers cannot be added.
    folder.write("hub/" + std::string(name) + ".md", name + ("\n" + rest));
    git(folder.path(), {"commit", "-qam", "Moved"});
  }
  for (const std::string way : {"merge", "rebase"}) {
    fail({way, "theirs"});
    // Eight signs instead of seven: git lengthens the marks when it merges a file that both sides
    // have moved to different names.
    EXPECT_THAT(folder.read("hub/ours.md"), StartsWith("<<<<<<<< "));
    EXPECT_THROW(require_chosen(folder / "hub/ours.md"), StatusError);
    EXPECT_THROW(require_chosen(folder / "hub/theirs.md"), StatusError);
    git(folder.path(), {"add", "--all"});
    git(folder.path(), {"-c", "core.editor=true", way, "--continue"});
    for (const char* name : {"hub/ours.md", "hub/theirs.md"})
      EXPECT_THROW(require_chosen(folder / name), StatusError) << name << " committed by a " << way;
    // `ORIG_HEAD` is where the branch stood before the merge or rebase, so the second way starts
    // from the same commit.
    git(folder.path(), {"reset", "-q", "--hard", "ORIG_HEAD"});
  }
}

TEST_F(Obstacles, an_unmerged_file_counts_without_an_open_merge) {
  folder.write("hub/card.md", "four\n");
  git(folder.path(), {"stash", "-q"});
  folder.write("hub/card.md", "five\n");
  git(folder.path(), {"commit", "-qam", "five"});
  // The stash and the commit change the same line. A stash that stops leaves the file unmerged but
  // no `MERGE_HEAD`.
  fail({"stash", "pop"});
  EXPECT_THAT(told(), HasSubstr("two versions of hub/card.md"));
  // Asked for another path, the unmerged card is not in the way.
  EXPECT_EQ(obstacle(folder / "hub/other.md"), "");
}

}  // namespace
}  // namespace tarnvel::merges
