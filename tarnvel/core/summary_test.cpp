#include "tarnvel/core/summary.h"

#include <gtest/gtest.h>

#include <sstream>

#include "tests/support/folder.h"

namespace tarnvel::summary {
namespace {

class Summary : public ::testing::Test {
 protected:
  config::Config cfg(const std::string& settings) const {
    hub.write("tarnvel.yml", "project: {id: shop, name: Shop}\n" + settings);
    config::Config cfg = config::load_config(hub.path());
    cfg.fixed_today = parse_date("2025-03-05");  // a Wednesday
    cfg.priorities = {"High", "Low"};
    return cfg;
  }
  std::string printed(const config::Config& cfg, const std::optional<std::string>& only = {}) const {
    std::filesystem::create_directories(hub / "cards");
    const cards::Sections sections = cards::collect(cfg);
    std::ostringstream out;
    print_summary(cfg, sections, schedule::key_buckets(sections), only, &out);
    return out.str();
  }
  void add_backend() const {
    hub.write("cards/backend/_progress.md", "## Immediate next step\n\n- Finish the 🟢 login\n");
    hub.write_card("backend/pay/epic.md", "key: EP-1, type: epic, task: Payments");
    hub.write_card("backend/pay/checkout/story.md", "key: ST-1, type: story, task: Checkout");
    hub.write_card("backend/pay/checkout/1.md", "key: P-1, status: Done, estimateHours: 6, spentHours: 5");
    hub.write_card("backend/pay/checkout/2.md",
                   "key: P-2, status: In Progress, estimateHours: 4, assignee: ada");
    hub.write_card("backend/pay/checkout/3.md",
                   "key: P-3, task: 'Refunds [EU]', priority: Low, estimateHours: 2, dependsOn: [P-1]");
    hub.write_card("backend/pay/checkout/4.md", "key: P-4, task: Receipts, priority: High, estimateHours: 3");
    hub.write_card("backend/pay/checkout/5.md", "key: P-5, task: Invoices, dependsOn: [P-4]");
    hub.write_card("backend/6.md", "key: P-6, status: Revise, estimateHours: 1");
  }

  testing::Folder hub;
};

TEST_F(Summary, whole_hub) {
  add_backend();
  hub.write_card("web-site/7.md", "key: P-7, story: 'Front — STORIES', status: To Test, estimateHours: 2");
  const std::string state =
      printed(cfg("sections: [{name: web-site}, {name: backend, title: Backend API}]\n"));
  EXPECT_EQ(state.substr(state.find("== EFFICIENCY")), R"(== EFFICIENCY
   ⚡ 120% — 6h estimated, 5h spent on 1 done card(s)

== Web Site (web-site) — 1 card(s) · 90% · ⬜ 0 · 🔨 0 · 🧪 1 · 🔁 0 · ✅ 0
   📖 Front – Stories — Ready for your review

== Backend API (backend) — 6 card(s) · 43% · ⬜ 3 · 🔨 1 · 🧪 0 · 🔁 1 · ✅ 1
   next: Finish the login
   in progress: P-2 [4h] ada
   to revise: P-6 [1h]
   🧩 EP-1 Payments — In delivery 0/1
   📖 ST-1 Checkout — In delivery 1/5

)");
}

TEST_F(Summary, schedule) {
  hub.write_card("a/1.md", "key: P-1, estimateHours: 20");
  hub.write_card("a/2.md", "key: P-2, estimateHours: 4, status: Done");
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
    const std::string state = printed(cfg(settings));
    EXPECT_EQ(state.substr(0, state.find("\n\n") + 1), "== SCHEDULE — " + text);
  }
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
  const std::string state = printed(cfg("sections: [{name: backend}]\n"), "Backend");
  EXPECT_EQ(state.substr(state.find("   🟢")), R"(   🟢 = can be started now, in this order
   🟢 P-4 [3h] Receipts
   🟢 P-3 [2h] Refunds [EU]
   ⚠ 1 card(s) wait for a re-plan after a scope change: P-7

== STORIES
   🧩 EP-1 Payments — In delivery 0/2
   📖 ST-1 Checkout — In delivery 1/5
   📖 ST-2 Refund — Scope changed · Being planned

)");
  config::Config checklist = cfg("");
  checklist.scheduling = "none";
  EXPECT_NE(printed(checklist, "backend").find("   🟢 P-3 Refunds (EU)\n"), state.npos);
}

TEST_F(Summary, section_without_cards) {
  EXPECT_EQ(printed(cfg("sections: [{name: new-shop}]\n"), "new-shop"),
            "== New Shop (new-shop) — no cards yet\n\n");
}

}  // namespace
}  // namespace tarnvel::summary
