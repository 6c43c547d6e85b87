/*
 * Checks how a hub's material is listed, copied and forgotten, using files on disk. Each test gets
 * a fresh hub folder with the same `tarnvel.yml`, puts files inside or beside it, calls the
 * functions, and then compares the returned records, the saved list and the files left behind. The
 * size limit, the code repository and the two knowledge entries of that configuration decide which
 * files are copied and which rows appear, so a change there reaches several tests.
 */
#include "tarnvel/core/sources.h"

#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::sources {
namespace {

using ::testing::ElementsAre;
using testing::Folder;

class Sources : public ::testing::Test {
 protected:
  Sources() { folder.write("hub/tarnvel.yml", CONFIG); }

  /// "rel kind repo root" of every file, "?" behind missing ones.
  std::vector<std::string> listed() {
    std::vector<std::string> rows;
    for (const SourceFile& file : list_sources(hub)) {
      // Empty ids still leave their blanks: a missing image in no repository and no root reads
      // "cards/_files/gone.png image  ?", with two blanks before the mark.
      rows.push_back(file.rel + " " + file.kind + " " + file.in_repo + " " + file.dir_root +
                     (file.exists ? "" : "?"));
    }
    return rows;
  }

  // A limit of 0.001 MB is about a thousand bytes, so a file of 2000 bytes is too large and the
  // short ones fit. The removal test cuts its entry out of this text by searching for the path and
  // for "# kept", so both must stay findable.
  static constexpr const char* CONFIG =
      "project: {id: shop}\n"
      "files: {max_mb: 0.001}\n"
      "workspace:\n"
      "  code_repos:\n"
      "    - {id: web, path: ../web}\n"
      "knowledge:  # by hand\n"
      "  - path: ../papers/plan.md\n"
      "    # a remark inside\n"
      "    kind: other\n"
      "\n"
      "  # kept\n"
      "  - path: ../papers/other.txt\n"
      "schedule: {team_devs: 2}\n";

