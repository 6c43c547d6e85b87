#include "tarnvel/core/merges.h"

#include <algorithm>
#include <optional>
#include <set>
#include <unordered_set>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/shell_word.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/threads.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/repository.h"

namespace tarnvel::merges {
namespace {

constexpr double TIMEOUT = 10;  // seconds
constexpr std::string_view UNCHOSEN = "two versions of this file were merged and nobody has chosen yet: ",
                           MIXED = "two people have each made a card with this key, and git has mixed them: ";

// ---- Marks in a text

using Lines = std::vector<std::string_view>;

/// So many signs has a mark, and one in a file that two people have moved.
constexpr std::size_t LENGTH = 7, MOVED_LENGTH = 8;

/// The signs with which git begins a part of a conflict: "<<<<<<< HEAD", "=======", ">>>>>>> 1c2d3e4". "" for
/// any other line.
std::string_view mark_of(std::string_view line, char sign) {
  const std::string_view signs = line.substr(0, line.find_first_not_of(sign));
  if (signs.size() != LENGTH && signs.size() != MOVED_LENGTH) return {};
  line.remove_prefix(signs.size());
  return line.empty() || line[0] == ' ' || line[0] == '\r' ? signs : std::string_view();
}

/// Of a conflict whose marks have so many signs.
std::size_t next_mark(const Lines& lines, char sign, std::size_t length, std::size_t from, std::size_t to) {
  while (from < to && mark_of(lines[from], sign).size() != length) ++from;
  return from;
}

/// The run of "`" or "~" that begins or ends a fenced block; "" for any other line.
std::string_view fence_of(std::string_view line) {
  constexpr std::size_t MOST_INDENT = 3, LEAST_LENGTH = 3;
  const std::size_t indent = line.find_first_not_of(' ');
  if (indent > MOST_INDENT || (line[indent] != '`' && line[indent] != '~')) return {};
  line.remove_prefix(indent);
  line = line.substr(0, line.find_first_not_of(line[0]));
  return line.size() >= LEAST_LENGTH ? line : std::string_view();
}

/// The line that ends the fenced block which begins at `start`; nothing when none begins or ends. `endless`
/// keeps the fences that no further line ends.
std::optional<std::size_t> fence_end(const Lines& lines, std::size_t start,
                                     std::set<std::string_view>& endless) {
  const std::string_view fence = fence_of(lines[start]);
  if (fence.empty() || endless.contains(fence)) return {};
  for (std::size_t i = start + 1; i < lines.size(); ++i) {
    if (fence_of(lines[i]).starts_with(fence) && trim(lines[i]) == fence_of(lines[i])) return i;
  }
  endless.insert(fence);
  return {};
}

/// The numbers of the lines with its marks, counted from 0. Between the first two there may also be the
/// version that both parts come from.
struct Conflict {
  std::size_t start, common, middle, end;
};

std::vector<Conflict> conflicts(const Lines& lines) {
  std::vector<Conflict> found;
  std::size_t quoted_up_to = 0;        // behind the last line of the fenced block that we are in
  std::set<std::string_view> endless;  // fences and marks
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const auto block_end = i < quoted_up_to ? std::nullopt : fence_end(lines, i, endless);
    if (block_end) quoted_up_to = *block_end + 1;
    const std::string_view mark = mark_of(lines[i], '<');
    if (mark.empty() || endless.contains(mark)) continue;
    const std::size_t middle = next_mark(lines, '=', mark.size(), i, lines.size());
    const std::size_t end = next_mark(lines, '>', mark.size(), middle, lines.size());
    if (end == lines.size()) {
      endless.insert(mark);
      continue;
    }
    if (end >= quoted_up_to) {
      found.push_back({i, next_mark(lines, '|', mark.size(), i, middle), middle, end});
      quoted_up_to = 0;
    }
    i = end;
  }
  return found;
}

// ---- Files of a hub

constexpr const char* ATTACHMENTS = "_files";
constexpr std::string_view TEXT_FILES[] = {".md", ".yml", ".yaml", ".json", ".txt", ".env"};

/// In the order of their paths, without `but`.
std::vector<fs::path> text_files(const fs::path& hub, const std::vector<fs::path>& but) {
  std::unordered_set<std::string> known;
  for (const fs::path& file : but) known.insert(file.string());
  std::vector<fs::path> files;
  const auto add = [&](const fs::directory_entry& entry) {
    std::error_code ignored;
    const bool is_text = contains(TEXT_FILES, suffix(entry.path().filename().string()));
    if (is_text && !known.contains(entry.path().string()) && entry.is_regular_file(ignored)) {
      files.push_back(entry.path());
    }
  };
  std::error_code error;
  for (fs::directory_iterator entry(hub, error), end; !error && entry != end; entry.increment(error)) {
    add(*entry);
  }
  for (const std::string_view folder : repository::HUB_PATHS) {
    fs::recursive_directory_iterator entry(hub / folder, fs::directory_options::skip_permission_denied,
                                           error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
      if (entry->path().filename() == ATTACHMENTS) entry.disable_recursion_pending();
      add(*entry);
    }
  }
  std::ranges::sort(files, [](const fs::path& a, const fs::path& b) { return path_less(a, b); });
  return files;
}

std::string unchosen_in(const fs::path& file) {
  try {
    return unchosen(file, read_bytes(file));
  } catch (const OsError&) {
    return "";
  }
}

// ---- What git knows

/// What git's log tells, with these options, of the newest commit that has touched such a mark in the file.
std::string mark_log(const fs::path& file, std::vector<std::string> options) {
  options.insert(options.begin(), "log");
  options.insert(options.end(), {"--no-renames", "--max-count=1", "-G^<{7,8} ", "--", path_text(file)});
  return identity::git_output(options, file.parent_path(), TIMEOUT).value_or("");
}

/// Whether a merge or a rebase was committed with them.
bool was_committed_with_marks(const fs::path& file) {
  if (!mark_log(file, {"--merges", "-c", "--format=%h", "--no-patch"}).empty()) return true;
  // What git puts its marks round was there before, unless the file has moved; who writes about a conflict
  // adds all of its lines.
  const std::string change =
      mark_log(file, {"--no-merges", "--format=", "--patch", "--unified=1", "--no-color"});
  const Lines lines = lines_lf(change);
  return std::ranges::adjacent_find(lines, [](std::string_view line, std::string_view next) {
           const std::string_view mark = line.starts_with('+') ? mark_of(line.substr(1), '<') : "";
           return mark.size() == MOVED_LENGTH || (!mark.empty() && next.starts_with(' '));
         }) != lines.end();
}

bool knows_of_merge(const fs::path& file) {
  return !checkout::open_work(file.parent_path()).name.empty() || !checkout::unmerged_files(file).empty() ||
         was_committed_with_marks(file);
}

// ---- How to finish

/// The folder of the repository; "" outside one.
fs::path top_of(const fs::path& folder) {
  return trim(identity::git_output({"rev-parse", "--show-toplevel"}, folder, TIMEOUT).value_or(""));
}

const std::vector<std::string> HUB_PARTS(std::begin(repository::HUB_PATHS), std::end(repository::HUB_PATHS));

/// Those files at or below `path` in which git has mixed two cards, since two people have taken the same next
/// key. Drafts of a release have no key of their own to go to.
std::vector<std::string> mixed_cards(const fs::path& path) {
  std::vector<std::string> files = checkout::twice_added_files(path);
  std::erase_if(files, [](const std::string& file) {
    return suffix(file) != ".md" || ("/" + file).find("/cards/") == std::string::npos ||
           file.find("/communications/") != std::string::npos || file.find("/_") != std::string::npos;
  });
  return files;
}

/// How two people keep both of their cards; "" when none are mixed.
std::string part_cards(const fs::path& path, const checkout::OpenWork& open, const std::string& git) {
  // In anything but a merge our own commits are put on top of theirs.
  const bool is_merge = open.name == "a merge";
  std::vector<std::string> names = mixed_cards(path), ours;
  if (names.empty()) return "";
  const std::string files = join(names, ", ");
  for (std::string& name : names) {
    ours.push_back(shell_word((is_merge ? ":2:" : ":3:") + name));
    name = shell_word(name);
  }
  return "two people have each made a card with the key of " + files +
         ", and git has mixed them: save yours (`" + git + "show " + join(ours, " ") +
         "`) under the next key, then keep theirs there (`" + git + "checkout --" +
         (is_merge ? "theirs" : "ours") + " -- " + join(names, " ") + "`)";
}

/// The hub around the folder; the folder itself where there is none.
fs::path hub_around(const fs::path& folder) {
  for (fs::path hub = folder; hub.has_relative_path(); hub = hub.parent_path()) {
    if (is_file(hub / HUB_PARTS[0])) return hub;
  }
  return folder;
}

/// What of the hub differs from that commit, with files that git does not know yet: "tarnvel.yml", "cards".
std::vector<std::string> changed_parts(const fs::path& hub, const std::string& commit) {
  std::vector<std::string> parts = HUB_PARTS;
  const auto files_of = [&](std::vector<std::string> args) {
    args.insert(args.end(), HUB_PARTS.begin(), HUB_PARTS.end());
    return identity::git_output(args, hub, TIMEOUT);
  };
  const auto changed = files_of(
      {"diff", "--name-only", "-z", "--relative", "--no-renames", "--ignore-submodules=dirty", commit, "--"});
  const auto added = files_of({"ls-files", "--others", "--exclude-standard", "-z", "--"});
  if (!changed || !added) return parts;
  const std::string listing = *changed + *added;
  const Lines files = split(listing, std::string_view("\0", 1));
  std::erase_if(parts, [&](const std::string& part) {
    return std::ranges::none_of(files, [&](std::string_view file) {
      return (file == part || file.starts_with(part + "/")) && !repository::is_private(file);
    });
  });
  return parts;
}

/// The branch that the others look at; without them the only one that there is.
std::string home_branch(const fs::path& folder) {
  if (std::string usual = checkout::usual_branch(folder); !usual.empty()) return usual;
  const std::string branches =
      identity::git_output({"for-each-ref", "--format=%(refname:lstrip=2)", "refs/heads"}, folder, TIMEOUT)
          .value_or("");
  const Lines names = lines_any(branches);
  return names.size() == 1 ? std::string(names[0]) : "<branch>";
}

bool is_part_of(const std::string& branch, const std::string& commit, const fs::path& folder) {
  const auto has_it = [&](const std::string& tip) {
    return identity::git_output({"merge-base", "--is-ancestor", commit, tip}, folder, TIMEOUT).has_value();
  };
  return has_it("refs/heads/" + branch) || has_it("refs/remotes/origin/" + branch);
}

/// Whether anything but the hub's own files is staged; also when git cannot tell.
bool has_other_work_staged(const fs::path& hub) {
  std::vector<std::string> args = {
      "--no-literal-pathspecs", "diff-index", "--cached", "--quiet", "HEAD", "--"};
  for (const std::string& part : HUB_PARTS) args.push_back(":!" + part);
  return !identity::git_output(args, hub, TIMEOUT);
}

/// What another branch has made looks to git as if ours had deleted it, once somebody has written in it.
std::string keep_new_cards(const std::string& as_git_says, const std::string& branch) {
  return "cards that git calls \"deleted " + as_git_says + "\" are to be kept, for " + branch +
         " may not have them yet";
}

/// Takes along what was written in the hub meanwhile, and nothing that somebody only looks at.
std::string no_branch(const fs::path& folder, const std::string& place) {
  const fs::path hub = hub_around(folder);
  const std::string git = checkout::git_command(hub), home = home_branch(hub),
                    why = "no branch is checked out" + place + ", so that a commit would be lost: ",
                    go = "`" + git + "switch " + shell_word(home) + "`";
  const std::string kept = checkout::newest_kept_commit(hub);
  // Beside staged code git takes over no more than one commit, and makes none of it.
  const bool is_beside_code = has_other_work_staged(hub),
             are_joined = is_beside_code && checkout::has_loose_commits(hub);
  const std::vector<std::string> changed = changed_parts(hub, are_joined ? kept : "HEAD");
  if (changed.empty() && (are_joined || !checkout::has_loose_commits(hub, HUB_PARTS)))
    return why + go + " first";
  std::string first = are_joined ? "`" + git + "reset --soft " + kept + "`, then " : "";
  // Git stays where it would write over a change, or over a new file.
  if (!changed.empty())
    first += "`" + join(checkout::commit_commands(hub, changed, "Work in the hub"), "`, then `") + "`, then ";
  const bool home_has_it = is_part_of(home, kept, hub);
  std::string take = "merge -";
  if (is_beside_code) {
    take = "cherry-pick --no-commit " + shell_word("@{-1}");
  } else if (!home_has_it) {
    take = "cherry-pick " + shell_word(kept + "..@{-1}");
  }
  return why + first + go + ", then `" + git + take + "`, which takes along what was written meanwhile" +
         (home_has_it ? "" : "; " + keep_new_cards("in HEAD", home));
}

}  // namespace

