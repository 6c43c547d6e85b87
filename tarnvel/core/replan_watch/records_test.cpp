/*
 * Checks how records of a scope change are written to a hub's card files, found again and read
 * back, and how a verdict is added to them. Each test starts with an empty hub folder of its own,
 * writes through the fixture with a fixed clock, and compares exact file text or JSON. Because the
 * record's time ends up in its file name, tests can name the file they expect. The verdict tests
 * take a record's text first and then check what was put behind it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tarnvel/base/json.h"
#include "tarnvel/core/replan_watch.h"
#include "tests/support/folder.h"

namespace tarnvel::replan_watch {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr std::chrono::sys_days TODAY = std::chrono::year(2025) / 6 / 1;

// Takes a wall time on the fixed day, so `at(14, 30)` gives the `2025-06-01-1430` seen in file
// names below.
Time at(int hour, int minute) { return TODAY + std::chrono::hours(hour) + std::chrono::minutes(minute); }

class Records : public ::testing::Test {
 protected:
  // Fills in only the two texts. A test that wants units listed sets `added`, `removed` and
  // `changed` itself.
  SectionGrade request(const std::string& before, const std::string& after) const {
    SectionGrade grade;
    grade.heading = "## 📝 Request";
    grade.before = before;
    grade.after = after;
    return grade;
  }
  // The key has blanks and capitals on purpose: the record must still land in the folder `ep-1`.
  // The quotes in the actor's name check the escaping in the front matter.
  fs::path write(const std::vector<SectionGrade>& sections, Time now = at(14, 30)) const {
    return write_record(cfg, " EP-1 ", sections,
                        {.actor = "Zoë \"Z\"", .tier = "material", .children = {"K-1", "K-2"}, .now = now});
  }

  // Must stay above `cfg`, which is built from its path: members are initialised in the order of
  // their declaration.
  testing::Folder hub;
  config::Config cfg{hub.path(), "p", "P"};
};

TEST_F(Records, a_record_has_its_exact_text) {
  // The new text holds a line of five backticks, so its fence must have six to stay open around
  // it. The second section has none and gets four.
  SectionGrade changed = request("## 📝 Request\n\nold\n\n", "## 📝 Request\n\nnew\n`````\n");
  changed.added = {"new"};
  changed.removed = {"old"};
  changed.changed = {{"teh", "the", true}};
  // The second grade lists no units and has an empty text before, which covers the "(no unit
  // changed)" line and an empty fenced block.
  const fs::path file = write({changed, request("", "x")});
  EXPECT_EQ(file, cfg.cards / "_files/ep-1/scope/2025-06-01-1430.md");
  EXPECT_EQ(hub.read("cards/_files/ep-1/scope/2025-06-01-1430.md"), R"(---
scope:
  key: EP-1
  at: 2025-06-01T14:30
  by: "Zoë \"Z\""
  tier: material
  sections: ["📝 Request", "📝 Request"]
  children: [K-1, K-2]
  added: 1
  removed: 1
---

# Scope change on EP-1 — material

by Zoë "Z" on 2025-06-01 14:30 · the plan at that moment: K-1, K-2

## 📝 Request

<!-- before -->
``````markdown
## 📝 Request

old
``````

<!-- after -->
``````markdown
## 📝 Request

new
`````
``````

<!-- units -->
- + new
- − old
- ~ teh → the (typo)

## 📝 Request

<!-- before -->
````markdown

````

<!-- after -->
````markdown
x
````

<!-- units -->
- (no unit changed)
)");

  // Reading the file back must give the same texts without their trailing blank lines, and the
  // inner backticks must not end the block early.
  const auto record = parse_record(file);
  ASSERT_TRUE(record);
  EXPECT_EQ(
      json_line(to_json(*record)),
      R"({"at": "2025-06-01T14:30", "by": "Zoë \"Z\"", "tier": "material", "sections": [)"
      R"({"heading": "📝 Request", "before": "## 📝 Request\n\nold", "after": "## 📝 Request\n\nnew\n`````", )"
      R"("added": ["new"], "removed": ["old"], "changed": [{"before": "teh", "after": "the", "typo": true}]}, )"
      R"({"heading": "📝 Request", "before": "", "after": "x", "added": [], "removed": [], "changed": []}], )"
      R"("children": ["K-1", "K-2"], "added": 1, "removed": 1, "file": "2025-06-01-1430.md"})");
}

TEST_F(Records, the_newest_record_counts_also_within_a_minute) {
  EXPECT_FALSE(latest_record(cfg, "EP-1"));
  EXPECT_EQ(keep_date(cfg, "EP-1"), "");
  // All eleven fall in the same minute, so the names run from `1430.md` over `1430-2.md` to
  // `1430-11.md`. The number must be compared as one: as text, "-11" would sort before "-2".
  for (int i = 1; i <= 11; ++i) write({request("", std::to_string(i))});
  // Written last but dated 09:05, so the time in the record decides and not the order of writing.
  write({request("", "earlier")}, at(9, 5));
  EXPECT_EQ(latest_record(cfg, "ep-1")->file, "2025-06-01-1430-11.md");
  EXPECT_EQ(keep_date(cfg, "EP-1"), "2025-06-01");

  // Only the last part of a name counts, with either kind of slash and with blanks around it.
  for (const char* name :
       {"2025-06-01-1430-2.md", "scope/2025-06-01-1430-2.md", " a\\b\\2025-06-01-1430-2.md"}) {
    EXPECT_EQ(record_named(cfg, "EP-1", name)->sections[0].after, "2") << name;
  }
  // A name that fits no record falls back to the newest one, whose text is "11".
  for (const char* name : {"", "..", "missing.md", "C:2025-06-01-1430-2.md"}) {
    EXPECT_EQ(record_named(cfg, "EP-1", name)->sections[0].after, "11") << name;
  }
  EXPECT_EQ(record_path(cfg, "EP-1", ScopeRecord()), record_dir(cfg, "EP-1"));

  // What is no record is passed over.
  hub.write("cards/_files/ep-1/scope/2025-07-01-0000.md", "---\nscope: [\n---\n");
  // These files bear later dates than the real records, so one of them would win if it were
  // counted. They are broken YAML, a text without front matter, and a byte that UTF-8 does not
  // allow.
  hub.write("cards/_files/ep-1/scope/2025-08-01-0000.md", "notes");
  hub.write("cards/_files/ep-1/scope/2025-09-01-0000.md", "---\nscope: \xFF\n---\n");
  EXPECT_EQ(latest_record(cfg, "EP-1")->file, "2025-06-01-1430-11.md");
}

TEST_F(Records, a_key_never_leads_out_of_its_folder) {
  // Empty keys, dots, both slashes and a drive's colon must be refused before a path is made of
  // them.
  for (const char* key : {"", " ", ".", "..", "a/b", "a\\b", "c:x"}) {
    EXPECT_THROW(record_dir(cfg, key), ValueError) << key;
    EXPECT_THROW(latest_record(cfg, key), ValueError) << key;
  }
  // Refusing a key must not leave a folder behind.
  EXPECT_FALSE(fs::exists(hub / "cards"));
}

TEST_F(Records, the_hub_is_the_nearest_folder_above) {
  hub.write("tarnvel.yml", "");
  // The search climbs from the card through `b`, `a` and `cards`. Asked about the hub folder
  // itself it finds nothing, since only folders above count.
  const fs::path card = hub.write("cards/a/b/1.md", "");
  EXPECT_EQ(hub_of(card), resolve(hub.path()));
  EXPECT_FALSE(hub_of(hub.path()));
}

TEST_F(Records, a_verdict_replaces_the_one_before) {
  // A judged text that looks like a verdict stays as it is.
  const fs::path file = write({request("## 📝 Request\n\n## Verdict\n\nmine\n", "x")});
  const std::string record = hub.read("cards/_files/ep-1/scope/2025-06-01-1430.md");

  // A blank reason gets a default. This verdict must be gone from the file after the next one is
  // written.
  EXPECT_EQ(write_verdict_none(file, " ").none, "no agent available");
  ScopeVerdict verdict;
  verdict.cards = {{"k-1", true, ""}, {"K-2", false, "still\n fits"}};
  verdict.summary = "## One\n\n card  is out";
  const ScopeVerdict written = write_verdict(file, verdict, "Zoë", at(15, 1));
  // The summary is indented in the file, as a line that starts with "## " would read as the next
  // section. The returned verdict has it without the indent.
  EXPECT_EQ(hub.read("cards/_files/ep-1/scope/2025-06-01-1430.md"), record + R"(
## Verdict

<!-- verdict {"by": "Zoë", "at": "2025-06-01T15:01", "outdated": 1, "total": 2} -->
- K-1 · outdated · (no reason given)
- K-2 · current · still fits

  ## One card is out
)");
  EXPECT_EQ(json_line(to_json(written)),
            R"x({"by": "Zoë", "at": "2025-06-01T15:01", "outdated": 1, "total": 2, "cards": [)x"
            R"x({"key": "K-1", "outdated": true, "why": "(no reason given)"}, )x"
            R"x({"key": "K-2", "outdated": false, "why": "still fits"}], )x"
            R"x("summary": "## One card is out", "none": ""})x");

  // Two more verdicts follow each other, and only the last may remain behind the unchanged record.
  EXPECT_EQ(write_verdict(file, {}, "").by, "agent");
  EXPECT_EQ(write_verdict_none(file, "agent\nfailed").none, "agent failed");
  EXPECT_EQ(hub.read("cards/_files/ep-1/scope/2025-06-01-1430.md"),
            record + "\n## Verdict\n\nverdict: none — agent failed\n");
  EXPECT_THROW(write_verdict_none(hub / "missing.md", "x"), FileMissing);
}

TEST_F(Records, a_verdict_edited_by_hand_still_reads) {
  const fs::path file = write({request("", "x")});
  const std::string record = hub.read("cards/_files/ep-1/scope/2025-06-01-1430.md");
  // The heading has trailing blanks, the comment is no JSON, and `a/b` cannot be a key, so that
  // line belongs to the summary.
  hub.write(
      "cards/_files/ep-1/scope/2025-06-01-1430.md",
      record +
          "\n## Verdict \t\n\n<!-- verdict {broken} -->\n- K-1 · outdated · why\n- a/b · current · no key\n"
          "Two\n lines\n\n## Notes\n\nours\n");
  const auto verdict = parse_record(file)->verdict;
  ASSERT_TRUE(verdict);
  EXPECT_EQ(verdict->by, "");
  // With the comment unreadable, the counts come from the card lines: one valid line, and it is
  // outdated.
  EXPECT_EQ(verdict->outdated, 1);
  EXPECT_EQ(verdict->total, 1);
  EXPECT_EQ(verdict->summary, "- a/b · current · no key Two lines");
  // The section a person added below must survive, and the new verdict goes behind it.
  write_verdict_none(file, "x");
  EXPECT_THAT(hub.read("cards/_files/ep-1/scope/2025-06-01-1430.md"),
              EndsWith("## Notes\n\nours\n\n## Verdict\n\nverdict: none — x\n"));
}

}  // namespace
}  // namespace tarnvel::replan_watch
