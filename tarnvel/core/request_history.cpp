#include "tarnvel/core/request_history.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::request {
namespace {

constexpr double GIT_TIMEOUT = 20;  // seconds
constexpr std::string_view NUL("\0", 1);

using Histories = std::vector<History*>;
using Names = std::vector<std::string>;

std::string ask(const fs::path& hub, const Names& args, const std::string& input = "") {
  std::optional<identity::GitResult> answer = identity::_git(args, hub, GIT_TIMEOUT, input);
  if (!answer || answer->returncode != 0) throw NoAnswer();
  return std::move(answer->out);
}

bool has_repository(const fs::path& hub) { return repository::is_top(repository::top_folder(hub)); }

/// Names the commits that led to `tips` and not to `known`, a line each. Git reads them from its input, for
/// there may be thousands. Those that are gone are passed over: `--ignore-missing` must come before
/// `--stdin`.
std::string range(const Names& tips, const Names& known) {
  std::string lines;
  for (const std::string& tip : tips) lines += tip + "\n";
  for (const std::string& commit : known) lines += "^" + commit + "\n";
  return lines;
}

/// How a file below the hub differs between a commit and one of its parents. The texts are named by git's
/// ids, and a missing one by nothing but zeros.
struct Edit {
  std::string commit, file, before, after;
};

/// Of all cards, the oldest first.
std::vector<Edit> edits_in(const fs::path& hub, const std::string& range) {
  constexpr char START = '\x1E';
  const std::string log = ask(hub,
                              {"-c", "log.diffMerges=separate", "log", "--ignore-missing", "--stdin",
                               "--full-history", "--root", "-m", "--no-renames", "--relative", "--raw", "-z",
                               "--no-abbrev", "--topo-order", "--reverse", "--format=%x1E%H"},
                              range + "--\ncards\n");
  std::vector<Edit> edits;
  std::string commit;
  const std::vector<std::string_view> parts = split(log, NUL);
  for (std::size_t i = 0; i < parts.size(); ++i) {
    // The first file of a commit stands on a line of its own.
    const std::string_view part = parts[i].substr(parts[i].starts_with('\n'));
    if (part.starts_with(START)) commit = part.substr(1);
    if (!part.starts_with(':')) continue;
    // ":100644 100644 <id before> <id after> M", and the name.
    const std::vector<std::string_view> fields = split(part, " ");
    edits.push_back(
        {commit, std::string(parts.at(++i)), std::string(fields.at(2)), std::string(fields.at(3))});
  }
  return edits;
}

/// The ids of the cards' texts in a commit, by their files.
std::map<std::string, std::string> cards_in(const fs::path& hub, const std::string& commit) {
  std::map<std::string, std::string> ids;
  if (commit == Ends().head) return ids;
  const std::string listing = ask(hub, {"ls-tree", "-r", "-z", commit, "--", "cards"});
  for (const std::string_view line : split(listing, NUL)) {
    // "100644 blob <id>", a tab and the name.
    const std::size_t tab = line.find('\t');
    if (tab != line.npos) ids.emplace(line.substr(tab + 1), split(line.substr(0, tab), " ").back());
  }
  return ids;
}

/// The texts that git has under ids, but for those of missing files.
std::map<std::string, std::string> texts_in_git(const fs::path& hub, std::set<std::string> ids) {
  std::erase_if(ids, [](const std::string& id) { return id.find_first_not_of('0') == id.npos; });
  const std::string answer = ask(hub, {"cat-file", "--batch"}, join({ids.begin(), ids.end()}, "\n") + "\n");
  std::map<std::string, std::string> texts;
  std::string_view rest = answer;
  for (const std::string& id : ids) {
    // "<id> blob <size>", and the text on lines of its own.
    const std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    const std::vector<std::string_view> fields = split(line, " ");
    const auto size = fields.size() == 3 && fields[1] == "blob" ? parse_int(fields[2]) : std::nullopt;
    if (!size) throw NoAnswer();
    texts[id] = fold_newlines(std::string(rest.substr(0, static_cast<std::size_t>(*size))));
    rest.remove_prefix(std::min(static_cast<std::size_t>(*size) + 1, rest.size()));
  }
  return texts;
}

bool has_new_words(const Change& change) {
  return !std::ranges::all_of(change.replaced, [&](const Words& words) { return words == change.words(); });
}

/// What the edits did to the Requests, whoever made them, and those that left a card with several. `head` is
/// where the job began. Adds the places that cards had there to their `files`.
std::map<History*, std::vector<Change>> changes_by(std::vector<Edit> edits, const fs::path& hub,
                                                   const std::string& head, const Histories& cards) {
  const auto file_name = [](const std::string& file) { return file.substr(file.rfind('/') + 1); };
  std::map<std::string, std::set<History*>> by_name;
  for (History* card : cards) {
    for (const std::string& file : card->files) by_name[file_name(file)].insert(card);
  }
  std::erase_if(edits, [&](const Edit& edit) { return !by_name.contains(file_name(edit.file)); });
  if (edits.empty()) return {};
  std::map<std::string, std::string> at_start = cards_in(hub, head);
  std::set<std::string> ids;
  for (const Edit& edit : edits) {
    ids.insert({edit.before, edit.after});
    for (const History* card : by_name[file_name(edit.file)]) ids.insert(at_start[card->files[0]]);
  }
  const std::map<std::string, std::string> texts = texts_in_git(hub, std::move(ids));
  // Nothing without the card, and while nobody has chosen after a merge.
  const auto version = [&](const std::string& id) -> std::optional<std::vector<Words>> {
    const auto text = texts.find(id);
    if (text == texts.end()) return {};
    const auto [first, second] = merges::versions(text->second);
    std::vector<Words> blocks = requests_of(first);
    if (blocks != requests_of(second)) return {};
    return blocks;
  };
  // What lies there now, beside the card, is another one. The edit may have changed the heading.
  const auto is_elsewhere = [&](const Edit& edit, const History& card) {
    const auto is_it = [&](const std::string& id) {
      const auto text = texts.find(id);
      return text != texts.end() && is_card(text->second, card.key, card.heading);
    };
    return !is_file(hub / edit.file) && (is_it(edit.before) || is_it(edit.after));
  };

  struct Touch {
    std::string commit;
    std::vector<Words> before = {};
    std::optional<std::vector<Words>> after = {};
  };
  std::map<History*, std::vector<Touch>> touches;
  for (const Edit& edit : edits) {
    for (History* card : by_name[file_name(edit.file)]) {
      if (!contains(card->files, edit.file)) {
        if (!is_elsewhere(edit, *card)) continue;
        card->files.push_back(edit.file);
      }
      std::vector<Touch>& all = touches[card];
      // A merge has several parents, and a move two files.
      if (all.empty() || all.back().commit != edit.commit) all.push_back({edit.commit});
      if (const auto before = version(edit.before)) all.back().before.push_back(first_of(*before));
      if (auto after = version(edit.after)) all.back().after = std::move(after);
    }
  }
  std::map<History*, std::vector<Change>> found;
  for (auto& [card, all] : touches) {
    for (Touch& touch : all) {
      if (!touch.after) continue;
      // As in a shallow clone, and for a card that was moved in two steps.
      if (touch.before.empty())
        touch.before = {first_of(version(at_start[card->files[0]]).value_or(std::vector<Words>()))};
      Change change = {touch.commit, std::move(touch.before), std::move(*touch.after)};
      if (change.after.size() > 1 || has_new_words(change)) found[card].push_back(std::move(change));
    }
  }
  return found;
}

/// Of these commits.
std::set<std::string> made_by_agents(const fs::path& hub, const Ends& before, const Names& commits) {
  std::set<std::string> found;
  if (commits.empty()) return found;
  const std::string since = ask(hub, {"rev-list", "--ignore-missing", "--stdin"}, range(commits, before.all));
  if (since.empty()) return found;
  const auto made_here = checkout::made_here(hub);
  if (!made_here) throw NoAnswer();
  for (const std::string_view commit : lines_any(since)) {
    if (made_here->contains(commit)) found.emplace(commit);
  }
  return found;
}

/// Adds what persons did with the edits to that list of each card.
void add(std::vector<Edit> edits, const fs::path& hub, const Ends& before, const Histories& cards,
         std::vector<Change> History::*list) {
  auto found = changes_by(std::move(edits), hub, before.head, cards);
  Names commits;
  for (const auto& [card, changes] : found) {
    for (const Change& change : changes) commits.push_back(change.commit);
  }
  const std::set<std::string> by_agents = made_by_agents(hub, before, commits);
  for (auto& [card, changes] : found) {
    for (Change& change : changes) {
      const bool is_persons = !by_agents.contains(change.commit);
      // Of those from before the job a person may have replaced some.
      if (is_persons && list != &History::past)
        card->sections.insert(card->sections.end(), change.after.begin(), change.after.end());
      if (!has_new_words(change)) continue;
      if (!is_persons) {
        card->by_agents.push_back(change.words());
        continue;
      }
      for (const Change& earlier : card->*list) {
        if (!contains(change.replaced, earlier.words())) continue;
        for (std::size_t i = earlier.replaced.size(); i-- > 0;) {
          // Where it began comes first, also when they have come back to those words since.
          if (i == 0 || !contains(change.replaced, earlier.replaced[i]))
            change.replaced.insert(change.replaced.begin(), earlier.replaced[i]);
        }
      }
      (card->*list).push_back(std::move(change));
    }
  }
}

/// The checkout, with what an open merge brings.
const Names NOW = {"HEAD", "MERGE_HEAD"};

}  // namespace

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

