/*
 * Changes existing cards and nodes: gives them another parent, deletes nodes, settles a flagged
 * scope and overrides a status. Each of these operations takes the hub's config lock, finds its
 * card, makes its refusals and then edits the card's core fields together with a log entry. A new
 * parent may also move the card's file or folder, after which the links to stored files are
 * rewritten for the new depth. Deleting detaches the cards below first and leaves a mark that
 * keeps the key taken.
 */
#include <algorithm>
#include <mutex>
#include <set>
#include <utility>

#include "tarnvel/base/console.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/nodes/shared.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/core/request.h"

namespace tarnvel::nodes {

namespace {

using cards::CardRecord;

/// Takes a key away from a card that has `value` there, with a log entry in any case.
void clear(const fs::path& card, const std::string& key, std::string_view value, std::string_view log,
           const Author& author) {
  // A card without the value may still be affected, such as one that merely lies in a deleted
  // node's folder, so it gets the log entry alone.
  if (value.empty()) return _stamp_log(card, log, author.today);
  // In a block written on one line the key has no line of its own.
  if (!mutate::remove_core_field(card, key, log, author.today)) {
    // Leaves the key in place with an empty value, which the callers treat like a missing one.
    mutate::set_core_fields(card, {{key, ""}}, log, author.today);
  }
}

void remove_empty(const fs::path& folder, const fs::path& section) {
  // A section's own folder stays, even when its last card has gone.
  if (folder == section) return;
  remove_leftovers(folder);
  std::error_code ignored;  // it is not empty
  fs::remove(folder, ignored);
}

// ---- Moving cards

/// What moves with a card: its file, with a Story its folder. Nothing when that folder is the section's own,
/// holds another node or the target.
std::optional<fs::path> moving_part(const Config& cfg, const Located& what, const fs::path& target) {
  if (!what.card.node) return what.card.path;
  const fs::path folder = what.card.path.parent_path();
  // below() also matches when both paths are equal. A folder cannot be moved into itself, and a
  // card that already lies in the target folder needs no move.
  if (folder == cfg.cards / what.section || below(target, folder)) return std::nullopt;
  // Another node anywhere inside would be dragged along with this one, so the whole folder is
  // searched, at any depth and not just beside the card.
  for (const cards::SectionCards& section : cards::collect(cfg)) {
    for (const CardRecord& card : section.cards) {
      if (card.node && card.path != what.card.path && below(card.path, folder)) return std::nullopt;
    }
  }
  return folder;
}

/// The card's links to stored files, as seen from its new folder.
void relink(const Config& cfg, const fs::path& card, const fs::path& old_folder) {
  const std::string files = path_text(cfg.files);
  // For a card in `cards/backend/pay/later` this is `../../../_files/`, and after a move to
  // `cards/web` it becomes `../_files/`. Moves between folders of equal depth give the same text
  // twice and need no edit. Without a relative path the full one is used.
  const std::string before = relative(files, path_text(old_folder)).value_or(files) + "/";
  const std::string after = relative(files, path_text(card.parent_path())).value_or(files) + "/";
  if (before == after) return;
  const auto lock = locks::lock_card(card);
  const fs::path file = resolve(card);
  const std::string old_text = read_bytes(file);
  std::string text;
  std::size_t from = 0;
  // Searching for `../../../_files/` also hits the tail of `../../../../_files/`, at offset 3.
  // That hit is copied as it stands, and the search goes on behind it.
  for (std::size_t at; (at = old_text.find(before, from)) != std::string::npos; from = at + before.size()) {
    // Behind a slash it is the end of another path.
    const bool whole = at == 0 || old_text[at - 1] != '/';
    text.append(old_text, from, at - from).append(whole ? after : before);
  }
  text.append(old_text, from);
  if (text == old_text) return;
  write_own(file, text);
  const std::string shown = fold_newlines(text);
  const std::string shown_before = fold_newlines(old_text);
  // Links outside the request section need no note; one inside it counts as a change to the
  // request and is recorded as a person's edit.
  if (!request::request_changed(shown_before, shown)) return;
  try {
    request::note_human_edit(card, request::request_section(shown)->block,
                             request::request_section(shown_before)->block);
  } catch (const OsError& error) {
    // Only links are at stake, and the card has its new place.
    swallowed("An agent's job may turn back the links in " + path_text(card), error);
  }
}

/// All cards that were moved with the file or folder `from`.
void relink_moved(const Config& cfg, const fs::path& from, const fs::path& to) {
  for (const cards::SectionFiles& section : cards::section_files(cfg)) {
    for (const fs::path& card : section.files) {
      const auto rest = below(card, to);
      // An empty rest means that the moved thing was the card file itself, so `from` is its old
      // path. With a moved folder, `from / rest` is where the card lay before; in both cases the
      // parent is the old folder that its links were relative to.
      if (rest) relink(cfg, card, (rest->empty() ? from : from / *rest).parent_path());
    }
  }
}

/// Whether the card counts as part of a node because of where it lies.
bool lies_in_node(const Config& cfg, const Located& what) {
  const std::string above = what.card.node ? outer_type(cfg) : inner_type(cfg);
  return what.card.type != above &&
         !enclosing_node(cfg, what.section, what.card.path.parent_path(), above).empty();
}

// Two pairings are allowed: a plain card below an inner node, and an inner node below an outer
// one. An outer node therefore fits nowhere.
bool fits_below(const Config& cfg, const CardRecord& card, const CardRecord& parent) {
  if (!card.node) return takes_cards(cfg, parent);
  return parent.node && card.type == inner_type(cfg) && parent.type == outer_type(cfg);
}

// ---- Cards below a node

/// The cards that have this node as their parent, or lie in its folder without another node between.
std::vector<CardRecord> directly_below(const Config& cfg, const CardRecord& node) {
  // Parents are compared in upper case, and in every section, since a card may name a parent that
  // lies elsewhere.
  const std::string node_key = upper(node.key);
  std::vector<CardRecord> found;
  for (cards::SectionCards& section : cards::collect(cfg)) {
    std::set<std::string> keys;
    const auto tree = hierarchy::build_section(cfg, section.section, section.cards);
    const auto epic = std::ranges::find(tree.epics, node.key, &hierarchy::EpicEntry::key);
    for (const hierarchy::StoryEntry& story : tree.stories) {
      const bool below_epic = epic != tree.epics.end() && story.epic == epic->id;
      // Below an outer node, a Story that has a card of its own counts as that one card, and its
      // cards stay with it. An epic with one Story that holds three cards thus has one card
      // directly below it.
      if (below_epic && story.key) {
        keys.insert(*story.key);
      } else if (below_epic || story.key == node.key) {
        // Either a Story folder without a node below the outer node, whose cards then count
        // directly, or the node asked for is itself this Story.
        keys.insert(story.keys.begin(), story.keys.end());
      }
    }
    for (CardRecord& card : section.cards) {
      if (card.path == node.path) continue;
      if (keys.contains(card.key) || card.parent == node_key) found.push_back(std::move(card));
    }
  }
  return found;
}

}  // namespace

void _stamp_log(const fs::path& card, std::string_view text, std::optional<Date> today) {
  mutate::append_log(card, text, today);
}

bool takes_cards(const Config& cfg, const CardRecord& parent) {
  return parent.node && parent.type == inner_type(cfg);
}

// Refusals come first, while nothing has been changed. Then the card is edited at its old place,
// its file or folder is renamed, and links are rewritten last, because they depend on the new
// place. An empty `parent` detaches the card.
Map reparent(const Config& cfg, std::string_view key, std::string_view parent, const Author& author,
             bool move) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  const Located card = card_to_change(cfg, key);
  const std::string card_key = upper(card.card.key), parent_key = upper(trim(parent));
  // Without a parent, the card goes to the top folder of its section.
  fs::path target = cfg.cards / card.section;
  bool elsewhere = false;
  if (!parent_key.empty()) {
    const auto [above, section] = find_card(cfg, parent_key);
    if (!above) throw _refuse(404, "unknown parent " + parent_key, "parent");
    if (!fits_below(cfg, card.card, *above)) {
      throw _refuse(409, card_key + " cannot go under " + parent_key, "parent");
    }
    elsewhere = section != card.section;
    if (elsewhere && !move) {
      throw _refuse(409, parent_key + " lies in section " + section + " — move the card", "move");
    }
    target = above->path.parent_path();
  }

