/*
 * Tests the tree, the serving of a file and its refusals on real files in a temporary layout, with
 * `docs` as a subfolder so that something can lie outside it. Links are created to check both that
 * the tree leaves them out and that serving judges them by their target.
 */
#include "tarnvel/core/docs_viewer.h"

#include <gtest/gtest.h>

#include <chrono>

#include "tarnvel/base/json.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::docs_viewer {
namespace {

using testing::Folder;

class Docs : public ::testing::Test {
 protected:
  // Brings success and refusal into one string, so that both are compared alike. Any other
  // exception escapes and fails the test.
  std::string refusal(std::string_view path) {
    try {
      return "served " + docs_file(docs, path).path;
    } catch (const DocsError& e) {
      return std::to_string(e.status()) + " " + e.detail();
    }
  }

  Folder folder;
  // Must be declared after `folder`, from which it is initialised.
  const fs::path docs = folder / "docs";
};

TEST_F(Docs, the_tree_holds_folders_then_files) {
  folder.write("docs/zeta.md", "1");
  // These are 40 bytes. The title has to be "How to pay": "# no" lies in the front matter, "## No"
  // has two marks, and the double space collapses.
  folder.write("docs/how-to.MD", "---\n# no\n---\n## No\n# How  to pay\n# More\n");
  folder.write("docs/Beta.md", "22");
  folder.write("docs/_kb_index.json", "{}");
  folder.write("docs/beta/x/deep.md", "333");
  folder.write("docs/Alpha/_hidden.md", "x");
  folder.write("docs/_archive/bad\xff.md", "4444");
  SKIP_WITHOUT_LINKS();
  fs::create_symlink("zeta.md", docs / "latest.md");
  // Following this link would lead the walk back into `docs` without end.
  fs::create_directory_symlink("..", docs / "up");
  fs::create_symlink("loop.md", docs / "loop.md");
  DocsTree tree = docs_tree(docs);
  EXPECT_EQ(tree.tree.back().title, "");
  add_titles(docs, tree.tree);
  // The sizes 4 + 0 + 3 + 2 + 40 + 1 make 50 in 5 files; the two files with "_" count nowhere.
  // "_archive" precedes "Alpha" because the names are compared in lower case, where "_" sorts
  // before "a".
  EXPECT_EQ(json_line(tree.to_json()),
            R"({"tree": [)"
            R"({"path": "_archive", "dir": true, "size": 4, "files": 1, "children": [)"
            "{\"path\": \"_archive/bad\uFFFD.md\", \"dir\": false, \"size\": 4, \"title\": \"Bad\uFFFD\"}]}, "
            R"({"path": "Alpha", "dir": true, "size": 0, "files": 0, "children": []}, )"
            R"({"path": "beta", "dir": true, "size": 3, "files": 1, "children": [)"
            R"({"path": "beta/x", "dir": true, "size": 3, "files": 1, "children": [)"
            R"({"path": "beta/x/deep.md", "dir": false, "size": 3, "title": "Deep"}]}]}, )"
            R"({"path": "Beta.md", "dir": false, "size": 2, "title": "Beta"}, )"
            R"({"path": "how-to.MD", "dir": false, "size": 40, "title": "How to pay"}, )"
            R"({"path": "zeta.md", "dir": false, "size": 1, "title": "Zeta"}], )"
            R"("total": 50, "files": 5, "oversize_hint": 65536})");
  EXPECT_EQ(json_line(docs_tree(folder / "missing").to_json()),
            R"({"tree": [], "total": 0, "files": 0, "oversize_hint": 65536})");
}

TEST_F(Docs, a_file_is_served_with_its_time) {
  // On disk these are 3 + 5 + 1 + 1 = 10 bytes. The size reported is this one, although the
  // replacement character makes the decoded content longer.
  const fs::path file = folder.write("docs/sub/page.md", "\xEF\xBB\xBFtext \xff\n");
  SKIP_WITHOUT_LINKS();
  fs::create_symlink("sub/page.md", docs / "latest.md");
  // Six decimals show that the time keeps its microseconds on the way through the file clock.
  const auto time = *parse_time("2025-03-14T09:26:53.589793Z");
  fs::last_write_time(file, std::chrono::file_clock::from_sys(time));
  EXPECT_EQ(json_line(docs_file(docs, "\\sub\\page.md/").to_json()),
            "{\"path\": \"sub/page.md\", \"size\": 10, \"mtime\": \"2025-03-14T09:26:53.589793+00:00\", "
            "\"content\": \"\uFEFFtext \uFFFD\\n\"}");
  EXPECT_EQ(docs_file(docs, "latest.md").content, docs_file(docs, "/sub/page.md").content);
}

TEST_F(Docs, no_path_leads_out_of_the_folder) {
  folder.write("secret.md", "secret");
  folder.write("docs/..notes.md", "ok");
  SKIP_WITHOUT_LINKS();
  fs::create_symlink("../secret.md", docs / "escape.md");
  fs::create_directory_symlink("..", docs / "up");
  // These fail by their form alone, before the disk is asked. "a/../b.md" would stay inside and is
  // refused all the same.
  for (const std::string path : {"", "//", "..", "a/../b.md", "C:/x.md", "notes:old.md", "..\\secret.md"}) {
    EXPECT_EQ(refusal(path), "422 path must be relative and inside docs/ — traversal refused") << path;
  }
  // These look harmless and are found out only once resolved. "up" is a folder, yet being outside
  // is reported first.
  for (const std::string path : {"escape.md", "up/secret.md", "up"}) {
    EXPECT_EQ(refusal(path), "422 path resolves outside docs/ — refused (symlink escape)") << path;
  }
  EXPECT_EQ(refusal("..notes.md"), "served ..notes.md");
  // This names `docs` itself, which lies inside but is no file.
  EXPECT_EQ(refusal("."), "404 not a file: .");
  EXPECT_EQ(refusal("/none.md"), "404 no such doc: none.md");
  EXPECT_EQ(refusal("..notes.md/x"), "404 no such doc: ..notes.md/x");
}

TEST_F(Docs, large_and_binary_files_are_refused) {
  folder.write("docs/limit.log", std::string(1'048'576, 'x'));
  folder.write("docs/big.log", std::string(1'048'577, 'x'));
  // The zero byte appended to `binary` is the last one probed, at index 8191; the one appended to
  // `text` is the first beyond, at index 8192.
  std::string binary(8191, 'x'), text(8192, 'x');
  folder.write("docs/img.md", binary + '\0');
  folder.write("docs/late.md", text + '\0');
  EXPECT_EQ(refusal("limit.log"), "served limit.log");
  EXPECT_EQ(refusal("big.log"),
            "413 big.log is 1,048,577 bytes — the viewer caps at 1,048,576; read it from the repository");
  EXPECT_EQ(refusal("img.md"), "415 img.md is not a text file");
  EXPECT_EQ(docs_file(docs, "late.md").content, text + '\0');
}

}  // namespace
}  // namespace tarnvel::docs_viewer
