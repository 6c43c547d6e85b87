/*
 * Checks the briefing of one section against its full text, and the rounding in the ledger. The
 * fixture sets up a hub with one section and one card but no tracker; a test that needs a tracker
 * writes it first. Each call of text loads the settings and gathers the briefing anew, so files
 * written between calls take effect.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/resume/shared.h"
#include "tests/support/folder.h"

namespace tarnvel::resume {
namespace {

class SectionBriefingOf : public ::testing::Test {
 protected:
  SectionBriefingOf() {
    hub.write("tarnvel.yml",
              "project: {id: shop, name: Shop}\nsections: [{name: web, title: Web shop, aliases: [Site]}]\n");
    hub.write_card("web/1.md", "key: P-1, story: Checkout, estimateHours: 2");
  }
  /// Without the path of the tracker, which differs at each run.
  std::string text(const std::string& section) const {
    const SectionBriefing ctx = resume_context(config::load_config(hub.path()), section);
    return replace_all(format_resume(ctx, false), (hub / "cards/web/_progress.md").string(),
                       "HUB/cards/web/_progress.md");
  }

  testing::Folder hub;
};

TEST_F(SectionBriefingOf, what_the_tracker_tells) {
  // Made to touch each rule of reading: a next step of two paragraphs, a longer blockers heading
  // that is found by its beginning, one answered question that must not appear, and four changelog
  // entries of which three are kept. The blank line between entries does not end the changelog.
  hub.write("cards/web/_progress.md", R"(# Web
## Immediate next step

Finish the login.
It needs a test.

Clean up
later.

## Blockers / open questions
- Which bank? — OPEN
- Which colour? — green

## Changelog (newest first)
- 4
  more
- 3

- 2
- 1
)");
  // 41000 bytes are 40.0 KB of 1024 bytes and break the cap; 33000 stay below it but are near
  // enough for the warning.
  hub.write("docs/big.md", std::string(41'000, 'x'));
  hub.write("docs/near.md", std::string(33'000, 'x'));
  // The section is named by its alias Site, in other letter case, and still leads to web.
  EXPECT_EQ(text("SITE"),
            R"(== Web shop (web) — 1 card(s) · 0% · ⬜ 1 · 🔨 0 · 🧪 0 · 🔁 0 · ✅ 0
   next: Finish the login.

== STORIES
   📖 Checkout — Being planned

== IMMEDIATE NEXT STEP (tracker)
Finish the login.
It needs a test.
  · earlier: Clean up

== OPEN BLOCKERS (1)
- Which bank? — OPEN

== LAST CHANGELOG
- 4
  more
- 3
- 2

== KNOWLEDGE BUDGET
❌ 1 governed file(s) over the cap: docs/big.md (40.0 KB)
⚠ 80 %: docs/near.md
tracker on demand: HUB/cards/web/_progress.md)");
}

TEST_F(SectionBriefingOf, a_section_without_tracker) {
  const std::string briefing = text("web");
  // Starts at the next step, as header and stories come from the cards and do not need a tracker.
  EXPECT_EQ(briefing.substr(briefing.find("\n\n== IMM")), R"(

== IMMEDIATE NEXT STEP (tracker)
(none recorded)

== OPEN BLOCKERS (0)
(none open)

== LAST CHANGELOG
(none)

== KNOWLEDGE BUDGET
ok — no governed file over the cap
tracker on demand: HUB/cards/web/_progress.md)");
}

TEST_F(SectionBriefingOf, failures) {
  // No section has this name or alias.
  EXPECT_THROW(text("api"), ValueError);
  // The byte ff cannot occur in UTF-8, so reading the tracker fails as a whole.
  hub.write("cards/web/_progress.md", "## Blockers\n\xff");
  EXPECT_THROW(text("web"), DecodeError);
}

TEST(Ledger, rounds_to_even) {
  for (const auto& [n, text] : std::vector<std::pair<int, std::string>>{
           {0, "0"}, {999, "999"}, {1000, "1.0k"}, {1050, "1.1k"}, {1250, "1.2k"}, {2450, "2.5k"}}) {
    EXPECT_EQ(_k(n), text);
  }
  SectionBriefing ctx;
  const auto ledger = [&](int tokens, int tracker_tokens) {
    ctx.tokens = tokens;
    ctx.tracker_tokens = tracker_tokens;
    const std::string text = format_resume(ctx);
    return text.substr(text.rfind('\n') + 1);
  };
  EXPECT_EQ(ledger(125, 1000), "📏 context ≈ 125 tokens (tracker 1.0k — 88 % saved)");
  // A briefing larger than its tracker is told as it is, with a negative saving.
  EXPECT_EQ(ledger(1200, 1000), "📏 context ≈ 1.2k tokens (tracker 1.0k — -20 % saved)");
  // No percentage can be worked out against 0 tokens, so that part is missing.
  EXPECT_EQ(ledger(125, 0), "📏 context ≈ 125 tokens (tracker 0)");
}

}  // namespace
}  // namespace tarnvel::resume
