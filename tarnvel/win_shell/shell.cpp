/*
 * Turns commands and clicks in the picker into windows of the library, reusing an open one where
 * it can. `handle` and `pick` take the lock and then call the opening functions, which do not
 * lock, so those must not call back into `handle` or `pick`. The user can close a window at any
 * moment, so a stored pointer proves nothing: `_focus` asks the library which windows are open,
 * and a step on an existing window may fail without stopping the command.
 */
#include "tarnvel/win_shell/shell.h"

#include <fmt/format.h>

#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/win_shell/runtime.h"

namespace tarnvel::win_shell {

namespace {

// `_picker_html` fills in {buttons} by plain replacement, because the braces of the style rules
// would upset a format string.
constexpr std::string_view PICKER_HTML = R"(<!doctype html>
<html><head><meta charset="utf-8"><title>Dovrask</title>
<style>
body { font-family: "Segoe UI", system-ui, sans-serif; background: #10141c; color: #e8ecf4; margin: 0;
  display: flex; align-items: center; justify-content: center; min-height: 100vh; }
.box { max-width: 430px; width: 100%; padding: 32px; }
h1 { font-size: 19px; font-weight: 600; margin: 0 0 6px; }
p { color: #9aa5b8; font-size: 13px; margin: 0 0 20px; }
button { display: block; width: 100%; text-align: left; margin: 0 0 10px; padding: 14px 16px; background: #1a2130;
  color: #e8ecf4; border: 1px solid #2a3348; border-radius: 10px; font-size: 14px; cursor: pointer; }
button:hover { border-color: #4a7dff; }
small { display: block; color: #9aa5b8; margin-top: 3px; }
</style></head>
<body><div class="box"><h1>Choose an account</h1>
<p>This machine is paired with more than one Dovrask account.</p>
{buttons}
</div></body></html>
)";

class ShellApi : public PageApi {
 public:
  explicit ShellApi(Shell& shell) : shell_(shell) {}

  void open(const Value& index) override { shell_.pick(index); }
  std::string open_machine_window() override {
    // Goes through `handle` for the lock, which `open_status` does not take.
    return shell_.handle(Map{{"do", "focus"}, {"surface", "status"}});
  }

 private:
  Shell& shell_;
};

/// For steps that a window does not need: the user may have closed it a moment ago. False when it failed.
bool attempt(const std::function<void()>& step) {
  try {
    step();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

Shell::Shell(WindowLibrary& library, std::string status_url, std::vector<runner::Pairing> pairings)
    : library_(library),
      status_url_(std::move(status_url)),
      pairings_(std::move(pairings)),
      token_(random_token()) {}

std::string Shell::handle(const Value& command) {
  const std::string verb = field_text(command.get("do"));
  std::string url = field_text(command.get("url"));

  const std::lock_guard lock(lock_);
  if (verb == "close") {
    close_all();
    return "closed";
  }
  if (verb == "focus") {
    if (field_text(command.get("surface"), "status") == "status")
      return open_status(field_text(command.get("query")));
    // Entries outlive their windows, so the earliest account is opened again if the user closed
    // it.
    if (url.empty() && !cloud_wins_.empty()) url = cloud_wins_.front().first;
  }
  return (verb == "focus" || verb == "open") && !url.empty() ? open_cloud(url) : "";
}

void Shell::pick(const Value& index) {
  const runner::Pairing* pairing = runner::pairing_at(pairings_, index);
  if (!pairing) return;

  const std::lock_guard lock(lock_);
  // Taking the picker out under the lock lets just one choice reuse it; the next one finds null
  // and goes to `open_cloud`.
  const WindowPtr picker = std::exchange(picker_win_, nullptr);
  if (picker && attempt([&] { picker->load_url(pairing->cloud); })) {
    // The window keeps the picker's size, but from now on it is found by the account's address.
    cloud_window(pairing->cloud) = picker;
  } else {
    open_cloud(pairing->cloud);
  }
}

std::string Shell::open_status(std::string_view query) {
  // A status window that is already open keeps its page; the query is then not used.
  if (_focus(status_win_)) return "focused";
  const std::string url =
      query.empty() ? status_url_ : status_url_ + "?" + std::string(loopback::bare_query(query));
  status_win_ = _window({.title = STATUS_TITLE, .url = url, .width = 780, .height = 720});
  return "opened";
}

std::string Shell::open_cloud(const std::string& url) {
  // A plain search, not `cloud_window`, so that no empty entry stays behind when the library
  // throws while making the window.
  const auto known = std::ranges::find(cloud_wins_, url, [](const auto& entry) { return entry.first; });
  if (known != cloud_wins_.end() && _focus(known->second)) return "focused";
  WindowPtr window = _window({.title = CLOUD_TITLE, .url = url, .js_api = std::make_shared<ShellApi>(*this)});
  cloud_window(url) = std::move(window);
  return "opened";
}

void Shell::open_picker() {
  picker_win_ = _window({.title = CLOUD_TITLE,
                         .html = _picker_html(pairings_),
                         .js_api = std::make_shared<ShellApi>(*this),
                         .width = 520,
                         .height = 420});
}

Shell::WindowPtr Shell::_window(const WindowSpec& spec) {
  WindowPtr window = library_.create_window(spec);
  // The handlers belong to the window, so it is there whenever they run.
  Window& own = *window;
  // Capturing the shared pointer here would make the window keep itself alive.
  own.on_shown([&own] {
    if (const fs::path icon = _shell_icon_path(); !icon.empty()) attempt([&] { own.set_icon(icon); });
  });
  if (const std::string probe = env("TARNVEL_SHELL_PROBE"); !probe.empty()) {
    // The path is fixed when the window is made, but the file is read at every load, so its text
    // may change in between.
    own.on_loaded([&own, probe] { attempt([&] { own.evaluate_js(read_text(probe)); }); });
  }
  return window;
}

bool Shell::_focus(const WindowPtr& window) {
  if (!contains(library_.windows(), window)) return false;
  attempt([&] { window->restore(); });
  attempt([&] { window->show(); });
  return true;
}

void Shell::close_all() {
  // One window that refuses must not keep the rest open.
  for (const WindowPtr& window : library_.windows()) attempt([&] { window->destroy(); });
}

Shell::WindowPtr& Shell::cloud_window(const std::string& url) {
  for (auto& [address, window] : cloud_wins_) {
    if (address == url) return window;
  }
  // Adding may move the entries, so a reference from an earlier call must not be kept across this
  // one. New entries go last, since `handle` takes the front as the earliest.
  return cloud_wins_.emplace_back(url, nullptr).second;
}

std::string _picker_html(const std::vector<runner::Pairing>& pairings) {
  std::vector<std::string> buttons;
  for (const runner::Pairing& pairing : pairings) {
    // The size before the push is the pairing's position, 0 for the first, which is what `pick`
    // receives as `index`.
    buttons.push_back(
        fmt::format(R"html(<button onclick="pywebview.api.open({})">{}<small>{}</small></button>)html",
                    buttons.size(), escape_html(pairing.label()),
                    escape_html(pairing.workspace_name.empty() ? pairing.cloud : pairing.workspace_name)));
  }
  return replace_all(PICKER_HTML, "{buttons}", join(buttons, "\n"));
}

}  // namespace tarnvel::win_shell
