/*
 * Keeps scope records: markdown files with a YAML header, one block per changed section and,
 * later, a verdict. write_record creates a file under a free name, read_record and parse_record
 * turn it back into data, and write_verdict and write_verdict_none replace its verdict through
 * put_verdict. Writers and readers share the marks below and the exact layout of section_text, so
 * a change on one side needs the same change on the other. Lookups go by the date and time in the
 * file names and skip files that do not parse.
 */
#include <algorithm>
#include <cstdint>

#include "tarnvel/base/console.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/locks.h"
#include "tarnvel/core/replan_watch.h"
#include "tarnvel/core/repository.h"
#include "tarnvel/core/sections.h"

namespace tarnvel::replan_watch {
namespace {

constexpr std::string_view RECORD_DIR = "scope";

// The line break is part of the mark. read_section looks for these very bytes, so records already
// written stop being readable if a mark changes.
constexpr std::string_view BEFORE_MARK = "<!-- before -->\n";
constexpr std::string_view AFTER_MARK = "<!-- after -->\n";
constexpr std::string_view UNITS_MARK = "<!-- units -->\n";
constexpr std::string_view ADDED = "- + ";
// The sign is a minus, not the hyphen that opens the list item.
constexpr std::string_view REMOVED = "- − ";
constexpr std::string_view CHANGED = "- ~ ";
constexpr std::string_view ARROW = " → ";
constexpr std::string_view TYPO = " (typo)";

constexpr std::string_view VERDICT_HEADING = "## Verdict";
// Written by write_verdict_none and looked for by parse_verdict at the start of the body.
constexpr std::string_view VERDICT_NONE_PREFIX = "verdict: none — ";

std::string_view without_last_breaks(std::string_view text) {
  // For a text of line breaks alone npos + 1 is 0, which leaves nothing.
  return text.substr(0, text.find_last_not_of('\n') + 1);
}

/// Longer than any run of backticks in the texts it is to enclose.
std::string fence_for(std::string_view before, std::string_view after) {
  // Starting at 3 makes the shortest fence four backticks, the least that read_section accepts. A
  // text with a run of five gets a fence of six.
  std::size_t longest = 3;
  for (const std::string_view text : {before, after}) {
    std::size_t run = 0;
    for (const char c : text) {
      run = c == '`' ? run + 1 : 0;
      longest = std::max(longest, run);
    }
  }
  return std::string(longest + 1, '`');
}

std::string unit_lines(const SectionGrade& section) {
  std::string lines;
  const auto add = [&](std::initializer_list<std::string_view> parts) {
    for (const std::string_view part : parts) lines += part;
    lines += '\n';
  };
  for (const auto& unit : section.added) add({ADDED, unit});
  for (const auto& unit : section.removed) add({REMOVED, unit});
  for (const auto& pair : section.changed) {
    add({CHANGED, pair.before, ARROW, pair.after, pair.typo ? TYPO : ""});
  }
  // The placeholder carries none of the three unit marks, so read_unit passes over it.
  return lines.empty() ? "- (no unit changed)\n" : lines;
}

std::string section_text(const SectionGrade& section) {
  // read_section expects this layout byte for byte, including the empty lines between the parts.
  // The empty line after the units ends their list.
  constexpr std::string_view TEMPLATE = R"(## {heading}

<!-- before -->
{fence}markdown
{before}
{fence}

<!-- after -->
{fence}markdown
{after}
{fence}

<!-- units -->
{units}
)";
  // The heading is stripped of its own marks first, so the template's "## " is the one that
  // counts.
  return fill(TEMPLATE, {{"heading", std::string(heading_text(section.heading))},
                         {"fence", fence_for(section.before, section.after)},
                         {"before", std::string(without_last_breaks(section.before))},
                         {"after", std::string(without_last_breaks(section.after))},
                         {"units", unit_lines(section)}});
}

/// Reads a text piece by piece; once a piece is missing, all that follow are too.
class Cursor {
 public:
  // `pos` must not lie behind the end of the text, or substr in expect throws; later moves end
  // behind text that was found, so they keep to this.
  Cursor(std::string_view text, std::size_t pos) : text_(text), pos_(pos) {}

