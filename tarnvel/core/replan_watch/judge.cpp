/*
 * Decides what an edit of a card's text means for the cards planned below it. changed_sections
 * compares the judged sections of two bodies; after_human_edit takes such changes, grades each one
 * and lets the worst tier decide. A cosmetic change writes nothing, a minor one a log line, a
 * material one a record and then the flag and log line on the card. Cards that are no node, or
 * have no cards below them, are not judged.
 */
#include <algorithm>
#include <utility>

#include "tarnvel/base/text.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/card_lookup.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/hierarchy.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::replan_watch {
namespace {

/// The judged prefix that a heading begins with; "" for other headings.
std::string_view judged_prefix(std::string_view heading) {
  const std::string_view text = heading_text(heading);
  // Compared byte by byte, so case and the blank behind the sign matter, while more text may
  // follow: "📝 Request (locked)" is found. The first fitting prefix in the list wins.
  const auto prefix = std::ranges::find_if(JUDGED_PREFIXES, [&](auto p) { return text.starts_with(p); });
  return prefix == JUDGED_PREFIXES.end() ? std::string_view() : *prefix;
}

using IndexedSection = std::pair<std::string, sections::CardSection>;

/// Of several sections with one heading the last, at the place of the first.
std::vector<IndexedSection> by_heading(std::string_view body) {
  std::vector<IndexedSection> index;
  for (auto& section : sections::split_sections(body)) {
    std::string heading = sections::normalize_heading(section.heading);
    // Headings are compared in normalised form; the section keeps its own spelling for display.
    const auto same = std::ranges::find(index, heading, &IndexedSection::first);
    if (same == index.end()) {
      index.emplace_back(std::move(heading), std::move(section));
    } else {
      same->second = std::move(section);
    }
  }
  return index;
}

/// What stands below the heading line.
std::string block_text(std::string_view block) {
  const std::string text = fold_crlf(std::string(block));
  const std::size_t heading_end = text.find('\n');
  // A block of one line, or the empty text of a removed section, gives "", so all units of the
  // other side count as removed or added.
  return heading_end == std::string::npos ? "" : text.substr(heading_end + 1);
}

// The heading line is kept out of the grading, but both blocks are passed on whole for the record.
SectionGrade grade(const SectionChange& change) {
  return {classify(block_text(change.before), block_text(change.after)), std::string(trim(change.heading)),
          change.before, change.after};
}

/// The card that the hub lists for this file.
std::optional<cards::CardRecord> card_in_file(const Config& cfg, const fs::path& file) {
  // Both sides are resolved, so a path that goes through a link still finds its card.
  const fs::path wanted = resolve(file);
  for (const auto& section : cards::section_files(cfg, {lower(path_text(file.filename()))})) {
    const auto found = std::ranges::find(section.files, wanted, resolve);
    if (found != section.files.end()) return cards::parse_card(cfg, *found);
  }
  return std::nullopt;
}

/// The keys of the cards below a node, without those of nodes.
std::vector<std::string> leaf_children(const Config& cfg, const cards::CardRecord& node) {
  std::vector<std::string> keys;
  for (const auto& card : nodes::descendants(cfg, node.key)) {
    if (!card.node) keys.push_back(card.key);
  }
  return keys;
}

/// The changed sections' names, each once.
std::string names_of(const std::vector<SectionGrade>& grades) {
  std::vector<std::string> names;
  for (const auto& grade : grades) {
    // Duplicates are looked for after shortening, as different headings can have one short name.
    std::string name = short_name(grade.heading);
    if (!contains(names, name)) names.push_back(std::move(name));
  }
  return join(names, " + ");
}

void log_minor_change(const fs::path& card, const std::string& names, const std::string& who,
                      std::optional<Date> today) {
  const std::string log = "✎ minor wording change in " + names + " by " + who + " — no scope impact";
  mutate::append_log(card, log, today);
}

/// Writes the record, then flags the card; the record's path.
fs::path record_material_change(const Config& cfg, const fs::path& file, const std::string& key,
                                const ScopeJudgement& judgement, const std::string& who,
                                const JudgeOptions& options) {
  std::vector<SectionGrade> material;
  std::size_t added = 0, removed = 0;
  for (const auto& grade : judgement.sections) {
    // The record takes the material sections alone, whereas the log line below names each graded
    // section.
    if (grade.tier != "material") continue;
    material.push_back(grade);
    // A rewritten pair counts as added, a typo does not. With one typo pair, one rewritten pair,
    // two added units and one removed, the log says +3 −1.
    added += grade.added.size() + std::ranges::count(grade.changed, false, &UnitChange::typo);
    removed += grade.removed.size();
  }
  // Comes before the flag: if the record cannot be written, for example because the key is
  // unusable, the exception leaves the card as it was.
  const fs::path record = write_record(cfg, key, material,
                                       {.actor = who,
                                        .tier = judgement.tier,
                                        .children = judgement.children,
                                        .today = options.today,
                                        .now = options.now});
  const std::string log = "⚠ scope changed (material) by " + who + ": +" + std::to_string(added) + " −" +
                          std::to_string(removed) + " unit(s) in " + names_of(judgement.sections) +
                          " — the plan may be outdated; Keep the plan or Re-plan";
  mutate::set_core_fields(file, {{"scope", hierarchy::SCOPE_CHANGED}}, log, options.today);
  return record;
}

}  // namespace

