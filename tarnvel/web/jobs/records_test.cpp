/*
 * Tests the job records with their views, the sorting of attachments, the guards around agents and
 * the rebuilding of pages. The record tests fill the global job tables directly and start no
 * thread; a temporary folder as hub keeps the jobs of one test out of the lists of another. The
 * guard tests play agent and person by rewriting cards between the snapshot and `enforce`. The
 * rebuild test does use the background thread and waits for it before it looks at the result.
 */
#include <gmock/gmock.h>

#include "tarnvel/base/console.h"
#include "tarnvel/base/json.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/sources.h"
#include "tarnvel/engine.h"
#include "tarnvel/web/jobs.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::jobs {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

TEST(Records, a_live_line_gives_way_and_old_lines_go) {
  JobRecord record({});
  // Lines without tools, as a record may be created: the first `line` has to pad "tools" with ""
  // for this entry.
  record.set("lines", List{"One\n  line"});
  record.line("thinking", true);
  record.line("writing", true);
  // An agent may begin its own words like a live line.
  record.line("🤔 Two", false);
  record.line("▸ Bash make", false, "Bash");
  // Blank, so it neither adds an entry nor ends the life of a live line.
  record.line(" ", true);
  record.line("thinking", true);
  EXPECT_EQ(json_line(record.get("lines")), R"(["One\n  line", "🤔 Two", "▸ Bash make", "thinking"])");
  EXPECT_EQ(json_line(record.get("tools")), R"(["", "", "Bash", ""])");
  // The first of these replaces the live "thinking", so there are still 4 lines; 498 more would
  // make 502. The two oldest go, which leaves "▸ Bash make" in front.
  for (int i = 0; i < 499; ++i) record.line(std::string(500, 'x'));
  const List lines = record.get("lines").list();
  EXPECT_EQ(lines.size(), 500u);
  EXPECT_EQ(record.get("tools").list().at(0), "Bash");
  EXPECT_EQ(lines[0].text(), "▸ Bash make");
  EXPECT_EQ(lines[1].text().size(), 400u);
}

TEST(Records, a_poll_sees_the_jobs_of_its_own_hub_only) {
  const testing::Folder hub;
  const std::string id = new_job_id();
  const auto record =
      _agent_jobs.store(id, {{"hub", hub.path().string()}, {"status", "running"}, {"message", "m"}});
  // 13 lines, one more than a view shows: the first "0" is cut, and "Read" stays with the last
  // line.
  for (int i = 0; i < 13; ++i) record->line(std::to_string(i % 10), false, i == 12 ? "Read" : "");
  record->fail(ValueError("no"));
  EXPECT_EQ(
      json_line(*job_view(_agent_jobs, id, hub.path())),
      R"({"ok": true, "id": ")" + id + R"(", "status": "failed", "lines": ["1", "2", "3", "4", "5", "6", )" +
          R"("7", "8", "9", "0", "1", "2"], "tools": ["", "", "", "", "", "", "", "", "", "", "", "Read"], )" +
          R"("error": "ValueError: no", "tool": "Read"})");
  // The right id with the wrong hub, then with the wrong table: neither finds the job. The
  // knowledge table goes by hub and says "idle" instead.
  EXPECT_FALSE(job_view(_agent_jobs, id, hub / "other"));
  EXPECT_FALSE(job_view(_intake_jobs, id, hub.path()));
  EXPECT_EQ(job_view(_knowledge_jobs, "", hub.path())->get("status").text(), "idle");
}

