/*
 * Turns JSON bytes into `Value` trees and back, and edits JSON files in place. Bytes are checked
 * or converted to UTF-8, then `parse_bytes` rewrites lone surrogate escapes and lets RapidJSON's
 * reader drive `Builder`, which folds finished values on a stack into their container. For output
 * a `Style` sets separators, order and escapes, and `Writer` walks the tree recursively, appending
 * to one string. `PeopleJson` joins both halves: it skips the UTF-8 check, writes with `as_read`,
 * and detects changes by comparing written texts.
 */
#include "tarnvel/base/json.h"

#include <fmt/format.h>
#include <rapidjson/error/en.h>
#include <rapidjson/reader.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <functional>
#include <vector>

#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

// Bounds how deep the reader can recurse. The refusal in `Builder::open` spells the number out, so
// the two change together.
constexpr std::size_t MAX_DEPTH = 512;

// Reading

/// The unit of a `\uxxxx` at `pos`; 0 when there is none.
char32_t escaped_unit(std::string_view s, std::size_t pos) {
  // The length comes first: callers pass a `pos` that may lie behind the end, where `substr` would
  // throw.
  if (s.size() < pos + 6 || s.substr(pos, 2) != "\\u") return 0;
  std::uint32_t unit = 0;
  const char* end = s.data() + pos + 6;
  return std::from_chars(end - 4, end, unit, 16).ptr == end ? unit : 0;
}

/// JSON may hold one half of an escaped pair alone, which the reader refuses. Texts keep such a half as the
/// three bytes that UTF-8 would have for it.
std::string with_lone_halves_resolved(std::string_view json) {
  std::string out;
  std::size_t done = 0;
  for (std::size_t pos = json.find('\\'); pos < json.size(); pos = json.find('\\', pos)) {
    const char32_t unit = escaped_unit(json, pos);
    const char32_t next = escaped_unit(json, pos + 6);
    if (unit < 0xD800 || unit > 0xDBFF) {
      pos += 2;
    } else if (next >= 0xDC00 && next <= 0xDFFF) {
      pos += 12;
    } else {
      out += json.substr(done, pos - done);
      append_char(out, unit);
      done = pos += 6;
    }
  }
  return out.append(json.substr(done));
}

/// Makes a `Value` of the events of RapidJSON's reader.
class Builder : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, Builder> {
 public:
  // Valid only after a reading without error, when the root is the one value left on the stack.
  Value take() { return std::move(values_.back()); }
  /// Why it ended the reading; empty when it did not.
  std::string_view refusal() const { return refusal_; }

  bool Null() { return add({}); }
  bool Bool(bool b) { return add(b); }
  bool RawNumber(const char* s, unsigned size, bool) {
    const std::string_view spelling(s, size);
    const bool whole = spelling.find_first_of(".eE") == spelling.npos;
    // Without a point or exponent a number stays whole; `1e2` becomes the real 100.0. Null stands
    // for a number that does not fit, as for `1e400`, where `parse_finite` gives nothing.
    Value v = whole ? whole_number(spelling) : or_null(parse_finite(spelling));
    if (v.is_null()) return refuse("Number too big to be stored in double");
    // Copied, as `spelling` points into the buffer, which ends with `parse_bytes`.
    v.set_source(std::string(spelling));
    return add(std::move(v));
  }
  bool String(const char* s, unsigned size, bool) { return add(std::string_view(s, size)); }
  bool Key(const char* s, unsigned size, bool) {
    keys_.emplace_back(s, size);
    return true;
  }
  bool StartObject() { return open(); }
  bool StartArray() { return open(); }
  bool EndObject(unsigned size) {
    Map map;
    map.reserve(size);
    // Inner containers are already folded into one value each, so the topmost `size` keys and
    // values are this object's own. They are set in reading order: `{"a": 1, "b": 2, "a": 3}` sets
    // a, b, then a again, which gives a = 3 before b = 2.
    for (unsigned i = size; i > 0; --i)
      map.set(keys_[keys_.size() - i], std::move(values_[values_.size() - i]));
    keys_.resize(keys_.size() - size);
    return close(size, std::move(map));
  }
  bool EndArray(unsigned size) {
    // The list takes its items by moving before `close` drops their emptied places.
    const auto first = values_.end() - size;
    return close(size, List(std::move_iterator(first), std::move_iterator(values_.end())));
  }

