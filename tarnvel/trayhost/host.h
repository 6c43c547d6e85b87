#pragma once

#include <cstdint>
#include <memory>

#include "tarnvel/trayhost/bus.h"
#include "tarnvel/trayhost/win32_api.h"

namespace tarnvel::trayhost {

/// A process that does not end with us.
class Process {
 public:
  virtual ~Process() = default;
  /// Whether it ends, or has ended, within that time.
  virtual bool wait(double seconds) = 0;
  /// Never fails: it may be gone already.
  virtual void terminate() = 0;
};

/// What only the operating system can give.
namespace host {

/// Null on other systems than Windows.
Win32Api* win32_api();
/// A new connection to the bus of the user's desktop. `OsError` where there is none, or no libdbus.
std::unique_ptr<Bus> session_bus();
/// The process that has this id now.
std::unique_ptr<Process> open_process(std::int64_t pid);

}  // namespace host
}  // namespace tarnvel::trayhost
