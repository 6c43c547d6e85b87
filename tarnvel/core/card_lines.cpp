/*
 * Edits card files as text: it splices rendered values into the YAML front matter and appends
 * dated log entries at the end. Values first become YAML text on one line; `Lines` then finds a
 * key's span, replaces or inserts the line and reads the result again, so that a change with side
 * effects ends in a `ValueError` before the file is written. `open_block` has to run before `set`,
 * which relies on the body offset stored there. The file writers take the card's lock, resolve the
 * path, read, change and write, in this order.
 */
#include "tarnvel/core/card_lines.h"

#include <algorithm>
#include <cmath>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/locks.h"

namespace tarnvel::mutate {
namespace {

constexpr std::string_view LOG_HEADING = "## Progress log";

// Accepts numbers, flags and numeric text, so true gives 1 and " 3.0 " gives 3. Null, lists and
// mappings leave `number` empty and end in the same error as infinity.
std::string number_text(const Value& value) {
  std::optional<double> number;
  if (value.is_number()) number = value.real();
  if (value.is_bool()) number = value.boolean();
  if (value.is_text()) number = parse_finite(value.text());
  if (!number || !std::isfinite(*number)) throw ValueError(literal(value) + " is not a number");
  return short_number(*number);
}

// Blank input is no error: it gives an empty quoted text, which clears the date. Anything else is
// normalised, so 20240501 becomes 2024-05-01.
std::string iso_date(const Value& value) {
  const std::string text(trim(text_form(value)));
  if (text.empty()) return R"("")";
  const auto date = parse_date(text);
  if (!date) throw ValueError(literal(value) + " is not a date like 2025-06-30");
  return date_text(*date);
}

std::string flow_list(const std::vector<std::string>& items) { return "[" + join(items, ", ") + "]"; }

// Works on the source spelling, so a number keeps its digits. Blank pieces are dropped: "ui,
// backend,," gives two items.
std::vector<std::string> pieces(const Value& value) {
  std::vector<std::string> items;
  const std::string text = source_text(value);
  for (const std::string_view piece : split(text, ",")) {
    if (const std::string_view item = trim(piece); !item.empty()) items.emplace_back(item);
  }
  return items;
}

// A real list keeps its empty items, written as ""; only a text with commas goes through `pieces`
// and loses them.
std::string tags_text(const Value& value) {
  std::vector<std::string> items;
  if (value.is_list()) {
    for (const Value& item : value.list()) items.push_back(_tag_item(source_text(item)));
  } else {
    for (const std::string& item : pieces(value)) items.push_back(_tag_item(item));
  }
  return flow_list(items);
}

std::string quoted_text(std::string_view text) { return yaml_quote(collapse(text)); }

/// What stood inside an inline mapping, as it was.
std::string flow_text(const Value& value) {
  // Nested values are rendered recursively. A scalar with a known source spelling goes back
  // unquoted, so 1.10 does not turn into 1.1; one without it is quoted.
  if (value.is_list()) {
    std::vector<std::string> items;
    for (const Value& item : value.list()) items.push_back(flow_text(item));
    return flow_list(items);
  }
  if (value.is_map()) {
    std::vector<std::string> entries;
    for (const auto& [key, item] : value.map()) entries.push_back(yaml_quote(key) + ": " + flow_text(item));
    return "{" + join(entries, ", ") + "}";
  }
  if (value.is_null()) return "null";
  return value.source().empty() ? yaml_quote(text_form(value)) : std::string(value.source());
}

/// Calls `visit` with the start and the text of every line from offset `from` on until it returns true.
void each_line(std::string_view text, std::size_t from, const auto& visit) {
  while (from < text.size()) {
    // The last line may lack an LF; `find` then gives npos, `min` turns that into the text's size,
    // and `end + 1` ends the loop.
    const std::size_t end = std::min(text.find('\n', from), text.size());
    if (visit(from, text.substr(from, end - from))) return;
    from = end + 1;
  }
}

/// The indentation of a line that says something: no blank one, no comment.
std::optional<std::size_t> indent_of(std::string_view line) {
  const std::size_t indent = line.find_first_not_of(" \t");
  if (indent == std::string_view::npos || line[indent] == '#') return std::nullopt;
  return indent;
}

using KeyPath = std::vector<std::string>;

/// `key_span` for YAML that cannot be read: takes lines at their word, and only the key's own line.
std::optional<KeySpan> line_span(std::string_view text, const KeyPath& path) {
  // Follows a path of one or two keys. For card/status in "card:\n  task: a: b\n  status: x", the
  // first line opens the block, the second fixes the indentation at 2, and the third starts at
  // offset 19, so its value starts at 19 + 2 + 6 + 1 = 28.
  std::optional<KeySpan> found;
  std::size_t depth = 0;   // how much of the path is open
  std::size_t indent = 0;  // of the open block's keys; 0 before the first
  each_line(text, 0, [&](std::size_t start, std::string_view line) {
    const auto width = indent_of(line);
    if (!width) return false;
    // Any text at column 0 closes the open block, so the same line is then tested as a possible
    // header.
    if (*width == 0) depth = indent = 0;
    if (depth == 1 && indent == 0) indent = *width;
    // Lines deeper than the block's first key are skipped here, which keeps nested keys of the
    // same name from matching.
    if (*width != indent || !line.substr(*width).starts_with(path[depth] + ":")) return false;
    if (depth + 1 == path.size()) {
      const std::size_t value = start + *width + path[depth].size() + 1;
      found = {start, value, std::min(start + line.size() + 1, text.size()), *width};
      return true;
    }
    depth = 1;
    return false;
  });
  return found;
}

/// The lines of a front matter while keys of one of its blocks change.
class Lines {
 public:
  // Every line is made to end with an LF, because the edits below search for the end of a line and
  // cut right behind it.
  Lines(std::string_view fm, std::string_view block) : text_(fold_newlines(std::string(fm))), block_(block) {
    if (!text_.empty() && text_.back() != '\n') text_ += '\n';
    before_ = load_front_matter(text_);
  }

