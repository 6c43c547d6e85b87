// The built program as people meet it on Windows.

#include <gmock/gmock.h>

#include "tarnvel/base/files.h"
#include "tarnvel/base/http.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/win32.h"
#include "tests/support/agent.h"
#include "tests/support/folder.h"

namespace tarnvel {
namespace {

using testing::Env;
using testing::eventually;
using testing::Folder;
using ::testing::HasSubstr;

// The path is built from the test's own location, two folders up and then into bin, so it does not
// depend on the working directory.
std::string program(const std::string& name) {
  return (own_program().parent_path() / "../../bin" / name).string();
}

Value get(const std::string& url) { return json_parse(http_request("GET", url).body); }

TEST(Program, IsTheSameUnderAllItsNames) {
  const RunResult version = run({program("tarnvel"), "--version"});
  ASSERT_TRUE(version.ok()) << version.error;
  // A carriage return here would mean that line ends were translated to CRLF on the way out.
  EXPECT_FALSE(contains(version.out, '\r'));
  for (const char* name : {"dovrask", "tarnvelw"})
    EXPECT_EQ(run({program(name), "--version"}).out, version.out);
  // The name goes in as an argument and comes back on the error stream, so both ways must keep
  // text outside ASCII intact.
  EXPECT_EQ(run({program("dovrask"), "-m", "Grüße 日本"}).err, "no module named Grüße 日本\n");
}

TEST(Board, IsServedAndSavesAChange) {
  const Folder folder;
  const std::string card = "Grüße 日本/cards/desk/k-1.md";
  folder.write("Grüße 日本/tarnvel.yml", "project: {id: shop, name: Shop}\n");
  folder.write(card, "---\ncard:\n  key: K-1\n  task: Größe\n  status: To Do\n---\n");
  testing::make_repository(folder / "Grüße 日本");
  // Port 0 lets the system pick a free port, so the address is known only from the line the board
  // prints. That line has to be read before the first request.
  Child board(
      {program("dovrask"), "--hub", (folder / "Grüße 日本").string(), "board", "--port", "0", "--no-open"},
      {}, true);
  const std::string line = board.read_line().value_or("");
  ASSERT_THAT(line, HasSubstr("board on http://"));
  const std::string page = line.substr(line.find("http://")), api = replace_all(page, "/hub/", "/api/hub/");

  EXPECT_THAT(http_request("GET", page).body, HasSubstr("</html>"));
  EXPECT_EQ(http_request("GET", page.substr(0, page.find("/hub/")) + "/assets/marked.min.js").status, 200);
  const HttpResponse saved = http_request("POST", api + "/card/K-1", {{"Content-Type", "application/json"}},
                                          R"({"set": {"assignee": "Inés"}})");
  EXPECT_EQ(saved.status, 200) << saved.body;
  EXPECT_THAT(folder.read(card), HasSubstr("assignee: \"Inés\""));
  const std::string shown = json_line(get(api + "/board"));
  EXPECT_THAT(shown, HasSubstr("\"Inés\""));
  EXPECT_THAT(shown, HasSubstr("\"Größe\""));
}

// Each search resumes behind the window found last, so hidden matches are passed over. A null
// class or title matches any, and the result is null once no visible match is left.
HWND visible_window(const wchar_t* window_class, const wchar_t* title) {
  HWND window = nullptr;
  while ((window = FindWindowExW(nullptr, window, window_class, title)) && !IsWindowVisible(window)) {
  }
  return window;
}

/// On a screen without a panel Wine shows the icons in a window.
HWND tray() { return visible_window(nullptr, L"Wine System Tray"); }
// #32768 is the class Windows gives to popup menus.
HWND menu() { return visible_window(L"#32768", nullptr); }

/// Opens the first icon's menu with the screen's mouse, and chooses the entry that the keys lead to.
bool choose(std::initializer_list<WPARAM> keys) {
  constexpr LONG INTO_ICON = 10;
  // One try clicks the right button, then looks for the menu up to 100 times, 50 ms apart, so
  // about 5 seconds. If none appears, the next try clicks again.
  const auto opens = [] {
    POINT icon = {INTO_ICON, INTO_ICON};
    ClientToScreen(tray(), &icon);
    run({"xdotool", "mousemove", std::to_string(icon.x), std::to_string(icon.y), "click", "3"});
    for (int look = 0; look < 100 && !menu(); ++look) Sleep(50);
    return menu() != nullptr;
  };
  if (!eventually(opens)) return false;
  // Posted messages keep their order, so the selection has moved before the return character
  // chooses the entry. The menu's closing is taken as the sign that it was handled.
  for (const WPARAM key : keys) PostMessageW(menu(), WM_KEYDOWN, key, 0);
  return PostMessageW(menu(), WM_CHAR, '\r', 0) && eventually([] { return !menu(); });
}

TEST(RunnerApp, IsSteeredThroughTheMenuOfItsIcon) {
  const Folder folder;
  const Env registry("TARNVEL_REGISTRY_DIR", (folder / "Grüße").string());
  const testing::NoAgent no_agent;
  // Wine starts its desktop when that is first asked for.
  ASSERT_TRUE(GetDesktopWindow() && eventually([] { return FindWindowW(L"Shell_TrayWnd", nullptr); }));
  const std::string port = std::to_string(HttpServer(0, {}).port());
  Child app({program("tarnvelw"), "-m", "tarnvel", "runner", "app", "--no-window", "--port", port});
  const auto state = [&](const char* key) {
    return get("http://127.0.0.1:" + port + "/api/state").get("app").get(key);
  };
  ASSERT_TRUE(eventually(tray)) << app.error_output();
  EXPECT_EQ(state("tray"), Value("win32"));
  // This runs while the first app is still up, and must end by itself for its output to be
  // compared.
  EXPECT_THAT(run({program("dovrask"), "runner", "app", "--no-window"}).out, HasSubstr("already running"));

  // Home selects the first entry and each Down moves one further, here to the one that pauses.
  ASSERT_TRUE(choose({VK_HOME, VK_DOWN, VK_DOWN}));
  // A closed menu does not show that the app has acted yet, so its state is polled.
  EXPECT_TRUE(eventually([&] { return truthy(state("paused")); }));
  ASSERT_TRUE(choose({VK_END}));
  EXPECT_EQ(app.wait(60), 0) << app.error_output();
}

}  // namespace
}  // namespace tarnvel