  /// What stands before the next `mark`; goes behind the mark.
  std::string_view until(std::string_view mark) {
    const std::size_t found = ok_ ? text_.find(mark, pos_) : std::string_view::npos;
    if (found == std::string_view::npos) {
      ok_ = false;
      return {};
    }
    const std::string_view piece = text_.substr(pos_, found - pos_);
    pos_ = found + mark.size();
    return piece;
  }
  /// `mark` must stand right here.
  void expect(std::string_view mark) {
    ok_ = ok_ && text_.substr(pos_).starts_with(mark);
    if (ok_) pos_ += mark.size();
  }

  // Once false it stays false, so a caller can run a chain of steps and ask at the end.
  bool ok() const { return ok_; }
  std::size_t pos() const { return pos_; }

 private:
  std::string_view text_;
  std::size_t pos_;
  bool ok_ = true;
};

void read_unit(std::string_view line, RecordSection& section) {
  if (line.starts_with(ADDED)) {
    section.added.emplace_back(line.substr(ADDED.size()));
  } else if (line.starts_with(REMOVED)) {
    section.removed.emplace_back(line.substr(REMOVED.size()));
  } else if (line.starts_with(CHANGED)) {
    line.remove_prefix(CHANGED.size());
    const std::size_t arrow = line.find(ARROW);
    // A changed unit without an arrow has no second half and is left out; lines with no known mark
    // are passed over as well.
    if (arrow == std::string_view::npos) return;
    std::string_view after = line.substr(arrow + ARROW.size());
    const bool typo = after.ends_with(TYPO);
    if (typo) after.remove_suffix(TYPO.size());
    section.changed.push_back({std::string(line.substr(0, arrow)), std::string(after), typo});
  }
}

/// The section block that begins at `pos`, which goes behind it; nothing when none does.
std::optional<RecordSection> read_section(std::string_view text, std::size_t& pos) {
  // Works on a position of its own: `pos` stays where it was when nothing is returned.
  Cursor cursor(text, pos);
  RecordSection section;
  cursor.expect("## ");
  section.heading = cursor.until("\n");
  cursor.expect("\n");
  cursor.expect(BEFORE_MARK);
  // The fence is taken from the file, since its length depends on the quoted texts. If a mark was
  // missing before, this is empty and fails the check on the length.
  const std::string fence(cursor.until("markdown\n"));
  if (fence.size() < 4 || fence.find_first_not_of('`') != std::string::npos) return std::nullopt;
  // The end is the whole sequence of closing fence, next mark and opening fence. No run of
  // backticks inside the quoted text is as long as the fence, so marks quoted in it do not end the
  // piece.
  section.before = cursor.until("\n" + fence + "\n\n" + std::string(AFTER_MARK) + fence + "markdown\n");
  section.after = cursor.until("\n" + fence + "\n\n" + std::string(UNITS_MARK));
  if (!cursor.ok()) return std::nullopt;
  pos = cursor.pos();
  // Units run on until the first line that does not begin with "- ".
  while (text.substr(pos).starts_with("- ")) {
    const std::size_t end = std::min(text.find('\n', pos), text.size());
    read_unit(text.substr(pos, end - pos), section);
    // The last line may lack its break; capping at the size keeps the substr in the loop condition
    // in range.
    pos = std::min(end + 1, text.size());
  }
  return section;
}

struct RecordText {
  Value scope;  // the header
  std::vector<RecordSection> sections;
  std::size_t end = 0;  // behind the last section block: a verdict can only stand there
};

/// Nothing when the text is no record.
std::optional<RecordText> read_record(std::string_view text) {
  const auto parts = front_matter(text);
  if (!parts) return std::nullopt;
  RecordText record;
  try {
    const Value header = yaml_load(parts->yaml);
    record.scope = header.get("scope");
    // An empty header or an empty "scope" still counts as a record with empty fields; a list or a
    // plain text there does not.
    if ((truthy(header) && !header.is_map()) || (truthy(record.scope) && !record.scope.is_map())) {
      return std::nullopt;
    }
  } catch (const ParseError&) {
    return std::nullopt;
  }
  // Without any section block a verdict is looked for right behind the header.
  record.end = parts->end;
  std::size_t pos = record.end;
  while ((pos = find_line(text, "## ", pos)) != std::string_view::npos) {
    // A block that is read moves `pos` behind itself, so "## " lines quoted inside it are not
    // taken for headings.
    if (auto section = read_section(text, pos)) {
      record.sections.push_back(std::move(*section));
      record.end = pos;
    } else {
      // One step on, or the same heading would be found again without end.
      ++pos;
    }
  }
  return record;
}

// Offsets into the text: `start` is the heading, `body` the line below it, and `end` the next "##
// " line or the end of the text.
struct VerdictSpan {
  std::size_t start, body, end;
};

/// The first verdict section at or after `from`, the start of a line.
std::optional<VerdictSpan> find_verdict(std::string_view text, std::size_t from) {
  for (std::size_t start = from; (start = find_line(text, VERDICT_HEADING, start)) != text.npos; ++start) {
    const std::size_t line_end = text.find_first_not_of(" \t", start + VERDICT_HEADING.size());
    // Blanks and tabs may follow the heading, other text may not, so "## Verdicts" is passed over.
    // So is a heading without a line break behind it.
    if (line_end == text.npos || text[line_end] != '\n') continue;
    return VerdictSpan{start, line_end + 1, std::min(find_line(text, "## ", line_end + 1), text.size())};
  }
  return std::nullopt;
}

int count_of(const Value& counted, std::int64_t fallback) {
  return static_cast<int>(counted.integer() ? counted.integer() : fallback);
}

/// The first verdict in a text; nothing when there is none.
std::optional<ScopeVerdict> parse_verdict(std::string_view markdown) {
  static const Pattern VERDICT_META_RE(R"(<!-- verdict (\{.*?\}) -->)");
  static const Pattern VERDICT_ROW_RE("^- ([A-Za-z0-9_.-]+) · (outdated|current) · (.*)$");
  const auto span = find_verdict(markdown, 0);
  if (!span) return std::nullopt;
  std::string_view body = markdown.substr(span->body, span->end - span->body);
  ScopeVerdict verdict;
  body.remove_prefix(std::min(body.find_first_not_of('\n'), body.size()));
  // A verdict of this kind carries just its reason; cards, counts and summary keep their defaults.
  if (body.starts_with(VERDICT_NONE_PREFIX)) {
    verdict.none = trim(body.substr(VERDICT_NONE_PREFIX.size()));
    return verdict;
  }
  Value meta;
  std::string_view comment;
  if (const auto match = VERDICT_META_RE.search(body)) {
    comment = group_text(body, *match, 0);
    try {
      meta = json_parse(group_text(body, *match, 1));
    } catch (const ParseError&) {
      // Broken by hand: the rows still count.
    }
  }
  std::vector<std::string> summary;
  for (const std::string_view line : lines_lf(body)) {
    const std::string_view text = trim(line);
    // The comment was read above; without this check its line would become part of the summary.
    if (text.empty() || text == comment) continue;
    // Matched on the untrimmed line, so an indented row is taken as summary text.
    if (const auto row = VERDICT_ROW_RE.match_at(line)) {
      verdict.cards.push_back({upper(group_text(line, *row, 1)), group_text(line, *row, 2) == "outdated",
                               std::string(trim(group_text(line, *row, 3)))});
    } else {
      // All other lines end up in the summary, joined by blanks, so paragraphs are not kept apart.
      summary.emplace_back(text);
    }
  }
  verdict.by = field_text(meta.get("by"));
  verdict.at = field_text(meta.get("at"));
  // The counts in the comment are asked first; those of the rows serve as the fallback, for
  // instance when the comment is broken.
  verdict.outdated =
      count_of(meta.get("outdated"), std::ranges::count(verdict.cards, true, &CardVerdict::outdated));
  verdict.total = count_of(meta.get("total"), std::ssize(verdict.cards));
  verdict.summary = join(summary, " ");
  return verdict;
}

/// Replaces the record's verdict sections by a new one; how the file then reads.
ScopeVerdict put_verdict(const fs::path& record_file, const std::string& body) {
  // Taken before the file is read, so that reading, replacing and writing happen under one lock.
  const auto lock = locks::lock_card(record_file);
  const fs::path file = resolve(record_file);
  std::string text = read_text(file);
  const auto record = read_record(text);
  // The search begins behind the section blocks, so a "## Verdict" quoted in one of them survives.
  // Whatever is erased lies at or after that offset, so it stays valid from round to round. A file
  // that is no record is searched from its start.
  while (const auto old = find_verdict(text, record ? record->end : 0)) {
    text.erase(old->start, old->end - old->start);
  }
  write_own(file, std::string(without_last_breaks(text)) + "\n\n" + std::string(VERDICT_HEADING) + "\n\n" +
                      well_formed(body) + "\n");
  // The result comes from the file as written, so the caller sees what later readers will see; a
  // file that does not parse gives an empty verdict.
  const auto written = parse_record(file);
  return written ? written->verdict.value_or(ScopeVerdict()) : ScopeVerdict();
}

Value changes_json(const std::vector<UnitChange>& changes) {
  List list;
  for (const auto& change : changes) {
    list.push_back(Map{{"before", change.before}, {"after", change.after}, {"typo", change.typo}});
  }
  return list;
}

Value section_json(const RecordSection& section) {
  return Map{{"heading", section.heading}, {"before", section.before},
             {"after", section.after},     {"added", section.added},
             {"removed", section.removed}, {"changed", changes_json(section.changed)}};
}

}  // namespace

