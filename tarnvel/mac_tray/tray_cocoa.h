#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "tarnvel/mac_tray/cocoa_api.h"
#include "tarnvel/trayhost/tray.h"

namespace tarnvel::mac_tray {

/// Its menu is built anew each time it opens. Its one window is made when first needed, and only ever hidden;
/// titles play no part. What other threads ask is done at the run loop's next turn.
class TrayCocoa : public trayhost::Tray {
 public:
  TrayCocoa(trayhost::App& app, std::shared_ptr<CocoaApi> api) : app_(app), api_(std::move(api)) {}

  std::string_view kind() const override { return "cocoa"; }
  void set(const trayhost::Look& look) override;
  void loop() override;
  void quit() override;
  void close() override;

  bool focus_window(const std::string& title) override;
  int close_windows(const std::string& title) override;
  bool has_window() const override { return true; }
  std::string open_window(const std::string& url) override;

 private:
  using Step = void (TrayCocoa::*)();

  /// Has the step done on the main thread.
  void _main(Step step);
  /// For callers from which no error may escape.
  std::function<void()> guarded(Step step);

  void _apply();
  void _fill_menu();
  void _tick();
  void _stop();
  void _show();
  void _raise();
  void _close();

  trayhost::App& app_;
  const std::shared_ptr<CocoaApi> api_;
  bool has_item_ = false;  // of the main thread
  std::atomic<bool> loop_running_ = false, window_made_ = false;

  std::mutex mutex_;  // of the two below
  trayhost::Look look_;
  std::string url_;
};

}  // namespace tarnvel::mac_tray
