#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/core/checkout.h"
#include "tarnvel/core/config/reading.h"

namespace tarnvel::config {

namespace {

/// `lines` with the line ends that `text` has.
std::string fitted(std::string_view lines, std::string_view text) {
  const std::size_t end = text.find('\n');
  const bool crlf = end != std::string_view::npos && end > 0 && text[end - 1] == '\r';
  std::string plain = fold_crlf(std::string(lines));
  return crlf ? replace_all(plain, "\n", "\r\n") : plain;
}

/// `text` with whole lines in place of those from `start` to `end`.
std::string replaced(std::string_view text, std::size_t start, std::size_t end, std::string_view lines) {
  std::string result(text.substr(0, start));
  const bool last_line_open = start == text.size() && !text.empty() && !text.ends_with('\n');
  if (last_line_open) result += fitted("\n", text);
  return result + fitted(lines, text) + std::string(text.substr(end));
}

/// `lead` and the item's first line, then its further lines, two blanks deeper.
std::string entry_lines(std::size_t indent, std::string_view lead, std::string_view item) {
  std::string lines = std::string(indent, ' ') + std::string(lead);
  if (item.ends_with('\n')) item.remove_suffix(1);
  bool first = true;
  for (std::string_view line : lines_lf(item)) {
    if (!first) lines += "\n" + std::string(line.empty() ? 0 : indent + 1, ' ');
    if (!line.empty()) lines += " " + std::string(line);
    first = false;
  }
  return lines + "\n";
}

/// Where the value starts, past blanks and comments; `end` for a null without text.
std::size_t value_start(std::string_view text, std::size_t pos, std::size_t end) {
  while (pos < end) {
    if (text[pos] == '#') {
      pos = std::min(text.find('\n', pos), end);
    } else if (std::string_view(" \t\r\n").find(text[pos]) != std::string_view::npos) {
      ++pos;
    } else {
      return pos;
    }
  }
  return end;
}

/// The lines of a key whose value (`[]`, `{}`, `~`, nothing) is empty, without that value.
std::string bare_key(std::string_view text, const KeySpan& span) {
  const std::size_t value = value_start(text, span.value, span.end);
  std::size_t behind = value;
  if (value < span.end) {
    const char closing = text[value] == '[' ? ']' : '}';
    behind = text[value] == '[' || text[value] == '{' ? text.find(closing, value) + 1
                                                      : text.find_first_of(" \t\r\n", value);
  }
  behind = std::min(behind, span.end);
  std::string lines(trim_right(text.substr(span.line, value - span.line)));
  if (text.substr(behind).starts_with('#')) lines += ' ';
  lines += text.substr(behind, span.end - behind);
  return lines.ends_with('\n') ? lines : lines + "\n";
}

bool is_empty(const Value& value) {
  return value.is_null() || (value.is_list() && value.list().empty()) ||
         (value.is_map() && value.map().empty());
}

[[noreturn]] void refuse_flow(std::string_view key) {
  throw ConfigError(std::string(key) + " is written on one line — edit it by hand");
}

[[noreturn]] void refuse_unusual(std::string_view key) {
  throw ConfigError(std::string(key) + " is written in an unusual way — edit it by hand");
}

/// Where a top-level key stands; nothing when it is missing. One that has no lines of its own is refused: a
/// second one would hide it.
std::optional<KeySpan> block_span(const std::string& text, const std::string& key) {
  const auto span = key_span(text, {key});
  if (!span && yaml_load(text).map().has(key)) refuse_flow(key);
  return span;
}

/// Behind the comments below `pos` that are indented deeper than that.
std::size_t behind_comments(std::string_view text, std::size_t pos, std::size_t indent) {
  std::size_t behind = pos;
  while (pos < text.size()) {
    const std::size_t end = std::min(text.find('\n', pos), text.size() - 1) + 1;
    const std::string_view line = text.substr(pos, end - pos), words = trim_left(line);
    pos = end;
    if (words.empty()) continue;
    if (!words.starts_with('#') || line.size() - words.size() <= indent) break;
    behind = end;
  }
  return behind;
}

/// `text`, when all that it changes of what the file said `before` is the list `key`, which has these items
/// now: anchors, doubled keys and the like can give a line another meaning than it seems to have.
std::string with_list(std::string text, Map before, std::string_view key, const List& items) {
  Map after;
  try {
    after = yaml_load(text).map();
  } catch (const ParseError&) {
    refuse_unusual(key);
  }
  const bool listed = after.get(key).list() == items;
  after.erase(key);
  before.erase(key);
  if (!listed || after != before) refuse_unusual(key);
  return text;
}

/// Equal in kind, order and spelling of numbers; quotes and layout do not count.
bool same_value(const Value& value, std::string_view item) {
  return json_line(value) == json_line(yaml_load(entry_lines(0, "item:", item)).get("item"));
}

/// Of a file that is empty; also when git cannot tell.
bool may_have_lost_words(const fs::path& root) {
  const auto emptied = checkout::emptied_files(root, {std::string(CONFIG_FILENAME)});
  return emptied ? !emptied->empty() : !checkout::refusal(root).empty();
}

bool change_file(const fs::path& hub, const std::function<std::string(const std::string&)>& change,
                 bool write) {
  const std::lock_guard lock(config_lock(hub));
  const fs::path root = resolve(hub);
  const std::string file = path_text(root / CONFIG_FILENAME);
  const bool is_new = !tarnvel::exists(file);
  const std::string old = is_new ? "" : read_file(file);
  // What is saved now would be all that it says.
  if (!is_new && old.empty() && may_have_lost_words(root))
    throw ConfigError("save failed — tarnvel.yml is empty, as after a loss of power: `" +
                      checkout::git_command(root) + "checkout -- tarnvel.yml` brings it back");
  const std::string text = well_formed(change(old));
  if (text == old) return false;
  try {
    parse_config(root, text);
    if (write) write_text(file, text);
  } catch (const std::exception& error) {
    // A file that had to be written in place may be torn.
    if (is_new) {
      remove_file(file);
    } else if (read_bytes(file) != old) {
      write_text(file, old);
    }
    throw ConfigError(std::string("save failed — previous configuration restored (") + error.what() + ")");
  }
  return true;
}

}  // namespace

bool edit_config(const fs::path& hub, const std::function<std::string(const std::string&)>& change) {
  return change_file(hub, change, true);
}

void try_config_edit(const fs::path& hub, const std::function<std::string(const std::string&)>& change) {
  change_file(hub, change, false);
}

locks::FolderMutex& config_lock(const fs::path& hub) { return locks::folder_mutex(hub); }

std::string yaml_item(std::string_view text) { return yaml_quote(text); }

std::string splice_block(const std::string& text, const std::string& block, const std::string& key) {
  if (const auto span = block_span(text, key)) return replaced(text, span->line, span->end, block);
  if (trim(text).empty()) return block;
  const bool spaced = text.ends_with("\n\n") || text.ends_with("\n\r\n");
  return replaced(text, text.size(), text.size(), spaced ? block : "\n" + block);
}

std::string set_entry(const std::string& text, std::string_view block, std::string_view key,
                      const std::optional<std::string>& item) {
  const std::string block_key(block), entry_key(key);
  const std::string lead = entry_key + ":";
  const auto outer = block_span(text, block_key);
  if (!outer) {
    if (!item) return text;
    return splice_block(text, block_key + ":\n" + entry_lines(2, lead, *item), block_key);
  }

  const Value document = yaml_load(text);
  const Value& values = document.get(block_key);
  if (const auto span = key_span(text, {block_key, entry_key})) {
    // An earlier one of the same name would count again.
    if (!item) return set_entry(replaced(text, span->line, span->end, ""), block, key, item);
    if (same_value(values.get(key), *item)) return text;
    return replaced(text, span->line, span->end, entry_lines(span->indent, lead, *item));
  }
  if (!item && !values.map().has(key)) return text;
  if (is_empty(values)) {
    return replaced(text, outer->line, outer->end, bare_key(text, *outer) + entry_lines(2, lead, *item));
  }
  for (const auto& [sibling, ignored] : values.map()) {
    const auto span = key_span(text, {block_key, sibling});
    if (span && item) return replaced(text, outer->end, outer->end, entry_lines(span->indent, lead, *item));
  }
  refuse_flow(block);
}

std::string add_item(const std::string& text, std::string_view key, std::string_view item) {
  const std::string list_key(key);
  std::string opened = replaced(text, text.size(), text.size(), "");  // ends its last line
  const Map before = yaml_load(opened).map();
  auto span = block_span(opened, list_key);
  if (!span) {
    opened = splice_block(opened, list_key + ":\n", list_key);
  } else if (is_empty(before.get(key))) {
    opened = replaced(opened, span->line, span->end, bare_key(opened, *span));
  } else if (span->items.empty()) {
    refuse_flow(key);
  }
  span = key_span(opened, {list_key});
  if (!span) refuse_unusual(key);
  const std::size_t indent = span->items.empty() ? 2 : span->items.front().indent;
  const std::size_t end = behind_comments(opened, span->end, 0);
  List items = before.get(key).list();
  items.push_back(yaml_load(item));
  return with_list(replaced(opened, end, end, entry_lines(indent, "-", item)), before, key, items);
}

std::string remove_items(const std::string& text, std::string_view key,
                         const std::function<bool(const Value&)>& goes) {
  const auto span = key_span(text, {std::string(key)});
  if (!span || span->items.empty()) return text;
  const Map before = yaml_load(text).map();
  List items = before.get(key).list();
  std::string kept = text;
  for (std::size_t i = items.size(); i-- > 0;) {
    if (!goes(items[i])) continue;
    const ItemSpan& item = span->items.at(i);
    kept.erase(item.line, behind_comments(text, item.end, item.indent) - item.line);
    items.erase(items.begin() + static_cast<std::ptrdiff_t>(i));
  }
  return with_list(std::move(kept), before, key, items);
}

}  // namespace tarnvel::config
