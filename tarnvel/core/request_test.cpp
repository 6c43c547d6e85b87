/*
 * Checks how the Request section of a card is written, found, compared and read, and how a
 * person's edit to it is noted on disk. Several tests pass what `render_request_block` returns
 * straight to the functions that read it, so a change to the written form must suit both sides.
 * The last two work on real files, where the note and the card have to stay in step.
 */
#include "tarnvel/core/request.h"

#include <gtest/gtest.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/registry.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::request {
namespace {

// The second heading-like line is a YAML comment inside the front matter, so a search that does
// not skip the front matter can trip over it.
const std::string FRONT = "---\ncard:\n  key: K-1\n## 📝 Request of a comment\n---\n\n";

TEST(Request, render) {
  // Brackets in the name and parentheses in the target would break the Markdown link, hence
  // `\[1\]` and `%281%29`. A heading within the words is indented by two spaces, or it would end
  // the section. Blank and null references leave no list item.
  Map file = {{"name", "mock [1].png"}, {"href", "../../_files/ep-1/mock (1).png"}};
  EXPECT_EQ(render_request_block(" Ana\nB. ", "2025-03-05", "\r\n\r\n  Do this.  \r\n## Now\n\n",
                                 {file, " ", Value()}, {"see\n#12", 7}),
            "## 📝 Request\n\n**By:** Ana B. · **On:** 2025-03-05\n\n  Do this.  \n  ## Now\n\n"
            "**Attachments**\n\n- [mock \\[1\\].png](../../_files/ep-1/mock%20%281%29.png)\n\n"
            "**References**\n\n- see #12\n- 7\n");
  EXPECT_EQ(render_request_block("", "2025-03-05", " \n"), "## 📝 Request\n\n**On:** 2025-03-05\n");
}

TEST(Request, section_is_found_behind_front_matter) {
  // The added line end makes the blank line before `## Next` part of the expected block, for a
  // section runs up to the next heading.
  std::string block = render_request_block("Ana", "2025-03-05", "Words") + "\n";
  std::string text = FRONT + "Text\n" + block + "## Next\n## 📝 Request\nsecond";
  auto section = request_section(text);
  ASSERT_TRUE(section);
  EXPECT_EQ(section->block, block);
  EXPECT_EQ(text.substr(section->start, section->end - section->start), block);
  EXPECT_TRUE(has_request("## 📝 Request"));
  EXPECT_FALSE(has_request(FRONT + "### 📝 Request\nsee ## 📝 Request"));
}

TEST(Request, changes) {
  std::string request = "## 📝 Request\n\nWords\n", other = "## Notes\n\nx\n";
  // The first block ends with a blank line and the second does not, so neither place nor trailing
  // white space may count as a change.
  EXPECT_FALSE(request_changed(FRONT + request + "\n" + other, FRONT + other + "\n" + request)) << "moved";
  EXPECT_TRUE(request_changed(request, other));
  EXPECT_TRUE(request_changed(other, other + request));
  EXPECT_TRUE(request_changed(request, "## 📝 Request\n\nWords.\n"));
  EXPECT_TRUE(request_changed(request + other, request + other + "## 📝 Request\n\nMore\n")) << "a second one";
}

TEST(Request, author) {
  // The name itself holds the separator before the date, so the last separator on the line has to
  // be the one that ends the name.
  EXPECT_EQ(request_author("\nx\n" + render_request_block("Ana · **On:** me", "2025-03-05", "x")),
            "Ana · **On:** me");
  EXPECT_EQ(request_author(render_request_block("Ana", "", "")), "Ana");
  EXPECT_FALSE(request_author(render_request_block(REQUEST_PLACEHOLDER_BY, REQUEST_PLACEHOLDER_ON, "x")));
  // A line of this form below the words is part of them and names no author.
  EXPECT_FALSE(request_author("## 📝 Request\n\nWords\n**By:** Ana"));
  EXPECT_FALSE(request_author("## Notes\n\n**By:** Ana"));
}

TEST(Request, still_to_be_written) {
  List file = {Map{{"name", "a"}, {"href", "a"}}};
  EXPECT_TRUE(still_to_be_written(
      render_request_block(REQUEST_PLACEHOLDER_BY, REQUEST_PLACEHOLDER_ON, REQUEST_PLACEHOLDER_TEXT)));
  EXPECT_TRUE(still_to_be_written(render_request_block("Ana", "", REQUEST_PLACEHOLDER_TEXT, file)));
  EXPECT_TRUE(still_to_be_written("## 📝 Request\n\n"));
  // An attachment can stand for the words, but not beside the placeholder text, as above.
  EXPECT_FALSE(still_to_be_written(render_request_block("Ana", "", "", file)));
  EXPECT_FALSE(still_to_be_written("## 📝 Request\nWords"));
  EXPECT_FALSE(
      still_to_be_written(std::string("## 📝 Request\n\n") + REQUEST_PLACEHOLDER_TEXT + "\nBut soon."));
}

TEST(Request, attachment_link) {
  // The way leads up two folders from `cards/backend/login` to `cards`. A bare `#` would start a
  // fragment, and `é` becomes its two UTF-8 bytes.
  EXPECT_EQ(attachment_link("cards/_files/k-1/a b#é.png", "cards/backend/login"),
            std::pair(std::string("a b#é.png"), std::string("../../_files/k-1/a%20b%23%C3%A9.png")));
  EXPECT_EQ(attachment_link("cards/backend/x.pdf", "cards/backend").second, "x.pdf");
}

TEST(Request, a_persons_edit_is_noted_for_the_guard) {
  testing::Folder hub;
  fs::path card = hub.write("cards/a.md", "x");
  note_human_edit(card, "## 📝 Request\n");
  // Another spelling of the same path must lead to the same note, which then holds the later edit:
  // a null block in place of the heading.
  note_human_edit(hub / "cards/../cards/a.md", std::nullopt);
  fs::path notes = registry::registry_folder() / "request-edits";
  auto names = list_names(notes);
  ASSERT_EQ(names.size(), 1u) << "one note for each card";
  EXPECT_EQ(names[0].size(), 32u + 5);
  Value note = json_parse(read_bytes(notes / names[0]));
  EXPECT_EQ(note.get("path").text(), card.string());
  EXPECT_TRUE(note.map().has("block") && note.get("block").is_null());
  EXPECT_TRUE(parse_time(note.get("at").text()));
  SKIP_WITHOUT_MODES();
  EXPECT_EQ(fs::status(notes / names[0]).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(Request, a_card_is_written_only_when_the_edit_can_be_noted) {
  testing::Folder hub;
  const testing::Env registry("TARNVEL_REGISTRY_DIR", (hub / "registry").string());
  const fs::path card = hub.write("cards/a.md", "old");
  const auto save = [&] { note_human_edit(card, "x", "", [&] { hub.write("cards/a.md", "new"); }); };
  // A plain file where the folder of notes belongs makes noting fail, and the card must then keep
  // its old text: the note comes before the callback that writes the card.
  fs::path in_the_way = hub.write("registry/request-edits", "");
  EXPECT_THROW(save(), OsError);
  EXPECT_EQ(hub.read("cards/a.md"), "old");

  fs::remove(in_the_way);
  make_folders(notes_folder());
  // A torn note, which is no valid JSON, must not block the next edit but be replaced whole.
  write_text(note_file(card), "half a no");
  save();
  EXPECT_EQ(hub.read("cards/a.md"), "new");
  EXPECT_EQ(json_parse(read_bytes(note_file(card))).get("block").text(), "x");
}

}  // namespace
}  // namespace tarnvel::request
