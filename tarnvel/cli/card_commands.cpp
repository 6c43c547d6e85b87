/*
 * Creates, claims and classifies cards. The handlers take their hub from hub_to_change(), check
 * the request and leave the writing to the core modules. A claim is checked and written under the
 * card's lock, then committed and pushed after the lock is released. A new card gets its key and
 * its file while the configuration lock is held. Classifying compares with the stored values
 * first, so repeating it changes nothing.
 */
#include <algorithm>
#include <iostream>
#include <iterator>
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/cli/families.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/change_class.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/hub_commit.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/core/sharing.h"

namespace tarnvel::cli {

namespace {

// A returned pair has its card set, so callers dereference `first` without a test. A key that
// several cards share is refused before the lookup, which could otherwise settle on one of them;
// explain_missing gets the chance to throw a more exact reason before the general error.
nodes::FoundCard known_card(const config::Config& cfg, const std::string& key) {
  nodes::require_single(cfg, key);
  nodes::FoundCard found = nodes::find_card(cfg, key);
  if (found.first) return found;
  nodes::explain_missing(cfg, key);
  throw ValueError("unknown card " + key);
}

/// On a line below a reply, so that a mistyped key is noticed.
std::string title_of(const cards::CardRecord& card) {
  const std::string title = one_line(trimmed_text(card.task, card.story));
  return title.empty() ? "" : "\n  " + title;
}

/// Refuses what would be lost or spread with the claim.
void require_startable(const config::Config& cfg, const cards::CardRecord& card) {
  // These checks come before the claim is written, so a refusal leaves the card file as it was.
  nodes::require_single(cfg, card.key);
  merges::require_chosen(card.path);
  const std::string obstacle = merges::obstacle(card.path);
  if (!obstacle.empty()) throw ValueError(card.key + " was not started: " + obstacle);
}

/// Commits the claim and pushes it. One that was made before may be shared by now.
void share_claim(const fs::path& hub, const mutate::CardStartResult& start) {
  // Only the card's own file is named for the commit; other changes in the hub stay uncommitted.
  const auto commit = hub_commit::commit_and_push(hub, {start.path}, start.key + ": " + start.reason,
                                                  {.author = identity::author(hub), .hub_only = true});
  // Relies on the wording of the note, as the next test does. If hub_commit phrases "nothing to
  // commit" or "not a git repo" differently, a repeated start prints other lines.
  const bool was_committed = start.already && commit.note.starts_with("nothing to commit");
  const bool is_old =
      was_committed ? !sharing::is_unpushed(start.path) : commit.note.starts_with("not a git repo");
  // A repeated start stays silent when there is nothing left to share: the claim was committed and
  // is no longer unpushed, or there is no repository at all. If the claim is committed only now,
  // or still waits for a push, the reply goes on.
  if (start.already && is_old) return;
  std::cout << (commit.pushed   ? "committed and pushed, with every earlier commit of this branch"
                : was_committed ? "committed before, and not pushed yet"
                                : commit.note)
            << "\n";
  const std::string branch = sharing::branch_note(hub);
  if (!branch.empty()) std::cout << "⚠ " << branch << "\n";
  // A commit that is held back gets its note above but no commands for sharing.
  const bool waits = was_committed || (commit.committed && !commit.pushed && !commit.is_held);
  const auto unshared = waits ? sharing::unshared(hub) : std::nullopt;
  if (!unshared) return;
  std::cout << "Nobody else sees the claim yet. To share it:\n";
  for (const std::string& command : unshared->commands) std::cout << "      " << command << "\n";
  for (const std::string& note : unshared->notes) {
    if (note != branch) std::cout << "   " << note << "\n";
  }
  std::cout << "If the card then has another assignee, that one was quicker: leave it to them.\n";
}

/// What may be wrong with a claim that succeeds.
void print_doubts(const config::Config& cfg, const mutate::CardStartResult& start, const std::string& actor) {
  // A card in review or sent back is nobody's by its status, yet somebody may count on it.
  if (!start.holder.empty() && lower(start.holder) != lower(actor)) {
    std::cout << "⚠ it was assigned to " << start.holder << "\n";
  }
  for (const cards::SectionCards& section : cards::collect(cfg)) {
    if (section.section != start.section) continue;
    // Staleness is worked out from the whole section, since the changed scope may stand on the
    // story above the card and not on the card itself.
    if (contains(hierarchy::build_section(cfg, section.section, section.cards).scope_stale, start.key)) {
      std::cout
          << "⚠ the scope has changed since it was planned: ask whether to re-plan before you build it\n";
    }
  }
}

int start(const Call& call) {
  const fs::path hub = call.hub_to_change();
  const config::Config cfg = config::load_config(hub);
  const std::string actor = identity::actor(hub);
  std::string title;
  std::unique_lock<locks::FolderMutex> lock;  // a person may accept the card just now
  // A key that is not found skips these checks; start_card then reports it.
  if (const auto found = nodes::find_card(cfg, call.word(0)).first) {
    require_startable(cfg, *found);
    lock = locks::lock_card(found->path);
    // Read again under the lock, because the copy in `found` dates from before it and the card may
    // have been accepted since. If it no longer parses, the earlier copy serves.
    const cards::CardRecord card = cards::parse_card(cfg, found->path).value_or(*found);
    if (card.bucket == "done") throw ValueError(card.key + " is accepted — a person reopens it on the board");
    title = title_of(card);
  }
  const auto start = mutate::start_card(cfg, call.word(0), actor, call.has("--take"));
  // Released once the claim is written, so that nobody waits for the card while git commits and
  // pushes.
  if (lock) lock.unlock();
  if (start.refused) {
    std::cerr << "✘ " << start.key << " is held by " << start.holder << " since " << start.since
              << " — --take takes it over" << title << "\n";
    return 1;
  }
  // The actor already holds the card. Sharing is still tried, since an earlier push may have
  // failed.
  if (start.already) {
    std::cout << "· " << start.key << " → " << start.previous.status << " · " << start.holder << title
              << "\n";
    share_claim(hub, start);
    return 0;
  }
  std::cout << "✔ " << start.key << " → " << start.status << " · " << actor << title << "\n";
  share_claim(hub, start);
  print_doubts(cfg, start, actor);
  return 0;
}

int classify(const Call& call) {
  const auto cfg = config::load_config(call.hub_to_change());
  // Gives back the normal form, so "FIX" becomes "fix", or an empty string for an unknown kind.
  // The option is dereferenced untested, here and below, so a handler must not run without its
  // required options.
  const std::string kind = change_class::valid_kind(*call.value("--kind"), &cfg);
  if (kind.empty()) throw UsageError("--kind is one of: " + join(change_class::kinds_of(&cfg), ", "));
  const std::string user_facing = change_class::valid_user_facing(*call.value("--user-facing"));
  if (user_facing.empty()) throw UsageError("--user-facing is yes or no");

  const auto card = known_card(cfg, call.word(0)).first;
  if (card->node) {
    throw ValueError(card->key + " is a " + cfg.tier_label(card->type) +
                     " node — classify the cards below it");
  }
  merges::require_chosen(card->path);
  // The stored values are normalized as well, so a difference in spelling alone is no reason to
  // write. Skipping the edit also keeps a second log line out of the card.
  const bool stored = change_class::valid_kind(card->changeClass, &cfg) == kind &&
                      change_class::valid_user_facing(card->userFacing) == user_facing;
  if (!stored) {
    mutate::edit_card(card->path, {{"changeClass", kind}, {"userFacing", user_facing}},
                      {.log = change_class::log_line(kind, user_facing),
                       .valid_change_kinds = change_class::kinds_of(&cfg)});
  }
  std::cout << (stored ? "· " : "✔ ") << card->key << " · " << kind << " · "
            << (user_facing == "yes" ? "user-facing" : "not user-facing") << title_of(*card) << "\n";
  return 0;
}

/// The words of the person who asks for the card; without any, placeholders will stand there.
playbooks::CardRequest request_of(const Call& call, const std::string& actor) {
  const auto source = call.value("--request");
  if (!source) {
    if (call.has("--by")) throw UsageError("--by names the author of a --request");
    return {};
  }
  // A single dash reads standard input to its end; anything else is taken as the path of a file.
  const std::string words =
      *source == "-" ? decode_strict({std::istreambuf_iterator<char>(std::cin), {}}) : read_text(*source);
  if (trim(words).empty()) throw ValueError("the --request holds no words");
  return playbooks::RequestInput{call.value("--by").value_or(actor), date_text(today()), words};
}

/// What `--type` may be.
std::vector<std::string> type_ids(const config::Config& cfg) {
  // Hierarchy types come first, then those of the pack that are not in the list yet, so an id that
  // both define appears once in the error message.
  std::vector<std::string> ids;
  for (const config::Tier& tier : cfg.hierarchy) ids.push_back(tier.type);
  if (!cfg.pack) return ids;
  for (const packs::PackCardType& type : cfg.pack->card_types) {
    if (!contains(ids, type.id)) ids.push_back(type.id);
  }
  return ids;
}

/// A card that people and agents work on, below `--parent` or in a story of its own.
fs::path new_work_card(const Call& call, const config::Config& cfg, const std::string& key,
                       const playbooks::CardRequest& request) {
  playbooks::CardOptions options{
      .task = *call.value("--task"), .functional = call.has("--functional"), .request = request};
  options.layer = call.value("--layer").value_or(options.layer);
  if (const auto hours = call.number("--hours")) {
    // Zero is accepted as an estimate.
    if (*hours < 0) throw UsageError("--hours cannot be below zero");
    options.hours = *hours;
  }

  const std::string type = call.value("--type").value_or(cfg.hierarchy_leaf);
  const packs::PackCardType* card_type = playbooks::card_type_of(cfg, type);
  // Only a type that the caller typed must exist. The default leaf may have no definition, and the
  // card is then made without one.
  if (call.has("--type") && !card_type) {
    throw ValueError("this hub has no card type '" + type + "' — it has " + join(type_ids(cfg), ", ") +
                     "; an ordinary card needs no --type");
  }
  // A functional card carries just the id of its type, any other card the whole definition; the
  // two fields are never both set here.
  if (card_type && options.functional) options.type_id = card_type->id;
  if (!options.functional) options.card_type = card_type;

  std::string section = call.value("--section").value_or(""), story = call.value("--story").value_or("");
  // Turned into the folder name before the comparison with the parent's section, so "WEB" agrees
  // with a parent in "web".
  if (!section.empty()) section = playbooks::section_folder(cfg, section);
  if (const auto parent_key = call.value("--parent")) {
    const auto [parent, its_section] = known_card(cfg, upper(*parent_key));
    if (!nodes::takes_cards(cfg, *parent)) {
      const std::string hint =
          cfg.hierarchy.empty() ? "" : " — only under a " + cfg.tier_label(cfg.hierarchy.back().type);
      throw ValueError(key + " cannot go under " + parent->key + hint);
    }
    if (!section.empty() && section != its_section) {
      throw ValueError(parent->key + " lies in section " + its_section);
    }
    // Below a parent, section, story and folder all follow the parent, and a --story from the call
    // gives way to the parent's task.
    section = its_section;
    story = trimmed_text(parent->task, parent->story);
    options.parent = parent->key;
    options.card_dir_override = parent->path.parent_path();
  }
  return playbooks::card_new(cfg, key, section, story, options);
}

int create(const Call& call) {
  const config::Config cfg = config::load_config(call.hub_to_change());
  const std::string actor = identity::actor(cfg.root), type = call.value("--type").value_or("");
  // Decides which of two ways the card is made. Case is folded, so "Story" matches the tier
  // "story"; a call without --type makes a work card.
  const bool node =
      std::ranges::any_of(cfg.hierarchy, [&](const auto& tier) { return folded(tier.type) == folded(type); });
  // Usage is checked before request_of, which might otherwise wait on standard input for a call
  // that is refused anyway.
  if (!call.has("--section") && !call.has("--parent")) throw UsageError("--section or --parent is needed");
  if (call.has("--request") && !node && !call.has("--functional")) {
    throw UsageError("a --request needs --functional, or a --type of the hierarchy");
  }
  const playbooks::CardRequest request = request_of(call, actor);

  const std::set<std::string> taken = nodes::_taken(cfg);
  // Held to the end of the function, across the choice of the key and the writing of the file.
  const std::lock_guard lock(config::config_lock(cfg.root));
  // With K-1 and ST-1 present, a call without a key gets K-2, while asking for "k-1" fails as
  // already used.
  const std::string key = trim(call.word(0)).empty() ? nodes::next_key(cfg, "", taken)
                                                     : nodes::free_key(cfg, call.word(0), &taken);
  const fs::path card =
      node ? nodes::new_node(cfg, type, key, call.value("--section").value_or(""), *call.value("--task"),
                             {actor}, call.value("--parent").value_or(""), request, &taken)
           : new_work_card(call, cfg, key, request);
  // The path stands alone on standard output, so a script can take it as it is; the notice about
  // the hub goes to standard error.
  std::cout << path_text(card) << "\n";
  return 0;
}

constexpr Command COMMANDS[] = {
    {"card new",
     "[KEY] --task T [--section S] [--parent P] [--story S] [--hours N] [--layer L] [--type T] "
     "[--functional] [--by WHO] [--request FILE|-]",
     "make a card; prints its path", create},
    {"card start", "KEY [--take]", "claim a card; commits that and pushes the hub's commits", start},
    {"card classify", "KEY --kind K --user-facing yes|no", "store what kind of change a card makes",
     classify},
};

}  // namespace

Commands card_commands() { return COMMANDS; }

}  // namespace tarnvel::cli