  /// Gives the block a header line with nothing but a comment behind it, and its keys below.
  void open_block() {
    const auto header = find({block_});
    if (!header) {
      // The YAML knows the block but no header line was found for it, as in "{card: {status: x}}".
      // Adding a second header would give the key twice.
      if (before_ && before_->has(block_)) refuse(block_);
      const auto lines = lines_any(text_);
      // A new block is set off by one blank line, unless the text is empty or already ends with a
      // blank line.
      if (!lines.empty() && !trim(lines.back()).empty()) text_ += '\n';
      text_ += block_ + ":\n";
      body_ = text_.size();
      return;
    }
    // Splits the header line behind its colon. For "card: {}  # mine" the comment is "  # mine"
    // with its blanks, and the value is "{}".
    const std::size_t end = text_.find('\n', header->line);
    const std::size_t rest = text_.find(':', header->line + block_.size()) + 1;
    const std::string after = text_.substr(rest, end - rest);
    std::string comment(_trailing_comment(after));
    const std::string_view value = trim(std::string_view(after).substr(0, after.size() - comment.size()));
    std::string keys;
    if (!value.empty()) {
      const Value inline_block = load_inline(value);
      // An inline value has to end on the header's line and to mean the same alone as within the
      // whole text; otherwise moving its entries to lines of their own would lose or change
      // something.
      if (header->end > end + 1 || (before_ && inline_block != before_->get(block_))) refuse(block_);
      keys = key_lines(inline_block.map());
      // Words that are no mapping stay readable for people.
      if (!inline_block.is_map() && truthy(inline_block)) comment = " #" + after;
    }
    text_.replace(rest, end + 1 - rest, comment + "\n" + keys);
    body_ = rest + comment.size() + 1;
    // `key_lines` quotes scalars, so 40 is now the text "40". `require_only` has to compare with
    // this new reading, or it would take the rewrite for a change to other keys.
    if (before_ && !keys.empty()) before_ = load_front_matter(text_).value_or(Map());
  }

  // Needs `open_block` to have run. Edits happen at or behind `body_`, so the offset stays valid
  // from one call to the next. With `prepend`, each new key lands above the one before it: a, then
  // b, gives b first.
  void set(const std::string& key, const std::string& rendered, bool prepend) {
    const auto at = find({block_, key});
    if (!at) {
      text_.insert(prepend ? body_ : block_end(), key_indent() + key_text(key) + ": " + rendered + "\n");
      return;
    }
    // The search starts behind the key's own characters, so that a colon within the key is not
    // taken for the separator.
    const std::size_t colon = text_.find(':', at->line + at->indent + key.size());
    const std::size_t end = text_.find('\n', at->line);
    // No colon on the key's line means a form such as "? status" with the value further down,
    // which cannot be replaced in place.
    if (colon > end) refuse(key);
    const std::string comment(_trailing_comment(std::string_view(text_).substr(colon + 1, end - colon - 1)));
    // Replaces up to the end of the whole span, so list items or folded text of the old value go
    // too. Only the comment on the key's own line is put back.
    text_.replace(colon + 1, at->end - colon - 1, " " + rendered + comment + "\n");
  }

