#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/value.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/schedule.h"

/// Stories, epics and their phases. Pure functions; any thread.
namespace tarnvel::hierarchy {

/// The title of cards that lie in no story.
extern const char* const NO_STORY_TITLE;
extern const char* const SCOPE_LABEL;
/// The `scope` of a node card whose request changed after its cards were planned.
inline constexpr std::string_view SCOPE_CHANGED = "changed";

/// How far a story, an epic or a section has come.
struct PhaseRecord {
  /// submitted, planned, delivery, review, attention or delivered; parked, cancelled or closed when a person
  /// said so; scope when the plan is out of date.
  std::string id;
  std::string label;        // as shown to people
  int done = 0, total = 0;  // children
  std::string derived;      // the phase under "scope", else ""
};
Value to_json(const PhaseRecord& phase);

/// What is shown about a node card.
struct NodeInfo {
  std::string type, status;
  std::optional<std::string> override;  // parked, cancelled or closed
  std::string requestBy;
  std::string authored;  // "manager" or "agent"
  std::optional<std::string> lastActivity;
};
Value to_json(const NodeInfo& node);

struct StoryEntry {
  std::string id;  // its folder below the section's, with "/"
  std::string title;
  schedule::Stats stats;
  PhaseRecord phase;
  int count = 0;                   // cards
  std::vector<std::string> keys;   // the node card's first, then those of the cards
  std::optional<std::string> key;  // of the node card
  std::string epic;                // `id` of its epic, else ""
  std::optional<NodeInfo> node;
};
Value to_json(const StoryEntry& story);

struct EpicEntry {
  std::string id, key, title;
  schedule::Stats stats;
  PhaseRecord phase;
  std::vector<std::string> stories;  // ids
  int count = 0;                     // stories
  NodeInfo node;
};
Value to_json(const EpicEntry& epic);

struct SectionHierarchy {
  std::vector<StoryEntry> stories;
  std::vector<EpicEntry> epics;
  PhaseRecord phase;
  std::vector<std::string> scope_stale;  // keys of cards that wait for a re-plan, sorted
};
Value to_json(const SectionHierarchy& section);

/// The stories and epics of a section's cards, in the order of these.
SectionHierarchy build_section(const config::Config& cfg, const std::string& section,
                               const std::vector<cards::CardRecord>& cards);
std::vector<StoryEntry> group_stories(const config::Config& cfg, const std::string& section,
                                      const std::vector<cards::CardRecord>& cards);

/// Gives the cards the title that their story's node has now: what they say of it themselves grows old when
/// they move, or the story is renamed.
void name_stories(const config::Config& cfg, cards::SectionCards& section);

/// The card's folder below its section's, with "/"; "" for the section folder itself and outside of it.
std::string story_folder(const config::Config& cfg, const std::string& section,
                         const cards::CardRecord& card);
/// The bucket a card counts with: one that still awaits its technical grounding has not begun.
std::string child_stage(const cards::CardRecord& card);
/// The phase of a node whose children stand in these buckets.
PhaseRecord node_phase(const std::vector<std::string>& stages);
/// The phase of an epic or a section whose stories have these phases.
PhaseRecord section_phase(const std::vector<PhaseRecord>& stories);
/// "parked", "cancelled" or "closed" when a person set that status on the node card.
std::optional<std::string> node_override(const cards::CardRecord& card);
/// Whether the node card's request changed after its cards were planned.
bool scope_changed(const cards::CardRecord& card);

}  // namespace tarnvel::hierarchy
