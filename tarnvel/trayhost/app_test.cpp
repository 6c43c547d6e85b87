/*
 * Runs the app through its public calls, and the free functions that find it, open it or choose
 * its tray, against files, environment variables and stub programs that each test sets up. `app()`
 * is built from `options` as they stand, so a test changes them before its first call of it. What
 * the app then does is judged by its state and look, its notes, the calls that the tray stub has
 * recorded and the command lines that `ran()` gives. Where threads take part, a test waits for a
 * note, an event or a state before it checks.
 */
#include "tarnvel/trayhost/app.h"

#include <fmt/format.h>

#include <future>

#include "tarnvel/base/about.h"
#include "tarnvel/base/console.h"
#include "tarnvel/base/process.h"
#include "tarnvel/trayhost.h"
#include "tests/support/runner_app.h"

namespace tarnvel::trayhost {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using testing::Env;
using testing::eventually;
using ::testing::HasSubstr;
using ::testing::StartsWith;
using Call = TrayStub::Call;

class AppTest : public testing::RunnerApp {
 protected:
  // The process id is that of the test itself, so the state file names a process that is alive.
  void set_state(const std::string& key, const std::string& word, Map more = {}) {
    more.merge({{"org", key}, {"pid", own_pid()}, {"state", word}});
    write_text(runner::state_file(key), json_line(more));
  }
  // Only a has a token, which the test of the state looks for in the output.
  void pair_two() { folder.write("pairings.json", R"([{"key": "a", "token": "s3cret"}, {"key": "b"}])"); }
};

/// A back-end that fails wherever it can.
struct BrokenTray : TrayStub {
  using TrayStub::TrayStub;
  // Reached through `refresh_tray`, which must turn it into a note.
  void set(const Look&) override { throw RuntimeError("no icon"); }
  // Thrown out of the call on which `run` spends its life, so `run` has to wait for the end in
  // another way.
  void loop() override { throw RuntimeError("no loop"); }
  // Reached while the app quits, where it must not keep the rest of the shutdown from happening.
  int close_windows(const std::string&) override { throw RuntimeError("no windows"); }
};

TEST_F(AppTest, takes_the_given_port_else_the_named_one_else_a_free_one) {
  const int given = options.port, named = testing::free_port();
  // The blank before the number must not matter: the second app below still gets this port.
  const Env variable("TARNVEL_APP_PORT", " " + std::to_string(named));
  EXPECT_EQ(app().url(), "http://127.0.0.1:" + std::to_string(given) + "/");
  // The constructor itself binds, so the same options fail while the first app holds the port,
  // though that app was never run.
  EXPECT_THROW(App{options}, OsError);
  // The search begins at a port that is taken, so it has to end on a higher one.
  EXPECT_GT(_free_port(given), given);

  options.port = 0;
  const App second(options);
  EXPECT_EQ(second.port(), named);
  EXPECT_NE(second.token(), app().token());
  // The first is no number, the second is one above 65535, the highest port there is.
  for (const char* wrong : {"eighty", "74326"}) {
    const Env changed("TARNVEL_APP_PORT", wrong);
    EXPECT_THROW(App{options}, ValueError);
  }
}

TEST_F(AppTest, keeps_300_notes_and_logs_all) {
  // These are 301 notes, 0 to 300. Memory keeps 300 and so drops "0", while the log has them all.
  for (int i = 0; i <= 300; ++i) app().note(std::to_string(i));
  EXPECT_EQ(notes().front(), "1");
  EXPECT_EQ(lines_any(read_text(supervisor_log())).size(), 301u);

  remove_tree(folder / "logs");
  // A plain file now stands where the folder of the log was, so writing the log fails. The note
  // must reach memory all the same.
  folder.write("logs", "in the way");
  app().note("kept");
  EXPECT_EQ(notes().back(), "kept");
}

TEST(OrgRows, join_pairings_with_the_states_of_their_runners) {
  // The pairings bring a `state` and a token of their own, to show that the first is replaced and
  // the second is left out of the rows.
  const Value report = json_parse(R"({
    "pairings": [{"key": "a", "state": 0, "org": "A", "token": "t"}, {"key": "b", "org": "b.example"},
                 {"key": "c", "org": ""}, {"key": "d", "org": "D"}, {"key": "e", "org": "E"}],
    "states": [{"org": "a", "live": true, "state": "idle"},
               {"org": "a", "live": true, "state": "busy", "pid": 7, "at": "then", "job": {"id": "j"}, "update": {}},
               {"cloud": "https://b.example", "live": true, "state": "idle"},
               {"org": "c", "live": false, "state": "busy", "pid": 8, "job": 1, "update": 1, "last_error": "oh"},
               {"org": "D", "live": true}]})");
  const auto words = [&](bool running, bool paused) {
    std::vector<std::string> found;
    for (const Value& row : org_rows(report, running, paused)) found.push_back(row.get("state").text());
    return join(found, " ");
  };
  // For a the later of its two states counts. The second row finds its state by the host in
  // `cloud`, c has one that is not live, d is live without a state word, and e has none at all.
  EXPECT_EQ(words(true, false), "busy idle stopped starting stopped");
  // Pausing changes the word of an idle runner only; a busy one stays busy until its job is over.
  EXPECT_EQ(words(true, true), "busy paused stopped starting stopped");
  // Without a supervisor the states in the report count for nothing, even those marked live.
  EXPECT_EQ(words(false, true), "stopped stopped stopped stopped stopped");

