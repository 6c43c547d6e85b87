/*
 * Decides whether the shell can run from what a `Machine` reports, so the same rules serve the
 * real machine and a made-up one. `shell_available` checks the switch, the library and then the
 * runtime, stopping at the first obstacle, and `webview2_runtime` requires a new enough .NET
 * Framework before it looks for a client. The record file and the profile folder of a running
 * shell are named here too.
 */
#include "tarnvel/win_shell/runtime.h"

#include <array>

#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/logon_service.h"

namespace tarnvel::win_shell {

namespace {

/// The runtime itself, then the Beta, Dev and Canary channels of the browser, which bring it along.
constexpr std::array WV2_CLIENTS = {
    "{F3017226-FE2A-4295-8BDF-00C3A9A7E4C5}", "{2CD8A007-E189-409D-A2C8-9AF4EF3C72AA}",
    "{0D50BFEC-CD6A-4F9A-964C-C7416E3ACB10}", "{65C35B14-6C1D-4122-AC46-7148CC9D6497}"};
constexpr char CLIENTS_KEY[] = R"(SOFTWARE\Microsoft\EdgeUpdate\Clients\)";
constexpr char CLIENTS_KEY_32_ON_64[] = R"(SOFTWARE\WOW6432Node\Microsoft\EdgeUpdate\Clients\)";

constexpr char FRAMEWORK_KEY[] = R"(SOFTWARE\Microsoft\NET Framework Setup\NDP\v4\Full)";
constexpr std::int64_t FRAMEWORK_4_6_2 = 394802;

}  // namespace

std::string webview2_runtime(const Machine& machine) {
  const auto read = [&](Hive hive, const std::string& key, const std::string& name) {
    return machine.read_registry(hive, key, name).value_or("");
  };
  // A missing or unreadable release counts as 0, so it fails like one that is too old.
  if (parse_int(read(Hive::LOCAL_MACHINE, FRAMEWORK_KEY, "Release")).value_or(0) < FRAMEWORK_4_6_2) return "";

  const std::pair<Hive, std::string> places[] = {
      {Hive::CURRENT_USER, CLIENTS_KEY},
      {Hive::LOCAL_MACHINE, machine.architecture == "x86" ? CLIENTS_KEY : CLIENTS_KEY_32_ON_64}};
  // The client is the outer loop: a machine-wide runtime beats a Canary of the user's.
  for (const char* client : WV2_CLIENTS) {
    for (const auto& [hive, clients] : places) {
      std::string version = read(hive, clients + client, "pv");
      if (!version.empty() && version != "0.0.0.0") return version;
    }
  }
  return "";
}

Availability shell_available(const Machine& machine) {
  // Any text disables the shell, even "0".
  if (!env("TARNVEL_NO_SHELL").empty()) return {false, "disabled"};
  if (!machine.library) return {false, "no-pywebview"};
  if (webview2_runtime(machine).empty()) return {false, "no-webview2"};
  return {true, ""};
}

fs::path _shell_icon_path() {
  const fs::path icon = ui_folder() / "icons" / "runner.ico";
  return is_file(icon) ? icon : fs::path();
}

std::string webview2_runtime() { return webview2_runtime(this_machine()); }

Availability shell_available() { return shell_available(this_machine()); }

fs::path shell_file() { return logon_service::runner_dir() / "shell.json"; }

fs::path profile_dir() { return logon_service::runner_dir() / "webview-profile"; }

}  // namespace tarnvel::win_shell
