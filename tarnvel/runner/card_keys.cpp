/*
 * Finds cards that two clones of a hub made under the same key, and renames those of one side. Git
 * trees are read into path maps, from which `new_cards` picks the keys that a base commit lacks.
 * `give_free_keys` compares both sides since their common commit, then moves and rewrites the
 * clone's files without committing them. `is_key_in_use` compares incoming cards with another
 * clone's uncommitted files and changes nothing.
 */
#include "tarnvel/runner/card_keys.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <utility>

#include "tarnvel/base/entries.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/core/config.h"
#include "tarnvel/core/identity.h"
#include "tarnvel/core/nodes.h"
#include "tarnvel/runner/clones.h"

namespace tarnvel::runner {

namespace {

/// Path → what git knows of the file.
using Tree = std::map<std::string, std::string, std::less<>>;

Tree tree_of(const fs::path& clone, const std::string& commit) {
  const auto listing = identity::git_output({"ls-tree", "-r", "-z", commit}, clone, GIT_TIMEOUT);
  if (!listing) throw ProcessError("git cannot list the files of " + commit);
  Tree tree;
  for (const std::string_view entry : split(*listing, std::string_view("\0", 1))) {
    // An entry is mode, type and hash, then a tab and the path, unquoted thanks to `-z`. The empty
    // piece after the last NUL has no tab and is passed over.
    const std::size_t tab = entry.find('\t');
    if (tab != std::string_view::npos) tree.emplace(entry.substr(tab + 1), entry.substr(0, tab));
  }
  return tree;
}

/// "cards/web/sh-5.md" → "SH-5"; "" for what is no card with a numbered key.
std::string key_of(const std::string& path) {
  static const Pattern card(R"(^cards/(?!_files/).*?([A-Za-z0-9][A-Za-z0-9._]*-[0-9]{1,15})\.md\z)");
  const auto match = card.search(path);
  return match ? upper(group_text(path, *match, 1)) : "";
}

/// Key → file of the cards that `tree` has and `base` does not.
std::map<std::string, std::string> new_cards(const Tree& tree, const Tree& base) {
  std::set<std::string> known;
  // By key and not by path, so a card that only moved to another folder does not count as new.
  for (const auto& [path, entry] : base) known.insert(key_of(path));
  std::map<std::string, std::string> cards;
  for (const auto& [path, entry] : tree) {
    if (const std::string key = key_of(path); !key.empty() && !known.contains(key)) cards.emplace(key, path);
  }
  return cards;
}

/// All that may be the key of a card or name the folder of its files.
std::set<std::string> names_in(const Tree& tree) {
  std::set<std::string> names;
  for (const auto& [path, entry] : tree) {
    // `cards/_files/SH-7/a.png` gives `SH-7` too, so a key whose files exist without a card is
    // also found.
    for (const fs::path& part : fs::path(path)) names.insert(part.stem().string());
  }
  return names;
}

/// A text or path in which the cards have new keys.
class Renaming {
 public:
  explicit Renaming(std::map<std::string, std::string> new_keys)
      : new_keys_(std::move(new_keys)), old_key_(pattern_of(new_keys_)) {}

  std::string operator()(const std::string& text) const {
    // One pass, so a key just put in is not replaced again. With SH-5 now SH-9, `SH-5` becomes
    // `SH-9`, and `sh-5` or `Sh-5` becomes `sh-9`.
    return old_key_.replace(text, [&](const Pattern::Match& match) {
      const std::string_view key = group_text(text, match, 0);
      const std::string& new_key = new_keys_.at(upper(key));
      return key == upper(key) ? new_key : lower(new_key);
    });
  }

 private:
  static Pattern pattern_of(const std::map<std::string, std::string>& new_keys) {
    std::vector<std::string> keys;
    for (const auto& [key, new_key] : new_keys) keys.push_back(replace_all(key, ".", "\\."));
    // The bounds keep SH-5 out of `SH-50` and `XSH-5` but find it in `SH-5.md`.
    return Pattern("(?<![\\w-])(?:" + join(keys, "|") + ")(?![\\w-])", Pattern::CASELESS);
  }

  const std::map<std::string, std::string> new_keys_;
  const Pattern old_key_;
};

/// In the files that `ours` has and `base` does not have so.
void rename_cards(const fs::path& clone, const Tree& ours, const Tree& base, const Renaming& renamed) {
  for (const auto& [path, entry] : ours) {
    const auto earlier = base.find(path);
    // Modes 100644 and 100755 are files; links and submodules are left alone. A file that is as in
    // `base` cannot mean the clone's new card.
    const bool is_file = entry.starts_with("100"), is_old = earlier != base.end() && earlier->second == entry;
    if (!is_file || is_old) continue;
    const fs::path file = clone / path, place = clone / renamed(path);
    if (place != file) {
      make_folders(place.parent_path());
      if (const auto error = rename_entry(file, place)) throw_os_error(error.value(), path_text(file));
    }
    const std::string text = read_bytes(place);
    // A file with a NUL byte is taken for binary: it moves, but its bytes stay.
    if (text.find('\0') == std::string::npos) write_if_changed(place, renamed(text));
  }
}

}  // namespace

std::string give_free_keys(const fs::path& clone, const std::string& others) {
  const auto base = identity::git_output({"merge-base", "HEAD", others}, clone, GIT_TIMEOUT);
  if (!base) return {};  // git tells when it merges
  const Tree before = tree_of(clone, std::string(trim(*base))), ours = tree_of(clone, "HEAD"),
             theirs = tree_of(clone, others);
  const auto their_cards = new_cards(theirs, before);
  std::map<std::string, std::string> new_keys;
  std::vector<std::string> changes;
  std::optional<nodes::Keys> free;
  for (const auto& [key, path] : new_cards(ours, before)) {
    const auto twin = their_cards.find(key);
    // The same file at the same path on both sides is one card, and keeps its key.
    const bool is_same =
        twin != their_cards.end() && twin->second == path && theirs.at(path) == ours.at(path);
    if (twin == their_cards.end() || is_same) continue;
    // Made at the first clash and kept for the rest. It needs their names because the clone does
    // not hold their files yet.
    if (!free) free.emplace(config::load_config(clone), names_in(theirs));
    new_keys[key] = free->next();
    changes.push_back(key + " is now " + new_keys[key]);
  }
  if (changes.empty()) return "";
  // Works on the files on disk by the list of `HEAD`, so they must be as committed.
  rename_cards(clone, ours, before, Renaming(new_keys));
  return "others took the keys of new cards meanwhile: " + join(changes, ", ");
}

bool is_key_in_use(const fs::path& clone, const std::string& from, const std::string& to,
                   const fs::path& persons) {
  // `--no-renames` keeps out the extra field with an old path, and `all` names the files in new
  // folders, not just the folder.
  const auto open = identity::git_output(
      {"status", "--porcelain", "-z", "--no-renames", "--untracked-files=all"}, persons, GIT_TIMEOUT);
  if (!open) throw ProcessError("git cannot tell what is open in " + path_text(persons));
  const auto cards = new_cards(tree_of(clone, to), tree_of(clone, from));
  return std::ranges::any_of(split(*open, std::string_view("\0", 1)), [&](std::string_view entry) {
    return entry.size() > 3 && cards.contains(key_of(std::string(entry.substr(3))));
  });
}

}  // namespace tarnvel::runner
