/*
 * Turns a Story or Epic node into a read-back with child stories, and into a breakdown whose cards
 * a person decides on before they exist. A breakdown goes from the agent into a stored document
 * with the status PROPOSED and leaves that state when it is applied or discarded. Applying,
 * discarding and writing an agent's read-back happen under the hub's config lock, but no function
 * here takes that lock around an agent's call. Whatever was looked up before such a call may
 * therefore be stale after it. Judging a changed scope uses the same card lookup and stores
 * nothing here.
 */
#include <algorithm>
#include <mutex>
#include <set>

#include "tarnvel/base/files.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/discovery/shared.h"
#include "tarnvel/core/mutate.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/core/request.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::discovery {
namespace {

using cards::CardRecord;

// Must stay a prefix of OLD_BREAKDOWN as well, since proposed_nodes searches for open proposals by
// it.
constexpr std::string_view BREAKDOWN = "breakdown";           // how the names of its files begin
constexpr std::string_view OLD_BREAKDOWN = "breakdown.json";  // an older version's, for all nodes
constexpr std::string_view ACCEPTANCE_HEADING = "✅ Acceptance (business)";
constexpr std::string_view ACCEPTANCE_HINT = "- <drafted by the agent";  // how its line begins
constexpr std::size_t MOST_STORIES = 40;

// Throws for an unknown key and for a card that is no node, so callers can rely on `node` being
// set. The explicit move matters: `return *card` would copy the record.
CardRecord node_of(const Config& cfg, const std::string& key) {
  std::optional<CardRecord> card = nodes::find_card(cfg, key).first;
  if (!card) throw ValueError(std::string(trim(key)) + " not found");
  if (!card->node) throw ValueError(card->key + " is not a Story/Epic node");
  return std::move(*card);
}

bool needs_stories(const Config& cfg, const CardRecord& node) {
  return is_outer(cfg, node) && nodes::descendants(cfg, node.key).empty();
}

/// The section's text with the items in place of the template's hint; what a person wrote beside it stays.
std::string with_acceptance(std::string text, const List& acceptance) {
  // Blank items are dropped, so an answer made up of blanks counts as empty below and leaves the
  // hint standing.
  std::vector<std::string> items;
  for (const Value& item : acceptance) {
    if (!trim(item.text()).empty()) items.push_back("- " + collapse(item.text()));
  }
  const std::size_t hint = find_line(text, ACCEPTANCE_HINT);
  if (hint == std::string::npos || items.empty()) return text;
  // Only the hint's own line goes; its newline stays. When the hint is on the last line, find
  // gives npos and the count becomes huge, which replace cuts down to the end of the string.
  return text.replace(hint, text.find('\n', hint) - hint, join(items, "\n"));
}

/// Writes the `readback` and the `acceptance` of an answer into the sections that the card has for them.
void write_reading(const Config& cfg, const fs::path& card, const Value& reading, const std::string& actor) {
  // The front matter is cut off by its end offset first, so only the card's body is split into
  // sections.
  const std::string text = read_text(card);
  const auto front = front_matter(text);
  const auto current = sections::split_sections(std::string_view(text).substr(front ? front->end : 0));
  List edits;
  const auto edit = [&](const sections::CardSection& section, const std::string& words) {
    // `base_sha` is the hash of the section as read above, so the edit says which text it is based
    // on.
    edits.push_back(Map{{"heading", section.heading}, {"base_sha", section.sha}, {"text", words}});
  };
  const std::string readback = trimmed_text(reading.get("readback"));
  const auto* section =
      sections::find_section(current, sections::normalize_heading(request::READBACK_HEADING));
  if (section && !readback.empty()) edit(*section, sections::indent_headings(fold_newlines(readback)));
  section = sections::find_section(current, ACCEPTANCE_HEADING);
  if (section)
    edit(*section, with_acceptance(sections::inner_text(section->block), reading.get("acceptance").list()));
  if (edits.empty()) return;
  mutate::edit_sections(card, edits,
                        {.actor = actor, .actor_kind = "agent", .surface = "intake", .today = cfg.today()});
}

std::vector<std::string> make_stories(const Config& cfg, const CardRecord& node, const List& stories,
                                      const std::string& actor) {
  nodes::Keys free_keys(cfg, nodes::_taken(cfg));
  std::vector<std::string> keys;
  std::set<std::string> titles;
  for (const Value& story : stories) {
    const std::string title = _title(story.get("title"));
    // The order of the tests matters: a title enters the set only when it is not empty and the
    // limit is not reached. Of 45 stories with different titles the first 40 are made; of two
    // whose folded titles agree, only the first.
    if (title.empty() || keys.size() == MOST_STORIES || !titles.insert(folded(title)).second) continue;
    keys.push_back(free_keys.next());
    // `hierarchy.back()` needs at least one tier. That holds because intake asks needs_stories
    // first, which is true only with more than one.
    const fs::path file = nodes::new_node(cfg, cfg.hierarchy.back().type, keys.back(), "", title,
                                          {actor, cfg.today()}, node.key, playbooks::NoRequest{});
    write_reading(cfg, file, story, actor);
  }
  return keys;
}

std::string breakdown_file(std::string_view node) {
  return std::string(BREAKDOWN) + "-" + slug(node) + ".json";
}

/// The node's last proposal. That of an older version yields to the file that the node has by now.
Map stored_breakdown(const fs::path& hub, const std::string& node) {
  for (const std::string& file : {breakdown_file(node), std::string(OLD_BREAKDOWN)}) {
    // `node` must come in upper case, as only the stored key is raised here. The keys are compared
    // because the older file serves all nodes and may hold the proposal of another.
    Map document = load_proposal(hub, file);
    if (!document.empty() && upper(document.get("key").text()) == node) return document;
  }
  return {};
}

void store_breakdown(const fs::path& hub, const Map& document) {
  store_proposal(hub, breakdown_file(document.get("key").text()), document);
}

/// What is there to be decided, for the node or for the first one that waits.
Map open_breakdown(const fs::path& hub, std::string_view key) {
  Map stored = breakdown(hub, key);
  // An applied or discarded proposal reads as none, which keeps it from being applied twice.
  return stored.get("status").text() == PROPOSED ? std::move(stored) : Map();
}

void settle_breakdown(const fs::path& hub, Map proposal, std::string_view status, const std::string& actor) {
  proposal.merge(status_fields(status, actor));
  store_breakdown(hub, proposal);
}

/// The cards that a person chose, in the order of the proposal, or edited.
List chosen_cards(const List& proposed, const Value& choice) {
  if (choice.is_null()) return proposed;
  // Items count as positions only if all are integers; a single other item makes the whole list
  // count as edited cards. An empty list passes as positions and yields no card, which
  // apply_breakdown refuses.
  if (!std::ranges::all_of(choice.list(), &Value::is_int)) return choice.list();
  // The ordered set restores the proposal's order and drops repeats: of three cards, the choice
  // [2, 0, 2] gives cards 0 and 2, while -1 or 3 throws.
  std::set<std::size_t> places;
  for (const Value& place : choice.list()) {
    if (place.integer() < 0 || place.integer() >= std::ssize(proposed)) {
      throw ValueError("the proposal has no card at position " + text_form(place));
    }
    places.insert(static_cast<std::size_t>(place.integer()));
  }
  List cards;
  for (const std::size_t place : places) cards.push_back(proposed[place]);
  return cards;
}

replan_watch::CardVerdict verdict_on(const CardRecord& card, const List& judged) {
  const auto entry = std::ranges::find(
      judged, folded(card.key), [](const Value& verdict) { return folded(verdict.get("key").text()); });
  // A card that the agent left out counts as not outdated, with a reason that says so.
  if (entry == judged.end()) return {card.key, false, "not judged"};
  // The agent may answer with a boolean or a word. Only "true" and "yes" count, after folding; a
  // missing or different value means not outdated.
  const std::string outdated = folded(text_form(entry->get("outdated")));
  return {card.key, outdated == "true" || outdated == "yes", collapse(field_text(entry->get("why")))};
}

}  // namespace

