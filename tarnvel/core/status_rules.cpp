/*
 * Looks up statuses by name, alias or stage, and turns a raw transitions value into rules that use
 * the table's own names. Words are folded before they are compared, so `find_status` is the one
 * place where a written status becomes a table entry, and `parse_transitions` sends both sides of
 * a rule through it. Nothing is stored between calls; the table belongs to the caller.
 */
#include "tarnvel/core/status_rules.h"

#include <algorithm>

#include "tarnvel/base/text.h"

namespace tarnvel::config {

Value to_json(const StatusEntry& entry) {
  Map map{
      {"name", entry.name}, {"stage", entry.stage}, {"progress", entry.progress}, {"aliases", entry.aliases}};
  // The key is left out when no number is set, so a reader can tell that from a zero.
  if (entry.wip) map.set("wip", *entry.wip);
  return map;
}

const StatusEntry* find_status(const std::vector<StatusEntry>& table, std::string_view word) {
  const std::string wanted = folded(word);
  // A blank word stops here, so it cannot match an entry with a blank name or alias.
  if (wanted.empty()) return nullptr;
  auto matches = [&](std::string_view name) { return folded(name) == wanted; };
  for (const StatusEntry& entry : table) {
    // The first entry in table order wins when two share a word. The pointer leads into `table`
    // and holds only while that vector lives and is not changed.
    if (matches(entry.name) || std::ranges::any_of(entry.aliases, matches)) return &entry;
  }
  return nullptr;
}

std::vector<std::string> _names_of(const std::vector<StatusEntry>& entries) {
  std::vector<std::string> names;
  for (const StatusEntry& entry : entries) {
    names.push_back(entry.name);
    names.insert(names.end(), entry.aliases.begin(), entry.aliases.end());
  }
  return names;
}

std::vector<StatusEntry> _stage_of(const std::vector<StatusEntry>& table, std::string_view stage) {
  std::vector<StatusEntry> entries;
  std::ranges::copy_if(table, std::back_inserter(entries),
                       [&](const StatusEntry& entry) { return entry.stage == stage; });
  return entries;
}

std::string first_status(const std::vector<StatusEntry>& table, std::string_view bucket) {
  const auto entry = std::ranges::find(table, bucket, &StatusEntry::stage);
  return entry == table.end() ? "" : entry->name;
}

std::optional<std::string> stage_id(const Value& raw) {
  static constexpr std::pair<std::string_view, std::string_view> STAGE_WORDS[] = {{"backlog", "todo"},
                                                                                  {"active", "inprog"},
                                                                                  {"review", "totest"},
                                                                                  {"rework", "revise"},
                                                                                  {"closed", "done"}};
  if (!raw.is_text()) return std::nullopt;
  const std::string word = folded(raw.text());
  for (const auto& [stage, bucket] : STAGE_WORDS) {
    // Either half of a pair is accepted, and the result is the second: " Review " folds to
    // "review" and gives "totest".
    if (word == stage || word == bucket) return std::string(bucket);
  }
  return std::nullopt;
}

Transitions parse_transitions(const Value& raw, const std::vector<StatusEntry>& table,
                              const std::string& prefix, const std::function<void(std::string)>& fail) {
  if (!raw.is_null() && !raw.is_map()) {
    fail(prefix + " must be a mapping of status to statuses, got " + literal(raw));
  }
  auto status_name = [&](const Value& word) {
    const StatusEntry* entry = find_status(table, field_text(word));
    // `fail` has to throw: if it returned, the next line would read through a null pointer.
    if (!entry) fail(prefix + ": unknown status " + literal(word));
    return entry->name;
  };

  Transitions transitions;
  for (const auto& [key, value] : raw.map()) {
    const std::string from = status_name(key);
    // Compares resolved names, so two aliases of one status count as a duplicate even though the
    // keys differ as written.
    if (std::ranges::find(transitions, from, &Transitions::value_type::first) != transitions.end()) {
      fail(prefix + ": duplicate status " + literal(key));
    }
    if (!value.is_null() && !value.is_text() && !value.is_list()) {
      fail(prefix + ": " + literal(key) + " must list statuses, got " + literal(value));
    }
    std::vector<std::string> next;
    // A single text counts as a list of one, and null as an empty list.
    for (const Value& item : value.is_text() ? List{value} : value.list()) {
      std::string to = status_name(item);
      // Dropped here are the status itself and repeats, both judged after aliases are resolved.
      if (to != from && !contains(next, to)) next.push_back(std::move(to));
    }
    // A rule without followers is kept, so it differs from a status that has no rule at all.
    transitions.emplace_back(from, std::move(next));
  }
  return transitions;
}

}  // namespace tarnvel::config
