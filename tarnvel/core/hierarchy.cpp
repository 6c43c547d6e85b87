/*
 * Sorts the cards of a section into stories and epics and works out a phase for each of them and
 * for the section. A first pass over the cards notes the folders of the epics and stories that
 * have a node card, a second puts the cards into one group per story. Each group then becomes a
 * story, whose phase follows from the stages of its cards; the phases of stories are turned back
 * into stages, so the same rule serves epics and the section. A status set by hand or a changed
 * scope alters the phase that is shown. The rest turns the results into JSON or writes story
 * titles back to the cards.
 */
#include "tarnvel/core/hierarchy.h"

#include <algorithm>
#include <array>
#include <set>
#include <unordered_map>
#include <utility>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/text.h"

namespace tarnvel::hierarchy {

const char* const NO_STORY_TITLE = "— no story";
const char* const SCOPE_LABEL = "Scope changed";

namespace {

using cards::CardRecord;
using Cards = std::vector<const CardRecord*>;

/// The bucket that a story of each phase counts with in its epic and its section.
constexpr std::array<std::pair<std::string_view, std::string_view>, 9> PHASE_STAGE = {{
    {"delivered", "done"},
    {"attention", "revise"},
    {"review", "totest"},
    {"delivery", "inprog"},
    {"planned", "todo"},
    {"submitted", "todo"},
    {"parked", "todo"},
    {"cancelled", "done"},
    {"closed", "done"},
}};

std::string stage_of(const PhaseRecord& phase) {
  // A changed scope hides the phase in `derived`, and the hidden one counts: id "scope" with
  // derived "review" gives "totest". "scope" itself has no row in the table and would throw.
  const std::string& id = phase.derived.empty() ? phase.id : phase.derived;
  for (const auto& [known, stage] : PHASE_STAGE) {
    if (known == id) return std::string(stage);
  }
  throw LookupError("There is no phase \"" + id + "\".", id);
}

// Replaces only the id and the label; the counts of done and total stay those of the cards.
PhaseRecord phased(PhaseRecord phase, const std::string& override) {
  phase.id = override;
  phase.label = title_case(override);
  return phase;
}

PhaseRecord scoped(PhaseRecord phase) {
  // Moves the old id to `derived` and puts "scope" in its place. "delivery" with "In delivery 1/3"
  // becomes "scope" with "Scope changed · In delivery 1/3".
  phase.derived = std::exchange(phase.id, "scope");
  phase.label = std::string(SCOPE_LABEL) + " · " + phase.label;
  return phase;
}

/// What people see: a status set by hand wins over everything, a changed scope over the derived phase.
PhaseRecord shown_phase(PhaseRecord phase, const CardRecord* node) {
  // A story without a node card has nothing that could override its phase.
  if (!node) return phase;
  if (const auto override = node_override(*node)) return phased(std::move(phase), *override);
  return scope_changed(*node) ? scoped(std::move(phase)) : phase;
}

NodeInfo node_info(const CardRecord& card) {
  const std::string author = card.requestBy.value_or("");
  return {card.type,
          card.status,
          node_override(card),
          author,
          author.empty() ? "agent" : "manager",
          card.lastActivity ? std::optional(date_text(*card.lastActivity)) : std::nullopt};
}

/// "checkout/pay-later" → "Pay Later".
std::string humanise(std::string_view id) { return display_name(id.substr(id.rfind('/') + 1)); }

/// The story named by most of the cards, of equal ones the first; "" when they name none.
std::string commonest_story(const Cards& cards) {
  // The keys are views into the cards' own texts, which must stay unchanged meanwhile.
  std::unordered_map<std::string_view, int> counts;
  int most = 0;
  for (const CardRecord* card : cards) {
    if (!trim(card->story).empty()) most = std::max(most, ++counts[card->story]);
  }
  // Going through the cards again, and not through the map, settles a tie by their order: for A,
  // B, B, A both count 2 and A wins. Without the test of `most`, a blank story would match with
  // its count of 0.
  const auto found = std::find_if(cards.begin(), cards.end(), [&](const CardRecord* card) {
    return most > 0 && counts[card->story] == most;
  });
  return found != cards.end() ? (*found)->story : "";
}

/// The cards of one story while a section is sorted into stories.
struct Group {
  std::string id;
  // Points into the caller's cards, as `members` does; null when the story has no card of its own.
  const CardRecord* node = nullptr;
  Cards members;

