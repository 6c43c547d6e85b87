/*
 * Checks the functions that edit the list of sections in `tarnvel.yml` and the folders under
 * `cards/`. A test writes the file as text, calls a function and mostly compares the whole file
 * afterwards, so that a lost comment or a changed neighbour is noticed too. Refused changes are
 * checked twice: by the exception or false, and by files that are as before. Some texts hold an
 * entry of the same name in another block, which must not be touched.
 */
#include "tarnvel/core/section_list.h"

#include <gmock/gmock.h>

#include "tests/support/folder.h"

namespace tarnvel::scaffold {
namespace {

using config::Section;
using tarnvel::testing::Folder;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

// The entry written for a section `api` without title or aliases: the title is made of the name,
// and the empty alias list is written out. Two blanks before the dash are the indent when no other
// entry sets one.
const std::string API = "  - name: api\n    title: Api\n    aliases: []\n";

// The entry goes behind the last one and its indented comments, but before the blank line and the
// margin comment that lead to the next key. It takes over the column of the dashes already there,
// for a YAML list needs them in one column.
TEST(EnsureSections, AddsAnEntryAtTheEndOfTheBlock) {
  // A placeholder `[]` goes, with its comment, since entries cannot follow it. Of two `sections:`
  // headers the last one gets the entry. The lone quote at the margin still belongs to the note of
  // `web`: an entry put before it would end up inside that text.
  const struct {
    std::string_view what;
    std::string text, expected;
  } cases[] = {
      {"placeholder", "sections:\n  []   # defined later\n\nschedule:\n",
       "sections:\n" + API + "\nschedule:\n"},
      {"empty list in the header", "sections: []  # none\nfiles:\n", "sections:\n" + API + "files:\n"},
      {"no header", "tarnvel: 1\n\n\n", "tarnvel: 1\n\nsections:\n" + API},
      {"no last line end", "sections:", "sections:\n" + API},
      {"behind other entries and comments",
       "sections:   # ours\n  - name: web\n    aliases: [w]\n  # more to come\n\n# when\nschedule:\n",
       "sections:   # ours\n  - name: web\n    aliases: [w]\n  # more to come\n" + API +
           "\n# when\nschedule:\n"},
      {"comment at the margin between entries", "sections:\n  - name: web\n# next\n  - name: ops\nfiles:\n",
       "sections:\n  - name: web\n# next\n  - name: ops\n" + API + "files:\n"},
      {"entries at the margin", "sections:\n- name: web\nfiles:\n",
       "sections:\n- name: web\n- name: api\n  title: Api\n  aliases: []\nfiles:\n"},
      {"deeper entries", "sections:\n    - name: web\n",
       "sections:\n    - name: web\n    - name: api\n      title: Api\n      aliases: []\n"},
      {"the header that counts", "sections:\n  - name: web\nsections:\n",
       "sections:\n  - name: web\nsections:\n" + API},
      {"a text that goes on at the margin", "sections:\n  - name: web\n    note: \"a\n\"\nfiles:\n",
       "sections:\n  - name: web\n    note: \"a\n\"\n" + API + "files:\n"},
      {"CR LF", "sections:\r\n  - name: web\r\nfiles:\r\n", "sections:\n  - name: web\n" + API + "files:\n"},
  };
  for (const auto& [what, text, expected] : cases) {
    const Folder hub;
    hub.write("tarnvel.yml", text);
    EXPECT_THAT(ensure_sections(hub.path(), {{.name = "api", .title = "", .aliases = {}}}),
                ElementsAre("api"))
        << what;
    EXPECT_EQ(hub.read("tarnvel.yml"), expected) << what;
  }
}

TEST(EnsureSections, GivesEverySectionATracker) {
  const Folder hub;
  hub.write("tarnvel.yml", "sections:\r\n  - name: web\r\n  - name: ops\r\n");
  hub.write("cards/ops/_progress.md", "mine");
  // Only one of the five is new: `web` and `ops` have entries, the blank name is ignored, and the
  // second `data-platform` neither adds an entry nor replaces the title and aliases of the first.
  const std::vector<Section> wanted = {{"web", "", {}},
                                       {"ops", "", {}},
                                       {" ", "", {}},
                                       {"data-platform", "Ops: on call", {"be", "R&D: x"}},
                                       {"data-platform", "", {}}};
  EXPECT_THAT(ensure_sections(hub.path(), wanted), ElementsAre("data-platform"));
  EXPECT_THAT(hub.read("tarnvel.yml"),
              HasSubstr("\n    title: \"Ops: on call\"\n    aliases: [be, \"R&D: x\"]\n"));
  EXPECT_THAT(hub.read("cards/web/_progress.md"),
              StartsWith("# Web — Progress (team tracker)\n\n> **Single write target for the Web team"));
  EXPECT_EQ(hub.read("cards/ops/_progress.md"), "mine");
  EXPECT_THAT(hub.read("cards/data-platform/_progress.md"), StartsWith("# Ops: on call — Progress"));

  const std::string text = hub.read("tarnvel.yml");
  EXPECT_THAT(ensure_sections(hub.path(), wanted), IsEmpty());
  EXPECT_EQ(hub.read("tarnvel.yml"), text);
}

TEST(EnsureSections, KeepsTheTitleOfAMadeUpNameAsAnAlias) {
  const Folder hub;
  hub.write("tarnvel.yml", "sections: [] \n");
  // `section` says nothing about its title, so the title becomes an alias. `section-2` says the
  // same as its title, and `web` is no made-up name: neither gets one.
  ensure_sections(hub.path(),
                  {{"section", "Оплата", {}}, {"section-2", "Section 2", {}}, {"web", "Сайт", {}}});
  rename_section(hub.path(), "section", "Счета");
  const config::Config cfg = config::load_config(hub.path());
  EXPECT_EQ(cfg.section_aliases.at("оплата"), "section") << "the earlier title goes on working";
  EXPECT_EQ(cfg.section_titles.at("section"), "Счета");
  EXPECT_THAT(cfg.sections[1].aliases, IsEmpty());
  EXPECT_THAT(cfg.sections[2].aliases, IsEmpty());
}

TEST(EnsureSections, RefusesWhatWouldNotLoad) {
  const Folder hub;
  // Some would lead out of `cards` or be hidden there; others YAML would read differently without
  // quotes: `a: b` as a mapping, ` #y` as a comment, `null` as no value.
  for (const char* name : {"../../x", "a\\b", ".git", "_files", "a: b", "x #y", "a\nb", "null"}) {
    hub.write("tarnvel.yml", "sections: []\n");
    // The good name stands first, so an entry or tracker written before all names are checked
    // would show.
    EXPECT_THROW(ensure_sections(hub.path(), {{"web", "", {}}, {name, "", {}}}), ValueError) << name;
    EXPECT_EQ(hub.read("tarnvel.yml"), "sections: []\n") << name;
    EXPECT_FALSE(fs::exists(hub / "cards")) << name;
  }
  // A list in brackets has no lines to put an entry behind, and a new entry in the anchored one
  // would turn up in `areas`, too.
  for (const std::string text : {"sections: [{name: web}]\n", "sections:\n  [{name: web}]\n",
                                 "sections: &all\n  - name: web\nareas: *all\n"}) {
    hub.write("tarnvel.yml", text);
    EXPECT_THROW(ensure_sections(hub.path(), {{"api", "", {}}}), config::ConfigError);
    EXPECT_EQ(hub.read("tarnvel.yml"), text);
  }
}

TEST(RenameSection, RewritesTheTitleLineOfTheBlocksEntry) {
  const Folder hub;
  const std::string before = "environments:\n  - name: api\n    title: Test server\nsections:\n";
  // `title: x` below `note: |` is part of a text and must not be taken for the title. A name in
  // quotes or in other letter case is not found, which gives false and no exception.
  const struct {
    std::string_view what, entries, expected;  // nothing: not renamed
  } cases[] = {
      {"with a comment", "  - name: api\n    title: Old # why\n", "  - name: api\n    title: \"New: one\"\n"},
      {"not the first line", "  - name: api\n\n    aliases: [a]\n    title:   Old\n",
       "  - name: api\n\n    aliases: [a]\n    title: \"New: one\"\n"},
      {"below a text", "  - name: api\n    note: |\n      title: x\n    title: Old\n",
       "  - name: api\n    note: |\n      title: x\n    title: \"New: one\"\n"},
      {"entry at the margin", "- name: api\n  title: Old\n", "- name: api\n  title: \"New: one\"\n"},
      {"another's title", "  - name: api\n  - name: web\n    title: Web\n", ""},
      {"no title", "  - name: api\nfiles:\n  title: Files\n", ""},
      {"in quotes", "  - name: \"api\"\n    title: Old\n", ""},
      {"other letter case", "  - name: Api\n    title: Old\n", ""},
  };
  for (const auto& [what, entries, expected] : cases) {
    hub.write("tarnvel.yml", before + std::string(entries));
    EXPECT_EQ(rename_section(hub.path(), " api ", " New: one "), !expected.empty()) << what;
    EXPECT_EQ(hub.read("tarnvel.yml"), before + std::string(expected.empty() ? entries : expected)) << what;
  }
  // A folded title goes on in the next line; replacing its first line alone would leave `Old`
  // behind.
  hub.write("tarnvel.yml", "sections:\n  - name: api\n    title: >\n      Old\n");
  EXPECT_THROW(rename_section(hub.path(), "api", "New"), config::ConfigError);
  EXPECT_FALSE(rename_section(hub.path(), "api", " "));
  EXPECT_FALSE(rename_section(hub / "elsewhere", "api", "New"));
}

TEST(DeleteSection, KeepsCards) {
  const Folder hub;
  const std::string text =
      "statuses:\n  - name: api\nsections:\n  - name: api\n    title: Api\n    x:\n      - y\n\n  - name: "
      "web\n";
  hub.write("tarnvel.yml", text);
  for (const char* own : {"_progress.md", "_progress-archive.md", "_dashboard.md"}) {
    hub.write("cards/api/" + std::string(own), "");
  }
  // Beyond the three files above, a hidden file counts as a card, and so does a tracker one level
  // deeper.
  for (const char* card : {"cards/api/.hidden", "cards/api/story/_progress.md"}) {
    hub.write(card, "");
    try {
      delete_section(hub.path(), "api");
      ADD_FAILURE() << card;
    } catch (const ValueError& error) {
      EXPECT_EQ(error.message(), "workstream api still holds 1 card file(s) — move or delete them first");
    }
    fs::remove(hub / card);
  }
  EXPECT_EQ(hub.read("tarnvel.yml"), text);

  EXPECT_TRUE(delete_section(hub.path(), "api"));
  EXPECT_EQ(hub.read("tarnvel.yml"), "statuses:\n  - name: api\nsections:\n\n  - name: web\n");
  EXPECT_FALSE(fs::exists(hub / "cards/api"));
  EXPECT_FALSE(delete_section(hub.path(), "api"));
}

TEST(DeleteSection, NeedsNoEntryOrNoFolder) {
  const Folder hub;
  hub.write("cards/api/_progress.md", "");
  // An empty name and `api/..` would both mean `cards` itself. Such names get false, and the next
  // call proves that `api` was spared.
  for (const char* name : {"", "..", ".git", "api/..", "a\\b"})
    EXPECT_FALSE(delete_section(hub.path(), name));
  EXPECT_TRUE(delete_section(hub.path(), "api"));
  hub.write("tarnvel.yml", "sections:\n  - name: api\n\n");
  EXPECT_TRUE(delete_section(hub.path(), "api"));
  EXPECT_EQ(hub.read("tarnvel.yml"), "sections:\n\n");
  hub.write("tarnvel.yml", "environments:\n  - name: api\n");
  EXPECT_FALSE(delete_section(hub.path(), "api"));
  EXPECT_EQ(hub.read("tarnvel.yml"), "environments:\n  - name: api\n");
}

TEST(DeleteSection, TakesAllOfAHandWrittenOneOrNothing) {
  const Folder hub;
  hub.write("cards/web/_progress.md", "");
  // None of these can be cut out as one plain entry that starts with its name. The folder has to
  // stay then as well, or the section would be half gone.
  for (const std::string entries : {"  - name: \"web\"\n", "  - {name: web}\n",
                                    "  - title: Web\n    name: web\n", "  - name: web\n  - name: web\n"}) {
    hub.write("tarnvel.yml", "sections:\n" + entries);
    EXPECT_THROW(delete_section(hub.path(), "web"), config::ConfigError) << entries;
    EXPECT_EQ(hub.read("tarnvel.yml"), "sections:\n" + entries);
    EXPECT_TRUE(fs::exists(hub / "cards/web/_progress.md"));
  }
  hub.write("tarnvel.yml", "sections:\n  - name: web   # ours\n    title: Web\n  - name: api\n");
  // Unlike `.hidden` in the test before, a leftover with this ending counts as no card and goes
  // along with the folder.
  hub.write("cards/web/story/.k-1.md.2147483646-0.tarnvel-tmp", "left by a killed writer");
  EXPECT_TRUE(rename_section(hub.path(), "web", "Shop"));
  EXPECT_TRUE(delete_section(hub.path(), "web"));
  EXPECT_EQ(hub.read("tarnvel.yml"), "sections:\n  - name: api\n");
  EXPECT_FALSE(fs::exists(hub / "cards/web"));
}

}  // namespace
}  // namespace tarnvel::scaffold
