#include "tarnvel/core/request_guard.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_set>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/merges.h"

namespace tarnvel::request {
namespace {

using Card = RequestSnapshot::Card;
constexpr auto NOTES_KEPT = std::chrono::days(7);
constexpr const char* RESTORED_LOG = "📝 Request restored — an agent's edit was refused (job {job_id})";
constexpr const char* WARNING =
    "⚠ request guard: {name} — the agent changed the 📝 Request; the manager's words were restored; the card "
    "with the other words is kept in ";
constexpr const char* UNKNOWN =
    "⚠ request guard: {name} — the 📝 Request has changed, and git cannot tell who changed the words: "
    "they were left alone";
constexpr const char* FAILED =
    "⚠ request guard: {name} — the 📝 Request has changed, and could not be put back: ";

std::optional<std::string> readable_text(const fs::path& path) {
  try {
    return read_text(path);
  } catch (const Error&) {
    return {};
  }
}

/// Without a key when there is nothing to guard.
Card guarded_card(const fs::path& path) {
  const auto [text, other] = merges::versions(readable_text(path).value_or(""));
  const auto section = request_section(text);
  if (!section || still_to_be_written(section->block)) return {};
  Card card = {{path, card_marks::marks_of(text)},
               requests_of(text),
               first_of(requests_of(other)),
               text.substr(section->end, text.find('\n', section->end) - section->end)};
  if (card.other == card.blocks[0]) card.other.clear();
  return card;
}

// ---- What persons wrote through the engine

void drop_old_notes() {
  for (const std::string& name : list_names(notes_folder())) {
    std::error_code gone;
    const auto written = fs::last_write_time(notes_folder() / name, gone);
    if (!gone && fs::file_time_type::clock::now() - written > NOTES_KEPT)
      fs::remove_all(notes_folder() / name, gone);
  }
}

std::map<std::string, std::string> read_notes() {
  std::map<std::string, std::string> notes;
  for (const std::string& name : list_names(notes_folder())) {
    if (name.ends_with(".json")) notes[name] = readable_text(notes_folder() / name).value_or("");
  }
  return notes;
}

struct Noted {
  Words words;
  std::vector<Words> replaced;  // what the person has seen there before
};

std::optional<Noted> read_note(const std::string& text) {
  try {
    const Value edit = json_parse(text);
    Noted noted = {Words(trim_right(edit.get("block").text())), {}};
    for (const Value& block : edit.get("replaced").list())
      noted.replaced.emplace_back(trim_right(block.text()));
    return noted;
  } catch (const Error&) {
    return {};
  }
}

/// The latest that a person wrote since the snapshot, in the card under any of its names.
std::optional<Noted> latest_note(const RequestSnapshot& snap, std::initializer_list<fs::path> names) {
  for (const fs::path& name : names) {
    const fs::path file = note_file(name);
    const std::optional<std::string> note = is_file(file) ? readable_text(file) : std::nullopt;
    const auto before = snap.notes.find(file.filename().string());
    // The clock may have been set back meanwhile.
    if (!note || (before != snap.notes.end() && before->second == *note)) continue;
    std::optional<Noted> noted = read_note(*note);
    if (!noted) continue;
    std::optional<Noted> earlier = before == snap.notes.end() ? std::nullopt : read_note(before->second);
    if (earlier) {
      // What was seen before the job has nothing of what came since.
      earlier->replaced.push_back(earlier->words);
      const auto [from, end] = std::ranges::mismatch(noted->replaced, earlier->replaced);
      if (end == earlier->replaced.end()) noted->replaced.erase(noted->replaced.begin(), from);
    }
    return noted;
  }
  return {};
}

/// A card whose Request an agent may have changed.
struct Suspect {
  const Card* card;
  fs::path file;
  History history;
};

// ---- What must stand there

struct Due {
  Words words;
  std::vector<Words> versions;  // that it is made of
  std::vector<Words> outdated;  // that have been replaced
  bool has_conflict = false;    // git cannot merge them: others may have chosen otherwise

