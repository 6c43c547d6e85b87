/*
 * Builds the text summary of a hub: the schedule, the efficiency of finished cards, and the state
 * of each section. `state_of` gathers what is known of a section into a `Section` of ready-made
 * texts, and the print functions only lay these out, so other callers can use the same states
 * without printing. `print_summary` chooses between the overall view and one section in detail;
 * only the detailed view lists the cards that can be started and those that wait for a re-plan.
 * Whether figures are in hours or in steps depends on the scheduling setting throughout.
 */
#include "tarnvel/core/summary.h"

#include <algorithm>
#include <iostream>
#include <string_view>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/trackers.h"

namespace tarnvel::summary {
namespace {

using cards::CardRecord;
using schedule::hfmt;
using Cards = std::vector<const CardRecord*>;

constexpr std::string_view INDENT = "   ";
constexpr std::size_t LONGEST_NAME = 80;  // characters
constexpr std::string_view START = "🟢";

/// A name or a title as a part of one line.
std::string short_name(std::string_view name) { return shortened(collapse(name), LONGEST_NAME); }

std::string long_date(const Date& date) { return format_time(std::chrono::sys_days(date), "%d %b %Y"); }

// Any other setting counts steps, and hours then vanish from the output.
bool in_hours(const config::Config& cfg) { return cfg.scheduling == "time"; }

// The pointers lead into `sections`, which must outlive the result and stay unchanged while it is
// used.
Cards all_cards(const cards::Sections& sections) {
  Cards cards;
  for (const cards::SectionCards& section : sections) {
    for (const CardRecord& card : section.cards) cards.push_back(&card);
  }
  return cards;
}

void print_efficiency(std::ostream& out, const Cards& cards) {
  double est = 0, spent = 0;
  int count = 0;
  for (const CardRecord* card : cards) {
    // Cards without spent time are left out of both sums, as their estimates would raise the
    // percentage for nothing. It also keeps the divisor above zero once a card has been counted.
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

/// Whether somebody has taken the card although it has not begun: in a hub without a status for work in
/// progress the assignee alone tells.
bool is_taken(const config::Config& cfg, const CardRecord& card) {
  const auto is_active = [](const config::StatusEntry& status) { return status.stage == "inprog"; };
  // As soon as the card's type has a status for work in progress, an assignee on a card still to
  // do means nothing here.
  return card.bucket == "todo" && !card.assignee.empty() &&
         std::ranges::none_of(cfg.status_table_for(card.type), is_active);
}

std::string with_assignee(const config::Config& cfg, const CardRecord& card) {
  std::string text = short_name(card.key);
  if (in_hours(cfg)) text += " [" + hfmt(card.est) + "h]";
  if (!card.assignee.empty()) text += " " + short_name(card.assignee);
  return text;
}

// Sorts the cards of a section into the lists of `state`. On entry `state.stale` holds the stale
// keys of the section's hierarchy; on return it holds only those of cards that are listed here and
// not done.
void add_cards(const config::Config& cfg, const std::vector<CardRecord>& cards,
               const schedule::KeyBuckets& key_bucket, Section& state) {
  Cards startable;
  std::vector<std::string> waiting;
  for (const CardRecord& card : cards) {
    if (card.node) continue;
    const bool taken = is_taken(cfg, card);
    // The lists may overlap: a card in progress that waits for a re-plan is in `held` and in
    // `stale`.
    if (taken || card.bucket == "inprog") state.held.push_back(with_assignee(cfg, card));
    if (card.bucket == "revise") state.to_revise.push_back(with_assignee(cfg, card));
    // A binary search, so `state.stale` must come in ascending order; otherwise keys would be
    // missed without any error.
    const bool waits = card.bucket != "done" && std::ranges::binary_search(state.stale, card.key);
    if (waits) waiting.push_back(card.key);
    // A card that somebody has taken or that waits for a re-plan is not offered, even if its
    // dependencies would let it start.
    if (!taken && !waits && schedule::startable(card, key_bucket)) startable.push_back(&card);
  }
  std::ranges::sort(waiting);
  // Only now may the old list be replaced, since the loop above searches it for every card.
  state.stale = std::move(waiting);
  // Stable, so cards of equal rank keep their order within the section. The printed legend
  // promises that order.
  std::ranges::stable_sort(startable, {}, &CardRecord::priorityRank);
  for (const CardRecord* card : startable) {
    // The key is stored in full and shortened only when printed, while task and assignee are
    // already cut to one line here.
    state.startable.push_back({card->key, in_hours(cfg) ? hfmt(card->est) + "h" : "", short_name(card->task),
                               short_name(card->assignee)});
  }
}

void add_nodes(const hierarchy::SectionHierarchy& tree, Section& state) {
  const auto add = [&](const std::string& icon, const std::string& key, const std::string& title,
                       const hierarchy::PhaseRecord& phase) {
    const std::string name = icon + (key.empty() ? " " : " " + short_name(key) + " ") + short_name(title);
    state.nodes.push_back({name + " — " + phase.label, phase.label});
  };
  for (const auto& epic : tree.epics) add("🧩", epic.key, epic.title, epic.phase);
  for (const auto& story : tree.stories) {
    // The placeholder group for cards without a story is skipped, unless it has a `node` of its
    // own.
    if (story.node || story.title != hierarchy::NO_STORY_TITLE) {
      add("📖", story.key.value_or(""), story.title, story.phase);
    }
  }
}

// The part that a section has even without cards, so that an unknown or empty one still shows a
// title and its next step.
Section named(const config::Config& cfg, const std::string& name, const std::string& counts, bool has_cards) {
  Section state;
  state.name = name;
  state.title = short_name(cfg.section_title_or_display_name(name));
  state.header = "== " + state.title + " (" + short_name(name) + ") — " + counts;
  // Collapsed because the step is printed on a single line, whatever breaks the source text has.
  state.next = collapse(trackers::shown_next_step(cfg.cards / name, has_cards));
  return state;
}

Section state_of(const config::Config& cfg, const cards::SectionCards& section,
                 const schedule::KeyBuckets& key_bucket) {
  Cards cards;
  for (const CardRecord& card : section.cards) cards.push_back(&card);
  const schedule::Stats stats = schedule::stats_of(cards);
  Section state = named(cfg, section.section,
                        std::to_string(stats.total) + " card(s) · " +
                            std::to_string(in_hours(cfg) ? stats.wpct : stats.pct) + "% · " +
                            schedule::bucket_counts(stats),
                        !cards.empty());
  hierarchy::SectionHierarchy tree = hierarchy::build_section(cfg, section.section, section.cards);
  add_nodes(tree, state);
  // Must come before `add_cards`, which reads and then narrows this list. The tree is not used for
  // it afterwards, so it can be moved.
  state.stale = std::move(tree.scope_stale);
  add_cards(cfg, section.cards, key_bucket, state);
  return state;
}

void print_lines(std::ostream& out, const Section& state) {
  out << state.header << '\n';
  if (!state.next.empty()) out << INDENT << "next: " << state.next << '\n';
  if (!state.held.empty()) out << INDENT << state.in_progress() << '\n';
  if (!state.to_revise.empty()) out << INDENT << "to revise: " << join(state.to_revise, " · ") << '\n';
}

void print_nodes(std::ostream& out, const Section& state) {
  for (const Node& node : state.nodes) out << INDENT << node.line << '\n';
}

void print_section(std::ostream& out, const Section& state) {
  print_lines(out, state);
  if (!state.startable.empty()) out << INDENT << START << " = can be started now, in this order\n";
  for (const Startable& card : state.startable) {
    out << INDENT << START << ' ' << short_name(card.key) << ' ';
    if (!card.estimate.empty()) out << '[' << card.estimate << "] ";
    out << card.task << (card.assignee.empty() ? "" : " · " + card.assignee) << '\n';
  }
  if (!state.stale.empty()) {
    out << INDENT << "⚠ " << state.stale.size()
        << " card(s) wait for a re-plan after a scope change: " << join(state.stale, ", ") << '\n';
  }
  out << '\n';
  // The caller gets no heading for stories when there is nothing to put below it.
  if (state.nodes.empty()) return;
  out << "== STORIES\n";
  print_nodes(out, state);
  out << '\n';
}

}  // namespace

std::string Section::in_progress() const { return held.empty() ? "" : "in progress: " + join(held, " · "); }

std::string shortened(const std::string& text, std::size_t limit) {
  // The mark comes on top of the limit: at 80, a text of 81 characters becomes 80 and "…", while
  // one of exactly 80 stays as it is.
  return length(text) > limit ? std::string(first(text, limit)) + "…" : text;
}

std::vector<std::string> schedule_lines(const config::Config& cfg, const cards::Sections& sections) {
  const schedule::Stats stats = schedule::stats_of(all_cards(sections));
  // Needed in both modes: counting steps, it still supplies the workdays left until a deadline.
  const schedule::Forecast forecast = schedule::schedule_of(cfg, stats.est_left);
  std::vector<std::string> lines = {
      "== SCHEDULE — " + (cfg.deadline ? "deadline " + long_date(*cfg.deadline) : "no deadline set")};
  std::string left(INDENT);
  if (in_hours(cfg)) {
    left += hfmt(stats.est_left) + "h of " + hfmt(stats.est_total) + "h left · " +
            fixed(forecast.days_needed, 1) + " workdays needed at " + hfmt(cfg.capacity_per_day) +
            " card-hours/day";
  } else {
    left += std::to_string(stats.done) + " of " + std::to_string(stats.total) + " steps closed · " +
            std::to_string(stats.total - stats.done) + " open";
  }
  if (cfg.deadline) left += " · " + std::to_string(forecast.days_avail) + " workdays left";
  lines.push_back(std::move(left));
  if (in_hours(cfg)) {
    std::string finish(INDENT);
    if (forecast.delta) {
      // The sign picks the wording and the number is shown without it: a delta of -3 reads "behind
      // by 3 days". Zero counts as ahead.
      finish += (*forecast.delta < 0 ? "🔴 behind by " : "🟢 ahead by ") +
                short_number(round_even(std::abs(*forecast.delta))) + " days — ";
    }
    lines.push_back(finish + "forecast finish " + long_date(forecast.finish));
  }
  return lines;
}

std::vector<Section> section_states(const config::Config& cfg, const cards::Sections& sections,
                                    const schedule::KeyBuckets& key_bucket) {
  // Sized beforehand, so each call writes only its own element and the order of the sections is
  // kept whichever finishes first. Growing the vector inside the loop would break both.
  std::vector<Section> states(sections.size());
  parallel_for(sections.size(), [&](std::size_t i) { states[i] = state_of(cfg, sections[i], key_bucket); });
  return states;
}

Section section_state(const config::Config& cfg, const cards::Sections& sections,
                      const schedule::KeyBuckets& key_bucket, const std::string& name) {
  auto section = std::ranges::find(sections, name, &cards::SectionCards::section);
  if (section == sections.end()) {
    // Letter case is ignored only after no exact match was found, so of two names that differ in
    // case alone each can still be reached.
    section = std::ranges::find(sections, lower(name),
                                [](const cards::SectionCards& other) { return lower(other.section); });
  }
  return section != sections.end() ? state_of(cfg, *section, key_bucket)
                                   : named(cfg, name, "no cards yet", false);
}

void print_summary(const config::Config& cfg, const cards::Sections& sections,
                   const schedule::KeyBuckets& key_bucket, const std::optional<std::string>& only,
                   std::ostream* out) {
  // A null `out` means standard output.
  std::ostream& to = out ? *out : std::cout;
  // One section replaces the whole report, without schedule and efficiency.
  if (only) return print_section(to, section_state(cfg, sections, key_bucket, *only));
  to << join(schedule_lines(cfg, sections), "\n") << "\n\n";
  if (in_hours(cfg)) print_efficiency(to, all_cards(sections));
  for (const Section& state : section_states(cfg, sections, key_bucket)) {
    print_lines(to, state);
    print_nodes(to, state);
    to << '\n';
  }
}

}  // namespace tarnvel::summary
