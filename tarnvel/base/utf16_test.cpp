/*
 * Checks both directions with characters of one to four UTF-8 bytes, then with broken input.
 */
#include "tarnvel/base/utf16.h"

#include <gtest/gtest.h>

namespace tarnvel {
namespace {

using namespace std::string_view_literals;

TEST(Utf16, goes_there_and_back) {
  EXPECT_EQ(to_utf16("aé€🪣"), u"aé€🪣");
  EXPECT_EQ(from_utf16(u"aé€🪣"), "aé€🪣");
  EXPECT_EQ(to_utf16_bytes("a€🪣"), "a\0\xAC\x20\x3E\xD8\xA3\xDE"sv);
  EXPECT_EQ(from_utf16_bytes("a\0\xAC\x20\x3E\xD8\xA3\xDE"sv), "a€🪣");
}

TEST(Utf16, replaces_bad_parts) {
  EXPECT_EQ(to_utf16("a\xFF!"), u"a\uFFFD!");
  // A low half alone, a high one before a letter, and a high one at the end.
  EXPECT_EQ(from_utf16(std::u16string{0xDC00, 0xD800, u'a', 0xD800}), "��a�");
  EXPECT_EQ(from_utf16_bytes("a\0b"sv), "a�");
}

}  // namespace
}  // namespace tarnvel
