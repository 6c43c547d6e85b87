/*
 * Checks the texts and types that errors get, for our own classes as well as the standard
 * library's, and which exception an `errno` value turns into.
 */
#include "tarnvel/base/errors.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>

namespace tarnvel {
namespace {

TEST(Errors, texts) {
  EXPECT_EQ(error_text(ValueError("no such size")), "ValueError: no such size");
  EXPECT_EQ(error_text(ValueError("")), "ValueError");
  EXPECT_EQ(error_text(std::runtime_error("x")), "RuntimeError: x");
  EXPECT_EQ(error_type(std::filesystem::filesystem_error("x", {})), "OsError");
}

TEST(Errors, system_codes) {
  EXPECT_THROW(throw_os_error(EEXIST, "a"), FileExists);
  // `EXPECT_THROW` also accepts derived types, so this does not rule out a more special one.
  EXPECT_THROW(throw_os_error(EACCES, "a"), OsError);
  try {
    throw_os_error(ENOENT, "/no/file");
  } catch (const FileMissing& error) {
    EXPECT_STREQ(error.what(), "No such file or directory: /no/file");
    EXPECT_EQ(error.code(), ENOENT);
  }
}

}  // namespace
}  // namespace tarnvel
