/*
 * Creates nodes and the cards below them. A single node is placed, rendered and written by way of
 * create_node(), either in a folder of its own or in one that already holds cards. A breakdown
 * reads and checks its whole plan first, finds or makes the Story for each entry, hands out all
 * keys and then writes the cards one by one. NewFiles keeps track of what has been made, and
 * keep() comes last, so that a failure half way leaves nothing behind. Everything after the lock
 * relies on it: keys and folders found free must still be free when they are written.
 */
#include <algorithm>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/nodes/shared.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::nodes {

namespace {

using cards::CardRecord;
using playbooks::NoRequest;
using playbooks::RequestInput;

/// The request with links in place of the hub's own files, for a card in `folder`.
NodeRequest linked(const Config& cfg, NodeRequest request, const std::string& folder) {
  auto* input = std::get_if<RequestInput>(&request);
  if (!input) return request;
  for (Value& attachment : input->attachments) {
    const std::string stored = attachment.text();
    // Entries that are not files of the hub keep their plain text, and so do paths that lead out
    // of it, such as `../x`.
    if (stored.empty() || !is_file(cfg.root / stored) || !is_inside(cfg.root / stored, cfg.root)) continue;
    const auto [name, href] = request::attachment_link(stored, folder);
    attachment = Map{{"name", name}, {"href", href}};
  }
  return request;
}

/// An entry of a breakdown.
struct PlannedCard {
  // `story` matters below an outer node alone; `depends` holds names as they were given, which
  // dependencies() resolves later.
  std::string title, layer, summary, story;
  const packs::PackCardType* type = nullptr;
  std::optional<double> hours;
  std::vector<std::string> depends;
};

// Touches no file, so a plan with a bad entry is refused as a whole. Entries are counted from 1 in
// the messages.
std::vector<PlannedCard> read_plan(const Config& cfg, const List& entries) {
  const auto refuse = [](const std::string& text) { return _refuse(400, text, "cards"); };
  if (entries.empty() || !std::ranges::all_of(entries, &Value::is_map)) {
    throw refuse("cards must be a non-empty list of {title, hours}");
  }
  std::vector<PlannedCard> plan;
  for (const Value& entry : entries) {
    const std::string which = "card " + std::to_string(plan.size() + 1);
    PlannedCard card;
    card.title = collapse(field_text(entry.get("title"), field_text(entry.get("task"))));
    if (card.title.empty()) throw refuse(which + ": a title is required");
    // Missing or empty hours leave the field unset, and the card then gets the default of
    // CardOptions. Text that is no number gives nullopt, which value_or(0) turns into the same
    // refusal as 0 or a negative number.
    if (const Value& hours = entry.get("hours"); mutate::_has_value(hours)) {
      card.hours = parse_finite(text_form(hours));
      if (card.hours.value_or(0) <= 0) throw refuse(which + ": hours must be a number above 0");
      // Hours out of range are not refused but moved to the nearest bound: 100 becomes 24 when
      // that is the maximum.
      card.hours = clamp(*card.hours, cfg.est_min, cfg.est_max);
    }
    const std::string type = trimmed_text(entry.get("type"), cfg.hierarchy_leaf);
    // May stay null when the pack has no card of the leaf type. That is refused just for a type
    // the entry names itself, as are the types of nodes.
    card.type = playbooks::card_type_of(cfg, type);
    if (truthy(entry.get("type")) && (!card.type || contains(cfg.hierarchy_types, card.type->id)))
      throw refuse(which + ": this hub has no cards of type " + literal(type));
    card.layer = trimmed_text(entry.get("layer"), "backend");
    card.summary = trimmed_text(entry.get("summary"));
    card.story = collapse(field_text(entry.get("story")));
    if (truthy(entry.get("depends"))) card.depends = mutate::_as_list(entry.get("depends"));
    plan.push_back(std::move(card));
  }
  return plan;
}

/// The Story that new cards belong to.
struct Story {
  std::string key, title, section;
  fs::path folder;
};

Story story_of(const CardRecord& card, const std::string& section) {
  return {upper(card.key), trimmed_text(card.task, card.story), section, card.path.parent_path()};
}

/// The Stories below an outer node by their folded titles.
std::map<std::string, Story> stories_below(const Config& cfg, const Located& outer) {
  std::map<std::string, Story> stories;
  for (const CardRecord& card : descendants(cfg, outer.card.key)) {
    if (!card.node || card.type != inner_type(cfg)) continue;
    const std::string path = below(card.path, cfg.cards).value_or("");
    // The section is the first folder below the cards: `backend/pay/later/st-1.md` gives
    // `backend`. emplace() keeps the first of two Stories with the same title.
    stories.emplace(folded(card.task), story_of(card, path.substr(0, path.find('/'))));
  }
  return stories;
}

// Leaves keep() to the caller, so that a breakdown can still undo the Stories it has made when a
// later card fails.
void write_node(const Config& cfg, const Placement& place, std::string_view title, const Author& author,
                const NodeRequest& request, NewFiles& made) {
  std::string text = playbooks::node_text(cfg, place.key, place.section, place.type, collapse(title),
                                          place.parent, linked(cfg, request, node_rel_dir(cfg, place.file)));
  if (std::holds_alternative<NoRequest>(request)) {
    constexpr std::string_view NO_LABELS = "\n  labels: []\n";
    // node_text() has to write the empty labels in exactly this form. Without a match, replace()
    // would get npos and throw std::out_of_range.
    text.replace(text.find(NO_LABELS), NO_LABELS.size(),
                 "\n  labels: [" + std::string(playbooks::AGENT_AUTHORED_LABEL) + "]\n");
  }
  made.make_folders(place.dir);
  made.create(place.file, mutate::_with_log(well_formed(text), "created by " + author.actor, author.today));
}

fs::path create_node(const Config& cfg, const Placement& place, std::string_view title, const Author& author,
                     const NodeRequest& request) {
  NewFiles made;
  write_node(cfg, place, title, author, request, made);
  made.keep();
  return place.file;
}

/// Gives every entry its Story: the node itself, else the one of that title below it, made when missing.
std::vector<Story> stories_of(const Config& cfg, const Located& node, const std::vector<PlannedCard>& plan,
                              const Author& author, Keys& keys, NewFiles& made) {
  const Story top = story_of(node.card, node.section);
  // Below an inner node the entries' own `story` is ignored: every card goes to the node itself.
  if (node.card.type != outer_type(cfg)) return std::vector(plan.size(), top);
  std::vector<Story> found;
  auto stories = stories_below(cfg, node);
  for (const PlannedCard& card : plan) {
    // A missing title is entered at once with an empty Story, which is filled in below. Later
    // entries with the same title find it there, so two cards for `Pay now` share one new Story.
    const auto [story, missing] = stories.try_emplace(folded(card.story));
    if (missing) {
      Placement place = {
          inner_type(cfg), keys.next(), node.section, top.key, free_folder(top.folder, card.story), {}};
      place.file = place.dir / (lower(place.key) + ".md");
      write_node(cfg, place, card.story, author, NoRequest{}, made);
      story->second = {place.key, card.story, place.section, place.dir};
    }
    found.push_back(story->second);
  }
  return found;
}

/// The keys that an entry's `depends` stands for: titles of the plan, or cards of the hub; others are
/// dropped.
std::vector<std::string> dependencies(const PlannedCard& card,
                                      const std::map<std::string, std::string>& key_of) {
  std::vector<std::string> keys;
  for (const std::string& name : card.depends) {
    const auto key = key_of.find(folded(name));
    // A card whose title is also named in its own `depends` must not wait for itself.
    const bool itself = folded(name) == folded(card.title);
    if (key != key_of.end() && !itself) keys.push_back(key->second);
  }
  return keys;
}

}  // namespace

