/*
 * Checks which changes to a card's Request survive a job and which are undone. A test takes a
 * `snapshot` of the hub, changes the card, then calls `enforce` with that snapshot and looks at
 * the warnings and at the text on disk. The way a change is made decides its outcome: a plain
 * write counts as the agent's, `mutate::edit_body` counts as a person's, and a commit that arrives
 * by a pull counts as a colleague's. The order matters, since only what happens after the snapshot
 * belongs to the job.
 */
#include "tarnvel/core/request_guard.h"

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/request.h"
#include "tests/support/folder.h"

namespace tarnvel::request {
namespace {

using ::testing::ElementsAre;
using testing::Env;
using testing::git;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;
using namespace std::chrono_literals;

const std::string FRONT = "---\ncard:\n  key: S-1\n---\n", TOP = "# Login\n\n## Why\n\nBecause.\n\n";
// The log comes last, so a card that was put back is expected to be the right card with `RESTORED`
// simply appended.
const std::string REST = "## Plan\n\nSteps.\n\n## Progress log\n";
// The date and the job are those that `restored` passes to `enforce`, so the two must change
// together.
const std::string RESTORED = "- _2025-03-05 — 📝 Request restored — an agent's edit was refused (job j1)_\n";

constexpr const char* MARKS = "<<<<<<< HEAD\n- _ours_\n=======\n- _theirs_\n>>>>>>> 1c2d3e4\n";

std::string request(const std::string& words) {
  return render_request_block("Ana", "2025-03-01", words) + "\n";
}
std::string card(const std::string& words) { return FRONT + TOP + request(words) + REST; }
/// As git leaves them, in place of the words "BOTH".
std::string unfinished(const std::string& words, const std::string& ours, const std::string& theirs) {
  // `words` has to contain BOTH. With "BOTH\n\nLarge." the marks enclose the two versions of the
  // first line, and "Large." stands once below them, as text on which both sides agree.
  return replace_all(card(words), "BOTH",
                     "<<<<<<< HEAD\n" + ours + "\n=======\n" + theirs + "\n>>>>>>> 1c2d3e4");
}

// Gives each test a hub of its own, with one card of the key S-1 that says "Blue.".
class RequestGuard : public ::testing::Test {
 protected:
  RequestGuard() {
    folder.write("ours/hub/tarnvel.yml", "project: {id: p, name: P}\n");
    put(card("Blue."));
  }

  // Writes past `mutate`, so no note of a person's edit is left. After a snapshot this plays the
  // agent; before one it only sets the scene.
  void put(const std::string& text) const { folder.write("ours/hub/cards/a/S-1.md", text); }
  // Returns the number of warnings: 0 means that the guard accepted the card, 1 that it complained
  // about it. The fixed date keeps the log line predictable.
  std::size_t restored(const RequestSnapshot& snap) const {
    return enforce(hub, snap, "j1", 2025y / 3 / 5).size();
  }

  // Call this after writing the text that both sides shall start from, because the clone receives
  // only what "ours" holds by then.
  void share_with_a_colleague() const {
    testing::make_repository(folder / "ours");
    git(folder.path(), {"clone", "-q", "ours", "theirs"});
  }
  /// We pull that; with `strategy` "ours" without taking the text.
  void colleague_commits(const std::string& text, const char* email = "bo@example.test",
                         const std::string& strategy = "ort") const {
    // The merge records the colleague's commit as a parent even with the strategy "ours". Git then
    // knows of the other words while the file still shows our own, which lets a test write the
    // result of the merge itself.
    folder.write("theirs/hub/cards/a/S-1.md", text);
    commit("theirs", email);
    git(folder / "ours", {"pull", "-q", "--no-rebase", "--no-edit", "--strategy=" + strategy, "../theirs"});
  }
  void commit(const char* clone, const char* email) const {
    // Takes the place of the fixture's address until this function returns. Only the committer is
    // set here, not the author.
    const Env committer("GIT_COMMITTER_EMAIL", email);
    git(folder / clone, {"commit", "-qam", "A change"});
  }

