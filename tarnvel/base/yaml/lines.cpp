#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/base/yaml/events.h"

namespace tarnvel {

namespace {

/// Where the run of white space that starts at `pos` ends.
std::size_t space_end(std::string_view text, std::size_t pos) {
  return text.size() - trim_left(text.substr(pos)).size();
}

/// The end of the fence whose line end stands at `pos`; nothing when it is none. A fence reaches over the
/// blank lines after it.
std::optional<std::size_t> fence_end(std::string_view text, std::size_t pos) {
  if (text.substr(pos, 4) != "\n---") return {};
  const std::size_t end = space_end(text, pos + 4);
  if (end == text.size()) return end;
  const std::size_t last_line_end = text.substr(0, end).rfind('\n');
  if (last_line_end == pos) return {};
  return last_line_end + 1;
}

FrontMatter cut(std::string_view text, std::size_t start, std::size_t fence, std::size_t end) {
  return {text.substr(start, fence - start), start, text.substr(fence, end - fence), end};
}

/// The line ends of YAML 1.1.
bool is_break(char32_t c) { return c == '\n' || c == '\r' || c == 0x85 || c == 0x2028 || c == 0x2029; }

/// Behind the line that `pos` stands on, its end included.
std::size_t behind_line(std::string_view text, std::size_t pos) {
  while (pos < text.size()) {
    const char32_t c = next_char(text, pos);
    if (c == '\r' && text.substr(pos).starts_with('\n')) ++pos;
    if (is_break(c)) break;
  }
  return pos;
}

/// The first line from `pos` on that says something: no blank one, no comment.
std::size_t next_content(std::string_view text, std::size_t pos) {
  while (true) {
    const std::size_t end = behind_line(text, pos);
    const std::string_view words = trim_left(text.substr(pos, end - pos));
    if (end == text.size() || (!words.empty() && words[0] != '#')) return pos;
    pos = end;
  }
}

/// The end of what stands before `pos`, without blanks and line ends.
std::size_t content_end(std::string_view text, std::size_t pos) {
  for (std::size_t start = pos; start > 0; pos = start) {
    const char32_t c = previous_char(text, start);
    if (c != ' ' && c != '\t' && !is_break(c)) break;
  }
  return pos;
}

/// Follows a path of keys through the block mappings of a text.
class KeyFinder {
 public:
  KeyFinder(std::string_view text, const std::vector<std::string>& path)
      : text_(text), events_(text), path_(path) {}

  std::optional<KeySpan> find() {
    events_.next();
    if (events_.next().type != YAML_DOCUMENT_START_EVENT) return {};
    if (!opens_block_mapping(events_.next())) return {};
    const std::optional<KeySpan> span = find_in_mapping(0);
    events_.next();
    if (events_.next().type != YAML_STREAM_END_EVENT) return {};
    return span;
  }

 private:
  /// Marks count characters.
  struct Extent {
    std::size_t start, end;
  };

  static bool opens_block_mapping(const yaml_event_t& event) {
    return event.type == YAML_MAPPING_START_EVENT &&
           event.data.mapping_start.style == YAML_BLOCK_MAPPING_STYLE;
  }

  /// Whether its items can be changed by line: an alias elsewhere may stand for all of it.
  static bool opens_block_list(const yaml_event_t& event) {
    return event.type == YAML_SEQUENCE_START_EVENT &&
           event.data.sequence_start.style == YAML_BLOCK_SEQUENCE_STYLE && !event.data.sequence_start.anchor;
  }

  /// Reads a block mapping to its end.
  std::optional<KeySpan> find_in_mapping(std::size_t depth) {
    std::optional<KeySpan> found;
    for (const yaml_event_t* event = &events_.next(); event->type != YAML_MAPPING_END_EVENT;
         event = &events_.next()) {
      const bool matches = event->type == YAML_SCALAR_EVENT && yaml::scalar_text(*event) == path_[depth];
      const yaml_mark_t key = event->start_mark;
      const std::size_t key_end = pass(*event).end;
      const yaml_event_t& value = events_.next();
      if (!matches) {
        pass(value);
      } else if (depth + 1 == path_.size()) {
        std::vector<ItemSpan> items;
        const Extent extent = opens_block_list(value) ? pass_list(value, items) : pass(value);
        found = span(key, key_end, extent);
        if (found) found->items = std::move(items);
      } else if (opens_block_mapping(value)) {
        found = find_in_mapping(depth + 1);
      } else {
        pass(value);
        found.reset();
      }
    }
    return found;
  }