fs::path new_node(const Config& cfg, std::string_view type, std::string_view key, std::string_view section,
                  std::string_view title, const Author& author, std::string_view parent,
                  const NodeRequest& request, const std::set<std::string>* taken) {
  // Taken before _placement(), which checks that the key is unused; the lock has to last until the
  // file exists.
  const std::lock_guard lock(config::config_lock(cfg.root));
  return create_node(cfg, _placement(cfg, type, key, section, title, parent, {}, taken), title, author,
                     request);
}

fs::path promote(const Config& cfg, std::string_view section, std::string_view folder, std::string_view type,
                 std::string_view key, std::string_view title, const Author& author,
                 const NodeRequest& request) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  // No parent is passed on: it follows from the folder, as when `pay/now` lies in the folder of an
  // epic.
  const Placement place = _placement(cfg, type, key, section, title, {}, std::string(folder));
  return create_node(cfg, place, title, author, request);
}

std::vector<fs::path> breakdown(const Config& cfg, std::string_view node_key, const List& cards,
                                const Author& author) {
  const std::lock_guard lock(config::config_lock(cfg.root));
  const std::vector<PlannedCard> plan = read_plan(cfg, cards);
  const Located node = node_to_change(cfg, node_key, "story");
  // An epic cannot hold plain cards, so each entry must say which Story it is for. This is checked
  // before any Story is made.
  if (node.card.type == outer_type(cfg)) {
    const auto lost = std::ranges::find(plan, "", &PlannedCard::story);
    if (lost != plan.end()) {
      throw _refuse(400, "card " + std::to_string(lost - plan.begin() + 1) + ": name its story", "cards");
    }
  }

  const std::set<std::string> taken = _taken(cfg);
  std::map<std::string, std::string> key_of;  // by folded title or key
  // Keys go in before titles. A planned title that reads like an existing key therefore wins, and
  // of two equal titles the later card does.
  for (const std::string& key : taken) key_of[folded(key)] = key;
  Keys free_keys(cfg, taken);
  NewFiles made;
  // New Stories draw their keys before the cards do. With K-8 as the last key and one Story
  // missing, the Story gets K-9 and the first card K-10.
  const std::vector<Story> stories = stories_of(cfg, node, plan, author, free_keys, made);
  std::vector<std::string> keys;
  // All cards get their keys before the first is written, so an entry may depend on one that comes
  // after it.
  for (const PlannedCard& card : plan) {
    keys.push_back(free_keys.next());
    key_of[folded(card.title)] = keys.back();
  }

  std::vector<fs::path> files;
  for (std::size_t i = 0; i < plan.size(); ++i) {
    const PlannedCard& card = plan[i];
    playbooks::CardOptions options{.task = card.title,
                                   .layer = card.layer,
                                   .card_type = card.type,
                                   .parent = stories[i].key,
                                   .card_dir_override = stories[i].folder};
    if (card.hours) options.hours = *card.hours;
    files.push_back(playbooks::card_new(cfg, keys[i], stories[i].section, stories[i].title, options));
    // Registered right after it is made, because filling it and logging can still fail.
    made.add(files.back());
    fill_card(files.back(), card.summary, dependencies(card, key_of));
    _stamp_log(files.back(), "planned by " + author.actor, author.today);
  }
  made.keep();
  return files;
}