  const List rows = org_rows(report, true, false);
  // The empty `update` of the state becomes null, as does the number that c has there, so a reader
  // finds a filled map or nothing.
  EXPECT_EQ(json_line(rows[0]), R"({"key": "a", "state": "busy", "org": "A", "pid": 7, "at": "then", )"
                                R"("job": {"id": "j"}, "last_error": "", "engine": "", "update": null})");
  // A runner that is not live loses its pid and job, which would be stale, but keeps its last
  // error, which may tell why it ended.
  EXPECT_EQ(json_line(rows[2]), R"({"key": "c", "org": "", "state": "stopped", "pid": null, "at": null, )"
                                R"("job": null, "last_error": "oh", "engine": "", "update": null})");

  // A live runner without a pairing still gets a row, under the key "runner", but only while the
  // supervisor runs.
  const Value unpaired = json_parse(R"({"states": [{"live": true, "state": "idle"}]})");
  EXPECT_EQ(org_rows(unpaired, true, true).at(0).get("key"), "runner");
  EXPECT_TRUE(org_rows(unpaired, false, false).empty());
}

TEST_F(AppTest, gathers_its_state_and_shows_no_token) {
  pair_two();
  set_state("a", "idle", {{"cloud_limit", 900}, {"last_error", "zzz"}, {"audit_note", "disk full"}});
  // The limit is a text here and a number for a. The state must give 4000 as a number, and not the
  // 900 of a.
  set_state("b", "idle", {{"cloud_limit", "4000"}, {"last_error", "aaa"}, {"update", Map{{"version", "9"}}}});
  folder.write("hosts.json", R"({"bitbucket": {"email": "e", "token": "s3cret"}})");
  folder.write("agents.json",
               R"({"at": "then", "inventory": [{"id": "codex-cli"}, {"id": "claude-cli", "version": "2"}]})");
  // Entry 2 is no map and is left out. The others are sorted by account, then by name without
  // regard to case: 4 has no account and comes first, then b (1) before C (3), which makes "413".
  // By plain bytes, C would come before b.
  folder.write("hub-names.json",
               R"({"1": {"name": "b", "account": "X"}, "2": 5, "3": {"name": "C", "account": "X"},
                                     "4": {"name": "z"}})");
  const Value state = app().state();

  std::vector<std::string> keys;
  for (const auto& [key, value] : state.map()) keys.push_back(key);
  // Joined into one text, the keys are compared in their order as well as by name.
  EXPECT_EQ(join(keys, " "),
            "engine package package_kind port last_report limits audit claude agents probing probed_at app "
            "orgs harnesses people job_proof allow job_types hosts update_policy update allow_hubs logs");
  // The secret is in the pairings and in the hosts file, and searching the whole text finds it
  // wherever it might slip through.
  EXPECT_THAT(json_line(state), ::testing::Not(HasSubstr("s3cret")));
  EXPECT_EQ(json_line(state.get("limits")), R"({"summary_chars": null, "cloud": 4000})");
  EXPECT_EQ(state.get("audit").get("note"), "disk full");
  EXPECT_EQ(state.get("claude").get("version"), "2");
  EXPECT_EQ(state.get("probed_at"), "then");
  EXPECT_EQ(state.get("app").get("last_error"), "zzz");
  EXPECT_EQ(state.get("update").get("version"), "9");
  std::string guids;
  for (const Value& hub : state.get("allow_hubs").list()) guids += hub.get("guid").text();
  EXPECT_EQ(guids, "413");

  // Valid JSON of the wrong shape counts as no agents, and is no error.
  folder.write("agents.json", "[1]");
  EXPECT_EQ(app().state().get("harnesses"), List());
}