  const Env name{"GIT_COMMITTER_NAME", "Ana"}, email{"GIT_COMMITTER_EMAIL", "ana@example.test"};
  // Has to stay above `hub` and `file`, which are initialized from it in the order of declaration.
  testing::Folder folder;
  const fs::path hub = folder / "ours/hub", file = hub / "cards/a/S-1.md";
};

TEST_F(RequestGuard, puts_the_words_back_however_they_were_changed) {
  // The words are replaced, removed, preceded by a second Request, or followed by one further
  // down. All four must end in the same card.
  const std::vector<std::string> edits = {
      card("Red."),
      FRONT + TOP + REST,
      FRONT + TOP + request("Red.") + request("Blue.") + REST,
      FRONT + TOP + request("Blue.") + "## Plan\n\nSteps.\n\n" + request("Red.") + "## Progress log\n",
  };
  for (const std::string& edit : edits) {
    const RequestSnapshot snap = snapshot(hub);
    put(edit);
    const std::vector<std::string> warnings = enforce(hub, snap, "j1", 2025y / 3 / 5);
    const std::string told =
        "⚠ request guard: S-1.md — the agent changed the 📝 Request; the manager's words were restored; the "
        "card with the other words is kept in ";
    ASSERT_THAT(warnings, ElementsAre(StartsWith(told)));
    EXPECT_EQ(read_text(file), card("Blue.") + RESTORED) << edit;
    // The warning ends with the path of the copy, so what follows the known beginning is the file
    // to read. It holds the whole edited card, not just its Request.
    EXPECT_EQ(read_text(warnings[0].substr(told.size())), edit) << "a person may have written that";
  }
}

TEST_F(RequestGuard, follows_a_moved_card_and_finds_a_place_without_headings) {
  const RequestSnapshot snap = snapshot(hub);
  fs::remove(file);
  // A card that is gone brings no warning, but the snapshot keeps its words. They are used once a
  // file with the key S-1 turns up, whatever its name or folder.
  EXPECT_EQ(restored(snap), 0u);
  const fs::path moved = folder.write("ours/hub/cards/b/other.md", FRONT + "Text");
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(moved), FRONT + "Text\n\n" + request("Blue.") + "## Progress log\n" + RESTORED);
}

TEST_F(RequestGuard, a_job_that_begins_after_an_agent_has_given_a_new_key_knows_the_former_words) {
  const RequestSnapshot snap = snapshot(hub);
  fs::remove(file);
  const fs::path renamed = folder.write("ours/hub/cards/a/S-4.md", replace_all(card("Red."), "S-1", "S-4"));
  // The second snapshot on its own has seen only "Red." under S-4. Merged with the first one it
  // must not make the guard of the other job take "Red." for the person's words and undo the
  // repair.
  const RequestSnapshot of_another_job = merged(snap, snapshot(hub));
  EXPECT_EQ(restored(snap), 1u);
  const std::string right = read_text(renamed);
  EXPECT_THAT(right, HasSubstr("Blue."));
  EXPECT_EQ(restored(of_another_job), 0u);
  EXPECT_EQ(read_text(renamed), right);
}

TEST_F(RequestGuard, the_rest_of_the_card_and_an_unwritten_request_are_the_agents) {
  RequestSnapshot snap = snapshot(hub);
  // The title and the other sections are gone and there are more blank lines, yet the words are
  // the same, so nothing is put back.
  put(FRONT + request("Blue.") + "\n\n## New\n");
  EXPECT_EQ(restored(snap), 0u);
  put(card(REQUEST_PLACEHOLDER_TEXT));
  snap = snapshot(hub);
  put(card("Filed for Ana."));
  EXPECT_EQ(restored(snap), 0u);
}

TEST_F(RequestGuard, what_a_person_saved_during_the_run_counts) {
  mutate::edit_body(file, TOP + request("Older.") + REST);
  // The note about "Older." is from before the job and no longer fits the file. The snapshot's
  // "Blue." must win over it.
  put(card("Blue."));
  const RequestSnapshot snap = snapshot(hub);
  EXPECT_EQ(restored(snap), 0u);

  mutate::edit_body(file, TOP + request("Green.") + REST);
  EXPECT_EQ(restored(snap), 0u);
  // These are the very words of the snapshot, but the person has saved "Green." since, so going
  // back to them counts as the agent's change.
  put(card("Blue."));
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), card("Green.") + RESTORED);

  // A person may also remove the Request altogether, and it is not brought back.
  mutate::edit_body(file, TOP + REST);
  EXPECT_EQ(restored(snap), 0u);

  // Taking a snapshot also clears away old notes; one of eight days is past the limit.
  fs::last_write_time(note_file(file), fs::file_time_type::clock::now() - std::chrono::days(8));
  snapshot(hub);
  EXPECT_FALSE(is_file(note_file(file)));
}

