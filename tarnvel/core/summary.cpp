#include "tarnvel/core/summary.h"

#include <algorithm>
#include <iostream>
#include <sstream>
#include <string_view>
#include <vector>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/trackers.h"

namespace tarnvel::summary {
namespace {

using cards::CardRecord;
using schedule::hfmt;
using Cards = std::vector<const CardRecord*>;

constexpr std::string_view INDENT = "   ";
constexpr std::size_t LONGEST_NAME = 80;  // characters
/// Marks a card that can be started: a text of the hub must not hold it.
constexpr std::string_view START = "🟢";

std::string without_start(std::string_view text) { return replace_all(text, START, ""); }

/// A name or title from the hub, so that no reader takes it for a mark or a heading of the summary.
std::string plain(std::string_view name) {
  std::string text = collapse(replace_all(without_start(name), "—", "–"));
  for (const auto& [heading, word] :
       {std::pair("STORIES", "Stories"), {"SCHEDULE", "Schedule"}, {"EFFICIENCY", "Efficiency"}}) {
    text = replace_all(text, heading, word);
  }
  return length(text) > LONGEST_NAME ? std::string(first(text, LONGEST_NAME)) + "…" : text;
}

/// A section's name as it stands in the round brackets of its heading, which end at the first of their kind.
std::string plain_id(std::string_view section) {
  return replace_all(replace_all(plain(section), "(", "["), ")", "]");
}

std::string long_date(const Date& date) { return format_time(std::chrono::sys_days(date), "%d %b %Y"); }

bool in_hours(const config::Config& cfg) { return cfg.scheduling == "time"; }

// ---- The whole hub

void print_schedule(std::ostream& out, const config::Config& cfg, const Cards& cards) {
  const schedule::Stats stats = schedule::stats_of(cards);
  const schedule::Forecast forecast = schedule::schedule_of(cfg, stats.est_left);
  out << "== SCHEDULE — " << (cfg.deadline ? "deadline " + long_date(*cfg.deadline) : "no deadline set")
      << '\n'
      << INDENT;
  if (in_hours(cfg)) {
    out << hfmt(stats.est_left) << "h of " << hfmt(stats.est_total) << "h left · "
        << fixed(forecast.days_needed, 1) << " workdays needed at " << hfmt(cfg.capacity_per_day)
        << " card-hours/day";
  } else {
    out << stats.done << " of " << stats.total << " steps closed · " << stats.total - stats.done << " open";
  }
  if (cfg.deadline) out << " · " << forecast.days_avail << " workdays left";
  out << '\n';
  if (in_hours(cfg)) {
    out << INDENT;
    if (forecast.delta) {
      out << (*forecast.delta < 0 ? "🔴 behind by " : "🟢 ahead by ")
          << short_number(round_even(std::abs(*forecast.delta))) << " days — ";
    }
    out << "forecast finish " << long_date(forecast.finish) << '\n';
  }
  out << '\n';
}

void print_efficiency(std::ostream& out, const Cards& cards) {
  double est = 0, spent = 0;
  int count = 0;
  for (const CardRecord* card : cards) {
    if (card->bucket != "done" || card->unscheduled || card->spent <= 0) continue;
    est += card->est;
    spent += card->spent;
    ++count;
  }
  if (count == 0) return;
  out << "== EFFICIENCY\n"
      << INDENT << "⚡ " << fixed(100 * est / spent, 0) << "% — " << hfmt(est) << "h estimated, "
      << hfmt(spent) << "h spent on " << count << " done card(s)\n\n";
}

// ---- A section

std::string next_step(const fs::path& section_dir) {
  try {
    return collapse(without_start(trackers::immediate_next_step(section_dir)));
  } catch (const Error&) {
    return "";  // the rest of the section is worth showing all the same
  }
}

void print_next_step(std::ostream& out, const config::Config& cfg, const std::string& section) {
  const std::string step = next_step(cfg.cards / section);
  if (!step.empty()) out << INDENT << "next: " << step << '\n';
}

/// The cards that somebody works on, or has to.
void print_bucket(std::ostream& out, const config::Config& cfg, std::string_view label,
                  std::string_view bucket, const std::vector<CardRecord>& cards) {
  std::vector<std::string> items;
  for (const CardRecord& card : cards) {
    if (card.node || card.bucket != bucket) continue;
    std::string item = plain(card.key);
    if (in_hours(cfg)) item += " [" + hfmt(card.est) + "h]";
    if (!card.assignee.empty()) item += " " + plain(card.assignee);
    items.push_back(std::move(item));
  }
  if (!items.empty()) out << INDENT << label << ": " << join(items, " · ") << '\n';
}

std::string heading(const config::Config& cfg, const std::string& section) {
  return "== " + plain(playbooks::_section_title(cfg, section)) + " (" + plain_id(section) + ") — ";
}

void print_state(std::ostream& out, const config::Config& cfg, const cards::SectionCards& section) {
  Cards cards;
  for (const CardRecord& card : section.cards) cards.push_back(&card);
  const schedule::Stats stats = schedule::stats_of(cards);
  out << heading(cfg, section.section) << stats.total << " card(s) · "
      << (in_hours(cfg) ? stats.wpct : stats.pct) << "% · " << schedule::bucket_counts(stats) << '\n';
  print_next_step(out, cfg, section.section);
  print_bucket(out, cfg, "in progress", "inprog", section.cards);
  print_bucket(out, cfg, "to revise", "revise", section.cards);
}

void print_nodes(std::ostream& out, const hierarchy::SectionHierarchy& tree) {
  const auto print = [&](std::string_view icon, std::string_view key, std::string_view title,
                         const hierarchy::PhaseRecord& phase) {
    out << INDENT << icon << ' ';
    if (!key.empty()) out << plain(key) << ' ';
    out << plain(title) << " — " << phase.label << '\n';
  };
  for (const auto& epic : tree.epics) print("🧩", epic.key, epic.title, epic.phase);
  for (const auto& story : tree.stories) {
    if (story.node || story.title != hierarchy::NO_STORY_TITLE) {
      print("📖", story.key.value_or(""), story.title, story.phase);
    }
  }
}

/// The cards that can be started, in the order in which to take them up.
void print_startable(std::ostream& out, const config::Config& cfg, const std::vector<CardRecord>& cards,
                     const schedule::KeyBuckets& key_bucket, const std::vector<std::string>& stale) {
  Cards found;
  for (const CardRecord& card : cards) {
    const bool waits = std::binary_search(stale.begin(), stale.end(), card.key);
    if (!waits && schedule::startable(card, key_bucket)) found.push_back(&card);
  }
  std::stable_sort(found.begin(), found.end(), [](const CardRecord* a, const CardRecord* b) {
    return a->priorityRank < b->priorityRank;
  });
  if (!found.empty()) out << INDENT << START << " = can be started now, in this order\n";
  for (const CardRecord* card : found) {
    out << INDENT << START << ' ' << plain(card->key) << ' ';
    // The first brackets are read as the estimate.
    if (in_hours(cfg)) {
      out << '[' << hfmt(card->est) << "h] " << plain(card->task) << '\n';
    } else {
      out << replace_all(replace_all(plain(card->task), "[", "("), "]", ")") << '\n';
    }
  }
}

void print_section(std::ostream& out, const config::Config& cfg, const cards::SectionCards& section,
                   const schedule::KeyBuckets& key_bucket) {
  const hierarchy::SectionHierarchy tree = hierarchy::build_section(cfg, section.section, section.cards);
  print_state(out, cfg, section);
  print_startable(out, cfg, section.cards, key_bucket, tree.scope_stale);
  if (!tree.scope_stale.empty()) {
    std::vector<std::string> keys;
    for (const std::string& key : tree.scope_stale) keys.push_back(plain(key));
    out << INDENT << "⚠ " << keys.size()
        << " card(s) wait for a re-plan after a scope change: " << join(keys, ", ") << '\n';
  }
  out << '\n';

  std::ostringstream nodes;
  print_nodes(nodes, tree);
  if (!nodes.str().empty()) out << "== STORIES\n" << nodes.str() << '\n';
}

void print_hub(std::ostream& out, const config::Config& cfg, const cards::Sections& sections) {
  Cards cards;
  for (const cards::SectionCards& section : sections) {
    for (const CardRecord& card : section.cards) cards.push_back(&card);
  }
  print_schedule(out, cfg, cards);
  if (in_hours(cfg)) print_efficiency(out, cards);

  std::vector<std::string> blocks(sections.size());
  parallel_for(sections.size(), [&](std::size_t i) {
    std::ostringstream block;
    print_state(block, cfg, sections[i]);
    print_nodes(block, hierarchy::build_section(cfg, sections[i].section, sections[i].cards));
    blocks[i] = std::move(block).str();
  });
  for (const std::string& block : blocks) out << block << '\n';
}

/// The section of that name; else the first that differs in letter case only, or in what headings leave out.
cards::Sections::const_iterator find_section(const cards::Sections& sections, const std::string& name) {
  const auto exact = std::ranges::find(sections, name, &cards::SectionCards::section);
  if (exact != sections.end()) return exact;
  return std::ranges::find_if(sections, [wanted = lower(plain_id(name))](const cards::SectionCards& section) {
    return lower(plain_id(section.section)) == wanted;
  });
}

}  // namespace

void print_summary(const config::Config& cfg, const cards::Sections& sections,
                   const schedule::KeyBuckets& key_bucket, const std::optional<std::string>& only,
                   std::ostream* out) {
  std::ostream& to = out ? *out : std::cout;
  if (!only) return print_hub(to, cfg, sections);
  const auto section = find_section(sections, *only);
  if (section != sections.end()) return print_section(to, cfg, *section, key_bucket);
  to << heading(cfg, *only) << "no cards yet\n";
  print_next_step(to, cfg, *only);
  to << '\n';
}

}  // namespace tarnvel::summary
