/*
 * Checks the Ed25519 functions and the release check that is built on them. The first three tests
 * go from known vectors through damaged input to odd keys and signatures, with `bytes` turning hex
 * digits into raw bytes. The last one signs a release message itself and hands `verify_release`
 * its own ring, so it pins the texts of refusal as well as the outcome. No test leaves state for
 * another.
 */
#include "tarnvel/release_verify.h"

#include <gtest/gtest.h>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/errors.h"
#include "tarnvel/base/text.h"

namespace tarnvel::release_verify {
namespace {

// Takes two digits at a time: "72" gives 7 * 16 + 2 = 114. The number of digits must be even, as
// the second read of a pair has no check of its own. Empty text gives empty bytes, which the first
// vector needs as its message.
std::string bytes(std::string_view digits) {
  std::string out;
  for (std::size_t i = 0; i < digits.size(); i += 2) {
    out += static_cast<char>(hex_value(digits[i]) * 16 + hex_value(digits[i + 1]));
  }
  return out;
}

// Ed25519 signatures are deterministic, so the whole signature can be compared. The last message
// is the digest of "abc" written as hex, because the loop decodes each message from hex.
TEST(Ed25519, passes_the_vectors_of_rfc_8032) {
  const struct {
    std::string secret, key, message, signature;
  } vectors[] = {
      {"9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60",
       "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "",
       "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e06522490155"
       "5fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b"},
      {"4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb",
       "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c", "72",
       "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da"
       "085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00"},
      {"c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7",
       "fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025", "af82",
       "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac"
       "18ff9b538d16f290ae67f760984dc6594a7c15e9716ed28dc027beceea1ec40a"},
      {"833fe62409237b9d62ec77587520911e9a759cec1d19755b7da901b96dca3d42",
       "ec172b93ad5e563bf4932c70e1245034c35467ef2efd4d64ebf819683467e2bf", hex(sha512("abc")),
       "dc2a4459e7369633a52b1bf277839a00201009a3efbf3ecb69bea2186c26b589"
       "09351fc9ac90b3ecfdfbc7c66431e0303dca179c138ac17ad9bef1177331a704"},
  };
  for (const auto& [secret, key, message, signature] : vectors) {
    // Checked before the signature: the public key goes into the signature's hash, so a wrong key
    // would spoil the next line too.
    EXPECT_EQ(hex(public_key(bytes(secret))), key);
    EXPECT_EQ(hex(sign(bytes(message), bytes(secret))), signature);
    EXPECT_TRUE(verify(bytes(message), bytes(signature), bytes(key)));
  }
}

TEST(Ed25519, no_changed_byte_and_no_other_length_verifies) {
  // A secret need not have 32 bytes here. Five characters give a key as well, and the next line
  // pins which one.
  const std::string key = public_key("short");
  EXPECT_EQ(hex(key), "bc0cc0a030b97c71a74383d594ce12f96424c531d189274975299171bd0ad2d1");
  // 32 bytes of key, 64 of signature and 4 of text make 100, so one loop reaches each byte of all
  // three.
  const std::string all = key + sign("text", "short") + "text";
  const auto holds = [](std::string_view s) {
    return verify(s.substr(96), s.substr(32, 64), s.substr(0, 32));
  };
  EXPECT_TRUE(holds(all));
  for (std::size_t i = 0; i < all.size(); ++i) {
    std::string changed = all;
    // `%` binds before `<<`, so byte 10 has bit 2 flipped: 1 << 2 = 4. One bit changes in each
    // round, in a fresh copy.
    changed[i] ^= static_cast<char>(1 << i % 8);
    EXPECT_FALSE(holds(changed)) << i;
  }
  // The cut of 65 bytes takes the first letter of the text along, and the cut of 33 below takes
  // the first byte of the signature.
  for (const std::size_t size : {63, 65}) EXPECT_FALSE(verify("text", all.substr(32, size), key));
  for (const std::size_t size : {0, 31, 33})
    EXPECT_FALSE(verify("text", all.substr(32, 64), all.substr(0, size)));
}

// Verifiers differ here; no other version of OpenSSL may change our answers unseen.
TEST(Ed25519, decides_the_edges) {
  // Two of these hold: the neutral element and the key of mixed order. Any multiple of the neutral
  // element is itself, so the message has no say there. Adding L to S leads to the same point, as
  // the base point has order L, so the range of S must decide. The last case fails because the
  // equation is checked without the cofactor 8.
  const struct {
    const char *what, *message;
    bool holds;
    const char *key, *signature;
  } cases[] = {
      {"the neutral element as key", "m", true,
       "0100000000000000000000000000000000000000000000000000000000000000",
       "5866666666666666666666666666666666666666666666666666666666666666"
       "0100000000000000000000000000000000000000000000000000000000000000"},
      {"that with a sign", "m", false, "0100000000000000000000000000000000000000000000000000000000000080",
       "5866666666666666666666666666666666666666666666666666666666666666"
       "0100000000000000000000000000000000000000000000000000000000000000"},
      {"that with p added to y", "m", false,
       "eeffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f",
       "5866666666666666666666666666666666666666666666666666666666666666"
       "0100000000000000000000000000000000000000000000000000000000000000"},
      {"the key of order 2 with a sign", "m5", false,
       "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff",
       "5866666666666666666666666666666666666666666666666666666666666666"
       "0100000000000000000000000000000000000000000000000000000000000000"},
      {"L added to S", "m", false, "0100000000000000000000000000000000000000000000000000000000000000",
       "5866666666666666666666666666666666666666666666666666666666666666"
       "eed3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010"},
      {"R with p added to y", "m", false, "0100000000000000000000000000000000000000000000000000000000000000",
       "eeffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"
       "0000000000000000000000000000000000000000000000000000000000000000"},
      {"a key that is no point", "m", false,
       "0200000000000000000000000000000000000000000000000000000000000000",
       "5866666666666666666666666666666666666666666666666666666666666666"
       "0100000000000000000000000000000000000000000000000000000000000000"},
      {"a key of mixed order", "m8", true, "d0424b701d60255de5df705071059ccd22b8349bb4138202ebbd65e9e0ad211b",
       "5866666666666666666666666666666666666666666666666666666666666666"
       "d9a384c025b22f389a010609c1f671d2eee9394a5fbe752db5b65a248a30f60c"},
      {"that, holding only with the cofactor", "m0", false,
       "d0424b701d60255de5df705071059ccd22b8349bb4138202ebbd65e9e0ad211b",
       "5866666666666666666666666666666666666666666666666666666666666666"
       "7fb327b50989eb77e1fdcd1c16e9ba15a75ae432ef3dd8da819e11464e5d9504"},
  };
  // Bound by position, so the names must follow the order of the struct. The message is plain text
  // here, not hex.
  for (const auto& [what, message, holds, key, signature] : cases) {
    EXPECT_EQ(verify(message, bytes(signature), bytes(key)), holds) << what;
  }
}

TEST(Release, is_refused_unless_a_key_of_the_ring_signed_its_name_and_digest) {
  // The second entry has an id but no key, and is to be refused like an id that the ring lacks.
  const KeyRing ring = {{std::string(KEY_ID), base64(public_key("ours"))}, {"empty", ""}};
  // The message is spelled out instead of built by `release_message`, so a change of the signed
  // format fails here.
  const std::string digest = sha256_hex("archive"), message = "dovrask-release/v1\né.tgz\n" + digest + "\n";
  const std::string signature = base64(sign(message, "ours"));
  const std::string bare =
      "é.tgz is offered without a release signature — refused (a runner installs only signed releases; this "
      "cloud needs the release that signs its artifacts)";
  const std::string forged =
      "the signature on é.tgz does not verify against Dovrask's release key dovrask-release-2025 — nothing "
      "installed";
  // An empty `why` marks a release that is accepted. The third row lacks a signature and names an
  // unknown key; it gets `bare`, so the signature is looked at first. 64 bytes make 88 characters
  // of base64, and the cut at 86 loses the padding. The last digest is refused although its
  // signature fits, as it is not 64 hex digits.
  const struct {
    std::string digest, signature, key_id, why;
  } cases[] = {
      {digest, signature, "", ""},
      {" " + upper(digest), signature + "\n", " dovrask-release-2025 ", ""},
      {digest, "", "unknown", bare},
      {digest, signature.substr(0, 86), "", bare},
      {digest, base64(std::string(48, 'x')), "", bare},
      {digest, signature, "empty",
       "é.tgz is signed with a key this runner does not know (empty) — refused; update the runner from its "
       "installer or wait for the cloud to serve the older key"},
      {sha256_hex("archivE"), signature, " ", forged},
      {digest, base64(sign(message, "theirs")), "", forged},
      {"é", signature, "", forged},
      {"abc", base64(sign(release_message("é.tgz", "abc"), "ours")), "", forged},
  };
  for (const auto& row : cases) {
    const Verdict verdict = verify_release("é.tgz", row.digest, row.signature, row.key_id, ring);
    EXPECT_EQ(verdict.why, row.why);
    EXPECT_EQ(verdict.ok, row.why.empty());
  }
  // Outer space is dropped from the digest, the signature and the key id, but the name counts byte
  // for byte.
  EXPECT_FALSE(verify_release("é.tgz ", digest, signature, "", ring).ok);
  // Without id and ring the defaults apply. An empty key there would give the text for an unknown
  // key, so this also needs a build with a key.
  EXPECT_EQ(verify_release("é.tgz", digest, signature).why, forged);
  // Called directly, since `verify_release` turns such a digest away before it builds the message.
  EXPECT_THROW(release_message("a", "é"), ValueError);
}

}  // namespace
}  // namespace tarnvel::release_verify
