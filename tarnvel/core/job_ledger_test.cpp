/*
 * Checks the ledger by what it leaves on the disk. Each test has a folder of its own, where it
 * starts jobs or writes files by hand, and reads the outcome back through the queries or from the
 * files themselves. Several tests disturb a job halfway, by dropping its `JobLedger` or removing
 * its folder, to see that later hooks, jobs and queries cope.
 */
#include "tarnvel/core/job_ledger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tests/support/folder.h"

namespace tarnvel::job_ledger {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// `root` is built from `folder`, so their order of declaration matters. `open` returns a new
// ledger built in place, since its mutex keeps it from being moved.
class Ledger : public ::testing::Test {
 protected:
  JobLedger open(std::string_view job = R"({"id": "j1"})", std::string_view org = "acme") const {
    return JobLedger(root, org, json_parse(job), "claude", "fast");
  }
  std::string field(std::string_view key) const { return json_line(record(root, "j1").get(key)); }
  std::vector<std::string> column(std::string_view key, std::int64_t last = 20) const {
    std::vector<std::string> texts;
    for (const Value& row : rows(root, last)) texts.push_back(text_form(row.get(key)));
    return texts;
  }

  const testing::Folder folder;
  const fs::path root = folder / "ledger";
  const std::string month = format_time(wall_now(), "%Y-%m");
};

TEST_F(Ledger, a_repeated_id_wipes_out_no_record) {
  // The second `open` moves the first record to j1~1, and the third moves the second, still open,
  // to j1~2.
  open().finish("done");
  open().on_agent("stdin", "never ended");
  open().finish("failed");
  EXPECT_THAT(list_names(root / "acme" / month),
              ElementsAre("index.jsonl", "j1.json", "j1~1.json", "j1~2.json.partial"));
  EXPECT_EQ(record(root, "j1").get("status").text(), "failed");
  EXPECT_EQ(record(root, "j1~1").get("status").text(), "done");
  EXPECT_EQ(record(root, "j1~2").get("prompt").text(), "never ended");
}

TEST_F(Ledger, a_record_that_cannot_be_set_aside_stays) {
  open().finish("done");
  // A folder named j1~1.json is no file, so the name seems free and the rename fails.
  folder.write("ledger/acme/" + month + "/j1~1.json/in the way", "");
  EXPECT_THROW(open().finish("failed"), OsError);
  EXPECT_EQ(field("status"), R"("done")");
}

TEST_F(Ledger, tells_a_whole_job) {
  JobLedger job = open(R"({"id": "j1", "type": "chat", "hub_guid": "g", "requested_by": {"id": 7}})");
  job.on_agent("argv", List{"claude", 1});
  // The empty text does not count as the prompt, which leaves "prompt" for it and "remark" for
  // `stdin_after`.
  for (const char* input : {"", "prompt", "remark"}) job.on_agent("stdin", input);
  job.on_post("jobs/j1/status", Map{{"status", "running"}});
  job.on_post("jobs/j1/question", json_parse(R"({"qid": "q7", "questions": ["é?"], "preface": ""})"));
  job.on_post("jobs/j1/trail", json_parse(R"({"lines": ["a", "b"]})"),
              json_parse(R"({"answers": [5, {"qid": "q7", "answers": {"é?": "y"}, "author": "ada"}]})"));
  job.on_post("jobs/j1/question/q7/close", Map{{"closed", true}});
  job.on_post("other", "no mapping");
  job.keep_full("ok, in full");
  EXPECT_THAT(list_names(root / "acme" / month), ElementsAre("j1.json.partial"));
  EXPECT_THAT(column("status"), ElementsAre("running (not closed)"));
  EXPECT_THAT(column("requested_by"), ElementsAre(""));

  job.on_post("jobs/j1/status", Map{{"status", "done"}, {"summary", "ok"}});
  job.finish();
  EXPECT_THAT(list_names(root / "acme" / month), ElementsAre("index.jsonl", "j1.json"));
  Value rec = record(root, " j ");
  // The 145 bytes are the bodies as JSON: 21 for running, 50 for the question, with é as two
  // bytes, 21 for the trail, 16 for the close, 2 for the text that is no map, and 35 for done.
  EXPECT_EQ(read_bytes(root / "acme" / month / "index.jsonl"),
            R"({"at": ")" + rec.get("at").text() +
                R"(", "job": "j1", "hub": "g", "type": "chat", "status": "done", "requested_by": "7",)"
                R"( "bytes_sent": 145, "lines_sent": 2})"
                "\n");
  EXPECT_TRUE(parse_time(rec.get("ended_at").text()));
  rec["at"] = rec["ended_at"] = "";
  EXPECT_EQ(
      json_line(rec),
      R"({"at": "", "org": "acme", "hub": "g", "hub_name": "", "type": "chat", "job": "j1",)"
      R"( "requested_by": {"id": "7", "handle": ""}, "engine": "claude", "model": "fast",)"
      R"( "prompt": "prompt", "argv": [["claude", "1"]], "stdin_after": ["remark"], "answer_sent": "ok",)"
      R"( "bytes_sent": 145, "trail_sent": ["a", "b"], "questions": [{"qid": "q7", "questions": ["é?"],)"
      R"( "answers": {"é?": "y"}, "answered_by": "ada", "closed": true}], "status": "done", "reason": "",)"
      R"( "ended_at": "", "answer_full": "ok, in full"})");

  if (HOST_STYLE == Style::WINDOWS) return;
  for (const auto& entry : fs::recursive_directory_iterator(folder.path())) {
    EXPECT_EQ(entry.status().permissions() & ~fs::perms::owner_all, fs::perms::none) << entry;
  }
}

