/*
 * Works on paths in two ways. The functions that take a `Style` cut the text with `parts_of` and
 * compare or rebuild the names without asking the disk, while `resolve`, `resolve_strict`, the
 * `is_file` group and `is_link` ask the system through `port`. `is_inside` needs both: it resolves
 * links first and then compares texts with `below`. The one shared state is the folder in
 * `data_folder_slot`, looked up on first use and replaceable through `set_data_folder`.
 */
#include "tarnvel/base/paths.h"

#include <algorithm>
#include <tuple>
#include <vector>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/port/file.h"
#include "tarnvel/base/port/process.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

using Kind = port::FileFacts::Kind;

bool is_separator(char c, Style style) { return c == '/' || (style == Style::WINDOWS && c == '\\'); }

/// A path cut at its separators. `root` is "/" or, on Windows, what names the drive ("c:/", "//host/share/").
struct Parts {
  std::string root;
  // These are views into the text given to `parts_of`, so that text has to outlive the parts.
  // Callers therefore keep the result of `path.string()` in a local variable first.
  std::vector<std::string_view> names;  // without "."
};

Parts parts_of(std::string_view path, Style style) {
  Parts parts;
  std::size_t at = 0;
  const auto take_name = [&] {
    const std::size_t start = at;
    while (at < path.size() && !is_separator(path[at], style)) ++at;
    return path.substr(start, at - start);
  };

  // "C:\Hub" gets the root "c:/" and the name "Hub". "C:Hub" gets only "c:", so the two do not
  // count as lying on the same root.
  if (style == Style::WINDOWS && path.size() >= 2 && path[1] == ':') {
    parts.root = lower(path.substr(0, 2));
    at = 2;
  } else if (style == Style::WINDOWS && path.size() > 2 && is_separator(path[0], style) &&
             is_separator(path[1], style)) {
    // "//HOST/share/hub" gets the root "//host/share/": host and share together act as the drive,
    // and names start after them.
    at = 2;
    parts.root = "//" + lower(take_name());
    if (at < path.size()) ++at;
    parts.root += "/" + lower(take_name());
  }
  // The separator is not consumed here, since the loop below skips it. A relative path keeps an
  // empty root, so "hub/a" cannot match "/hub".
  if (at < path.size() && is_separator(path[at], style)) parts.root += '/';

  while (at < path.size()) {
    if (is_separator(path[at], style)) {
      ++at;
      continue;
    }
    const std::string_view name = take_name();
    if (name != ".") parts.names.push_back(name);
  }
  return parts;
}

/// Without "..": each takes the name before it away.
void fold_parents(std::vector<std::string_view>& names) {
  std::vector<std::string_view> kept;
  for (std::string_view name : names) {
    if (name != "..") {
      kept.push_back(name);
    } else if (!kept.empty()) {
      // With nothing left to take away, ".." is dropped, as "/.." is "/" for an absolute path.
      kept.pop_back();
    }
  }
  names = std::move(kept);
}

std::string joined(const std::vector<std::string_view>& names, std::size_t from = 0) {
  std::string out;
  for (std::size_t i = from; i < names.size(); ++i) {
    if (i > from) out += '/';
    out += names[i];
  }
  return out;
}

/// The part that exists as the system spells it: on Windows a name has a short form too, and any letter case.
fs::path respelled(const fs::path& path) {
  // The recursion climbs until a parent exists or only the root is left, then puts the missing
  // names back as they were given.
  if (HOST_STYLE != Style::WINDOWS || !path.has_relative_path()) return path;
  const auto [real, error] = port::real_path(path);
  return error ? respelled(path.parent_path()) / path.filename() : real;
}

/// The text by which paths are compared.
std::string comparable(const fs::path& path, Style style) {
  return style == Style::WINDOWS ? lower(path.string()) : path.string();
}

fs::path& data_folder_slot() {
  // For a program at /opt/x/bin/p this looks in /opt/x/share/tarnvel.
  static fs::path folder = [] {
    const fs::path installed = own_program().parent_path().parent_path() / "share/tarnvel";
    return is_dir(installed) ? installed : fs::path(TARNVEL_SOURCE_DATA);
  }();
  return folder;
}

}  // namespace

