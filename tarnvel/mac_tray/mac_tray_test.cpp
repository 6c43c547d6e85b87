#include "tarnvel/mac_tray.h"

#include <fmt/format.h>

#include <deque>
#include <future>

#include "tarnvel/base/console.h"
#include "tarnvel/base/process.h"
#include "tarnvel/mac_tray/tray_cocoa.h"
#include "tests/support/runner_app.h"

namespace tarnvel::mac_tray {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using testing::Env;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;
using Texts = std::vector<std::string>;

/// The test's thread is the main one, and turns the run loop by hand.
class FakeCocoa : public CocoaApi {
 public:
  bool is_main_thread() override { return std::this_thread::get_id() == main_thread_; }
  void call_after(std::function<void()> step) override {
    const std::lock_guard lock(mutex_);
    queue_.push_back(std::move(step));
  }

  void become_accessory() override { record("accessory"); }
  void run() override { while_running(); }
  void stop() override {
    record("stop");
    stopped = true;
  }
  void start_timer(double seconds) override { record(fmt::format("timer {}", seconds)); }
  void stop_timer() override { record("no timer"); }

  void add_status_item(const std::string& title, Delegate given) override {
    record("item " + title);
    delegate = std::move(given);
  }
  void remove_status_item() override { record("no item"); }
  bool show_picture(const fs::path& file, int side) override {
    record(fmt::format("{} {}", file.filename().string(), side));
    return !read_bytes(file).empty();
  }
  void show_dot(trayhost::Rgb color, int side, int margin) override {
    record(fmt::format("dot {} {} {}", color.red, side, margin));
  }
  void set_tooltip(const std::string& tip) override { record(tip); }

  void clear_menu() override { menu.clear(); }
  void add_separator() override { menu.push_back("-"); }
  void add_menu_item(const std::string& label, const std::string& command) override {
    menu.push_back(command + "=" + label);
  }

  void create_window(const std::string& title, Size size, Size least) override {
    record(fmt::format("{} {}x{} {}x{}", title, size.width, size.height, least.width, least.height));
  }
  void load_url(const std::string& url) override { record("load " + url); }
  void load_blank() override { record("blank"); }
  bool is_miniaturized() override { return miniaturized; }
  void deminiaturize() override { record("restore"); }
  void order_front() override { record("front"); }
  void order_out() override { record("out"); }

  void turn() {
    std::unique_lock lock(mutex_);
    const auto steps = std::exchange(queue_, {});
    lock.unlock();
    for (const auto& step : steps) step();
  }
  /// Those since the last look.
  Texts calls() { return std::exchange(calls_, {}); }

  std::function<void()> while_running = [] {};
  Delegate delegate;
  Texts menu;
  bool miniaturized = false, stopped = false;

 private:
  void record(std::string call) {
    EXPECT_TRUE(is_main_thread()) << call;
    calls_.push_back(std::move(call));
  }

  const std::thread::id main_thread_ = std::this_thread::get_id();
  std::mutex mutex_;
  std::deque<std::function<void()>> queue_;
  Texts calls_;
};

class MacTray : public testing::RunnerApp {
 protected:
  MacTray() {
    options.tray = [api = cocoa](trayhost::App& owner) { return std::make_unique<TrayCocoa>(owner, api); };
  }
  trayhost::Tray& tray() { return app().tray(); }
  static void elsewhere(const std::function<void()>& step) { std::async(std::launch::async, step).get(); }

  /// What it prints, then its result.
  std::string check(double timeout) {
    const Env port("TARNVEL_APP_PORT", std::to_string(options.port));
    const Env models("TARNVEL_HARNESS_MODELS", std::nullopt);
    const Capture output;
    const int result = selfcheck(timeout, options.tray);
    return output.text() + std::to_string(result);
  }
  void run_until_stopped() {
    EXPECT_TRUE(testing::eventually([&] {
      cocoa->turn();
      cocoa->delegate.tick();
      return cocoa->stopped;
    }));
  }

