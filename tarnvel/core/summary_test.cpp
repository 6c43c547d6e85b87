/*
 * Each test lays out a small hub in a folder, prints its summary into a string and compares the
 * text. `cfg` writes `tarnvel.yml` before loading it and pins today's date, while `printed`
 * collects the cards from disk on each call. A test can therefore add a card between two prints
 * and see the effect without loading the configuration again.
 */
#include "tarnvel/core/summary.h"

#include <gtest/gtest.h>

#include <sstream>

#include "tarnvel/core/trackers.h"
#include "tests/support/folder.h"

namespace tarnvel::summary {
namespace {

class Summary : public ::testing::Test {
 protected:
  // The settings are YAML appended below the project line. Date and priorities are set on the
  // loaded object, so they hold whatever the settings say; the fixed Wednesday keeps workday
  // counts and forecast dates the same on every run.
  config::Config cfg(const std::string& settings) const {
    hub.write("tarnvel.yml", "project: {id: shop, name: Shop}\n" + settings);
    config::Config cfg = config::load_config(hub.path());
    cfg.fixed_today = parse_date("2025-03-05");  // a Wednesday
    cfg.priorities = {"High", "Low"};
    return cfg;
  }
  std::string printed(const config::Config& cfg, const std::optional<std::string>& only = {}) const {
    // A test that writes no card still gets a cards folder.
    std::filesystem::create_directories(hub / "cards");
    const cards::Sections sections = cards::collect(cfg);
    std::ostringstream out;
    print_summary(cfg, sections, schedule::key_buckets(sections), only, &out);
    return out.str();
  }
  // P-1 to P-5 lie in story ST-1 and P-6 directly in the section, so the story counts five cards
  // and the section six. P-3 depends on a done card and P-5 on an open one: the first can be
  // started, the second cannot.
  void add_backend() const {
    hub.write("cards/backend/_progress.md", "## Immediate next step\n\n- Finish the 🟢 login\n");
    hub.write_card("backend/pay/epic.md", "key: EP-1, type: epic, task: Payments");
    hub.write_card("backend/pay/checkout/story.md", "key: ST-1, type: story, task: Checkout");
    hub.write_card("backend/pay/checkout/1.md", "key: P-1, status: Done, estimateHours: 6, spentHours: 5");
    hub.write_card("backend/pay/checkout/2.md",
                   "key: P-2, status: In Progress, estimateHours: 4, assignee: ada");
    hub.write_card("backend/pay/checkout/3.md",
                   "key: P-3, task: 'Refunds [EU]', priority: Low, estimateHours: 2, dependsOn: [P-1]");
    hub.write_card("backend/pay/checkout/4.md",
                   "key: P-4, task: Receipts, priority: High, estimateHours: 3, assignee: ada");
    hub.write_card("backend/pay/checkout/5.md", "key: P-5, task: Invoices, dependsOn: [P-4]");
    hub.write_card("backend/6.md", "key: P-6, status: Revise, estimateHours: 1");
  }