TEST_F(AppTest, walks_the_ledger_again_only_after_it_was_opened) {
  const auto jobs = [&] { return app().state().get("audit").get("jobs_month"); };
  // This first call also fills the cache, so the job written next stays unseen until the cache is
  // dropped.
  EXPECT_EQ(jobs(), 0);
  // The folder is named after the current month, the one that `jobs_month` counts.
  folder.write("ledger/a/" + format_time(wall_now(), "%Y-%m") + "/job.json", "{}");
  EXPECT_EQ(jobs(), 0);
  app().forget_audit_summary();
  EXPECT_EQ(jobs(), 1);
}

TEST_F(AppTest, looks_as_its_runners_are) {
  const std::string engine = fmt::format("engine {}", ENGINE_VERSION);
  // The flag is set before anything runs: a stopped app is grey, paused or not. The flag shows
  // only after the start.
  app().pause();
  EXPECT_EQ(app().look(), (Look{"grey", "Dovrask runner — stopped (" + engine + ")"}));
  app().start_runner();
  EXPECT_EQ(app().look(), (Look{"amber", "Dovrask runner — paused"}));
  app().resume();
  // Resuming twice is no error, although the flag is gone by then.
  app().resume();
  EXPECT_EQ(app().look(), (Look{"green", "Dovrask runner — 0 companies · " + engine}));
  // Paired, but no runner has written a state yet, hence amber and not green.
  folder.write("pairings.json", R"([{"key": "a"}])");
  EXPECT_EQ(app().look(), (Look{"amber", "Dovrask runner — 1 company · " + engine}));

  pair_two();
  // One runner is enough to colour the whole icon. The last row shows that the colour goes back as
  // soon as the states do.
  for (const auto& [a, b, color] :
       std::vector<std::array<const char*, 3>>{{"idle", "busy", "green"},
                                               {"needs-update", "updating", "blue"},
                                               {"idle", "needs-repair", "amber"},
                                               {"needs-agent-update", "idle", "amber"},
                                               {"idle", "idle", "green"}}) {
    set_state("a", a);
    set_state("b", b);
    EXPECT_EQ(app().look().color, color) << a << " " << b;
  }

  // Four crashes are one below `CRASH_AMBER`, so the colour stays. The key "runner" stands for no
  // account, which is why the message names none.
  for (int i = 0; i < 4; ++i) app()._on_event("crash", "runner", "exit code 1");
  EXPECT_EQ(app().look().color, "green");
  EXPECT_EQ(app().state().get("app").get("last_error"), "the runner ended — exit code 1");
  // The fifth crash reaches the limit. Of the error, the tooltip shows 60 characters: 25 for "the
  // runner for a ended — " and 35 of the 100 x.
  app()._on_event("crash", "a", std::string(100, 'x'));
  const std::string tip =
      "Dovrask runner — restarting after 5 crashes: the runner for a ended — " + std::string(35, 'x');
  // No refresh was asked for here: the event itself has updated the tray.
  EXPECT_EQ(stub().calls().back(), (Call{"NIM_MODIFY", "amber", tip}));

  // A restart after an update sets the crashes back to 0, but counts as a restart like each crash
  // before it: 4 + 1 + 1 = 6.
  app()._on_event("restart", "a", "");
  const Value block = app().state().get("app");
  EXPECT_EQ((List{block.get("restarts"), block.get("crashes"), block.get("color"), block.get("last_update")}),
            (List{6, 0, "green", "engine restarted after a self-update (a)"}));
}