// Takes off one "## " and keeps what follows, so "## ## 📝 Request" becomes "## 📝 Request" and is
// not judged. Any other mix of leading signs and blanks goes entirely, as in "##✅ Acceptance"; a
// heading of signs alone gives "".
std::string_view heading_text(std::string_view heading) {
  heading = trim(heading);
  if (heading.starts_with("## ")) return trim(heading.substr(3));
  heading.remove_prefix(std::min(heading.find_first_not_of("# "), heading.size()));
  return trim(heading);
}

bool is_judged(std::string_view heading) { return !judged_prefix(heading).empty(); }

// A judged heading shrinks to its prefix. Others are cut at the first " — " and then at the first
// " (", so "Design (first cut) — notes" becomes "Design".
std::string short_name(std::string_view heading) {
  if (const auto prefix = judged_prefix(heading); !prefix.empty()) return std::string(prefix);
  std::string_view name = heading_text(heading);
  name = name.substr(0, name.find(" — "));
  return std::string(name.substr(0, name.find(" (")));
}

// Walks through the old body, so a section that exists only in the new one is not reported. A
// section that is gone comes back with an empty `after`.
std::vector<SectionChange> changed_sections(std::string_view old_body, std::string_view new_body) {
  std::vector<SectionChange> changed;
  const auto now = by_heading(new_body);
  for (const auto& [heading, section] : by_heading(old_body)) {
    if (!is_judged(heading)) continue;
    const auto kept = std::ranges::find(now, heading, &IndexedSection::first);
    const std::string after = kept == now.end() ? "" : kept->second.block;
    if (sections::inner_text(section.block) != sections::inner_text(after)) {
      changed.push_back({section.heading, section.block, after});
    }
  }
  return changed;
}

// Gives nothing when no judged section changed, the file is in no hub, the card is no node, or no
// cards stand below it. The test on the headings comes first because it needs no file.
std::optional<ScopeJudgement> after_human_edit(const fs::path& card,
                                               const std::vector<SectionChange>& changed,
                                               const JudgeOptions& options) {
  std::vector<SectionChange> judged;
  std::ranges::copy_if(changed, std::back_inserter(judged), is_judged, &SectionChange::heading);
  if (judged.empty()) return std::nullopt;
  const auto hub = hub_of(card);
  if (!hub) return std::nullopt;
  const Config cfg = config::load_config(*hub);
  const auto node = card_in_file(cfg, card);
  if (!node || !node->node) return std::nullopt;

  // The children are gathered before anything is written, and the record stores them as the plan
  // at that moment.
  ScopeJudgement judgement;
  judgement.children = leaf_children(cfg, *node);
  if (judgement.children.empty()) return std::nullopt;
  std::vector<std::string> tiers;
  for (const SectionChange& change : judged) {
    judgement.sections.push_back(grade(change));
    tiers.push_back(judgement.sections.back().tier);
  }
  // One material section is enough to flag the card, whatever the others are.
  judgement.tier = worst(tiers);

  const std::string who = options.actor.empty() ? "manager" : options.actor;
  if (judgement.tier == "minor") {
    log_minor_change(card, names_of(judgement.sections), who, options.today);
  } else if (judgement.tier == "material") {
    const fs::path record = record_material_change(cfg, card, node->key, judgement, who, options);
    // Given relative to the folder that contains the cards folder, so it begins with "cards/" in
    // the tests.
    judgement.record = shown_path(record, cfg.cards.parent_path());
    judgement.flagged = true;
  }
  return judgement;
}

}  // namespace tarnvel::replan_watch