Value to_json(const ScopeVerdict& verdict) {
  List cards;
  for (const auto& card : verdict.cards) {
    cards.push_back(Map{{"key", card.key}, {"outdated", card.outdated}, {"why", card.why}});
  }
  // All fields are present for either kind of verdict, so a reader tells them apart by whether
  // "none" is empty.
  return Map{{"by", verdict.by},       {"at", verdict.at}, {"outdated", verdict.outdated},
             {"total", verdict.total}, {"cards", cards},   {"summary", verdict.summary},
             {"none", verdict.none}};
}

Value to_json(const ScopeRecord& record) {
  List sections;
  for (const auto& section : record.sections) sections.push_back(section_json(section));
  Map json{{"at", record.at},
           {"by", record.by},
           {"tier", record.tier},
           {"sections", sections},
           {"children", record.children},
           {"added", record.added},
           {"removed", record.removed},
           {"file", record.file}};
  // The key is missing altogether as long as there is no verdict.
  if (record.verdict) json.set("verdict", to_json(*record.verdict));
  return json;
}

// Climbs from the folder around `path` and takes the nearest one with a config file; `path` itself
// is not tried, even if it is a folder. The loop ends after the root, which has no relative part.
std::optional<fs::path> hub_of(const fs::path& path) {
  for (fs::path folder = resolve(path); folder.has_relative_path();) {
    folder = folder.parent_path();
    if (is_file(folder / config::CONFIG_FILENAME)) return folder;
  }
  return std::nullopt;
}

