#pragma once

#include <functional>
#include <optional>
#include <string>

#include "tarnvel/win_shell.h"
#include "tarnvel/win_shell/window_library.h"

/// Whether a machine can show the shell's windows.
namespace tarnvel::win_shell {

enum class Hive { CURRENT_USER, LOCAL_MACHINE };

/// What the shell finds on a machine.
struct Machine {
  /// A value of the Windows registry as text; nothing when it cannot be read.
  std::function<std::optional<std::string>(Hive, const std::string& key, const std::string& name)>
      read_registry;
  std::string architecture;  // "AMD64", "ARM64" or "x86"
  /// Gives the process a place of its own on the taskbar.
  std::function<void(const std::string& id)> set_taskbar_identity;
  /// Null in a build without one.
  WindowLibrary* library = nullptr;
};
Machine this_machine();

std::string webview2_runtime(const Machine& machine);
Availability shell_available(const Machine& machine);
/// "" when the file is missing.
fs::path _shell_icon_path();

int main(const std::vector<std::string>& arguments, const Machine& machine);

}  // namespace tarnvel::win_shell
