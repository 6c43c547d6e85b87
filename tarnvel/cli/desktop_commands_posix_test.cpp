/*
 * Starts the built `dovrask` program as real processes and steers them over loopback and with
 * signals, to check which of them live on and which end. Most steps wait through `eventually`,
 * because the processes work in their own time: `is_up` waits for the app's record, and
 * `process_in` for a living process id in a file. A test that needs a runner first pairs the app
 * with the played cloud. `working_agent` then adds a job that hangs, to show whether the agent
 * goes down with its runner.
 */
#include <signal.h>

#include <list>

#include "tarnvel/base/json.h"
#include "tarnvel/base/number.h"
#include "tarnvel/trayhost.h"
#include "tests/support/cloud.h"
#include "tests/support/runner_app.h"

namespace tarnvel::cli {
namespace {

using ::testing::AllOf;
using testing::Env;
using testing::eventually;
using ::testing::HasSubstr;
using ::testing::StartsWith;

/// The built program, as people start it, on a desktop without tray and browser.
class RealApp : public ::testing::Test {
 protected:
  // The reference stays good while more apps start, since a `std::list` does not move its
  // elements.
  Child& start() {
    return started.emplace_back(std::vector<std::string>{program, "runner", "app"}, RunOptions(), true);
  }

  bool is_up(const Child& app) const {
    return eventually([&] { return trayhost::app_record().value_or(loopback::Record()).pid == app.pid(); });
  }
  bool command(const std::string& name, const Map& body = {}) const {
    return loopback::post(trayhost::app_record().value(), "api/" + name, body, 60).has_value();
  }
  bool pair() const {
    return command("connect", {{"cloud", cloud.url()}, {"code", testing::PlayedCloud::CODE}});
  }

  /// Waits for a living process, other than `old`, whose id stands in that file.
  std::int64_t process_in(const std::string& file, std::int64_t old = 0) const {
    std::int64_t pid = 0;
    // The file is read again on each try, as a new process may replace the id. Text that is no
    // number becomes 0, which the default `old` rules out. On a timeout the expectation fails and
    // the last id read is returned.
    EXPECT_TRUE(eventually([&] {
      pid = parse_int(folder.read(file)).value_or(0);
      return pid != old && pid_alive(pid);
    })) << folder.read("runner/logs/supervisor.log")
        << folder.read("runner/logs/runner.log");
    return pid;
  }
  std::int64_t runner(std::int64_t old = 0) const { return process_in("runner/runner-acme.lock", old); }

  /// Of a job that does not end by itself.
  std::int64_t working_agent() {
    // `$PPID` is the parent of the shell that runs the line, so the agent's own id lands in the
    // file before the agent holds.
    agent.plan({{{"run", "echo $PPID >'" + (folder / "agent").string() + "'"}}, agent.hold()});
    cloud.offer("implement", {{"card_key", "SH-1"}});
    return process_in("agent");
  }

