/*
 * Drives TrayWin32 and the window helpers against a fake Win32Api, so that no real desktop is
 * needed. The fake writes many calls down as strings, keeps bitmaps and icons in a table by
 * handle, and plays the message loop from a queue of turns. The fixture is the fake and the app's
 * harness in one, and hands itself to the tray. A test may queue turns, run the loop until the
 * queue is empty or a quit is posted, and then send messages straight to the window procedure,
 * which the fake keeps.
 */
#include "tarnvel/trayhost/notify_area.h"

#include <fmt/format.h>

#include <deque>
#include <map>

#include "tarnvel/base/console.h"
#include "tarnvel/base/utf16.h"
#include "tests/support/runner_app.h"

namespace tarnvel::trayhost {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

constexpr unsigned TRAY_EVENT = 0x8001;

struct FakeWin32 : Win32Api {
  static constexpr Handle WINDOW = 100, MENU = 200;
  struct Shown {
    std::string title;
    bool visible = true, iconic = false;
  };

  int last_error() override { return 1407; }

  // A map goes through its handles in ascending order, so the first matching window is
  // predictable: 5 comes before 6.
  std::vector<Handle> enum_windows() override {
    std::vector<Handle> handles;
    for (const auto& [handle, window] : desktop) handles.push_back(handle);
    return handles;
  }
  bool is_window_visible(Handle window) override { return desktop.at(window).visible; }
  std::string window_text(Handle window) override { return desktop.at(window).title; }
  bool is_iconic(Handle window) override { return desktop.at(window).iconic; }
  void show_window(Handle window, int command) override { record("show {} {}", window, command); }
  void set_foreground_window(Handle window) override { record("front {}", window); }
  void post_message(Handle window, unsigned id) override {
    record("post {} {}", window, id);
    // Runs later, from dispatch_next_message, as a posted message does; destroy_window calls the
    // procedure at once instead.
    turns.push_back([this, window, id] { procedure({window, id}); });
  }

  void register_class(const std::string&, Procedure given) override { procedure = std::move(given); }
  Handle create_window(const std::string&, const std::string&) override { return window_handle; }
  void destroy_window(Handle window) override { procedure({window, 0x2}); }
  // An answer that shows a test when a message was passed on: 0x400 gives 0x401.
  std::intptr_t def_window_proc(const Message& message) override { return message.id + 1; }
  bool dispatch_next_message() override {
    if (quit_posted || turns.empty()) return false;
    // The turn runs while still in the queue. It may post more, for push_back on a deque leaves
    // references to its elements valid; popping first would destroy the function before its call.
    turns.front()();
    turns.pop_front();
    return true;
  }
  void post_quit_message() override { quit_posted = true; }

  Handle create_popup_menu() override { return MENU; }
  void append_menu(Handle, unsigned flags, unsigned id, const std::string& label) override {
    record("entry {:#x} {} {}", flags, id, label);
  }
  Point cursor_pos() override { return {3, 4}; }
  unsigned track_popup_menu(Handle, unsigned flags, Point at, Handle) override {
    record("track {:#x} {},{}", flags, at.x, at.y);
    return chosen;
  }
  void destroy_menu(Handle menu) override { record("destroy {}", menu); }

  // With a metric of 0 the tray is expected to fall back on 16 pixels, the size that the icon
  // tests count on.
  int system_metric(int) override { return 0; }
  Handle load_icon(const fs::path& file, int size) override {
    return make(fmt::format("{} at {}", file.filename().string(), size));
  }
  Handle create_bitmap(int, unsigned, std::string_view bits) override { return make(std::string(bits)); }
  void delete_object(Handle bitmap) override { objects.erase(bitmap); }
  Handle create_icon(Handle mask, Handle color) override {
    // A mask of 16 × 16 pixels at one bit each takes 32 bytes. Both bitmaps must still exist here,
    // for at() throws on a deleted handle.
    EXPECT_EQ(objects.at(mask), std::string(32, '\0'));
    return make(objects.at(color));
  }
  void destroy_icon(Handle icon) override { objects.erase(icon); }
  void notify_icon(unsigned operation, const Notification& data) override {
    notified.push_back(fmt::format("{} {:#x} {}", operation, data.flags, from_utf16(data.tip)));
    // Throws when the icon was destroyed before the notification that names it, so the old one may
    // be freed only after the swap.
    icon_shown = objects.at(data.icon);
  }

  template <typename... Values>
  void record(fmt::format_string<Values...> form, Values&&... values) {
    calls.push_back(fmt::format(form, std::forward<Values>(values)...));
  }
  Handle make(std::string content) {
    // Handles start at 1 and are not used twice, so 0 stays free for none and a stale handle finds
    // nothing.
    objects[++last_object] = std::move(content);
    return last_object;
  }

