/*
 * Finds, reads and renders the Request section of a card, and notes when a person has edited it.
 * Reading works on offsets: the front matter is skipped, the section runs from its heading to the
 * next "## " line, and the helpers then peel off the heading and the line with author and date.
 * Rendering builds the same layout, so what it writes can be read back. The notes lie outside the
 * card, one file for each card path, and carry the texts that a person replaced.
 */
#include "tarnvel/core/request.h"

#include <algorithm>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/entries.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/merges.h"
#include "tarnvel/core/registry.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::request {

// These are compared word for word with what a card holds. After a change here, cards with the
// former wording would count as written by somebody.
const char* const REQUEST_PLACEHOLDER_BY = "_nobody yet_";
const char* const REQUEST_PLACEHOLDER_ON = "_no date yet_";
const char* const REQUEST_PLACEHOLDER_TEXT = "_To be written by the manager, in their own words._";
const char* const READBACK_HEADING = "## 🤖 Reading back";
const char* const READBACK_PLACEHOLDER = "_Empty until the team restates the request here._";

namespace {

constexpr std::string_view HEADING = "## 📝 Request";
constexpr std::string_view BY = "**By:** ", ON = "**On:** ", BETWEEN = " · ";
constexpr std::string_view ATTACHMENTS = "**Attachments**", REFERENCES = "**References**";

// Half open: `end` is the offset just behind the section.
struct Span {
  std::size_t start, end;
};

// Keeps a heading inside the front matter from being taken for the Request; 0 without front
// matter.
std::size_t body_start(std::string_view text) {
  auto front = front_matter(text);
  return front ? front->end : 0;
}

std::optional<Span> find_request(std::string_view text, std::size_t from) {
  std::size_t start = find_line(text, HEADING, from);
  if (start == std::string_view::npos) return {};
  // The search starts one sign further, or the heading would find itself. Without a next heading
  // `find_line` gives `npos`, which `min` cuts to the length of the text. A "### " line does not
  // end the section.
  return Span{start, std::min(find_line(text, "## ", start + 1), text.size())};
}

/// All Requests of a text, each without trailing white space.
std::vector<std::string_view> request_blocks(std::string_view text) {
  // The views point into `text`, which must outlive them.
  std::vector<std::string_view> blocks;
  std::size_t from = body_start(text);
  while (auto found = find_request(text, from)) {
    blocks.push_back(trim_right(text.substr(found->start, found->end - found->start)));
    // The end is where the next heading starts, so a second Request right behind the first is
    // still found.
    from = found->end;
  }
  return blocks;
}

/// The rest of the text, without blank lines at its ends.
std::string_view below_first_line(std::string_view text) {
  std::size_t line_end = text.find('\n');
  return line_end == std::string_view::npos ? "" : trim_blank_lines(text.substr(line_end + 1));
}

/// Author and date in the line that may open a Request's text; "" for what it does not tell.
std::pair<std::string, std::string> origin_of(std::string_view text) {
  // "**By:** Ann · **On:** 2025-06-01" gives "Ann" and "2025-06-01". The last date mark splits the
  // line, so an author's name may itself contain " · ". Without a mark, the rest of the line is
  // the author.
  std::string_view line = text.substr(0, text.find('\n'));
  if (line.starts_with(ON)) return {"", std::string(trim(line.substr(ON.size())))};
  if (!line.starts_with(BY)) return {};
  line.remove_prefix(BY.size());
  const std::string date_mark = std::string(BETWEEN).append(ON);
  std::size_t date = line.rfind(date_mark);
  return {std::string(trim(line.substr(0, date))),
          date == std::string_view::npos ? "" : std::string(trim(line.substr(date + date_mark.size())))};
}

/// The text without that line.
std::string_view below_origin(std::string_view text) {
  return text.starts_with(BY) || text.starts_with(ON) ? below_first_line(text) : text;
}

/// An address that cannot end the Markdown link around it.
std::string link_target(std::string_view href) {
  std::string out;
  for (char c : trim(href)) {
    // Where `char` is signed, bytes of other alphabets are negative, and the test for `c >= 0`
    // keeps them as they are. A "%" passes too, so an address already encoded is not encoded
    // twice.
    bool special = (c >= 0 && c <= ' ') || std::string_view("()<>").find(c) != std::string_view::npos;
    out += special ? percent_encode({&c, 1}) : std::string(1, c);
  }
  return out;
}

std::string list_entry(const Value& entry) {
  // An entry that lacks a name or an address cannot be a link and becomes plain text on one line.
  if (!truthy(entry.get("name")) || !truthy(entry.get("href"))) return collapse(field_text(entry));
  std::string name;
  for (char c : collapse(text_form(entry.get("name")))) {
    // A bracket in the name could end the link's text early: `a[1]` becomes `a\[1\]`.
    if (c == '[' || c == ']' || c == '\\') name += '\\';
    name += c;
  }
  return "[" + name + "](" + link_target(text_form(entry.get("href"))) + ")";
}

// Gives "" when no entry has any text, so that no title stands without a list.
std::string list_part(std::string_view title, const List& entries) {
  std::string items;
  for (const Value& entry : entries) {
    std::string text = list_entry(entry);
    if (!text.empty()) items += "\n- " + text;
  }
  return items.empty() ? "" : std::string(title) + "\n" + items;
}

/// What the person has replaced now, behind what led to it.
List seen_before(const fs::path& card, const std::string& replaced) {
  constexpr std::size_t MOST = 20;
  List seen;
  try {
    const Value note = json_parse(read_bytes(note_file(card)));
    // The earlier texts are kept only if the card still holds what the last note says was written.
    // Otherwise something else changed it in between, and the list starts afresh.
    if (trim_right(note.get("block").text()) == trim_right(replaced)) seen = note.get("replaced").list();
  } catch (const Error&) {
    // There is none, or another user's: it is replaced.
  }
  // Drops the oldest before adding, so a full list of 20 stays at 20.
  if (seen.size() >= MOST) seen.erase(seen.begin());
  seen.emplace_back(replaced);
  return seen;
}

}  // namespace

