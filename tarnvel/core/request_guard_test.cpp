#include "tarnvel/core/request_guard.h"

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/request.h"
#include "tests/support/folder.h"

namespace tarnvel::request {
namespace {

using ::testing::ElementsAre;
using testing::Env;
using testing::git;
using namespace std::chrono_literals;

const std::string FRONT = "---\ncard:\n  key: S-1\n---\n", TOP = "# Login\n\n## Why\n\nBecause.\n\n";
const std::string REST = "## Plan\n\nSteps.\n\n## Progress log\n";
const std::string RESTORED = "- _2025-03-05 — 📝 Request restored — an agent's edit was refused (job j1)_\n";

std::string request(const std::string& words) {
  return render_request_block("Ana", "2025-03-01", words) + "\n";
}
std::string card(const std::string& words) { return FRONT + TOP + request(words) + REST; }

class RequestGuard : public ::testing::Test {
 protected:
  RequestGuard() {
    folder.write("ours/hub/tarnvel.yml", "project: {id: p, name: P}\n");
    put(card("Blue."));
  }

  void put(const std::string& text) const { folder.write("ours/hub/cards/a/S-1.md", text); }
  std::size_t restored(const RequestSnapshot& snap) const {
    return enforce(hub, snap, "j1", 2025y / 3 / 5).size();
  }

  void share_with_a_colleague() const {
    testing::make_repository(folder / "ours");
    git(folder.path(), {"clone", "-q", "ours", "theirs"});
  }
  void colleague_commits(const std::string& text) const {
    folder.write("theirs/hub/cards/a/S-1.md", text);
    commit("theirs", "bo@example.test");
    git(folder / "ours", {"pull", "-q", "--ff-only", "../theirs"});
  }
  void commit(const char* clone, const char* email) const {
    const Env committer("GIT_COMMITTER_EMAIL", email);
    git(folder / clone, {"commit", "-qam", "A change"});
  }

  const Env name{"GIT_COMMITTER_NAME", "Ana"}, email{"GIT_COMMITTER_EMAIL", "ana@example.test"};
  testing::Folder folder;
  const fs::path hub = folder / "ours/hub", file = hub / "cards/a/S-1.md";
};

TEST_F(RequestGuard, puts_the_words_back_however_they_were_changed) {
  const std::vector<std::string> edits = {
      card("Red."),
      FRONT + TOP + REST,
      FRONT + TOP + request("Red.") + request("Blue.") + REST,
      FRONT + TOP + request("Blue.") + "## Plan\n\nSteps.\n\n" + request("Red.") + "## Progress log\n",
  };
  for (const std::string& edit : edits) {
    const RequestSnapshot snap = snapshot(hub);
    put(edit);
    EXPECT_THAT(enforce(hub, snap, "j1", 2025y / 3 / 5),
                ElementsAre("⚠ request guard: S-1.md — the agent changed the 📝 Request; the manager's words "
                            "were restored"));
    EXPECT_EQ(read_text(file), card("Blue.") + RESTORED) << edit;
  }
}

TEST_F(RequestGuard, follows_a_moved_card_and_finds_a_place_without_headings) {
  const RequestSnapshot snap = snapshot(hub);
  fs::remove(file);
  EXPECT_EQ(restored(snap), 0u);
  const fs::path moved = folder.write("ours/hub/cards/b/other.md", FRONT + "Text");
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(moved), FRONT + "Text\n\n" + request("Blue.") + "## Progress log\n" + RESTORED);
}

TEST_F(RequestGuard, the_rest_of_the_card_and_an_unwritten_request_are_the_agents) {
  RequestSnapshot snap = snapshot(hub);
  put(FRONT + request("Blue.") + "\n\n## New\n");
  EXPECT_EQ(restored(snap), 0u);
  put(card(REQUEST_PLACEHOLDER_TEXT));
  snap = snapshot(hub);
  put(card("Filed for Ana."));
  EXPECT_EQ(restored(snap), 0u);
}

TEST_F(RequestGuard, what_a_person_saved_during_the_run_counts) {
  mutate::edit_body(file, TOP + request("Older.") + REST);
  put(card("Blue."));
  const RequestSnapshot snap = snapshot(hub);
  EXPECT_EQ(restored(snap), 0u);

  mutate::edit_body(file, TOP + request("Green.") + REST);
  EXPECT_EQ(restored(snap), 0u);
  put(card("Blue."));
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), card("Green.") + RESTORED);

  mutate::edit_body(file, TOP + REST);
  EXPECT_EQ(restored(snap), 0u);

  fs::last_write_time(note_file(file), fs::file_time_type::clock::now() - std::chrono::days(8));
  snapshot(hub);
  EXPECT_FALSE(is_file(note_file(file)));
}

TEST_F(RequestGuard, what_a_colleague_wrote_stays_when_it_comes_with_a_pull) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  colleague_commits(card("Green."));
  EXPECT_EQ(restored(snap), 0u);
  put(card("Red."));
  commit("ours", "ana@example.test");
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), card("Green.") + RESTORED);
}

TEST_F(RequestGuard, an_unfinished_merge_keeps_the_words_of_both) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  colleague_commits(card("Green."));
  const std::string both = card("<<<<<<< HEAD\nBlue.\n=======\nGreen.\n>>>>>>> 1c2d3e4");
  put(both);
  EXPECT_EQ(restored(snap), 0u);
  EXPECT_EQ(read_text(file), both);
}

TEST_F(RequestGuard, a_colleagues_other_edit_does_not_vouch_for_the_agents_words) {
  share_with_a_colleague();
  const RequestSnapshot snap = snapshot(hub);
  put(card("Red."));
  commit("ours", "ana@example.test");
  git(folder / "theirs", {"pull", "-q", "--ff-only"});
  colleague_commits(card("Red.") + "- _Bo was here_\n");
  EXPECT_EQ(restored(snap), 1u);
  EXPECT_EQ(read_text(file), card("Blue.") + "- _Bo was here_\n" + RESTORED);
}

}  // namespace
}  // namespace tarnvel::request