TEST(Records, a_hub_lists_its_running_jobs_and_the_last_ended_ones) {
  const testing::Folder hub;
  const auto store = [&](JobTable& table, const char* status, Map fields) {
    fields.set("hub", hub.path().string());
    // The status goes through `set`, since that stamps the end of a job that is over; the loop
    // below checks the stamp.
    table.store(new_job_id(), fields)->set("status", status);
  };
  // Stored before the 25 ended ones, so it comes after them in the list and must not fall to their
  // limit.
  store(_intake_jobs, "running", {{"key", "S-0"}, {"mode", "live"}});
  for (int i = 1; i <= 25; ++i) store(_intake_jobs, "done", {{"key", "S-" + std::to_string(i)}});
  store(_breakdown_jobs, "running", {{"key", "S-1"}, {"kind", "ground"}});
  store(_breakdown_jobs, "running", {{"kind", "communicate"}, {"tag", "v1"}, {"output", "user-guide"}});
  _knowledge_jobs.store(hub.path().string(), {{"status", "running"}});

  std::vector<std::string> rows;
  for (const Value& row : hub_jobs(hub.path())) {
    rows.push_back(row.get("table").text() + ": " + row.get("subject").get("label").text());
    EXPECT_EQ(row.get("ended").is_null(), row.get("status").text() == "running");
  }
  // One knowledge job, 20 of the 25 ended intakes, the running intake and two from the breakdown
  // table.
  ASSERT_EQ(rows.size(), 24u);
  // Takes out S-24 to S-7, so that the first and the last of the ended intakes remain to be
  // compared.
  rows.erase(rows.begin() + 2, rows.begin() + 20);
  EXPECT_THAT(rows,
              ElementsAre("knowledge: Build Knowledge", "intake: Story S-25 · intake",
                          "intake: Story S-6 · intake", "intake: Story S-0 · intake",
                          "release: release v1 · user guide", "breakdown: Story S-1 · Technical breakdown"));
  EXPECT_THAT(hub_jobs(hub / "other"), ElementsAre());
}

TEST(Records, a_listed_job_is_named_by_its_card_and_by_the_words_of_who_asked_for_it) {
  const testing::Folder hub;
  const auto job = _agent_jobs.store(new_job_id(), {{"hub", hub.path().string()},
                                                    {"status", "running"},
                                                    {"lines", List{"Begun"}},
                                                    {"key", "K-1"},
                                                    {"words", "\n Use blue \nand red"}});
  const auto shown = [&] {
    Map row = hub_jobs(hub.path()).at(0).map();
    // These differ from run to run or are checked elsewhere.
    for (const char* key : {"id", "subject", "started", "ended"}) row.erase(key);
    return json_line(row);
  };
  EXPECT_EQ(shown(),
            R"({"table": "agent", "status": "running", "key": "K-1", "words": "\n Use blue \nand red", )"
            R"("name": "Use blue", "asks": false, "live": "Begun", "tool": ""})");
  job->line("▸ Bash make", false, "Bash");
  EXPECT_THAT(shown(), HasSubstr(R"("live": "▸ Bash make", "tool": "Bash")"));
  job->set("status", "done");
  // An ended job has neither "live" nor "tool" in its row, so "asks" comes last.
  EXPECT_THAT(shown(), ::testing::EndsWith(R"("asks": false})"));
}

// A hub whose one code repository, `app`, lies beside it and not below it.
class Material : public ::testing::Test {
 protected:
  Material() {
    folder.write("hub/tarnvel.yml",
                 "project: {id: p, name: P}\nworkspace: {code_repos: [{id: app, path: ../app}]}\n");
  }

  testing::Folder folder;
  const fs::path hub = folder / "hub";
};

TEST_F(Material, attachments_are_sorted_and_none_leads_out_of_its_root) {
  SKIP_WITHOUT_LINKS();
  const fs::path code = folder.write("app/src/a.c", ""), paper = folder.write("papers/b.md", "");
  fs::create_symlink(folder.write("secret", ""), folder / "app/link");
  const std::string dir = "dir:" + sources::register_dir_root(hub, folder / "papers", "", "").id;
  sources::register_source(hub, folder.write("hub/cards/_files/sources/c.md", ""));
  // A plain file of the hub, a way out by "..", one by a link, one by an absolute path, and a
  // repository that the hub doesn't have. None may turn into a source path; they come back as they
  // were written.
  const std::vector<std::string> others = {"cards/_files/k-1/d.png", "repo:app/../secret", "repo:app/link",
                                           "repo:app/" + (folder / "secret").string(), "repo:no/a.c"};
  List attachments = {"docs/x.md", "repo:app/src/a.c", dir + "/b.md", "cards/_files/sources/c.md"};
  attachments.insert(attachments.end(), others.begin(), others.end());

  const Scope scope = _scope_of(hub, Map{{"attachments", attachments}});
  EXPECT_THAT(scope.dropped, ElementsAre("docs/x.md"));
  EXPECT_THAT(scope.source_paths, ElementsAre(code.string(), paper.string()));
  EXPECT_THAT(scope.source_rels, ElementsAre("cards/_files/sources/c.md"));
  EXPECT_EQ(scope.uploaded_rels, others);
}