std::string unchosen(std::string_view text) {
  if (find_line(text, ">>>>>>>") == text.npos) return "";
  std::vector<std::string> places;
  for (const Conflict& conflict : conflicts(lines_lf(text))) {
    places.push_back(std::to_string(conflict.start + 1) + " to " + std::to_string(conflict.end + 1));
  }
  return places.empty() ? "" : std::string(UNCHOSEN) + "lines " + join(places, ", ");
}

std::string unchosen(const fs::path& file, std::string_view text) {
  const std::string why = unchosen(text);
  if (why.empty() || !knows_of_merge(file)) return "";
  return mixed_cards(file).empty() ? why : std::string(MIXED) + why.substr(UNCHOSEN.size());
}

std::vector<UnchosenFile> unchosen_files(const fs::path& hub, const std::vector<fs::path>& but) {
  const std::vector<fs::path> files = text_files(hub, but);
  std::vector<UnchosenFile> found(files.size());
  parallel_for(files.size(), [&](std::size_t i) {
    found[i] = {shown_path(files[i], hub), unchosen_in(files[i])};
  });
  std::erase_if(found, [](const UnchosenFile& file) { return file.why.empty(); });
  return found;
}

void require_chosen(const fs::path& file) {
  const std::string why = unchosen_in(file);
  if (why.empty()) return;
  const fs::path folder = file.parent_path();
  const checkout::OpenWork open = checkout::open_work(folder);
  const std::string git = checkout::git_command(folder), name = shell_word(file.filename().string());
  // Without an open merge other files may wait for a commit of their own.
  const std::string finish = open.finish.empty() ? "commit -m Merged -- " + name : open.finish,
                    apart = part_cards(file, open, checkout::git_command(top_of(folder)));
  throw refusal(409, file.filename().string() + " cannot be changed yet, for " +
                         (apart.empty() ? why + ". Keep what is right there, take git's marks out" : apart) +
                         ", then `" + git + "add " + name + "` and `" + git + finish + "`");
}