  Folder folder;
  // Built from `folder`, so it must be declared after it: members are initialised in the order of
  // declaration.
  const fs::path hub = folder / "hub";
};

TEST_F(Sources, a_file_of_the_hub_is_listed_where_it_lies) {
  const fs::path file = folder.write("hub/cards/_files/Büro plan.PDF", "x");
  const SourceRecord record = register_source(hub, file, "the plan");
  EXPECT_EQ(record.rel, "cards/_files/Büro plan.PDF");
  EXPECT_EQ(record.kind, "pdf");
  // The second call replaces the kind, while its empty note keeps the first one. The saved list
  // must then hold one entry, not two.
  EXPECT_EQ(register_source(hub, file, "", "brief").note, "the plan");
  EXPECT_EQ(json_parse(folder.read("hub/cards/_files/.sources.json")).get("sources"),
            Value(List{Map{{"rel", record.rel},
                           {"kind", "brief"},
                           {"note", "the plan"},
                           {"origin", ""},
                           {"added", date_text(today())}}}));
  EXPECT_THROW(register_source(hub, folder.write("outside.md", "x")), ValueError);
}

TEST_F(Sources, material_from_elsewhere_is_copied_unless_others_have_it) {
  const std::string prd = folder.write("papers/prd.md", "v1").string();
  const std::string code = folder.write("web/README.md", "x").string();
  const std::string large = folder.write("papers/large.csv", std::string(2000, 'x')).string();
  fs::create_directories(folder / "Specs & more");
  const std::string specs = (folder / "Specs & more").string();
  // One path for each outcome: a copy, a file left in its code repository, a file too large to
  // copy, a folder that becomes a root, and a repeat. The unchanged repeat gives the first record
  // again instead of a second copy.
  const List records = ingest(hub, {prd, code, large, specs, prd}, "n");
  ASSERT_EQ(records.size(), 5u);
  EXPECT_EQ(records[0].get("rel"), "cards/_files/sources/prd.md");
  EXPECT_EQ(records[0].get("origin"), "../papers/prd.md");
  EXPECT_EQ(records[1].get("rel"), "../web/README.md");
  EXPECT_EQ(records[2].get("rel"), "../papers/large.csv");
  EXPECT_EQ(records[3].get("id"), "specs-more");
  EXPECT_EQ(records[4], records[0]);

  // Changed content under the same name gets a new copy with "-2", and the older copy keeps "v1".
  // Only naming the old copy in `replaces` overwrites it; the record then stays equal to the
  // first, with its note "n" although the call passes none.
  folder.write("papers/prd.md", "v2");
  EXPECT_EQ(ingest(hub, {prd})[0].get("rel"), "cards/_files/sources/prd-2.md");
  EXPECT_EQ(folder.read("hub/cards/_files/sources/prd.md"), "v1");
  folder.write("papers/prd.md", "v3");
  EXPECT_EQ(ingest(hub, {prd}, "", "cards/_files/sources/prd.md")[0], records[0]);
  EXPECT_EQ(folder.read("hub/cards/_files/sources/prd.md"), "v3");
  EXPECT_THROW(ingest(hub, {(folder / "missing.md").string()}), OsError);
}

TEST_F(Sources, a_folder_keeps_its_id) {
  fs::create_directories(folder / "a/Docs");
  fs::create_directories(folder / "b/docs");
  EXPECT_EQ(register_dir_root(hub, folder / "a/Docs", "docs", "old").id, "docs");
  // The names "Docs" and "docs" both lead to the id "docs", so the second folder gets a number.
  // Listing the first one again finds it by its path and keeps its id.
  EXPECT_EQ(register_dir_root(hub, folder / "b/docs", "docs", "").id, "docs-2");
  const RootRecord again = register_dir_root(hub, folder / "a/Docs", "specs", "new");
  EXPECT_EQ(json_line(again.to_json()),
            "{\"id\": \"docs\", \"path\": \"../a/Docs\", \"kind\": \"specs\", "
            "\"note\": \"new\", \"added\": \"" +
                date_text(today()) + "\"}");
  // A root whose folder is gone stays in the list with its path.
  fs::remove_all(folder / "a");
  const std::vector<DirRoot> roots = list_dir_roots(config::load_config(hub));
  ASSERT_EQ(roots.size(), 2u);
  EXPECT_EQ(roots[0].root, folder / "a/Docs");
}

TEST_F(Sources, every_file_is_listed_once) {
  folder.write("papers/plan.md", "plan");
  folder.write("papers/other.txt", "x");
  for (const std::string name : {"10.md", "9.md", "sub/a.docx", ".git/x.md", "bin/x.md", "code.cpp"}) {
    folder.write("specs/" + name, name);
  }
  SKIP_WITHOUT_LINKS();
  // The target of a link counts from the folder of the link, so this names `specs/9.md`.
  fs::create_symlink("9.md", folder / "specs/link.md");
  const fs::path upload = folder.write("hub/cards/_files/gone.png", "x");
  register_source(hub, upload);
  fs::remove(upload);
  // The folder is listed as a root only after this call. In the other order `9.md` would already
  // lie in a material root and would not be copied.
  ingest(hub, {(folder / "papers/plan.md").string(), (folder / "specs/9.md").string()});
  register_dir_root(hub, folder / "specs", "docs", "");

  // The copies of `plan.md` and `9.md` stand for their originals, which get no row of their own
  // from the knowledge block or the root. The link, the hidden folder, `bin` and the source file
  // add no rows either. In the root, 9 would come before 10, but only `10.md` is left there.
  EXPECT_THAT(listed(),
              ElementsAre("cards/_files/gone.png image  ?", "cards/_files/sources/plan.md markdown  ",
                          "cards/_files/sources/9.md markdown  ", "../specs/10.md markdown  specs",
                          "../specs/sub/a.docx word  specs", "../papers/other.txt text  "));
}

TEST_F(Sources, removing_forgets_a_source_everywhere) {
  const std::string plan = folder.write("papers/plan.md", "plan").string();
  fs::create_directories(folder / "specs");
  ingest(hub, {plan, (folder / "specs").string()});
  EXPECT_FALSE(remove_source(hub, "cards/_files/sources/none.md"));
  EXPECT_FALSE(remove_source(hub, "dir:none"));

  EXPECT_TRUE(remove_source(hub, "cards/_files/sources/plan.md"));
  EXPECT_FALSE(is_file(hub / "cards/_files/sources/plan.md"));
  EXPECT_EQ(folder.read("papers/plan.md"), "plan");
  // The expected text loses the entry with the remark inside it, but keeps the blank line and "#
  // kept" behind it. The entry names the original, so removing the copy must also clear the path
  // it came from.
  std::string config = CONFIG;
  const std::size_t start = config.find("  - path: ../papers/plan.md");
  config.erase(start, config.find("\n  # kept") - start);
  EXPECT_EQ(folder.read("hub/tarnvel.yml"), config);

  EXPECT_TRUE(remove_source(hub, "dir:specs"));
  EXPECT_TRUE(is_dir(folder / "specs"));
  EXPECT_TRUE(list_dir_roots(config::load_config(hub)).empty());
}

TEST_F(Sources, a_listed_path_deletes_nothing_outside_the_kept_files) {
  folder.write("hub/cards/api/k-1.md", "a card");
  // The path begins with the folder of kept files but leads out of it through "..". The entry is
  // forgotten, hence true, yet the card it points to must survive.
  folder.write("hub/cards/_files/.sources.json",
               R"({"sources": [{"rel": "cards/_files/../api/k-1.md"}], "roots": []})");
  EXPECT_TRUE(remove_source(hub, "cards/_files/../api/k-1.md"));
  EXPECT_EQ(folder.read("hub/cards/api/k-1.md"), "a card");
}

TEST_F(Sources, a_broken_list_is_not_overwritten) {
  folder.write("hub/cards/_files/.sources.json", "<<<<<<< ours");
  EXPECT_THROW(list_sources(hub), OsError);
  // Registering has to read the old list first. The error must come before anything is written, or
  // the unreadable text would be lost.
  EXPECT_THROW(register_source(hub, folder.write("hub/a.md", "x")), OsError);
  EXPECT_EQ(folder.read("hub/cards/_files/.sources.json"), "<<<<<<< ours");
}

}  // namespace
}  // namespace tarnvel::sources
