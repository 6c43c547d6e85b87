/*
 * Converts between UTF-8 and UTF-16 one character at a time, with the byte versions built on top
 * of the unit versions. A character from U+10000 on takes two units, a high one and then a low
 * one. A half without its partner is replaced, so the output never holds one.
 */
#include "tarnvel/base/utf16.h"

#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

constexpr char32_t REPLACEMENT = 0xFFFD;
constexpr char32_t HIGH = 0xD800, LOW = 0xDC00, FIRST_PAIR = 0x10000;

bool is_high(char32_t unit) { return unit >= HIGH && unit < LOW; }
bool is_low(char32_t unit) { return unit >= LOW && unit <= 0xDFFF; }

}  // namespace

std::u16string to_utf16(std::string_view utf8) {
  std::u16string units;
  for (std::size_t pos = 0; pos < utf8.size();) {
    const char32_t c = next_char(utf8, pos);
    if (c < FIRST_PAIR) {
      units += static_cast<char16_t>(is_high(c) || is_low(c) ? REPLACEMENT : c);
    } else {
      // The 20 bits left after the subtraction are split in halves. U+1FAA3 leaves 0xFAA3, whose
      // upper part 0x3E gives 0xD83E and whose lower part 0x2A3 gives 0xDEA3.
      units += static_cast<char16_t>(HIGH + ((c - FIRST_PAIR) >> 10));
      units += static_cast<char16_t>(LOW + ((c - FIRST_PAIR) & 0x3FF));
    }
  }
  return units;
}

std::string from_utf16(std::u16string_view units) {
  std::string text;
  for (std::size_t i = 0; i < units.size(); ++i) {
    const char32_t unit = units[i];
    if (is_high(unit) && i + 1 < units.size() && is_low(units[i + 1])) {
      append_char(text, FIRST_PAIR + ((unit - HIGH) << 10) + (units[++i] - LOW));
    } else {
      // Only the lone half is used up here; the unit after it is read on its own.
      append_char(text, is_high(unit) || is_low(unit) ? REPLACEMENT : unit);
    }
  }
  return text;
}

std::string to_utf16_bytes(std::string_view utf8) {
  std::string bytes;
  for (const char16_t unit : to_utf16(utf8)) {
    bytes += static_cast<char>(unit & 0xFF);
    bytes += static_cast<char>(unit >> 8);
  }
  return bytes;
}

std::string from_utf16_bytes(std::string_view bytes) {
  const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(bytes[i]); };
  std::u16string units;
  for (std::size_t i = 0; i + 1 < bytes.size(); i += 2)
    units += static_cast<char16_t>(byte(i) | byte(i + 1) << 8);
  if (bytes.size() % 2 != 0) units += static_cast<char16_t>(REPLACEMENT);
  return from_utf16(units);
}

}  // namespace tarnvel