// The offsets refer to the whole text, front matter included, and the copy keeps its trailing
// blank lines, so a caller can replace exactly this range.
std::optional<RequestSection> request_section(std::string_view text) {
  auto found = find_request(text, body_start(text));
  if (!found) return {};
  return RequestSection{found->start, found->end,
                        std::string(text.substr(found->start, found->end - found->start))};
}

bool has_request(std::string_view text) { return find_request(text, body_start(text)).has_value(); }

// Compares every Request in order, so one added or removed counts as a change. Front matter, other
// sections and trailing white space do not.
bool request_changed(std::string_view old_text, std::string_view new_text) {
  return request_blocks(old_text) != request_blocks(new_text);
}

// Expects a text without front matter, as it searches from the start. The placeholder counts as no
// author.
std::optional<std::string> request_author(std::string_view body) {
  auto found = find_request(body, 0);
  if (!found) return {};
  std::string_view text = below_first_line(body.substr(found->start, found->end - found->start));
  std::string author = origin_of(text).first;
  if (author.empty() || author == REQUEST_PLACEHOLDER_BY) return {};
  return author;
}

bool still_to_be_written(std::string_view block) {
  std::string_view text = below_origin(below_first_line(block));
  // The person's words end at whichever list comes first. If both are missing, both offsets are
  // `npos` and the whole text counts.
  std::size_t attachments = find_line(text, ATTACHMENTS);
  std::string_view words = trim(text.substr(0, std::min(attachments, find_line(text, REFERENCES))));
  // Attachments without a word are a Request too, but references alone are not.
  if (words.empty()) return attachments == std::string_view::npos;
  return words == REQUEST_PLACEHOLDER_TEXT;
}

std::optional<RequestWords> request_words(std::string_view text) {
  auto found = find_request(text, body_start(text));
  if (!found) return {};
  std::string_view block = text.substr(found->start, found->end - found->start);
  if (still_to_be_written(block)) return {};
  std::string_view inner = below_first_line(block);
  auto [by, on] = origin_of(inner);
  if (by == REQUEST_PLACEHOLDER_BY) by.clear();
  if (on == REQUEST_PLACEHOLDER_ON) on.clear();
  // Only the line with author and date is taken off, so the lists of attachments and references
  // remain part of the words.
  return RequestWords{std::move(by), std::move(on), std::string(trim_right(below_origin(inner)))};
}

std::string render_request_block(std::string_view by, std::string_view on, std::string_view text,
                                 const List& attachments, const List& references) {
  // Author and date are folded to one line, as `origin_of` reads no further than the first.
  std::string author = collapse(by), date = collapse(on), origin;
  if (!author.empty()) origin.append(BY).append(author);
  if (!author.empty() && !date.empty()) origin += BETWEEN;
  if (!date.empty()) origin.append(ON).append(date);

  std::string words(trim_blank_lines(fold_newlines(std::string(text))));
  std::string block = std::string(HEADING) + "\n";
  // Headings in the words are indented, since a line starting with "## " would end the section for
  // `find_request`. Parts that are empty leave no gap: each brings its own blank line.
  for (const std::string& part : {origin, merges::as_words(sections::indent_headings(words)),
                                  list_part(ATTACHMENTS, attachments), list_part(REFERENCES, references)}) {
    if (!part.empty()) block += "\n" + part + "\n";
  }
  return block;
}

std::pair<std::string, std::string> attachment_link(std::string_view stored, std::string_view folder) {
  // The slash in front makes both paths absolute, so they can be compared. From the folder
  // `cards/x`, `cards/files/a b.png` becomes `../files/a%20b.png`, with the name `a b.png`.
  std::string path = "/" + std::string(stored);
  std::string target = relative(path, "/" + std::string(folder), Style::POSIX).value_or(path);
  std::string href;
  for (std::string_view segment : split(target, "/")) {
    if (!href.empty()) href += '/';
    // Each segment is encoded by itself, which keeps the slashes between them.
    href += percent_encode(segment);
  }
  return {path.substr(path.rfind('/') + 1), href};
}

// Works in three steps: the note is prepared under another name, `write` saves the card, and a
// rename puts the note in force. If preparing fails, `write` is not called. If `write` throws, the
// former note still stands.
void note_human_edit(const fs::path& card, const std::optional<std::string>& block,
                     const std::string& replaced, const std::function<void()>& write) {
  const fs::path file = note_file(card), prepared = fs::path(file) += ".new";
  try {
    private_folder(notes_folder());
    const Map note = {{"path", path_text(resolve(card))},
                      {"at", utc_micros(wall_now())},
                      {"block", or_null(block)},
                      {"replaced", seen_before(card, replaced)}};
    write_private(prepared, json_line(note) + "\n");
  } catch (const OsError& error) {
    throw OsError(
        "nothing was saved, for it could not be noted that a person wrote this — " + error.message(),
        error.code());
  }
  write();
  // A job that begins just now reads the notes before the cards.
  if (const std::error_code error = rename_entry(prepared, file))
    throw_os_error(error.value(), path_text(file));
}

fs::path notes_folder() { return registry::registry_folder() / "request-edits"; }

// Named by the resolved path, so a card reached through a link shares one note, while a card that
// is moved gets another. The hash makes a file name of a path of whatever length and signs.
fs::path note_file(const fs::path& card) {
  return notes_folder() / (sha256_hex(path_text(resolve(card))).substr(0, 32) + ".json");
}

}  // namespace tarnvel::request