  std::map<Handle, Shown> desktop;
  Handle window_handle = WINDOW, last_object = 0;
  unsigned chosen = 0;
  Procedure procedure;
  std::deque<std::function<void()>> turns;  // of the message loop, which ends after the last
  bool quit_posted = false;
  std::map<Handle, std::string> objects;
  std::vector<std::string> calls, notified;
  std::string icon_shown;
};

/// The fake is a base, so that it outlives the app.
class NotifyArea : public FakeWin32, public testing::RunnerApp {
 protected:
  NotifyArea() {
    options.tray = [this](App& owner) { return std::make_unique<TrayWin32>(owner, *this); };
  }
  Tray& tray() { return app().tray(); }
  // Four bytes a pixel and 16 pixels a row: pixel(1, 4) starts at byte (4 * 16 + 1) * 4 = 260.
  std::string pixel(std::size_t x, std::size_t y) const { return icon_shown.substr((y * 16 + x) * 4, 4); }
};

TEST_F(NotifyArea, finds_visible_windows_by_their_title) {
  desktop = {{1, {"Dovrask runner", false}}, {2, {"Dovrask runners"}}, {3, {"dovrask runner"}}, {4, {""}}};
  EXPECT_FALSE(_focus_window(*this, WINDOW_TITLE));
  EXPECT_EQ(_close_windows(*this, WINDOW_TITLE), 0);
  EXPECT_THAT(calls, IsEmpty());

  // Minimised, so it must be restored before it comes to the front. Focus stops at this first
  // match, while closing goes on to window 6.
  desktop[5] = {"Dovrask runner - Browser", true, true};
  desktop[6] = {"Dovrask runner"};
  EXPECT_TRUE(_focus_window(*this, WINDOW_TITLE));
  EXPECT_EQ(_close_windows(*this, WINDOW_TITLE), 2);
  EXPECT_THAT(calls, ElementsAre("show 5 9", "front 5", "post 5 16", "post 6 16"));
}

TEST_F(NotifyArea, shows_an_icon_from_its_loop_until_it_is_closed) {
  tray().set({"amber", "early"});
  tray().quit();
  tray().close();
  EXPECT_THAT(notified, IsEmpty());

  // The emoji takes two UTF-16 units, which makes 128 with the 126 letters. A tip holds 127 before
  // its terminator, and cutting there would leave half a surrogate pair, so the whole character
  // must go.
  turns.push_back([&] { tray().set({"green", std::string(126, 'a') + "🪣"}); });
  turns.push_back([&] { tray().quit(); });
  tray().loop();
  tray().close();
  EXPECT_TRUE(quit_posted);
  const std::string tip(126, 'a');
  EXPECT_THAT(notified, ElementsAre("0 0x7 early", StartsWith("1 0x6 Dovrask runner — stopped"),
                                    "1 0x6 " + tip, "2 0x0 " + tip));
  EXPECT_EQ(objects.size(), 1u);

  EXPECT_EQ(pixel(0, 0), std::string(4, '\0'));
  EXPECT_EQ(pixel(7, 7), "\x5E\xC5\x22\xFF");
  // Blue, green, red, alpha: the rim has the colours halved, 0xC5 = 197 becoming 98 = 0x62.
  EXPECT_EQ(pixel(1, 4), "\x2F\x62\x11\xC8");
  EXPECT_EQ(std::ranges::count(icon_shown, '\xFF'), 124);
  EXPECT_EQ(std::ranges::count(icon_shown, '\xC8'), 48);
}

TEST_F(NotifyArea, prefers_an_icon_file_and_draws_unknown_colours_grey) {
  const fs::path real = data_folder();
  folder.write("ui/icons/runner-blue.ico", "");
  set_data_folder(folder.path());
  // The queue is empty, so the loop returns at once, but it leaves the window procedure in place
  // and later looks are shown directly.
  tray().loop();
  tray().set({"blue", ""});
  EXPECT_EQ(icon_shown, "runner-blue.ico at 16");
  tray().set({"pink", ""});
  EXPECT_EQ(pixel(7, 7), "\x96\x82\x78\xFF");
  set_data_folder(real);
}

TEST_F(NotifyArea, runs_what_is_chosen_in_its_menu) {
  tray().loop();
  EXPECT_EQ(procedure({WINDOW, 0x400}), 0x401);
  procedure({WINDOW, TRAY_EVENT, 1, 0x202});
  EXPECT_THAT(calls, IsEmpty());

  // This is 0x7B with a bit set above the low sixteen, and the menu must open nonetheless.
  procedure({WINDOW, TRAY_EVENT, 1, 0x1007B});
  EXPECT_THAT(calls, ::testing::IsSupersetOf(
                         {"entry 0x0 4 Restart", "entry 0x800 0 ", "entry 0x0 6 Open status window"}));
  // The window has to come to the front before the menu is tracked, or Windows would leave the
  // menu open when the user clicks elsewhere.
  EXPECT_THAT(std::vector(calls.end() - 3, calls.end()),
              ElementsAre("front 100", "track 0x122 3,4", "destroy 200"));

  chosen = 3;
  procedure({WINDOW, TRAY_EVENT, 1, 0x205});
  EXPECT_TRUE(noted("⏸ Pause — the running job finishes, nothing new is claimed"));
  // A single note also proves that the first menu, where nothing was chosen, ran no command.
  EXPECT_EQ(notes().size(), 1u);
  procedure({WINDOW, TRAY_EVENT, 1, 0x203});
  EXPECT_THAT(ran(), StartsWith("msedge --app="));
}

TEST_F(NotifyArea, survives_a_menu_that_cannot_be_built) {
  tray().loop();
  folder.write("pairings.json", "{");
  const Capture output;
  // The error must end inside the procedure, for an exception may not pass through the system's
  // callback.
  EXPECT_EQ(procedure({WINDOW, TRAY_EVENT, 1, 0x205}), 0);
  EXPECT_THAT(output.text(), HasSubstr("ParseError"));
  EXPECT_THAT(calls, IsEmpty());
}

TEST_F(NotifyArea, fails_without_its_window) {
  window_handle = 0;
  EXPECT_THAT([&] { tray().loop(); },
              ::testing::ThrowsMessage<OsError>("CreateWindowExW failed (error 1407)"));
  EXPECT_THAT(notified, IsEmpty());
}

}  // namespace
}  // namespace tarnvel::trayhost