 private:
  // False makes the reader stop with a general termination error, so the reason is kept here. Only
  // the view is stored: `why` has to be a literal or outlive the builder.
  bool refuse(std::string_view why) {
    refusal_ = why;
    return false;
  }
  // Counts the level before its content is read: the 512th still opens, the 513th ends the
  // reading.
  bool open() { return ++depth_ <= MAX_DEPTH || refuse("More than 512 levels"); }
  bool add(Value v) {
    values_.push_back(std::move(v));
    return true;
  }
  // Replaces the `size` children on the stack by their container, which thereby becomes a single
  // item of its own parent.
  bool close(unsigned size, Value container) {
    --depth_;
    values_.resize(values_.size() - size);
    return add(std::move(container));
  }

  /// What the lists and objects that are still open hold so far, the outermost first. The keys lie in the
  /// buffer that is read.
  std::vector<Value> values_;
  std::vector<std::string_view> keys_;
  std::size_t depth_ = 0;
  std::string_view refusal_;
};

[[noreturn]] void fail(std::string_view problem, std::string_view json, std::size_t offset) {
  throw ParseError(fmt::format("{} ({})", problem, place_text(json, offset)));
}

/// `json_parse`, but bytes that are no UTF-8 are taken as they are.
Value parse_bytes(std::string_view bytes) {
  // The reader would take a NUL for the end.
  if (const std::size_t nul = bytes.find('\0'); nul != bytes.npos) fail("NUL character", bytes, nul);
  // The reader decodes in place, so it needs a writable copy with a NUL at the end. The copy is
  // declared before the builder, whose keys point into it.
  std::string buffer =
      bytes.find("\\u") == bytes.npos ? std::string(bytes) : with_lone_halves_resolved(bytes);

  Builder builder;
  rapidjson::Reader reader;
  rapidjson::InsituStringStream stream(buffer.data());
  constexpr unsigned FLAGS = rapidjson::kParseInsituFlag | rapidjson::kParseNumbersAsStringsFlag;
  if (const rapidjson::ParseResult result = reader.Parse<FLAGS>(stream, builder); result.IsError()) {
    // The builder's own reason goes first; for a stop by the handler the reader's code tells only
    // that it was stopped.
    std::string_view problem = builder.refusal();
    if (problem.empty()) problem = rapidjson::GetParseError_En(result.Code());
    if (problem.ends_with('.')) problem.remove_suffix(1);
    fail(problem, bytes, result.Offset());
  }
  return builder.take();
}

/// How a text of another encoding than UTF-8 is cut into units.
struct Encoding {
  // Bytes a unit; 1 stands for UTF-8, which needs no conversion.
  std::size_t width = 1;
  bool big_endian = false;
  std::size_t mark = 0;  // bytes of the byte-order mark
};

Encoding encoding_of(std::string_view s) {
  using namespace std::string_view_literals;
  if (s.starts_with("\xEF\xBB\xBF")) return {1, false, 3};
  // Has to come before the UTF-16 mark FF FE, with which this one begins.
  if (s.starts_with("\xFF\xFE\0\0"sv)) return {4, false, 4};
  if (s.starts_with("\0\0\xFE\xFF"sv)) return {4, true, 4};
  if (s.starts_with("\xFF\xFE")) return {2, false, 2};
  if (s.starts_with("\xFE\xFF")) return {2, true, 2};
  // Without a mark the zero bytes tell, as the first character is ASCII.
  if (s.starts_with("\0\0"sv)) return {4, true, 0};
  // `{` is 00 7B in big-endian UTF-16 but 00 00 00 7B in UTF-32, hence two zeros are looked for
  // before one.
  if (s.starts_with('\0')) return {2, true, 0};
  // Little-endian `{"` is 7B 00 22 00 in UTF-16; 7B 00 00 00 means UTF-32. The size test also
  // keeps `substr(2, 2)` within its bounds.
  if (s.size() > 1 && s[1] == '\0')
    return {s.substr(2, 2) == "\0\0"sv ? std::size_t{4} : std::size_t{2}, false, 0};
  return {};
}

