#include "tarnvel/logon_service/documents.h"

#include <gmock/gmock.h>

#include "tarnvel/base/json.h"
#include "tarnvel/base/utf16.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::logon_service {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

constexpr char PYTHON[] = "python3";
const Launch AWKWARD = {"/opt/R&D <1>/tarnvel", {"-m", "a & b", "", "say\"é"}};
const Environment VARIABLES = {{"TARNVEL_CLAUDE", "/a b/claude"}, {"PATH", "/bin:/x&y"}};

/// What a script in Python makes of a document, as JSON.
Value read_with_python(const std::string& script, const std::string& document) {
  const RunResult result = run({PYTHON, "-c", "import json, sys\n" + script}, {.input = document});
  EXPECT_TRUE(result.ok()) << result.err;
  return json_parse(result.out);
}

TEST(Quoting, follows_the_rule_of_each_system) {
  const std::vector<std::array<const char*, 3>> cases = {
      {"plain", "plain", "plain"},          {"", R"("")", ""},
      {"a b", R"("a b")", R"("a b")"},      {"a\tb", "a\tb", "\"a\tb\""},
      {R"(a"b)", R"(a"b)", R"("a\"b")"},    {"it's", "it's", R"("it's")"},
      {R"(C:\%$)", R"(C:\%$)", R"(C:\%$)"}, {"a\u00A0b", "a\u00A0b", "\"a\u00A0b\""}};
  for (const auto& [argument, windows, unit] : cases) {
    EXPECT_EQ(_win_quote(argument), windows);
    EXPECT_EQ(_unit_quote(argument), unit);
  }
}

TEST(TaskDocument, reads_back_in_an_xml_parser) {
  if (!is_file(PYTHON)) GTEST_SKIP() << "needs Python";
  const Value read = read_with_python(
      "import xml.etree.ElementTree as tree\n"
      "root = tree.fromstring(sys.stdin.buffer.read())\n"
      "texts = lambda tag: [found.text for found in root.findall('.//{*}' + tag)]\n"
      "print(json.dumps([root.tag, *map(texts, ['URI', 'UserId', 'Command', 'Arguments', "
      "'WorkingDirectory'])]))",
      "\xFF\xFE" + to_utf16_bytes(render_task_xml(AWKWARD, "R&D\\zoë", "C:\\<here>")));
  EXPECT_EQ(read, json_parse(R"(["{http://schemas.microsoft.com/windows/2004/02/mit/task}Task",
      ["\\Tarnvel runner"], ["R&D\\zoë", "R&D\\zoë"], ["/opt/R&D <1>/tarnvel"], ["-m \"a & b\" \"\" say\"é"],
      ["C:\\<here>"]])"));
}

TEST(PropertyList, reads_back_in_plistlib) {
  EXPECT_THAT(render_plist(AWKWARD, "/w", {}, "/l"), Not(HasSubstr("EnvironmentVariables")));
  if (!is_file(PYTHON)) GTEST_SKIP() << "needs Python";
  const Value read =
      read_with_python("import plistlib\nprint(json.dumps(plistlib.loads(sys.stdin.buffer.read())))",
                       render_plist(AWKWARD, "/w&d", VARIABLES, "/l<"));
  EXPECT_EQ(read, json_parse(R"({"Label": "example.dovrask.runner",
      "ProgramArguments": ["/opt/R&D <1>/tarnvel", "-m", "a & b", "", "say\"é"], "WorkingDirectory": "/w&d",
      "RunAtLoad": true, "KeepAlive": {"SuccessfulExit": false}, "ThrottleInterval": 10,
      "ProcessType": "Background", "StandardOutPath": "/l</launchd.out.log",
      "StandardErrorPath": "/l</launchd.err.log",
      "EnvironmentVariables": {"PATH": "/bin:/x&y", "TARNVEL_CLAUDE": "/a b/claude"}})"));
}

TEST(Unit, quotes_words_and_whole_assignments) {
  EXPECT_THAT(render_unit(AWKWARD, "/w d", VARIABLES), HasSubstr(R"(
ExecStart="/opt/R&D <1>/tarnvel" -m "a & b"  "say\"é"
WorkingDirectory=/w d
Restart=on-failure
RestartSec=5
Environment=PATH=/bin:/x&y
Environment="TARNVEL_CLAUDE=/a b/claude"

[Install]
)"));
}

TEST(Unit, leaves_no_percent_sign_to_systemd) {
  EXPECT_THAT(render_unit({"/50%h/tarnvel", {}}, "/50%h", {{"PATH", "/50%h:/bin"}}),
              ::testing::AllOf(HasSubstr("ExecStart=/50%%h/tarnvel\nWorkingDirectory=/50%%h\n"),
                               HasSubstr("Environment=PATH=/50%%h:/bin\n")));
}

TEST(Unit, is_accepted_by_systemd) {
  if (!which("systemd-analyze")) GTEST_SKIP() << "needs systemd";
  const testing::Folder folder;
  const fs::path program = testing::write_program(folder / "my 100%h tools" / "tarnvel", "#!/bin/sh\n");
  const fs::path unit = folder.write(SYSTEMD_UNIT, render_unit({program.string(), launcher().args},
                                                               program.parent_path().string(), VARIABLES));
  const RunResult result = run({"systemd-analyze", "verify", unit.string()});
  EXPECT_TRUE(result.ok());
  EXPECT_THAT(result.err, Not(HasSubstr(SYSTEMD_UNIT)));
}

}  // namespace
}  // namespace tarnvel::logon_service
