#pragma once

#include <string>

/// Names the engine's version and platform.
namespace tarnvel::wheel_tag {

/// "dovrask03-linux_x86_64": by this a cloud chooses the release for this machine.
std::string wheel_tag();

}  // namespace tarnvel::wheel_tag