TEST_F(RequestGuard, what_a_colleague_wrote_stays_when_it_comes_with_a_pull) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  colleague_commits(card("Green."));
  EXPECT_EQ(restored(snap), 0u);
  // The agent's own commit on top of the pull does not count. The words to return to are the
  // colleague's "Green.", not the "Blue." of the snapshot.
  put(card("Red."));
  commit("ours", "ana@example.test");
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), card("Green.") + RESTORED);
  put(card("Blue."));
  EXPECT_EQ(restored(snap), 1u) << "an agent may have read the file before the pull";
  EXPECT_EQ(read_text(file), card("Green.") + RESTORED);
}

// The pulled commit bears the same address as the commits made here. It is accepted because it
// came from elsewhere, so the address must not be what decides.
TEST_F(RequestGuard, the_manager_may_have_written_on_another_computer) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  colleague_commits(card("Green."), "ana@example.test");
  EXPECT_EQ(restored(snap), 0u);
  EXPECT_EQ(read_text(file), card("Green."));
}

// The reverse case: a commit made in this clone during the job stays the agent's, even under a
// colleague's address.
TEST_F(RequestGuard, no_name_makes_an_agent_a_person) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  put(card("Red."));
  commit("ours", "bo@example.test");
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), card("Blue.") + RESTORED);
}

TEST_F(RequestGuard, writes_nothing_while_git_refuses_to_tell_whose_words_they_are) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  const auto refused = [&] {
    // Makes git treat the repository as another user's and refuse to work in it, until the lambda
    // returns.
    const Env other_owner("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
    return std::pair(snapshot(hub), enforce(hub, snap));
  };
  const auto [unknown, none] = refused();
  EXPECT_THAT(none, IsEmpty()) << "nothing has changed";
  colleague_commits(card("Green."));
  const auto told = ElementsAre(
      "⚠ request guard: S-1.md — the 📝 Request has changed, and git cannot tell who changed the words: "
      "they were left alone");
  EXPECT_THAT(refused().second, told);
  // Git answers again here, but this snapshot was taken while it refused, so the state from before
  // the job is still unknown. A gap on either side is enough to leave the words alone.
  EXPECT_THAT(enforce(hub, unknown), told);
  EXPECT_EQ(read_text(file), card("Green."));
}

TEST_F(RequestGuard, says_in_the_job_why_it_could_not_put_the_words_back) {
  const RequestSnapshot snap = snapshot(hub);
  put(card("Red."));
  // The copy of the edited card cannot be stored, and without it the edit must not be overwritten,
  // or it would be lost. Hence "Red." stays.
  folder.write("registry/request-edits", "a file where the folder of the copies belongs");
  const Env registry("TARNVEL_REGISTRY_DIR", (folder / "registry").string());
  EXPECT_THAT(enforce(hub, snap),
              ElementsAre(StartsWith(
                  "⚠ request guard: S-1.md — the 📝 Request has changed, and could not be put back: ")));
  EXPECT_EQ(read_text(file), card("Red."));
}

TEST_F(RequestGuard, marks_beside_the_request_hide_nothing) {
  const RequestSnapshot snap = snapshot(hub);
  // The marks stand in the log, outside the Request, so they must not pass for a merge that is
  // still open.
  put(card("Red.") + MARKS);
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), card("Blue.") + MARKS + RESTORED);
}

TEST_F(RequestGuard, what_two_people_changed_is_merged) {
  put(card("Blue.\n\nLarge.\n\nRound."));
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  put(card("Navy.\n\nLarge.\n\nRound."));
  // `put` leaves no trace of a person, so the note is made by hand: first the new block, then the
  // former one.
  note_human_edit(file, request("Navy.\n\nLarge.\n\nRound."), request("Blue.\n\nLarge.\n\nRound."));
  commit("ours", "ana@example.test");
  colleague_commits(card("Blue.\n\nLarge.\n\nSquare."));
  const std::string merged = card("Navy.\n\nLarge.\n\nSquare.");
  EXPECT_EQ(read_text(file), merged) << "git did that by itself";
  EXPECT_EQ(restored(snap), 0u);
  // This is the colleague's version alone, without "Navy.". What counts as right is the merge of
  // both people's changes, not the words of whoever came last.
  put(card("Blue.\n\nLarge.\n\nSquare."));
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), merged + RESTORED);
}

