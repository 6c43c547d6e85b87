#include "tarnvel/logon_service.h"
#include "tests/support/runner_app.h"

namespace tarnvel::trayhost {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::IsEmpty;
using ::testing::StartsWith;

class Commands : public testing::RunnerApp {
 protected:
  /// The reply's values, with the word for the state.
  std::string reply(const std::string& name, const char* body = "{}") {
    std::vector<std::string> values;
    for (const auto& [key, value] : app().command(name, json_parse(body).map())) {
      values.push_back(key == "state" ? key : text_form(value));
    }
    return join(values, "|");
  }

  void pair(const std::string& first = "https://a.example", const std::string& second = "https://b.example") {
    folder.write(
        "pairings.json",
        json_line(
            List{Map{{"key", "a"}, {"cloud", first}, {"company", "Acme"}, {"name", "desk"}, {"token", "old"}},
                 Map{{"key", "b"}, {"cloud", second}, {"token", "good"}}}));
  }
};

TEST_F(Commands, stand_in_the_menu_as_things_are) {
  const auto menu = [&] {
    std::string text;
    for (const auto& [command, label] : stub().menu()) text += command + "=" + label + "|";
    return text;
  };
  EXPECT_EQ(menu(),
            "start=Start|stop=Stop|pause=Pause|restart=Restart|-=-|window=Open status window|connect=Add an "
            "account…|"
            "update=Update now|-=-|update-policy:automatic=● Updates: automatic|update-policy:manual=○ "
            "Updates: manual|"
            "-=-|log=Open log|-=-|quit=Quit|");
  pair();
  EXPECT_EQ(reply("pause"), "True|state");
  EXPECT_EQ(reply("update-policy:manual"), "True|state");
  EXPECT_EQ(
      menu(),
      "start=Start|stop=Stop|resume=Resume|restart=Restart|-=-|window=Open status window|"
      "board:0=Open the board ▸ a|board:1=Open the board ▸ b|connect=Add an account…|update=Update now|-=-|"
      "update-policy:automatic=○ Updates: automatic|update-policy:manual=● Updates: manual|-=-|log=Open "
      "log|-=-|quit=Quit|");
  EXPECT_EQ(stub().menus().size(), 2u);
}

TEST_F(Commands, that_are_refused_change_and_note_nothing) {
  pair();
  for (const auto& [name, body, expected] : std::vector<std::array<const char*, 3>>{
           {"fly", "{}", "False|unknown command 'fly'"},
           {"connect", R"({"cloud": "https://x", "code": " "})",
            "False|a cloud URL and a pairing code are needed"},
           {"repair", R"({"key": "a"})", "False|a cloud URL and a pairing code are needed"},
           {"remove", R"({"org": " z ", "key": "a"})", "False|no pairing matches 'z'"},
           {"people", "{}", "False|unknown people action ''|state"},
           {"people", R"({"action": "accept", "user_id": "u"})",
            "False|no such person on this machine|state"},
           {"update-policy:manual", R"({"policy": "never"})",
            "False|unknown update policy 'never' — choose automatic or manual|state"},
           {"allow", R"({"hubs": "*", "types": []})", "False|hubs and types must be lists|state"},
           {"limits", R"({"summary_chars": "many"})", "False|the cap is a whole number of characters|state"},
           {"limits", R"({"summary_chars": 0})", "False|the cap must be at least 200 characters|state"},
           {"host", "{}", "False|an e-mail address and an API token are needed|state"},
           {"board:2", "{}", "True|state"},
           {"board:x", "{}", "True|state"}}) {
    EXPECT_EQ(reply(name, body), expected);
  }
  EXPECT_THAT(notes(), IsEmpty());
  EXPECT_EQ(folder.read("ran"), "");
}

TEST_F(Commands, change_the_settings_and_say_so) {
  runner::meet_person("0123456789", "zoe", "key");
  for (const auto& [name, body, expected, note] : std::vector<std::array<const char*, 4>>{
           {"kill-job", "{}", "True|state",
            "🛑 Quit — job (the running one) asked to stop from the window"},
           {"kill-job", R"({"job": "abcdefghij"})", "True|state",
            "🛑 Quit — job abcdefgh asked to stop from the window"},
           {"people", R"({"action": "accept", "user_id": "0123456789"})", "True||state",
            "🔑 accepted the signing keys of 01234567"},
           {"people", R"({"action": "forget", "user_id": "0123456789"})", "True||state",
            "🔑 forgot the signing keys of 01234567"},
           {"update-policy", R"({"policy": "manual"})", "True|state",
            "⬆ Updates: manual (this machine's policy)"},
           {"allow", R"({"hubs": ["*"], "types": ["chat", 7]})", "True|state",
            "🛡 Accepts saved — projects: all · kinds of work: 2"},
           {"limits", R"({"summary_chars": ""})", "True|outbound cap: none|state",
            "✂ outbound cap saved — none"},
           {"limits", R"({"summary_chars": "12000"})", "True|outbound cap: 12,000 characters|state",
            "✂ outbound cap saved — 12,000 characters"},
           {"host", R"({"forget": true})", "True|this machine is signed out of bitbucket|state",
            "🪣 signed out of bitbucket"}}) {
    EXPECT_EQ(reply(name, body), expected);
    EXPECT_EQ(notes().back(), note);
  }
  EXPECT_EQ(read_text(runner::_kill_flag()), "abcdefghij");
  EXPECT_THAT(runner::machine_allow().types, ElementsAre("chat", "7"));
  EXPECT_EQ(runner::machine_summary_cap(), 12000);
}

TEST_F(Commands, admit_a_flag_that_cannot_be_written) {
  folder.write("paused/in the way", "");
  folder.write("kill/in the way", "");
  EXPECT_THAT(reply("pause"), StartsWith("False|could not write the pause flag: "));
  EXPECT_THAT(reply("kill-job"), StartsWith("False|could not write the kill flag: "));
  EXPECT_THROW(reply("resume"), OsError);
  EXPECT_THAT(notes(),
              ElementsAre(StartsWith("⚠ could not write the pause flag: "), StartsWith("⚠ resume failed: ")));
}

TEST_F(Commands, for_accounts_run_the_engine) {
  pair();
  engine("printf 'out\\r\\n'; printf err >&2");
  EXPECT_EQ(reply("connect", R"({"cloud": " https://c ", "code": 12, "name": "", "serve_org": 1})"),
            "True|out\nerr|state");
  EXPECT_EQ(ran(), "engine -m tarnvel runner connect --cloud https://c --code 12 --serve-org");
  reply("repair", R"({"key": "a", "code": "new"})");
  EXPECT_EQ(ran(), "engine -m tarnvel runner connect --cloud https://a.example --code new --name desk");
  reply("remove", R"({"key": "a"})");
  EXPECT_EQ(ran(), "engine -m tarnvel runner remove a");

  engine("printf a" + std::string(1200, 'z') + "; exit 3");
  EXPECT_EQ(reply("remove", R"({"org": "b"})"), "False|" + std::string(1200, 'z') + "|state");
  reply("connect", R"({"cloud": "https://me:s3cret@d", "code": 1})");
  EXPECT_THAT(notes(),
              ElementsAre("✔ Add an account — https://c", "✔ Add an account — https://a.example",
                          "✕ Remove — Acme (https://a.example)",
                          "✘ Remove — https://b.example (https://b.example)", "✘ Add an account — d"));
}

TEST_F(Commands, for_updates_note_the_last_line) {
  EXPECT_EQ(reply("update"), "True||state");
  engine("echo first; echo " + std::string(200, 'x') + "; echo; exit 1");
  EXPECT_THAT(reply("update"), StartsWith("False|first\n"));
  reply("update-agent");
  EXPECT_THAT(ran(), EndsWith("runner update\nengine -m tarnvel runner update-agent"));
  EXPECT_THAT(notes(), ElementsAre("⬆ Update now — 0", "⬆ Update now — " + std::string(120, 'x'),
                                   "⬆ Update Claude Code — " + std::string(160, 'x')));

  fs::remove(options.program);
  EXPECT_THAT(reply("update"), StartsWith("False|No such file"));
}

TEST_F(Commands, go_on_to_the_next_cloud_when_one_refuses) {
  EXPECT_EQ(reply("allow-hubs"), "True||0 project(s) listed|state");
  const std::string nobody = "✘ no account is paired on this machine — nothing to send";
  EXPECT_EQ(reply("report"), "False|" + nobody + "|" + nobody + "|state");

  HttpServer cloud(0, [](HttpExchange& request) {
    request.body();
    if (request.header("Authorization") != "Bearer good") return request.reply(401, {}, "");
    request.reply(200, {},
                  R"({"id": "0123456789", "tenant_name": "Bee", "hubs": [{"guid": "g", "name": "Shop"}]})");
  });
  cloud.start();
  const std::string address = "http://127.0.0.1:" + std::to_string(cloud.port());
  pair(address, address);
  EXPECT_EQ(reply("allow-hubs"), "False|Acme: HTTP 401|1 project(s) listed|state");
  EXPECT_EQ(reply("report"),
            "True|✘ Acme: report not sent — HTTP 401\n✔ report 01234567 sent to " + address + "||state");
  EXPECT_EQ(notes().size(), 2u);
  const Value state = app().state();
  EXPECT_EQ(json_line(state.get("allow_hubs")), R"([{"guid": "g", "name": "Shop", "account": "Bee"}])");
  EXPECT_EQ(state.get("last_report").get("id8"), "01234567");

  cloud.stop();
  EXPECT_THAT(reply("allow-hubs"), StartsWith("False|Acme: "));
}

TEST_F(Commands, open_things_on_the_desktop) {
  SKIP_ON_WINDOWS("no program does the opening");
  pair();
  reply("board: -1");
  EXPECT_EQ(ran(), "xdg-open https://b.example");
  reply("log");
  EXPECT_EQ(ran(), "xdg-open " + logon_service::log_file().string());
  EXPECT_TRUE(is_file(logon_service::log_file()));
  reply("audit");
  EXPECT_EQ(ran(), "xdg-open " + (folder / "ledger").string());
  EXPECT_TRUE(is_dir(folder / "ledger"));
  EXPECT_EQ(reply("connect"), "True|msedge|state");
  EXPECT_EQ(ran(), "msedge --app=" + app().url() + "?connect=1 --window-size=780,720");
}

}  // namespace
}  // namespace tarnvel::trayhost