  const std::shared_ptr<FakeCocoa> cocoa = std::make_shared<FakeCocoa>();
};

TEST_F(MacTray, shows_its_look_on_the_main_thread_only) {
  tray().set({"amber", std::string(200, 'a')});
  tray().quit();
  tray().close();
  EXPECT_THAT(cocoa->calls(), IsEmpty());

  cocoa->while_running = [&] {
    EXPECT_THAT(cocoa->calls(),
                ElementsAre("accessory", "item Dovrask runner", "dot 245 18 2", std::string(127, 'a'),
                            "dot 120 18 2", StartsWith("Dovrask runner — stopped"), "timer 0.5"));
    elsewhere([&] { tray().set({"green", "well"}); });
    tray().quit();
    EXPECT_THAT(cocoa->calls(), IsEmpty());
    cocoa->turn();
  };
  tray().loop();
  tray().close();
  tray().close();
  EXPECT_THAT(cocoa->calls(), ElementsAre("dot 34 18 2", "well", "stop", "no timer", "no item"));
}

TEST_F(MacTray, draws_its_dot_only_without_a_picture_that_loads) {
  tray().loop();
  cocoa->calls();
  const fs::path real = data_folder();
  folder.write("ui/icons/runner-green.png", "picture");
  folder.write("ui/icons/runner-blue.png", "");
  set_data_folder(folder.path());
  tray().set({"green", "g"});
  tray().set({"blue", "b"});
  set_data_folder(real);
  EXPECT_THAT(cocoa->calls(),
              ElementsAre("runner-green.png 18", "g", "runner-blue.png 18", "dot 79 18 2", "b"));
}

TEST_F(MacTray, ends_its_loop_when_the_app_is_to_end) {
  cocoa->while_running = [&] {
    cocoa->delegate.tick();
    EXPECT_FALSE(cocoa->stopped);
    app().stop_all.set();
    cocoa->delegate.tick();
    EXPECT_TRUE(cocoa->stopped);
  };
  tray().loop();
  cocoa->calls();
  tray().loop();
  EXPECT_THAT(cocoa->calls(), IsEmpty());
}

TEST_F(MacTray, builds_its_menu_each_time_it_opens) {
  tray().loop();
  cocoa->delegate.menu_needs_update();
  EXPECT_THAT(Texts(cocoa->menu.begin() + 2, cocoa->menu.begin() + 5),
              ElementsAre("pause=Pause", "restart=Restart", "-"));
  cocoa->delegate.act("pause");
  EXPECT_TRUE(noted("⏸ Pause — the running job finishes, nothing new is claimed"));
  cocoa->delegate.menu_needs_update();
  EXPECT_EQ(cocoa->menu.at(2), "resume=Resume");
}

TEST_F(MacTray, survives_a_menu_that_cannot_be_built) {
  tray().loop();
  folder.write("pairings.json", "{");
  const Capture output;
  cocoa->delegate.menu_needs_update();
  EXPECT_THAT(output.text(), HasSubstr("ParseError"));
}

TEST_F(MacTray, has_one_window_that_is_only_ever_hidden) {
  elsewhere([&] {
    EXPECT_EQ(tray().open_window("first"), "cocoa");
    EXPECT_EQ(app().windows().show_window("a=1"), "cocoa");
    EXPECT_FALSE(tray().focus_window(""));
    EXPECT_EQ(tray().close_windows(""), 0);
  });
  cocoa->turn();
  const std::string load = "load " + app().url() + "?a=1";
  EXPECT_THAT(cocoa->calls(),
              ElementsAre("accessory", "Dovrask runner 780x720 520x480", load, "front", load, "front"));

  cocoa->miniaturized = true;
  EXPECT_EQ(tray().close_windows("any"), 1);
  EXPECT_TRUE(tray().focus_window("any"));
  tray().open_window("");
  EXPECT_THAT(cocoa->calls(), ElementsAre("blank", "out", "restore", "front", "restore", "front"));
}

TEST_F(MacTray, check_passes_when_the_page_reports) {
  const std::string url = loopback::address(options.port);
  cocoa->while_running = [&] {
    http_request("GET", url + "api/state", {{"X-Tarnvel-Window", "page"}});
    run_until_stopped();
  };
  const std::string printed = check(60);
  EXPECT_THAT(printed, StartsWith("· 205-check-shell: shell cocoa on " + url +
                                  " — opening the window\n"
                                  "PASS 205-check-shell: status item + window + WKWebView on " +
                                  url + " — page present after "));
  EXPECT_TRUE(Pattern(R"(after \d+\.\d\d? s · focus=True · closed=1\n0\z)").contains(printed)) << printed;
  EXPECT_EQ(cocoa->calls().back(), "no item");
}

TEST_F(MacTray, check_says_what_failed) {
  cocoa->while_running = [&] { run_until_stopped(); };
  EXPECT_THAT(check(0), EndsWith("page present after never s · focus=True · closed=1\n1"));
  cocoa->while_running = [] { throw RuntimeError("no screen"); };
  EXPECT_THAT(check(60), EndsWith(" · error=loop: RuntimeError('no screen')\n1"));

  options.tray = [](trayhost::App& owner) { return std::make_unique<trayhost::TrayStub>(owner); };
  EXPECT_EQ(
      check(0),
      "FAIL 205-check-shell: the shell is 'stub', not cocoa (is the Cocoa bridge library missing from the "
      "engine's runtime?)\n1");
  if (system_cocoa()) return;
  options.tray = make_cocoa_tray;
  EXPECT_EQ(
      check(0),
      "FAIL 205-check-shell: the app did not come up — OsError('the Cocoa shell runs on macOS only')\n1");
}

}  // namespace
}  // namespace tarnvel::mac_tray
