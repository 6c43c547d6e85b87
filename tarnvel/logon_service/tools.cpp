/*
 * Carries the service tools' calls and works out the user's names for them. `_run` either starts
 * the program or, when `TARNVEL_TASK_STUB` names a folder, notes the call there and makes up an
 * answer. Both ways end in a `ToolResult`, so callers treat a missing tool, a timeout and a
 * refusal alike, by the code.
 */
#include "tarnvel/logon_service/tools.h"

#include <fmt/format.h>

#include <array>

#include "tarnvel/base/files.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/logon_service/host.h"

namespace tarnvel::logon_service {

namespace {

// Compared in lower case with each whole argument, so `/Query` matches. A new kind of query needs
// its word here, or stub mode answers it with success and no text.
constexpr std::array QUERY_WORDS = {"/query", "print", "show", "is-active", "is-enabled"};

ToolResult record_call(const fs::path& stub, const std::vector<std::string>& argv) {
  make_folders(stub);
  append_line(stub / "calls.jsonl", json_line_ascii(argv));
  // By now the call is on record, whatever the answer. Calls that change something succeed;
  // queries fail until `query.txt` exists, which reads as a task that is not installed.
  if (!_is_query(argv)) return {0, ""};
  if (!is_file(stub / "query.txt")) return {1, "ERROR: The system cannot find the file specified."};
  return {0, read_text(stub / "query.txt")};
}

std::string first_set(std::initializer_list<const char*> variables, std::string fallback) {
  for (const char* variable : variables) {
    // A variable that is set but empty counts as unset.
    if (std::string value = env(variable); !value.empty()) return value;
  }
  return fallback;
}

}  // namespace

std::optional<fs::path> _stub_dir() {
  const std::string folder = env("TARNVEL_TASK_STUB");
  return folder.empty() ? std::nullopt : std::optional<fs::path>(folder);
}

bool _is_query(const std::vector<std::string>& argv) {
  return std::ranges::any_of(argv,
                             [](const std::string& word) { return contains(QUERY_WORDS, lower(word)); });
}

ToolResult _run(const std::vector<std::string>& argv, double timeout) {
  if (const std::optional<fs::path> stub = _stub_dir()) return record_call(*stub, argv);

  const RunResult result = run(argv, {.timeout = timeout});
  if (result.state == RunResult::State::NOT_STARTED) return {1, result.error};
  if (!result.ran()) return {1, fmt::format("{} did not end within {} s", argv[0], short_number(timeout))};
  return {result.code, result.text()};
}

std::string _user() {
  std::string name = system_user();
  return name.empty() ? first_set({"USERNAME", "USER"}, "user") : name;
}

std::string _win_user_id() {
  // With USERDOMAIN `OFFICE` and USERNAME `ann` the result is `OFFICE\ann`; without USERDOMAIN the
  // computer's name takes its place.
  const std::string domain = first_set({"USERDOMAIN", "COMPUTERNAME"}, "");
  const std::string user = first_set({"USERNAME"}, _user());
  return domain.empty() ? user : domain + "\\" + user;
}

std::string _uid() { return std::to_string(host::user_number().value_or(501)); }

std::string gui_domain() { return "gui/" + _uid(); }

}  // namespace tarnvel::logon_service
