#include "tarnvel/base/shell_word.h"

#include <gtest/gtest.h>

namespace tarnvel {
namespace {

TEST(ShellWord, is_quoted_where_a_shell_would_read_more) {
  const struct {
    std::string text, posix, windows;
  } CASES[] = {
      {"/home/ines/hub-1", "/home/ines/hub-1", "/home/ines/hub-1"},
      {"C:/My hub", "'C:/My hub'", "\"C:/My hub\""},
      {"it's R&D", R"('it'\''s R&D')", "\"it's R&D\""},
      {"it's $HOME", R"('it'\''s $HOME')", "'it''s $HOME'"},
      {"a`b`", "'a`b`'", "'a`b`'"},
      {"a\"$(b)&c", "'a\"$(b)&c'", "'a\"$(b)?c'"},
      {"a”;b’;$c", "'a”;b’;$c'", "'a”;b’’;$c'"},
      {"", "''", "\"\""},
  };
  for (const auto& c : CASES) {
    EXPECT_EQ(shell_word(c.text, Style::POSIX), c.posix);
    EXPECT_EQ(shell_word(c.text, Style::WINDOWS), c.windows);
  }
}

}  // namespace
}  // namespace tarnvel
