/*
 * Tests releases from choosing cards to publishing notes and guides, against a small hub of card
 * files in a temporary folder. The fixture writes the cards, fixes the date of today and offers
 * short helpers that save, fill in and publish. A typical test saves a release, makes a draft,
 * writes in it, sets it to Done and publishes, then reads the files or the returned JSON. That
 * order matters, since publishing refuses a release without a finished note. Refusals are compared
 * by their text.
 */
#include "tarnvel/core/release.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/guide.h"
#include "tarnvel/core/mutate.h"
#include "tests/support/folder.h"

namespace tarnvel::release {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

Date day(std::string_view text) { return parse_date(text).value(); }

/// The text of the refusal; "" when there is none.
std::string refusal_of(const std::function<void()>& action) {
  // Only ReleaseError is turned into text. Any other exception passes through and fails the test.
  try {
    action();
    return "";
  } catch (const ReleaseError& error) {
    return error.what();
  }
}

// Every test starts from the same six cards. Three can go into a first release, and the others
// each miss it for a different reason: no finish date, not finished, or released before.
class Releases : public ::testing::Test {
 protected:
  Releases() {
    hub.write("tarnvel.yml",
              "project:\n  id: shop\n  name: Shop\nsections:\n  - name: web\n    title: Web\n");
    card("S-1", "story: Cart, task: Add to cart, summary: One click, status: Done, finishedOn: 2025-03-03");
    card("S-2", "story: Cart, task: Index, layer: database, status: Done, finishedOn: 2025-03-01");
    card("S-3", "story: Search, task: Typo, issueType: Bug, status: To Test, finishedOn: 2025-03-04");
    card("S-4", "story: Search, task: When?, status: Done");
    card("S-5", "story: Search, task: Open, status: In Progress");
    card("S-6", "task: Old, status: Done, finishedOn: 2025-03-02, releasedIn: [v0]");
  }

  // Each ", " in fields starts a new line of the front matter, so no value may contain a comma
  // followed by a space. Writing an existing key again replaces the whole card, including its log
  // and release marks.
  void card(const std::string& key, const std::string& fields) {
    hub.write("cards/web/" + lower(key) + ".md",
              "---\ncard:\n  key: " + key + "\n  " + replace_all(fields, ", ", "\n  ") + "\n---\n");
  }

  // Loaded afresh on each call, so that a test sees what it or the code has just written to
  // tarnvel.yml. The fixed day is the one expected in stamps and log lines.
  Config cfg() const {
    Config loaded = config::load_config(hub.path());
    loaded.fixed_today = day("2025-03-05");
    return loaded;
  }

  Release saved(std::string_view tag, Scope scope = {}) {
    scope.actor = "ana";
    Release release = new_release(cfg(), tag, scope);
    release.save(cfg());
    return release;
  }

  /// Writes a draft's body as its writer would, and sets its status.
  void write(const fs::path& draft, const std::string& text, const std::string& status = "Done") {
    const std::string old = read_text(draft);
    // Keeps everything up to the first second-level heading and everything from the 📋 heading on,
    // and replaces what lies between. The + 1 keeps the line break before the new text. A draft
    // without the 📋 heading would make substr throw.
    write_text(draft, old.substr(0, old.find("\n## ") + 1) + text + old.substr(old.find("\n## 📋")));
    mutate::edit_card(draft, {{"status", status}});
  }

  // Pushing is switched off, so these tests need no repository.
  Map publish(std::string_view tag) { return publish_rows(cfg(), tag, {.actor = "ana", .push = false}); }
  Map publish_guide(std::string_view tag) {
    return guide::publish_rows(cfg(), tag, {.actor = "ana", .push = false});
  }