void fill_card(const fs::path& card, const std::string& summary, const std::vector<std::string>& depends) {
  constexpr std::string_view HEADING = "Summary", MARK = "## ";
  if (!depends.empty()) mutate::set_core_fields(card, {{"dependsOn", depends}});
  // Without a summary the card keeps whatever its template has in that section.
  if (trim(summary).empty()) return;

  const auto lock = locks::lock_card(card);
  const fs::path file = resolve(card);
  std::string text = read_text(file);
  // The newline makes the match cover the whole heading, so a section such as `Summary of work` is
  // not taken for it.
  const std::size_t summary_at = find_line(text, std::string(MARK).append(HEADING) + "\n");
  const bool there = summary_at != std::string::npos;
  // Cards of a pack may have no such section: the words go before the first one.
  const std::size_t start = there ? summary_at : std::min(find_line(text, MARK), text.size());
  // The search starts one character further on, or it would find the heading at `start` again.
  // Without a section to replace, the range is empty and the block is inserted; without any
  // heading it goes to the end.
  const std::size_t end = there ? std::min(find_line(text, MARK, start + 1), text.size()) : start;
  // Headings inside the summary are indented, so `## Two` becomes `  ## Two` and is not taken for
  // the start of the next section.
  text.replace(start, end - start,
               sections::render_block(HEADING, sections::indent_headings(summary), false));
  write_own(file, well_formed(std::move(text)));
}

}  // namespace tarnvel::nodes
