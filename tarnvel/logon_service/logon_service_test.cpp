#include "tarnvel/logon_service.h"

#include <gmock/gmock.h>

#include "tarnvel/base/about.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/text.h"
#include "tarnvel/base/utf16.h"
#include "tarnvel/logon_service/documents.h"
#include "tarnvel/logon_service/strays.h"
#include "tarnvel/logon_service/tools.h"
#include "tests/support/folder.h"
#include "tests/support/system.h"

namespace tarnvel::logon_service {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using testing::Env;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::ThrowsMessage;

/// A machine of its own, on which no real service tool can be reached.
class Machine : public ::testing::Test {
 protected:
  Machine() {
    for (const char* name :
         {"schtasks", "launchctl", "systemctl", "loginctl", "taskkill", "kill", "pgrep", "powershell"}) {
      tool(name, "exit 1");
    }
  }

  /// Its calls are written to `ran`.
  void tool(const std::string& name, const std::string& script) {
    testing::write_program(folder / "bin" / name, "#!/bin/sh\necho " + name + " \"$@\" >>'" +
                                                      testing::script_path(folder / "ran") + "'\n" + script +
                                                      "\n");
  }

  std::string log_line() const {
    return "\n  log: " + log_file().string() + "   status: tarnvel runner task-status";
  }

  const testing::Folder folder;
  const Env own_folder{"TARNVEL_REGISTRY_DIR", (folder / "runner").string()};
  const Env home{"HOME", folder.path().string()}, settings{"XDG_CONFIG_HOME", ""};
  const Env app_data{"APPDATA", folder.path().string()}, local_data{"LOCALAPPDATA", std::nullopt};
  const Env domain{"USERDOMAIN", "ACME"}, user{"USERNAME", "zoe"};
  const Env claude{"TARNVEL_CLAUDE", ""}, codex{"TARNVEL_CODEXCLI", ""};
  const Env path{"PATH", testing::path_with(folder / "bin")};
};

class Stubbed : public Machine {
 protected:
  /// Those since the last look, their words joined by "|".
  std::vector<std::string> calls() {
    const std::string record = folder.read("stub/calls.jsonl");
    remove_tree(folder / "stub" / "calls.jsonl");
    std::vector<std::string> calls;
    for (const std::string_view line : lines_any(record)) {
      std::vector<std::string> words;
      for (const Value call = json_parse(line); const Value& word : call.list()) words.push_back(word.text());
      calls.push_back(join(words, "|"));
    }
    return calls;
  }

