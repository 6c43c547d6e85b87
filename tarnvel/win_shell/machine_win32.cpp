#include <windows.h>
// It needs the one above.
#include <shobjidl.h>

#include "tarnvel/base/process.h"
#include "tarnvel/base/win32.h"
#include "tarnvel/win_shell/runtime.h"

namespace tarnvel::win_shell {

namespace {

std::optional<std::string> read_registry(Hive hive, const std::string& key, const std::string& name) {
  const auto get = [&](DWORD kind, void* data, DWORD size) {
    return RegGetValueW(hive == Hive::CURRENT_USER ? HKEY_CURRENT_USER : HKEY_LOCAL_MACHINE,
                        wide(key).c_str(), wide(name).c_str(), kind, nullptr, data, &size) == ERROR_SUCCESS;
  };
  if (DWORD number = 0; get(RRF_RT_REG_DWORD, &number, sizeof number)) return std::to_string(number);
  if (wchar_t text[256] = {}; get(RRF_RT_REG_SZ, text, sizeof text)) return narrow(text);
  return std::nullopt;
}

/// The first variable is set for a 32-bit process on a 64-bit machine.
std::string architecture() {
  const std::string real = env("PROCESSOR_ARCHITEW6432");
  return real.empty() ? env("PROCESSOR_ARCHITECTURE") : real;
}

void set_taskbar_identity(const std::string& id) {
  SetCurrentProcessExplicitAppUserModelID(wide(id).c_str());
}

}  // namespace

// No window library is built in: the runner app then shows its page in a browser's app window.
Machine this_machine() { return {read_registry, architecture(), set_taskbar_identity}; }

}  // namespace tarnvel::win_shell
