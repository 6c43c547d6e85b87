/*
 * Checks the cutting, naming and rendering of sections on literal texts. Expected fingerprints are
 * computed with `sha256_hex` over the exact text that should go into them, which pins down what
 * counts as a change.
 */
#include "tarnvel/core/sections.h"

#include <gmock/gmock.h>

#include "tarnvel/base/digest.h"

namespace tarnvel::sections {
namespace {

// Four lines count as headings, the one inside the fence among them; `##none` lacks the blank.
const std::string BODY =
    "Intro\n## 📝 Request\n\nWords\n\n\n## ✅ Acceptance (business) — v2\n- [ ] one\n```\n## in a fence\n```\n"
    "##none\n## PROGRESS log\n- _2025-01-01 — x_";

TEST(Sections, split) {
  auto sections = split_sections(BODY);
  std::vector<std::string> headings;
  // Starts with the text before the first heading; with all blocks added it must equal the body,
  // which rules out gaps and overlaps.
  std::string whole = BODY.substr(0, sections.at(0).start);
  for (const auto& section : sections) {
    headings.push_back(section.heading);
    EXPECT_EQ(section.block, BODY.substr(section.start, section.end - section.start));
    EXPECT_EQ(section.writable, section.heading != "PROGRESS log");
    whole += section.block;
  }
  EXPECT_THAT(headings, ::testing::ElementsAre("📝 Request", "✅ Acceptance (business) — v2", "in a fence",
                                               "PROGRESS log"));
  EXPECT_EQ(whole, BODY);
  EXPECT_TRUE(split_sections("text\n### small\n ## indented").empty());
}

TEST(Sections, fingerprint_ignores_place_and_blank_lines_behind) {
  EXPECT_EQ(split_sections("\n\n## A\nb\n\n \n## C").at(0).sha, split_sections("## A\nb").at(0).sha);
  EXPECT_EQ(split_sections("## A\nb").at(0).sha, sha256_hex("## A\nb"));
  // Blank lines right below the heading do count, unlike those at the end.
  EXPECT_NE(split_sections("## A\n\nb").at(0).sha, split_sections("## A\nb").at(0).sha);
}

TEST(Sections, headings) {
  EXPECT_EQ(normalize_heading("## ## ⚙\uFE0F  Set\u00A0 up "), "⚙ Set up");
  EXPECT_EQ(normalize_heading(std::nullopt), "");
  EXPECT_EQ(short_title("## ✅ Acceptance (business) — v2"), "✅ Acceptance");
  EXPECT_EQ(short_title("Notes — open (see below)"), "Notes");
  // Both headings normalise to `⚙ A`, and the first one wins.
  auto sections = split_sections("## ⚙\uFE0F A\n1\n## ⚙ A\n2\n");
  EXPECT_EQ(find_section(sections, "⚙ A"), &sections[0]);
  EXPECT_EQ(find_section(sections, "⚙ a"), nullptr);
}

TEST(Sections, texts) {
  EXPECT_EQ(canonical_text(" \r\n\r\n  - a\r\n\n- b \r\n\n "), "  - a\n\n- b");
  EXPECT_EQ(inner_text("## A\n\n  b\n\n"), "  b");
  EXPECT_EQ(inner_text("## A"), "");
  EXPECT_EQ(inner_text(""), "");
  // Only the request's text gets its `## ` lines indented; under `A` the line stays and would be
  // cut as a section of its own.
  EXPECT_EQ(render_block("A", "\n b \r\n## c\n", false), "## A\n\n b \n## c\n\n");
  EXPECT_EQ(render_block("A", " \n", true), "## A\n");
  EXPECT_EQ(render_block("📝 Request", "## a\nb\n## c", true), "## 📝 Request\n\n  ## a\nb\n  ## c\n");
}

// The opening `---` is not taken for front matter, and what stands before the first heading is
// left out of the map.
TEST(Sections, a_map_begins_with_the_first_section_also_behind_a_rule) {
  Value map = section_map("---\n\n## A\n\nb\n\n## Progress log\n\n---\n");
  ASSERT_EQ(map.list().size(), 2u);
  EXPECT_EQ(
      map.list()[0],
      Value(Map{{"heading", "A"}, {"text", "b"}, {"sha", sha256_hex("## A\n\nb")}, {"writable", true}}));
  EXPECT_FALSE(map.list()[1].get("writable").boolean());
}

}  // namespace
}  // namespace tarnvel::sections
