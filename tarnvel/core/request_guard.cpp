#include "tarnvel/core/request_guard.h"

#include <algorithm>
#include <map>
#include <set>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/card_lines.h"
#include "tarnvel/core/cards.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/request.h"

namespace tarnvel::request {
namespace {

using Card = RequestSnapshot::Card;
/// A Request without its trailing white space; "" stands for none.
using Words = std::string;

constexpr double GIT_TIMEOUT = 20;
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

Words first_request(std::string_view text) {
  const auto section = request_section(text);
  return section ? Words(trim_right(section->block)) : "";
}

std::optional<std::string> readable_text(const fs::path& path) {
  try {
    return read_text(path);
  } catch (const Error&) {
    return {};
  }
}

/// Without a key when there is nothing to guard.
Card guarded_card(const config::Config& cfg, const fs::path& path) {
  const std::string text = readable_text(path).value_or("");
  const auto section = request_section(text);
  const auto record =
      section && !still_to_be_written(section->block) ? cards::parse_card(cfg, path) : std::nullopt;
  if (!record) return {};
  return {path, record->key, requests_of(text),
          text.substr(section->end, text.find('\n', section->end) - section->end)};
}

void drop_old_notes() {
  for (const std::string& name : list_names(notes_folder())) {
    std::error_code gone;
    const auto written = fs::last_write_time(notes_folder() / name, gone);
    if (!gone && fs::file_time_type::clock::now() - written > NOTES_KEPT)
      fs::remove(notes_folder() / name, gone);
  }
}

/// Null without a readable one.
Value read_note(const fs::path& card) {
  try {
    const fs::path file = note_file(card);
    return is_file(file) ? json_parse(read_bytes(file)) : Value();
  } catch (const Error&) {
    return {};
  }
}

/// The latest that a person wrote since `since`, in the card under any of its names.
std::optional<Words> noted_words(std::initializer_list<fs::path> names, Time since) {
  std::optional<Words> words;
  for (const fs::path& name : names) {
    const Value note = read_note(name);
    const std::optional<Time> at = parse_time(note.get("at").text());
    if (!at || *at < since) continue;
    since = *at;
    words = trim_right(note.get("block").text());
  }
  return words;
}

/// What colleagues' commits brought into the hub since the snapshot. Asks git only when it is asked itself.
class Colleagues {
 public:
  Colleagues(fs::path hub, std::string since) : hub_(std::move(hub)), since_(std::move(since)) {}

  /// The card's Request in the newest of their commits that changed it.
  std::optional<Words> words_for(const fs::path& card) const {
    const std::optional<std::string> file = below(card, hub_);
    if (since_.empty() || !file) return {};
    const std::string log = git({"log", "--full-history", "--date-order", "--no-show-signature",
                                 "--format=%ce%x09%H%x09%P", since_ + "..HEAD", "--", *file});
    for (const std::string_view line : lines_any(log)) {
      const std::vector<std::string_view> fields = split(line, "\t");
      if (fields.size() != 3 || is_ours(fields[0])) continue;
      // A commit that merely carries the words on does not vouch for them.
      const Words words = words_at(fields[1], *file);
      const auto had_them = [&](std::string_view parent) { return words_at(parent, *file) == words; };
      if (std::ranges::none_of(split_space(fields[2]), had_them)) return words;
    }
    return {};
  }

 private:
  std::string git(const std::vector<std::string>& args) const {
    return identity::git_output(args, hub_, GIT_TIMEOUT).value_or("");
  }

  Words words_at(std::string_view commit, const std::string& file) const {
    return first_request(fold_newlines(git({"cat-file", "blob", std::string(commit) + ":./" + file})));
  }

  bool is_ours(std::string_view email) const {
    const auto author = identity::author(hub_);
    if (author && folded(email) == folded(author->second.empty() ? author->first : author->second))
      return true;
    return lower(git({"var", "GIT_COMMITTER_IDENT"})).find("<" + lower(email) + ">") != std::string::npos;
  }

  fs::path hub_;
  std::string since_;
};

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

/// True when it had to write.
bool restore(const Card& card, const fs::path& file, Time since, const Colleagues& colleagues,
             const std::string& log, std::optional<Date> today) {
  const std::optional<Words> pulled = colleagues.words_for(file);
  // A person may be saving just now; text and note are written under this lock.
  const auto turn = locks::lock_card(file);
  const std::string text = read_text(file);
  // Both persons' words stand there until somebody chooses.
  if (!merges::unchosen(text).empty()) return false;
  const std::optional<Words> noted = noted_words({card.path, file}, since);
  const Words due = first_request(text) == pulled ? *pulled : noted.value_or(pulled.value_or(card.blocks[0]));

  // Where a person was at work, a further section may be theirs.
  const auto keep = [&](const Words& block) {
    return block != due && (noted || pulled || contains(card.blocks, block));
  };
  const std::string restored = with_request(text, due, card.next_heading, keep);
  if (restored == text) return false;
  write_text(file, mutate::_with_log(restored, log, today));
  return true;
}

std::map<std::string, fs::path> files_by_key(const fs::path& hub) {
  std::map<std::string, fs::path> files;
  for (const cards::SectionCards& section : cards::collect(config::load_config(hub))) {
    for (const cards::CardRecord& card : section.cards) files.emplace(card.key, card.path);
  }
  return files;
}

/// With a person's note the old words are not enough: an agent may have written them over the new ones.
bool is_as_it_was(const Card& card, Time since) {
  const std::optional<std::string> text = readable_text(card.path);
  return text && requests_of(*text) == card.blocks && !noted_words({card.path}, since);
}

}  // namespace

RequestSnapshot snapshot(const fs::path& hub) {
  RequestSnapshot snap = {.at = wall_now(), .head = "", .cards = {}};
  try {
    drop_old_notes();
    const config::Config cfg = config::load_config(hub);
    const std::vector<fs::path> files = cards::card_files(cfg);
    std::vector<Card> found(files.size());
    parallel_for(files.size(), [&](std::size_t i) { found[i] = guarded_card(cfg, files[i]); });
    std::erase_if(found, [](const Card& card) { return card.key.empty(); });
    if (found.empty()) return snap;
    found.shrink_to_fit();
    snap.cards = std::move(found);
    snap.head = trim(identity::git_output({"rev-parse", "--verify", "HEAD"}, hub, GIT_TIMEOUT).value_or(""));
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
  std::vector<char> suspect(snap.cards.size());
  parallel_for(suspect.size(), [&](std::size_t i) { suspect[i] = !is_as_it_was(snap.cards[i], snap.at); });

  const Colleagues colleagues(resolve(hub), snap.head);
  const std::string log = fill(RESTORED_LOG, {{"job_id", field_text(job_id, "?")}});
  std::optional<std::map<std::string, fs::path>> by_key;
  std::vector<std::string> warnings;
  for (std::size_t i = 0; i < suspect.size(); ++i) {
    if (!suspect[i]) continue;
    const Card& card = snap.cards[i];
    try {
      fs::path file = card.path;
      if (!is_file(file)) {
        if (!by_key) by_key = files_by_key(hub);
        file = (*by_key)[card.key];
      }
      if (!file.empty() && restore(card, file, snap.at, colleagues, log, today)) {
        warnings.push_back(fill(WARNING, {{"name", file.filename().string()}}));
      }
    } catch (const std::exception& error) {
      swallowed("The request guard could not check " + card.path.string(), error);
    }
  }
  return warnings;
}

}  // namespace tarnvel::request