TEST_F(AppTest, touches_the_tray_and_the_log_only_when_something_has_changed) {
  app().refresh_tray();
  // The look is the same as the one shown, so this second refresh adds no call.
  app().refresh_tray();
  EXPECT_EQ(stub().calls().size(), 2u);

  // Half a JSON text makes reading the pairings fail. The second refresh fails for the same
  // reason, which `look_failure_` remembers, so one note is enough.
  folder.write("pairings.json", "{");
  app().refresh_tray();
  app().refresh_tray();
  EXPECT_THAT(notes(), ElementsAre(StartsWith("⚠ tray update failed: ")));
}

TEST_F(AppTest, starts_and_stops_a_runner_for_each_account) {
  folder.write("pairings.json", R"([{"key": "a"}])");
  app().start_runner();
  // Does nothing, as the supervisor runs already: one command line and one start note come of both
  // calls.
  app().start_runner();
  EXPECT_EQ(ran(), "engine -m tarnvel runner start --account a --supervised");
  // Raises the crash count, so that the 0 after the restart means something.
  app()._on_event("crash", "a", "");
  app().restart_runner();
  EXPECT_EQ(ran(), "engine -m tarnvel runner start --account a --supervised");
  EXPECT_EQ(app().state().get("app").get("crashes"), 0);
  app().stop_runner();
  EXPECT_FALSE(app().running());

  // Notes about single runners depend on when their programs end, so they are taken out before the
  // order is checked.
  std::vector<std::string> own = notes();
  std::erase_if(own,
                [](const std::string& note) { return note.find("the runner for") != std::string::npos; });
  const char *start = "▶ Start — supervising the runner",
             *stop = "■ Stop — the runner and its jobs were ended";
  // The pair in the middle is the restart, which is a stop followed by a start.
  EXPECT_THAT(own, ElementsAre(start, stop, start, stop));
}

TEST_F(AppTest, starts_no_runner_once_it_is_to_end) {
  app().quit();
  app().start_runner();
  EXPECT_FALSE(app().running());
  // A restart must not get round the refusal through its second half.
  app().restart_runner();
  EXPECT_FALSE(app().running());
}

TEST_F(AppTest, does_not_call_a_runner_stopped_that_is_still_ending) {
  folder.write("pairings.json", R"([{"key": "a"}])");
  // This engine goes on until the file `over` exists, so it surely outlasts the hundredth of a
  // second that the supervisor gets to end.
  program("engine", "until [ -e '" + testing::script_path(folder / "over") + "' ]; do sleep 0.02; done");
  options.stop_wait = 0.01;
  app().start_runner();
  ran();
  app().stop_runner();
  EXPECT_THAT(notes(), Contains("⚠ Stop — the runner is still ending its jobs"));
  // Although its runner is still ending, the app has let go of the supervisor and no longer counts
  // as running.
  EXPECT_FALSE(app().running());
  // Lets the stub program leave its loop.
  folder.write("over", "");
}