  testing::Folder hub;
};

// Each bad tag goes through every call in the list, since each of them takes a tag from outside.
// The last tag has 33 characters, one more than is allowed.
TEST_F(Releases, ATagNeverLeavesItsFolder) {
  EXPECT_EQ(valid_tag(" v1.2_rc-1 "), "v1.2_rc-1");
  for (const std::string& tag : std::vector<std::string>{"", "../x", "a/b", "a\\b", "a..b", "v1.", ".v", "-v",
                                                         "nul", "COM1.2", "é", std::string(33, 'v')}) {
    const std::function<void()> calls[] = {
        [&] { Release::load(cfg(), tag); },    [&] { new_release(cfg(), tag, {}); },
        [&] { note_card(cfg(), tag); },        [&] { publish(tag); },
        [&] { guide::diff(cfg(), tag); },      [&] { publish_guide(tag); },
        [&] { guide::stage(cfg(), tag, "a"); }};
    for (const auto& call : calls) EXPECT_THAT(refusal_of(call), StartsWith("bad release tag ")) << tag;
  }
}

TEST_F(Releases, TakesWhatWasFinishedInThePeriodAndIsInNoReleaseYet) {
  const auto keys = [&](const Scope& scope) { return join(preview_release(cfg(), scope).include, " "); };
  // The order follows the finish dates: S-2 on the 1st, S-1 on the 3rd, S-3 on the 4th.
  EXPECT_EQ(keys({}), "S-2 S-1 S-3");
  EXPECT_EQ(keys({.since = day("2025-03-02")}), "S-1 S-3");
  EXPECT_EQ(keys({.lanes = {"done"}}), "S-2 S-1");
  // Naming a card brings in S-4 although it has no finish date, but not S-6, which is already in
  // v0. Keys may be given in lower case.
  EXPECT_EQ(keys({.keys = {"s-4", "S-1", "S-6"}}), "S-1 S-4");
  // A blank key counts as no key at all, so the usual choice applies.
  EXPECT_EQ(keys({.keys = {" "}}), "S-2 S-1 S-3");
  // A preview leaves nothing on disk.
  EXPECT_FALSE(is_dir(hub / "releases"));
}

// Follows edits through memory, the release file, the cards and the table of the scope.
TEST_F(Releases, TheScopeIsEditedSavedAndShown) {
  Release release = saved("v1");
  EXPECT_TRUE(release.exclude_key(" s-2", "internal", "bo"));
  EXPECT_FALSE(release.exclude_key("S-2", "again", "bo"));
  EXPECT_FALSE(release.exclude_key("S-5", "not in it", "bo"));
  EXPECT_FALSE(release.include_key("S-1"));
  // No card has this key. It is accepted all the same and later shown as a row without a card.
  EXPECT_TRUE(release.add_key("gone-1"));
  release.decide("s-1", "bo", {.kind = "Chore"}, cfg());
  // The second decision on S-1 adds to the first, so the row below shows both chore and no.
  release.decide("S-1", "bo", {.user_facing = "False"}, cfg());
  // Both refused decisions must leave S-3 untouched; its row below still shows derived values.
  EXPECT_EQ(refusal_of([&] { release.decide("S-3", "bo", {.kind = "epic"}, cfg()); }),
            "'epic' is not a change kind of this hub");
  EXPECT_EQ(refusal_of([&] { release.decide("S-3", "bo", {.user_facing = ""}, cfg()); }),
            "user-facing is yes or no");
  // Deciding alone does not touch the card. That happens in save.
  EXPECT_THAT(hub.read("cards/web/s-1.md"), Not(HasSubstr("chore")));
  release.save(cfg());

  EXPECT_THAT(hub.read("cards/web/s-1.md"), HasSubstr("changeClass: \"chore\"\n"));
  EXPECT_THAT(hub.read("cards/web/s-1.md"),
              EndsWith("log\n- _2025-03-05 — classified for release v1 by bo_\n"));
  Release again = Release::load(cfg(), "v1");
  EXPECT_EQ(json_line(again.to_dict()), json_line(release.to_dict()));

  const Map scope = scope_json(cfg(), again);
  std::vector<std::string> rows;
  for (const Value& row : scope.get("rows").list()) {
    std::vector<std::string> cells;
    for (const char* name : {"key", "task", "change_kind", "user_facing", "derived", "exclude_reason"}) {
      cells.push_back(text_form(row.get(name)));
    }
    rows.push_back(join(cells, "|"));
  }
  // The fifth column is True where kind and user-facing were worked out from the card: S-2 is a
  // database task and so not user-facing, S-3 a bug and so a fix. S-1 has False because both were
  // decided by hand.
  EXPECT_THAT(rows, ElementsAre("S-2|Index|feature|no|True|internal", "S-1|Add to cart|chore|no|False|",
                                "S-3|Typo|fix|yes|True|", "GONE-1|— card not found|||False|"));
  // Four rows less the excluded S-2.
  EXPECT_EQ(scope.get("count"), 3);
  ASSERT_EQ(scope.get("undated").list().size(), 1u);
  EXPECT_EQ(scope.get("undated").list()[0].get("key"), "S-4");

  // Lifting the exclusion brings S-2 back to the front, where it was, and not to the end.
  EXPECT_TRUE(again.include_key("S-2"));
  EXPECT_THAT(again.included_keys(), ElementsAre("S-2", "S-1", "S-3", "GONE-1"));
}

// Both releases are created on the same fixed day, so the tag decides. Plain text order would put
// v9 first.
TEST_F(Releases, ListsNewestFirstAndLeavesBrokenOnesOut) {
  saved("v9");
  saved("v10");
  hub.write("releases/bad/release.json", "[1");
  // A tag that differs only in letter case is taken as the same release, and the refusal names the
  // existing spelling.
  EXPECT_EQ(refusal_of([&] { saved("V9"); }), "release v9 exists");
  EXPECT_EQ(refusal_of([&] { Release::load(cfg(), "v8"); }), "unknown release v8");

  // Must exist before list_releases runs, because the broken release is reported only in the
  // output.
  const Capture output;
  const std::vector<Release> releases = list_releases(cfg());
  ASSERT_EQ(releases.size(), 2u);
  EXPECT_EQ(releases[0].tag, "v10");
  EXPECT_THAT(output.text(), HasSubstr("releases/bad/release.json: not a release file"));
}

// The title and the card hold characters that mean something in YAML, in Markdown tables or in
// HTML comments. They must come back unchanged from the front matter and be escaped in the body.
TEST_F(Releases, ADraftHoldsAnyTitleAndAnyCardText) {
  card("S-1", "story: A | B, task: 'x --> y', status: Done, finishedOn: 2025-03-03");
  const std::string title = "Say \"hi\": a \\ b\n<!-- #1";
  const Release release = saved("1.10", {.title = title});
  for (const fs::path& file : {draft(cfg(), release, "ana"), guide::draft(cfg(), release, "ana")}) {
    const std::string text = read_text(file);
    const Value fields = yaml_load(front_matter(text)->yaml).get("card");
    // The line break in the title becomes a single space.
    EXPECT_EQ(fields.get("story"), collapse(title));
    EXPECT_THAT(fields.get("task").text(), EndsWith("1.10 — " + collapse(title)));
    EXPECT_THAT(text, HasSubstr("Say \"hi\": a \\ b &lt;!-- #1\n\n_Release 1.10 · not scheduled_\n"));
    EXPECT_THAT(text, HasSubstr("A \\| B |"));
    EXPECT_THAT(text, HasSubstr("- S-1 · feature · x --&gt; y\n"));
    // S-2 is not user-facing, so the release note lists it and the guide draft does not.
    EXPECT_EQ(text.find("S-2") != std::string::npos, file.filename() == "rel-1.10.md") << "not user-facing";
  }
  // The first draft has added its own section behind the declared one.
  EXPECT_THAT(cfg().section_order, ElementsAre("web", "communications"));
  EXPECT_EQ(note_card(cfg(), "1.10")->bucket, "todo");
}

TEST_F(Releases, ADraftReplacesNothingUnasked) {
  const Release release = saved("v1");
  const fs::path file = draft(cfg(), release, "ana");
  write(file, "Mine.\n", "To Do");
  EXPECT_EQ(refusal_of([&] { draft(cfg(), release, "bo"); }),
            "the draft exists: cards/communications/rel-v1.md");
  EXPECT_THAT(read_text(file), HasSubstr("Mine."));
  draft(cfg(), release, "bo", true);
  EXPECT_THAT(read_text(file), Not(HasSubstr("Mine.")));

  // The note of tag 2 would have the key REL-2, which an ordinary card holds here. That card must
  // not be taken for the note, and even a forced draft must not overwrite it.
  card("REL-2", "task: A card of the project REL, status: To Do");
  EXPECT_FALSE(note_card(cfg(), "2"));
  EXPECT_THAT(refusal_of([&] { draft(cfg(), saved("2"), "bo", true); }),
              HasSubstr("exists that is no draft"));
}

// Renewing brings the card tables up to date and keeps what the writer has added, both in the last
// column and below the generated part.
TEST_F(Releases, ADraftThatWasWrittenInGetsTheCardsOfTodayAlone) {
  Release release = saved("v1");
  const fs::path file = guide::draft(cfg(), release, "ana");
  // The last cell is empty in a new draft, and the test fills it as a writer would.
  const std::string text = read_text(file), row = "| S-1 | Cart | |", filled = "| S-1 | Cart | cart |";
  ASSERT_THAT(text, HasSubstr(row));
  write_text(file, replace_all(text, row, filled) + "Mine.\n");
  card("S-9", "story: Cart, task: Late, status: Done, finishedOn: 2025-03-05");
  // The release is not saved again: renew takes the cards from the object it is given.
  release.add_key("S-9");
  guide::renew(cfg(), release, "bo");
  EXPECT_THAT(read_text(file),
              AllOf(HasSubstr(filled), Not(HasSubstr(row)), HasSubstr("\n| S-9 | Cart | |\n"),
                    HasSubstr("\n- S-9 · "), EndsWith("by ana (`tarnvel guide draft`)_\nMine.\n")));
  // The story has changed, so the row is written anew, yet the writer's cell "cart" stays with its
  // key.
  card("S-1", "story: A | B, task: Add to cart, status: Done, finishedOn: 2025-03-03");
  guide::renew(cfg(), release, "bo");
  EXPECT_THAT(read_text(file), HasSubstr("\n| S-1 | A \\| B | cart |\n"));

  // Empties the table to see that it can be filled again. The loop runs over the returned copy, so
  // excluding keys meanwhile does not disturb it.
  for (const std::string& key : release.included_keys()) release.exclude_key(key, "later", "bo");
  guide::renew(cfg(), release, "bo");
  EXPECT_THAT(read_text(file), AllOf(Not(HasSubstr("| S-")), HasSubstr("No card."), EndsWith("Mine.\n")));
  release.include_key("S-9");
  guide::renew(cfg(), release, "bo");
  EXPECT_THAT(read_text(file), HasSubstr("|---|---|---|\n| S-9 | Cart | |\n"));
}

// A card added by name goes out whatever its status is, while one that was merely chosen by the
// period would be left out once it is sent back.
TEST_F(Releases, ACardThatAPersonNamesIsReleasedAsItIs) {
  card("S-8", "task: Half done, status: In Progress");
  Release release = saved("v1");
  release.add_key("s-8");
  release.save(cfg());
  card("S-3", "task: Sent back, status: Revise");
  release = Release::load(cfg(), "v1");
  // S-3 is included already, so both calls return false. Only add_key makes save note it as
  // wanted, which changes the file.
  EXPECT_FALSE(release.include_key("S-3"));
  EXPECT_FALSE(release.add_key("S-3"));
  EXPECT_TRUE(release.save(cfg())) << "publishing would leave it out";
  release.add_key("S-3");
  // The key is in wanted by now, so naming it again changes nothing.
  EXPECT_FALSE(release.save(cfg()));
  write(draft(cfg(), Release::load(cfg(), "v1"), "ana"), "Mine.\n");
  EXPECT_EQ(json_line(publish("v1").get("stamped")), R"(["S-2", "S-1", "S-3", "S-8"])");
  // Once it is released, even naming S-8 does not bring it into another release.
  EXPECT_THAT(preview_release(cfg(), {.keys = {"S-8"}}).include, IsEmpty());
}

// Making a draft must not start a list of sections in a hub that has none.
TEST_F(Releases, AHubWithoutDeclaredSectionsGetsNone) {
  hub.write("tarnvel.yml", "project:\n  id: shop\n  name: Shop\n");
  draft(cfg(), saved("v1"), "ana");
  EXPECT_THAT(cfg().sections, IsEmpty());
  EXPECT_TRUE(note_card(cfg(), "v1"));
}

TEST_F(Releases, TheWriterLearnsWhatTheReviewerWants) {
  const fs::path file = draft(cfg(), saved("v1"), "ana");
  // There is no request for changes until the note is set to Revise. Its date and text then come
  // from the log entry of that edit.
  EXPECT_TRUE(revise_note(cfg(), "v1").is_null());
  mutate::edit_card(file, {{"status", "Revise"}}, {.log = "shorter, please", .today = day("2025-03-06")});
  EXPECT_EQ(json_line(revise_note(cfg(), "v1")), R"({"on": "2025-03-06", "text": "shorter, please"})");
}

// Walks through the refusals in the order in which publishing meets them: no note, not accepted,
// hints left in the text, then the images.
TEST_F(Releases, OnlyAnAcceptedFinishedNoteIsPublished) {
  const Release release = saved("v1");
  const auto refusal = [&] { return refusal_of([&] { publish("v1"); }); };
  EXPECT_EQ(refusal(), "release v1 has no note — write it first");
  const fs::path note = draft(cfg(), release, "ana");
  EXPECT_EQ(refusal(), "the note REL-V1 is To Do — accept it first");
  mutate::edit_card(note, {{"status", "Done"}});
  EXPECT_EQ(refusal(),
            "a hint is still in the text: <one bullet per delivered Story — **bold the screen path the");

  hub.write("cards/_files/rel-v1/a b.png", "first");
  hub.write("cards/_files/rel-v1/plan.svg", "<svg/>");
  // This file exists but belongs to another card, so the note may not show it.
  hub.write("cards/_files/other/x.png", "x");
  // The last four entries name the same image in different ways: as an encoded path, in angle
  // brackets, as an HTML tag and by reference. Each must be found, or an image without a flag
  // could slip through.
  for (const auto& [text, why] :
       Fields{{"![](../_files/other/x.png)", "no such file on REL-V1: ../_files/other/x.png"},
              {"![](../_files/rel-v1/plan.svg)", "plan.svg cannot be published as an image — use png, "},
              {"![](/etc/passwd)", "no such file on REL-V1: /etc/passwd"},
              {"![](../_files/rel-v1/a%20b.png \"title\")", "a b.png is not flagged"},
              {"![x](<../_files/rel-v1/a b.png>)", "a b.png is not flagged"},
              {"<IMG width=3 src='../_files/rel-v1/a b.png'>", "a b.png is not flagged"},
              {"![x][1]\n\n[1]: ../_files/rel-v1/a%20b.png", "a b.png is not flagged"}}) {
    write(note, "## New\n\n" + std::string(text) + "\n");
    EXPECT_THAT(refusal(), StartsWith(why)) << text;
  }
  // After all these refusals nothing but the record is in the release folder, and no card is
  // marked.
  EXPECT_THAT(list_names(hub / "releases/v1"), ElementsAre("release.json"));
  EXPECT_THAT(hub.read("cards/web/s-1.md"), Not(HasSubstr("releasedIn")));
}

TEST_F(Releases, DraftsAndTheirFilesReachTheTeam) {
  // Holds the bare origin and, later, a second clone that plays the part of a colleague.
  const testing::Folder around;
  testing::git(around.path(), {"init", "-q", "--bare", "-b", "main", "origin"});
  testing::make_repository(hub.path());
  testing::git(hub.path(), {"remote", "add", "origin", (around / "origin").string()});
  testing::git(hub.path(), {"config", "user.name", "Ana"});
  testing::git(hub.path(), {"config", "user.email", "ana@example.org"});
  // An empty result means that everything written so far has been committed.
  const auto left = [&] { return testing::git(hub.path(), {"status", "--short"}); };

  const Release release = saved("v1");
  const fs::path note = draft(cfg(), release, "ana");
  write(note, "## New\n\n- **Cart**\n", "To Test");
  // An empty string means that the push went through; otherwise it holds a message for the user.
  EXPECT_EQ(share_draft(cfg(), note_card(cfg(), "v1").value(), "v1"), "");
  EXPECT_EQ(left(), "");
  mutate::edit_card(note, {{"status", "Done"}});
  EXPECT_EQ(publish_rows(cfg(), "v1", {.actor = "ana"}).get("push"), "");
  EXPECT_EQ(left(), "");

  mutate::edit_card(guide::draft(cfg(), release, "ana"), {{"status", "Done"}});
  hub.write("cards/_files/guide-v1/chapters/cart.md", "# The cart\n");
  EXPECT_EQ(guide::publish_rows(cfg(), "v1", {.actor = "ana"}).get("push"), "");
  EXPECT_EQ(left(), "");

  testing::git(around.path(), {"clone", "-q", "origin", "other"});
  // The empty commit puts origin ahead of the hub, so the hub's next push must be refused.
  testing::git(around / "other", {"commit", "-q", "--allow-empty", "-m", "meanwhile"});
  testing::git(around / "other", {"push", "-q"});
  saved("v2");
  write(draft(cfg(), Release::load(cfg(), "v2"), "ana"), "## New\n\n- **Search**\n");
  // Publishing still succeeds on this computer, and the failed push is told in the result instead
  // of thrown.
  EXPECT_THAT(publish_rows(cfg(), "v2", {.actor = "ana"}).get("push").text(),
              StartsWith("It is saved on this computer only: others have pushed meanwhile. To share it, "));
}

TEST_F(Releases, PublishingWritesThePageMarksTheCardsAndPushes) {
  const testing::Folder origin;
  testing::git(origin.path(), {"init", "--bare"});
  testing::make_repository(hub.path());
  testing::git(hub.path(), {"remote", "add", "origin", origin.path().string()});
  testing::git(hub.path(), {"config", "user.name", "Ana"});
  testing::git(hub.path(), {"config", "user.email", "ana@example.org"});

  Release release = saved("v1", {.title = "Spring"});
  release.exclude_key("S-2", "later", "ana");
  release.save(cfg());
  hub.write("cards/_files/rel-v1/a b.png", "image");
  // One line holds four cases: a comment that must vanish, a comment and an image in a code span
  // that must stay as they are, an image of the card that is copied and gets a path beside the
  // page, and a web image that is left alone.
  write(draft(cfg(), release, "ana"),
        "## New\n\n<!-- ask Bo -->- **Cart** `<!-- x --> ![](y)` ![](../_files/rel-v1/a%20b.png) "
        "![](https://example.org/z.png)\n");
  // The flag belongs to the content, so the image has to be in place before it is flagged.
  guide::set_clean(cfg(), "REL-V1", "a b.png", true, "ana");

  // S-2 was excluded, so it is neither stamped nor listed as left out.
  EXPECT_EQ(
      json_line(publish_rows(cfg(), "v1", {.actor = "ana", .deploy_date = day("2025-03-07")})),
      R"({"ok": true, "published": true, "tag": "v1", "path": "releases/v1", "stamped": ["S-1", "S-3"], )"
      R"("left_out": [], "deploy_date": "2025-03-07", "push": ""})");
  EXPECT_EQ(hub.read("releases/v1/index.md"),
            "# Spring\n\n_Release v1 · 2025-03-07_\n\n## New\n\n"
            "- **Cart** `<!-- x --> ![](y)` ![](a%20b.png) ![](https://example.org/z.png)\n");
  EXPECT_EQ(hub.read("releases/v1/a b.png"), "image");
  EXPECT_THAT(hub.read("cards/web/s-1.md"), EndsWith("- _2025-03-05 — released in v1 by ana_\n"));
  EXPECT_EQ(testing::git(hub.path(), {"status", "--short"}), "");
  EXPECT_EQ(testing::git(origin.path(), {"log", "--all", "-1", "--format=%s"}), "release v1");

  EXPECT_EQ(refusal_of([&] { publish("v1"); }), "release v1 is published already");
  EXPECT_EQ(refusal_of([&] { draft(cfg(), Release::load(cfg(), "v1"), "ana", true); }),
            "release v1 is published — start a new tag");
  // Letter case is ignored and each word must occur: "cart" alone would match, but "cart nowhere"
  // finds nothing.
  EXPECT_EQ(json_line(search_releases(cfg(), " cart EXAMPLE ").at(0).get("heading")), R"("New")");
  EXPECT_THAT(search_releases(cfg(), "cart nowhere"), IsEmpty());

  // Finished on the very day v1 was published, but after it. The next release must still pick it
  // up.
  card("S-7", "task: That evening, status: Done, finishedOn: 2025-03-05");
  EXPECT_THAT(saved("v2").include, ElementsAre("S-7"));
}

TEST_F(Releases, CardsThatWereSentBackOrReleasedElsewhereAreLeftOut) {
  const Release release = saved("v1");
  // S-2 is in both releases. Whichever is published first gets it.
  saved("v0.9", {.keys = {"S-2"}});
  write(draft(cfg(), release, "ana"), "Mine.\n");
  write(draft(cfg(), Release::load(cfg(), "v0.9"), "ana"), "Mine.\n");
  publish("v0.9");
  // S-1 was finished when v1 was made and is sent back before v1 goes out.
  mutate::edit_card(hub / "cards/web/s-1.md", {{"status", "Revise"}}, {.log = "→ **Revise** by ana: no"});

  const auto rows = [&](const char* field) {
    std::vector<std::string> texts;
    const Map scope = scope_json(cfg(), Release::load(cfg(), "v1"));
    for (const Value& row : scope.get("rows").list()) texts.push_back(row.get(field).text());
    return texts;
  };
  // Before publishing, the reasons stand under left_out; afterwards the same texts are found under
  // exclude_reason.
  EXPECT_THAT(rows("left_out"), ElementsAre("released in v0.9 meanwhile", "Revise — not finished", ""));
  const Map published = publish("v1");
  EXPECT_EQ(json_line(published.get("stamped")), R"(["S-3"])");
  EXPECT_EQ(json_line(published.get("left_out")), R"(["S-2", "S-1"])");
  EXPECT_THAT(rows("exclude_reason"), ElementsAre("released in v0.9 meanwhile", "Revise — not finished", ""));
  EXPECT_THAT(hub.read("cards/web/s-1.md"), Not(HasSubstr("releasedIn")));

  mutate::edit_card(hub / "cards/web/s-1.md", {{"status", "Done"}, {"finishedOn", "2025-03-05"}});
  // S-1 is free for v2 because v1 never stamped it, while S-2 and S-3 have been released.
  EXPECT_THAT(saved("v2").include, ElementsAre("S-1"));
}

// The first release takes S-3 by its lane, the second S-1 by its key. S-2 was finished before
// either was made, and must still be found by the next one.
TEST_F(Releases, WhatAReleaseOfChosenCardsLeavesBehindIsInTheNext) {
  for (const Scope& scope : {Scope{.lanes = {"totest"}}, Scope{.keys = {"S-1"}}}) {
    const std::string tag = scope.keys.empty() ? "beta" : "hotfix";
    write(draft(cfg(), saved(tag, scope), "ana"), "Mine.\n");
    publish(tag);
  }
  EXPECT_THAT(saved("v1").include, ElementsAre("S-2"));
}

TEST_F(Releases, WorkThatIsAcceptedAgainBelongsToTheNextRelease) {
  write(draft(cfg(), saved("v1"), "ana"), "Mine.\n");
  publish("v1");
  // Everything that is finished and dated has gone out with v1.
  EXPECT_THAT(saved("v2").include, IsEmpty());
  const fs::path file = hub / "cards/web/s-1.md";
  // With reopens set, the mark of v1 no longer keeps the card out once it is finished again.
  mutate::edit_card(file, {{"status", "Revise"}}, {.log = "→ **Revise** by ana: no", .reopens = true});
  mutate::edit_card(file, {{"status", "Done"}, {"finishedOn", "2025-03-05"}}, {.log = "ACCEPTED → **Done**"});
  const Release next = saved("v3");
  EXPECT_THAT(next.include, ElementsAre("S-1"));
  write(draft(cfg(), next, "ana"), "Mine.\n");
  EXPECT_EQ(json_line(publish("v3").get("stamped")), R"(["S-1"])");
  // The new tag is added to the old one, and after that the card counts as released again.
  EXPECT_THAT(read_text(file), HasSubstr("releasedIn: [v1, v3]"));
  EXPECT_THAT(saved("v4").include, IsEmpty());
}

// S-8 says Wallet and Done. Its parent ST-1 is now called Paying and Done is an alias of Accepted,
// so the table and the draft must show those names.
TEST_F(Releases, AStoryAndAStatusHaveTheNamesOfToday) {
  hub.write("tarnvel.yml", hub.read("tarnvel.yml") +
                               "lifecycle:\n  statuses:\n    - { name: To Do, stage: backlog }\n"
                               "    - { name: Revise, stage: rework }\n"
                               "    - { name: Accepted, stage: closed, aliases: [Done] }\n");
  hub.write_card("web/pay/st-1.md", "key: ST-1, type: story, task: Paying");
  hub.write_card("web/pay/s-8.md",
                 "key: S-8, story: Wallet, task: Pay, status: Done, finishedOn: 2025-03-04, parent: ST-1");
  const Release release = saved("v1", {.keys = {"S-8"}});
  const Value row = Value(scope_json(cfg(), release)).get("rows").list()[0];
  EXPECT_EQ(row.get("story"), "Paying");
  EXPECT_EQ(row.get("status"), "Accepted");
  EXPECT_THAT(read_text(draft(cfg(), release, "ana")),
              ::testing::AllOf(HasSubstr("| S-8 | Accepted | Paying |"), HasSubstr("Story: Paying\n"),
                               Not(HasSubstr("Wallet"))));
}

TEST_F(Releases, ACleanFlagHoldsForTheContentThatWasSeen) {
  hub.write("cards/_files/s-1/shot10.PNG", "ten");
  hub.write("cards/_files/s-1/shot2.png", "two");
  hub.write("cards/_files/s-1/notes.txt", "text");
  hub.write("cards/_files/s-1/scope/record.md", "not a file of the card");
  const auto flag = [&](std::string_view name, bool on) {
    return guide::set_clean(cfg(), "s-1", name, on, "ana", day("2025-03-05")).get("changed").boolean();
  };
  // Index 1 is shot2.png because numbers in names are compared as numbers: notes.txt, shot2.png,
  // shot10.PNG. The file in the subfolder is not counted.
  const auto clean = [&] { return json_line(guide::card_files(cfg(), "S-1").at(1).get("clean")); };

  EXPECT_TRUE(flag("shot2.png", true));
  // Setting the same flag again reports no change.
  EXPECT_FALSE(flag("shot2.png", true));
  EXPECT_EQ(guide::card_files(cfg(), "S-1").size(), 3u);
  EXPECT_EQ(clean(), R"({"by": "ana", "on": "2025-03-05"})");
  // New content under the same name must lose the flag, since nobody has looked at it yet.
  hub.write("cards/_files/s-1/shot2.png", "two, with a password on it");
  EXPECT_EQ(clean(), "null");
  EXPECT_TRUE(flag("shot2.png", true));
  EXPECT_TRUE(flag("shot2.png", false));
  EXPECT_EQ(clean(), "null");
  EXPECT_THAT(hub.read("cards/web/s-1.md"), EndsWith("🖼 shot2.png flag removed by ana_\n"));

  EXPECT_EQ(refusal_of([&] { flag("notes.txt", true); }), "only an image can be flagged clean");
  // The path leads to the same image, but only a plain file name of the card is accepted.
  EXPECT_EQ(refusal_of([&] { flag("../s-1/shot2.png", true); }), "no such file on S-1: ../s-1/shot2.png");
  EXPECT_THAT(guide::card_files(cfg(), "../_files/s-1"), IsEmpty());

  // An unresolved merge in the file of flags must raise an error and leave the text as it is, so
  // that neither side's flags are lost.
  const std::string merged = "<<<<<<< HEAD\n{\"shot2.png\": {}}\n=======\n{}\n>>>>>>> 1c2d3e4\n";
  hub.write("cards/_files/s-1/.clean.json", merged);
  EXPECT_THROW(flag("shot2.png", true), StatusError);
  EXPECT_EQ(hub.read("cards/_files/s-1/.clean.json"), merged);
}

TEST_F(Releases, TheGuideIsStagedComparedAndPublishedAgainAndAgain) {
  hub.write("guide/cart.md", "# Your cart\n\n## Pay\n\n![](img/pay.png)\n\n## Empty it\n");
  hub.write("guide/img/pay.png", "old screen");
  const Release release = saved("v1");
  // Gives "" when the chapter was staged, otherwise the text of the refusal.
  const auto stage = [&](std::string_view slug, const std::optional<guide::NewChapter>& fresh = {}) {
    return refusal_of([&] { guide::stage(cfg(), "v1", slug, fresh); });
  };
  const auto refusal = [&] { return refusal_of([&] { publish_guide("v1"); }); };
  EXPECT_EQ(stage("cart"), "no guide draft for v1 — run `tarnvel guide draft v1`");
  const fs::path card = guide::draft(cfg(), release, "ana");
  EXPECT_EQ(refusal(), "the guide GUIDE-V1 has no staged chapter");
  EXPECT_EQ(stage("find"), "no chapter find in the guide — add --new");
  EXPECT_EQ(stage("cart", guide::NewChapter{"Cart", ""}), "chapter cart exists — stage it without --new");
  for (const char* slug : {"../cart", "index", "Cart", "nul"})
    EXPECT_THAT(stage(slug), StartsWith("bad chapter"));

  const std::string staged = "cards/_files/guide-v1/";
  EXPECT_EQ(stage("cart"), "");
  // Staged chapters lie one folder below their images, so the path is changed from img/pay.png to
  // ../pay.png.
  EXPECT_THAT(hub.read(staged + "chapters/cart.md"), HasSubstr("![](../pay.png)"));
  EXPECT_THAT(guide::diff(cfg(), "v1"), HasSubstr("| cart | unchanged | |\n"));
  // The image is still the one in the guide and therefore needs no flag.
  EXPECT_THAT(read_text(card), HasSubstr("| ../pay.png | cart | yes |\n"));

  // Changes both the picture and the chapter. Staging again must keep this edited text, as the
  // comparison below shows it as changed.
  hub.write(staged + "pay.png", "new screen");
  hub.write(staged + "chapters/cart.md", "# Your cart\n\n## Pay\n\n![](../pay.png)\n\n## Share it\n");
  EXPECT_EQ(stage("cart"), "");
  EXPECT_EQ(stage("find", guide::NewChapter{"Finding things", ""}), "");
  const std::string tables = guide::diff(cfg(), "v1");
  EXPECT_THAT(tables, HasSubstr("| cart | changed | Share it |\n| find | new |"));
  // A lost heading gets a warning, as links may point to it.
  EXPECT_THAT(tables, HasSubstr("⚠ cart: the heading 'Empty it' is gone"));
  EXPECT_THAT(tables, HasSubstr("| ../pay.png | cart | no — not flagged clean |"));

  EXPECT_EQ(refusal(), "the guide GUIDE-V1 is To Do — accept it first");
  mutate::edit_card(card, {{"status", "Done"}});
  EXPECT_THAT(refusal(), StartsWith("pay.png is not flagged clean"));
  guide::set_clean(cfg(), "GUIDE-V1", "pay.png", true, "ana");
  EXPECT_THAT(refusal(), StartsWith("a hint is still in the text: <one sentence"));
  EXPECT_THAT(list_names(hub / "guide/img"), ElementsAre("pay.png")) << "all texts are tested first";
  EXPECT_EQ(list_with_state(cfg()).at(1).get("status"), "draft");

  // Replaces the whole new chapter, and with it the hint that blocked publishing.
  hub.write(staged + "chapters/find.md", "# Finding things\n");
  // Only user-facing cards are stamped by the guide, so S-2 is missing. The push is null because
  // it was switched off.
  EXPECT_EQ(json_line(publish_guide("v1")),
            R"({"ok": true, "published": true, "tag": "v1", )"
            R"("chapters": ["cart", "find"], "stamped": ["S-1", "S-3"], "push": null})");
  // The guide already has another picture named pay.png, so the new one gets a number and the old
  // file stays as it was.
  EXPECT_THAT(hub.read("guide/cart.md"), HasSubstr("![](img/pay-2.png)"));
  EXPECT_EQ(hub.read("guide/img/pay.png"), "old screen");
  EXPECT_THAT(hub.read("guide/index.md"),
              EndsWith("\n- [Finding things](find.md)\n- [Your cart](cart.md)\n"));
  EXPECT_EQ(list_with_state(cfg()).at(1).get("status"), "published");
  EXPECT_EQ(search_releases(cfg(), "share").at(0).get("path"), "guide/cart.md");
  // With nothing changed since, publishing again is no error but reports that nothing was
  // published.
  EXPECT_EQ(publish_guide("v1").get("published"), false);
}

// Both guides publish the chapter cart, v2 last. From then on the copy staged under v1 is the
// older one.
TEST_F(Releases, AnOlderGuideDoesNotTakeBackANewerChapter) {
  for (const std::string tag : {"v1", "v2"}) {
    mutate::edit_card(guide::draft(cfg(), saved(tag), "ana"), {{"status", "Done"}});
    hub.write("cards/_files/guide-" + tag + "/chapters/cart.md", "# The cart of " + tag + "\n");
    publish_guide(tag);
  }
  hub.write("cards/_files/guide-v1/chapters/find.md", "# Finding things\n");
  EXPECT_EQ(refusal_of([&] { publish_guide("v1"); }),
            "the guide of v2 has published a newer chapter cart — change it there, or delete "
            "cards/_files/guide-v1/chapters/cart.md");
  // The chapter find was new and fine, but the refusal over cart holds back the whole guide.
  EXPECT_THAT(list_names(hub / "guide"), ElementsAre("cart.md", "index.md"));

  // Without its old copy of cart, v1 can publish find and leaves the chapter of v2 alone.
  fs::remove(hub / "cards/_files/guide-v1/chapters/cart.md");
  EXPECT_EQ(publish_guide("v1").get("published"), true);
  EXPECT_EQ(hub.read("guide/cart.md"), "# The cart of v2\n");
  // The guide that published the chapter last may change it again.
  hub.write("cards/_files/guide-v2/chapters/cart.md", "# The cart, mended\n");
  EXPECT_EQ(publish_guide("v2").get("published"), true);
}

}  // namespace
}  // namespace tarnvel::release