TEST_F(Ledger, a_refusal_outlasts_later_posts) {
  JobLedger job = open();
  job.refused("not allowed");
  // `refused` changes memory only, so the file still says "running" until the post.
  EXPECT_EQ(field("status"), R"("running")");
  job.on_post("/status", Map{{"status", "done"}});
  EXPECT_EQ(field("status") + field("reason"), R"("refused""not allowed")");
  job.finish("crashed", std::string(600, 'x'));
  EXPECT_EQ(field("status"), R"("crashed")");
  EXPECT_EQ(field("reason").size(), 502u);
  // The index got its line when the post ended the job, so "crashed" never reaches it.
  EXPECT_THAT(column("status"), ElementsAre("refused"));
}

TEST_F(Ledger, a_job_without_an_outcome_is_unfinished) {
  JobLedger job = open();
  job.finish("", "", false);
  EXPECT_EQ(field("ended_at"), R"("")");
  job.finish();
  EXPECT_EQ(field("status") + field("reason"),
            R"("unfinished""the job returned without posting an outcome")");
}

TEST_F(Ledger, names_from_the_cloud_stay_inside_it) {
  // Dots and slashes in ids and organisations must not lead out of `root`; the last job has
  // neither name and gets "job" and "runner".
  open(R"({"id": "../../../j"})", "../../x").finish();
  open(R"({"id": ".."})", "..").finish();
  open("{}", "").finish();
  EXPECT_THAT(list_names(folder.path()), ElementsAre("ledger"));
  EXPECT_EQ(rows(root).size(), 3u);
  EXPECT_EQ(record(root, ".._").get("org").text(), "../../x");
  EXPECT_TRUE(is_file(root / "runner" / month / "job.json"));
}

TEST_F(Ledger, odd_texts_hide_no_job) {
  JobLedger job = open(R"({"id": "j1", "requested_by": {"handle": "a\u2028b\u0085"}, "type": "\ud83d"})");
  job.on_agent("stdin", "\xFF");
  job.finish("done");
  EXPECT_THAT(column("requested_by"), ElementsAre("a\u2028b\xC2\x85"));
  EXPECT_EQ(field("prompt"), "\"\uFFFD\"");
}

TEST_F(Ledger, hooks_outlive_their_folder_and_come_from_any_thread) {
  JobLedger job = open();
  // Saves fail silently from here on, while `rec_` goes on collecting in memory. Two threads with
  // 50 posts each must give 100 lines, and the first save after the folder is back writes them
  // all.
  remove_tree(root);
  const auto post = [&] {
    for (int i = 0; i < 50; ++i) job.on_post("/trail", Map{{"lines", List{"x"}}});
  };
  std::thread other(post);
  post();
  other.join();
  make_folders(root / "acme" / month);
  job.finish();
  EXPECT_THAT(column("lines_sent"), ElementsAre("100"));

  EXPECT_THROW(JobLedger(folder.write("file", ""), "acme", Map{}), OsError);
}