TEST_F(AppTest, probes_one_at_a_time) {
  // The program answers only once `go` exists, which keeps the first probe under way while the
  // second is asked for.
  const fs::path claude = program("claude", "until [ -e '" + testing::script_path(folder / "go") +
                                                "' ]; do sleep 0.02; done; echo 2.1.0");
  const Env found("TARNVEL_CLAUDE", claude.string());
  const Env models("TARNVEL_HARNESS_MODELS", R"({"claude-cli": ["opus", "haiku"]})");
  EXPECT_TRUE(app().probe());
  const Map refused = app().command("reprobe");
  EXPECT_EQ(refused.get("started"), false);
  EXPECT_EQ(refused.get("out"), "a probe is already running — wait for it");
  EXPECT_EQ(refused.get("state").get("probing"), true);

  folder.write("go", "");
  // A probe works on a thread of its own, so its end has to be waited for.
  const auto probed = [&] { return eventually([&] { return app().state().get("probing") == false; }); };
  ASSERT_TRUE(probed());
  EXPECT_EQ(notes().back(), "🔎 agents — claude-cli[opus,haiku]");
  // The file now says that there is no agent, but the result of the last probe in memory goes
  // before it.
  folder.write("agents.json", R"({"inventory": []})");
  EXPECT_EQ(app().state().get("harnesses").list().size(), 1u);

  // The variable still names the program that is now gone. This probe has to replace the earlier
  // result, and its note begins differently because the user asked for it.
  fs::remove(claude);
  EXPECT_EQ(app().command("reprobe").get("started"), true);
  ASSERT_TRUE(probed());
  EXPECT_EQ(notes().back(), "🔎 Re-probe — no agent found on this machine");
}

TEST_F(AppTest, can_be_found_while_it_runs_and_leaves_in_order) {
  Event announced;
  App& running = app();
  // `run` blocks until the app ends, so it gets a thread and the test plays the other process.
  const auto life = std::async(std::launch::async, [&] { running.run([&] { announced.set(); }); });
  announced.wait();
  EXPECT_EQ(app_record(), (loopback::Record{app().port(), own_pid(), app().token()}));
  EXPECT_TRUE(noted("▶ Start — supervising the runner"));

  // The command still gets its full reply, with `closing` already set, before the server goes
  // down.
  EXPECT_EQ(app().command("quit").get("state").get("app").get("closing"), true);
  life.wait();
  EXPECT_FALSE(is_file(app_file()));
  EXPECT_FALSE(port_listens(app().port()));
  EXPECT_EQ(notes().front(), fmt::format("app up (pid {}, engine {}) — window {} · tray stub", own_pid(),
                                         ENGINE_VERSION, app().url()));
  EXPECT_THAT(notes(), Contains("app closed"));
  // How often the look changes depends on timing. What must hold is the order of the rest: the
  // icon appears, the windows close, the icon goes.
  std::vector<Call> calls = stub().calls();
  std::erase_if(calls, [](const Call& call) { return call[0] == "NIM_MODIFY"; });
  EXPECT_THAT(calls, ElementsAre(Call{"NIM_ADD", "grey", "Dovrask runner — starting"},
                                 Call{"WM_CLOSE", "Dovrask runner"}, Call{"NIM_DELETE"}));
  // Nothing is paired, so there was no runner to start, and no window was opened.
  EXPECT_EQ(folder.read("ran"), "");
}

TEST_F(AppTest, outlives_a_failing_tray) {
  // Has to come before the first `app()`, which builds the tray.
  options.tray = [](App& owner) { return std::make_unique<BrokenTray>(owner); };
  options.open_win = true;
  App& running = app();
  const auto life = std::async(std::launch::async, [&] { running.run(); });
  EXPECT_TRUE(noted("⚠ tray loop failed (RuntimeError('no loop')) — running window-only from here"));
  EXPECT_EQ(ran(), "msedge --app=" + app().url() + " --window-size=780,720");
  // The tray's loop is over by now, yet the page must be served until someone quits.
  EXPECT_EQ(http_request("GET", app().url() + "api/state").status, 200);
  app().quit();
  life.wait();
  EXPECT_THAT(notes(), ::testing::IsSupersetOf({"⚠ tray update failed: no icon",
                                                "⚠ window sweep failed: no windows", "app closed"}));
}

