/*
 * Brings the status window up and keeps track of the pages that poll. A wish goes to the shell
 * first, unless the tray has a window of its own; an empty answer from open_shell means that a
 * browser window has to do. Pages are known by the ids they send, and a query meant for a window
 * already open waits in pending_query_ until it is taken. The methods lock mutex_ for themselves
 * and release it before they call the shell or the tray.
 */
#include "tarnvel/trayhost/status_windows.h"

#include "tarnvel/base/process.h"
#include "tarnvel/base/text.h"
#include "tarnvel/trayhost/app.h"
#include "tarnvel/trayhost/browser.h"

namespace tarnvel::trayhost {

namespace {

constexpr double ANSWER_WAIT = 5, CLOSE_WAIT = 2;
/// Browsers let a hidden page poll only once a minute.
constexpr double PAGE_FORGOTTEN = 150;

// Serves recording and lookup alike, so an id with blanks around it or more than 64 characters
// still finds its page.
std::string window_id(std::string_view sent) { return std::string(first(trim(sent), 64)); }

}  // namespace

std::unique_ptr<Process> ShellCalls::start(const std::vector<std::string>& argv) {
  return host::open_process(start_detached(argv));
}

// The first poll from an unknown id turns the pages that open_page marked as outdated into
// replaced ones. A poll from a known page changes just its time.
void StatusWindows::window_seen(std::string_view id, double now) {
  const std::string key = window_id(id);
  const std::lock_guard lock(mutex_);
  if (key.empty()) return;
  if (!pages_.contains(key)) {
    // The new window is there. Whether one comes is more than who opens it can tell.
    for (auto& [other, page] : pages_) page.replaced = page.replaced || page.outdated;
  }
  pages_[key].seen = now;
}

void StatusWindows::window_gone(std::string_view id) {
  const std::lock_guard lock(mutex_);
  const auto page = pages_.find(window_id(id));
  if (page == pages_.end()) return;
  // When the current window closes, the next may open at once. A replaced page leaves opened_at_
  // alone, since that belongs to its successor.
  if (!page->second.replaced) opened_at_.reset();
  pages_.erase(page);
}

std::vector<std::string> StatusWindows::live_windows(double now) {
  const std::lock_guard lock(mutex_);
  // A page that polled 60 seconds ago stays known, so its next poll is not taken for a new window.
  std::erase_if(pages_, [&](const auto& page) { return now - page.second.seen > PAGE_FORGOTTEN; });
  std::vector<std::string> ids;
  for (const auto& [id, page] : pages_) {
    if (!page.replaced && now - page.seen <= PRESENCE_SECONDS) ids.push_back(id);
  }
  return ids;
}

bool StatusWindows::is_replaced(std::string_view id) const {
  const std::lock_guard lock(mutex_);
  const auto page = pages_.find(window_id(id));
  return page != pages_.end() && page->second.replaced;
}

std::string StatusWindows::pending_query() const {
  const std::lock_guard lock(mutex_);
  return pending_query_;
}

std::string StatusWindows::take_pending_query() {
  const std::lock_guard lock(mutex_);
  // Read and cleared under one lock, so two polls cannot both get the query.
  return std::exchange(pending_query_, "");
}

std::string StatusWindows::show_window(std::string_view query) {
  const std::string bare(loopback::bare_query(query));
  Tray& tray = app_.tray();
  if (!tray.has_window()) {
    if (std::string how = open_shell({.query = bare}); !how.empty()) return how;
  }
  const bool is_open = !live_windows().empty();
  bool focused = false;
  if (is_open) app_.attempt("window focus", [&] { focused = tray.focus_window(WINDOW_TITLE); });
  std::string how = focused ? "focused" : open_page(bare);
  // Where no window can be opened, the page that is there shows what is wanted.
  if (is_open && how == "none") how = "already open";
  // A page opened just now has the query in its address; one that was already there must pick it
  // up with a poll.
  if (focused || how == "already open") hand_over(bare);
  return how;
}

std::string StatusWindows::open_app() {
  const std::string how = open_shell({.start = true});
  return how.empty() ? show_window() : how;
}

void StatusWindows::open_board(const std::string& url) {
  if (open_shell({.board = url}).empty()) open_in_default_browser(url);
}

void StatusWindows::close_shell(bool note) {
  const std::optional<loopback::Record> record = shell_->record();
  if (record) shell_->request({{"do", "close"}}, CLOSE_WAIT);

  std::unique_ptr<Process> own;
  {
    const std::lock_guard lock(mutex_);
    // Moved out under the lock and waited for without it, so polls are not held up meanwhile.
    own = std::move(shell_proc_);
    opened_at_.reset();
  }
  if (own && !own->wait(0)) {
    if (own->wait(CLOSE_WAIT)) return;
    own->terminate();
    if (note) app_.note("⚠ the shell was ended by force (its door did not answer)");
  } else if (record && pid_is_from(record->pid, win_shell::shell_file())) {
    // The id in a record that was left behind may be anybody's by now.
    host::open_process(record->pid)->terminate();
  }
}

win_shell::Availability StatusWindows::shell_how() const {
  if (!env("TARNVEL_NO_WINDOW").empty() || !env("TARNVEL_TRAY_STUB").empty()) return {false, "disabled"};
  return shell_->available();
}

std::string StatusWindows::open_shell(const ShellWish& wish) {
  if (const auto [ok, why] = shell_how(); !ok) {
    // The exchange lets one caller through, so the note is written once even when two threads get
    // here.
    if (why == "no-webview2" && !shell_hint_shown_.exchange(true)) {
      app_.note(
          std::string(
              "⚠ the WebView2 runtime is missing — the window opens in a browser; install the runtime: ") +
          win_shell::EVERGREEN_URL);
    }
    return "";
  }
  if (shell_->record()) {
    hand_over(wish.query);
    // Later lines win: a board goes before a start, and a start before the status window.
    Map command = {{"do", "focus"}, {"surface", "status"}, {"query", wish.query}};
    if (wish.start) command = {{"do", "focus"}, {"surface", "cloud"}};
    if (!wish.board.empty()) command = {{"do", "open"}, {"url", wish.board}};
    if (std::string how = shell_->request(command, ANSWER_WAIT); !how.empty()) return how;
    // The shell gave no answer, so a new one takes its place. This also clears opened_at_, without
    // which begin_opening might turn the new start down.
    close_shell(false);
  }
  return start_shell(wish);
}

std::string StatusWindows::start_shell(const ShellWish& wish) {
  // What the shell opens at its start may be the accounts' windows alone.
  const bool opens_status = wish.board.empty() && !wish.start;
  if (opens_status && !begin_opening(!wish.query.empty())) return "opened";
  std::vector<std::string> argv = {app_.program(), "-m", "tarnvel.win_shell", "--status", app_.url()};
  if (!wish.board.empty()) {
    argv.insert(argv.end(), {"--cloud", wish.board});
  } else if (!wish.start) {
    argv.push_back("--open-status");
  }
  if (!wish.query.empty()) argv.insert(argv.end(), {"--query", wish.query});

  try {
    std::unique_ptr<Process> started = shell_->start(argv);
    const std::lock_guard lock(mutex_);
    shell_proc_ = std::move(started);
  } catch (const OsError& error) {
    // The empty return sends show_window on to open_page. With opened_at_ still set, a call
    // without a query would get "opened" there and no window at all.
    forget_opening();
    app_.note("⚠ the shell did not start (" + error.message() + ") — falling back to a browser window");
    return "";
  }
  app_.note("window: the Dovrask shell (WebView2 " + shell_->runtime() + ")");
  return "shell";
}

std::string StatusWindows::open_page(const std::string& query) {
  if (!begin_opening(!query.empty())) return "opened";
  // Comes before the opening, as the new page may poll before open_window returns.
  mark_pages(true);
  std::string how = app_.tray().open_window(query.empty() ? app_.url() : app_.url() + "?" + query);
  if (how == "none") {
    forget_opening();
    mark_pages(false);
  }
  return how;
}

// Tests and sets the time under one lock, so of two plain calls in quick succession the second
// gets false and opens nothing. A call with a query is special and passes, or its query would be
// lost.
bool StatusWindows::begin_opening(bool special) {
  const double now = mono_now();
  const std::lock_guard lock(mutex_);
  if (!special && opened_at_ && now - *opened_at_ <= PRESENCE_SECONDS) return false;
  opened_at_ = now;
  return true;
}

void StatusWindows::forget_opening() {
  const std::lock_guard lock(mutex_);
  opened_at_.reset();
}

void StatusWindows::mark_pages(bool outdated) {
  const std::lock_guard lock(mutex_);
  for (auto& [id, page] : pages_) page.outdated = outdated;
}

void StatusWindows::hand_over(const std::string& query) {
  const std::lock_guard lock(mutex_);
  // An empty query leaves a waiting one in place; a newer one overwrites it.
  if (!query.empty()) pending_query_ = query;
}

}  // namespace tarnvel::trayhost