  // Loops because a key may stand in the block more than once; removing just one line would let
  // the other value take effect.
  bool drop(const std::string& key) {
    bool dropped = false;
    while (const auto at = find({block_, key})) {
      text_.erase(at->line, at->end - at->line);
      dropped = true;
    }
    return dropped;
  }

  /// Anchors, odd indentation and the like can give a line another meaning than it seems to have. Better no
  /// change than one without effect, one that changes other keys too, or a card that nobody can read.
  void require_only(const std::vector<std::string>& keys, bool there) const {
    // Text that was no YAML from the start has no reading to compare with, so the edit by lines
    // stands unchecked.
    if (!before_) return;
    const auto after = load_front_matter(text_);
    if (!after || others(*after, keys) != others(*before_, keys)) refuse(keys.front());
    for (const std::string& key : keys) {
      // The reading and the lines must agree: after `set` each key is in both, after `drop` in
      // neither. A key that still arrives through a merge, for example, is refused.
      if (after->get(block_).map().has(key) != there || find({block_, key}).has_value() != there) refuse(key);
    }
  }

  // Takes off the one LF that the constructor made sure of; `ends_with` counts as 0 or 1 here.
  std::string text() const { return text_.substr(0, text_.size() - text_.ends_with('\n')); }

 private:
  [[noreturn]] static void refuse(const std::string& key) {
    throw ValueError("the card's front matter does not allow changing '" + key +
                     "' on its own — edit the file by hand");
  }

  static std::string key_text(const std::string& key) { return yaml_scalar(key, Place::BLOCK, ReadAs::TEXT); }

  /// An inline mapping's entries, each on a line of its own.
  static std::string key_lines(const Map& entries) {
    // Top-level scalars become quoted text in their source spelling: {progress: 40} gives
    // progress: "40". Null stays null, and lists and mappings stay on one line.
    std::string lines;
    for (const auto& [key, value] : entries) {
      const bool scalar = !value.is_null() && !value.is_list() && !value.is_map();
      lines +=
          "  " + key_text(key) + ": " + (scalar ? quoted_text(source_text(value)) : flow_text(value)) + "\n";
    }
    return lines;
  }

  Value load_inline(std::string_view value) const {
    try {
      return yaml_load(value);
    } catch (const ParseError&) {
      refuse(block_);
    }
  }

  std::optional<KeySpan> find(const KeyPath& path) const {
    // The choice hangs on the first reading, not on the current text, so all steps of one edit use
    // the same way of finding lines.
    return before_ ? key_span(text_, path) : line_span(text_, path);
  }

  /// Everything but those keys of the block.
  Value others(Map front_matter, const std::vector<std::string>& keys) const {
    // Gives the rest of the front matter and the rest of the block as a pair that can be compared.
    // `make_map` lets a block that held no mapping before equal one that holds nothing but the
    // given keys.
    Value block = front_matter.get(block_);
    front_matter.erase(block_);
    for (const std::string& key : keys) block.make_map().erase(key);
    return List{front_matter, block};
  }

  /// The first line after the header that has text at its very start, comments included.
  std::size_t block_end() const {
    // Blank and indented lines count as part of the block, so a key added at the end goes behind
    // trailing blank lines, right before the next block.
    std::size_t end = text_.size();
    each_line(text_, body_, [&](std::size_t start, std::string_view line) {
      if (line.empty() || line[0] == ' ' || line[0] == '\t') return false;
      end = start;
      return true;
    });
    return end;
  }

  // New keys line up with the first line below the header that has a key. Width 0 means that the
  // next block starts there, so an empty block gets two spaces.
  std::string key_indent() const {
    std::size_t indent = 0;
    each_line(text_, body_, [&](std::size_t, std::string_view line) {
      const auto width = indent_of(line);
      if (width) indent = *width;
      return width.has_value();
    });
    return std::string(indent ? indent : 2, ' ');
  }