  // The members without node cards. The statistics take all members, while the phase and the count
  // rest on these alone.
  Cards leaves() const {
    Cards found;
    std::copy_if(members.begin(), members.end(), std::back_inserter(found),
                 [](const CardRecord* card) { return !card->node; });
    return found;
  }
};

// Keeps references to the configuration and the section name and pointers to the cards, so all
// three must outlive it. The constructor does the sorting, and `build` only reads the result.
class Builder {
 public:
  Builder(const config::Config& cfg, const std::string& section, const std::vector<CardRecord>& cards)
      : cfg_(cfg), section_(section) {
    // Only the outermost and the innermost level matter here. With a single level both are the
    // same type, and its node cards serve as epic and story at once.
    const std::string outer = cfg.hierarchy.empty() ? "epic" : cfg.hierarchy.front().type;
    const std::string inner = cfg.hierarchy.empty() ? "story" : cfg.hierarchy.back().type;
    for (const CardRecord& card : cards) {
      if (card.node && card.type == outer) add_epic(card);
      if (card.node && card.type == inner) story_key_folder_[card.key] = folder_of(card);
    }
    // Needs a pass of its own: a card may stand before its story in the list, and its parent is
    // found only when `story_key_folder_` is complete. Node cards of other levels join no group.
    for (const CardRecord& card : cards) {
      if (!card.node || card.type == inner) add_to_group(card);
    }
  }

  SectionHierarchy build() const {
    SectionHierarchy result;
    std::vector<PhaseRecord> phases;
    std::unordered_map<std::string, std::vector<std::size_t>> stories_of_epic;
    for (std::size_t i = 0; i < groups_.size(); ++i) {
      result.stories.push_back(story_entry(groups_[i]));
      phases.push_back(result.stories[i].phase);
      // Stories are noted by index. `result.stories[i]` belongs to `groups_[i]`, and `epic_entry`
      // relies on that to find the cards.
      stories_of_epic[result.stories[i].epic].push_back(i);
    }
    for (const auto& [folder, node] : epics_) {
      result.epics.push_back(epic_entry(folder, *node, result.stories, stories_of_epic[folder]));
    }
    // Taken from the stories and not from the epics, so a status set by hand on an epic does not
    // change the section's phase.
    result.phase = section_phase(phases);
    result.scope_stale = stale_keys(result);
    return result;
  }

 private:
  std::string folder_of(const CardRecord& card) const { return story_folder(cfg_, section_, card); }

  void add_epic(const CardRecord& card) {
    const std::string folder = folder_of(card);
    // A second node card in the same folder makes no second epic, but its key still leads to that
    // folder.
    if (epic_folder_.insert(folder).second) epics_.emplace_back(folder, &card);
    epic_key_[card.key] = folder;
  }

  /// The folder's group, made when there is none yet.
  Group& grp(const std::string& folder) {
    // The map holds indexes because the vector moves its groups as it grows. For the same reason
    // the returned reference is good only until the next call.
    const auto [place, added] = group_of_folder_.try_emplace(folder, groups_.size());
    if (added) groups_.push_back({folder, nullptr, {}});
    return groups_[place->second];
  }

  void add_to_group(const CardRecord& card) {
    const auto parent = card.node ? story_key_folder_.end() : story_key_folder_.find(card.parent);
    // The parent wins over the place of the file: a card in "checkout/misc" whose parent is the
    // story in "checkout/pay-later" joins the latter. Node cards, and cards with an unknown
    // parent, go by their own folder.
    Group& group = grp(parent != story_key_folder_.end() ? parent->second : folder_of(card));
    if (card.node && !group.node) group.node = &card;
    group.members.push_back(&card);
  }

  // With a node card the title is its task, else its story, else the folder's name. Without one it
  // is the story that most cards name; cards that name none get the "no story" title directly in
  // an epic's folder, and the folder's name elsewhere.
  std::string title(const Group& group, const Cards& leaves) const {
    if (group.node) {
      const CardRecord& node = *group.node;
      const std::string_view title = trim(node.task.empty() ? node.story : node.task);
      if (!title.empty()) return std::string(title);
    } else {
      std::string story = commonest_story(leaves);
      if (!story.empty()) return story;
      if (epic_folder_.contains(group.id)) return NO_STORY_TITLE;
    }
    return group.id.empty() ? NO_STORY_TITLE : humanise(group.id);
  }

