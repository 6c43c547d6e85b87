/*
 * Reports keys that one YAML mapping holds more than once. A cheap look at the lines first turns
 * away texts that show no sign of such a key; the others are read as a stream of parser events.
 * The search keeps a stack with one level for each open mapping or list, and a mapping's level
 * flips between key and value as its children end. A parse error gives an empty result, even if
 * doubled keys were found before it.
 */
#include "tarnvel/base/yaml_doubles.h"

#include <algorithm>
#include <map>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml/events.h"

namespace tarnvel {
namespace {

/// A mapping or a list that has begun.
struct Level {
  bool is_mapping;
  std::string path;
  bool at_key = true;
  std::string key = {};
  std::map<std::string, std::size_t, std::less<>> lines = {};
};

/// Whether reading the events, which takes far longer, can find anything.
bool is_worth_a_search(std::string_view text) {
  if (text.find('{') != text.npos) return true;
  std::vector<std::pair<std::size_t, std::string_view>> keys;  // with their column
  for (const std::string_view line : lines_lf(text)) {
    // Dashes count as indentation, so "- name: c" and a "  name: d" below it both have their key
    // at column 2.
    const std::size_t start = line.find_first_not_of(" -");
    if (start == line.npos || line[start] == '#') continue;
    // Quoted and explicit keys may equal a plain one that is spelt otherwise, which comparing text
    // would miss.
    if (std::string_view("\"'?").find(line[start]) != std::string_view::npos) return true;
    if (const std::size_t end = line.find(':'); end != line.npos)
      keys.emplace_back(start, trim_right(line.substr(start, end - start)));
  }
  // Equal keys at one column may belong to different mappings; that costs a search but reports
  // nothing.
  std::ranges::sort(keys);
  return std::ranges::adjacent_find(keys) != keys.end();
}

class Search {
 public:
  explicit Search(std::string_view text) : events_(text) {}

  std::vector<DoubledKey> run() {
    while (true) {
      const yaml_event_t& event = events_.next();
      switch (event.type) {
        case YAML_STREAM_END_EVENT:
          return std::move(found_);
        case YAML_MAPPING_START_EVENT:
        case YAML_SEQUENCE_START_EVENT:
          // The path is worked out before the push, while the level around is still on top.
          levels_.push_back({event.type == YAML_MAPPING_START_EVENT, path()});
          break;
        case YAML_MAPPING_END_EVENT:
        case YAML_SEQUENCE_END_EVENT:
          levels_.pop_back();
          step("");
          break;
        case YAML_SCALAR_EVENT:
          // Must come before step(), which flips at_key.
          if (is_key()) note(yaml::scalar_text(event), event.start_mark.line + 1);
          step(yaml::scalar_text(event));
          break;
        case YAML_ALIAS_EVENT:
          step("");
          break;
        default:
          break;
      }
    }
  }

 private:
  bool is_key() const { return !levels_.empty() && levels_.back().is_mapping && levels_.back().at_key; }

  /// Of what stands at the current place.
  std::string path() const {
    if (levels_.empty()) return "";
    const Level& level = levels_.back();
    return level.path + (level.path.empty() || level.key.empty() ? "" : ".") + level.key;
  }

  void note(std::string_view key, std::size_t line) {
    Level& level = levels_.back();
    const auto [entry, is_new] = level.lines.try_emplace(std::string(key), line);
    // Any number of mappings may be merged into one.
    if (is_new || key == "<<") return;
    const std::string prefix = level.path.empty() ? "" : level.path + ".";
    found_.push_back({prefix + std::string(key), entry->second, line});
    // Moving the line on makes a third key pair with the second, not with the first.
    entry->second = line;
  }

  /// A key or a value is over.
  void step(std::string_view text) {
    if (levels_.empty() || !levels_.back().is_mapping) return;
    Level& level = levels_.back();
    if (level.at_key) level.key = text;
    level.at_key = !level.at_key;
  }

  yaml::Events events_;
  std::vector<Level> levels_;
  std::vector<DoubledKey> found_;
};

}  // namespace

std::vector<DoubledKey> doubled_keys(std::string_view text) {
  if (!is_worth_a_search(text)) return {};
  try {
    return Search(text).run();
  } catch (const ParseError&) {
    return {};
  }
}

}  // namespace tarnvel
