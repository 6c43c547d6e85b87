/*
 * Starts the runner app with a private D-Bus session and a local server as its cloud, then
 * measures what it costs at rest. Both 20-second rows take processor time as the difference of two
 * readings and memory as the peak so far; a third row times the start of the program. The exit
 * code is 0 when every figure stays below its bound. The bus, the server and the pairings file
 * have to be there before the app starts, since it is handed them at its start.
 */
#include <cstdio>
#include <iostream>
#include <string>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/loopback.h"

// What the runner app costs while nothing happens, with its real tray, by what Linux tells in /proc.
namespace tarnvel::bench {
namespace {

constexpr double SPAN = 20;  // seconds for each row
constexpr double MOST_MEGABYTES = 20, MOST_PERCENT = 1, MOST_START_MS = 10;

std::string proc(std::int64_t pid, const std::string& name) {
  return read_text("/proc/" + std::to_string(pid) + "/" + name);
}

/// Of all its threads, the ended ones included.
double cpu_seconds(std::int64_t pid) {
  constexpr double TICKS_A_SECOND = 100;
  const std::string row = proc(pid, "stat");
  // The command's name stands in parentheses and may itself hold blanks or a ")", so counting
  // begins after the last one. The state, field 3 of the row, is then at 0, and user and system
  // time, fields 14 and 15, are at 11 and 12.
  const std::vector<std::string_view> fields = split_space(std::string_view(row).substr(row.rfind(')') + 1));
  return (parse_finite(fields.at(11)).value() + parse_finite(fields.at(12)).value()) / TICKS_A_SECOND;
}

double peak_megabytes(std::int64_t pid) {
  const std::string status = proc(pid, "status");
  // A row "VmHWM: 12288 kB" has its number as the second word, and 12288 / 1024 gives 12 MB.
  return parse_finite(split_space(std::string_view(status).substr(find_line(status, "VmHWM:"))).at(1))
             .value() /
         1024;
}

/// Does `turn` every 1.5 s, as a status page does. Whether the app kept within its bounds.
bool measure(const char* name, std::int64_t pid, const std::function<void()>& turn) {
  const double start = mono_now(), used = cpu_seconds(pid);
  for (; mono_now() - start < SPAN; Event().wait(1.5)) turn();
  // 0.1 s of processor time within 20 s makes 0.5 %.
  const double percent = (cpu_seconds(pid) - used) / (mono_now() - start) * 100,
               megabytes = peak_megabytes(pid);
  std::printf("%-24s %6.1f MB %6.2f %% of a core\n", name, megabytes, percent);
  return megabytes < MOST_MEGABYTES && percent < MOST_PERCENT;
}

bool starts_quickly(const std::string& program) {
  double best = 1e9;
  for (int i = 0; i < 50; ++i) {
    const double start = mono_now();
    // A program that fails at once would look fast, so a failure ends the bench.
    if (!run({program, "--version"}).ok()) throw RuntimeError("the program does not start");
    best = std::min(best, (mono_now() - start) * 1000);
  }
  std::printf("%-24s %6.1f ms\n", "dovrask --version", best);
  return best < MOST_START_MS;
}

bool bench_in(const fs::path& folder) {
  const std::string program = (own_program().parent_path().parent_path() / "bin/dovrask").string();
  Child bus({"dbus-daemon", "--session", "--print-address"});
  HttpServer cloud(0, [](HttpExchange& request) { request.reply(200, {}, R"({"job": null})"); });
  cloud.start();
  const std::string address = "http://127.0.0.1:" + std::to_string(cloud.port());
  write_text(folder / "pairings.json",
             json_line(List{Map{{"key", "a"}, {"cloud", address}, {"token", "t"}},
                            Map{{"key", "b"}, {"cloud", address}, {"token", "t"}}}));
  RunOptions options;
  options.env = {{"HOME", folder.string()},
                 {"TARNVEL_REGISTRY_DIR", folder.string()},
                 {"DBUS_SESSION_BUS_ADDRESS", bus.read_line().value_or("")}};
  const Child app({program, "runner", "app", "--no-window"}, options);
  // Gives the app time to start, so that this work is not counted as idling, and to write
  // app.json, which is read next.
  Event().wait(3);

  const std::string url =
      loopback::address(loopback::read_record(folder / "app.json").value().port) + "api/state";
  const bool idle = measure("idle, two accounts", app.pid(), [] {});
  const bool watched = measure("with its window open", app.pid(), [&] {
    http_request("GET", url, {{"X-Tarnvel-Window", "w"}});
  });
  if (json_parse(http_request("GET", url).body).get("app").get("tray") != "pystray")
    throw RuntimeError("the app has no tray");
  // The start is timed first in this chain, so its row is printed even when a bound was already
  // broken.
  return starts_quickly(program) && idle && watched;
}

}  // namespace
}  // namespace tarnvel::bench

int main() {
  using namespace tarnvel;
  const fs::path folder = fs::temp_directory_path() / ("tarnvel-bench-" + random_hex(8));
  bool within_bounds = false;
  try {
    make_folders(folder);
    within_bounds = bench::bench_in(folder);
  } catch (const std::exception& error) {
    std::cerr << error_text(error) << "\n";
  }
  // Reached after a failure too; the app, the server and the bus of `bench_in` are destroyed by
  // then.
  remove_tree(folder);
  return within_bounds ? 0 : 1;
}