std::string key_of(std::string_view text) {
  const auto front = front_matter(text);
  try {
    return front ? trimmed_text(yaml_load(front->yaml).get("card").get("key")) : "";
  } catch (const Error&) {
    return "";
  }
}

std::string heading_of(std::string_view text) {
  const auto front = front_matter(text);
  const std::size_t start = find_line(text, "# ", front ? front->end : 0);
  return start == text.npos ? ""
                            : std::string(trim_right(text.substr(start, text.find('\n', start) - start)));
}

bool is_card(std::string_view text, const std::string& key, const std::string& heading) {
  if (key_of(text) != key) return false;
  const std::string found = heading_of(text);
  return found == heading || found.empty() || heading.empty();
}

Ends find_ends(const fs::path& hub) {
  if (!has_repository(hub)) return {};
  constexpr int NO_COMMIT = 1;
  const auto refs = identity::_git({"show-ref", "--head"}, hub, GIT_TIMEOUT);
  if (!refs || refs->returncode > NO_COMMIT) throw NoAnswer();
  Ends ends;
  std::string lines = refs->out;
  if (lines.find(" refs/stash\n") != lines.npos) lines += ask(hub, {"stash", "list", "--format=%H"});
  for (const std::string_view line : lines_any(lines)) {
    ends.all.emplace_back(line.substr(0, line.find(' ')));
    if (line.ends_with(" HEAD")) ends.head = ends.all.back();
  }
  return ends;
}