  // Goes up three levels from the test program: /b/tests/cli/t gives /b/bin/dovrask.
  const std::string program =
      (own_program().parent_path().parent_path().parent_path() / "bin" / "dovrask").string();
  const testing::Folder folder;
  const Env own_folder{"TARNVEL_REGISTRY_DIR", (folder / "runner").string()};
  const Env port{"TARNVEL_APP_PORT", std::to_string(testing::free_port())},
      quick{"TARNVEL_RUNNER_POLL", "0.1"};
  const Env no_tray{"TARNVEL_TRAY_STUB", "1"}, no_window{"TARNVEL_NO_WINDOW", "1"},
      person{"CLAUDECODE", std::nullopt};
  const testing::FakeAgent agent;
  testing::PlayedCloud cloud;
  // Declared last and so destroyed first, while the folder, settings and cloud that the apps use
  // still exist.
  std::list<Child> started;
};

TEST_F(RealApp, is_one_however_many_start_at_once_on_a_fresh_machine) {
  for (int i = 0; i < 4; ++i) start();
  const auto ended = [](Child& app) { return app.wait(0).has_value(); };
  // Three of the four must give way; the one still running is the app whose pid the others name.
  ASSERT_TRUE(eventually([&] { return std::ranges::count_if(started, ended) >= 3; }));
  Child& first = *std::ranges::find_if_not(started, ended);
  ASSERT_TRUE(is_up(first));
  for (Child& later : started) {
    if (&later == &first) continue;
    EXPECT_EQ(later.wait(), 0);
    EXPECT_THAT(later.read_line().value(),
                StartsWith("· the runner app is already running (pid " + std::to_string(first.pid())));
  }

  kill(static_cast<pid_t>(first.pid()), SIGINT);
  EXPECT_EQ(first.wait(60), 0);
  EXPECT_THAT(folder.read("runner/logs/supervisor.log"), HasSubstr(" app closed\n"));
  EXPECT_EQ(folder.read("runner/app.json"), "");
}

TEST_F(RealApp, brings_a_killed_runner_back_and_ends_all_at_quit) {
  Child& app = start();
  ASSERT_TRUE(is_up(app) && pair());
  const std::int64_t killed = runner();
  ASSERT_GT(killed, 0);
  kill(static_cast<pid_t>(killed), SIGKILL);
  // The old id is passed because the lock file may still hold it. The job is offered after the new
  // runner is up, so that this one takes it.
  const std::int64_t second = runner(killed), at_work = working_agent();

  EXPECT_TRUE(command("quit"));
  EXPECT_EQ(app.wait(60), 0);
  EXPECT_FALSE(pid_alive(second));
  EXPECT_FALSE(pid_alive(at_work));
  // That is, within its 15 s.
  EXPECT_THAT(folder.read("runner/logs/supervisor.log"),
              HasSubstr("■ Stop — the runner and its jobs were ended"));
}

TEST_F(RealApp, answers_who_ends_it_right_after_its_start) {
  for (int i = 0; i < 10; ++i) {
    Child& app = start();
    ASSERT_TRUE(is_up(app));
    EXPECT_TRUE(command("quit"));
    EXPECT_EQ(app.wait(60), 0);
  }
}

TEST_F(RealApp, ends_with_the_logon_task_of_windows) {
  Child& app = start();
  ASSERT_TRUE(is_up(app) && pair());
  const std::int64_t at_work = runner();
  // Set after the app has started, so it reaches the uninstalling program and not the app. The
  // empty `schtasks` script takes the place of the Windows tool and succeeds.
  const Env system("TARNVEL_TASK_PLATFORM", "win32"), path("PATH", testing::path_with(folder / "bin"));
  testing::write_program(folder / "bin" / "schtasks", "#!/bin/sh\n");
  EXPECT_THAT(run({program, "runner", "uninstall-task"}).out,
              AllOf(StartsWith("✔ logon task \"Tarnvel runner\" removed"),
                    HasSubstr("\n  runner process " + std::to_string(app.pid()) + " ended")));
  EXPECT_EQ(app.wait(60), 0);
  EXPECT_FALSE(pid_alive(at_work));
}

TEST_F(RealApp, that_is_killed_leaves_nothing_behind_and_starts_again) {
  Child& app = start();
  ASSERT_TRUE(is_up(app) && pair());
  const std::int64_t first = runner(), at_work = working_agent();

  // SIGKILL leaves the app no chance to clean up, so the runner and the agent have to end without
  // its help.
  kill(static_cast<pid_t>(app.pid()), SIGKILL);
  EXPECT_TRUE(eventually([&] { return !pid_alive(first) && !pid_alive(at_work); }));
  EXPECT_TRUE(is_up(start()));
  // There is no second pairing: the check inside `process_in` fails unless a new runner comes up
  // from what was kept.
  runner(first);
}

TEST_F(RealApp, serves_its_page_after_an_update_has_replaced_the_installation) {
  const auto install = [&](const std::string& page) {
    folder.write("engine/release.json", "{}");
    folder.write("engine/share/tarnvel/ui/runner.html", page);
  };
  install("old page");
  const fs::path installed = folder / "engine/bin/tarnvel";
  make_folders(installed.parent_path());
  std::error_code other_disk;
  // A hard link cannot cross file systems; in that case the program is copied.
  fs::create_hard_link(resolve(program), installed, other_disk);
  if (other_disk) fs::copy_file(program, installed);
  ASSERT_TRUE(is_up(started.emplace_back(std::vector<std::string>{installed.string(), "runner", "app"})));

  // On POSIX a running program survives the removal of its file, so the app goes on and must take
  // the page from the new installation when asked.
  fs::rename(folder / "engine", folder / "former");
  remove_tree(folder / "former");
  install("new page");
  const std::string url = loopback::address(trayhost::app_record().value().port);
  EXPECT_EQ(http_request("GET", url).body, "new page");
  EXPECT_EQ(json_parse(http_request("GET", url + "api/state").body).get("package_kind"), "archive");
}

}  // namespace
}  // namespace tarnvel::cli
