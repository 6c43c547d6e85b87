/*
 * Plans a hub's sections and cards from a requirement and attachments, with an agent or, without
 * one, from seeds found in the texts. The result is stored as the hub's one plan proposal, which
 * is then stamped, making its sections and cards, or discarded. The last proposal also supplies
 * the words for the next attempt until it has been approved. Adding cards to a single section
 * skips the proposal and makes them at once.
 */
#include <algorithm>
#include <mutex>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/discovery/shared.h"
#include "tarnvel/core/packs.h"
#include "tarnvel/core/section_list.h"
#include "tarnvel/core/sources.h"

namespace tarnvel::discovery {
namespace {

constexpr std::string_view PROPOSAL = "proposal.json";
/// What the manager wrote when the hub was made.
constexpr std::string_view FIRST_WORDS = "docs/requirements-inbox.md";

/// The brief's files, absolute.
std::vector<fs::path> attachments_of(const fs::path& hub, const Brief& brief) {
  std::vector<fs::path> files;
  for (const std::string& rel : brief.uploaded_rels) {
    const fs::path file = hub / rel;
    // The NUL test comes first, before the path reaches the file system. The last test also covers
    // an absolute `rel`, which would replace `hub` in the join above.
    if (rel.find('\0') != std::string::npos || !is_file(file) || !is_inside(file, hub / config::FILES_REL)) {
      throw ValueError("unknown attachment: " + rel);
    }
    files.push_back(resolve(file));
  }
  for (const std::string& rel : brief.source_rels) files.push_back(resolve(hub / rel));
  for (const std::string& path : brief.source_paths) files.push_back(resolve(path));
  return files;
}

/// The text below the heading and the quotation with which the file tells what it is.
std::string below_introduction(std::string_view text) {
  // Without a newline, find gives npos and the minimum is size - 1, so the whole text goes: "#
  // Title" loses all 7 characters. The text must not be empty, or size - 1 would wrap around; both
  // callers have just matched a first character.
  const auto drop_line = [&] { text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1); };
  if (text.starts_with("# ")) drop_line();
  // Blank lines between heading and quotation go first, or the quotation would not be at the
  // start. Only one unbroken quotation is dropped; a second one after a blank line belongs to the
  // text.
  text = trim_blank_lines(text);
  while (text.starts_with('>')) drop_line();
  return std::string(trim_blank_lines(text));
}

Map planned_section(const std::string& name, const std::string& title, const List& cards = {}) {
  return {{"name", name}, {"title", title}, {"cards", cards}};
}

/// The hub's sections, else those of its pack, for a person to fill.
List empty_sections(const Config& cfg) {
  List sections;
  for (const config::Section& section : cfg.sections) {
    sections.push_back(planned_section(section.name, section.title));
  }
  // The pack counts only when the hub has no sections of its own; with neither, the list stays
  // empty.
  if (!sections.empty() || !cfg.pack) return sections;
  for (const auto& section : cfg.pack->sections)
    sections.push_back(planned_section(section.name, section.title));
  return sections;
}

List seed_sections(const Config& cfg, const std::vector<Seed>& seeds) {
  if (seeds.empty()) return empty_sections(cfg);
  const std::string first_section = cfg.sections.empty() ? "general" : cfg.sections.front().name;
  Map by_name;
  std::vector<std::string> names;
  for (const Seed& seed : seeds) {
    std::string name = seed.heading.empty() ? first_section : scaffold::known_section(cfg, seed.heading);
    // A heading that the hub does not know may match a section planned for an earlier seed, so two
    // seeds under the same new heading share one section. Once `name` is set, the rest of the loop
    // changes nothing.
    for (const auto& [planned, section] : by_name) {
      if (name.empty() && scaffold::same_title(section.get("title").text(), seed.heading)) name = planned;
    }
    if (name.empty()) name = scaffold::new_section_name(cfg, seed.heading, names);
    names.push_back(name);
    const auto title = cfg.section_titles.find(name);
    Value& section = by_name[name];
    // The first seed of a section creates it, with the hub's title if there is one and the seed's
    // heading otherwise; later seeds only add their card.
    if (section.is_null()) {
      section = planned_section(name, title != cfg.section_titles.end() ? title->second : seed.heading);
    }
    section["cards"].push_back(seed.card);
  }
  List sections;
  for (const auto& [name, section] : by_name) sections.push_back(section);
  return sections;
}

}  // namespace

std::string resolve_engine(std::string_view engine_id, std::string_view /*purpose*/) {
  if (!harness::is_picker(engine_id)) throw ValueError("bad engine name");
  return std::string(engine_id);
}

