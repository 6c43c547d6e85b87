// What the guards add to a job on a large hub, beside `grep -rc` over the same card files, and whether many
// jobs wear a process out. The agent is the one of the tests; memory and descriptors are read from /proc.

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <iostream>
#include <thread>

#include "bench/hub_maker.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/web/api/questions.h"
#include "tarnvel/web/jobs.h"

namespace tarnvel::bench {
namespace {

// The 200 jobs make five rows of 40.
constexpr int RUNS = 15, JOBS = 200, JOBS_A_ROW = 40;
// One JSON object for each line. The text of the question must match the key of the answer in
// `run_job`.
constexpr const char* PLAN = R"({"say": "Looking."}
{"run": "true"}
{"ask": [{"question": "Which?"}]}
{"say": "Built."}
)";

void measure_guards(const fs::path& hub) {
  std::vector<double> grep, guards;
  // By turns, so that both meet the same disturbances.
  for (int i = 0; i < RUNS; ++i) {
    const double start = mono_now();
    run({"grep", "-rc", "status:", (hub / "cards").string()});
    const double middle = mono_now();
    // A new `Guards` each time, so making it is timed together with `enforce`.
    jobs::Guards(hub).enforce("bench");
    grep.push_back((middle - start) * 1000);
    guards.push_back((mono_now() - middle) * 1000);
  }
  std::ranges::sort(grep);
  std::ranges::sort(guards);
  std::printf("%-32s %8s %8s %8s\n", "", "best ms", "median", "to grep");
  std::printf("%-32s %8.1f %8.1f\n", "grep -rc", grep[0], grep[RUNS / 2]);
  std::printf("%-32s %8.1f %8.1f %8.1f\n\n", "both guards, before and after", guards[0], guards[RUNS / 2],
              guards[RUNS / 2] / grep[RUNS / 2]);
}

/// `RuntimeError` when it fails: doing nothing wears nothing.
void run_job(const fs::path& hub) {
  const std::string id = jobs::new_job_id();
  const std::string agent = (data_folder().parent_path() / "tests/fake_agent.py").string();
  // The record is stored before the job starts, and the loop below follows the job through it.
  const auto record = jobs::_agent_jobs.store(id, {{"hub", hub.string()}, {"status", "running"}});
  jobs::start_job(*record, [=] { jobs::_run_agent_job(id, hub, agent, "ana", "Go", {.questions = true}); });
  while (record->running()) {
    // The plan contains a question, so this loop has to answer while it waits for the end.
    if (const auto asked = questions::pending("agent", id)) {
      questions::answer("agent", id, asked->id, Map{{"Which?", "This"}}, "ana");
    }
    // Keeps the waiting from taking a whole core; the end of a job may be seen about a millisecond
    // late.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  if (record->text("status") != "done") throw RuntimeError(record->text("error"));
}

double resident_megabytes() {
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word && word != "VmRSS:";) {
  }
  double kilobytes = 0;
  // Follows the name in the row and is in kB. Without such a row the stream has failed and the
  // result is 0.
  status >> kilobytes;
  return kilobytes / 1024;
}

// The jobs run within this process, so its own memory, descriptors and threads are what can grow
// from row to row.
void measure_endurance(const fs::path& hub) {
  std::printf("%8s %8s %12s %8s %8s\n", "jobs", "MB", "descriptors", "threads", "ms each");
  for (int done = JOBS_A_ROW; done <= JOBS; done += JOBS_A_ROW) {
    const double start = mono_now();
    for (int i = 0; i < JOBS_A_ROW; ++i) run_job(hub);
    // Comes before the figures are read, and its time is shared out among the 40 jobs of the row.
    jobs::rebuild_wait();
    std::printf("%8d %8.1f %12zu %8zu %8.1f\n", done, resident_megabytes(),
                list_names("/proc/self/fd").size(), list_names("/proc/self/task").size(),
                (mono_now() - start) * 1000 / JOBS_A_ROW);
  }
  std::printf("\n");
}

}  // namespace
}  // namespace tarnvel::bench

int main(int argc, char** argv) {
  using namespace tarnvel;
  const fs::path folder = fs::temp_directory_path() / ("tarnvel-jobs-bench-" + jobs::new_job_id());
  int code = 0;
  try {
    set_env("TARNVEL_REGISTRY_DIR", (folder / "registry").string());
    // Only names the file; the plan itself is written below, before the first job.
    set_env("FAKE_PLAN", (folder / "plan").string());
    bench::make_hub(folder / "large", bench::parse_size({argv + 1, argv + argc}));
    bench::make_hub(folder / "small", {.cards = 100, .pages = 10});
    write_text(folder / "plan", bench::PLAN);
    // Runs on the small hub, while the guards are measured on the one whose size the command line
    // gives.
    bench::measure_endurance(folder / "small");
    bench::measure_guards(folder / "large");
  } catch (const ExitRequest& request) {
    std::cerr << request.text << "\n";
    code = request.code;
  } catch (const Error& error) {
    std::cerr << error.what() << "\n";
    code = 1;
  }
  // Reached after wrong options and errors too, so neither hub stays behind.
  remove_tree(folder);
  return code;
}
