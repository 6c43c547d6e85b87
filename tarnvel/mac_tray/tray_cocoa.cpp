#include "tarnvel/mac_tray/tray_cocoa.h"

#include "tarnvel/base/console.h"
#include "tarnvel/base/text.h"
#include "tarnvel/mac_tray.h"
#include "tarnvel/trayhost/app.h"

namespace tarnvel::mac_tray {

namespace {

constexpr int ICON_PT = 18, DOT_MARGIN = 2;
constexpr CocoaApi::Size WINDOW_SIZE = {780, 720}, WINDOW_LEAST = {520, 480};
constexpr std::size_t LONGEST_TIP = 127;
constexpr double TICK_SECONDS = 0.5;

}  // namespace

std::unique_ptr<trayhost::Tray> make_cocoa_tray(trayhost::App& app) {
  std::unique_ptr<CocoaApi> api = system_cocoa();
  if (!api) throw OsError("the Cocoa shell runs on macOS only");
  return std::make_unique<TrayCocoa>(app, std::move(api));
}

void TrayCocoa::set(const trayhost::Look& look) {
  {
    const std::lock_guard lock(mutex_);
    look_ = {look.color, std::string(first(look.tip, LONGEST_TIP))};
  }
  _main(&TrayCocoa::_apply);
}

void TrayCocoa::loop() {
  if (app_.stop_all.is_set()) return;
  api_->become_accessory();
  api_->add_status_item(trayhost::WINDOW_TITLE,
                        {.act =
                             [this](const std::string& command) {
                               app_.attempt(command, [&] { app_.command_in_background(command); });
                             },
                         .menu_needs_update = guarded(&TrayCocoa::_fill_menu),
                         .tick = guarded(&TrayCocoa::_tick)});
  has_item_ = true;
  _apply();
  app_.refresh_tray();

  api_->start_timer(TICK_SECONDS);
  const auto after_run = [this] {
    loop_running_ = false;
    api_->stop_timer();
  };
  loop_running_ = true;
  try {
    api_->run();
  } catch (...) {
    after_run();
    throw;
  }
  after_run();
}

void TrayCocoa::quit() {
  if (loop_running_) _main(&TrayCocoa::_stop);
}

void TrayCocoa::close() {
  if (std::exchange(has_item_, false)) api_->remove_status_item();
}

bool TrayCocoa::focus_window(const std::string&) {
  if (!window_made_) return false;
  _main(&TrayCocoa::_raise);
  return true;
}

int TrayCocoa::close_windows(const std::string&) {
  if (!window_made_) return 0;
  _main(&TrayCocoa::_close);
  return 1;
}

std::string TrayCocoa::open_window(const std::string& url) {
  {
    const std::lock_guard lock(mutex_);
    url_ = url;
  }
  _main(&TrayCocoa::_show);
  return "cocoa";
}

void TrayCocoa::_main(Step step) {
  if (api_->is_main_thread() && !loop_running_) {
    (this->*step)();
  } else {
    api_->call_after(guarded(step));
  }
}

std::function<void()> TrayCocoa::guarded(Step step) {
  return [this, step] {
    try {
      (this->*step)();
    } catch (const std::exception& error) {
      swallowed("tray", error);
    }
  };
}

void TrayCocoa::_apply() {
  if (!has_item_) return;
  std::unique_lock lock(mutex_);
  const trayhost::Look look = look_;
  lock.unlock();

  const fs::path file = trayhost::icon_file(look.color, ".png");
  if (file.empty() || !api_->show_picture(file, ICON_PT))
    api_->show_dot(trayhost::rgb_of(look.color), ICON_PT, DOT_MARGIN);
  api_->set_tooltip(look.tip);
}

void TrayCocoa::_fill_menu() {
  api_->clear_menu();
  for (const trayhost::MenuEntry& entry : app_.menu_items()) {
    if (entry.is_separator()) {
      api_->add_separator();
    } else {
      api_->add_menu_item(entry.label, entry.command);
    }
  }
}

void TrayCocoa::_tick() {
  if (app_.stop_all.is_set()) _stop();
}

void TrayCocoa::_stop() { api_->stop(); }

void TrayCocoa::_show() {
  if (!window_made_) {
    api_->become_accessory();
    api_->create_window(trayhost::WINDOW_TITLE, WINDOW_SIZE, WINDOW_LEAST);
    window_made_ = true;
  }
  std::unique_lock lock(mutex_);
  const std::string url = url_;
  lock.unlock();

  if (!url.empty()) api_->load_url(url);
  _raise();
}

void TrayCocoa::_raise() {
  if (api_->is_miniaturized()) api_->deminiaturize();
  api_->order_front();
}

void TrayCocoa::_close() {
  // A hidden page would go on polling, and count as an open window.
  api_->load_blank();
  api_->order_out();
}

}  // namespace tarnvel::mac_tray