bool validate_shape(const Value& plan) {
  const auto is_section = [](const Value& section) {
    // Joining the two texts before the test means that either a name or a title is enough.
    const bool named = !_title(section.get("name").text() + section.get("title").text()).empty();
    return named && (section.get("cards").is_null() || are_cards(section.get("cards")));
  };
  // An empty list of sections passes, since all_of holds for no elements.
  return plan.get("sections").is_list() && std::ranges::all_of(plan.get("sections").list(), is_section);
}

Map discover(const fs::path& hub, const Brief& brief, bool text_only, const AgentCall& call,
             const std::string& actor) {
  // Comes before the agent is asked, so an unknown attachment fails without a call.
  const std::vector<fs::path> files = attachments_of(hub, brief);
  const Config cfg = config::load_config(hub);
  const List sections = call ? ask_for_plan(call, plan_ask(cfg, brief.requirement, files, text_only))
                             : seed_sections(cfg, seeds_of(brief.requirement, files));
  // The proposal is shared through git: it names no folder of this machine.
  std::vector<std::string> attachments;
  for (const fs::path& file : files) attachments.push_back(relative_path(file, cfg.root));

  Map document = {{"status", PROPOSED}, {"mode", call ? "live" : "seed"}};
  document.merge(status_fields(PROPOSED, actor));
  document.merge({{"requirement", brief.requirement},
                  {"attachments", attachments},
                  {"plan", Map{{"sections", sections}}}});
  store_proposal(hub, PROPOSAL, document);
  return document;
}

Map proposal(const fs::path& hub) { return load_proposal(hub, PROPOSAL); }

Map words_to_plan(const fs::path& hub) {
  const Map last = proposal(hub);
  Map words = {{"requirement", ""}, {"attachments", List()}};
  // An approved plan has used up its words, so the next one starts blank. A discarded proposal
  // still hands its words on.
  if (last.get("status") == "approved") return words;

  const fs::path inbox = hub / FIRST_WORDS;
  // An earlier proposal wins over the inbox even if its requirement is empty.
  words.set("requirement", !last.empty()    ? last.get("requirement")
                           : is_file(inbox) ? below_introduction(read_text(inbox, {.lossy = true}))
                                            : "");
  List& attachments = words["attachments"].make_list();
  for (const sources::SourceFile& source : sources::list_sources(hub)) {
    const bool listed_alone = source.exists && source.dir_root.empty();
    // The first time, each existing source that stands outside a listed folder is offered. Later
    // only those that the last proposal named are, and one no longer among the hub's sources drops
    // out.
    if (last.empty() ? listed_alone : contains(last.get("attachments").list(), Value(source.rel)))
      attachments.push_back(source.rel);
  }
  return words;
}

Map stamp_plan(const fs::path& hub, const Value& plan, const std::string& actor) {
  if (!validate_shape(plan)) throw ValueError("plan must be a valid {sections:[...]} skeleton");
  const std::lock_guard lock(config::config_lock(hub));
  Map result = {{"status", "approved"}};
  // Making the plan comes before settling the proposal: if it throws, the proposal is not marked
  // as approved.
  result.merge(make_planned(hub, tidy_sections(plan), actor));
  settle_proposal(hub, PROPOSAL, "approved", actor);
  return result;
}

Map discard_proposal(const fs::path& hub, const std::string& actor) {
  settle_proposal(hub, PROPOSAL, DISCARDED, actor);
  return proposal(hub);
}

Map add_cards(const fs::path& hub, const std::string& section, const std::string& section_title,
              const Brief& brief, const std::string& actor, const AgentCall& call) {
  const std::vector<fs::path> files = attachments_of(hub, brief);
  List cards;
  if (call) {
    const Config cfg = config::load_config(hub);
    const std::string name = field_text(scaffold::known_section(cfg, section), section);
    cards = ask_for_cards(call, cards_ask(cfg, name, brief.requirement, files)).get("cards").list();
  } else {
    // Only the cards of the seeds are used; their headings do not matter, as everything goes into
    // the one given section.
    for (Seed& seed : seeds_of(brief.requirement, files)) cards.push_back(std::move(seed.card));
    if (cards.empty()) throw ValueError("nothing to make cards from — write a requirement or attach a text");
  }
  Map result = make_planned(hub, {planned_section(_title(section), _title(section_title), cards)}, actor);
  result.erase("sections");
  return result;
}

}  // namespace tarnvel::discovery