  /// The epic its node card names, else the innermost epic folder around it.
  std::string epic_of(const Group& group) const {
    if (group.node) {
      const auto named = epic_key_.find(group.node->parent);
      if (named != epic_key_.end()) return named->second;
    }
    std::string folder = group.id;
    // Cuts off one folder at a time: with an epic in "checkout", "checkout/web/pay" becomes
    // "checkout/web" and then "checkout". Without an epic around it the result is "".
    while (!folder.empty() && !epic_folder_.contains(folder)) {
      const std::size_t slash = folder.rfind('/');
      folder.resize(slash == folder.npos ? 0 : slash);
    }
    return folder;
  }

  StoryEntry story_entry(const Group& group) const {
    const Cards leaves = group.leaves();
    std::vector<std::string> stages;
    StoryEntry story;
    if (group.node) {
      story.key = group.node->key;
      story.node = node_info(*group.node);
      story.keys.push_back(group.node->key);
    }
    for (const CardRecord* leaf : leaves) {
      stages.push_back(child_stage(*leaf));
      story.keys.push_back(leaf->key);
    }
    story.id = group.id;
    story.title = title(group, leaves);
    story.stats = schedule::stats_of(group.members);
    // A story that has only its node card passes no stages here and so derives as "submitted".
    story.phase = shown_phase(node_phase(stages), group.node);
    story.count = static_cast<int>(leaves.size());
    story.epic = epic_of(group);
    return story;
  }

  // `mine` holds the indexes of the epic's stories. The statistics are computed from all their
  // cards, whereas `count` is the number of stories.
  EpicEntry epic_entry(const std::string& folder, const CardRecord& node,
                       const std::vector<StoryEntry>& stories, const std::vector<std::size_t>& mine) const {
    EpicEntry epic{folder, node.key, std::string(trim(node.task)), {}, {}, {}, 0, node_info(node)};
    if (epic.title.empty()) epic.title = humanise(folder);
    std::vector<PhaseRecord> phases;
    Cards members;
    for (const std::size_t i : mine) {
      epic.stories.push_back(stories[i].id);
      // These are the phases as shown, so a status set by hand on a story counts in its epic as
      // well.
      phases.push_back(stories[i].phase);
      members.insert(members.end(), groups_[i].members.begin(), groups_[i].members.end());
    }
    epic.stats = schedule::stats_of(members);
    epic.phase = shown_phase(section_phase(phases), &node);
    epic.count = static_cast<int>(mine.size());
    return epic;
  }

  /// The cards planned under a story or an epic whose scope has changed since.
  static std::vector<std::string> stale_keys(const SectionHierarchy& section) {
    std::set<std::string_view> stale_epics;
    for (const EpicEntry& epic : section.epics) {
      // Looks at the shown phase: where a status set by hand wins, the id is not "scope" and the
      // cards below are not stale on that account.
      if (epic.phase.id == "scope") stale_epics.insert(epic.id);
    }
    // The set sorts the keys and drops repeated ones.
    std::set<std::string> keys;
    for (const StoryEntry& story : section.stories) {
      if (story.phase.id != "scope" && !stale_epics.contains(story.epic)) continue;
      for (const std::string& key : story.keys) {
        // Leaves out the story's own card. Without one `story.key` is empty and equals no key.
        if (key != story.key) keys.insert(key);
      }
    }
    return {keys.begin(), keys.end()};
  }

