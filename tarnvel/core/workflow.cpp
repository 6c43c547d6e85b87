/*
 * Shows, checks and stores the table of statuses, and moves cards from one status to another. An
 * edited model passes read_workflow, which turns it into a checked Workflow, and then
 * cards_to_rename, which holds it against the cards on disk; validate_workflow stops there.
 * write_lifecycle goes on to rename cards and stores the table last, while migrate_status changes
 * cards and leaves the table alone. Both take the configuration lock first and a card's lock
 * second, and read the card again under its lock before they edit it.
 */
#include "tarnvel/core/workflow.h"

#include <algorithm>
#include <array>
#include <functional>
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/packs.h"

namespace tarnvel::workflow {
namespace {

using cards::CardRecord;
using config::Config;
using config::find_status;
using config::StatusEntry;
using config::yaml_item;
using Table = std::vector<StatusEntry>;

constexpr std::string_view BLOCK = "lifecycle";
/// What the file calls each of `config::BUCKETS`.
constexpr std::array<std::string_view, 5> STAGE_WORDS = {"backlog", "active", "review", "rework", "closed"};
/// The status of new functional cards, which no table lists.
constexpr std::string_view DRAFT = "draft";
constexpr std::size_t LONGEST_NAME = 60;

// A model after its checks. find_status gives pointers into the statuses, and these are compared
// as identities, so the table must not change or be copied while they are in use.
struct Workflow {
  Table statuses;
  config::Transitions transitions;
  Map renamed;  // earlier name → name
};

WorkflowError bad_field(int status, std::string_view text, std::string_view field) {
  return {status, text, {{"field", field}}};
}

/// The cards that have a status of the default table, or should.
std::vector<CardRecord> counted_cards(const Config& cfg) {
  std::vector<CardRecord> counted;
  for (cards::SectionCards& section : cards::collect(cfg)) {
    for (CardRecord& card : section.cards) {
      if (!card.node && !cfg.type_tables.contains(card.type) && !trim(card.status).empty()) {
        counted.push_back(std::move(card));
      }
    }
  }
  return counted;
}

void count(Map& counts, std::string_view name) {
  Value& number = counts[name];
  number = number.integer() + 1;
}

// Looks in the hub's own file first, then for statuses in the loaded configuration; "default"
// means that neither has any.
std::string_view source_of(const Config& cfg, const fs::path& hub) {
  if (truthy(yaml_load(read_text(hub / config::CONFIG_FILENAME)).get(BLOCK).get("statuses"))) return "hub";
  return cfg.statuses.empty() ? "default" : "pack";
}

void check_name(const std::string& name) {
  // The added dot makes a line break at the very end count as a second line too. Unicode line
  // breaks such as U+2028 also split the name.
  bool plain = !trim(name).empty() && length(name) <= LONGEST_NAME && lines_unicode(name + ".").size() == 1;
  for (std::size_t pos = 0; plain && pos < name.size();) plain = !is_control(next_char(name, pos));
  if (!plain) {
    throw bad_field(400, "status " + literal(name) + " is not a valid name (1-60 characters on one line)",
                    "statuses");
  }
}

// The statuses come first, as transitions and renamings are looked up in them. Each fault becomes
// a refusal with status 400 that names the part of the model.
Workflow read_workflow(const Value& model) {
  if (model.get("statuses").list().empty())
    throw bad_field(400, "a workflow needs a list of statuses", "statuses");
  Workflow workflow;
  try {
    workflow.statuses = packs::_statuses_of(model.get("statuses"), "statuses", {}, true);
    packs::_require_anchor_stages(workflow.statuses, "statuses", {});
  } catch (const packs::PackError& error) {
    throw bad_field(400, error.message(), "statuses");
  }
  for (const StatusEntry& status : workflow.statuses) {
    check_name(status.name);
    std::ranges::for_each(status.aliases, check_name);
  }
  workflow.transitions =
      config::parse_transitions(model.get("transitions"), workflow.statuses, "transitions",
                                [](const std::string& text) { throw bad_field(400, text, "transitions"); });
  workflow.renamed = model.get("renamed").map();
  // Just the new name must be listed. An earlier name that the old table lacks matches nothing in
  // successor and has no effect.
  for (const auto& [earlier, now] : workflow.renamed) {
    if (!find_status(workflow.statuses, now.text()))
      throw bad_field(400, "unknown status " + literal(now), "renamed");
  }
  return workflow;
}

bool is_renamed(const Workflow& workflow, const StatusEntry* status) {
  return std::ranges::any_of(workflow.renamed, [&](const auto& renaming) {
    return find_status(workflow.statuses, renaming.second.text()) == status;
  });
}

/// The status as it stands in the edited table; null when it was removed.
const StatusEntry* successor(const Workflow& workflow, const StatusEntry& status) {
  const std::string name = folded(status.name);
  for (const auto& [earlier, now] : workflow.renamed) {
    if (folded(earlier) == name) return find_status(workflow.statuses, now.text());
  }
  // Without a renaming a status lives on under its name alone: an alias elsewhere does not count,
  // nor a name that a renamed status took. With To Test renamed to Done and nothing said of Done,
  // the old Done has no successor.
  const StatusEntry* same = find_status(workflow.statuses, name);
  return same && folded(same->name) == name && !is_renamed(workflow, same) ? same : nullptr;
}

struct Renamed {
  fs::path path;
  std::string from, to;
};

/// The cards whose word would put them into another status than theirs, each with the name that theirs has
/// now. Refuses a table that has no place for a card.
std::vector<Renamed> cards_to_rename(const Workflow& workflow, const Config& cfg) {
  std::vector<Renamed> cards;
  Map in_use;
  for (const CardRecord& card : counted_cards(cfg)) {
    const StatusEntry* status = find_status(cfg.status_table, card.status);
    if (!status) continue;
    // What the card's word means in the new table, against where its status went. With Done
    // renamed to Accepted and To Test to Done, a card with Done would now mean the former To Test,
    // while its own status is Accepted, so it is rewritten. A card with To Test stays if the new
    // Done has that alias, as both ways lead there.
    const StatusEntry* meant = find_status(workflow.statuses, card.status);
    const StatusEntry* own = successor(workflow, *status);
    // An alias was given to another status on purpose.
    const bool is_taken =
        meant && !own && is_renamed(workflow, meant) && folded(meant->name) == folded(card.status);
    // A lost word refuses the table even when its status was renamed, so an old name in use has to
    // stay as an alias or pass to another status.
    if (!meant || is_taken) {
      count(in_use, card.status);
    } else if (own && own != meant) {
      cards.push_back({card.path, card.status, own->name});
    }
  }
  if (in_use.empty()) return cards;
  // The message names the first word only; the payload has them all with their numbers.
  const auto& [name, number] = *in_use.begin();
  throw WorkflowError(409,
                      "status '" + name + "' is on " + text_form(number) +
                          " card(s) — keep it as an alias or move its cards first",
                      {{"inUse", in_use}});
}

std::string flow_list(const std::vector<std::string>& texts) {
  std::vector<std::string> items;
  for (const std::string& text : texts) items.push_back(yaml_item(text));
  return "[" + join(items, ", ") + "]";
}

std::string statuses_yaml(const Table& statuses) {
  std::string yaml;
  for (const StatusEntry& status : statuses) {
    // Both arrays have the same order, so totest, the third stage, is written as review. The stage
    // must be one of BUCKETS, or the index would pass the end.
    const auto stage = std::ranges::find(config::BUCKETS, status.stage) - config::BUCKETS.begin();
    yaml += "\n- { name: " + yaml_item(status.name) + ", stage: " + std::string(STAGE_WORDS[stage]) +
            ", progress: " + std::to_string(status.progress);
    if (!status.aliases.empty()) yaml += ", aliases: " + flow_list(status.aliases);
    if (status.wip) yaml += ", wip: " + std::to_string(*status.wip);
    yaml += " }";
  }
  return yaml;
}

/// Nothing without rules.
std::optional<std::string> transitions_yaml(const config::Transitions& transitions) {
  // Makes with_workflow remove the entry. A status with an empty list of followers is still a rule
  // and is written as [].
  if (transitions.empty()) return std::nullopt;
  std::string yaml;
  for (const auto& [status, followers] : transitions)
    yaml += "\n" + yaml_item(status) + ": " + flow_list(followers);
  return yaml;
}

// Edits the text entry by entry, so comments and other keys can stay. The trial and the real edit
// in write_lifecycle both use it.
std::string with_workflow(std::string text, const Workflow& workflow) {
  text = config::set_entry(text, BLOCK, "statuses", statuses_yaml(workflow.statuses));
  text = config::set_entry(text, BLOCK, "transitions", transitions_yaml(workflow.transitions));
  // What these said stands in the statuses now.
  text = config::set_entry(text, BLOCK, "synonyms", std::nullopt);
  return config::set_entry(text, BLOCK, "default_progress", std::nullopt);
}

std::string migration(const std::string& from, const std::string& to, std::string_view actor,
                      std::string_view surface) {
  // The second name brings its own blank and its word or arrow, as in " to Done".
  return "status migrated from " + from + to + " by " + std::string(actor) + " (" + std::string(surface) +
         ")";
}

void migrate_card(const Config& cfg, const CardRecord& card, const StatusEntry& target,
                  std::string_view actor, std::string_view surface) {
  Map changes{{"status", target.name}};
  // An arrow is read as a move between stages, and would give finished cards a new finish date.
  std::string move = " to " + target.name;
  // Within a stage the card keeps its progress: one at 7 stays at 7 from doing to In Progress. In
  // another stage it takes the progress of the target.
  if (cfg.status_entry(card.status).stage != target.stage) {
    changes.set("progress", target.progress);
    move = " → **" + target.name + "**";
  }
  mutate::edit_card(card.path, changes,
                    {.log = migration(card.status, move, actor, surface),
                     .reopens = card.bucket == "done" && target.stage != "done"});
}

}  // namespace

Value workflow_model(const Config& cfg, const fs::path& hub) {
  List statuses, stages, presets;
  Map transitions, usage, unlisted;
  for (const StatusEntry& status : cfg.status_table) {
    statuses.push_back(to_json(status));
    // Set to zero first, so that statuses without cards are shown too, in the order of the table.
    usage.set(status.name, 0);
  }
  for (const auto& [status, followers] : cfg.transitions) transitions.set(status, followers);
  for (std::size_t i = 0; i < STAGE_WORDS.size(); ++i) {
    stages.push_back(Map{{"id", config::BUCKETS[i]}, {"word", STAGE_WORDS[i]}});
  }
  for (const CardRecord& card : counted_cards(cfg)) {
    // An alias counts for its status. A draft goes into neither map, and other words are counted
    // as the card spells them.
    if (const StatusEntry* status = find_status(cfg.status_table, card.status)) {
      count(usage, status->name);
    } else if (folded(card.status) != DRAFT) {
      count(unlisted, card.status);
    }
  }
  if (cfg.pack) {
    for (const packs::WorkflowPreset& preset : cfg.pack->workflow_presets) presets.push_back(to_json(preset));
  }
  return Map{{"ok", true},           {"source", source_of(cfg, hub)},
             {"statuses", statuses}, {"transitions", transitions},
             {"stages", stages},     {"usage", usage},
             {"unlisted", unlisted}, {"presets", presets}};
}

void validate_workflow(const Value& model, const Config& cfg) { cards_to_rename(read_workflow(model), cfg); }

Value write_lifecycle(const fs::path& hub, const Value& model, std::string_view actor,
                      std::string_view surface) {
  // Taken before the configuration is loaded, so that the cards are checked against the very table
  // that the edit replaces.
  const std::lock_guard lock(config::config_lock(hub));
  const Config cfg = config::load_config(hub);
  const Workflow workflow = read_workflow(model);
  const std::vector<Renamed> cards = cards_to_rename(workflow, cfg);
  const auto edited = [&](const std::string& text) { return with_workflow(text, workflow); };
  try {
    // A table that cannot be written must not change cards.
    if (!cards.empty()) config::try_config_edit(hub, edited);
    // Cards go before the table: once that is stored, a word such as Done would already mean the
    // other status. If an edit fails here, the old table still stands and a new call can find the
    // cards that are left.
    parallel_for(cards.size(), [&](std::size_t i) {
      const auto& [path, from, to] = cards[i];
      // An agent may have moved the card on since it was found.
      const auto card_lock = locks::lock_card(path);
      const std::optional<CardRecord> card = cards::parse_card(cfg, path);
      if (!card || card->status != from) return;
      mutate::edit_card(path, {{"status", to}}, {.log = migration(from, " to " + to, actor, surface)});
    });
    const bool changed = config::edit_config(hub, edited);
    return Map{{"ok", true}, {"changed", changed || !cards.empty()}};
  } catch (const config::ConfigError& error) {
    throw WorkflowError(400, error.message());
  }
}

Value migrate_status(const fs::path& hub, const Config& cfg, std::string_view from, std::string_view to,
                     std::string_view actor, std::string_view surface) {
  const std::string old_word = folded(from);
  if (old_word.empty()) throw bad_field(400, "name the status to move cards from", "from");
  // May be null: cards can also be moved from a word that the table does not list.
  const StatusEntry* source = find_status(cfg.status_table, from);
  const StatusEntry* target = trim(to).empty() ? nullptr : find_status(cfg.status_table, to);
  if (!target) throw bad_field(400, "unknown status " + literal(to), "to");
  // Cards of a listed status cannot cross into review or closed. Moves within a stage pass, and so
  // do those from an unlisted word.
  if ((target->stage == "totest" || target->stage == "done") && source && source->stage != target->stage) {
    throw bad_field(
        409,
        "cards enter review and close one by one, with their evidence — choose a status of another stage",
        "to");
  }

  const std::lock_guard lock(config::config_lock(hub));
  // The name of a status takes its aliases along, but an alias stands for itself: "in progress"
  // also moves cards with doing, whereas "doing" moves just those.
  const bool with_aliases = source && folded(source->name) == old_word;
  const auto stays = [&](const CardRecord& card) {
    const bool meant =
        with_aliases ? find_status(cfg.status_table, card.status) == source : folded(card.status) == old_word;
    // Compares the exact spelling, so a card with an alias of the target is still rewritten to its
    // name, while one that has the name is left alone.
    return !meant || card.status == target->name;
  };
  std::vector<CardRecord> found = counted_cards(cfg);
  std::erase_if(found, stays);
  // One slot for each card, so that no two threads write to the same one and the order of the
  // cards is kept. Slots of skipped cards stay null and are dropped at the end.
  List keys(found.size());
  parallel_for(found.size(), [&](std::size_t i) {
    // An agent may have moved the card on since it was found.
    const auto card_lock = locks::lock_card(found[i].path);
    const std::optional<CardRecord> card = cards::parse_card(cfg, found[i].path);
    if (!card || stays(*card)) return;
    migrate_card(cfg, *card, *target, actor, surface);
    keys[i] = card->key;
  });
  std::erase_if(keys, std::mem_fn(&Value::is_null));
  return Map{{"ok", true}, {"migrated", keys.size()}, {"cards", keys}};
}

}  // namespace tarnvel::workflow
