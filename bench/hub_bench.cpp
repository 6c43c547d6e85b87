/*
 * Compares what the program does on a generated hub with the least work that could stand behind
 * it, such as plain reading of the same files. `roads` pairs each task with its least, `best_time`
 * runs both in the same way, and `measure` prints the two times and their ratio. The hub stays in
 * the temporary folder, so a later run of the same size uses it again.
 */
#include <algorithm>
#include <cstdio>
#include <functional>
#include <iostream>
#include <memory>
#include <string>
#include <vector>

#include "bench/hub_maker.h"
#include "tarnvel/base/clock.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"

namespace tarnvel::bench {
namespace {

/// One thing that the program does, beside the least that it could take.
struct Road {
  std::string name;
  std::function<void()> work;
  std::function<void()> least;
};

/// The best of several runs, in milliseconds: the others were disturbed.
double best_time(const std::function<void()>& work) {
  constexpr int RUNS = 15;
  // Larger than any real time, so the first run replaces it.
  double best = 1e9;
  for (int run = 0; run < RUNS; ++run) {
    const double start = mono_now();
    work();
    best = std::min(best, (mono_now() - start) * 1000);
  }
  return best;
}

std::vector<fs::path> files_below(const fs::path& folder) {
  std::vector<fs::path> files;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (entry.is_regular_file()) files.push_back(entry.path());
  }
  return files;
}

/// Plain reading of the same files, on all cores too.
std::function<void()> reading(const fs::path& path) {
  // The list of files is made once, when the function is built, so that walking the folders is not
  // part of the measured time.
  return [files = is_dir(path) ? files_below(path) : std::vector{path}] {
    parallel_for(files.size(), [&](std::size_t i) { read_bytes(files[i]); });
  };
}

/// `RuntimeError` when it fails: doing nothing is quick.
void run_program(const std::vector<std::string>& argv, const RunOptions& options = {}) {
  const RunResult result = run(argv, options);
  if (!result.ok()) throw RuntimeError(argv[0] + " failed: " + result.error + result.err);
}

std::vector<Road> roads(const fs::path& hub) {
  // Loaded once and shared by the copies of the lambda, so that collecting the cards is timed
  // without the loading, which has a row of its own.
  const auto cfg = std::make_shared<config::Config>(config::load_config(hub));
  const std::string program = (own_program().parent_path().parent_path() / "bin/tarnvel").string();
  RunOptions in_hub;
  in_hub.cwd = hub;
  // The lambdas outlive this call, so they capture copies; a reference to `program` or `in_hub`
  // would dangle.
  return {
      {"start of the program",
       [=] {
         run_program({program, "--version"});
       },
       [] { run_program({"true"}); }},
      {"load tarnvel.yml", [=] { config::load_config(hub); }, reading(hub / "tarnvel.yml")},
      {"collect the cards", [=] { cards::collect(*cfg); }, reading(hub / "cards")},
      {"briefing by the program",
       [=] {
         run_program({program, "resume"}, in_hub);
       },
       reading(hub)},
  };
}

void measure(const HubSize& size) {
  // Cards, pages and seed are all in the name, as in "tarnvel-bench-1000-100-1", so hubs of
  // different sizes never mix.
  const fs::path hub =
      fs::temp_directory_path() / ("tarnvel-bench-" + std::to_string(size.cards) + "-" +
                                   std::to_string(size.pages) + "-" + std::to_string(size.seed));
  if (!is_file(hub / "tarnvel.yml")) make_hub(hub, size);
  std::printf("%zu cards, %zu pages: %s\n\n%-28s %10s %10s %7s\n", size.cards, size.pages, hub.c_str(), "",
              "ms", "least", "ratio");
  for (const Road& road : roads(hub)) {
    // A ratio of 3.0 means 30 ms where the least takes 10 ms.
    const double time = best_time(road.work), least = best_time(road.least);
    std::printf("%-28s %10.2f %10.2f %7.1f\n", road.name.c_str(), time, least, time / least);
  }
}

}  // namespace
}  // namespace tarnvel::bench

int main(int argc, char** argv) {
  using namespace tarnvel;
  try {
    bench::measure(bench::parse_size({argv + 1, argv + argc}));
  } catch (const ExitRequest& request) {
    std::cerr << request.text << "\n";
    // Wrong options end here, with the code that the request carries.
    return request.code;
  } catch (const Error& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
