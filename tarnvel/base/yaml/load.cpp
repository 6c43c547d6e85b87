/*
 * Builds one Value from the events of a YAML document by recursive descent. A new Loader serves
 * each call; load() strips the stream and document events and hands the root's first event to
 * node(), which passes it to scalar(), collection() or alias(). A handler must take exactly the
 * events of its own node from events_, as its caller reads on from there. Anchored values are kept
 * as copies, and one counter for the whole document limits what anchors and aliases may copy.
 */
#include <fmt/format.h>

#include <map>
#include <string>

#include "tarnvel/base/text.h"
#include "tarnvel/base/yaml.h"
#include "tarnvel/base/yaml/events.h"

namespace tarnvel {

namespace yaml {

namespace {

// Counted in nested collections, scalars aside. The message in collection() spells the number out,
// so the two have to change together.
constexpr int MAX_DEPTH = 1000;
/// What anchors and aliases may copy in one document; a text counts once more for every 100 bytes.
constexpr std::size_t MAX_COPIED = 100'000;

constexpr std::string_view TAG_PREFIX = "tag:yaml.org,2002:";

/// How much copying `v` costs, at most a little above `limit`.
std::size_t weight(const Value& v, std::size_t limit) {
  // A text of 250 bytes costs 1 + 2 = 3, an empty list 1.
  std::size_t sum = 1 + v.text().size() / 100;
  for (const Value& item : v.list()) {
    // Stopping here keeps the count itself cheap on huge values, and keeps `limit - sum` below
    // from wrapping around.
    if (sum > limit) break;
    sum += weight(item, limit - sum);
  }
  for (const auto& [key, item] : v.map()) {
    if (sum > limit) break;
    sum += weight(item, limit - sum) + key.size() / 100;
  }
  return sum;
}

std::string_view name_of(const yaml_char_t* name) {
  return name ? reinterpret_cast<const char*>(name) : std::string_view();
}

/// What follows "!!" in a tag; "" without a tag and for "!", which asks for the plainest type.
std::string_view type_of(const yaml_char_t* tag, const yaml_mark_t& mark) {
  const std::string_view name = name_of(tag);
  if (name.empty() || name == "!") return {};
  if (!name.starts_with(TAG_PREFIX)) fail_at(fmt::format("found the unknown tag {}", name), mark);
  return name.substr(TAG_PREFIX.size());
}

/// Builds the value of one document.
class Loader {
 public:
  explicit Loader(std::string_view text) : events_(text) {}

  Value load() {
    // Skips the start of the stream. The next event either ends the stream, when there is nothing
    // but blanks and comments, or starts the document.
    events_.next();
    if (events_.next().type == YAML_STREAM_END_EVENT) return {};
    Value document = node(events_.next());
    // Skips the end of the document, which node() leaves unread.
    events_.next();
    const yaml_event_t& last = events_.next();
    if (last.type != YAML_STREAM_END_EVENT) fail_at("found a second document", last.start_mark);
    return document;
  }

 private:
  Value node(const yaml_event_t& event) {
    switch (event.type) {
      case YAML_SCALAR_EVENT:
        return anchored(name_of(event.data.scalar.anchor), event.start_mark, scalar(event));
      case YAML_SEQUENCE_START_EVENT:
        return collection(event, event.data.sequence_start.anchor, event.data.sequence_start.tag,
                          {"seq", "omap", "pairs"}, &Loader::sequence);
      case YAML_MAPPING_START_EVENT:
        return collection(event, event.data.mapping_start.anchor, event.data.mapping_start.tag,
                          {"map", "set"}, &Loader::mapping);
      default:
        return alias(event);
    }
  }

  static Value scalar(const yaml_event_t& event) {
    const std::string_view text = scalar_text(event);
    const std::string_view type = type_of(event.data.scalar.tag, event.start_mark);
    if (type == "str" || type == "binary") return text;
    // Quoted scalars are not plain_implicit and so stay texts: "yes" in quotes is no bool.
    if (type.empty()) return event.data.scalar.plain_implicit ? plain_value(text) : Value(text);

    // An explicit tag has even a quoted text read as if it were plain: !!int "0x10" gives 16.
    Value v = plain_value(text);
    if (type == "float" && v.is_int()) v = v.real();
    // Set again because the line above may have put a new value in place.
    v.set_source(std::string(text));
    if ((type == "null" && v.is_null()) || (type == "bool" && v.is_bool()) || (type == "int" && v.is_int()) ||
        (type == "float" && v.is_real()) || (type == "timestamp" && (v.is_date() || v.is_time()))) {
      return v;
    }
    fail_tag(type, event.start_mark);
  }

