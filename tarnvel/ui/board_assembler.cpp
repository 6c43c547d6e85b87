/*
 * Builds one HTML page from a shell and numbered part files, and cuts such a page back into its
 * parts. `assemble` replaces each layer's slot in the shell with that layer's parts, each behind a
 * marker line. `split` finds the regions by the shell's text around the slots, and the parts by
 * their markers, so it needs the same shell that the page was built from. `check`,
 * `write_if_changed` and `ensure_fresh` make a new assembly and compare its text with the page.
 * Unfit input throws a `ValueError`, which `ensure_fresh` and `main` turn into a message.
 */
#include "tarnvel/ui/board_assembler.h"

#include <algorithm>
#include <iostream>
#include <optional>

#include "tarnvel/base/about.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/value.h"

namespace tarnvel::board_assembler {
namespace {

constexpr std::size_t NONE = std::string_view::npos;

constexpr std::string_view DOCTYPE = "<!DOCTYPE html>";
constexpr std::string_view BANNER =
    "<!-- GENERATED from tarnvel/ui/board/ by tools/build_board: edit the PARTS, never this file — the gate "
    "fails when they disagree; `{command}` rebuilds it, `--split` re-cuts a hand edit into the parts -->";

/// What stands around a part's name on its marker line.
struct Mark {
  std::string_view before, after;
};
constexpr Mark CODE_MARK = {"/* ── board:part ", " ── */"}, HTML_MARK = {"<!-- board:part ", " -->"};

std::string marker_line(std::string_view layer, const std::string& name) {
  const Mark& mark = layer == "html" ? HTML_MARK : CODE_MARK;
  return std::string(mark.before).append(name).append(mark.after).append("\n");
}

/// The name on a marker line of either form.
std::optional<std::string_view> marked_name(std::string_view line) {
  for (const auto& [before, after] : {CODE_MARK, HTML_MARK}) {
    // The end is looked for behind `before`, so the two cannot overlap in a short line, where the
    // length below would wrap around.
    if (!line.starts_with(before) || !line.substr(before.size()).ends_with(after)) continue;
    const std::string_view name = line.substr(before.size(), line.size() - before.size() - after.size());
    // The name must be a single word, with no blanks around or inside it; any other line is
    // ordinary text.
    if (split_space(name) == std::vector{name}) return name;
  }
  return std::nullopt;
}

std::string slot(std::string_view layer) { return "{{board:" + std::string(layer) + "}}"; }
/// With the line ends before and behind it.
std::string slot_line(std::string_view layer) { return "\n" + slot(layer) + "\n"; }

std::string part_name(std::string_view layer, const fs::path& file) {
  return std::string(layer) + "/" + file.filename().string();
}

bool is_part_name(std::string_view name, std::string_view layer) {
  // `\1` ties the ending to the folder: `js/010-menu.js` passes and `js/010-menu.css` does not.
  // `\z` allows no line end after the name.
  static const Pattern PART_RE(R"(^(css|html|js)/\d{3}-[a-z0-9-]+\.\1\z)");
  const auto match = PART_RE.search(name);
  return match && group_text(name, *match, 1) == layer;
}

std::string _shell_with_banner(const fs::path& folder) {
  const std::string shell = read_text(folder / "shell.html");
  // Without a line end this is `npos`: the whole text is then compared with the doctype, and
  // nothing follows the banner.
  const std::size_t end = shell.find('\n');
  if (shell.substr(0, end) != DOCTYPE) throw ValueError("shell.html must open with " + std::string(DOCTYPE));
  return std::string(DOCTYPE) + "\n" + fill(BANNER, {{"command", BUILD_BOARD_COMMAND}}) + "\n" +
         (end == NONE ? "" : shell.substr(end + 1));
}

std::string layer_block(std::string_view layer, const fs::path& folder) {
  const std::vector<fs::path> files = parts_of(layer, folder);
  if (files.empty())
    throw ValueError("no " + std::string(layer) + " parts under " + path_text(folder / layer));
  std::string block;
  for (const fs::path& file : files) {
    const std::string name = part_name(layer, file);
    if (!is_part_name(name, layer)) {
      throw ValueError(name + ": a part is named NNN-<subject>." + std::string(layer));
    }
    const std::string text = read_text(file);
    // Otherwise the next marker would be glued to this part's last line, and `marked_name` would
    // not find it when the page is split.
    if (!text.ends_with('\n')) throw ValueError(name + " must end with a newline");
    block += marker_line(layer, name) + text;
  }
  return block;
}

bool holds(const fs::path& file, std::string_view text) { return is_file(file) && read_text(file) == text; }

std::string _first_diff(std::string_view page, std::string_view assembly) {
  const std::vector<std::string_view> found = lines_lf(page), wanted = lines_lf(assembly);
  std::string_view part = "the shell";
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    // Keeps the last marker passed, so that a difference is reported under the part in which it
    // falls.
    part = marked_name(wanted[i]).value_or(part);
    if (i == found.size() || found[i] != wanted[i]) {
      return std::string(part) + " differs at line " + std::to_string(i + 1) + " of the assembly";
    }
  }
  // Reached only when all wanted lines matched, so `found` is not the shorter one and the
  // difference cannot wrap around.
  return "board.html carries " + std::to_string(found.size() - wanted.size()) + " extra line(s) at the end";
}

/// A layer's place in the shell, and the text behind it up to the next one.
struct Slot {
  std::string layer;
  std::string_view behind;
};
// Holds views into the text that was cut, which has to outlive it.
struct Shell {
  std::string_view head;
  std::vector<Slot> slots;
};

Shell cut_at_slots(std::string_view text) {
  static const Pattern SLOT_LINE(R"(\n\{\{board:(css|html|js)\}\}\n)");
  const std::vector<Pattern::Match> lines = SLOT_LINE.all(text);
  // For an index past the last slot this is the end of the text, so the last `behind` runs to the
  // end and a text without slots is all `head`.
  const auto start = [&](std::size_t i) { return i < lines.size() ? lines[i].front().start : text.size(); };
  Shell shell{text.substr(0, start(0)), {}};
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const std::size_t end = lines[i].front().end;
    shell.slots.push_back({std::string(group_text(text, lines[i], 1)), text.substr(end, start(i + 1) - end)});
  }
  const auto once = [&](std::string_view layer) {
    return std::ranges::count(shell.slots, layer, &Slot::layer) == 1;
  };
  if (!std::ranges::all_of(LAYERS, once)) throw ValueError("shell.html must carry the three slots once each");
  // `split` finds the end of a region by searching for this text, and an empty one would be found
  // at once and leave the region empty. The count above must come first, as it ensures that these
  // slots exist.
  if (shell.slots[0].behind.empty() || shell.slots[1].behind.empty()) {
    throw ValueError("shell.html must carry a line of text between two slots");
  }
  return shell;
}

