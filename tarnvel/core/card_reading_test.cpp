/*
 * Checks how a card's reading set is gathered and printed, against real files in a test folder
 * whose `hub` subfolder plays the hub. A test writes cards and documents first, then calls
 * `linked_docs`, or `card_context` and at times `format_card_context` on its result, with a config
 * built in memory. The link tests settle which mentions count and where a file may lie; the others
 * follow a card to its story, dependencies, documents and token ledger. The working folder is
 * shared by the whole process, so the one test that changes it puts it back.
 */
#include "tarnvel/core/card_reading.h"

#include <gmock/gmock.h>

#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::card_reading {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

class CardReading : public ::testing::Test {
 protected:
  config::Config cfg() const { return {hub, "shop", "Shop"}; }
  void write(const std::string& name, std::string_view text) const { folder.write("hub/" + name, text); }
  /// The links of the text that lead to a file, each with that file's path in the test folder.
  std::vector<std::string> docs(std::string_view text, const config::Config& config) const {
    std::vector<std::string> found;
    for (const auto& [link, file] : linked_docs(text, config)) {
      // Links come back with symlinks followed, so the base is resolved as well; a file outside
      // the test folder has no path below it and shows as "elsewhere".
      found.push_back(link + " = " + below(file, resolve(folder.path())).value_or("elsewhere"));
    }
    return found;
  }

  const testing::Folder folder;
  // Must stay below `folder`: members are initialised in the order of their declaration, and this
  // one reads the folder's path.
  const fs::path hub = resolve(folder.path()) / "hub";
};

// A link starts at `docs/` or `specs/` with no letter or slash before it, though a dot may stand
// there, and ends in `.md`. A repeated link counts once, and one without a file is dropped. In
// "docs/x-docs/a.md" the whole text is one link to a missing file; the existing docs/a.md inside
// it is not picked out.
TEST_F(CardReading, links_are_found_as_people_write_them) {
  write("docs/a.md", "");
  write("docs/api/ä-1.md", "");
  write("specs/b.md", "");
  const struct {
    std::string_view text, links;
  } cases[] = {
      {"see (docs/a.md), `specs/b.md` and docs/a.md", "docs/a.md specs/b.md"},
      {"docs/api/ä-1.md.", "docs/api/ä-1.md"},
      {"docs/a.mdx, docs/a.md/docs/api/ä-1.md", "docs/a.md"},
      {".docs/a.md", "docs/a.md"},
      {"../docs/a.md repo/docs/a.md mydocs/a.md ädocs/a.md Docs/a.md docs/.md docs/a.txt", ""},
      {"docs/gone.md specs/a.md docs/ a.md", ""},
      {"docs/x-docs/a.md", ""},
  };
  for (const auto& [text, links] : cases) {
    std::string found;
    for (const auto& [link, file] : linked_docs(text, cfg())) found += (found.empty() ? "" : " ") + link;
    EXPECT_EQ(found, links) << text;
  }
}

TEST_F(CardReading, documents_come_from_the_hub_first_and_never_from_outside_the_docs) {
  config::Config config = cfg();
  config.code_repos = {{"app", (folder / "app").string()}};
  folder.write("app/docs/a.md", "");
  folder.write("app/docs/b.md", "");
  folder.write("app/specs/c.md", "");
  folder.write("docs/b.md", "");
  write("docs/a.md", "");
  EXPECT_THAT(
      docs("docs/a.md docs/b.md specs/c.md", config),
      ElementsAre("docs/a.md = hub/docs/a.md", "docs/b.md = docs/b.md", "specs/c.md = app/specs/c.md"));

  // A repository that is not on this machine has no folder, not even the working folder.
  const fs::path working_folder = fs::current_path();
  // From here a relative specs/c.md does exist, so an empty repository path taken as the current
  // folder would yield a hit.
  fs::current_path(folder / "app");
  config.code_repos = {{"app", ""}};
  EXPECT_THAT(docs("specs/c.md", config), IsEmpty());
  // The check above does not end the test when it fails, so this line is still reached and later
  // tests keep their working folder.
  fs::current_path(working_folder);

  config.code_repos = {{"app", (folder / "app").string()}};
  const testing::Folder elsewhere;
  elsewhere.write("private.md", "");
  elsewhere.write("deep/shared.md", "");
  write("notes.md", "");
  SKIP_WITHOUT_LINKS();
  fs::create_directory_symlink(elsewhere / "deep", hub / "docs/linked");
  // notes.md and private.md do exist, so it is their place outside `docs/` and `specs/` that rules
  // them out, not a missing file.
  EXPECT_THAT(
      docs("docs/../notes.md docs/../../hub/notes.md docs/../../../etc/x.md docs/linked/../private.md",
           config),
      IsEmpty());
  // A linked folder inside `docs/` may lead out of the hub. A `..` is accepted as well when the
  // path still ends up below `specs/`.
  EXPECT_THAT(docs("docs/linked/shared.md docs/../specs/c.md", config),
              ElementsAre("docs/linked/shared.md = elsewhere", "docs/../specs/c.md = app/specs/c.md"));
}

