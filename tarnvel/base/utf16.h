#pragma once

#include <string>
#include <string_view>

/// UTF-16, as Windows speaks it. Bad parts become U+FFFD in both directions.
namespace tarnvel {

std::u16string to_utf16(std::string_view utf8);
std::string from_utf16(std::u16string_view units);

/// The same as bytes, the low one first, without a byte-order mark. An odd last byte is a bad part.
std::string to_utf16_bytes(std::string_view utf8);
std::string from_utf16_bytes(std::string_view bytes);

}  // namespace tarnvel
