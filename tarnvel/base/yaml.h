#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnvel/base/value.h"

/// Reading YAML, quoting, finding lines. YAML is never written back from values: writers change the
/// lines of single keys in the text.
namespace tarnvel {

/// One YAML 1.1 document with the safe types; an empty text is null. The last of doubled keys wins, `<<`
/// merges. `ParseError` `<problem> (line L, column C)`; unknown tags, keys that are no scalars, and
/// documents made to explode are errors too. Plain scalars keep their spelling in `source()`; keys are
/// texts as they are spelled. A date that is no real day stays text.
Value yaml_load(std::string_view text);

/// The parts of a text that starts with front matter: `---`, YAML, `---`.
struct FrontMatter {
  std::string_view yaml;
  std::size_t yaml_start;  // byte offset of `yaml`
  /// The line end before the closing fence, the fence and the blank lines after it.
  std::string_view fence;
  /// Where the body starts.
  std::size_t end;
};
/// Nothing when the text does not start with front matter; CR LF must be folded before.
std::optional<FrontMatter> front_matter(std::string_view text);

/// The text as a double-quoted YAML scalar on one line that every reader takes.
std::string yaml_quote(std::string_view s);

enum class Place { BLOCK, FLOW };
enum class ReadAs {
  SPELLED,  // one plain scalar spelled so
  SAME,     // that also keeps its text: truthy, and printed alike
  TEXT,     // that is a text
};
/// Whether `s` can stand without quotes, as the value of a key or as an item of `[…]`.
bool plain_ok(std::string_view s, Place place, ReadAs as);
/// `s` when `plain_ok`, else `yaml_quote(s)`.
std::string yaml_scalar(std::string_view s, Place place, ReadAs as);

/// Whether `s` can stand without quotes as a key on a line of its own.
bool key_ok(std::string_view s);

/// A title or a name on a front-matter line: bare where YAML reads it as spelled (so `true` and `007`
/// stay bare), else in double quotes; line ends become blanks.
std::string card_scalar(std::string_view s);
/// The same for `tarnvel.yml`, where line ends are kept as `\n`.
std::string config_scalar(std::string_view s);
/// The same, always in quotes.
std::string config_quoted(std::string_view s);

/// Where an item of a list stands in a text: whole lines, from the one with its dash on.
struct ItemSpan {
  std::size_t line, end;  // comments below stay
  std::size_t indent;     // of the dash
};
/// Where a key stands in a text; byte offsets.
struct KeySpan {
  std::size_t line;   // start of the key's line
  std::size_t value;  // start of its value; right behind the colon when the line has none
  std::size_t end;    // behind the last line, line end included, that the value takes; comments below stay
  std::size_t indent;
  std::vector<ItemSpan> items = {};  // of a list whose items can be changed by line
};
/// The last occurrence of the key reached by `path` through block mappings. Nothing when it is missing,
/// stands inside `{…}`, or the text is no YAML mapping. Not misled by nested keys of the same name,
/// comments and texts that look like keys.
std::optional<KeySpan> key_span(std::string_view text, const std::vector<std::string>& path);

}  // namespace tarnvel