[[noreturn]] void refuse_changed_shell(const std::string& where) {
  throw ValueError("the shell changed (" + where + ") — re-cut by hand");
}

/// The text of that part, empty again.
std::string& begin_part(Parts& parts, std::string_view name) {
  const auto known = std::ranges::find(parts, name, &Parts::value_type::first);
  // A marker that turns up again keeps the part's first place in the list, but the later text
  // replaces the earlier.
  return known == parts.end() ? parts.emplace_back(name, "").second : known->second.erase();
}

void read_region(std::string_view region, const std::string& layer, Parts& parts) {
  constexpr std::size_t EXCERPT = 60;
  // Each line gets its line end back below, so the one that closes the region is taken off first.
  if (region.ends_with('\n')) region.remove_suffix(1);
  std::string* text = nullptr;
  for (const std::string_view line : lines_lf(region)) {
    if (const auto name = marked_name(line)) {
      if (!is_part_name(*name, layer))
        throw ValueError("a " + layer + " region marker names " + std::string(*name));
      text = &begin_part(parts, *name);
    } else if (text) {
      text->append(line).append("\n");
    } else if (!trim(line).empty()) {
      // Such text belongs to no part and would be lost; blank lines there are dropped.
      throw ValueError("text before the first " + layer + " marker: " + literal(first(line, EXCERPT)));
    }
  }
  if (!text) throw ValueError("no " + layer + " part marker in the generated file");
}

}  // namespace

fs::path ui_dir() { return ui_folder(); }
fs::path parts_dir() { return ui_dir() / "board"; }
fs::path board() { return ui_dir() / "board.html"; }

std::vector<fs::path> parts_of(std::string_view layer, const fs::path& folder) {
  std::vector<std::string> names = list_names(folder / layer);
  // The order of the names is the order of the parts in the page.
  std::ranges::stable_sort(
      names, [](const auto& a, const auto& b) { return NaturalKey(a).compare(NaturalKey(b)) < 0; });
  std::vector<fs::path> files;
  for (const std::string& name : names) {
    const fs::path file = folder / layer / name;
    // Folders and files with another ending are passed over, not refused.
    if (name.ends_with("." + std::string(layer)) && is_file(file)) files.push_back(file);
  }
  return files;
}

std::string assemble(const fs::path& folder) {
  std::string text = _shell_with_banner(folder);
  for (const std::string_view layer : LAYERS) {
    const std::string line = slot_line(layer);
    const std::size_t at = text.find(line);
    // The second search starts one character further on, so a repeated slot is refused and does
    // not stay in the page.
    if (at == NONE || text.find(line, at + 1) != NONE) {
      throw ValueError("shell.html must carry " + slot(layer) + " exactly once, on a line of its own");
    }
    // The line end before the slot is put back, and the one behind it is made up for by the last
    // part, which has to end with one. Thus `<style>`, slot and `</style>` on three lines become
    // `<style>`, the block and `</style>`, with no blank line added.
    text.replace(at, line.size(), "\n" + layer_block(layer, folder));
  }
  return text;
}

std::string check(const fs::path& folder, const fs::path& page) {
  // Without the parts there is nothing to compare the page with, so it passes as current.
  if (!is_dir(folder)) return "";
  const std::string assembly = assemble(folder);
  const std::string text = is_file(page) ? read_text(page) : "";
  if (text == assembly) return "";
  return "board.html is stale — " + _first_diff(text, assembly) + "; run `" + BUILD_BOARD_COMMAND + "`";
}

