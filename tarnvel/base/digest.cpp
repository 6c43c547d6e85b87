/*
 * Turns bytes into hashes, hexadecimal digits, Base64 and UUIDs, with OpenSSL doing the hashing,
 * the Base64 and the random numbers. Raw bytes come from the hash or the random source, and small
 * encoders turn them into text. Both UUID versions end in the same formatter and differ in where
 * their bytes come from and in the version number. Failures of the hash or the random source are
 * thrown, while bad Base64 gives an empty optional.
 */
#include "tarnvel/base/digest.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>

#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"

namespace tarnvel {

namespace {

constexpr std::string_view HEX_DIGITS = "0123456789abcdef";
/// Bytes that are encoded at once: a multiple of 3, and small enough for OpenSSL's `int`.
constexpr std::size_t BASE64_SLICE = 3 << 20;

std::string digest(const char* algorithm, std::string_view bytes) {
  std::string out(EVP_MAX_MD_SIZE, '\0');
  std::size_t size = 0;
  if (!EVP_Q_digest(nullptr, algorithm, nullptr, bytes.data(), bytes.size(),
                    reinterpret_cast<unsigned char*>(out.data()), &size)) {
    throw RuntimeError(std::string("The cryptographic library offers no ") + algorithm + ".");
  }
  // The buffer has room for the longest hash; the algorithm's own length, such as 32 bytes for
  // SHA256, is known only after the call.
  out.resize(size);
  return out;
}

std::string random_bytes(std::size_t count) {
  std::string out(count, '\0');
  if (RAND_bytes(reinterpret_cast<unsigned char*>(out.data()), static_cast<int>(count)) != 1) {
    throw RuntimeError("The system gives no random numbers.");
  }
  return out;
}

constexpr std::array<std::size_t, 4> UUID_DASHES = {8, 13, 18, 23};

// Reads a UUID's text into its 16 bytes, in either letter case. The groups between dashes have
// even lengths, so a pair of digits that starts inside a group also ends there, and `i + 1` stays
// below 36.
std::string uuid_bytes(std::string_view text) {
  std::string out;
  bool valid = text.size() == 36;
  for (std::size_t i = 0; valid && i < text.size(); ++i) {
    if (contains(UUID_DASHES, i)) {
      valid = text[i] == '-';
      continue;
    }
    int high = hex_value(text[i]), low = hex_value(text[i + 1]);
    valid = high >= 0 && low >= 0;
    out += static_cast<char>(high * 16 + low);
    ++i;
  }
  if (!valid) throw ValueError("not a UUID: " + std::string(text));
  return out;
}

// Keeps the first 16 bytes, which cuts a SHA1 hash of 20, then overwrites the upper half of byte 6
// with the version and the top two bits of byte 8 with binary 10, the variant.
std::string uuid_text(std::string bytes, int version) {
  bytes.resize(16);
  bytes[6] = static_cast<char>((bytes[6] & 0x0f) | (version << 4));
  bytes[8] = static_cast<char>((bytes[8] & 0x3f) | 0x80);
  std::string text = hex(bytes);
  // The places count the dashes already inserted, so they must go in from left to right.
  for (std::size_t place : UUID_DASHES) text.insert(place, 1, '-');
  return text;
}

}  // namespace

std::string sha256_hex(std::string_view bytes) { return hex(digest("SHA256", bytes)); }

std::string sha512(std::string_view bytes) { return digest("SHA512", bytes); }

std::string hex(std::string_view bytes) {
  std::string out;
  out.reserve(bytes.size() * 2);
  // Unsigned, or bytes from 0x80 up could be negative and index outside the digits. 0xBA gives 11
  // and 10, hence "ba".
  for (unsigned char byte : bytes) {
    out += HEX_DIGITS[byte >> 4];
    out += HEX_DIGITS[byte & 15];
  }
  return out;
}

std::string uuid5(std::string_view ns, std::string_view name) {
  return uuid_text(digest("SHA1", uuid_bytes(ns).append(name)), 5);
}

std::string uuid4() { return uuid_text(random_bytes(16), 4); }

std::string base64(std::string_view bytes) {
  std::string out((bytes.size() + 2) / 3 * 4 + 1, '\0');  // OpenSSL ends its text with a NUL
  std::size_t end = 0;
  for (std::size_t i = 0; i < bytes.size(); i += BASE64_SLICE) {
    std::string_view slice = bytes.substr(i, BASE64_SLICE);
    // As a slice is a multiple of 3 bytes, only the last one can end in padding, and the pieces
    // join into one valid text.
    end += static_cast<std::size_t>(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(out.data() + end),
                                                    reinterpret_cast<const unsigned char*>(slice.data()),
                                                    static_cast<int>(slice.size())));
  }
  out.resize(end);
  return out;
}

std::optional<std::string> base64_strict(std::string_view text) {
  if (text.size() % 4 != 0) return {};
  std::size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
  // OpenSSL forgives blanks and line ends around the text; we don't.
  auto in_alphabet = [](char c) { return is_ascii_letter(c) || is_ascii_digit(c) || c == '+' || c == '/'; };
  // A "=" that is not part of the final one or two stays in `letters` and is refused there: "Z==="
  // leaves "Z=".
  std::string_view letters = text.substr(0, text.size() - padding);
  if (!std::all_of(letters.begin(), letters.end(), in_alphabet)) return {};

  std::string out(text.size() / 4 * 3, '\0');
  std::size_t end = 0;
  for (std::size_t i = 0; i < text.size(); i += BASE64_SLICE / 3 * 4) {
    std::string_view slice = text.substr(i, BASE64_SLICE / 3 * 4);
    end += static_cast<std::size_t>(EVP_DecodeBlock(reinterpret_cast<unsigned char*>(out.data() + end),
                                                    reinterpret_cast<const unsigned char*>(slice.data()),
                                                    static_cast<int>(slice.size())));
  }
  // OpenSSL counts three bytes for every four characters, padding included: "Zg==" gives 3, less 2
  // leaves the single byte "f".
  out.resize(end - padding);
  return out;
}

// An odd count takes a byte more and drops a digit: 7 digits come from 4 bytes, cut from 8.
std::string random_hex(std::size_t digits) { return hex(random_bytes((digits + 1) / 2)).substr(0, digits); }

std::string random_token() {
  // 24 is a multiple of 3, so the 32 characters carry no padding that would have to be removed.
  std::string text = base64(random_bytes(24));
  std::replace(text.begin(), text.end(), '+', '-');
  std::replace(text.begin(), text.end(), '/', '_');
  return text;
}

}  // namespace tarnvel
