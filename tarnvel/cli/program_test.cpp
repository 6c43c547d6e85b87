/*
 * The built program is started as a separate process, because exit statuses, the final flush and
 * the handling of a terminal show only there.
 */
#include <gtest/gtest.h>

#include "tarnvel/base/about.h"
#include "tarnvel/base/process.h"
#include "tests/support/system.h"

namespace tarnvel {
namespace {

/// The built program, in the same build folder as this test.
fs::path program(const std::string& name) {
  // Three steps up lead from the test's file to the build folder: from `build/a/b/test` they give
  // `build/a/b`, `build/a` and `build`. Moving the test binary to another depth breaks this.
  return own_program().parent_path().parent_path().parent_path() / "bin" / name;
}

TEST(Program, RunsWhatTheFirstWordsSay) {
  const std::string version = "dovrask " + std::string(ENGINE_VERSION) + "\n";
  const struct {
    const char* name;
    std::vector<std::string> words;
    int code;
    std::string out, err;
  } cases[] = {
      {"tarnvel", {"--version"}, 0, version, ""},
      {"dovrask", {"-m", "tarnvel", "--version"}, 0, version, ""},
      {"tarnvel", {"-m", "tarnvel.nothing", "--version"}, 1, "", "no module named tarnvel.nothing\n"},
      {"tarnvel", {"-m", "tarnvel.win_shell"}, 4, "", "✘ --status <url> is required\n"},
      {"tarnvel", {"-m"}, 1, "", "no module named \n"},
  };
  for (const auto& c : cases) {
    std::vector<std::string> argv = {program(c.name).string()};
    argv.insert(argv.end(), c.words.begin(), c.words.end());
    const RunResult result = run(argv);
    EXPECT_EQ(result.code, c.code) << result.error;
    EXPECT_EQ(result.out, c.out);
    EXPECT_EQ(result.err, c.err);
  }
}

TEST(Program, DoesNotCallLostOutputASuccess) {
  SKIP_ON_WINDOWS("there is no device that is always full");
  // Writes to /dev/full fail as on a full disk. The version command itself succeeds, so the 1 can
  // come only from the final flush.
  const RunResult result = run({"sh", "-c", program("tarnvel").string() + " --version >/dev/full"});
  EXPECT_EQ(result.code, 1);
  EXPECT_EQ(result.err, "the output could not be written\n");
}

TEST(Program, DoesNotLetTextsSteerATerminal) {
  // `script` runs the command on a terminal of its own; without one the program would have no
  // terminal to guard.
  if (!run({"script", "-qec", "true", "/dev/null"}).ok()) GTEST_SKIP() << "no terminal can be made here";
  const std::string command = program("tarnvel").string() + " -m 'a\x1B[2J\tb\r\xC2\x9B é'";
  // The escape and the carriage return come out as visible symbols, and the two bytes C2 9B, a
  // control character in UTF-8, as U+FFFD. The tab and the é pass unchanged. The last \r\n is the
  // terminal's own form of the newline.
  EXPECT_EQ(run({"script", "-qec", command, "/dev/null"}).out, "no module named a␛[2J\tb␍\uFFFD é\r\n");
}

}  // namespace
}  // namespace tarnvel
