/*
 * Tries names on both sides of each rule: good ones must come back unchanged, and bad ones or
 * values that are no text must give nothing.
 */
#include "tarnvel/core/upload_name.h"

#include <gtest/gtest.h>

namespace tarnvel::files {
namespace {

TEST(UploadName, only_plain_file_names_pass) {
  for (const char* good :
       {"a.png", "Straße 🚀.tar.gz", "console.log", "com10.txt", "COM0", "it's, ok; a&b", "a..b", "-x"}) {
    EXPECT_EQ(_safe_upload_name(good), good);
  }
  // The explicit length keeps the zero byte, at which a plain literal would end.
  const std::string zero("a\0b", 3);
  // 256 bytes are one too many, and a lone FF byte is not UTF-8.
  for (const std::string& bad : {std::string(), zero, std::string(256, 'a'), std::string("\xFF")}) {
    EXPECT_EQ(_safe_upload_name(bad), std::nullopt);
  }
  for (const char* bad :
       {".",     "..",      ".clean.json", "a.",      "a ",          " a",     "a/b", "/a",
        "..\\a", "C:a",     "a*",          "a?b",     "<a>",         "\"a\"",  "a|b", "a\nb",
        "a\x7F", "a\u0085", "con",         "Nul.txt", "aux .tar.gz", "lpt9.md"}) {
    EXPECT_EQ(_safe_upload_name(bad), std::nullopt) << bad;
  }
  EXPECT_EQ(_safe_upload_name(5), std::nullopt);
  EXPECT_EQ(_safe_upload_name(List{"a"}), std::nullopt);
}

}  // namespace
}  // namespace tarnvel::files
