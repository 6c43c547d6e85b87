#include "tarnvel/core/request_history.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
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
  if (ids.empty()) return {};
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

/// The Requests of such a text: none without the card, and two while nobody has chosen after a merge.
std::vector<std::vector<Words>> versions_in(const std::map<std::string, std::string>& texts,
                                            const std::string& id) {
  const auto text = texts.find(id);
  if (text == texts.end()) return {};
  const auto [first, second] = merges::versions(text->second);
  std::vector<std::vector<Words>> versions = {requests_of(first)};
  if (requests_of(second) != versions[0]) versions.push_back(requests_of(second));
  return versions;
}

bool has_new_words(const Change& change) {
  return !std::ranges::all_of(change.replaced, [&](const Words& words) { return words == change.words(); });
}

/// Adds to the cards' `files` where else they lay in commits. What lies there now is another card. With
/// `any_name` a file may have had another name, for the card has got a new key.
void add_places(const std::vector<Edit>& edits, const fs::path& hub, const Histories& cards, bool any_name) {
  const auto name_of = [](std::string_view file) { return file.substr(file.rfind('/') + 1); };
  std::set<std::string> names, ids;
  for (const History* card : cards) {
    for (const std::string& file : card->files) names.emplace(name_of(file));
  }
  std::set<std::pair<std::string, std::string>> texts_at;  // files and ids
  for (const Edit& edit : edits) {
    if ((!any_name && !names.contains(std::string(name_of(edit.file)))) || is_file(hub / edit.file)) continue;
    for (const std::string& id : {edit.before, edit.after}) {
      texts_at.emplace(edit.file, id);
      ids.insert(id);
    }
  }
  const std::map<std::string, std::string> texts = texts_in_git(hub, std::move(ids));
  for (const auto& [file, id] : texts_at) {
    const auto text = texts.find(id);
    const card_marks::Marks marks =
        text == texts.end() ? card_marks::Marks() : card_marks::marks_of(text->second);
    if (marks.key.empty()) continue;
    for (History* card : cards) {
      if (card_marks::are_same(marks, card->marks) && !contains(card->files, file))
        card->files.push_back(file);
    }
  }
}