Map intake(const fs::path& hub, const std::string& key, const std::string& actor, const AgentCall& call) {
  Config cfg = config::load_config(hub);
  const CardRecord filed = node_of(cfg, key);
  std::vector<std::string> created;
  if (!call) {
    mutate::append_inbox(hub, "Intake of " + filed.key + ": read the request back and draft its acceptance",
                         actor);
    return {{"created", created}};
  }
  const Value reading =
      ask_agent(call, intake_ask(cfg, filed, needs_stories(cfg, filed)), "read-back",
                [](const Value& answer) { return !trim(answer.get("readback").text()).empty(); });

  // Taken after the agent has answered, so that a long call does not hold up others who need the
  // lock.
  const std::lock_guard lock(config::config_lock(hub));
  // While the agent worked, people may have moved the node, given it children or set the project's code.
  cfg = config::load_config(hub);
  const CardRecord node = node_of(cfg, key);
  write_reading(cfg, node.path, reading, actor);
  // Asked again on the fresh config: if the node got children meanwhile, the drafted stories are
  // dropped and only the read-back and the acceptance are kept.
  if (needs_stories(cfg, node)) created = make_stories(cfg, node, reading.get("stories").list(), actor);
  return {{"created", created}};
}

Map propose_breakdown(const fs::path& hub, const std::string& key, const BreakdownWishes& wishes,
                      const std::string& actor, const AgentCall& call) {
  const Config cfg = config::load_config(hub);
  const CardRecord node = node_of(cfg, key);
  const Map stored = breakdown(hub, node.key);
  // Feedback speaks about the earlier cards, so they go along with it, even when that proposal was
  // discarded. After an applied one the agent starts without them.
  const bool revised = !trim(wishes.feedback).empty() && stored.get("status") != "applied";
  Map answer =
      ask_for_cards(call, breakdown_ask(cfg, node, wishes, revised ? stored.get("cards").list() : List()));
  for (Value& card : answer["cards"].make_list()) {
    // Without a story it could not be applied.
    if (is_outer(cfg, node) && !card.map().has("story")) card["story"] = _title(node.task);
  }

  Map document = status_fields(PROPOSED, actor);
  document.set("key", upper(node.key));
  document.merge(answer);
  store_breakdown(hub, document);
  return document;
}