void require_chosen(const fs::path& file, std::string_view new_text) {
  if (!unchosen(new_text).empty()) require_chosen(file);
}

Map object_to_change(const fs::path& file, std::string_view what) {
  require_chosen(file);
  const PeopleJson json(file);
  if (json.state() == PeopleJson::State::UNREADABLE) {
    throw refusal(
        409, std::string(what) + " cannot be read, for this file holds no JSON object: " + path_text(file));
  }
  return json.root();
}

std::pair<std::string, std::string> versions(std::string_view text) {
  if (unchosen(text).empty()) return {std::string(text), std::string(text)};
  const Lines lines = lines_lf(text);
  std::pair<std::string, std::string> both;
  std::size_t next = 0;
  const auto copy = [&](std::string& to, std::size_t from, std::size_t end) {
    for (std::size_t i = from; i < end; ++i) to.append(lines[i]).append(i + 1 < lines.size() ? "\n" : "");
  };
  for (const Conflict& conflict : conflicts(lines)) {
    copy(both.first, next, conflict.start);
    copy(both.second, next, conflict.start);
    copy(both.first, conflict.start + 1, conflict.common);
    copy(both.second, conflict.middle + 1, conflict.end);
    next = conflict.end + 1;
  }
  copy(both.first, next, lines.size());
  copy(both.second, next, lines.size());
  return both;
}

