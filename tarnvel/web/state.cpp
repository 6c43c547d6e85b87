/*
 * Turns a hub's configuration and cards into the JSON that the board shows, and reads the engine
 * and effort out of requests. `board_json` collects the cards, adds what git reports, and has each
 * card and then each section written as text on several threads; `around_list` joins these texts
 * with the remaining entries without building one large `Value`. `engines_json` answers from the
 * cached inventory and starts a background probe when models are missing, so that a later call can
 * list them. The flag of that probe is the only variable kept here between calls.
 */
#include "tarnvel/web/state.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "tarnvel/base/about.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/card_history.h"
#include "tarnvel/core/change_class.h"
#include "tarnvel/core/discovery.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/ides.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/core/schedule.h"
#include "tarnvel/core/trackers.h"
#include "tarnvel/machine.h"
#include "tarnvel/web/git_watch.h"

namespace tarnvel::state {
namespace {

using config::Config;
using packs::PackCardType;

// Lower case, since `_effort_of` lowers the request's text before it looks here. `engines_json`
// lists them in this order.
constexpr std::array<std::string_view, 5> EFFORTS = {"low", "medium", "high", "xhigh", "max"};

void probe_in_background() {
  static std::atomic<bool> probing = false;
  // `exchange` returns the old value: the caller that finds false goes on, and those that come
  // while a probe runs leave at once.
  if (probing.exchange(true)) return;
  // Also let go when the thread cannot be started.
  const std::shared_ptr<void> turn(nullptr, [](void*) { probing = false; });
  // The thread's copy of `turn` outlives the one in this function. When the last copy goes, its
  // deleter runs although the pointer is null, and the next probe may start.
  start_thread("agent inventory",
               [turn, cache = runner::_inventory_cache()] { harness::probe_inventory(cache, true); });
}

Value statuses_json(const std::vector<config::StatusEntry>& table) {
  List statuses;
  for (const config::StatusEntry& entry : table) statuses.push_back(to_json(entry));
  return statuses;
}

/// Null without rules.
Value next_json(const config::Transitions& transitions) {
  // A default `Value` is null and becomes an object at the first assignment, so an empty table
  // stays null.
  Value next;
  for (const auto& [status, followers] : transitions) next[status] = followers;
  return next;
}

Value types_json(const Config& cfg) {
  Map types;
  for (const auto& [type, table] : cfg.type_tables) {
    // A type without a name of its own is shown by its id.
    const auto name = cfg.type_names.find(type);
    types.set(type, Map{{"name", name == cfg.type_names.end() ? type : name->second},
                        {"statuses", statuses_json(table)},
                        {"next", next_json(cfg.transitions_for(type))}});
  }
  return types;
}

/// What a new card may be, in the pack's order; without a leaf among them a card is plain, of no type.
List card_types_json(const Config& cfg) {
  List types;
  if (!cfg.pack) return types;
  for (const PackCardType& type : cfg.pack->card_types) {
    if (cfg.hierarchy_types.contains(type.id)) continue;
    types.push_back(Map{{"id", type.id}, {"name", type.name}, {"leaf", type.id == cfg.hierarchy_leaf}});
  }
  return types;
}

/// The JSON of an object with the entries `before`, a list whose items are JSON already, and the entries
/// `after`.
std::string around_list(const Map& before, std::string_view key, const std::vector<std::string>& items,
                        const Map& after) {
  // Works on the text: the closing brace of `before` becomes a comma, and the opening brace of
  // `after` is cut off. {"a": 1}, key k, items 1 and 2, and {"b": 3} give {"a": 1, "k": [1, 2],
  // "b": 3}. Neither map may be empty, or a stray comma would spoil the JSON. The items go in
  // unescaped.
  std::string json = json_line(before);
  json.back() = ',';
  json += " " + json_line(key) + ": [";
  json += join(items, ", ");
  json += "], " + json_line(after).substr(1);
  return json;
}

std::string section_json(const Config& cfg, const cards::SectionCards& section,
                         const std::vector<std::string>& shown) {
  // Pointers into `section.cards`, which stays unchanged for the whole call.
  std::vector<const cards::CardRecord*> counted;
  for (const cards::CardRecord& card : section.cards) counted.push_back(&card);
  return around_list(
      {{"name", section.section},
       {"title", cfg.section_title_or_name(section.section)},
       {"next", trackers::shown_next_step(cfg.cards / section.section, !section.cards.empty())}},
      "cards", shown,
      {{"tree", to_json(hierarchy::build_section(cfg, section.section, section.cards))},
       {"stats", to_json(schedule::stats_of(counted))}});
}

std::vector<std::string> sections_json(const Config& cfg, cards::Sections sections) {
  // Card by card, since one section may hold nearly all.
  std::vector<std::vector<std::string>> shown(sections.size());
  // A flat list of (section, card), so that the threads share out cards and not sections. Sections
  // of 3 and 1 cards give (0,0), (0,1), (0,2), (1,0).
  std::vector<std::pair<std::size_t, std::size_t>> places;
  for (std::size_t section = 0; section < sections.size(); ++section) {
    shown[section].resize(sections[section].cards.size());
    for (std::size_t card = 0; card < shown[section].size(); ++card) places.emplace_back(section, card);
  }
  // All strings have their place before the threads start, and each index writes only its own, so
  // no lock is needed.
  parallel_for(places.size(), [&](std::size_t i) {
    const auto [section, card] = places[i];
    shown[section][card] = json_line(_card_json(cfg, sections[section].cards[card]));
  });
  std::vector<std::string> json(sections.size());
  parallel_for(json.size(), [&](std::size_t i) {
    // `exchange` moves the section and its card texts into temporaries that end with this
    // statement, so their memory is freed section by section. The card texts must all be finished
    // by then, hence the second loop.
    json[i] = section_json(cfg, std::exchange(sections[i], {}), std::exchange(shown[i], {}));
  });
  return json;
}

/// The keys of the cards that were decided about or handed over since yesterday, by what came last.
Value recent_json(const Config& cfg, const cards::Sections& sections) {
  // The stage in a card's history, and the key in the answer under which the card is then listed.
  static constexpr std::pair<std::string_view, std::string_view> EVENTS[] = {
      {"done", "accepted"}, {"revise", "sentBack"}, {"totest", "handedOver"}};
  const Date yesterday = add_days(cfg.today(), -1);
  Map recent = {{"since", date_text(yesterday)}};
  // Set up front, so that an event without cards is an empty list and not a missing key.
  for (const auto& [stage, event] : EVENTS) recent.set(event, List());
  for (const cards::SectionCards& section : sections) {
    for (const cards::CardRecord& card : section.cards) {
      // Goes from the newest entry back and stops at the first one older than yesterday, which
      // relies on a history sorted by date. Nodes start at 0 and are skipped.
      for (std::size_t i = card.node ? 0 : card.history.size();
           i-- > 0 && card.history[i].first >= yesterday;) {
        const auto event = std::ranges::find(EVENTS, card.history[i].second,
                                             &std::pair<std::string_view, std::string_view>::first);
        // What the guard around an agent took back was no acceptance.
        const bool is_undone = event != std::end(EVENTS) && event->first == "done" && card.bucket != "done";
        // Passed over, not ended: an older entry may still count. A card sent back yesterday and
        // in progress today is listed under `sentBack`.
        if (event == std::end(EVENTS) || is_undone) continue;
        recent[event->second].push_back(card.key);
        // A card is listed once at most, under its newest event that counts.
        break;
      }
    }
  }
  return recent;
}

}  // namespace

Choice _engine_of(const Map& req) {
  // `engine` is only the fallback for a `model` that is missing or blank.
  std::string picker = trimmed_text(req.get("model"), trimmed_text(req.get("engine")));
  // The refusal is a default `Choice`: not ok, and without a text. An empty picker is no refusal
  // but the absence of a choice.
  if (!picker.empty() && !harness::is_picker(picker)) return {};
  return {true, std::move(picker)};
}

Choice _effort_of(const Map& req) {
  std::string effort = lower(trimmed_text(req.get("effort")));
  if (effort.empty() || effort == "none") return {true, ""};
  if (!contains(EFFORTS, effort)) return {false, "bad effort level"};
  return {true, std::move(effort)};
}

Value _card_json(const Config& cfg, const cards::CardRecord& card) {
  Value json = to_json(card);
  std::string path = shown_path(card.path, cfg.root);
  const std::vector<std::string_view> folders = split(path, "/");
  // For cards/shop/pay/t.md the second segment, shop, is the section. A path of two segments or
  // fewer has none.
  json["section"] = folders.size() > 2 ? folders[1] : "";
  // Moved only now, since `folders` holds views into `path`.
  json["path"] = std::move(path);
  json["statusName"] = cfg.status_name(card.status, card.type);
  if (card.node) json["tierLabel"] = cfg.tier_label(card.type);
  if (card.bucket == "totest" && !card.node) {
    card_history::HandOver hand_over = card_history::hand_over(cfg, card);
    json["since"] = std::move(hand_over.since);
    json["by"] = std::move(hand_over.by);
  }
  return json;
}

Value engines_json() {
  const std::optional<List> inventory = harness::fresh_inventory(runner::_inventory_cache());
  List engines;
  bool models_unknown = false;
  for (const harness::Runtime& runtime : harness::runtimes()) {
    const bool found = !runtime.resolve_exe().empty();
    // Points into `inventory`, which lives until the function returns.
    const Value* listed = nullptr;
    if (inventory && found) {
      const auto entry = std::ranges::find(*inventory, runtime.id,
                                           [](const Value& program) { return program.get("id").text(); });
      if (entry != inventory->end()) listed = &*entry;
    }
    // Only a program that is found but not listed calls for a probe; one that is not installed
    // would otherwise start one on every call.
    models_unknown = models_unknown || (found && !listed);
    engines.push_back(Map{{"id", runtime.engine},
                          {"label", runtime.label},
                          {"found", found},
                          {"models", listed ? listed->get("models").list() : List()}});
  }
  if (models_unknown) probe_in_background();
  return Map{{"engines", std::move(engines)}, {"efforts", List(EFFORTS.begin(), EFFORTS.end())}};
}

std::string board_json(const Config& cfg) {
  auto [sections, skipped] = cards::collect_with_skipped(cfg);
  List tiers, left_out;
  for (const config::Tier& tier : cfg.hierarchy)
    tiers.push_back(Map{{"type", tier.type}, {"label", tier.label}});
  // The shared pointer keeps this report alive while its lists are read below.
  const std::shared_ptr<const git_watch::Report> git = git_watch::latest(cfg.root);
  List warnings(cfg.warnings.begin(), cfg.warnings.end());
  warnings.insert(warnings.end(), git->warnings.begin(), git->warnings.end());
  // A file that git names is told once: as the reason of its skipped entry if it has one, else as
  // a warning.
  for (const merges::UnchosenFile& file : git->unchosen) {
    const auto told = std::ranges::find(skipped, file.path, &cards::SkippedCard::path);
    if (told == skipped.end()) {
      warnings.push_back(file.path + ": " + file.why);
    } else {
      told->reason = file.why;  // git knows more of it than the file
    }
  }
  // Only after the loop above, which may still change the reasons.
  for (const cards::SkippedCard& file : skipped) left_out.push_back(to_json(file));

  const Map settings{
      {"ok", true},
      {"version", ENGINE_VERSION},
      {"project", Map{{"id", cfg.project_id},
                      {"name", cfg.project_name},
                      {"code", cfg.project_code},
                      {"language", cfg.language}}},
      {"today", date_text(cfg.today())},
      {"deadline", date_or_null(cfg.deadline)},
      {"scheduling", cfg.scheduling},
      {"actor", identity::actor(cfg.root)},
      {"statuses", statuses_json(cfg.status_table)},
      {"next", next_json(cfg.transitions)},
      {"types", types_json(cfg)},
      {"hierarchy", std::move(tiers)},
      {"cardTypes", card_types_json(cfg)},
      {"priorities", cfg.priorities},
      {"labels", cfg.labels},
      {"taskTypes", cfg.task_types},
      {"largestFile", cfg.files_max_mb.value},  // in megabytes
      {"changeKinds", change_class::kinds_of(&cfg)},
  };
  List editors;
  // One may have been installed since the server was started.
  for (const ides::IdeOffer& ide : ides::ides_offer(ides::probe_ides(/*force=*/true))) {
    if (ide.found) editors.push_back(Map{{"id", ide.id}, {"label", ide.label}});
  }
  List repos;
  for (const config::CodeRepo& repo : cfg.code_repos) repos.push_back(repo.id);
  // Has to come before the next statement, which moves `sections` away.
  const Value recent = recent_json(cfg, sections);
  return around_list(settings, "sections", sections_json(cfg, std::move(sections)),
                     {{"skipped", std::move(left_out)},
                      {"warnings", std::move(warnings)},
                      {"unshared", git->unshared ? git->unshared->to_json() : Value()},
                      {"repos", repos},
                      {"ides", editors},
                      {"proposed", discovery::proposed_nodes(cfg.root)},
                      {"recent", recent}});
}

}  // namespace tarnvel::state
