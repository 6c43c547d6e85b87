/*
 * Destroys the trashed hubs that are due, or with --dry-run tells which ones would go, and prints
 * one line for each hub destroyed or kept. The choice and the deletion lie in
 * retention::sweep_trash; the code here decides who may ask for it and turns the report into text
 * and an exit status.
 */
#include <algorithm>
#include <iostream>

#include "tarnvel/base/process.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/retention.h"

namespace tarnvel::cli {

namespace {

int sweep(const Call& call) {
  const bool force = call.has("--force"), dry_run = call.has("--dry-run");
  // Also without force the files go that git ignores: the hub's secrets.
  if ((force || !dry_run) && !env("CLAUDECODE").empty()) {
    // For an agent only --dry-run on its own gets through: --force is refused even together with
    // --dry-run.
    throw RuntimeError("hub sweep destroys what git cannot give back — only a person may run it");
  }
  const retention::TrashSweepReport report = retention::sweep_trash({.force = force, .dry_run = dry_run});
  if (!report.policy) {
    std::cout
        << "no retention policy: hubs stay in the trash for ever — `dovrask hub retention DAYS` sets one\n";
    return 0;
  }
  for (const retention::SweptHub& hub : report.swept) {
    std::cout << (dry_run ? "would destroy " : "✔ destroyed ") << hub.path
              << (hub.forced ? " — forced: git cannot give it back\n" : " — git can give it back\n");
  }
  for (const retention::SkippedHub& hub : report.skipped) {
    std::cout << "· kept " << hub.path << " — " << hub.reason << "\n";
  }
  if (report.swept.empty() && report.skipped.empty()) std::cout << "no hub in the trash is due\n";
  // A hub that was merely kept leaves the status at 0; only one whose sweep failed makes it 1.
  return std::ranges::any_of(report.skipped, &retention::SkippedHub::failed) ? 1 : 0;
}

constexpr Command COMMANDS[] = {
    {"hub sweep", "[--dry-run] [--force]", "destroy the trashed hubs whose time is up", sweep},
};

}  // namespace

Commands sweep_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