  std::string text_;  // empty, or ends with an LF
  std::string block_;
  std::optional<Map> before_;  // what it says; nothing when it is no YAML
  std::size_t body_ = 0;       // behind the block's header line
};

Form form_of(std::string_view key) {
  const Field* field = writable_field(key);
  return field ? field->form : Form::PLAIN;
}

// Unlike `_fmt` this neither checks numbers and dates nor collapses blanks: "A  B" keeps both
// spaces. Quoted keys come first, so null or a list under one of them is written as quoted text
// too.
std::string core_text(const std::string& key, const Value& value) {
  const Form form = form_of(key);
  if (form == Form::QUOTED || key == "story") return yaml_quote(text_form(value));
  if (value.is_null()) return R"("")";
  if (value.is_list()) return tags_text(value);
  // A text must come back as the same text; a number, a date or a flag as itself.
  const bool literal_value = !value.is_text() || form == Form::NUMERIC || form == Form::DATE;
  return yaml_scalar(trim(text_form(value)), Place::BLOCK, literal_value ? ReadAs::SPELLED : ReadAs::SAME);
}

}  // namespace

const Field* writable_field(std::string_view key) {
  const auto field = std::ranges::find(WRITABLE, key, &Field::key);
  return field == WRITABLE.end() ? nullptr : &*field;
}

// Runs of blanks and line breaks are collapsed in plain and quoted values, because the result must
// fit on the key's line. Keys outside `WRITABLE` are treated as plain.
std::string _fmt(std::string_view key, const Value& value) {
  switch (form_of(key)) {
    case Form::NUMERIC:
      return number_text(value);
    case Form::DATE:
      return iso_date(value);
    case Form::LIST:
      return tags_text(value);
    case Form::QUOTED:
      return quoted_text(text_form(value));
    default:
      return yaml_scalar(collapse(text_form(value)), Place::BLOCK, ReadAs::SAME);
  }
}

// Type names are matched exactly: "Number" is no number type, and 7 comes out as the text "7".
std::string _fmt_typed(std::string_view type, const Value& value) {
  if (type == "number") return number_text(value);
  if (type == "date") return iso_date(value);
  if (type == "tags") return tags_text(value);
  return quoted_text(text_form(value));
}

// Commas, brackets and non-ASCII characters lead straight to quotes. Simple items still pass
// through `yaml_scalar`, which quotes those that would read back as something else, such as no or
// 1.10.
std::string _tag_item(std::string_view item) {
  const bool simple = std::ranges::all_of(item, [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) ||
           std::string_view("._ -").find(c) != std::string_view::npos;
  });
  return simple ? yaml_scalar(item, Place::FLOW, ReadAs::SAME) : yaml_quote(item);
}

std::vector<std::string> _as_list(const Value& value) {
  if (!value.is_list()) return pieces(value);
  std::vector<std::string> items;
  for (const Value& element : value.list()) {
    // Null elements count as empty and are dropped, rather than turning into a word.
    const std::string item = element.is_null() ? "" : source_text(element);
    if (const std::string_view kept = trim(item); !kept.empty()) items.emplace_back(kept);
  }
  return items;
}

bool _has_value(const Value& value) {
  if (value.is_text()) return !trim(value.text()).empty();
  if (value.is_list()) return !value.list().empty();
  if (value.is_map()) return !value.map().empty();
  return !value.is_null();
}

// Walks the text while tracking quotes, since a number sign within them is part of the value. In "
// open   # set" the sign is at 8 and the last text at 4, so the result starts at 5 and keeps three
// blanks.
std::string_view _trailing_comment(std::string_view line_value) {
  constexpr std::string_view BLANKS = " \t";
  char quote = 0;
  for (std::size_t i = 0; i < line_value.size(); ++i) {
    const char c = line_value[i];
    if (quote) {
      const bool escape =
          (quote == '"' && c == '\\') || (quote == '\'' && line_value.substr(i).starts_with("''"));
      if (escape) {
        // Skips the second character of an escape, so that neither \" nor '' closes the quote.
        ++i;
      } else if (c == quote) {
        quote = 0;
      }
    } else if ((c == '"' || c == '\'') &&
               (i == 0 || std::string_view(" \t[{,:").find(line_value[i - 1]) != std::string_view::npos)) {
      // A quote opens only at the start or behind a blank, bracket, brace, comma or colon; the
      // apostrophe in "it's" opens nothing.
      quote = c;
    } else if (c == '#' && i > 0 && BLANKS.find(line_value[i - 1]) != std::string_view::npos) {
      const std::size_t text_end = line_value.find_last_not_of(BLANKS, i - 1);
      line_value.remove_prefix(text_end == std::string_view::npos ? 0 : text_end + 1);
      return line_value.substr(0, line_value.find_last_not_of("\r\n") + 1);
    }
  }
  return {};
}

std::optional<Map> load_front_matter(std::string_view fm) {
  Value loaded;
  try {
    loaded = yaml_load(fm);
  } catch (const ParseError&) {
    return std::nullopt;
  }
  // An empty front matter passes and yields no keys; only real content that is no mapping is an
  // error.
  if (truthy(loaded) && !loaded.is_map()) throw ValueError("the card's front matter is no mapping");
  return loaded.map();
}