TEST_F(Material, a_source_is_listed_once_and_counts_from_the_hub) {
  const fs::path file = folder.write("papers/a, b.md", "");
  _add_knowledge_line(hub, relative_path(file, fs::current_path()), "markdown", "say \"hi\"");
  // The same file again, now by its absolute path. It must not make a second entry, and the first
  // note stays.
  _add_knowledge_line(hub, file.string(), "text", "");
  const auto entries = config::load_config(hub).knowledge;
  ASSERT_EQ(entries.size(), 1u);
  EXPECT_EQ(entries[0].path + "|" + entries[0].note, "../papers/a, b.md|say \"hi\"");
}

TEST(Guards, a_job_that_begins_beside_another_does_not_take_that_agents_words_for_the_managers) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "project: {id: p, name: P}\n");
  const auto put = [&](const std::string& key, const std::string& words) {
    hub.write_card("a/" + key + ".md", "key: " + key, "## 📝 Request\n\n" + words + "\n\n## Progress log\n");
  };
  put("K-1", "Blue.");
  // Optional, so that this job can end while the chat goes on.
  std::optional<Guards> job(hub.path());
  put("K-1", "Red.");
  put("K-2", "Round.");
  // Begins when K-1 already says "Red.", but another job guards the hub. The snapshots are merged,
  // so "Blue." stays the text to keep for K-1, while K-2, new since then, counts with "Round.".
  Guards chat(hub.path());
  EXPECT_THAT(job->enforce("job"), ElementsAre(HasSubstr("K-1.md")));
  job.reset();
  put("K-2", "Square.");
  // Only K-2 is reported: K-1 is back at "Blue.", which the chat also holds as its beginning.
  EXPECT_THAT(chat.enforce("chat"), ElementsAre(HasSubstr("K-2.md")));
  EXPECT_THAT(hub.read("cards/a/K-1.md"), HasSubstr("Blue."));
}

TEST(Guards, words_that_change_beside_an_agent_that_only_reads_are_a_persons) {
  const testing::Folder hub;
  hub.write("tarnvel.yml", "project: {id: p, name: P}\n");
  const auto put = [&](const std::string& words) {
    hub.write_card("a/K-1.md", "key: K-1", "## 📝 Request\n\n" + words + "\n\n## Progress log\n");
  };
  put("Blue.");
  // An agent that may not write: its guards take no snapshot of the requests and aren't entered
  // for later jobs to merge with.
  Guards check(hub.path(), false);
  put("Green.");
  // So this job starts from "Green." and not from "Blue.", and "Green." is what it restores after
  // "Red.".
  Guards job(hub.path());
  EXPECT_THAT(check.enforce("check"), IsEmpty());
  put("Red.");
  EXPECT_THAT(job.enforce("job"), ElementsAre(HasSubstr("K-1.md")));
  EXPECT_THAT(hub.read("cards/a/K-1.md"), HasSubstr("Green."));
}

TEST(Rebuild, the_last_request_is_always_built_and_a_failure_only_reported) {
  const testing::Folder hub;
  const Capture output;
  // The hub has no configuration yet, so the build throws. The wait must return all the same, with
  // the failure in the output.
  _rebuild_async(hub.path());
  rebuild_wait(hub.path());
  EXPECT_THAT(output.text(), HasSubstr("were not rebuilt"));

  hub.write("tarnvel.yml", "project: {id: p, name: P}\n");
  for (int i = 0; i < 30; ++i) {
    hub.write_card("a/" + std::to_string(i) + ".md", "key: K-" + std::to_string(i));
    _rebuild_async(hub.path());
  }
  EXPECT_TRUE(rebuild_wait({}, 60));
  // Nothing is left to write, so the last background build has seen all 30 cards, however the
  // requests were merged.
  EXPECT_EQ(engine::build(config::load_config(hub.path())).written, 0);
}

}  // namespace
}  // namespace tarnvel::jobs
