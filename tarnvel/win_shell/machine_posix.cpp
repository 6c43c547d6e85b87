/*
 * Describes a machine whose registry yields nothing and which has no window library, so the shell
 * is never available here.
 */
#include "tarnvel/win_shell/runtime.h"

namespace tarnvel::win_shell {

Machine this_machine() {
  return {.read_registry = [](Hive, const std::string&,
                              const std::string&) { return std::optional<std::string>(); },
          .architecture = "",
          .set_taskbar_identity = [](const std::string&) {}};
}

}  // namespace tarnvel::win_shell
