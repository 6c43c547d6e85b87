/*
 * Keeps the paired accounts as one JSON list on disk and hands them out as Pairing copies, so
 * changing a copy has no effect until it goes through save_pairing. Saving and removing look up
 * the entry and change it inside a single store::edit, so both steps work on the same content. An
 * entry is recognised by its cloud address when saved, while the key given at its first save stays
 * with it and leads to the state file that removal deletes.
 */
#include <algorithm>

#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/machine.h"
#include "tarnvel/machine/store.h"

namespace tarnvel::runner {

namespace {

constexpr std::string_view PAIRINGS = "pairings.json";

Pairing pairing_of(const Value& entry) {
  const auto text = [&](std::string_view field) { return field_text(entry.get(field)); };
  return {.key = text("key"),
          .org = text("org"),
          .cloud = text("cloud"),
          .company = text("company"),
          .workspace_name = text("workspace_name"),
          .token = text("token"),
          .name = text("name"),
          .runner = text("runner"),
          .serve_org = truthy(entry.get("serve_org")),
          .added_at = text("added_at")};
}

// The predicate holds views only, so both texts must outlive it. free_key builds a new one for
// each try because its key changes.
auto has(std::string_view field, std::string_view text) {
  return [=](const Value& entry) { return entry.get(field).text() == text; };
}

std::string free_key(const Pairing& pairing, const List& entries) {
  constexpr std::size_t LONGEST = 40;  // it becomes part of file names
  const std::string_view host = split(split(pairing.cloud, "://").back(), "/").front();
  const std::string name = slug(first(pairing.org, LONGEST), slug(first(host, LONGEST), "cloud"));
  std::string key = name;
  for (int n = 2; std::ranges::any_of(entries, has("key", key)); ++n) key = name + "-" + std::to_string(n);
  return key;
}

}  // namespace

// Leaves the token out, so the result can be shown. save_pairing adds it for the file.
Value Pairing::to_json() const {
  return Map{{"key", key},
             {"org", org},
             {"cloud", cloud},
             {"company", company},
             {"workspace_name", workspace_name},
             {"name", name},
             {"runner", runner},
             {"serve_org", serve_org},
             {"added_at", added_at}};
}

std::vector<Pairing> read_pairings() {
  const Value entries = store::read(PAIRINGS, List());
  std::vector<Pairing> pairings;
  for (const Value& entry : entries.list()) pairings.push_back(pairing_of(entry));
  return pairings;
}

std::optional<Pairing> find_pairing(std::string_view selector) {
  if (selector.empty()) return std::nullopt;
  const std::vector<Pairing> pairings = read_pairings();
  // The whole list is searched by key before any org is tried, so a key wins over an earlier entry
  // whose org has the same text.
  for (const auto field : {&Pairing::key, &Pairing::org}) {
    if (const auto found = std::ranges::find(pairings, selector, field); found != pairings.end())
      return *found;
  }
  return std::nullopt;
}

const Pairing* pairing_at(const std::vector<Pairing>& pairings, const Value& position) {
  const std::int64_t count = std::ssize(pairings);
  try {
    const std::int64_t index = to_int(position);
    // Negative positions count from the end: of 3 pairings, -1 gives (-1 + 3) % 3 = 2. With an
    // empty list the range check catches every index before the modulo by zero. The pointer is
    // good only while the caller's vector is unchanged.
    return index < -count || index >= count ? nullptr
                                            : &pairings[static_cast<std::size_t>((index + count) % count)];
  } catch (const ValueError&) {
    return nullptr;
  }
}

Pairing save_pairing(Pairing pairing) {
  store::edit(PAIRINGS, List(), [&](Value& content) {
    List& entries = content.make_list();
    const auto known = std::ranges::find_if(entries, has("cloud", pairing.cloud));
    Value& entry = known != entries.end() ? *known : entries.emplace_back();
    // A new entry reads as empty fields, so an empty key here means that this cloud was not known.
    const Pairing before = pairing_of(entry);
    pairing.key = before.key.empty() ? free_key(pairing, entries) : before.key;
    // Pairing again can switch this on but not off.
    pairing.serve_org |= before.serve_org;
    pairing.added_at = utc_seconds(wall_now());
    entry = pairing.to_json();
    entry["token"] = pairing.token;
  });
  return pairing;
}

bool remove_pairing(std::string_view key) {
  bool known = false;
  store::edit(PAIRINGS, List(),
              [&](Value& content) { known = std::erase_if(content.make_list(), has("key", key)) > 0; });
  // Deletes only for a key that was in the list, so an unknown key never reaches the file system.
  if (known) remove_tree(state_file(key));
  return known;
}

}  // namespace tarnvel::runner
