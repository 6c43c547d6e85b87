/*
 * Checks the recognition of untouched text against real output: cards go through card_new and
 * node_text in a temporary hub, are split into sections, and the headings that count as written
 * are compared. The second test works on the release note template itself and takes out its hints
 * step by step.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/sections.h"
#include "tests/support/folder.h"

namespace tarnvel::playbooks {
namespace {

using ::testing::ElementsAre;

/// The sections below which something is written.
std::vector<std::string> written(const Config& cfg, std::string_view type, std::string_view card) {
  std::vector<std::string> headings;
  for (const sections::CardSection& section : sections::split_sections(card)) {
    if (!is_unwritten(cfg, type, sections::inner_text(section.block))) headings.push_back(section.heading);
  }
  return headings;
}

TEST(Unwritten, are_the_sections_of_new_cards) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "pack: software@1\nsections: [{name: web}]\n");
  const Config cfg = config::load_config(hub.path());
  const std::string plain = read_text(card_new(cfg, "K-1", "web", ""));
  EXPECT_THAT(written(cfg, "", plain), ElementsAre());
  // One word put before the hint is enough, because the fixed text must match from its start.
  EXPECT_THAT(written(cfg, "", replace_all(plain, "1. <exact", "1. Read <exact")),
              ElementsAre("🔧 Technical steps"));
  // The request placeholders are not among the known texts, so Request counts as written; the
  // reading back is known.
  EXPECT_THAT(written(cfg, "", read_text(card_new(cfg, "K-2", "web", "", {.functional = true}))),
              ElementsAre("📝 Request"));
  EXPECT_THAT(written(cfg, "story", node_text(cfg, "K-3", "web", "story", "Pay")), ElementsAre("📝 Request"));
  const packs::PackCardType* spike = card_type_of(cfg, "spike");
  EXPECT_THAT(written(cfg, "spike", read_text(card_new(cfg, "K-4", "web", "", {.card_type = spike}))),
              ElementsAre("🟢 Ready when", "✅ Done when"));
}

TEST(Unwritten, are_release_drafts_while_one_hint_is_left) {
  std::string draft = replace_all(RELEASE_NOTE_TEMPLATE, "({language})", "(de)");
  const testing::Folder hub;
  hub.write("tarnvel.yml", "");
  // Most places are still unfilled, which matches too. Traceability has lines that begin with a
  // place, so it is left out of the known texts.
  EXPECT_THAT(written(config::load_config(hub.path()), "release-note", draft), ElementsAre("📋 Traceability"));
  // Wrapped anew.
  draft = replace_all(draft, "is gone, never", "is gone,\n  never");
  for (const char* heading : {"## ✨", "## 🔧", "## ⏳"}) {
    // Removes the hint up to and including its closing bracket.
    const std::size_t start = draft.find('<', draft.find(heading));
    draft.erase(start, draft.find(">\n", start) + 1 - start);
  }
  // Only the hint about fixes is left, now with a line break inside.
  EXPECT_TRUE(has_draft_hints(draft));
  // Cuts off everything from that last hint onwards.
  EXPECT_FALSE(has_draft_hints(draft.erase(draft.find("<one line per fix"))));
}

}  // namespace
}  // namespace tarnvel::playbooks
