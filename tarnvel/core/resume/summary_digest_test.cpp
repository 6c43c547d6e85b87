/*
 * Writes a small hub to disk, loads its config, collects its cards and checks the rows made from
 * them. The titles and texts imitate the digest's own marks, which shows that the values come from
 * the data and not from parsing printed lines.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/core/resume/shared.h"
#include "tests/support/folder.h"

namespace tarnvel::resume {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(SummaryDigest, holds_whatever_people_write_into_titles) {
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
  hub.write_card("api/pay/3.md", "key: ST-1, type: story, task: Pay");
  hub.write("cards/api (old)/_progress.md", "## Immediate next step\nClose it.\n");
  hub.write_card("api (old)/3.md", "key: P-3, estimateHours: 1");
  const Config cfg = config::load_config(hub.path());
  const cards::Sections sections = cards::collect(cfg);
  // The buckets must come from the same sections that are passed along with them.
  const auto [schedule, rows] = _sections_block(cfg, sections, schedule::key_buckets(sections));
  EXPECT_EQ(schedule.size(), 3u);
  ASSERT_EQ(rows.size(), 3u);
  EXPECT_EQ(rows[0].name, "web");
  EXPECT_EQ(rows[0].title, "SCHEDULE — 🟢 (x) — STORIES");
  EXPECT_EQ(rows[0].next, "🟢 ABC-9 == STORIES");
  // P-1 has "— Submitted" in its task and story, yet that is text and not its phase.
  EXPECT_THAT(rows[0].attention, IsEmpty());
  EXPECT_THAT(rows[0].startable, ElementsAre(StartableCard{"P-1", "3h"}));
  // P-2 counts as in progress although the P-1 it depends on is not finished.
  EXPECT_EQ(rows[1].in_progress, "in progress: P-2 [4h]");
  EXPECT_EQ(rows[1].next, "");
  EXPECT_THAT(rows[1].attention, ElementsAre("📖 ST-1 Pay — Submitted"));
  // The brackets belong to the name and to the folder "cards/api (old)".
  EXPECT_EQ(rows[2].name, "api (old)");
  EXPECT_EQ(rows[2].next, "Close it.");
  EXPECT_THAT(rows[2].startable, ElementsAre(StartableCard{"P-3", "1h"}));
}

}  // namespace
}  // namespace tarnvel::resume
