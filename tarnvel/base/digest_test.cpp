/*
 * Compares hashes, name-based UUIDs and Base64 with known values, and random texts by their
 * length, form and difference from one another. Base64 is checked in both directions, with
 * malformed texts that must be refused.
 */
#include "tarnvel/base/digest.h"

#include <gtest/gtest.h>

#include "tarnvel/base/errors.h"

namespace tarnvel {
namespace {

TEST(Digest, hashes) {
  EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(sha256_hex(""), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
  EXPECT_EQ(hex(sha512("abc")).substr(0, 32), "ddaf35a193617abacc417349ae204131");
  EXPECT_EQ(sha512("").size(), 64u);
}

TEST(Digest, uuids) {
  // Upper-case digits in the namespace must be read like lower-case ones.
  const char* dns = "6BA7B810-9dad-11d1-80b4-00c04fd430c8";
  EXPECT_EQ(uuid5(dns, "python.org"), "886313e1-3b8a-5372-9b90-0c9aee199e5d");
  // In turn: empty, one digit short, the right length with a dash out of place, and a last
  // character that is no hexadecimal digit.
  for (const char* bad : {"", "6ba7b810-9dad-11d1-80b4-00c04fd430c", "6ba7b8109dad-11d1-80b4-00c04fd430c8-",
                          "6ba7b810-9dad-11d1-80b4-00c04fd430cg"}) {
    EXPECT_THROW(uuid5(bad, "x"), ValueError) << bad;
  }
  std::string random = uuid4();
  EXPECT_EQ(random.size(), 36u);
  EXPECT_EQ(random[14], '4');
  EXPECT_NE(random, uuid4());
}

TEST(Digest, base64) {
  // The last pair reaches the two characters outside letters and digits: 0xFB 0xFF splits into the
  // values 62, 63 and 60, written "+/8".
  for (auto [bytes, text] :
       {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xFB\xFF", "+/8="}}) {
    EXPECT_EQ(base64(bytes), text);
    EXPECT_EQ(base64_strict(text), bytes);
  }
  for (const char* bad :
       {"Zg=", "Zg", "Zm9v\n", " Zm9v", "Zm9vZg==\n\n\n\n", "Zm-v", "====", "Zg==Zm9v", "Z==="}) {
    EXPECT_FALSE(base64_strict(bad)) << bad;
  }
  // Long enough for four slices, and two bytes over a multiple of 3, so the joints and the final
  // padding are both tried.
  std::string large(10'000'001, 'x');
  EXPECT_EQ(base64_strict(base64(large)), large);
}

TEST(Digest, random_texts) {
  EXPECT_EQ(random_hex(6).size(), 6u);
  EXPECT_EQ(random_hex(7).size(), 7u);
  std::string token = random_token();
  EXPECT_EQ(token.size(), 32u);
  EXPECT_EQ(token.find_first_of("+/="), std::string::npos);
  EXPECT_NE(token, random_token());
}

}  // namespace
}  // namespace tarnvel
