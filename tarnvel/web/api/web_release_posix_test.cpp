/*
 * Drives the release handlers and the functions behind them on a hub in a folder of its own, with
 * card S-1 done and S-2 in "To Test". The tests follow a release from refused requests through
 * preview, edits, writing and publication, and check the files on disk as well as the replies. A
 * fake agent stands in for the writer, whose job runs in the background, so `ended` has to wait
 * for it before the draft is looked at.
 */
#include "tarnvel/web/api/web_release.h"

#include <gmock/gmock.h>

#include <thread>

#include "tarnvel/base/files.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/release.h"
#include "tarnvel/web/jobs.h"
#include "tests/support/agent.h"
#include "tests/support/handlers.h"

namespace tarnvel::web_release {
namespace {

using server::Reply;
using ::testing::AllOf;
using testing::body;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::shown;
using Api = testing::Handlers<ReleaseAPI, testing::EchoedJobs>;

// The whole reply a refusal should give. Without a field the extra map is empty, so a field that
// turns up unexpectedly fails the comparison too.
std::string refused(int status, std::string_view text, std::string_view field = "") {
  return shown({status, refusal_payload(text, field.empty() ? Map() : Map{{"field", field}})});
}

class ReleasePage : public ::testing::Test {
 protected:
  ReleasePage() {
    folder.write("tarnvel.yml", "project:\n  id: shop\n  name: Shop\n");
    folder.write("cards/web/s-1.md",
                 "---\ncard:\n  key: S-1\n  status: Done\n  finishedOn: 2025-03-03\n---\n");
    folder.write("cards/web/s-2.md",
                 "---\ncard:\n  key: S-2\n  status: To Test\n  finishedOn: 2025-03-04\n---\n");
  }
  // A publication may still be rebuilding pages in the background. The body of a destructor runs
  // before the members are destroyed, so the rebuild ends while `folder` still exists.
  ~ReleasePage() override { jobs::rebuild_wait(hub); }

  Config cfg() const { return config::load_config(hub); }
  Reply scope(std::string_view json) { return Api::call(&ReleaseAPI::_release_scope, hub, body(json)); }
  Reply write(const std::string& tag, std::string_view json = "{}") {
    return Api::call(&ReleaseAPI::_release_write, hub, tag, body(json));
  }
  Reply publish(const std::string& tag, std::string_view json = "{}") {
    return Api::call(&ReleaseAPI::_release_publish, hub, tag, body(json));
  }

  /// The poll of a writer that has ended.
  Value ended(const Reply& started) {
    Value poll;
    // Each try overwrites `poll`, so the caller gets the last reply, and the expectation fails if
    // the job never leaves "running".
    EXPECT_TRUE(testing::eventually([&] {
      poll = Api::call(&ReleaseAPI::_release_job, hub, started.payload.get("job").text()).payload;
      return poll.get("status") != "running";
    }));
    return poll;
  }

  // Plays the person who edits the draft: new text, a new status, and the log entry "shorter",
  // which a later revision hands to the writer.
  void set_note(const std::string& status) {
    mutate::edit_body(note, "## New\n\nMine.");
    mutate::edit_card(note, {{"status", status}}, {.log = "shorter"});
  }