  const config::Config& cfg_;
  const std::string& section_;
  std::vector<std::pair<std::string, const CardRecord*>> epics_;  // the first node of each epic folder
  std::set<std::string> epic_folder_;
  std::unordered_map<std::string, std::string> epic_key_, story_key_folder_;  // folders by key of the node
  std::vector<Group> groups_;
  std::unordered_map<std::string, std::size_t> group_of_folder_;
};

template <typename Record>
List json_list(const std::vector<Record>& records) {
  List list;
  for (const Record& record : records) list.push_back(to_json(record));
  return list;
}

}  // namespace

Value to_json(const PhaseRecord& phase) {
  Map json{{"id", phase.id}, {"label", phase.label}, {"done", phase.done}, {"total", phase.total}};
  // Present only for a changed scope, where "id" no longer tells the derived phase.
  if (!phase.derived.empty()) json.set("derived", phase.derived);
  return json;
}

Value to_json(const NodeInfo& node) {
  return Map{{"type", node.type},
             {"status", node.status},
             {"override", or_null(node.override)},
             {"requestBy", node.requestBy},
             {"authored", node.authored},
             {"lastActivity", or_null(node.lastActivity)}};
}

Value to_json(const StoryEntry& story) {
  return Map{{"id", story.id},
             {"title", story.title},
             {"stats", to_json(story.stats)},
             {"phase", to_json(story.phase)},
             {"count", story.count},
             {"keys", story.keys},
             {"key", or_null(story.key)},
             {"epic", story.epic},
             {"node", story.node ? to_json(*story.node) : Value()}};
}

Value to_json(const EpicEntry& epic) {
  return Map{{"id", epic.id},
             {"key", epic.key},
             {"title", epic.title},
             {"stats", to_json(epic.stats)},
             {"phase", to_json(epic.phase)},
             {"stories", epic.stories},
             {"count", epic.count},
             {"node", to_json(epic.node)}};
}

Value to_json(const SectionHierarchy& section) {
  return Map{{"stories", json_list(section.stories)},
             {"epics", json_list(section.epics)},
             {"phase", to_json(section.phase)},
             {"scope_stale", section.scope_stale}};
}

SectionHierarchy build_section(const config::Config& cfg, const std::string& section,
                               const std::vector<CardRecord>& cards) {
  return Builder(cfg, section, cards).build();
}

std::vector<StoryEntry> group_stories(const config::Config& cfg, const std::string& section,
                                      const std::vector<CardRecord>& cards) {
  return build_section(cfg, section, cards).stories;
}

void name_stories(const config::Config& cfg, cards::SectionCards& section) {
  // Collected in full before a card changes, because the grouping itself reads `story` from the
  // cards.
  std::unordered_map<std::string, std::string> titles;  // by the keys of the stories' cards
  for (const StoryEntry& story : group_stories(cfg, section.section, section.cards)) {
    // Only a story with a card of its own renames its cards; a title that was guessed from the
    // cards or the folder is not written back.
    if (!story.node) continue;
    for (const std::string& key : story.keys) titles[key] = story.title;
  }
  for (CardRecord& card : section.cards) {
    if (const auto title = titles.find(card.key); title != titles.end()) card.story = title->second;
  }
}

std::string story_folder(const config::Config& cfg, const std::string& section, const CardRecord& card) {
  // The folder's path within the section, as in "checkout/pay-later"; "" when the card does not
  // lie below the section.
  return below(card.path.parent_path(), cfg.cards / section).value_or("");
}

std::string child_stage(const CardRecord& card) {
  // A card with functional grounding counts as still to do, whatever its bucket says.
  return card.grounding == "functional" ? "todo" : card.bucket;
}

// The order of the tests decides. One "revise" outweighs everything but an empty list, and
// "review" needs every card to be done or ready to test. For done, totest, inprog, 1 + 1 is not 3,
// so the result is "In delivery 1/3".
PhaseRecord node_phase(const std::vector<std::string>& stages) {
  const auto count = [&](std::string_view stage) {
    return static_cast<int>(std::count(stages.begin(), stages.end(), stage));
  };
  const int total = static_cast<int>(stages.size()), done = count("done"), to_test = count("totest");
  const auto phase = [&](std::string_view id, std::string label) {
    return PhaseRecord{std::string(id), std::move(label), done, total, ""};
  };
  // Must come first: with no cards `done == total` holds as 0 == 0 and would give "Delivered".
  if (total == 0) return phase("submitted", "Submitted");
  if (done == total) return phase("delivered", "Delivered");
  if (count("revise") > 0) return phase("attention", "Needs attention");
  if (done + to_test == total) return phase("review", "Ready for your review");
  if (done + to_test + count("inprog") > 0) {
    return phase("delivery", "In delivery " + std::to_string(done) + "/" + std::to_string(total));
  }
  return phase("planned", "Being planned");
}

PhaseRecord section_phase(const std::vector<PhaseRecord>& stories) {
  std::vector<std::string> stages;
  // One delivered story and one in review become "done" and "totest", which together give
  // "review". A cancelled story counts as done.
  for (const PhaseRecord& story : stories) stages.push_back(stage_of(story));
  return node_phase(stages);
}

std::optional<std::string> node_override(const CardRecord& card) {
  if (!card.node) return std::nullopt;
  const std::string status = folded(card.status);
  for (const std::string_view name : config::NODE_OVERRIDES) {
    // The folded status becomes the id of the phase, so each name in NODE_OVERRIDES needs a
    // lower-case row in PHASE_STAGE; without it `stage_of` throws.
    if (lower(name) == status) return status;
  }
  return std::nullopt;
}

bool scope_changed(const CardRecord& card) { return card.node && lower(card.scope) == SCOPE_CHANGED; }

}  // namespace tarnvel::hierarchy