// The second heading begins like that of the Request itself, which puts its section under the
// guard as well.
std::string with_desk(const std::string& words) {
  return FRONT + TOP + request("Blue.") + "## 📝 Request of the desk\n\n" + words + "\n\n" + REST;
}

TEST_F(RequestGuard, what_people_write_in_further_sections_stays) {
  put(with_desk("Short.\n\nPlain."));
  share_with_a_colleague();
  put(with_desk("Long.\n\nPlain."));
  commit("ours", "ana@example.test");
  const RequestSnapshot snap = snapshot(hub);
  colleague_commits(with_desk("Short.\n\nFine."));
  const std::string merged = with_desk("Long.\n\nFine.");
  EXPECT_EQ(restored(snap), 0u);
  EXPECT_EQ(read_text(file), merged);
  put(replace_all(merged, "Blue", "Red"));
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), merged + RESTORED);
}

TEST_F(RequestGuard, a_further_section_that_an_agent_changed_gets_its_newest_words) {
  put(with_desk("Short.\n\nPlain."));
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  const std::string newest = with_desk("Short.\n\nPlain.\n\nFine.");
  colleague_commits(newest);
  // The first text drops a paragraph that was there before the job, the second alters the one that
  // the pull has just added.
  for (const char* words : {"Plain.\n\nFine.", "Short.\n\nPlain.\n\nRed."}) {
    put(with_desk(words));
    EXPECT_EQ(restored(snap), 1u) << words;
    EXPECT_EQ(read_text(file), newest + RESTORED) << words;
  }
  // A second section under the same heading is an addition by the agent and has to go again.
  put(replace_all(newest, "## Plan", "## 📝 Request of the desk\n\nRed.\n\n## Plan"));
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), newest + RESTORED);
}

TEST_F(RequestGuard, two_people_may_each_have_written_a_request) {
  put(FRONT + TOP + REST);
  share_with_a_colleague();
  put(card("Blue."));
  commit("ours", "ana@example.test");
  const RequestSnapshot snap = snapshot(hub);
  // Neither side had a Request to start from, so both blocks are new. The merge leaves "Blue." in
  // the file, and the loop then writes both blocks in either order.
  colleague_commits(card("Green."), "bo@example.test", "ours");
  for (const std::string& both :
       {request("Blue.") + request("Green."), request("Green.") + request("Blue.")}) {
    put(FRONT + TOP + both + REST);
    EXPECT_EQ(restored(snap), 0u) << both;
  }
}

TEST_F(RequestGuard, what_git_cannot_merge_may_be_chosen_and_not_invented) {
  put(card("Blue.\n\nLarge."));
  share_with_a_colleague();
  put(card("Navy.\n\nLarge."));
  commit("ours", "ana@example.test");
  const RequestSnapshot snap = snapshot(hub);
  const std::string both = unfinished("BOTH\n\nLarge.", "Navy.", "Green.");
  colleague_commits(card("Green.\n\nLarge."), "bo@example.test", "ours");
  put(both);
  EXPECT_EQ(restored(snap), 0u);
  EXPECT_EQ(read_text(file), both) << "the marks stay until somebody chooses";

  // The next job finds the merge open.
  const RequestSnapshot open = snapshot(hub);
  // Either side may be taken, or both lines, even in the other order, as long as the undisputed
  // "Large." stays.
  for (const char* choice : {"Navy.\n\nLarge.", "Green.\n\nLarge.", "Green.\nNavy.\n\nLarge."}) {
    put(card(choice));
    EXPECT_EQ(restored(snap), 0u) << choice;
    EXPECT_EQ(restored(open), 0u) << choice;
  }
  for (const std::string& edit :
       {card("Green."), card("Green, or Navy.\n\nLarge."), unfinished("BOTH\n\nLarge.", "Navy.", "Red.")}) {
    for (const RequestSnapshot& before : {snap, open}) {
      put(edit);
      EXPECT_EQ(restored(before), 1u) << edit;
      EXPECT_EQ(read_text(file), card("Navy.\nGreen.\n\nLarge.") + RESTORED) << edit;
    }
  }
}