// Throws for a key that gives no folder, and with it each function that looks up, writes or names
// a record by key. It creates nothing.
fs::path record_dir(const Config& cfg, std::string_view key) {
  const auto folder = cfg.files_of(key);
  if (!folder) throw ValueError(literal(std::string(key)) + " is not a usable card key");
  return *folder / RECORD_DIR;
}

// Puts the whole text together before it touches the disk: the folder is checked to lie inside the
// hub's root at the start and made just before the file is created.
fs::path write_record(const Config& cfg, std::string_view key, const std::vector<SectionGrade>& sections,
                      const RecordOptions& options) {
  constexpr std::string_view HEADER = R"(---
scope:
  key: {yaml_key}
  at: {day}T{time}
  by: {yaml_by}
  tier: {tier}
  sections: [{titles}]
  children: [{yaml_children}]
  added: {added}
  removed: {removed}
---

# Scope change on {key} — {tier}

by {by} on {day} {time} · the plan at that moment: {children}

)";
  const fs::path folder = record_dir(cfg, key);
  repository::require_inside(cfg.root, folder);
  const Time now = options.now.value_or(to_local(wall_now()));
  // `today` replaces the day alone; the time of day still comes from `now`.
  const std::string day = date_text(options.today.value_or(Date(std::chrono::floor<std::chrono::days>(now))));

  std::size_t added = 0, removed = 0;
  std::vector<std::string> titles, children;
  std::string blocks;
  for (const auto& section : sections) {
    // Changed pairs are in neither number; they show up as lines of their own in the section's
    // block.
    added += section.added.size();
    removed += section.removed.size();
    titles.push_back(yaml_quote(heading_text(section.heading)));
    blocks += section_text(section);
  }
  for (const auto& child : options.children) {
    // The keys go into a list in brackets, where a comma or bracket inside a key would otherwise
    // end the entry.
    children.push_back(yaml_scalar(child, Place::FLOW, ReadAs::SPELLED));
  }
  const std::string shown_key = upper(trim(key));
  const std::string text =
      fill(HEADER, {{"yaml_key", yaml_scalar(shown_key, Place::BLOCK, ReadAs::SPELLED)},
                    {"day", day},
                    {"time", format_time(now, "%H:%M")},
                    {"yaml_by", yaml_quote(options.actor)},
                    {"tier", options.tier},
                    {"titles", join(titles, ", ")},
                    {"yaml_children", join(children, ", ")},
                    {"added", std::to_string(added)},
                    {"removed", std::to_string(removed)},
                    {"key", shown_key},
                    {"by", options.actor},
                    {"children", options.children.empty() ? "no cards" : join(options.children, ", ")}}) +
      blocks;

  make_folders(folder);
  // Named by day and minute, for example 2025-06-01-0900.md; a second record in the same minute
  // gets another name and does not overwrite the first.
  return create_free(folder, day + format_time(now, "-%H%M.md"),
                     well_formed(std::string(without_last_breaks(text))) + "\n");
}