  testing::Folder hub;
};

TEST_F(Summary, whole_hub) {
  add_backend();
  // This story has no `story.md`; its name on the card alone is enough for a story line.
  hub.write_card("web-site/7.md", "key: P-7, story: 'Front — STORIES', status: To Test, estimateHours: 2");
  const std::string state =
      printed(cfg("sections: [{name: web-site}, {name: backend, title: Backend API}]\n"));
  // 6h estimated over 5h spent on P-1 gives 120%. In the backend P-3, P-4 and P-5 are open, P-2 is
  // in progress, P-6 is to revise and P-1 is done. EP-1 counts its stories, 0 of 1, and ST-1 its
  // cards, 1 of 5. Sections follow the order of the settings.
  EXPECT_EQ(state.substr(state.find("== EFFICIENCY")), R"(== EFFICIENCY
   ⚡ 120% — 6h estimated, 5h spent on 1 done card(s)

== Web Site (web-site) — 1 card(s) · 90% · ⬜ 0 · 🔨 0 · 🧪 1 · 🔁 0 · ✅ 0
   📖 Front — STORIES — Ready for your review

== Backend API (backend) — 6 card(s) · 43% · ⬜ 3 · 🔨 1 · 🧪 0 · 🔁 1 · ✅ 1
   next: Finish the 🟢 login
   in progress: P-2 [4h] ada
   to revise: P-6 [1h]
   🧩 EP-1 Payments — In delivery 0/1
   📖 ST-1 Checkout — In delivery 1/5

)");
}

TEST_F(Summary, schedule) {
  hub.write_card("a/1.md", "key: P-1, estimateHours: 20");
  hub.write_card("a/2.md", "key: P-2, estimateHours: 4, status: Done");
  // The done P-2 counts in the total of 24h but not in what is left. 20h at 8 a day are 2.5
  // workdays, so work from Wednesday 5 March ends on Friday the 7th. The 8 workdays to 14 March
  // include today and skip the weekend.
  const std::string rest = "20h of 24h left · 2.5 workdays needed at 8 card-hours/day";
  struct Case {
    std::string settings, text;
  };
  for (const auto& [settings, text] : {
           Case{"schedule: {deadline: 2025-03-14}",
                "deadline 14 Mar 2025\n   " + rest +
                    " · 8 workdays left\n   🟢 ahead by 6 days — forecast finish 07 Mar 2025\n"},
           Case{"schedule: {deadline: 2025-03-04}",
                "deadline 04 Mar 2025\n   " + rest +
                    " · 0 workdays left\n   🔴 behind by 2 days — forecast finish 07 Mar 2025\n"},
           Case{"", "no deadline set\n   " + rest + "\n   forecast finish 07 Mar 2025\n"},
       }) {
    // Takes the first block with its last line end, up to the blank line after it.
    const std::string state = printed(cfg(settings));
    EXPECT_EQ(state.substr(0, state.find("\n\n") + 1), "== SCHEDULE — " + text);
  }
  // Without scheduling, cards are counted instead of hours: P-2 is the one closed step of two. The
  // deadline stays, the forecast goes.
  config::Config checklist = cfg("schedule: {deadline: 2025-03-14}\n");
  checklist.scheduling = "none";
  EXPECT_TRUE(
      printed(checklist).starts_with("== SCHEDULE — deadline 14 Mar 2025\n"
                                     "   1 of 2 steps closed · 1 open · 8 workdays left\n\n== A "));
}

TEST_F(Summary, one_section_offers_its_cards_in_order) {
  add_backend();
  hub.write_card("backend/pay/refund/story.md", "key: ST-2, type: story, task: Refund, scope: changed");
  hub.write_card("backend/pay/refund/7.md", "key: P-7, task: Ask again");
  hub.write_card("backend/pay/refund/8.md", "key: P-8, status: Done");
  const std::string state = printed(cfg("sections: [{name: backend}]\n"), "Backend");
  // P-4 comes before P-3 by priority. P-5 waits for P-4, and P-7 is held back because the scope of
  // its story ST-2 has changed. "Backend" finds the section `backend`.
  EXPECT_EQ(state.substr(state.find("   🟢")), R"(   🟢 = can be started now, in this order
   🟢 P-4 [3h] Receipts · ada
   🟢 P-3 [2h] Refunds [EU]
   ⚠ 1 card(s) wait for a re-plan after a scope change: P-7

== STORIES
   🧩 EP-1 Payments — In delivery 0/2
   📖 ST-1 Checkout — In delivery 1/5
   📖 ST-2 Refund — Scope changed · In delivery 1/2

)");
  config::Config checklist = cfg("");
  // The same card now appears without its hours.
  checklist.scheduling = "none";
  EXPECT_NE(printed(checklist, "backend").find("   🟢 P-3 Refunds [EU]\n"), state.npos);
}

TEST_F(Summary, titles_stand_as_people_wrote_them) {
  // The title holds words that also stand in the summary's own headings, and must come out
  // unchanged.
  hub.write_card("a/1.md", "key: P-1, task: 'EFFICIENCY report — print the SCHEDULE', estimateHours: 1");
  EXPECT_NE(printed(cfg(""), "a").find("   🟢 P-1 [1h] EFFICIENCY report — print the SCHEDULE\n"),
            std::string::npos);
}

TEST_F(Summary, the_first_step_of_a_new_section_ends_with_its_first_card) {
  hub.write("cards/web/_progress.md", "## Immediate next step\n\n" + std::string(trackers::FIRST_STEP));
  const config::Config config = cfg("sections: [{name: web}]\n");
  EXPECT_NE(printed(config, "web").find("   next: Author this section's first cards"), std::string::npos);
  // The tracker still holds the first step; the new card alone silences it, in both forms of the
  // summary.
  hub.write_card("web/1.md", "key: P-1");
  EXPECT_EQ(printed(config).find("next:"), std::string::npos);
  EXPECT_EQ(printed(config, "web").find("next:"), std::string::npos);
}

TEST_F(Summary, without_a_status_for_work_in_progress_the_assignee_holds_a_card) {
  hub.write_card("web/1.md", "key: P-1, task: Mine, status: Open, estimateHours: 1, assignee: ada");
  hub.write_card("web/2.md", "key: P-2, task: Free, status: Open, estimateHours: 1");
  // The list is left open, so that each call below can close it as it is or add a status of the
  // active stage first.
  const std::string statuses =
      "lifecycle: {statuses: [{name: Open, stage: backlog}, {name: Redo, stage: rework}, {name: Shut, stage: "
      "closed}";
  EXPECT_NE(printed(cfg(statuses + "]}\n"), "web").find(R"(
   in progress: P-1 [1h] ada
   🟢 = can be started now, in this order
   🟢 P-2 [1h] Free
)"),
            std::string::npos);
  // Once a status can say that work is in progress, an assignee no longer holds an open card: P-1
  // is offered too.
  EXPECT_NE(printed(cfg(statuses + ", {name: Doing, stage: active}]}\n"), "web").find("🟢 P-1 [1h] Mine"),
            std::string::npos);
}

TEST_F(Summary, section_without_cards) {
  // The title is made from the name, as the settings give none.
  EXPECT_EQ(printed(cfg("sections: [{name: new-shop}]\n"), "new-shop"),
            "== New Shop (new-shop) — no cards yet\n\n");
}

}  // namespace
}  // namespace tarnvel::summary
