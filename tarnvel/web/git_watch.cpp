/*
 * Keeps one report for each hub and renews it in the background. `latest` starts a look on a
 * thread of its own when one is due and returns the stored report at once; `look` questions git
 * without holding the lock, then stores what it found under it. The flag `looking` keeps a second
 * look at the same hub from starting meanwhile.
 */
#include "tarnvel/web/git_watch.h"

#include <map>
#include <mutex>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/console.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/checkout.h"

namespace tarnvel::git_watch {
namespace {

constexpr double INTERVAL = 60, INTERVAL_AFTER_CHANGE = 2;  // seconds

/// Files that git replaces at a commit and at a push, with their dates.
using Traces = std::map<fs::path, std::optional<fs::file_time_type>>;

Traces traces_of(const fs::path& hub) {
  const fs::path git = checkout::common_git_folder(hub);
  Traces traces;
  if (git.empty()) return traces;
  // A missing file is kept without a date, so its first appearance counts as a change.
  for (const char* name : {"index", "refs/remotes/origin"}) traces[git / name] = write_time(git / name);
  return traces;
}

bool have_changed(const Traces& traces) {
  return std::ranges::any_of(traces,
                             [](const auto& trace) { return write_time(trace.first) != trace.second; });
}

struct Watched {
  std::shared_ptr<const Report> report = std::make_shared<Report>();
  Traces traces;
  std::optional<double> seen;  // when the last look ended
  bool looking = false;

  // With a last look that ended at second 100, nothing is due at 101; at 103 a changed trace makes
  // it due, and at 161 it is due anyway. A hub never looked at is due at once.
  bool is_due() const {
    if (looking || !seen) return !looking;
    const double age = mono_now() - *seen;
    return age > INTERVAL || (age > INTERVAL_AFTER_CHANGE && have_changed(traces));
  }
};

struct Hubs {
  std::mutex mutex;
  std::map<fs::path, Watched> watched;
};

/// Never destroyed: a look may outlast the program's end.
Hubs& hubs() {
  static Hubs& all = *new Hubs;
  return all;
}

void look(const fs::path& hub) {
  std::shared_ptr<Report> report;  // none when the look fails: what was known before still counts
  Traces traces;
  try {
    // Taken before git is questioned: a commit during the look then differs from these dates and
    // brings on another look.
    traces = traces_of(hub);
    Report found = {sharing::unshared(hub), merges::unchosen_files(hub), sharing::never_shared(hub)};
    if (std::string branch = sharing::branch_note(hub); !branch.empty())
      found.warnings.push_back(std::move(branch));
    report = std::make_shared<Report>(std::move(found));
  } catch (const std::exception& error) {
    swallowed("The state of " + path_text(hub) + " in git is not known", error);
  }
  const std::lock_guard lock(hubs().mutex);
  Watched& watched = hubs().watched[hub];
  if (report) watched.report = std::move(report);
  watched.traces = std::move(traces);
  // Set after a failed look too, so that a failure is not repeated at every call.
  watched.seen = mono_now();
  watched.looking = false;
}

}  // namespace

std::shared_ptr<const Report> latest(const fs::path& hub) {
  const std::lock_guard lock(hubs().mutex);
  Watched& watched = hubs().watched[hub];
  if (watched.is_due()) {
    // Set under the lock, before the thread exists, so that another caller does not start a second
    // look.
    watched.looking = true;
    try {
      start_thread("git watch", [hub] { look(hub); });
    } catch (const std::exception& error) {
      // Without this the hub would count as being looked at forever. `seen` stays as it was, so
      // the next call tries again.
      watched.looking = false;
      swallowed("The state of " + path_text(hub) + " in git is not known", error);
    }
  }
  return watched.report;
}

}  // namespace tarnvel::git_watch