  // A detached card stays where it is unless its place would go on making it part of a node. A
  // card in a plain folder without a Story above it is such a case.
  if (parent_key.empty()) move = move && lies_in_node(cfg, card);
  const auto from = move ? moving_part(cfg, card, target) : std::nullopt;
  // Within one section a card can get its parent without moving. Across sections it cannot, so
  // here a missing movable part is a refusal and not a quiet skip.
  if (elsewhere && !from) throw _refuse(409, card_key + " has no folder of its own that could move", "key");
  // A part that already lies directly in the target folder stays; otherwise the check for an
  // existing name would find the part itself.
  const bool moves = from && from->parent_path() != target;
  const fs::path to = moves ? target / from->filename() : fs::path();
  if (moves && tarnvel::exists(to)) {
    throw _refuse(409, to.filename().string() + " exists in the target folder", "key");
  }

  fs::path file = card.card.path;
  // An edit that has read the card at its old place would make it anew there.
  auto card_lock = locks::lock_card(file);
  const fs::path stored = resolve(file);
  // Kept for the case that the rename fails: writing it back undoes both the new parent and its
  // log entry.
  const std::string old_text = read_bytes(stored);
  if (parent_key.empty()) {
    clear(file, "parent", card.card.parent, "detached by " + author.actor, author);
  } else {
    mutate::set_core_fields(file, {{"parent", parent_key}},
                            "moved under " + parent_key + " by " + author.actor, author.today);
  }
  if (moves) {
    const std::error_code error = rename_entry(*from, to);
    if (error) {
      write_own(stored, old_text);
      throw_os_error(error.value(), path_text(to));
    }
    // relink() takes the lock of each card it edits, under the card's new path, so the lock on the
    // old path is released first.
    card_lock.unlock();
    relink_moved(cfg, *from, to);
    // When the file itself moved, `to` is the card; when its folder moved, the card keeps its file
    // name inside `to`.
    file = *from == file ? to : to / file.filename();
    remove_empty(from->parent_path(), cfg.cards / card.section);
  }
  return {
      {"key", card.card.key}, {"parent", parent_key}, {"path", shown_path(file, cfg.root)}, {"moved", moves}};
}

