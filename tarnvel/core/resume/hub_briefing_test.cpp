/*
 * Checks the hub briefing at two levels. Two tests write a small hub to a temporary folder and go
 * through load_config, hub_context and format_hub_resume, comparing the text almost whole. The
 * others fill a HubBriefing or the section rows by hand, to reach the long index, the choice of
 * the proposal and the ledger without files. A change of wording, spacing or order in the renderer
 * shows up in the expected texts here.
 */
#include <gtest/gtest.h>

#include "tarnvel/core/kb_search.h"
#include "tarnvel/core/resume/shared.h"
#include "tests/support/folder.h"

namespace tarnvel::resume {
namespace {

TEST(HubBriefingOf, a_working_hub) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", R"(project: {id: shop, name: Corner shop, code: SHP}
workspace: {code_repos: [{id: app, path: ../app}]}
knowledge: [{path: gone.md}]
sections: [{name: web, title: Web}, {name: api, title: API}]
)");
  // The one item below Open is what "inbox: 1 open" counts.
  hub.write("cards/_inbox.md", "## Open\n- Hello\n");
  hub.write("cards/web/_progress.md", "## Immediate next step\nAsk Ana.\n## Blockers\n- Which bank? OPEN\n");
  hub.write_card("web/1.md", "key: P-1, status: In Progress, estimateHours: 2");
  // Four startable cards are one more than the briefing names, which brings out "+1 more".
  for (const std::string n : {"2", "3", "4", "5"}) {
    hub.write("cards/api/" + n + ".md", "---\ncard: {key: P-" + n + ", estimateHours: 3}\n---\n");
  }
  // The trailing line ends count towards the ~6 tok, as the estimate is taken before they are
  // stripped; the inlined text ends at "Sell things."
  hub.write("docs/execution-plan.md", "# Plan\n\nSell things.\n\n");
  hub.write("docs/bank.md", "## Banks\n");
  // Has to follow the writing of the docs, because the docs list is read from the built index and
  // not from the folder.
  kb_search::build_index(hub.path());

  const HubBriefing ctx = hub_context(config::load_config(hub.path()));
  const std::string text = format_hub_resume(ctx, false);
  // Compares only what stands before the schedule; the schedule itself is left out of both
  // comparisons.
  EXPECT_EQ(text.substr(0, text.find("== SCHEDULE")),
            "== Corner shop (shop) · code SHP · pack none@0 · 1 code repo(s)\n"
            "   doctor → write the project bible — board › Knowledge › Build Knowledge\n");
  // Runs from the reading map to the end. The web section has a next step and comes first, yet the
  // proposal is P-2 of api, because P-1 is in progress and web has nothing startable. The plan is
  // missing from the docs list since it already stands above as the index.
  EXPECT_EQ(text.substr(text.find("\n\n== READ")), R"(

== READING MAP
   index: docs/execution-plan.md (~6 tok, inlined)
   # Plan

   Sell things.
   sources (tarnvel.yml knowledge: — the note is the curated one-liner):
   · other · gone.md · missing · —
   docs (the bible, from docs/_kb_index.json):
   · docs/bank.md · ~3 tok · Banks

== SECTIONS
== Web (web) — 1 card(s) · 50% · ⬜ 0 · 🔨 1 · 🧪 0 · 🔁 0 · ✅ 0
   next: Ask Ana.
   in progress: P-1 [2h]
== API (api) — 4 card(s) · 0% · ⬜ 4 · 🔨 0 · 🧪 0 · 🔁 0 · ✅ 0
   startable: P-2 [3h] · P-3 [3h] · P-4 [3h] · +1 more

== WAITING FOR YOU
   inbox: 1 open
   [web] - Which bank? OPEN
   knowledge: 0 pending input(s)
   budget: ok — no governed file over the cap

== NEXT
   → /progress-shop api · P-2 [3h]
   (first startable card in execution order))");
}

// With only an id and a name configured, each part falls back to its text for nothing found. Story
// and To Test come from the defaults, as the settings name neither.
TEST(HubBriefingOf, an_empty_hub) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "project: {id: shop, name: Shop}\n");
  std::filesystem::create_directories(hub / "cards");
  const std::string text = format_hub_resume(hub_context(config::load_config(hub.path())), false);
  EXPECT_TRUE(text.starts_with("== Shop (shop) · pack none@0 · no-code hub\n")) << text;
  EXPECT_EQ(text.substr(text.find("\n\n== READ")), R"(

== READING MAP
   no reading map yet — tarnvel build writes the index; Build Knowledge writes the bible

== SECTIONS

== WAITING FOR YOU
   inbox: 0 open
   blockers: none open
   knowledge: 0 pending input(s)
   budget: ok — no governed file over the cap

== NEXT
   (nothing startable — ground a Story or accept the To Test pile))");
}

TEST(HubBriefingOf, a_long_index_document) {
  HubBriefing ctx;
  // An unset text selects the table of contents. 12500 tokens are shown as 12.5k and 1200 as 1.2k.
  ctx.reading_map.index = {"docs/plan.md", 12'500, std::nullopt, {{"Banks", 3, 5, 9, 1200}}};
  EXPECT_NE(format_hub_resume(ctx).find(
                "   index: docs/plan.md (~12.5k tok — over the index tier: its table of contents; read a "
                "section by its RANGE)\n   ### Banks · docs/plan.md:L5-L9 · ~1.2k tok\n"),
            std::string::npos);
}

// web comes first and has a next step, but api has a card and wins. P-2 has no estimate, so the
// line ends without brackets.
TEST(HubBriefingOf, proposes_a_card_before_a_next_step) {
  const Config cfg("/hub", "shop", "Shop");
  SectionRow web, api;
  web.name = "web";
  web.next = "Ask Ana.";
  api.name = "api";
  api.startable = {{"P-2", ""}, {"P-3", "1h"}};
  EXPECT_EQ(_propose(cfg, {web, api}).line, "→ /progress-shop api · P-2");
  // Without api the second pass decides. It skips the empty row, which has neither card nor next
  // step, and stops at web.
  const NextProposal step = _propose(cfg, {SectionRow(), web});
  EXPECT_EQ(step.line, "→ /progress-shop web · see its next: line");
  EXPECT_EQ(step.reason, "no startable card anywhere — the first section with a next: line");
}

TEST(HubBriefingOf, tells_savings_only_when_there_are_some) {
  HubBriefing ctx;
  // The ledger is the last line of the text, so all behind the last line end is the ledger alone.
  const auto ledger = [&](int tokens, int tracker_tokens) {
    ctx.tokens = tokens;
    ctx.tracker_tokens = tracker_tokens;
    const std::string text = format_hub_resume(ctx);
    return text.substr(text.rfind('\n') + 1);
  };
  // 1 of 8 is 12.5 %, which rounds to the even 12 and leaves 88. The two cases below have no
  // saving: equal sizes, and trackers without tokens.
  EXPECT_EQ(ledger(1, 8), "📏 context ≈ 1 tokens (trackers 8 — 88 % saved)");
  EXPECT_EQ(ledger(8, 8), "📏 context ≈ 8 tokens (trackers 8)");
  EXPECT_EQ(ledger(8, 0), "📏 context ≈ 8 tokens (trackers 0)");
}

}  // namespace
}  // namespace tarnvel::resume