  // Must stay the first member: `hub` is resolved from it and `note` from `hub`, in the order of
  // declaration.
  testing::Folder folder;
  const fs::path hub = resolve(folder.path()), note = hub / "cards/communications/rel-v1.md";
};

TEST(ReleaseDates, AreReadInEveryIsoForm) {
  // A padded text, a plain number and a week date all name one day: the second day of week 10 in
  // 2024 is Tuesday, 5 March.
  for (const Value& raw : {Value(" 2024-03-05 "), Value(20240305), Value("2024-W10-2")}) {
    EXPECT_EQ(date_or_null(_d(raw, "since")), "2024-03-05");
  }
  for (const Value& raw : {Value(), Value(" "), Value(false)}) EXPECT_FALSE(_d(raw, "since"));
  // Well formed, but even a leap year has no 30 February, so it is refused and not rounded.
  EXPECT_THROW(_d("2024-02-30", "since"), release::ReleaseError);
}

TEST_F(ReleasePage, RefusalsWriteNothing) {
  const std::string bad_tag = "bad release tag '../x' — use letters, digits, dots, hyphens and underscores";
  EXPECT_EQ(shown(scope(R"({"since": "soon", "until": "never"})")),
            refused(400, "since must be a YYYY-MM-DD date (got 'soon')", "since"));
  EXPECT_EQ(shown(scope(R"({"tag": "../x"})")), refused(400, bad_tag));
  EXPECT_EQ(shown(scope(R"({"tag": "v1"})")), refused(400, "unknown release v1"));
  EXPECT_EQ(shown(publish("../x")), refused(400, bad_tag));
  EXPECT_EQ(
      shown(Api::call(&ReleaseAPI::_release_guide_publish, hub, "../x", body(R"({"deploy_date": "x"})"))),
      refused(400, bad_tag));
  // Both the output and the engine are wrong, and the output is reported because it is checked
  // first.
  EXPECT_EQ(shown(write("v1", R"({"output": " ", "engine": "a b"})")),
            refused(400, "unknown output '' — one of: release-note, user-guide", "output"));
  EXPECT_EQ(shown(write("v1", R"({"engine": "a b", "effort": "x"})")),
            refused(400, "bad engine name", "model"));
  {
    const testing::NoAgent none;
    EXPECT_EQ(shown(write("v1")), refused(409,
                                          "no agent available on this machine — the writer needs a local "
                                          "agent or a connected runner"));
  }
  const testing::FakeAgent agent;
  // Writing names the field `tag`, unlike the scope and publishing requests above.
  EXPECT_EQ(shown(write("../x")), refused(400, bad_tag, "tag"));
  // Two bad dates again: `until` belongs to the scope, which is read before the deploy date.
  EXPECT_EQ(shown(write("v1", R"({"deploy_date": "b", "until": "a"})")),
            refused(400, "until must be a YYYY-MM-DD date (got 'a')", "until"));
  EXPECT_EQ(shown(Api::call(&ReleaseAPI::_release_job, hub, "x")), R"(404 {"error": "unknown job"})");
  // None of the refused requests has added anything to the top of the hub.
  EXPECT_THAT(list_names(hub), ::testing::ElementsAre("cards", "tarnvel.yml"));
}

TEST_F(ReleasePage, AScopeIsPreviewedThenEditedUntilItIsPublished) {
  // The blank tag asks for a preview, and "DONE " still selects the lane, which holds just S-1.
  EXPECT_EQ(scope(R"({"tag": " ", "lane": "DONE "})").payload.get("count"), 1);
  const Value preview = scope(R"({"exclude": ["S-1", {"key": ""}, {"key": "s-2"}], "keys": "S-1"})").payload;
  EXPECT_EQ(preview.get("preview"), true);
  EXPECT_EQ(preview.get("rows").list().at(1).get("exclude_reason"), "unticked on the board");

  // Called directly, so the release comes into being without an agent or a job.
  release_write_prepare(cfg(), "v1", body(R"({"title": "Spring", "deploy_date": "2025-03-09"})"), "ana");
  const auto edit = [&](const std::string& fields) {
    const Reply reply = scope(R"({"tag": "v1", )" + fields + "}");
    const Value& now = reply.payload;
    return reply.status != 200 ? shown(reply)
                               : json_line(List{now.get("saved"), now.get("count"), now.get("title"),
                                                now.get("deploy_date")});
  };
  // Repeats what the release already holds. The null title and the `kind` that is no mapping
  // change nothing either, so `saved` is false.
  EXPECT_EQ(edit(R"("include": ["S-1"], "add": ["S-2"], "title": null, "kind": [1])"),
            R"([false, 2, "Spring", "2025-03-09"])");
  EXPECT_EQ(edit(R"("exclude": [{"key": "S-2"}], "deploy_date": "x")"),
            refused(400, "deploy_date must be a YYYY-MM-DD date (got 'x')", "deploy_date"));
  // Still 2 cards: the request before this one also excluded S-2, but its bad date threw before
  // the save. Here the empty title falls back to the tag and the empty date is cleared.
  EXPECT_EQ(edit(R"("title": "", "deploy_date": "")"), R"([true, 2, "v1", null])");
  // The lower-case "s-1" reaches card S-1, as the entry in its file shows.
  EXPECT_EQ(edit(R"("exclude": [{"key": "S-2"}], "user_facing": {"s-1": false})"),
            R"([true, 1, "v1", null])");
  EXPECT_THAT(folder.read("cards/web/s-1.md"), HasSubstr("classified for release v1 by board"));
  EXPECT_EQ(Api::call(&ReleaseAPI::_release_get, hub).payload.get("releases").list().at(0).get("count"), 1);

  set_note("Done");
  EXPECT_EQ(publish("v1", R"({"deploy_date": "2025-13-01"})").status, 400);
  // Also shows that the bad date before it published nothing. The blank actor becomes "manager" in
  // the card's log.
  EXPECT_EQ(publish("v1", R"({"actor": " "})").payload.get("published"), true);
  EXPECT_THAT(folder.read("cards/web/s-1.md"), HasSubstr("released in v1 by manager"));
  // 400 here but 409 for the scope below, although both texts say "published": publishing passes
  // `answer` no conflict words.
  EXPECT_EQ(shown(publish("v1")), refused(400, "release v1 is published already"));
  EXPECT_EQ(edit(R"("actor": "bo")"), refused(409, "release v1 is published — its scope is frozen"));
  EXPECT_EQ(
      Api::call(&ReleaseAPI::_release_search, hub, server::Query{{"q", {"mine", "x"}}}).payload.get("count"),
      1);
}

// Sixteen threads each add a key of their own, X-0 to X-15. With S-1 and S-2 from the start that
// makes 18; an edit that saved over another's would leave fewer.
TEST_F(ReleasePage, EditsAtTheSameMomentAreAllKept) {
  release_write_prepare(cfg(), "v1", {}, "ana");
  std::vector<std::thread> threads;
  for (int i = 0; i < 16; ++i) {
    threads.emplace_back([this, i] { scope(R"({"tag": "v1", "add": ["X-)" + std::to_string(i) + "\"]}"); });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(release::Release::load(cfg(), "v1").include.size(), 18u);
}

TEST_F(ReleasePage, TheWriterGetsADraftThatNobodyElseWorksOn) {
  // Fills each placeholder in angle brackets with "Words". With `-z` sed takes the file as one
  // piece, so a placeholder may run over several lines.
  const testing::FakeAgent agent(
      {{{"run", "sed -zi 's/<[^<>]*>/Words/g' '" + note.parent_path().string() + "'/*.md"}}});
  // The tag is given with blanks and comes back trimmed.
  Reply started = write(" v1 ", R"({"exclude": [{"key": "S-2"}]})");
  EXPECT_EQ(shown(started),
            R"(200 {"ok": true, "job": ")" + started.payload.get("job").text() +
                R"(", "mode": "live", "tag": "v1", "note": "REL-V1", "created": true, "revise": null})");
  const Value poll = ended(started);
  EXPECT_EQ(json_line(List{poll.get("status"), poll.get("note"), poll.get("tag"), poll.get("error")}),
            R"(["done", "REL-V1", "v1", ""])");
  // The same job id, asked for under another hub.
  EXPECT_EQ(Api::call(&ReleaseAPI::_release_job, hub / "other", started.payload.get("job").text()).status,
            404);
  EXPECT_THAT(read_text(note), Not(HasSubstr("S-2")));
  EXPECT_EQ(shown(write("v1")), refused(409, "the draft exists — open it (REL-V1 is To Test)"));