bool write_if_changed(const fs::path& folder, const fs::path& page) {
  const std::string assembly = assemble(folder);
  if (holds(page, assembly)) return false;
  write_text(page, assembly, Flush::NO);
  return true;
}

void _say(const std::string& line) { std::cout << line + "\n" << std::flush; }

bool ensure_fresh(const fs::path& folder, const fs::path& page, const Reporter& report) {
  if (!is_dir(folder)) return false;
  const std::string shown = fs::path(path_text(folder)).filename().string() + "/";
  // Turns a failure into a report and the answer false, which is also the answer for a page that
  // needed no rebuild.
  const auto warn = [&](const Error& error) {
    report("⚠ board.html not rebuilt from " + shown + ": " + error.message());
    return false;
  };
  try {
    if (!write_if_changed(folder, page)) return false;
  } catch (const ValueError& error) {
    return warn(error);
  } catch (const OsError& error) {
    return warn(error);
  }
  std::size_t count = 0;
  for (const std::string_view layer : LAYERS) count += parts_of(layer, folder).size();
  report("🧩 board.html rebuilt from " + shown + " (" + std::to_string(count) + " parts)");
  return true;
}

Parts split(std::string_view text, const fs::path& folder) {
  const std::string shell_text = _shell_with_banner(folder);
  const auto [head, slots] = cut_at_slots(shell_text);
  if (!text.starts_with(head)) refuse_changed_shell("the head segment");
  if (!text.ends_with(slots.back().behind)) refuse_changed_shell("the closing segment");

  Parts parts;
  std::size_t at = head.size();
  for (const Slot& place : slots) {
    if (!text.substr(at).starts_with('\n')) {
      throw ValueError("the " + place.layer + " region does not start on a new line");
    }
    // Steps over the line end that `assemble` puts before each block.
    ++at;
    // The closing segment is measured from the end, as the page is known to end with it and a
    // search could hit the same words inside a part. The other segments are searched for from
    // `at`, and the first hit counts.
    const std::size_t end =
        &place == &slots.back() ? text.size() - place.behind.size() : text.find(place.behind, at);
    // `end < at` arises when the page is so short that its closing segment overlaps what was read
    // before.
    if (end == NONE || end < at) refuse_changed_shell("the segment after the " + place.layer + " region");
    read_region(text.substr(at, end - at), place.layer, parts);
    at = end + place.behind.size();
  }
  for (auto& [name, part] : parts) {
    // A marker with nothing below it gives one line end, since `layer_block` refuses a part that
    // does not end with one.
    if (part.empty()) part = "\n";
  }
  return parts;
}

std::vector<std::string> write_split(std::string_view text, const fs::path& folder) {
  // The whole page is split before anything is written, so a page that is refused leaves the
  // folder as it was.
  const Parts parts = split(text, folder);
  std::vector<std::string> changes;
  for (const auto& [name, part] : parts) {
    const fs::path file = folder / name;
    if (holds(file, part)) continue;
    make_folders(file.parent_path());
    write_text(file, part);
    changes.push_back(name);
  }
  for (const std::string_view layer : LAYERS) {
    for (const fs::path& file : parts_of(layer, folder)) {
      const std::string name = part_name(layer, file);
      // What remains has no marker in the page any more: the file is deleted and listed with a
      // dash, as in `- js/010-menu.js`.
      if (std::ranges::count(parts, name, &Parts::value_type::first) > 0) continue;
      if (!remove_tree(file)) throw OsError("cannot delete: " + path_text(file));
      changes.push_back("- " + name);
    }
  }
  return changes;
}

std::vector<PartSize> stats(const fs::path& folder) {
  std::vector<PartSize> sizes;
  for (const std::string_view layer : LAYERS) {
    for (const fs::path& file : parts_of(layer, folder)) {
      // Carriage returns are kept, so that `bytes.size()` counts them; the lines are counted after
      // the line ends are folded.
      const std::string bytes = read_text(file, {.keep_cr = true});
      const auto lines = static_cast<std::size_t>(std::ranges::count(fold_newlines(bytes), '\n'));
      sizes.push_back({part_name(layer, file), lines, bytes.size()});
    }
  }
  return sizes;
}

std::vector<std::pair<std::string, std::size_t>> over_cap(const fs::path& folder) {
  std::vector<std::pair<std::string, std::size_t>> over;
  for (const PartSize& part : stats(folder)) {
    // A part with exactly `CAP_LINES` lines is still within the cap.
    if (part.lines > CAP_LINES) over.emplace_back(part.name, part.lines);
  }
  return over;
}

// Only checks and writes no page. The result is 0 for a current page and 1 for a stale one or an
// error; the error's text goes to standard error.
int main() {
  try {
    const std::string why = check();
    _say(why.empty() ? "board.html is up to date" : why);
    return why.empty() ? 0 : 1;
  } catch (const Error& error) {
    std::cerr << error.message() + "\n";
    return 1;
  }
}

}  // namespace tarnvel::board_assembler
