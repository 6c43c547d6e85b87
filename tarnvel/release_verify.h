#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// Ed25519 (RFC 8032), and the check that a release of the engine is signed. Keys, signatures and messages
/// are raw bytes. Any thread.
namespace tarnvel::release_verify {

/// 32 bytes, for a private key of any length.
std::string public_key(std::string_view private_key);
/// 64 bytes. Its time depends on the key: not for where strangers can measure it.
std::string sign(std::string_view message, std::string_view private_key);
/// False also for wrong lengths and for encodings that are not canonical.
bool verify(std::string_view message, std::string_view signature, std::string_view public_key);

inline constexpr std::string_view DOMAIN_TAG = "dovrask-release/v1\n";
/// The key of a release that names none.
inline constexpr std::string_view KEY_ID = "dovrask-release-2025";

/// Key id → public key in Base64.
using KeyRing = std::map<std::string, std::string, std::less<>>;
/// The keys that this engine trusts.
extern const KeyRing RELEASE_PUBKEYS;

/// What a release's signature covers. `ValueError` for a digest that is not ASCII.
std::string release_message(std::string_view name, std::string_view sha256_hex);
/// The 64 bytes; nothing for any text that is not their Base64, white space around it aside.
std::optional<std::string> sig_bytes(std::string_view sig_b64);

struct Verdict {
  bool ok = false;
  std::string why = {};  // of a refusal, for people
};
/// Whether the artifact with this name and digest may be installed.
Verdict verify_release(std::string_view name, std::string_view sha256_hex, std::string_view sig_b64,
                       std::string_view key_id = "", const KeyRing& ring = RELEASE_PUBKEYS);

}  // namespace tarnvel::release_verify