  const Env stub{"TARNVEL_TASK_STUB", (folder / "stub").string()};
};

TEST_F(Machine, has_its_runner_folder_beside_an_installed_program_only) {
  const Env elsewhere("LOCALAPPDATA", folder.path().string());
  make_folders(folder / "tarnvel-runner");
  EXPECT_EQ(log_file(), folder / "runner" / "logs" / "runner.log");
  EXPECT_TRUE(is_dir(folder / "runner" / "logs"));
  EXPECT_FALSE(is_file(log_file()));
  EXPECT_THAT(_lock_dirs(), ElementsAre(folder / "runner", folder / "tarnvel-runner"));

  SKIP_WITHOUT_LINKS();
  fs::remove(folder / "tarnvel-runner");
  fs::create_directory_symlink(own_program().parent_path().parent_path(), folder / "tarnvel-runner");
  EXPECT_EQ(runner_dir(), folder / "tarnvel-runner");
}

TEST(Platform, may_be_overridden) {
  for (const auto& [name, word] : std::map<std::string, std::string>{{"win", "win32"},
                                                                     {"windows", "win32"},
                                                                     {"darwin", "darwin"},
                                                                     {"Windows", "linux"},
                                                                     {"macos", "linux"}}) {
    const Env named("TARNVEL_TASK_PLATFORM", name);
    EXPECT_EQ(platform(), word) << name;
  }
  const InterpreterInfo real = interpreter_info();
  set_interpreter_info({"dovrask", 0, 3, "macosx-11.0-arm64"});
  EXPECT_EQ(platform(), "darwin");
  set_interpreter_info(real);
}

TEST_F(Machine, runs_tools_without_ever_throwing) {
  tool("talker", R"(printf 'b\377' >&2; printf 'a\r\n'; exit 3)");
  tool("sleeper", "sleep 600");
  EXPECT_EQ(_run({"talker"}), (ToolResult{3, "a\nb�"}));
  EXPECT_EQ(_run({"sleeper"}, 0.05), (ToolResult{1, "sleeper did not end within 0.05 s"}));
  EXPECT_EQ(_run({"no-such-tool"}).code, 1);
}

TEST_F(Stubbed, tools_are_recorded_and_queries_answered) {
  EXPECT_EQ(_run({"x", "showall", "é"}), (ToolResult{0, ""}));
  EXPECT_EQ(_run({"x", "/QUERY"}), (ToolResult{1, "ERROR: The system cannot find the file specified."}));
  EXPECT_EQ(folder.read("stub/calls.jsonl"), "[\"x\", \"showall\", \"\\u00e9\"]\n[\"x\", \"/QUERY\"]\n");
  folder.write("stub/query.txt", "a\r\nb");
  EXPECT_EQ(_run({"x", "is-enabled"}), (ToolResult{0, "a\nb"}));
}

TEST_F(Machine, starts_an_installed_launcher_when_it_exists) {
  const PackageInfo real = package_info();
  const std::string program = (folder / "tarnvelw.exe").string();
  set_package_info({program, "1", "archive"});
  EXPECT_EQ(launcher(), (Launch{own_program().string(), {"-m", "tarnvel", "runner", "app", "--no-window"}}));
  folder.write("tarnvelw.exe", "");
  EXPECT_EQ(launcher(), (Launch{program, {"runner", "app", "--no-window"}}));
  set_package_info(real);
}

TEST_F(Machine, starts_on_windows_without_a_console) {
  const Env system("TARNVEL_TASK_PLATFORM", "win32");
  const fs::path windowless = own_program().parent_path() / "tarnvelw.exe";
  write_text(windowless, "");
  const Launch launch = launcher();
  fs::remove(windowless);
  EXPECT_EQ(launch.exe, windowless.string());
  EXPECT_EQ(launcher().exe, own_program().string());
}

TEST_F(Machine, restores_only_missing_variables_and_no_vanished_agent) {
  const Env other("TARNVEL_TEST_OTHER", std::nullopt);
  const std::string agent = folder.write("codex", "").string();
  folder.write("runner/task-env.json", "{broken");
  EXPECT_THAT(load_task_env(), IsEmpty());

  write_text(task_env_file(), json_line(Map{{"TARNVEL_TEST_OTHER", "x"},
                                            {"TARNVEL_CLAUDE", "/gone"},
                                            {"TARNVEL_CODEXCLI", agent},
                                            {"USERNAME", "eve"},
                                            {"A", 1},
                                            {"B", ""}}));
  EXPECT_THAT(load_task_env(),
              ElementsAre("TARNVEL_TEST_OTHER", "TARNVEL_CLAUDE (stale — /gone no longer exists, ignored)",
                          "TARNVEL_CODEXCLI"));
  EXPECT_EQ(env("TARNVEL_CODEXCLI") + env("TARNVEL_CLAUDE") + env("USERNAME"), agent + "zoe");
}

TEST_F(Stubbed, windows_gets_a_task_in_place_of_older_runners) {
  const Env system("TARNVEL_TASK_PLATFORM", "win32");
  folder.write("runner/runner-a.lock", " 4120\n");
  folder.write("Microsoft/Windows/Start Menu/Programs/Startup/tarnvel-runner.cmd", "");
  const fs::path script = _legacy_startup_cmd().value();
  const fs::path document = runner_dir() / "tarnvel-logon-service.xml";

  EXPECT_EQ(
      install_task({"C:\\t.exe", {}}),
      "✔ logon task \"Tarnvel runner\" registered for ACME\\zoe — starts with your Windows session, restarts "
      "within a minute after a crash, runs hidden — running now\n  runner process 4120 ended\n"
      "  removed the old Startup shortcut " +
          script.string() + " (no double runner)" + log_line());
  EXPECT_THAT(calls(), ElementsAre("schtasks|/End|/TN|Tarnvel runner", "taskkill|/PID|4120|/T|/F",
                                   "schtasks|/Create|/TN|Tarnvel runner|/XML|" + document.string() + "|/F",
                                   "schtasks|/Run|/TN|Tarnvel runner"));
  EXPECT_FALSE(is_file(script));
  EXPECT_EQ(from_utf16_bytes(read_bytes(document)),
            "\uFEFF" + render_task_xml({"C:\\t.exe", launcher().args}, "ACME\\zoe", runner_dir().string()));
  EXPECT_EQ(read_bytes(task_env_file()), json_sorted(Map{{"TARNVEL_REGISTRY_DIR", runner_dir().string()}}));

  EXPECT_EQ(uninstall_task(),
            "✔ logon task \"Tarnvel runner\" removed — the runner no longer starts with your "
            "session\n  runner process 4120 ended");
  EXPECT_THAT(calls(), ElementsAre("schtasks|/End|/TN|Tarnvel runner", "taskkill|/PID|4120|/T|/F",
                                   "schtasks|/Delete|/TN|Tarnvel runner|/F"));
}

TEST_F(Stubbed, macos_gets_a_launch_agent) {
  const Env system("TARNVEL_TASK_PLATFORM", "darwin");
  const std::string plist = _plist_path().string(), gui = "gui/" + _uid();
  EXPECT_EQ(install_task(), "✔ launch agent example.dovrask.runner installed (" + plist +
                                ") — starts at login, restarts after a crash — running now" + log_line());
  EXPECT_THAT(calls(), ElementsAre("launchctl|bootout|" + gui + "|" + plist,
                                   "launchctl|bootstrap|" + gui + "|" + plist,
                                   "launchctl|kickstart|" + gui + "/example.dovrask.runner"));
  EXPECT_THAT(read_bytes(plist), HasSubstr("<key>PATH</key>"));
  EXPECT_EQ(uninstall_task(), "✔ launch agent example.dovrask.runner removed");
  EXPECT_FALSE(is_file(plist));
}

TEST_F(Stubbed, linux_gets_a_user_unit) {
  const Env system("TARNVEL_TASK_PLATFORM", "linux");
  const fs::path unit = home_folder() / ".config" / "systemd" / "user" / "tarnvel-runner.service";
  EXPECT_EQ(install_task(), "✔ systemd user unit tarnvel-runner.service enabled (" + unit.string() +
                                ") — starts at login, restarts after a crash — running now\n"
                                "  lingering enabled — the runner also runs while you are logged out" +
                                log_line());
  EXPECT_THAT(calls(),
              ElementsAre("systemctl|--user|daemon-reload", "systemctl|--user|stop|tarnvel-runner.service",
                          "systemctl|--user|enable|--now|tarnvel-runner.service",
                          "loginctl|enable-linger|" + _user()));
  EXPECT_THAT(read_bytes(unit), HasSubstr(" -m tarnvel runner app --no-window\n"));

  EXPECT_EQ(uninstall_task(), "✔ systemd user unit tarnvel-runner.service removed");
  EXPECT_THAT(calls(), ElementsAre("systemctl|--user|disable|--now|tarnvel-runner.service",
                                   "systemctl|--user|daemon-reload"));
  EXPECT_EQ(uninstall_task(), "· no systemd user unit tarnvel-runner.service to remove");
}

TEST_F(Machine, starts_the_service_once_the_app_that_ran_has_ended) {
  SKIP_ON_WINDOWS("there is no systemd");
  const Env system("TARNVEL_TASK_PLATFORM", "linux");
  tool("systemctl", "");
  tool("kill", "kill \"$@\"");
  std::optional<Child> app;
  HttpServer server(0, [&](HttpExchange& request) {
    append_line(folder / "ran", request.target() + " " + request.header("X-Tarnvel-Token"));
    app->close_input();
    request.reply(200, {}, "");
  });
  server.start();
  for (const bool answers : {true, false}) {
    app.emplace(std::vector<std::string>{"sh", "-c", "read line"});
    const std::string pid = std::to_string(app->pid());
    folder.write(
        "runner/app.json",
        json_line(Map{{"port", server.port()}, {"pid", app->pid()}, {"token", answers ? "key" : ""}}));
    EXPECT_THAT(install_task(), HasSubstr("— running now\n  runner process " + pid + " ended\n"));
    EXPECT_THAT(folder.read("ran"), HasSubstr("systemctl --user stop tarnvel-runner.service\n" +
                                              (answers ? "/api/quit key" : "kill " + pid) +
                                              "\nsystemctl --user enable --now tarnvel-runner.service\n"));
  }
}

TEST_F(Machine, tells_which_step_of_the_installation_was_refused) {
  const std::string noise = std::string(600, 'a') + std::string(400, 'z');
  for (const auto& [name, word, step] :
       std::vector<std::array<std::string, 3>>{{"win32", "/Create", "schtasks /Create"},
                                               {"darwin", "bootstrap", "launchctl bootstrap"},
                                               {"linux", "daemon-reload", "systemctl --user daemon-reload"},
                                               {"linux", "enable", "systemctl --user enable --now"}}) {
    const Env system("TARNVEL_TASK_PLATFORM", name);
    tool(step.substr(0, step.find(' ')), "case \"$*\" in *" + word + "*) echo " + noise + "; exit 5;; esac");
    EXPECT_THAT([] { install_task(); },
                ThrowsMessage<RuntimeError>(step + " failed (rc 5): " + std::string(400, 'z')));
  }
}

TEST_F(Machine, only_reports_the_failures_that_leave_a_service) {
  {
    const Env system("TARNVEL_TASK_PLATFORM", "linux");
    tool("systemctl", "");
    EXPECT_THAT(install_task(),
                HasSubstr("\n  ⚠ could not enable lingering (the runner stops when you log out) — run "
                          "once: sudo loginctl enable-linger " +
                          _user() + "\n"));
  }
  {
    const Env system("TARNVEL_TASK_PLATFORM", "darwin");
    EXPECT_EQ(uninstall_task(), "· no launch agent example.dovrask.runner to remove");
  }
  const Env system("TARNVEL_TASK_PLATFORM", "win32");
  tool("schtasks", "[ $1 = /Create ] || { echo 'Access is denied.'; exit 2; }");
  EXPECT_THAT(install_task(),
              EndsWith("runs hidden — start it: schtasks /Run /TN \"Tarnvel runner\"" + log_line()));
  EXPECT_EQ(uninstall_task(), "✘ schtasks /Delete failed (rc 2): Access is denied.");
  tool("schtasks", "echo 'The system Cannot Find the file'; exit 1");
  EXPECT_EQ(uninstall_task(), "· no logon task \"Tarnvel runner\" to remove");
}

TEST_F(Stubbed, status_reads_what_each_tool_prints) {
  const std::string absent =
      "· no logon task on this machine (not installed — tarnvel runner install-task) — a runner started by "
      "hand ";
  EXPECT_EQ(format_status(task_status()), absent + "is not running either");
  folder.write("runner/runner-a.lock", "77");

  const std::string log = "\n  log: " + log_file().string();
  for (const auto& [name, output, text] : std::vector<std::array<std::string, 3>>{
           {"win32", "Folder\nStatus:  Running \nLast Run Time: 1/2/25 9:15\nLast Result: 0\nSTATUS: Ready",
            "✔ logon task: running · pid 77 · last result 0 · last start 1/2/25 9:15" + log},
           {"win32", "Zustand: Bereit", "✔ logon task: installed, not running · pid 77" + log},
           {"darwin", "x = {\n\tstate = running\n\tpid = 12\n\tlast exit code = 78: EX\n\tstate = idle",
            "✔ logon task: running · pid 12 · last result 78: · running" + log},
           {"darwin", "state = not running", "✔ logon task: installed, not running · pid 77 · not" + log},
           {"linux",
            "LoadState=loaded\nActiveState=active\nSubState=running\nMainPID=9\nNRestarts=2\n"
            "ExecMainStatus=0\nExecMainStartTimestamp=Mon 10:00",
            "✔ logon task: running · pid 9 · last result 0 · last start Mon 10:00 · active/running "
            "restarts=2" +
                log},
           {"linux", "LoadState=loaded\nActiveState=failed\nMainPID=0",
            "✔ logon task: installed, not running · pid 77 · failed/ restarts=?" + log},
           {"linux", "LoadState=not-found\nActiveState=active", absent + "is running (pid 77)"}}) {
    const Env system("TARNVEL_TASK_PLATFORM", name);
    folder.write("stub/query.txt", output);
    EXPECT_EQ(format_status(task_status()), text);
  }
}

TEST_F(Machine, reads_each_id_of_the_lock_files_once) {
  char letter = 'a';
  for (const char* text : {"9", " 4120\n", "0", "-5", "", "abc", "4120 x", "\xFF", "4120", "+7"}) {
    folder.write("runner/runner-" + std::string(1, letter++) + ".lock", text);
  }
  folder.write("runner/machine.lock", "11");
  make_folders(folder / "runner" / "runner.lock");
  EXPECT_THAT(_lock_pids(), ElementsAre(9, 4120, 7));
}

TEST_F(Machine, finds_runners_by_their_command_lines) {
  SKIP_ON_WINDOWS("the processes are read without a tool");
  const std::string rows =
      "11~/bin/tarnvel -m tarnvel runner app --no-window\n12~x -m  tarnvel runner start\n"
      "13~x -m tarnvel runner starter\n14~x -M tarnvel runner app\n15~tarnvelw runner app\n16\n"
      "abc~x -m tarnvel runner app\n" +
      std::to_string(own_pid()) + "~x -m tarnvel runner app\n" + std::to_string(parent_pid()) +
      "~x -m tarnvel runner supervise";
  tool("pgrep", "echo '" + replace_all(rows, "~", " ") + "'");
  tool("powershell", "echo '" + replace_all(rows, "~", "\t") + "\n17 x -m tarnvel runner app'");
  for (const char* name : {"linux", "win32"}) {
    const Env system("TARNVEL_TASK_PLATFORM", name);
    EXPECT_THAT(_stray_runner_pids(), ElementsAre(11, 12)) << name;
  }
  tool("taskkill", "[ $2 = 12 ]");
  const Env system("TARNVEL_TASK_PLATFORM", "win32");
  EXPECT_EQ(_end_runner_child(), "  runner process 12 ended");
}

TEST_F(Machine, takes_no_stranger_for_a_runner) {
  const Env system("TARNVEL_TASK_PLATFORM", "linux");
  tool("kill", "");
  const Child runner({"sh", "-c", "read line"}), stranger({"sh", "-c", "read line"});
  const std::string pid = std::to_string(runner.pid());
  const fs::path left = folder.write("runner/runner-left.lock", std::to_string(stranger.pid()));
  fs::last_write_time(left, fs::last_write_time(left) - std::chrono::hours(1));
  folder.write("runner/runner-live.lock", pid);
  folder.write("runner/runner-own.lock", std::to_string(own_pid()));

  EXPECT_EQ(_end_runner_child(), "  runner process " + pid + " ended");
  EXPECT_THAT(folder.read("ran"), EndsWith("runner\nkill " + pid + "\n"));
  {
    const Env stub("TARNVEL_TASK_STUB", (folder / "stub").string());
    drop_stale_locks();
    EXPECT_TRUE(is_file(left));
  }
  drop_stale_locks();
  EXPECT_THAT(_lock_pids(), ElementsAre(runner.pid(), own_pid()));
}

}  // namespace
}  // namespace tarnvel::logon_service
