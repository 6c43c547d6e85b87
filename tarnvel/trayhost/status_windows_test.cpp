/*
 * Drives the status windows through an app whose shell process is a fake that logs requests and
 * starts as text, so a test can compare whole command lines and their order. Times are passed in
 * or set ahead of now, not waited for. Browsers are small programs in the test's own folder, and
 * `ran()` gives back the command line of the one that ran. Two tests swap the tray for one that
 * cannot bring a window forward, which leads to the path where a new page replaces an old one.
 */
#include "tarnvel/trayhost/status_windows.h"

#include "tarnvel/base/process.h"
#include "tarnvel/trayhost/browser.h"
#include "tests/support/runner_app.h"

namespace tarnvel::trayhost {
namespace {

using ::testing::ElementsAre;
using testing::Env;
using ::testing::IsEmpty;
using ::testing::StartsWith;

struct FakeShell : ShellCalls {
  /// Never ends by itself.
  struct Started : Process {
    explicit Started(FakeShell& owner) : shell(owner) {}
    // The process counts as still running however long one waits, so closing a started shell has
    // to end in `terminate`.
    bool wait(double) override { return false; }
    void terminate() override { shell.calls.push_back("terminate"); }
    FakeShell& shell;
  };

  win_shell::Availability available() override { return availability; }
  std::string runtime() override { return "120.1"; }
  std::optional<loopback::Record> record() override { return running; }
  std::string request(const Map& command, double timeout) override {
    // The timeout is cut to whole seconds and follows the command, as in `{"do": "close"} 2`.
    calls.push_back(json_line(command) + " " + std::to_string(static_cast<int>(timeout)));
    return answer;
  }
  std::unique_ptr<Process> start(const std::vector<std::string>& argv) override {
    if (!can_start) throw OsError("denied");
    // Leaves out the program in front, so the log holds the arguments alone; `argv` must not be
    // empty.
    calls.push_back(join({argv.begin() + 1, argv.end()}, " "));
    return std::make_unique<Started>(*this);
  }

  win_shell::Availability availability = {true, ""};
  std::optional<loopback::Record> running;
  std::string answer;
  bool can_start = true;
  std::vector<std::string> calls;
};

class Windows : public testing::RunnerApp {
 protected:
  // `shell` is set by now although it is declared further down, since members are initialised
  // before this body runs.
  Windows() { options.shell = shell; }
  StatusWindows& windows() { return app().windows(); }
  std::string start_words() { return "-m tarnvel.win_shell --status " + app().url(); }

