// The running board on a large hub, beside `grep -rc` over the same card files. Memory and descriptors are
// read from /proc.

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <functional>
#include <iostream>
#include <optional>

#include "bench/hub_maker.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

namespace tarnvel::bench {
namespace {

// An odd number of runs has a true median: of 15 sorted times it is the one at index 7.
constexpr int RUNS = 15, REQUESTS = 10'000;

/// `dovrask board`, from the moment that it listens.
class Board {
 public:
  // Port 0 lets the system choose a free port, so the address has to come from the first line that
  // the board prints. Waiting for that line is also what makes the constructor last until the
  // board listens.
  explicit Board(const fs::path& hub)
      : child_({(own_program().parent_path().parent_path() / "bin/tarnvel").string(), "--hub", hub.string(),
                "board", "--no-open", "--port", "0"}) {
    const std::string line = child_.read_line().value_or("");
    if (!line.starts_with("✔")) throw RuntimeError("the board did not start: " + child_.error_output());
    api_ = replace_all(line.substr(line.find("http://")), "/hub/", "/api/hub/") + "/";
  }

  /// A POST when there is a body. `RuntimeError` for another status: refusing is quick.
  std::string ask(const std::string& route, const std::string& body = "", int status = 200) const {
    HttpResponse response = http_request(body.empty() ? "GET" : "POST", api_ + route,
                                         {{"Content-Type", "application/json"}}, body);
    if (response.status != status) throw RuntimeError(route + ": " + response.body);
    // A plain return would copy a member, so the move is spelled out.
    return std::move(response.body);
  }
  /// "VmRSS:" now, "VmHWM:" at most.
  double megabytes(std::string_view figure) const {
    std::ifstream status(process() / "status");
    // Stops after the figure's name, so that the next word is its size in kB. For a name that is
    // not there the stream has failed by then, and the result stays 0.
    for (std::string word; status >> word && word != figure;) {
    }
    double kilobytes = 0;
    status >> kilobytes;
    return kilobytes / 1024;
  }
  std::size_t descriptors() const { return list_names(process() / "fd").size(); }

 private:
  fs::path process() const { return "/proc/" + std::to_string(child_.pid()); }

  Child child_;
  std::string api_;
};

/// In milliseconds, sorted; `tidy` follows each run and is not timed.
std::vector<double> times_of(
    const std::function<void()>& work, const std::function<void()>& tidy = [] {}) {
  std::vector<double> times;
  for (int run = 0; run < RUNS; ++run) {
    const double start = mono_now();
    work();
    times.push_back((mono_now() - start) * 1000);
    tidy();
  }
  std::ranges::sort(times);
  return times;
}

// Asks the board itself for a key, so that the routes built from it name a card that it shows.
std::string last_card(const Board& board) {
  return json_parse(board.ask("board"))
      .get("sections")
      .list()
      .back()
      .get("cards")
      .list()
      .back()
      .get("key")
      .text();
}

void measure_roads(const fs::path& hub) {
  const std::vector<double> grep = times_of([&] {
    run({"grep", "-rc", "status:", (hub / "cards").string()});
  });
  const auto show = [&](const char* name, const std::vector<double>& times) {
    // The last column divides median by median: 30 ms against 20 ms for grep shows 1.5.
    std::printf("%-32s %8.1f %8.1f %8.1f\n", name, times[0], times[RUNS / 2],
                times[RUNS / 2] / grep[RUNS / 2]);
  };
  std::printf("%-32s %8s %8s %8s\n", "", "best ms", "median", "to grep");
  show("grep -rc", grep);
  // The optional lets each run make a new board within the measured time and destroy it in `tidy`,
  // outside that time.
  std::optional<Board> started;
  show("start, until it listens", times_of([&] { started.emplace(hub); }, [&] { started.reset(); }));

  const Board board(hub);
  const std::string card = "card/" + last_card(board);
  show("the board", times_of([&] { board.ask("board"); }));
  // Read before the first change is sent. The peak never falls, so a later reading would include
  // the building of the pages.
  const double board_memory = board.megabytes("VmHWM:");
  show("a card's detail", times_of([&] { board.ask(card); }));
  // Each starts a rebuild, or finds one under way.
  show("a change, while pages are built",
       times_of([&] { board.ask(card, R"({"set": {"spentHours": 1}})"); }));
  show("a detail, while pages are built", times_of([&] { board.ask(card); }));
  std::printf("\nmost memory: %.0f MB for the board, %.0f MB with the pages\n\n", board_memory,
              board.megabytes("VmHWM:"));
}

void measure_endurance(const fs::path& hub) {
  const Board board(hub);
  const std::string card = "card/" + last_card(board);
  // Sent by turns, so each of the eight comes 250 times in a row of 2000. Two of them are meant to
  // be refused, with 404 and 400, and the change carries a new random body each time.
  const std::function<void()> requests[] = {
      [&] { board.ask("board"); },        [&] { board.ask(card); },
      [&] { board.ask("jobs"); },         [&] { board.ask("card/none", "", 404); },
      [&] { board.ask(card, "{", 400); }, [&] { board.ask(card, json_line(Map{{"body", random_hex(200)}})); },
      [&] { board.ask("workflow"); },     [&] { board.ask("browse"); },
  };
  std::printf("%8s %8s %12s %12s\n", "requests", "MB", "descriptors", "ms each");
  constexpr int STEP = REQUESTS / 5;
  // The figures are read while the same board keeps running, so memory or descriptors that rise
  // from row to row show what it does not give back.
  for (int sent = STEP; sent <= REQUESTS; sent += STEP) {
    const double start = mono_now();
    for (int i = 0; i < STEP; ++i) requests[i % std::size(requests)]();
    std::printf("%8d %8.1f %12zu %12.2f\n", sent, board.megabytes("VmRSS:"), board.descriptors(),
                (mono_now() - start) * 1000 / STEP);
  }
}

}  // namespace
}  // namespace tarnvel::bench

int main(int argc, char** argv) {
  using namespace tarnvel;
  const fs::path folder = fs::temp_directory_path() / ("tarnvel-board-bench-" + random_hex(8));
  int code = 0;
  try {
    // Set before the first board starts. The registry lies inside the folder, so the removal at
    // the end takes it along.
    set_env("TARNVEL_REGISTRY_DIR", (folder / "registry").string());
    bench::make_hub(folder / "large", bench::parse_size({argv + 1, argv + argc}));
    bench::measure_roads(folder / "large");
    // The 10,000 requests go to a hub of fixed size; the options of the command line apply to the
    // large one only.
    bench::make_hub(folder / "small", {.cards = 100, .pages = 10});
    bench::measure_endurance(folder / "small");
  } catch (const ExitRequest& request) {
    std::cerr << request.text << "\n";
    code = request.code;
  } catch (const Error& error) {
    std::cerr << error.what() << "\n";
    code = 1;
  }
  // Both measurements have returned or thrown by now, so their boards are already destroyed.
  remove_tree(folder);
  return code;
}