TEST_F(AppTest, is_not_taken_for_running_when_its_id_has_become_anothers) {
  // No server listens yet; a fresh file with the id of a living process is enough.
  loopback::publish(app_file(), options.port, "key");
  EXPECT_TRUE(app_record());
  // Now the file is a day old, older than this process, so the id in it must have belonged to an
  // earlier one.
  fs::last_write_time(app_file(), fs::last_write_time(app_file()) - std::chrono::hours(24));
  EXPECT_FALSE(app_record());
  {
    const Capture output;
    EXPECT_EQ(status_open(), 1);
    EXPECT_EQ(output.text(), "✘ the runner app is not running — start it: dovrask runner app\n");
  }
  // The file is as old as before, but now the app answers on its port, and that settles it.
  app().server().start();
  EXPECT_TRUE(app_record());
}

TEST_F(AppTest, is_asked_for_its_window_by_later_starts) {
  app().server().start();
  loopback::publish(app_file(), app().port(), app().token());
  // Makes a page count as open for the next ten minutes, so that later requests bring it to the
  // front and open no second window.
  app().windows().window_seen("page", mono_now() + 600);
  EXPECT_EQ(open_live_window("http://x/?connect=1#top"), "focused");
  // Of the address, only the part between the ? and the # is kept for the page to fetch.
  EXPECT_EQ(app().windows().pending_query(), "connect=1");
  EXPECT_EQ(open_live_app("http://x/"), "focused");

  const Capture output;
  EXPECT_EQ(run(true, 1) + run(false) + status_open(), 0);
  // With a token that is not its own, the app cannot be asked to show its window, so the caller
  // opens one itself.
  loopback::publish(app_file(), app().port(), "of an earlier start");
  EXPECT_EQ(status_open(), 0);
  EXPECT_EQ(ran(), "msedge --app=" + app().url() + " --window-size=780,720");
  EXPECT_THAT(output.text(),
              StartsWith(fmt::format(
                  "· the runner app is already running (pid {0}) — focused ({1})\n"
                  "· the runner app is already running (pid {0}) — window not opened (--no-window) ({1})\n"
                  "✔ status window opened (focused) — {1}\n"
                  "✔ status window opened (msedge",
                  own_pid(), app().url())));
}

TEST_F(AppTest, says_so_where_no_window_can_be_opened) {
  // No page has been seen here either, so there is nothing to bring to the front, and opening is
  // ruled out.
  const Env headless("TARNVEL_NO_WINDOW", "1");
  app().server().start();
  loopback::publish(app_file(), app().port(), app().token());
  const Capture output;
  EXPECT_EQ(run(true, 1) + status_open(), 0);
  EXPECT_EQ(output.text(), fmt::format("· the runner app is already running (pid {0}) — none ({1})\n"
                                       "⚠ no window could be opened here — {1}\n",
                                       own_pid(), app().url()));
}

TEST_F(AppTest, gets_the_first_tray_that_can_be_built) {
  const TrayMaker works = options.tray,
                  fails = [](App&) -> std::unique_ptr<Tray> { throw OsError("no desktop"); };
  const auto chosen = [&](const TrayMakers& makers) {
    // What is printed and the kind of the tray go into one text, so each check below covers both.
    const Capture output;
    const std::string kind(make_tray(app(), makers)->kind());
    return output.text() + kind;
  };
  const std::string none =
      "ⓘ no tray on this platform (pystray not installed) — running window-only: " + app().url() +
      "  (Ctrl-C stops the runner)\nnone";
  EXPECT_EQ(chosen({{}, fails, works}), "stub");
  EXPECT_EQ(chosen({{}, works, fails}), "stub");
  EXPECT_EQ(chosen({{}, fails, fails}), none);
  // A failure of the first maker is reported and ends the search, though the third would work.
  EXPECT_EQ(chosen({fails, {}, works}), "⚠ tray unavailable (no desktop) — running window-only\n" + none);
  // On this platform the same makers give the tray of the third, without a warning.
  const Env elsewhere("TARNVEL_TASK_PLATFORM", "linux2");
  EXPECT_EQ(chosen({fails, {}, works}), "stub");
  // Being set is what counts, even to "0", and no maker is needed then.
  const Env stubbed("TARNVEL_TRAY_STUB", "0");
  EXPECT_EQ(chosen({}), "stub");
}

}  // namespace
}  // namespace tarnvel::trayhost