  void take(const std::vector<Words>& replaced, const Words& after) {
    const bool goes_on = contains(replaced, words);
    if (!goes_on && contains(outdated, after)) return;
    std::erase_if(versions, [&](const Words& version) { return contains(replaced, version); });
    if (!contains(versions, after)) versions.push_back(after);
    words = goes_on ? after : merge(words, replaced.front(), after, has_conflict);
    outdated.insert(outdated.end(), replaced.begin(), replaced.end());
  }
};

/// In a set, for a pasted log has thousands.
using Lines = std::unordered_set<std::string_view>;
Lines lines_of(const Words& text) {
  const std::vector<std::string_view> lines = lines_lf(text);
  return {lines.begin(), lines.end()};
}

/// Whether a text has taken the step from one version to the next: it has the new lines; or, without any, all
/// that stayed and none that went.
bool has_step(const Words& text, const Words& before, const Words& after) {
  const Lines there = lines_of(text), old_lines = lines_of(before), new_lines = lines_of(after);
  const auto lines_beyond = [](Lines lines, const Lines& others) {
    std::erase_if(lines, [&](std::string_view line) { return trim(line).empty() || others.contains(line); });
    return lines;
  };
  const Lines added = lines_beyond(new_lines, old_lines), gone = lines_beyond(old_lines, new_lines);
  const auto stands = [&](std::string_view line) { return there.contains(line); };
  if (!added.empty()) return std::ranges::all_of(added, stands);
  return lines_beyond(new_lines, there).empty() && std::ranges::none_of(gone, stands);
}

/// What a person has noted on the board, else the words from before the job. Into that goes what the checkout
/// has gained, as git merges it; then what was taken over from other branches and stashes without its
/// commits, known by its lines. Words that a person has replaced never come back. `here` is what stands in
/// the card, and what agents have committed.
Due due_for(const Suspect& suspect, const std::optional<Noted>& noted, const std::vector<Words>& here) {
  Due due;
  due.words = noted ? noted->words : suspect.card->blocks[0];
  due.versions = {due.words};
  if (!noted && !suspect.card->other.empty()) {
    due.versions.push_back(suspect.card->other);
    due.words = merge(due.words, "", suspect.card->other, due.has_conflict);
  }
  const auto was_seen = [&](const Change& change) {
    return noted && std::ranges::any_of(noted->replaced, [&](const Words& seen) {
             return has_step(seen, change.replaced.front(), change.words());
           });
  };
  for (const Change& change : suspect.history.gained) {
    if (!was_seen(change)) due.take(change.replaced, change.words());
  }
  for (const Change& change : suspect.history.past) due.outdated.push_back(change.words());
  std::ranges::copy_if(suspect.history.gained_sections, std::back_inserter(due.outdated),
                       [&](const Words& words) { return !contains(due.versions, words); });
  // What was taken over without its commits: all that led to a version, or its last step.
  for (std::size_t i = suspect.history.elsewhere.size(); i-- > 0;) {
    const Change& change = suspect.history.elsewhere[i];
    const auto was_taken = [&](const Words& before) {
      const auto has_it = [&](const Words& text) { return has_step(text, before, change.words()); };
      return !was_seen(change) && !has_it(due.words) && std::ranges::any_of(here, has_it);
    };
    if (was_taken(change.replaced.front())) {
      due.take(change.replaced, change.words());
    } else if (was_taken(change.replaced.back())) {
      due.take({change.replaced.back()}, change.words());
    }
  }
  return due;
}

/// Whether every line is in one of the versions, and none is missing that all of them have.
bool is_made_of(const Words& words, const std::vector<Words>& versions) {
  const Lines lines = lines_of(words);
  std::vector<Lines> all;
  for (const Words& version : versions) all.push_back(lines_of(version));
  const auto is_known = [&](std::string_view line) {
    return trim(line).empty() ||
           std::ranges::any_of(all, [&](const Lines& version) { return version.contains(line); });
  };
  const auto is_kept = [&](std::string_view line) {
    return lines.contains(line) ||
           !std::ranges::all_of(all, [&](const Lines& version) { return version.contains(line); });
  };
  return std::ranges::all_of(lines, is_known) && std::ranges::all_of(all[0], is_kept);
}

/// "## 📝 Request of the desk".
std::string_view title_of(std::string_view block) { return trim_right(block.substr(0, block.find('\n'))); }

/// Where a Request that is gone belongs.
std::size_t place_for(std::string_view text, const std::string& next_heading) {
  const auto front = front_matter(text);
  const std::size_t body = front ? front->end : 0;
  const std::size_t place = next_heading.empty() ? text.npos : find_line(text, next_heading + "\n", body);
  return place != text.npos ? place : std::min(find_line(text, "## ", body), text.size());
}

/// With `words` as its first Request, and with what `due_there` gives for each further one; "" takes it out.
std::string with_request(std::string text, const Words& words, const std::string& next_heading,
                         const std::function<Words(const Words&)>& due_there) {
  const std::vector<RequestSection> sections = request_sections(text);
  const auto put = [&](const Words& block, std::size_t start, std::size_t end) {
    const std::string above = start > 0 && text[start - 1] != '\n' ? "\n\n" : "";
    text.replace(start, end - start,
                 block.empty() ? "" : above + block + (end < text.size() ? "\n\n" : "\n"));
  };
  for (std::size_t i = sections.size(); i-- > 1;) {
    const Words due = due_there(sections[i].block);
    if (due != sections[i].block) put(due, sections[i].start, sections[i].end);
  }
  const std::size_t start = sections.empty() ? place_for(text, next_heading) : sections[0].start;
  const std::size_t end = sections.empty() ? start : sections[0].end;
  if (!sections.empty() && sections[0].block == words) return text;
  put(words, start, end);
  return text;
}

/// The text with the Request that is due; the same when that stands there.
std::string corrected(const std::string& text, const Suspect& suspect, const std::optional<Noted>& noted) {
  const auto [first, second] = merges::versions(text);
  const std::vector<Words> requests = requests_of(first), others = requests_of(second);
  std::vector<Words> here = suspect.history.by_agents;
  here.insert(here.end(), {first_of(requests), first_of(others)});
  const Due due = due_for(suspect, noted, here);
  // Git merges further sections, too. Where a person was at work, one may be theirs.
  const auto due_there = [&](const Words& block) -> Words {
    if (block == due.words) return "";
    std::vector<Words> versions;  // under the same title, those of the checkout last
    for (const auto* sections :
         {&suspect.history.other_sections, &suspect.card->blocks, &suspect.history.gained_sections}) {
      std::ranges::copy_if(*sections, std::back_inserter(versions),
                           [&](const Words& section) { return title_of(section) == title_of(block); });
    }
    if (noted || (!versions.empty() && is_made_of(block, versions))) return block;
    // An agent has added it when there was none, or when that one still stands beside it.
    const bool is_added = versions.empty() || title_of(block) == title_of(due.words) ||
                          contains(requests, versions.back()) || contains(others, versions.back());
    return is_added ? "" : versions.back();
  };
  const auto is_due_there = [&](const Words& block) { return due_there(block) == block; };
  // Git's marks stay until somebody chooses, also round words that one side has replaced since: unless an
  // agent has put them there again.
  const bool has_marks = first_of(requests) != first_of(others);
  std::vector<Words> all_versions = due.versions;
  for (const auto* older : {&suspect.card->blocks, &suspect.history.gained_sections}) {
    if (has_marks) all_versions.insert(all_versions.end(), older->begin(), older->end());
  }
  const auto is_right = [&](const std::vector<Words>& blocks) {
    const Words words = first_of(blocks);
    const std::vector<Words>& versions =
        contains(suspect.history.by_agents, words) ? due.versions : all_versions;
    const bool stands =
        words == due.words || ((due.has_conflict || has_marks) && is_made_of(words, versions));
    return stands && (blocks.size() < 2 || std::all_of(blocks.begin() + 1, blocks.end(), is_due_there));
  };
  if (is_right(requests) && is_right(others)) return text;
  return with_request(text, due.words, suspect.card->next_heading, due_there);
}

std::optional<Noted> note_for(const RequestSnapshot& snap, const Suspect& suspect) {
  return latest_note(snap, {suspect.file, suspect.card->path});
}

/// Where the card is kept as it was; nothing when it was right.
std::optional<fs::path> restore(const RequestSnapshot& snap, const Suspect& suspect, const std::string& log,
                                std::optional<Date> today) {
  // A person may be saving just now; text and note are written under this lock.
  const auto turn = locks::lock_card(suspect.file);
  const fs::path file = resolve(suspect.file);
  const std::string text = read_text(file);
  const std::string right = corrected(text, suspect, note_for(snap, suspect));
  if (right == text) return {};
  // A person may have written that in an editor: nobody can tell.
  fs::path copy = notes_folder() / file.stem();
  copy += "-" + random_hex(8) + ".md";
  private_folder(notes_folder());
  write_private(copy, text);
  write_own(file, mutate::_with_log(right, log, today));
  return copy;
}

// ---- Finding the cards

std::vector<Suspect> find_suspects(const fs::path& hub, const RequestSnapshot& snap) {
  const std::vector<fs::path> places =
      card_marks::places_now(hub, {snap.cards.begin(), snap.cards.end()}, snap.files);
  std::vector<Suspect> found;
  for (std::size_t i = 0; i < places.size(); ++i) {
    if (places[i].empty()) continue;
    const Card& card = snap.cards[i];
    Suspect& suspect = found.emplace_back(Suspect{&card, places[i], {card.marks, {}}});
    std::vector<std::string>& files = suspect.history.files;
    for (const fs::path& place : {card.path, places[i]}) {
      const std::optional<std::string> inside = below(place, hub);
      if (inside && !contains(files, *inside)) files.push_back(*inside);
    }
  }
  return found;
}

/// Whether the Request has to be put back, as far as we know.
bool is_wrong(const RequestSnapshot& snap, const Suspect& suspect) {
  try {
    const std::string text = read_text(suspect.file);
    return corrected(text, suspect, note_for(snap, suspect)) != text;
  } catch (const Error&) {
    return true;  // `restore` says why
  }
}

void keep_wrong(const RequestSnapshot& snap, std::vector<Suspect>& suspects) {
  std::vector<char> wrong(suspects.size());
  parallel_for(suspects.size(), [&](std::size_t i) { wrong[i] = is_wrong(snap, suspects[i]); });
  std::vector<Suspect> kept;
  for (std::size_t i = 0; i < suspects.size(); ++i) {
    if (wrong[i]) kept.push_back(std::move(suspects[i]));
  }
  suspects = std::move(kept);
}

/// The same, once git was asked whose words they are.
void keep_wrong_by_git(const fs::path& hub, const RequestSnapshot& snap, std::vector<Suspect>& suspects) {
  if (!snap.ends) throw NoAnswer();
  const auto histories = [&] {
    std::vector<History*> all;
    for (Suspect& suspect : suspects) all.push_back(&suspect.history);
    return all;
  };
  find_gained(hub, *snap.ends, histories());
  keep_wrong(snap, suspects);
  if (!suspects.empty()) find_others(hub, *snap.ends, histories());
}

}  // namespace

RequestSnapshot snapshot(const fs::path& hub) {
  RequestSnapshot snap;
  try {
    drop_old_notes();
    // Before the cards: what a person writes in between is found again.
    snap.notes = read_notes();
    try {
      snap.ends = find_ends(hub);
    } catch (const NoAnswer&) {
      // Told when it matters: when a Request has changed.
    }
    const std::vector<fs::path> files = cards::card_files(config::load_config(hub));
    snap.files = {files.begin(), files.end()};
    std::vector<Card> found(files.size());
    parallel_for(files.size(), [&](std::size_t i) { found[i] = guarded_card(files[i]); });
    std::erase_if(found, [](const Card& card) { return card.marks.key.empty(); });
    found.shrink_to_fit();
    snap.cards = std::move(found);
  } catch (const std::exception& error) {
    swallowed("The request guard could not read the hub", error);
  }
  return snap;
}

RequestSnapshot merged(RequestSnapshot earlier, const RequestSnapshot& later) {
  if (earlier.cards.empty()) return later;
  const std::vector<fs::path> places = card_marks::follow({earlier.cards.begin(), earlier.cards.end()},
                                                          {later.cards.begin(), later.cards.end()});
  const std::set<fs::path> known(places.begin(), places.end());
  for (const Card& card : later.cards) {
    if (!known.contains(card.path)) earlier.cards.push_back(card);
  }
  return earlier;
}

std::vector<std::string> enforce(const fs::path& hub, const RequestSnapshot& snap, const std::string& job_id,
                                 std::optional<Date> today) {
  const std::string log = fill(RESTORED_LOG, {{"job_id", field_text(job_id, "?")}});
  std::vector<std::string> warnings;
  const auto warn = [&](const char* text, const Suspect& suspect, const std::string& end = "") {
    warnings.push_back(fill(text, {{"name", suspect.file.filename().string()}}) + end);
  };
  try {
    const fs::path root = resolve(hub);
    std::vector<Suspect> suspects = find_suspects(root, snap);
    try {
      keep_wrong_by_git(root, snap, suspects);
    } catch (const Error&) {
      keep_wrong(snap, suspects);
      for (const Suspect& suspect : suspects) warn(UNKNOWN, suspect);
      return warnings;
    }
    for (const Suspect& suspect : suspects) {
      try {
        if (const auto copy = restore(snap, suspect, log, today)) warn(WARNING, suspect, path_text(*copy));
      } catch (const std::exception& error) {
        warn(FAILED, suspect, error.what());
      }
    }
  } catch (const std::exception& error) {
    swallowed("The request guard could not read the hub", error);
  }
  return warnings;
}

}  // namespace tarnvel::request
