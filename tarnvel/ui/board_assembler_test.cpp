/*
 * Writes small source folders to disk, assembles, checks and splits them, and compares the pages
 * and messages with exact texts. Most cases start from the same four valid parts and change one
 * thing, so that a failure points to one rule. Expected line numbers count lines of the page
 * spelled out in the first test, so a change to the shell or to those parts shifts them. The gate
 * test points the data folder at a folder of its own, and the last two tests read the real sources
 * and are skipped where there are none.
 */
#include "tarnvel/ui/board_assembler.h"

#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"

namespace tarnvel::board_assembler {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::StartsWith;

// Each slot has its own line, with shell text before, between and after the slots; `split` finds
// the regions by that text, and later tests take pieces of it away.
const std::string SHELL =
    "<!DOCTYPE html>\n<style>\n{{board:css}}\n</style>\n{{board:html}}\n<script>\n{{board:js}}\n</script>\n";

// Kept apart from the fixture so that a test can also build a fresh folder for each case of a
// table.
struct Sources {
  Sources() {
    ui.write("board/shell.html", SHELL);
    // As plain text "item10" sorts before "item2", so the expected page proves natural order. The
    // CRLF must come out as LF.
    ui.write("board/css/010-item10.css", "b {}\r\n");
    ui.write("board/css/010-item2.css", "a {}\n");
    // This file and the folder below, whose name ends like a part's, must both be passed over.
    ui.write("board/css/notes.txt", "no part");
    ui.write("board/css/020-folder.css/x", "no part");
    ui.write("board/html/010-main.html", "<main>ü</main>\n");
    ui.write("board/js/010-state.js", "let a;\n\n");
  }

