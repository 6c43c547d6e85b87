/*
 * Changes and reports the list of card labels that a hub keeps in its configuration. Adding and
 * removing touch the list alone; renaming also rewrites the cards that carry the label. Each
 * change takes the hub's lock, reads the configuration under it with load_to_change, edits a copy
 * of the names and splices the whole list back as one block. The functions from same_name on are
 * not tied to labels and work for other lists of names too.
 */
#include "tarnvel/core/labels.h"

#include <algorithm>

#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/card_lines.h"

namespace tarnvel::labels {
namespace {

using Names = std::vector<std::string>;

constexpr const char* KEY = "labels";
constexpr std::string_view COMMENT = "   # the card LABEL vocabulary — managed from the board's ⚙ Labels tab";
constexpr std::size_t LONGEST_NAME = 60;

/// The board sends labels as one text with commas.
bool fits_in_list(std::string_view name) {
  for (std::size_t pos = 0; pos < name.size();) {
    const char32_t c = next_char(name, pos);
    if (c == ',' || is_control(c)) return false;
  }
  return true;
}

// Blanks are collapsed before the checks, so the limit of 60 counts the characters that will be
// stored.
std::string valid_name(std::string_view name) {
  std::string cleaned = collapse(name);
  if (cleaned.empty() || length(cleaned) > LONGEST_NAME || !fits_in_list(cleaned)) {
    throw LabelsError(400, "label " + literal(name) + " is not a valid name (1-60 characters, no commas)");
  }
  return cleaned;
}

/// The entry that a person means: the one spelled so, else the first in other letters.
Names::const_iterator find_label(const Names& labels, const std::string& name) {
  // With Ops and ops both listed, "ops" finds the second entry, not the first that same_name
  // accepts.
  const auto exact = std::ranges::find(labels, name);
  return exact == labels.end() ? find_name(labels, name) : exact;
}

/// What `edit` gives for the change of the configuration to these labels.
auto with_config(const auto& edit, const fs::path& hub, const Names& labels) {
  // An empty list is written as `labels: []`, since a bare `labels:` would be null for YAML.
  const std::string header = std::string(KEY) + (labels.empty() ? ": []" : ":") + std::string(COMMENT);
  try {
    return edit(hub, [&](const std::string& text) {
      return config::splice_block(text, list_block(header, labels), KEY);
    });
  } catch (const config::ConfigError& error) {
    throw LabelsError(400, error.message());
  }
}

bool write_list(const fs::path& hub, const Names& labels) {
  return with_config(config::edit_config, hub, labels);
}

/// The items of the card's `labels`, which may also be a single text.
List items_of(const Value& labels) { return labels.is_text() ? List{labels} : labels.list(); }

/// `to` takes the first place of both names. Other labels keep their spelling: 1.10 is not 1.1.
Names renamed(const List& on_card, const std::string& name, const std::string& to) {
  Names labels;
  bool placed = false;
  for (const Value& item : on_card) {
    const std::string label(trim(text_form(item)));
    // Both names are matched in any letter case, and only the first match leaves an entry:
    // renaming api to Backend turns [x, API, 1.10, api] into [x, Backend, 1.10].
    if (!same_name(label, name) && !same_name(label, to)) {
      std::ranges::move(mutate::_as_list(List{item}), std::back_inserter(labels));
    } else if (!placed) {
      labels.push_back(to);
      placed = true;
    }
  }
  return labels;
}

}  // namespace

Value labels_model(const fs::path& hub) {
  const config::Config cfg = config::load_config(hub);
  Map usage;
  for (const cards::SectionCards& section : cards::collect(cfg)) {
    for (const cards::CardRecord& card : section.cards) {
      for (auto label = card.labels.begin(); label != card.labels.end(); ++label) {
        // Counts cards, not mentions: a label that stands earlier on the same card is skipped, so
        // [Zeta, api, api] adds 1 to api.
        if (std::find(card.labels.begin(), label, *label) != label) continue;
        Value& count = usage[*label];
        count = count.integer() + 1;
      }
    }
  }
  Names unlisted;
  for (const auto& [label, count] : usage) {
    if (!contains(cfg.labels, label)) unlisted.push_back(label);
  }
  std::ranges::stable_sort(unlisted, {}, lower);
  return Map{{"ok", true}, {"labels", cfg.labels}, {"usage", std::move(usage)}, {"unlisted", unlisted}};
}

Value add_label(const fs::path& hub, std::string_view name) {
  const std::string label = valid_name(name);
  const std::lock_guard lock(config::config_lock(hub));
  Names labels = load_to_change(hub, KEY).labels;
  const auto listed = find_label(labels, label);
  if (listed == labels.end()) {
    labels.push_back(label);
  } else if (*listed != label) {
    // Another spelling is refused rather than taken as present: with api listed, API gets 409
    // while api gives `changed` false.
    throw LabelsError(409, "label '" + *listed + "' already exists");
  } else {
    return Map{{"ok", true}, {"changed", false}};
  }
  return Map{{"ok", true}, {"changed", write_list(hub, labels)}};
}

Value remove_label(const fs::path& hub, std::string_view name) {
  const std::lock_guard lock(config::config_lock(hub));
  Names labels = load_to_change(hub, KEY).labels;
  // The name does not go through valid_name, so an entry typed into the file by hand can be
  // removed even if it breaks the rules for new names.
  const auto listed = find_label(labels, collapse(name));
  if (listed == labels.end()) return Map{{"ok", true}, {"changed", false}};
  labels.erase(listed);
  return Map{{"ok", true}, {"changed", write_list(hub, labels)}};
}

Value rename_label(const fs::path& hub, std::string_view name, std::string_view to, std::string_view actor,
                   std::string_view surface) {
  const std::string old_label = collapse(name), label = valid_name(to);
  const std::lock_guard lock(config::config_lock(hub));
  const config::Config cfg = load_to_change(hub, KEY);
  Names labels = cfg.labels;
  const auto listed = find_label(labels, old_label);
  if (listed == labels.end()) {
    throw LabelsError(404, "label '" + old_label + "' is not in the project list");
  }
  const auto place = static_cast<std::size_t>(listed - labels.begin());
  // The new name goes in before the count, so the renamed entry counts once itself. In [api, Ops],
  // renaming api to API gives 1 and passes; renaming it to OPS gives [OPS, Ops], a count of 2.
  labels[place] = label;
  if (std::ranges::count_if(labels, [&](const auto& other) { return same_name(other, label); }) > 1) {
    throw LabelsError(409, "label '" + label + "' already exists");
  }

  with_config(config::try_config_edit, hub, labels);  // a list that cannot be written must not change cards

  const auto has_old_label = [&](const cards::CardRecord& card) {
    return find_name(card.labels, old_label) != card.labels.end();
  };
  const auto rename = [&](std::string_view fm) -> std::optional<std::string> {
    const List on_card = items_of(mutate::card_value(fm, KEY));
    const Names changed = renamed(on_card, old_label, label);
    // The card's own labels are brought to the same list form first, so a card that already has
    // the wanted labels is not rewritten.
    if (changed == mutate::_as_list(on_card)) return std::nullopt;
    return mutate::_set_mapping_values(fm, "card", {{KEY, mutate::_fmt(KEY, changed)}});
  };
  const Names cards = edit_cards(cards::collect(cfg), has_old_label, rename,
                                 "label renamed " + old_label + " to " + label + " by " + std::string(actor) +
                                     " (" + std::string(surface) + ")");
  // Until the cards are done the list holds the old name, so a repeated call gets past the 404
  // check and finds the cards that still carry it.
  const bool listed_anew = write_list(hub, labels);
  return Map{{"ok", true}, {"changed", listed_anew || !cards.empty()}, {"cards", cards}};
}

bool same_name(std::string_view a, std::string_view b) { return a == b || lower(a) == lower(b); }

Names::const_iterator find_name(const Names& names, std::string_view name) {
  return std::ranges::find_if(names, [&](const std::string& other) { return same_name(other, name); });
}

config::Config load_to_change(const fs::path& hub, const std::string& list) {
  config::Config cfg = config::load_config(hub);
  for (const std::string& warning : cfg.warnings) {
    // Only warnings that begin with this list's key and a colon stop the change; those on other
    // settings do not.
    if (warning.starts_with(list + ": ")) throw refusal(400, warning + " — put it in quotes first");
  }
  return cfg;
}

std::string list_block(std::string_view header, const Names& names) {
  std::string block(header);
  // Each name brings its own line break in front, so an empty list leaves just the header line.
  for (const std::string& name : names) block += "\n  - " + config::yaml_item(name);
  return block + "\n";
}

Names edit_cards(const cards::Sections& sections,
                 const std::function<bool(const cards::CardRecord&)>& concerns,
                 const std::function<std::optional<std::string>(std::string_view)>& change,
                 std::string_view log) {
  std::vector<const cards::CardRecord*> concerned;
  for (const cards::SectionCards& section : sections) {
    for (const cards::CardRecord& card : section.cards) {
      if (concerns(card)) concerned.push_back(&card);
    }
  }
  // One slot for each card, so that threads write to separate places and the keys stay in card
  // order. Slots of cards not written stay empty and are dropped at the end. `change` may run on
  // several threads at once, so it must not alter shared data.
  Names keys(concerned.size());
  parallel_for(keys.size(), [&](std::size_t i) {
    const cards::CardRecord& card = *concerned[i];
    if (mutate::edit_front_matter(card.path, ": no frontmatter", change, log, {})) keys[i] = card.key;
  });
  std::erase(keys, "");
  return keys;
}

}  // namespace tarnvel::labels
