/*
 * Turns tidied sections of planned cards into files of the hub. make_planned takes the hub's lock,
 * matches each planned section to a configured or new one, adds the new ones, reloads the
 * configuration and hands the cards, section by section, to one Maker. The Maker skips titles that
 * the section has already, puts the others below a story node or into a story folder, and keeps a
 * list of what it made. Dependencies are set at the end, as a card may name one that is written
 * later.
 */
#include <map>
#include <mutex>
#include <set>

#include "tarnvel/base/number.h"
#include "tarnvel/core/card_templates.h"
#include "tarnvel/core/discovery/shared.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/core/section_list.h"

namespace tarnvel::discovery {
namespace {

/// The sections of the hub for those of a plan, one for each; some need not be configured yet.
std::vector<config::Section> places_for(const Config& cfg, const List& sections) {
  std::vector<config::Section> places;
  std::vector<std::string> new_names;
  const auto place_of = [&](const std::string& name, const std::string& title) -> config::Section {
    for (const std::string& word : {name, title}) {
      if (std::string known = scaffold::known_section(cfg, word); !known.empty()) return {known, "", {}};
    }
    const std::string& shown = title.empty() ? name : title;
    for (const config::Section& place : places) {
      if (scaffold::same_title(place.title, shown)) return place;
    }
    // The names given out so far are passed along, so "C++ SDK" and "C# SDK" become c-sdk and
    // c-sdk-2 and not one section.
    new_names.push_back(scaffold::new_section_name(cfg, name.empty() ? title : name, new_names));
    return {new_names.back(), shown, {}};
  };
  for (const Value& planned : sections) {
    places.push_back(place_of(planned.get("name").text(), planned.get("title").text()));
  }
  return places;
}

/// Writes the cards of one plan. Its caller holds the hub's lock.
class Maker {
 public:
  Maker(const Config& cfg, const std::string& actor) : cfg_(cfg), author_{actor, cfg.today()} {
    if (!is_dir(cfg.cards)) return;
    for (const cards::SectionCards& section : cards::collect(cfg)) {
      for (const cards::CardRecord& card : section.cards) {
        taken_.insert(card.key);
        key_of_[folded(card.key)] = card.key;
        if (!card.node) {
          cards_[{section.section, folded(card.task)}] = card.key;
        } else if (card.type == cfg.hierarchy.back().type) {
          // Only nodes of the hierarchy's last type are kept, the same type that add_below_story
          // creates.
          stories_[{section.section, folded(card.task)}] = card.key;
        }
      }
    }
  }

  void add(const std::string& section, const List& cards) {
    Map by_story;  // folded title → the cards that go below that node
    List plain;
    for (const Value& card : cards) {
      const std::string &title = card.get("title").text(), &story = card.get("story").text();
      // The empty key marks a title as taken by this plan, so a second card with that title in the
      // section is skipped even before the first has a key.
      const auto [known, is_new] = cards_.try_emplace({section, folded(title)});
      if (!is_new) {
        skipped_.push_back(title);
        // A dependency on a skipped title then leads to the card that this section has already.
        if (!known->second.empty()) key_of_[folded(title)] = known->second;
      } else if (cfg_.hierarchy_declared && !story.empty()) {
        by_story[folded(story)].push_back(card);
      } else {
        plain.push_back(card);
      }
    }
    for (const auto& [title, group] : by_story) add_below_story(section, group.list());
    add_plain(section, plain);
  }

  /// Gives the new cards their dependencies, which may lie anywhere in the plan.
  void link() const {
    for (const auto& [file, depends] : made_) {
      std::vector<std::string> keys;
      for (const Value& name : depends) {
        const auto key = key_of_.find(folded(name.text()));
        // Unknown names, the card itself and repeats are left out: "Cart" depending on "stock",
        // "Cart" and "?" gets just the key of "Stock".
        if (key != key_of_.end() && key->second != key_of(file) && !contains(keys, key->second)) {
          keys.push_back(key->second);
        }
      }
      nodes::fill_card(file, "", keys);
    }
  }

  Map result() const { return {{"created", created_}, {"skipped", skipped_}}; }