  // Declared first, because `folder` and `page` are initialised from it.
  testing::Folder ui;
  const fs::path folder = ui / "board", page = ui / "board.html";
};
class Board : public ::testing::Test, protected Sources {};

// Gives "" when nothing is thrown, so a table can also hold cases that must pass. Exceptions of
// other types go through and fail the test.
std::string refusal(const auto& work) {
  try {
    work();
    return "";
  } catch (const ValueError& error) {
    return error.message();
  }
}

TEST_F(Board, parts_take_the_place_of_their_slots) {
  EXPECT_EQ(assemble(folder), R"(<!DOCTYPE html>
<!-- GENERATED from tarnvel/ui/board/ by tools/build_board: edit the PARTS, never this file — the gate fails when they disagree; `tools/build_board` rebuilds it, `--split` re-cuts a hand edit into the parts -->
<style>
/* ── board:part css/010-item2.css ── */
a {}
/* ── board:part css/010-item10.css ── */
b {}
</style>
<!-- board:part html/010-main.html -->
<main>ü</main>
<script>
/* ── board:part js/010-state.js ── */
let a;

</script>
)");
}

TEST_F(Board, broken_sources_are_refused) {
  const std::string once = " exactly once, on a line of its own";
  // A css part that holds the js slot is refused in the shell's name, though the shell itself is
  // in order; one that holds its own layer's slot passes.
  const struct {
    std::string file, text, message;
  } cases[] = {
      {"shell.html", "\uFEFF" + SHELL, "shell.html must open with <!DOCTYPE html>"},
      {"shell.html", "<!DOCTYPE html>", "shell.html must carry {{board:css}}" + once},
      {"shell.html", replace_all(SHELL, "js}}", "js}} "), "shell.html must carry {{board:js}}" + once},
      {"shell.html", replace_all(SHELL, "<style>", "{{board:css}}"),
       "shell.html must carry {{board:css}}" + once},
      {"css/030-x.css", "{{board:js}}\n", "shell.html must carry {{board:js}}" + once},
      {"css/030-x.css", "{{board:css}}\n", ""},
      {"css/010-Base.css", "\n", "css/010-Base.css: a part is named NNN-<subject>.css"},
      {"js/020-x.js", "", "js/020-x.js must end with a newline"},
  };
  for (const auto& c : cases) {
    // New sources for each case, so that one broken file cannot cause the next message.
    const Sources sources;
    sources.ui.write("board/" + c.file, c.text);
    EXPECT_EQ(refusal([&] { assemble(sources.folder); }), c.message) << c.text;
  }
  // The fixture's own folder is still whole here, since the loop wrote to others.
  remove_tree(folder / "js");
  EXPECT_EQ(refusal([&] { assemble(folder); }), "no js parts under " + path_text(folder / "js"));
}

TEST_F(Board, the_gate_names_the_first_difference) {
  const std::string good = assemble(folder);
  const auto stale = [](const std::string& why) {
    return "board.html is stale — " + why + "; run `tools/build_board`";
  };
  EXPECT_EQ(check(ui / "none", page), "");
  EXPECT_EQ(check(folder, page), stale("the shell differs at line 1 of the assembly"));
  const std::pair<std::string, std::string> cases[] = {
      {replace_all(good, "\n", "\r\n"), ""},
      {good + "\n", stale("board.html carries 1 extra line(s) at the end")},
      {replace_all(good, "</style>", ""), stale("css/010-item10.css differs at line 8 of the assembly")},
      {replace_all(good, "010-main", "x"), stale("html/010-main.html differs at line 9 of the assembly")},
      {good.substr(0, good.find("\nlet")), stale("js/010-state.js differs at line 13 of the assembly")},
  };
  for (const auto& [text, verdict] : cases) {
    ui.write("board.html", text);
    EXPECT_EQ(check(folder, page), verdict);
  }
}

TEST_F(Board, a_running_program_rebuilds_or_keeps_the_old_page) {
  std::vector<std::string> lines;
  const auto refresh = [&](const fs::path& from) {
    return ensure_fresh(from, page, [&](const std::string& line) { lines.push_back(line); });
  };
  EXPECT_FALSE(refresh(ui / "none"));
  EXPECT_TRUE(refresh(ui / "board/"));
  // The page is current now, so nothing is written and no line is reported.
  EXPECT_FALSE(refresh(folder));
  const std::string built = assemble(folder);
  // The byte 0xFF occurs in no valid UTF-8 text.
  ui.write("board/js/020-x.js", "\xFF\n");
  EXPECT_FALSE(refresh(folder));
  remove_tree(folder / "shell.html");
  EXPECT_FALSE(refresh(folder));
  // Neither failure has touched the page of the first rebuild.
  EXPECT_EQ(ui.read("board.html"), built);
  EXPECT_THAT(lines, ElementsAre("🧩 board.html rebuilt from board/ (4 parts)",
                                 StartsWith("⚠ board.html not rebuilt from board/: not UTF-8"),
                                 EndsWith("shell.html")));
}

TEST_F(Board, hand_edits_go_back_into_the_parts) {
  std::string text = assemble(folder);
  // item10 has CRLF on disk and LF in the page, and still counts as equal.
  EXPECT_THAT(write_split(text, folder), IsEmpty());
  // A new name in a marker is a new part: its file is written and the old one deleted.
  text = replace_all(text, "item2", "new");
  // Blank text before the first marker is dropped; other text there is refused, as the next test
  // shows.
  text = replace_all(text, "<style>\n", "<style>\n \n");
  // Either comment form is read as a marker in any layer. A marker with nothing below it gives a
  // part of one newline.
  text = replace_all(text, "</main>\n", "</main>\n/* ── board:part html/020-empty.html ── */\n");
  // The second block of the same name wins, and gets the newline that its last line lacks.
  text = replace_all(text, "</script>", "<!-- board:part js/010-state.js -->\nlet b;</script>");
  EXPECT_THAT(write_split(text, folder), ElementsAre("css/010-new.css", "html/020-empty.html",
                                                     "js/010-state.js", "- css/010-item2.css"));
  EXPECT_EQ(ui.read("board/css/010-new.css"), "a {}\n");
  EXPECT_EQ(ui.read("board/html/020-empty.html"), "\n");
  EXPECT_EQ(ui.read("board/js/010-state.js"), "let b;\n");
  // No part, so the deletion of parts that the page lacks passes it by.
  EXPECT_EQ(ui.read("board/css/notes.txt"), "no part");
}

TEST_F(Board, a_page_that_cannot_be_split_changes_nothing) {
  const std::string good = assemble(folder);
  const auto changed = [](const std::string& where) {
    return "the shell changed (" + where + ") — re-cut by hand";
  };
  // 5 + 70 = 75 characters, or 145 bytes, as "ä" takes two in UTF-8: too long for the 60 that the
  // message quotes.
  const std::string long_line = "it's " + replace_all(std::string(70, 'x'), "x", "ä");
  const struct {
    std::string from, to, message;
  } cases[] = {
      {"GENERATED", "", changed("the head segment")},
      {"</script>\n", "</script>\n\n", changed("the closing segment")},
      {"</style>", "", changed("the segment after the css region")},
      {"<script>\n", "<script> \n", "the js region does not start on a new line"},
      {"html/010-main.html", "css/010-main.css", "a html region marker names css/010-main.css"},
      {"js/010-state", "js/../010-state", "a js region marker names js/../010-state.js"},
      {"<style>\n", "<style>\n" + long_line + "\n",
       "text before the first css marker: \"" + std::string(first(long_line, 60)) + "\""},
      {"<!-- board:part html/010-main.html -->\n<main>ü</main>\n", "",
       "no html part marker in the generated file"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(refusal([&] { write_split(replace_all(good, c.from, c.to), folder); }), c.message);
  }
  // After eight refusals the sources still give the same page, so none of them wrote or deleted a
  // part.
  EXPECT_EQ(assemble(folder), good);

  const auto split_with = [&](const std::string& shell, const std::string& text) {
    ui.write("board/shell.html", shell);
    return refusal([&] { split(text, folder); });
  };
  // Without its line the css and html slots stand on adjacent lines; in the next case an empty
  // line is left between them, which has a message of its own.
  EXPECT_EQ(split_with(replace_all(SHELL, "</style>\n", ""), good),
            "shell.html must carry the three slots once each");
  EXPECT_EQ(split_with(replace_all(SHELL, "</style>", ""), good),
            "shell.html must carry a line of text between two slots");
  // The page is cut right after "<style>", before the line break that the css region needs.
  EXPECT_EQ(split_with(replace_all(SHELL, "</script>\n", ""), good.substr(0, good.find("\n/*"))),
            "the css region does not start on a new line");
}

TEST_F(Board, long_parts_are_named) {
  // 1000 line ends and an open last line count as 1000 lines, which is still within the cap.
  ui.write("board/js/020-full.js", std::string(1000, '\n') + "open");
  // Listed although its name breaks the rule for parts. Its size is that on disk: 1001 CRLF pairs
  // are 2002 bytes.
  ui.write("board/js/Over.js", replace_all(std::string(1001, '\n'), "\n", "\r\n"));
  EXPECT_THAT(over_cap(folder), ElementsAre(Pair("js/Over.js", 1001)));
  EXPECT_EQ(stats(folder).back().bytes, 2002u);
  EXPECT_THAT(stats(ui / "none"), IsEmpty());
}

TEST(BoardGate, tells_by_its_status) {
  // Put back at the end, because the tests below find the real sources through it.
  const fs::path own = data_folder();
  const testing::Folder data;
  set_data_folder(data.path());
  const auto verdict = [] {
    const Capture output;
    const int status = main();
    // The status comes first in the text: "0board.html…" is status 0 and then the output.
    return std::to_string(status) + output.text();
  };
  EXPECT_EQ(verdict(), "0board.html is up to date\n");
  data.write("ui/board/shell.html", SHELL);
  EXPECT_THAT(verdict(), StartsWith("1no css parts under "));
  for (const char* part : {"css/010-a.css", "html/010-a.html", "js/010-a.js"})
    data.write("ui/board/" + std::string(part), "\n");
  EXPECT_THAT(verdict(), StartsWith("1board.html is stale"));
  set_data_folder(own);
}

/// A part that held a marker, or a line by which the shell is found again, would be torn by `--split`.
TEST(OurBoard, splits_into_exactly_its_parts_and_none_is_too_long) {
  if (!is_dir(parts_dir())) GTEST_SKIP() << "no sources here";
  Parts files;
  for (const PartSize& part : stats()) files.emplace_back(part.name, read_text(parts_dir() / part.name));
  const Parts parts = split(read_text(board()));
  // Equal counts, and each file found among the parts with its exact text, leave no room for an
  // extra or torn part.
  EXPECT_EQ(parts.size(), files.size());
  for (const auto& file : files) EXPECT_TRUE(contains(parts, file)) << file.first;
  EXPECT_THAT(over_cap(), IsEmpty());
}

/// Its folder links to the parts that it shares with the board; one that was renamed there would be missing.
TEST(RunnerPage, is_made_of_its_parts) {
  const fs::path folder = ui_dir() / "runner";
  // For a missing folder `check` would give "" and prove nothing.
  if (!is_dir(folder)) GTEST_SKIP() << "no sources here";
  EXPECT_EQ(check(folder, ui_dir() / "runner.html"), "");
  for (const std::string_view layer : LAYERS) {
    // Counts all names in the folder against the parts found, so an entry that is not taken as a
    // part shows up.
    EXPECT_EQ(parts_of(layer, folder).size(), list_names(folder / layer).size()) << layer;
  }
}

}  // namespace
}  // namespace tarnvel::board_assembler
