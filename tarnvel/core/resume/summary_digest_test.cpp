#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/text.h"
#include "tarnvel/core/resume/parts.h"
#include "tests/support/folder.h"

namespace tarnvel::resume {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

std::vector<std::string> lines(std::string_view text) {
  const Lines parts = lines_lf(text);
  return {parts.begin(), parts.end()};
}

TEST(SummaryDigest, rows_and_schedule) {
  const auto [schedule, rows] = read_summary(lines(R"(   next: before any section
== SCHEDULE — deadline 30 Jun 2025  
   120h left 
== EFFICIENCY
   next: 120%
== Core (old) API (core) — 12 card(s)  
   next: )" + std::string(200, 'x') + R"(
   in progress: ABC-3 [4h] · ABC-5
   📖 ST-4 Checkout — Needs attention
   📖 ST-5 Refund — Delivered
   🧩 EP-1 Payments — Submitted
== STORIES
   next: )" + std::string(201, 'y') + R"(
== Bad (a(b)) — 2 card(s)
== Web (web) — no cards yet
)"));
  EXPECT_THAT(schedule, ElementsAre("== SCHEDULE — deadline 30 Jun 2025", "   120h left"));
  ASSERT_EQ(rows.size(), 2u);
  EXPECT_EQ(rows[0].title, "Core (old) API");
  EXPECT_EQ(rows[0].name, "core");
  EXPECT_EQ(rows[0].header, "== Core (old) API (core) — 12 card(s)");
  EXPECT_EQ(rows[0].next, std::string(200, 'y') + "…");
  EXPECT_EQ(rows[0].in_progress, "in progress: ABC-3 [4h] · ABC-5");
  EXPECT_THAT(rows[0].attention,
              ElementsAre("📖 ST-4 Checkout — Needs attention", "🧩 EP-1 Payments — Submitted"));
  EXPECT_EQ(rows[1].name, "web");
  EXPECT_EQ(read_summary(lines("== A (a) — \n   next: " + std::string(200, 'x'))).second[0].next,
            std::string(200, 'x'));
}

TEST(SummaryDigest, startable_cards) {
  EXPECT_THAT(_startable(lines("   🟢 = can be started now\n"
                               "   🟢 ABC-12 A [big] task [3h]\n"
                               "   next 🟢 ABC-13 [] [ab\n"
                               "🟢 ABC-14\n"
                               "   🟢 ")),
              ElementsAre(StartableCard{"ABC-12", "big"}, StartableCard{"ABC-13", ""}));
}

/// What the summary prints, the digest must read, whatever people write into titles.
TEST(SummaryDigest, reads_what_the_summary_prints) {
  const testing::Folder hub;
  hub.write("tarnvel.yml",
            "project: {id: shop, name: Shop}\nschedule: {deadline: 2030-01-01}\nsections:\n"
            "  - {name: web, title: 'SCHEDULE — 🟢 (x) — STORIES'}\n"
            "  - {name: api}\n  - {name: api (old)}\n");
  hub.write("cards/web/_progress.md", "## Immediate next step\n🟢 ABC-9 == STORIES\n");
  hub.write("cards/web/1.md",
            "---\ncard: {key: P-1, task: '🟢 [x] — Submitted', story: 'A — Submitted', estimateHours: "
            "3}\n---\n");
  hub.write_card("api/2.md", "key: P-2, dependsOn: [P-1], status: In Progress");
  hub.write("cards/api (old)/_progress.md", "## Immediate next step\nClose it.\n");
  hub.write_card("api (old)/3.md", "key: P-3, estimateHours: 1");
  const Config cfg = config::load_config(hub.path());
  const cards::Sections sections = cards::collect(cfg);
  const auto [schedule, rows] = _sections_block(cfg, sections, schedule::key_buckets(sections));
  EXPECT_EQ(schedule.size(), 3u);
  ASSERT_EQ(rows.size(), 3u);
  EXPECT_EQ(rows[0].name, "web");
  EXPECT_EQ(rows[0].next, "ABC-9 == STORIES");
  EXPECT_THAT(rows[0].attention, IsEmpty());
  EXPECT_THAT(rows[0].startable, ElementsAre(StartableCard{"P-1", "3h"}));
  EXPECT_EQ(rows[1].in_progress, "in progress: P-2 [4h]");
  EXPECT_EQ(rows[1].next, "");
  EXPECT_EQ(rows[2].name, "api [old]");
  EXPECT_EQ(rows[2].next, "Close it.");
  EXPECT_THAT(rows[2].startable, ElementsAre(StartableCard{"P-3", "1h"}));
}

}  // namespace
}  // namespace tarnvel::resume
