/*
 * Undoes the closing of cards that an agent closed without a person's acceptance. `snapshot`
 * records every card before the agent works, and `enforce` afterwards compares the cards with that
 * record and puts back those that reached the closed stage without a new accept mark. `merged`
 * joins two snapshots without losing the open state of a card closed in between. Failures are
 * reported and swallowed, so the guard does not stop its caller.
 */
#include "tarnvel/core/done_guard.h"

#include <algorithm>
#include <map>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_history.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/mutate.h"

namespace tarnvel::done_guard {
namespace {

using config::Config;

constexpr std::string_view CLOSED = "done", REVIEW = "totest";
constexpr const char* WARNING =
    "⚠ done guard: {name} — the agent set the closed-stage status {status}; reverted to {review} "
    "(refused, logged)";

std::size_t count_marks(std::string_view text) {
  std::size_t count = 0;
  for (std::size_t at = 0; (at = text.find(ACCEPT_MARK, at)) != text.npos; at += ACCEPT_MARK.size()) ++count;
  return count;
}

/// Nothing for a file that is no card. With the state `before`, a text that is still the same is not parsed
/// again, which is most of the work.
std::optional<CardState> _read(const Config& cfg, const fs::path& path, const CardState* before = nullptr) {
  try {
    const std::string text = read_text(path);
    CardState state = before ? *before : CardState();
    state.path = path;
    // `std::hash` promises equal results only within one run of the program, so fingerprints
    // cannot be compared across runs.
    const std::size_t fingerprint = std::hash<std::string>()(text);
    if (!before || fingerprint != before->fingerprint) {
      const auto front = front_matter(text);
      const Value fields = front ? yaml_load(front->yaml) : Value();
      const Value& card = fields.get("card");
      // The key is demanded only on the first reading; a known card that has lost its key is still
      // judged.
      if (!card.is_map() || (!before && !truthy(card.get("key")))) return {};
      // `front` is set here, because without front matter `card` would be no map.
      state.marks =
          card_marks::marks_of(std::string_view(text).substr(front->end), trimmed_text(card.get("key")));
      state.status = trimmed_text(card.get("status"));
      state.type = trimmed_text(card.get("type"));
      state.finished = trimmed_text(card.get("finishedOn"));
      state.accepts = count_marks(text);
      state.fingerprint = fingerprint;
    }
    // Worked out even for an unchanged text, since the stage comes from the configuration, which
    // may have changed.
    state.stage = cfg.status_entry(state.status, state.type).stage;
    return state;
  } catch (const Error&) {
    return {};
  }
}

bool is_closed_since(const CardState& before, const CardState& after) {
  // Marks from an earlier acceptance do not count, only an increase does: one mark before and one
  // after is a closing nobody accepted, two after is an accepted one.
  return before.stage != CLOSED && after.stage == CLOSED && after.accepts <= before.accepts;
}

/// The card's state now, when it was closed since `before` and nobody accepted it.
std::optional<CardState> closed_unaccepted(const Config& cfg, const CardState& before) {
  if (before.stage == CLOSED) return {};
  std::optional<CardState> after = _read(cfg, before.path, &before);
  if (!after || !is_closed_since(before, *after)) return {};
  // The hub's workflow has changed, not the card.
  if (after->status == before.status && after->type == before.type) return {};
  return after;
}

const config::StatusEntry* _review_target(const Config& cfg, const std::string& type) {
  const auto& table = cfg.status_table_for(type);
  // Null when the type's workflow has no status of this stage; `put_back` then returns the card to
  // its earlier status.
  const auto review = std::ranges::find(table, REVIEW, &config::StatusEntry::stage);
  return review == table.end() ? nullptr : &*review;
}

/// The warning; nothing when the card stays as it is.
std::optional<std::string> put_back(const Config& cfg, const CardState& before, const std::string& job_id,
                                    std::optional<Date> today) {
  // A person may be accepting it just now.
  const auto turn = locks::lock_card(before.path);
  // Judged again under the lock, since the scan in `enforce` ran without it. An acceptance made in
  // between shows as a further mark, and the card stays closed.
  const std::optional<CardState> after = closed_unaccepted(cfg, before);
  if (!after) return {};

  const auto* review = cfg.hierarchy_types.contains(after->type) ? nullptr : _review_target(cfg, after->type);
  const std::string status = review ? review->name : before.status;
  // Without a review status and without an earlier one there is nothing to go back to.
  if (status.empty()) return {};
  Map target = {{"status", status}};
  if (review) target.set("progress", review->progress);
  const std::string log =
      fill(card_history::REVERT_LOG, {{"status", status}, {"job_id", field_text(job_id, "?")}});
  mutate::edit_card(before.path, target,
                    {.log = log, .today = today, .reopens = after->finished != before.finished});
  return fill(
      WARNING,
      {{"name", before.path.filename().string()}, {"status", literal(after->status)}, {"review", status}});
}

}  // namespace

DoneSnapshot snapshot(const fs::path& hub) {
  try {
    const Config cfg = config::load_config(hub);
    const std::vector<fs::path> files = cards::card_files(cfg);
    DoneSnapshot states(files.size());
    // Each task writes only to its own slot, so no lock is needed. Files that are no cards leave a
    // slot with an empty path, which is removed afterwards.
    parallel_for(files.size(), [&](std::size_t i) {
      if (auto state = _read(cfg, files[i])) states[i] = std::move(*state);
    });
    std::erase_if(states, [](const CardState& state) { return state.path.empty(); });
    return states;
  } catch (const std::exception& error) {
    swallowed("The done guard could not read the hub", error);
    return {};
  }
}

DoneSnapshot merged(const DoneSnapshot& earlier, DoneSnapshot later) {
  const std::vector<fs::path> places =
      card_marks::follow({earlier.begin(), earlier.end()}, {later.begin(), later.end()});
  std::map<fs::path, const CardState*> before;
  // The pointers lead into `earlier`, which must not change while the map is in use. `places` runs
  // parallel to it, giving the present path of each card.
  for (std::size_t i = 0; i < places.size(); ++i) before.emplace(places[i], &earlier[i]);
  for (CardState& state : later) {
    const auto known = before.find(state.path);
    if (known == before.end() || !is_closed_since(*known->second, state)) continue;
    const fs::path path = std::move(state.path);
    // Keeps the earlier state under the new path. Taken over as closed, the card would be passed
    // over by `enforce`, which skips cards that were closed at the start.
    state = *known->second;
    state.path = path;
  }
  return later;
}

std::vector<std::string> enforce(const fs::path& hub, DoneSnapshot snap, const std::string& job_id,
                                 std::optional<Date> today) {
  std::vector<std::string> warnings;
  if (snap.empty()) return warnings;
  try {
    const Config cfg = config::load_config(hub);
    // Cards may have been moved since the snapshot, so their paths are brought up to date before
    // anything is read.
    const std::vector<fs::path> places = card_marks::places_now(hub, {snap.begin(), snap.end()});
    for (std::size_t i = 0; i < snap.size(); ++i) snap[i].path = places[i];
    // Not `bool`, whose vector packs neighbours into shared bytes that parallel tasks must not
    // write.
    std::vector<char> suspect(snap.size());
    parallel_for(snap.size(),
                 [&](std::size_t i) { suspect[i] = closed_unaccepted(cfg, snap[i]).has_value(); });
    for (std::size_t i = 0; i < snap.size(); ++i) {
      // Caught for each card, so that one that cannot be put back does not keep the others from
      // it.
      try {
        if (auto warning = suspect[i] ? put_back(cfg, snap[i], job_id, today) : std::nullopt) {
          warnings.push_back(std::move(*warning));
        }
      } catch (const Error& error) {
        swallowed("The done guard could not reopen " + snap[i].path.string(), error);
      }
    }
  } catch (const std::exception& error) {
    swallowed("The done guard could not read the hub", error);
  }
  return warnings;
}

}  // namespace tarnvel::done_guard