void find_gained(const fs::path& hub, const Ends& before, const Histories& cards) {
  if (before.all.empty() && !has_repository(hub)) return;
  // Git's log passes over commits that are gone: without the present one nothing would look gained, without
  // the one that the job began with all before it.
  find_ends(hub);
  if (contains(before.all, before.head)) ask(hub, {"rev-parse", "--verify", before.head + "^{commit}"});
  add(edits_in(hub, range(NOW, {before.head})), hub, before, cards, &History::gained);
}

void find_others(const fs::path& hub, const Ends& before, Histories cards) {
  if (before.all.empty() && !has_repository(hub)) return;
  Names tips = before.all, known = NOW;
  const std::string fetched = ask(hub, {"for-each-ref", "--format=%(objectname)", "refs/remotes"});
  for (const std::string_view tip : lines_any(fetched)) tips.emplace_back(tip);
  tips.emplace_back("FETCH_HEAD");
  known.push_back(before.head);
  add(edits_in(hub, range(tips, known)), hub, before, cards, &History::elsewhere);
  std::erase_if(cards, [](const History* card) { return card->elsewhere.empty(); });
  if (!cards.empty()) add(edits_in(hub, range({before.head}, {})), hub, before, cards, &History::past);
}

}  // namespace tarnvel::request
