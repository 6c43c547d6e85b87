/*
 * Tests the knowledge base through its public functions on a small hub in a temporary folder. They
 * cover the classes and size limits of files, the inputs that wait to be read, the review of
 * pages, and builds with and without an agent. The agent is a plain function that records what it
 * was asked and writes files as a real one would. Many tests go through several states in a row,
 * so their steps depend on the order in which they stand.
 */
#include "tarnvel/core/knowledge.h"

#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/sources.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::knowledge {
namespace {

using ::testing::ElementsAre;
using testing::Folder;
using ::testing::HasSubstr;

// The configuration names two repositories, app and lib, beside the hub. A test that needs files
// in them writes them itself.
class Knowledge : public ::testing::Test {
 protected:
  Knowledge() {
    folder.write("hub/tarnvel.yml",
                 "project: {id: shop, name: Shop, code: SH}\n"
                 "sections: [{name: web, title: The web}, {name: api}]\n"
                 "workspace: {code_repos: [{id: app, path: ../app}, {id: lib, path: ../lib}]}\n");
  }

  std::vector<std::string> waiting() {
    std::vector<std::string> rows;
    for (const PendingInput& input : pending_analysis(hub)) rows.push_back(input.why + " " + input.path);
    return rows;
  }
  std::string status() { return init_state(hub).get("status").text(); }

