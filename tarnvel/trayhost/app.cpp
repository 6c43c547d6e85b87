/*
 * Takes the app from start to end. run brings up the server, the runner and the ticker, then stays
 * in the tray loop on the calling thread. Setting stop_all and calling tray_->quit() releases run,
 * which then takes everything down. Threads hold the app through shared_from_this, so a shared_ptr
 * must own it.
 */
#include "tarnvel/trayhost/app.h"

#include <fmt/format.h>

#include <thread>

#include "tarnvel/base/about.h"
#include "tarnvel/base/digest.h"
#include "tarnvel/base/files.h"
#include "tarnvel/base/number.h"
#include "tarnvel/base/process.h"
#include "tarnvel/core/harness.h"
#include "tarnvel/logon_service.h"
#include "tarnvel/loopback.h"

namespace tarnvel::trayhost {

namespace {

constexpr int PORTS_TRIED = 30, LAST_PORT = 65535;
constexpr std::size_t NOTES_KEPT = 300;
constexpr double TICK_SECONDS = 2;
/// How long open status pages get to close themselves.
constexpr double QUIT_WAIT = 2.5;

// A given port goes before TARNVEL_APP_PORT, and 0 from both means a free one. The range is
// checked on 64 bits, before the cast could turn a large number into a valid port.
int choose_port(std::int64_t port) {
  if (const std::string named = env("TARNVEL_APP_PORT"); port == 0 && !named.empty()) {
    const std::optional<std::int64_t> number = parse_int(named);
    if (!number) throw ValueError("TARNVEL_APP_PORT must be a whole number, not " + literal(named));
    port = *number;
  }
  if (port < 0 || port > LAST_PORT) throw ValueError(fmt::format("there is no port {}", port));
  return port != 0 ? static_cast<int>(port) : _free_port();
}

/// Both are looked up once, beside the program's file. An update takes that file away, perhaps days before
/// anybody opens the status page.
void look_up_installation() {
  data_folder();
  package_info();
}

}  // namespace

fs::path supervisor_log() { return logon_service::log_dir() / "supervisor.log"; }

int _free_port(int start) {
  for (int port = start; port < start + PORTS_TRIED; ++port) {
    if (!port_listens(port)) return port;
  }
  return start;
}

// windows_, tray_ and server_ get a reference to an app still being built, so their constructors
// must not count on a finished object.
App::App(AppOptions options)
    : options_(std::move(options)),
      token_(random_token()),
      port_(choose_port(options_.port)),
      windows_(*this, options_.shell),
      tray_(options_.tray ? options_.tray(*this) : make_tray(*this)),
      server_(*this) {}

std::string App::url() const { return loopback::address(port_); }

void App::run(const std::function<void()>& announced) {
  harness::hide_console_windows();
  look_up_installation();
  // Starts before the record is published, so that whoever reads the record can reach the server.
  server_.start();
  loopback::publish(app_file(), port_, token_);
  if (announced) announced();
  note(fmt::format("app up (pid {}, engine {}) — window {} · tray {}", own_pid(), ENGINE_VERSION, url(),
                   tray_->kind()));
  probe();
  start_runner();
  start_thread("tarnvel-tray-ticker", [self = shared_from_this()] { self->_ticker(); });
  if (options_.open_win) windows_.open_app();

  try {
    tray_->loop();
  } catch (const std::exception& error) {
    note("⚠ tray loop failed (" + error_repr(error) + ") — running window-only from here");
    // Keeps the app up without a tray loop; quit still ends it by setting stop_all.
    stop_all.wait();
  }

  stop_runner();
  server_.stop();
  tray_->close();
  remove_file(app_file());
  note("app closed");
}

void App::end_on_interrupt() {
  // A thread of its own takes the interrupt: the message loops of Windows and macOS would not notice it.
  const auto watching = std::make_shared<Event>();
  start_thread("tarnvel-interrupt", [self = shared_from_this(), watching] {
    watch_interrupts();
    watching->set();
    try {
      self->stop_all.wait();
    } catch (const Interrupt&) {
      self->stop_all.set();
      self->tray_->quit();
    }
  });
  // Returns once the thread has begun to watch, so an interrupt right after this is not missed.
  // The event is shared because the thread may still be inside set then.
  watching->wait();
}

void App::quit() {
  if (stop_all.is_set()) return;
  closing_ = true;
  attempt("shell close", [&] { windows_.close_shell(); });
  const double end = mono_now() + QUIT_WAIT;
  while (!windows_.live_windows().empty() && mono_now() < end) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  attempt("window sweep", [&] { tray_->close_windows(WINDOW_TITLE); });
  // Needed beside the tray's quit: it ends the ticker, and releases run when the tray loop has
  // failed.
  stop_all.set();
  tray_->quit();
}

// quit may wait for windows, so it gets a thread; closing_ is set here so that it holds before
// that thread runs.
void App::quit_in_background() {
  closing_ = true;
  start_thread("tarnvel-app-quit", [self = shared_from_this()] { self->quit(); });
}

void App::note(std::string_view line) {
  const std::string stamped = format_time(to_local(wall_now()), "%Y-%m-%d %H:%M:%S ") + std::string(line);
  try {
    append_line(supervisor_log(), stamped);
  } catch (const OsError&) {
    // The status page still shows it.
  }
  const std::lock_guard lock(mutex_);
  notes_.push_back(stamped);
  if (notes_.size() > NOTES_KEPT) notes_.pop_front();
}

std::vector<std::string> App::notes(std::size_t count) const {
  const std::lock_guard lock(mutex_);
  // Oldest first. min keeps the start inside the list: asking for 500 when 300 are held gives
  // those 300.
  return {notes_.end() - static_cast<std::ptrdiff_t>(std::min(count, notes_.size())), notes_.end()};
}

void App::attempt(std::string_view what, const std::function<void()>& step) {
  try {
    step();
  } catch (const std::exception& error) {
    note(fmt::format("⚠ {} failed: {}", what, error.what()));
  }
}

// Setting stop_all cuts the 2 s wait short, so the thread ends without another refresh.
void App::_ticker() {
  while (!stop_all.wait(TICK_SECONDS)) refresh_tray();
}

App::History App::history() const {
  const std::lock_guard lock(mutex_);
  return history_;
}

}  // namespace tarnvel::trayhost