 private:
  using Titled = std::pair<std::string, std::string>;  // a section and a folded title

  void note(const fs::path& file, const Value& card) {
    created_.push_back(key_of(file));
    key_of_[folded(card.get("title").text())] = created_.back();
    made_.emplace_back(file, card.get("depends").list());
  }

  void add_below_story(const std::string& section, const List& cards) {
    const std::string& title = cards.front().get("story").text();
    // The reference puts a new node's key into the map, so a later group for the same section and
    // story goes below that node too.
    std::string& story = stories_[{section, folded(title)}];
    if (story.empty()) {
      story = key_of(nodes::new_node(cfg_, cfg_.hierarchy.back().type, nodes::next_key(cfg_, title, taken_),
                                     section, title, author_, {}, playbooks::NoRequest{}));
      created_.push_back(story);
    }
    // The files are taken to come back in the order of the cards; the pairing by index relies on
    // it.
    const std::vector<fs::path> files = nodes::breakdown(cfg_, story, cards, author_);
    for (std::size_t i = 0; i < files.size(); ++i) note(files[i], cards[i]);
  }

  void add_plain(const std::string& section, const List& cards) {
    if (cards.empty()) return;
    nodes::Keys keys(cfg_, taken_);
    for (const Value& card : cards) {
      playbooks::CardOptions options = {.task = card.get("title").text(),
                                        .layer = card.get("layer").text(),
                                        .card_type = playbooks::card_type_of(cfg_, cfg_.hierarchy_leaf)};
      // Hours that the plan leaves out stay at the option's default; 900 with a maximum of 24
      // becomes 24.
      if (card.map().has("hours"))
        options.hours = clamp(card.get("hours").real(), cfg_.est_min, cfg_.est_max);
      const std::string story = field_text(card.get("story"), "General");
      // Kept by folded title, so "Buying" and "buying" in one section share a folder.
      fs::path& folder = folders_[{section, folded(story)}];
      if (folder.empty()) folder = playbooks::card_dir(cfg_, section, story);
      options.card_dir_override = folder;
      const fs::path file = playbooks::card_new(cfg_, keys.next(), section, story, options);
      // Noted before the card is filled, so that after a failure there link still knows the card.
      note(file, card);
      nodes::fill_card(file, card.get("summary").text(), {});
      nodes::_stamp_log(file, "planned by " + author_.actor, author_.today);
    }
  }

  const Config& cfg_;
  const nodes::Author author_;
  std::set<std::string> taken_;                // the keys that were there before
  std::map<Titled, std::string> cards_;        // → key; "" for a card of this plan
  std::map<Titled, std::string> stories_;      // → key
  std::map<Titled, fs::path> folders_;         // of stories without a node
  std::map<std::string, std::string> key_of_;  // by what a dependency may name: a folded key or title
  std::vector<std::pair<fs::path, List>> made_;
  std::vector<std::string> created_, skipped_;
};

}  // namespace

Map make_planned(const fs::path& hub, const List& sections, const std::string& actor) {
  // Held from reading the configuration to setting the last dependency, so no other holder of the
  // lock can take keys or section names in between.
  const std::lock_guard lock(config::config_lock(hub));
  const Config before = config::load_config(hub);
  const std::vector<config::Section> places = places_for(before, sections);
  std::vector<config::Section> missing = places;
  std::erase_if(missing,
                [&](const config::Section& place) { return contains(before.section_order, place.name); });
  Map result = {{"sections", scaffold::ensure_sections(hub, missing)}};

  // Read again, as the first configuration does not know the sections just added.
  const Config cfg = config::load_config(hub);
  Maker maker(cfg, actor);
  try {
    for (std::size_t i = 0; i < sections.size(); ++i)
      maker.add(places[i].name, sections[i].get("cards").list());
  } catch (const Error&) {
    maker.link();  // the next attempt will skip these cards
    throw;
  }
  maker.link();
  result.merge(maker.result());
  return result;
}

// The file name carries the key, whatever its case: sh-1.md gives SH-1.
std::string key_of(const fs::path& card) { return upper(card.stem().string()); }

}  // namespace tarnvel::discovery