TEST_F(Ledger, a_line_that_was_cut_off_takes_no_other_with_it) {
  open(R"({"id": "j1"})").finish("done");
  const fs::path index = root / "acme" / month / "index.jsonl";
  // A line cut off in the middle, without a newline; the next job must start a line of its own.
  write_text(index, read_bytes(index) + R"({"at": "20)");
  open(R"({"id": "j2"})").finish("done");
  EXPECT_THAT(column("job"), ::testing::UnorderedElementsAre("j1", "j2"));
}

TEST_F(Ledger, the_record_of_a_killed_process_can_be_closed) {
  fs::path record_of;
  {
    JobLedger killed = open();
    killed.on_agent("stdin", "prompt");
    record_of = killed.path();
  }
  // No final file exists yet, so this reads the open one. The next ledger reads the final one, and
  // its post adds to the record without a second index line.
  JobLedger(record_of).finish("stopped", "killed");
  JobLedger(record_of).on_post("/status", Map{{"status", "stopped"}, {"summary", "told later"}});
  EXPECT_EQ(field("status") + field("reason") + field("answer_sent") + field("prompt"),
            R"("stopped""killed""told later""prompt")");
  EXPECT_THAT(column("status"), ElementsAre("stopped"));
  EXPECT_THROW(JobLedger(root / "none.json"), OsError);
}

TEST_F(Ledger, queries_skip_what_they_cannot_use) {
  EXPECT_EQ(json_line(summary(root)),
            json_line(Map{{"jobs_month", 0}, {"mb", 0.0}, {"path", root.string()}}));
  // Only the lines with 1 and 3 are JSON objects; the last is cut off.
  folder.write("ledger/b/2025-01/index.jsonl", "{\"at\": \"1\"}\nno\n[]\n\xFF\n{\"at\": \"3\"}\r\n{\"at\"");
  folder.write("ledger/a/" + month + "/x1.json.partial", R"({"at": "2", "status": "refused"})");
  folder.write("ledger/a/" + month + "/x0.json.partial", "[]");
  // The name ends in .tmp, so it is no record, but its 300,000 bytes give the 0.29 MB.
  folder.write("ledger/a/" + month + "/x2.json.7.tmp", std::string(300'000, ' '));
  folder.write("ledger/b/" + month + "/x.json", "{}");
  EXPECT_THAT(column("at"), ElementsAre("3", "2", "1"));
  EXPECT_THAT(column("org", 2), ElementsAre("b", "a"));
  EXPECT_THAT(column("at", -1), IsEmpty());
  EXPECT_EQ(column("status").at(1), "refused (not closed)");
  EXPECT_EQ(record(root, "x").get("at").text(), "2");
  for (const char* job : {" ", "*", "x2", "index", "x.json"}) EXPECT_TRUE(record(root, job).is_null()) << job;
  EXPECT_EQ(summary(root).get("jobs_month").integer(), 3);
  EXPECT_EQ(summary(root).get("mb").real(), 0.29);
}

TEST_F(Ledger, the_cap_deletes_the_oldest_months_and_never_this_one) {
  for (const std::string& name :
       std::vector<std::string>{"runner/2024-12", "b/2025-01", "a/2025-01", "a/" + month}) {
    // Each file has 256 KiB, so the four make exactly 1 MB.
    folder.write("ledger/" + name + "/j.json", std::string(1 << 18, ' '));
  }
  // Values that are no positive number fall back to 500 MB; a cap of 1 equals the size, which is
  // still allowed.
  for (const Value& cap : List{Value(), "", "x", 0, -1, "nan", "inf", 1e300, 1}) {
    EXPECT_THAT(enforce_cap(root, cap), IsEmpty()) << literal(cap);
  }
  // Half a megabyte costs two of the four folders: runner first as the oldest, then a before b
  // within 2025-01.
  EXPECT_THAT(enforce_cap(root, "0.5"), ElementsAre("runner/2024-12", "a/2025-01"));
  EXPECT_THAT(enforce_cap(root, 0.001), ElementsAre("b/2025-01"));
  EXPECT_TRUE(is_file(root / "a" / month / "j.json"));
}

}  // namespace
}  // namespace tarnvel::job_ledger
