// Upper and lower case.

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>

#include "tarnvel/base/text.h"
#include "tarnvel/base/text/scan.h"

namespace tarnvel {

namespace {

using Mapping = void (*)(icu::StringPiece, icu::ByteSink&, UErrorCode&);

void to_lower(icu::StringPiece s, icu::ByteSink& out, UErrorCode& error) {
  icu::CaseMap::utf8ToLower("", 0, s, out, nullptr, error);
}

void to_upper(icu::StringPiece s, icu::ByteSink& out, UErrorCode& error) {
  icu::CaseMap::utf8ToUpper("", 0, s, out, nullptr, error);
}

void to_folded(icu::StringPiece s, icu::ByteSink& out, UErrorCode& error) {
  icu::CaseMap::utf8Fold(U_FOLD_CASE_DEFAULT, s, out, nullptr, error);
}

/// Maps the text; bytes that are no UTF-8 stay as they are.
std::string mapped(std::string_view s, Mapping mapping) {
  std::string out;
  out.reserve(s.size());
  icu::StringByteSink<std::string> sink(&out);
  auto map_part = [&](std::string_view part) {
    UErrorCode error = U_ZERO_ERROR;
    mapping({part.data(), static_cast<std::int32_t>(part.size())}, sink, error);
  };
  if (valid_utf8(s)) {
    map_part(s);
    return out;
  }
  std::size_t start = 0;
  for (std::size_t pos = 0; pos < s.size();) {
    std::size_t before = pos;
    if (next_char(s, pos) != 0xFFFD) continue;
    map_part(s.substr(start, before - start));
    out.append(s, before, pos - before);
    start = pos;
  }
  map_part(s.substr(start));
  return out;
}

/// Gives the letters from `FIRST` on the other case. Without branches, so that compilers work on many at
/// once.
template <char FIRST>
std::string ascii_mapped(std::string_view s) {
  std::string out(s);
  for (char& c : out) {
    bool letter = static_cast<unsigned char>(c - FIRST) < 26;
    c = static_cast<char>(c ^ (letter ? 0x20 : 0));
  }
  return out;
}

bool is_ascii(std::string_view s) { return scan::ascii_end(s) == s.size(); }

bool is_cased(char32_t c) { return u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_CASED); }

/// A run of cased letters: the first goes up, the others down.
std::string title_word(std::string_view word) {
  std::size_t rest = 0;
  char32_t first = next_char(word, rest);
  std::string out;
  char32_t title = static_cast<char32_t>(u_totitle(static_cast<UChar32>(first)));
  if (title != first) {
    append_char(out, title);
  } else {
    // Letters like ß and ﬁ become several, of which only the first is a capital.
    std::string capitals = upper(word.substr(0, rest));
    std::size_t pos = 0;
    while (pos < capitals.size() && !is_cased(next_char(capitals, pos))) continue;
    out = capitals.substr(0, pos) + lower(std::string_view(capitals).substr(pos));
  }
  // Lowered with the first letter before it, on which the form of a sigma depends.
  return out + lower(word).substr(lower(word.substr(0, rest)).size());
}

}  // namespace

std::string lower(std::string_view s) { return is_ascii(s) ? ascii_mapped<'A'>(s) : mapped(s, to_lower); }

std::string upper(std::string_view s) { return is_ascii(s) ? ascii_mapped<'a'>(s) : mapped(s, to_upper); }

std::string folded(std::string_view s) { return lower(trim(s)); }

std::string casefold(std::string_view s) { return is_ascii(s) ? ascii_mapped<'A'>(s) : mapped(s, to_folded); }

std::string title_case(std::string_view s) {
  std::string out;
  out.reserve(s.size());
  for (std::size_t pos = 0; pos < s.size();) {
    std::size_t start = pos, end = pos;
    while (end < s.size() && is_cased(next_char(s, pos))) end = pos;
    if (end > start) out += title_word(s.substr(start, end - start));
    out.append(s, end, pos - end);
  }
  return out;
}

std::string display_name(std::string_view id) { return title_case(replace_all(id, "-", " ")); }

}  // namespace tarnvel