fs::path resolve(const fs::path& path) {
  if (auto [real, error] = port::real_path(path); !error) return std::move(real);

  // Something is missing, perhaps what a link points to: name by name, then.
  constexpr int MOST_LINKS = 40;
  // Counted over the whole walk, not per name. A link that points to itself would otherwise be
  // pushed again for ever; past the limit it is kept like an ordinary name.
  int links = 0;
  std::error_code ignored;
  fs::path done = path.is_absolute() ? fs::path() : fs::current_path(ignored);
  if (done.empty() && !path.is_absolute()) done = "/";
  std::vector<fs::path> ahead;  // the next name last
  const auto push = [&](const fs::path& more) {
    // An absolute link target replaces all of `done`. A relative one goes on from `done`, which at
    // that moment is the folder holding the link.
    if (more.has_root_path()) done /= more.root_path();
    const fs::path rest = more.relative_path();
    const std::vector<fs::path> names(rest.begin(), rest.end());
    ahead.insert(ahead.end(), names.rbegin(), names.rend());
  };
  push(path);
  while (!ahead.empty()) {
    const fs::path name = std::move(ahead.back());
    ahead.pop_back();
    // A trailing separator gives an empty last name, so "gone/" ends as "gone".
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      // The links before it are already followed, so this leaves the folder a link points to, not
      // the one the link lies in.
      done = done.parent_path();
      continue;
    }
    const std::optional<fs::path> target = port::link_target(done / name);
    if (!target || ++links > MOST_LINKS) {
      done /= name;
    } else {
      push(*target);
    }
  }
  return respelled(done.make_preferred());
}

fs::path resolve_strict(const fs::path& path) {
  const auto [real, error] = port::real_path(path);
  if (error) throw_os_error(error, path.string());
  return real;
}

std::string path_text(const fs::path& path) {
  fs::path kept;
  for (const fs::path& part : path) {
    if (!part.empty() && part != ".") kept /= part;
  }
  // "./" loses all its parts and must not turn into the empty path, which stays distinct.
  return kept.empty() && !path.empty() ? "." : kept.make_preferred().string();
}

// `lexically_normal` leaves a last separator, as in "a/b/", and `path_text` removes it.
fs::path normalized(const fs::path& path) { return path_text(path.lexically_normal()); }

std::optional<std::string> below(const fs::path& path, const fs::path& base, Style style) {
  const std::string path_string = path.string(), base_string = base.string();
  const Parts whole = parts_of(path_string, style), start = parts_of(base_string, style);
  // The size check has to come before `std::equal`, which reads as many names from `whole` as
  // `start` has. Only roots are lower-cased, so names must match in letter case, and ".." is
  // compared like any other name.
  if (whole.root != start.root || whole.names.size() < start.names.size() ||
      !std::equal(start.names.begin(), start.names.end(), whole.names.begin())) {
    return std::nullopt;
  }
  return joined(whole.names, start.names.size());
}

std::string shown_path(const fs::path& path, const fs::path& base, Style style) {
  if (std::optional<std::string> rest = below(path, base, style)) return *rest;
  std::string text = path.string();
  if (style == Style::WINDOWS) std::replace(text.begin(), text.end(), '\\', '/');
  return text;
}

std::optional<std::string> relative(std::string_view path, std::string_view base, Style style) {
  Parts to = parts_of(path, style), from = parts_of(base, style);
  if (to.root != from.root) return std::nullopt;
  fold_parents(to.names);
  fold_parents(from.names);
  // From "/a/b/c" to "/a/x/y" the names part after "a". The two left in the base become "../..",
  // and "x/y" follows.
  const auto fork = std::mismatch(to.names.begin(), to.names.end(), from.names.begin(), from.names.end());
  std::vector<std::string_view> names(static_cast<std::size_t>(from.names.end() - fork.second), "..");
  names.insert(names.end(), fork.first, to.names.end());
  return names.empty() ? "." : joined(names);
}

