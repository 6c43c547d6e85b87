/*
 * Drives the shell through its own entry points against a window library and a registry that live
 * in memory. `FakeLibrary::start` runs the test's `loop` where a real library would wait for its
 * windows, so code in `loop` acts like another process while the server is up, and code after
 * `start` finds the shell gone. Windows stay in `made` in the order of their making, closed or
 * not, so a test can address them by position.
 */
#include "tarnvel/win_shell.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <map>

#include "tarnvel/base/console.h"
#include "tarnvel/base/json.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/win_shell/runtime.h"
#include "tarnvel/win_shell/shell.h"
#include "tests/support/folder.h"

namespace tarnvel::win_shell {
namespace {

using ::testing::ElementsAre;
using testing::Env;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using Texts = std::vector<std::string>;

const std::string STABLE = "{F3017226-FE2A-4295-8BDF-00C3A9A7E4C5}",
                  CANARY = "{65C35B14-6C1D-4122-AC46-7148CC9D6497}";
// The fake registry is one map whose keys read "hive key name", so these beginnings need a client
// and " pv" to make a whole key.
const std::string USER = R"(user SOFTWARE\Microsoft\EdgeUpdate\Clients\)";
const std::string MACHINE_32 = R"(machine SOFTWARE\Microsoft\EdgeUpdate\Clients\)";
const std::string MACHINE_64 = R"(machine SOFTWARE\WOW6432Node\Microsoft\EdgeUpdate\Clients\)";
const std::string RELEASE = R"(machine SOFTWARE\Microsoft\NET Framework Setup\NDP\v4\Full Release)";

struct FakeWindow : Window {
  explicit FakeWindow(WindowSpec made_from) : spec(std::move(made_from)) {}

  void load_url(const std::string& url) override {
    record("load");
    spec.url = url;
  }
  void evaluate_js(const std::string& script) override { record("run " + script); }
  void restore() override { record("restore"); }
  void show() override { record("show"); }
  void destroy() override {
    record("destroy");
    open = false;
  }
  void set_icon(const fs::path& file) override { record("icon " + file.filename().string()); }
  void on_shown(std::function<void()> handler) override { shown = std::move(handler); }
  void on_loaded(std::function<void()> handler) override { loaded = std::move(handler); }

  void record(std::string call) {
    // The call is noted before the throw, so a test also sees those that were refused. A refused
    // `destroy` leaves `open` true.
    calls.push_back(std::move(call));
    if (failing || !open) throw RuntimeError("the window refuses");
  }

  WindowSpec spec;
  Texts calls;
  std::function<void()> shown, loaded;
  bool open = true, failing = false;
};

struct FakeLibrary : WindowLibrary {
  std::shared_ptr<Window> create_window(const WindowSpec& spec) override {
    return made.emplace_back(std::make_shared<FakeWindow>(spec));
  }
  std::vector<std::shared_ptr<Window>> windows() override {
    std::vector<std::shared_ptr<Window>> open;
    // Windows that are still open are listed, and `_focus` relies on this to tell a closed one.
    std::ranges::copy_if(made, std::back_inserter(open), &FakeWindow::open);
    return open;
  }
  void start(const fs::path& storage) override {
    EXPECT_TRUE(storage == profile_dir() && is_dir(storage));
    loop();
  }

  Texts on_screen() const {
    Texts texts;
    for (const auto& window : made) {
      const WindowSpec& spec = window->spec;
      if (!window->open) continue;
      texts.push_back(fmt::format("{} {} {}x{}", spec.title, spec.url.empty() ? "picker" : spec.url,
                                  spec.width, spec.height));
    }
    return texts;
  }

  std::vector<std::shared_ptr<FakeWindow>> made;
  // By default it returns at once, as if the user had closed the last window.
  std::function<void()> loop = [] {};
};

class ShellTest : public ::testing::Test {
 protected:
  void pair(int accounts) {
    List pairings;
    for (int i = 0; i < accounts; ++i)
      pairings.push_back(Map{{"key", i + 1}, {"cloud", fmt::format("https://c{}", i)}});
    folder.write("pairings.json", json_line(pairings));
  }

  /// What it prints, then its exit status.
  std::string start(const Texts& arguments) {
    const Capture output;
    const int status = main(arguments, machine);
    return output.text() + std::to_string(status);
  }