std::string as_words(std::string text) {
  if (unchosen(text).empty()) return text;
  std::vector<std::string> lines;
  for (const std::string_view line : lines_lf(text)) {
    const bool is_mark = !mark_of(line, '<').empty() || !mark_of(line, '>').empty();
    lines.push_back((is_mark ? " " : "") + std::string(line));
  }
  return join(lines, "\n");
}

std::string obstacle(const fs::path& path) {
  const fs::path folder = is_dir(path) ? path : path.parent_path(), top = top_of(folder);
  if (top.empty()) return "";
  const std::string place = " in " + top.string(), git = checkout::git_command(top);
  const checkout::OpenWork open = checkout::open_work(folder);
  const std::string apart = part_cards(open.name.empty() ? path : top, open, git);
  if (!open.name.empty()) {
    // The board writes meanwhile.
    const std::string also = open.takes_all ? " and all that has changed meanwhile" : "",
                      new_cards = open.name == "a cherry-pick"
                                      ? " (" + keep_new_cards("by us", "this branch") + ")"
                                      : "";
    return open.name + " is not finished" + place + ": " + (apart.empty() ? "" : apart + "; ") +
           "choose in the " + (apart.empty() ? "" : "other ") + "files that `" + git +
           "status` calls unmerged" + new_cards + ", `" + git + "add` them" + (apart.empty() ? "" : " all") +
           also + ", then `" + git + open.finish +
           "`. Don't abort it: that deletes what was written meanwhile";
  }
  if (!apart.empty()) return apart + ", then `" + git + "add` what you have kept there";
  if (const std::vector<std::string> files = checkout::unmerged_files(path); !files.empty()) {
    return "git has merged two versions of " + files.front() +
           " and nobody has chosen yet: keep what is right in that file, then `" + git + "add " +
           shell_word(files.front()) + "`";
  }
  return checkout::is_detached(folder) ? no_branch(folder, place) : "";
}

}  // namespace tarnvel::merges
