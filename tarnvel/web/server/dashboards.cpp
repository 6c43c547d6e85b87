#include <map>
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/site.h"
#include "tarnvel/site_programs.h"
#include "tarnvel/web/server.h"
#include "tarnvel/web/server/shared.h"

namespace tarnvel::server {
namespace {

constexpr double PAUSE = 0.1;  // seconds

/// A clone that took the place of another has files of its own.
std::optional<fs::file_time_type> settings_time(const fs::path& hub) {
  return change_time(hub / "mkdocs.yml");
}

/// One hub's, which a thread listens to until it ends.
struct Site {
  explicit Site(const fs::path& hub)
      : settings(settings_time(hub)),
        mkdocs(hub, {.board_url = board_url(hub), .stamp = site::stamp(), .shell = true}) {}

  const std::optional<fs::file_time_type> settings;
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
  if (site && !site->ended.is_set() && site->settings == settings_time(hub)) return site;
  if (site) {
    site->mkdocs.end();
    site->ended.wait();  // it still has the port
  }
  return site = start_site(hub);
}

/// Pages are built when somebody asks for them, and the first one comes when all are there.
void wait_for_pages(const Site& site) {
  while (!site.mkdocs.served().wait(PAUSE)) {
    if (site.ended.is_set()) throw refusal(409, "the dashboard site did not start: " + site.last_words);
  }
  http_request("GET", site.mkdocs.url(), {}, "", {.idle = -1});
}

}  // namespace

std::string serve_site(const fs::path& hub) {
  try {
    const std::shared_ptr<Site> site = site_of(hub);
    wait_for_pages(*site);
    return site->mkdocs.url();
  } catch (const site_programs::NotAgreed&) {
    throw;
  } catch (const StatusError&) {
    throw;
  } catch (const Error& error) {
    throw refusal(409, error.message());
  }
}

void dashboards(Request& r) {
  try {
    if (const std::string& digest = r.req.get("agree").text(); !digest.empty()) site_programs::agree(digest);
    r._json(Map{{"ok", true}, {"url", serve_site(r.hub)}});
  } catch (const site_programs::NotAgreed& unseen) {
    r._json(Map{{"ok", true}, {"programs", unseen.files()}, {"agree", unseen.digest()}});
  }
}

void end_sites() {
  const std::lock_guard lock(sites.mutex);
  for (const auto& [hub, site] : sites.by_hub) {
    if (site) site->mkdocs.end();
  }
  sites.by_hub.clear();
}

}  // namespace tarnvel::server