  const testing::Folder folder;
  // Points the runner's files into `folder`, which must therefore be declared first.
  const Env own_folder{"TARNVEL_REGISTRY_DIR", folder.path().string()};
  FakeLibrary library;
  std::map<std::string, std::string> registry = {{RELEASE, "394802"}, {USER + STABLE + " pv", "120.1"}};
  std::string identity;
  Machine machine = {[this](Hive hive, const std::string& key, const std::string& name) {
                       const auto found = registry.find((hive == Hive::CURRENT_USER ? "user " : "machine ") +
                                                        key + " " + name);
                       return found == registry.end() ? std::nullopt : std::optional(found->second);
                     },
                     "AMD64", [this](const std::string& id) { identity = id; }, &library};
};

TEST_F(ShellTest, finds_the_first_usable_runtime) {
  registry = {{RELEASE, "394802"},
              {USER + STABLE + " pv", "0.0.0.0"},
              {MACHINE_64 + STABLE + " pv", "64"},
              {MACHINE_32 + STABLE + " pv", "32"},
              {USER + CANARY + " pv", "canary"}};
  EXPECT_EQ(webview2_runtime(machine), "64");
  machine.architecture = "x86";
  EXPECT_EQ(webview2_runtime(machine), "32");
  registry[MACHINE_32 + STABLE + " pv"] = "";
  EXPECT_EQ(webview2_runtime(machine), "canary");
  registry[RELEASE] = "394801";
  EXPECT_EQ(webview2_runtime(machine), "");
}

TEST_F(ShellTest, says_why_it_cannot_start) {
  const std::string refusal = "✘ the Dovrask shell cannot start here ";
  // Each new obstacle is checked before the previous one and so hides it: first no runtime, then
  // no library, then the switch.
  registry.erase(RELEASE);
  EXPECT_EQ(start({"--status", "s"}),
            refusal + "(no-webview2) — install the WebView2 runtime: " + EVERGREEN_URL + "\n3");
  machine.library = nullptr;
  EXPECT_EQ(start({"--status", "s"}), refusal + "(no-pywebview)\n3");
  const Env off("TARNVEL_NO_SHELL", "0");
  EXPECT_EQ(start({"--status", "s"}), refusal + "(disabled)\n3");

  // These give 4 although the shell is still disabled, because the arguments are read before
  // availability is checked.
  EXPECT_EQ(start({}), "✘ --status <url> is required\n4");
  EXPECT_EQ(start({"--status"}), "✘ unknown argument: --status\n4");
  EXPECT_EQ(start({"--status", "s", "--open-status", "now"}), "✘ unknown argument: now\n4");
}

TEST_F(ShellTest, chooses_its_first_windows) {
  const std::string status = "Dovrask runner s 780x720", account = "Dovrask https://c0 1200x800";
  // Addresses on the command line beat the pairings, a later --status beats the first, leading
  // question marks of a query shrink to one, and an address given twice focuses the window it
  // already has.
  for (const auto& [accounts, options, windows] : std::vector<std::tuple<int, Texts, Texts>>{
           {0, {}, {status}},
           {1, {}, {account}},
           {2, {}, {"Dovrask picker 520x420"}},
           {2, {"--open-status"}, {status}},
           {1, {"--query", "??connect=1", "--status", "t"}, {"Dovrask runner t?connect=1 780x720"}},
           {0, {"--query", "--open-status"}, {"Dovrask runner s?--open-status 780x720"}},
           {0, {"--cloud", "https://c0", "--cloud", "https://c0"}, {account}},
           {2, {"--open-status", "--cloud", "https://c0"}, {account, status}}}) {
    pair(accounts);
    library.made.clear();
    Texts arguments = {"--status", "s"};
    arguments.insert(arguments.end(), options.begin(), options.end());
    EXPECT_EQ(start(arguments), "0");
    EXPECT_EQ(library.on_screen(), windows) << join(options, " ");
  }
  EXPECT_EQ(identity, "VELQOR.Dovrask.Shell");
}

TEST_F(ShellTest, obeys_commands_while_it_runs) {
  library.loop = [&] {
    // With no pairings the status window is already open, so the first command focuses it. The
    // next four do nothing: no account is known yet, "FOCUS" is not "focus", "open" needs an
    // address, and an address needs a verb. Addresses are compared as text, so "b/" gets a window
    // beside "b".
    for (const auto& [command, how] : std::vector<std::pair<const char*, const char*>>{
             {R"({"do": "focus", "query": "x"})", "focused"},
             {R"({"do": "focus", "surface": "cloud"})", ""},
             {R"({"do": "FOCUS"})", ""},
             {R"({"do": "open"})", ""},
             {R"({"url": "a"})", ""},
             {R"({"do": "focus", "surface": "cloud", "url": "b"})", "opened"},
             {R"({"do": "open", "url": "b/"})", "opened"},
             {R"({"do": "open", "url": "b"})", "focused"}}) {
      EXPECT_EQ(shell_request(json_parse(command).map(), 60), how) << command;
    }
    EXPECT_THAT(library.made[0]->calls, ElementsAre("restore", "show"));

    // The window for "b" is gone, but its entry is still the earliest, so a focus without an
    // address makes it anew, last in `made`.
    library.made[1]->open = false;
    EXPECT_EQ(shell_request({{"do", "focus"}, {"surface", "cloud"}}, 60), "opened");
    EXPECT_THAT(library.on_screen(),
                ElementsAre("Dovrask runner s 780x720", "Dovrask b/ 1200x800", "Dovrask b 1200x800"));

    // A window that refuses is still listed as open, so focus reports success, and its failed
    // `destroy` does not keep the others open.
    library.made[0]->failing = true;
    EXPECT_EQ(shell_request({{"do", "focus"}}, 60), "focused");
    EXPECT_EQ(shell_request({{"do", "close"}}, 60), "closed");
    EXPECT_THAT(library.on_screen(), ElementsAre("Dovrask runner s 780x720"));
  };
  EXPECT_EQ(start({"--status", "s"}), "0");
  EXPECT_FALSE(is_file(shell_file()));
  EXPECT_EQ(shell_request({{"do", "focus"}}), "");
}

TEST_F(ShellTest, obeys_nobody_without_the_token) {
  library.loop = [&] {
    const loopback::Record record = shell_record().value();
    const auto ask = [&](const char* method, const char* path, const std::string& token, const char* body) {
      const HttpResponse reply =
          http_request(method, loopback::address(record.port) + path, {{"x-tarnvel-token", token}}, body);
      return std::to_string(reply.status) + reply.body;
    };
    const char* close = R"({"do": "close"})";
    // The method is checked before the path and the token, the path must match exactly, and the
    // body is parsed only after all three.
    EXPECT_EQ(ask("POST", "cmd", "other", close), "403");
    EXPECT_EQ(ask("POST", "cmd/", record.token, close), "403");
    EXPECT_EQ(ask("POST", "cmd?a", record.token, close), "403");
    EXPECT_EQ(ask("PUT", "cmd", record.token, close), "501");
    EXPECT_EQ(ask("POST", "cmd", record.token, "{"), "400");
    // An empty body and a list both lack a "do", so they count as commands that do nothing.
    for (const char* nothing : {"", "[1]"})
      EXPECT_EQ(ask("POST", "cmd", record.token, nothing), R"(200{"ok": false, "how": ""})");
  };
  EXPECT_EQ(start({"--status", "s"}), "0");
  EXPECT_EQ(library.on_screen().size(), 1u);
}

TEST_F(ShellTest, withdraws_its_record_after_a_failure) {
  // The error passes through `run_shell`, which removes the record before `main` turns the error
  // into 1.
  library.loop = [] { throw RuntimeError("no web view"); };
  EXPECT_EQ(start({"--status", "s"}), "✘ no web view\n1");
  EXPECT_FALSE(is_file(shell_file()));
}

TEST_F(ShellTest, turns_the_picker_into_the_chosen_account) {
  pair(3);
  Shell shell(library, "s", runner::read_pairings());
  shell.open_picker();
  PageApi& page = *library.made[0]->spec.js_api;
  // With three accounts the positions run from -3 to 2, so 7 and -4 are out of range.
  for (const Value& wrong : List{7, -4, "x", nullptr}) page.open(wrong);
  EXPECT_THAT(library.made[0]->calls, IsEmpty());

  // The first choice turns the picker into c1; "1" is the same position and focuses that window;
  // -1.5 counts as -1, the last account, and opens c2 in a new window.
  for (const Value& index : List{1, "1", -1.5}) page.open(index);
  EXPECT_EQ(page.open_machine_window(), "opened");
  EXPECT_EQ(page.open_machine_window(), "focused");
  EXPECT_THAT(library.on_screen(), ElementsAre("Dovrask https://c1 520x420", "Dovrask https://c2 1200x800",
                                               "Dovrask runner s 780x720"));
  EXPECT_EQ(library.made[2]->spec.js_api, nullptr);
}

TEST_F(ShellTest, opens_a_window_when_the_picker_is_gone) {
  pair(2);
  Shell shell(library, "s", runner::read_pairings());
  shell.open_picker();
  // The shell still holds the picker, but its `load_url` now throws, so `pick` falls back to a new
  // window.
  library.made[0]->open = false;
  shell.pick(0);
  EXPECT_THAT(library.on_screen(), ElementsAre("Dovrask https://c0 1200x800"));
}

TEST_F(ShellTest, gives_windows_the_icon_and_runs_the_probe_at_every_load) {
  Shell shell(library, "s", {});
  shell.open_status();
  EXPECT_FALSE(library.made[0]->loaded);

  const Env probe("TARNVEL_SHELL_PROBE", (folder / "probe.js").string());
  shell.open_cloud("c");
  FakeWindow& window = *library.made[1];
  window.shown();
  // The script file does not exist yet, so this load runs nothing and raises nothing.
  window.loaded();
  folder.write("probe.js", "hello()");
  window.loaded();
  EXPECT_THAT(window.calls, ElementsAre("icon runner.ico", "run hello()"));
}

TEST(Picker, shows_names_as_text) {
  std::vector<runner::Pairing> pairings(2);
  // Without a workspace name the address stands in its place. In the second pairing, the
  // "{buttons}" inside a name must stay as text and not be filled in again.
  pairings[0].cloud = "https://a";
  pairings[1].company = "<R&D's>";
  pairings[1].workspace_name = "\"{buttons}\"";
  EXPECT_THAT(_picker_html(pairings), HasSubstr(R"html(
<button onclick="pywebview.api.open(0)">https://a<small>https://a</small></button>
<button onclick="pywebview.api.open(1)">&lt;R&amp;D&#x27;s&gt;<small>&quot;{buttons}&quot;</small></button>
)html"));
}

}  // namespace
}  // namespace tarnvel::win_shell