  [[noreturn]] static void fail_tag(std::string_view type, const yaml_mark_t& mark) {
    fail_at(fmt::format("found a value that does not fit its tag !!{}", type), mark);
  }

  using Content = Value (Loader::*)();

  Value collection(const yaml_event_t& event, const yaml_char_t* anchor_name, const yaml_char_t* tag,
                   std::initializer_list<std::string_view> types, Content content) {
    // Mark and anchor name are copied, and `type` is used up before the content runs, so nothing
    // here looks at `event` once events_ has moved on.
    const yaml_mark_t mark = event.start_mark;
    const std::string_view type = type_of(tag, mark);
    if (!type.empty() && !contains(types, type)) fail_tag(type, mark);
    if (++depth_ > MAX_DEPTH) fail_at("found more than 1000 levels", mark);
    const std::string anchor(name_of(anchor_name));
    // Inside itself it means nothing yet.
    anchors_.erase(anchor);
    Value v = anchored(anchor, mark, (this->*content)());
    --depth_;
    return v;
  }

  Value sequence() {
    List list;
    for (const yaml_event_t* event = &events_.next(); event->type != YAML_SEQUENCE_END_EVENT;
         event = &events_.next()) {
      // node() has read the whole item when it returns, so the next event starts a sibling or ends
      // this list.
      list.push_back(node(*event));
    }
    return list;
  }

  Value mapping() {
    // Kept apart so that the mapping's own keys win over merged ones, wherever the << stands among
    // them.
    Map own, merged;
    for (const yaml_event_t* event = &events_.next(); event->type != YAML_MAPPING_END_EVENT;
         event = &events_.next()) {
      const yaml_mark_t mark = event->start_mark;
      // Only a plain << merges; '<<' in quotes is an ordinary key. This has to be settled before
      // node() reads on.
      const bool merges = event->type == YAML_SCALAR_EVENT && event->data.scalar.plain_implicit &&
                          scalar_text(*event) == "<<";
      const std::string key = key_text(*event);
      Value value = node(events_.next());
      if (merges) {
        merge(merged, value, mark);
      } else {
        // A repeated key takes its last value.
        own.set(key, std::move(value));
      }
    }
    if (merged.empty()) return own;
    // Own keys go in last and replace merged ones of the same name.
    merged.merge(own);
    return merged;
  }

  /// Keys are texts: as they are spelled, not as their type prints.
  std::string key_text(const yaml_event_t& event) {
    const yaml_mark_t mark = event.start_mark;
    const Value key = node(event);
    if (key.is_list() || key.is_map()) fail_at("found a key that is no scalar", mark);
    // The key 007 is read as a number, yet its source keeps it "007".
    return key.is_text() ? key.text() : std::string(key.source());
  }

  /// What stands first in a list to merge wins.
  static void merge(Map& merged, const Value& from, const yaml_mark_t& mark) {
    if (from.is_map()) return merged.merge(from.map());
    if (!from.is_list()) fail_at("found no mapping to merge", mark);
    // Walks backwards because a later merge overwrites: for [{p: 1}, {p: 2, q: 3}] the second goes
    // in first, then p becomes 1 again.
    for (auto item = from.list().rbegin(); item != from.list().rend(); ++item) {
      if (!item->is_map()) fail_at("found no mapping to merge", mark);
      merged.merge(item->map());
    }
  }

  Value anchored(std::string_view name, const yaml_mark_t& mark, Value v) {
    if (!name.empty()) {
      // Storing the value under its name is a copy too, so an anchor costs something even if no
      // alias uses it.
      count_copy(v, mark);
      anchors_.insert_or_assign(std::string(name), v);
    }
    return v;
  }

  Value alias(const yaml_event_t& event) {
    const std::string_view name = name_of(event.data.alias.anchor);
    const auto found = anchors_.find(name);
    if (found == anchors_.end()) {
      fail_at(fmt::format("found the alias {} without an anchor before it", name), event.start_mark);
    }
    count_copy(found->second, event.start_mark);
    return found->second;
  }

  void count_copy(const Value& v, const yaml_mark_t& mark) {
    // copied_ never exceeds MAX_COPIED on entry, since going over it fails below; the difference
    // cannot wrap around.
    copied_ += weight(v, MAX_COPIED - copied_);
    if (copied_ > MAX_COPIED) fail_at("found too many values through aliases", mark);
  }

  Events events_;
  // The latest finished value for each name; std::less<> lets alias() search with a string_view.
  std::map<std::string, Value, std::less<>> anchors_;
  std::size_t copied_ = 0;
  int depth_ = 0;
};

}  // namespace

}  // namespace yaml

Value yaml_load(std::string_view text) { return yaml::Loader(text).load(); }

}  // namespace tarnvel
