/*
 * Decides whether a release may be installed, by a signature over its name and digest.
 * `verify_release` decodes the signature, picks a key from the ring and checks the message that
 * `release_message` builds, so a signer must produce the same bytes. A refusal comes back as a
 * `Verdict` with a text for the user.
 */
#include <algorithm>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"
#include "tarnvel/release_verify.h"

namespace tarnvel::release_verify {

// The build gives the key.
const KeyRing RELEASE_PUBKEYS = {{std::string(KEY_ID), TARNVEL_RELEASE_KEY}};

namespace {

constexpr std::string_view UNSIGNED =
    "{name} is offered without a release signature — refused (a runner installs only signed releases; this "
    "cloud needs the release that signs its artifacts)";
constexpr std::string_view UNKNOWN_KEY =
    "{name} is signed with a key this runner does not know ({key}) — refused; update the runner from its "
    "installer or wait for the cloud to serve the older key";
constexpr std::string_view FORGED =
    "the signature on {name} does not verify against Dovrask's release key {key} — nothing installed";

bool is_digest(std::string_view text) {
  return text.size() == 64 && std::ranges::all_of(text, [](char c) { return hex_value(c) >= 0; });
}

}  // namespace

std::string release_message(std::string_view name, std::string_view sha256_hex) {
  // Folding makes "AB" and "ab" the same message, while the name goes in unchanged.
  const std::string digest = folded(sha256_hex);
  if (std::ranges::any_of(digest, [](char c) { return (c & 0x80) != 0; })) {
    throw ValueError("a digest holds ASCII characters only");
  }
  return std::string(DOMAIN_TAG).append(name) + "\n" + digest + "\n";
}

std::optional<std::string> sig_bytes(std::string_view sig_b64) {
  const std::optional<std::string> bytes = base64_strict(trim(sig_b64));
  // An Ed25519 signature has 64 bytes. Bad base64 and a wrong length give the same empty result.
  return bytes && bytes->size() == 64 ? bytes : std::nullopt;
}

Verdict verify_release(std::string_view name, std::string_view sha256_hex, std::string_view sig_b64,
                       std::string_view key_id, const KeyRing& ring) {
  key_id = trim(key_id).empty() ? KEY_ID : trim(key_id);
  const auto refused = [&](std::string_view text) {
    return Verdict{false, fill(text, {{"name", std::string(name)}, {"key", std::string(key_id)}})};
  };
  const std::optional<std::string> signature = sig_bytes(sig_b64);
  if (!signature) return refused(UNSIGNED);
  const auto key = ring.find(key_id);
  // An id whose key is empty counts as unknown.
  if (key == ring.end() || key->second.empty()) return refused(UNKNOWN_KEY);
  // `is_digest` must come first, as `release_message` throws on a digest that is not ASCII. A ring
  // entry that is not base64 becomes an empty key, which `verify` refuses.
  const bool holds = is_digest(folded(sha256_hex)) && verify(release_message(name, sha256_hex), *signature,
                                                             base64_strict(key->second).value_or(""));
  return holds ? Verdict{true} : refused(FORGED);
}

}  // namespace tarnvel::release_verify