std::string relative_path(const fs::path& path, const fs::path& base) {
  return relative(path.string(), base.string()).value_or(path.generic_string());
}

bool is_inside(const fs::path& path, const fs::path& folder) {
  // Both sides are made comparable first, because `below` distinguishes letter case in names. The
  // altered text does no harm, as only its presence counts.
  return below(comparable(resolve(path), HOST_STYLE), comparable(resolve(folder), HOST_STYLE)).has_value();
}

bool path_less(const fs::path& a, const fs::path& b, Style style) {
  const std::string left = comparable(a, style), right = comparable(b, style);
  const Parts first = parts_of(left, style), second = parts_of(right, style);
  // Compared as lists of names, "a/b" comes before "a-b", because "a" is a prefix of "a-b". A
  // folder thus stays together with its contents.
  return std::tie(first.root, first.names) < std::tie(second.root, second.names);
}

std::string suffix(std::string_view name) {
  // Expects a single name: in a whole path, a dot in a folder's name would count too.
  const std::size_t dot = name.rfind('.');
  return dot == std::string_view::npos || dot == 0 ? "" : lower(name.substr(dot));
}

fs::path expand_home(std::string_view path) {
  if (path == "~") return home_folder();
  // "~ada" is left alone. Both "~" and the separator are cut off, since joining "/hub" to the home
  // folder would replace it.
  if (path.size() > 1 && path[0] == '~' && is_separator(path[1], HOST_STYLE))
    return (home_folder() / path.substr(2)).make_preferred();
  return path;
}

fs::path home_folder() {
  // On Windows a shell's HOME would lead elsewhere than what a start at logon gets.
  fs::path home = env(HOST_STYLE == Style::WINDOWS ? "USERPROFILE" : "HOME");
  // An empty setting falls back to the system's answer and then to "/", so callers do not get an
  // empty path.
  if (home.empty()) home = port::user_home();
  return home.empty() ? "/" : home;
}

bool is_file(const fs::path& path) { return port::facts_of(path).kind == Kind::FILE; }

bool is_dir(const fs::path& path) { return port::facts_of(path).kind == Kind::FOLDER; }

bool exists(const fs::path& path) { return port::facts_of(path).kind != Kind::NOTHING; }

bool is_link(const fs::path& path) { return port::link_target(path).has_value(); }

std::string safe_name(std::string_view s, Style style) {
  constexpr std::size_t LONGEST = 200;  // bytes: systems allow 255, and callers add an ending
  const std::string_view forbidden = style == Style::WINDOWS ? "/\\<>:\"|?*" : "/\\";
  std::string name;
  for (std::size_t at = 0; at < s.size();) {
    const std::size_t start = at;
    const char32_t c = next_char(s, at);
    // The range check guards the cast: U+012F cut down to one byte would be 0x2F and pass for "/".
    const bool bad =
        is_control(c) || (c < 0x80 && forbidden.find(static_cast<char>(c)) != std::string_view::npos);
    // Stops before a character that would not fit whole, so a sequence of several bytes is not
    // split.
    if (name.size() + at - start > LONGEST) break;
    name += bad ? "_" : s.substr(start, at - start);
  }
  // An equal text means that nothing was replaced or cut off. The empty name, "." and ".." pass
  // that test too, but cannot name a file.
  if (name == s && !s.empty() && s != "." && s != "..") return name;
  // The digest covers the whole input, so "a/b" and "a\b", which both turn into "a_b", still get
  // different names. The longest result has 200 + 1 + 8 = 209 bytes.
  return name + "-" + sha256_hex(s).substr(0, 8);
}

bool is_plain_name(std::string_view s, Style style) {
  return !s.starts_with('.') && safe_name(s, style) == s;
}

const fs::path& data_folder() { return data_folder_slot(); }

fs::path ui_folder() { return data_folder() / "ui"; }

// Writes into the same object that `data_folder` hands out, so references obtained earlier show
// the new folder as well.
void set_data_folder(const fs::path& folder) { data_folder_slot() = folder; }

}  // namespace tarnvel
