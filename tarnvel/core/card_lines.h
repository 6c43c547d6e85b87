#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/paths.h"
#include "tarnvel/base/value.h"

/// Changes single card lines, appends log entries: what all writers of card files share.
///
/// A card's front matter is never written back from values. A writer replaces or adds the lines of single
/// keys; everything else stays as people wrote it. What writes a file holds the card's lock
/// (`locks::lock_card`) from reading to writing.
namespace tarnvel::mutate {

/// How the value of a card key is written: bare, as a number, a date, a list on one line, or in quotes.
enum class Form { PLAIN, NUMERIC, DATE, LIST, QUOTED };
struct Field {
  std::string_view key;
  Form form;
};
/// The card keys that `edit_card` may always set.
inline constexpr auto WRITABLE = std::to_array<Field>({
    {"status", Form::PLAIN},
    {"progress", Form::NUMERIC},
    {"assignee", Form::QUOTED},
    {"estimateHours", Form::NUMERIC},
    {"spentHours", Form::NUMERIC},
    {"task", Form::QUOTED},
    {"summary", Form::QUOTED},
    {"finishedOn", Form::DATE},
    {"labels", Form::LIST},
    {"priority", Form::QUOTED},
    {"issueType", Form::QUOTED},
    {"changeClass", Form::QUOTED},
    {"userFacing", Form::QUOTED},
    {"deadline", Form::DATE},
});
/// The field's row in `WRITABLE`; null for any other key.
const Field* writable_field(std::string_view key);

/// The value of a core card key as YAML text on one line, ready to stand behind `key: `. It reads back as
/// the same text. `ValueError` for a number or a date that is none.
std::string _fmt(std::string_view key, const Value& value);
/// The same by field type: "number", "date", "tags"; every other type is quoted text.
std::string _fmt_typed(std::string_view type, const Value& value);
/// One item of a flow list, in quotes only where it needs them.
std::string _tag_item(std::string_view item);

/// The items of a list, or of a text with commas; trimmed, without empty ones. Numbers keep their spelling:
/// 1.10 is not 1.1 when it names a release.
std::vector<std::string> _as_list(const Value& value);
/// False for null, blank text, [] and {}; 0 and false are values.
bool _has_value(const Value& value);
/// The comment at the end of what follows a key's colon, with the blanks before it; else "".
std::string_view _trailing_comment(std::string_view line_value);

/// The front matter's keys; nothing when it is no YAML, `ValueError` when it is no mapping.
std::optional<Map> load_front_matter(std::string_view fm);
/// The value of a key of the `card` block. In a front matter that is no YAML the key's own line has to do;
/// `ValueError` when that cannot be read either.
Value card_value(std::string_view fm, const std::string& key);

/// Sets keys in a top-level block of the front matter `fm`; `values` holds rendered texts. A key that has a
/// line keeps its place, indentation and comment. A missing one goes to the block's end, or with
/// `prepend_missing` to its start; a missing block is added. `ValueError` when the front matter is written
/// in a way that does not allow it.
std::string _set_mapping_values(std::string_view fm, std::string_view block, const Map& values,
                                bool prepend_missing = false);
/// Removes a key of a top-level block; false, and the text as it was, when the block has no line for it.
std::pair<std::string, bool> _drop_mapping_key(std::string_view fm, std::string_view block,
                                               std::string_view key);

/// A card's whole text with one entry at its end, dated `today` (nothing: the local date); the text as it
/// was for an empty `log`.
std::string _with_log(std::string text, std::string_view log, std::optional<Date> today = {});
/// The same in the card's file.
void append_log(const fs::path& card, std::string_view log, std::optional<Date> today = {});

/// Gives `change` the YAML of the card's front matter and writes the file with what it returns and one log
/// entry; when it returns nothing the file is left alone. True when it wrote. Without front matter:
/// `ValueError`, the file's name followed by `complaint`. A `ValueError` of `change` gets the name too.
bool edit_front_matter(const fs::path& card, std::string_view complaint,
                       const std::function<std::optional<std::string>(std::string_view fm)>& change,
                       std::string_view log, std::optional<Date> today);

struct CoreFieldsResult {
  Map applied;  // key → the YAML text written for it
};
/// Sets keys of the `card` block without any check of the values; an empty `log` makes no entry.
CoreFieldsResult set_core_fields(const fs::path& card, const Map& values, std::string_view log = {},
                                 std::optional<Date> today = {});
/// Removes a key of the `card` block. False, and nothing is written, when it has no line there.
bool remove_core_field(const fs::path& card, std::string_view key, std::string_view log = {},
                       std::optional<Date> today = {});

}  // namespace tarnvel::mutate