  // Back in "To Do" the draft may be written again, and renewing it must keep the person's text.
  set_note("To Do");
  ended(write("v1"));
  EXPECT_THAT(read_text(note), HasSubstr("Mine.")) << "a person wrote it";
  set_note("Revise");
  started = write("v1");
  // The revision text is the log entry that `set_note` left on the card.
  EXPECT_EQ(started.payload.get("revise").get("text"), "shorter");
  ended(started);
  EXPECT_THAT(read_text(note), HasSubstr("Mine."));

  set_note("Done");
  publish("v1");
  EXPECT_EQ(shown(write("v1")), refused(409, "release v1 is published — start a new tag"));
  // The release is published by now, which stops the note but not the guide.
  started = write("v1", R"({"output": " user-guide "})");
  EXPECT_EQ(started.payload.get("output"), "user-guide");
  EXPECT_EQ(ended(started).get("note"), "GUIDE-V1");
  EXPECT_EQ(shown(write("v1", R"({"output": "user-guide"})")),
            refused(409, "the guide draft exists — open it (GUIDE-V1 is To Test)"));
}

TEST_F(ReleasePage, ADraftFollowsItsReleaseAndKeepsWhatWasWritten) {
  for (const char* output : {"release-note", "user-guide"}) {
    // Prepares the output again and gives its path. No writer runs in this test, so the draft
    // stays open and repeated calls are not refused.
    const auto prepared = [&] {
      const Map reply = release_write_prepare(cfg(), "v1", {}, "ana", output);
      return nodes::find_card(cfg(), reply.get("note")).first->path;
    };
    const fs::path draft = prepared();
    scope(R"({"tag": "v1", "title": "Spring"})");
    EXPECT_THAT(read_text(prepared()), HasSubstr("Spring\n"));
    // Puts a sentence in by hand just before a heading, between parts that are made from the
    // release.
    write_text(draft, replace_all(read_text(draft), "## 📋", "Name the bank.\n\n## 📋"));
    scope(R"({"tag": "v1", "exclude": [{"key": "S-1"}]})");
    // S-1 has gone, S-2 is still in both the table and the list, and the sentence has survived the
    // renewal.
    EXPECT_THAT(read_text(prepared()), AllOf(HasSubstr("Name the bank.\n\n## 📋"), Not(HasSubstr("S-1")),
                                             HasSubstr("\n| S-2 | "), HasSubstr("\n- S-2 · ")));
    // Undoes the edits, as the second output runs on the same release.
    scope(R"({"tag": "v1", "include": ["S-1"], "title": ""})");
  }
}

TEST_F(ReleasePage, TheListTellsWhatIsShared) {
  release_write_prepare(cfg(), "v1", {}, "ana", "user-guide");
  const auto sharing = [&](const std::optional<List>& share) {
    const Map list = release_list(cfg(), share);
    List seen = {list.get("hosted")};
    for (const Value& row : list.get("rows").list()) {
      seen.push_back(List{row.get("shared"), row.get("views"), row.get("share_id")});
    }
    return json_line(seen);
  };
  EXPECT_EQ(sharing({}), R"([false, [false, 0, ""], [false, 0, ""]])");
  // The revoked share leaves its row unshared. Of the two for the guide the later counts: its
  // views come as text, and its missing id shows as null.
  EXPECT_EQ(sharing(json_parse(R"([{"path": "guide", "id": "a"}, {"path": "guide", "views": "12"},
                                   {"path": "releases/v1", "revoked_at": "2025"}])")
                        .list()),
            R"([true, [false, 0, ""], [true, 12, null]])");
}

}  // namespace
}  // namespace tarnvel::web_release