  /// Reads the node that begins with `event` to its end. The marks of a block collection reach past the
  /// comments after it, so its last piece counts.
  Extent pass(const yaml_event_t& first) {
    Extent extent{first.start_mark.index, first.end_mark.index};
    int depth = 0;
    for (const yaml_event_t* event = &first;; event = &events_.next()) {
      const bool opens = event->type == YAML_MAPPING_START_EVENT || event->type == YAML_SEQUENCE_START_EVENT;
      const bool closes = event->type == YAML_MAPPING_END_EVENT || event->type == YAML_SEQUENCE_END_EVENT;
      if (!closes || event->end_mark.index > event->start_mark.index) extent.end = event->end_mark.index;
      depth += opens - closes;
      if (depth == 0) return extent;
    }
  }

  /// The same for a block list, with its items.
  Extent pass_list(const yaml_event_t& first, std::vector<ItemSpan>& items) {
    Extent extent{first.start_mark.index, first.end_mark.index};
    // The same place, in characters and in bytes: `counted` and `end`.
    std::size_t counted = first.end_mark.index - first.end_mark.column;
    std::size_t line = offset(counted), end = line;
    const std::size_t indent = text_.find_first_not_of(' ', line) - line;
    for (const yaml_event_t* event = &events_.next(); event->type != YAML_SEQUENCE_END_EVENT;
         event = &events_.next()) {
      extent.end = pass(*event).end;
      end += tarnvel::first(text_.substr(end), extent.end - counted).size();
      counted = extent.end;
      items.push_back({line, behind_line(text_, content_end(text_, end)), indent});
      line = next_content(text_, items.back().end);
    }
    return extent;
  }

  std::optional<KeySpan> span(const yaml_mark_t& key, std::size_t key_end, const Extent& value) const {
    KeySpan span;
    span.line = offset(key.index - key.column);
    span.indent = offset(key.index) - span.line;
    const std::size_t colon = text_.find_first_not_of(" \t", offset(key_end));
    const bool starts_line = text_.substr(span.line, span.indent).find_first_not_of(' ') == text_.npos;
    // "? key" and the like cannot be changed by line.
    if (!starts_line || colon == text_.npos || text_[colon] != ':') return {};
    span.value = offset(value.start);
    const bool on_line = value.start < value.end && span.value < behind_line(text_, span.line);
    if (!on_line) span.value = colon + 1;
    // An empty value or a block of text may end behind blank lines.
    span.end = behind_line(text_, content_end(text_, offset(value.end)));
    return span;
  }

  std::size_t offset(std::size_t characters) const {
    const std::size_t mark = text_.starts_with("\uFEFF") ? 1 : 0;
    return first(text_, characters + mark).size();
  }

  std::string_view text_;
  yaml::Events events_;
  const std::vector<std::string>& path_;
};

}  // namespace

std::optional<FrontMatter> front_matter(std::string_view text) {
  if (!text.starts_with("---")) return {};
  const std::string_view opening = text.substr(0, space_end(text, 3));
  const std::size_t last_line_end = opening.rfind('\n');
  if (last_line_end == opening.npos) return {};

  const std::size_t start = last_line_end + 1;
  for (std::size_t fence = text.find("\n---", start); fence != text.npos;
       fence = text.find("\n---", fence + 1)) {
    if (const auto end = fence_end(text, fence)) return cut(text, start, fence, *end);
  }
  // The last line end of the opening may belong to the closing fence instead.
  const std::size_t earlier = opening.substr(0, last_line_end).rfind('\n');
  const auto end = earlier == opening.npos ? std::nullopt : fence_end(text, last_line_end);
  if (!end) return {};
  return cut(text, earlier + 1, last_line_end, *end);
}

std::optional<KeySpan> key_span(std::string_view text, const std::vector<std::string>& path) {
  if (path.empty()) return {};
  try {
    return KeyFinder(text, path).find();
  } catch (const ParseError&) {
    return {};
  }
}

}  // namespace tarnvel