std::vector<std::string> proposed_nodes(const fs::path& hub) {
  // Sorted by the text of `at`, then by key. A node found both in its own file and in the older
  // one gives the same pair twice, which the set keeps once.
  std::set<std::pair<std::string, std::string>> waiting;  // since when, and which
  for (const Map& document : open_proposals(hub, BREAKDOWN)) {
    std::string node = upper(document.get("key").text());
    // The node's last proposal decides, not the document just found: an open one in the older file
    // is passed over when the node's own file says "applied".
    const Map last = stored_breakdown(hub, node);
    if (last.get("status").text() == PROPOSED) waiting.emplace(last.get("at").text(), std::move(node));
  }
  std::vector<std::string> nodes;
  for (const auto& [since, node] : waiting) nodes.push_back(node);
  return nodes;
}

Map breakdown(const fs::path& hub, std::string_view key) {
  std::string node = upper(trim(key));
  if (node.empty()) {
    const std::vector<std::string> waiting = proposed_nodes(hub);
    if (waiting.empty()) return {};
    // Those of a node that was deleted wait for nobody.
    const auto found = nodes::find_cards(config::load_config(hub), waiting);
    const auto first = std::ranges::find_if(found, [](const auto& card) { return card.first.has_value(); });
    if (first == found.end()) return {};
    // This relies on find_cards answering position by position. If the first of two waiting nodes
    // was deleted, the offset is 1 and the second is taken.
    node = waiting[static_cast<std::size_t>(first - found.begin())];
  }
  return stored_breakdown(hub, node);
}

Map apply_breakdown(const fs::path& hub, const Value& cards, const std::string& actor, std::string_view key) {
  // Held from reading the proposal until it is settled, so of two calls for the same node the
  // second no longer finds it open.
  const std::lock_guard lock(config::config_lock(hub));
  const Map proposal = open_breakdown(hub, key);
  if (proposal.empty()) throw ValueError("there is no proposed breakdown — propose one first");
  // A reference into `proposal`, still needed for the result; settle_breakdown works on a copy, so
  // it stays valid.
  const std::string& node = proposal.get("key").text();
  const List chosen = chosen_cards(proposal.get("cards").list(), cards);
  if (chosen.empty()) throw ValueError("choose at least one card");

  const Config cfg = config::load_config(hub);
  std::vector<std::string> created;
  try {
    for (const fs::path& file : nodes::breakdown(cfg, node, chosen, {actor, cfg.today()})) {
      created.push_back(key_of(file));
    }
  } catch (const nodes::NodeError& error) {
    // The proposal is not settled on this path and stays open for another try.
    throw ValueError(error.what());
  }
  settle_breakdown(hub, proposal, "applied", actor);
  return {{"status", "applied"}, {"story", node}, {"created", created}};
}

Map discard_breakdown(const fs::path& hub, const std::string& actor, std::string_view key) {
  const std::lock_guard lock(config::config_lock(hub));
  const Map proposal = open_breakdown(hub, key);
  if (proposal.empty()) return {{"status", "none"}};
  settle_breakdown(hub, proposal, DISCARDED, actor);
  return {{"status", DISCARDED}};
}

replan_watch::ScopeVerdict judge_scope(const Config& cfg, const std::string& key,
                                       const replan_watch::ScopeRecord& record, const AgentCall& call) {
  std::vector<CardRecord> planned;
  // Children whose card is gone are neither judged nor counted: of five with one deleted and two
  // outdated, `total` is 4 and `outdated` 2.
  for (nodes::FoundCard& found : nodes::find_cards(cfg, record.children)) {
    if (found.first) planned.push_back(std::move(*found.first));
  }
  const Value answer = ask_agent(call, verdict_ask(cfg, key, record, planned), "verdict",
                                 [](const Value& verdict) { return verdict.get("cards").is_list(); });
  replan_watch::ScopeVerdict verdict;
  // Goes by the planned cards, not by the answer, so a key that the agent made up is ignored and a
  // card that it forgot still gets a verdict.
  for (const CardRecord& card : planned) {
    verdict.cards.push_back(verdict_on(card, answer.get("cards").list()));
    if (verdict.cards.back().outdated) ++verdict.outdated;
    ++verdict.total;
  }
  verdict.summary = trimmed_text(answer.get("summary"));
  return verdict;
}

}  // namespace tarnvel::discovery
