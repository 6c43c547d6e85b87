// Characters: their classes, and UTF-8.

#include <unicode/uchar.h>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/text/scan.h"

namespace tarnvel {

namespace {

constexpr char32_t REPLACEMENT = 0xFFFD;

struct Decoded {
  char32_t c;
  std::size_t size;
  bool valid;
};

/// The character at `pos`, or the maximal part of one when it is broken.
Decoded decode(std::string_view s, std::size_t pos) {
  auto byte = [&](std::size_t i) { return static_cast<unsigned char>(s[i]); };
  unsigned char lead = byte(pos);
  if (lead < 0x80) return {lead, 1, true};
  std::size_t size = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
  if (lead < 0xC2 || lead > 0xF4) return {REPLACEMENT, 1, false};
  // The second byte is what rules out surrogates, overlong forms and what lies above U+10FFFF.
  unsigned char low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  unsigned char high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  char32_t c = lead & (0x7F >> size);
  for (std::size_t i = 1; i < size; ++i) {
    if (pos + i == s.size() || byte(pos + i) < low || byte(pos + i) > high) return {REPLACEMENT, i, false};
    c = (c << 6) | (byte(pos + i) & 0x3F);
    low = 0x80;
    high = 0xBF;
  }
  return {c, size, true};
}

/// The start of the first broken character at or after `pos`; the size when there is none.
std::size_t valid_end(std::string_view s, std::size_t pos = 0) {
  while ((pos = scan::ascii_end(s, pos)) < s.size()) {
    Decoded next = decode(s, pos);
    if (!next.valid) break;
    pos += next.size;
  }
  return pos;
}

std::uint32_t category(char32_t c) { return U_GET_GC_MASK(static_cast<UChar32>(c)); }

}  // namespace

bool is_space(char32_t c) {
  if (c < 0x80) return scan::is_ascii_space(static_cast<unsigned char>(c));
  return c == 0x85 || c == 0xA0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200A) || c == 0x2028 ||
         c == 0x2029 || c == 0x202F || c == 0x205F || c == 0x3000;
}

bool is_printable(char32_t c) {
  if (c < 0x7F) return c >= ' ';
  return !(category(c) & (U_GC_C_MASK | U_GC_Z_MASK));
}

bool is_word(char32_t c) { return c == '_' || (category(c) & (U_GC_L_MASK | U_GC_N_MASK)); }

bool is_digit(char32_t c) { return digit_value(c) >= 0; }

int digit_value(char32_t c) {
  if (c < 0x80) return c >= '0' && c <= '9' ? static_cast<int>(c - '0') : -1;
  return u_charDigitValue(static_cast<UChar32>(c));
}

char32_t next_char(std::string_view s, std::size_t& pos) {
  Decoded next = decode(s, pos);
  pos += next.size;
  return next.c;
}

char32_t previous_char(std::string_view s, std::size_t& pos) {
  std::size_t start = pos - 1;
  while (start > 0 && pos - start < 4 && (s[start] & 0xC0) == 0x80) --start;
  Decoded found = decode(s.substr(0, pos), start);
  if (start + found.size == pos) {
    pos = start;
    return found.c;
  }
  // A stray continuation byte.
  --pos;
  return REPLACEMENT;
}

void append_char(std::string& out, char32_t c) {
  if (c > 0x10FFFF) c = REPLACEMENT;
  if (c < 0x80) {
    out += static_cast<char>(c);
    return;
  }
  auto continuation = [&](int shift) { out += static_cast<char>(0x80 | ((c >> shift) & 0x3F)); };
  if (c < 0x800) {
    out += static_cast<char>(0xC0 | (c >> 6));
  } else if (c < 0x10000) {
    out += static_cast<char>(0xE0 | (c >> 12));
    continuation(6);
  } else {
    out += static_cast<char>(0xF0 | (c >> 18));
    continuation(12);
    continuation(6);
  }
  continuation(0);
}

bool valid_utf8(std::string_view bytes) { return valid_end(bytes) == bytes.size(); }

std::string decode_strict(std::string bytes) {
  std::size_t end = valid_end(bytes);
  if (end != bytes.size()) {
    throw DecodeError("The text is no UTF-8: a wrong byte stands at position " + std::to_string(end) + ".");
  }
  return bytes;
}

std::string decode_lossy(std::string bytes) {
  std::size_t end = valid_end(bytes);
  if (end == bytes.size()) return bytes;
  std::string out;
  out.reserve(bytes.size());
  for (std::size_t pos = 0; pos < bytes.size(); end = valid_end(bytes, pos)) {
    out.append(bytes, pos, end - pos);
    pos = end;
    if (pos < bytes.size()) append_char(out, next_char(bytes, pos));
  }
  return out;
}

std::string well_formed(std::string text) {
  for (std::size_t at = 0; (at = text.find('\xED', at)) != std::string::npos; ++at) {
    const bool surrogate =
        at + 2 < text.size() && (text[at + 1] & 0xE0) == 0xA0 && (text[at + 2] & 0xC0) == 0x80;
    if (surrogate) text.replace(at, 3, "\uFFFD");
  }
  return decode_lossy(std::move(text));
}

}  // namespace tarnvel