  const std::shared_ptr<FakeShell> shell = std::make_shared<FakeShell>();
};

TEST_F(Windows, count_as_open_for_five_seconds) {
  const std::string id(64, 'a');
  // Both ids come down to the same 64 letters once blanks are trimmed and the rest is cut, so the
  // second call moves one page from 90 to 100. The blank id makes no page. At 105 the page is
  // exactly five seconds old and still counts; at 105.01 it does not.
  windows().window_seen(id + "x", 90);
  windows().window_seen(" " + id + "y", 100);
  windows().window_seen("  ", 100);
  EXPECT_THAT(windows().live_windows(105), ElementsAre(id));
  EXPECT_THAT(windows().live_windows(105.01), IsEmpty());
}

TEST_F(Windows, start_the_shell_with_what_is_wanted) {
  // `running` is empty, so no shell can be asked and each wish goes into the arguments of a new
  // process.
  EXPECT_EQ(windows().open_app(), "shell");
  EXPECT_EQ(windows().show_window("??connect=1"), "shell");
  windows().open_board("https://a");
  EXPECT_THAT(shell->calls, ElementsAre(start_words(), start_words() + " --open-status --query connect=1",
                                        start_words() + " --cloud https://a"));
  EXPECT_EQ(notes().back(), "window: the Dovrask shell (WebView2 120.1)");
  EXPECT_EQ(windows().pending_query(), "");

  windows().close_shell();
  // The first call has let go of the process, so this one adds no second `terminate`.
  windows().close_shell();
  EXPECT_EQ(std::ranges::count(shell->calls, "terminate"), 1);
  EXPECT_EQ(notes().back(), "⚠ the shell was ended by force (its door did not answer)");
}

TEST_F(Windows, steer_a_running_shell_and_replace_a_silent_one) {
  shell->running = loopback::Record();
  shell->answer = "opened";
  EXPECT_EQ(windows().show_window("q"), "opened");
  EXPECT_EQ(windows().pending_query(), "q");
  windows().open_board("https://a");
  // An empty answer means that the shell did not take the request. It is then asked to close, with
  // 2 seconds to answer, and a new one is started, hence the last two calls in the list.
  shell->answer = "";
  EXPECT_EQ(windows().open_app(), "shell");
  EXPECT_THAT(shell->calls,
              ElementsAre(R"({"do": "focus", "surface": "status", "query": "q"} 5)",
                          R"({"do": "open", "url": "https://a"} 5)",
                          R"({"do": "focus", "surface": "cloud"} 5)", R"({"do": "close"} 2)", start_words()));
}

TEST_F(Windows, end_a_recorded_shell_but_no_stranger_with_its_id) {
  // Either child exits with 7 once its input ends, so another result shows that it was ended by
  // force.
  Child stranger({"sh", "-c", "read line; exit 7"}), earlier_shell({"sh", "-c", "read line; exit 7"});
  const fs::path file = folder.write("shell.json", "");
  shell->running = {1, earlier_shell.pid(), "key"};
  windows().close_shell();
  // `value_or(7)` makes a child that still runs after 60 seconds fail the check too.
  EXPECT_NE(earlier_shell.wait(60).value_or(7), 7);

  // With the file an hour older, the process that has the recorded id began after the record was
  // written. It cannot be the recorded shell and must live until its input is closed.
  fs::last_write_time(file, fs::last_write_time(file) - std::chrono::hours(1));
  shell->running->pid = stranger.pid();
  windows().close_shell();
  stranger.close_input();
  EXPECT_EQ(stranger.wait(60), 7);
}

TEST_F(Windows, fall_back_to_a_browser_or_the_open_page) {
  shell->can_start = false;
  EXPECT_THAT(windows().show_window("?a=1"), StartsWith("msedge"));
  EXPECT_EQ(ran(), "msedge --app=" + app().url() + "?a=1 --window-size=780,720");

  shell->availability = {false, "no-webview2"};
  // Seen ten minutes ahead of now, the page stays open however slowly the test runs.
  windows().window_seen("page", mono_now() + 600);
  EXPECT_EQ(windows().open_app(), "focused");
  EXPECT_EQ(stub().calls().back(), (TrayStub::Call{"FOCUS", "Dovrask runner"}));
  EXPECT_THAT(notes(), ElementsAre("⚠ the shell did not start (denied) — falling back to a browser window",
                                   StartsWith("⚠ the WebView2 runtime is missing — the window opens in a "
                                              "browser; install the runtime: https://")));
}

TEST_F(Windows, stay_shut_when_the_environment_says_so) {
  // Even "0" keeps the windows shut: what counts is that the variable has a value.
  const Env off("TARNVEL_NO_WINDOW", "0");
  EXPECT_EQ(windows().open_app(), "none");
  EXPECT_THAT(shell->calls, IsEmpty());
}

TEST_F(Windows, open_in_the_first_browser_that_starts) {
  SKIP_ON_WINDOWS("no program does the opening");
  const Env only_ours("PATH", (folder / "bin").string());
  // This program is found but cannot be executed, so the search has to go on to chromium.
  testing::write_program(folder / "bin" / "msedge", "#!/no/such/interpreter\n");
  const fs::path chromium = program("chromium", "");
  EXPECT_EQ(open_window("u"), "chromium");
  EXPECT_EQ(ran(), "chromium --app=u --window-size=780,720");
  fs::remove(chromium);
  EXPECT_EQ(open_window("u"), "browser");
  EXPECT_EQ(ran(), "xdg-open u");
  fs::remove(folder / "bin" / "xdg-open");
  EXPECT_EQ(open_window("u"), "none");
}

TEST_F(Windows, of_a_service_outlive_it_on_the_display_that_came_later) {
  SKIP_ON_WINDOWS("there is no systemd");
  const Env service("INVOCATION_ID", "1"), no_wayland("WAYLAND_DISPLAY", "");
  testing::write_program(folder / "bin" / "systemctl", "#!/bin/sh\necho OTHER=1; echo DISPLAY=:7\n");
  // Keeps the first three options in `GROUP`, drops everything up to `--` and becomes the program
  // behind it, so the output proves that the browser was started through a scope.
  testing::write_program(folder / "bin" / "systemd-run",
                         "#!/bin/sh\nexport GROUP=\"$1 $2 $3\"\nuntil [ \"$1\" = -- ]; do shift; done\n"
                         "shift\nexec \"$@\"\n");
  for (const char* name : {"msedge", "xdg-open"}) {
    testing::write_program(folder / "bin" / name, "#!/bin/sh\necho \"$1 $OTHER$DISPLAY $GROUP\" >'" +
                                                      (folder / "ran").string() + "'\n");
  }
  // The blank in the name shows that the path arrives as one argument.
  const std::string file = folder.write("a log", "").string();
  // Without a display of its own the app takes `:7` from `systemctl`, but not `OTHER`; with `:0`
  // it keeps its own.
  for (const auto& [own, display] : {std::pair("", ":7"), {":0", ":0"}}) {
    const Env x("DISPLAY", own);
    const std::string there = std::string(" ") + display + " --user --collect --scope";
    open_window("u");
    EXPECT_EQ(ran(), "--app=u" + there);
    open_in_default_browser("u");
    EXPECT_EQ(ran(), "u" + there);
    open_on_desktop(file);
    EXPECT_EQ(ran(), file + there);
  }
}

/// As on Linux, where no program may bring another's window forward.
struct NoFocus : TrayStub {
  using TrayStub::TrayStub;
  bool focus_window(const std::string&) override { return false; }
};

TEST_F(Windows, replace_a_page_that_cannot_be_brought_forward) {
  options.tray = [](App& owner) { return std::make_unique<NoFocus>(owner); };
  shell->availability = {false, "no-shell"};
  // Reads the state as the page would, then marks the page as seen. True only if it was told both
  // to close and that it was replaced.
  const auto told = [&](const char* page) {
    const Value state = app().state(page).get("app");
    windows().window_seen(page);
    return truthy(state.get("closing")) && truthy(state.get("replaced"));
  };
  EXPECT_FALSE(told("hidden"));
  {
    const Env off("TARNVEL_NO_WINDOW", "1");
    EXPECT_EQ(windows().show_window(), "already open");
    EXPECT_FALSE(told("hidden"));
  }
  EXPECT_THAT(windows().show_window(), StartsWith("msedge"));
  EXPECT_EQ(ran(), "msedge --app=" + app().url() + " --window-size=780,720");
  EXPECT_FALSE(told("hidden")) << "no window came yet, nor may one ever";
  EXPECT_FALSE(told("new"));
  EXPECT_TRUE(told("hidden"));
  // The replaced page does not count as open, although it was marked as seen a moment ago.
  EXPECT_THAT(windows().live_windows(), ElementsAre("new"));
}

TEST_F(Windows, are_opened_once_for_two_who_ask_at_the_same_time) {
  options.tray = [](App& owner) { return std::make_unique<NoFocus>(owner); };
  EXPECT_EQ(windows().open_app(), "shell");
  EXPECT_EQ(windows().show_window(), "shell") << "the accounts' windows are none for the status";
  EXPECT_EQ(windows().show_window(), "opened");
  EXPECT_THAT(shell->calls, ElementsAre(start_words(), start_words() + " --open-status"));

  shell->availability = {false, "no-shell"};
  // Once the shell is closed, its window no longer passes for one opened a moment ago, so the next
  // call starts a browser at once.
  windows().close_shell();
  EXPECT_THAT(windows().open_app(), StartsWith("msedge"));
  EXPECT_EQ(windows().show_window(), "opened");
  EXPECT_EQ(ran(), "msedge --app=" + app().url() + " --window-size=780,720");

  windows().window_seen("page");
  windows().window_gone("page");
  EXPECT_THAT(windows().show_window(), StartsWith("msedge"));
}

TEST_F(Windows, look_for_browsers_where_each_system_keeps_them) {
  // The empty `ProgramFiles` adds no paths: the list goes from `x86` straight to `own`.
  const Env first("ProgramFiles(x86)", "x86"), second("ProgramFiles", ""), third("LOCALAPPDATA", "own");
  const auto paths = [](const char* platform, std::size_t count) {
    std::vector<std::string> texts;
    for (const fs::path& browser : app_browsers(platform)) texts.push_back(browser.generic_string());
    // A list that is too short is filled up with empty texts and then fails the comparison.
    texts.resize(count);
    return texts;
  };
  EXPECT_THAT(
      paths("win-amd64", 5),
      ElementsAre("x86/Microsoft/Edge/Application/msedge.exe", "x86/Google/Chrome/Application/chrome.exe",
                  "own/Microsoft/Edge/Application/msedge.exe", "own/Google/Chrome/Application/chrome.exe",
                  which("msedge")->generic_string()));
  const std::vector<std::string> on_mac = paths("macosx-11.0-arm64", 5);
  EXPECT_EQ(on_mac[3], "/Applications/Brave Browser.app/Contents/MacOS/Brave Browser");
  EXPECT_EQ(on_mac[4],
            home_folder().generic_string() + "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome");
}

}  // namespace
}  // namespace tarnvel::trayhost
