#include "tarnvel/core/request_guard.h"

#include <algorithm>
#include <map>
#include <set>

#include "tarnvel/base/console.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/request.h"

namespace tarnvel::request {
namespace {

using Card = RequestSnapshot::Card;
/// A Request without its trailing white space; "" stands for none.
using Words = std::string;

constexpr double GIT_TIMEOUT = 20;  // seconds
constexpr auto NOTES_KEPT = std::chrono::days(7);
constexpr const char* RESTORED_LOG = "📝 Request restored — an agent's edit was refused (job {job_id})";
constexpr const char* WARNING =
    "⚠ request guard: {name} — the agent changed the 📝 Request; the manager's words were restored";

std::vector<RequestSection> request_sections(std::string_view text) {
  std::vector<RequestSection> sections;
  std::size_t from = 0;
  while (const auto found = request_section(text.substr(from))) {
    sections.push_back({from + found->start, from + found->end, Words(trim_right(found->block))});
    from += found->end;
  }
  return sections;
}

std::vector<Words> requests_of(std::string_view text) {
  std::vector<Words> blocks;
  for (RequestSection& section : request_sections(text)) blocks.push_back(std::move(section.block));
  return blocks;
}

Words first_of(const std::vector<Words>& blocks) { return blocks.empty() ? "" : blocks.front(); }

std::optional<std::string> readable_text(const fs::path& path) {
  try {
    return read_text(path);
  } catch (const Error&) {
    return {};
  }
}

std::string key_of(std::string_view text) {
  const auto front = front_matter(text);
  try {
    return front ? trimmed_text(yaml_load(front->yaml).get("card").get("key")) : "";
  } catch (const Error&) {
    return "";
  }
}

/// Without a key when there is nothing to guard.
Card guarded_card(const fs::path& path) {
  const auto [text, other] = merges::versions(readable_text(path).value_or(""));
  const auto section = request_section(text);
  if (!section || still_to_be_written(section->block)) return {};
  Card card = {path, key_of(text), requests_of(text), first_of(requests_of(other)),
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

/// The latest that a person wrote since the snapshot, in the card under any of its names.
std::optional<Noted> latest_note(const RequestSnapshot& snap, std::initializer_list<fs::path> names) {
  for (const fs::path& name : names) {
    const fs::path file = note_file(name);
    const std::optional<std::string> note = is_file(file) ? readable_text(file) : std::nullopt;
    const auto before = snap.notes.find(file.filename().string());
    // The clock may have been set back meanwhile.
    if (!note || (before != snap.notes.end() && before->second == *note)) continue;
    try {
      const Value edit = json_parse(*note);
      Noted noted = {Words(trim_right(edit.get("block").text())), {}};
      for (const Value& block : edit.get("replaced").list())
        noted.replaced.emplace_back(trim_right(block.text()));
      return noted;
    } catch (const Error&) {
      continue;
    }
  }
  return {};
}

// ---- What came from elsewhere

/// Of one commit, with all Requests of the card before and after it.
struct Change {
  std::vector<Words> before, after;
};

/// A card whose Request an agent may have changed.
struct Suspect {
  const Card* card;
  fs::path file;
  std::vector<std::string> names = {};  // of the file below the hub: now, and at the snapshot
  bool is_as_it_was = false;
  std::vector<Change> changes = {};  // from elsewhere, oldest first
};

/// The texts that git has under names like "1c2d3e4:./cards/a/k-1.md"; nothing for what it does not know.
std::vector<std::optional<std::string>> texts_in_git(const fs::path& hub,
                                                     const std::vector<std::string>& names) {
  const auto answer = identity::_git({"cat-file", "--batch"}, hub, GIT_TIMEOUT, join(names, "\n") + "\n");
  std::vector<std::optional<std::string>> texts(names.size());
  std::string_view rest = answer ? std::string_view(answer->out) : "";
  for (std::optional<std::string>& text : texts) {
    // "<id> blob <size>", and the text on lines of its own.
    const std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    const std::vector<std::string_view> fields = split(line, " ");
    const auto size = fields.size() == 3 && fields[1] == "blob" ? parse_int(fields[2]) : std::nullopt;
    if (!size) continue;
    text = fold_newlines(std::string(rest.substr(0, static_cast<std::size_t>(*size))));
    rest.remove_prefix(std::min(static_cast<std::size_t>(*size) + 1, rest.size()));
  }
  return texts;
}

/// The files lie below the hub. Of a merge those count that differ from all its sides.
struct Commit {
  std::string id, parent;
  std::set<std::string, std::less<>> files;
};

bool touches(const Commit& commit, const Suspect& suspect) {
  return std::ranges::any_of(suspect.names, [&](const auto& name) { return commit.files.contains(name); });
}

/// What came since the snapshot, oldest first: also with a merge that is still open.
std::vector<Commit> commits_from_elsewhere(const fs::path& hub, const std::string& since) {
  if (since.empty()) return {};
  constexpr char START = '\x1E';
  std::vector<std::string> args = {"-c",           "core.quotePath=false", "log",         "-c",
                                   "--no-renames", "--relative",           "--name-only", "--topo-order",
                                   "--reverse",    "--format=%x1E%H %P",   "HEAD"};
  if (checkout::is_merging(hub)) args.emplace_back("MERGE_HEAD");
  args.insert(args.end(), {"--not", since});
  const std::string log = identity::git_output(args, hub, GIT_TIMEOUT).value_or("");
  std::vector<Commit> commits;
  for (const std::string_view line : lines_lf(log)) {
    if (line.starts_with(START)) {
      const std::vector<std::string_view> ids = split(line.substr(1), " ");
      commits.push_back({std::string(ids[0]), std::string(ids.size() > 1 ? ids[1] : ""), {}});
    } else if (!line.empty() && !commits.empty()) {
      commits.back().files.emplace(line);
    }
  }
  if (commits.empty()) return {};
  const auto ours = checkout::made_here(hub);
  std::erase_if(commits, [&](const Commit& commit) { return ours.contains(commit.id); });
  return commits;
}

/// Asks git once for all of them.
void find_changes(const fs::path& hub, const std::vector<Commit>& commits, std::vector<Suspect>& suspects) {
  std::vector<std::string> names;
  std::vector<Suspect*> changed;  // one for every commit that touched its file
  for (const Commit& commit : commits) {
    for (Suspect& suspect : suspects) {
      if (!touches(commit, suspect)) continue;
      changed.push_back(&suspect);
      for (const std::string& id : {commit.parent, commit.id}) {
        for (const std::string& name : suspect.names) names.push_back(id + ":./" + name);
      }
    }
  }
  if (names.empty()) return;
  const std::vector<std::optional<std::string>> texts = texts_in_git(hub, names);
  auto next = texts.begin();
  const auto requests_under = [&](std::size_t name_count) {
    std::optional<std::string> text;
    for (std::size_t i = 0; i < name_count; ++i, ++next) {
      if (!text) text = *next;
    }
    return requests_of(text.value_or(""));
  };
  for (Suspect* suspect : changed) {
    Change change;
    change.before = requests_under(suspect->names.size());
    change.after = requests_under(suspect->names.size());
    suspect->changes.push_back(std::move(change));
  }
}

// ---- What must stand there

struct Due {
  Words words;
  std::vector<Words> versions;  // that it is made of
  bool is_open = false;         // git cannot merge them: others may have chosen otherwise
};

/// What git makes of both. Of a conflict it takes both sides, and says so.
Words merge(const Words& ours, const Words& base, const Words& theirs, bool& has_conflict) {
  if (ours == base || ours == theirs) return theirs;
  if (theirs == base) return ours;
  private_folder(notes_folder());
  const fs::path folder = notes_folder() / ("merge-" + random_hex(8));
  private_folder(folder);
  write_private(folder / "ours", ours + "\n");
  write_private(folder / "base", base + "\n");
  write_private(folder / "theirs", theirs + "\n");
  const auto strict =
      identity::_git({"merge-file", "--stdout", "ours", "base", "theirs"}, folder, GIT_TIMEOUT);
  const auto both =
      identity::_git({"merge-file", "--stdout", "--union", "ours", "base", "theirs"}, folder, GIT_TIMEOUT);
  remove_tree(folder);
  if (!strict || !both || both->returncode != 0) throw RuntimeError("git could not merge two Requests");
  has_conflict |= strict->returncode != 0;
  return Words(trim_right(both->out));
}

Due due_for(const Suspect& suspect, const std::optional<Noted>& noted) {
  Due due;
  due.words = noted ? noted->words : suspect.card->blocks[0];
  due.versions = {due.words};
  if (!noted && !suspect.card->other.empty()) {
    due.versions.push_back(suspect.card->other);
    due.words = merge(due.words, "", suspect.card->other, due.is_open);
  }
  for (const Change& change : suspect.changes) {
    const Words before = first_of(change.before), after = first_of(change.after);
    // A commit that merely carries the words on does not vouch for them.
    if (before == after || (noted && contains(noted->replaced, after))) continue;
    std::erase(due.versions, before);
    if (!contains(due.versions, after)) due.versions.push_back(after);
    due.words = merge(due.words, before, after, due.is_open);
  }
  return due;
}

/// Whether every line is in one of the versions, and none is missing that all of them have.
bool is_made_of(const Words& words, const std::vector<Words>& versions) {
  const auto has = [](const Words& text, std::string_view line) { return contains(lines_lf(text), line); };
  const auto is_known = [&](std::string_view line) {
    return trim(line).empty() ||
           std::ranges::any_of(versions, [&](const Words& text) { return has(text, line); });
  };
  const auto is_kept = [&](std::string_view line) {
    return has(words, line) ||
           !std::ranges::all_of(versions, [&](const Words& text) { return has(text, line); });
  };
  return std::ranges::all_of(lines_lf(words), is_known) &&
         std::ranges::all_of(lines_lf(versions[0]), is_kept);
}

/// Where a Request that is gone belongs.
std::size_t place_for(std::string_view text, const std::string& next_heading) {
  const auto front = front_matter(text);
  const std::size_t body = front ? front->end : 0;
  const std::size_t place = next_heading.empty() ? text.npos : find_line(text, next_heading + "\n", body);
  return place != text.npos ? place : std::min(find_line(text, "## ", body), text.size());
}

/// With `words` as its first Request, and without the further ones that `keep` does not want.
std::string with_request(std::string text, const Words& words, const std::string& next_heading,
                         const std::function<bool(const Words&)>& keep) {
  const std::vector<RequestSection> sections = request_sections(text);
  for (std::size_t i = sections.size(); i-- > 1;) {
    if (!keep(sections[i].block)) text.erase(sections[i].start, sections[i].end - sections[i].start);
  }
  const std::size_t start = sections.empty() ? place_for(text, next_heading) : sections[0].start;
  const std::size_t end = sections.empty() ? start : sections[0].end;
  if (!sections.empty() && sections[0].block == words) return text;
  if (words.empty()) return text.erase(start, end - start);
  const std::string above = start > 0 && text[start - 1] != '\n' ? "\n\n" : "";
  return text.replace(start, end - start, above + words + (end < text.size() ? "\n\n" : "\n"));
}

/// The text with the Request that is due; the same when that stands there.
std::string corrected(const std::string& text, const Suspect& suspect, const std::optional<Noted>& noted) {
  const Due due = due_for(suspect, noted);
  // Where a person was at work, a further section may be theirs.
  const auto keep = [&](const Words& block) {
    const auto brought = [&](const Change& change) { return contains(change.after, block); };
    return block != due.words &&
           (noted || contains(suspect.card->blocks, block) || std::ranges::any_of(suspect.changes, brought));
  };
  const auto [first, second] = merges::versions(text);
  const std::vector<Words> requests = requests_of(first), others = requests_of(second);
  // Git's marks stay until somebody chooses.
  const bool may_differ = due.is_open || first_of(requests) != first_of(others);
  const auto is_right = [&](const std::vector<Words>& blocks) {
    const Words words = first_of(blocks);
    const bool stands = words == due.words || (may_differ && is_made_of(words, due.versions));
    return stands && (blocks.size() < 2 || std::all_of(blocks.begin() + 1, blocks.end(), keep));
  };
  if (is_right(requests) && is_right(others)) return text;
  return with_request(text, due.words, suspect.card->next_heading, keep);
}

/// True when it had to write.
bool restore(const RequestSnapshot& snap, const Suspect& suspect, const std::string& log,
             std::optional<Date> today) {
  // A person may be saving just now; text and note are written under this lock.
  const auto turn = locks::lock_card(suspect.file);
  const fs::path file = resolve(suspect.file);
  const std::string text = read_text(file);
  const std::string right = corrected(text, suspect, latest_note(snap, {suspect.file, suspect.card->path}));
  if (right == text) return false;
  write_own(file, mutate::_with_log(right, log, today));
  return true;
}

// ---- Finding the cards

std::map<std::string, fs::path> files_by_key(const fs::path& hub) {
  std::map<std::string, fs::path> files;
  for (const cards::SectionCards& section : cards::collect(config::load_config(hub))) {
    for (const cards::CardRecord& card : section.cards) files.emplace(card.key, card.path);
  }
  return files;
}

/// With a person's note the old words are not enough: an agent may have written them over the new ones.
bool is_as_it_was(const RequestSnapshot& snap, const Card& card, const fs::path& file) {
  const std::optional<std::string> text = readable_text(file);
  if (!text || latest_note(snap, {file, card.path})) return false;
  const auto [first, second] = merges::versions(*text);
  const Words other = first_of(requests_of(second));
  return requests_of(first) == card.blocks && (other == card.blocks[0] || other == card.other);
}

std::vector<Suspect> find_suspects(const fs::path& hub, const RequestSnapshot& snap) {
  std::vector<Suspect> found;
  std::optional<std::map<std::string, fs::path>> by_key;
  for (const Card& card : snap.cards) {
    fs::path file = card.path;
    if (!is_file(file)) {
      if (!by_key) by_key = files_by_key(hub);
      file = (*by_key)[card.key];
    }
    if (file.empty()) continue;
    Suspect& suspect = found.emplace_back(Suspect{&card, file});
    for (const fs::path& name : {file, card.path}) {
      const std::optional<std::string> inside = below(name, hub);
      if (inside && !contains(suspect.names, *inside)) suspect.names.push_back(*inside);
    }
  }
  parallel_for(found.size(), [&](std::size_t i) {
    found[i].is_as_it_was = is_as_it_was(snap, *found[i].card, found[i].file);
  });
  const std::vector<Commit> commits = commits_from_elsewhere(hub, snap.head);
  // An agent may have written the old words over those that came.
  std::erase_if(found, [&](const Suspect& suspect) {
    return suspect.is_as_it_was &&
           std::ranges::none_of(commits, [&](const Commit& commit) { return touches(commit, suspect); });
  });
  find_changes(hub, commits, found);
  return found;
}

}  // namespace

RequestSnapshot snapshot(const fs::path& hub) {
  RequestSnapshot snap;
  try {
    drop_old_notes();
    // Before the cards: what a person writes in between is found again.
    snap.notes = read_notes();
    snap.head = trim(identity::git_output({"rev-parse", "--verify", "HEAD"}, hub, GIT_TIMEOUT).value_or(""));
    const std::vector<fs::path> files = cards::card_files(config::load_config(hub));
    std::vector<Card> found(files.size());
    parallel_for(files.size(), [&](std::size_t i) { found[i] = guarded_card(files[i]); });
    std::erase_if(found, [](const Card& card) { return card.key.empty(); });
    found.shrink_to_fit();
    snap.cards = std::move(found);
  } catch (const std::exception& error) {
    swallowed("The request guard could not read the hub", error);
  }
  return snap;
}

RequestSnapshot merged(RequestSnapshot earlier, const RequestSnapshot& later) {
  if (earlier.cards.empty()) return later;
  std::set<std::string> known;
  for (const Card& card : earlier.cards) known.insert(card.key);
  for (const Card& card : later.cards) {
    if (!known.contains(card.key)) earlier.cards.push_back(card);
  }
  return earlier;
}

std::vector<std::string> enforce(const fs::path& hub, const RequestSnapshot& snap, const std::string& job_id,
                                 std::optional<Date> today) {
  const std::string log = fill(RESTORED_LOG, {{"job_id", field_text(job_id, "?")}});
  std::vector<std::string> warnings;
  try {
    const fs::path root = resolve(hub);
    for (const Suspect& suspect : find_suspects(root, snap)) {
      try {
        if (restore(snap, suspect, log, today))
          warnings.push_back(fill(WARNING, {{"name", suspect.file.filename().string()}}));
      } catch (const std::exception& error) {
        swallowed("The request guard could not check " + suspect.file.string(), error);
      }
    }
  } catch (const std::exception& error) {
    swallowed("The request guard could not read the hub", error);
  }
  return warnings;
}

}  // namespace tarnvel::request
