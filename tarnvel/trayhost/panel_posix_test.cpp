/*
 * Runs the app's Linux tray on a private D-Bus daemon, with the test in the part of the panel.
 * SetUp starts the daemon and points the environment at it, start_app runs the app on a second
 * thread, and start_panel waits until the tray has registered and given its bus name. Questions
 * and clicks then go to that name through dbus-send, while signals are awaited on the panel's own
 * connection.
 */
#include "tarnvel/trayhost/panel.h"

#include <future>

#include "tarnvel/base/process.h"
#include "tarnvel/trayhost/host.h"
#include "tests/support/runner_app.h"

namespace tarnvel::trayhost {
namespace {

using testing::Env;
using testing::eventually;
using ::testing::HasSubstr;
using ::testing::StartsWith;

constexpr char BUS_CONFIG[] = R"(<busconfig><listen>unix:dir={folder}</listen>
  <policy context="default"><allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/></policy>
</busconfig>)";

/// The app runs on a bus of its own, and the test plays the panel.
class Panel : public testing::RunnerApp {
 protected:
  void SetUp() override {
    if (!which("dbus-daemon") || !which("dbus-send")) GTEST_SKIP() << "needs D-Bus";
    const fs::path config = folder.write("bus.conf", fill(BUS_CONFIG, {{"folder", folder.path().string()}}));
    daemon.emplace(
        std::vector<std::string>{"dbus-daemon", "--print-address", "--config-file=" + config.string()});
    // The daemon prints its address once it listens, so reading the line also waits for it. The
    // variable then leads the app, the panel and dbus-send to the same bus.
    address.emplace("DBUS_SESSION_BUS_ADDRESS", daemon->read_line());
    options.tray = {};
  }

  void TearDown() override {
    // Runs after a skipped SetUp too, when no app was started. Otherwise get() waits for the app's
    // thread and rethrows what ended it.
    if (!life.valid()) return;
    app().quit();
    life.get();
  }

  void start_app() {
    life = std::async(std::launch::async, [&running = app()] { running.run(); });
  }

  void start_panel() {
    panel = host::session_bus();
    const std::string bus = "org.freedesktop.DBus";
    // Asked for before the name is taken, since the app may register and send signals as soon as
    // it sees the new owner.
    for (const char* news : {"interface='org.kde.StatusNotifierItem'", "interface='com.canonical.dbusmenu'"})
      panel->call(bus, {"/", bus, "AddMatch"}, {"s", {news}});
    panel->call(bus, {"/", bus, "RequestName"}, {"su", {"org.kde.StatusNotifierWatcher", 0}});
    await("RegisterStatusNotifierItem");
  }

  /// Until the panel has got such a call or signal.
  void await(const std::string& name) {
    bool came = false;
    ASSERT_TRUE(eventually([&] {
      // The empty reply lets the app's registering call return. The name is kept whichever message
      // is awaited, because a new registration may come at any time.
      panel->serve(0.05, [&](const Bus::Message& message) {
        if (message.member.name == "RegisterStatusNotifierItem") item = message.argument(0).text();
        came = came || message.member.name == name;
        return Bus::Body();
      });
      return came;
    }));
  }

  /// The item's reply as a reader of D-Bus's own prints it.
  std::string ask(const std::vector<std::string>& words) {
    std::vector<std::string> argv = {"dbus-send", "--session", "--print-reply", "--dest=" + item};
    argv.insert(argv.end(), words.begin(), words.end());
    // An error reply comes back as text that starts with Error, which the tests use to tell that a
    // property or the whole item is gone.
    return collapse(tarnvel::run(argv).text());
  }
  std::string property(const std::string& name) {
    return ask({"/StatusNotifierItem", "org.freedesktop.DBus.Properties.Get",
                "string:org.kde.StatusNotifierItem", "string:" + name});
  }
  std::string layout() {
    // Depth -1 asks for the children as well. The item refreshes its menu before it answers, so a
    // changed pairings file shows without waiting for the periodic look.
    return ask({"/MenuBar", "com.canonical.dbusmenu.GetLayout", "int32:0", "int32:-1", "array:string:"});
  }
  void send_event(int id, const std::string& event = "clicked") {
    // dbus-send waits for the reply, so the menu has handled the event on return, though its
    // command may still be running in the background.
    ask({"/MenuBar", "com.canonical.dbusmenu.Event", "int32:" + std::to_string(id), "string:" + event,
         "variant:int32:0", "uint32:0"});
  }

