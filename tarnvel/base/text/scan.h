#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

/// Quick roads through ASCII, eight bytes at a time. Only for the sources of `text`.
namespace tarnvel::scan {

inline constexpr std::uint64_t HIGH_BITS = 0x8080808080808080;

inline bool is_ascii_space(unsigned char c) { return (c >= 9 && c <= 13) || (c >= 28 && c <= 32); }

inline std::uint64_t eight_bytes(const char* p) {
  std::uint64_t word;
  std::memcpy(&word, p, sizeof word);
  return word;
}

/// The first byte at or after `pos` that is not ASCII; the size when there is none.
inline std::size_t ascii_end(std::string_view s, std::size_t pos = 0) {
  while (pos + 8 <= s.size() && !(eight_bytes(s.data() + pos) & HIGH_BITS)) pos += 8;
  while (pos < s.size() && static_cast<unsigned char>(s[pos]) < 0x80) ++pos;
  return pos;
}

/// The first byte at or after `pos` that is a control character or not ASCII; the size when there is none.
inline std::size_t plain_end(std::string_view s, std::size_t pos) {
  constexpr std::uint64_t BLANKS = 0x2020202020202020;
  while (pos + 8 <= s.size()) {
    std::uint64_t word = eight_bytes(s.data() + pos);
    // A byte below a blank borrows and so sets a high bit.
    if (((word - BLANKS) | word) & HIGH_BITS) break;
    pos += 8;
  }
  while (pos < s.size() && static_cast<unsigned char>(s[pos] - 0x20) < 0x60) ++pos;
  return pos;
}

}  // namespace tarnvel::scan
