/*
 * Compares the lines made for a program and for a script from the same words, and checks which
 * names count as scripts. The expected texts are raw strings, so backslashes and quotes appear
 * just as they are passed on.
 */
#include "tarnvel/base/command_line.h"

#include <gtest/gtest.h>

#include "tarnvel/base/errors.h"

namespace tarnvel {
namespace {

TEST(CommandLine, KeepsWordsApartAndNothingInThemReachesTheInterpreter) {
  const struct {
    std::string word, for_program, for_script;
  } cases[] = {
      {"--flag", "--flag", "--flag"},
      {"", R"("")", R"("")"},
      {R"(C:\hubs\a&b.sln)", R"(C:\hubs\a&b.sln)", R"("C:\hubs\a&b.sln")"},
      {R"(C:\my hub\)", R"("C:\my hub\\")", R"("C:\my hub\\")"},
      {R"(a" & calc "b)", R"("a\" & calc \"b")", R"("a"" & calc ""b")"},
      {R"(a\"b)", R"("a\\\"b")", R"("a\\""b")"},
      {"%PATH%", "%PATH%", R"("%%cd:~,%PATH%%cd:~,%")"},
      {"a=b,c", "a=b,c", R"("a=b,c")"},
  };
  // The first word needs no quotes in either form, so differences come from the second word alone.
  for (const auto& c : cases) {
    EXPECT_EQ(windows_command_line({"tool", c.word}), "tool " + c.for_program);
    EXPECT_EQ(script_command_line({"tool.cmd", c.word}),
              "cmd.exe /d /e:on /v:off /s /c \"tool.cmd " + c.for_script + "\"");
  }
  for (const char* refused : {"a\nb", "a\rb"})
    EXPECT_THROW(script_command_line({"tool.cmd", refused}), OsError);
}

TEST(CommandLine, KnowsScriptsUnderEverySpelling) {
  for (const char* script : {"code.cmd", "RUN.BAT", "run.bat. ."})
    EXPECT_TRUE(is_windows_script(script)) << script;
  // "cmd" lacks the dot of an ending, and ".." is empty once its dots are dropped.
  for (const char* other : {"code.exe", "cmd", "", ".."}) EXPECT_FALSE(is_windows_script(other)) << other;
}

}  // namespace
}  // namespace tarnvel
