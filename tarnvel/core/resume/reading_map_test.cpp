/*
 * Exercises _reading_map on real files in a temporary hub. Each test writes pages and then calls
 * the fixture's map, which writes the settings anew and loads them, so a test may change files
 * between two calls and see the effect. Covered are the choice and the form of the leading
 * document, the size shown for each kind of source, links, and the pages taken from the built
 * index.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/files.h"
#include "tarnvel/core/kb_search.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/resume/shared.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::resume {
namespace {

using ::testing::IsEmpty;

class ReadingMapOf : public ::testing::Test {
 protected:
  // Replaces tarnvel.yml at each call, so settings from an earlier call do not carry over. A later
  // load_config in the same test sees the settings passed last.
  ReadingMap map(const std::string& settings = "") const {
    hub.write("tarnvel.yml", "project: {id: shop, name: Shop}\n" + settings);
    return _reading_map(config::load_config(hub.path()));
  }

  testing::Folder hub;
};

TEST_F(ReadingMapOf, the_first_document_of_the_chain_leads) {
  EXPECT_FALSE(map().index);
  // Goes from a late name of the chain to the first, and earlier files stay in place. Each new
  // file must therefore win over all those written before it.
  for (const char* name :
       {"cards/roadmap.md", "docs/README.md", "docs/summary.md", "docs/execution-plan.md"}) {
    hub.write(name, "x \n\n\n");
    const auto index = map().index;
    ASSERT_TRUE(index);
    EXPECT_EQ(index->path, name);
    // Only the line ends are cut from the end; the blank after x stays.
    EXPECT_EQ(index->text, "x ");
  }
}

TEST_F(ReadingMapOf, a_long_document_is_shown_by_its_headings) {
  std::string text = "# Plan\nÄ\n## One\na\n### Two\nb\n";
  // Filled up to exactly the cap, which is still inlined. The single x added below tips it over
  // into a table of contents.
  text.resize(static_cast<std::size_t>(knowledge::KB_INDEX_CAP), 'x');
  hub.write("docs/summary.md", text);
  EXPECT_TRUE(map().index->text);
  hub.write("docs/summary.md", text + "x");
  const IndexDocument index = *map().index;
  EXPECT_FALSE(index.text);
  ASSERT_EQ(index.toc.size(), 2u);
  EXPECT_EQ(index.toc[1].heading, "Two");
  EXPECT_EQ(index.toc[1].level, 3);
  EXPECT_EQ(index.toc[1].line_start, 5);
}

TEST_F(ReadingMapOf, sources_with_their_sizes) {
  // The ending in capitals must still count as text, giving a size in tokens and not in bytes.
  hub.write("specs/NOTES.MD", std::string(4000, 'x'));
  hub.write("specs/plan.pdf", std::string(1'200'000, 'x'));
  const testing::Folder elsewhere;
  elsewhere.write("a.md", "");
  const ReadingMap read =
      map("knowledge:\n  - {path: specs/NOTES.MD, kind: notes, note: ' all of it '}\n"
          "  - path: specs/plan.pdf\n  - {path: specs, pattern: '*'}\n  - path: gone.md\n  - path: " +
          elsewhere.path().string() + "\n");
  struct Row {
    std::string path, size;
  };
  // One row for each form of size, in the order of the settings. The pattern '*' finds both files
  // in specs. The folder outside the hub is given by an absolute path and shown by a relative one,
  // which starts with "../".
  const Row rows[] = {{"specs/NOTES.MD", "~1.0k tok"},
                      {"specs/plan.pdf", "1,200,000 B"},
                      {"specs", "2 file(s)"},
                      {"gone.md", "missing"},
                      {relative_path(elsewhere.path(), hub.path()), "1 file(s)"}};
  ASSERT_EQ(read.sources.size(), std::size(rows));
  for (std::size_t i = 0; i < std::size(rows); ++i) {
    EXPECT_EQ(read.sources[i].path, rows[i].path);
    EXPECT_EQ(read.sources[i].size, rows[i].size);
  }
  EXPECT_TRUE(read.sources.back().path.starts_with("../"));
  EXPECT_EQ(read.sources[0].kind, "notes");
  EXPECT_EQ(read.sources[0].note, "all of it");
  // This source names no kind and gets the default.
  EXPECT_EQ(read.sources[1].kind, "other");
}

TEST_F(ReadingMapOf, a_link_shows_nothing_but_pages) {
  SKIP_WITHOUT_LINKS();
  const testing::Folder outside;
  // The target has the headings of a tracker and an open blocker, so if either link were followed,
  // its words would turn up in the briefings or the search.
  const fs::path secret =
      outside.write("id_rsa", "## Immediate next step\nsecret\n## Blockers\n- OPEN secret\n");
  make_folders(hub / "docs");
  make_folders(hub / "cards/web");
  fs::create_symlink(secret, hub / "docs/execution-plan.md");
  fs::create_symlink(secret, hub / "cards/web/_progress.md");
  hub.write_card("web/1.md", "key: P-1");
  const std::string settings = "sections: [{name: web}]\n";
  // The only name of the chain that exists is the link, and it does not count.
  EXPECT_FALSE(map(settings).index);
  const Config cfg = config::load_config(hub.path());
  EXPECT_EQ(format_hub_resume(hub_context(cfg)).find("secret"), std::string::npos);
  EXPECT_EQ(format_resume(resume_context(cfg, "web")).find("secret"), std::string::npos);
  EXPECT_TRUE(kb_search::find_sections(hub.path(), "secret").empty());

  // The link is still there under the first name of the chain; the search must pass over it and
  // reach the second.
  hub.write("docs/summary.md", "# Plan\n");
  EXPECT_EQ(map(settings).index->path, "docs/summary.md");
}

TEST_F(ReadingMapOf, pages_that_are_not_listed_yet) {
  hub.write("docs/execution-plan.md", "# Plan\n");
  hub.write("docs/source.md", "# Source\n");
  hub.write("docs/b.md", "# Title\n\n## First\n");
  hub.write("docs/a.md", "# Only a title\n");
  hub.write("cards/web/_progress.md", "## Blockers\n");
  const std::string settings = "knowledge: [{path: docs/source.md}]\n";
  // The pages exist on disk, but without a built index the docs list has nothing to draw on.
  EXPECT_THAT(map(settings).docs, IsEmpty());  // nobody has built the index

  kb_search::build_index(hub.path());
  const std::vector<DocEntry> docs = map(settings).docs;
  // Five pages are in the hub and two remain: the plan is the index, source.md is a source, and
  // the tracker is not of the class bible.
  ASSERT_EQ(docs.size(), 2u);
  EXPECT_EQ(docs[0].path, "docs/a.md");
  EXPECT_EQ(docs[0].heading, "Only a title");
  // b.md has a title too, but its first heading of level 2 goes before it.
  EXPECT_EQ(docs[1].heading, "First");
}

}  // namespace
}  // namespace tarnvel::resume