// Gives nothing for a file that cannot be read or is no record. The counts are taken from the
// header and not from the unit lines.
std::optional<ScopeRecord> parse_record(const fs::path& file) {
  std::string text;
  try {
    text = read_text(file);
  } catch (const Error&) {
    return std::nullopt;
  }
  auto parts = read_record(text);
  if (!parts) return std::nullopt;
  // Refers into `parts`, which must stay alive until the fields are read; moving the sections out
  // does not disturb it.
  const Value& scope = parts->scope;
  ScopeRecord record;
  record.at = field_text(scope.get("at"));
  record.by = field_text(scope.get("by"));
  record.tier = field_text(scope.get("tier"));
  record.sections = std::move(parts->sections);
  for (const Value& child : scope.get("children").list()) record.children.push_back(source_text(child));
  record.added = count_of(scope.get("added"), 0);
  record.removed = count_of(scope.get("removed"), 0);
  record.file = path_text(file.filename());
  try {
    // The text before this offset is not searched, so quoted sections cannot supply a verdict.
    record.verdict = parse_verdict(std::string_view(text).substr(parts->end));
  } catch (const ValueError& error) {
    // A bad verdict costs the verdict alone; the rest of the record is still returned.
    swallowed("the verdict in " + path_text(file) + " is left out", error);
  }
  return record;
}

