#pragma once

#include <string>
#include <string_view>

#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// Reading, writing, editing JSON.
namespace tarnvel {

/// The whole text as one JSON value (RFC 8259); `ParseError` otherwise, also for a byte-order mark, bad
/// UTF-8, more than 512 levels and numbers too large for a `double`. Of a doubled key the first place and
/// the last value count. Numbers keep their spelling in `source()`.
Value json_parse(std::string_view bytes);
/// Also takes a byte-order mark, UTF-16 and UTF-32.
Value json_parse_any(std::string_view bytes);
/// Resolves the escapes inside a JSON string; `raw` itself when they are wrong.
std::string json_unescape(std::string_view raw);

// All writers give valid UTF-8. Dates and times become texts, infinite numbers null.

/// One line, ", " and ": ", other letters than ASCII kept.
std::string json_line(const Value& v);
/// The same with everything above U+007E as `\uxxxx`.
std::string json_line_ascii(const Value& v);
/// An item a line, `indent` blanks a level, no last LF.
std::string json_pretty(const Value& v, int indent = 2);
/// Indent 2, keys sorted, ASCII only, with a last LF.
std::string json_sorted(const Value& v);
/// No blanks, keys sorted; infinite numbers as Infinity, -Infinity and NaN.
std::string json_canonical(const Value& v);
/// No blanks, ASCII only, `<` escaped too: safe inside a `<script>` element.
std::string json_island(const Value& v);

/// A JSON file that belongs to people: what is not changed comes back as it was, number spellings and
/// bytes that are no UTF-8 included.
class PeopleJson {
 public:
  enum class State { MISSING, UNREADABLE, OK };

  /// `OsError` for a file that cannot be read.
  explicit PeopleJson(fs::path path);

  /// UNREADABLE: it holds no JSON object or is a link that leads nowhere.
  State state() const { return state_; }
  Map& root() { return root_; }
  const Map& root() const { return root_; }
  /// Writes the object, folders included, when it was changed. Leaves an unreadable file alone. True
  /// when it wrote.
  bool save();

 private:
  fs::path path_;
  State state_ = State::MISSING;
  Map root_;
  std::string original_;  // the text of `root_` as read
};

}  // namespace tarnvel