Value card_value(std::string_view fm, const std::string& key) {
  if (const auto keys = load_front_matter(fm)) return keys->get("card").get(key);
  const auto at = line_span(fm, {"card", key});
  return at ? yaml_load(fm.substr(at->value, at->end - at->value)) : Value();
}

std::string _set_mapping_values(std::string_view fm, std::string_view block, const Map& values,
                                bool prepend_missing) {
  // Returns before `Lines` is built, so the text keeps even its CRLF line ends.
  if (values.empty()) return std::string(fm);
  Lines lines(fm, block);
  lines.open_block();
  std::vector<std::string> keys;
  for (const auto& [key, rendered] : values) {
    lines.set(key, rendered.text(), prepend_missing);
    keys.push_back(key);
  }
  // Checks all keys together after the last one is set; checking earlier would refuse the keys
  // still to come.
  lines.require_only(keys, true);
  return lines.text();
}

std::pair<std::string, bool> _drop_mapping_key(std::string_view fm, std::string_view block,
                                               std::string_view key) {
  Lines lines(fm, block);
  // Without `open_block`, a key inside an inline block has no line and counts as missing. The
  // untouched `fm` is returned then, not the copy with folded line ends.
  if (!lines.drop(std::string(key))) return {std::string(fm), false};
  lines.require_only({std::string(key)}, false);
  return {lines.text(), true};
}

std::string _with_log(std::string text, std::string_view log, std::optional<Date> today) {
  if (log.empty()) return text;
  // Reduces any number of LFs at the end to exactly one, and adds one where there is none.
  const auto end_line = [&text] {
    text.erase(text.find_last_not_of('\n') + 1);
    text += '\n';
  };
  // A plain text search: the heading counts wherever it stands, and "### Progress log" contains it
  // too. The entry still goes to the end of the text, even behind a later section.
  if (text.find(LOG_HEADING) == std::string::npos) {
    end_line();
    text.append("\n").append(LOG_HEADING);
  }
  end_line();
  return text + "- _" + date_text(today.value_or(tarnvel::today())) + " — " +
         one_line(well_formed(std::string(log))) + "_\n";
}

void append_log(const fs::path& card, std::string_view log, std::optional<Date> today) {
  // Held until the function returns, so no other holder of the lock can write between this read
  // and this write.
  const auto lock = locks::lock_card(card);
  const fs::path file = resolve(card);
  write_own(file, _with_log(read_text(file), log, today));
}

bool edit_front_matter(const fs::path& card, std::string_view complaint,
                       const std::function<std::optional<std::string>(std::string_view fm)>& change,
                       std::string_view log, std::optional<Date> today) {
  const auto lock = locks::lock_card(card);
  // An agent could put a link in its place until we write, to a file that it may not change.
  const fs::path file = resolve(card);
  const std::string text = read_text(file);
  const auto parts = front_matter(text);
  const std::string name = path_text(card.filename());
  if (!parts) throw ValueError(name + std::string(complaint));
  std::optional<std::string> changed;
  try {
    changed = change(parts->yaml);
  } catch (const ValueError& error) {
    throw ValueError(name + ": " + error.message());
  }
  // Leaves before the write, so a change that does nothing makes no log entry either.
  if (!changed) return false;
  // Starts right behind the YAML, with the line break before the closing fence. The opening fence
  // is written anew below, and the closing one keeps its spelling.
  const std::string rest = text.substr(parts->yaml_start + parts->yaml.size());
  write_own(file, _with_log("---\n" + well_formed(*changed) + rest, log, today));
  return true;
}

CoreFieldsResult set_core_fields(const fs::path& card, const Map& values, std::string_view log,
                                 std::optional<Date> today) {
  CoreFieldsResult result;
  // All values are rendered before the card is locked or read.
  for (const auto& [key, value] : values) result.applied.set(key, core_text(key, value));
  const auto change = [&](std::string_view fm) {
    // Prepending one by one puts the last of the values at the top of the block.
    return std::optional(_set_mapping_values(fm, "card", result.applied, true));
  };
  edit_front_matter(card, ": no frontmatter", change, log, today);
  return result;
}

bool remove_core_field(const fs::path& card, std::string_view key, std::string_view log,
                       std::optional<Date> today) {
  const auto change = [&](std::string_view fm) -> std::optional<std::string> {
    auto [changed, removed] = _drop_mapping_key(fm, "card", key);
    // An empty result tells `edit_front_matter` to leave the file alone, which then returns false.
    if (!removed) return std::nullopt;
    return changed;
  };
  return edit_front_matter(card, ": no frontmatter", change, log, today);
}

}  // namespace tarnvel::mutate