std::optional<ScopeRecord> latest_record(const Config& cfg, std::string_view key) {
  const fs::path folder = record_dir(cfg, key);
  // By date, time and number; the first record of a minute has no number.
  std::vector<std::pair<NaturalKey, std::string>> names;
  for (const std::string& name : list_names(folder)) {
    // The added "-1" gives the name without a number its place: "…-0900" becomes "…-0900-1" and
    // sorts before "…-0900-2-1".
    if (name.ends_with(".md")) names.emplace_back(NaturalKey(name.substr(0, name.size() - 3) + "-1"), name);
  }
  std::ranges::stable_sort(names, [](const auto& a, const auto& b) { return a.first.compare(b.first) < 0; });
  // From the newest back, so a damaged file gives way to the one before it.
  for (auto name = names.rbegin(); name != names.rend(); ++name) {
    if (auto record = parse_record(folder / name->second)) return record;
  }
  return std::nullopt;
}

// Keeps just the last part of the name, so a full path with either kind of slash works and the
// file is looked for in this card's own folder. An empty, unreadable or unknown name falls back to
// the latest record.
std::optional<ScopeRecord> record_named(const Config& cfg, std::string_view key, std::string_view name) {
  std::string file = replace_all(trim(name), "\\", "/");
  file.erase(0, file.rfind('/') + 1);
  // With a ":" Windows would look on another drive.
  if (!file.empty() && file.find(':') == std::string::npos) {
    if (auto record = parse_record(record_dir(cfg, key) / file)) return record;
  }
  return latest_record(cfg, key);
}

fs::path record_path(const Config& cfg, std::string_view key, const ScopeRecord& record) {
  const fs::path folder = record_dir(cfg, key);
  // A record that was not read from a file has no name, so the folder stands in for it.
  return record.file.empty() ? folder : folder / record.file;
}

std::string keep_date(const Config& cfg, std::string_view key) {
  const auto record = latest_record(cfg, key);
  // The first ten characters are the day: "2025-06-01T09:00" gives "2025-06-01". Without a record
  // the text is empty.
  return record ? std::string(first(record->at, 10)) : "";
}

// Writes the form that parse_verdict reads: the comment with the counts, one row per card, then
// the summary. Earlier verdict sections of the record are replaced.
ScopeVerdict write_verdict(const fs::path& record, const ScopeVerdict& verdict, std::string_view actor,
                           std::optional<Time> now) {
  const auto outdated = std::ranges::count(verdict.cards, true, &CardVerdict::outdated);
  const Map meta{{"by", actor.empty() ? "agent" : actor},
                 {"at", format_time(now.value_or(to_local(wall_now())), "%Y-%m-%dT%H:%M")},
                 {"outdated", outdated},
                 {"total", verdict.cards.size()}};
  std::string body = "<!-- verdict " + json_line(meta) + " -->";
  for (const auto& card : verdict.cards) {
    // Reduced to one line, since a row is matched line by line and a second line would slip into
    // the summary.
    const std::string why = collapse(card.why);
    body += "\n- " + upper(card.key) + " · " + (card.outdated ? "outdated" : "current") + " · " +
            (why.empty() ? "(no reason given)" : why);
  }
  if (const std::string summary = collapse(verdict.summary); !summary.empty()) {
    // A summary that begins with "## " would otherwise end the verdict section for find_verdict.
    body += "\n\n" + sections::indent_headings(summary);
  }
  return put_verdict(record, body);
}

// Records that no cards were judged, with a standard reason when none is given; like any new
// verdict it takes the place of an earlier one.
ScopeVerdict write_verdict_none(const fs::path& record, std::string_view reason) {
  const std::string given = collapse(reason);
  return put_verdict(record,
                     std::string(VERDICT_NONE_PREFIX) + (given.empty() ? "no agent available" : given));
}

}  // namespace tarnvel::replan_watch
