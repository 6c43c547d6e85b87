/*
 * Checks the HTML and Markdown that a card's page is made of, from small front matter mappings and
 * short texts. Badges are reduced to one line of colour, headline and caption, so that many cases
 * fit in one table. The later tests call the rewriting steps one at a time and compare whole
 * results, including empty lines, because these decide how Markdown reads the page. The
 * configuration comes from the shared fixture, whose prefix is "shop", and each test changes its
 * own copy.
 */
#include "tarnvel/render/injections.h"

#include <gmock/gmock.h>

#include "tarnvel/core/request.h"
#include "tarnvel/render/records_fixture.h"

namespace tarnvel::injections {
namespace {

using tarnvel::testing::page_config;
using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

// The fields are wrapped in braces, so a test writes them as a YAML flow mapping; an empty string
// gives an empty mapping.
Value mapping(std::string_view fields) { return yaml_load("{" + std::string(fields) + "}"); }

/// "colour headline / caption"
std::string badge(const config::Config& cfg, std::string_view fields) {
  const std::string html = _card_badge(cfg, mapping(fields));
  // The `\z` also proves that the badge ends with its empty line. If the HTML has another shape,
  // `value()` throws and the test fails.
  const auto match =
      Pattern(R"re(;color:(#\w+)">(.*?)</div><div[^>]*>(.*?)</div></div>\n\n\z)re").search(html);
  const auto group = [&](std::size_t i) { return std::string(group_text(html, match.value(), i)); };
  return group(1) + " " + group(2) + " / " + group(3);
}

TEST(Badge, ShowsHoursAndStage) {
  config::Config cfg = page_config();
  cfg.tshirt_hours["M"] = 8;
  // The first cases are about unusable input: "abc" gives way to the size M, set to 8 hours above,
  // and an infinite estimate to the default of 4. An estimate of 99 is held to 24, and negative
  // spent hours count as none. In the cases in progress, 25% of 10 hours leaves 7.5, a progress of
  // 150 is held to 100, and 40.5 is replaced by 50.
  const std::pair<const char*, const char*> cases[] = {
      {"estimateHours: abc, estimate: m", "#7e57c2 ⏱ ≈8h / estimated effort"},
      {"estimateHours: inf, spentHours: nan", "#7e57c2 ⏱ ≈4h / estimated effort"},
      {"estimateHours: '99', spentHours: -1, status: Done", "#00c853 ⏱ 24h / ✅ done"},
      {"estimateHours: 1, spentHours: 8, status: Done", "#00c853 ⏱ 8h / 1h / ✅ done · efficiency 12%"},
      {"spentHours: 1.0e-320, status: Done", "#00c853 ⏱ 0h / ≈4h / ✅ done · efficiency inf%"},
      {"estimateHours: 10, spentHours: 7.9, status: In Progress, progress: 25%",
       "#2962ff ⏱ 7.9h / 10h / 25% · ~7.5h left"},
      {"estimateHours: 10, spentHours: 8, status: In Progress, progress: 150",
       "#ff9800 ⏱ 8h / 10h / 100% · ~0h left"},
      {"estimateHours: 10, spentHours: 10.1, status: In Progress, progress: 40.5",
       "#ff1744 ⏱ 10.1h / 10h / 50% · ~5h left"},
      {"status: To Test", "#ff9800 ⏱ ≈4h / 🧪 manager test pending"},
      {"status: Revise", "#ff5722 ⏱ ≈4h / 🔁 revision requested — see Progress log"},
  };
  for (const auto& [fields, shown] : cases) EXPECT_EQ(badge(cfg, fields), shown) << fields;

  // Without scheduling the badge shows progress instead of an estimate, or the hours spent once
  // there are any.
  cfg.scheduling = "none";
  EXPECT_EQ(badge(cfg, ""), "#7e57c2 0% / not started");
  EXPECT_EQ(badge(cfg, "status: In Progress, progress: 40"), "#2962ff 40% / 40% in progress");
  EXPECT_EQ(badge(cfg, "status: Done, spentHours: 2"), "#00c853 ⏱ 2h spent / ✅ done");
}

TEST(TransformPage, LeavesOtherPagesAlone) {
  // The cases are no card, a card that is no mapping, an empty key, and a card waiting for its
  // test without a key.
  for (const char* meta : {"", "card: text", "card: {key: ''}", "card: {status: To Test}"}) {
    EXPECT_EQ(transform_page(page_config(), "## Summary\nx", mapping(meta)), "## Summary\nx");
  }
}

TEST(TransformPage, GivesACardInReviewTheFormByItsOwnStatuses) {
  config::Config cfg = page_config();
  cfg.status_table = {
      {"Open", "todo", 0, {}, {}}, {"<Out>", "done", 100, {}, {}}, {"Old", "done", 100, {}, {}}};
  // The type "letter" has no closing status of its own, so the label falls back to the first one
  // of the general table, "<Out>", which must appear escaped.
  cfg.type_tables["letter"] = {{"Draft", "todo", 0, {}, {}}, {"Proofing", "totest", 90, {}, {}}};
  EXPECT_THAT(
      transform_page(cfg, "# Title", mapping(R"(card: {key: K"1, type: letter, status: Proofing})")),
      AllOf(HasSubstr("manager test pending</div></div>\n\n<div data-shop-review data-key=\"K&quot;1\" "),
            HasSubstr(">✅ Accept → &lt;Out&gt;</button>"), EndsWith("</div></div>\n\n# Title")));
  // Without the type, "Proofing" is not a status of the general table, so the card is not in
  // review and gets no form.
  EXPECT_THAT(transform_page(cfg, "", mapping("card: {key: 7, status: Proofing}")),
              Not(HasSubstr("data-rv")));
  // Now no closing status is left at all, and the label uses the built-in "Done".
  cfg.status_table.resize(1);
  EXPECT_THAT(_review_block(cfg, "K"), HasSubstr("Accept → Done<"));
}

TEST(ReviewForm, NamesTheNextReviewWhileTheCardMayNotBeClosed) {
  config::Config cfg = page_config();
  cfg.status_table = {{"Open", "todo", 0, {}, {}},
                      {"Tasting", "totest", 70, {"tried"}, {}},
                      {"Chef's tasting", "totest", 90, {}, {}},
                      {"Bake again", "revise", 50, {}, {}},
                      {"Sold", "done", 100, {}, {}},
                      {"Given away", "done", 100, {}, {}}};
  cfg.statuses = cfg.status_table;
  // From "Tasting" the card can reach another review but cannot be closed; from "Chef's tasting"
  // it can be closed as "Sold".
  cfg.transitions = {{"Tasting", {"Chef's tasting", "Open"}}, {"Chef's tasting", {"Sold"}}};
  const auto form = [&](const char* status) { return _review_block(cfg, "K", Map{{"status", status}}); };
  // "Tried" is an alias of "Tasting", written here with a capital letter.
  EXPECT_THAT(form("Tried"), HasSubstr(">➡ Chef's tasting</button>"));
  EXPECT_THAT(form("Chef's tasting"),
              AllOf(HasSubstr(">✅ Accept → Sold</button>"), HasSubstr(">🔁 Revise</button>")));
  // The label names the closing status that the rule allows, not the first one in the table.
  cfg.transitions[1].second = {"Given away"};
  EXPECT_THAT(form("Chef's tasting"), HasSubstr(">✅ Accept → Given away</button>"));
  // With no rules every other status may follow, and closing comes before the next review.
  cfg.transitions.clear();
  EXPECT_THAT(form("Tasting"), HasSubstr(">✅ Accept → Sold</button>"));
}

TEST(Badge, RatesNoHoursThatNobodyEstimates) {
  config::Config cfg = page_config();
  cfg.unscheduled_types = {"spike"};
  // Neither an estimate nor an efficiency appears, and in progress the badge stays blue however
  // many hours are spent.
  EXPECT_EQ(badge(cfg, "type: spike, status: Done, spentHours: 3"), "#00c853 ⏱ 3h / ✅ done");
  EXPECT_EQ(badge(cfg, "type: spike, status: In Progress, progress: 40, spentHours: 9"),
            "#2962ff ⏱ 9h / 40% in progress");
}

TEST(TransformPage, FoldsTechnicalSectionsOnlyBesideARequest) {
  const Value meta = mapping("card: {key: K}");
  const std::string text = "## Execution & Progress\nRules\n**Progress log:**\n- one\n";
  // Without a request the log still becomes a table, but the section around it stays open.
  EXPECT_THAT(transform_page(page_config(), text, meta),
              AllOf(HasSubstr("\n| — | one |"), Not(HasSubstr("tarnvel-tech"))));
  const std::string request = request::render_request_block("ana", "2025-03-01", "Please");
  // The indentation shows the nesting: the fold of the rules and the table rows stand 4 spaces
  // deep inside the technical fold, the rules themselves 8.
  EXPECT_THAT(transform_page(page_config(), request + "\n" + text, meta),
              AllOf(HasSubstr("</div>\n\n<div data-shop-readmode "), HasSubstr("</script>\n\n" + request),
                    HasSubstr("\n    ??? note \"📋 Execution rules"), HasSubstr("\n        Rules\n"),
                    HasSubstr("\n    | — | one |")));
}

TEST(ExecutionRules, AreFoldedUpToTheLog) {
  const std::string fold = "\n??? note \"📋 Execution rules (for the implementer — click to expand)\"\n\n";
  // The line with a single blank comes out empty, while " c" keeps its own blank behind the 4
  // added ones. Text after the log marker does not stop it from ending the rules.
  EXPECT_EQ(_collapse_execution_rules("a\n## Execution & Progress \n\nb\n \n c\n\n**Progress log:** d"),
            "a\n## Execution & Progress \n\n" + fold + "    b\n\n     c\n\n**Progress log:** d");
  // Rules without any text still give a fold, with an empty body.
  EXPECT_EQ(_collapse_execution_rules("## Execution & Progress\n**Progress log:**"),
            "## Execution & Progress\n" + fold + "\n\n**Progress log:**");
  // Further words in the heading, or no log below it, leave the text as it is.
  for (const char* md :
       {"## Execution & Progress now\nb\n**Progress log:**", "## Execution & Progress\nb\n"}) {
    EXPECT_EQ(_collapse_execution_rules(md), md);
  }
}

TEST(ProgressLog, BecomesATableWithTheLastEntryFirst) {
  // The entries cover a date in italics, a date with a time and no blank after the dash, and no
  // date at all. The rows follow the reversed order of the lines, so the undated entry comes
  // first. The prose and the later section move below the table, and the second marker stays as
  // text.
  EXPECT_EQ(_progress_log_table("head\n**Progress log:** \n\n"
                                "- _2024-05-03 — Manager review: a|b_\n"
                                "  -2024-05-01 14:05 – plain_x \n\n"
                                " prose\n"
                                "- _ undated _\n\n"
                                "## Later\n**Progress log:**\n"),
            "head\n**Progress log** *(newest first)*\n\n| Date | Update |\n|---|---|\n"
            "| — | undated |\n"
            "| 2024-05-01 14:05 | plain_x |\n"
            "| 2024-05-03 | \U0001F9D1\u200D\U0001F4BC Manager review: a\\|b |\n"
            "\n prose\n## Later\n**Progress log:**\n");
  // A heading is not the marker, and a marker without entries gives no table.
  for (const char* md : {"## Progress log\n- _2024-05-03 — x_\n", "**Progress log:**\n\nnone yet\n"}) {
    EXPECT_EQ(_progress_log_table(md), md);
  }
}

TEST(ProgressLog, TakesAnEntryWithEndlessBlanks) {
  // The 60,000 blanks stand inside the entry's text and must come out unshortened.
  const std::string text = "a" + std::string(60'000, ' ') + "b";
  EXPECT_TRUE(_progress_log_table("**Progress log:**\n- _2025-03-01 " + text + "_").ends_with(text + " |\n"));
}

TEST(TechnicalSections, AreFoldedUnderTheirHeadings) {
  const std::string fold = "\n\n??? note tarnvel-tech \"🔧 Technical details — click to expand\"\n\n";
  // The blank after "## Summary" does not matter, and "### y" stays inside that section. The extra
  // empty lines shrink to one. The last two headings have no body and stay unfolded.
  EXPECT_EQ(
      _fold_technical_sections("# T\n## Summary \nx\n### y\n\n\n\n## Summary of it\nz\n## 📎 a\n\n## 🔧 b"),
      "# T\n## Summary " + fold + "    x\n    ### y\n\n## Summary of it\nz\n## 📎 a\n\n## 🔧 b");
  EXPECT_TRUE(_is_tech_heading("## 🗄 Database — STOP gate"));
  EXPECT_TRUE(_is_tech_heading("## ✅ Test cases"));
  EXPECT_FALSE(_is_tech_heading("## ✅ Done when"));

  // The request contains a "## Summary" of its own, which must stay as written, while the one
  // after the request is folded.
  const std::string request = request::render_request_block("ana", "2025-03-01", "Please\n## Summary\nmine");
  EXPECT_EQ(_fold_technical_sections(request + "\n## Summary\nx"),
            request + "\n## Summary" + fold + "    x\n\n");
}

}  // namespace
}  // namespace tarnvel::injections
