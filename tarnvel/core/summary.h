#pragma once

#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/schedule.h"

/// The state of the work: for people as text, for the briefing at session start as records. Keeps no state;
/// any thread. `sections` are those of `cards::collect`, `key_bucket` those of the whole hub.
namespace tarnvel::summary {

/// A card that can be started now.
struct Startable {
  std::string key, estimate, task;  // the estimate as "3h", "" in a hub without hours
  std::string assignee;             // whom it is meant for; "" for anybody
};
/// A story or an epic.
struct Node {
  std::string line;   // "📖 ST-4 Checkout — Needs attention"
  std::string phase;  // "Needs attention"
};
struct Section {
  std::string name, title;
  std::string header;                        // its line, with the counts
  std::string next;                          // the step that its tracker names
  std::vector<std::string> held, to_revise;  // "P-2 [4h] ada": cards that somebody works on, or has to
  std::vector<Node> nodes;                   // epics, then stories
  std::vector<Startable> startable;          // in the order in which to take them up
  std::vector<std::string> stale;            // keys of cards that wait for a re-plan

  /// "in progress: P-2 [4h] ada · P-3 [2h]"; "" without such cards.
  std::string in_progress() const;
};

/// The text, or its first `limit` characters and "…".
std::string shortened(const std::string& text, std::size_t limit);

/// The forecast in lines, the first of which is a heading.
std::vector<std::string> schedule_lines(const config::Config& cfg, const cards::Sections& sections);
/// In the order of `sections`, which is that of execution.
std::vector<Section> section_states(const config::Config& cfg, const cards::Sections& sections,
                                    const schedule::KeyBuckets& key_bucket);
/// One section, named in any letter case; it need not have cards.
Section section_state(const config::Config& cfg, const cards::Sections& sections,
                      const schedule::KeyBuckets& key_bucket, const std::string& name);

/// Prints the whole hub, or `only` one section, to standard output or to `out`.
void print_summary(const config::Config& cfg, const cards::Sections& sections,
                   const schedule::KeyBuckets& key_bucket, const std::optional<std::string>& only = {},
                   std::ostream* out = nullptr);

}  // namespace tarnvel::summary
