#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

/// Hashes, Base64, random ids.
namespace tarnvel {

/// 64 lower-case hexadecimal digits.
std::string sha256_hex(std::string_view bytes);
/// 64 raw bytes.
std::string sha512(std::string_view bytes);
std::string hex(std::string_view bytes);

/// The name-based UUID (version 5) of `name` in the namespace `ns`, itself a UUID in text form;
/// lower case. `ValueError` when `ns` is none.
std::string uuid5(std::string_view ns, std::string_view name);
/// A random UUID (version 4), lower case.
std::string uuid4();

std::string base64(std::string_view bytes);
/// Alphabet, length and padding must be right, and nothing else may stand in the text.
std::optional<std::string> base64_strict(std::string_view text);

/// `digits` random lower-case hexadecimal digits.
std::string random_hex(std::size_t digits);
/// 24 random bytes, URL-safe Base64 without padding.
std::string random_token();

}  // namespace tarnvel
