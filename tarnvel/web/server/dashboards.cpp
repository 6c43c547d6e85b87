#include <map>
#include <mutex>

#include "tarnvel/base/threads.h"
#include "tarnvel/site.h"
#include "tarnvel/web/jobs.h"
#include "tarnvel/web/server.h"
#include "tarnvel/web/server/shared.h"

namespace tarnvel::server {
namespace {

/// Seconds.
constexpr double START_WAIT = 20, PAUSE = 0.1;

/// One hub's, which a thread listens to until it ends.
struct Site {
  explicit Site(const fs::path& hub)
      : mkdocs(hub, {.board_url = board_url(hub), .stamp = site::stamp(), .shell = true}) {}

  site::ServedSite mkdocs;
  Event ended;
  std::string last_words;  // to be read when it has ended
};

/// Those that we started, by hub.
struct Sites {
  std::mutex mutex;
  std::map<fs::path, std::shared_ptr<Site>> by_hub;
} sites;

std::shared_ptr<Site> start_site(const fs::path& hub) {
  const auto started = std::make_shared<Site>(hub);
  start_thread("dashboard site", [started] {
    while (const std::optional<std::string> line = started->mkdocs.read_line()) started->last_words = *line;
    started->ended.set();
  });
  return started;
}

std::shared_ptr<Site> site_of(const fs::path& hub) {
  const std::lock_guard lock(sites.mutex);
  std::shared_ptr<Site>& site = sites.by_hub[hub];
  if (site && !site->ended.is_set()) {
    jobs::_rebuild_async(hub);
    return site;
  }
  try {
    return site = start_site(hub);
  } catch (const Error& error) {
    throw refusal(409, error.message());
  }
}

}  // namespace

std::string serve_site(const fs::path& hub) {
  const std::shared_ptr<Site> site = site_of(hub);
  const double end = mono_now() + START_WAIT;
  while (!site->mkdocs.served().wait(PAUSE)) {
    if (site->ended.is_set()) throw refusal(409, "the dashboard site did not start: " + site->last_words);
    if (mono_now() > end)
      throw refusal(409, "the dashboard site is still being built — try again in a moment");
  }
  return site->mkdocs.url();
}

void end_sites() {
  const std::lock_guard lock(sites.mutex);
  for (const auto& [hub, site] : sites.by_hub) {
    if (site) site->mkdocs.end();
  }
  sites.by_hub.clear();
}

}  // namespace tarnvel::server
