#include <signal.h>

#include <thread>

#include "tarnvel/base/clock.h"
#include "tarnvel/base/process.h"
#include "tarnvel/trayhost/host.h"

namespace tarnvel::trayhost::host {

namespace {

class SystemProcess : public Process {
 public:
  explicit SystemProcess(std::int64_t pid) : pid_(pid) {}

  bool wait(double seconds) override {
    const double end = mono_now() + seconds;
    while (pid_alive(pid_)) {
      if (mono_now() >= end) return false;
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
  }

  void terminate() override {
    if (pid_alive(pid_)) kill(static_cast<pid_t>(pid_), SIGTERM);
  }

 private:
  std::int64_t pid_;
};

}  // namespace

Win32Api* win32_api() { return nullptr; }

std::unique_ptr<Process> open_process(std::int64_t pid) { return std::make_unique<SystemProcess>(pid); }

}  // namespace tarnvel::trayhost::host