// Covers all five ledger kinds at once. The parent and one dependency are written in lower case,
// and K-9 has no file, so matching by key and the "?" status are checked too.
TEST_F(CardReading, a_reading_set_holds_all_that_the_card_names) {
  write("tarnvel.yml", "");
  write("cards/a/S-1.md",
        "---\ncard: {key: S-1, type: story, task: Pay}\n---\n## 📝 Request\n\n> **Ada**\n\nCards only.\n\n## "
        "Next\n");
  write("cards/a/K-1.md", "---\ncard: {key: K-1, task: First, status: Done}\n---\n");
  const std::string card =
      "---\ncard:\n  key: K-2\n  task: refund an invoice\n  status: To Do\n  parent: s-1\n"
      "  dependsOn: [K-1, k-9]\n---\ndocs/large.md docs/small.md\n";
  write("cards/a/K-2.md", card);
  write("docs/small.md", "Small \xFF\n");
  const std::string large =
      "# Large\n" + std::string(24'000, 'x') + "\n## Invoices\nrefund\n## Other\ntext\n";
  write("docs/large.md", large);

  const CardContext context = card_context(cfg(), "K-2", 50);
  EXPECT_EQ(context.section, "a");
  EXPECT_EQ(context.card_text, card);
  // The token numbers agree with a quarter of the characters, rounded up: the card has 133, which
  // gives 34. The large document costs only its listed section, 18 characters or 5 tokens. The sum
  // of 60 exceeds the budget of 50 and brings the warning. The byte that is no UTF-8 prints as a
  // replacement character.
  EXPECT_EQ(format_card_context(context), R"(== CARD CONTEXT K-2 — refund an invoice [To Do]

== LEDGER
     34  card          cards/a/K-2.md
     10  story         S-1
      9  deps          2 dependsOn
      5  doc-sections  docs/large.md
      2  doc           docs/small.md
     60  total  (task budget 50)
⚠ over the task budget — read the ranges, not the files; open a full doc only when a section is not enough

== STORY S-1 — Pay (📝 Request, verbatim)
## 📝 Request

> **Ada**

Cards only.



== DEPENDS ON
- K-1 · Done · First
- K-9 · ? · 

== DOC docs/large.md (24,042 B — top 1 sections; open by range)
— §Invoices (L3–L4, ~5 tok)
## Invoices
refund

== DOC docs/small.md (8 B — inline)
Small �


== CARD
)" + card);
}

// A parent without a file leaves `story` empty and raises nothing. Once the file exists but holds
// a byte that is no UTF-8, the call must throw and name that file.
TEST_F(CardReading, a_damaged_story_does_not_pass_for_a_missing_one) {
  write("tarnvel.yml", "");
  write("cards/a/K-1.md", "---\ncard: {key: K-1, parent: S-1}\n---\n");
  EXPECT_FALSE(card_context(cfg(), "K-1").story);
  write("cards/a/S-1.md", "---\ncard: {key: S-1, type: story}\n---\n## 📝 Request\n\nA caf\xE9.\n");
  try {
    card_context(cfg(), "K-1");
    FAIL();
  } catch (const ValueError& error) {
    EXPECT_THAT(error.message(), HasSubstr("cards/a/S-1.md: "));
  }
}

// The cap is inclusive: a document of exactly `KB_INDEX_CAP` bytes is whole, one byte more is not.
TEST_F(CardReading, only_documents_up_to_the_cap_stand_whole) {
  write("tarnvel.yml", "");
  write("cards/a/K-1.md", "---\ncard: {key: K-1, task: x}\n---\ndocs/fits.md specs/larger.md\n");
  write("docs/fits.md", std::string(knowledge::KB_INDEX_CAP, 'x'));
  write("specs/larger.md", std::string(knowledge::KB_INDEX_CAP + 1, 'x'));
  const CardContext context = card_context(cfg(), "K-1");
  EXPECT_TRUE(context.docs[0].whole);
  EXPECT_FALSE(context.docs[1].whole);
  // Index 2, because the card has neither story nor dependencies: the card comes first, then the
  // two documents in order of mention.
  EXPECT_EQ(context.items[2].kind, "doc-sections");
  EXPECT_EQ(context.items[2].tokens, 0) << "search does not cover specs";
}

TEST_F(CardReading, needs_no_place_for_the_index) {
  write("tarnvel.yml", "");
  write("cards/a/K-1.md", "---\ncard: {key: K-1, task: pay}\n---\ndocs/large.md\n");
  write("docs/large.md", std::string(knowledge::KB_INDEX_CAP, 'x') + "\n## Invoices\npay\n");
  // Writing a file below this name makes it a folder, so no index file can be put there; the
  // search must still find the section.
  write("docs/_kb_index.json/in the way", "");
  EXPECT_EQ(card_context(cfg(), "K-1").docs[0].sections.at(0).hit.heading, "Invoices");
}

// A blank parent counts as none. The missing title leaves two blanks before the status, which
// shows as "?".
TEST_F(CardReading, a_plain_card_stands_alone) {
  write("cards/a/K-1.md", "---\ncard: {key: K-1, parent: \" \"}\n---\n");
  CardContext context = card_context(cfg(), "K-1");
  EXPECT_EQ(format_card_context(context),
            "== CARD CONTEXT K-1 —  [?]\n\n== LEDGER\n"
            "     10  card          cards/a/K-1.md\n"
            "     10  total  (task budget 20.0k)\n\n"
            "== CARD\n---\ncard: {key: K-1, parent: \" \"}\n---\n");

  // A total equal to the budget is still within it; only a larger one is over.
  EXPECT_FALSE(card_context(cfg(), "K-1", context.total_tokens).over);
  EXPECT_TRUE(card_context(cfg(), "K-1", context.total_tokens - 1).over);

  // Numbers below 1000 print as they are, larger ones in thousands with one decimal, so 1250
  // becomes 1.2k. The column is seven wide, and a longer number widens its row instead of being
  // cut.
  context.items = {{"card", "x", 999}, {"doc-sections", "y", 1250}, {"doc", "z", 123'456'789}};
  EXPECT_THAT(format_card_context(context), HasSubstr("\n    999  card          x\n"
                                                      "   1.2k  doc-sections  y\n"
                                                      "123456.8k  doc           z\n"));
  try {
    card_context(cfg(), " K-9");
    FAIL();
  } catch (const LookupError& error) {
    EXPECT_EQ(error.message(), " K-9: no such card");
  }
}

// Both targets lie outside `docs/`, yet only the one that is itself named `.md` is accepted; the
// name of the link does not count.
TEST_F(CardReading, a_file_link_must_lead_to_a_document) {
  write("docs/a.md", "");
  SKIP_WITHOUT_LINKS();
  fs::create_symlink(folder.write("id_rsa", "secret"), hub / "docs/key.md");
  fs::create_symlink(folder.write("shared.md", ""), hub / "docs/shared.md");
  EXPECT_THAT(docs("docs/key.md docs/shared.md", cfg()), ElementsAre("docs/shared.md = shared.md"));
}

}  // namespace
}  // namespace tarnvel::card_reading
