#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "tarnvel/trayhost/bus.h"
#include "tarnvel/trayhost/tray.h"

namespace tarnvel::trayhost {

/// The icon in the panel of a Linux desktop: a StatusNotifierItem with a dbusmenu. It needs no panel to run,
/// and appears in each one that starts.
class TrayPystray : public Tray {
 public:
  TrayPystray(App& app, std::unique_ptr<Bus> bus) : app_(app), bus_(std::move(bus)) {}
  std::string_view kind() const override { return "pystray"; }
  void set(const Look& look) override;
  /// `OsError` when the bus goes away. The icon goes with the loop.
  void loop() override;

 private:
  std::optional<Look> take_change();

  App& app_;
  std::unique_ptr<Bus> bus_;  // until the loop takes it

  std::mutex mutex_;
  std::optional<Look> change_;  // that the loop has not shown yet
};

}  // namespace tarnvel::trayhost