/// What the edits did to the Requests, whoever made them, and those that left a card with several. `head` is
/// where the job began.
std::map<History*, std::vector<Change>> changes_by(std::vector<Edit> edits, const fs::path& hub,
                                                   const std::string& head, const Histories& cards) {
  std::map<std::string, std::vector<History*>> by_file;
  for (History* card : cards) {
    for (const std::string& file : card->files) by_file[file].push_back(card);
  }
  std::erase_if(edits, [&](const Edit& edit) { return !by_file.contains(edit.file); });
  if (edits.empty()) return {};
  std::map<std::string, std::string> at_start = cards_in(hub, head);
  std::set<std::string> ids;
  for (const Edit& edit : edits) {
    ids.insert({edit.before, edit.after});
    for (const History* card : by_file[edit.file]) ids.insert(at_start[card->files[0]]);
  }
  const std::map<std::string, std::string> texts = texts_in_git(hub, std::move(ids));
  const auto version = [&](const std::string& id) -> std::optional<std::vector<Words>> {
    std::vector<std::vector<Words>> versions = versions_in(texts, id);
    if (versions.size() != 1) return {};
    return std::move(versions[0]);
  };

  struct Touch {
    std::string commit;
    std::vector<Words> before = {};
    std::optional<std::vector<Words>> after = {};
  };
  std::map<History*, std::vector<Touch>> touches;
  for (const Edit& edit : edits) {
    for (History* card : by_file[edit.file]) {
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
  const bool is_gained = list == &History::gained;
  add_places(edits, hub, cards, is_gained);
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
      if (is_persons && list != &History::past) {
        std::vector<Words>& sections = is_gained ? card->gained_sections : card->other_sections;
        sections.insert(sections.end(), change.after.begin(), change.after.end());
      }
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

/// Where the first of these commits left the others, which count as one; nothing for unrelated ones.
Names bases_of(const fs::path& hub, Names commits) {
  constexpr int NONE = 1;
  commits.insert(commits.begin(), {"merge-base", "--all"});
  const auto answer = identity::_git(commits, hub, GIT_TIMEOUT);
  if (!answer || answer->returncode > NONE) throw NoAnswer();
  const std::vector<std::string_view> lines = lines_any(answer->out);
  return {lines.begin(), lines.end()};
}

/// Others' commits that the checkout has gained, up to one that none of them goes on from.
struct Line {
  std::string tip;
  Names bases;    // where it left our own; several when the two have crossed
  Names commons;  // where each of those left the first
};

std::vector<Line> lines_gained(const fs::path& hub, const Ends& before) {
  const std::string log = ask(hub, {"rev-list", "--ignore-missing", "--topo-order", "--parents", "--stdin"},
                              range(NOW, {before.head}));
  std::vector<Names> gained;  // each commit with its parents
  Names commits, ours;
  for (const std::string_view line : lines_any(log)) {
    const std::vector<std::string_view> names = split(line, " ");
    gained.emplace_back(names.begin(), names.end());
    commits.push_back(gained.back()[0]);
  }
  const std::set<std::string> by_agents = made_by_agents(hub, before, commits);
  if (contains(before.all, before.head)) ours.push_back(before.head);
  std::vector<Line> lines;
  std::set<std::string> inner;  // commits below a tip
  for (const Names& names : gained) {
    const bool is_persons = !by_agents.contains(names[0]), is_inner = inner.contains(names[0]);
    if (is_persons && !is_inner) lines.push_back({names[0], {}, {}});
    // A colleague has merged what an agent has pushed.
    if (!is_persons && is_inner) ours.push_back(names[0]);
    if (is_persons || is_inner) inner.insert(names.begin() + 1, names.end());
  }
  std::ranges::reverse(lines);
  for (Line& line : lines) {
    Names both = {line.tip};
    both.insert(both.end(), ours.begin(), ours.end());
    if (!ours.empty()) line.bases = bases_of(hub, std::move(both));
    ours.push_back(line.tip);
    for (const std::string& base : line.bases) {
      const Names commons = base == line.bases[0] ? Names{base} : bases_of(hub, {line.bases[0], base});
      line.commons.push_back(commons.empty() ? Ends().head : commons[0]);
    }
  }
  return lines;
}

/// The Requests that cards had in commits.
class Versions {
 public:
  Versions(const fs::path& hub, const std::set<std::string>& commits, const Histories& cards) {
    std::set<std::string> ids;
    for (const std::string& commit : commits) {
      const std::map<std::string, std::string> tree = cards_in(hub, commit);
      for (const History* card : cards) {
        const auto file =
            std::ranges::find_if(card->files, [&](const std::string& name) { return tree.contains(name); });
        if (file != card->files.end()) ids.insert(ids_[{commit, card}] = tree.at(*file));
      }
    }
    texts_ = texts_in_git(hub, std::move(ids));
  }
  /// As `versions_in`.
  std::vector<std::vector<Words>> all(const std::string& commit, const History* card) const {
    const auto id = ids_.find({commit, card});
    return id == ids_.end() ? std::vector<std::vector<Words>>() : versions_in(texts_, id->second);
  }
  std::optional<Words> words(const std::string& commit, const History* card) const {
    const std::vector<std::vector<Words>> versions = all(commit, card);
    return versions.empty() ? std::nullopt : std::optional(first_of(versions[0]));
  }

 private:
  std::map<std::pair<std::string, const History*>, std::string> ids_;
  std::map<std::string, std::string> texts_;
};

/// Puts in place of the changes in `gained` what they come to when git merges them: for each line the step
/// from where it began to its tip. What lies between, merges among it, tells nothing of who wrote what.
void sum_up(const fs::path& hub, const Ends& before, Histories cards) {
  std::erase_if(cards, [](const History* card) { return card->gained.empty(); });
  if (cards.empty()) return;
  const std::vector<Line> lines = lines_gained(hub, before);
  std::set<std::string> commits = {before.head};
  for (const Line& line : lines) {
    commits.insert(line.tip);
    commits.insert(line.bases.begin(), line.bases.end());
    commits.insert(line.commons.begin(), line.commons.end());
  }
  const Versions versions(hub, commits, cards);
  // Git merges several beginnings first. Without any the others have made the card, too.
  const auto start_of = [&](const Line& line, const History* card) {
    std::optional<Words> start;
    bool has_conflict = false;
    for (std::size_t i = 0; i < line.bases.size(); ++i) {
      const std::optional<Words> base = versions.words(line.bases[i], card);
      if (base && start) {
        start = merge(*start, versions.words(line.commons[i], card).value_or(""), *base, has_conflict);
      } else if (base) {
        start = base;
      }
    }
    return start ? *start : versions.words(before.head, card).value_or("");
  };
  for (History* card : cards) {
    card->gained.clear();
    for (const Line& line : lines) {
      const Words start = start_of(line, card);
      for (std::vector<Words>& version : versions.all(line.tip, card)) {
        if (first_of(version) != start) card->gained.push_back({line.tip, {start}, std::move(version)});
      }
    }
  }
}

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

Words merge(const Words& ours, const Words& base, const Words& theirs, bool& has_conflict) {
  if (ours == base || ours == theirs) return theirs;
  if (theirs == base) return ours;
  private_folder(notes_folder());
  const fs::path folder = notes_folder() / ("merge-" + random_hex(8));
  private_folder(folder);
  // As in a card, where a new last line comes behind a blank one: else it would touch the one above.
  const std::string next_section = "\n\n## ";
  write_private(folder / "ours", ours + next_section);
  write_private(folder / "base", base + next_section);
  write_private(folder / "theirs", theirs + next_section);
  const auto strict =
      identity::_git({"merge-file", "--stdout", "ours", "base", "theirs"}, folder, GIT_TIMEOUT);
  const auto both =
      identity::_git({"merge-file", "--stdout", "--union", "ours", "base", "theirs"}, folder, GIT_TIMEOUT);
  remove_tree(folder);
  if (!strict || !both || both->returncode != 0) throw RuntimeError("git could not merge two Requests");
  has_conflict |= strict->returncode != 0;
  return Words(trim_right(both->out.substr(0, both->out.rfind(next_section))));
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
  sum_up(hub, before, cards);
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
