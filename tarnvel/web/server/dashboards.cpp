#include <map>
#include <mutex>

#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/config.h"
#include "tarnvel/site.h"
#include "tarnvel/web/server.h"
#include "tarnvel/web/server/request.h"

namespace tarnvel::server {
namespace {

/// Seconds.
constexpr double START_WAIT = 20, PAUSE = 0.1;

/// MkDocs, serving one hub.
struct Site {
  Site(fs::path served, const site::SiteCommand& command)
      : hub(std::move(served)), child(command.argv, command.options, true) {}

  const fs::path hub;
  Child child;
  Event ended;
  std::string last_words;  // to be read when it has ended
};

/// Those that we started, by port.
struct Sites {
  std::mutex mutex;
  std::map<int, std::shared_ptr<Site>> by_port;
} sites;

std::shared_ptr<Site> start_site(const fs::path& hub) {
  const site::SiteOptions options{.board_url = board_url(hub),
                                  .stamp = format_time(to_local(wall_now()), "%Y-%m-%d %H:%M"),
                                  .shell = true};
  const auto started = std::make_shared<Site>(hub, site::site_command(hub, "serve", options));
  start_thread("dashboard site", [started] {
    while (const std::optional<std::string> line = started->child.read_line()) {
      if (!trim(*line).empty()) started->last_words = trim(*line);
    }
    started->ended.set();
  });
  return started;
}

/// The hub's site on the port; null when somebody else's answers there.
std::shared_ptr<Site> site_on(int port, const fs::path& hub) {
  const std::lock_guard lock(sites.mutex);
  if (const auto ours = sites.by_port.find(port); ours != sites.by_port.end()) {
    if (ours->second->hub == hub && !ours->second->ended.is_set()) return ours->second;
    // Hubs often name the same port: the one that is asked for gets it.
    ours->second->child.end_tree();
    sites.by_port.erase(ours);
  }
  if (port_listens(port)) return nullptr;
  try {
    const std::shared_ptr<Site> started = start_site(hub);
    return sites.by_port[port] = started;
  } catch (const Error& error) {
    throw refusal(409, error.message());
  }
}

}  // namespace

std::string serve_site(const fs::path& hub) {
  const int port = config::load_config(hub).port;
  const std::shared_ptr<Site> site = site_on(port, hub);
  const double end = mono_now() + START_WAIT;
  while (site && !port_listens(port)) {
    if (site->ended.wait(PAUSE)) throw refusal(409, "the dashboard site did not start: " + site->last_words);
    if (mono_now() > end)
      throw refusal(409, "the dashboard site is still being built — try again in a moment");
  }
  return "http://127.0.0.1:" + std::to_string(port) + "/";
}

void end_sites() {
  const std::lock_guard lock(sites.mutex);
  for (const auto& [port, site] : sites.by_port) site->child.end_tree();
  sites.by_port.clear();
}

}  // namespace tarnvel::server