std::string utf8_from(std::string_view s, const Encoding& encoding) {
  // With whole units only, `unit` below cannot read behind the end.
  if (s.size() % encoding.width != 0) throw ParseError("The text ends within a character");
  const auto unit = [&](std::size_t pos) {
    char32_t c = 0;
    for (std::size_t i = 0; i < encoding.width; ++i) {
      // Visits the most significant byte first in either order: for 3D D8 in little-endian, index
      // 1 and then 0 give 0xD83D.
      const std::size_t byte = encoding.big_endian ? i : encoding.width - 1 - i;
      c = c << 8 | static_cast<unsigned char>(s[pos + byte]);
    }
    return c;
  };
  std::string out;
  for (std::size_t pos = 0; pos < s.size(); pos += encoding.width) {
    char32_t c = unit(pos);
    const std::size_t next = pos + encoding.width;
    if (encoding.width == 2 && c >= 0xD800 && c <= 0xDBFF && next < s.size()) {
      const char32_t second = unit(next);
      if (second >= 0xDC00 && second <= 0xDFFF) {
        // 0xD83D and 0xDE00 give 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
        c = 0x10000 + ((c - 0xD800) << 10) + (second - 0xDC00);
        pos = next;
      }
    }
    // A half without its partner is replaced, unlike an escaped one, because `json_parse` checks
    // the result for valid UTF-8.
    append_char(out, c >= 0xD800 && c <= 0xDFFF ? U'\uFFFD' : c);
  }
  return out;
}

// Writing

struct Style {
  // The defaults are the style of `json_line`; the other writers name only what differs.
  std::string_view item_separator = ", ";
  std::string_view key_separator = ": ";
  /// Blanks a level, with every item on a line of its own; none: all on one line.
  int indent = 0;
  bool sorted = false;
  bool ascii = false;
  bool escape_less = false;
  bool name_infinities = false;
  /// Numbers as they were spelled, bytes that are no UTF-8 as they are.
  bool as_read = false;
};

/// Whether `s` is spelled as JSON wants its numbers.
bool is_json_number(std::string_view s) {
  // These helpers eat `s` from the front, so the text is a number when the grammar is satisfied
  // and nothing is left.
  const auto take_digits = [&] {
    const std::size_t digits = std::min(s.find_first_not_of("0123456789"), s.size());
    s.remove_prefix(digits);
    return digits > 0;
  };
  const auto take = [&](std::string_view any) {
    const bool found = !s.empty() && any.find(s.front()) != any.npos;
    if (found) s.remove_prefix(1);
    return found;
  };
  take("-");
  // After a leading 0 no more digits are taken: `01` leaves `1` and fails at the end. An empty
  // text fails here.
  if (!take("0") && !take_digits()) return false;
  if (take(".") && !take_digits()) return false;
  if (take("eE")) {
    take("+-");
    if (!take_digits()) return false;
  }
  return s.empty();
}

// Good for one text: `take` moves the result out.
class Writer {
 public:
  explicit Writer(const Style& style) : style_(style) {}

  std::string take() { return std::move(out_); }

  void write(const Value& v) {
    switch (v.kind()) {
      case Value::Kind::NUL:
        out_ += "null";
        break;
      case Value::Kind::BOOL:
        out_ += v.boolean() ? "true" : "false";
        break;
      case Value::Kind::INT:
      case Value::Kind::BIG_INT:
      case Value::Kind::REAL:
        write_number(v);
        break;
      case Value::Kind::LIST:
        write_items('[', ']', v.list(), [this](const Value& item) { write(item); });
        break;
      case Value::Kind::MAP:
        write_map(v.map());
        break;
      case Value::Kind::TEXT:
        write_text(v.text());
        break;
      default:
        write_text(text_form(v));
    }
  }