  // Must stand before hub, which is made from it: members are set up in the order of their
  // declaration.
  Folder folder;
  const fs::path hub = folder / "hub";
};

TEST(KnowledgeTexts, tokens_are_quarters_of_characters) {
  // "äöüß" is eight bytes but four characters, hence one token. Bytes that are not valid UTF-8
  // must be counted too, not fail.
  const std::pair<std::string, int> cases[] = {{"", 0}, {"a", 1}, {"äöüß", 1}, {"äöüßx", 2}, {"\xff\xff", 1}};
  for (const auto& [text, tokens] : cases) EXPECT_EQ(est_tokens(text), tokens);
}

TEST(KnowledgeTexts, changelog_entries_end_at_their_last_line) {
  const std::string text = "## Changelog\nintro\n- a\n  more\n\n- b\n\n\n## Next\n- c";
  const std::vector<std::string_view> lines = lines_lf(text);
  EXPECT_THAT(_changelog_entries(lines, 1), ElementsAre(std::pair(2, 4), std::pair(5, 6)));
  // A start beyond the last line finds nothing instead of reading past the end.
  EXPECT_TRUE(_changelog_entries(lines, 99).empty());
}

TEST_F(Knowledge, every_file_has_one_class) {
  for (const std::string name :
       {"cards/api/_progress.md", "cards/web/_progress.md", "cards/old/_progress.md",
        "cards/_files/_progress.md", "docs/_archive/2024/a.md", "docs/p10.md", "docs/p9.md", "docs/_draft.md",
        "docs/.obsidian/x.md", "docs/requirements-inbox.md", "docs/image.png"}) {
    folder.write("hub/" + name, "x");
  }
  SKIP_WITHOUT_LINKS();
  // Leads back into docs itself, so a walk that followed it would meet the same pages again and
  // again.
  fs::create_directory_symlink("..", hub / "docs/loop");
  // A page that is also a source must be listed once, as a page.
  sources::register_source(hub, hub / "docs/p9.md");
  // Only a.txt may show up: a PDF is not of a text kind, and the last file is one byte over the
  // limit.
  sources::ingest(hub,
                  {folder.write("papers/a.txt", "x").string(), folder.write("papers/b.pdf", "x").string(),
                   folder.write("papers/huge.md", std::string(2 * 1024 * 1024 + 1, 'x')).string()});

  std::vector<std::string> rows;
  for (const KnowledgeFile& file : list_files(hub)) rows.push_back(file.file_class + " " + file.path);
  // web stands before api because the configuration says so, and p9 before p10 because numbers in
  // names are compared as numbers.
  EXPECT_THAT(rows, ElementsAre("tracker cards/web/_progress.md", "tracker cards/api/_progress.md",
                                "tracker cards/old/_progress.md", "archive docs/_archive/2024/a.md",
                                "bible docs/p9.md", "bible docs/p10.md", "source docs/requirements-inbox.md",
                                "source cards/_files/sources/a.txt"));
}

TEST_F(Knowledge, a_broken_list_of_sources_hides_no_pages) {
  const Capture capture;
  folder.write("hub/docs/api.md", "x");
  // What a merge conflict leaves behind, which is not JSON.
  folder.write("hub/cards/_files/.sources.json", "<<<<<<< ours");
  ASSERT_EQ(list_files(hub).size(), 1u);
  // The fault must not pass in silence: the message has to name the file.
  EXPECT_THAT(capture.text(), HasSubstr(".sources.json"));
}

TEST_F(Knowledge, only_pages_and_trackers_have_a_cap) {
  folder.write("hub/cards/api/_progress.md", std::string(40'961, 'x'));
  folder.write("hub/docs/_archive/a.md", std::string(50'000, 'x'));
  folder.write("hub/docs/cap.md", std::string(40'960, 'x'));
  folder.write("hub/docs/fine.md", "a\nb\nc");
  folder.write("hub/docs/warn.md", std::string(32'767, 'x') + "\n");
  const BudgetReport report = budget_report(hub);
  EXPECT_FALSE(report.ok);
  EXPECT_THAT(report.breaches, ElementsAre("cards/api/_progress.md (40.0 KB)"));
  std::vector<std::string> verdicts;
  for (const BudgetRow& row : report.rows) verdicts.push_back(row.verdict);
  // In the order of the listing: the tracker is one byte over, the archived page has no cap
  // despite its 50000 bytes, cap.md is exactly at the limit, fine.md is small, and warn.md has
  // 32767 + 1 = 32768 bytes, where the warning starts.
  EXPECT_THAT(verdicts, ElementsAre("over", "ok", "warn", "ok", "warn"));
  EXPECT_EQ(report.rows[3].lines, 3);
  // One long line with its line break is one line, not two.
  EXPECT_EQ(report.rows[4].lines, 1);
  EXPECT_FALSE(report.rows[1].governed);
}

TEST_F(Knowledge, an_input_waits_until_its_present_content_was_seen) {
  folder.write("hub/docs/requirements-inbox.md", "wish");
  folder.write("hub/docs/page.md", "a page already");
  // Registered as a source, but it must not wait, as it is a page of the knowledge base already.
  sources::register_source(hub, hub / "docs/page.md");
  // Larger than the limit for listed sources, which must not keep an input from waiting.
  const fs::path large = folder.write("papers/b.pdf", std::string(3'000'000, 'x'));
  sources::ingest(hub, {folder.write("papers/a.png", "x").string(), large.string()}, "the plan");
  // The image does not wait, though it was taken in together with the PDF.
  EXPECT_THAT(waiting(), ElementsAre("new docs/requirements-inbox.md", "new cards/_files/sources/b.pdf"));
  EXPECT_THAT(pending_sources(hub), ElementsAre("docs/requirements-inbox.md", "cards/_files/sources/b.pdf"));

  // The second row, so the PDF. The id is fetched before the input is acknowledged, as afterwards
  // it is no longer in the list.
  const std::string id = pending_analysis(hub)[1].id;
  EXPECT_EQ(id.size(), 12u);
  const Value seen = ack_pending(hub, id, "ana", "later");
  EXPECT_EQ(seen.get("ok"), true);
  EXPECT_EQ(seen.get("entry").get("state"), "seen");
  // The same id a second time is answered with an error and not with another entry.
  EXPECT_EQ(json_line(ack_pending(hub, id, "ana", "")),
            "{\"ok\": false, \"error\": \"nothing waits under '" + id + "'\"}");
  EXPECT_THAT(waiting(), ElementsAre("new docs/requirements-inbox.md"));

  ignore_pending(hub);
  EXPECT_TRUE(waiting().empty());
  std::string changed(3'000'000, 'x');
  // Same size, and only the last of three million bytes differs, so neither the size nor the
  // beginning of the file would show the change.
  changed.back() = 'y';
  folder.write("hub/cards/_files/sources/b.pdf", changed);
  EXPECT_THAT(waiting(), ElementsAre("changed cards/_files/sources/b.pdf"));
}

TEST_F(Knowledge, the_state_of_the_knowledge_base) {
  EXPECT_EQ(status(), "none");
  folder.write("hub/docs/execution-plan.md", "plan");
  EXPECT_EQ(status(), "ready");
  // A full build that was asked for makes the state "pending" even if no input waits.
  mark_full_reindex(hub);
  EXPECT_EQ(status(), "pending");

  // docs/x.md has an entry but no file, so it must count as unknown below.
  folder.write("hub/docs/_kb_state.json",
               R"({"pages": {"docs/execution-plan.md": {"status": "new"}, "docs/x.md": {}}})");
  const std::string page = "docs/execution-plan.md";
  // Blanks around the action are ignored.
  EXPECT_EQ(review_action(hub, page, " rework ", "ana").get("page").get("status"), "rework");
  EXPECT_EQ(init_state(hub).get("pages").list()[0].get("by"), "ana");
  EXPECT_EQ(review_action(hub, page, "drop", "").get("error"), "unknown action 'drop' — accept or rework");
  EXPECT_EQ(review_action(hub, "docs/x.md", "accept", "").get("error"), "unknown page: docs/x.md");
}

TEST_F(Knowledge, a_state_that_cannot_be_read_is_not_written_anew) {
  folder.write("hub/docs/requirements-inbox.md", "wish");
  folder.write("hub/docs/execution-plan.md", "plan");
  // Fetched while the state can still be read, for the call to ack_pending further down.
  const std::string id = pending_analysis(hub)[0].id,
                    merged =
                        "{\n<<<<<<< HEAD\n\"pages\": {}\n=======\n\"pages\": {\"docs/api.md\": {}}\n"
                        ">>>>>>> 1c2d3e4\n}\n";
  folder.write("hub/docs/_kb_state.json", merged);
  // Reading alone gets by with a broken state file; only the changes below must refuse.
  EXPECT_EQ(status(), "pending");
  // The build has to fail before it calls the agent, since the result could not be stored.
  const auto asked_agent = [](const harness::AgentAsk&) -> harness::AgentReply {
    ADD_FAILURE() << "its work would be lost";
    return {};
  };
  for (const std::function<void()>& change : std::initializer_list<std::function<void()>>{
           [&] { mark_full_reindex(hub); }, [&] { ignore_pending(hub); },
           [&] { ack_pending(hub, id, "ana", ""); },
           [&] { review_action(hub, "docs/execution-plan.md", "accept", "ana"); },
           [&] { build_knowledge(hub, {.call = asked_agent}); }}) {
    EXPECT_THROW(change(), StatusError);
  }
  // The file with both sides of the conflict is kept to the letter, so a person can still merge
  // it.
  EXPECT_EQ(folder.read("hub/docs/_kb_state.json"), merged);
}

TEST_F(Knowledge, a_build_without_an_agent_writes_what_the_hub_knows) {
  // The heading is not on the first line, and its braces must not be taken for a place to fill in.
  folder.write("hub/docs/api/auth.md", "text\n# Who may {enter}\n");
  sources::ingest(hub, {folder.write("papers/a.txt", "x").string()}, "the plan");
  EXPECT_EQ(json_line(build_knowledge(hub)), R"({"mode": "create", "analyzed": 0})");
  const std::string summary = folder.read("hub/docs/summary.md");
  EXPECT_TRUE(summary.starts_with("<!-- tarnvel:generated project=shop kb-summary v1 -->\n# Shop\n"));
  for (const std::string line :
       {"- [Who may {enter}](api/auth.md)\n", "- `cards/_files/sources/a.txt` — the plan\n",
        "- app: `../app`\n", "- web: The web\n"}) {
    EXPECT_THAT(summary, HasSubstr(line));
  }
  // A build without an agent settles no input.
  EXPECT_EQ(waiting().size(), 1u) << "nobody has read it";

  folder.write("hub/docs/execution-plan.md", "plan");
  // Has no marker of the engine, so none of the four builds that follow may replace it.
  folder.write("hub/docs/summary.md", "my own words");
  EXPECT_EQ(build_knowledge(hub).get("mode"), "incremental");
  EXPECT_EQ(build_knowledge(hub, {.mode = "full"}).get("mode"), "full");
  mark_full_reindex(hub);
  EXPECT_EQ(build_knowledge(hub).get("mode"), "full");
  // An empty list of sources is still a list, and it wins over the full build asked for just
  // above.
  EXPECT_EQ(build_knowledge(hub, {.source_rels = std::vector<std::string>()}).get("mode"), "ingest");
  EXPECT_EQ(folder.read("hub/docs/summary.md"), "my own words");

  fs::remove(hub / "docs/summary.md");
  SKIP_WITHOUT_LINKS();
  // The link's target does not exist. Writing through it would create a file named profile outside
  // the hub, so the build must leave the link alone.
  fs::create_symlink("../../profile", hub / "docs/summary.md");
  build_knowledge(hub);
  EXPECT_EQ(folder.read("profile"), "");
}

TEST_F(Knowledge, an_agent_reads_what_waits_and_its_pages_come_up_for_review) {
  const fs::path brief = folder.write("material/brief.md", "first");
  sources::register_dir_root(hub, folder / "material", "docs", "from the client");
  // Never changed by the agent, so it must not show up among the pages to review.
  folder.write("hub/docs/mine.md", "by hand");
  folder.write("app/CLAUDE.md", "rules");

  // build and its agent hold these by reference, so each later step can give the agent other work
  // or another reply.
  harness::AgentAsk asked;
  std::function<void()> work = [] {};
  harness::AgentReply reply = {.error = "not signed in"};
  const auto build = [&](BuildArgs args = {}) {
    // Cleared before each build, so that an empty prompt afterwards proves the agent was not
    // called.
    asked = {};
    args.call = [&](const harness::AgentAsk& ask) {
      asked = ask;
      work();
      return reply;
    };
    try {
      return json_line(build_knowledge(hub, args));
    } catch (const RuntimeError& error) {
      return error.message();
    }
  };
  const auto pages = [&] {
    std::vector<std::string> rows;
    const Value state = init_state(hub);
    for (const Value& page : state.get("pages").list()) {
      rows.push_back(page.get("status").text() + " " + page.get("path").text());
    }
    return rows;
  };

  EXPECT_EQ(build(), "not signed in");
  reply = {.ok = true};
  EXPECT_EQ(build(), "the agent wrote no docs/execution-plan.md");
  // After two failed runs the input still waits as "new": neither of them may settle it.
  EXPECT_THAT(waiting(), ElementsAre("new ../material/brief.md"));

  work = [&] {
    folder.write("hub/docs/execution-plan.md", "plan");
    folder.write("hub/docs/api.md", "api");
    // The build settles the brief with the fingerprint from before the run, so this new content
    // has to wait as "changed".
    folder.write("material/brief.md", "changed while the agent worked");
  };
  EXPECT_EQ(build({.ingest_note = "mind {the} prices"}), R"({"mode": "create", "analyzed": 1})");
  EXPECT_TRUE(asked.write);
  // The brief lies outside the hub, so its folder has to be opened to the agent.
  EXPECT_THAT(asked.dirs, ElementsAre(resolve(folder / "material")));
  for (const std::string& part : {path_text(resolve(brief)), path_text(resolve(folder / "app/CLAUDE.md")),
                                  std::string("\nmind {the} prices\n")}) {
    EXPECT_THAT(asked.prompt, HasSubstr(part));
  }
  EXPECT_THAT(pages(), ElementsAre("new docs/api.md", "new docs/execution-plan.md"));
  EXPECT_THAT(waiting(), ElementsAre("changed ../material/brief.md"));

  review_action(hub, "docs/execution-plan.md", "accept", "ana");
  // Reads the changed brief. The agent writes the same texts as before, so no page becomes "new"
  // and the acceptance above holds.
  EXPECT_EQ(build(), R"({"mode": "incremental", "analyzed": 1})");
  // Now nothing waits and no page was sent back, so the build ends before the agent is asked.
  EXPECT_EQ(build(), R"({"mode": "incremental", "analyzed": 0})");
  EXPECT_EQ(asked.prompt, "") << "nothing to do";

  // No input waits here; the page sent back is reason enough to call the agent.
  review_action(hub, "docs/api.md", "rework", "ana");
  work = [&] { folder.write("hub/docs/api.md", "better"); };
  build();
  EXPECT_THAT(asked.prompt, HasSubstr("write them anew:\n- " + path_text(resolve(hub / "docs/api.md"))));
  // Only the rewritten page comes up again, while the accepted plan keeps its status.
  EXPECT_THAT(pages(), ElementsAre("new docs/api.md", "accepted docs/execution-plan.md"));

  mark_full_reindex(hub);
  // A full build takes the brief once more although it was settled, hence 1.
  EXPECT_EQ(build(), R"({"mode": "full", "analyzed": 1})");
  // The successful full build has also cleared the request for it.
  EXPECT_EQ(status(), "ready");
}

TEST_F(Knowledge, house_rules_are_named) {
  // Without rule files not even the heading is written.
  EXPECT_EQ(house_rules_block(hub), "");
  folder.write("app/CLAUDE.md", "rules");
  // Carries the engine's marker, so it is no house rule and appears nowhere below.
  folder.write("app/AGENTS.md", "<!-- tarnvel:generated -->");
  folder.write("app/.github/copilot-instructions.md", "rules");
  folder.write("lib/CONTRIBUTING.md", "rules");
  folder.write("lib/AGENTS.md", "rules");
  // This build has no agent, but the exclusion is stored all the same.
  build_knowledge(hub, {.conventions_exclude = std::vector<std::string>{"lib/AGENTS.md"}});
  // The files of app stand in the fixed order of rule names, not in the order they were written.
  EXPECT_EQ(
      house_rules_block(hub),
      "\n## House rules of the code repositories\n\nRead them before you change code there; where they are "
      "stricter than these steps, they win:\n"
      "- app: `../app/CLAUDE.md` · `../app/.github/copilot-instructions.md`\n"
      "- lib: `../lib/CONTRIBUTING.md`\n");
  // Two rules of app come first, so the excluded one of lib is third. It stays in the list as
  // unused, though the block above leaves it out.
  EXPECT_EQ(json_line(init_state(hub).get("conventions").list()[2]),
            R"({"id": "lib/AGENTS.md", "path": "../lib/AGENTS.md", "used": false})");
}

}  // namespace
}  // namespace tarnvel::knowledge