TEST_F(RequestGuard, a_person_who_saw_the_colleagues_words_may_replace_them) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  colleague_commits(card("Blue.\n\nAnd large."));
  // The text equals that of the snapshot, but the note shows that a person saved it after the
  // pull. The same words from `put` would be replaced by the colleague's.
  mutate::edit_body(file, TOP + request("Blue.") + REST);
  EXPECT_EQ(restored(snap), 0u);
}

TEST_F(RequestGuard, a_person_who_saw_the_colleagues_words_may_go_on_beside_them) {
  put(card("Blue.\n\nLarge.\n\nPlain."));
  share_with_a_colleague();
  put(card("Blue.\n\nLarge.\n\nFine."));
  commit("ours", "ana@example.test");
  const RequestSnapshot snap = snapshot(hub);
  colleague_commits(card("Blue.\n\nRound.\n\nLarge.\n\nPlain."));
  // The pull has merged "Round." and "Fine." into one text, and the person changes only "Blue." in
  // it. The colleague's paragraph in the saved text must not look like an invention.
  mutate::edit_body(file, TOP + request("Navy.\n\nRound.\n\nLarge.\n\nFine.") + REST);
  EXPECT_EQ(restored(snap), 0u) << read_text(file);
}

TEST_F(RequestGuard, what_a_person_saw_before_the_job_tells_nothing_of_later_changes) {
  put(card("Blue.\n\nLarge."));
  share_with_a_colleague();
  mutate::edit_body(file, TOP + request("Blue.\n\nLarge.\n\nRound.") + REST);
  commit("ours", "ana@example.test");
  git(folder / "theirs", {"pull", "-q", "--ff-only"});
  const RequestSnapshot snap = snapshot(hub);
  mutate::edit_body(file, TOP + request("Navy.\n\nLarge.\n\nRound.") + REST);
  commit("ours", "ana@example.test");
  // The colleague takes "Round." out again, and git merges that with "Navy." to "Navy.", "Large.".
  // The note from before the job, in which "Round." was added, must not bring it back.
  colleague_commits(card("Blue.\n\nLarge."));
  EXPECT_EQ(restored(snap), 0u) << read_text(file);
}

TEST_F(RequestGuard, a_clock_set_back_makes_nobody_an_agent) {
  const RequestSnapshot snap = snapshot(hub);
  mutate::edit_body(file, TOP + request("Green.") + REST);
  const std::string note = read_text(note_file(file));
  // Skips the 7 characters of the search text, so `year` points at the first digit of the year.
  // The note then claims to be older than the job, and still has to count, since it was not there
  // at the snapshot.
  const std::size_t year = note.find(R"("at": ")") + 7;
  write_text(note_file(file), note.substr(0, year) + "2001" + note.substr(year + 4));
  EXPECT_EQ(restored(snap), 0u);
}

TEST_F(RequestGuard, reads_no_old_text_for_words_that_only_moved) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  fs::rename(hub / "cards/a", hub / "cards/b");
  const Env trace("GIT_TRACE", (folder / "trace").string());
  EXPECT_EQ(restored(snap), 0u);
  // Git writes the commands it runs to the trace file. No "cat-file" among them shows that
  // unchanged words are recognized without loading earlier versions.
  EXPECT_THAT(folder.read("trace"), Not(HasSubstr("cat-file")));
}

TEST_F(RequestGuard, a_colleagues_other_edit_does_not_vouch_for_the_agents_words) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  put(card("Red."));
  commit("ours", "ana@example.test");
  git(folder / "theirs", {"pull", "-q", "--ff-only"});
  // The last commit on the card is the colleague's, but it adds only a log line to the agent's
  // "Red.". That line stays, while the words go back to "Blue.".
  colleague_commits(card("Red.") + "- _Bo was here_\n");
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), card("Blue.") + "- _Bo was here_\n" + RESTORED);
}

}  // namespace
}  // namespace tarnvel::request