  void write_map(const Map& map) {
    const auto write_entry = [this](const Map::Entry& entry) {
      write_text(entry.first);
      out_ += style_.key_separator;
      write(entry.second);
    };
    if (!style_.sorted) return write_items('{', '}', map, write_entry);
    // References are sorted, so no entry is copied and the map keeps its order.
    std::vector<std::reference_wrapper<const Map::Entry>> entries(map.begin(), map.end());
    std::sort(entries.begin(), entries.end(),
              [](const Map::Entry& a, const Map::Entry& b) { return a.first < b.first; });
    write_items('{', '}', entries, write_entry);
  }

 private:
  template <typename Items, typename Write>
  void write_items(char open, char close, const Items& items, Write write_item) {
    out_ += open;
    // An empty container stays `[]` or `{}` on one line, even with indentation.
    if (!items.empty()) {
      ++level_;
      bool first = true;
      for (const auto& item : items) {
        if (!first) out_ += style_.item_separator;
        first = false;
        break_line();
        write_item(item);
      }
      // Lowered before the last break, so that the closing bracket lines up with the line that
      // opened it.
      --level_;
      break_line();
    }
    out_ += close;
  }

  void break_line() {
    if (style_.indent > 0) out_.append(1, '\n').append(static_cast<std::size_t>(level_ * style_.indent), ' ');
  }

  void write_number(const Value& v) {
    // The source is tested because it is copied out unchecked otherwise; `1.50` stays `1.50`
    // instead of 1.5.
    if (style_.as_read && is_json_number(v.source())) {
      out_ += v.source();
    } else if (!v.is_real() || std::isfinite(v.real())) {
      out_ += text_form(v);
    } else if (style_.name_infinities) {
      // NaN is asked for first, as every comparison with it is false and it would come out as
      // -Infinity.
      out_ += std::isnan(v.real()) ? "NaN" : v.real() > 0 ? "Infinity" : "-Infinity";
    } else {
      out_ += "null";
    }
  }

  void write_text(std::string_view s) {
    out_ += '"';
    std::size_t done = 0;
    for (std::size_t pos = 0; pos < s.size();) {
      const auto byte = static_cast<unsigned char>(s[pos]);
      // Runs of plain ASCII are copied in one piece; whatever may need an escape goes to
      // `write_char`, which also decides on `<` and 0x7F.
      if (byte >= 0x20 && byte < 0x7F && byte != '"' && byte != '\\' && byte != '<') {
        ++pos;
        continue;
      }
      out_ += s.substr(done, pos - done);
      write_char(s, pos);
      done = pos;
    }
    out_ += s.substr(done);
    out_ += '"';
  }

  /// The character at `pos`, which moves behind it.
  void write_char(std::string_view s, std::size_t& pos) {
    const std::size_t start = pos;
    char32_t c = next_char(s, pos);
    // U+FFFD may be the mark of bad bytes or really stand in the text; only its own three bytes
    // tell the second case.
    const bool valid = c != 0xFFFD || s.substr(start, 3) == "\uFFFD";
    if (!valid) {
      if (const char32_t half = surrogate_at(s, start)) {
        pos = start + 3;
        write_escape(half);
        return;
      }
    }
    switch (c) {
      case '"':
        out_ += "\\\"";
        break;
      case '\\':
        out_ += "\\\\";
        break;
      case '\n':
        out_ += "\\n";
        break;
      case '\r':
        out_ += "\\r";
        break;
      case '\t':
        out_ += "\\t";
        break;
      case '\b':
        out_ += "\\b";
        break;
      case '\f':
        out_ += "\\f";
        break;
      default:
        if (c < 0x20 || (style_.ascii && c > 0x7E) || (style_.escape_less && c == '<')) {
          write_escape(c);
        } else if (valid || style_.as_read) {
          out_ += s.substr(start, pos - start);
        } else {
          append_char(out_, c);
        }
    }
  }

