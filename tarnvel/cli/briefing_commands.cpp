/*
 * Prints three views of a hub: a briefing for whoever resumes work, the state of its cards, and a
 * health report. Each handler loads the configuration afresh, lets the core modules gather the
 * data and writes the result to standard output; an unknown section or unreadable configuration
 * leaves as an exception. The health report builds one list of faults first, then passes it to the
 * part about unshared work, which uses it to drop notes that were already told.
 */
#include <algorithm>
#include <iostream>
#include <iterator>

#include "tarnvel/base/process.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/doctor.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/knowledge.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/resume.h"
#include "tarnvel/core/sharing.h"
#include "tarnvel/core/summary.h"
#include "tarnvel/playbooks.h"

namespace tarnvel::cli {

namespace {

int print_briefing(const Call& call) {
  const config::Config cfg = config::load_config(call.hub());
  const std::string& section = call.word(0);
  std::cout << (section.empty() ? resume::format_hub_resume(resume::hub_context(cfg))
                                : resume::format_resume(resume::resume_context(cfg, section)))
            << "\n";
  return 0;
}

int print_state(const Call& call) {
  const config::Config cfg = config::load_config(call.hub());
  std::optional<std::string> only;
  // Resolved before the cards are collected, so an alias such as "SITE" becomes the folder "web"
  // and an unknown name ends the command with nothing printed.
  if (!call.word(0).empty()) only = playbooks::section_folder(cfg, call.word(0));
  const auto [sections, skipped] = cards::collect_with_skipped(cfg);
  // The buckets are built from all sections even when one is shown; the filter travels separately
  // in `only`.
  summary::print_summary(cfg, sections, schedule::key_buckets(sections), only);
  // Skipped cards go to standard error, which keeps the summary on standard output free of them.
  for (const cards::SkippedCard& card : skipped) {
    if (!only || card.section == *only) {
      std::cerr << "⚠ not counted: " << card.path << ": " << card.reason << "\n";
    }
  }
  return 0;
}

/// Everything in the hub that somebody should look into, a line each.
std::vector<std::string> find_faults(const config::Config& cfg) {
  std::vector<std::string> faults = cfg.warnings;
  // A file that cannot be read is a fault like others, and hides none of them.
  const auto look = [&](const auto& into) {
    try {
      into();
    } catch (const Error& error) {
      faults.emplace_back(error.what());
    }
  };
  // The skipped cards are appended before find_doubts runs, so they stay in the list if that call
  // throws.
  look([&] {
    const auto [sections, skipped] = cards::collect_with_skipped(cfg);
    for (const cards::SkippedCard& card : skipped) faults.push_back(card.path + " — " + card.reason);
    std::ranges::move(cards::find_doubts(cfg, sections), std::back_inserter(faults));
  });
  look([&] {
    for (const std::string& breach : knowledge::budget_report(cfg.root).breaches) {
      faults.push_back(breach + " is over the cap");
    }
  });
  look([&] {
    const playbooks::SkillsStatus skills = playbooks::skills_status(cfg.root, &cfg);
    if (!skills.ok) faults.push_back(playbooks::status_verdict(skills));
  });
  if (const std::string obstacle = merges::obstacle(cfg.root); !obstacle.empty()) faults.push_back(obstacle);
  // The branches exclude each other: without git the checkout is not asked about, as nothing could
  // answer.
  if (!which("git")) {
    faults.emplace_back("git is not on the PATH");
  } else if (identity::git_danger(cfg.root).empty()) {  // the settings' warnings have told of one
    if (const std::string refusal = checkout::refusal(cfg.root); !refusal.empty()) faults.push_back(refusal);
  }
  std::ranges::move(sharing::never_shared(cfg.root), std::back_inserter(faults));
  return faults;
}

/// What `faults` have told is not repeated.
void print_unshared(const fs::path& hub, const std::vector<std::string>& faults) {
  const auto unshared = sharing::unshared(hub);
  if (!unshared) {
    const std::string branch = sharing::branch_note(hub);
    if (!branch.empty()) std::cout << "⚠ " << branch << "\n";
    return;
  }
  // Decides the layout of the notes below. With 0 changes and 2 commits there is a headline, and
  // notes are indented under it; with 0 and 0 each note carries its own warning sign.
  const bool is_known = unshared->changes + unshared->commits > 0;
  if (is_known) {
    std::cout << "⚠ " << sharing::told(*unshared) << (unshared->commands.empty() ? "" : ". To share:")
              << "\n";
  }
  for (const std::string& command : unshared->commands) std::cout << "      " << command << "\n";
  for (const std::string& note : unshared->notes) {
    // Compares endings, so a note that puts words before a known fault still counts as told. An
    // empty fault would match every note and hide them all, hence the emptiness tests before
    // find_faults adds an obstacle or a refusal.
    const auto tells = [&](const std::string& fault) { return note.ends_with(fault); };
    if (std::ranges::none_of(faults, tells)) std::cout << (is_known ? "   " : "⚠ ") << note << "\n";
  }
}

int print_report(const Call& call) {
  const config::Config cfg = config::load_config(call.hub());
  const doctor::Diagnosis report = doctor::diagnose(cfg);
  std::cout << "== DOCTOR — " << cfg.project_name << " (" << cfg.project_id << ")\n   maturity"
            << (report.maturity.empty() ? ": below L0" : " " + report.maturity + " " + report.level_name)
            << "\n";
  for (const doctor::Check& check : report.checks) {
    std::cout << "   " << (check.ok ? "✔ " : "✘ ") << check.text << "\n";
  }
  const std::vector<std::string> faults = find_faults(cfg);
  for (const std::string& fault : faults) std::cout << "⚠ " << fault << "\n";
  print_unshared(cfg.root, faults);
  if (!report.next_step.empty()) std::cout << "   next: " << report.next_step << "\n";
  // Zero even when faults were listed: the exit code tells that the report was made, not that the
  // hub is healthy.
  return 0;
}

constexpr Command COMMANDS[] = {
    {"resume", "[SECTION]", "brief an agent that starts work on the hub or a section", print_briefing},
    {"summary", "[SECTION]", "show the state of the work", print_state},
    {"doctor", "", "tell how far the hub is set up, and what is wrong in it", print_report},
};

}  // namespace

Commands briefing_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