  // Declared before the panel and so destroyed after it, which keeps the bus alive until the panel
  // has let go.
  std::optional<Child> daemon;
  std::optional<Env> address;
  std::future<void> life;
  std::unique_ptr<Bus> panel;
  std::string item;
};

TEST_F(Panel, gets_the_icon_when_it_comes_after_the_app_and_when_it_comes_again) {
  start_app();
  start_panel();
  EXPECT_THAT(property("Menu"), HasSubstr("object path \"/MenuBar\""));
  EXPECT_THAT(property("ToolTip"), HasSubstr("Dovrask runner — 0 companies"));
  EXPECT_THAT(property("IconPixmap"), HasSubstr("int32 64 int32 64 array of bytes [ 00 00 00 00"));
  EXPECT_THAT(property("IconPixmap"), HasSubstr("ff 22 c5 5e ff 22 c5 5e"));
  EXPECT_THAT(property("Nothing"), StartsWith("Error"));

  // Closing the connection frees the watcher's name. The second start succeeds only if the app
  // registers again on seeing a new owner.
  panel.reset();
  start_panel();
}

TEST_F(Panel, shows_the_menu_and_follows_a_click) {
  // The lone surrogate must arrive as a replacement character, for D-Bus strings have to be valid
  // UTF-8, and the underscore doubled, so that it marks no access key.
  folder.write("pairings.json", R"([{"key": "a_b\ud83d"}])");
  start_app();
  start_panel();
  const std::string menu = layout();
  for (const char* entry : {R"(int32 3 array [ dict entry( string "label" variant string "Pause" ))",
                            R"(int32 5 array [ dict entry( string "type" variant string "separator" ))",
                            "Open the board ▸ a__b�"}) {
    EXPECT_THAT(menu, HasSubstr(entry));
  }

  // Unknown ids, the menu itself and a separator: none may do anything, nor may an event other
  // than a click.
  for (const int id : {-1, 0, 5, 99}) send_event(id);
  send_event(2, "hovered");
  send_event(3);
  await("NewIcon");
  EXPECT_TRUE(eventually([&] { return property("Title").ends_with("— paused\""); }));
  EXPECT_THAT(property("IconPixmap"), HasSubstr("ff f5 9e 0b"));
  EXPECT_THAT(layout(), HasSubstr("\"Resume\""));
}

TEST_F(Panel, opens_no_other_board_after_an_account_was_removed) {
  const auto pair = [&](const std::vector<std::string>& names) {
    List pairings;
    for (const std::string& name : names)
      pairings.push_back(Map{{"key", name}, {"cloud", "https://" + name + ".example"}});
    folder.write("pairings.json", json_line(pairings));
  };
  pair({"a", "b", "c"});
  start_app();
  start_panel();
  EXPECT_THAT(layout(), HasSubstr(R"(int32 7 array [ dict entry( string "label" variant string "Open the )"
                                  R"(board ▸ a" ))"));
  pair({"b", "c"});
  // The click refreshes the menu first. Entry 7 is then no longer shown, so the click is dropped
  // instead of opening b, which has moved into a's place.
  send_event(7);
  await("LayoutUpdated");
  EXPECT_THAT(layout(), HasSubstr(R"(int32 20 array [ dict entry( string "label" variant string "Open the )"
                                  R"(board ▸ c" ))"));
  // The entry for c has a new id since c moved up. Once its board has opened, the earlier click
  // has had its chance to open b's.
  send_event(20);
  const auto opened = [&](const char* board) { return folder.read("ran").find(board) != std::string::npos; };
  EXPECT_TRUE(eventually([&] { return opened("xdg-open https://c.example"); }));
  EXPECT_FALSE(opened("xdg-open https://b.example"));
}

TEST_F(Panel, can_quit_the_app_during_an_update) {
  engine("until [ -e '" + (folder / "over").string() + "' ]; do sleep 0.02; done");
  start_app();
  start_panel();
  send_event(8);
  EXPECT_EQ(ran(), "engine -m tarnvel runner update");
  send_event(15);
  EXPECT_TRUE(noted("app closed"));
  EXPECT_THAT(property("Title"), StartsWith("Error"));
  folder.write("over", "");
}

TEST_F(Panel, takes_the_icon_but_not_the_app_with_it_when_the_bus_ends) {
  start_app();
  start_panel();
  daemon->end_tree();
  EXPECT_TRUE(
      noted("⚠ tray loop failed (OsError('the session bus is gone')) — running window-only from here"));
  EXPECT_TRUE(app().running());
  EXPECT_THROW(host::session_bus(), OsError);
}

}  // namespace
}  // namespace tarnvel::trayhost