  static char32_t surrogate_at(std::string_view s, std::size_t pos) {
    if (s.size() < pos + 3 || s[pos] != '\xED' || (s[pos + 1] & 0xE0) != 0xA0 || (s[pos + 2] & 0xC0) != 0x80)
      return 0;
    // ED A0 BD: 0xD000 | 0x20 << 6 | 0x3D = 0xD83D.
    return 0xD000 | static_cast<char32_t>(s[pos + 1] & 0x3F) << 6 | static_cast<char32_t>(s[pos + 2] & 0x3F);
  }

  void write_escape(char32_t c) {
    if (c > 0xFFFF) {
      write_escape(0xD800 + ((c - 0x10000) >> 10));
      write_escape(0xDC00 + ((c - 0x10000) & 0x3FF));
    } else {
      fmt::format_to(std::back_inserter(out_), "\\u{:04x}", static_cast<std::uint32_t>(c));
    }
  }

  Style style_;
  std::string out_;
  int level_ = 0;
};

std::string written(const Value& v, const Style& style) {
  Writer writer(style);
  writer.write(v);
  return writer.take();
}

/// How files that belong to people are written.
std::string people_text(const Map& root) {
  Writer writer({.item_separator = ",", .indent = 2, .as_read = true});
  writer.write_map(root);
  return writer.take() + "\n";
}

}  // namespace

Value json_parse(std::string_view bytes) {
  // The reader runs without its own encoding check, so bad bytes are refused here.
  if (!valid_utf8(bytes)) throw ParseError("The text is not valid UTF-8");
  return parse_bytes(bytes);
}

Value json_parse_any(std::string_view bytes) {
  const Encoding encoding = encoding_of(bytes);
  bytes.remove_prefix(encoding.mark);
  return encoding.width == 1 ? json_parse(bytes) : json_parse(utf8_from(bytes, encoding));
}

std::string json_unescape(std::string_view raw) {
  if (raw.find('\\') == raw.npos) return std::string(raw);
  try {
    // Set in quotes, the text goes through the reader as a whole document. An unescaped quote
    // within ends the string early, and what follows makes it an error, so `raw` comes back.
    return parse_bytes(fmt::format("\"{}\"", raw)).text();
  } catch (const ParseError&) {
    return std::string(raw);
  }
}

std::string json_line(const Value& v) { return written(v, {}); }

std::string json_line_ascii(const Value& v) { return written(v, {.ascii = true}); }

std::string json_pretty(const Value& v, int indent) {
  return written(v, {.item_separator = ",", .indent = indent});
}

std::string json_sorted(const Value& v) {
  return written(v, {.item_separator = ",", .indent = 2, .sorted = true, .ascii = true}) + "\n";
}

std::string json_canonical(const Value& v) {
  return written(v, {.item_separator = ",", .key_separator = ":", .sorted = true, .name_infinities = true});
}

std::string json_island(const Value& v) {
  return written(v, {.item_separator = ",", .key_separator = ":", .ascii = true, .escape_less = true});
}

PeopleJson::PeopleJson(fs::path path) : path_(std::move(path)) {
  if (is_file(path_)) {
    try {
      // `parse_bytes` lets bytes that are no UTF-8 pass. An `OsError` is not caught below and
      // leaves the constructor.
      const Value content = parse_bytes(read_bytes(path_));
      state_ = content.is_map() ? State::OK : State::UNREADABLE;
      root_ = content.map();
    } catch (const ParseError&) {
      state_ = State::UNREADABLE;
    }
  } else {
    // Written to, a link to nothing would make a file wherever a stranger's repository wants one.
    state_ = is_link(path_) ? State::UNREADABLE : State::MISSING;
  }
  // Made from the tree and not from the file's bytes, so a file laid out differently does not
  // count as changed.
  original_ = people_text(root_);
}

bool PeopleJson::save() {
  std::string text = people_text(root_);
  if (state_ == State::UNREADABLE || text == original_) return false;
  make_folders(path_.parent_path());
  write_text(path_, text);
  // Set only after the writing: when that throws, the old state and text remain and the next
  // `save` tries again.
  state_ = State::OK;
  original_ = std::move(text);
  return true;
}

}  // namespace tarnvel