Map delete_(const Config& cfg, std::string_view key, const Author& author, bool force) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  const Located node = node_to_change(cfg, key);
  const std::string node_key = upper(node.card.key);
  const std::vector<CardRecord> left = directly_below(cfg, node.card);
  if (!left.empty() && !force) {
    throw _refuse(409, node_key + " still has " + std::to_string(left.size()) + " card(s) below it", "key");
  }
  List detached;
  // Done before the node's file goes, so a failure here leaves the node in place. Cards that name
  // no parent get the log entry too.
  for (const CardRecord& card : left) {
    clear(card.path, "parent", card.parent, node_key + " deleted by " + author.actor, author);
    detached.push_back(card.key);
  }
  const fs::path& file = node.card.path;
  const auto card_lock = locks::lock_card(file);
  NewFiles made;
  // The mark for the taken key is made before the file is removed. If the removal fails, keep() is
  // not reached and the mark does not stay.
  keep_taken(cfg, node_key, "was deleted by " + author.actor + "; no other card gets its key", made);
  if (std::error_code error; !fs::remove(file, error)) throw_os_error(error.value(), path_text(file));
  made.keep();
  remove_empty(file.parent_path(), cfg.cards / node.section);
  return {{"key", node.card.key}, {"deleted", shown_path(file, cfg.root)}, {"detached", detached}};
}

Map keep_scope(const Config& cfg, std::string_view key, const Author& author) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  const CardRecord card = node_to_change(cfg, key).card;
  if (!hierarchy::scope_changed(card)) throw _refuse(409, upper(card.key) + " is not flagged", "key");
  const std::string day = replan_watch::keep_date(cfg, card.key);
  // Reads like `the scope change of 2025-03-02`, or without a day when none is found.
  const std::string change = "the scope change" + (day.empty() ? "" : " of " + day);
  clear(card.path, "scope", card.scope, "plan kept by " + author.actor + " after " + change, author);
  return {{"key", card.key}, {"scope", ""}};
}

Map set_override(const Config& cfg, std::string_view key, const Value& status, const Author& author) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  const CardRecord card = node_to_change(cfg, key).card;
  // These are the values for an empty status: it clears the override by setting the node back to
  // Draft.
  std::string name = "Draft", log = "override cleared by " + author.actor;
  if (const std::string wanted = trimmed_text(status); !wanted.empty()) {
    // Both sides are compared in lower case, but the listed spelling is stored: ` parked ` becomes
    // `Parked`.
    const auto known = std::ranges::find(config::NODE_OVERRIDES, lower(wanted), lower);
    if (known == config::NODE_OVERRIDES.end()) {
      throw _refuse(400, "unknown override '" + wanted + "' — Parked, Cancelled or Closed", "status");
    }
    name = *known;
    // An agent's run may be going on: this entry tells its guard that a person closed the node.
    log = cfg.status_entry(name, card.type).stage == "done"
              ? "ACCEPTED → **" + name + "** by " + author.actor + " (override)"
              : "override " + name + " by " + author.actor;
  }
  mutate::set_core_fields(card.path, {{"status", name}}, log, author.today);
  return {{"key", card.key}, {"status", name}};
}

}  // namespace tarnvel::nodes
