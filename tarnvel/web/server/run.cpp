#include <iostream>

#include "tarnvel/base/about.h"
#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/ui/board_assembler.h"
#include "tarnvel/web/jobs.h"
#include "tarnvel/web/server.h"
#include "tarnvel/web/server/shared.h"
#include "tarnvel/web/state.h"

namespace tarnvel::server {
namespace {

constexpr int FIRST_PORT = 8780, LAST_PORT = 8799;
/// Seconds.
constexpr double PING_WAIT = 2, START_WAIT = 30, REQUESTS_WAIT = 3, REBUILD_WAIT = 10;

fs::path state_file() { return registry::registry_folder() / "board.json"; }

std::string url_of(int port, const std::string& guid) {
  return "http://127.0.0.1:" + std::to_string(port) + (guid.empty() ? "/" : "/hub/" + guid);
}

struct RunningBoard {
  int port = 0;
  std::int64_t pid = 0;
  std::string version;
};

/// This user's server. The file may be left from one that was killed, and its port taken since.
std::optional<RunningBoard> running_board() {
  try {
    const Value state = json_parse(read_bytes(state_file()));
    const int port = static_cast<int>(state.get("port").integer());
    const std::int64_t pid = state.get("pid").integer();
    if (!pid_alive(pid)) return std::nullopt;
    const HttpResponse answer =
        http_request("GET", url_of(port, "") + "api/ping", {}, "", {PING_WAIT, PING_WAIT});
    const Value ping = json_parse(answer.body);
    if (ping.get("pid") == state.get("pid")) return RunningBoard{port, pid, ping.get("version").text()};
  } catch (const Error&) {
    // no file, no answer, or not ours
  }
  return std::nullopt;
}

std::unique_ptr<HttpServer> listen_on_free_port() {
  for (int port = FIRST_PORT; port <= LAST_PORT; ++port) {
    try {
      return listen(port);
    } catch (const OsError&) {
      // taken
    }
  }
  throw OsError("no port from " + std::to_string(FIRST_PORT) + " to " + std::to_string(LAST_PORT) +
                " is free — name one with --port");
}

void show(const std::string& url, bool open) {
  std::cout << "✔ board on " + url << std::endl;
  if (open && !open_url(url)) std::cerr << "no browser could be started — open that address yourself\n";
}

/// The first reading of a large hub takes twice as long as later ones: it is done while the browser starts.
void warm_up(const fs::path& hub) {
  start_thread("warm-up", [hub] {
    try {
      state::board_json(config::load_config(hub));
    } catch (const Error&) {
      // the page will ask, and be told
    }
  });
}

void wait_for_interrupt() {
  try {
    Event().wait();
  } catch (const Interrupt&) {
    // the way to end it
  }
}

/// Requests and jobs may still be at work on threads that nobody joins.
[[noreturn]] void shut_down(HttpServer& server) {
  remove_tree(state_file());
  server.stop(REQUESTS_WAIT);
  jobs::stop_agents(/*for_good=*/true);
  end_sites();
  jobs::rebuild_wait({}, REBUILD_WAIT);
  leave(0);
}

}  // namespace

int run(std::optional<int> port, bool open, const std::optional<fs::path>& hub) {
  const std::string guid = hub ? registry::register_hub(*hub) : "";
  board_assembler::ensure_fresh();
  watch_interrupts();

  private_folder(registry::registry_folder());
  // Two servers would each allow an agent on the same hub.
  std::optional<FileLock> starting(std::in_place, registry::registry_folder() / "board.lock", START_WAIT);
  if (const std::optional<RunningBoard> running = running_board()) {
    show(url_of(running->port, guid), open);
    if (running->version != ENGINE_VERSION) {
      std::cerr << "it still runs as version " + running->version + " — for version " +
                       std::string(ENGINE_VERSION) + ", end process " + std::to_string(running->pid) +
                       " and start the board again\n";
    }
    return 0;
  }
  std::unique_ptr<HttpServer> server;
  try {
    server = port ? listen(*port) : listen_on_free_port();
  } catch (const OsError& error) {
    std::cerr << "the board cannot start: " + error.message() + "\n";
    return 1;
  }
  const Map state{{"port", server->port()}, {"pid", own_pid()}, {"started_at", utc_seconds(wall_now())}};
  write_private(state_file(), json_line(state) + "\n");
  starting.reset();

  if (hub) warm_up(*hub);
  show(url_of(server->port(), guid), open);
  wait_for_interrupt();
  shut_down(*server);
}

std::string board_url(const fs::path& hub) {
  const std::string guid = registry::guid_of(hub);
  const std::optional<RunningBoard> running = guid.empty() ? std::nullopt : running_board();
  return running ? url_of(running->port, guid) : "";
}

}  // namespace tarnvel::server
